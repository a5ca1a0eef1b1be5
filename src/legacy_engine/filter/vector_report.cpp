/*
 * Turns the intervals that a vector screen found into text on a stream: part of a web page with a
 * coloured bar and linked positions, a plain list with tabs, and the line that heads such a list.
 * The printers look up the location of a kind by its VectorMatch and skip a kind whose location is
 * null. Locations count from zero and printed positions from one, while the bar takes positions
 * scaled to 600 units. Nothing is kept between calls.
 */
#include "legacy_engine/filter/vector_report.h"

#include <algorithm>
#include <array>
#include <string_view>

#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/bioseq_access.h"
#include "seqdb/reader.h"

namespace quorl {

namespace {

constexpr std::array kMatches = {kStrongMatch, kModerateMatch, kWeakMatch, kSuspectOrigin};
// Indexed by VectorMatch, so the rows must stand in the order of that enum. The short label also
// serves as the anchor in the page that the overview links to.
constexpr std::array<VectorLabels, 4> kLabels = {{
    {"Strong", "Strong match", "FF0000"},
    {"Moderate", "Moderate match", "FF00FF"},
    {"Weak", "Weak match", "00FF00"},
    {"Suspect", "Suspect origin", "FFFF00"},
}};

constexpr int64_t kBarLength = 600;
constexpr size_t kLongestName = 254;

// Values up to 3843 fit; larger ones wrap around. The bar's end, 600, is 9 * 62 + 42 and gives
// "9g", which is why the whole bar is written as "009g".
std::string two_digits(int32_t value) {
  constexpr std::string_view kDigits =
      "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
  return {kDigits[size_t(value) / 62 % 62], kDigits[size_t(value) % 62]};
}

// A picture of the bar's server, up to its parameters.
std::string picture(const char* server, const char* parameters) {
  return std::string("<IMG hspace=1 SRC=") + server + "/gorf/gun2.cgi?0M(" + parameters + ")";
}

std::string legend(const char* server, VectorMatch match) {
  return picture(server, "000M") + ZELPHGetLabels(match).colour + "(000M)>";
}

// The first word of a title, or what it has in double quotes.
std::string first_word(std::string_view title) {
  // A title of nothing but blanks gives npos here, so the minimum with the size empties it instead
  // of cutting past its end.
  title.remove_prefix(std::min(title.find_first_not_of(" \t\r\n"), title.size()));
  const bool is_quoted = title.starts_with('"');
  if (is_quoted) title.remove_prefix(1);
  // Without a closing quote or a blank the rest of the title is taken, up to kLongestName
  // characters.
  return std::string(title.substr(0, title.find_first_of(is_quoted ? "\"" : " \t")))
      .substr(0, kLongestName);
}

std::string titles_of(const char* database) {
  std::string titles;
  // Without a database the reader stays null, no title is collected and the result is "unknown".
  const OwnedReadDB reader(database ? readdb_new(database, false) : nullptr);
  for (const ReadDBFILE& volume : each(reader.get())) {
    const char* title = readdb_get_title(&volume);
    if (title) titles += (titles.empty() ? "" : "; ") + std::string(title);
  }
  return titles.empty() ? "unknown" : titles;
}

}  // namespace

const VectorLabels& ZELPHGetLabels(VectorMatch match) { return kLabels[match]; }

std::string Print62Notation(const SeqLoc* location, int32_t query_length) {
  std::string text;
  for (const SeqLoc& part : parts_of(location)) {
    // One is added to the stop so that each pair is half open and touching intervals meet on the
    // bar. For a query of 1200 bases the interval 0 to 599 becomes 0 and 300, written "004q".
    for (const int32_t position : {SeqLocStart(&part), SeqLocStop(&part) + 1}) {
      // The product is made in 64 bits, as a long query times 600 would overflow 32. The length
      // must not be zero.
      text += two_digits(static_cast<int32_t>(position * kBarLength / query_length));
    }
  }
  return text;
}

bool ZELPHPrintOverviewFromSeqLocs(const VectorMatches& matches, int32_t query_length,
                                   const char* server, std::FILE* stream) {
  if (!stream || query_length < 1) return false;
  // No match is a success that prints nothing, unlike a missing stream or length.
  if (std::ranges::none_of(matches, [](const auto& match) { return bool(match); })) return true;
  std::fprintf(stream,
               "<B>Distribution of Vector Matches on the Query Sequence</B>\n\n"
               "<IMG hspace=1 SRC=%s/sutils/tunf.cgi?450x12-1(1)150(%d)300(%d)450(%d)600(%d)\n>\n",
               server, query_length / 4, query_length / 2,
               static_cast<int32_t>(int64_t{3} * query_length / 4), query_length);
  std::string bar = picture(server, "009g");
  for (const VectorMatch match : {kWeakMatch, kModerateMatch, kStrongMatch, kSuspectOrigin}) {
    if (!matches[match]) continue;
    bar += ZELPHGetLabels(match).colour;
    bar += "(" + Print62Notation(matches[match].get(), query_length) + ")";
  }
  std::fprintf(stream,
               "%s>\n   <B>Match to Vector: </B>%s <B>Strong </B>  %s <B>Moderate </B>  "
               "%s <B>Weak </B>\n   <B>Segment of suspect origin: </B>%s\n\n"
               "<B>Segments matching vector: </B>\n",
               bar.c_str(), legend(server, kStrongMatch).c_str(),
               legend(server, kModerateMatch).c_str(), legend(server, kWeakMatch).c_str(),
               legend(server, kSuspectOrigin).c_str());
  for (const VectorMatch match : kMatches) {
    if (!matches[match]) continue;
    const VectorLabels& labels = ZELPHGetLabels(match);
    const std::string link = std::string(labels.long_label) + "</A>:";
    // The padding to 19 columns fits the longest label with its closing tag, so that the positions
    // line up.
    std::fprintf(stream, "<A HREF=\"%s/Velnar/Velnar_docs.html#%s\" TARGET=\"VelnarInfo\">%-19s",
                 server, labels.short_label, link.c_str());
    const char* separator = "";
    for (const SeqLoc& part : parts_of(matches[match].get())) {
      std::fprintf(stream, "%s %d-%d", separator, SeqLocStart(&part) + 1, SeqLocStop(&part) + 1);
      separator = ",";
    }
    std::fputc('\n', stream);
  }
  std::fputc('\n', stream);
  return true;
}

bool ZELPHPrintListFromSeqLocs(const VectorMatches& matches, std::FILE* stream) {
  if (!stream) return false;
  for (const VectorMatch match : kMatches) {
    if (!matches[match]) continue;
    std::fprintf(stream, "%s\n", ZELPHGetLabels(match).long_label);
    for (const SeqLoc& part : parts_of(matches[match].get())) {
      std::fprintf(stream, "%d\t%d\n", SeqLocStart(&part) + 1, SeqLocStop(&part) + 1);
    }
  }
  return true;
}

bool ZELPHPrintListIdLine(const Bioseq* sequence, const char* screen, const char* database,
                          std::FILE* stream) {
  if (!stream) return false;
  const char* title = BioseqGetTitle(sequence);
  // A missing title becomes an empty name, which is printed as "Id_unknown".
  const std::string name = first_word(title ? title : "");
  std::fprintf(stream, ">Vector %s Screen: %s Database: %s\n",
               name.empty() ? "Id_unknown" : name.c_str(), screen ? screen : "unknown",
               titles_of(database).c_str());
  return true;
}

}  // namespace quorl
