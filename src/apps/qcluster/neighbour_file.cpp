#include "apps/qcluster/neighbour_file.h"

#include <algorithm>
#include <string_view>

#include "runtime/files/files.h"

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
