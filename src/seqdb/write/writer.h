// Writing sequence databases: options, a writer that takes one sequence after the other, and the
// files of each volume when it is full or the last sequence has come.
//
//   std::optional<SDMOptions> options = SDMOptionsNew({.input = "x.fa", .parse_ids = true});
//   OwnedSDMWriter writer = SeqdbmakeInit(&*options);
//   SDMAddBioseq(writer.get(), sequence);  // 0, or what went wrong
//   SeqdbmakeClose(std::move(writer));     // 0 when the database is complete
//
// A database that is not closed with success leaves no files behind, and an earlier one of its name
// as it was. Whoever opens that name finds the earlier one until the new one is complete, whatever
// becomes of the program. Another run that makes a database of the name waits.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>

#include "objects/forward.h"
#include "runtime/record.h"
#include "seqdb/write/bit_tables.h"

namespace quorl {

class UnfinishedFiles;        // seqdb/write/unfinished_files.h
struct SDMTaxidDeflineTable;  // seqdb/write/taxid_table.h

// What becomes of an earlier database with the same name.
enum SDMCleanMode : int {
  kKeepFiles = 0,    // it stays until this one is complete
  kRemoveFiles = 1,  // all its volumes and its alias file go first
  kAskToRemove = 2,  // the same, if the user agrees
};

struct SDMOptions {
  std::string input = {};       // the file that the sequences come from
  std::string title = {};       // by default the base name
  std::string base_name = {};   // of the files, by default the input; later of the current volume
  std::string alias_name = {};  // of the whole when it has several volumes, else the base name
  std::string id_prefix = {};   // of made-up identifiers, by default the alias name
  bool is_protein = true;
  bool parse_ids = false;  // keep the sequences' identifiers and index them
  bool sparse = false;     // a mark in the index of texts
  bool check_non_unique = false;
  bool dump_info = false;        // write a file with one line for each definition line
  int32_t version = 4;           // 4, or 3 with text headers
  int64_t bases_per_volume = 0;  // 0 for the usual number; proteins get a quarter of any
  int32_t seqs_per_volume = 0;   // 0 for no limit
  SDMCleanMode clean_mode = kKeepFiles;
  SDMLinksTable links = {};  // bits for the definition lines
  SDMMembershipsTable memberships = {};
  const SDMTaxidDeflineTable* taxids = nullptr;          // for lines whose identifiers it knows
  std::function<bool(int32_t taxid)> tax_callback = {};  // false ends the build
  std::vector<std::string> other_names = {};             // that files beside the database will have

  // For programs: what the input is, and lists of kx numbers to read and to write.
  bool input_is_asn = false, asn_binary = false, input_is_seqentry = false;
  std::string kx_list_file = {}, kx_list_binary = {};

  // Kept by the writer.
  int16_t volume = 0;           // the current one, from 0
  int32_t total_seqs = 0;       // of all volumes so far
  int32_t next_made_up_id = 1;  // for sequences without an identifier
  int32_t changed_texts = 0;    // sequences with letters in names or titles that can't be stored,
  std::string first_changed = {};  // and the name of the first
};

// Fills in what follows from other options. None after a message.
std::optional<SDMOptions> SDMOptionsNew(SDMOptions given);

// Removes an earlier database of the base name, as the options tell. False when the user says no.
bool SDMCleanUp(const SDMOptions& options);

struct SDMWriter;
void SDMAbandon(SDMWriter* writer);  // removes what has been written
using OwnedSDMWriter = Owned<SDMWriter, SDMAbandon>;

// The options must outlive the writer. Null after a message.
OwnedSDMWriter SeqdbmakeInit(SDMOptions* options);
SDMOptions& SDMWriterOptions(SDMWriter* writer);
// Others that are written there take their places together with those of the database.
UnfinishedFiles& SDMWriterFiles(SDMWriter* writer);
// Finishes the last volume, and lists several in an alias file. `add_files` is called when the new
// files can be opened as a database where they are. 0 when the database is complete.
int32_t SeqdbmakeClose(OwnedSDMWriter writer, const std::function<bool()>& add_files = nullptr);

enum SDMStatus : int32_t {
  kSdmAdded = 0,
  kSdmFailed = 1,
  kSdmNoResidues = 2,   // the sequence was left out with a warning; others may follow
  kSdmBadResidues = 3,  // they can't be converted
};

// A sequence in its parts.
struct SDMSequence {
  uint8_t alphabet = 0;  // SEQCODE_...
  std::span<const uint8_t> residues = {};
  int32_t length = 0;           // in residues
  const SeqId* ids = nullptr;   // null when the title begins with them
  const char* title = nullptr;  // behind each Ctrl-A stand identifier and title of one more line
  bool title_has_ids = false;   // it begins with them all the same
  const QuorlDefLine* lines = nullptr;  // in place of both: identifiers, titles and taxonomy ids
  int32_t pig = -1;                     // protein identity group, -1 for none
  // For subsets of the database only.
  int32_t owner = 0, date = 0;
  const char* division = "";
};
SDMStatus SDMAddSequence(SDMWriter* writer, const SDMSequence& sequence);

// Adds a sequence record with its identifiers and title, or with the given lines in their place
// (SDMGetDefAsnFromBioseq makes some to begin with).
SDMStatus SDMAddBioseq(SDMWriter* writer, const Bioseq* sequence,
                       const QuorlDefLine* lines = nullptr);

}  // namespace quorl
