// The HTML form of reports: the page around them, and the links within. Each writer adds a text to
// the paragraph at hand, as it stands or, in HTML, with a link around what it names.
//
// The addresses are settings, keys of section "WWWOSTREL".
#pragma once

#include <cstdint>
#include <cstdio>
#include <string>
#include <string_view>

#include "flatfile/legacy/entries.h"
#include "objects/forward.h"

namespace quorl {

// The switch, for the whole process. init_www reads the addresses.
void init_www();
void fini_www();
bool get_www();

// HTML for the length of a block. What was on before stays on.
class HtmlReport {
 public:
  explicit HtmlReport(bool wanted) : switched_(wanted && !get_www()) {
    if (switched_) init_www();
  }
  ~HtmlReport() {
    if (switched_) fini_www();
  }
  HtmlReport(const HtmlReport&) = delete;
  HtmlReport& operator=(const HtmlReport&) = delete;

 private:
  const bool switched_;
};

// Record texts are marked up in HTML, and for the length of such a block: the genome report is HTML
// even without links.
bool is_markup();
class MarkupReport {
 public:
  explicit MarkupReport(bool wanted);
  ~MarkupReport();
  MarkupReport(const MarkupReport&) = delete;
  MarkupReport& operator=(const MarkupReport&) = delete;

 private:
  const bool previous_;
};

// What stands around a report; null for the usual page, or nothing in plain text.
using PageHook = void (*)(void* data, std::FILE* output);
void head_tail_ff(void* data, PageHook head, PageHook tail);
void head_www(std::FILE* output);
void tail_www(std::FILE* output);

void www_organism(std::string_view name, int32_t taxonomy_id);  // -1: by its name
void www_source(std::string_view text, const OrgRef* organism);
void www_gcode(std::string_view genetic_code);
void www_phuid(int32_t number);
void www_accession(std::string_view accession);
void www_cluster(std::string_view name, int32_t number);  // 0: without a link
void www_extra_acc(std::string_view accession, bool plain);
void www_protein_id(std::string_view id);
void www_pelgrith_kx(std::string_view text);  // "kx|77|..."
void www_map(std::string_view place);         // on a chromosome: "3q21"
void www_xref(std::string_view text, uint8_t id_kind);
// The same as a button, in HTML only: straight to the file. The text comes from a record of the
// kind `from_kind`.
inline constexpr uint8_t kAnySequence = 255;  // in place of an identifier's kind
void www_xref_button(std::FILE* output, std::string_view text, uint8_t id_kind, uint8_t from_kind);
void www_featkey(std::string_view key, int32_t kx_number, const ItemRef& feature);
void www_db_xref(std::string_view text);
void www_database_entry(std::string_view database, std::string_view identifier);  // the latter
void www_note_kx(std::string_view note);
void www_coded_by(std::string_view location);
void www_dbsource(std::string_view text, bool first, uint8_t id_kind);  // text with tildes

// Begins a paragraph of the genome report, whose bold label brings three of its blanks along.
void www_StartBlock(const char* opening, const char* label);

// A comment as a paragraph; the first one has the label.
void www_PrintComment(const Awp& run, std::string_view text, bool first);

void PrintGenome(Awp& run, VQEntry& entry);  // CONTIG: the parts of a sequence

// "Jan 5, 2005." and a line feed; empty for an incomplete date.
std::string PrintDate(const Date* date);

}  // namespace quorl
