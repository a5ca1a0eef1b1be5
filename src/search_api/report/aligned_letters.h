// An alignment as two texts of the same length, which all displays and counts are made of.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "objects/location.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/record.h"

namespace quorl {

inline constexpr int16_t kNoFrame = 255;

// One sequence in an alignment.
struct AlignedRow {
  const SeqId* id = nullptr;   // belongs to the alignment
  std::string letters;         // "-" for gaps; amino acids where the sequence is translated
  int32_t from = -1, to = -1;  // its range on the whole sequence, 0-based, inclusive
  uint8_t strand = 0;
  int16_t frame = kNoFrame;  // 1 to 3 and -1 to -3 when it is translated
  bool translated() const { return frame != kNoFrame; }
  bool reversed() const { return translated() ? frame < 0 : strand == STRAND_MINUS; }
  // As the search has scored it: a codon that may stand for several amino acids is an X there.
  char scored_letter(size_t column) const {
    const char letter = letters[column];
    if (!translated()) return letter;
    return letter == 'B' || letter == 'J' || letter == 'Z' ? 'X' : letter;
  }
};

// Bases of a translated sequence that are passed over before a column or, below 0, read twice.
struct FrameShift {
  int32_t column;
  int32_t bases;
};

struct AlignedPair {
  AlignedRow master, target;       // rows 0 and 1
  bool is_protein = false;         // the letters are amino acids
  std::vector<FrameShift> shifts;  // by column
};

// Which way nucleotides are read when the alignment has the first row on the minus strand.
enum class RowOrder { kMasterForwards, kAsStored };

// The sequences that a part of a report is about. They are kept until others are asked for, since
// most alignments share them with the one before. Null for those that can't be had.
class ReportedSequences {
 public:
  ReportedSequences() = default;
  ~ReportedSequences() { forget_subject(); }
  ReportedSequences(const ReportedSequences&) = delete;
  ReportedSequences& operator=(const ReportedSequences&) = delete;

  Bioseq* query(const SeqId* id);
  // Read from the databases for this reader alone: reports look at thousands of subjects once, and
  // threads would wait for each other if they registered them.
  Bioseq* subject(const SeqId* id);
  // The same, but null for one that was read: it has neither a record around it nor features.
  Bioseq* annotated_subject(const SeqId* id) {
    Bioseq* found = subject(id);
    return found == &read_subject_ ? nullptr : found;
  }
  // Gives back what others may free. A subject that was read stays.
  void unlock() {
    query_.reset();
    loaded_subject_.reset();
  }

 private:
  void forget_subject();

  Owned<Bioseq, BioseqUnlock> query_, loaded_subject_;
  Bioseq read_subject_{};
};

// The first hit of an alignment; none when a sequence can't be had.
std::optional<AlignedPair> aligned_letters(const SeqAlign* align, ReportedSequences& sequences,
                                           RowOrder order = RowOrder::kMasterForwards);

// The columns from the master's position `from` to `to`; nothing when it has none of them. Frames
// don't shift in such a pair.
std::optional<AlignedPair> part_of(const AlignedPair& pair, int32_t from, int32_t to);

// Each hit of an alignment as an alignment by itself; they share its segments, scores and
// identifiers. Those with gaps have one; of diagonals and of translated hits without gaps one
// alignment holds many.
std::vector<SeqAlign> hits_of(const SeqAlign* align);

// Where the first hit of an alignment lies, which can be told without its sequences.
struct HitExtremes {
  struct Side {
    int32_t from, to;  // 0-based, inclusive
    uint8_t strand;
    bool reversed() const { return strand == STRAND_MINUS; }
  };
  Side master, target;
  int32_t columns;  // of amino acids where a sequence is translated
  int32_t gaps;     // however long
};
std::optional<HitExtremes> hit_extremes(const SeqAlign* align);

// A stretch of a sequence by itself, read forwards and untranslated; without letters when the
// sequence can't be had.
AlignedRow sequence_row(const SeqId* id, int32_t from, int32_t to);
// The frame of a translated stretch that begins with a whole codon.
int16_t frame_of(const AlignedRow& row, int32_t sequence_length);
// All whole codons of a frame (as in AlignedRow) within from..to, translated.
AlignedRow translated_row(Bioseq* sequence, int32_t from, int32_t to, int16_t frame);

}  // namespace quorl
