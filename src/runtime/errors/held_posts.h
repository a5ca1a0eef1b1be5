// Keeps back what a thread posts while it works ahead of its turn.
#pragma once

#include <string>
#include <vector>

#include "runtime/errors/error_record.h"

namespace quorl {

// While it lives, posts of its thread are neither logged nor shown, and fatal ones don't end the
// program. Of several the last one holds them.
class HeldPosts {
 public:
  HeldPosts();
  ~HeldPosts();
  HeldPosts(const HeldPosts&) = delete;
  HeldPosts& operator=(const HeldPosts&) = delete;

  std::vector<ErrorDescription> take();

 private:
  friend void print_remark(const std::string& text);
  static int hold(const ErrorDescription* post);

  std::vector<ErrorDescription> posts_;
  HeldPosts* const outer_;      // of the same thread, or null
  const ErrorHandler handler_;  // what to go back to
  const int16_t log_level_;
};

// Writes to standard error what is no post, or holds it back with the posts of the thread.
void print_remark(const std::string& text);

// Posts as if the problem had come up now.
void post_again(const ErrorDescription& post);
void post_again(const std::vector<ErrorDescription>& posts);
// The same under the name of what the thread is at now, where another one was at work then.
void post_under_own_name(std::vector<ErrorDescription> posts);

}  // namespace quorl
