/*
 * Keeps the keys of the user strings that tell which locus, accession and feature a message is
 * about. The keys are per thread, so reports on different threads don't replace each other's
 * names. Installing passes the old key along, and deleting sets it back to 0.
 */
#include "flatfile/legacy/messages.h"

#include <string>
#include <string_view>
#include <utility>

#include "runtime/errors/error_log.h"

namespace quorl {

namespace {

struct Ftuser {
  int locus = 0, accession = 0, feature = 0;  // keys of user strings, 0 for none
};
thread_local Ftuser installed;

int install(int& key, const std::string& text) {
  return key = Qel_ErrUserInstall(text.c_str(), key);
}

// The key is cleared before the call, so a second delete passes 0 and not a key that is gone.
bool remove(int& key) { return Qel_ErrUserDelete(std::exchange(key, 0)); }

// Null counts as empty text, and longer text is cut off at the length.
std::string start_of(const char* text, size_t length) {
  return std::string(std::string_view(text ? text : "").substr(0, length));
}

}  // namespace

void zaza2zer_init_user_string() { installed = {}; }

int zaza2zer_install_locus_user_string(const char* name) {
  return install(installed.locus, start_of(name, 27) + ":");
}

int zaza2zer_install_accession_user_string(const char* accession) {
  return install(installed.accession, std::string(accession ? accession : "") + ":");
}

// For a key CDS at 12..78 the string is "FEAT=CDS[12..78]".
int zaza2zer_install_feature_user_string(const char* key, const char* location) {
  return install(installed.feature,
                 "FEAT=" + start_of(key, 19) + "[" + start_of(location, 127) + "]");
}

bool zaza2zer_delete_locus_user_string() { return remove(installed.locus); }
bool zaza2zer_delete_accession_user_string() { return remove(installed.accession); }
bool zaza2zer_delete_feature_user_string() { return remove(installed.feature); }

}  // namespace quorl
