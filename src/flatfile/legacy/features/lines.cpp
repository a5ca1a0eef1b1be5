/*
 * Prints one feature of an entry as a paragraph, on one path for nucleotides and another for
 * proteins. Either path takes the feature at the paragraph's index, turns it into a
 * PrintedFeature, gathers qualifiers on that and notes in the SortStruct, and hands the result to
 * PrintImpFeat. Gene and notes of the SortStruct are working storage on the way and are put back
 * at the end. Whatever belongs in the joined note has to be stacked before ComposeVQQuals runs,
 * since that call reads the notes.
 */
#include "flatfile/legacy/features/lines.h"

#include <algorithm>
#include <functional>
#include <string>
#include <utility>

#include "flatfile/items.h"
#include "flatfile/legacy/features/check.h"
#include "flatfile/legacy/features/conversion.h"
#include "flatfile/legacy/features/import_feature.h"
#include "flatfile/legacy/features/notes.h"
#include "flatfile/legacy/features/qualifiers.h"
#include "flatfile/legacy/location_text.h"
#include "flatfile/legacy/messages.h"
#include "flatfile/text/flat_text.h"
#include "objects/features/feature.h"
#include "objects/features/gene_rna_protein.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "seqaccess/features/placement.h"

namespace quorl {
namespace {

// A feature for the time of its paragraph: what printing notes in it is forgotten afterwards.
class FeatureInPrint {
 public:
  // The copies are taken here, so the guard has to stand before the first step that changes gene
  // or notes.
  explicit FeatureInPrint(SortStruct& feature)
      : feature_(feature), gene_(feature.gene), notes_(feature.notes) {}
  // Runs on each way out after the guard is made, early returns included.
  ~FeatureInPrint() {
    feature_.gene = std::move(gene_);
    feature_.notes = std::move(notes_);
  }
  FeatureInPrint(const FeatureInPrint&) = delete;
  FeatureInPrint& operator=(const FeatureInPrint&) = delete;

 private:
  SortStruct& feature_;
  GeneStruct gene_;
  NoteStruct notes_;
};

// Null without a feature list, for a negative index and for one past the end: of three features, 0
// to 2 are valid. The printers then write nothing.
SortStruct* feature_in_turn(const Awp& run, VQEntry& entry) {
  if (!entry.features || run.paragraph_index < 0) return nullptr;
  FeatureList& features = entry.features->main;
  const auto place = static_cast<size_t>(run.paragraph_index);
  return place < features.size() ? &features[place] : nullptr;
}

void warn(const Awp& run, int32_t subcode, const char* problem) {
  if (run.error_messages) post_error(kLegacyFlat, SEV_WARNING, 6, subcode, "%s", problem);
}

// The names of a protein or of a peptide that is cut from it.
void AddProteinQuals(const ProtRef& protein, PrintedFeature& to, NoteStruct& notes) {
  for (const ValNode& node : each(protein.name)) {
    const char* name = record_of<char>(&node);
    if (!name) continue;
    // Just the first node can become the product. If it has no text it is skipped, and the second
    // name still goes to the notes.
    if (&node == protein.name) {
      AddVQQual(to.qualifiers, "product", name);
    } else {
      NoteToCharPtrStack(notes, name);
    }
  }
  if (protein.desc) AddVQQual(to.qualifiers, "name", protein.desc);
  for (const ValNode& number : each(protein.ec)) {
    if (number.data.pointer_value) {
      AddVQQual(to.qualifiers, "EC_number", record_of<char>(&number));
    }
  }
}

// The gene's name comes first, a protein's residues last.
void order_qualifiers(const SeqFeat& feature, Qualifiers& qualifiers) {
  // The partitions are stable, so the other qualifiers keep their order among themselves.
  const auto is = [](const char* name) {
    return [name](const PrintedQualifier& one) { return one.name == name; };
  };
  if (feature.data.choice == SEQFEAT_CDREGION) {
    std::ranges::stable_partition(qualifiers, std::not_fn(is("translation")));
  } else if (feature.data.choice == SEQFEAT_GENE) {
    std::ranges::stable_partition(qualifiers, is("gene"));
  }
}

// The record tells the frame of a whole coding region, and a stretch may begin within.
void count_codons_from(const SeqLoc* stretch, const SeqFeat& feature, Qualifiers& qualifiers) {
  for (PrintedQualifier& one : qualifiers) {
    if (one.name != "codon_start" || !one.value || one.value->size() != 1) continue;
    // Single digits from 1 to 3 are converted; a value such as "0" or "12" stays as it was.
    const int frame = one.value->front() - '0';
    if (frame < 1 || frame > 3) continue;
    one.value = std::to_string(frame_in_stretch(frame, feature.location, stretch));
  }
}

}  // namespace

void PrintNAFeatByNumber(Awp& run, VQEntry& entry) {
  SortStruct* from = feature_in_turn(run, entry);
  if (!from) return;
  const SeqFeat& feature = *from->feature;
  const uint8_t kind = feature.data.choice;
  if (run.mode == MODE_PARTIAL_REPORT && kind != SEQFEAT_CDREGION) return;
  // Stands before the conversion, which is handed the whole SortStruct.
  const FeatureInPrint in_print(*from);
  PrintedFeature to;
  if (ConvertToNAImpFeat(run, entry, *from, to) != Conversion::print) return;
  FeatureInMessages about(to.key.c_str());
  // The location is worked out before the tests below, because their messages carry the key and
  // the location's text.
  const bool has_location = CheckAndGetNAFeatLoc(run, entry, to);
  about.set(to.key.c_str(), to.location_text.c_str());
  if (!has_location) return warn(run, 10, "Unparsable location");
  if (from->duplicate) return warn(run, 7, "Duplicated feature dropped");
  if (kind == SEQFEAT_GENE && !run.show_gene) return;

  // Comes before ComposeVQQuals, as a code break may stack a note of its own.
  if (kind == SEQFEAT_CDREGION) {
    ComposeCodeBreakQuals(run, entry, *from, to);
    if (run.flags.genetic_code) GetGeneticCode(feature, to);
  }
  GetNonGeneQuals(run, feature, to, from->notes);
  // Has to follow the step that copies the record's qualifiers, codon_start among them.
  if (run.location) count_codons_from(run.location, feature, to.qualifiers);
  LookForPartialImpFeat(to);
  ComposeVQQuals(run, entry, *from, to);
  // May change key and qualifiers, so they are put in order after it.
  const bool is_valid = ValidateNAImpFeat(run, &feature, to);
  order_qualifiers(feature, to.qualifiers);
  // Added once the notes are joined and the feature is validated: this text stays a qualifier of
  // its own and isn't compared with the other notes.
  if (const std::string evidence = mRNAFeatEvidenceComment(feature); !evidence.empty()) {
    AddVQQual(to.qualifiers, "note", evidence);
  }
  // An invalid feature is still printed unless the run asks to drop such features.
  if (is_valid || !run.flags.drop_invalid) PrintImpFeat(run, entry, std::move(to), &from->item);
}

// Unlike on nucleotides, duplicates are passed over without a message, and qualifiers are gathered
// before the conversion.
void PrintAAFeatByNumber(Awp& run, VQEntry& entry) {
  SortStruct* from = feature_in_turn(run, entry);
  if (!from || from->duplicate) return;
  const SeqFeat& feature = *from->feature;
  const uint8_t kind = feature.data.choice;
  if (kind == SEQFEAT_GENE && !run.show_gene) return;
  const FeatureInPrint in_print(*from);
  PrintedFeature to;
  GetNonGeneQuals(run, feature, to, from->notes);
  // Names go in before ComposeVQQuals, which then finds a product present and sends the gene's
  // products to the notes.
  if (kind == SEQFEAT_PROT) {
    AddProteinQuals(*record_of<ProtRef>(feature.data), to, from->notes);
  }
  if (ConvertToAAImpFeat(run, entry, *from, to) != Conversion::print) return;
  ComposeVQQuals(run, entry, *from, to);

  // A coding region covers its product here, and tells where it lies itself.
  if (kind == SEQFEAT_CDREGION) {
    // A location that was mapped beforehand is kept; coded_by is made from the feature's own
    // location in either case.
    if (!from->mapped_location && feature.product) to.location = feature.product;
    const auto place = FlatLoc(entry.sequence, feature.location);
    if (place) AddVQQual(to.qualifiers, "coded_by", *place);
    if (run.flags.genetic_code) GetGeneticCode(feature, to);
  }
  // Left until now because a coding region may just have changed its location. Without a text the
  // paragraph is printed all the same.
  if (to.location_text.empty()) {
    to.location_text = FlatLoc(entry.sequence, to.location, run.error_messages).value_or("");
  }
  // Searches the location's text for signs of a partial end, so that text has to be settled first.
  LookForPartialImpFeat(to);
  PrintImpFeat(run, entry, std::move(to), nullptr);
}

}  // namespace quorl
