/*
 * Collects messages in a list and turns them into posts, printed lines or one string.
 * QuorlErrorPrint and QuorlErrorToString read the levels through level_of and leave out those it
 * doesn't know. QuorlErrorPrintExtra reads the same numbers on another scale: level 1 is a warning
 * for the former two but "INFO" there. The note about filters works on a filter string alone and
 * doesn't touch the lists.
 */
#include "legacy_engine/core/messages.h"

#include <algorithm>
#include <cstring>

#include "runtime/errors/error_post.h"

namespace quorl {

namespace {

struct Level {
  const char* word;
  int severity;
  int code;  // exit status of a fatal message
};
constexpr Level kLevels[] = {
    {"INFO", SEV_INFO, 0},
    {"WARNING", SEV_WARNING, 0},
    {"ERROR", SEV_ERROR, 0},
    {"FATAL", SEV_FATAL, 1},
};

const Level* level_of(const QuorlErrorMsg& message) {
  // The level is the index, so the table has to keep the order of the kQuorl... values.
  if (message.level <= kQuorlFatal) return &kLevels[message.level];
  post_error("", SEV_WARNING, 0, 0, "Unknown QUORL error level");
  return nullptr;
}

}  // namespace

void QuorlConstructErrorMessage(const char* function, std::string_view text, int16_t level,
                                QuorlErrorList* list) {
  if (!list) return;
  std::string message = function ? std::string(function) + ": " : "";
  message += text;
  // The cast turns a negative level into a large one: -1 becomes 255, which counts as unknown.
  list->push_back({static_cast<uint8_t>(level), std::move(message)});
}

bool has_errors(const QuorlErrorList& list) {
  return std::ranges::any_of(list,
                             [](const auto& message) { return message.level >= kQuorlError; });
}

bool lacks_letters(const QuorlErrorList& list) {
  return std::ranges::any_of(list, &QuorlErrorMsg::lacks_letters);
}

void QuorlErrorPrint(const QuorlErrorList& list) {
  for (const QuorlErrorMsg& message : list) {
    const Level* level = level_of(message);
    if (level) post_error("", level->severity, level->code, 0, "%s", message.msg.c_str());
  }
}

std::string QuorlErrorToString(const QuorlErrorList& list) {
  std::string text;
  for (const QuorlErrorMsg& message : list) {
    if (const Level* level = level_of(message)) text += level->word + (": " + message.msg) + '\n';
  }
  return text;
}

int (*QuorlErrorPrinter)(const char*, FILE*) = std::fputs;

void QuorlErrorPrintExtra(QuorlErrorList* list, bool post, FILE* stream) {
  // Here the levels are the runtime's severities, up to 3, and 4 and 5 for fatal ones.
  constexpr const char* kWords[] = {"UNKNOWN", "INFO", "WARNING", "ERROR", "FATAL", "FATAL"};
  for (QuorlErrorMsg& message : *list) {
    // This changes the caller's list: an unknown level stays 0 afterwards.
    if (message.level >= std::size(kWords)) message.level = 0;
    if (post) {
      const int severity = message.level == 4 ? int{SEV_FATAL} : message.level;
      post_error("", severity, 0, 0, "%s", message.msg.c_str());
    }
    const std::string line = kWords[message.level] + (": " + message.msg) + '\n';
    if (stream) QuorlErrorPrinter(line.c_str(), stream);
  }
}

const char* scan_to_break(const char* text) {
  const char* end = text + std::strcspn(text, ";");
  return *end ? end + 1 : end;
}

bool QuorlPrintFilterWarning(const char* filter, bool, FILE* stream, bool html) {
  if (!filter || !stream) return false;
  while (*filter) {
    const char letter = *filter++;
    if (!std::strchr("CDLSR", letter)) continue;
    // Skips the rest of this filter's entry, so that letters among its parameters aren't taken for
    // further filters.
    filter = scan_to_break(filter);
    if (letter != 'R') continue;
    std::fprintf(stream,
                 "%s This query has been filtered for human repeats.\n"
                 "This filtering is effective for 70-90%% of all repeats.\n\n",
                 html ? "<B>NOTE:</B>" : "NOTE:");
  }
  // True says that the string was read, even if there was nothing to note.
  return true;
}

}  // namespace quorl
