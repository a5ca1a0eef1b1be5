// How fast sequences are read, expanded and named.
//
//   seqaccess_bench protein|nucleotide SEQUENCES.fa
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

#include "bench/measure.h"
#include "objects/entry.h"
#include "objects/ids/seqid.h"
#include "objects/residue_codes.h"
#include "objects/sequence.h"
#include "runtime/byte_store.h"
#include "runtime/files/files.h"
#include "runtime/record.h"
#include "seqaccess/fasta/fasta_file.h"
#include "seqaccess/fasta/fasta_reader.h"
#include "seqaccess/fasta/fasta_writer.h"
#include "seqaccess/residues/alphabet.h"
#include "seqaccess/residues/seq_port.h"
#include "seqaccess/residues/seq_stream.h"

namespace {

using namespace quorl;

std::FILE* open_or_exit(const char* path) {
  std::FILE* file = std::fopen(path, "r");
  if (!file) {
    std::perror(path);
    std::exit(1);
  }
  return file;
}

void read_input(const char* path, bool nucleotide) {
  const auto bytes = double(Qel_FileLength(path));
  timed("read residues", bytes, "MB/s", [&] {
    std::FILE* file = open_or_exit(path);
    FastaFile sequences(file, nucleotide, true);
    while (sequences.next()) {
    }
    std::fclose(file);
  });
  using OwnedEntry = Owned<SeqEntry, SeqEntryFree>;
  std::vector<OwnedEntry> entries;  // some to be written
  double letters = 0;
  timed("read records", bytes, "MB/s", [&] {
    std::FILE* file = open_or_exit(path);
    while (OwnedEntry entry{FastaToSeqEntry(file, nucleotide)}) {
      if (entries.size() == 100) continue;
      letters += record_of<Bioseq>(entry.get())->length;
      entries.push_back(std::move(entry));
    }
    std::fclose(file);
  });
  const int rounds = 1 + int(1e8 / letters);
  timed("write records", letters * rounds, "million letters/s", [&] {
    std::FILE* out = std::fopen("/dev/null", "w");
    for (int i = 0; i < rounds; ++i) {
      for (const OwnedEntry& entry : entries) {
        BioseqToFasta(record_of<Bioseq>(entry.get()), out, nucleotide);
      }
    }
    std::fclose(out);
  });
  constexpr int kRounds = 10000;
  timed("write identifiers", double(entries.size()) * kRounds, "million/s", [&] {
    char text[256];
    for (int i = 0; i < kRounds; ++i) {
      for (const OwnedEntry& entry : entries) {
        SeqIdWrite(record_of<Bioseq>(entry.get())->id, text, SEQID_TEXT_FASTA_LONG, sizeof text);
      }
    }
  });
}

// A sequence of two-bit data, which nobody can find by its identifier.
Bioseq* two_bit_sequence(int32_t length) {
  Bioseq* sequence = BioseqNew();
  sequence->id = local_id_make("bench");
  sequence->repr = REPR_RAW;
  sequence->mol = MOL_DNA;
  sequence->length = length;
  sequence->seq_data_type = SEQCODE_ZORV2NA;
  ByteStore* data = Qel_BSNew(0);
  data->content.resize(stored_bytes(SEQCODE_ZORV2NA, length));
  uint32_t state = 1;
  for (uint8_t& byte : data->content) byte = uint8_t((state = state * 1664525 + 1013904223) >> 24);
  sequence->seq_data = data;
  return sequence;
}

void expand() {
  constexpr int32_t kLength = 100'000'000;
  const Owned<Bioseq, BioseqFree> sequence(two_bit_sequence(kLength));
  const auto packed = static_cast<const ByteStore*>(sequence->seq_data)->bytes();
  std::vector<char> letters(kLength + 1);
  std::memset(letters.data(), 1, letters.size());  // the pages are there before the clock runs
  timed("expand to letters", kLength, "million bases/s",
        [&] { MapNa2ByteToIUPACString(packed.data(), letters.data(), packed.size()); });
  for (uint8_t strand : {STRAND_PLUS, STRAND_MINUS}) {
    const char* direction = strand == STRAND_PLUS ? "forwards" : "backwards";
    timed((std::string("stream ") + direction).c_str(), kLength, "million bases/s", [&] {
      SeqPortStreamInt(sequence.get(), 0, -1, strand, STREAM_EXPAND_GAPS, letters.data(), nullptr);
    });
    timed((std::string("port ") + direction).c_str(), kLength, "million bases/s", [&] {
      const OwnedSeqPort port(SeqPortNew(sequence.get(), 0, -1, strand, SEQCODE_IUPACNA));
      uint8_t block[4096];
      while (SeqPortRead(port.get(), block, sizeof block) > 0) {
      }
    });
  }
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 3) {
    std::fprintf(stderr, "usage: seqaccess_bench protein|nucleotide SEQUENCES.fa\n");
    return 1;
  }
  read_input(argv[2], std::strcmp(argv[1], "nucleotide") == 0);
  expand();
}
