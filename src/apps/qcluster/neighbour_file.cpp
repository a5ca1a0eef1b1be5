/*
 * Writes and reads the file of neighbours, and sees to its name while a search is under way. An
 * output is opened and locked by its constructor, then begin is called once before anything is
 * written, and finish after the last pair. Until finish the data stands under the unfinished name
 * where possible, so that the final name is given only to a complete file. Readers take the list
 * of sequences first, then the pairs behind it.
 */
#include "apps/qcluster/neighbour_file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <string_view>

#include "runtime/files/files.h"
#include "runtime/files/replacing_file.h"
#include "seqdb/file_places.h"

namespace quorl {

namespace {

enum IdentifierKind : int32_t { kTexts = 0, kNumbers = 1 };

template <class Values>
void write(const Values& values, std::FILE* file) {
  Qel_FileWrite(std::data(values), sizeof(*std::data(values)), std::size(values), file);
}

// A damaged count must not ask for more memory than the file has bytes.
template <class Values>
bool read(size_t count, Values* values, std::FILE* file) {
  // Grows by at most 1,048,576 values at a time, and only after the block before was filled. A
  // count of 2,500,000 takes two full blocks and one of 402,848. After a failure the values are
  // partly filled and must be dropped.
  constexpr size_t kAtOnce = 1 << 20;
  while (values->size() < count) {
    const size_t done = values->size();
    const size_t wanted = std::min(count - done, kAtOnce);
    values->resize(done + wanted);
    if (std::fread(values->data() + done, sizeof(values->front()), wanted, file) != wanted) {
      return false;
    }
  }
  return true;
}

// A blank ends each name.
std::vector<std::string> split_names(std::string_view text) {
  // The text must be empty or end with a blank, which read_sequences checks first; otherwise find
  // gives npos, nothing is removed and the loop never ends. "ab cd " gives "ab" and "cd".
  std::vector<std::string> names;
  while (!text.empty()) {
    const size_t end = text.find(' ');
    names.emplace_back(text.substr(0, end));
    text.remove_prefix(end + 1);
  }
  return names;
}

}  // namespace

void write_sequences(const SequenceList& sequences, std::FILE* file) {
  std::string names;
  for (const std::string& name : sequences.names) names += name + ' ';
  const bool numeric = sequences.is_numeric();
  // For names this counts bytes: "ab" and "cd" are written as "ab cd " with size 6. The reader
  // learns the number of lengths from the names it finds.
  const int32_t size = numeric ? sequences.count() : static_cast<int32_t>(names.size());
  const int32_t start[] = {numeric ? kNumbers : kTexts, size};
  write(start, file);
  if (numeric) {
    write(sequences.numbers, file);
  } else {
    write(names, file);
  }
  write(sequences.lengths, file);
}

void write_neighbours(std::span<const Neighbours> pairs, std::FILE* file) { write(pairs, file); }

std::string unfinished_neighbours(const std::string& name) {
  return replaceable_place(name).value_or(name) + kUnfinished;
}

NeighbourOutput::NeighbourOutput(const std::string& name, bool goes_on) {
  const std::optional<std::string> place = replaceable_place(name);
  // Without a place that can be replaced, the file is written directly. All three names are then
  // equal, by which begin knows that nothing is to be renamed or emptied.
  if (!place) {
    place_ = unfinished_ = name_ = name;
    file_.reset(Qel_FileOpen(name.c_str(), "wb"));
    return;
  }
  place_ = *place;
  unfinished_ = place_ + kUnfinished;
  struct stat old;
  const bool has_old = ::stat(place_.c_str(), &old) == 0;
  // A file that has its final name is resumed where it is, unless an unfinished one lies beside
  // it, which goes first.
  const bool is_left_in_place = goes_on && has_old && !path_exists(unfinished_);
  if (is_left_in_place) {
    open(place_);
  } else if (open(unfinished_)) {
    // The new file will replace the old one, so it takes over its permissions.
    if (has_old) ::fchmod(fileno(file()), old.st_mode);
  } else if (errno != EWOULDBLOCK) {
    open(place_);  // nothing can be created beside it
  }
}

// One run at a time writes it. What another user has put beside it isn't taken for it. Sets errno.
bool NeighbourOutput::open(const std::string& name) {
  for (;;) {
    const int file = ::open(name.c_str(), O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0666);
    if (file < 0) return false;
    file_.reset(::fdopen(file, "r+b"));
    struct stat status = {}, there;
    ::fstat(file, &status);
    const bool is_own = name == place_ || (S_ISREG(status.st_mode) && status.st_uid == ::geteuid());
    // Only a lock held elsewhere counts as busy. Where locking fails for another reason, the run
    // goes on without it.
    const bool is_busy = ::flock(file, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK;
    if (!is_own || is_busy) {
      file_.reset();
      // Set after the reset, because closing the file may change errno.
      errno = is_busy ? EWOULDBLOCK : EPERM;
      return false;
    }
    // The run before may just have finished it.
    if (::lstat(name.c_str(), &there) != 0 || there.st_ino != status.st_ino) continue;
    name_ = name;
    return true;
  }
}

bool NeighbourOutput::is_finished() const {
  struct stat status;
  return name_ == place_ && ::fstat(fileno(file()), &status) == 0 && status.st_size > 0;
}

bool NeighbourOutput::begin(bool anew) {
  if (place_ == unfinished_) return true;
  // What has that name by now is another user's.
  const bool may_rename = name_ == place_ && !path_exists(unfinished_);
  if (may_rename && Qel_FileRename(place_.c_str(), unfinished_.c_str())) name_ = unfinished_;
  if (!anew) return true;
  std::rewind(file());
  return ::ftruncate(fileno(file()), 0) == 0;
}

bool NeighbourOutput::finish() {
  // The lock belongs to the open file, which both descriptors share, so it outlasts the closing of
  // the first. No other run can take the file before it is renamed.
  const int lock = ::dup(fileno(file()));  // until it has its name
  const bool is_complete = Qel_FileClose(file_.release()) &&
                           (name_ == place_ || Qel_FileRename(name_.c_str(), place_.c_str()));
  ::close(lock);
  return is_complete;
}

std::optional<SequenceList> read_sequences(std::FILE* file) {
  int32_t start[2];
  if (std::fread(start, sizeof start, 1, file) != 1) return std::nullopt;
  const auto [kind, size] = start;
  if (size < 0 || (kind != kNumbers && kind != kTexts)) return std::nullopt;

  SequenceList sequences;
  size_t count = size;
  if (kind == kNumbers) {
    if (!read(count, &sequences.numbers, file)) return std::nullopt;
  } else {
    std::string names;
    if (!read(count, &names, file) || (!names.empty() && names.back() != ' ')) return std::nullopt;
    sequences.names = split_names(names);
    count = sequences.names.size();
  }
  if (!read(count, &sequences.lengths, file)) return std::nullopt;
  if (std::ranges::any_of(sequences.lengths, [](int32_t length) { return length < 0; })) {
    return std::nullopt;
  }
  return sequences;
}

size_t read_neighbours(std::span<Neighbours> pairs, std::FILE* file) {
  return std::fread(pairs.data(), sizeof(Neighbours), pairs.size(), file);
}

}  // namespace quorl
