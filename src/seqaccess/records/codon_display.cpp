/*
 * Shows a coding region together with its protein, as text rows, codon columns and DNA locations.
 * exons_of lays the exons end to end in coding places, where place / 3 is the residue and place %
 * 3 the base within its codon; the conversions between residues and positions rest on this.
 * aa_to_codon and aa_to_dnaloc get the exon pieces of a residue range from each_coding_piece,
 * while print_protein_for_cds goes over the exons itself. make_cds_paragraph sets the codon runs
 * under the protein, behind columns from label_columns. Residues and positions count from 0, and
 * make_cds_paragraph adds 1 for print.
 */
#include "seqaccess/records/codon_display.h"

#include <algorithm>
#include <vector>

#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/residue_codes.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/byte_store.h"
#include "runtime/lists/value_node.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "seqaccess/ids/loaded_ids.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/coding_data.h"
#include "seqaccess/records/placeholder_product.h"
#include "seqaccess/residues/seq_port.h"
#include "seqaccess/residues/translate.h"

namespace quorl {

namespace {

constexpr size_t kLabelWidth = 10, kPositionWidth = 10;

// Reads until the port gives 0 or a negative count, so a failure yields fewer letters and no
// error. A caller that indexes the text must check its length.
std::string letters_of(const SeqLoc* location, uint8_t alphabet) {
  const OwnedSeqPort port(SeqPortNewByLoc(location, alphabet));
  std::string letters;
  uint8_t block[4096];
  for (int16_t read; port && (read = SeqPortRead(port.get(), block, sizeof block)) > 0;) {
    letters.append(block, block + read);
  }
  return letters;
}

// The stored product is read when there is a real one; a missing or placeholder product is
// replaced by a translation of the region.
std::string protein_of(const SeqFeat* coding_region) {
  if (coding_region->product && !IS_BOGO_Product(coding_region->ext)) {
    return letters_of(coding_region->product, SEQCODE_ZORVEAA);
  }
  const Owned<ByteStore, Qel_BSFree> protein(ProteinFromCdRegion(coding_region, false));
  return protein ? std::string(protein->content.begin(), protein->content.end()) : "";
}

// An exon, with the place of its first base in the codons: 0 is the first base of the protein.
struct Exon {
  const SeqLoc* location;
  int16_t number;  // from 1
  int32_t start, stop;
  // Negative when the frame leaves bases before the first whole codon: -1 for frame 2 and -2 for
  // frame 3.
  int32_t coding_start;
  uint8_t strand;

  bool is_minus() const { return strand == STRAND_MINUS; }
  // One past the last place, which is also where the next exon starts.
  int32_t coding_end() const { return coding_start + stop - start + 1; }
  // Counts in reading direction: in a minus exon from 100 to 199 that starts at place 0, position
  // 199 has place 0 and position 100 has place 99. position() is the inverse.
  int32_t coding_place(int32_t position) const {
    return coding_start + (is_minus() ? stop - position : position - start);
  }
  int32_t position(int32_t coding_place) const {
    const int32_t offset = coding_place - coding_start;
    return is_minus() ? stop - offset : start + offset;
  }
};

// In frame 2, exons at 10 to 19 and 30 to 39 get the places -1 to 8 and 9 to 18. A part that is
// skipped still uses up a number, but no places.
std::vector<Exon> exons_of(const SeqFeat* feature, const CdRegion* region) {
  std::vector<Exon> exons;
  int32_t place = -bases_before_codons(region->frame);
  int16_t number = 0;
  for (const SeqLoc& part : parts_of(feature->location)) {
    ++number;
    const int32_t start = SeqLocStart(&part), stop = SeqLocStop(&part);
    if (SeqLocLen(&part) <= 0 || start < 0 || stop == INT32_MAX) continue;  // on no sequence
    if (int64_t{place} + stop - start >= INT32_MAX) break;  // longer than any sequence
    exons.push_back({&part, number, start, stop, place, SeqLocStrand(&part)});
    place = exons.back().coding_end();
  }
  return exons;
}

// The part of an exon that codes for a range: visit(exon, begin, end), with places in the codons.
template <class Visit>
void each_coding_piece(const SeqFeat* feature, int32_t first, int32_t last, Visit visit) {
  const CdRegion* region = coding_data(feature);
  if (!region || !feature->location || first < 0 || last < first) return;
  for (const Exon& exon : exons_of(feature, region)) {
    // Residues 2 to 3 cover the places from 6 up to, not including, 12, cut to what the exon
    // holds. The sums are made in 64 bits because three times a residue number can exceed 32.
    const int64_t begin = std::max<int64_t>(3 * int64_t{first}, exon.coding_start);
    const int64_t end = std::min<int64_t>(3 * int64_t{last} + 3, exon.coding_end());
    if (begin < end) visit(exon, int32_t(begin), int32_t(end));
  }
}

std::string short_name(const SeqId* id) { return seqid_text(id, SEQID_TEXT_FASTA_SHORT); }

// Label, strand mark and position, each with the blanks behind it.
std::string label_columns(std::string_view label, std::string_view label_end, size_t label_width,
                          std::string_view mark, int32_t position, size_t position_width) {
  const auto fill = [](std::string* text, size_t used, size_t width) {
    // Text wider than its column is kept whole and gets no blanks; max keeps the unsigned
    // difference from wrapping.
    text->append(std::max(width, used) - used, ' ');
  };
  std::string text(label);
  text += label_end;
  // The width counts the label alone, as the closing tag in `label_end` takes up no visible
  // column.
  fill(&text, label.size(), label_width);
  text += mark;
  // A position of -1 stands for none and leaves the column blank.
  const std::string number = position == -1 ? "" : std::to_string(position);
  text += number;
  fill(&text, number.size(), position_width);
  return text;
}

// Each mark is three characters wide, so that rows stay aligned whatever the strand.
constexpr std::string_view strand_mark(uint8_t strand) {
  return strand == STRAND_PLUS ? " > " : strand == STRAND_MINUS ? " < " : "   ";
}

}  // namespace

// Gives one character for each position of the display, with a residue's letter at the middle base
// of its codon: a plus exon over 10 to 15 that codes for MK gives " M  K ". Exon bases outside the
// protein become '^', such as those before the first whole codon.
std::string print_protein_for_cds(const SeqFeat* coding_region, const SeqLoc* display,
                                  bool from_right, int32_t* first_residue) {
  if (first_residue) *first_residue = -1;
  const CdRegion* region = coding_data(coding_region);
  const int32_t start = SeqLocStart(display), stop = SeqLocStop(display);
  if (!region || start < 0 || stop < start) return "";
  const EntityScope own(coding_region);
  const std::string protein = protein_of(coding_region);
  std::string row(size_t(stop - start) + 1, ' ');
  bool placed = false;
  for (const Exon& exon : exons_of(coding_region, region)) {
    if (!SeqIdForSameBioseq(SeqLocId(exon.location), SeqLocId(display))) continue;
    // An exon that runs against the display is mirrored when asked for, so that position `stop`
    // lands in column 0.
    const bool turned = from_right && ck_reverse(exon.strand, SeqLocStrand(display));
    for (int32_t at = std::max(start, exon.start); at <= std::min(stop, exon.stop); ++at) {
      const int32_t place = exon.coding_place(at);
      // The test for a negative place is needed because -1 / 3 is 0 in C++ and would pass for the
      // first residue.
      const bool inside = place >= 0 && place / 3 < int32_t(protein.size());
      char& column = row[turned ? stop - at : at - start];
      column = !inside ? '^' : place % 3 == 1 ? protein[place / 3] : ' ';
      placed = true;
      // A residue counts here even if just its first or third base lies in the display, where its
      // letter is not shown.
      if (!inside || !first_residue) continue;
      *first_residue = *first_residue < 0 ? place / 3 : std::min(*first_residue, place / 3);
    }
  }
  // Tildes tell a display without any exon from the blanks of an intron.
  if (!placed) row.assign(row.size(), '~');
  return row;
}

// Gives one run for each exon that codes for part of the range. A run has three rows, one for each
// base of a codon, and one column for each residue, so a codon is read downward; a codon split
// between exons is spread over two or more runs.
ValNode* aa_to_codon(const SeqFeat* coding_region, int32_t first, int32_t last) {
  if (!coding_data(coding_region) || !coding_region->location) return nullptr;
  const EntityScope own(coding_region);
  const auto residues = int32_t(protein_of(coding_region).size());
  last = std::min(last, residues - 1);
  if (last < first) return nullptr;
  // When the range reaches the end of the protein, the codon behind it, where the stop is
  // expected, is shown as well.
  const bool with_stop = last == residues - 1;
  // One blank column leads the row, then come last - first + 1 residues and perhaps the stop.
  const size_t columns = size_t(last - first) + 2 + with_stop;
  ListBuilder<free_cvp_list> runs;
  const auto add_run = [&](const Exon& exon, int32_t begin, int32_t end) {
    const std::string bases = letters_of(exon.location, SEQCODE_IUPACNA);
    if (int32_t(bases.size()) < end - exon.coding_start) return;  // they cannot be had
    auto* run = new_record<CodonRun>();
    runs.add(0, run);
    run->segment = exon.number;
    run->dna_position = exon.position(begin);
    run->id = SeqIdDup(SeqLocId(exon.location));
    run->strand = exon.strand;
    // How many bases complete a codon that began before this piece: a piece from place 7 starts at
    // the second base, 7 % 3 = 1, and so has 2.
    run->split_codon = uint8_t((3 - begin % 3) % 3);
    run->skip_first = 1;
    for (char*& row : run->codon_rows) row = Qel_StringSave(std::string(columns, ' ').c_str());
    for (int32_t place = begin; place < end; ++place) {
      // For first = 4, place 13 is the second base of residue 4 and goes to row 1, column 1,
      // behind the leading blank.
      run->codon_rows[place % 3][place / 3 - first + 1] =
          to_lower(bases[place - exon.coding_start]);
    }
  };
  each_coding_piece(coding_region, first, last + with_stop, add_run);
  return runs.release();
}

// Rows and identifiers belong to the run and must go first, since ValNodeFreeData releases the
// nodes and the runs but knows nothing of what these point to.
ValNode* free_cvp_list(ValNode* runs) {
  for (const ValNode& node : each(runs)) {
    auto* run = record_of<CodonRun>(&node);
    for (char* row : run->codon_rows) Qel_MemFree(row);
    SeqIdFree(run->id);
  }
  return ValNodeFreeData(runs);
}

// Gives one interval for each exon touched. The range is not cut to the protein's length as in
// aa_to_codon, but only to the exons.
SeqLoc* aa_to_dnaloc(const SeqFeat* coding_region, int32_t first, int32_t last) {
  ListBuilder<SeqLocSetFree> intervals;
  each_coding_piece(coding_region, first, last, [&](const Exon& exon, int32_t begin, int32_t end) {
    // On the minus strand the first place has the higher position: places 0 to 5 of an exon from
    // 100 to 199 give 194 to 199. The braces matter, as this form of minmax returns values and not
    // references to temporaries.
    const auto [from, to] = std::minmax({exon.position(begin), exon.position(end - 1)});
    intervals.append(SeqLocIntNew(from, to, exon.strand, SeqLocId(exon.location)));
  });
  return intervals.release();
}

// Only the minus strand counts as reversed; an unknown strand is treated like plus.
bool ck_reverse(uint8_t strand, uint8_t other) {
  return (strand == STRAND_MINUS) != (other == STRAND_MINUS);
}

size_t print_label_to_buffer_all_ex(std::string* buffer, std::string_view label, int32_t position,
                                    uint8_t strand, bool extra_column, bool link_end,
                                    size_t label_width, size_t position_width, bool show_strand,
                                    bool cut_before_colon) {
  // Without a colon, find gives npos, and npos + 1 wraps to 0, so the label stays whole.
  if (cut_before_colon) label.remove_prefix(label.find(':') + 1);
  // The label is cut to its width and one blank always follows. With `extra_column` the number's
  // column is one narrower, which makes room for a column that the caller's row brings along.
  // Widths of 10 and 10 with a strand mark give 11 + 3 + 11 = 25 characters, or 24 with
  // `extra_column`, and a link end adds its own to the returned size.
  const std::string columns = label_columns(label.substr(0, label_width), link_end ? "</a>" : "",
                                            label_width + 1, show_strand ? strand_mark(strand) : "",
                                            position, position_width + (extra_column ? 0 : 1));
  *buffer += columns;
  return columns.size();
}

size_t print_label_to_buffer_all(std::string* buffer, std::string_view label, int32_t position,
                                 uint8_t strand, bool extra_column, bool link_end,
                                 size_t label_width, size_t position_width, bool show_strand) {
  return print_label_to_buffer_all_ex(buffer, label, position, strand, extra_column, link_end,
                                      label_width, position_width, show_strand, true);
}

size_t print_label_to_buffer(std::string* buffer, std::string_view label, int32_t position,
                             uint8_t strand, bool extra_column, bool link_end, size_t label_width,
                             size_t position_width) {
  return print_label_to_buffer_all(buffer, label, position, strand, extra_column, link_end,
                                   label_width, position_width, true);
}

// Both columns are one narrower than in the buffer variants at the same widths: 10 + 3 + 10 = 23
// characters, or 22 with `extra_column`.
void print_label(std::FILE* file, std::string_view label, int32_t position, uint8_t strand,
                 bool extra_column) {
  const std::string columns =
      label_columns(label.substr(0, kLabelWidth), "", kLabelWidth, strand_mark(strand), position,
                    kPositionWidth - extra_column);
  std::fwrite(columns.data(), 1, columns.size(), file);
}

std::string make_cds_paragraph(const SeqFeat* coding_region, int32_t first, int32_t last) {
  if (!coding_data(coding_region) || !coding_region->product || first < 0) return "";
  const EntityScope own(coding_region);
  const std::string protein = letters_of(coding_region->product, SEQCODE_ZORVEAA);
  last = std::min(last, int32_t(protein.size()) - 1);
  if (last < first) return "";

  std::string text;
  const auto add_line = [&text](const std::string& label, int32_t position, uint8_t strand,
                                bool extra_column, std::string_view row) {
    print_label_to_buffer_all_ex(&text, label, position, strand, extra_column, false, kLabelWidth,
                                 kPositionWidth, true, false);
    (text += row) += '\n';
  };
  add_line(short_name(SeqLocId(coding_region->product)), first + 1, STRAND_UNKNOWN, false,
           std::string_view(protein).substr(size_t(first), size_t(last - first) + 1));
  const Owned<ValNode, free_cvp_list> runs(aa_to_codon(coding_region, first, last));
  for (const ValNode& node : each(runs.get())) {
    const auto* run = record_of<CodonRun>(&node);
    // Recovers the row of the run's first base from the split: 2 bases that complete a codon mean
    // that the run starts in row 1.
    const int first_base = (3 - run->split_codon) % 3;
    for (int i = 0; i < 3; ++i) {
      // Drops the leading blank when the run asks for it; otherwise the label gives up a column,
      // so the bases stay under their residues either way.
      const char* row = run->codon_rows[i] + run->skip_first;
      // The position belongs to the run's first base, so only the row that holds this base is
      // labelled.
      if (i == first_base) {
        add_line(short_name(run->id), run->dna_position + 1, run->strand, !run->skip_first, row);
      } else {
        add_line("", -1, STRAND_UNKNOWN, !run->skip_first, row);
      }
    }
  }
  // The extra line break leaves an empty line behind the paragraph.
  return text + "\n";
}

}  // namespace quorl
