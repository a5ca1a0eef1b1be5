// The query of a web request, split into names and values, and the request's environment.
//
// Outside a web server the query comes from the command line or standard input.
#pragma once

#include <cstddef>
#include <cstdint>

namespace quorl {

enum : int32_t { kMethodCommandLine = 0, kMethodGet = 1, kMethodPost = 2 };

struct WWWEntry {
  char* name;
  char* value;
  int32_t value_size;  // in bytes
};

struct WWWInfo {
  int32_t method;
  int32_t port;  // -1 when unknown
  char* server_name;
  char* doc_root;
  char* script_name;
  char* host;  // the client's, as its address
  char* address;
  char* proxied_ip;
  char* agent;
  char* query;  // as it came
  int32_t query_length;
  int32_t browser;     // 1 when the agent calls itself "Mozilla"
  WWWEntry** entries;  // owned; one entry without name and value follows the last
  int32_t num_entries;
};

WWWInfo* WWWInfoNew();
WWWInfo* WWWInfoFree(WWWInfo* info);

// Fills in the environment; true within a web server.
bool WWWReadEnvironment(WWWInfo* info);

// These make a new record from the request: 0, 1 when memory runs out, 2 when the posted body can't
// be read.
struct WWWGetArgsAttr {
  bool filter;     // blanks in place of what is not printable
  bool read_argv;  // outside a server: the query is the first argument, or standard input
};
int WWWGetArgs(WWWInfo** info);
int WWWReadPosting(WWWInfo** info);  // does not look at the command line
int WWWGetArgsEx(WWWInfo** info, const WWWGetArgsAttr* attributes);
WWWGetArgsAttr* WWWGetArgsAttr_Create();
void WWWGetArgsAttr_Destroy(WWWGetArgsAttr* attributes);
bool WWWGetArgsAttr_SetFilter(WWWGetArgsAttr* attributes, bool filter);  // the old value
bool WWWGetArgsAttr_SetReadArgv(WWWGetArgsAttr* attributes, bool read_argv);

// Fields: -1 or null for a null record.
int32_t WWWGetMethod(const WWWInfo* info);
int32_t WWWGetPort(const WWWInfo* info);
int32_t WWWGetBrowser(const WWWInfo* info);
int32_t WWWGetNumEntries(const WWWInfo* info);
char* WWWGetServer(const WWWInfo* info);
char* WWWGetDocRoot(const WWWInfo* info);
char* WWWGetHost(const WWWInfo* info);
char* WWWGetAddress(const WWWInfo* info);
char* WWWGetProxiedIP(const WWWInfo* info);
char* WWWGetAgent(const WWWInfo* info);
char* WWWGetQuery(const WWWInfo* info);
WWWEntry** WWWGetWWWEntries(const WWWInfo* info);

// Splitting a query, url-encoded or multipart, into a new array of entries.
WWWEntry** WWWGetEntries(int32_t* count, const char* query);
WWWEntry** WWWGetEntriesEx(WWWInfo* info, const char* query, int32_t length);
// Of multipart data alone: makes the array, and returns the number of entries, or -1 for no text.
int32_t WWWGetEntriesFormData(WWWEntry*** entries, const char* text);
int32_t WWWGetEntriesFormDataEx(WWWEntry*** entries, const char* text, int32_t length);

// Names and values are compared without regard to case.
int32_t WWWFindName(const WWWInfo* info, const char* name);  // an index, or -1
int32_t WWWFindNameEx(const WWWInfo* info, const char* name, int32_t start);
char* WWWGetNameByIndex(const WWWInfo* info, int32_t index);
char* WWWGetValueByIndex(const WWWInfo* info, int32_t index);
int32_t WWWGetValueSizeByIndex(const WWWInfo* info, int32_t index);
char* WWWGetValueByName(const WWWInfo* info, const char* name);
char* WWWGetLastValueByName(const WWWInfo* info, const char* name);
bool WWWSubstituteValue(WWWInfo* info, const char* old_value, const char* new_value);
bool WWWSubstituteValueByName(WWWInfo* info, const char* new_value, const char* name);

// Decoding, in place.
void WWWGetWord(char* word, char* line, char stop);  // moves the part up to `stop` out of the line
void PlusToSpace(char* text);
char* WWWUnescapeUrl(char* text);
char WWWx2c(const char* digits);  // two hexadecimal digits

}  // namespace quorl
