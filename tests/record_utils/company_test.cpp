// What the services of this folder tell of records beside others of the same names.
#include "tests/record_utils/company.h"

#include <gtest/gtest.h>

#include <string>

#include "objects/features/gene_rna_protein.h"
#include "record_utils/entries.h"
#include "record_utils/fields/field_values.h"
#include "record_utils/genes.h"
#include "record_utils/maps/map_genes.h"
#include "tests/discrepancy/one_gene_record.h"

namespace quorl {
namespace {

// The question is asked six times: alone, read first and read second, each with and without a
// submission. Calling step before each lookup makes the namesake the record found last, so a
// lookup by name alone would be led to it.
TEST(ServiceCompany, OfTheSameNamesChangesNoAnswer) {
  expect_same_in_company(one_gene_record(), namesake_record(), [](SeqEntry* entry, auto step) {
    // Genes and entity numbers are read from the index, so it must be built before the features
    // are visited.
    SeqMgrIndexFeatures(ObjMgrGetEntityIDForChoice(entry), nullptr);
    std::string answers;
    each_feature_in(entry, [&](SeqFeat& feature) {
      step();
      if (const GeneRef* gene = gene_of(GetGeneForFeature(&feature))) answers += gene->locus;
      step();
      answers += GetQualFromFeature(&feature, {FIELD_FEATURE, FEATUREFIELD_PRODUCT}).value_or("-");
      step();
      const Bioseq* sequence = GetBioseqGivenSeqLoc(feature.location, feature.index.entity_id);
      answers += sequence ? " " + std::to_string(sequence->length) + "\n" : " nowhere\n";
      step();
      const SeqFeat* known =
          SeqMgrGetDesiredFeature(feature.index.entity_id, nullptr, 0, 0, &feature, nullptr);
      // Compared here and not written to the answers, since addresses differ from one copy of the
      // record to the next.
      EXPECT_EQ(known, &feature);
    });
    step();
    for (const std::string& name : BuildGeneList(entry)) answers += name + "\n";
    return answers;
  });
}

}  // namespace
}  // namespace quorl
