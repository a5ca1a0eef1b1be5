// The text of a feature: its key and location, with the qualifiers below them.

#include "flatfile/blocks.h"
#include "flatfile/citation/references.h"
#include "flatfile/features/column_table.h"
#include "flatfile/features/gather_values.h"
#include "flatfile/features/qualifier_text.h"
#include "flatfile/items.h"
#include "flatfile/text/links.h"
#include "objects/entry.h"
#include "objects/features/feature.h"
#include "objects/features/feature_definitions.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objmgr/entries.h"
#include "objmgr/kx_cache.h"
#include "runtime/byte_store.h"
#include "runtime/text/text.h"
#include "seqaccess/features/placement.h"
#include "seqaccess/flat_terms/flat_location.h"
#include "seqaccess/locations/product_mapping.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/bioseq_access.h"
#include "seqaccess/residues/seq_stream.h"

namespace quorl {

namespace {

using OwnedLocation = Owned<SeqLoc, SeqLocFree>;

// Where the feature is shown.
bool place(ShownFeature& shown) {
  const SeqFeat& feature = shown.feature;
  const bool keeps_own = shown.block.placement == Placement::own;
  switch (shown.block.placement) {
    case Placement::own:
      break;
    case Placement::from_protein:
      shown.coding_region = feature_at(shown.block.coding_region);
      if (shown.coding_region) {
        shown.placed.reset(aaFeatLoc_to_dnaFeatLoc(shown.coding_region, feature.location));
      }
      break;
    case Placement::coding_on_protein:
      shown.placed.reset(dnaLoc_to_aaLoc(&feature, feature.location, true, nullptr, false));
      if (shown.placed) FreeAllFuzz(shown.placed.get());
      break;
    case Placement::transcript_on_genome:
      if (const SeqFeat* transcript = SeqMgrGetRNAgivenProduct(shown.context.bioseq, nullptr)) {
        shown.placed.reset(productLoc_to_locationLoc(transcript, feature.location));
      }
      break;
    case Placement::gene_on_transcript:
    case Placement::protein_on_itself:
      shown.placed = whole_stretch(shown.job, shown.section.bioseq);
      break;
  }
  shown.location = keeps_own ? feature.location : shown.placed.get();
  return shown.location;
}

std::string key_of(const ShownFeature& shown) {
  const uint8_t subtype = shown.block.subtype;
  const FFJob& job = shown.job;
  if (subtype == FEATDEF_BAD && shown.feature.data.choice == SEQFEAT_IMP) {
    return std::string(view(record_of<ImpFeat>(shown.feature.data)->key));
  }
  if (shown.on_protein_page) {
    switch (subtype) {
      case FEATDEF_REGION:
        return "Region";
      case FEATDEF_BOND:
        return "Bond";
      case FEATDEF_SITE:
        return "Site";
    }
    if (shown.block.placement == Placement::protein_on_itself && subtype >= FEATDEF_PREPROTEIN &&
        subtype <= FEATDEF_TRANSIT_PEPTIDE_AA) {
      return "Precursor";
    }
  } else if (subtype == FEATDEF_PREPROTEIN && shown.on_nucleotides && !shown.reference_collection) {
    return "misc_feature";
  }
  if (job.is_strict() && subtype == FEATDEF_CLONE) return "misc_feature";
  if (job.is_strict() && subtype == FEATDEF_REPEAT_UNIT) return "repeat_region";
  return FindKeyFromFeatDefType(subtype, true);
}

// The text of the location. `mapped` gets it as the shown stretch has it, if that isn't everything.
std::string feature_location(const ShownFeature& shown, OwnedLocation& mapped) {
  FFJob& job = shown.job;
  if (job.location) mapped = in_shown_stretch(job, shown.location);
  if (job.location && !mapped) return "";
  const SeqFeat& feature = shown.feature;
  if (feature.data.choice == SEQFEAT_IMP && !mapped) {  // its text is about the whole sequence
    const std::string_view text = view(record_of<ImpFeat>(feature.data)->loc);
    if (has_text(text)) return std::string(text);
  }
  return FFFlatLoc(shown.section.target, mapped ? mapped.get() : shown.location, job.master_style,
                   &job.release_problem);
}

void note_record_kind(ShownFeature& shown) {
  const Bioseq* target = shown.section.target;
  shown.reference_collection = shown.job.reference_conventions;
  for (const SeqId& id : each(target->id)) {
    shown.reference_collection |= id.choice == SEQID_OTHER;
    shown.international |= is_international(id.choice);
    shown.embl_or_ddbj |= id.choice == SEQID_EMBL || id.choice == SEQID_DDBJ ||
                          id.choice == SEQID_TPE || id.choice == SEQID_TPD;
  }
  shown.product_set = Bioseq_set_class(top_entry_of(target)) == SETCLASS_GEN_PROD_SET;
  shown.on_protein_page = shown.job.format == FLAT_PELGRITH && target->mol == MOL_AA;
  shown.on_nucleotides = is_nucleotide(target->mol);
}

QualifierStarts add_qualifiers(const ShownFeature& shown, FFString& text) {
  QualValueArray values;
  gather_values(shown, values);
  QualifierStarts starts;
  FormatFeatureBlockQuals(shown, values, text, starts);
  return starts;
}

}  // namespace

std::string FormatFeatureBlock(FFJob& job, FFSection& section, const FFBlock& given) {
  const auto& block = static_cast<const FFFeatBlock&>(given);
  if (block.gap) {
    return FormatFeatureBlockEx(job, section, block, *block.gap->feature, block.gap->context());
  }
  FeatureIndexContext context = {};
  const SeqFeat* feature = feature_at(block.item, &context);
  if (!feature) return "";
  if (job.format == FLAT_TABLE) {
    return PrintFtableLocAndQuals(job, section.bioseq, *feature, context);
  }
  return FormatFeatureBlockEx(job, section, block, *feature, context);
}

std::string FormatFeatureBlockEx(FFJob& job, FFSection& section, const FFFeatBlock& block,
                                 const SeqFeat& feature, const FeatureIndexContext& context) {
  ShownFeature shown(job, section, block, feature, context);
  note_record_kind(shown);
  if (!place(shown)) return "";
  OwnedLocation mapped;
  const std::string location = feature_location(shown, mapped);
  if (location.empty()) return "";

  Paragraph text = job.FFStartPrint(kFeatureLayout);
  std::string key = key_of(shown);
  const bool has_page = !job.location && Qel_StringICmp(key.c_str(), "gap") != 0;
  const uint32_t item_id = key == "Precursor" ? 0 : block.item.item_id;
  const size_t start = text.size();
  if (has_page) {
    FF_asn2vq_www_featkey(job, text, key, feature, item_id);
  } else {
    text.add(key);
  }
  text.pad_to(start + 16).add(location).add("\n");
  const QualifierStarts starts = add_qualifiers(shown, text);
  if (section.exchange) {
    section.exchange->AddFeatureToVqseq({key, location, text.text(), starts,
                                         mapped ? mapped.get() : shown.location,
                                         job.master_style ? section.target : nullptr});
  }
  return text.FFEndPrint();
}

namespace {

std::string StripLeadingSpaces(std::string_view lines) {
  std::string text;
  bool is_start = true;
  for (const char c : lines) {
    if (is_start && c == ' ') continue;
    text += c;
    is_start = c == '\n';
  }
  return text;
}

}  // namespace

std::string FormatFeatureQuals(const SeqFeat* feature) {
  Bioseq* sequence = feature ? BioseqFindFromSeqLoc(feature->location) : nullptr;
  if (!sequence) return "";
  index_features_once(sequence);
  FeatureIndexContext context = {};
  if (!SeqMgrGetDesiredFeature(0, sequence, 0, 0, feature, &context)) return "";
  FFJob job;
  job.entity_id = sequence->index.entity_id;
  job.mode = FlatMode();  // the rules of none
  job.hide_translations = true;
  FFSection section;
  section.target = section.bioseq = sequence;
  FFFeatBlock block(item_of(context));
  block.subtype = context.subtype;
  ShownFeature shown(job, section, block, *feature, context);
  note_record_kind(shown);
  place(shown);
  Paragraph text = job.FFStartPrint({.column = 0, .continuation = 21, .unbroken = 21});
  add_qualifiers(shown, text);
  return StripLeadingSpaces(text.FFEndPrint());
}

std::string FormatFeatHeaderBlock(FFJob& job, FFSection& section, const FFBlock&) {
  if (job.format != FLAT_TABLE) return "";
  const SeqId* id = SeqIdFindBest(section.bioseq->id, 0);
  if (!id) return "";
  const Owned<SeqId, SeqIdSetFree> known(id->choice == SEQID_KX ? GetSeqIdForKX(id->data.int_value)
                                                                : nullptr);
  if (known) id = known.get();
  if (id->choice == SEQID_LOCAL) {
    const std::string_view name = view(record_of<ObjectId>(id)->str);
    if (name.find_first_of(" \t\n\r") != name.npos) {
      return ">Feature lcl|\"" + std::string(name) + "\"\n";
    }
  }
  return ">Feature " + seqid_text(id, SEQID_TEXT_FASTA_SHORT) + "\n";
}

}  // namespace quorl
