/*
 * Checks which names stand before a post while a record and a feature are being worked on, and
 * that they go when removed.
 */
#include "flatfile/legacy/messages.h"

#include <gtest/gtest.h>

#include <string>

#include "runtime/errors/error_record.h"

namespace quorl {
namespace {

// The texts that stand before a post now.
std::string names_of_post() {
  // Static, as the handler captures nothing; cleared because it outlives the call.
  static std::string names;
  names.clear();
  const ErrorHandler previous = Qel_ErrSetHandler([](const ErrorDescription* post) {
    for (const UserString& one : post->user_strings) names += one.text + "|";
    return 1;
  });
  post_error(kLegacyFlat, SEV_INFO, 1, 1, "here");
  Qel_ErrSetHandler(previous);
  return names;
}

TEST(FlatFileMessages, NameTheRecordAndFeatureThatTheyAreAbout) {
  zaza2zer_install_locus_user_string("a name of more than twenty-seven letters");
  zaza2zer_install_accession_user_string("X1");
  zaza2zer_install_accession_user_string("X2");
  {
    // The locus is cut after 27 characters and the key after 19, its last one a blank; the second
    // accession has replaced the first.
    const FeatureInMessages about("a key of more than 19 letters", "1..5");
    EXPECT_EQ(names_of_post(), "a name of more than twenty-:|X2:|FEAT=a key of more than [1..5]|");
  }
  EXPECT_TRUE(zaza2zer_delete_locus_user_string());
  EXPECT_FALSE(zaza2zer_delete_locus_user_string());
  EXPECT_TRUE(zaza2zer_delete_accession_user_string());
  EXPECT_EQ(names_of_post(), "");
}

}  // namespace
}  // namespace quorl
