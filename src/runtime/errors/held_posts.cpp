/*
 * Collects a thread's posts through a handler that claims each one, so that they can be posted
 * again later or dropped. Holders form a stack through `innermost` and must be destroyed in the
 * reverse order of their making, on the same thread.
 */
#include "runtime/errors/held_posts.h"

#include <cstdio>
#include <utility>

namespace quorl {

namespace {

// Lies outside the range of severities; post() would make it fatal, so post_again() sorts remarks
// out first.
constexpr int16_t kRemark = -1;  // in place of a severity

thread_local HeldPosts* innermost = nullptr;

}  // namespace

HeldPosts::HeldPosts()
    : outer_(std::exchange(innermost, this)),
      handler_(Qel_ErrSetHandler(hold)),
      log_level_(ErrSetLogLevel(SEV_MAX)) {}

// Posts that were not taken by now are lost.
HeldPosts::~HeldPosts() {
  innermost = outer_;
  ErrSetLogLevel(log_level_);
  Qel_ErrSetHandler(handler_);
}

int HeldPosts::hold(const ErrorDescription* post) {
  innermost->posts_.push_back(*post);
  return 1;
}

std::vector<ErrorDescription> HeldPosts::take() { return std::exchange(posts_, {}); }

void print_remark(const std::string& text) {
  if (error_record().handler == HeldPosts::hold) {
    ErrorDescription& remark = innermost->posts_.emplace_back();
    remark.severity = kRemark;
    remark.text = text;
  } else {
    std::fputs(text.c_str(), stderr);
  }
}

void post_again(const ErrorDescription& post) {
  if (post.severity == kRemark) return print_remark(post.text);
  ErrorRecord& record = error_record();
  // Puts back the whole description, because Qel_ErrPostStr() sets only severity, codes and text.
  // The thread's own user strings are restored afterwards.
  auto user_strings = std::exchange(record.last, post).user_strings;
  Qel_ErrPostStr(post.severity, post.code, post.subcode, post.text.c_str());
  record.last.user_strings = std::move(user_strings);
}

void post_again(const std::vector<ErrorDescription>& posts) {
  for (const ErrorDescription& post : posts) post_again(post);
}

void post_under_own_name(std::vector<ErrorDescription> posts) {
  for (ErrorDescription& post : posts) {
    post.user_strings = error_record().last.user_strings;
    post_again(post);
  }
}

}  // namespace quorl
