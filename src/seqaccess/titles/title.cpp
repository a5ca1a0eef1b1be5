/*
 * Builds the one-line description of a sequence under the FASTA rules. make() settles technique,
 * phase, source and keywords first, since all later steps read them. It then chooses a title or a
 * text that stands for one, falls back on structure, patent, protein or source, and adds the
 * suffixes of the technique and the organism in brackets. The steps share text_, which grows from
 * one to the next, and organism_, which is emptied once the text itself names the organism. The
 * functions at the end run this for a string or a caller's buffer.
 */
#include "seqaccess/titles/title.h"

#include <string_view>

#include "objects/database_blocks.h"
#include "objects/descriptor.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/organism.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "seqaccess/records/bioseq_access.h"
#include "seqaccess/records/bioseq_context.h"
#include "seqaccess/records/delta_gaps.h"
#include "seqaccess/titles/feature_title.h"
#include "seqaccess/titles/record_kind.h"
#include "seqaccess/titles/source_title.h"
#include "seqaccess/titles/title_text.h"

namespace quorl {

namespace {

constexpr TitleRules kRules = TitleRules::fasta;

class TitleMaker {
 public:
  TitleMaker(Bioseq* sequence, const TitleOptions& options, TitleSource* source)
      : sequence_(sequence),
        options_(options),
        item_(source),
        context_(BioseqContextNew(sequence)),
        kind_(sequence->id),
        technique_(options.technique),
        organism_(options.organism ? options.organism : "") {
    // Cleared at once, so that a text made up later leaves zeros.
    if (item_) *item_ = {};
  }
  ~TitleMaker() { BioseqContextFree(context_); }

  std::string make() {
    const auto* info = find<MolInfo>(DESCR_MOLINFO);
    // The caller's technique wins over the record's. It has to be final before the phase, which in
    // turn decides whether keywords are read.
    if (technique_ == 0 && info) technique_ = info->tech;
    phase_ = high_throughput_phase(technique_);
    transcriptome_ = technique_ == TECH_TSA;
    source_ = find<BioSource>(DESCR_SOURCE);
    read_keywords();

    // A caller that asks for the descriptor gets the bare text, without the accession.
    const std::string accession =
        !item_ && options_.accession ? std::string("(") + options_.accession + ") " : "";
    const std::string chosen = choose_text(info);
    if (!chosen.empty()) {
      // The cast matters in the loop: where char is signed, the bytes of non-ASCII letters are
      // negative and would be cut off as if they were blanks.
      text_ = with_prefix(chosen);
      while (!text_.empty() && uint8_t(text_.back()) <= ' ') text_.pop_back();
    } else {
      make_text();
    }
    // Must come before the suffixes, which bring their own comma: "Zea mays," would otherwise get
    // two.
    TrimNonPeriodPunctuationFromEnd(&text_);
    add_suffixes();
    // With `item_` set, the caller's organism is not written, only one that make_text() found. A
    // text that already contains the name does not get it again.
    if ((!item_ || organism_found_) && !organism_.empty() && !contains(text_, organism_)) {
      text_ += " [" + organism_ + "]";
    }
    return accession + text_;
  }

 private:
  template <class T>
  T* find(int16_t kind, TitleSource* item = nullptr) {
    const SeqDescr* found = GatherDescrOnBioseq(item, sequence_, context_, kind);
    return found ? record_of<T>(found) : nullptr;
  }

  void read_keywords() {
    if (phase_ < 0 && !kind_.third_party) return;
    // If both blocks exist, the EMBL block's keywords replace the others, even with an empty list.
    if (const auto* block = find<VQBlock>(DESCR_MARDECK)) keywords_ = Keywords(block->keywords);
    if (const auto* block = find<EMBLBlock>(DESCR_EMBL)) keywords_ = Keywords(block->keywords);
  }

  std::string source_text(const char* suffix = nullptr) {
    // Unlike in record titles, phase 3 counts as pooled here, too.
    return UseOrgMods(source_, suffix, technique_, phase_ >= 0 && keywords_.pooled, kRules);
  }

  std::string with_prefix(std::string_view text) const {
    // Done in a statement of its own, because DoTpaPrefix may cut an old mark off `text`, and the
    // next line must read the shortened view.
    const std::string_view prefix = DoTpaPrefix(&text, kind_.third_party, keywords_.experimental,
                                                keywords_.inferential, transcriptome_);
    return std::string(prefix) + std::string(text);
  }

  std::string own_title() {
    if (options_.ignore_title) return "";
    const SeqDescr* descriptor = title_descriptor(sequence_, context_, kind_);
    std::string title = descriptor ? or_empty(record_of<char>(descriptor)) : "";
    trim_blanks(&title);
    TrimPunctuationFromEnd(&title);
    // Set only once the trimmed title proves to have text; a title of mere punctuation counts as
    // none.
    if (item_ && !title.empty()) *item_ = item_of(sequence_, descriptor);
    return title;
  }

  // The record's title, or what stands for it in records of this technique.
  std::string choose_text(const MolInfo* info) {
    // Unfinished records are described by their source even if they have a title. That text starts
    // with the organism, so the brackets are dropped.
    if (phase_ >= 0 && phase_ <= 2) {
      organism_.clear();
      return source_text();
    }
    std::string title = own_title();
    if (!title.empty()) return title;
    // For texts that begin with the organism's name: clearing organism_ keeps it from following in
    // brackets as well.
    auto made = [this](std::string text) {
      organism_.clear();
      return text;
    };
    const char* tag = kind_.general_tag ? kind_.general_tag->str : nullptr;
    switch (technique_) {
      case TECH_EST:
      case TECH_STS:
      case TECH_SURVEY:
        return made(source_text());
      case TECH_WGS:
        // A master stands for the whole project, so it gets no tag; a contig's tag tells it from
        // its neighbours.
        return made(
            source_text(kind_.whole_genome_master || Qel_StringHasNoText(tag) ? nullptr : tag));
      case TECH_TSA:
        return made(source_text(tag));
      default:
        break;
    }
    if (kind_.chromosome && info &&
        (info->biomol == BIOMOL_GENOMIC || info->biomol == BIOMOL_OTHER_GENETIC)) {
      // Called for its effect on `item_` alone: the descriptor behind this title is the one with
      // the molecule's completeness.
      find<MolInfo>(DESCR_MOLINFO, item_);
      return made(MakeCompleteChromTitle(source_, info->completeness, kRules));
    }
    // organism_ is kept here, so a caller's organism is still added if the text lacks it.
    if (kind_.mrna) return FindNMDefLine(sequence_, source_);
    if (kind_.other_rna) return FindNRDefLine(sequence_, source_, info ? info->biomol : 0);
    return "";
  }

  // Used when choose_text() found nothing. A compound wins over a patent, and a patent over the
  // protein's features.
  void make_text() {
    const auto* structure = find<PdbBlock>(DESCR_PDB);
    if (structure && structure->compound) {
      std::string compound = or_empty(record_of<char>(structure->compound));
      TrimNonPeriodPunctuationFromEnd(&compound);
      if (kind_.structure) text_ = std::string("Chain ") + char(kind_.structure->chain) + ", ";
      text_ += compound;
    } else if (kind_.patent) {
      text_ = patent_title(kind_.patent);
    } else if (sequence_->mol == MOL_AA) {
      text_ = with_prefix(FindProtDefLine(sequence_, options_.all_protein_names));
      // Looked up only if the caller named no organism. The flag lets make() add it even when
      // `item_` is set.
      if (source_ && organism_.empty()) {
        organism_ = organism_of(sequence_, source_);
        organism_found_ = true;
      }
    }
    // With a phase, an empty text is left for add_suffixes(), which fills it from the source and
    // does without the "No definition line found" below.
    if (!text_.empty() || phase_ >= 0) return;
    text_ = with_prefix(sequence_->repr == REPR_SEG ? SimpleSegSeqTitle(sequence_, source_, kRules)
                                                    : source_text());
    if (text_.empty()) text_ = "No definition line found";
  }

  // A comma is left out where nothing stands before it.
  void add(std::string_view suffix) {
    // With no text at all, phase 0 gives "LOW-PASS SEQUENCE SAMPLING" without a leading comma.
    if (text_.empty() && suffix.starts_with(", ")) suffix.remove_prefix(2);
    text_ += suffix;
  }
  void add_unless(const char* phrase, std::string_view suffix) {
    if (!contains(text_, phrase)) add(suffix);
  }

  void fill_from_source() {
    // A text that is already there, chosen or made, is never replaced.
    if (!text_.empty()) return;
    text_ = with_prefix(source_text());
    organism_.clear();
  }

  void add_suffixes() {
    // The phase goes before the technique, so a high-throughput record gets the phase suffixes
    // alone.
    if (phase_ >= 0) {
      fill_from_source();
      add_phase();
      return;
    }
    switch (technique_) {
      case TECH_EST:
        fill_from_source();
        add_unless("mRNA sequence", ", mRNA sequence");
        break;
      case TECH_STS:
        fill_from_source();
        add_unless("sequence tagged site", ", sequence tagged site");
        break;
      case TECH_SURVEY:
        fill_from_source();
        add_unless("genomic survey sequence", ", genomic survey sequence");
        break;
      case TECH_WGS:
        fill_from_source();
        if (kind_.whole_genome_master) {
          add_unless("whole genome shotgun sequencing project",
                     " whole genome shotgun sequencing project");
        } else if (!contains(text_, "whole genome shotgun sequence")) {
          const std::string word =
              source_ ? organelle(source_->genome, kRules).in_whole_genomes : "";
          // The organelle comes before the comma: "Zea mays chloroplast, whole genome shotgun
          // sequence". It is left out if the title already mentions it.
          if (!word.empty()) add_unless(word.c_str(), " " + word);
          add(", whole genome shotgun sequence");
        }
        break;
      default:
        break;
    }
  }

  void add_phase() {
    if (phase_ == 3) {
      add_unless("complete sequence", ", complete sequence");
    } else if (phase_ == 0) {
      // Each phrase tested is only a part of its suffix, so a stored title with a slightly
      // different wording is recognized as well.
      add_unless("LOW-PASS", ", LOW-PASS SEQUENCE SAMPLING");
    } else if (keywords_.draft) {
      add_unless("WORKING DRAFT", ", WORKING DRAFT SEQUENCE");
    } else if (!keywords_.cancelled) {
      add_unless("SEQUENCING IN", ", *** SEQUENCING IN PROGRESS ***");
    }
    int32_t gaps = 0;
    // 2 gaps in phase 2 give ", 3 ordered pieces". Phases 0 and 3 get no count.
    if ((phase_ == 1 || phase_ == 2) && sequence_->repr == REPR_DELTA &&
        CountGapsInDeltaSeq(sequence_, nullptr, &gaps) && gaps > 0) {
      add(", " + std::to_string(gaps + 1) + (phase_ == 1 ? " unordered" : " ordered") + " pieces");
    }
  }

  Bioseq* const sequence_;
  // A reference, so the options must outlive this object; both are gone by the end of the
  // statement in definition_line() or its caller.
  const TitleOptions& options_;
  TitleSource* const item_;
  BioseqContext* const context_;
  const RecordKind kind_;
  // Members from here on are filled in by make(), apart from the caller's technique and organism,
  // so an object serves for one call.
  uint8_t technique_;
  int phase_ = -1;
  bool transcriptome_ = false;
  Keywords keywords_;
  const BioSource* source_ = nullptr;
  std::string organism_;         // to be named at the end
  bool organism_found_ = false;  // here, and not by the caller
  std::string text_;
};

}  // namespace

std::string definition_line(Bioseq* sequence, const TitleOptions& options, TitleSource* source) {
  // Has to outlive the TitleMaker, which frees its context when the return statement ends.
  // `sequence` must not be null.
  const EntityScope own(sequence);
  return TitleMaker(sequence, options, source).make();
}

bool CreateDefLineExEx(TitleSource* source, Bioseq* sequence, char* buffer, size_t size,
                       uint8_t technique, const char* accession, const char* organism,
                       bool ignore_title, bool all_protein_names) {
  if (!sequence || !buffer || size == 0) return false;
  // The values in braces follow the order of the fields in TitleOptions; accession and organism
  // are both plain strings, so a swap would compile. Either may be null.
  const std::string text = definition_line(
      sequence, {technique, accession, organism, ignore_title, all_protein_names}, source);
  Qel_StringNCpy_0(buffer, text.c_str(), size);
  return true;
}

bool CreateDefLineEx(TitleSource* source, Bioseq* sequence, char* buffer, size_t size,
                     uint8_t technique, const char* accession, const char* organism,
                     bool ignore_title) {
  return CreateDefLineExEx(source, sequence, buffer, size, technique, accession, organism,
                           ignore_title, false);
}

bool CreateDefLine(TitleSource* source, Bioseq* sequence, char* buffer, size_t size,
                   uint8_t technique, const char* accession, const char* organism) {
  return CreateDefLineEx(source, sequence, buffer, size, technique, accession, organism, false);
}

}  // namespace quorl
