/*
 * Gathers what the protein product of a coding region adds to the report: its residues, its names
 * and a note about its origin and conflicts. The product is found through the identifiers in the
 * region's product location. When it isn't in reach, there are no residues and it doesn't count as
 * local, but GatherProductGeneInfo still notes a conflict.
 */
#include "flatfile/legacy/features/coding_product.h"

#include "flatfile/legacy/features/genes.h"
#include "flatfile/text/flat_text.h"
#include "objects/descriptor.h"
#include "objects/features/feature.h"
#include "objects/features/gene_rna_protein.h"
#include "objects/registry_hooks.h"
#include "objects/residue_codes.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/registry.h"
#include "runtime/byte_store.h"
#include "runtime/text/paragraph_printer.h"
#include "seqaccess/features/ranges.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/record_texts.h"
#include "seqaccess/residues/seq_port.h"
#include "seqaccess/residues/translate.h"

namespace quorl {
namespace {

// If several parts have an identifier, the last one is taken.
Bioseq* product_of(const SeqFeat& coding_region) {
  const SeqId* id = nullptr;
  for (const SeqLoc& part : parts_of(coding_region.product)) {
    if (const SeqId* one = SeqLocId(&part)) id = one;
  }
  return id ? BioseqFind(id) : nullptr;
}

// Joins the texts about a protein, each once.
class ProteinNote {
 public:
  void add(const std::string& text) {
    if (text.empty() || text == text_) return;
    if (!text_.empty()) text_ += "; ";
    text_ += text;
  }
  void add(const char* before, std::string_view text) {
    if (has_text(text)) add(before + std::string(text));
  }
  const std::string& text() const { return text_; }

 private:
  std::string text_;
};

void add_comments(Bioseq* protein, ProteinNote& note) {
  for (const FeatureIndexContext& at : features_on(protein, SEQFEAT_PROT)) {
    const std::string_view comment = view(at.feature->comment);
    // Kinds after PROT_PREPROTEIN, such as mature and signal peptides, are pieces of the protein,
    // and their comments don't speak for the whole.
    const bool is_whole = record_of<ProtRef>(at.feature->data)->processed <= PROT_PREPROTEIN;
    if (is_whole && has_text(comment)) note.add(CheckEndPunctuation(comment, '.'));
  }
}

void add_descriptors(Bioseq* protein, Conflict conflict, ProteinNote& note) {
  const auto each_of = [&](uint8_t kind, auto visit) {  // the protein's own
    for (const DescriptorIndexContext& at : descriptors_of(protein, kind)) {
      // Ends the walk at the first inherited descriptor, which relies on the protein's own, at
      // level 0, coming first.
      if (at.level > 0) return;
      visit(*at.descriptor);
    }
  };
  each_of(DESCR_METHOD, [&](const SeqDescr& descriptor) {
    const char* method = StringForSeqMethod(int16_t(descriptor.data.int_value));
    // The method is left out when the conflict is a confirmed one.
    if (conflict != Conflict::confirmed) note.add("Method: ", view(method));
  });
  each_of(DESCR_COMMENT,
          [&](const SeqDescr& descriptor) { note.add("", view(record_of<char>(&descriptor))); });
  each_of(DESCR_MOLINFO, [&](const SeqDescr& descriptor) {
    const uint8_t technique = record_of<MolInfo>(&descriptor)->tech;
    // Standard techniques and conceptual translation aren't worth a note; only the others are
    // named.
    if (technique <= TECH_STANDARD || technique == TECH_CONCEPT_TRANS ||
        technique == TECH_CONCEPT_TRANS_A) {
      return;
    }
    note.add("Method: ", view(StringForSeqTech(technique)));
  });
  each_of(DESCR_PUB, [&](const SeqDescr& descriptor) {
    const auto* publication = record_of<Pubdesc>(&descriptor);
    note.add("This sequence comes from ", view(publication->comment));
    note.add("Map location ", view(publication->maploc));
  });
}

// `protein` may be null.
std::string GetProtRefComment(const SeqFeat& region, Bioseq* protein, Conflict conflict) {
  ProteinNote note;
  if (protein) {
    add_comments(protein, note);
    add_descriptors(protein, conflict, note);
  }
  // With a product of some length the two sequences disagree. Without one the translation itself
  // is blamed, unless the region is marked as an exception.
  if (conflict != Conflict::none) {
    if (region.product && SeqLocLen(region.product) > 0) {
      note.add("Protein sequence is in conflict with the conceptual translation");
    } else if (!region.except) {
      note.add("Coding region translates with internal stops");
    }
  }
  return note.text();
}

}  // namespace

std::optional<std::string> GetProductFromCDS(const Awp& run, const SeqFeat& coding_region) {
  // A length of zero or below, as for a location that can't be measured, counts as no product.
  if (!product_of(coding_region) || SeqLocLen(coding_region.product) <= 0) return std::nullopt;
  const OwnedSeqPort port(SeqPortNewByLoc(
      coding_region.product, run.flags.plain_residues ? SEQCODE_IUPACAA : SEQCODE_ZORVEAA));
  if (!port) return std::nullopt;
  std::string residues;
  for (uint8_t residue; (residue = SeqPortGetResidue(port.get())) != SEQPORT_EOF;) {
    // Tested before the marks of the port, which are dropped below, so that an invalid residue
    // keeps its place as X.
    if (residue == INVALID_RESIDUE) {
      residues += 'X';
    } else if (residue < SEQPORT_VIRT) {
      residues += static_cast<char>(residue);
    }
  }
  return residues;
}

// Local means that both sequences have the same entity number, so they were loaded as one record.
bool ProductIsLocal(const VQEntry& entry, const SeqFeat& coding_region) {
  const Bioseq* product = coding_region.product ? product_of(coding_region) : nullptr;
  return product &&
         ObjMgrGetEntityIDForPointer(product) == ObjMgrGetEntityIDForPointer(entry.sequence);
}

// Trailing X are cut from both sides first: "MKXX" equals "MK", but "MXK" and "MKK" differ. A
// region that can't be translated counts as different. `residues` is taken by value because it is
// trimmed here.
bool CompareTranslation(const SeqFeat& coding_region, std::string residues) {
  const Owned<ByteStore, Qel_BSFree> made(ProteinFromCdRegion(&coding_region, false));
  if (!made) return false;
  std::string translation(made->content.begin(), made->content.end());
  for (std::string* text : {&translation, &residues}) {
    while (text->ends_with('X')) text->pop_back();
  }
  return translation == residues;
}

// The names of the best protein feature go in first and the comment after them, so the notes keep
// that order. The comment is made even without a protein, as a conflict can be told from the
// region alone.
void GatherProductGeneInfo(const Awp& run, SortStruct& from, Conflict conflict) {
  const SeqFeat& region = *from.feature;
  Bioseq* protein = region.product ? product_of(region) : nullptr;
  FeatureIndexContext context;
  if (const SeqFeat* named = protein ? SeqMgrGetBestProteinFeature(protein, &context) : nullptr) {
    GetProtRefInfo(run, *record_of<ProtRef>(named->data), from.gene, from.notes);
  }
  const std::string comment = GetProtRefComment(region, protein, conflict);
  if (!comment.empty()) NoteToCharPtrStack(from.notes, comment);
}

}  // namespace quorl
