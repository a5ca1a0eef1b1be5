// Reads a whole FASTA file without making records of its sequences, for those who only pass them
// on. What it reads is what FastaToSeqEntry reads.
#pragma once

#include <cstdint>
#include <cstdio>
#include <span>
#include <string>

#include "seqaccess/fasta/fasta_lines.h"
#include "seqaccess/fasta/residue_reader.h"

namespace quorl {

class FastaFile {
 public:
  FastaFile(std::FILE* file, bool nucleotide, bool parse_ids)
      : file_(file), lines_(file), residues_(nucleotide, false), parse_ids_(parse_ids) {}

  // Reads the next sequence. False when there is none, at the end of the file or before something
  // that is no sequence.
  bool next();
  bool at_end() { return !std::ferror(file_) && lines_.peek() == EOF; }

  bool has_definition() const { return has_definition_; }  // a line with ">"
  const std::string& id() const { return id_; }            // its text, empty when there is none
  const char* title() const { return has_title_ ? title_.c_str() : nullptr; }
  // One residue a byte, in the alphabet SEQCODE_ZORVSTDAA or SEQCODE_ZORV8NA.
  std::span<const uint8_t> residues() const { return residues_.residues(); }
  std::string removal_report() const { return residues_.removal_report(); }
  int64_t removed_letters() const { return residues_.removed_letters(); }

 private:
  std::FILE* file_;
  BlockLines lines_;
  ResidueReader residues_;
  const bool parse_ids_;
  std::string id_, title_;
  bool has_definition_ = false, has_title_ = false;
};

}  // namespace quorl
