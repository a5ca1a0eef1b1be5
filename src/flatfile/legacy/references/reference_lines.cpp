/*
 * Prints one reference of an entry, the one at the run's paragraph index, in one of three layouts.
 * PrintPubsByNumber picks the layout and makes a ReferencePrinter, which chooses the citation
 * once, when it is built. Its print methods first decide whether the reference is shown at all,
 * then fetch authors, title and journal and write them. Each stretch of output is opened by a
 * start call and must be closed by ff_EndPrint before the next begins.
 */
#include <algorithm>

#include "flatfile/citation/citation_parts.h"
#include "flatfile/legacy/lines.h"
#include "flatfile/legacy/messages.h"
#include "flatfile/legacy/references/citation_choice.h"
#include "flatfile/legacy/references/references.h"
#include "flatfile/sequence/base_counts.h"
#include "flatfile/text/flat_text.h"
#include "objects/citation/bibliography.h"
#include "objects/citation/publication.h"
#include "objects/features/feature.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "record_utils/publication_facts.h"
#include "seqaccess/flat_terms/flat_location.h"
#include "seqaccess/flat_terms/person_names.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {
namespace {

struct Range {
  int64_t from, to;  // from 1
};

// The parts of a location that have a range on the sequence. It may name segments of that one.
std::vector<Range> GetBaseRangeForCitation(const Bioseq& sequence, const SeqLoc* location) {
  std::vector<Range> ranges;
  // The target that foreign parts are mapped to.
  const Owned<SeqLoc, SeqLocFree> whole(whole_location(sequence.id));
  for (const SeqLoc& part : parts_of(location)) {
    // Points and other kinds have no range to show and are passed over.
    if (part.choice != SEQLOC_INT && part.choice != SEQLOC_WHOLE) continue;
    Owned<SeqLoc, SeqLocFree> mapped;
    // A part on another id, such as a segment, is mapped to this sequence. If it has no place
    // there it is left out.
    if (!SeqIdIn(SeqLocId(&part), sequence.id)) {
      mapped.reset(SeqLocReMapEx(sequence.id, whole.get(), &part, 0, false, true));
      if (!mapped) continue;
    }
    const SeqLoc* own = mapped ? mapped.get() : &part;
    const int64_t start = SeqLocStart(own), stop = SeqLocStop(own);
    // Locations count from 0, the printed ranges from 1: 0 to 99 becomes 1 to 100. Negative or
    // reversed ends are dropped.
    if (start >= 0 && stop >= start) ranges.push_back({start + 1, stop + 1});
  }
  return ranges;
}

// Borrows the run, the entry and the publication, and must not outlive them. The private methods
// use citation_ without a test, so a public method has to make sure first that there is one.
class ReferencePrinter {
 public:
  // A citation without date or other merit is accepted only with keep_unpublished, and never in
  // the EMBL layout, where such a reference may be left without a citation and be refused.
  ReferencePrinter(Awp& run, const VQEntry& entry, const PubStruct& publication)
      : run_(run),
        entry_(entry),
        publication_(publication),
        descr_(publication.descr.get()),
        facts_(publication_facts(publication.pub.get())),
        citation_(FlatRefBest(publication.pub.get(), run.error_messages,
                              run.flags.keep_unpublished && !is_embl_layout(run))) {}

  void VQ_PrintPubs() {
    if (!is_shown()) return;
    print_range_line();
    const std::string authors = FlatAuthor(run_, *citation_);
    // This line is printed even without authors, with a period as its text. A missing title leaves
    // out its line instead.
    print_line("  AUTHORS", authors.empty() ? "." : authors);
    const std::string title = StrStripSpaces(FlatPubTitle(*citation_));
    if (!title.empty()) print_line("  TITLE", title);
    print_line("  JOURNAL", journal_text());
    print_number("  PHARLIT", facts_.phuid);
    print_number("   LUMEDO", facts_.lmid);
    print_remark();
  }

  void EMBL_PrintPubs() {
    // Called before the first line is printed, so a refused reference leaves nothing behind in the
    // output.
    const auto refuse = [&](const char* problem) {
      if (run_.error_messages) post_error(kLegacyFlat, SEV_WARNING, 5, 10, "%s", problem);
    };
    if (!citation_) return refuse("FFDumpPubs: Invalid Pub found.");
    // Foreign patents are refused here only if the run asks for it, unlike in is_shown.
    if (run_.flags.drop_foreign_patents && is_foreign_patent()) {
      return refuse("FFDumpPubs: Invalid Patent Pub");
    }
    PrintXX();
    print_code("RN", "[" + std::to_string(publication_.number) + "]");
    if (const std::string ranges = embl_ranges(); !ranges.empty()) print_code("RP", ranges);
    if (descr_ && has_text(view(descr_->comment))) print_code("RC", descr_->comment);
    print_code("RA", FlatAuthor(run_, *citation_) + ";");
    const std::string title =
        citation_->choice == PUB_SUB ? "" : StrStripSpaces(FlatPubTitle(*citation_));
    // RT is printed in any case; a lone semicolon stands for no title. Submissions get that even
    // if they have one.
    print_code("RT", title.empty() ? ";" : "\"" + title + "\";");
    print_code("RL", CheckEndPunctuation(journal_text(), '.'));
    if (facts_.phuid != 0) print_code("RX", "PHARLIT; " + std::to_string(facts_.phuid) + ".");
  }

  void GR_PrintPubs() {
    if (!is_shown()) return;
    const std::string title = StrStripSpaces(FlatPubTitle(*citation_));
    const std::string authors = FlatAuthor(run_, *citation_);
    begin();
    AddLink("<BR><BR>");
    if (!title.empty()) {
      AddLink("<B>");
      ff_AddOutsideText(title, true);
      AddLink("</B>");
    }
    ff_EndPrint();
    // Both texts are made before the loop starts, so messages about the journal come before the
    // authors are printed. Each text is a paragraph of its own.
    for (const std::string& text : {authors.empty() ? "." : authors, journal_text()}) {
      begin();
      AddLink("<BR>");
      ff_AddOutsideText(text, true);
      ff_EndPrint();
    }
    if (facts_.phuid <= 0) return;
    begin();
    AddLink("<BR>");
    TabToColumn(kTextColumn);
    www_phuid(facts_.phuid);
    ff_EndPrint();
  }

 private:
  static void begin() { ff_StartPrint(0, kTextIndent, 79, nullptr); }

  bool is_foreign_patent() const {
    return FlatIgnoreThisPatentPub(entry_.sequence, *citation_, nullptr);
  }
  // The protein format shows patents even when they are not the sequence's own. A refusal posts a
  // message as a side effect, so this should be asked once for each reference.
  bool is_shown() const {
    if (citation_ && (run_.format == FMT_PROTEIN || !is_foreign_patent())) return true;
    if (run_.error_messages) {
      PostARefErrMessage(run_, entry_.sequence, publication_, citation_, CITATION_UNPRINTABLE, "");
    }
    return false;
  }

  std::string journal_text() const {
    int32_t patent_sequence = 0;
    // Called for the number only; whether the patent is foreign was settled before. It stays 0 for
    // other citations.
    FlatIgnoreThisPatentPub(entry_.sequence, *citation_, &patent_sequence);
    std::vector<CitationFault> faults;
    const std::string text =
        StrStripSpaces(FlatJournal(run_, *citation_, patent_sequence, &faults));
    // These faults do not keep the text from being printed; they are only posted, and only if
    // messages are on.
    for (const auto& [code, detail] : faults) {
      if (run_.error_messages) {
        PostARefErrMessage(run_, entry_.sequence, publication_, citation_, code, detail);
      }
    }
    // Kinds and records that give no text still need something on the line.
    return text.empty() ? "Unpublished" : text;
  }

  // The keyword stands in the first columns, the text behind it.
  void print_line(const char* keyword, std::string_view text) const {
    begin_lines(run_, keyword, nullptr);
    print_text(text);
    ff_EndPrint();
  }
  void print_number(const char* keyword, int32_t number) const {
    if (number <= 0) return;
    begin_lines(run_, keyword, nullptr);
    www_phuid(number);
    ff_EndPrint();
  }
  static void print_code(const char* code, std::string_view text) {
    ff_StartPrint(5, 5, 78, code);
    print_text(text);
    ff_EndPrint();
  }

  void print_range_line() const {
    begin_lines(run_, "REFERENCE", nullptr);
    ff_AddString(std::to_string(publication_.number));
    const std::string place = place_text();
    if (!place.empty()) {
      // Long numbers leave no room: a blank parts them all the same.
      if (publication_.number < 100) {
        TabToColumn(kTextColumn + 3);
      } else {
        ff_AddChar(' ');
      }
      ff_AddString(place);
    }
    ff_EndPrint();
  }

  // Where the publication starts decides first, then its descriptor. Two features give "(bases 1
  // to 20; 51 to 90)", and a descriptor on a whole sequence of 500 gives "(bases 1 to 500)".
  // Without a descriptor nothing is shown.
  std::string place_text() const {
    std::vector<Range> ranges;
    if (publication_.start == PUBSTART_SITES) return "(sites)";
    if (publication_.start == PUBSTART_FEATURES) {
      for (const SeqFeat* feature : publication_.features) {
        // Ranges of all features are gathered in their order, neither sorted nor merged, so the
        // same range can stand there twice.
        std::ranges::copy(GetBaseRangeForCitation(*entry_.sequence, feature->location),
                          std::back_inserter(ranges));
      }
    } else if (!descr_) {
      return "";
    } else if (descr_->reftype != 0) {
      return "(sites)";
    } else if (run_.location) {
      // Two of them when it runs over the origin of a circular sequence.
      ranges = GetBaseRangeForCitation(*entry_.sequence, run_.location);
      if (ranges.empty()) {
        // If no part gave a range, the outer ends of the shown location are used.
        ranges = {{SeqLocStart(run_.location) + 1, SeqLocStop(run_.location) + 1}};
      }
    } else {
      ranges = {{1, shown_length(*entry_.sequence, nullptr)}};
    }
    std::string text;
    for (const auto& [from, to] : ranges) {
      text += (text.empty() ? "" : "; ") + std::to_string(from) + " to " + std::to_string(to);
    }
    if (text.empty()) return "";  // points have no range
    return (run_.format == FMT_PROTEIN ? "(residues " : "(bases ") + text + ")";
  }

  // Of each feature the first part, unless a longer one has been written.
  std::string embl_ranges() const {
    if (publication_.start == PUBSTART_SITES) return run_.variant_layout ? "(sites)" : "";
    if (publication_.start == PUBSTART_WHOLE) {
      return "1-" + std::to_string(shown_length(*entry_.sequence, nullptr));
    }
    std::string text;
    // Kept from one feature to the next and compared as to - from. After 1-100, which measures 99,
    // a feature whose first part is 201-250 measures 49, and that part is not written. One of
    // equal length is.
    int64_t longest = 0;
    for (const SeqFeat* feature : publication_.features) {
      bool is_first = true;
      for (const auto& [from, to] : GetBaseRangeForCitation(*entry_.sequence, feature->location)) {
        const bool is_short = is_first && to - from < longest;
        if (is_first) longest = std::max(longest, to - from);
        is_first = false;
        if (is_short) continue;
        text += (text.empty() ? "" : ", ") + std::to_string(from) + "-" + std::to_string(to);
      }
    }
    return text;
  }

  // The mark decides how print_remark writes the text: with it tildes are treated as line ends,
  // without it the text goes out as it is.
  struct Remark {
    std::string text;
    bool has_tildes = false;  // that end lines
  };

  // What stands under REMARK, a line for each.
  std::vector<Remark> remarks() const {
    // The order here is the order of printing. Needs a citation, as the last two kinds are read
    // from it.
    std::vector<Remark> remarks;
    const std::string_view comment = descr_ ? view(descr_->comment) : std::string_view();
    if (has_text(comment) && !is_staff_note(comment))
      remarks.push_back({std::string(comment), /*has_tildes=*/true});
    // The remarks of GetKxbbsqComment depend on this statement: without it none of them appear.
    if (std::string statement = GetKxbbsqStatement(entry_.sequence->id); !statement.empty()) {
      remarks.push_back({std::move(statement)});
      GetKxbbsqComment(remarks);
    }
    if (std::string erratum = GetFlatRetract(); !erratum.empty()) remarks.push_back({erratum});
    if (citation_->choice == PUB_SUB) {
      const std::string_view text = view(record_of<CitSub>(citation_)->descr);
      if (has_text(text)) remarks.push_back({std::string(text)});
    }
    return remarks;
  }

  void GetKxbbsqComment(std::vector<Remark>& remarks) const {
    const auto add = [&](std::string text) {
      std::ranges::replace(text, '"', '\'');
      remarks.push_back({std::move(text), /*has_tildes=*/true});
    };
    // Goes through all publications of the entry, not just the one being printed, so what is added
    // does not depend on which reference this is.
    for (const PubStruct& publication : entry_.publications) {
      const Pubdesc* descr = publication.descr.get();
      if (!descr) continue;
      if (has_text(view(descr->name))) {
        add("This sequence comes from " + CheckEndPunctuation(descr->name, '.'));
      }
      if (descr->poly_a) {
        add("Polyadenylate residues occurring in the figure were omitted from the sequence.");
      }
      if (has_text(view(descr->maploc))) {
        add("Map location: " + CheckEndPunctuation(descr->maploc, '.'));
      }
    }
  }

  // Only a journal article marked as retracted in error gives a text. The brackets are printed
  // even if there is no explanation to put in them.
  std::string GetFlatRetract() const {
    if (citation_->choice != PUB_ARTICLE) return "";
    const auto& article = *record_of<CitArt>(citation_);
    if (article.from != CITART_JOURNAL || !article.source) return "";
    const Imprint* imprint = static_cast<const CitJour*>(article.source)->imp;
    const CitRetract* retract = imprint ? imprint->retract : nullptr;
    if (!retract || retract->type != RETRACT_IN_ERROR) return "";
    return "Erratum:[" + std::string(view(retract->exp)) + "]";
  }

  void print_remark() const {
    const std::vector<Remark> shown = remarks();
    // Leaves before the keyword is written, so REMARK never stands alone.
    if (shown.empty()) return;
    begin_lines(run_, "  REMARK", nullptr);
    for (const Remark& remark : shown) {
      // The address tells the first remark from the others, which works only because the loop
      // takes references. New lines go between remarks, so none is left over at the end.
      if (&remark != &shown.front()) NewContLine();
      if (remark.has_tildes) {
        ff_AddStringWithTildes(remark.text.c_str(), get_www());
      } else {
        print_text(remark.text);
      }
    }
    ff_EndPrint();
  }

  Awp& run_;
  const VQEntry& entry_;
  const PubStruct& publication_;
  // Null for a publication without a descriptor.
  const Pubdesc* descr_;
  const PublicationFacts facts_;
  // Points into the publication; null when FlatRefBest found nothing to print.
  const Pub* citation_;
};

}  // namespace

void PrintPubsByNumber(Awp& run, VQEntry& entry) {
  // A negative index becomes a very large number here, so the one comparison below turns away both
  // ends.
  const auto place = static_cast<size_t>(run.paragraph_index);
  if (place >= entry.publications.size()) return;
  const PubStruct& publication = entry.publications[place];
  // A partial report leaves out the references that come from features.
  if (run.mode == MODE_PARTIAL_REPORT && publication.start == PUBSTART_FEATURES) return;
  ReferencePrinter printer(run, entry, publication);
  if (run.format == FMT_GENOME_REPORT) {
    printer.GR_PrintPubs();
  } else if (is_embl_layout(run)) {
    printer.EMBL_PrintPubs();
  } else {
    printer.VQ_PrintPubs();
  }
}

}  // namespace quorl
