/*
 * Scores the HSPs of an ungapped search again, this time against subject letters read from the
 * database with their ambiguities. Each HSP is cut down to the part that still scores well or is
 * dropped, and the survivors then get new e-values and are reaped by them. The letters of one HSP
 * live in buffers that the next one overwrites, so each is scored before the next is read.
 */
#include "legacy_engine/scan/ambiguities.h"

#include <cstdlib>
#include <memory>
#include <vector>

#include "legacy_engine/core/search_block.h"
#include "legacy_engine/extend/linking.h"
#include "legacy_engine/extend/reaping.h"
#include "legacy_engine/extend/subject_scoring.h"
#include "search_core/engine/residue_codes.h"
#include "search_core/engine/translation.h"

namespace quorl {

namespace {

// The subject's letters that an HSP covers, with their ambiguities.
class TrueResidues {
 public:
  TrueResidues(const QuorlSearchBlk& search, int32_t oid) : search_(search), oid_(oid) {}

  // Null when they can't be read. They hold until the next call.
  const uint8_t* of(const QUORL_HSP& hsp) {
    const bool translated = translates_subject(search_.program);
    if (!readdb_get_bases(search_.database.get(), oid_, bases_of(hsp.subject, translated),
                          &bases_)) {
      return nullptr;
    }
    if (translated) return translate(hsp.subject.frame < 0);
    // Database codes become the engine's own, so that they can be compared with the query and
    // scored.
    for (uint8_t& base : bases_) base = ZORV4NA_TO_QUORLNA[base];
    return bases_.data();
  }

 private:
  ResidueRange bases_of(const QUORL_Seg& side, bool translated) const {
    // The range includes its last base, hence the one taken off the end.
    if (!translated) return {side.offset, side.end - 1};
    // With offset 10, frame 2 and length 5, the bases are 31 to 45 along the strand. For frame -2
    // in a subject of 100 bases they are 54 to 68 of the stored strand.
    const int32_t from = 3 * side.offset + std::abs(side.frame) - 1;
    const int32_t to = from + 3 * side.length - 1;
    if (side.frame > 0) return {from, to};
    const int32_t last = search_.subject.length - 1;
    return {last - to, last - from};
  }

  const uint8_t* translate(bool minus) {
    const auto length = static_cast<int32_t>(bases_.size());
    uint8_t* reverse = nullptr;
    // The reverse strand is allocated by the callee and freed when this method returns; the
    // residues stay in the member buffer.
    if (minus) GetReverseNuclSequence(bases_.data(), length, &reverse);
    const std::unique_ptr<uint8_t, FreedBy<std::free>> owned(reverse);
    residues_.resize(bases_.size() / 3 + 2);
    // The bases already begin at a codon of the HSP's frame, so only the strand matters here and
    // the frame is 1 or -1.
    QUORL_GetTranslation(bases_.data(), reverse, length, minus ? -1 : 1, residues_.data(),
                         search_.db_genetic_code);
    // Skips the spare byte in front of the first residue.
    return residues_.data() + 1;
  }

  const QuorlSearchBlk& search_;
  int32_t oid_;
  std::vector<uint8_t> bases_, residues_;
};

// The best part of an HSP.
struct BestPart {
  // Stays zero when no sum rises above zero.
  int32_t score = 0;
  int32_t identities = 0;
  int32_t begin = 0, end = 0;  // pairs of the HSP
};

// The first part that reaches the cutoff; what comes after a negative sum is not looked at then.
BestPart best_part(const QuorlSearchBlk& search, const QUORL_HSP& hsp, const uint8_t* subject) {
  const PairScores scores = pair_scores_of(search);
  const uint8_t* query = search.contexts[static_cast<size_t>(hsp.context)].query->sequence;
  BestPart best;
  int32_t begin = 0;
  int32_t sum = 0;
  int32_t identities = 0;
  // With pair scores 1, 1, -3, 1, 1, 1 and a cutoff of 3, the sum falls to -1 at the third pair.
  // The best of 2 is forgotten, and the part from 3 to 6 wins with 3.
  for (int32_t i = 0; i < hsp.query.length; ++i) {
    const int32_t position = hsp.query.offset + i;
    sum += scores(query, position, subject[i]);
    identities += query[position] == subject[i];
    // Only a higher sum counts, so a tail that adds nothing to the score is left out.
    if (sum > best.score) {
      best = {sum, identities, begin, i + 1};
    } else if (sum < 0) {
      if (best.score >= search.parameters.cutoff_s2) break;
      best = {};
      begin = i + 1;
      sum = identities = 0;
    }
  }
  return best;
}

void cut(QUORL_Seg* side, const BestPart& part) {
  // The end is worked out before the offset moves, as both count from the old offset: offset 100
  // and part 3 to 6 give 103 to 106.
  side->end = side->offset + part.end;
  side->offset += part.begin;
  side->length = part.end - part.begin;
}

}  // namespace

int16_t QuorlReevaluateWithAmbiguities(QuorlSearchBlk* search, int32_t oid) {
  const QUORL_ParameterBlk& parameters = search->parameters;
  const bool translated = translates_subject(search->program);
  if (!translated && search->program != kLegacyQuorln) return 0;
  if (parameters.gapped || parameters.skip_reevaluation) return 0;
  if (!search->database || !search->hit_list || search->hit_list->hsp_array.empty()) return 0;
  // A translated subject without ambiguities is left as it is; nucleotide subjects are scored
  // again either way.
  if (translated && !readdb_ambchar_present(search->database.get(), oid)) return 0;

  QUORL_HitList& hits = *search->hit_list;
  TrueResidues residues(*search, oid);
  for (QUORL_HSP*& hsp : hits.hsp_array) {
    const uint8_t* subject = residues.of(*hsp);
    if (!subject) return 1;
    const BestPart part = best_part(*search, *hsp, subject);
    if (part.score < parameters.cutoff_s2) {
      hits.drop(hsp);
      continue;
    }
    hsp->score = part.score;
    hsp->num_ident = part.identities;
    // An ungapped HSP pairs its letters one to one, so the same part cuts both sides.
    cut(&hsp->query, part);
    cut(&hsp->subject, part);
  }
  HspArrayPurge(&hits.hsp_array);

  // The scores have changed, so e-values must be computed anew before anything is reaped by them.
  s_RoundDownOddScores(search);
  if (parameters.sum_statistics) {
    QuorlLinkHsps(search);
  } else {
    QuorlGetNonSumStatsEvalue(search);
  }
  QuorlReapHitlistByEvalue(search);
  return 0;
}

}  // namespace quorl
