/*
 * Prints the DBSOURCE paragraph of a protein: which records it comes from, then what its database
 * block says. SourceLine first prints identifiers, from the protein's own record for protein
 * databases or else from the nucleotide sequences that code for it, and writes UNKNOWN if none has
 * a text. The block follows, as text from a template or, for SWISS-PROT, field by field.
 * Everything goes into the paragraph that print() opens and ends.
 */
#include "flatfile/legacy/protein_source.h"

#include <algorithm>
#include <string>
#include <vector>

#include "flatfile/items.h"
#include "flatfile/legacy/entry_descriptors.h"
#include "flatfile/legacy/lines.h"
#include "flatfile/legacy/messages.h"
#include "flatfile/legacy/template_print.h"
#include "objects/database_blocks.h"
#include "objects/features/feature.h"
#include "objects/ids/seqid.h"
#include "objmgr/kx_cache.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {
namespace {

bool is_protein_database(uint8_t kind) {
  return kind == SEQID_PIR || kind == SEQID_SWISSPROT || kind == SEQID_PRF || kind == SEQID_PDB;
}

// Does the sequence have its source in a record of nucleotides?
bool comes_from_nucleotides(const SeqId& id) {
  // Kinds not listed count as nucleotide sources unless they are protein databases. A general
  // identifier counts only if its database name starts with PID.
  switch (id.choice) {
    case SEQID_LOCAL:
    case SEQID_PATENT:
    case SEQID_HARNIX:
    case SEQID_NAMED_ANNOT_TRACK:
      return false;
    case SEQID_GENERAL:
      return view(record_of<Dbtag>(&id)->db).starts_with("PID");
    default:
      return !is_protein_database(id.choice);
  }
}

class SourceLine {
 public:
  SourceLine(Awp& run, VQEntry& entry) : run_(run), entry_(entry) {}

  void print() {
    // The templates must be loaded before written() asks for one by name.
    load_flatfile_templates();
    begin_lines(run_, "DBSOURCE", nullptr);
    print_ids();
    print_block();
    ff_EndPrint();
  }

 private:
  // The value as a template writes it; empty when that fails.
  template <class T>
  std::string written(const T* value, AsnWriter<T> writer, const char* name) {
    // Used when the run brings no options. Lines are parted by "~", which print_block hands to the
    // printer as tildes to be expanded.
    StdPrintOptions usual;
    usual.newline = "~";
    usual.indent.clear();
    const StdPrintOptions& options = run_.print_options ? *run_.print_options : usual;
    if (auto text = StdFormatPrint(value, writer, name, options)) return *text;
    post_error(kLegacyFlat, SEV_WARNING, 0, 0, "%s_StdFormatPrint failed", name);
    return "";
  }

  void print_ids() {
    if (!print_known_ids()) ff_AddString("UNKNOWN");
  }

  // False when none of them has a text.
  bool print_known_ids() {
    const SeqId* best = source_id(entry_.sequence->id);
    if (best && is_protein_database(best->choice)) {
      // A segment is named by its master, but the kind of the entry's own identifier still decides
      // which branch is taken and how the link is made.
      const Bioseq& named = run_.segmented_master ? *run_.segmented_master : *entry_.sequence;
      const SeqId* best_name = source_id(named.id);
      // A copy is cut from its chain, so the template sees one identifier and the record stays as
      // it is. The bare sequence only points to this local copy and must not outlive it.
      SeqId id = best_name ? *best_name : *best;
      id.next = nullptr;
      // Only what the template looks at, for the whole record may be long.
      Bioseq bare = {};
      bare.id = &id;
      bare.repr = REPR_VIRTUAL;
      bare.mol = named.mol;
      bare.length = named.length;
      const char* name = run_.segmented_master ? "TableIdPrintProcStdBioseqId" : "StdBioseqId";
      const std::string text = written(&bare, BioseqAsnWrite, name);
      www_dbsource(text, true, best->choice);
      return !text.empty();
    }
    bool any = false;
    if (!best || !comes_from_nucleotides(*best)) return any;
    for (const Owned<SeqId, SeqIdFree>& id : GetDBSourceForNuclDB()) {
      const std::string text =
          written(id.get(), SeqIdAsnWrite, run_.show_version ? "VersionSeqId" : "StdSeqId");
      // Skipped before a line is begun, so an identifier without text leaves no empty line.
      if (text.empty()) continue;
      if (any) NewContLine();
      www_dbsource(text, true, id->choice);
      any = true;
    }
    return any;
  }

  // The best names of the sequences that code for the protein.
  std::vector<Owned<SeqId, SeqIdFree>> GetDBSourceForNuclDB() const {
    std::vector<Owned<SeqId, SeqIdFree>> sources;
    const auto add = [&](const SeqId* id) {
      // Several coding regions often lie on the same sequence, which is listed once.
      const bool known = std::ranges::any_of(
          sources, [&](const auto& other) { return SeqIdMatch(other.get(), id); });
      if (!known) sources.emplace_back(SeqIdDup(id));
    };
    if (entry_.features) {
      for (const SortStruct& feature : entry_.features->main) {
        if (feature.feature->data.choice != SEQFEAT_CDREGION) continue;
        for (const SeqLoc& part : parts_of(feature.feature->location)) {
          if (const SeqId* id = SeqLocId(&part)) add(id);
        }
      }
    }
    // Without coding regions, the protein's own identifier stands in, after that of the segmented
    // master if it is a KXBBMT.
    if (sources.empty()) {
      const SeqId* master = run_.segmented_master ? source_id(run_.segmented_master->id) : nullptr;
      if (master && master->choice == SEQID_KXBBMT) add(master);
      add(entry_.sequence->id);
    }
    for (Owned<SeqId, SeqIdFree>& id : sources) {
      const Bioseq* loaded = BioseqFind(id.get());
      // A KX that isn't loaded can still be named through the cache. If that finds nothing, the
      // identifier stays as it was.
      const Owned<SeqId, SeqIdSetFree> known(
          !loaded && id->choice == SEQID_KX ? GetSeqIdForKX(id->data.int_value) : nullptr);
      const SeqId* best = source_id(loaded ? loaded->id : known.get());
      // Duplicated because the best one belongs to the loaded record or to `known`, which is freed
      // at the end of this round.
      if (best) id.reset(SeqIdDup(best));
    }
    return sources;
  }

  // The first kind of block with a text wins, in the order PRF, PDB, SWISS-PROT, PIR. SWISS-PROT
  // blocks print themselves and leave early.
  void print_block() {
    std::string text = block_texts<PrfBlock>(DESCR_PRF, PrfBlockAsnWrite, "StdPRFBlock", "PRF");
    if (text.empty()) {
      text = block_texts<PdbBlock>(DESCR_PDB, PdbBlockAsnWrite, "StdPDBBlock", "PDB");
    }
    if (text.empty()) {
      const auto blocks = GatherDescrListByChoice(entry_, DESCR_SP);
      if (!blocks.empty()) {
        NewContLine();
        for (const DescrStruct& found : blocks) PrintSPBlock(*record_of<SPBlock>(found.descriptor));
        return;
      }
      text = block_texts<PirBlock>(DESCR_PIR, PirBlockAsnWrite, "StdPirBlock", "PIR");
      // Removes a doubled label: "host:host mouse" becomes "host: mouse".
      if (text.starts_with("host:host")) text.replace(0, 9, "host:");
    }
    if (text.empty()) return;
    NewContLine();
    ff_AddStringWithTildes(CheckEndPunctuation(text, '.').c_str(), get_www());
  }

  template <class Block>
  std::string block_texts(uint8_t kind, AsnWriter<Block> writer, const char* name,
                          const std::string& database) {
    std::string all;
    for (const DescrStruct& found : GatherDescrListByChoice(entry_, kind)) {
      std::string text = written(record_of<Block>(found.descriptor), writer, name);
      // With this, a block that is there gives some text, so print_block doesn't move on to the
      // next kind.
      if (text.empty()) text = "Empty Data\n";
      if (!all.empty()) {
        // The end mark gives way to the joint: "A." and "B" of PRF become "A;~NewPRFblock:~B".
        if (all.ends_with('.') || all.ends_with('\n')) all.pop_back();
        all += ";~New" + database + "block:~";
      }
      all += text;
    }
    return all;
  }

  // A class and a date end their line. The next line begins with what follows, so that none stays
  // empty.
  void add(std::string_view text) {
    // A pending line end is used up here, once, before the new text.
    if (std::exchange(line_ended_, false)) NewContLine();
    print_text(text);
  }
  // Each text is followed by a comma, the last one too: "plasmid:p1,p2,".
  void add_list(const char* label, const ValNode* texts) {
    if (!texts) return;
    add(label);
    for (const ValNode& text : each(texts)) {
      print_text(view(record_of<char>(&text)));
      print_text(",");
    }
  }
  void add_date(const char* label, const Date* date) {
    if (!date) return;
    std::string text = label + PrintDate(date);
    const bool ends_line = text.ends_with('\n');
    if (ends_line) text.pop_back();
    add(text);
    // Set after add(), which clears the flag for the line before.
    line_ended_ = ends_line;
  }

  static const char* kind_label(uint8_t kind) {
    switch (kind) {
      case SEQID_MARDECK:
        return "mardeck accession ";
      case SEQID_EMBL:
        return "embl accession ";
      case SEQID_PIR:
        return "pir locus ";
      case SEQID_SWISSPROT:
        return "swissprot accession ";
      case SEQID_KX:
        return "kx: ";
      case SEQID_DDBJ:
        return "ddbj accession ";
      case SEQID_PRF:
        return "prf accession ";
      case SEQID_TPV:
        return "mardeck third party accession ";
      case SEQID_TPE:
        return "embl third party accession ";
      case SEQID_TPD:
        return "ddbj third party accession ";
      default:
        return nullptr;
    }
  }

  // Prints the fields in a fixed order, skipping those that are absent. Line breaks are left to
  // add(), so the order can change without leaving empty lines.
  void PrintSPBlock(const SPBlock& block) {
    if (block.class_ == 1 || block.class_ == 2) {
      add(block.class_ == 1 ? "class: standard." : "class: preliminary.");
      line_ended_ = true;
    }
    add_list("extra accessions:", block.extra_acc);
    if (block.imeth) add("seq starts with Met");
    add_list("plasmid:", block.plasnm);
    add_date("created: ", block.created);
    add_date("sequence updated: ", block.sequpd);
    add_date("annotation updated: ", block.annotupd);

    const char* separator = "xrefs: ";
    for (const SeqId& id : each(block.seqref)) {
      // The label goes in front of the first reference and a comma in front of the later ones.
      add(std::exchange(separator, ", "));
      const char* label = kind_label(id.choice);
      // Labelled kinds other than KX are read as a TextSeqId, so a kind added to kind_label must
      // hold one or get its own case here.
      const std::string value = !label ? ""
                                : id.choice == SEQID_KX
                                    ? std::to_string(id.data.int_value)
                                    : std::string(view(record_of<TextSeqId>(&id)->accession));
      if (value.empty()) continue;
      print_text(label);
      www_accession(value);
    }
    separator = "xrefs (non-sequence databases): ";
    for (const ValNode& node : each(block.dbref)) {
      const auto* tag = record_of<Dbtag>(&node);
      if (!tag || !tag->tag) continue;
      // True only while the label is still to come, so this list starts on a new line. The
      // separator changes only after an entry is printed, and skipped ones leave no comma.
      line_ended_ |= *separator == 'x';
      add(separator + std::string(view(tag->db)) + " ");
      www_database_entry(view(tag->db), number_text(tag->tag));
      separator = ", ";
    }
  }

  Awp& run_;
  VQEntry& entry_;
  bool line_ended_ = false;
};

}  // namespace

// An entry without a sequence gets no paragraph, not even the label.
void PrintDBSourceLine(Awp& run, VQEntry& entry) {
  if (entry.sequence) SourceLine(run, entry).print();
}

}  // namespace quorl
