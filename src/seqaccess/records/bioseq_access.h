// Accessors of sequences and the entries that hold them: length, title, descriptors, segments, and
// walks over an entry's tree.
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

uint8_t Bioseq_repr(const Bioseq* sequence);
int32_t BioseqGetLen(const Bioseq* sequence);   // -1 for null
uint8_t BioseqGetCode(const Bioseq* sequence);  // the alphabet of its own residues, else 0
// The next descriptor of a kind (0 for any) behind `current`; the first for null.
SeqDescr* BioseqGetSeqDescr(const Bioseq* sequence, int16_t kind, const SeqDescr* current);
char* BioseqGetTitle(const Bioseq* sequence);
Numbering* BioseqGetNumbering(const Bioseq* sequence);
// The number of segments; their lengths go to `lengths` unless it is null. -1 for null.
int32_t BioseqGetSegLens(const Bioseq* sequence, int32_t* lengths);
int32_t BioseqGetGaps(const Bioseq* sequence);
bool BioseqMatch(const Bioseq* sequence, const SeqId* id);

// A callback of a walk gets the walker's data, the entry's number and its depth in the tree.
using SeqEntryFunc = void (*)(SeqEntry* entry, void* data, int32_t index, int16_t indent);
// Visits the entry and all its members, depth first; gives the next number.
int32_t SeqEntryList(SeqEntry* entry, void* data, SeqEntryFunc visit, int32_t index,
                     int16_t indent);
// Visits the sequences only, and not those that are the parts of another.
int32_t BioseqList(SeqEntry* entry, void* data, SeqEntryFunc visit, int32_t index, int16_t indent);

SeqDescr* SeqEntryGetSeqDescr(const SeqEntry* entry, int16_t kind, const SeqDescr* current);
char* SeqEntryGetTitle(const SeqEntry* entry);
uint8_t Bioseq_set_class(const SeqEntry* entry);  // 0 for a sequence

// The first sequence of the tree that has the identifier.
Bioseq* BioseqFindInSeqEntry(const SeqId* id, SeqEntry* entry);
Bioseq* find_big_bioseq(SeqEntry* entry);  // the longest sequence of the tree
// Callbacks of SeqEntryList: `data` is the address of a Bioseq pointer, which receives the last
// nucleotide or protein sequence of the tree.
void FindNuc(SeqEntry* entry, void* data, int32_t index, int16_t indent);
void FindProt(SeqEntry* entry, void* data, int32_t index, int16_t indent);
Bioseq* FindNucBioseq(SeqEntry* entry);               // the first nucleotide sequence
SeqEntry* FindNthBioseq(SeqEntry* entry, int32_t n);  // the entry of the n-th sequence, from 1
// Looks only at sequences of the other kind: at proteins when `nucleotide` is set. Null `id`: any.
bool SeqEntryContainsSeqIdOfMolType(SeqEntry* entry, const SeqId* id, bool nucleotide);
int16_t MolTypeForKX(SeqEntry* entry, int32_t kx);  // 2 nucleotide, 1 other, 0 not found

// Numbers of residues as they are shown. The kinds of value that NumberingValue gives:
enum NumberingKind : int16_t {
  NUMBERING_BAD = -1,
  NUMBERING_NO_VALUE = 0,
  NUMBERING_INTEGER = 1,
  NUMBERING_REAL_VALUE = 2,
  NUMBERING_NAME = 3,  // belongs to the numbering
};
int16_t NumberingValue(const Numbering* numbering, int32_t offset, DataValue* value);
int16_t NumberingValueBySeqId(const SeqId* id, int32_t offset, DataValue* value);
int32_t NumberingOffset(const Numbering* numbering, const DataValue* value);  // -1 for none
Numbering* NumberingDefaultGet();  // from 1, ascending; never freed

}  // namespace quorl
