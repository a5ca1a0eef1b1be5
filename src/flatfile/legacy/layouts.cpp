/*
 * Turns the entries of a run into one ordered list of paragraphs, which name a printer and an
 * entry but hold no text yet. lay_out_report picks a setup function by format, fills in names and
 * features for all entries, then runs the setup on each wanted entry. The setups append through an
 * EntryLayout, so the order of their calls is the order of the report. Paragraphs point to entries
 * without owning them, so run.entries must outlive the list.
 */
#include "flatfile/legacy/layouts.h"

#include "flatfile/legacy/comments.h"
#include "flatfile/legacy/entry_descriptors.h"
#include "flatfile/legacy/entry_names.h"
#include "flatfile/legacy/features/lines.h"
#include "flatfile/legacy/features/store.h"
#include "flatfile/legacy/header_lines.h"
#include "flatfile/legacy/html_links.h"
#include "flatfile/legacy/messages.h"
#include "flatfile/legacy/protein_source.h"
#include "flatfile/legacy/references/references.h"
#include "flatfile/legacy/residue_paragraphs.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"

namespace quorl {

namespace {

// Lists the paragraphs of one entry.
class EntryLayout {
 public:
  EntryLayout(Awp& run, VQEntry& entry, std::vector<Pap>& paragraphs)
      : run_(run), entry_(entry), paragraphs_(paragraphs) {
    // What is wrong with its references or comments is found now.
    name_entry_in_messages(entry.locus, entry.accession);
  }

  void add(LinePrinter print, const ItemRef& item = {}) {
    paragraphs_.push_back({.print = print, .entry = &entry_, .item = item});
  }
  void add_with_xx(LinePrinter print, const ItemRef& item = {}) {
    add(print, item);
    add_xx();
  }

  // The references are collected first because their number decides how many paragraphs there are.
  // Three references give three paragraphs with indexes 0, 1 and 2.
  void add_references() {
    GetPubsAwp(run_, entry_);
    add_each(PrintPubsByNumber, entry_.publications, [](const PubStruct& one) {
      return ItemRef{one.entity_id, one.item_type, one.item_id};
    });
  }

  void add_comments() {
    if (is_protein_layout(run_)) {
      YT_GetSeqDescrComms(run_, entry_);
    } else {
      VQ_GetSeqDescrComms(run_, entry_);
    }
    // Remembers where this entry's comments will begin, since the list already holds earlier
    // paragraphs. The first comment then gets a printer of its own; without comments, the position
    // would lie past the end of the list, hence the test.
    const size_t first = paragraphs_.size();
    add_each(PrintCommentByNumber, entry_.comments, [](const ComStruct& one) { return one.item; });
    if (!entry_.comments.empty()) paragraphs_[first].print = PrintFirstComment;
  }

  // One paragraph serves all comment features together, unlike the descriptor comments, which get
  // one each.
  void add_comment_features() {
    if (entry_.features && !entry_.features->comments.empty()) add(VQDescrComFeat);
  }

  // Features are null when none were gathered for the entry, and then nothing is added.
  void add_features(LinePrinter print) {
    if (!entry_.features) return;
    add_each(print, entry_.features->main, [](const SortStruct& one) { return one.item; });
  }
  void add_protein_features() {
    if (!entry_.features) return;
    add_comment_features();
    add(PrintFeatHeader);
    add(PrintSourceFeat, source_item());
    add_features(PrintAAFeatByNumber);
  }
  // Marks whatever paragraph was added last, so the list must not be empty. Marking the same
  // paragraph twice still gives a single XX line.
  void add_xx() { paragraphs_.back().xx_after = true; }  // behind the last one

  // The first source feature wins; without one, the item is that of the entry's organism.
  ItemRef source_item() const {
    if (entry_.features && !entry_.features->sources.empty()) {
      return entry_.features->sources[0].item;
    }
    return entry_organism(entry_).item;
  }

  // All blocks of residues share one list element: with 5 blocks, its count is 5 and its index
  // starts at 0. The terminator is listed separately only when there are no blocks.
  void add_residues() {
    const int32_t count = GetNumOfSeqBlks(run_, entry_);
    if (count == 0) return add(PrintTerminator);
    add(PrintSeqBlk, entry_.item);
    paragraphs_.back().count = count;
    paragraphs_.back().is_residues = true;
  }

  // For a location, a single paragraph stands for the whole region instead of a run of blocks.
  void add_counted_residues() {
    add(PrintBaseCount);
    add(PrintOriginLine);
    if (run_.location) {
      add(PrintSeqRegion, entry_.item);
    } else {
      add_residues();
    }
  }

 private:
  template <class Items, class ItemOf>
  void add_each(LinePrinter print, const Items& items, ItemOf item_of) {
    // Counts from 0 within this list of items, not within the report, so references and comments
    // are numbered independently.
    int32_t index = 0;
    for (const auto& one : items) {
      add(print, item_of(one));
      paragraphs_.back().index = index++;
    }
  }

  Awp& run_;
  VQEntry& entry_;
  std::vector<Pap>& paragraphs_;
};

// The nucleotide page. The views decide its lower half: features, then either residues or the list
// of parts.
void asn2vq_setup(Awp& run, VQEntry& entry, EntryLayout& page) {
  GetVQDate(run, entry);
  page.add(PrintLocusLine);
  page.add(PrintDefinitionLine);
  page.add(PrintAccessLine);
  if (run.show_version) page.add(PrintVersionLine);
  page.add(PrintKeywordLine);
  if (run.segment_count > 0) page.add(PrintSegmentLine);
  page.add(PrintVQSourceLine, page.source_item());
  page.add(PrintVQOrganismLine, page.source_item());
  page.add_references();
  page.add_comments();
  page.add_comment_features();

  // False when the parts stand in place of residues: for a contig, or in a genome view for any
  // entry that isn't a map.
  const bool is_normal = (!run.genome_view || entry.is_map) && !run.contig_view;
  // Comes before the tests of entry.features below, because fill_entries skips GetSeqFeat in a
  // plain genome view.
  if (entry.is_map && (run.genome_view || run.show_map_entries)) GetMapFeats(run, entry);
  if (!is_normal || entry.features) {
    page.add(PrintFeatHeader);
    page.add(PrintSourceFeat, page.source_item());
    const bool shows_all = !run.genome_view && !run.show_map_entries;
    // In a genome view, an ordinary entry gets the header and source feature only; maps and
    // contigs list their features too.
    if (shows_all || entry.is_map || run.contig_view) page.add_features(PrintNAFeatByNumber);
  }
  // A normal entry shows residues unless it is a map; a contig shows them only on request, and
  // then they replace the PrintGenome paragraph. For example, a contig with show_sequence off gets
  // PrintGenome and the terminator.
  if (is_normal ? !entry.is_map && run.show_sequence : run.contig_view && run.show_sequence) {
    page.add_counted_residues();
  } else {
    if (!is_normal) page.add(PrintGenome);
    page.add(PrintTerminator);
  }
}

// The short page for MODE_PARTIAL_REPORT: no locus, definition or residues, and no feature header
// when the entry has no features.
void asn2pr_setup(Awp&, VQEntry& entry, EntryLayout& page) {
  page.add(PrintAccessLine);
  page.add_references();
  if (entry.features) {
    page.add(PrintFeatHeader);
    page.add_features(PrintNAFeatByNumber);
  }
  page.add(PrintTerminator);
}

// Serves header_only in every format, so it ends after the comments, without features or a
// terminator.
void asn2hp_setup(Awp&, VQEntry&, EntryLayout& page) {
  page.add(PrintDefinitionLine);
  page.add(PrintVQOrganismLine, page.source_item());
  page.add_references();
  page.add_comments();
}

// The EMBL page. Date and version are worked out before any paragraph is listed, and most header
// paragraphs carry an XX line behind them.
void asn2embl_setup(Awp& run, VQEntry& entry, EntryLayout& page) {
  GetEMBLDate(run, entry);
  GetEntryVersion(entry);
  page.add_with_xx(PrintLocusLine);
  page.add_with_xx(PrintAccessLine);
  if (entry.kx_number > 0 || !entry.nid.empty()) page.add(PrintNID);
  // A submission to be held confidential leaves out the date lines together with their XX.
  if (!run.confidential) page.add_with_xx(PrintDateLines);
  page.add_with_xx(PrintDefinitionLine);
  page.add_with_xx(PrintKeywordLine);
  page.add(PrintOrganismLine, page.source_item());
  page.add_references();
  page.add_comments();
  page.add_comment_features();
  if (CheckXrefLine(entry)) page.add(PrintXrefLine);
  if (entry.features) page.add(PrintFeatHeader);
  if (!run.location) page.add_with_xx(PrintSourceFeat, page.source_item());
  page.add_features(PrintNAFeatByNumber);
  // Closes the feature table: the XX goes behind the last feature, or behind whatever was listed
  // last if there are none.
  page.add_xx();
  page.add(PrintBaseCount);
  page.add_residues();
}

// The protein page in the database layout; unlike the nucleotide page, it has a DBSOURCE paragraph
// and no base count.
void asn2yt_setup(Awp& run, VQEntry& entry, EntryLayout& page) {
  GetYTDate(run, entry);
  page.add(PrintLocusLine);
  page.add(PrintDefinitionLine);
  page.add(PrintAccessLine);
  if (entry.kx_number > 0 || !entry.nid.empty()) page.add(PrintNID);
  if (run.show_version) page.add(PrintVersionLine);
  page.add(PrintDBSourceLine);
  page.add(PrintKeywordLine);
  if (run.segment_count > 0) page.add(PrintSegmentLine);
  page.add(PrintVQSourceLine, page.source_item());
  page.add(PrintVQOrganismLine, page.source_item());
  page.add_references();
  page.add_comments();
  page.add_protein_features();
  page.add(PrintOriginLine);
  page.add_residues();
}

// The EMBL protein page: EMBL header paragraphs with XX lines, then the same feature block as the
// other protein page, and residues without an origin line.
void asn2ep_setup(Awp& run, VQEntry& entry, EntryLayout& page) {
  GetEMBLDate(run, entry);
  GetEntryVersion(entry);
  page.add_with_xx(PrintEPLocusLine);
  page.add_with_xx(PrintAccessLine);
  page.add_with_xx(PrintDateLines);
  page.add_with_xx(PrintDefinitionLine);
  page.add_with_xx(PrintKeywordLine);
  page.add(PrintOrganismLine, page.source_item());
  page.add_references();
  page.add_comments();
  page.add_protein_features();
  page.add_residues();
}

// Only the first entry yields paragraphs, so the report describes the genome once, however many
// entries there are.
void asn2gr_setup(Awp& run, VQEntry& entry, EntryLayout& page) {
  if (&entry != run.entries[0].get()) return;
  page.add(PrintTaxonomy, page.source_item());
  page.add_references();
  page.add_comments();
  page.add_comment_features();
  if (run.genome_view && !entry.is_map) page.add(PrintGenome);
}

using EntrySetup = void (*)(Awp&, VQEntry&, EntryLayout&);

// header_only is tested first and so overrides the format. FMT_NUCLEOTIDE_VARIANT needs no case,
// as the constructor of Awp has already made it FMT_NUCLEOTIDE. Null means that there is no layout
// for the format.
EntrySetup layout_of(const Awp& run) {
  if (run.header_only) return asn2hp_setup;
  switch (run.format) {
    case FMT_NUCLEOTIDE:
      return run.mode == MODE_PARTIAL_REPORT ? asn2pr_setup : asn2vq_setup;
    case FMT_EMBL:
    case FMT_EMBL_VARIANT:
      return asn2embl_setup;
    case FMT_PROTEIN:
      return asn2yt_setup;
    case FMT_EMBL_PROTEIN:
      return asn2ep_setup;
    case FMT_GENOME_REPORT:
      return asn2gr_setup;
    default:
      return nullptr;
  }
}

// The names and features of all entries.
void fill_entries(Awp& run, EntrySetup layout) {
  // EMBL proteins are named, and take their features, as those of the database layout.
  const uint8_t format = run.format;
  // Holds only while names and features are gathered; the end of the function puts the format
  // back, so that the printers see the EMBL one.
  if (format == FMT_EMBL_PROTEIN) run.format = FMT_PROTEIN;
  GetLocusPartsAwp(run);
  // Compares the chosen layout, not the format, so header-only and partial reports don't count as
  // nucleotide pages.
  const bool is_nucleotide_page = layout == asn2vq_setup;
  if (is_nucleotide_page) {
    const Bioseq* first = run.entries[0]->sequence;
    // Only ever switches the view on: a caller's own request stays even if the first sequence is
    // no contig.
    run.contig_view |= first && is_reference_contig(*first);
    if (run.contig_view) run.features_from_parts = false;
  }
  // A genome view of a nucleotide page lists no ordinary features, so gathering them is skipped
  // unless it is a contig.
  if (!is_nucleotide_page || run.contig_view || !run.genome_view) GetSeqFeat(run);
  run.format = format;
}

bool is_wanted(const Awp& run, const VQEntry& entry) {
  if (!entry.sequence) return false;
  if (run.only_id && !SeqIdIn(run.only_id, entry.sequence->id)) return false;
  // Only proteins can be dropped for length, and only where the mode asks for it. A length of -1
  // drops an unsegmented entry in MODE_STRICT, but a segment with the same length stays.
  if (!is_protein_layout(run) || !run.flags.drop_negative_length || entry.segment_number > 0 ||
      entry.length >= 0) {
    return true;
  }
  if (run.error_messages) {
    // Names the entry here because no EntryLayout, which otherwise does so, is made for a dropped
    // one.
    name_entry_in_messages(entry.locus, entry.accession);
    post_error(kLegacyFlat, SEV_INFO, 7, 1, "Entry dropped due to length.");
  }
  return false;
}

}  // namespace

// An unknown format gives nullopt, while a run without entries gives an empty list. The latter
// returns before fill_entries, which reads the first entry.
std::optional<std::vector<Pap>> lay_out_report(Awp& run) {
  const EntrySetup layout = layout_of(run);
  if (!layout) return std::nullopt;
  std::vector<Pap> paragraphs;
  if (run.entries.empty()) return paragraphs;
  fill_entries(run, layout);
  for (const auto& entry : run.entries) {
    if (!is_wanted(run, *entry)) continue;
    EntryLayout page(run, *entry, paragraphs);
    layout(run, *entry, page);
  }
  return paragraphs;
}

}  // namespace quorl
