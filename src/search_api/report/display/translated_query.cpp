/*
 * Lays out proteins under a nucleotide query with three columns for each amino acid. row_by_codons
 * turns one alignment into a row counted in bases, and frame_rows puts such rows under the query's
 * translation in one frame. Both spread letters with add_codon, so that their columns agree, and
 * both turn reversed sequences round to follow the query's bases.
 */
#include "search_api/report/display/translated_query.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "objects/location.h"
#include "search_api/mask_locations.h"
#include "search_api/report/display/anchored_rows.h"

namespace quorl {

void add_codon(std::string& letters, char letter) {
  letters += letter == '-' ? "---" : std::string{' ', letter, ' '};
}

AlignNode row_by_codons(const AlignedPair& pair, std::string label) {
  AlignNode row{.label = std::move(label), .sequence = pair.target, .column = pair.master.from};
  std::string query = pair.master.letters, protein = pair.target.letters;
  if (pair.master.reversed()) {
    std::ranges::reverse(query);
    std::ranges::reverse(protein);
    row.sequence.strand = STRAND_MINUS;
  }
  std::string& letters = row.sequence.letters;
  letters.clear();
  bool inserting = false;
  for (size_t i = 0; i < protein.size(); ++i) {
    if (query[i] != '-') {
      add_codon(letters, protein[i]);
      inserting = false;
      continue;
    }
    // An insertion takes no columns and stands before the next codon. With column 30, "MK--L" over
    // "MKAVL" puts M and K in columns 30 to 35, and "AV" becomes one insertion at 36, where L
    // starts.
    if (!inserting) row.insertions.push_back({row.column + int32_t(letters.size()), ""});
    inserting = true;
    row.insertions.back().letters += protein[i];
  }
  return row;
}

AlignNodes frame_rows(Bioseq* query, int32_t from, int32_t to, int16_t frame,
                      const MaskedRanges& masks, std::vector<AlignNode> proteins) {
  const std::string number = std::to_string(std::abs(frame));
  AlignNodes rows{.master = {.label = (frame > 0 ? "frame=+" : "frame=-") + number,
                             .is_numbered = false,
                             .sequence = translated_row(query, from, to, frame)},
                  .others = std::move(proteins),
                  .is_protein = true};
  rows.heading = "QUORLX: frame = " + std::to_string(FrameToDefine(frame));
  AlignedRow& translation = rows.master.sequence;
  MaskWithLowComplexity(translation, masks, true);
  std::string amino_acids = std::exchange(translation.letters, "");
  if (translation.reversed()) std::ranges::reverse(amino_acids);
  // Blanks stand for bases before the first codon: two if `from` is 100 and the translation starts
  // at 102. The resize below fills up the end, so the row has to - from + 1 columns.
  translation.letters.assign(size_t(std::max(translation.from - from, 0)), ' ');
  for (const char letter : amino_acids) add_codon(translation.letters, letter);
  translation.letters.resize(size_t(to - from + 1), ' ');
  SortAlignNode(rows.others, from);
  return rows;
}

}  // namespace quorl
