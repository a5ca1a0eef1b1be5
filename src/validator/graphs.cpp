/*
 * Checks the quality graphs of a nucleotide sequence against the sequence itself.
 * ValidateGraphsOnBioseq decides whether a sequence is looked at and hands it to a GraphCheck,
 * which first gathers the graphs and sorts them by left end. It then tests their own fields, their
 * order and overlap, their total length and, for a delta sequence with several graphs, each graph
 * against its stretch. Last, it reads residues and scores side by side, and the counts summed over
 * the graphs become the closing messages. The later steps rely on the sorted, non-empty list that
 * the first one leaves.
 */
#include "validator/graphs.h"

#include <algorithm>
#include <vector>

#include "objects/graph.h"
#include "objects/ids/seqid.h"
#include "objects/residue_data.h"
#include "objects/visitors.h"
#include "runtime/byte_store.h"
#include "seqaccess/locations/offsets.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/delta_gaps.h"
#include "seqaccess/residues/seq_stream.h"
#include "validator/records.h"

namespace quorl {
namespace {

struct PlacedGraph {
  const SeqGraph* graph;
  int32_t left, right;  // on the sequence
  size_t number;        // as they stand in the record, from 0
};

// Summed over the graphs that scan accepts. The number of bases counts residues paired with a
// score, gaps included, and is the divisor for the percentages in report_scores.
struct Scores {
  int64_t bases = 0, below = 0, above = 0, gaps = 0;
  struct Odd {
    int64_t count = 0;
    int32_t first = 0;  // position, 0-based
    void add(int32_t position) {
      // Keeps the position of the first call only, which is the first one met in scan order.
      if (count++ == 0) first = position;
    }
  };
  Odd zero_bases, positive_ns;
};

class GraphCheck {
 public:
  GraphCheck(ValidStruct* state, Bioseq* sequence) : state_(state), sequence_(sequence) {}

  void run() {
    GetSeqGraphsOnBioseq();
    // The later steps use graphs_[0] for messages about the whole set, so they must not run on an
    // empty list.
    if (graphs_.empty()) return;
    check_each();
    check_order();
    check_length();
    if (sequence_->repr == REPR_DELTA && graphs_.size() > 1) check_pieces();
    for (const PlacedGraph& one : graphs_) scan(one);
    report_scores();
  }

 private:
  // The state, for a message about one graph.
  ValidStruct* at(const PlacedGraph& one) {
    // The item stays set after the message, so report_scores has to point it back at the sequence.
    const IndexBlock& index = one.graph->index;
    state_->item = {index.entity_id, OBJ_SEQGRAPH, index.item_id};
    return state_;
  }
  void GetSeqGraphsOnBioseq();
  void check_each();
  void check_order();
  void check_length();
  void check_pieces();
  void scan(const PlacedGraph& one);
  void report_scores();

  ValidStruct* const state_;
  Bioseq* const sequence_;
  std::vector<PlacedGraph> graphs_;  // by place
  Scores scores_;
};

void GraphCheck::GetSeqGraphsOnBioseq() {
  for (const SeqAnnot& annotation : each(sequence_->annot)) {
    if (annotation.type != ANNOT_GRAPH) continue;
    for (const SeqGraph& graph : each(static_cast<const SeqGraph*>(annotation.data))) {
      const SeqId* id = SeqLocId(graph.loc);
      if (!is_quality_graph(&graph) || !id || !SeqIdIn(id, sequence_->id)) continue;
      // The size is read before the graph is added, so the numbers run from 0 without holes and
      // leave out the graphs skipped above.
      graphs_.push_back({&graph, GetOffsetInBioseq(graph.loc, sequence_, OFFSET_LEFT_END),
                         GetOffsetInBioseq(graph.loc, sequence_, OFFSET_RIGHT_END),
                         graphs_.size()});
    }
  }
  // The sort must be stable: graphs with the same left end keep their record order, and
  // check_order does not take them for misplaced.
  std::stable_sort(graphs_.begin(), graphs_.end(),
                   [](const PlacedGraph& a, const PlacedGraph& b) { return a.left < b.left; });
}

void GraphCheck::check_each() {
  for (const PlacedGraph& one : graphs_) {
    const SeqGraph& graph = *one.graph;
    const int32_t low = graph.min.int_value, high = graph.max.int_value;
    if (low < 0 || low > 100) {
      ValidErr(at(one), SEV_WARNING, GraphError::GraphMin, "Graph min (%d) out of range", low);
    }
    // A maximum of 0 or less is an error, one above 100 only a warning.
    if (high <= 0 || high > 100) {
      ValidErr(at(one), high <= 0 ? SEV_ERROR : SEV_WARNING, GraphError::GraphMax,
               "Graph max (%d) out of range", high);
    }
    const int32_t stored = Qel_BSLen(static_cast<const ByteStore*>(graph.values));
    // A graph without any values gets no message here; scan then counts its scores as 0.
    if (graph.values && stored != graph.numval) {
      ValidErr(at(one), SEV_ERROR, GraphError::GraphByteLen,
               "SeqGraph (%d) and ByteStore (%d) length mismatch", graph.numval, stored);
    }
  }
}

void GraphCheck::check_order() {
  constexpr size_t kOldConverter = 128;  // the graph that it wrote behind the first
  bool is_sorted = true, overlaps = false;
  int32_t last_right = -1;
  for (size_t i = 0; i < graphs_.size(); ++i) {
    // After the sort, the numbers match the places only if the record had the graphs in order
    // already. Left ends 500 and 0 in the record give the numbers 1 and 0 here.
    is_sorted &= graphs_[i].number == i;
    // Comparing neighbours is enough, because among intervals sorted by left end some neighbouring
    // pair overlaps whenever any two do. Right ends are inclusive, so 0 to 99 followed by 99 to
    // 150 overlaps.
    overlaps |= graphs_[i].left <= last_right;
    last_right = graphs_[i].right;
  }
  if (!is_sorted) {
    if (graphs_.size() > 1 && graphs_[1].number == kOldConverter) {
      ValidErr(at(graphs_[0]), SEV_ERROR, GraphError::GraphOutOfOrder,
               "Graph components are out of order - probably caused by old trelvik bug");
    } else {
      ValidErr(at(graphs_[0]), SEV_WARNING, GraphError::GraphOutOfOrder,
               "Graph components are out of order - may be a software bug");
    }
  }
  if (overlaps) {
    ValidErr(at(graphs_[0]), SEV_ERROR, GraphError::GraphOverlap,
             "Graph components overlap, with multiple scores for a single base");
  }
}

// The stretches of a delta sequence that a graph is expected for: each location, and each run of
// literals with residues.
struct Stretch {
  bool is_location;
  int64_t start, length;
};
// Literals with residues that follow each other merge into one stretch. Literals of 100 and 50, a
// gap of 20 and a literal of 30 give two stretches: start 0 with length 150, and start 170 with
// length 30.
std::vector<Stretch> stretches_of(const Bioseq* sequence) {
  std::vector<Stretch> stretches;
  int64_t offset = 0;
  bool in_run = false;
  for (const DeltaSeq& piece : each(sequence_delta_parts(sequence))) {
    if (!piece.data.pointer_value) continue;
    int64_t length = 0;
    if (piece.choice == DELTA_LOC) {
      const auto* location = record_of<SeqLoc>(&piece);
      in_run = false;
      // A null location yields no stretch and does not move the offset, but it has already ended
      // the run, so the literals on its two sides stay apart.
      if (location->choice == SEQLOC_NULL) continue;
      // A negative length is taken as 0, which keeps the offset from running backwards.
      length = std::max(SeqLocLen(location), 0);
      stretches.push_back({true, offset, length});
    } else if (piece.choice == DELTA_LITERAL) {
      const auto* literal = record_of<SeqLit>(&piece);
      length = std::max(literal->length, 0);
      const bool has_residues = !IsDeltaSeqGap(&piece);
      if (has_residues && in_run) {
        // While in_run is set, the last stretch is a literal one, so back() exists and is the one
        // to extend.
        stretches.back().length += length;
      } else if (has_residues) {
        stretches.push_back({false, offset, length});
      }
      // A gap ends the run, yet its length is still added to the offset below.
      in_run = has_residues;
    }
    offset += length;
  }
  return stretches;
}

void GraphCheck::check_length() {
  int64_t total = 0, expected = 0;
  for (const PlacedGraph& one : graphs_) total += one.graph->numval;
  if (sequence_->repr == REPR_RAW) expected = sequence_->length;
  if (sequence_->repr == REPR_DELTA) {
    for (const Stretch& stretch : stretches_of(sequence_)) expected += stretch.length;
  }
  // Graphs may cover the residues alone or the gaps as well. With 180 residues and a gap of 20,
  // totals of 180 and 200 both pass. For a sequence neither raw nor delta, expected stays 0.
  if (total == expected || total == sequence_->length) return;
  ValidErr(at(graphs_[0]), SEV_ERROR, GraphError::GraphBioseqLen,
           "SeqGraph (%ld) and Bioseq (%ld) length mismatch", long(total), long(expected));
}

void GraphCheck::check_pieces() {
  const std::vector<Stretch> stretches = stretches_of(sequence_);
  // Graphs and stretches are paired by place alone, so one missing graph shifts all later pairs
  // and can set off messages for each of them. The difference in number is reported after the
  // loop.
  for (size_t i = 0; i < std::min(stretches.size(), graphs_.size()); ++i) {
    const Stretch& stretch = stretches[i];
    const PlacedGraph& one = graphs_[i];
    const int32_t values = one.graph->numval;
    if (stretch.is_location) {
      if (values != stretch.length) {
        ValidErr(at(one), SEV_WARNING, GraphError::GraphSeqLocLen,
                 "SeqGraph (%d) and SeqLoc (%ld) length mismatch", values, long(stretch.length));
      }
      // For a location only the length is compared, not where the graph starts and stops.
      continue;
    }
    if (values != stretch.length) {
      ValidErr(at(one), SEV_ERROR, GraphError::GraphSeqLitLen,
               "SeqGraph (%d) and SeqLit (%ld) length mismatch", values, long(stretch.length));
    }
    if (one.graph->loc->choice != SEQLOC_INT) continue;
    const auto* interval = record_of<SeqInt>(one.graph->loc);
    if (interval->from != stretch.start) {
      ValidErr(at(one), SEV_ERROR, GraphError::GraphStartPhase,
               "SeqGraph (%d) and SeqLit (%ld) start do not coincide", interval->from,
               long(stretch.start));
    }
    // The end of an interval is inclusive: start 170 and length 30 give a stop of 199.
    const int64_t stop = stretch.start + stretch.length - 1;
    if (interval->to != stop) {
      ValidErr(at(one), SEV_ERROR, GraphError::GraphStopPhase,
               "SeqGraph (%d) and SeqLit (%ld) stop do not coincide", interval->to, long(stop));
    }
  }
  if (stretches.size() != graphs_.size()) {
    ValidErr(at(graphs_[0]), SEV_ERROR, GraphError::GraphDiffNumber,
             "Different number of SeqGraph (%d) and SeqLit (%d) components", int(graphs_.size()),
             int(stretches.size()));
  }
}

void GraphCheck::scan(const PlacedGraph& one) {
  const SeqGraph& graph = *one.graph;
  const SeqLoc* location = graph.loc;
  // The loop below counts positions upwards from the left end, which holds only for a whole
  // sequence or a single interval, within bounds and not on the minus strand. A graph that fails
  // adds nothing to the scores.
  if (SeqLocStart(location) < 0 || SeqLocStop(location) >= sequence_->length ||
      (location->choice != SEQLOC_WHOLE && location->choice != SEQLOC_INT) ||
      SeqLocStrand(location) == STRAND_MINUS) {
    const std::string text = printed_location(location);
    ValidErr(at(one), SEV_ERROR, GraphError::GraphLocInvalid, "SeqGraph location (%s) is invalid",
             text.empty() ? "Unknown" : text.c_str());
    return;
  }
  StreamCache cache;
  // Gaps come out as dashes, one for each gap base, so that they use up scores like residues do
  // and the later scores stay in step.
  if (!StreamCacheSetup(nullptr, location, STREAM_EXPAND_GAPS_TO_DASHES, &cache)) return;
  const int32_t low = graph.min.int_value, high = graph.max.int_value;
  std::span<const uint8_t> values;
  if (graph.values) values = static_cast<const ByteStore*>(graph.values)->bytes();
  constexpr uint8_t kLastResidue = 250;
  int32_t position = one.left;
  // Stops at the declared number of values or at the end of the residues, whichever comes first.
  for (int32_t i = 0; i < graph.numval; ++position) {
    const char letter = StreamCacheGetResidue(&cache);
    if (!letter) break;
    // Such a code uses up no score, though the position still moves on. The cast matters where
    // char is signed, as the code would otherwise be negative and never pass the limit.
    if (uint8_t(letter) > kLastResidue) continue;
    ++scores_.bases;
    // Missing values count as 0.
    const int32_t value = size_t(i) < values.size() ? values[size_t(i)] : 0;
    ++i;
    scores_.below += value < low;
    // The ceiling of 100 holds even if the graph declares a higher maximum: with a maximum of 120,
    // a score of 110 is counted.
    scores_.above += value > high || value > 100;
    if (letter == '-' && value > 0) ++scores_.gaps;
    if (letter == 'N' && value > 0) scores_.positive_ns.add(position);
    // The loop has already ended on a zero letter, which strchr would otherwise find as the end of
    // the string. Ambiguity letters are not counted.
    if (std::strchr("ACGT", letter) && value == 0) scores_.zero_bases.add(position);
  }
}

void GraphCheck::report_scores() {
  state_->item = item_number_of(sequence_);
  const auto report = [&](const Scores::Odd& odd, const char* bases, const char* value,
                          GraphError few, GraphError many) {
    if (odd.count == 0) return;
    // Less than one base in ten gives the message without a percentage: 9 of 100 does, while 10 of
    // 100 is reported as 10.00%. The divisor is not zero there, since each odd base was counted in
    // bases first.
    if (odd.count * 10 < scores_.bases) {
      ValidErr(state_, SEV_WARNING, few,
               "%ld %s bases have %s score value - first one at position %d", long(odd.count),
               bases, value, odd.first + 1);
    } else {
      ValidErr(state_, SEV_WARNING, many,
               "%ld %s bases (%3.2f%%) have %s score value - first one at position %d",
               long(odd.count), bases, double(odd.count) * 100.0 / double(scores_.bases), value,
               odd.first + 1);
    }
  };
  report(scores_.zero_bases, "ACGT", "zero", GraphError::GraphACGTScore,
         GraphError::GraphACGTScoreMany);
  report(scores_.positive_ns, "N", "positive", GraphError::GraphNScore,
         GraphError::GraphNScoreMany);
  if (scores_.gaps > 0) {
    ValidErr(state_, SEV_ERROR, GraphError::GraphGapScore,
             "%ld gap bases have positive score value", long(scores_.gaps));
  }
  if (scores_.below > 0) {
    ValidErr(state_, SEV_WARNING, GraphError::GraphBelow,
             "%ld quality scores have values below the reported minimum or 0", long(scores_.below));
  }
  if (scores_.above > 0) {
    ValidErr(state_, SEV_WARNING, GraphError::GraphAbove,
             "%ld quality scores have values above the reported maximum or 100",
             long(scores_.above));
  }
}

}  // namespace

bool is_quality_graph(const SeqGraph* graph) {
  // Both the byte type and a known title are needed. The checks rely on the type when they read
  // the limits as integers and the values as a ByteStore.
  return graph->flags[2] == GRAPH_BYTE &&
         (same_text(graph->title, "Phrap Quality") || same_text(graph->title, "Phred Quality") ||
          same_text(graph->title, "Gap4"));
}

void ValidateGraphsOnBioseq(ValidStruct* state, Bioseq* sequence) {
  if (!state->hasGraphs || !is_nucleotide(sequence->mol)) return;
  // A sequence that is a part of another one is not checked by itself.
  if (SeqMgrGetParentOfPart(sequence, nullptr)) return;
  // Named so that it lasts until run() returns; a temporary would be gone before the checks begin.
  const LookAt here(
      state, {set_around(sequence->index), sequence, nullptr, nullptr, item_number_of(sequence)});
  GraphCheck(state, sequence).run();
}

}  // namespace quorl
