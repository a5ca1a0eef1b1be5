/*
 * Lists the sequences of a database with an output name and a length for each, and ends the
 * program on the way if an identifier turns out to belong to two of them. list_sequences walks the
 * ordinal numbers once, checks each identifier and appends one entry to every vector, so index and
 * ordinal number stay the same. Numeric and textual names are collected side by side, and one of
 * the two vectors is emptied at the end.
 */
#include "apps/qcluster/sequence_list.h"

#include <optional>
#include <string_view>

#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/ids/seqid_kinds.h"
#include "runtime/errors/error_post.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

// Databases without identifiers number their sequences.
bool is_ordinal(const SeqId* id) {
  // Only the head of the identifier list is examined, so the caller must not pass null.
  return id->choice == SEQID_GENERAL &&
         Qel_StringCmp(record_of<Dbtag>(id)->db, kOrdinalIdDatabase) == 0;
}

struct Name {
  std::optional<int32_t> number;
  std::string text;  // without a number
};
Name name_of(const SeqId* ids, const char* title) {
  Name name;
  if (!ids) return name;
  if (is_ordinal(ids)) {
    const std::string_view words = title ? title : "";
    // The first word of the title is the name: "s1 some protein" gives "s1". Without a space, find
    // gives npos and the whole title is taken.
    name.text = words.substr(0, words.find(' '));
  } else {
    int32_t number;
    char* accession;
    if (GetAccessionFromSeqId(ids, &number, &accession)) name.number = number;
    const Owned<char> owned(accession);
    if (accession) name.text = accession;
  }
  // Reached also when an ordinal identifier has an empty title, so a sequence with identifiers
  // falls back to their short FASTA form.
  if (!name.number && name.text.empty()) name.text = seqid_text(ids, SEQID_TEXT_FASTA_SHORT);
  return name;
}

// The search finds a sequence by its identifier.
void check_identifier(const ReadDBFILE* database, const SeqId* ids, int32_t oid) {
  // If sequences 3 and 7 share an identifier and the lookup gives 3, then 3 passes and 7 ends the
  // program.
  const int32_t found = SeqId2OrdinalId(database, SeqIdFindBest(ids, SEQID_KX));
  if (found < 0 || found == oid) return;
  post_error("qcluster", SEV_FATAL, 1, 0,
             "Qcluster cannot process input files with non-unique sequence identifiers\n");
}

}  // namespace

SequenceList list_sequences(const ReadDBFILE* database) {
  SequenceList sequences;
  const int32_t count = readdb_get_num_entries_total(database);
  bool is_numeric = true;
  for (int32_t oid = 0; oid < count; ++oid) {
    SeqId* ids = nullptr;
    char* title = nullptr;
    readdb_get_descriptor(database, oid, &ids, &title);
    const Owned<SeqId, SeqIdSetFree> owned_ids(ids);
    const Owned<char> owned_title(title);
    check_identifier(database, ids, oid);

    Name name = name_of(ids, title);
    is_numeric = is_numeric && name.number;
    // The 0 only holds the place, so that indices stay equal to ordinal numbers; a single missing
    // number gets this whole vector cleared below.
    sequences.numbers.push_back(name.number.value_or(0));
    sequences.names.push_back(name.number ? std::to_string(*name.number) : std::move(name.text));
    sequences.lengths.push_back(readdb_get_sequence_length(database, oid));
  }
  if (is_numeric) {
    // is_numeric() in SequenceList tests whether names is empty, so exactly one of the vectors may
    // survive. Numbers 5 and none, with text "abc", leave the names "5" and "abc".
    sequences.names.clear();
  } else {
    sequences.numbers.clear();
  }
  return sequences;
}

// The span owns nothing and points at the reader's letters.
std::span<const uint8_t> letters_of(const ReadDBFILE* database, int32_t sequence) {
  const uint8_t* letters = nullptr;
  const int32_t length = readdb_get_sequence(database, sequence, &letters);
  return {letters, static_cast<size_t>(length)};
}

}  // namespace quorl
