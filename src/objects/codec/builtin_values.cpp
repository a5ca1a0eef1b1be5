#include "objects/codec/builtin_values.h"

#include <cstdlib>
#include <string>

#include "runtime/asn/stream.h"
#include "runtime/settings/config_values.h"

namespace quorl {

bool load_values(const BuiltinValues& values, bool (*read)(AsnIo* in)) {
  const auto read_text = [&] {
    AsnIoMem* memory = AsnIoMemOpen("r", values.text.data(), values.text.size());
    const bool loaded = memory && read(memory->stream);
    AsnIoMemClose(memory);
    return loaded;
  };
  const auto fail = [&](const std::string& message) {
    if (values.severity == SEV_FATAL) {
      Qel_ErrPost(67, 1, "%s", message.c_str());
    } else {
      post_error("zorvobj", values.severity, 0, 0, "%s", message.c_str());
    }
    return false;
  };

  if (!std::getenv(values.variable) && read_text()) return true;
  char directory[1024];
  if (!Qel_FindPath("zorv", "zorv", "data", directory, sizeof directory)) {
    return read_text() || fail(std::string("FindPath failed in ") + values.loader +
                               " - zorv configuration file missing or incorrect");
  }
  const std::string path = std::string(directory) + values.file;
  if (AsnIo* file = AsnIoOpen(path.c_str(), "rb")) {
    const bool loaded = read(file);
    AsnIoClose(file);
    return loaded;
  }
  return read_text() || fail("Couldn't open [" + path + "]");
}

}  // namespace quorl
