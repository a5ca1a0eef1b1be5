/*
 * Filters proteins by a round trip through another program: the sequence goes out as a temporary
 * FASTA file, and the program's standard output is parsed back into residues. Masked stretches are
 * then found by comparing both versions place by place, or the new residues are copied over the
 * old ones. A failure on the way leaves an empty optional, which callers see as null or false.
 */
#include "legacy_engine/filter/external_seg.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <sstream>
#include <string>
#include <vector>

#include "objects/entry.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/residue_codes.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/byte_store.h"
#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"
#include "runtime/record.h"
#include "seqaccess/fasta/fasta_reader.h"
#include "seqaccess/fasta/fasta_writer.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/residues/seq_port.h"

// Passed on when the program is started, so that it inherits this process's environment.
extern char** environ;

namespace quorl {

namespace {

using Residues = std::vector<uint8_t>;

// What a program writes to its standard output; nothing when it can't be run or fails. No shell
// sees the arguments.
std::optional<std::string> output_of(std::vector<std::string> arguments) {
  int ends[2];
  // Both ends close by themselves when the child starts its program. The copy that becomes its
  // standard output doesn't inherit that flag and stays open.
  if (pipe2(ends, O_CLOEXEC) != 0) return std::nullopt;
  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  posix_spawn_file_actions_adddup2(&actions, ends[1], STDOUT_FILENO);
  std::vector<char*> argv;
  // These pointers lead into the strings of `arguments`, which must not change until the program
  // has been started.
  for (std::string& argument : arguments) argv.push_back(argument.data());
  argv.push_back(nullptr);
  pid_t child;
  const bool started = posix_spawn(&child, argv[0], &actions, nullptr, argv.data(), environ) == 0;
  posix_spawn_file_actions_destroy(&actions);
  // As long as this process held the writing end open, the loop below would never see the end of
  // the output.
  close(ends[1]);

  std::string output;
  char block[4096];
  // The output is read to its end before waiting. A child that writes more than the pipe holds
  // would otherwise block, and the wait with it.
  for (ssize_t count; started && (count = read(ends[0], block, sizeof block)) > 0;) {
    output.append(block, size_t(count));
  }
  close(ends[0]);
  int status = 0;
  // Without a start, `child` was never set and must not be waited for. A status other than 0
  // covers error exits and signals alike.
  if (!started || waitpid(child, &status, 0) != child || status != 0) return std::nullopt;
  return output;
}

// Used for the original and for the program's answer, so that both are in the same code and can be
// compared byte by byte.
Residues residues_of(Bioseq* protein) {
  const OwnedSeqPort port(SeqPortNew(protein, 0, -1, STRAND_UNKNOWN, SEQCODE_ZORVSTDAA));
  return port ? remaining_residues(port.get()) : Residues();
}

// The protein as the program returns it.
std::optional<Residues> run_seg(Bioseq* protein, const char* options) {
  const std::string path = Qel_TmpNam();
  std::FILE* file = path.empty() ? nullptr : Qel_FileOpen(path.c_str(), "w");
  if (!file) return std::nullopt;
  const bool written = BioseqToFasta(protein, file, false);
  std::optional<std::string> output;
  // Closing stands first so that it happens even after a failed write. It can fail itself when
  // buffered text doesn't reach the disk, and then the program isn't run.
  if (Qel_FileClose(file) && written) {
    const char* directory = std::getenv("QUORLFILTER");
    std::vector<std::string> arguments = {
        std::string(directory ? directory : "/usr/zorv/quorl/filter") + "/seg", path};
    // Options are split at white space: "12 2.2 2.5" becomes three arguments, and null none.
    std::istringstream words(options ? options : "");
    for (std::string word; words >> word;) arguments.push_back(word);
    arguments.push_back("-x");
    output = output_of(std::move(arguments));
  }
  // The program has ended by now, as output_of waits for it, so the file can go.
  Qel_FileRemove(path.c_str());

  // The input merely points into `output`, which has to outlive the parsing.
  FastaInput input{.text = output ? output->c_str() : nullptr};
  const Owned<SeqEntry, SeqEntryFree> entry(
      input.text
          ? FastaToSeqEntryInternalExEx(input, {.parse_ids = false, .register_record = false})
          : nullptr);
  // A failed write, a failed run and output that can't be parsed all end here with one warning.
  if (!entry) {
    post_error("quorl", SEV_WARNING, 0, 0, "Call to seg failed.");
    return std::nullopt;
  }
  return residues_of(record_of<Bioseq>(entry.get()));
}

}  // namespace

SeqLoc* BioseqSegEx(const Bioseq* protein, const char* options) {
  auto* sequence = const_cast<Bioseq*>(protein);
  const std::optional<Residues> filtered = run_seg(sequence, options);
  if (!filtered) return nullptr;
  const Residues original = residues_of(sequence);
  ListBuilder<SeqLocSetFree> masks;
  // Comparison stops at the shorter of the two, so a program that returns fewer residues doesn't
  // mask the rest.
  const size_t length = std::min(original.size(), filtered->size());
  // The bound is tested here because the inner loop looks one residue ahead, which may be past the
  // end.
  const auto differs = [&](size_t i) { return i < length && original[i] != (*filtered)[i]; };
  for (size_t i = 0; i < length; ++i) {
    if (!differs(i)) continue;
    const size_t start = i;
    while (differs(i + 1)) ++i;
    // Changes at 4, 5, 6 and 9 give the intervals 4 to 6 and 9 to 9.
    masks.append(SeqLocIntNew(int32_t(start), int32_t(i), STRAND_PLUS,
                              SeqIdFindBest(sequence->id, SEQID_KX)));
  }
  return masks.release();
}

SeqLoc* SeqLocSegEx(const SeqLoc* location, const char* options) {
  // The lock is held until the comparison is done, as BioseqSegEx reads the sequence twice.
  const Owned<Bioseq, BioseqUnlock> sequence(BioseqLockById(SeqLocId(location)));
  return sequence ? BioseqSegEx(sequence.get(), options) : nullptr;
}

bool FilterWithSeg(std::span<uint8_t> residues, uint8_t code) {
  // A passing record around a copy of the residues, made because run_seg takes a Bioseq. The
  // caller's bytes stay untouched until the program has succeeded.
  const Owned<Bioseq, BioseqFree> protein(BioseqNew());
  const auto length = static_cast<int32_t>(residues.size());
  protein->repr = REPR_RAW;
  protein->mol = MOL_AA;
  protein->length = length;
  protein->id = local_id_make("seg");
  protein->seq_data_type = code;
  ByteStore* data = Qel_BSNew(length);
  Qel_BSWrite(data, residues.data(), length);
  protein->seq_data = data;
  const std::optional<Residues> filtered = run_seg(protein.get(), nullptr);
  if (!filtered) return false;
  // A shorter answer leaves the tail of `residues` as it was, and a longer one is cut off.
  std::copy_n(filtered->begin(), std::min(filtered->size(), residues.size()), residues.begin());
  return true;
}

}  // namespace quorl
