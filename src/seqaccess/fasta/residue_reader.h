// Turns the text behind a definition line into residues.
//
// The reader is forgiving: digits, blanks and characters that the alphabet doesn't know are left
// out, lower case counts as upper case, a comment runs from ";" to the end of its line, and one
// stop at the end of a protein is dropped.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "objects/forward.h"
#include "runtime/record.h"

namespace quorl {

class ResidueReader {
 public:
  struct Range {
    int32_t from, to;  // 0-based, inclusive
  };

  ResidueReader(bool nucleotide, bool wants_mask);
  ~ResidueReader();
  ResidueReader(const ResidueReader&) = delete;
  ResidueReader& operator=(const ResidueReader&) = delete;

  // A piece of text. Line breaks in it count as characters, so that they end lower-case runs and
  // comments; a line that is added without its break must be followed by end_line().
  void add(std::string_view text);
  void end_line() { in_comment_ = false; }
  void finish();
  void clear();  // for the next sequence

  int32_t length() const { return int32_t(length_); }
  // One residue a byte: the standard amino-acid codes, or four-bit codes of nucleotides.
  std::span<const uint8_t> residues() const { return {buffer_.get(), length_}; }
  const std::vector<Range>& lower_case() const { return lower_case_; }
  // "3 illegal characters were removed:\n2 Js, 1 -"; empty when nothing was removed.
  std::string removal_report() const;
  int64_t removed_letters() const;  // without gaps

  // The residues as stored data: one byte for an amino acid, four bits for a nucleotide.
  ByteStore* store() const;
  // The same in the smallest alphabet that keeps every residue, which goes to *code.
  ByteStore* packed_store(uint8_t* code);

 private:
  void make_room(size_t count);
  void add_special(char letter);
  void put(uint8_t residue) { buffer_[length_++] = residue; }

  const bool nucleotide_;
  const bool wants_mask_;
  const std::array<uint8_t, 256>& actions_;  // residue or what else to do, by character
  // A chromosome can be long: a plain block grows without being cleared or copied.
  size_t capacity_, length_ = 0;
  std::unique_ptr<uint8_t[], FreedBy<Qel_MemFree>> buffer_;
  bool in_comment_ = false;
  bool stop_pending_ = false;
  int32_t run_start_ = -1;  // of the lower-case letters that are being read
  std::vector<Range> lower_case_;
  std::array<uint32_t, 256> removed_{};
  bool any_removed_ = false;
};

}  // namespace quorl
