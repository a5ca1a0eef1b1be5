// The error state of one thread. Posting, logging and message files share it; handlers get its
// description of the last post.
#pragma once

#include <cstdint>
#include <cstdio>
#include <list>
#include <optional>
#include <string>
#include <vector>

#include "runtime/errors/error_log.h"
#include "runtime/errors/error_post.h"
#include "runtime/errors/error_texts.h"

namespace quorl {

struct UserString {
  int id;  // 1 to 254
  std::string text;
};

struct ErrorDescription {
  int16_t severity = 0;
  int32_t context_number = 0;  // only of the older form of posts
  std::string module;
  int32_t code = 0;
  int32_t subcode = 0;
  std::string code_text;  // "[012.007] ", or with the names of the codes
  std::string file;       // base name of the source file
  int32_t line = 0;
  std::string text;
  std::vector<UserString> user_strings;
  ErrorTextTable* texts = nullptr;  // of the module
  ErrorText* entry = nullptr;       // of the subcode, else of the code
  int16_t entity_id = 0;
  int16_t item_id = 0;
  int32_t item_type = 0;
};

inline const std::vector<UserString>& Qel_ErrGetUserStrings(const ErrorDescription* description) {
  return description->user_strings;
}

struct ErrorRecord {
  ErrorDescription last;
  bool pending = false;  // `last` waits to be shown or fetched
  bool debug = false;    // as the context said
  ErrorHandler handler = nullptr;

  ErrorOptions options = {EO_LOG_SEVERITY | EO_LOG_CODES | EO_LOG_USERSTR | EO_LOG_ERRTEXT |
                              EO_MSG_SEVERITY | EO_MSG_USERSTR | EO_MSG_ERRTEXT | EO_XLATE_CODES,
                          SEV_INFO,
                          SEV_ERROR,
                          SEV_NONE,
                          4,
                          2};
  std::optional<ErrorOptions> saved_options[2];  // by Qel_ErrGetOpts
  uint32_t fixed_mask = 0;                       // options that the configuration decides,
  uint32_t fixed_values = 0;                     // and how

  std::string log_path = "error.log";  // empty: no log file
  std::FILE* log_file = nullptr;       // opened with its first line
  std::string message_directory;       // with "/" at its end
  std::list<ErrorTextTable> tables;

  // What the thread is doing, so that a post from inside a post cannot start another one.
  bool formatting = false;
  bool posting = false;
  bool logging = false;

  bool is_busy() const { return formatting || posting || logging; }
  bool has(uint32_t option) const {
    return ((fixed_values & fixed_mask) | (options.flags & ~fixed_mask)) & option;
  }
};

// Sets one of the marks of what the thread is doing, also when memory runs out meanwhile.
class Busy {
 public:
  explicit Busy(bool& mark) : mark_(mark) { mark_ = true; }
  ~Busy() { mark_ = false; }
  Busy(const Busy&) = delete;
  Busy& operator=(const Busy&) = delete;

 private:
  bool& mark_;
};

// The calling thread's, made on first use.
ErrorRecord& error_record();
void release_error_record();

// "WARNING:" and so on, or what the configuration calls it.
const char* severity_name(int severity);

}  // namespace quorl
