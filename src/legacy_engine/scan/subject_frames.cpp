/*
 * Sets up the subject of a search frame by frame. A translated subject uses frames that the search
 * already has, or else translates them itself; other subjects pass through as they are. The
 * destructor restores the full length and clears the sequence pointers, so the search doesn't hold
 * on to residues of a finished subject.
 */
#include "legacy_engine/scan/subject_frames.h"

#include <array>

namespace quorl {

namespace {

constexpr std::array<int16_t, 6> kFrames{-3, -2, -1, 1, 2, 3};
// Frames 1, 2, 3 are at places 0, 1, 2 and -1, -2, -3 at 3, 4, 5.
constexpr int place_of(int16_t frame) { return frame > 0 ? frame - 1 : 2 - frame; }

}  // namespace

SubjectFrames::SubjectFrames(QuorlSearchBlk* search, int32_t length, const uint8_t* residues)
    : search_(*search), length_(length), residues_(residues) {
  if (!translates_subject(search->program)) return;
  frame_count_ = kFrames.size();
  frames_ = search->subject_frames;
  if (frames_) return;
  search->translator.translate(residues, length, search->db_genetic_code, search->subject_threads);
  frames_ = &search->translator;
}

SubjectFrames::~SubjectFrames() {
  search_.subject.length = length_;
  search_.subject.sequence = search_.subject.sequence_start = nullptr;
}

bool SubjectFrames::take_frame(int32_t i) {
  if (!frames_) {
    set_subject(search_.program == kLegacyQuorln ? 1 : 0, residues_, length_);
    return true;
  }
  const int place = place_of(kFrames[i]);
  const auto& offsets = frames_->offsets();
  // One position before each frame isn't a letter: offsets 0 and 101 leave 100.
  const auto length = static_cast<int32_t>(offsets[place + 1] - offsets[place] - 1);
  if (length <= 0) return false;
  set_subject(kFrames[i], frames_->buffer() + offsets[place] + 1, length);
  return true;
}

void SubjectFrames::set_subject(int16_t frame, const uint8_t* residues, int32_t length) {
  QUORL_SequenceBlk& subject = search_.subject;
  QuorlSequenceAddSequence(&subject, residues, length, length_);
  subject.frame = frame;
  subject.offset = 0;
}

}  // namespace quorl
