/*
 * Answers requests for a sequence by searching unindexed FASTA files one after the other. A fetch
 * turns the identifier into text, reads each library until a definition line begins with that
 * text, and builds an entry from the lines below it. The libraries are shared through `source`, so
 * a change of them doesn't disturb a fetch that is running.
 */
#include "seqaccess/fetch/fasta_library.h"

#include <algorithm>

#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/residue_codes.h"
#include "objects/sequence.h"
#include "objmgr/entries.h"
#include "runtime/byte_store.h"
#include "runtime/lists/value_node.h"
#include "runtime/text/text.h"
#include "seqaccess/fasta/fasta_lines.h"
#include "seqaccess/fetch/local_files.h"
#include "seqaccess/residues/convert.h"

namespace quorl {

namespace {

using Libraries = std::vector<std::string>;

int16_t FastaLibBioseqFetchFunc(const Libraries& libraries, const SeqId* id,
                                ObjMgrProcControl* request) {
  // An entity that is loaded again is searched by the text that found it the first time.
  std::string text = kept_note(request);
  if (text.empty()) text = seqid_to_string(id, false);
  if (text.empty()) return OMRET_OK;
  for (const std::string& library : libraries) {
    const OwnedFile file = open_if_there(library);
    SeqEntry* entry = file ? read_library_record(file.get(), text, id) : nullptr;
    if (!entry) continue;
    const int16_t answer = answer_with(request, entry, true);
    // Must follow answer_with, which sets the entity that the note is attached to.
    keep_note(request, text);
    return answer;
  }
  return OMRET_OK;
}

LocalSource<const Libraries> source("FastaLibBioseqFetch", FastaLibBioseqFetchFunc);

bool begins_with(std::string_view definition, std::string_view text) {
  // The character behind the text must not continue a word: "AB12" finds "AB12.1" and "AB12", but
  // not "AB123".
  return definition.starts_with(text) &&
         (definition.size() == text.size() || !is_alphanumeric(definition[text.size()]));
}

std::string_view definition_of(std::string_view line) {
  // The search starts at 1 to pass the ">". A line with nothing behind it gives an empty
  // definition.
  line.remove_prefix(std::min(line.find_first_not_of(" \t", 1), line.size()));
  return line;
}

void append_residues(std::string_view line, std::string* residues) {
  for (const char c : line) {
    // What is neither letter, "*" nor "-" is dropped: "ac-g 10" adds "AC@G".
    if (is_letter(c) || c == '*') *residues += to_upper(c);
    if (c == '-') *residues += '@';
  }
}

SeqEntry* Sep_from_ByteStore(std::string residues, bool is_nucleotide, SeqId* ids) {
  Bioseq* sequence = BioseqNew();
  sequence->id = ids;
  sequence->repr = REPR_RAW;
  sequence->topology = TOPOLOGY_LINEAR;
  sequence->mol = is_nucleotide ? MOL_DNA : MOL_AA;
  sequence->length = int32_t(residues.size());
  sequence->seq_data_type = is_nucleotide ? SEQCODE_IUPACNA : SEQCODE_ZORVEAA;
  ByteStore* data = Qel_BSNew(0);
  data->content.assign(residues.begin(), residues.end());
  sequence->seq_data = data;
  // Converts the finished sequence, so length, code and data have to be set before.
  if (is_nucleotide) BioseqRawConvert(sequence, SEQCODE_ZORV4NA);
  return new_entry_of(sequence);
}

}  // namespace

bool FastaLibBioseqFetchEnable(const std::vector<std::string>& libraries, bool open_now) {
  auto used = std::make_shared<Libraries>(libraries);
  if (open_now) std::erase_if(*used, [](const std::string& path) { return !open_if_there(path); });
  // Returns before `source` is touched: libraries enabled earlier stay in use.
  if (used->empty()) return false;
  source.enable(std::move(used));
  return true;
}

void FastaLibBioseqFetchDisable() { source.disable(); }

bool CheckDnaResidue(std::string_view text, int32_t* others) {
  constexpr std::string_view kBases = "ACGTUN";
  const auto letters = std::ranges::count_if(text, is_letter);
  const auto bases = std::ranges::count_if(
      text, [&](char c) { return is_letter(c) && kBases.find(to_upper(c)) != kBases.npos; });
  if (others) *others = int32_t(letters - bases);
  // The quarter is rounded down: of 10 letters one may be no base, two may not. Text without
  // letters gives false.
  return letters - bases < letters / 4;
}

SeqEntry* read_library_record(std::FILE* file, std::string_view text, const SeqId* wanted) {
  BlockLines lines(file);
  std::string_view line;
  std::string definition;
  for (;;) {
    if (!lines.next(&line)) return nullptr;
    if (!line.starts_with('>')) continue;
    const std::string_view found = definition_of(line);
    if (!text.empty() && !begins_with(found, text)) continue;
    definition = found.substr(0, found.find_first_of(" \t"));
    break;
  }
  std::string residues;
  bool is_nucleotide = false;
  // Peeking leaves the next ">" unread. The first line that yields residues decides the type for
  // the whole record.
  while (lines.peek() != '>' && lines.next(&line)) {
    if (residues.empty()) is_nucleotide = CheckDnaResidue(line, nullptr);
    append_residues(line, &residues);
  }
  Owned<SeqId, SeqIdSetFree> ids(SeqIdParse(definition.c_str()));
  SeqId* all = ids.release();
  // The list gets a copy, as `wanted` stays the caller's. It is linked through `&all` because the
  // record's own list may be empty.
  if (wanted && !SeqIdIn(wanted, all)) ValNodeLink(&all, SeqIdDup(wanted));
  return Sep_from_ByteStore(std::move(residues), is_nucleotide, all);
}

}  // namespace quorl
