#include "seqdb/residue_window.h"

#include <algorithm>

#include "runtime/files/part_reader.h"
#include "seqaccess/residues/two_bit_form.h"
#include "seqdb/reader.h"
#include "seqdb/volume_format.h"

namespace quorl {

namespace {

// Read at once. They stay in the cache until they are searched.
constexpr int64_t kBytes = 128 << 10;
// Searches may read so much on both sides of a sequence.
constexpr int64_t kMargin = 64;

}  // namespace

int32_t ResidueWindow::get(const ReadDBFILE* reader, int32_t oid, int32_t end,
                           const uint8_t** residues) {
  const bool is_new = oid >= end_oid_;
  if (is_new || oid >= first_oid_) {
    const ReadDBFILE* volume = readdb_get_link(reader, oid);
    if (volume && (!is_new || read(*volume, oid, end))) {
      const int32_t i = oid - volume->start_oid;
      const int64_t begin = volume->sequence_offsets[i];
      const int64_t size = volume->sequence_offsets[i + 1] - begin;
      const uint8_t* const stored = &bytes_[size_t(begin - start_)];
      if (!volume->is_protein) {
        const int64_t packed = volume->ambiguity_offsets[i] - begin;
        if (0 < packed && packed <= size) {
          *residues = stored;
          return int32_t(two_bit_length(packed, stored[packed - 1]));
        }
      } else if (are_amino_acids(stored, size_t(size - 1))) {
        *residues = stored;
        return int32_t(size - 1);
      }
    }
  }
  return readdb_get_sequence(reader, oid, residues);
}

// False when the window is not for this sequence.
bool ResidueWindow::read(const ReadDBFILE& volume, int32_t oid, int32_t end) {
  const PartReader* const file = volume.sequence_file.parts.get();
  if (!file || file->is_overused()) return false;
  const auto offset = [&](int32_t of) {
    return int64_t(volume.sequence_offsets[of - volume.start_oid]);
  };
  const int64_t first = offset(oid);
  end = std::min(end, volume.start_oid + volume.num_seqs);
  int32_t behind = oid;
  int64_t last = first;
  // Each has a letter at least, and that of a protein a zero behind it.
  const int64_t shortest = volume.is_protein ? 2 : 1;
  while (behind < end && offset(behind + 1) >= last + shortest &&
         offset(behind + 1) <= first + kBytes) {
    last = offset(++behind);
  }
  if (behind == oid || last > file->size()) return false;
  start_ = std::max<int64_t>(first - kMargin, 0);
  const auto size = size_t(std::min(last + kMargin, file->size()) - start_);
  bytes_.resize(size_t(kBytes + 2 * kMargin));
  first_oid_ = end_oid_ = oid;  // what was there is gone, also when the file can't be read
  if (!file->read(start_, size, bytes_.data())) return false;
  end_oid_ = behind;
  return true;
}

}  // namespace quorl
