/*
 * Computes the weight of a protein feature: a peptide is weighed as it stands, a whole protein
 * after taking off what the cell removes. Cuts reads the protein's other features first, and its
 * findings decide which letters go to MolWtForStr.
 */
#include "flatfile/features/protein_weight.h"

#include <string>
#include <string_view>

#include "flatfile/items.h"
#include "objects/features/feature.h"
#include "objects/features/feature_definitions.h"
#include "objects/features/gene_rna_protein.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/residues/molecular_weight.h"
#include "seqaccess/residues/seq_stream.h"

namespace quorl {

namespace {

// What is cut from a protein, and into what.
struct Cuts {
  bool has_signal = false;  // or a transit peptide
  int32_t signal_end = 0;   // 0 unless it lies at the start
  bool has_mature = false;

  explicit Cuts(Bioseq* protein) {
    for (const FeatureIndexContext& at : features_on(protein)) {
      switch (at.subtype) {
        case FEATDEF_SIG_PEPTIDE_AA:
        case FEATDEF_TRANSIT_PEPTIDE_AA:
          has_signal = true;
          // Positions count from 0, so a signal at 0 to 20 gives 21, the number of letters to cut.
          // One that fills the whole protein cuts nothing.
          if (at.left == 0 && at.right < last_position(protein)) signal_end = at.right + 1;
          break;
        case FEATDEF_MAT_PEPTIDE_AA:
          has_mature = true;
          break;
      }
    }
  }
};

}  // namespace

double MolWtForProtFeat(Bioseq* protein, const SeqFeat& feature) {
  if (!protein || !feature.location || feature.data.choice != SEQFEAT_PROT) return 0;
  const auto* named = record_of<ProtRef>(feature.data);
  if (!named) return 0;
  // Peptides and partial stretches take this way.
  if (named->processed > PROT_PREPROTEIN || !covers_all(feature.location, protein)) {
    return MolWtForLoc(feature.location);
  }
  const Cuts cuts(protein);
  const std::string letters = streamed_letters(feature.location, STREAM_NO_GAPS);
  std::string_view left = letters;
  if (!cuts.has_signal) {
    // A lone methionine stays, or nothing would be left to weigh.
    if (left.size() > 1 && left.starts_with('M')) left.remove_prefix(1);
  } else if (cuts.has_mature) {
    return 0;
  } else {
    left.remove_prefix(std::min(left.size(), size_t(cuts.signal_end)));
  }
  return MolWtForStr(left);
}

}  // namespace quorl
