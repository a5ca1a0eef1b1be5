// What the records of genome maps say of themselves, mostly in user objects.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "objects/forward.h"

namespace quorl {

struct NumReal;  // objects/descriptor.h

// The first user object of that type in a list of descriptors, whose choice for user objects is
// given; null for none.
const UserObject* find_user_object(const ValNode* descriptors, uint8_t choice, const char* type);
// The field of that name; null for a null object, too.
const UserField* find_user_field(const UserObject* object, const char* label);
// The value of a field; null or `missing` when there is none of that kind.
const char* field_text(const UserField* field);
int32_t field_number(const UserField* field, int32_t missing = 0);

// ---- Annotations

bool is_annot_for_hist_alignment(const SeqAnnot* annot);  // its alignments tell of the past
int32_t GetEquivAlignType(const SeqAnnot* annot);         // -1 when it isn't said
bool annot_is_user_defined(const SeqAnnot* annot);
const char* GetAnnotTitle(const SeqAnnot* annot);  // null for none
const char* annot_name(const SeqAnnot* annot);     // the same
SeqAnnot* get_FISH_align(const Bioseq* sequence);  // of a mapping by fluorescence; null for none

// Features with the odds that places are inherited together.
bool is_lod_score_annot(const SeqAnnot* annot);
int32_t GetLODScoreNumber(const Bioseq* sequence);  // such annotations
uint8_t GetLODScoreBitValue(const SeqFeat& feature);

// ---- Sequences

enum class MapKind : uint8_t {
  other = 1,
  genes = 2,
  restriction_sites = 3,
  bands = 4,
  assembled = 6,  // put together from other sequences
  residues = 7,
};
MapKind get_Bioseq_type(const Bioseq* sequence);
// Positions as another unit, such as centimorgans; null for none.
const NumReal* getBioseqNumbering(const Bioseq* sequence);
bool IsSeqIndexMap(const Bioseq* sequence);
bool BioseqHasMapLegend(const Bioseq* sequence);
bool SeqLocListHasLegend(const SeqLoc* locations);  // does one of their sequences have one?
bool BioseqHasLandMark(const Bioseq* sequence);
std::vector<std::string> LoadLandMarkGene(SeqEntry* entry);  // of all its sequences

// Does the master's history know of alignments with the sequence?
bool sequence_has_alignment(const Bioseq* master, const SeqId* id);
// A point may stand for a marker that nobody has sequenced.
bool is_sequenced(const SeqLoc* location);

enum class ContigDatabase : uint8_t { none, mit, nhgri };
ContigDatabase FindContigDB(const SeqId* ids);

// ---- Bands of chromosomes

enum class Band : uint8_t {
  none,
  boundary,
  heterochromatin,
  telomere,
  centromere,
  point,
  giemsa_positive,
  giemsa_negative,
  acrocentric,
  variable,
};
Band get_band_type(const UserObject* band);
std::string get_band_name(const UserObject* band);
// Is it a place between bands, such as the centromere, or one of the bands themselves?
enum class BandGroup : uint8_t { none, band, place };
BandGroup ck_cyto_type(const SeqFeat& feature);

}  // namespace quorl
