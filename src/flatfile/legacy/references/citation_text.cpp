/*
 * Turns one citation into the texts that the layouts print. FlatAuthor and FlatPubTitle work
 * straight from the record, while FlatJournal builds a JournalText for the call, which picks a
 * format by the kind of citation. Whether the layout is EMBL is settled once there and changes
 * separators, closing marks and which parts appear. Problems with pages or parentheses do not stop
 * the text: they are added to the caller's list. A kind that is not handled gives an empty text
 * and, if messages are on, a warning.
 */
#include "flatfile/legacy/references/citation_text.h"

#include <algorithm>
#include <iterator>

#include "flatfile/citation/citation_parts.h"
#include "flatfile/items.h"
#include "flatfile/legacy/messages.h"
#include "objects/citation/pharlit_entry.h"
#include "objects/citation/publication.h"
#include "runtime/text/text.h"
#include "seqaccess/flat_terms/person_names.h"

namespace quorl {
namespace {

// The quoted text behind a name: Title="...". It ends before any of some letters.
std::string_view quoted_after(std::string_view text, std::string_view name, const char* ends) {
  // The result is a view into the text handed in and lives no longer than that.
  const size_t start = text.find(name);
  if (start == text.npos) return {};
  text.remove_prefix(start + name.size());
  // Without a closing mark the search gives npos, and substr then takes all the rest.
  return text.substr(0, text.find_first_of(ends));
}

// A title in capitals is easier to read as a sentence.
std::string as_sentence(std::string title) {
  // Short titles such as "DNA" stay in capitals.
  if (title.size() <= 3) return title;
  // The first letter is left out of the test, as it becomes a capital in the end anyway. "GENE
  // MAP" turns into "Gene map", but a single small letter further on, as in "GENE MAP of X",
  // leaves the title alone.
  const bool all_caps =
      std::none_of(title.begin() + 1, title.end(), [](char c) { return c >= 'a' && c <= 'z'; });
  if (all_caps) Qel_StringLower(title.data());
  if (title[0] >= 'a' && title[0] <= 'z') title[0] = static_cast<char>(title[0] - 'a' + 'A');
  return title;
}

std::string first_title(const Title* title) {
  return std::string(title ? view(record_of<char>(title)) : std::string_view());
}

// Part of a volume, without the parentheses that some records have there.
std::string StripParanthesis(const char* text, bool* found) {
  // "(Pt 2)" gives "Pt 2", and "3) Suppl" gives "3", since all from the first closing parenthesis
  // on is dropped. *found is only ever set, never cleared, so that one flag can serve several
  // calls.
  std::string_view part = view(text);
  // An empty text or one of nothing but "(" gives npos; the minimum keeps remove_prefix within the
  // text.
  const size_t start = std::min(part.find_first_not_of('('), part.size());
  part.remove_prefix(start);
  const size_t end = part.find(')');
  *found |= start > 0 || end != part.npos;
  return std::string(part.substr(0, end));
}

// "division, institution, street, city, region postal code, country" with a blank in front.
std::string GetAffiliation(const Affil* affiliation) {
  if (!affiliation) return "";
  if (affiliation->choice == AFFIL_STR) return with_blank(std::string(view(affiliation->affil)));
  std::string text;
  for (const char* part : {affiliation->div, affiliation->affil, affiliation->street,
                           affiliation->city, affiliation->sub}) {
    // Parts without text are passed over, so no comma stands in front or is doubled.
    if (has_text(view(part))) text += (text.empty() ? "" : ", ") + std::string(part);
  }
  if (has_text(view(affiliation->postal_code))) text += " " + std::string(affiliation->postal_code);
  if (has_text(view(affiliation->country))) text += ", " + std::string(affiliation->country);
  return with_blank(text);
}

std::string FlatDateFromCreate(const Date* date) {
  std::string day = DateToFF(date, true);
  const bool has_year = !date || date->kind != DATE_STD || date->year != 0;
  if (!has_year) day.replace(day.rfind('-') + 1, day.npos, "????");
  return Qel_StringICmp(day.c_str(), "Not given") == 0 ? "" : day;
}

void warn_of_kind(const Awp& run, const char* what, const Pub& citation) {
  if (!run.error_messages) return;
  post_error(kLegacyFlat, SEV_WARNING, 5, 10, "%s: Unimplemented pub type=%d\n", what,
             citation.choice);
}

// Made for one citation and one patent sequence number. It keeps a reference to the run and the
// caller's pointer to the faults, so both must outlive it.
class JournalText {
 public:
  JournalText(const Awp& run, int32_t patent_sequence, std::vector<CitationFault>* faults)
      : run_(run), embl_(is_embl_layout(run)), patent_sequence_(patent_sequence), faults_(faults) {}

  // The choice tells which record the data is read as, so each case must name the type that
  // belongs to its kind.
  std::string of(const Pub& citation) {
    switch (citation.choice) {
      case PUB_GEN:
        return format_general(*record_of<CitGen>(&citation));
      case PUB_SUB:
        return format_cit_sub(*record_of<CitSub>(&citation));
      case PUB_PHARLIT:
        return format_article(record_of<PharlitEntry>(&citation)->cit);
      case PUB_ARTICLE:
        return format_article(record_of<CitArt>(&citation));
      case PUB_BOOK:
        return format_book(*record_of<CitBook>(&citation));
      case PUB_PATENT:
        return format_patent(*record_of<CitPat>(&citation));
      case PUB_MAN:
        return format_thesis(*record_of<CitBook>(&citation));
      default:
        warn_of_kind(run_, "FlatJournal", citation);
        return "";
    }
  }

 private:
  // Without a list the fault is dropped and the text comes out the same.
  void report(CitationFault::Code code, std::string_view detail = {}) {
    if (faults_) faults_->push_back({code, std::string(detail)});
  }

  // The pages in full; tells when they are missing where there should be some.
  std::string pages_of(const char* text, bool needed) {
    const std::string_view pages = view(text);
    if (!has_text(pages)) {
      if (needed) report(CitationFault::no_pages);
      return "";
    }
    // Pages that cannot be completed are reported but still printed as written.
    const auto completed = completed_pages(pages);
    if (!completed) report(CitationFault::bad_pages, pages);
    return completed.value_or(std::string(pages));
  }
  // "3-9" becomes ":3-9" in the EMBL layout and ", 3-9" in the others. No pages, no separator.
  std::string with_separator(const std::string& pages) const {
    return pages.empty() ? "" : (embl_ ? ":" : ", ") + pages;
  }

  // The issue and its parts, where the house style shows them.
  std::string supplement(const Imprint& imprint) {
    bool parentheses = false;
    std::string issue = StripParanthesis(imprint.issue, &parentheses);
    std::string part = StripParanthesis(imprint.part_supi, &parentheses);
    if (parentheses) report(CitationFault::parentheses);
    // DoSup reads an imprint, so it gets a copy whose two fields point to the stripped strings.
    // The record stays as it was, and both strings must live until DoSup returns.
    Imprint plain = imprint;
    plain.issue = issue.data();
    plain.part_supi = part.data();
    return DoSup(plain);
  }

  // Tries the sources in turn: a journal named in the text, the journal field, a text that begins
  // with "Unpublished", then any other text. Missing pages are a fault only if the text does not
  // say that the work is yet to be published.
  std::string format_general(const CitGen& general) {
    const std::string_view citation = view(general.cit);
    const std::string pages = pages_of(general.pages, !is_not_yet_published(citation));
    const auto with_details = [&](const std::string& source) {
      return source + with_blank(std::string(view(general.volume))) + with_separator(pages) +
             with_blank(in_parentheses(year_of(general.date)));
    };
    // The name holds the opening quote, so the journal ends at the next quote, or at "=" if the
    // quote is missing and another name follows.
    const std::string_view named = quoted_after(citation, "Journal=\"", "\"=");
    if (!named.empty()) return with_details(std::string(named));
    if (const std::string journal = first_title(general.journal); !journal.empty()) {
      return with_details(journal) + with_blank(std::string(citation));
    }
    if (citation.empty()) return "";
    const bool keeps_words = run_.flags.keep_unpublished;
    for (const std::string_view words : {"Unpublished ", "Unpublished; "}) {
      // The bare words with nothing behind them are left to the lines below the loop.
      if (!citation.starts_with(words) || citation.size() == words.size()) continue;
      // Starts at the blank that ends the words: "Unpublished; see X" leaves " see X", which goes
      // straight behind the details without the semicolon.
      const std::string rest(citation.substr(words.size() - 1));
      return with_details("Unpublished") + (keeps_words ? rest : "");
    }
    // Without keep_unpublished the text itself is never printed; it only decides between
    // "Unpublished" and nothing.
    if (!keeps_words) return is_not_yet_published(citation) ? with_details("Unpublished") : "";
    return with_details(std::string(citation)) +
           GetAffiliation(general.authors ? general.authors->affil : nullptr);
  }

  // The submission's own date goes before that of the imprint, while for the address the imprint's
  // publisher goes before the authors' affiliation.
  std::string format_cit_sub(const CitSub& submission) {
    static constexpr std::string_view kReceiver = " to the EMBL/Mardeck/DDBJ databases.";
    const Imprint* imprint = submission.imp;
    const Date* date = submission.date || !imprint ? submission.date : imprint->date;
    std::string text = "Submitted (" + FlatDateFromCreate(date) + ")";
    const Affil* affiliation = imprint && imprint->pub ? imprint->pub
                               : submission.authors    ? submission.authors->affil
                                                       : nullptr;
    const std::string address = GetAffiliation(affiliation);
    if (!embl_ || address.empty()) return text + address;
    // Some addresses already begin with the receiver, and it must not stand there twice. The
    // constant starts with a blank because GetAffiliation puts one in front of its text. Any other
    // address goes on a new line, without that blank.
    if (!address.starts_with(kReceiver)) text += std::string(kReceiver) + "\n";
    return text + (address.starts_with(kReceiver) ? address : address.substr(1));
  }

  std::string format_article(const CitArt* article) {
    if (!article || !article->source) return "";
    return article->from == CITART_JOURNAL
               ? format_jourarticle(*static_cast<const CitJour*>(article->source))
               : format_bookarticle(*static_cast<const CitBook*>(article->source));
  }

  std::string format_jourarticle(const CitJour& journal) {
    if (!journal.imp) return "";
    const Imprint& imprint = *journal.imp;
    const bool in_press = imprint.prepub == PREPUB_IN_PRESS;
    // Read before the return for unpublished articles, so bad pages are reported even when only
    // "Unpublished" is printed. Missing pages are a fault only when prepub is 0.
    const std::string pages = pages_of(imprint.pages, imprint.prepub == 0);
    const std::string year = with_blank(in_parentheses(year_of(imprint.date)));
    if (is_unpublished(imprint)) return "Unpublished" + year;
    std::string text = first_title(journal.title);
    // A journal title of one or two letters counts as none, and the period is then the whole text,
    // without volume or year.
    if (text.size() < 3) return ".";
    const std::string volume(view(imprint.volume));
    if (!volume.empty() || !pages.empty()) {
      text += " " + volume + (embl_ ? "" : supplement(imprint)) + with_separator(pages);
    }
    if (embl_) {
      // In the EMBL layout zeros fill the place when there are no pages and the article is in
      // press or has no volume. A printed article with a volume but no pages shows the volume
      // alone.
      if (pages.empty() && (in_press || volume.empty())) text += " 0:0-0";
      return text + year;
    }
    return text + year + (in_press ? " In press" : "");
  }

  std::string format_bookarticle(const CitBook& book) {
    if (!book.imp) return "";
    const Imprint& imprint = *book.imp;
    const std::string pages = pages_of(imprint.pages, imprint.prepub == 0);
    std::string text = "(in) ";
    FlatAuthors editors = GetAuthorsString(book.authors, false);
    // The EMBL styles have no commas within names, but here "and" before the last.
    for (size_t i = 1; embl_ && i < editors.text.size(); ++i) {
      // A comma directly before a letter stands within a name, one before a blank parts two names:
      // "Doe,J., Roe,A." becomes "Doe J., Roe A.".
      if (editors.text[i - 1] == ',' && editors.text[i] != ' ') editors.text[i - 1] = ' ';
    }
    if (!editors.text.empty()) {
      text += editors.text + (editors.names.size() > 1 ? " (Eds.);\n" : " (Ed.);\n");
    }
    text += upper_title(book);
    const std::string volume(view(imprint.volume));
    // A volume of "0" is taken as none.
    if (!volume.empty() && volume != "0") {
      text += ", Vol. " + volume + (embl_ ? supplement(imprint) : "");
    }
    if (!pages.empty()) text += ": " + pages;
    const std::string publisher = MakeAffilStr(imprint.pub);
    // The line is begun even without a publisher, because the year follows on it. The blank is
    // added only if something stands before the year.
    text += ";\n" + publisher;
    if (!publisher.empty()) text += " ";
    text += in_parentheses(year_of(imprint.date));
    return text + (!embl_ && imprint.prepub == PREPUB_IN_PRESS ? " In press" : "");
  }

  // Empty for a CitBook of another kind or one without an imprint, which leaves the choice of a
  // substitute to the caller.
  static std::string format_book(const CitBook& book) {
    if (book.other_kind != CITBOOK_BOOK || !book.imp) return "";
    return "Book: " + upper_title(book) + "." + with_blank(MakeAffilStr(book.imp->pub)) +
           with_blank(in_parentheses(year_of(book.imp->date))) +
           (book.imp->prepub == PREPUB_IN_PRESS ? ", In press" : "");
  }

  static std::string format_thesis(const CitBook& book) {
    if (book.other_kind != CITBOOK_LETTER || book.letter_type != LETTER_THESIS || !book.imp) {
      return "";
    }
    // Names of a few letters are only abbreviations of schools.
    constexpr size_t kLongestShortName = 7;
    std::string school = MakeAffilStr(book.imp->pub);
    // Only a plain string is judged by its length: one of 7 characters is dropped, one of 8 stays.
    // A structured affiliation is kept however short it is.
    if (book.imp->pub && book.imp->pub->choice == AFFIL_STR && school.size() <= kLongestShortName) {
      school.clear();
    }
    std::string text = "Thesis (" + year_of(book.imp->date) + ")" + with_blank(school);
    // "In press" is shown only behind a school, so it is lost along with a name that was dropped.
    if (!school.empty() && book.imp->prepub == PREPUB_IN_PRESS) text += ", In press";
    return text;
  }

  // With country "US", number "123", type "A" and sequence 5 the text begins "Patent: US 123-A 5
  // ", or "Patent number US123-A/5, " in the EMBL layout. The date follows. Without a patent
  // number the application number stands in parentheses.
  std::string format_patent(const CitPat& patent) const {
    std::string text = (embl_ ? "Patent number " : "Patent: ") + std::string(view(patent.country));
    if (!embl_) text += " ";
    if (has_text(view(patent.number))) {
      text += patent.number;
    } else if (has_text(view(patent.app_number))) {
      text += "(" + std::string(patent.app_number) + ")";
    }
    if (has_text(view(patent.doc_type))) text += "-" + std::string(patent.doc_type);
    if (patent_sequence_ >= 1) {
      const std::string number = std::to_string(patent_sequence_);
      text += embl_ ? "/" + number + ", " : " " + number + " ";
    } else {
      text += " ";
    }
    // The day of issue is preferred; that of the application stands in when there is none.
    text += FlatDateFromCreate(patent.date_issue ? patent.date_issue : patent.app_date);
    text += embl_ ? "." : ";";
    const std::string address =
        patent_address(patent.authors ? patent.authors->affil : nullptr, "", '\n');
    return address.empty() ? text : text + "\n" + address;
  }

  const Awp& run_;
  const bool embl_;
  const int32_t patent_sequence_;
  std::vector<CitationFault>* faults_;
};

std::string with_apostrophes(std::string text) {
  std::ranges::replace(text, '"', '\'');
  return text;
}

}  // namespace

std::string FlatAuthor(const Awp& run, const Pub& citation) {
  if (!citation.data.pointer_value) return "";
  constexpr uint8_t kWithAuthors[] = {PUB_GEN,  PUB_SUB,    PUB_PHARLIT, PUB_ARTICLE,
                                      PUB_BOOK, PUB_PATENT, PUB_MAN};
  if (std::ranges::find(kWithAuthors, citation.choice) == std::end(kWithAuthors)) {
    warn_of_kind(run, "FlatAuthor", citation);
    return "";
  }
  // The authors of a PUB_PHARLIT are those of the article inside it. If that is null, authors_of
  // is asked as for the other kinds.
  const CitArt* entry =
      citation.choice == PUB_PHARLIT ? record_of<PharlitEntry>(&citation)->cit : nullptr;
  const FlatAuthors authors =
      GetAuthorsString(entry ? entry->authors : authors_of(citation), is_embl_layout(run));
  std::string text = authors.text;
  // A consortium stands behind the persons, or alone when there are none. The closing period is
  // added only if the text lacks one.
  if (!authors.consortium.empty()) text += (text.empty() ? "" : ", ") + authors.consortium;
  if (!text.empty() && !text.ends_with('.')) text += '.';
  return with_apostrophes(std::move(text));
}

std::string FlatPubTitle(const Pub& citation) {
  if (!citation.data.pointer_value) return "";
  if (citation.choice == PUB_GEN) {
    const auto& general = *record_of<CitGen>(&citation);
    // The title field wins whenever it is set; only without it is Title="..." looked for in the
    // text.
    return CleanPubTitle(general.title ? view(general.title)
                                       : quoted_after(view(general.cit), "Title=\"", "\""));
  }
  if (citation.choice == PUB_BOOK || citation.choice == PUB_MAN) {
    return CleanPubTitle(as_sentence(first_title(record_of<CitBook>(&citation)->title)));
  }
  // A shallow copy cut off from its list, so that GetPubTitle sees this citation and not the ones
  // behind it. The data still belongs to the original.
  Pub alone = citation;
  alone.next = nullptr;
  return CleanPubTitle(GetPubTitle(&alone, nullptr, false));
}

std::string FlatJournal(const Awp& run, const Pub& citation, int32_t patent_sequence,
                        std::vector<CitationFault>* faults) {
  if (!citation.data.pointer_value) return "";
  return with_apostrophes(JournalText(run, patent_sequence, faults).of(citation));
}

}  // namespace quorl
