// Prints records by templates: texts that tell which elements of an ASN.1 value are printed, in
// which order, with which labels and separators. objects/print_template.h describes them.
#pragma once

#include <cstdint>
#include <cstdio>
#include <optional>
#include <string>

#include "runtime/asn/stream_copy.h"

namespace quorl {

struct StdPrintOptions {
  std::FILE* file = nullptr;  // where the text goes; null: it is returned
  int32_t line_length = 0;    // 0: no wrapping
  std::string indent = "  ";  // for each level
  std::string newline = "\n";
  std::string tab = "\t";
};

// Adds the templates of a file to those in memory. A name without "/" is looked for beside the
// program, then in the data directory; null for the usual one.
bool PrintTemplateSetLoad(const char* name);
// The same; `text` stands in when there is no such file.
bool PrintTemplateSetLoadEx(const char* name, const char* text);

// The text of a value; none when there is no such template, it can't be used or the file not be
// written.
std::optional<std::string> print_by_template(AsnPass write, const char* name,
                                             const StdPrintOptions& options);
template <class T>
std::optional<std::string> StdFormatPrint(const T* value, AsnWriter<T> writer, const char* name,
                                          const StdPrintOptions& options) {
  if (!value) return std::nullopt;
  return print_by_template([&](AsnIo* out) { return writer(value, out, nullptr); }, name, options);
}

// The same with the templates of this generator, as DBSOURCE prints them: "StdSeqId" and
// "VersionSeqId", "StdBioseqId" and "TableIdPrintProcStdBioseqId" for the identifiers of a
// sequence, "StdPirBlock", "StdPDBBlock" and "StdPRFBlock". A file "doz2az.prt" replaces them.
void load_flatfile_templates();  // once, before the first of them is used

}  // namespace quorl
