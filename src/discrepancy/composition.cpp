/*
 * Counts the bases of a nucleotide sequence and finds its long runs of N. SeqPortStream hands over
 * the residues in pieces, and one Counter keeps position and run_start from piece to piece, so a
 * run may cross their borders. The percentage of Ns and the number of ambiguous letters are taken
 * from these counts.
 */
#include "discrepancy/composition.h"

#include <algorithm>

#include "objects/residue_data.h"
#include "objects/sequence.h"
#include "runtime/record.h"
#include "seqaccess/residues/seq_stream.h"

namespace quorl {
namespace {

constexpr int32_t kLongRun = 20;

struct Counter {
  BaseCounts counts;
  int32_t position = 0, run_start = 0;

  void end_run() {
    // position is one past the run. Twenty Ns from 0 on, followed by an A, give position 20 and
    // run_start 0, hence the pair 0 to 19, both inclusive.
    if (position - run_start >= kLongRun) counts.n_runs.push_back({run_start, position - 1});
  }
  void add(const char* text) {
    for (; *text; ++text, ++position) {
      if (*text == 'N') {
        ++counts.n;
        // An N leaves run_start as it is, so the run grows.
        continue;
      }
      end_run();
      // The next run can start at the earliest behind this letter.
      run_start = position + 1;
      switch (*text) {
        case 'A':
          ++counts.a;
          break;
        case 'C':
          ++counts.c;
          break;
        case 'G':
          ++counts.g;
          break;
        case 'T':
          ++counts.t;
          break;
        case '-':
          break;
        default:
          ++counts.others;
      }
    }
  }
};

}  // namespace

BaseCounts count_bases(Bioseq* sequence) {
  Counter counter;
  SeqPortStream(sequence, STREAM_EXPAND_GAPS_TO_DASHES, &counter,
                [](char* text, void* data) { static_cast<Counter*>(data)->add(text); });
  // A run that reaches the end of the sequence has no letter after it to close it.
  counter.end_run();
  return std::move(counter.counts);
}

float PercentNInBioseq(Bioseq* sequence) {
  if (!sequence || sequence->length < 1) return 0;
  // The length includes gaps, though they aren't counted as Ns: 3 Ns in 200 positions give 1.5.
  return float(count_bases(sequence).n) * 100 / float(sequence->length);
}

bool IsDeltaSeqWithFarpointers(const Bioseq* sequence) {
  const auto parts = each(sequence_delta_parts(sequence));
  return std::any_of(parts.begin(), parts.end(),
                     [](const DeltaSeq& part) { return part.choice == DELTA_LOC; });
}

int32_t CountPolymorphismsInBioseq(Bioseq* sequence) {
  if (!sequence || sequence->length < 1 || IsDeltaSeqWithFarpointers(sequence)) return 0;
  return int32_t(count_bases(sequence).others);
}

}  // namespace quorl
