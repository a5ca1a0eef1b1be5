// The frames of a subject in the order in which they are searched, each cut into pieces that
// overlap. A subject that is not translated counts as one frame.
#pragma once

#include <algorithm>
#include <cstdint>

#include "legacy_engine/core/search_block.h"
#include "legacy_engine/scan/pieces.h"

namespace quorl {

class SubjectFrames {
 public:
  // The residues stand as the database stores them.
  SubjectFrames(QuorlSearchBlk* search, int32_t length, const uint8_t* residues);
  ~SubjectFrames();
  SubjectFrames(const SubjectFrames&) = delete;
  SubjectFrames& operator=(const SubjectFrames&) = delete;

  // Makes one frame the subject in hand. False for one without letters.
  bool take_frame(int32_t i);
  // Makes each frame the subject in hand and calls work(), until that gives true.
  template <class Work>
  bool any(const Work& work) {
    for (int32_t i = 0; i < frame_count_; ++i) {
      if (take_frame(i) && work()) return true;
    }
    return false;
  }

  // How many pieces the frame in hand has.
  int32_t piece_count() const {
    return std::max(search_.subject.length - kPieceOverlap, 0) / kStep + 1;
  }
  // Makes each of them the subject in hand and calls work().
  template <class Work>
  void each_piece(const Work& work) {
    QUORL_SequenceBlk& subject = search_.subject;
    const int32_t letters = subject.length, count = piece_count();
    for (int32_t piece = 0; piece < count; ++piece) {
      subject.offset = piece * kStep;
      subject.length = std::min(letters - subject.offset, kPieceLength);
      work();
      subject.sequence += search_.program == kLegacyQuorln ? kStep / 4 : kStep;
    }
  }

 private:
  static constexpr int32_t kStep = kPieceLength - kPieceOverlap;

  void set_subject(int16_t frame, const uint8_t* residues, int32_t length);

  QuorlSearchBlk& search_;
  const int32_t length_;
  const uint8_t* const residues_;
  const FrameTranslator* frames_ = nullptr;  // null: not translated
  int32_t frame_count_ = 1;
};

}  // namespace quorl
