/*
 * Builds the one-line title of a sequence under the record rules. The constructor gathers the
 * descriptors, the technique and, where they matter, the keywords. make() then takes the stored
 * title or, failing that, composes a text, cuts off an old mark and stray ends, and sets a fresh
 * mark before it and a suffix for the technique behind it. The private methods read only what the
 * constructor gathered and change none of it. The free functions at the end run this for a string,
 * a new C string or a caller's buffer.
 */
#include "seqaccess/titles/record_title.h"

#include "objects/database_blocks.h"
#include "objects/descriptor.h"
#include "objects/features/feature.h"
#include "objects/general.h"
#include "objects/location.h"
#include "objects/organism.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "seqaccess/records/bioseq_context.h"
#include "seqaccess/records/delta_gaps.h"
#include "seqaccess/titles/feature_title.h"
#include "seqaccess/titles/record_kind.h"
#include "seqaccess/titles/source_title.h"
#include "seqaccess/titles/title.h"

namespace quorl {

namespace {

constexpr TitleRules kRules = TitleRules::record;

// Removes a mark such as "TPA_exp:" from the start of a title.
void strip_mark(std::string* text) {
  // Removes at most one mark, in any letter case. The blank that follows the mark stays, so the
  // caller trims afterwards.
  for (std::string_view mark : {"TPA:", "TSA:", "TPA_exp:", "TPA_inf:", "TPA_reasm:"}) {
    if (same_ignoring_case(std::string_view(*text).substr(0, mark.size()), mark)) {
      text->erase(0, mark.size());
      return;
    }
  }
}

class RecordTitle {
 public:
  // The initializers depend on one another: find() reads sequence_ and context_, technique_ needs
  // info_, and phase_ needs technique_. Members are initialized in the order of their declaration,
  // so that order has to stay as it is.
  RecordTitle(Bioseq* sequence, bool all_protein_names)
      : sequence_(sequence),
        all_protein_names_(all_protein_names),
        context_(BioseqContextNew(sequence)),
        kind_(sequence->id),
        info_(find<MolInfo>(DESCR_MOLINFO)),
        source_(find<BioSource>(DESCR_SOURCE)),
        technique_(info_ ? info_->tech : uint8_t{0}),
        phase_(high_throughput_phase(technique_)) {
    // Keywords matter only to the phase suffixes, pooled clones and the third-party mark, so other
    // records skip the search for them.
    if (phase_ < 0 && !kind_.third_party) return;
    const auto* block = find<VQBlock>(DESCR_MARDECK);
    const auto* embl = find<EMBLBlock>(DESCR_EMBL);
    // The EMBL block counts only if the other block is missing or has no keywords; the two lists
    // are not merged.
    keywords_ = Keywords(block && block->keywords ? block->keywords
                         : embl                   ? embl->keywords
                                                  : nullptr);
  }
  // The context belongs to this object. A copy would free it a second time, hence the deleted copy
  // operations.
  ~RecordTitle() { BioseqContextFree(context_); }
  RecordTitle(const RecordTitle&) = delete;
  RecordTitle& operator=(const RecordTitle&) = delete;

  std::string make(bool ignore_title, TitleSource* item) {
    // A record in phase 0, 1 or 2 gets a made title even if it has one of its own, and `item` then
    // stays as the caller set it.
    std::string text = ignore_title || is_unfinished() ? "" : own_title(item);
    if (text.empty()) text = made_text();
    // The old mark goes first, because cutting it off bares a blank at the start. The last trim
    // spares periods, so a made text that ends in "sp." keeps its own.
    strip_mark(&text);
    trim_blanks(&text);
    TrimNonPeriodPunctuationFromEnd(&text);
    return mark() + text + suffix(text);
  }

 private:
  template <class T>
  const T* find(int16_t kind) const {
    const SeqDescr* found = GatherDescrOnBioseq(nullptr, sequence_, context_, kind);
    return found ? record_of<T>(found) : nullptr;
  }

  bool is_unfinished() const { return phase_ >= 0 && phase_ <= 2; }

  std::string own_title(TitleSource* item) const {
    // Empty means that there is no usable title, and make() then composes one.
    const SeqDescr* descriptor = title_descriptor(sequence_, context_, kind_);
    if (!descriptor || Qel_StringHasNoText(record_of<char>(descriptor))) return "";
    if (item) *item = item_of(sequence_, descriptor);
    std::string title = record_of<char>(descriptor);
    TrimPunctuationFromEnd(&title);
    return title;
  }

  std::string made_text() const {
    // Each step runs only if the one before gave nothing: structure or patent, then the special
    // kinds, then the source. A structure without a compound therefore still gets a text.
    std::string text = kind_.is_structure ? structure_text()
                       : kind_.patent     ? patent_title(kind_.patent)
                                          : "";
    if (text.empty()) text = special_text();
    if (text.empty()) text = UseOrgMods(source_, nullptr, technique_, is_pooled(), kRules);
    return text.empty() ? "No definition line found" : text;
  }

  std::string structure_text() const {
    const auto* block = find<PdbBlock>(DESCR_PDB);
    if (!block || !block->compound) return "";
    const std::string chain =
        kind_.structure ? std::string("Chain ") + char(kind_.structure->chain) + ", " : "";
    return chain + or_empty(record_of<char>(block->compound));
  }

  // What only some kinds of records have.
  std::string special_text() const {
    // The order of the tests decides: a curated chromosome or RNA is settled before the molecule
    // and the technique are looked at. An empty result sends made_text() on to the plain source
    // text.
    const uint8_t biomolecule = info_ ? info_->biomol : uint8_t{0};
    if (kind_.chromosome) {
      const bool is_genomic = biomolecule == BIOMOL_GENOMIC || biomolecule == BIOMOL_OTHER_GENETIC;
      return is_genomic ? MakeCompleteChromTitle(source_, info_->completeness, kRules) : "";
    }
    if (kind_.mrna) return FindNMDefLine(sequence_, source_);
    if (kind_.other_rna) return FindNRDefLine(sequence_, source_, biomolecule);
    if (sequence_->mol == MOL_AA) return protein_text();
    // Segmented tag and survey records pass over the segment title and get the source text with
    // their own suffix.
    const bool is_tag =
        technique_ == TECH_EST || technique_ == TECH_STS || technique_ == TECH_SURVEY;
    if (sequence_->repr == REPR_SEG && !is_tag) {
      return SimpleSegSeqTitle(sequence_, source_, kRules);
    }
    // The general identifier's text tells apart the many sequences of one project; a master stands
    // for the whole project and goes without it.
    if (technique_ == TECH_TSA || (technique_ == TECH_WGS && !kind_.whole_genome_master)) {
      return UseOrgMods(source_, kind_.general_text, technique_, is_pooled(), kRules);
    }
    return "";
  }

  std::string protein_text() const {
    const SeqFeat* coding = coding_region_of(sequence_);  // indexes the features for the rest, too
    std::string text = FindProtDefLine(sequence_, all_protein_names_);
    const std::string_view exception =
        coding && coding->except && coding->except_text ? coding->except_text : "";
    // One phrase is enough, and the test on the text keeps the label from being added twice when
    // several match.
    for (std::string_view phrase :
         {"heterogeneous population sequenced", "low-quality sequence region",
          "unextendable partial coding region"}) {
      if (contains(exception, phrase) && !contains(text, "LOW QUALITY PROTEIN: ")) {
        text.insert(0, "LOW QUALITY PROTEIN: ");
      }
    }
    const std::string organism = organism_of(sequence_, source_);
    // The organism is left out where the text names it already, for example in brackets of its
    // own.
    if (!Qel_StringHasNoText(organism.c_str()) && !contains(text, organism)) {
      text += " [" + organism + "]";
    }
    return text;
  }

  bool is_pooled() const { return is_unfinished() && keywords_.pooled; }

  const char* mark() const {
    // The transcriptome mark wins over the third-party ones, and among those experimental wins
    // over inferential, and that over reassembly.
    if (technique_ == TECH_TSA) return "TSA: ";
    if (!kind_.third_party) return "";
    return keywords_.experimental  ? "TPA_exp: "
           : keywords_.inferential ? "TPA_inf: "
           : keywords_.reassembly  ? "TPA_reasm: "
                                   : "TPA: ";
  }

  // `text` is the title without its mark. A suffix is left out if the text already holds its key
  // phrase in the same letter case, so that a stored title that ends with it does not get it
  // twice.
  std::string suffix(const std::string& text) const {
    auto unless = [&](const char* phrase, const char* added) {
      return std::string(contains(text, phrase) ? "" : added);
    };
    switch (technique_) {
      case TECH_EST:
        return unless("mRNA sequence", ", mRNA sequence");
      case TECH_STS:
        return unless("sequence tagged site", ", sequence tagged site");
      case TECH_SURVEY:
        return unless("genomic survey sequence", ", genomic survey sequence");
      case TECH_HTGS_0:
        return unless("LOW-PASS", ", LOW-PASS SEQUENCE SAMPLING");
      case TECH_HTGS_1:
      case TECH_HTGS_2:
        // Draft wins over cancelled. A cancelled record claims no progress but still gets its
        // count of pieces.
        return (keywords_.draft ? unless("WORKING DRAFT", ", WORKING DRAFT SEQUENCE")
                : keywords_.cancelled
                    ? ""
                    : unless("SEQUENCING IN", ", *** SEQUENCING IN PROGRESS ***")) +
               pieces();
      case TECH_HTGS_3:
        return unless("complete sequence", ", complete sequence");
      case TECH_WGS: {
        if (kind_.whole_genome_master) {
          return unless("whole genome shotgun sequencing project",
                        ", whole genome shotgun sequencing project");
        }
        if (contains(text, "whole genome shotgun sequence")) return "";
        // With the word "chloroplast" the ending is " chloroplast, whole genome shotgun sequence";
        // without a word it starts at the comma.
        const std::string word = organelle_word();
        return (word.empty() ? "" : " " + word) + ", whole genome shotgun sequence";
      }
      default:
        return "";
    }
  }

  std::string pieces() const {
    // Gaps lie between pieces, so 3 gaps in phase 1 give ", 4 unordered pieces". A sequence
    // without gaps, or one that is not a delta sequence, gets no count.
    int32_t gaps = 0;
    if (sequence_->repr != REPR_DELTA || !CountGapsInDeltaSeq(sequence_, nullptr, &gaps) ||
        gaps == 0) {
      return "";
    }
    return ", " + std::to_string(gaps + 1) + (phase_ == 1 ? " unordered" : " ordered") + " pieces";
  }

  std::string organelle_word() const {
    if (!source_) return "";
    const bool viral = source_->genome == GENOME_PROVIRAL || source_->genome == GENOME_VIRION;
    const char* name = source_->org ? source_->org->taxname : nullptr;
    // A name with "virus" or "phage" in it already tells what the sequence is, so the word for a
    // provirus or virion would repeat it.
    if (viral && name && is_viral_name(name)) return "";
    return organelle(source_->genome, kRules).in_whole_genomes;
  }

  Bioseq* const sequence_;
  const bool all_protein_names_;
  BioseqContext* const context_;
  const RecordKind kind_;
  const MolInfo* const info_;
  const BioSource* const source_;
  const uint8_t technique_;
  const int phase_;
  Keywords keywords_;
};

}  // namespace

std::string record_title(Bioseq* sequence, bool ignore_title, bool all_protein_names,
                         TitleSource* source) {
  // Declared first, so that it outlives the RecordTitle, whose destructor still frees its context.
  // `sequence` must not be null here; the two wrappers below check that.
  const EntityScope own(sequence);
  // Cleared up front, so that a made title leaves all zeros.
  if (source) *source = {};
  return RecordTitle(sequence, all_protein_names).make(ignore_title, source);
}

char* NewCreateDefLine(TitleSource* source, Bioseq* sequence, bool ignore_title,
                       bool all_protein_names) {
  if (!sequence) return nullptr;
  // The caller owns the copy; the string it is made from ends with this statement.
  return Qel_StringSave(record_title(sequence, ignore_title, all_protein_names, source).c_str());
}

bool NewCreateDefLineBuf(TitleSource* source, Bioseq* sequence, char* buffer, size_t size,
                         bool ignore_title, bool all_protein_names) {
  // On failure neither the buffer nor `source` is touched.
  if (!sequence || !buffer || size == 0) return false;
  const std::string title = record_title(sequence, ignore_title, all_protein_names, source);
  Qel_StringNCpy_0(buffer, title.c_str(), size);
  return true;
}

}  // namespace quorl
