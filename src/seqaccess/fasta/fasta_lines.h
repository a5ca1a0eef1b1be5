// The text of a FASTA file, line by line, as both readers of files take it apart.
//
// Two classes deliver the lines: FileLines leaves the file right behind the last one, for callers
// that go on reading by themselves; BlockLines reads ahead and is faster.
#pragma once

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <optional>
#include <string_view>
#include <utility>
#include <vector>

#include "seqaccess/fasta/residue_reader.h"

namespace quorl {

// Characters that end a record when a line begins with them.
constexpr bool ends_fasta_record(int c) {
  return c == '>' || c == '&' || c == '[' || c == ']' || c == '{' || c == '}';
}

// Does a record begin with the character, with or without a definition line? Control characters
// stand at the start of compressed files and programs, "@" at that of FASTQ files, whose quality
// values would pass for residues.
constexpr bool begins_fasta_record(int c) {
  return c == '>' || (c >= ' ' && c <= '~' && c != '@' && !ends_fasta_record(c));
}

// Before a record, blanks mean nothing, nor does what is not ASCII, such as a byte order mark.
constexpr bool is_skipped_before_record(int c) {
  return c == ' ' || c == '\t' || c == '\n' || c == '\r' || c > '\x7F';
}

// Says, once, that a file has NUL bytes, behind which lines are not read.
void warn_of_nul_bytes();

// A line ends at its first line break or NUL; what follows a carriage return is not read.
inline std::string_view cut_line(std::string_view line) {
  const char* end = static_cast<const char*>(std::memchr(line.data(), '\r', line.size()));
  if (end) line = line.substr(0, end - line.data());
  end = static_cast<const char*>(std::memchr(line.data(), '\0', line.size()));
  if (!end) return line;
  warn_of_nul_bytes();
  return line.substr(0, end - line.data());
}

// The thread's readers share one buffer, as there are two for each record: a line is there until
// another one is read.
class FileLines {
 public:
  explicit FileLines(std::FILE* file) : file_(file) {}
  ~FileLines() {
    constexpr size_t kLong = 1 << 16;
    if (buffer().capacity > kLong) buffer().free();
  }
  FileLines(const FileLines&) = delete;
  FileLines& operator=(const FileLines&) = delete;

  int peek() { return std::ungetc(getc_unlocked(file_), file_); }
  void skip() { getc_unlocked(file_); }
  bool next(std::string_view* line) {
    const ssize_t length = getline(&buffer().line, &buffer().capacity, file_);
    if (length < 0) return false;
    *line = {buffer().line, size_t(length)};
    if (line->ends_with('\n')) line->remove_suffix(1);
    *line = cut_line(*line);
    return true;
  }

 private:
  struct Buffer {
    char* line = nullptr;
    size_t capacity = 0;

    ~Buffer() { free(); }
    void free() {
      std::free(std::exchange(line, nullptr));
      capacity = 0;
    }
  };
  static Buffer& buffer() {
    thread_local Buffer shared;
    return shared;
  }

  std::FILE* file_;
};

class BlockLines {
 public:
  explicit BlockLines(std::FILE* file) : file_(file), buffer_(1 << 20) {}

  int peek() { return at_ < end_ || read_on() ? uint8_t(buffer_[at_]) : EOF; }
  void skip() { ++at_; }  // after a peek that found something
  bool next(std::string_view* line) {
    size_t searched = 0;
    for (;;) {
      const char* text = buffer_.data() + at_;
      const size_t size = end_ - at_;
      if (const void* found = std::memchr(text + searched, '\n', size - searched)) {
        const size_t length = static_cast<const char*>(found) - text;
        at_ += length + 1;
        *line = cut_line({text, length});
        return true;
      }
      searched = size;
      if (!read_on()) {
        at_ = end_;
        *line = cut_line({buffer_.data() + at_ - size, size});
        return size > 0;
      }
    }
  }

 private:
  // Moves what is unread to the front and reads more behind it.
  bool read_on() {
    end_ =
        std::copy(buffer_.begin() + at_, buffer_.begin() + end_, buffer_.begin()) - buffer_.begin();
    at_ = 0;
    if (end_ == buffer_.size()) buffer_.resize(2 * buffer_.size());
    const size_t count = std::fread(buffer_.data() + end_, 1, buffer_.size() - end_, file_);
    end_ += count;
    return count > 0;
  }

  std::FILE* file_;
  std::vector<char> buffer_;
  size_t at_ = 0, end_ = 0;  // the unread part
};

// Only a line's text hides what follows a carriage return: a comment ends there.
template <class Lines>
void skip_comment(Lines& lines) {
  for (int c = lines.peek(); c != EOF && c != '\n' && c != '\r'; c = lines.peek()) lines.skip();
}

// Gives the first character of a record, behind comments and what else means nothing there.
template <class Lines>
int find_fasta_record(Lines& lines) {
  for (;;) {
    const int c = lines.peek();
    if (c == '!' || c == '#') {
      skip_comment(lines);
    } else if (is_skipped_before_record(c)) {
      lines.skip();
    } else {
      return c;
    }
  }
}

// The next line of residues, behind comments. False at the end of the record, with the character
// that ended it.
template <class Lines>
bool FastaReadSequenceChunk(Lines& lines, std::string_view* line, int* ended_by) {
  for (;;) {
    const int c = lines.peek();
    if (c == EOF || ends_fasta_record(c)) {
      *ended_by = c;
      return false;
    }
    if (c == '!' || c == '#') {
      skip_comment(lines);
    } else if (c == '\r') {
      lines.skip();  // some files have it behind the line feed
    } else {
      lines.next(line);
      return true;
    }
  }
}

// Feeds the lines up to the next record and gives the character that begins it.
template <class Lines>
int read_residue_lines(Lines& lines, ResidueReader& residues) {
  std::string_view line;
  int ended_by = EOF;
  while (FastaReadSequenceChunk(lines, &line, &ended_by)) {
    residues.add(line);
    residues.end_line();
  }
  return ended_by;
}

// The parts of the text behind ">".
struct FastaDefinition {
  std::string_view id;                    // empty when there is none, or it isn't parsed
  std::optional<std::string_view> title;  // may be empty
};
FastaDefinition split_definition(std::string_view text, bool parse_ids);

}  // namespace quorl
