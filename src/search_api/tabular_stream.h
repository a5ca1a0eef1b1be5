// Tabular output while the search still runs: each subject's hits are aligned and printed by a
// thread of their own as soon as the search has found them.
#pragma once

#include <cstdint>
#include <cstdio>
#include <string>

#include "objects/forward.h"
#include "search_core/engine/options.h"
#include "search_core/engine/program_kind.h"

namespace quorl {

struct CoreSearch;
struct QuorlHSPStream;
struct QuorlHSPWriter;
struct QuorlQueryInfo;
struct QuorlSeqSrc;
struct QuorlSequenceBlk;
struct SearchRecords;

enum QuorlTabularKind : int32_t {
  kTabularLines = 1,
  kTabularWithSequences = 2,  // two more columns: the aligned bases
  kTabularAlignments = 3,     // alignment records in place of lines
};

struct QuorlTabularFormatData {
  QuorlProgramNumber program;
  QuorlHSPStream* stream;  // shared, like the query
  QuorlSeqSrc* source;     // owned, like the query information and the parameters
  const QuorlSequenceBlk* query;
  QuorlSequenceBlk* unmasked_query;  // owned; with the letters that the lines tell of
  QuorlQueryInfo* query_info;
  SearchRecords* made;
  const QuorlScoringOptions* score_options;
  const QuorlExtensionOptions* ext_options;
  const QuorlHitSavingOptions* hit_options;
  const uint8_t* genetic_code;
  const SeqLoc* queries;
  std::FILE* file;
  AsnIo* asn_stream;
  bool perform_traceback;
  bool show_kx, show_accession;
  bool believe_query;
  int32_t kind;    // QuorlTabularKind
  int16_t status;  // not 0 when some hits could not be aligned or written
};

// The writer for the search's stream. Subjects are printed in the order of the database, however
// many threads find them.
QuorlHSPWriter* new_tabular_writer(const QuorlSeqSrc* source);

QuorlTabularFormatData* QuorlTabularFormatDataNew(std::FILE* file, AsnIo* asn_stream,
                                                  const SeqLoc* queries, int32_t kind,
                                                  bool believe_query);
int16_t Quorl_TabularFormatDataSetUp(QuorlTabularFormatData* tabular, const CoreSearch& search);
void QuorlTabularFormatDataClean(QuorlTabularFormatData* tabular);
QuorlTabularFormatData* QuorlTabularFormatDataFree(QuorlTabularFormatData* tabular);

// The label of a sequence in tabular lines.
std::string Quorl_SeqIdGetDefLine(const SeqId* ids, const char* title, bool show_kx,
                                  bool show_accession, bool show_id);

// The thread's body; `tabular` is a QuorlTabularFormatData. Ends when the stream is closed.
void* Quorl_TabularFormatThread(void* tabular);

}  // namespace quorl
