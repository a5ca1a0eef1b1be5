// What is posted while a test runs.
#pragma once

#include <string>
#include <vector>

#include "runtime/errors/error_record.h"

namespace quorl {

// Collects posts as long as it lives, so that not even fatal ones end the program.
class CollectedPosts {
 public:
  CollectedPosts() {
    texts().clear();
    previous_ = Qel_ErrSetHandler([](const ErrorDescription* post) {
      texts().push_back(post->text);
      return 1;
    });
  }
  ~CollectedPosts() { Qel_ErrSetHandler(previous_); }
  CollectedPosts(const CollectedPosts&) = delete;
  CollectedPosts& operator=(const CollectedPosts&) = delete;

  static std::vector<std::string>& texts() {
    static std::vector<std::string> texts;
    return texts;
  }
  // All of them, with a line feed behind each.
  static std::string lines() {
    std::string lines;
    for (const std::string& text : texts()) lines += text + "\n";
    return lines;
  }

 private:
  ErrorHandler previous_;
};

}  // namespace quorl
