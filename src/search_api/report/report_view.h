// The views in which a report can be had: where each writes to, and how it shows alignments.
#pragma once

#include <cstdint>
#include <cstdio>

#include "objects/forward.h"
#include "search_api/report/display_matrix.h"

namespace quorl {

enum AlignView : int32_t {
  kViewPairwise = 0,
  kViewAnchoredIdentities = 1,
  kViewAnchored = 2,
  kViewFlatIdentities = 3,
  kViewFlat = 4,
  kViewAnchoredBlunt = 5,
  kViewFlatBlunt = 6,
  kViewXml = 7,
  kViewTabular = 8,
  kViewTabularComments = 9,
  kViewAsnText = 10,
  kViewAsnBinary = 11,
};

constexpr bool is_text(int32_t view) { return view >= kViewPairwise && view <= kViewFlatBlunt; }
constexpr bool is_tabular(int32_t view) {
  return view == kViewTabular || view == kViewTabularComments;
}

inline constexpr char kPageTitle[] = "QUORL Search Results";

// The open output of a view: text and tabular ones write lines, the others records.
struct ReportOutput {
  std::FILE* file = nullptr;
  AsnIo* stream = nullptr;
  const char* page_title = nullptr;  // of a text for browsers; null for a plain one

  bool open(int32_t view, const char* name);
  bool close();  // false when something that was written did not reach it

  // On a page, tables and alignments stand in blocks of their own, and all other lines between
  // these two calls. Either may come again. The first line begins the page, close() ends it.
  void begin_lines();
  void end_lines();

 private:
  bool has_page_ = false, has_lines_ = false;
};

// Lets a thread load the subjects of a report from their databases while it lives. Null: they are
// loaded already. The genetic code is that of translated subjects, else 0.
class SubjectAccess {
 public:
  SubjectAccess(const char* databases, bool are_nucleotides, int32_t genetic_code);
  ~SubjectAccess();
  SubjectAccess(const SubjectAccess&) = delete;
  SubjectAccess& operator=(const SubjectAccess&) = delete;

 private:
  const bool enabled_;
};

// Writes the alignments of a query as one annotation. They stay the caller's.
void write_alignments(SeqAlign* aligns, uint8_t search_type, AsnIo* stream);

uint32_t alignment_options(int32_t view);  // ReportOption
// The same for the numbers that views had before: 1 to 4 are anchored, 5 has pairs, others are
// taken for 1. Sets those of the flags that go with the view; `compress` may be set before.
uint32_t GetTxAlignOptionValue(int32_t old_view, bool* compress, bool* has_pairs,
                               bool* has_end_numbers);

// The alignments of a query with its first subjects, in a text view.
struct AlignmentText {
  int32_t view = kViewPairwise;
  uint32_t options = 0;                   // ReportOption
  int32_t subjects = 0;                   // most that are shown
  uint8_t search_type = 0;                // SearchType
  bool shifts_frames = false;             // within alignments
  const DisplayMatrix* matrix = nullptr;  // tells which letters match; may be null
  const ValNode* masks = nullptr;         // of the query
};
void print_alignments(SeqAlign* aligns, const AlignmentText& text, std::FILE* file);

}  // namespace quorl
