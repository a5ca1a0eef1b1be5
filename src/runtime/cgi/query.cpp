/*
 * Collects what a CGI program is told about its request and splits the query into name and value
 * entries. WWWGetArgsEx reads the environment, fetches the query from QUERY_STRING, standard input
 * or the command line, and passes it to split_query, which handles URL-encoded text and multipart
 * form data. The entries form an array that ends in an entry without a name; num_entries does not
 * count that one. A WWWInfo owns its texts and entries until WWWInfoFree, and the getters return
 * pointers into it, not copies.
 */
#include "runtime/cgi/query.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "runtime/cgi/read_stream.h"
#include "runtime/record.h"
#include "runtime/settings/command_line.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

// Longer names are cut to these lengths without an error. Values are kept whole.
constexpr size_t kLongestName = 511;
constexpr size_t kLongestFormName = 127;

// Even an empty text gets a block of its own. A real entry thus has a name that is not null, which
// is how free_entries tells it from the end entry.
char* save(std::string_view text) {
  char* copy = new_array<char>(text.size() + 1);
  std::copy(text.begin(), text.end(), copy);
  return copy;
}

// The default is copied too, so that WWWInfoFree can free the field without knowing where it came
// from.
char* environment(const char* variable, const char* default_value) {
  const char* value = std::getenv(variable);
  return Qel_StringSave(value ? value : default_value);
}

// Collects entries, and gives them as an array with an empty entry at its end.
class EntryList {
 public:
  void add(std::string_view name, std::string_view value) {
    auto* entry = new_record<WWWEntry>();
    entry->name = save(name);
    entry->value = save(value);
    // The size is stored because a value from form data may contain null bytes, where a text
    // length would stop too early.
    entry->value_size = static_cast<int32_t>(value.size());
    entries_.push_back(entry);
  }
  int32_t count() const { return static_cast<int32_t>(entries_.size()); }
  // Hands the entries over to the caller and leaves the list empty. An empty list still gives an
  // array, with just the end entry in it.
  WWWEntry** release() {
    entries_.push_back(new_record<WWWEntry>());
    auto** entries = new_array<WWWEntry*>(entries_.size());
    std::copy(entries_.begin(), entries_.end(), entries);
    entries_.clear();
    return entries;
  }

 private:
  std::vector<WWWEntry*> entries_;
};

void free_entries(WWWEntry** entries) {
  for (WWWEntry** at = entries; at;) {
    WWWEntry* entry = *at;
    // The next step is decided before the entry is freed. The entry without a name is freed as
    // well, and then the loop ends.
    at = entry->name ? at + 1 : nullptr;
    Qel_MemFree(entry->name);
    Qel_MemFree(entry->value);
    Qel_MemFree(entry);
  }
  Qel_MemFree(entries);
}

void add_url_encoded(std::string_view query, EntryList* entries) {
  while (!query.empty()) {
    // Pairs are separated before anything is decoded, so an ampersand written as %26 stays inside
    // its value. An empty pair, as in a=1&&b=2, becomes an entry with an empty name and value,
    // while an ampersand at the very end adds nothing.
    const size_t end = query.find('&');
    std::string pair(query.substr(0, end));
    query.remove_prefix(end == query.npos ? query.size() : end + 1);
    // Plus signs go first, because unescaping can produce new ones that must stay: a%2Bb+c becomes
    // "a+b c".
    PlusToSpace(pair.data());
    WWWUnescapeUrl(pair.data());
    // Unescaping shortens the text in place, but pair keeps its old size. Going through c_str()
    // stops at the new end.
    const std::string_view decoded(pair.c_str());
    const size_t equals = decoded.find('=');
    // Without an equals sign the whole pair is the name. Later equals signs belong to the value,
    // so a=b=c gives a and b=c.
    entries->add(decoded.substr(0, std::min(equals, kLongestName)),
                 equals == decoded.npos ? "" : decoded.substr(equals + 1));
  }
}

// The field's name from the header of its part: name="..."
std::string_view form_name(std::string_view header) {
  constexpr std::string_view kName = "name=\"";
  const size_t start = header.find(kName);
  if (start == header.npos) return {};
  std::string_view name = header.substr(start + kName.size());
  // For name="file"; filename="x.txt" the cut at the space leaves file"; and the next two lines
  // take off the semicolon and the quote.
  name = name.substr(0, name.find_first_of(" \t\n\v\f\r"));
  if (name.ends_with(';')) name.remove_suffix(1);
  if (name.ends_with('"')) name.remove_suffix(1);
  return name.substr(0, kLongestFormName);
}

void add_form_data(std::string_view text, EntryList* entries) {
  constexpr std::string_view kFormData = "form-data;";
  constexpr std::string_view kBlankLine = "\r\n\r\n";
  // The text itself tells its boundary: the first word, up to the line end, dashes included. A
  // text that starts with white space has none and gives no entries.
  const std::string_view boundary = text.substr(0, text.find_first_of(" \t\n\v\f\r"));
  if (boundary.empty()) return;
  for (size_t at = text.find(boundary); at != text.npos;) {
    at += boundary.size() + 1;
    // The index is one past the character after the boundary. That is the line feed for --XY
    // followed by a line end, and the second dash for --XY--.
    if (at >= text.size() || text[at] == '-') return;  // the closing boundary ends in "--"
    at = text.find(kFormData, at);
    if (at == text.npos) return;
    at += kFormData.size();
    const size_t end = text.find(boundary, at);
    // A part counts only if another boundary follows it, so one that was cut short is left out.
    if (end == text.npos) return;
    const std::string_view part = text.substr(at, end - at);
    const size_t header = part.find(kBlankLine);
    std::string_view value;
    if (header != part.npos) {
      value = part.substr(header + kBlankLine.size());
      // A part that holds hello ends in hello and a line end, and these two bytes belong to the
      // boundary. The minimum covers a value shorter than that.
      value.remove_suffix(std::min<size_t>(value.size(), 2));  // the line end before the boundary
    }
    entries->add(form_name(part.substr(0, header)), value);
    // Stays on the boundary just found, which is also the start of the next part.
    at = end;
  }
}

WWWEntry** split_query(std::string_view query, int32_t* count) {
  EntryList entries;
  // The format is recognised from the text, not from a content type, so a multipart text works
  // from any source, including the command line.
  if (query.find("Content-Disposition: form-data;") != query.npos) {
    add_form_data(query, &entries);
  } else {
    add_url_encoded(query, &entries);
  }
  *count = entries.count();
  // The count was taken before this call, which adds the end entry.
  return entries.release();
}

const WWWEntry* entry_at(const WWWInfo* info, int32_t index) {
  // An index equal to num_entries is allowed and gives the end entry. A missing array gives null
  // for each index.
  const bool exists = info && info->entries && index >= 0 && index <= info->num_entries;
  return exists ? info->entries[index] : nullptr;
}

void replace_value(WWWEntry* entry, const char* value) {
  // The old text is freed before the new one is copied, so value must not point into it. Pointers
  // to it from the getters end here as well.
  Qel_MemFree(entry->value);
  entry->value = Qel_StringSave(value);
  entry->value_size = static_cast<int32_t>(Qel_StringLen(value));
}

bool is_hex(char c) { return is_digit(c) || (to_upper(c) >= 'A' && to_upper(c) <= 'F'); }

}  // namespace

WWWInfo* WWWInfoNew() { return new_record<WWWInfo>(); }

// Returns null so that the caller can clear its pointer in the same statement.
WWWInfo* WWWInfoFree(WWWInfo* info) {
  if (!info) return nullptr;
  for (char* text : {info->server_name, info->doc_root, info->script_name, info->host,
                     info->address, info->proxied_ip, info->agent, info->query}) {
    Qel_MemFree(text);
  }
  free_entries(info->entries);
  Qel_MemFree(info);
  return nullptr;
}

bool WWWReadEnvironment(WWWInfo* info) {
  const char* method = std::getenv("REQUEST_METHOD");
  // Case is ignored. Other methods, such as HEAD, count as the command line, and the result is
  // then false.
  info->method = Qel_StringICmp(method, "GET") == 0    ? kMethodGet
                 : Qel_StringICmp(method, "POST") == 0 ? kMethodPost
                                                       : kMethodCommandLine;
  const char* port = std::getenv("SERVER_PORT");
  info->port = port ? std::atoi(port) : 0;
  // A missing port, one that is not a number and a 0 all end up as -1.
  if (info->port == 0) info->port = -1;
  info->server_name = environment("SERVER_NAME", "Server unknown");
  info->doc_root = environment("DOCUMENT_ROOT", "_unknown_");
  info->script_name = environment("SCRIPT_NAME", "Script unknown");
  info->host = environment("REMOTE_HOST", "Host unknown");
  info->address = environment("REMOTE_ADDR", "Address unknown");
  // Falls back to the address, which must therefore be set before this line. It becomes a second
  // copy, since both fields are freed.
  info->proxied_ip = environment("PROXIED_IP", info->address);
  info->agent = environment("HTTP_USER_AGENT", "Agent unknown");
  info->browser = std::strstr(info->agent, "Mozilla") != nullptr;
  return info->method != kMethodCommandLine;
}

int WWWGetArgs(WWWInfo** info) {
  const WWWGetArgsAttr attributes{.filter = true, .read_argv = true};
  return WWWGetArgsEx(info, &attributes);
}

// Differs from WWWGetArgs only outside a server: there it reads neither the arguments nor standard
// input, and the result has no entries.
int WWWReadPosting(WWWInfo** info) {
  const WWWGetArgsAttr attributes{.filter = true, .read_argv = false};
  return WWWGetArgsEx(info, &attributes);
}

// Returns 0 with a new WWWInfo in result, or 2 if a posting could not be read. In the second case
// the half-filled record is freed on the way out and result is not touched. No query at all is
// still a success.
int WWWGetArgsEx(WWWInfo** result, const WWWGetArgsAttr* attributes) {
  Owned<WWWInfo, WWWInfoFree> info(WWWInfoNew());
  const bool in_server = WWWReadEnvironment(info.get());
  const char* announced = std::getenv("CONTENT_LENGTH");
  const long length = announced ? std::atol(announced) : 0;
  size_t size = 0;
  if (info->method == kMethodGet) {
    info->query = Qel_StringSave(std::getenv("QUERY_STRING"));
    size = Qel_StringLen(info->query);
  } else if (info->method == kMethodPost && length > 0) {
    info->query = WWWReadFileInMemoryEx(stdin, length, attributes->filter, &size);
    if (!info->query || std::ferror(stdin)) return 2;
  } else {
    // Also reached by a POST that announces no length. Its method is changed, but in_server stays
    // true and keeps it from reading the arguments.
    info->method = kMethodCommandLine;
    // A posting without a body has no query: the server may never end its standard input.
    const bool reads_argv = attributes->read_argv && !in_server;
    // The first argument is taken as the whole query, and further ones are ignored. Without
    // arguments the query comes from standard input, with no length known beforehand.
    if (reads_argv && Qel_GetArgc() > 1) {
      info->query = Qel_StringSave(Qel_GetArgv()[1]);
      size = Qel_StringLen(info->query);
    } else if (reads_argv) {
      info->query = WWWReadFileInMemoryEx(stdin, 0, attributes->filter, &size);
    }
  }
  info->query_length = static_cast<int32_t>(size);
  // WWWGetEntriesEx sets num_entries in the record but only returns the array, so it has to be
  // stored here for the two to match.
  if (info->query) info->entries = WWWGetEntriesEx(info.get(), info->query, info->query_length);
  *result = info.release();
  return 0;
}

WWWGetArgsAttr* WWWGetArgsAttr_Create() {
  auto* attributes = new_record<WWWGetArgsAttr>();
  attributes->filter = true;
  return attributes;
}

void WWWGetArgsAttr_Destroy(WWWGetArgsAttr* attributes) { Qel_MemFree(attributes); }

// Returns the setting it replaces, so that a caller can put it back later.
bool WWWGetArgsAttr_SetFilter(WWWGetArgsAttr* attributes, bool filter) {
  return std::exchange(attributes->filter, filter);
}

bool WWWGetArgsAttr_SetReadArgv(WWWGetArgsAttr* attributes, bool read_argv) {
  return std::exchange(attributes->read_argv, read_argv);
}

// Numbers are -1 and pointers null when there is no record.
int32_t WWWGetMethod(const WWWInfo* info) { return info ? info->method : -1; }
int32_t WWWGetPort(const WWWInfo* info) { return info ? info->port : -1; }
int32_t WWWGetBrowser(const WWWInfo* info) { return info ? info->browser : -1; }
int32_t WWWGetNumEntries(const WWWInfo* info) { return info ? info->num_entries : -1; }
char* WWWGetServer(const WWWInfo* info) { return info ? info->server_name : nullptr; }
char* WWWGetDocRoot(const WWWInfo* info) { return info ? info->doc_root : nullptr; }
char* WWWGetHost(const WWWInfo* info) { return info ? info->host : nullptr; }
char* WWWGetAddress(const WWWInfo* info) { return info ? info->address : nullptr; }
char* WWWGetProxiedIP(const WWWInfo* info) { return info ? info->proxied_ip : nullptr; }
char* WWWGetAgent(const WWWInfo* info) { return info ? info->agent : nullptr; }
char* WWWGetQuery(const WWWInfo* info) { return info ? info->query : nullptr; }
WWWEntry** WWWGetWWWEntries(const WWWInfo* info) { return info ? info->entries : nullptr; }

WWWEntry** WWWGetEntries(int32_t* count, const char* query) {
  // For a null or empty query count is not written, so callers should look at the result first.
  return query && *query ? split_query(query, count) : nullptr;
}

// Takes a length because posted data may contain null bytes.
WWWEntry** WWWGetEntriesEx(WWWInfo* info, const char* query, int32_t length) {
  if (!query || length <= 0) return nullptr;
  return split_query({query, static_cast<size_t>(length)}, &info->num_entries);
}

int32_t WWWGetEntriesFormData(WWWEntry*** entries, const char* text) {
  return WWWGetEntriesFormDataEx(entries, text, -1);
}

// A negative length means that the text ends at its null byte. Returns -1 and leaves entries alone
// if there is no text; a text without parts gives 0 and an array with only the end entry.
int32_t WWWGetEntriesFormDataEx(WWWEntry*** entries, const char* text, int32_t length) {
  const size_t size = length < 0 ? Qel_StringLen(text) : length;
  if (!text || size == 0) return -1;
  EntryList list;
  add_form_data({text, size}, &list);
  const int32_t count = list.count();
  *entries = list.release();
  return count;
}

int32_t WWWFindName(const WWWInfo* info, const char* name) { return WWWFindNameEx(info, name, 0); }

int32_t WWWFindNameEx(const WWWInfo* info, const char* name, int32_t start) {
  if (!info || !name) return -1;
  // Stops before the end entry, which has no name to compare. A negative start counts as 0.
  for (int32_t i = std::max(start, 0); i < info->num_entries; ++i) {
    if (Qel_StringICmp(info->entries[i]->name, name) == 0) return i;
  }
  return -1;
}

char* WWWGetNameByIndex(const WWWInfo* info, int32_t index) {
  const WWWEntry* entry = entry_at(info, index);
  return entry ? entry->name : nullptr;
}

char* WWWGetValueByIndex(const WWWInfo* info, int32_t index) {
  const WWWEntry* entry = entry_at(info, index);
  return entry ? entry->value : nullptr;
}

int32_t WWWGetValueSizeByIndex(const WWWInfo* info, int32_t index) {
  const WWWEntry* entry = entry_at(info, index);
  return entry ? entry->value_size : -1;
}

char* WWWGetValueByName(const WWWInfo* info, const char* name) {
  // An unknown name gives index -1, which the index function turns into null. Of several entries
  // with one name, the first wins.
  return WWWGetValueByIndex(info, WWWFindName(info, name));
}

char* WWWGetLastValueByName(const WWWInfo* info, const char* name) {
  int32_t last = -1;
  // Continues behind each match until none is left. For a=1&b=2&a=3 the matches for a are 0 and 2,
  // so the result is "3".
  for (int32_t i = WWWFindName(info, name); i >= 0; i = WWWFindNameEx(info, name, i + 1)) last = i;
  return WWWGetValueByIndex(info, last);
}

bool WWWSubstituteValue(WWWInfo* info, const char* old_value, const char* new_value) {
  if (!info || !old_value || !new_value) return false;
  for (int32_t i = 0; i < info->num_entries; ++i) {
    // Only the first entry with this value changes, and upper and lower case are treated alike.
    if (Qel_StringICmp(info->entries[i]->value, old_value) != 0) continue;
    replace_value(info->entries[i], new_value);
    return true;
  }
  return false;
}

bool WWWSubstituteValueByName(WWWInfo* info, const char* new_value, const char* name) {
  const int32_t index = WWWFindName(info, name);
  // The index is also -1 for a null info or name, so this check covers them before info is used.
  if (index < 0 || !new_value) return false;
  replace_value(info->entries[index], new_value);
  return true;
}

// Moves the text before the first stop character to word and leaves what follows it in line: a=b
// with = gives a and b. If there is no stop, word gets everything and line becomes empty. Word
// must therefore have room for the whole line and its null.
void WWWGetWord(char* word, char* line, char stop) {
  const size_t length = std::strcspn(line, std::string(1, stop).c_str());
  std::memcpy(word, line, length);
  word[length] = '\0';
  const char* rest = line + length + (line[length] != '\0');
  // The text moves down within its own buffer, so the two ranges may overlap and memcpy would not
  // do.
  std::memmove(line, rest, std::strlen(rest) + 1);
}

void PlusToSpace(char* text) {
  for (; *text; ++text) {
    if (*text == '+') *text = ' ';
  }
}

// Works in place, since three characters become one and the writing never overtakes the reading.
char* WWWUnescapeUrl(char* text) {
  char* to = text;
  for (const char* from = text; *from; ++from) {
    // The tests run from left to right and stop at the final null, so a percent sign at the very
    // end reads nothing beyond it. One without two hex digits behind it stays as it is, as in
    // 100%.
    if (*from == '%' && is_hex(from[1]) && is_hex(from[2])) {
      *to++ = WWWx2c(from + 1);
      from += 2;
    } else {
      *to++ = *from;
    }
  }
  *to = '\0';
  return text;
}

// Needs two hex digits, which WWWUnescapeUrl has checked. For 2B it gives 2 * 16 + 11 = 43, the
// plus sign.
char WWWx2c(const char* digits) {
  const auto value = [](char c) { return is_digit(c) ? c - '0' : to_upper(c) - 'A' + 10; };
  return static_cast<char>(value(digits[0]) * 16 + value(digits[1]));
}

}  // namespace quorl
