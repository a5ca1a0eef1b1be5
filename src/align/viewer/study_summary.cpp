/*
 * Writes HTML about a study from the descriptors and alignments of its record. Publications are
 * boiled down to one ArticleInfo, from which the heading is made. The summary lists the organisms
 * named by the sets and then each alignment with its size, which is taken from an indexed copy.
 * Record texts are cut to a fixed length when they are collected, and go through html_text only
 * when they are printed.
 */
#include "align/viewer/study_summary.h"

#include <algorithm>
#include <string_view>
#include <vector>

#include "align/alignment_edits.h"
#include "align/display_index/build.h"
#include "align/display_index/queries.h"
#include "align/viewer/display_links.h"
#include "align/viewer/whole_display.h"
#include "objects/citation/bibliography.h"
#include "objects/citation/pharlit_entry.h"
#include "objects/citation/publication.h"
#include "objects/descriptor.h"
#include "objects/general.h"
#include "objects/organism.h"
#include "objects/registry_hooks.h"
#include "objects/visitors.h"
#include "runtime/text/paragraph_printer.h"

namespace quorl {

namespace {

constexpr char kNoTitle[] = "* no title *", kNoAuthors[] = "* no authors *";
constexpr size_t kMostText = 255, kMostJournal = 80;

// Null counts as an empty text. The limit is in bytes.
std::string cut(const char* text, size_t most = kMostText) {
  return std::string(std::string_view(text ? text : "").substr(0, most));
}
// An empty text leaves the field alone, so a later publication replaces only what it has itself.
void set(std::string* field, const char* text) {
  if (text && *text) *field = cut(text);
}

// Only a standard list has Author records in its nodes; in the other kinds the node is read as
// plain text. An author without a name gives an empty text.
std::string OVR_GetFirstAuthor(const AuthList* authors) {
  const ValNode* first = authors ? authors->names : nullptr;
  if (!first || !first->data.pointer_value) return "";
  if (authors->choice != AUTHLIST_STD) return cut(static_cast<char*>(first->data.pointer_value));
  // One byte longer than the limit passed on, for the closing zero.
  char label[kMostText + 1] = "";
  const auto* author = static_cast<const Author*>(first->data.pointer_value);
  if (author->name) PersonIdLabel(author->name, label, kMostText, 1);
  return label;
}

void set_author(const AuthList* authors, ArticleInfo* info) {
  set(&info->first_author, OVR_GetFirstAuthor(authors).c_str());
}

// Volume 12, issue 3, pages 45-50 and year 1999 give " 12 (3), 45-50 (1999)". The leading blank
// parts it from the title that set_source puts before it.
std::string OVR_GetPubValues(const Imprint* imprint) {
  if (!imprint) return "";
  const std::string issue = cut(imprint->issue), pages = cut(imprint->pages);
  std::string text = " " + cut(imprint->volume);
  if (!issue.empty()) text += " (" + issue + ")";
  if (!pages.empty()) text += ", " + pages;
  int16_t year = 0, month, day;
  char season[64];
  if (imprint->date && DateRead(imprint->date, &year, &month, &day, season, sizeof season) &&
      year) {
    text += " (" + std::to_string(year) + ")";
  }
  return text;
}

const char* first_text(const Title* title) {
  return title ? static_cast<const char*>(title->data.pointer_value) : nullptr;
}
// Of several names with text, the last one stays.
void set_name(const Title* titles, std::string* field) {
  for (const Title& title : each(titles)) {
    if (title.choice == TITLE_NAME) set(field, static_cast<const char*>(title.data.pointer_value));
  }
}
// The title is cut to 80 first, to leave room for the imprint when set() cuts the whole to 255.
void set_source(const Title* title, const Imprint* imprint, std::string* field) {
  set(field, (cut(first_text(title), kMostJournal) + OVR_GetPubValues(imprint)).c_str());
}

void read_article(const CitArt& article, ArticleInfo* info) {
  set_name(article.title, &info->title);
  // Articles from anything but a journal leave the journal field as it was.
  if (article.from == CITART_JOURNAL && article.source) {
    const auto& journal = *static_cast<const CitJour*>(article.source);
    set_source(journal.title, journal.imp, &info->journal);
  }
  set_author(article.authors, info);
}

// Fields are filled one by one. After an article, a submission without a description keeps the
// article's title, but the journal becomes "direct submission".
void OVR_AnalysePubDesc(const Pub* publications, ArticleInfo* info) {
  for (const Pub& publication : each(publications)) {
    const void* data = publication.data.pointer_value;
    // This kind holds a number in place of a pointer, so it must be dealt with before `data` is
    // used.
    if (publication.choice == PUB_LMID) info->literature_id = publication.data.int_value;
    if (publication.choice == PUB_LMID || !data) continue;
    switch (publication.choice) {
      case PUB_GEN: {
        const auto& general = *static_cast<const CitGen*>(data);
        set(&info->title, general.title);
        set(&info->journal, first_text(general.journal));
        set_author(general.authors, info);
        break;
      }
      case PUB_SUB: {
        const auto& submission = *static_cast<const CitSub*>(data);
        set(&info->title, submission.descr);
        info->journal = "direct submission";
        set_author(submission.authors, info);
        break;
      }
      case PUB_PHARLIT:
        // The entry wraps an article and may come without one.
        if (const CitArt* article = static_cast<const PharlitEntry*>(data)->cit) {
          read_article(*article, info);
        }
        break;
      case PUB_ARTICLE:
        read_article(*static_cast<const CitArt*>(data), info);
        break;
      case PUB_BOOK: {
        const auto& book = *static_cast<const CitBook*>(data);
        set_name(book.title, &info->title);
        // A book is its own source: its first title, with the imprint, goes where the journal
        // would stand.
        set_source(book.title, book.imp, &info->journal);
        set_author(book.authors, info);
        break;
      }
      case PUB_PATENT: {
        const auto& patent = *static_cast<const CitPat*>(data);
        set(&info->title, patent.title);
        set_author(patent.authors, info);
        break;
      }
    }
  }
}

// Either name may be empty, when the organism lacks it.
struct SourceNames {
  std::string name, common;
};

// What the descriptors of the sets say.
std::vector<SourceNames> OVR_GetEntryBioSource(SeqEntry* entry) {
  // Holds one entry for each source descriptor, repeats included; organisms_text drops those.
  std::vector<SourceNames> sources;
  const auto add = [&](BioseqSet& members) {
    for (const SeqDescr& descriptor : each(members.descr)) {
      if (descriptor.choice != DESCR_SOURCE || !descriptor.data.pointer_value) continue;
      const OrgRef* organism = static_cast<const BioSource*>(descriptor.data.pointer_value)->org;
      if (organism) sources.push_back({cut(organism->taxname), cut(organism->common)});
    }
  };
  // The function for single sequences does nothing, so descriptors that hang on a sequence itself
  // are not gathered.
  walk_entry(entry, add, [](Bioseq&) {});
  return sources;
}

// Each organism once and each name once.
std::string organisms_text(const std::vector<SourceNames>& sources) {
  std::vector<SourceNames> known;
  std::string text;
  // "Homo sapiens" with "human", then the same again, then "Pan troglodytes" with "human" give
  // "Homo sapiens (human)" and "Pan troglodytes". The second adds nothing new, and the third has
  // only its first name left to print.
  for (const SourceNames& source : sources) {
    // Compares the texts as they were gathered, before html_text; the field chooses which of the
    // two names is searched.
    const auto is_new = [&](const std::string& own, auto field) {
      return !own.empty() && std::ranges::find(known, own, field) == known.end();
    };
    const bool new_name = is_new(source.name, &SourceNames::name);
    const bool new_common = is_new(source.common, &SourceNames::common);
    if (!new_name && !new_common) continue;
    // A source becomes known only when it has been printed, so this also tells whether a separator
    // is needed.
    if (!known.empty()) text += ", \n";
    if (new_name) text += html_text(source.name);
    if (new_common) {
      text += new_name ? " (" + html_text(source.common) + ")" : html_text(source.common);
    }
    known.push_back(source);
  }
  return text;
}

}  // namespace

// Reads the descriptors of the outermost set only. Anything but a set, null included, gives the
// two placeholders.
ArticleInfo OVR_GetArticleInfo(const SeqEntry* entry) {
  ArticleInfo info;
  if (entry && entry->choice == ENTRY_SET && entry->data.pointer_value) {
    const auto& members = *static_cast<const BioseqSet*>(entry->data.pointer_value);
    for (const SeqDescr& descriptor : each(members.descr)) {
      if (descriptor.choice != DESCR_PUB || !descriptor.data.pointer_value) continue;
      OVR_AnalysePubDesc(static_cast<const Pubdesc*>(descriptor.data.pointer_value)->pub, &info);
    }
  }
  // Set last, since set() can't tell a placeholder from a real text; the heading looks for the one
  // of the title.
  if (info.title.empty()) info.title = kNoTitle;
  if (info.first_author.empty()) info.first_author = kNoAuthors;
  return info;
}

std::string OVR_PrintStudyName(const ArticleInfo& article) {
  const auto is_missing = [](const std::string& text) {
    return text.empty() || text.find(kNoTitle) != text.npos;
  };
  if (is_missing(article.title) || is_missing(article.first_author)) {
    return "<h2>Unpublished study.</h2>";
  }
  std::string text = "<h2>" + html_text(article.title) + " (";
  // The link needs both a number and a configured address. The closing tag below depends on the
  // same test, so the tags stay paired.
  const std::string address =
      article.literature_id ? service_address("RETRIEVAL", "/ostrel/query.fcgi") : "";
  if (!address.empty()) {
    text += "<a href=\"" + address +
            "?cmd=Retrieve&db=Lumedo&list_uids=" + std::to_string(article.literature_id) +
            "&dopt=Abstract\">";
  }
  text += html_text(article.first_author) + " <i>et al.</i>";
  if (!address.empty()) text += "</a>";
  if (!article.journal.empty()) text += ", <i>" + html_text(article.journal) + "</i>";
  return text + ")<BR></h2>";
}

std::string OVR_PrintPopSetSummary(SeqEntry* entry, int32_t kx_number) {
  const std::string viewer = kx_number ? service_address("VIEWER", "") : "";
  // The tag is left open: the text link closes it at once, while the link to the list of sequences
  // adds its mouse handlers first.
  const std::string address = "<a href=\"" + viewer + "?kx=" + std::to_string(kx_number) + "\"";
  std::string text = "<UL>\n";
  const std::string organisms = organisms_text(OVR_GetEntryBioSource(entry));
  if (!organisms.empty()) {
    text += "<B>Source of the sequences : </B><BR><UL>" + organisms + ".<BR></UL>\n";
  }
  text += "<B>Content :</B><BR><BR><UL>\n";
  const std::vector<SeqAlign*> aligns = OVR_GetSeqAlign(entry, OBJ_SEQENTRY);
  if (!aligns.empty()) text += "<B>List of sequence alignment(s) : </B><BR><UL>";
  int number = 0;
  for (const SeqAlign* align : aligns) {
    // A fresh copy for each alignment, freed at the end of its turn.
    const Owned<SeqAlign, SeqAlignFree> indexed(SeqAlignDup(align));  // the record stays as it is
    text += "Sequence Alignment no. " + std::to_string(++number) + " : ";
    // An alignment that can't be indexed keeps its number and its link, but is listed without
    // sizes.
    if (AlnMgrIndexSeqAlign(indexed.get())) {
      text += std::to_string(AlnMgrGetNumRows(indexed.get())) + " sequences, " +
              std::to_string(AlnMgrGetAlnLength(indexed.get(), false)) + " letters ";
    }
    if (!viewer.empty()) text += " (" + address + ">Text view</a>).";
    text += "<BR>\n";
  }
  // Closes the list that was opened only when there are alignments. The two lists opened in either
  // case are closed at the end.
  if (!aligns.empty()) {
    text += "<BR></UL>\n";
  } else {
    text += "This entry contains no sequence alignment.<BR>";
    if (!viewer.empty()) {
      text +=
          "Yan can either :<BR><BR>" + address +
          " onMouseOut=\"window.status='';return true\" onMouseOver=\"window.status='Click to see "
          "the list of sequences'; return true\" >- view the list of sequences</a>, or <BR>\n";
    }
  }
  return text + "</UL></UL>\n";
}

}  // namespace quorl
