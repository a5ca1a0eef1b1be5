// Reads the queries of a file in batches that are searched together.
#pragma once

#include <cstdint>
#include <cstdio>
#include <memory>

#include "objects/forward.h"
#include "objects/residue_codes.h"
#include "seqaccess/fasta/molecule_check.h"

namespace quorl {

inline constexpr int32_t kBatchLetters = 2000000;  // a batch ends behind the query that passes it
inline constexpr int32_t kBatchQueries = 16383;

struct QueryBatchOptions {
  bool nucleotide = false;
  uint8_t strand = 0;               // of nucleotides, 0 for both
  int32_t letters = 0;              // most letters of a batch, 0 for the usual number
  int32_t queries = kBatchQueries;  // most queries
  int32_t start = 0, end = 0;       // the range of each query that is searched, from 1; 0 for all
  bool believe_query = false;       // definition lines begin with an identifier
  int32_t genetic_code = 0;         // noted in the records of nucleotides
  // Of all batches: whether the file holds the other molecule.
  std::shared_ptr<MoleculeCheck> molecule =
      std::make_shared<MoleculeCheck>(nucleotide ? SEQCODE_IUPACNA : SEQCODE_ZORVEAA);
};

// Reads the next batch as a chain of locations. Gives the letters of all its sequences, 0 at the
// end of the file. Lower-case letters go to *masks when the caller wants them: a node for each
// query. The counter numbers the queries of the whole file, from 1.
int64_t QUORL_GetQuerySeqLoc(std::FILE* file, const QueryBatchOptions& options, int32_t* counter,
                             SeqLoc** queries_out, ValNode** masks);

// Does the file go on where it has been read to?
bool has_further_queries(std::FILE* file);

// For searches that take the first queries only: warns when the file goes on behind them.
void warn_of_further_queries(std::FILE* file, const char* name, int32_t searched);

// Warns of characters that were left out of a query: positions in the report don't count them.
// `removed` is what the readers of FASTA tell, `place` counts the queries of the file from 1.
void warn_of_removed_letters(long place, const char* removed);

// Warns when a protein seems to be a nucleotide sequence that was read as one.
void warn_of_nucleotides(const Bioseq* sequence, const char* source);
// The other way round, where the letters that were left out needn't be told any more: then true.
bool warn_of_protein(const Bioseq* sequence, const char* removed, const char* source);

}  // namespace quorl
