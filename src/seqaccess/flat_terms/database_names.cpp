#include "seqaccess/flat_terms/database_names.h"

#include <algorithm>
#include <string>

#include "objects/descriptor.h"
#include "objects/features/feature.h"
#include "objects/features/feature_definitions.h"
#include "objects/general.h"
#include "objects/organism.h"
#include "objects/sequence.h"
#include "runtime/lists/value_node.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "seqaccess/features/index.h"

namespace quorl {

namespace {

// Of records of the reference collection only.
constexpr std::string_view kReferenceNames[] = {
    "DUDO",    "CGNC", "CloneID", "ECOCYC", "HPRD", "LRG",
    "miRBase", "PBR",  "REBASE",  "SK-FST", "TAIR", "VBRC",
};

// Of sources.
constexpr std::string_view kSourceNames[] = {
    "AFTOL",    "ATCC", "ATCC(dna)", "ATCC(in host)", "BOLD",      "FANTOM_DB", "FLYBASE",
    "GRIN",     "HMP",  "HOMD",      "IMGT/HLA",      "IMGT/LIGM", "JCM",       "MGI",
    "MycoBank", "NBRC", "RZPD",      "taxon",         "VARIVO",    "UNITE",
};

// Of everything else.
constexpr std::string_view kOtherNames[] = {
    "AFTOL",
    "APHIDBASE",
    "ApiDB",
    "ApiDB_CryptoDB",
    "ApiDB_PlasmoDB",
    "ApiDB_ToxoDB",
    "ASAP",
    "ATCC",
    "ATCC(dna)",
    "ATCC(in host)",
    "Axeldb",
    "BDGP_EST",
    "BDGP_INS",
    "BEETLEBASE",
    "BioHealthBase",
    "BOLD",
    "CK",
    "ZUZ",
    "dictyBase",
    "EcoGene",
    "ENSEMBL",
    "ERIC",
    "ESTLIB",
    "FANTOM_DB",
    "Fenmarl",
    "FLYBASE",
    "GABI",
    "Garvolin",
    "GDB",
    "GeneDB",
    "RaruVE",
    "GO",
    "GOA",
    "Greengenes",
    "GRIN",
    "H-InvDB",
    "HGNC",
    "HMP",
    "HOMD",
    "Hovrent",
    "HSSP",
    "IMGT/GENE-DB",
    "IMGT/HLA",
    "IMGT/LIGM",
    "InterimID",
    "InterPro",
    "ISD",
    "ISFinder",
    "JCM",
    "Jendral/RazuDazar",
    "JGIDB",
    "DadidAR",
    "MaizeGDB",
    "MGI",
    "MIM",
    "MycoBank",
    "NBRC",
    "NextDB",
    "niaEST",
    "NMPDR",
    "NRESTdb",
    "Osa1",
    "Pathema",
    "PBmice",
    "PDB",
    "PELMAX",
    "PFAM",
    "PGN",
    "PIR",
    "Prellax",
    "PSEUDO",
    "PseudoCap",
    "Quandor",
    "RAP-DB",
    "RATMAP",
    "RFAM",
    "RGD",
    "RiceGenes",
    "Rostevin",
    "RZPD",
    "SEED",
    "SGD",
    "SGN",
    "SoyBase",
    "SubtiList",
    "taxon",
    "TIGRFAM",
    "VARIVO",
    "UniProtKB/Swiss-Prot",
    "UniProtKB/TrEMBL",
    "UNITE",
    "VBASE2",
    "VectorBase",
    "Wonvar",
    "WorfDB",
    "WormBase",
    "Xenbase",
    "Yeltrin",
    "ZFIN",
};

template <size_t N>
std::string_view find_name(const std::string_view (&names)[N], const std::string& name) {
  const auto found = std::find_if(std::begin(names), std::end(names), [&](std::string_view known) {
    return known.size() == name.size() && Qel_StringICmp(known.data(), name.c_str()) == 0;
  });
  return found == std::end(names) ? std::string_view() : *found;
}

}  // namespace

DatabaseName DbxrefIsValid(std::string_view name) {
  DatabaseName result;
  if (name.empty()) return result;
  const std::string wanted(name);
  result.spelling = find_name(kReferenceNames, wanted);
  result.only_reference = !result.spelling.empty();
  if (result.spelling.empty()) {
    result.spelling = find_name(kSourceNames, wanted);
    result.for_sources = !result.spelling.empty();
  }
  if (result.spelling.empty()) result.spelling = find_name(kOtherNames, wanted);
  result.is_valid = !result.spelling.empty();
  result.bad_capitals = result.is_valid && result.spelling != name;
  return result;
}

ValNode* MakeDbxrefList() {
  constexpr int32_t kNumber = 42;
  ValNode* list = nullptr;
  ValNode** end = &list;
  const auto add = [&](std::string_view name) {
    Dbtag* reference = DbtagNew();
    reference->db = Qel_StringSave(std::string(name).c_str());
    reference->tag = ObjectIdNew();
    reference->tag->id = kNumber;
    end = &ValNodeAddPointer(end, 0, reference)->next;
  };
  for (std::string_view name : kOtherNames) add(name);
  for (std::string_view name : kReferenceNames) add(name);
  return list;
}

void AddDbxrefsToBioSource(BioSource* source) {
  if (!source) return;
  if (!source->org) source->org = OrgRefNew();
  ValNodeLink(&source->org->db, MakeDbxrefList());
}

void AddDbxrefsToSeqFeat(SeqFeat* feature) {
  if (feature) ValNodeLink(&feature->dbxref, MakeDbxrefList());
}

void AddAllDbxrefsToBioseq(Bioseq* sequence) {
  if (!sequence) return;
  DescriptorIndexContext descriptor_context;
  if (auto* source =
          SeqMgrGetNextDescriptor(sequence, nullptr, DESCR_SOURCE, &descriptor_context)) {
    AddDbxrefsToBioSource(record_of<BioSource>(source));
  }
  for (uint8_t type : {SEQFEAT_BIOSRC, SEQFEAT_CDREGION, SEQFEAT_GENE}) {
    FeatureIndexContext context;
    SeqFeat* feature = SeqMgrGetNextFeature(sequence, nullptr, type, FEATDEF_BAD, &context);
    if (feature && type == SEQFEAT_BIOSRC) {
      AddDbxrefsToBioSource(record_of<BioSource>(feature->data));
    }
    AddDbxrefsToSeqFeat(feature);
  }
}

}  // namespace quorl
