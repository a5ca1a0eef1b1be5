/*
 * Gathers added bytes in pieces of 2 MB, each passed to the stream in one write; finish() sends
 * the shorter rest.
 */
#include "runtime/files/piece_writer.h"

#include <algorithm>

namespace quorl {
namespace {

constexpr size_t kPiece = 2 << 20;

}  // namespace

void PieceWriter::add(const void* from, size_t size) {
  for (auto* next = static_cast<const char*>(from); size > 0;) {
    const size_t some = std::min(size, kPiece - piece_.size());
    piece_.insert(piece_.end(), next, next + some);
    next += some;
    size -= some;
    if (piece_.size() == kPiece) finish();
  }
}

bool PieceWriter::finish() {
  if (!piece_.empty()) {
    complete_ &= std::fwrite(piece_.data(), 1, piece_.size(), file_) == piece_.size();
  }
  piece_.clear();
  // A failure stays in complete_, so later calls return false too.
  return complete_ &= std::fflush(file_) == 0;
}

}  // namespace quorl
