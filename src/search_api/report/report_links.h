// The links of reports that are read in a browser: subjects lead to their records, scores to the
// alignments further down.
//
// The addresses of the services are settings, keys of section "LINKS": RETRIEVAL (records by
// number), GENE_INDEX, TRACES, STRUCTURES with STRUCTURES_IMAGE, EXPRESSION (the name of a database
// of the retrieval service), PAIR_SEARCH and HOME. What has no address stands without its link.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "objects/forward.h"

namespace quorl {

// What a web search tells its reports; null or 0 when there is none.
extern const char* RID_glb;            // identifies the request
extern const char* PELMAX_RID_glb;     // and the domain search that goes with it
extern const char* Ostrel_Query_Term;  // what limited the search
extern int32_t query_number_glb;

struct LinkedSubject {
  const SeqId* ids = nullptr;
  bool is_nucleotide = false;
  uint32_t options = 0;           // ReportOption
  std::string_view segs = {};     // its aligned ranges, 0-based, as in "3-17,40-51"
  const char* db_list = nullptr;  // the searched databases
  const char* db_name = nullptr;  // the configuration section of the download tool
};

// The text, which is HTML already, as a link to the subject.
std::string link_subject(const LinkedSubject& subject, const std::string& text);
// The same for the label of a row, which is also an anchor where the subject is shown first.
std::string link_row(const LinkedSubject& subject, const std::string& text, bool is_first);
// Boxes that select a sequence, or the master, for download.
std::string sequence_check_box(int32_t kx_number);
std::string master_check_box();
// Leads from a subject to the map of its genome.
std::string map_mark();
// By this name a subject's score finds its alignments.
std::string subject_anchor(const LinkedSubject& subject);
// The options of all links of a report: those with a tool address of its own go through that.
uint32_t with_download_tool(uint32_t options, const char* db_name);

// A link to the download tool, up to the text that it is for; "" without password or address. Its
// seal tells the tool that whoever made the link knows the password.
std::string make_trovel_links(const LinkedSubject& subject, bool use_default_tool);
// For the value of a key in an address.
std::string MakeURLSafe(std::string_view text);

// A definition line has one of these bits for each kind of record that belongs to it.
enum LinkOut : int32_t {
  kLinkTranscripts = 2,
  kLinkStructures = 4,
  kLinkExpression = 8,
  kLinkGene = 16,
};
bool checkLinkoutType(const QuorlDefLine* line, int32_t bit);
bool PairwiseSeqAlignHasLinkout(const SeqAlign* aligns, int32_t bit);
// Small images that lead to these records: for the whole subject, each kind from the first line
// that has it; or for one of its lines.
std::string addLinkoutForDefline(const Bioseq* subject);
std::string addLinkoutForBioseq(const Bioseq* subject, const SeqId* line, int32_t representative);
// To the structures that are related to any subject of the report.
std::string related_structures_link();
// To a comparison of the two sequences by their translations.
std::string cross_species_link(const SeqId* master, const SeqId* target);

}  // namespace quorl
