// How fast databases are made and read.
//
//   seqdb_bench protein|nucleotide SEQUENCES.fa
//
// Makes a database of the file without and with identifier indexes, in the current directory, then
// reads every sequence in place and finds every kx number or name again.
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <string>
#include <vector>

#include "bench/measure.h"
#include "runtime/files/files.h"
#include "runtime/record.h"
#include "seqdb/reader.h"
#include "seqdb/write/sequence_input.h"
#include "seqdb/write/writer.h"

namespace {

using namespace quorl;

constexpr char kName[] = "seqdb_bench.db";

// Seconds count with the writing to disk that the system does later, if at all.
void make(const char* path, bool is_protein, bool parse_ids) {
  auto options = SDMOptionsNew(
      {.input = path, .base_name = kName, .is_protein = is_protein, .parse_ids = parse_ids});
  if (!options || FastaToQuorlDB(&*options) != kInputDone) std::exit(1);
}

std::vector<std::string> names_in(const char* path) {
  std::vector<std::string> names;
  std::ifstream in(path);
  for (std::string line; std::getline(in, line);) {
    if (line.starts_with('>')) names.push_back(line.substr(1, line.find_first_of(" \t") - 1));
  }
  return names;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 3) {
    std::fprintf(stderr, "usage: seqdb_bench protein|nucleotide SEQUENCES.fa\n");
    return 1;
  }
  const bool is_protein = std::strcmp(argv[1], "protein") == 0;
  const char* path = argv[2];
  const auto bytes = double(Qel_FileLength(path));
  timed("make, no indexes", bytes, "MB/s", [&] { make(path, is_protein, false); });
  timed("make, with indexes", bytes, "MB/s", [&] { make(path, is_protein, true); });

  const OwnedReadDB reader(readdb_new(kName, is_protein));
  const int32_t count = readdb_get_num_entries_total(reader.get());
  timed("read sequences", count, "million/s", [&] {
    uint64_t sum = 0;
    for (int32_t oid = 0; oid < count; ++oid) {
      const uint8_t* residues;
      if (readdb_get_sequence(reader.get(), oid, &residues) > 0) sum += residues[0];
    }
    if (sum == 0) std::exit(1);
  });
  const std::vector<std::string> names = names_in(path);
  timed("find names", double(names.size()), "million/s", [&] {
    for (const std::string& name : names) {
      if (readdb_acc2fasta(reader.get(), name.c_str()) < 0) {
        std::fprintf(stderr, "%s is not found\n", name.c_str());
        std::exit(1);
      }
    }
  });
  SDMCleanUp(
      {.input = path, .base_name = kName, .is_protein = is_protein, .clean_mode = kRemoveFiles});
  return 0;
}
