// What a function writes to the file that it is given, as a text.
#pragma once

#include <cstdio>
#include <cstdlib>
#include <string>

namespace quorl {

template <class Print>
std::string printed(Print&& print) {
  char* text = nullptr;
  size_t size = 0;
  std::FILE* file = open_memstream(&text, &size);
  if (!file) return "";
  print(file);
  std::fclose(file);
  const std::string result(text, size);
  std::free(text);
  return result;
}

}  // namespace quorl
