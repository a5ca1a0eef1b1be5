// mtxbuild: makes a matrix library from the checkpoints of iterated searches and their queries.
#include <algorithm>
#include <cstdio>
#include <string>
#include <vector>

#include "legacy_engine/iterate/checkpoint.h"
#include "legacy_engine/profile_library/help_texts.h"
#include "legacy_engine/profile_library/matrix_library.h"
#include "legacy_engine/profile_library/profile_statistics.h"
#include "legacy_engine/stats/score_block.h"
#include "objects/entry.h"
#include "objects/residue_codes.h"
#include "objects/sequence.h"
#include "runtime/byte_store.h"
#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"
#include "runtime/process_main.h"
#include "runtime/settings/arguments.h"
#include "search_api/program_start.h"
#include "search_core/stats/alphabet.h"
#include "seqaccess/fasta/fasta_reader.h"
#include "seqaccess/records/bioseq_access.h"
#include "seqaccess/residues/convert.h"
#include "seqdb/reader.h"
#include "seqdb/write/unfinished_files.h"

namespace quorl {

namespace {

// The options, each by its letter.
enum : char {
  kLibrary = 'P',
  kGapOpen = 'G',
  kGapExtend = 'E',
  kMatrix = 'U',
  kDatabase = 'd',
  kDbLength = 'z',
  kScale = 'S',
  kHelp = 'H',
};

// Each row ends its defaults with the letter of its option, and the code below looks options up by
// that letter through the enum.
constexpr Arg kOptions[] = {
    {"Database name for profile database", "stdin", nullptr, nullptr, false, 'P', kArgFileIn},
    {"Cost to open a gap", "11", nullptr, nullptr, false, 'G', kArgInteger},
    {"Cost to extend a gap", "1", nullptr, nullptr, false, 'E', kArgInteger},
    {"Underlying Matrix", "BLOSUM62", nullptr, nullptr, false, 'U', kArgString},
    {"Underlying sequence database used to make profiles", "nr", nullptr, nullptr, false, 'd',
     kArgString},
    {"Effective length of the profile database (0 for length of -d option)", "0", nullptr, nullptr,
     false, 'z', kArgInteger},
    {"Scaling factor for  matrix outputs to avoid round-off problems", "100.0", nullptr, nullptr,
     false, 'S', kArgReal},
    {"Print help; overrides all other arguments", "F", nullptr, nullptr, false, 'H', kArgBoolean},
};
ArgTable<kOptions> options;

// The letters of the protein in a FASTA file.
std::vector<uint8_t> read_query(const std::string& path) {
  // One message covers the three ways to fail below: no entry in the file, no protein in the
  // entry, or letters that can't be converted.
  std::FILE* file = open_or_stop(path, "r", "Unable to open file ");
  const Owned<SeqEntry, SeqEntryFree> entry(FastaToSeqEntry(file, false));
  Qel_FileClose(file);
  Bioseq* protein = nullptr;
  if (entry) FindProt(entry.get(), &protein, 0, 0);
  const bool converted = protein && BioseqConvert(protein, SEQCODE_ZORVSTDAA);
  if (!converted) stop_with("Unable to obtain bioseq\n");
  const auto residues = static_cast<ByteStore*>(protein->seq_data)->bytes();
  // The letters are copied out because the entry, which owns the protein, is freed on return.
  return {residues.begin(), residues.end()};
}

// A length other than 0 given with -z is taken as it is, and the database is then not opened at
// all. With the default 0, the letters of the -d database are counted instead.
int64_t database_length() {
  if (options[kDbLength].intvalue != 0) return options[kDbLength].intvalue;
  const OwnedReadDB database(readdb_new(options[kDatabase].strvalue, true));
  uint64_t length = 0;
  int32_t count;
  readdb_get_totals(database.get(), &length, &count);
  return static_cast<int64_t>(length);
}

// The profile of a checkpoint as the library holds it.
LibraryProfile make_profile(const std::vector<uint8_t>& query, const std::string& checkpoint,
                            QUORL_ScoreBlk* block) {
  const double scale = options[kScale].floatvalue;
  _PSIInternalPssmData scores(query.size());
  // The statistics in block must be set up for this same query before this call, since the
  // checkpoint is read with them and three of them are copied below.
  if (!profscanReadCheckpoint(&scores, query.data(), block, checkpoint.c_str(), scale)) {
    stop_with("Unable to recover checkpoint from " + checkpoint + "\n");
  }
  // This one test picks both the matrix and the treatment of Lambda below. The two must agree, or
  // scores and statistics would be on different scales.
  const bool scaled = has_scaled_scores(scale);
  LibraryProfile profile{.query = {},
                         .standard = block->kbp_gap_std[0],
                         .own = block->kbp_gap_psi[0],
                         .ideal = *block->kbp_ideal,
                         .rows = std::move(scaled ? scores.scaled_pssm : scores.pssm)};
  for (size_t i = 0; i < query.size(); ++i) {
    profile.query += getRes(query[i]);
    // The column of the unknown residue gets one fixed score for the scale. LibraryReader::open
    // looks for it in the first row to tell whether the common file was made at the library's
    // scale.
    profile.rows[i][kResidueX] = unknown_residue_score(scale);
  }
  if (scaled) {
    // The loop's block hides the parameter of the same name, so only the copies in the profile
    // change and the score block keeps its values.
    for (Quorl_KarlinBlk* block : {&profile.standard, &profile.own, &profile.ideal}) {
      // Lambda times score must stay the same. With a scale of 100, a score of 5 is stored as 500
      // and a Lambda of 0.3 becomes 0.003, and both products are 1.5.
      block->Lambda *= 1 / scale;
    }
  }
  return profile;
}

void save_profile(const LibraryProfile& profile, std::FILE* file, const std::string& checkpoint) {
  if (!file) post_error("mtxbuild", SEV_ERROR, 0, 0, "Could not open checkpoint file");
  // Without a file this is false, so the program stops below whatever the close returns.
  const bool written = file && write_library_profile(file, profile);
  // The close comes first in the condition so that it also happens after a failed write. A failed
  // close counts as a failure too, since buffered data may be lost there.
  if (!Qel_FileClose(file) || !written) {
    stop_with("Unable to take matrix checkpoint from " + checkpoint + "\n");
  }
}

}  // namespace

// Writes one matrix file for each checkpoint, then the list of their names and the common
// parameters. The new files take effect with replace() at the very end, so a return or stop before
// it leaves that step undone.
int16_t Qel_Main() {
  if (!start_program("mtxbuildrices", options)) return 1;
  ErrSetLogLevel(SEV_WARNING);
  if (options[kHelp].intvalue) {
    PROFSCANPrintHelp(false, 80, "mtxbuild", stdout);
    return 1;
  }
  // Written as a negation so that a value that is not a number is refused as well as zero and
  // negative ones. The scale is a divisor in make_profile.
  if (!(options[kScale].floatvalue > 0)) stop_with("The scaling factor must be positive\n");

  const MatrixLibraryNames names = profscanMakeFileNames(options[kLibrary].strvalue);
  const std::vector<std::string> checkpoints =
      read_name_list(names.pn, "Unable to open profiles file ");
  const std::vector<std::string> queries =
      read_name_list(names.sn, "Unable to open sequences file ");
  const size_t count = countProfiles("profiles", queries, checkpoints);
  // What isn't complete goes with the program, however that ends.
  static const auto new_files = UnfinishedFiles::of(options[kLibrary].strvalue, true);
  if (!new_files) return 1;
  // mtxprep has made these of the earlier matrices.
  const std::string base = options[kLibrary].strvalue;
  // These are what mtxprep writes: names.mat has the bare rows, while .rps and .loo belong to the
  // database form.
  for (const std::string& old_file : {names.mat, base + ".rps", base + ".loo"}) {
    new_files->add_old_file(old_file);
  }
  // No capture is needed because new_files is static. The matrices, their list and the parameters
  // are all created through this function.
  const auto create = [](const std::string& path) {
    return Qel_FileOpen(new_files->path_of(path).c_str(), "w");
  };

  std::string matrices;
  ProfileParameters parameters;
  parameters.matrix = options[kMatrix].strvalue;
  parameters.gap_open = options[kGapOpen].intvalue;
  parameters.gap_extend = options[kGapExtend].intvalue;
  parameters.db_length = database_length();
  parameters.scale_factor = options[kScale].floatvalue;
  for (size_t k = 0; k < count; ++k) {
    const std::string checkpoint = names.directory + checkpoints[k];
    const std::vector<uint8_t> query = read_query(names.directory + queries[k]);
    // The block is made anew for each query, because its statistics depend on the letters of that
    // query.
    QUORL_ScoreBlk block(kZorvstdaa, 1);
    if (set_up_profile_statistics(query, parameters.matrix.c_str(), parameters.gap_open,
                                  parameters.gap_extend, &block) != 0) {
      post_error("mtxbuild", SEV_ERROR, 0, 0,
                 "No statistics for %s: check the matrix %s and the gap costs", queries[k].c_str(),
                 parameters.matrix.c_str());
      return -1;
    }
    // The library has one K and one H, taken from the first query and from kbp_std, not from the
    // gapped kbp_gap_std. The K of each profile is kept beside its length below.
    if (k == 0) {
      parameters.K = block.kbp_std[0].K;
      parameters.H = block.kbp_std[0].H;
    }
    const LibraryProfile profile = make_profile(query, checkpoint, &block);
    // The matrix file is named after the checkpoint, not after the query.
    const std::string matrix = matrix_file_name(checkpoints[k]);
    save_profile(profile, create(names.directory + matrix), checkpoint);
    matrices += matrix + "\n";

    const auto length = static_cast<int32_t>(query.size());
    parameters.longest = std::max(parameters.longest, length);
    // The position in this list is the number of the profile, so the order must stay that of the
    // checkpoint and sequence lists. The programs that read the library compare each matrix file
    // with the entry of its number.
    parameters.profiles.push_back({length, profile.own.K});
  }
  std::FILE* matrix_list = create(names.mn);
  std::FILE* parameter_file = create(names.aux);
  const bool opened = matrix_list && parameter_file;
  const bool written = opened && Qel_FilePuts(matrices.c_str(), matrix_list) >= 0 &&
                       write_profile_parameters(parameter_file, parameters);
  // Closed in a statement of its own, because within the condition below a failed close of the
  // parameter file would skip it.
  const bool list_saved = Qel_FileClose(matrix_list);
  if (!Qel_FileClose(parameter_file) || !list_saved || !written) return 1;
  return new_files->replace() ? 0 : 1;
}

}  // namespace quorl
