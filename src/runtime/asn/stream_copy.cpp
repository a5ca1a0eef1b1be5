/*
 * Writes a record in binary form through the caller's write function, then reads that form back,
 * compares it or hashes it. Each stream held in a Stream closes itself when it goes out of scope,
 * whereas the in-memory input is closed by hand.
 */
#include "runtime/asn/stream_copy.h"

#include <string>
#include <string_view>

#include "runtime/asn/stream.h"
#include "runtime/errors/error_log.h"
#include "runtime/files/files.h"
#include "runtime/record.h"

namespace quorl {
namespace {

using Stream = Owned<AsnIo, AsnIoClose>;

// A stream without a file or hook collects what is written in its `output`.
Stream binary_collector() {
  return Stream(AsnIoNew(kAsnBinary | kAsnOutput, nullptr, nullptr, nullptr, nullptr));
}

}  // namespace

bool asn_copy_in_memory(AsnPass write, AsnPass read) {
  const Stream out = binary_collector();
  if (!write(out.get())) return false;
  AsnIoMem* in = AsnIoMemOpen("rb", out->output.data(), out->output.size());
  const bool complete = read(in->stream);
  AsnIoMemClose(in);
  return complete;
}

bool asn_copy_in_file(AsnPass write, AsnPass read) {
  const std::string path = Qel_TmpNam();
  if (path.empty()) return false;
  bool complete = false;
  if (const Stream out(AsnIoOpen(path.c_str(), "wb")); out) {
    // The flush is part of the test, so output that can't reach the file counts as a failure
    // before the file is opened again for reading.
    complete = write(out.get()) && AsnIoFlush(out.get());
  }
  if (complete) {
    const Stream in(AsnIoOpen(path.c_str(), "rb"));
    complete = in && read(in.get());
  }
  Qel_FileRemove(path.c_str());
  return complete;
}

bool asn_same_binary(AsnPass write_a, AsnPass write_b) {
  const Stream a = binary_collector();
  if (!write_a(a.get())) return false;
  // What is wrong in both records has been said of the first.
  ErrorOptions options;
  ErrSaveOptions(&options);
  constexpr int16_t kSilent = 2, kSameLog = 0;
  Qel_ErrSetOpts(kSilent, kSameLog);
  const Stream b = binary_collector();
  const bool complete = write_b(b.get());
  ErrRestoreOptions(&options);
  // The order of the two matters: "abc" against "ab" is the same, "ab" against "abc" is not.
  return complete && std::string_view(a->output).starts_with(b->output);
}

uint32_t asn_hash_binary(AsnPass write) {
  const Stream out = binary_collector();
  write(out.get());
  uint32_t hash = 0;
  for (char c : out->output) {
    // The cast gives bytes from 0x80 on the same negative value whether or not the platform's char
    // is signed. The sum wraps at 32 bits. A single byte 0xFF gives 12345 - 1 = 12344.
    hash = hash * 1103515245u + 12345u + static_cast<uint32_t>(static_cast<signed char>(c));
  }
  return hash;
}

}  // namespace quorl
