/*
 * Collects libraries and directories from the numbered settings sections and from ".seqinfo", then
 * enables the two kinds of source with them. Both readers fill one Sources, in which the n-th
 * directory belongs to the n-th extension whichever of them added it. Indexed ASN.1 files go
 * another way: they are enabled as soon as their section is read.
 */
#include "seqaccess/fetch/local_config.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/settings/config_values.h"
#include "runtime/text/text.h"
#include "seqaccess/fasta/fasta_lines.h"
#include "seqaccess/fetch/asn_index.h"
#include "seqaccess/fetch/fasta_library.h"
#include "seqaccess/fetch/local_files.h"
#include "seqaccess/fetch/sequence_files.h"

namespace quorl {

namespace {

// Directories and extensions belong together by their place.
struct Sources {
  std::vector<std::string> libraries;
  std::vector<SequenceFiles> directories;
  // Filled apart from `directories`, since ".seqinfo" gives an extension on a line of its own.
  std::vector<std::string> extensions;

  // True for a directory, which wants an extension.
  bool load_seq_info(std::string_view type, std::string_view path) {
    struct Kind {
      const char* type;
      SequenceFileKind kind;
    };
    static constexpr Kind kKinds[] = {{"FASTA_FILE", SequenceFileKind::fasta},
                                      {"BIN_ASN", SequenceFileKind::binary_asn},
                                      {"TEXT_ASN", SequenceFileKind::text_asn}};
    const std::string name(type);
    if (Qel_StringICmp(name.c_str(), "FASTA_LIB") == 0) {
      // A library named twice is searched once, at its first place in the order.
      if (std::ranges::find(libraries, path) == libraries.end()) libraries.emplace_back(path);
      return false;
    }
    for (const auto& [known, kind] : kKinds) {
      if (Qel_StringICmp(name.c_str(), known) != 0) continue;
      // The extension stays empty here; places() fills it in.
      directories.push_back({kind, std::string(path), ""});
      return true;
    }
    return false;
  }

  std::vector<SequenceFiles> places() const {
    std::vector<SequenceFiles> pairs(directories);
    // What has no partner is dropped: three directories and two extensions make two places.
    pairs.resize(std::min(directories.size(), extensions.size()));
    for (size_t i = 0; i < pairs.size(); ++i) pairs[i].extension = extensions[i];
    return pairs;
  }
};

std::string setting(const std::string& section, const char* key) {
  char value[4096];
  // The default is empty, so callers see a missing key as an empty text.
  Qel_GetAppParam("LSQFETCH", section.c_str(), key, "", value, sizeof value);
  return value;
}

void ReadFetchConfigFile(const std::string& section, Sources* sources) {
  const std::string path = setting(section, "PATH"), type = setting(section, "TYPE");
  // An incomplete section is passed over, but doesn't end the numbering.
  if (path.empty() || type.empty()) return;
  const bool is_binary = Qel_StringICmp(type.c_str(), "INDEXED_BIN_ASN") == 0;
  if (is_binary || Qel_StringICmp(type.c_str(), "INDEXED_TEXT_ASN") == 0) {
    // Doesn't enter `sources`, so it has no influence on what LocalSeqFetchInit returns.
    AsnIndexedLibFetchEnable(path.c_str(), is_binary);
  } else if (sources->load_seq_info(type, path)) {
    // Added even when EXT is empty, or the extensions that follow would slip to the wrong
    // directories.
    sources->extensions.push_back(setting(section, "EXT"));
  }
}

// Lines such as "FASTA_LIB=est.fa".
void read_seqinfo(std::FILE* file, Sources* sources) {
  FileLines lines(file);
  std::string_view line;
  while (lines.next(&line)) {
    line.remove_prefix(std::min(line.find_first_not_of(" \t"), line.size()));
    // The line ends at the first blank: "FASTA_LIB=est.fa old" names "est.fa", and a path can't
    // contain blanks.
    line = line.substr(0, line.find_first_of(" \t"));
    const size_t equals = line.find('=');
    // Lines without "=" are ignored, empty ones among them.
    if (equals == line.npos) continue;
    const std::string name(line.substr(0, equals));
    const std::string_view value = line.substr(equals + 1);
    if (Qel_StringICmp(name.c_str(), "EXT") == 0) {
      // Joins the extensions in the order of the lines; it may stand before or after its
      // directory.
      sources->extensions.emplace_back(value);
    } else {
      sources->load_seq_info(name, value);
    }
  }
}

}  // namespace

bool LocalSeqFetchInit(bool open_now) {
  Sources sources;
  for (int n = 1;; ++n) {
    const std::string section = setting("ORDER", ("ORDER_" + std::to_string(n)).c_str());
    // The first missing number ends the list: with ORDER_1 and ORDER_3 alone, only ORDER_1 is
    // read.
    if (section.empty()) break;
    ReadFetchConfigFile(section, &sources);
  }
  if (const OwnedFile file = open_if_there(".seqinfo")) {
    read_seqinfo(file.get(), &sources);
  } else {
    // Without ".seqinfo", FASTA files ending in ".seq" in the current directory are added, as a
    // pair, to what the settings gave.
    sources.directories.push_back({SequenceFileKind::fasta, "./", ""});
    sources.extensions.push_back(".seq");
  }
  const bool has_libraries = FastaLibBioseqFetchEnable(sources.libraries, open_now);
  const bool has_files = FileBioseqFetchEnable(sources.places());
  // Both results are taken before they are combined: a call inside the "||" would be skipped once
  // libraries were found.
  return has_libraries || has_files;
}

bool BioseqFetchInit(bool open_now) { return LocalSeqFetchInit(open_now); }

void LocalSeqFetchDisable() {
  FastaLibBioseqFetchDisable();
  FileBioseqFetchDisable();
}

void BioseqFetchDisable() { LocalSeqFetchDisable(); }

}  // namespace quorl
