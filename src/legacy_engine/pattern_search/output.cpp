/*
 * Turns the findings of a search into report lines or alignment records, and can also list bare
 * occurrences of patterns. output_hits and output_alignments both walk the findings through
 * report_hits, which applies the e-value threshold and relies on the best subjects coming first.
 * For records, a hit is aligned in three parts, left of the pattern, through it and right of it,
 * and a Script joins their operations into one list. search_pat needs no findings: it goes through
 * the database itself and has pat_output write where the letters of a protein pattern stand.
 */
#include "legacy_engine/pattern_search/output.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <numbers>

#include "legacy_engine/core/edit_script.h"
#include "legacy_engine/extend/gapped_extension.h"
#include "legacy_engine/extend/xdrop_align.h"
#include "objects/ids/seqid.h"
#include "runtime/text/format.h"
#include "search_api/hit_alignments.h"

namespace quorl {

namespace {

using OwnedIds = Owned<SeqId, SeqIdSetFree>;

// The name goes through a buffer of fixed size, whose size is passed along to bound the writing.
// The ids that the reader hands out are owned here and freed on return.
std::string subject_name(const SeedDatabase& database, int32_t ordinal_id) {
  char name[64];
  SeqId* found = nullptr;
  readdb_get_descriptor(database.reader, ordinal_id, &found, nullptr);
  const OwnedIds ids(found);
  SeqIdWrite(ids.get(), name, SEQID_TEXT_FASTA_LONG, sizeof name);
  return name;
}

// Calls `report` for each hit that reaches the threshold, and whether it is its subject's first. A
// subject whose best hits don't reach it ends the list.
template <class Report>
void report_hits(const SeedSearch& search, const SeedFindings& findings, Report report) {
  for (const SeedSubjectHits& subject : findings.subjects) {
    bool reported = false;
    for (const SeedHit& hit : subject.hits) {
      const double evalue = findings.evalue_of(hit, search.params);
      if (evalue <= search.expect_value) {
        report(subject, hit, evalue, !reported);
        reported = true;
      } else if (!reported) {
        // With the best subjects first, the later ones can't reach the threshold either. Returning
        // here also skips the remark below, which is left for lists that ran to their end without
        // a subject falling short.
        return;
      }
    }
  }
  if (search.reports.show_diagnostics) {
    *search.reports.text += Qel_TSPrintf(
        "WARNING: There may be more matching sequences with e-values below the threshold of %lf\n",
        search.expect_value);
  }
}

// The operations that lead from one end of an alignment to the other, as the aligners write them.
class Script {
 public:
  void append(const std::vector<int32_t>& operations) {
    for (const int32_t operation : operations) append(operation);
  }
  void append(const GapPrelimEditBlock& region) {
    for (const GapPrelimEditOp& run : region.edit_ops) {
      // Aligned pairs get an entry each, a gap one signed entry for its whole run: with a count of
      // 3, OpSub adds three pairs, OpDel adds 3 and another operation adds -3.
      if (run.op == OpSub) {
        operations_.insert(operations_.end(), static_cast<size_t>(run.count), kAlignedPair);
      } else {
        append(run.op == OpDel ? run.count : -run.count);
      }
    }
  }
  const std::vector<int32_t>& operations() const { return operations_; }

 private:
  // Gaps of one kind that meet become one.
  void append(int32_t operation) {
    const bool is_gap = operation != kAlignedPair && operation != kDeclinedPair;
    // 2 followed by 3 becomes 5, while 2 followed by -3 stays two entries because the product is
    // negative. The product is taken in 64 bits so that two long gaps can't overflow it. The last
    // entry isn't compared with kAlignedPair, so that code has to be 0 to keep gaps from being
    // added to a pair.
    if (is_gap && !operations_.empty() && operations_.back() != kDeclinedPair &&
        int64_t{operation} * operations_.back() > 0) {
      operations_.back() += operation;
    } else {
      operations_.push_back(operation);
    }
  }

  std::vector<int32_t> operations_;
};

// One alignment through the pattern, from end to end.
std::unique_ptr<GapXEditBlock> align_hit(const PatternOccurrence& query,
                                         const PatternOccurrence& subject,
                                         const CompiledPattern& pattern, GapAlignBlk* align) {
  Script script;
  std::vector<int32_t> operations;
  const XDropExtent left = SEMI_G_ALIGN_EX(query.sequence, subject.sequence, query.start,
                                           subject.start, &operations, align, 0, false, true);
  std::reverse(operations.begin(), operations.end());  // they lead away from the pattern
  script.append(operations);
  script.append(
      align_of_pattern(query, subject, pattern, align->scores, {align->gap_open, align->gap_extend})
          .operations);
  // The vector serves again for the right side; the script already has the left operations.
  operations.clear();
  // The pointers stand on the last residue of each occurrence while the lengths count what lies
  // behind it, so the aligner's first residue is at index 1. For an occurrence of size 5 at 20 in
  // a query of 100, the pointer is at 24 and the length 75.
  const XDropExtent right = SEMI_G_ALIGN(
      query.sequence + query.end() - 1, subject.sequence + subject.end() - 1,
      query.length - query.end(), subject.length - subject.end(), &operations, align, 0, false);
  script.append(operations);
  // The extents widen the occurrence to the whole alignment: a query occurrence of size 5 at 20
  // with extents of 12 and 30 gives a length of 47 from 8 on.
  return TracebackToGapXEditBlock(left.first + query.size + right.first,
                                  left.second + subject.size + right.second, script.operations(),
                                  query.start - left.first, subject.start - left.second);
}

// With "score", "e_value" and "bit_score", all of what stands outside the pattern.
Score* scores_of(const SeedHit& hit, double evalue, const Quorl_KarlinBlk& statistics) {
  // The bit score takes ln(paramC) and ln(scaled + 1) from the scaled score and divides by ln 2.
  // With Lambda 0.3, paramC 0.5 and a score of 50, scaled is 15 and the bit score about 18.6.
  const double scaled = statistics.Lambda * hit.outside_score;
  Score* scores = nullptr;
  MakeQuorlScore(&scores, "score", 0, hit.outside_score);
  MakeQuorlScore(&scores, "e_value", evalue, 0);
  MakeQuorlScore(&scores, "bit_score",
                 (scaled - std::log(statistics.paramC) - std::log(scaled + 1)) / std::numbers::ln2,
                 0);
  return scores;
}

}  // namespace

void output_hits(const SeedSearch& search, const SeedFindings& findings) {
  std::string& text = *search.reports.text;
  report_hits(search, findings,
              [&](const SeedSubjectHits& subject, const SeedHit& hit, double evalue, bool first) {
                if (first) {
                  text += std::to_string(subject.ordinal_id) + '\t' +
                          subject_name(search.database, subject.ordinal_id) + '\n';
                }
                // Starts count from 0 and ends are exclusive, so adding 1 to the starts alone
                // gives inclusive ranges from 1: 9 and 20 print as 10 and 20.
                text += Qel_TSPrintf(
                    "%.3g Total Score %d Outside Pattern Score %d Match start in db seq %d\n"
                    "       Extent in query seq %d %d Extent in db seq %d %d\n",
                    evalue, hit.total_score, hit.outside_score, hit.match_start + 1,
                    hit.query_start + 1, hit.query_end, hit.subject_start + 1, hit.subject_end);
              });
}

SeedAlignments output_alignments(const SeedSearch& search, const SeedFindings& findings,
                                 const SeqId* query_id, double inclusion_threshold) {
  SeedAlignments result;
  ListBuilder<SeqAlignSetFree, SeqAlign> chain;
  OwnedIds subject_id;
  // begin_subject fills these once, and later hits of the same subject read them again. The
  // residues may lie in either buffer, so both have to outlive the callbacks and stay unchanged
  // until the next subject begins.
  SeedSubject subject{};
  SeedResidues unpacked, reversed;
  const auto begin_subject = [&](int32_t ordinal_id, double evalue) {
    ++result.subject_count;
    // The e-value is that of the subject's first reported hit. Equality is not enough here,
    // whereas the threshold for reporting lets it pass.
    if (evalue < inclusion_threshold) result.included.push_back(ordinal_id);
    subject_id.reset(GetDatabaseSeqAlignID(search.database.reader, ordinal_id));
    subject = search.database.subject(ordinal_id, &reversed);
    if (search.params.is_nucleotide) {
      // The aligners read one residue a byte, so packed bases are unpacked, after any reversal,
      // and the residues then point to the unpacked copy.
      unpack_dna_seq(subject, &unpacked);
      subject.residues = unpacked.data();
    }
  };
  report_hits(
      search, findings,
      [&](const SeedSubjectHits& hits, const SeedHit& hit, double evalue, bool first) {
        if (first) begin_subject(hits.ordinal_id, evalue);
        const PatternOccurrence occurrence{subject.residues, subject.length, hit.match_start,
                                           hit.match_end - hit.match_start};
        const std::unique_ptr<GapXEditBlock> block =
            align_hit(findings.query, occurrence, findings.pattern->compiled, search.align);
        SeqAlign* alignment = GapXEditBlockToSeqAlign(block.get(), subject_id.get(), query_id);
        alignment->score = scores_of(hit, evalue, search.params.statistics);
        chain.append(alignment);
      });
  result.chain.reset(chain.release());
  return result;
}

std::string pat_output(const uint8_t* protein, const PatternHit& hit,
                       const CompiledPattern& pattern) {
  std::string text = "HI ";
  const auto add_run = [&text](int32_t first, int32_t last) {
    text += '(' + std::to_string(first) + ' ' + std::to_string(last) + ')';
  };
  const uint8_t* occurrence = protein + hit.start;
  // The end of a PatternHit is inclusive, unlike match_end of a SeedHit: 11 to 14 are 4 residues.
  const int32_t length = hit.end - hit.start + 1;
  if (pattern.kind == kPatternVeryLong) {
    const std::vector<int32_t> starts = place_words(occurrence, length, pattern);
    // Runs on through the whole pattern from word to word; the negative entries before a word are
    // stepped over.
    size_t position = 0;
    for (size_t w = 0; w < starts.size(); ++w) {
      while (pattern.positions[position] < 0) ++position;
      int32_t letters = 0;
      for (int32_t i = 0; i < pattern.very_long->parts[w].position_count; ++i, ++position) {
        // Positions that join a gap are passed but don't lengthen the printed run.
        letters += !pattern.joins_gap(position);
      }
      add_run(hit.start + starts[w] + 1, hit.start + starts[w] + letters);
    }
    return text + '\n';
  }
  const PatternPlace place = find_alternative(occurrence, length, pattern);
  int32_t run = place.first;  // where the current run of letters begins
  // Pattern position i stands at hit.start + i - place.first. For C-x(2)-C found at 11 to 14, the
  // first wildcard closes the run (12 12), the second is skipped, and the run that begins behind
  // them is written after the loop as (15 15).
  for (int32_t i = place.first; i <= place.last; ++i) {
    if (!pattern.is_wildcard(static_cast<size_t>(i))) continue;
    add_run(hit.start + 1 + run - place.first, hit.start + i - place.first);
    text += ' ';
    while (i < place.last && pattern.is_wildcard(static_cast<size_t>(i + 1))) ++i;
    run = i + 1;
  }
  // Nothing is left to write when the alternative ends in wildcards, as the run would then begin
  // behind its last position.
  if (run <= place.last) add_run(hit.start + 1 + run - place.first, hit.end + 1);
  return text + '\n';
}

void search_pat(const SeedSearch& search, std::span<const SeedPattern> patterns) {
  const SeedDatabase& database = search.database;
  // The members don't depend on the pattern, so they are gathered once for the whole list.
  const std::vector<int32_t> ids = database.members(database.first, database.last_end());
  std::string& text = *search.reports.text;
  std::vector<PatternHit> hits;
  SeedResidues reversed;
  for (const SeedPattern& pattern : patterns) {
    CompiledPattern compiled;
    // A pattern that can't be used leaves a message in the error list, and the listing goes on
    // with the next.
    if (!init_pattern(pattern.text, search.params, &compiled, search.reports.errors)) continue;
    for (const int32_t id : ids) {
      const SeedSubject subject = database.subject(id, &reversed);
      find_hits(&hits, subject.residues, subject.length, search.params.is_nucleotide, compiled);
      if (hits.empty()) continue;
      text += "seqno=" + std::to_string(id) + '\t' + subject_name(database, id) + '\n' +
              pat_write_head(pattern);
      for (const PatternHit& hit : hits) {
        // Bases are still packed here, and their occurrences are written as one range from end to
        // end, wildcards included.
        text += search.params.is_nucleotide
                    ? Qel_TSPrintf("HI (%d %d)\n", hit.start + 1, hit.end + 1)
                    : pat_output(subject.residues, hit, compiled);
      }
    }
  }
}

}  // namespace quorl
