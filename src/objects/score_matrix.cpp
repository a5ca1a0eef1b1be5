/*
 * Describes the records of a position-specific score matrix, from the counts and ratios behind it
 * to the parameters of its blocks and loops, and leaves reading and writing to the codecs named
 * for each field. Lists of numbers normally become one node per number. For the two longest lists
 * a reader can attach vectors to the stream as an option; their codec looks for that option and
 * fills the vectors instead.
 */
#include "objects/score_matrix.h"

#include "objects/codec/codec.h"
#include "objects/codec/selection.h"
#include "objects/entry.h"
#include "objects/general.h"
#include "objects/module_texts.h"
#include "runtime/asn/value_lists.h"

namespace quorl {

namespace {
constexpr std::string_view texts[] = {modules::kZorvScoreMat_asn};
// A matrix holds its query as a sequence entry, so the definitions of entries must be loaded
// first.
constexpr bool (*needs[])() = {SeqSetAsnLoad};
}  // namespace

constinit Unit matrix_unit{.tree_name = "scoremat.h", .texts = texts, .needs = needs};
bool objscorematAsnLoad() { return matrix_unit.load(); }

namespace {

constexpr Unit& unit = matrix_unit;
constexpr auto& integers = nodes<number<int32_t>>;
constexpr auto& reals = nodes<number<double>>;
constexpr auto& entry = by_functions<SeqEntry, SeqEntryAsnRead, SeqEntryAsnWrite, SeqEntryFree>;

// A list that stays empty when the stream has a vector for its numbers.
template <const auto& list, auto PssmNumbers::*vector>
class LongList final : public Like<list> {
 public:
  // Without the option the numbers become nodes as in any other list. With it they go to the
  // vector and the record's own member gets none, so code that handles such a record must take the
  // numbers from the vector. Only reading differs; the other operations come from `Like<list>`.
  bool read(void* field, AsnIo* in, AsnType* type) const override {
    auto* numbers = option_of<PssmNumbers>(in, kMatrixOptions, kPssmNumbers);
    return numbers ? AsnReadNumbers(in, type, &(numbers->*vector)) : list.read(field, in, type);
  }
};
constexpr LongList<reals, &PssmNumbers::freqRatios> ratios;
constexpr LongList<integers, &PssmNumbers::scores> scores;

}  // namespace

// Numbers are always written, so that readers need no defaults.
#define NUMBER(field) FIELD(field).always_written()

RECORD(PssmIntermediateData, "PssmIntermediateData", FIELD_AS(resFreqsPerPos, integers),
       FIELD_AS(weightedResFreqsPerPos, reals), FIELD_AS(freqRatios, ratios),
       FIELD_AS(informationContent, reals), FIELD_AS(gaplessColumnWeights, reals),
       FIELD_AS(sigma, reals), FIELD_AS(intervalSizes, integers),
       FIELD_AS(numMatchingSeqs, integers))
RECORD(PssmFinalData, "PssmFinalData", FIELD_AS(scores, scores), FIELD(lambda), FIELD(kappa),
       FIELD(h), NUMBER(scalingFactor).absent_as(1), NUMBER(lambdaUngapped), NUMBER(kappaUngapped),
       NUMBER(hUngapped))
RECORD(Pssm, "Pssm", NUMBER(isProtein).absent_as(true), FIELD(identifier), FIELD(numRows),
       FIELD(numColumns), FIELD_AS(rowLabels, nodes<text>), NUMBER(byRow), FIELD_AS(query, entry),
       FIELD(intermediateData), FIELD(finalData))

RECORD(BlockProperty, "BlockProperty", FIELD(type), NUMBER(intvalue), FIELD(textvalue))
RECORD(CoreBlock, "CoreBlock", FIELD(start), FIELD(stop), NUMBER(minstart), NUMBER(maxstop),
       FIELD_AS(property, list<kBlockProperty>))
RECORD(LoopConstraint, "LoopConstraint", NUMBER(minlength), NUMBER(maxlength).absent_as(100000))
RECORD(CoreDef, "CoreDef", FIELD(nblocks), FIELD_AS(blocks, list<kCoreBlock>),
       FIELD_AS(loops, list<kLoopConstraint>))
RECORD(DomdbmakeParameters, "DomdbmakeParameters", FIELD(matrixName), NUMBER(gapOpen),
       NUMBER(gapExtend))
RECORD(PssmParameters, "PssmParameters", NUMBER(pseudocount), FIELD(rpsdbparams),
       FIELD(constraints))
RECORD(PssmWithParameters, "PssmWithParameters", FIELD(pssm), FIELD(params))

PssmWithParameters* read_matrix_record(AsnIo* in, PssmNumbers* numbers) {
  // The option holds the caller's pointer, so `numbers` must outlive the read. It is removed
  // whether or not the read succeeds; otherwise a later read from the same stream would put its
  // numbers into the same vectors.
  AsnIoOptionNew(in, kMatrixOptions, kPssmNumbers, {numbers}, nullptr);
  PssmWithParameters* record = PssmWithParametersAsnRead(in, nullptr);
  AsnIoOptionFree(in, kMatrixOptions, kPssmNumbers);
  return record;
}

}  // namespace quorl
