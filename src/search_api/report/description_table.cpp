/*
 * Makes the list of matched subjects that stands above the alignments. description_lines walks the
 * chain once, folds neighbouring alignments with the same subject into one entry, and then turns
 * the entries into lines; print_descriptions writes the column titles, the finished lines and what
 * closes the table. Because the lines are a string, they can be made before anything is written.
 * Options, HTML mode and the score column are worked out when a table object is made, so both
 * steps need the same settings for titles and lines to agree. A pattern search gets a title block
 * first and then an untitled table for each occurrence.
 */
#include "search_api/report/description_table.h"

#include <algorithm>
#include <cstdlib>
#include <string>

#include "objects/definition_line.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/sequence.h"
#include "runtime/record.h"
#include "runtime/text/paragraph_printer.h"
#include "runtime/text/text.h"
#include "search_api/report/aligned_letters.h"
#include "search_api/report/alignment_summary.h"
#include "search_api/report/definition_lines.h"
#include "search_api/report/number_format.h"
#include "search_api/report/report_links.h"
#include "search_api/report/report_options.h"
#include "search_api/report/report_text.h"
#include "search_api/report/subject_pruning.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/align_scores.h"
#include "seqaccess/records/bioseq_access.h"

namespace quorl {

namespace {

// Owns copies of its identifiers and texts, because the sequences they come from are held by a
// ReportedSequences that ends with collect.
struct Description {
  Owned<SeqId, SeqIdSetFree> ids;
  std::string title;
  bool has_scores = false;
  double bit_score = 0, evalue = 0;
  int32_t score = 0;
  int32_t number = 0;  // of segments that the statistics combined
  // For links:
  bool is_nucleotide = false;
  bool is_aligned = false;  // further down in the report
  int16_t marks = 0;        // SubjectMark
  std::string segs;
  std::string link_outs;
};

class DescriptionTable {
 public:
  // The score column is what the scores leave free of a line: 80 - 14 = 66, or 80 - 18 = 62 with
  // the segment count. Check boxes move it right by 2 and marks of new sequences by 3, so 66
  // becomes 71 with both.
  explicit DescriptionTable(const DescriptionSettings& settings)
      : settings_(settings),
        options_(with_download_tool(settings.options, settings.db_name)),
        html_(options_ & kHtml),
        score_column_(settings.line_len - (has(kShowSegmentCount) ? 18 : 14) +
                      (has(kCheckBoxes) ? 2 : 0) + (has(kNewSequenceMarks) ? 3 : 0)) {}

  void print_titles(const SeqAlign* aligns, std::FILE* fp) const {
    if (html_ && is_fruit_fly()) {
      fputs(
          "<IMG SRC=\"/QUORL/images/map_mark.gif\" BORDER=0> - please follow this image for the "
          "map location of the sequence<P>\n",
          fp);
    }
    const FileParagraph paragraph(fp, settings_.line_len + 2);
    if (html_) {
      ff_AddString("<PRE>");
      NewContLine();
    }
    // The preformatted block is opened even without titles, since print_descriptions closes it in
    // either case.
    if (has(kNoTitle)) return;
    if (html_ && has(kLinkOut) && RID_glb && settings_.choice != SubjectChoice::kNotInModel &&
        PairwiseSeqAlignHasLinkout(aligns, kLinkStructures)) {
      fputs(related_structures_link().c_str(), fp);
    }
    NewContLine();
    NewContLine();
    TabToColumn(score_column_);
    ff_AddString("Score    E");
    NewContLine();
    ff_AddString("Sequences producing significant alignments:");
    TabToColumn(score_column_);
    ff_AddString(has(kShowSegmentCount) ? "(bits) Value  N" : "(bits) Value");
    NewContLine();
    if (settings_.choice == SubjectChoice::kInModel) {
      ff_AddString("Sequences used in model and found again:");
      NewContLine();
    } else if (settings_.choice == SubjectChoice::kNotInModel) {
      ff_AddString("Sequences not found previously or not previously below threshold:");
      NewContLine();
    }
  }

  // The alignments of a subject must be neighbours in the chain: each is compared with the chosen
  // one before it, so a subject that comes back later gets a second entry.
  std::vector<Description> collect(const SeqAlign* aligns) const {
    std::vector<Description> subjects;
    ReportedSequences sequences;
    const SeqAlign *previous = nullptr, *before = nullptr;
    size_t place = 0;
    int32_t seen = 0;
    for (const SeqAlign& align : each(aligns)) {
      // Counts subjects whether they are chosen or not, hence two pointers: `before` is the last
      // alignment met, `previous` the last one chosen. With a limit of 2 the third subject ends
      // the walk, even if nothing was listed so far.
      seen += !before || !same_subject(before, &align);
      if (settings_.subjects >= 0 && seen > settings_.subjects) break;
      before = &align;
      // There is one mark for each alignment, so the place moves on before an alignment can be
      // skipped. The vector must be at least as long as the part of the chain that is walked.
      const int16_t marks = settings_.marks ? (*settings_.marks)[place++] : int16_t(0);
      if (!is_chosen(marks)) continue;
      int32_t score = 0, number = 1;
      double bit_score = 0, evalue = 0;
      const bool has_scores = GetScoreAndEvalue(&align, &score, &bit_score, &evalue, &number);
      if (previous && same_subject(previous, &align)) {
        Description& subject = subjects.back();
        // The best values are taken one by one and may come from different alignments: scores 50
        // and 70 with e-values 1e-9 and 1e-7 give 70 and 1e-9.
        subject.score = std::max(subject.score, score);
        subject.bit_score = std::max(subject.bit_score, bit_score);
        subject.evalue = std::min(subject.evalue, evalue);
        subject.number = std::min(subject.number, number);
      } else {
        // Tested where a new entry would begin, so the last listed subject still gets the values
        // of its further alignments. A count of -1 equals no size, and 0 stops at the first chosen
        // alignment.
        if (int32_t(subjects.size()) == settings_.count) break;
        Description& subject = subjects.emplace_back();
        describe(&align, sequences, subject);
        subject.has_scores = has_scores;
        subject.score = score;
        subject.bit_score = bit_score;
        subject.evalue = evalue;
        subject.number = number;
        subject.marks = marks;
        // The limit refers to the subjects met, not to the lines: when it is 2 and the first
        // subject was skipped, just one line gets a link to its alignment.
        subject.is_aligned = settings_.aligned < 0 || seen <= settings_.aligned;
        if (html_) subject.segs = subject_ranges(&align);
      }
      previous = &align;
    }
    return subjects;
  }

  // What is new since the last iteration has a mark; the first of them can be linked to.
  std::string line(const Description& subject, bool is_first_new) const {
    const LinkedSubject linked{.ids = subject.ids.get(),
                               .is_nucleotide = subject.is_nucleotide,
                               .options = options_,
                               .segs = subject.segs,
                               .db_list = settings_.db_list,
                               .db_name = settings_.db_name};
    std::string text = html_ ? marks(subject, is_first_new) : "";
    const size_t columns = score_column_;
    if (is_unnamed(subject.ids.get())) {
      // Each branch fills score_column_ + 1 columns, here with the title alone. Cutting and
      // padding come before the HTML form, so that an escaped character still counts as one
      // column.
      text += outside(fit(subject.title, columns + 1));
    } else {
      std::string id = shown_id(subject.ids.get(), has(kShowKx));
      // An identifier of 20 letters in 66 columns leaves 46 for the title: 20 + 1 + 46 = 67. One
      // of 66 or more is cut to 64 and three dots, again 67, and gets no title.
      const size_t room = columns - std::min(id.size(), columns);
      if (room == 0) id = id.substr(0, columns - 2) + "...";
      text += html_ ? link_subject(linked, outside(id)) : id;
      if (room > 0) text += " " + outside(fit(subject.title, room));
    }
    text += " ";
    if (subject.has_scores) text += scores(subject, linked);
    return text + subject.link_outs + "\n";
  }

 private:
  bool has(uint32_t option) const { return options_ & option; }
  bool is_fruit_fly() const { return Qel_StringICmp(settings_.db_name, "fruitfly") == 0; }
  std::string outside(const std::string& text) const { return html_ ? html_text(text) : text; }

  bool is_chosen(int16_t marks) const {
    return settings_.choice == SubjectChoice::kAll ||
           bool(marks & kInModel) == (settings_.choice == SubjectChoice::kInModel);
  }

  void describe(const SeqAlign* align, ReportedSequences& sequences, Description& subject) const {
    const SeqId* id = TxGetSubjectIdFromSeqAlign(align);
    const Bioseq* sequence = sequences.subject(id);
    // A subject whose sequence can't be had keeps its line, under the identifier that the
    // alignment gives.
    if (!sequence) {
      subject.ids.reset(SeqIdDup(id));
      subject.title = "Unknown";
      return;
    }
    const Owned<QuorlDefLine, QuorlDefLineSetFree> lines(
        definition_lines(sequence, GetUseThisKx(align)));
    // The first definition line names the subject where there is one, else the sequence does. The
    // identifiers are copied because the lines are freed at the end of this function.
    subject.ids.reset(SeqIdSetDup(lines ? lines->seqid : sequence->id));
    subject.title = Tx_PrintDefLine(lines.get());
    subject.is_nucleotide = is_nucleotide(sequence->mol);
    if (html_ && has(kLinkOut)) subject.link_outs = addLinkoutForDefline(sequence);
  }

  // A text in exactly so many columns.
  static std::string fit(std::string text, size_t columns) {
    if (text.size() > columns) {
      // The dots take their room from the text: in 10 columns 7 letters stay. Below 3 columns no
      // letter stays, and the resize at the end cuts the dots as well, so that 1 column holds one
      // dot.
      text.resize(std::max<size_t>(columns, 3) - 3);
      text += "...";
    }
    text.resize(columns, ' ');
    return text;
  }

  // The images in front of a line: its state in an iterated search, and the way to a map.
  std::string marks(const Description& subject, bool is_first_new) const {
    // A subject without a kx number gets no image, and with kDownloadTool none does.
    if (!kx_number(subject.ids.get()) || has(kDownloadTool)) return "";
    std::string text;
    if (has(kNewSequenceMarks)) {
      if (is_first_new) text += "<a name = Evalue></a>";
      const char* variable = getenv("WWW_ROOT_PATH");
      // The setting goes before the environment variable. With neither, the image paths start at
      // the root of the server.
      const std::string root = settings_.root_path ? settings_.root_path : variable ? variable : "";
      auto image = [&](const char* name, int width, const char* description) {
        return "<IMG SRC=\"" + root + "/quorl/images/" + name +
               ".gif\" WIDTH=" + std::to_string(width) + " HEIGHT=15 ALT=\"" + description + "\">";
      };
      // A blank image of the same width takes the place of a missing mark, so that the lines stay
      // in column.
      text += "<br>" + (subject.marks & kSeenBefore ? image("bg", 30, " ")
                                                    : image("new", 30, "New sequence mark"));
      text += subject.marks & kCheckedBefore ? image("checked", 15, "Checked mark")
                                             : image("bg", 15, " ");
    }
    return is_fruit_fly() ? text + map_mark() : text;
  }

  std::string scores(const Description& subject, const LinkedSubject& linked) const {
    ScoreTexts texts =
        ScoreAndEvalueToBuffers(subject.bit_score, subject.evalue, kShortExponent | kWholeBits);
    std::string bits = texts.bit_score;
    if (html_ && subject.is_aligned) {
      // One leading blank stays outside the link: " 87" becomes a blank and a linked "87". The
      // flag also serves as the number of letters that substr skips.
      const bool padded = bits[0] == ' ';
      bits = (padded ? " " : "") + ("<a href = #" + subject_anchor(linked)) + ">" +
             bits.substr(padded) + "</a>";
    }
    // Padding keeps the next column in place: "0.0" gets two blanks, while "1e-105" is longer than
    // 5 and stays as it is.
    texts.evalue.resize(std::max<size_t>(texts.evalue.size(), 5), ' ');
    std::string text = " " + bits + "   " + texts.evalue;
    if (has(kShowSegmentCount)) {
      std::string number = std::to_string(subject.number);
      number.resize(std::max<size_t>(number.size(), 2), ' ');
      text += "  " + number;
    }
    return text;
  }

  // Borrowed, so the settings must live as long as the table.
  const DescriptionSettings& settings_;
  // Must stay in front of the next members, whose initial values use it: members are initialised
  // in the order of their declaration.
  const uint32_t options_;
  const bool html_;
  const int16_t score_column_;
};

}  // namespace

std::string description_lines(const SeqAlign* aligns, const DescriptionSettings& settings) {
  const DescriptionTable table(settings);
  const std::vector<Description> subjects = table.collect(aligns);
  // Looked for among the listed entries, not the alignments. Where the settings have no marks,
  // each entry counts as new, and the first line is the one.
  const auto first_new = std::ranges::find_if(
      subjects, [](const Description& subject) { return !(subject.marks & kSeenBefore); });
  std::string text;
  for (auto subject = subjects.begin(); subject != subjects.end(); ++subject) {
    text += table.line(*subject, subject == first_new);
  }
  return text;
}

bool print_descriptions(const std::string& lines, const SeqAlign* aligns, std::FILE* fp,
                        const DescriptionSettings& settings) {
  // A count of 0 means no table rather than an empty one, so neither titles nor a block are
  // opened.
  if (settings.count == 0) {
    fputs("\n\n", fp);
    return false;
  }
  DescriptionTable(settings).print_titles(aligns, fp);
  fwrite(lines.data(), 1, lines.size(), fp);
  // HTML has to close its block even when no line was made; a plain table without lines ends right
  // after its titles.
  if (settings.options & kHtml) {
    fputs("</PRE>\n", fp);
  } else if (!lines.empty()) {
    fputc('\n', fp);
  }
  return !lines.empty();
}

bool PrintDefLinesFromSeqAlign(const SeqAlign* aligns, std::FILE* fp,
                               const DescriptionSettings& settings) {
  if (!fp) return false;
  DescriptionSettings shown = settings;
  // Sends a missing chain down the path of a table that isn't wanted. The caller's settings are
  // const, hence the copy.
  if (!aligns) shown.count = 0;
  return print_descriptions(description_lines(aligns, shown), aligns, fp, shown);
}

bool PrintDefLinesExtra(const ValNode* aligns, const SeqLoc* occurrences, std::FILE* fp,
                        const DescriptionSettings& settings) {
  if (!fp || !aligns || !occurrences) return false;
  const bool html = settings.options & kHtml;
  std::string titles;
  {
    // The paragraph has a block of its own because it must end before `titles` is read.
    const TextParagraph paragraph(titles, settings.line_len + 2);
    const bool has_counts = settings.options & kShowSegmentCount;
    for (const char* title : {"Score     E", has_counts ? "(bits)  Value  N" : "(bits)  Value"}) {
      NewContLine();
      TabToColumn(settings.line_len - 12);
      ff_AddString(title);
    }
  }
  fputs(preformatted(titles, html).c_str(), fp);
  DescriptionSettings untitled = settings;
  untitled.options |= kNoTitle;
  bool listed = false;
  int number = 0;
  // The two lists go in step, and the shorter one ends the loop.
  for (; aligns && occurrences; aligns = aligns->next, occurrences = occurrences->next) {
    // Positions count from 0 inside and from 1 in the report: 11 is shown as 12.
    const std::string title = "\nSignificant matches for pattern occurrence " +
                              std::to_string(++number) + " at position " +
                              std::to_string(SeqLocStart(occurrences) + 1) + "\n\n\n";
    fputs(preformatted(title, html).c_str(), fp);
    listed = PrintDefLinesFromSeqAlign(record_of<SeqAlign>(aligns), fp, untitled);
  }
  return listed;
}

}  // namespace quorl
