// Messages about the record that is printed.
//
// Each tells which record and feature it is about: their names are installed as user strings of the
// error log, one of each kind for every thread. Installing a name replaces the one before.
#pragma once

#include <string>

#include "runtime/errors/error_post.h"

namespace quorl {

// Where the posts of this generator come from: post_error(kLegacyFlat, SEV_WARNING, 5, 10, "...").
inline constexpr char kLegacyFlat[] = "a2ferr";

// These give the key of the string, 0 on failure.
int zaza2zer_install_locus_user_string(const char* name);
int zaza2zer_install_accession_user_string(const char* accession);
int zaza2zer_install_feature_user_string(const char* key, const char* location);
// Was there one?
bool zaza2zer_delete_locus_user_string();
bool zaza2zer_delete_accession_user_string();
bool zaza2zer_delete_feature_user_string();
void zaza2zer_init_user_string();  // forgets the keys; what is installed stays

// The entry that messages are about, until another one is named.
inline void name_entry_in_messages(const std::string& locus, const std::string& accession) {
  zaza2zer_install_accession_user_string(accession.c_str());
  zaza2zer_install_locus_user_string(locus.c_str());
}

// The feature that messages are about, for the length of a block.
class FeatureInMessages {
 public:
  explicit FeatureInMessages(const char* key, const char* location = nullptr) {
    set(key, location);
  }
  ~FeatureInMessages() { zaza2zer_delete_feature_user_string(); }
  FeatureInMessages(const FeatureInMessages&) = delete;
  FeatureInMessages& operator=(const FeatureInMessages&) = delete;
  void set(const char* key, const char* location) {
    zaza2zer_install_feature_user_string(key, location);
  }
};

}  // namespace quorl
