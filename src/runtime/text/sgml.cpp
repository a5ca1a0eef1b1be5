/*
 * Converts SGML text to ASCII by copying it while dropping tags and replacing named entities from
 * a table. A conversion gets the table through load_table(), which on first need reads the entity
 * file or falls back on the built-in list, and publishes the result in one atomic pointer for all
 * threads. Qel_LoadSgmlTableFromLocalArray() switches to the built-in list directly. Both public
 * conversions run sgml_to_ascii() in full, so measuring first and then converting posts the same
 * errors twice.
 */
#include "runtime/text/sgml.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"
#include "runtime/settings/config_values.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

struct Entity {
  std::string name;
  std::string replacement;
};
using EntityTable = std::vector<Entity>;

constexpr const char* kEntityFile = "sgmlbb.ent";
constexpr size_t kLongestName = 39;

// Set once and never freed, because threads may still read it when the program ends.
std::atomic<const EntityTable*> entity_table;

const EntityTable& built_in_table() {
  static const auto* const table = new EntityTable{
      {"gt", ">"},        {"lt", "<"},       {"amp", "&"},       {"agr", "alpha"},
      {"Agr", "Alpha"},   {"bgr", "beta"},   {"Bgr", "Beta"},    {"ggr", "gamma"},
      {"Ggr", "Gamma"},   {"dgr", "delta"},  {"Dgr", "Delta"},   {"egr", "epsilon"},
      {"Egr", "Epsilon"}, {"zgr", "zeta"},   {"Zgr", "Zeta"},    {"eegr", "eta"},
      {"EEgr", "Eta"},    {"thgr", "theta"}, {"THgr", "Theta"},  {"igr", "iota"},
      {"Igr", "Iota"},    {"kgr", "kappa"},  {"Kgr", "Kappa"},   {"lgr", "lambda"},
      {"Lgr", "Lambda"},  {"mgr", "mu"},     {"Mgr", "Mu"},      {"ngr", "nu"},
      {"Ngr", "Nu"},      {"xgr", "xi"},     {"Xgr", "Xi"},      {"ogr", "omicron"},
      {"Ogr", "Omicron"}, {"pgr", "pi"},     {"Pgr", "Pi"},      {"rgr", "rho"},
      {"Rgr", "Rho"},     {"sgr", "sigma"},  {"Sgr", "Sigma"},   {"sfgr", "s"},
      {"tgr", "tau"},     {"Tgr", "Tau"},    {"ugr", "upsilon"}, {"Ugr", "Upsilon"},
      {"phgr", "phi"},    {"PHgr", "Phi"},   {"khgr", "chi"},    {"KHgr", "Chi"},
      {"psgr", "psi"},    {"PSgr", "Psi"},   {"ohgr", "omega"},  {"OHgr", "Omega"},
  };
  return *table;
}

bool read_line(std::FILE* file, std::string* line) {
  line->clear();
  int c;
  while ((c = std::getc(file)) != EOF && c != '\n') *line += static_cast<char>(c);
  // A last line without a line feed still counts; false means that nothing was left to read.
  return c != EOF || !line->empty();
}

// The announced number, then lines of a name, a tab and its replacement up to a control character.
EntityTable read_table(std::FILE* file) {
  EntityTable table;
  std::string line;
  if (!read_line(file, &line)) {
    post_error("CoreLib", SEV_WARNING, 3, 1, "Error reading file [%s]", kEntityFile);
    return table;
  }
  const long announced = std::strtol(line.c_str(), nullptr, 10);
  const auto is_control = [](char c) { return static_cast<unsigned char>(c) < ' '; };
  while (static_cast<long>(table.size()) < announced && read_line(file, &line)) {
    const char* name = line.c_str();
    while (*name && is_control(*name)) ++name;
    const char* tab = std::strchr(name, '\t');
    // A line without a tab ends the table, and the entries before it are kept.
    if (!tab) break;
    // The terminating NUL counts as a control character, so the scan stops at the end of the line
    // at the latest, or earlier at a carriage return.
    const char* end = tab + 1;
    while (!is_control(*end)) ++end;
    table.push_back({std::string(name, tab), std::string(tab + 1, end)});
  }
  return table;
}

// Empty as long as the entity file can't be read.
const EntityTable& load_table() {
  if (const EntityTable* table = entity_table) return *table;
  static std::mutex loading;
  const std::lock_guard hold(loading);
  // Another thread may have loaded the table while this one waited for the lock.
  if (const EntityTable* table = entity_table) return *table;

  // The 16 spare bytes take the file name and its NUL, 11 bytes in all, even after a path that
  // fills the 4096.
  char path[4096 + 16];
  if (!Qel_FindPath("zorv", "zorv", "data", path, 4096)) {
    post_error("CoreLib", SEV_INFO, 3, 1, "SgmlLoadTable:  FindPath(zorv,zorv,data,...) failed");
    path[0] = '\0';
  }
  std::strcat(path, kEntityFile);
  std::FILE* file = Qel_FileOpen(path, "r");
  if (!file) {
    Qel_LoadSgmlTableFromLocalArray();
    return built_in_table();
  }
  EntityTable table = read_table(file);
  Qel_FileClose(file);
  static const EntityTable empty;
  // An empty table isn't published, so the next call tries the file again.
  if (table.empty()) return empty;
  return *(entity_table = new EntityTable(std::move(table)));
}

std::string sgml_to_ascii(const char* sgml) {
  std::string ascii;
  if (!sgml) return ascii;
  const EntityTable& table = load_table();
  for (const char* at = sgml; *at; ++at) {
    // Without a semicolon the length runs to the end of the text, and the "&" is then copied like
    // any other character.
    const size_t name_length = *at == '&' ? std::strcspn(at + 1, ";") : 0;
    if (*at == '&' && at[1 + name_length] && name_length <= kLongestName) {
      const std::string_view name(at + 1, name_length);
      const auto entity = std::find_if(table.begin(), table.end(),
                                       [=](const Entity& entry) { return entry.name == name; });
      if (entity != table.end()) {
        ascii += '<' + entity->replacement + '>';
      } else {
        post_error("CoreLib", SEV_ERROR, 3, 3, "Unrecognized SGML entity &%s in [%s]",
                   std::string(name).c_str(), std::string(sgml, strnlen(sgml, 100)).c_str());
      }
      // This lands on the semicolon, which the loop's step then passes: for "&agr;" it moves 4. An
      // unknown entity thus leaves nothing in the result.
      at += 1 + name_length;
    } else if (*at == '<') {
      at = std::strchr(at, '>');
      if (!at) {
        post_error("CoreLib", SEV_ERROR, 3, 2, "Unbalanced <> in SGML [%s]",
                   std::string(sgml, strnlen(sgml, 100)).c_str());
        // Leaving here keeps the loop's step from running on a null pointer; what was converted so
        // far is returned.
        break;
      }
    } else {
      ascii += *at;
    }
  }
  return ascii;
}

}  // namespace

// A buffer of Qel_Sgml2AsciiLen() + 1 bytes takes the whole result; a smaller one gets its
// beginning.
char* Qel_Sgml2Ascii(const char* sgml, char* buffer, size_t size) {
  if (!buffer || size == 0) return buffer;
  Qel_StringNCpy_0(buffer, sgml_to_ascii(sgml).c_str(), size);
  return buffer + std::strlen(buffer);
}

size_t Qel_Sgml2AsciiLen(const char* sgml) { return sgml_to_ascii(sgml).size(); }

int Qel_SgmlLoadTable() { return static_cast<int>(load_table().size()); }

int Qel_LoadSgmlTableFromLocalArray() {
  // A table loaded earlier is replaced but stays allocated, for threads still reading it.
  entity_table = &built_in_table();
  return static_cast<int>(built_in_table().size());
}

}  // namespace quorl
