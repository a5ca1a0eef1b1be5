#include "seqaccess/fasta/fasta_reader.h"

#include <algorithm>
#include <atomic>
#include <charconv>
#include <cstdlib>
#include <cstring>
#include <string>
#include <string_view>

#include "objects/descriptor.h"
#include "objects/entry.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/registry_hooks.h"
#include "objects/residue_codes.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/registry.h"
#include "runtime/byte_store.h"
#include "runtime/errors/error_post.h"
#include "runtime/lists/value_node.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "seqaccess/fasta/fasta_lines.h"
#include "seqaccess/fasta/residue_reader.h"
#include "seqaccess/ids/new_ids.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

// Tells what a sequence is named instead of what its file says. A file may have a million of them,
// all for the same reason, so only the first ones are told.
void post_new_name(const std::string& text, const char* reason, const SeqId* id,
                   const char* advice = "") {
  constexpr int32_t kMostTold = 20;
  static std::atomic<int32_t> told = 0;
  if (told > kMostTold) return;
  if (told++ == kMostTold) {
    post_error("tofasta", SEV_WARNING, 0, 0, "Further sequences that are renamed aren't told");
    return;
  }
  post_error("tofasta", SEV_WARNING, 0, 0, "\"%.100s\" %s: the sequence is named %s%s",
             text.c_str(), reason, seqid_text(id, SEQID_TEXT_FASTA_LONG).c_str(), advice);
}

// In a text there are no comment lines, and a record ends only at the start of a line.
int read_text(const char** text, ResidueReader& residues) {
  const char* const begin = *text;
  if (!begin) return 0;
  const char* end = begin;
  while (*end && !ends_fasta_record(*end)) {
    end += strcspn(end, "\n\r");
    end += strspn(end, "\n\r");
  }
  residues.add({begin, size_t(end - begin)});
  *text = *end ? end : nullptr;
  return *end;
}

// The first character of the next record. It stays in the input, unless it begins none in a file.
int find_record(FastaInput& input) {
  if (!input.file) {
    const char* at = input.text ? input.text : "";
    while (is_skipped_before_record(uint8_t(*at))) ++at;
    if (*at == '>') input.text = at;
    return *at;
  }
  FileLines lines(input.file);
  const int first = find_fasta_record(lines);
  if (first != '>' && ends_fasta_record(first)) lines.skip();
  return first;
}

// The text behind ">".
std::string definition_line(FastaInput& input) {
  if (input.file) {
    FileLines lines(input.file);
    std::string_view line;
    lines.next(&line);
    return std::string(line.substr(1));
  }
  const char* begin = input.text + 1;
  const char* end = begin + strcspn(begin, "\n\r");
  input.text = *end ? end : nullptr;
  return std::string(begin, end);
}

void skip_blanks(std::string_view& text) {
  text.remove_prefix(std::min(text.find_first_not_of(" \t"), text.size()));
}

// A gap has a length and no residues: ">?unk100" or ">? 250".
void make_gap(Bioseq* sequence, std::string_view text) {
  skip_blanks(text);
  const bool unknown = text.starts_with("unk100");
  if (unknown) text.remove_prefix(3);
  int32_t length = -1;
  std::from_chars(text.data(), text.data() + text.size(), length);
  sequence->id = local_id_make(unknown ? "unk100" : "gap");
  sequence->repr = REPR_VIRTUAL;
  sequence->length = length > 0 ? length : -1;
}

SeqId* make_up_id(const FastaReadOptions& options) {
  return options.trusted_ids
             ? MakeTrustedID(options.prefix, options.counter)
             : MakeNewProteinSeqIdExMT(nullptr, nullptr, options.prefix, options.counter, true);
}

void read_definition(Bioseq* sequence, std::string_view text, const FastaReadOptions& options) {
  const FastaDefinition definition = split_definition(text, options.parse_ids);
  const std::string id(definition.id);
  sequence->id = id_of_definition(id.c_str());
  if (!sequence->id) {
    sequence->id = make_up_id(options);
    warn_of_replaced_id(id, sequence->id);
  }
  if (definition.title) {
    SeqDescrAddPointer(&sequence->descr, DESCR_TITLE,
                       Qel_StringSave(std::string(*definition.title).c_str()));
  }
}

SeqLoc* mask_location(const std::vector<ResidueReader::Range>& ranges, const SeqId* id) {
  ListBuilder<SeqLocSetFree> intervals;
  for (auto [from, to] : ranges) intervals.append(SeqLocIntNew(from, to, STRAND_BOTH, id));
  return ValNodeAddPointer(nullptr, SEQLOC_PACKED_INT, intervals.release());
}

bool is_broken(const FastaInput& input) { return input.file && ferror(input.file); }

// The residues up to the next record, and what the caller wants to know of them. False when they
// can't be read, or are too many.
bool read_residues(FastaInput& input, ResidueReader& residues, const FastaReadResults& results,
                   const SeqId* id) {
  int end;
  if (input.file) {
    FileLines lines(input.file);
    end = read_residue_lines(lines, residues);
  } else {
    end = read_text(&input.text, residues);
  }
  residues.finish();
  if (results.ended_by) *results.ended_by = char(end);
  if (is_broken(input) || residues.residues().size() > INT32_MAX) return false;
  const std::string removed = residues.removal_report();
  if (results.removed && !removed.empty()) *results.removed = Qel_StringSave(removed.c_str());
  if (results.lower_case && !residues.lower_case().empty()) {
    *results.lower_case = mask_location(residues.lower_case(), id);
  }
  return true;
}

// For callers whose prefix and counter make names that no loaded sequence has.
SeqEntry* read_for_database(FastaInput& input, bool nucleotide, char** removed, bool parse_ids,
                            const char* prefix, int32_t* counter, SeqLoc** lower_case) {
  return FastaToSeqEntryInternalExEx(input,
                                     {.nucleotide = nucleotide,
                                      .parse_ids = parse_ids,
                                      .trusted_ids = true,
                                      .prefix = prefix,
                                      .counter = counter},
                                     {.removed = removed, .lower_case = lower_case});
}

}  // namespace

FastaDefinition split_definition(std::string_view text, bool parse_ids) {
  FastaDefinition definition;
  skip_blanks(text);
  if (text.empty()) return definition;
  if (parse_ids) {
    const bool quoted = text.front() == '"';
    if (quoted) text.remove_prefix(1);
    const size_t end = quoted ? text.find('"') : text.find_first_of(" \t");
    definition.id = text.substr(0, end);
    if (end == text.npos) return definition;
    text.remove_prefix(end + 1);
    skip_blanks(text);
  }
  definition.title = text;
  return definition;
}

SeqEntry* FastaToSeqEntryInternalExEx(FastaInput& input, const FastaReadOptions& options,
                                      const FastaReadResults& results) {
  if (results.removed) *results.removed = nullptr;
  auto ended_by = [&](int c) {
    if (results.ended_by) *results.ended_by = char(c);
  };
  ended_by(0);
  if (!input.file && !input.text) return nullptr;

  const int first = find_record(input);
  if (!begins_fasta_record(first)) {
    if (first == 0) input.text = nullptr;
    ended_by(first);
    return nullptr;
  }

  Owned<SeqEntry, SeqEntryFree> entry(SeqEntryNew());
  Bioseq* sequence;
  {
    const Hold lock;  // once for both steps
    sequence = BioseqNew();
    entry->choice = ENTRY_SEQ;
    entry->data.pointer_value = sequence;
    if (options.register_record) SeqMgrSeqEntry(OBJ_BIOSEQ, sequence, entry.get());
  }
  sequence->repr = REPR_RAW;
  sequence->mol = options.nucleotide ? MOL_NA : MOL_AA;

  if (first == '>') {
    const std::string line = definition_line(input);
    if (line.starts_with('?')) {
      make_gap(sequence, std::string_view(line).substr(1));
    } else {
      read_definition(sequence, line, options);
    }
  } else {
    sequence->id = make_up_id(options);
    // Whoever wants to know what is left out reads the file of a user, not one of a matrix library.
    if (input.file && results.removed) warn_of_missing_title("The input");
  }
  if (options.register_record) SeqMgrAddToBioseqIndex(sequence);
  if (sequence->repr == REPR_VIRTUAL) return entry.release();

  ResidueReader residues(options.nucleotide, results.lower_case);
  if (!read_residues(input, residues, results, sequence->id)) {
    post_error("tofasta", SEV_FATAL, 0, 0, "%s\n",
               is_broken(input) ? "Failure to read sequence. FastaToSeqEntry() failed."
                                : "A sequence is longer than 2147483647 residues.");
    return nullptr;
  }
  sequence->length = residues.length();
  sequence->seq_data = residues.packed_store(&sequence->seq_data_type);
  return entry.release();
}

SeqEntry* FastaToSeqEntryInternalEx(FastaInput& input, bool nucleotide, char** removed,
                                    bool parse_ids, char* ended_by, const char* prefix,
                                    int32_t* counter, SeqLoc** lower_case) {
  return FastaToSeqEntryInternalExEx(
      input,
      {.nucleotide = nucleotide, .parse_ids = parse_ids, .prefix = prefix, .counter = counter},
      {.removed = removed, .lower_case = lower_case, .ended_by = ended_by});
}

SeqEntry* FastaToSeqEntryInternal(FastaInput& input, bool nucleotide, char** removed,
                                  bool parse_ids, char* ended_by) {
  return FastaToSeqEntryInternalEx(input, nucleotide, removed, parse_ids, ended_by, nullptr,
                                   nullptr, nullptr);
}

SeqEntry* FastaToSeqEntryEx(std::FILE* file, bool nucleotide, char** removed, bool parse_ids) {
  FastaInput input{.file = file};
  return FastaToSeqEntryInternal(input, nucleotide, removed, parse_ids, nullptr);
}

SeqEntry* FastaToSeqEntry(std::FILE* file, bool nucleotide) {
  return FastaToSeqEntryEx(file, nucleotide, nullptr, true);
}

SeqEntry* FastaToSeqEntryForDb(std::FILE* file, bool nucleotide, char** removed, bool parse_ids,
                               const char* prefix, int32_t* counter, SeqLoc** lower_case) {
  FastaInput input{.file = file};
  return read_for_database(input, nucleotide, removed, parse_ids, prefix, counter, lower_case);
}

SeqEntry* FastaToSeqBuffEx(const char* text, const char** next, bool nucleotide, char** removed,
                           bool parse_ids) {
  FastaInput input{.text = text};
  SeqEntry* entry = FastaToSeqEntryInternal(input, nucleotide, removed, parse_ids, nullptr);
  *next = input.text;
  return entry;
}

SeqEntry* FastaToSeqBuff(const char* text, const char** next, bool nucleotide) {
  return FastaToSeqBuffEx(text, next, nucleotide, nullptr, true);
}

SeqEntry* FastaToSeqBuffForDb(const char* text, const char** next, bool nucleotide, char** removed,
                              bool parse_ids, const char* prefix, int32_t* counter,
                              SeqLoc** lower_case) {
  FastaInput input{.text = text};
  SeqEntry* entry =
      read_for_database(input, nucleotide, removed, parse_ids, prefix, counter, lower_case);
  *next = input.text;
  return entry;
}

bool FastaReadSequenceInternalEx(FastaInput& input, bool nucleotide, int32_t* length,
                                 ByteStore** residues, const FastaReadResults& results,
                                 const SeqId* id) {
  if (results.removed) *results.removed = nullptr;
  if (!input.file && !input.text) return false;
  ResidueReader reader(nucleotide, results.lower_case);
  if (!read_residues(input, reader, results, id)) return false;
  *length = reader.length();
  *residues = reader.store();
  return true;
}

bool FastaReadSequenceInternal(FastaInput& input, bool nucleotide, int32_t* length,
                               ByteStore** residues, char** removed, char* ended_by) {
  return FastaReadSequenceInternalEx(input, nucleotide, length, residues,
                                     {.removed = removed, .ended_by = ended_by}, nullptr);
}

bool FastaReadSequence(std::FILE* file, bool nucleotide, int32_t* length, ByteStore** residues,
                       char** removed) {
  FastaInput input{.file = file};
  return FastaReadSequenceInternal(input, nucleotide, length, residues, removed, nullptr);
}

bool FastaReadSequenceMem(const char* text, const char** next, bool nucleotide, int32_t* length,
                          ByteStore** residues, char** removed) {
  FastaInput input{.text = text};
  const bool done =
      FastaReadSequenceInternal(input, nucleotide, length, residues, removed, nullptr);
  *next = input.text;
  return done;
}

SeqId* MakeTrustedID(const char* prefix, int32_t* counter) {
  const int32_t number = counter && *counter > 0 ? *counter : 1;
  if (counter) *counter = number + 1;
  std::string text = std::to_string(number);
  if (prefix) text += "_" + std::string(prefix).substr(0, 32);
  return local_id_make(text.c_str());
}

SeqId* id_of_definition(const char* text) {
  if (!text || !std::strchr(text, '|')) return MakeSeqID(text);
  const char* unread;
  SeqId* ids = SeqIdParse(text, &unread);
  if (ids && *unread) post_new_name(text, "ends with an unknown kind of identifier", ids);
  return ids;
}

void warn_of_replaced_id(const std::string& text, const SeqId* id, const char* advice) {
  if (text.empty()) return;
  post_new_name(text, "is not a known kind of identifier", id,
                (std::string(". To keep such names ") + advice).c_str());
}

void warn_of_missing_title(const char* file) {
  post_error("tofasta", SEV_WARNING, 0, 0,
             "%s begins without a title (\">\"): what it holds was read as a sequence", file);
}

}  // namespace quorl
