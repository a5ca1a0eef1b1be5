/*
 * Makes the text that tells where a work was published. GetPubJournal prefers the submission;
 * without one it hands the citations in list order to format_citation, which picks the formatter
 * for the kind of record. An empty result means that this citation has nothing to say, and the
 * next one is tried, so whether a formatter returns an empty string or a placeholder decides which
 * citation speaks. The formatters keep no state: the output format, the mode and the sequence's
 * ids reach them through JournalRules.
 */
#include "flatfile/citation/journal.h"

#include <algorithm>
#include <utility>

#include "flatfile/citation/citation_parts.h"
#include "flatfile/items.h"
#include "objects/citation/bibliography.h"
#include "objects/citation/pharlit_entry.h"
#include "objects/citation/publication.h"
#include "runtime/text/text.h"
#include "seqaccess/flat_terms/person_names.h"

namespace quorl {

namespace {

std::string FormatCitJour(const JournalRules& rules, const CitJour& journal) {
  if (!journal.imp) return "";
  const Imprint& imprint = *journal.imp;
  const Title* iso = nullptr;
  for (const Title& title : each(journal.title)) {
    // The first ISO title wins; without one, the first title of any kind is used.
    if (title.choice == TITLE_ISO_JTA && !iso) iso = &title;
  }
  const Title* title = iso ? iso : journal.title;
  const std::string_view name = title ? view(record_of<char>(title)) : std::string_view();
  const bool electronic =
      imprint.pubstatus == PUBSTATUS_EPUBLISH || imprint.pubstatus == PUBSTATUS_AHEADOFPRINT ||
      (!iso && title && title->choice == TITLE_NAME && name.starts_with("(er)"));
  // Being empty, this lets GetPubJournal go on to the next citation. Electronic journals are
  // exempt from the need for an ISO title.
  if (rules.need_iso_title && !iso && !electronic) return "";
  const std::string year = with_blank(in_parentheses(year_of(imprint.date)));
  if (is_unpublished(imprint)) return "Unpublished" + year;
  // A name of one or two characters, or none, counts as missing. The period isn't empty, so it
  // ends the search for a citation.
  if (name.size() <= 2) return ".";

  const bool embl = is_embl_style(rules.job.format);
  std::string text(name);
  const bool has_volume = has_text(view(imprint.volume));
  if (has_volume) text += " " + std::string(imprint.volume);
  // The pages of an electronic work are shown as they stand; others are completed, so "123-45"
  // becomes "123-145".
  const std::string pages =
      electronic ? std::string(view(imprint.pages)) : FixPages(view(imprint.pages));
  if (!embl && (has_volume || has_text(pages))) text += DoSup(imprint);
  const bool in_press = imprint.prepub == PREPUB_IN_PRESS;
  if (embl) {
    if (has_text(pages)) {
      text += ":" + pages;
    } else if (in_press || !has_volume) {
      // Stands in for the pages when the work is in press or has no volume. With volume 12 and in
      // press, the line reads "Name 12 0:0-0 (2001)".
      text += " 0:0-0";
    }
    return text + year;
  }
  if (has_text(pages)) text += ", " + pages;
  text += year;
  // A work that is ahead of print counts as in press only as long as it has no pages.
  if (in_press || (imprint.pubstatus == PUBSTATUS_AHEADOFPRINT && !has_text(pages))) {
    text += " In press";
  }
  return text;
}

// The book that holds an article.
std::string FormatCitBookArt(const JournalRules& rules, const CitBook& book) {
  if (!book.imp) return "";
  const Imprint& imprint = *book.imp;
  const bool embl = is_embl_style(rules.job.format);
  const std::string year = in_parentheses(year_of(imprint.date));
  if (is_unpublished(imprint)) return "Unpublished " + year;
  const std::string title = upper_title(book);
  if (title.size() <= 2) return ".";
  std::string text = "(in) ";
  const FlatAuthors editors = GetAuthorsString(book.authors, embl);
  if (!editors.text.empty()) {
    // The number of names decides between one editor and several.
    text += editors.text + (editors.names.size() > 1 ? " (Eds.);\n" : " (Ed.);\n");
  }
  text += title;
  // A volume of "0" is treated as none, and then the supplement is left out too.
  if (has_text(view(imprint.volume)) && view(imprint.volume) != "0") {
    text += ", Vol. " + std::string(imprint.volume);
    if (!embl) text += DoSup(imprint);
  }
  const std::string pages = FixPages(view(imprint.pages));
  if (has_text(pages)) text += ": " + pages;
  text += ";\n";
  if (const std::string publisher = MakeAffilStr(imprint.pub); !publisher.empty()) {
    text += publisher + " ";
  }
  text += year;
  if (!embl && imprint.prepub == PREPUB_IN_PRESS) text += " In press";
  return text;
}

std::string FormatCitArt(const JournalRules& rules, const CitArt* article) {
  // The source is an untyped pointer, so the field "from" alone decides how it is read. Whatever
  // isn't a journal is read as a book, and callers must not pass a record where the two disagree.
  if (!article || !article->source) return "";
  return article->from == CITART_JOURNAL
             ? FormatCitJour(rules, *static_cast<const CitJour*>(article->source))
             : FormatCitBookArt(rules, *static_cast<const CitBook*>(article->source));
}

std::string FormatCitBook(const CitBook& book) {
  // Other kinds of book give nothing here; theses have their own formatter below.
  if (book.other_kind != CITBOOK_BOOK || !book.imp) return "";
  std::string text = "(in) " + upper_title(book) + ".";
  const std::string publisher = MakeAffilStr(book.imp->pub);
  if (!publisher.empty()) text += " " + publisher;
  const std::string year = in_parentheses(year_of(book.imp->date));
  if (!year.empty()) text += publisher.empty() ? year : " " + year;
  if (book.imp->prepub == PREPUB_IN_PRESS) text += ", In press";
  return text;
}

std::string FormatThesis(const CitBook& book) {
  if (book.other_kind != CITBOOK_LETTER || book.letter_type != LETTER_THESIS || !book.imp)
    return "";
  std::string text = "Thesis (" + year_of(book.imp->date) + ")";
  std::string school = MakeAffilStr(book.imp->pub);
  std::replace(school.begin(), school.end(), '"', '\'');
  if (!school.empty()) {
    text += " " + school;
    // The note is added only behind a school; without one the text ends with the year.
    if (book.imp->prepub == PREPUB_IN_PRESS) text += ", In press";
  }
  return text;
}

std::string FormatCitPat(const JournalRules& rules, const CitPat& patent) {
  const bool embl = is_embl_style(rules.job.format);
  const PatentSeqId* sequence = nullptr;
  bool has_application = false;
  // The last patent id of the sequence supplies the sequence number, but an application number in
  // any of them is enough for has_application.
  for (const SeqId& id : each(rules.sequence_ids)) {
    if (id.choice != SEQID_PATENT) continue;
    sequence = record_of<PatentSeqId>(&id);
    has_application |= sequence->cit && has_text(view(sequence->cit->app_number));
  }
  const bool has_number = has_text(view(patent.number));
  // Only a US application that has no patent number yet, outside release mode, is shown as a
  // pre-grant patent. Its application number then stands without parentheses.
  const bool before_grant = !has_number && has_text(view(patent.app_number)) &&
                            view(patent.country) == "US" && rules.job.mode != FLATMODE_RELEASE &&
                            has_application;
  std::string text = embl ? "Patent number " : before_grant ? "Pre-Grant Patent: " : "Patent: ";
  // For number 1234567, type B1 and sequence 3, FLAT_EMBL gives "Patent number US1234567-B1/3, "
  // and the GenBank-like style gives "Patent: US 1234567-B1 3 ". The reference writer searches for
  // country and number in just this spelling to place its link, so both must change together.
  text += view(patent.country);
  if (!embl) text += " ";
  if (has_number) {
    text += patent.number;
  } else if (has_text(view(patent.app_number))) {
    text += before_grant ? patent.app_number : "(" + std::string(patent.app_number) + ")";
  }
  if (has_text(view(patent.doc_type))) text += "-" + std::string(patent.doc_type);
  if (sequence && sequence->seqid >= 1) {
    const std::string number = std::to_string(sequence->seqid);
    text += rules.job.format == FLAT_EMBL ? "/" + number + ", " : " " + number + " ";
  } else {
    text += " ";
  }
  // The day of issue goes first; the day of application is used only when there is none.
  text += DateToFF(patent.date_issue ? patent.date_issue : patent.app_date);
  text += embl ? "." : ";";
  const auto add_lines = [&](const std::string& lines) {
    if (!lines.empty()) text += "\n" + lines;
  };
  if (patent.authors) add_lines(patent_address(patent.authors->affil));
  // Owners are listed only when they have an address; names alone add no line.
  if (patent.assignees && patent.assignees->affil) {
    const FlatAuthors owners = GetAuthorsString(patent.assignees, embl);
    std::string lines;
    if (!owners.text.empty()) lines += owners.text + ";";
    if (!owners.consortium.empty()) lines += owners.consortium + ";";
    add_lines(patent_address(patent.assignees->affil, std::move(lines)));
  }
  return text;
}

// A citation in the words of the record.
std::string FormatCitGen(const JournalRules& rules, const CitGen& general) {
  const FFJob& job = rules.job;
  const bool strict = job.has(ModeFlag::drop_bad_citations);
  const std::string_view citation = view(general.cit);
  const std::string year = with_blank(in_parentheses(year_of(general.date)));
  if (!general.journal && begins_with(citation, "unpublished")) {
    // Without affiliations the text ends here, and the year is added only in strict mode.
    if (job.has(ModeFlag::no_affiliation)) return strict ? "Unpublished" + year : "Unpublished";
    const std::string address =
        general.authors ? GetFlatFileAffilString(general.authors->affil) : "";
    return has_text(address) ? "Unpublished " + address : std::string(flat_trimmed(citation));
  }
  std::string journal(general.journal ? view(record_of<char>(general.journal))
                                      : std::string_view());
  if (const size_t at = citation.find("Journal=\""); at != citation.npos) {
    // A journal named inside the citation's text replaces the one in the field. The 9 skips the
    // searched words up to and including the quote.
    journal = citation.substr(at + 9);
  }
  const bool has_journal = !journal.empty();
  std::string state;
  if (begins_with(citation, "Online Publication") ||
      begins_with(citation, "Published Only in DataBase") || begins_with(citation, "In press")) {
    state = citation;
  } else if (begins_with(citation, "submitted") || begins_with(citation, "unpublished")) {
    // In strict mode, a citation without a journal loses its own wording here, whatever follows
    // "submitted" or "unpublished".
    state = strict && !has_journal ? "Unpublished" : std::string(citation);
  } else if (begins_with(citation, "(er) ") || (!has_journal && !strict)) {
    journal = citation;
  }
  // Ends at the first equals sign or quote, which cuts off the fields behind a quoted journal:
  // from 'Gene" Title=' only "Gene" is left.
  std::string text = journal.substr(0, journal.find_first_of("=\""));
  const auto add = [&](const char* separator, std::string_view part) {
    // The separator is written only between two parts, so a text never begins with one.
    if (!has_text(part)) return;
    if (!text.empty()) text += separator;
    text += part;
  };
  add(" ", state);
  add(" ", view(general.volume));
  const std::string pages = FixPages(view(general.pages));
  // Formats other than these two show no pages.
  if (job.format == FLAT_MARDECK) add(", ", pages);
  if (job.format == FLAT_EMBL) add(":", pages);
  return text + year;
}

std::string FormatCitSub(const JournalRules& rules, const CitSub& submission) {
  static constexpr char kReceiver[] = " to the EMBL/Mardeck/DDBJ databases.";
  // Old records have the date in the imprint.
  const bool in_imprint = !submission.date && submission.imp;
  std::string date = DateToFF(in_imprint ? submission.imp->date : submission.date, true);
  if (date.empty())
    date =
        "??"
        "-???"
        "-????";
  std::string text = "Submitted (" + date + ")";
  if (!submission.authors) return text;
  const std::string address = GetFlatFileAffilString(submission.authors->affil);
  // An address that already begins with the receiver must not get it a second time.
  if (is_embl_style(rules.job.format) && !address.starts_with(kReceiver)) {
    return text + kReceiver + "\n" + address;
  }
  return address.empty() ? text : text + " " + address;
}

std::string format_citation(const JournalRules& rules, const Pub& citation) {
  // Tested once for every kind, since the cases below dereference the record.
  if (!citation.data.pointer_value) return "";
  switch (citation.choice) {
    case PUB_GEN: {
      const auto& general = *record_of<CitGen>(&citation);
      // A citation with nothing but a serial number is empty on purpose, so that a fuller citation
      // behind it can speak.
      const bool only_number =
          !general.cit && !general.journal && !general.date && general.serial_number > 0;
      return only_number ? "" : FormatCitGen(rules, general);
    }
    case PUB_SUB:
      return FormatCitSub(rules, *record_of<CitSub>(&citation));
    case PUB_PHARLIT:
      return FormatCitArt(rules, record_of<PharlitEntry>(&citation)->cit);
    case PUB_ARTICLE:
      return FormatCitArt(rules, record_of<CitArt>(&citation));
    case PUB_BOOK:
    case PUB_PROC:
      return FormatCitBook(*record_of<CitBook>(&citation));
    case PUB_PATENT:
      return FormatCitPat(rules, *record_of<CitPat>(&citation));
    case PUB_MAN:
      return FormatThesis(*record_of<CitBook>(&citation));
    default:
      return "";
  }
}

}  // namespace

std::string GetPubJournal(const JournalRules& rules, const Pub* citations,
                          const CitSub* submission) {
  // With a submission the citations aren't looked at.
  if (submission) return FormatCitSub(rules, *submission);
  for (const Pub& citation : each(citations)) {
    std::string text = format_citation(rules, citation);
    if (!text.empty()) return text;
  }
  return "";
}

uint8_t GetJournalPubStatus(const Pub* citations) {
  for (const Pub& citation : each(citations)) {
    const auto* article = citation.choice == PUB_ARTICLE ? record_of<CitArt>(&citation) : nullptr;
    if (!article || article->from != CITART_JOURNAL || !article->source) continue;
    const Imprint* imprint = static_cast<const CitJour*>(article->source)->imp;
    // The first article from a journal decides, even when it has no imprint and the answer is 0.
    return imprint ? imprint->pubstatus : 0;
  }
  return 0;
}

}  // namespace quorl
