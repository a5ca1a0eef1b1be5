/*
 * Turns a list of FASTA or ASN.1 files into one sequence database. format_inputs checks the inputs
 * before it opens a writer, adds them to it in the given order, and makes the alias files while
 * the writer closes. The options are shared state: the writer gets their address, and their
 * total_seqs tells after each input how far the database has grown. ASN.1 goes through add_asn,
 * which reads either one entry or the members of a set, while FASTA is left to SDMAddFasta. A step
 * that returns a status other than 0 ends the run with it.
 */
#include "apps/seqdbmake/format_inputs.h"

#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <optional>
#include <set>
#include <vector>

#include "apps/seqdbmake/alias_modes.h"
#include "objects/entry.h"
#include "objects/location.h"
#include "objects/residue_data.h"
#include "objects/sequence.h"
#include "objects/visitors.h"
#include "objmgr/bioseq_index.h"
#include "runtime/asn/element_io.h"
#include "runtime/asn/stream.h"
#include "runtime/asn/type_path.h"
#include "runtime/asn/type_tree.h"
#include "runtime/errors/error_log.h"
#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"
#include "runtime/record.h"
#include "runtime/text/number_text.h"
#include "seqaccess/locations/seqloc.h"
#include "seqdb/write/sequence_input.h"
#include "seqdb/write/taxid_table.h"

namespace quorl {

namespace {

// kDone has to stay 0, as callers write "if (status = ...) return status" and take any other value
// for a failure.
enum ExitStatus : int16_t {
  kDone = 0,
  kFailed = 1,
  kNoWriter = 2,
  kNoFastaInput = 3,
  kNoFasta = 4,
  kNoModules = 5,
  kNoSetType = 6,
  kNoMemberType = 7,
  kNoAsnInput = 8,
  kNotClosed = 9,
};

// Serves a file that doesn't open, an entry that can't be read and a stream that breaks off. It
// returns the status so that callers can report and leave in one statement.
int16_t no_asn_input() {
  Qel_ErrLogPrintf("Cannot open input database file. Formating failed...\n");
  post_error("seqdbmake", SEV_ERROR, 0, 0, "Could not read the input as ASN.1");
  return kNoAsnInput;
}

// Text such as "Seq-entry ::= set {", which would pass for the letters of a protein.
bool is_asn_text(const std::string& path) {
  if (!std::filesystem::is_regular_file(path)) return false;  // a pipe is read only once
  char start[100] = "";
  // Takes at most 99 characters of the first line. A file that is empty or can't be opened leaves
  // the text empty, which counts as not ASN.1.
  std::ifstream(path).getline(start, sizeof start);
  // The test for '>' comes first so that a FASTA title which happens to contain "::=" is still
  // FASTA.
  return start[0] != '>' && std::strstr(start, "::=");
}

// Before anything is written, so that a wrong input costs no earlier database.
int16_t check_inputs(const SDMOptions& options, const std::vector<std::string>& inputs) {
  for (const std::string& input : inputs) {
    if (input == "stdin") continue;
    if (::access(input.c_str(), R_OK) != 0) {
      post_error("seqdbmake", SEV_ERROR, 0, 0, "Could not open %s\n", input.c_str());
      // The same failure has two statuses: 8 when ASN.1 was asked for, 3 for FASTA.
      return options.input_is_asn ? kNoAsnInput : kNoFastaInput;
    }
    if (!options.input_is_asn && is_asn_text(input)) {
      post_error("seqdbmake", SEV_ERROR, 0, 0, "%s is in ASN.1 format: read it with -a T",
                 input.c_str());
      return kNoFasta;
    }
  }
  return kDone;
}

// In "(seqdbmake -i a.fa -n x; cat a.fa) | seqdbmake -i stdin -n x" the first run ends before
// anything comes: only then may the second one take the name.
void wait_for_standard_input() {
  pollfd input = {.fd = STDIN_FILENO, .events = POLLIN, .revents = 0};
  // The timeout of -1 waits without limit, and a signal only starts the wait anew. Polling
  // consumes nothing, so the reader still gets the input from its first byte.
  while (::poll(&input, 1, -1) < 0 && errno == EINTR) {
  }
}

Owned<AsnIo, AsnIoClose> open_asn(const SDMOptions& options, const std::string& path) {
  return Owned<AsnIo, AsnIoClose>(AsnIoOpen(path.c_str(), options.asn_binary ? "rb" : "r"));
}

// A null entry stands for a failed read. Any result but kSdmAdded becomes kFailed, which
// format_inputs reports as fatal.
int16_t add_entry(SDMWriter* writer, SeqEntry* entry) {
  if (!entry) return no_asn_input();
  return SDMAddSeqEntry(writer, entry) == kSdmAdded ? kDone : kFailed;
}

// Collects the locations that a segmented or delta sequence refers to. Delta parts of another kind
// refer to no other sequence and are left out. The pointers aren't copies, so the sequence must
// outlive them.
std::vector<const SeqLoc*> components_of(const Bioseq* sequence) {
  std::vector<const SeqLoc*> components;
  for (const SeqLoc& part : each(sequence_segments(sequence))) components.push_back(&part);
  for (const DeltaSeq& part : each(sequence_delta_parts(sequence))) {
    if (part.choice == DELTA_LOC) components.push_back(record_of<SeqLoc>(&part));
  }
  return components;
}

// Is a sequence of the entry built, through whatever others, of one that isn't in memory?
bool misses_components(SeqEntry* entry) {
  std::vector<const Bioseq*> waiting;
  walk_entry(
      entry, [](const BioseqSet&) {},
      [&waiting](const Bioseq& sequence) {
        // Of a segmented sequence the segments are added, not itself.
        if (sequence.repr != REPR_SEG) waiting.push_back(&sequence);
      });
  // Each sequence is looked into once, so the loop ends even when sequences refer to each other in
  // a circle.
  std::set<const Bioseq*> seen;
  while (!waiting.empty()) {
    const Bioseq* sequence = waiting.back();
    waiting.pop_back();
    if (!seen.insert(sequence).second) continue;
    for (const SeqLoc* location : components_of(sequence)) {
      for (const SeqLoc& part : parts_of(location)) {
        const SeqId* id = SeqLocId(&part);
        // A part without an identifier of its own names nothing that could be missing.
        if (!id) continue;
        const Bioseq* component = BioseqFindCore(id);
        if (!component) return true;
        // The component may itself be built of others. If A is built of B and B of C, with only C
        // absent, A leads to B, and the search for C then gives true.
        waiting.push_back(component);
      }
    }
  }
  return false;
}

// Members are read one by one, as there may be more than fit into memory. Only when one is built of
// others are all kept there, where they are found by their identifiers. Standard input can't be
// read twice.
int16_t add_members(SDMWriter* writer, const SDMOptions& options, const std::string& path,
                    AsnIo* in, AsnModule* modules, AsnType* type, const AsnType* member_type) {
  // Nothing reads this set directly: it only has to live until the loop ends, so that components
  // can be found in memory. Once it is filled, further members aren't searched for missing ones.
  Owned<BioseqSet, BioseqSetFree> all;
  while ((type = AsnReadId(in, modules, type))) {
    if (type != member_type) {
      // The value of any other element is read without being kept, to bring the stream to the next
      // identifier.
      if (AsnReadVal(in, type, nullptr) <= 0) break;
      continue;
    }
    // Freed at the end of each turn, which keeps memory down to one member as long as the whole
    // set isn't loaded.
    const Owned<SeqEntry, SeqEntryFree> entry(SeqEntryAsnRead(in, type));
    if (!all && path != "stdin" && misses_components(entry.get())) {
      all.reset(BioseqSetAsnRead(open_asn(options, path).get(), nullptr));
    }
    if (const int16_t status = add_entry(writer, entry.get())) return status;
  }
  // The loop ends in the same way after the last member and on a broken stream; only this flag
  // tells them apart.
  return in->failed ? no_asn_input() : int16_t{kDone};
}

int16_t add_asn(SDMWriter* writer, const SDMOptions& options, const std::string& path) {
  AsnModule* modules = AsnAllModPtr();
  if (!modules) {
    Qel_ErrLogPrintf("Could not load ASN.1 modules.\n");
    return kNoModules;
  }
  AsnType* set_type = AsnTypeFind(modules, "Bioseq-set");
  if (!set_type) {
    Qel_ErrLogPrintf("Could not get type pointer for Bioseq-set.\n");
    return kNoSetType;
  }
  // The element type of the set's member list. add_members compares types by address, so both must
  // come from the same loaded modules.
  AsnType* member_type = AsnTypeFind(modules, "Bioseq-set.seq-set.E");
  if (!member_type) {
    Qel_ErrLogPrintf("Could not get type pointer for Bioseq-set.seq-set.E\n");
    return kNoMemberType;
  }
  const Owned<AsnIo, AsnIoClose> in = open_asn(options, path);
  if (!in) return no_asn_input();
  if (options.input_is_seqentry) {
    // The temporary owner frees the entry only after add_entry has returned.
    return add_entry(writer,
                     Owned<SeqEntry, SeqEntryFree>(SeqEntryAsnRead(in.get(), nullptr)).get());
  }
  return add_members(writer, options, path, in.get(), modules, set_type, member_type);
}

int16_t add_input(SDMWriter* writer, const SDMOptions& options, const std::string& path) {
  if (!options.input_is_asn) return int16_t(SDMAddFasta(writer, path.c_str(), false));
  const int32_t before = options.total_seqs;
  const int16_t status = add_asn(writer, options, path);
  // Sequences of the other kind raise no error, so an unchanged total is the only sign of them.
  // With 10 sequences before and 10 after, there is a warning, but the status stays 0.
  if (status == kDone && options.total_seqs == before) {
    post_error("seqdbmake", SEV_WARNING, 0, 0, "%s holds no sequences of %s", path.c_str(),
               options.is_protein ? "proteins" : "nucleotides");
  }
  return status;
}

}  // namespace

bool SDMCheckFastaInputs(const std::vector<std::string>& inputs, const SDMOptions& options) {
  constexpr int64_t kMaxVolumes = 90;  // ten less than possible: volumes are never quite full
  int64_t letters = 0;
  for (const std::string& input : inputs) letters += Qel_FileLength(input.c_str());
  if (!options.is_protein) letters /= 4;
  // Zero means that no volume size is set, and it has to be tested before the division. For
  // proteins at 4,000,000,000 per volume, 363,999,999,999 bytes give 90 and pass, while
  // 364,000,000,000 give 91 and are refused.
  if (!options.bases_per_volume || letters / options.bases_per_volume <= kMaxVolumes) return true;
  post_error("seqdbmake", SEV_ERROR, 0, 0,
             "Using %s bases per volume will exceed the maximum number\nof volumes seqdbmake can "
             "create.\nPlease increase this value or do not set it at all.\n",
             Qel_Int8tostr(options.bases_per_volume, kCommasWhenLarge));
  return false;
}

int16_t format_inputs(SDMOptions& options, const std::vector<std::string>& inputs,
                      const char* taxid_file) {
  if (!SDMCheckFastaInputs(inputs, options)) return kFailed;
  if (const int16_t status = check_inputs(options, inputs)) return status;
  std::optional<SDMTaxidDeflineTable> taxids;
  if (taxid_file && *taxid_file) {
    taxids = SDMTaxidDeflineTableNew(taxid_file);
    if (!taxids) {
      post_error("seqdbmake", SEV_ERROR, 0, 0, "Failed to read taxonomy data from %s", taxid_file);
      return kFailed;
    }
    // Points into the local table, which is declared before the writer and so is destroyed after
    // it.
    options.taxids = &*taxids;
  }
  options.links = SDMLoadLinksTable();
  options.memberships = SDMLoadMembershipsTable();

  // Has to come before SeqdbmakeInit, where this run starts on the database.
  if (std::ranges::count(inputs, "stdin")) wait_for_standard_input();
  if (inputs.size() > 1) options.other_names = inputs;  // each gets an alias file
  OwnedSDMWriter writer = SeqdbmakeInit(&options);
  if (!writer) return kNoWriter;
  std::vector<FormattedInput> formatted;
  for (const std::string& input : inputs) {
    options.input = input;
    if (const int16_t status = add_input(writer.get(), options, input)) {
      writer.reset();  // the post may end the program
      if (status == kFailed) {
        post_error("seqdbmake", SEV_FATAL, 1, 0,
                   "Fatal error when adding sequence to QUORL database.");
      }
      return status;
    }
    // The ends are running totals: inputs of 3 and 2 sequences give 3 and 5, so the second input
    // owns the fourth and fifth sequence.
    formatted.push_back({input, options.total_seqs});
  }
  std::string problem;
  // Takes hold of the writer's unfinished files now, because the writer itself is moved away in
  // the call below. A single input needs no alias and counts as success.
  const auto add_aliases = [&, &files = SDMWriterFiles(writer.get())] {
    return inputs.size() < 2 || make_input_aliases(options, formatted, files, problem);
  };
  if (SeqdbmakeClose(std::move(writer), add_aliases) != 0) return kNotClosed;
  if (!problem.empty()) {  // the database is there all the same
    post_error("seqdbmake", SEV_FATAL, 1, 0, "%s", problem.c_str());
    return kFailed;
  }
  Qel_ErrLogPrintf("SUCCESS: formatted database %s\n", options.alias_name.c_str());
  return kDone;
}

}  // namespace quorl
