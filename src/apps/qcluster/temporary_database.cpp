/*
 * Builds a database from a FASTA file in a fresh directory and removes that directory when it is
 * no longer needed. make_temporary_database picks the parent directory, lets make_directory create
 * the private one, and runs the formatter on the input. The one object in directory owns the files
 * from then on; remove_temporary_database or the destruction of that object at exit deletes them.
 */
#include "apps/qcluster/temporary_database.h"

#include <cstdlib>
#include <filesystem>
#include <optional>

#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"
#include "seqdb/db_search_path.h"
#include "seqdb/write/sequence_input.h"

namespace quorl {

namespace {

// Owns a directory by its path: destruction deletes it with all that it contains.
class PrivateDirectory {
 public:
  explicit PrivateDirectory(std::string path) : path_(std::move(path)) {}
  ~PrivateDirectory() {
    // With an error code remove_all reports failure here instead of throwing, which a destructor
    // must not do.
    std::error_code ignored;
    std::filesystem::remove_all(path_, ignored);
  }
  // A copy would delete the directory while the other object still stands for it.
  PrivateDirectory(const PrivateDirectory&) = delete;
  PrivateDirectory& operator=(const PrivateDirectory&) = delete;

 private:
  std::string path_;
};
std::optional<PrivateDirectory> directory;  // goes with the program, however that ends

// With a name that nobody can guess, and for this user alone.
std::string make_directory(std::string path) {
  // mkdtemp needs the six X at the end and replaces them in place, so path holds the real name
  // afterwards.
  path += "qcluster.XXXXXX";
  if (mkdtemp(path.data())) {
    // Registered before anything is written into it, so a failure later on still leaves an owner.
    // A second call would destroy the first object and with it the first database.
    directory.emplace(path);
  } else {
    post_error("qcluster", SEV_FATAL, 1, 0,
               "qcluster: Unable to create the temporary directory %s. Set TMPDIR to a directory "
               "with room for a database\n",
               path.c_str());
  }
  return path + "/";
}

}  // namespace

std::string make_temporary_database(const std::string& input, bool is_protein, bool parse_ids) {
  const char* temporary = std::getenv("TMPDIR");
  // An empty TMPDIR counts as unset. With TMPDIR=/scratch and the file part p.fa, the database is
  // /scratch/qcluster.(six characters)/p.fa, while id_prefix is /scratch/p.fa, without the random
  // part.
  const std::string above =
      temporary && *temporary ? std::string(temporary) + "/" : directory_prefix(input);
  const std::string file = Qel_FileNameFind(input.c_str());
  const std::string name = make_directory(above) + file;
  std::optional<SDMOptions> options = SDMOptionsNew({.input = input,
                                                     .base_name = name,
                                                     .id_prefix = above + file,
                                                     .is_protein = is_protein,
                                                     .parse_ids = parse_ids});
  // The test of options comes first, since the second half dereferences it.
  if (!options || FastaToQuorlDB(&*options) != kInputDone) {
    post_error("qcluster", SEV_FATAL, 1, 0, "qcluster: Unable to make a database of %s\n",
               input.c_str());
  }
  return quoted_db_name(name);
}

// Does nothing when no directory is held, so it may be called twice.
void remove_temporary_database() { directory.reset(); }

}  // namespace quorl
