// FASTA text with residue lines as the caller wants them, in blocks and groups if need be, of
// sequences, locations, plain text, and what coding regions code for.
//
// Each function gives the number of residues; below 0 when some could not be had or written, and 0
// when there was nothing to write.
#pragma once

#include <cstdint>
#include <cstdio>
#include <string_view>

#include "objects/forward.h"
#include "seqaccess/residues/seq_stream.h"

namespace quorl {

struct FastaLayout {
  int32_t line_length = 60;            // residues, at most 128
  int32_t block_length = 0;            // a blank after so many residues, at most 100; 0 for none
  int32_t group_length = 0;            // an empty line after so many lines, at most 100; 0 for none
  uint32_t gaps = STREAM_EXPAND_GAPS;  // StreamFlags
  bool definition_line = true;         // for sequences and coding regions; others have none
};

// Which identifiers a protein is written under.
enum class FastaIds : uint8_t {
  own,
  of_nucleotide,             // that codes for it, when it codes for this protein only
  of_nucleotide_in_any_set,  // also when there are more
};

int32_t BioseqFastaStream(Bioseq* sequence, std::FILE* file, const FastaLayout& layout);
int32_t BioseqFastaStreamEx(Bioseq* sequence, std::FILE* file, const FastaLayout& layout,
                            FastaIds ids);
int32_t BioseqFastaMemStream(Bioseq* sequence, ByteStore* store, const FastaLayout& layout);
int32_t SeqLocFastaStream(const SeqLoc* location, std::FILE* file, const FastaLayout& layout);
// From the first whole codon on. The definition line tells of the gene and the protein.
int32_t CdRegionFastaStream(SeqFeat* coding_region, std::FILE* file, const FastaLayout& layout);
int32_t TranslationFastaStream(SeqFeat* coding_region, std::FILE* file, const FastaLayout& layout);

struct FastaEntryKinds {
  bool nucleotides = true, proteins = true;
  bool whole_segmented = false;  // as one sequence; else the parts that stand in the entry
};
int32_t SeqEntryFastaStream(SeqEntry* entry, std::FILE* file, const FastaLayout& layout,
                            const FastaEntryKinds& kinds);
int32_t SeqEntryFastaStreamEx(SeqEntry* entry, std::FILE* file, const FastaLayout& layout,
                              const FastaEntryKinds& kinds, FastaIds ids);

// What the functions above have in common, for any source and target. One of each is given.
struct FastaStreamSource {
  Bioseq* sequence = nullptr;
  const SeqLoc* location = nullptr;
  std::string_view text = {};  // residues
};
struct FastaStreamTarget {
  std::FILE* file = nullptr;
  ByteStore* store = nullptr;  // written at its position
};
// The first `skipped` residues are left out.
int32_t BioseqFastaStreamInternal(const FastaStreamSource& source, const FastaStreamTarget& target,
                                  const FastaLayout& layout, FastaIds ids = FastaIds::own,
                                  int32_t skipped = 0);

}  // namespace quorl
