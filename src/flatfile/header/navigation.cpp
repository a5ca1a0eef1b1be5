/*
 * Writes the bar of links above a record in a page with anchors and opens the <pre> element for
 * the text that follows. add_navigation sets the anchor of the record, collects links to the
 * sections it expects the record to have, and adds those to the neighbouring records. The links
 * work by shared names: an anchor is a word, an underscore and the number of the record. The
 * sections are guessed from the data before their blocks exist, so these tests must agree with
 * what the blocks later do.
 */
#include "flatfile/header/navigation.h"

#include <algorithm>

#include "flatfile/header/locus.h"
#include "flatfile/items.h"
#include "objects/sequence.h"
#include "record_utils/entries.h"
#include "runtime/text/paragraph_printer.h"
#include "seqaccess/flat_terms/sequence_makeup.h"
#include "seqaccess/ids/display_label.h"

namespace quorl {

namespace {

// Will there be a COMMENT block? Only what is common is looked at.
bool has_comment(Bioseq* sequence) {
  bool found = false;
  for (const uint8_t kind : {DESCR_COMMENT, DESCR_REGION, DESCR_MAPLOC}) {
    found |= first_descriptor(sequence, kind) != nullptr;
  }
  each_descriptor<UserObject>(sequence, DESCR_USER, [&](const UserObject& object, const ItemRef&) {
    found |= is_type(object, "PellorinTracking") || is_type(object, "GenomeBuild") ||
             is_type(object, "ENCODE");
  });
  const SeqHist* history = sequence->hist;
  // A replacement counts only with both its date and its identifiers.
  return found || (history && ((history->replaced_by_date && history->replaced_by_ids) ||
                               (history->replace_date && history->replace_ids)));
}

// For record number 42 the anchor "feature" leads to "#feature_42".
std::string section_link(const FFWork& work, const char* anchor, const char* what,
                         const char* label) {
  return std::string("<li><a href=\"#") + anchor + "_" + std::to_string(work.kx_number) +
         "\" title=\"Jump to " + what + " of this record\">" + label + "</a></li>";
}

// A page before or behind this one.
struct Neighbour {
  int32_t number = 0;   // 0 for none
  int32_t segment = 0;  // its own in the segmented record of this page; 0 outside of one
};

std::string neighbour_link(const FFWork& work, const Neighbour& to, const char* kind,
                           const char* label, const char* unnamed) {
  // Number 0 stands for no neighbour, and then there is no link at all.
  if (to.number <= 0) return "";
  std::string name = accession_of_number(to.number);
  if (name.empty()) name = unnamed;
  // The range check keeps the note to neighbours within the same segmented record: next to the
  // first or last segment the count gives 0 or one too many, and the note is left out.
  if (to.segment >= 1 && to.segment <= work.segment_count) {
    name += " (segment " + std::to_string(to.segment) + " of " +
            std::to_string(work.segment_count) + ")";
  }
  // The name goes into an attribute, so html_text has to treat it first.
  return std::string("<li class=\"") + kind + "\"><a href=\"#locus_" + std::to_string(to.number) +
         "\" title=\"Jump to " + html_text(name) + "\">" + label + "</a></li>";
}

std::string neighbour_links(const FFWork& work) {
  const std::vector<int32_t>& pages = work.job.page_numbers;
  // These numbers hold only where the list of pages has no neighbour to offer. Their segment stays
  // 0, so no segment is named.
  Neighbour previous{work.previous_number}, next{work.next_number};
  const auto here = std::ranges::find(pages, work.kx_number);
  if (here != pages.end()) {
    // For pages 11, 12 and 13 and record 12 as segment 2 of 3, the next is 13 with segment 3 and
    // the previous 11 with segment 1.
    if (here + 1 != pages.end()) next = {here[1], work.segment_number + 1};
    if (here != pages.begin()) previous = {here[-1], work.segment_number - 1};
  }
  const std::string links =
      neighbour_link(work, next, "next", "Next", "the next record") +
      neighbour_link(work, previous, "prev", "Previous", "the previous record");
  return links.empty() ? "" : "<ul class=\"nextprevlinks\">" + links + "</ul>";
}

}  // namespace

void add_navigation(FFWork& work) {
  // Gives the links of neighbouring records, which lead to "#locus_" and a number, their target.
  add_anchor(work, "locus");
  std::string bar = "<div class=\"localnav\"><ul class=\"locals\">";
  if (has_comment(work.bioseq)) {
    bar += section_link(work, "comment", "the comment section", "Comment");
  }
  bar += section_link(work, "feature", "the feature table", "Features");
  const MasterKind master = master_kind(work.bioseq);
  if (master == MasterKind::wgs) bar += section_link(work, "wgs", "WGS section", "WGS");
  if (master == MasterKind::genome) {
    bar += section_link(work, "genome", "the genome section", "Genome");
  }
  // A master record has no sequence of its own, so it gets neither of these links.
  if (master == MasterKind::none) {
    const bool both = work.contig_and_sequence;
    // When both views are asked for, the contig link appears only if the record is a contig. The
    // sequence link below needs no such test.
    if (work.contig || (both && IsContigRecord(work.bioseq))) {
      bar += section_link(work, "contig", "the contig section", "Contig");
    }
    if ((!work.contig || both) && !work.hides(FLATHIDE_SEQUENCE)) {
      bar += section_link(work, "sequence", "the sequence", "Sequence");
    }
  }
  DoQuickLinkFormat(work,
                    bar + "</ul>" + neighbour_links(work) + "</div>\n<pre class=\"mardeck\">");
}

}  // namespace quorl
