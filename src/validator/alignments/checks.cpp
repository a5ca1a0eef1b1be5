#include "validator/alignments/checks.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <iterator>

#include "objects/alignment.h"
#include "objects/annotation.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/visitors.h"
#include "objmgr/bioseq_index.h"
#include "validator/alignments/rows.h"
#include "validator/features/product.h"
#include "validator/records.h"

namespace quorl {
namespace {

class AlignCheck {
 public:
  AlignCheck(const SeqAlign* alignment, const AlignValOptions& options)
      : alignment_(*alignment), options_(options), parts_(rows_of(alignment)) {}

  std::vector<AlignFault> run() {
    const SearchScope everywhere(nullptr);
    if (parts_.empty()) {
      add(SEV_ERROR, AlignError::NullSegs, "Segs",
          "This alignment is missing all segments.  This is a non-correctable error -- look for "
          "serious formatting problems.");
      return std::move(faults_);
    }
    for (size_t i = 0; i < parts_.size(); ++i) check_dimension(parts_[i], long(i) + 1);
    if (options_.check_bioseqs) {
      for (const AlignRows& rows : parts_) check_identifiers(rows);
      for (size_t i = 0; i < parts_.size(); ++i) check_bounds(parts_[i], long(i));
    }
    if (alignment_.segtype != SEGS_DENDIAG) check_strands();
    check_fasta_like();
    for (size_t i = 0; i < parts_.size(); ++i) check_gaps(parts_[i], long(i));
    check_identity();
    return std::move(faults_);
  }

 private:
  __attribute__((format(printf, 5, 6))) void add(int severity, AlignError kind, const char* tag,
                                                 const char* format, ...) {
    char text[1024];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    faults_.push_back({severity, kind, std::string(tag) + ": " + text});
  }
  bool is_in_pieces() const {  // with rows of their own
    return alignment_.segtype == SEGS_DENDIAG || alignment_.segtype == SEGS_STD;
  }
  static std::string name(const SeqId* id) {
    return id ? seqid_text(id, SEQID_TEXT_FASTA_SHORT) : "";
  }
  static std::string context(const AlignRows& rows) {
    return rows.ids.empty() || !rows.ids[0] ? "" : seqid_text(rows.ids[0], SEQID_TEXT_REPORT);
  }
  void past_end(AlignError kind, const char* tag, const AlignRows& rows, size_t row, long segment,
                long position) {
    add(SEV_ERROR, kind, tag,
        "In sequence %s, segment %ld (near sequence position %ld) context %s, the alignment claims "
        "to contain residue coordinates that are past the end of the sequence.  Either the "
        "sequence is too short, or there are extra characters or formatting errors in the "
        "alignment",
        name(rows.ids[row]).c_str(), segment, position, context(rows).c_str());
  }
  void check_dimension(const AlignRows& rows, long number);
  void check_identifiers(const AlignRows& rows);
  void check_bounds(const AlignRows& rows, long number);
  void check_continuity(const AlignRows& rows, size_t row);
  void check_strands();
  void check_fasta_like();
  void check_gaps(const AlignRows& rows, long number);
  void check_identity();

  const SeqAlign& alignment_;
  const AlignValOptions& options_;
  const std::vector<AlignRows> parts_;
  std::vector<AlignFault> faults_;
};

void AlignCheck::check_dimension(const AlignRows& rows, long number) {
  const std::string ids = context(rows);
  if (is_in_pieces()) {
    if (rows.dim == 1) {
      add(SEV_ERROR, AlignError::SegsDimOne, "Segs",
          "Segment %ld apparently has only one sequence.  Each portion of the alignment must have "
          "at least two sequences.  context %s",
          number, ids.c_str());
    }
    if (rows.dim != std::ssize(rows.ids)) {
      add(SEV_ERROR, AlignError::SegsDimSeqIdNotMatch, "SeqId",
          "In segment %ld, there are more or fewer rows than there are seqids (context %s).  Look "
          "for possible formatting errors in the ids.",
          number, ids.c_str());
    }
    return;
  }
  if (rows.dim == 1) {
    add(SEV_ERROR, AlignError::AlignDimOne, "Dim",
        "This seqalign apparently has only one sequence.  Each alignment must have at least two "
        "sequences.  context %s",
        ids.c_str());
  }
  if (rows.dim != std::ssize(rows.ids)) {
    add(SEV_ERROR, AlignError::AlignDimSeqIdNotMatch, "SeqId",
        "The Seqalign has more or fewer ids than the number of rows in the alignment (context %s). "
        " "
        "Look for possible formatting errors in the ids.",
        ids.c_str());
  }
}

void AlignCheck::check_identifiers(const AlignRows& rows) {
  for (const SeqId* id : rows.ids) {
    if (!id || id->choice != SEQID_LOCAL || BioseqFindCore(id)) continue;
    add(SEV_ERROR, AlignError::SeqIdProblem, "SeqId",
        "The sequence corresponding to SeqId %s could not be found", name(id).c_str());
  }
}

// Does each segment begin where the last one of the row ended?
void AlignCheck::check_continuity(const AlignRows& rows, size_t row) {
  const bool is_minus = rows.segments[0].strands[row] == STRAND_MINUS;
  const long count = long(rows.segments.size());
  long last = -1;  // in the order in which the sequence is read
  for (long i = 0; i < count; ++i) {
    const long place = is_minus ? count - 1 - i : i;
    const AlignSegment& segment = rows.segments[size_t(place)];
    if (segment.starts[row] < 0) continue;
    if (last >= 0) {
      const AlignSegment& before = rows.segments[size_t(last)];
      if (int64_t(before.starts[row]) + before.length != segment.starts[row]) {
        add(SEV_ERROR, AlignError::DensegLenStart, "Start/Length",
            "There is a problem with sequence %s, in segment %ld (near sequence position %ld), "
            "context %s: the segment is too long or short or the next segment has an incorrect "
            "start position",
            name(rows.ids[row]).c_str(), last + 1, long(before.starts[row]), context(rows).c_str());
      }
    }
    last = place;
  }
}

void AlignCheck::check_bounds(const AlignRows& rows, long number) {
  for (size_t row = 0; row < std::min(rows.ids.size(), size_t(rows.dim)); ++row) {
    if (alignment_.segtype == SEGS_DENSEG && !rows.segments.empty()) check_continuity(rows, row);
    if (!rows.ids[row]) continue;
    const ProductSequence sequence(rows.ids[row], BioseqFindCore(rows.ids[row]), options_.fetch);
    if (!sequence.sequence()) continue;
    const int64_t length = sequence.sequence()->length;
    for (size_t i = 0; i < rows.segments.size(); ++i) {
      const AlignSegment& segment = rows.segments[i];
      if (row >= segment.starts.size()) continue;
      const long shown = is_in_pieces() ? number + (alignment_.segtype == SEGS_STD) : long(i) + 1;
      const int64_t start = segment.starts[row];
      if (start < -1 || (start == -1 && alignment_.segtype == SEGS_DENDIAG)) {
        add(SEV_ERROR, AlignError::StartLessthanZero, "Start",
            "Start point is less than zero in segment %ld (near sequence position %ld) for "
            "sequence ID: %s in the context of %s",
            shown, long(start), name(rows.ids[row]).c_str(), context(rows).c_str());
      } else if (segment.length < 0) {
        add(SEV_ERROR, AlignError::LenLessthanZero, "Length",
            "Segment length is less than zero in segment %ld (near sequence position %ld) for "
            "sequence ID: %s in the context of %s.  Look for extra characters in this segment or "
            "flanking segments",
            shown, long(start), name(rows.ids[row]).c_str(), context(rows).c_str());
      } else if (start >= length) {
        past_end(AlignError::StartMorethanBiolen, "Start", rows, row, shown, long(start));
      } else if (start >= 0 && start + segment.length > length) {
        past_end(AlignError::SumLenStart, "Start", rows, row, shown, long(start));
      }
    }
  }
}

void AlignCheck::check_strands() {
  struct Known {
    const SeqId* id;
    uint8_t strand;
  };
  std::vector<Known> known;
  long number = 0;
  for (const AlignRows& rows : parts_) {
    for (const AlignSegment& segment : rows.segments) {
      ++number;
      for (size_t row = 0; row < std::min(rows.ids.size(), segment.strands.size()); ++row) {
        const uint8_t strand = segment.strands[row];
        if (strand == STRAND_UNKNOWN || strand == STRAND_OTHER || !rows.ids[row]) continue;
        const auto seen = std::ranges::find_if(known, [&](const Known& one) {
          return one.id == rows.ids[row] ||
                 (is_in_pieces() && SeqIdComp(one.id, rows.ids[row]) == SEQID_COMP_SAME);
        });
        if (seen == known.end()) {
          known.push_back({rows.ids[row], strand});
        } else if (seen->strand != strand) {
          add(SEV_ERROR, AlignError::StrandRev, "Strand",
              "The strand labels for SeqId %s are inconsistent across the alignment; the first "
              "inconsistent region is the %ld(th) region, near sequence position %ld, context %s",
              name(rows.ids[row]).c_str(), number, long(segment.starts[row]),
              context(rows).c_str());
        }
      }
    }
  }
}

int PercentStringMatch(const std::string& a, const std::string& b) {
  const size_t length = std::min(a.size(), b.size());
  if (length == 0) return 0;
  int64_t same = 0;
  for (size_t i = 0; i < length; ++i) same += a[i] == b[i] || a[i] == 'N' || b[i] == 'N';
  return int(same * 100 / int64_t(length));
}

// Sequences that were only put below each other, with gaps behind the short ones.
void AlignCheck::check_fasta_like() {
  if (alignment_.type != ALIGN_GLOBAL && alignment_.type != ALIGN_PARTIAL) return;
  if (alignment_.segtype != SEGS_DENSEG) {
    add(SEV_ERROR, AlignError::UnexpectedAlignmentType, "UnexpectedAlignmentType",
        "This is not a DenseSeg alignment.");
    return;
  }
  const AlignRows& rows = parts_[0];
  const size_t count = std::min(rows.ids.size(), size_t(rows.dim));
  if (rows.dim < 3) return;
  for (size_t row = 0; row < count; ++row) {
    bool has_gap = false;
    for (const AlignSegment& segment : rows.segments) {
      if (segment.starts[row] >= 0 && has_gap) return;
      has_gap |= segment.starts[row] < 0;
    }
  }
  std::string first;
  for (size_t row = 0; row < count; ++row) {
    const ProductSequence sequence(rows.ids[row], nullptr, true);
    const std::string letters = sequence.sequence() ? letters_of(sequence.sequence()) : "";
    if (row == 0) first = letters;
    if (row == 0 || PercentStringMatch(first, letters) >= 50) continue;
    add(SEV_WARNING, AlignError::FastaLike, "Fasta",
        "This may be a fasta-like alignment for SeqId: %s in the context of %s",
        name(rows.ids[0]).c_str(), context(rows).c_str());
    return;
  }
}

void AlignCheck::check_gaps(const AlignRows& rows, long number) {
  int64_t position = 0;
  for (size_t i = 0; i < rows.segments.size(); ++i) {
    const AlignSegment& segment = rows.segments[i];
    if (!segment.starts.empty() &&
        std::ranges::all_of(segment.starts, [](int32_t start) { return start == -1; })) {
      add(SEV_ERROR, AlignError::SegmentGap, "Segs",
          "Segment %ld (near alignment position %ld) in the context of %s contains only gaps.  "
          "Each segment must contain at least one actual sequence -- look for columns with all "
          "gaps and delete them.",
          is_in_pieces() ? number + 1 : long(i) + 1, long(position), context(rows).c_str());
    }
    position += segment.length;
  }
}

bool is_third_party(const SeqId* id) {
  const ProductSequence sequence(id, nullptr, true);
  for (const SeqDescr& one : each(sequence.sequence() ? sequence.sequence()->descr : nullptr)) {
    const auto* object = one.choice == DESCR_USER ? record_of<UserObject>(&one) : nullptr;
    if (object && object->type && same_text(object->type->str, "TpaAssembly")) return true;
  }
  return false;
}

void AlignCheck::check_identity() {
  constexpr int kLowest = 50;
  if (alignment_.segtype != SEGS_DENSEG) return;  // of others there is no figure
  const AlignRows& rows = parts_[0];
  if (std::ranges::any_of(rows.ids, is_third_party)) return;
  const int percent = alignment_percent_identity(rows, false);
  if (percent < 0 || percent >= kLowest) return;
  add(SEV_WARNING, AlignError::PercentIdentity, "PercentIdentity",
      "This alignment has a percent identity of %d%%", percent);
}

}  // namespace

std::vector<AlignFault> find_align_faults(const SeqAlign* alignment,
                                          const AlignValOptions& options) {
  if (alignment->segtype >= SEGS_DENDIAG && alignment->segtype <= SEGS_PACKED) {
    return AlignCheck(alignment, options).run();
  }
  std::vector<AlignFault> faults;
  if (alignment->segtype == SEGS_DISC) {
    for (const SeqAlign& member : each(static_cast<const SeqAlign*>(alignment->segs))) {
      std::ranges::move(find_align_faults(&member, options), std::back_inserter(faults));
    }
    return faults;
  }
  const bool is_known = alignment->segtype == SEGS_SPLICED || alignment->segtype == SEGS_SPARSE;
  faults.push_back({is_known ? SEV_WARNING : SEV_ERROR, AlignError::Segtype,
                    "Segs: This alignment has a undefined or unsupported Seqalign segtype " +
                        std::to_string(alignment->segtype)});
  return faults;
}

bool ValidateSeqAlign(SeqAlign** chain, const AlignValOptions& options, bool post,
                      bool delete_failed) {
  bool all_good = *chain != nullptr;
  for (SeqAlign** link = chain; *link;) {
    SeqAlign* alignment = *link;
    const std::vector<AlignFault> faults = find_align_faults(alignment, options);
    for (const AlignFault& fault : faults) {
      if (post) post_error("valid", fault.severity, 6, int(fault.kind), "%s", fault.text.c_str());
    }
    all_good &= faults.empty();
    if (!faults.empty() && delete_failed) {
      *link = alignment->next;
      alignment->next = nullptr;
      SeqAlignFree(alignment);
    } else {
      link = &alignment->next;
    }
  }
  return all_good;
}

void ValidateSeqAlignWithinValidator(ValidStruct* state, SeqEntry* entry) {
  const AlignValOptions options{.check_bioseqs = state->alignFindRemote,
                                .fetch = state->alignLockById};
  const auto check = [&](const SeqAlign* chain) {
    for (const SeqAlign& alignment : each(chain)) {
      const LookAt here(state, ObjectAtHand{});
      const std::vector<AlignRows> parts = rows_of(&alignment);
      for (const SeqId* id : parts.empty() ? std::vector<const SeqId*>() : parts[0].ids) {
        if (id && !state->current.bioseq) state->current.bioseq = BioseqFind(id);
      }
      const IndexBlock& index = alignment.index;
      state->current.item = {index.entity_id, index.item_type, index.item_id};
      for (const AlignFault& fault : find_align_faults(&alignment, options)) {
        ValidErr(state, fault.severity, fault.kind, "%s", fault.text.c_str());
      }
    }
  };
  const auto check_annotations = [&](const SeqAnnot* annotations) {
    for (const SeqAnnot& one : each(annotations)) {
      if (one.type == ANNOT_ALIGN) check(static_cast<const SeqAlign*>(one.data));
    }
  };
  walk_entry(
      entry, [&](const BioseqSet& set) { check_annotations(set.annot); },
      [&](const Bioseq& sequence) {
        check_annotations(sequence.annot);
        if (state->alignHistAssembly && sequence.hist) check(sequence.hist->assembly);
      });
}

}  // namespace quorl
