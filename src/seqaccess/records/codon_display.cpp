#include "seqaccess/records/codon_display.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/residue_codes.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/byte_store.h"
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

std::string letters_of(const SeqLoc* location, uint8_t alphabet) {
  const OwnedSeqPort port(SeqPortNewByLoc(location, alphabet));
  std::string letters;
  uint8_t block[4096];
  for (int16_t read; port && (read = SeqPortRead(port.get(), block, sizeof block)) > 0;) {
    letters.append(block, block + read);
  }
  return letters;
}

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
  int32_t start, stop;
  int32_t coding_start;
  bool minus;

  int32_t length() const { return stop - start + 1; }
  int32_t coding_place(int32_t position) const {
    return coding_start + (minus ? stop - position : position - start);
  }
  int32_t position(int32_t coding_place) const {
    const int32_t offset = coding_place - coding_start;
    return minus ? stop - offset : start + offset;
  }
};

std::vector<Exon> exons_of(const SeqFeat* feature, const CdRegion* region) {
  std::vector<Exon> exons;
  int32_t place = -bases_before_codons(region->frame);
  for (const SeqLoc& part : parts_of(feature->location)) {
    if (SeqLocLen(&part) <= 0) continue;
    exons.push_back(
        {&part, SeqLocStart(&part), SeqLocStop(&part), place, SeqLocStrand(&part) == STRAND_MINUS});
    place += exons.back().length();
  }
  return exons;
}

std::string short_name(const SeqId* id) {
  return seqid_text(id, SEQID_TEXT_FASTA_SHORT).substr(0, kLabelWidth);
}

// The columns before a row; without a position they only keep its place.
std::string label_columns(std::string label, std::optional<int32_t> position, uint8_t strand) {
  label.resize(kLabelWidth, ' ');
  std::string number = position ? std::to_string(*position) : "";
  number.resize(std::max(number.size(), kPositionWidth), ' ');
  return label +
         (strand == STRAND_PLUS    ? " > "
          : strand == STRAND_MINUS ? " < "
                                   : "   ") +
         number + " ";
}

}  // namespace

std::string print_protein_for_cds(const SeqFeat* coding_region, const SeqLoc* display,
                                  bool from_right, int32_t* first_residue) {
  if (first_residue) *first_residue = -1;
  const CdRegion* region = coding_data(coding_region);
  const int32_t start = SeqLocStart(display), stop = SeqLocStop(display);
  if (!region || start < 0 || stop < start) return "";
  const std::string protein = protein_of(coding_region);
  std::string row(size_t(stop - start) + 1, ' ');
  bool placed = false;
  for (const Exon& exon : exons_of(coding_region, region)) {
    if (!SeqIdForSameBioseq(SeqLocId(exon.location), SeqLocId(display))) continue;
    const bool turned = from_right && exon.minus != (SeqLocStrand(display) == STRAND_MINUS);
    for (int32_t at = std::max(start, exon.start); at <= std::min(stop, exon.stop); ++at) {
      const int32_t place = exon.coding_place(at);
      const bool inside = place >= 0 && place / 3 < int32_t(protein.size());
      char& column = row[turned ? stop - at : at - start];
      column = !inside ? '^' : place % 3 == 1 ? protein[place / 3] : ' ';
      placed = true;
      if (!inside || !first_residue) continue;
      *first_residue = *first_residue < 0 ? place / 3 : std::min(*first_residue, place / 3);
    }
  }
  if (!placed) row.assign(row.size(), '~');
  return row;
}

std::string make_cds_paragraph(const SeqFeat* coding_region, int32_t first, int32_t last) {
  const CdRegion* region = coding_data(coding_region);
  if (!region || !coding_region->product || first < 0) return "";
  const std::string protein = letters_of(coding_region->product, SEQCODE_ZORVEAA);
  last = std::min(last, int32_t(protein.size()) - 1);
  if (last < first) return "";
  const size_t width = size_t(last - first) + 1;

  std::string text =
      label_columns(short_name(SeqLocId(coding_region->product)), first + 1, STRAND_UNKNOWN) +
      protein.substr(first, width) + "\n";
  for (const Exon& exon : exons_of(coding_region, region)) {
    const int32_t begin = std::max(3 * first, exon.coding_start);
    const int32_t end = std::min(3 * last + 3, exon.coding_start + exon.length());
    if (begin >= end) continue;
    const std::string bases = letters_of(exon.location, SEQCODE_IUPACNA);
    if (bases.empty()) continue;  // a sequence that cannot be had
    std::string rows[3];
    for (std::string& row : rows) row.assign(width, ' ');
    for (int32_t place = begin; place < end; ++place) {
      rows[place % 3][place / 3 - first] = to_lower(bases[place - exon.coding_start]);
    }
    for (int i = 0; i < 3; ++i) {
      text += i == begin % 3 ? label_columns(short_name(SeqLocId(exon.location)),
                                             exon.position(begin) + 1, SeqLocStrand(exon.location))
                             : label_columns("", std::nullopt, STRAND_UNKNOWN);
      text += rows[i] + "\n";
    }
  }
  return text + "\n";
}

}  // namespace quorl
