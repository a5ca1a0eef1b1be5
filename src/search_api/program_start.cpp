#include "search_api/program_start.h"

#include "objects/entry.h"
#include "runtime/errors/error_log.h"
#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"
#include "runtime/settings/data_directory.h"
#include "runtime/version.h"

namespace quorl {

namespace {

bool read_arguments(const std::string& banner, std::span<Arg> options) {
  return Qel_GetArgs(banner.c_str(), static_cast<int16_t>(options.size()), options.data());
}

}  // namespace

std::string with_version(const char* program) {
  return std::string(program) + ' ' + QuorlGetVersionNumber();
}

bool start_program(const std::string& banner, std::span<Arg> options) {
  if (!read_arguments(banner, options)) return false;
  UseLocalAsnloadDataAndErrMsg();
  if (!SeqEntryLoad()) return false;
  ErrSetMessageLevel(SEV_WARNING);
  return true;
}

bool start_logged_program(const std::string& banner, std::span<Arg> options, const Arg& log_file) {
  if (!read_arguments(banner, options) || !SeqEntryLoad()) return false;
  if (Qel_ErrSetLogfile(log_file.strvalue, kLogAppend | kLogBanner)) {
    Qel_ErrSetOpts(1, 1);
  } else {
    ErrSetMessageLevel(SEV_INFO);  // that of files that can't be opened
    Qel_ErrShow();
  }
  UseLocalAsnloadDataAndErrMsg();
  ErrSetMessageLevel(SEV_WARNING);
  return true;
}

const char* endangered_input(std::initializer_list<const char*> outputs,
                             std::initializer_list<const char*> inputs) {
  for (const char* output : outputs) {
    for (const char* input : inputs) {
      if (is_same_file(output, input)) return input;
    }
  }
  return nullptr;
}

}  // namespace quorl
