#include "seqaccess/records/delta_gaps.h"

#include <algorithm>
#include <cstdio>
#include <vector>

#include "objects/general.h"
#include "objects/location.h"
#include "objects/residue_codes.h"
#include "objects/residue_data.h"
#include "objects/sequence.h"
#include "runtime/record.h"
#include "runtime/text/text_edit.h"
#include "seqaccess/locations/location_parts.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

bool is_unsized(const SeqLit* gap) {
  return gap->fuzz && gap->fuzz->choice == FUZZ_LIM && gap->fuzz->a == LIM_UNK;
}

struct Listing {
  char* at;
  size_t room;

  void add(const char* line) {
    if (at) Qel_LabelCopyNext(&at, line, &room);
  }
  template <class... Values>
  void add(const char* format, Values... values) {
    if (!at) return;
    char line[128];
    snprintf(line, sizeof line, format, static_cast<long>(values)...);
    Qel_LabelCopyNext(&at, line, &room);
  }
};

}  // namespace

bool CountGapsInDeltaSeq(const Bioseq* sequence, int32_t* segments, int32_t* gaps,
                         int32_t* known_length, int32_t* unsized_gaps, char* text, size_t size) {
  if (!sequence || !sequence_delta_parts(sequence)) return false;
  Listing listing{text, size};
  int32_t segment_count = 0, gap_count = 0, unsized_count = 0;
  int64_t known = 0;
  int64_t start = 1, end = 0;  // of the part, counted from 1

  auto add_contig = [&](int64_t length) {
    known += length;
    end += length;
    listing.add("* %8ld %8ld: contig of %ld bp in length~", start, end, length);
    start = end + 1;
  };
  const DeltaSeq* part = sequence_delta_parts(sequence);
  for (; part; part = part->next) {
    ++segment_count;
    if (part->choice == DELTA_LOC) {
      const SeqLoc* location = record_of<SeqLoc>(part);
      if (location && location->choice != SEQLOC_NULL) {
        add_contig(SeqLocLen(location));
        continue;
      }
      ++gap_count;
      listing.add("* %ld %ld gap of unknown length~", start, end);
    } else if (int32_t length; NextLitLength(part, &length)) {
      int64_t whole = length;
      // Letters that follow without a gap belong to the same piece.
      for (; NextLitLength(part->next, &length); part = part->next) whole += length;
      add_contig(whole);
    } else if (const SeqLit* gap = record_of<SeqLit>(part)) {
      ++gap_count;
      end += gap->length;
      if (!is_unsized(gap)) {
        listing.add("* %8ld %8ld: gap of %ld bp~", start, end, gap->length);
      } else {
        ++unsized_count;
        if (end < start) {
          listing.add("*                    gap of unknown length~");
        } else {
          listing.add("* %8ld %8ld: gap of unknown length~", start, end);
        }
      }
      start = end + 1;
    }
  }
  if (segments) *segments = segment_count;
  if (gaps) *gaps = gap_count;
  if (known_length) *known_length = int32_t(std::min<int64_t>(known, INT32_MAX));
  if (unsized_gaps) *unsized_gaps = unsized_count;
  return true;
}

bool SpreadGapsInDeltaSeq(Bioseq* sequence) {
  if (!sequence || !sequence_delta_parts(sequence)) return false;
  std::vector<SeqLit*> unsized;
  int64_t known = 0;
  for (DeltaSeq& part : each(sequence_delta_parts(sequence))) {
    if (part.choice == DELTA_LOC) {
      auto* location = record_of<SeqLoc>(&part);
      if (location && location->choice != SEQLOC_NULL) {
        known += SeqLocLen(location);
        continue;
      }
      SeqLocFree(location);
      part.choice = DELTA_LITERAL;
      part.data.pointer_value = SeqLitNew();
    }
    auto* literal = record_of<SeqLit>(&part);
    if (!IsDeltaSeqGap(&part) || (literal->length != 0 && !is_unsized(literal))) {
      known += literal->length;
      continue;
    }
    if (!is_unsized(literal)) {
      IntFuzzFree(literal->fuzz);
      literal->fuzz = new_limit(LIM_UNK);
    }
    unsized.push_back(literal);
  }
  const int64_t rest = std::max<int64_t>(sequence->length - known, 0);
  const auto count = int64_t(unsized.size());
  for (int64_t i = 0; i < count; ++i) {
    unsized[size_t(i)]->length = int32_t(rest / count + (i < rest % count));
  }
  return true;
}

bool NextLitLength(const DeltaSeq* piece, int32_t* length) {
  *length = 0;
  if (!piece || piece->choice != DELTA_LITERAL) return false;
  const auto* literal = record_of<SeqLit>(piece);
  if (!literal || !literal->seq_data || literal->seq_data_type == SEQCODE_GAP) return false;
  *length = literal->length;
  return true;
}

bool IsDeltaSeqGap(const DeltaSeq* piece) {
  int32_t length;
  return piece && piece->choice == DELTA_LITERAL && !NextLitLength(piece, &length);
}

}  // namespace quorl
