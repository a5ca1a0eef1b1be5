/*
 * Writes the head of an alignment: the subject's definition lines and length, a possible warning,
 * the score line, and the line of identities. FormatScoreFromSeqAlign gathers the sequences,
 * letters and counts from an alignment and hands them to FormatScoreFunc, which can also be called
 * with a TxAlignStatInfo filled elsewhere. The pieces are appended in order to one string. Where a
 * TextParagraph is declared, the ff_ calls after it write into that string until it goes out of
 * scope, so direct appends come before or after its life.
 */
#include "search_api/report/score_header.h"

#include <cstdlib>
#include <cstring>
#include <optional>
#include <utility>

#include "objects/alignment.h"
#include "objects/definition_line.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "runtime/text/paragraph_printer.h"
#include "runtime/text/text.h"
#include "search_api/report/definition_lines.h"
#include "search_api/report/number_format.h"
#include "search_api/report/report_links.h"
#include "search_api/report/report_options.h"
#include "seqaccess/records/align_scores.h"
#include "seqaccess/records/bioseq_access.h"

namespace quorl {

namespace {

// The link to a subject, its images and what else a browser shows of its identifiers.
std::string html_label(const TxAlignStatInfo& info, const QuorlDefLine& line, const std::string& id,
                       int32_t representative) {
  constexpr int32_t kLongSubject = 10000;
  LinkedSubject linked{.ids = line.seqid,
                       .is_nucleotide = is_nucleotide(info.bsp->mol),
                       .options = with_download_tool(info.options, info.db_name),
                       .segs = info.segs ? info.segs : "",
                       .db_list = info.db_list,
                       .db_name = info.db_name};
  // The anchor is written even for a subject without a shown identifier, so that links from the
  // score list have somewhere to lead.
  std::string label = "<a name = " + subject_anchor(linked) + "></a>";
  if (!id.empty()) label += link_subject(linked, html_text(id)) + " ";
  // The images are extras that the report must ask for; without kLinkOut the label ends with the
  // identifier.
  if (!(info.options & kLinkOut)) return label;
  label += addLinkoutForBioseq(info.bsp, line.seqid, representative);
  // The extra image is for nucleotide subjects with a record number and more than 10000 letters;
  // one of exactly 10000 gets none.
  if (linked.is_nucleotide && kx_number(line.seqid) && BioseqGetLen(info.bsp) > kLongSubject) {
    label += make_trovel_links(linked, true) +
             "<img border=0 height=16 width=16 src=\"/quorl/images/D.gif\" alt=\"Download subject "
             "sequence spanning the HSP\"></a>";
  }
  return label + " ";
}

void FSFPrintOneDefline(const TxAlignStatInfo& info, const QuorlDefLine& line,
                        int32_t representative, std::string& text) {
  const bool html = info.options & kHtml;
  // An unnamed sequence gets an empty identifier, which leaves out both the identifier and the
  // blank behind it.
  const std::string id = is_unnamed(line.seqid) ? "" : shown_id(line.seqid, info.options & kShowKx);
  if (html) {
    text += html_label(info, line, id, representative);
  } else if (!id.empty()) {
    text += id + " ";
  }
  // Declared only now because the label was appended to the text directly. With the 72 and 12 of
  // FormatScoreFromSeqAlign the paragraph gets a width of 69 and an indent of 12.
  const TextParagraph paragraph(text, info.line_len + info.indent_len - 15, info.indent_len);
  if (line.title) ff_AddOutsideText(line.title, html);
}

// The first definition line starts with ">" and the others with a blank. The first line's number
// represents the subject in the check box and in the image links of the other lines; it is 0 when
// there are no lines or no number, and then there is no box. Without definition lines only the
// length is written.
void add_subject(const TxAlignStatInfo& info, std::string& text) {
  const Owned<QuorlDefLine, QuorlDefLineSetFree> lines(
      definition_lines(info.bsp, ScorePtrUseThisKx(info.sp)));
  const int32_t representative = lines ? kx_number(lines->seqid) : 0;
  for (const QuorlDefLine& line : each(lines.get())) {
    const bool is_first = &line == lines.get();
    if (is_first && representative && (info.options & kHtml) &&
        (info.options & kSequenceCheckBoxes)) {
      text += sequence_check_box(representative);
    }
    text += is_first ? '>' : ' ';
    FSFPrintOneDefline(info, line, representative, text);
  }
  text += "          Length = ";
  add_number(text, BioseqGetLen(info.bsp));
  text += '\n';
}

// The defaults are what an alignment without the score in question shows: a number of 1 prints no
// count after "Expect", and 0 in adjustment or skipped_below prints no method or warning.
struct ScoreValues {
  int32_t score = 0, number = 1;
  double bit_score = 0, evalue = 0;
  bool splice_junction = false;
  int32_t adjustment = 0;  // 1 composition-based statistics, 2 an adjusted matrix
  double skipped_below = 0;
};

// Goes through the chain once and sorts values by name; unknown names are ignored, and if two
// entries fill the same field, the later one stands. "e_value" and "sum_e" share a field. A score
// without a name is the raw score if it is an integer, else the bit score.
ScoreValues read_scores(const Score* scores) {
  ScoreValues values;
  for (const Score& score : each(scores)) {
    const char* name = score.id && score.id->str ? score.id->str : "";
    auto is = [name](const char* wanted) {
      // Comparing the first letter saves most of the full comparisons. Only the name's letter is
      // lowered, so the wanted names must be written in lower case.
      return to_lower(*name) == *wanted && Qel_StringICmp(name, wanted) == 0;
    };
    const bool integer = score.choice == SCORE_INT;
    if (is("score") || (!*name && integer)) {
      values.score = score.value.int_value;
    } else if (is("e_value") || is("sum_e")) {
      values.evalue = score.value.real_value;
    } else if (is("sum_n")) {
      values.number = score.value.int_value;
    } else if (is("bit_score") || !*name) {
      values.bit_score = score.value.real_value;
    } else if (is("splice_junction")) {
      // The presence of this entry is enough; its value is not read.
      values.splice_junction = true;
    } else if (is("comp_adjustment_method")) {
      values.adjustment = score.value.int_value;
    } else if (is("warning")) {
      values.skipped_below = score.value.real_value;
    }
  }
  return values;
}

// Where links to one alignment of a subject that the download tool serves lead.
std::string score_anchors(const TxAlignStatInfo& info, int32_t score) {
  const bool through_tool = with_download_tool(info.options, info.db_name) & kDownloadTool;
  // A nonzero number also proves that there is a pair, which the loop below uses without another
  // check.
  const int32_t number = info.bsp && info.pair ? kx_number(info.bsp->id) : 0;
  if (!(info.options & kHtml) || !through_tool || !number) return "";
  const std::string name = std::to_string(number) + "_" + std::to_string(score);
  std::string ranges;
  // The second anchor adds the ranges of both rows, counted from 1 and with the ends swapped for a
  // reversed row. For record 77 with score 95, a forward master at 0 to 29 and a reversed target
  // at 40 to 99 give "77_95_1_30_100_41", beside the short "77_95".
  for (const AlignedRow* row : {&info.pair->master, &info.pair->target}) {
    int32_t from = row->from + 1, to = row->to + 1;
    if (row->reversed()) std::swap(from, to);
    ranges += "_" + std::to_string(from) + "_" + std::to_string(to);
  }
  return "<a name = " + name + "></a><a name = " + name + ranges + "></a>";
}

void add_score_line(const TxAlignStatInfo& info, const ScoreValues& values, std::string& text) {
  const ScoreTexts texts = ScoreAndEvalueToBuffers(values.bit_score, values.evalue, kShortExponent);
  text += ' ';
  text += score_anchors(info, values.score);
  text += "Score = ";
  text += texts.bit_score;
  text += " bits (";
  add_number(text, values.score);
  text += "), Expect";
  // A score that several alignments share shows their number, as in "Expect(3)", or "Expect(3+)"
  // when there is a splice junction entry.
  if (values.number != 1) {
    text += '(';
    add_number(text, values.number);
    text += values.splice_junction ? "+)" : ")";
  }
  text += " = ";
  text += texts.evalue;
  if (values.adjustment == 1) text += ",   Method: Composition-based stats.";
  if (values.adjustment == 2) text += ",   Method: Compositional matrix adjust.";
  text += '\n';
}

// " Identities = 12/30 (40%)"
void add_share(const char* name, int32_t count, int32_t all, double rounding) {
  std::string text = name;
  text += " = ";
  add_number(text, count);
  text += '/';
  add_number(text, all);
  text += " (";
  add_number(text, int((100.0 * count + rounding) / all));
  text += "%)";
  ff_AddString(text);
}

// Needs a pair and a nonzero length, since the counts are divided by it; FormatScoreFunc checks
// both.
void add_identity_line(const TxAlignStatInfo& info, std::string& text) {
  const TxAlignSum& sum = info.sum;
  const AlignedRow &master = info.pair->master, &target = info.pair->target;
  const TextParagraph paragraph(text, info.line_len + info.indent_len);
  add_share(" Identities", sum.identical, sum.len, 0.5);
  if (info.pair->is_protein) {
    ff_AddChar(',');
    // The positive count does not include identical columns, so they are added here.
    add_share(" Positives", sum.positive + sum.identical, sum.len, 0.5);
  }
  if (sum.gaps > 0) {
    ff_AddChar(',');
    add_share(" Gaps", sum.gaps, sum.len, 0);
  }
  NewContLine();
  // Translated rows show their frames, master first, as in "+1 / -2"; if one row is translated,
  // its frame stands alone. Untranslated nucleotides show strands, and untranslated proteins have
  // no such line.
  if (master.translated() && target.translated()) {
    ff_AddString(" Frame = " + NumToFrame(master.frame) + " / " + NumToFrame(target.frame));
  } else if (master.translated() || target.translated()) {
    ff_AddString(" Frame = " + NumToFrame(master.translated() ? master.frame : target.frame));
  } else if (!info.pair->is_protein) {
    // Only whether the strands agree matters: two minus strands also read "Plus / Plus".
    ff_AddString(master.strand == target.strand ? " Strand = Plus / Plus"
                                                : " Strand = Plus / Minus");
  } else {
    return;
  }
  NewContLine();
}

// All parts of an alignment: the first one's letters, and the counts of all.
struct WholePair {
  AlignedPair first;
  TxAlignSum sum;
};
// Adds up the parts of an alignment. If one part yields no letters, or there are no parts, the
// result is empty rather than a partial count. Frames, strands and ranges shown later are those of
// the first part.
std::optional<WholePair> whole_pair(const SeqAlign* align, ReportedSequences& sequences,
                                    const DisplayMatrix& matrix) {
  const bool is_set = align->segtype == SEGS_DISC;
  const auto* parts = is_set ? static_cast<const SeqAlign*>(align->segs) : align;
  std::optional<WholePair> whole;
  int32_t end = 0;  // of the query's part before
  // Only the parts of a set are followed through next. For a single alignment, next would lead to
  // a different alignment, so the loop ends after one round.
  for (const SeqAlign* part = parts; part; part = is_set ? part->next : nullptr) {
    std::optional<AlignedPair> pair = aligned_letters(part, sequences);
    if (!pair) return std::nullopt;
    const TxAlignSum own = count_columns(*pair, &matrix);
    // Read here because the pair may be moved away below, while the end is still needed for the
    // next part.
    const int32_t from = pair->master.from, to = pair->master.to;
    if (!whole) {
      whole = {std::move(*pair), own};
    } else {
      TxAlignSum& sum = whole->sum;
      sum.identical += own.identical;
      sum.positive += own.positive;
      // Query letters between two parts count as gaps and as columns. If one part ends at 29 and
      // the next begins at 35, the 5 letters 30 to 34 are added to both. This needs parts in
      // ascending query order without overlap.
      sum.gaps += own.gaps + from - end - 1;
      sum.len += own.len + from - end - 1;
    }
    end = to;
  }
  return whole;
}

}  // namespace

void FormatScoreFunc(const TxAlignStatInfo& info, std::string& text) {
  // A follower is a further alignment of a subject whose head has been written, so it starts with
  // its score line.
  if (info.bsp && !info.follower) add_subject(info, text);
  const ScoreValues values = read_scores(info.sp);
  if (values.skipped_below > 0) {
    char warning[96];
    snprintf(warning, sizeof warning, "WARNING: HSPs with e-values below %.2g have been skipped\n",
             values.skipped_below);
    const TextParagraph paragraph(text, info.line_len + info.indent_len);
    ff_AddString(warning);
  }
  add_score_line(info, values, text);
  // Without letters or columns there is nothing to count, and the head ends with the score line.
  if (info.pair && info.sum.len > 0) add_identity_line(info, text);
}

bool FormatScoreFromSeqAlign(const SeqAlign* align, ReportedSequences& sequences, uint32_t options,
                             const DisplayMatrix& matrix, bool follower, std::string& text) {
  constexpr int16_t kWidth = 72, kIndent = 12;
  const SeqId* id = TxGetSubjectIdFromSeqAlign(align);
  Bioseq* subject = id ? sequences.subject(id) : nullptr;
  const auto pair = subject ? whole_pair(align, sequences, matrix) : std::nullopt;
  // Covers a missing identifier, a subject that could not be had, and letters that could not be
  // had. The text is still unchanged at this point, so a caller can go on with the next alignment.
  if (!pair) {
    post_error("report", SEV_ERROR, 0, 0, "Failure to get Bioseq for %s\n",
               seqid_text(id, SEQID_TEXT_FASTA_LONG).c_str());
    return false;
  }
  // The scores come from the alignment itself or, if it has none there, from a search within it.
  // The info only points to the pair, which lives until this call has returned.
  FormatScoreFunc({.options = options,
                   .line_len = kWidth,
                   .indent_len = kIndent,
                   .bsp = subject,
                   .sp = align->score ? align->score : find_score_in_align(align),
                   .pair = &pair->first,
                   .sum = pair->sum,
                   .follower = follower},
                  text);
  return true;
}

// Positive frames get a sign, negative ones bring their own, and 0 has none: "+2", "-1", "0".
std::string NumToFrame(int16_t frame) { return (frame > 0 ? "+" : "") + std::to_string(frame); }

}  // namespace quorl
