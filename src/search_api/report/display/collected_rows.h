// The alignments that records hold, as rows that displays show like the hits of a search: those of
// annotations, and those that tell what a sequence was put together from.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "objects/forward.h"
#include "search_api/report/display/annotation_marks.h"
#include "search_api/report/display/feature_rows.h"
#include "search_api/report/display/text_rows.h"

namespace quorl {

enum class RowStyle : uint8_t {
  kHistory = 1,   // as under a master, but without it and without details
  kAnchored = 2,  // under the master, whose positions are the columns
  kPairs = 3,     // alignment by alignment, with columns for all letters of each
};

struct CollectOption {
  RowStyle style = RowStyle::kAnchored;
  bool histories_only = false;    // nothing from annotations
  bool all_annotations = true;    // else only those that are marked as a history
  bool mismatches = true;         // with the master are noted
  int32_t max_detail_rows = 150;  // of an annotation have them, and features; -1 for no limit
  const FeatureOrder* feature_order = nullptr;  // null: the usual ones
  size_t longest_label = 31;
  bool sorted = true;            // under a master: the rows of each annotation
  bool flat_insertions = false;  // under a master: they get columns
};
// The usual ones of a style, by its number; nothing, after a message, when there is no such style.
std::optional<CollectOption> set_option_for_collect_align(int style);

struct AnnotInfo {
  uint32_t item_id;
  AlignmentMark mark;
};
struct CollectedRows {
  AlignNodes nodes;                    // annotation after annotation; see RowRecord
  std::vector<AnnotInfo> annotations;  // also those without rows here
  Owned<SeqId, SeqIdFree> master_id;   // the others' identifiers belong to their alignments
};

// The rows of an annotation, and of others in the same record. The locations, on one strand of the
// master, are shown end to end. Nothing for annotations without alignments, for a master that can't
// be had, and for histories.
std::optional<CollectedRows> CollAlignFromSeqAnnot(SeqAnnot* annot, const SeqLoc* locations,
                                                   CollectOption option);
// The same for all that an entity holds.
std::optional<CollectedRows> collect_anpnode_with_option(const SeqLoc* locations, uint16_t entity,
                                                         const CollectOption& option);
// Only the rows that lie under the master, as they are found.
std::optional<CollectedRows> CollectItemForAlignment(const SeqLoc* locations, uint16_t entity,
                                                     const CollectOption& option);

// Takes the rows of pairs out, alignment by alignment: the first one stands above the others.
std::vector<AlignNodes> ExtractAlignNodes(CollectedRows& rows);

// Takes out annotations of clones that may lie at several places, with their rows: all of them, or
// those that say "Ambiguous". All rows that differ from the master go, too, and if an identifier is
// given those of its sequence.
enum class AmbiguousClones : uint8_t { kLabelled = 1, kAll = 2 };
void CleanUpAmbiguousYAC(CollectedRows& rows, AmbiguousClones which, const SeqId* master = nullptr);

}  // namespace quorl
