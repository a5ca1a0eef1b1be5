// Writes a label piece by piece into the caller's buffer. What does not fit is cut, which a ">" at
// the end marks.
#pragma once

#include <cstdint>
#include <string>

#include "runtime/text/text_edit.h"

namespace quorl {

class LabelWriter {
 public:
  // `size` includes the terminating NUL. Without a buffer or room nothing is written.
  LabelWriter(char* buffer, int16_t size)
      : start_(buffer), end_(buffer), room_(buffer && size > 0 ? static_cast<size_t>(size) : 0) {
    if (room_) *start_ = '\0';
  }

  void add(const char* text) { Qel_LabelCopyNext(&end_, text, &room_); }
  void add(const std::string& text) { add(text.c_str()); }
  // For functions that write a label of their own behind this one.
  template <class Write>
  void add_by(Write&& write) {
    const auto count = static_cast<size_t>(write(end_, static_cast<int16_t>(room_)));
    end_ += count;
    room_ -= count;
  }

  bool full() const { return room_ <= 1; }
  int16_t written() const { return static_cast<int16_t>(end_ - start_); }

 private:
  char* start_;
  char* end_;
  size_t room_;
};

// "Type: content", or one of them: a null `type` leaves the content alone. `add_content` gets the
// LabelWriter.
template <class AddContent>
int16_t write_label(char* buffer, int16_t size, const char* type, bool with_content,
                    AddContent&& add_content) {
  LabelWriter label(buffer, size);
  label.add(type);
  if (type && with_content) label.add(": ");
  if (with_content) add_content(label);
  return label.written();
}

// The same for a label kind of the object manager, as most records read it: 1 and 3 are the
// content, 2 is both, others are the type.
template <class AddContent>
int16_t write_label(char* buffer, int16_t size, uint8_t kind, const char* type,
                    AddContent&& add_content) {
  const bool only_content = kind == 1 || kind == 3;
  return write_label(buffer, size, only_content ? nullptr : type, only_content || kind == 2,
                     add_content);
}

}  // namespace quorl
