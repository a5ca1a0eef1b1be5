// The lists that the validator's user may install: text files with one entry a line, in the
// directory that the key "data" in section "zorv" of the configuration (.zorvrc) names.
//
//   ecnum_specific.txt, ecnum_ambiguous.txt, ecnum_deleted.txt, ecnum_replaced.txt
//                          enzyme numbers; without the first, only their form is checked
//   institution_codes.txt  collections of specimens; without it, every institution is unknown
//   country_lat_lon.txt    where countries lie, in place of the built-in list
//
// Names and explanations of the findings come from "valid.msg" in the directory of message files.
#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace quorl {

// The lines that have text; none when there is no such file.
std::optional<std::vector<std::string>> data_file_lines(const char* name);

// What was made of such files: by the thread that needs it first, for all.
template <class Contents>
class SharedContents {
 public:
  template <class Make>
  const Contents& get(Make make) {
    const std::lock_guard one_at_a_time(mutex_);
    if (!contents_) contents_ = std::make_unique<const Contents>(make());
    return *contents_;
  }
  bool is_made() const {
    const std::lock_guard one_at_a_time(mutex_);
    return contents_ != nullptr;
  }
  void forget() {
    const std::lock_guard one_at_a_time(mutex_);
    contents_.reset();
  }

 private:
  mutable std::mutex mutex_;
  std::unique_ptr<const Contents> contents_;
};

// Forgets all that was read from such files; it is read again when it is needed. No thread may
// validate meanwhile.
void ECNumberFSAFreeAll();

}  // namespace quorl
