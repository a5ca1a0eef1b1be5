/*
 * Turns the text of a location into a list of tokens in one pass from left to right.
 * Qel_gbparselex builds a Lexer, and its read_word chooses a rule by the first character of what
 * is left; a rule adds tokens and moves at_ behind what it has used. A misspelled keyword is
 * reported at once and adds its weight to the error count, but reading goes on, so one pass can
 * give several messages. Token texts are views into the caller's text, which must outlive them.
 */
#include "seqaccess/flat_terms/location_lexer.h"

#include <algorithm>

#include "runtime/text/text.h"

namespace quorl {

namespace {

using Kind = LocationToken::Kind;

size_t count_digits(std::string_view text) {
  return size_t(std::ranges::find_if_not(text, is_digit) - text.begin());
}
size_t count_letters(std::string_view text) {
  return size_t(std::ranges::find_if_not(text, is_letter) - text.begin());
}

// The letters of an accession: "AB", "NC_", "NZ_ABCD". A word that can't begin one counts as a
// single letter, so that its digits don't follow.
size_t accession_prefix(std::string_view text) {
  const size_t letters = count_letters(text);
  if (letters < text.size() && text[letters] == '_') {
    // Two letters must stand before the underscore, and none or four behind it: "NC_0001" gives 3,
    // "NZ_ABCD01" gives 7, "NC_AB1" gives 1.
    if (letters != 2) return 1;
    const size_t more = count_letters(text.substr(3));
    return more == 0 ? 3 : more == 4 ? 7 : 1;
  }
  // One letter, as in "U12345", takes this last way too. The result is at least 1 for text that
  // isn't empty, so read_accession moves on even at a character that is no letter.
  return letters == 2 || letters == 4 ? letters : std::min<size_t>(text.size(), 1);
}

bool is_one_of(char c, std::string_view set) { return set.find(c) != std::string_view::npos; }

// Each message shows the text up to the fault, so a long text full of them isn't read to its end.
constexpr int32_t kEnoughErrors = 1000;

class Lexer {
 public:
  // Without blanks at its end, the text stops right behind the last word, which the length test
  // for "(site" in read_parenthesis relies on.
  Lexer(std::string_view text, bool versions) : versions_(versions), text_(text) {
    while (text_.size() > 1 && is_one_of(text_.back(), " \n\r~")) text_.remove_suffix(1);
  }

  LocationTokens read() {
    while (!rest().empty() && found_.errors < kEnoughErrors) read_word();
    return std::move(found_);
  }

 private:
  std::string_view rest() const { return text_.substr(at_); }
  bool sees(std::string_view word) const { return rest().starts_with(word); }
  // Stops at the end, so at_ never passes text_.size() and substr in rest() can't throw.
  void skip(size_t count) { at_ = std::min(at_ + count, text_.size()); }
  void add(Kind kind, std::string_view text = {}) { found_.tokens.push_back({kind, text}); }
  void take(Kind kind, size_t length) {
    add(kind, rest().substr(0, length));
    skip(length);
  }
  void fault(const char* message, int32_t weight) {
    Qel_gbparse_error(message, std::string(text_.substr(0, at_ + 1)));
    found_.errors += weight;
  }

  void read_word();
  void read_parenthesis();
  void read_string();
  void read_gap_or_group();
  void read_accession();
  void keyword(Kind kind, std::string_view word, const char* misspelled, int32_t weight);
  void skip_semicolon() { skip(sees(";") ? 1 : sees(" ;") ? 2 : 0); }

  const bool versions_;
  std::string_view text_;
  size_t at_ = 0;
  LocationTokens found_;
};

void Lexer::read_word() {
  switch (text_[at_]) {
    case ' ':
    case '\t':
    case '\n':
    case '\r':
    case '~':
      return skip(1);
    case '(':
      return read_parenthesis();
    case ')':
      return take(Kind::right_paren, 1);
    case ',':
    case ';':
      return take(Kind::comma, 1);
    case '-':
      return take(Kind::range, 1);
    case '.':
      return sees("..") ? take(Kind::range, 2) : take(Kind::dot, 1);
    case '<':
      return take(Kind::less, 1);
    case '>':
      return take(Kind::greater, 1);
    case '^':
      return take(Kind::caret, 1);
    case '"':
      return read_string();
    case 'b':
      // The word leaves no token: "bases 1 to 100" reads like "1..100".
      return sees("bases") ? skip(5) : read_accession();
    case 'c':
      return keyword(Kind::complement, "complement", "\"complement\" misspelled", 10);
    case 'g':
      return read_gap_or_group();
    case 'j':
      return keyword(Kind::join, "join", "\"join\" misspelled", 10);
    case 'o':
      if (sees("one-of")) return take(Kind::one_of, 6);
      return sees("order")
                 ? take(Kind::order, 5)
                 : keyword(Kind::unknown, "order", "\"order\" or \"one-of\" misspelled", 1);
    case 'r':
      // Its last letter is not looked at.
      if (sees("replac")) return take(Kind::replace, 7);
      return keyword(Kind::replace, "replace", "\"replace\" misspelled", 1);
    case 's':
      if (!sees("site")) return read_accession();
      add(Kind::sites);
      skip(sees("sites") ? 5 : 4);
      return skip_semicolon();
    case 't':
      return sees("to") ? take(Kind::range, 2) : read_accession();
    default:
      return is_digit(text_[at_]) ? take(Kind::number, count_digits(rest())) : read_accession();
  }
}

void Lexer::keyword(Kind kind, std::string_view word, const char* misspelled, int32_t weight) {
  if (sees(word)) return take(kind, word.size());
  fault(misspelled, weight);
  add(kind);
  // Goes on at the next parenthesis: "jion(1..5)" gives the join token and then "(". With none
  // left, the rest of the text is dropped.
  at_ = std::min(text_.find('(', at_), text_.size());
}

// Citations name places as "(bases 1 to 100)" and "(sites)".
void Lexer::read_parenthesis() {
  // The join added here makes "(bases 1 to 5; 8 to 10)" the same tokens as "join(1..5,8..10)".
  if (sees("(base")) {
    add(Kind::join);
    add(Kind::left_paren);
    return skip(sees("(bases") ? 6 : 5);
  }
  if (!sees("(site")) return take(Kind::left_paren, 1);
  if (rest().size() == 5) return take(Kind::unknown, 5);
  // Here "(sites)" is one token without parentheses; with places behind it, as in "(sites; 1 to
  // 5)", it becomes sites and a join.
  if (rest().size() > 6 && rest()[6] == ')') return take(Kind::sites, 7);
  add(Kind::sites);
  add(Kind::join);
  add(Kind::left_paren);
  skip(6);
  skip_semicolon();
}

void Lexer::read_string() {
  const size_t end = text_.find('"', at_ + 1);
  if (end == std::string_view::npos) {
    fault("unterminated string", 1);
    add(Kind::string);
    // Only the quote is passed; what follows is read as ordinary words.
    return skip(1);
  }
  take(Kind::string, end + 1 - at_);
  skip(1);
}

void Lexer::read_gap_or_group() {
  const std::string_view behind = rest().substr(std::min<size_t>(rest().size(), 3));
  const bool is_word = behind.empty() || is_one_of(behind[0], "( \t");
  if (!sees("gap") || !is_word) {
    return keyword(Kind::group, "group", "\"group\" misspelled", 1);
  }
  // "gap(unk100)" becomes unknown_gap, a left parenthesis that covers "(unk", and the number 100,
  // so the parser meets the same order of tokens as for "gap(100)".
  const std::string_view mark = behind.substr(0, 4);
  if (std::ranges::equal(mark, std::string_view("(unk"), {}, to_lower)) {
    take(Kind::unknown_gap, 3);
    return take(Kind::left_paren, 4);
  }
  take(Kind::gap, 3);
}

void Lexer::read_accession() {
  const bool is_kx = sees("kx|");
  size_t length = is_kx ? 3 : accession_prefix(rest());
  length += count_digits(rest().substr(length));
  // With versions, "AB123456.1:" is taken as 2 letters, 6 digits and 2 more for ".1". Without them
  // the dot stays, and the missing colon is a fault.
  if (versions_ && !is_kx && length < rest().size() && rest()[length] == '.') {
    length += 1 + count_digits(rest().substr(length + 1));
  }
  const bool ends_well = is_kx || (length < rest().size() && rest()[length] == ':');
  // Comes before take, because the message shows the text up to at_.
  if (!ends_well) fault("ACCESSION missing \":\"", 10);
  take(Kind::accession, length);
  if (ends_well) skip(1);
}

std::string_view context_text(const LocationToken& token) {
  switch (token.kind) {
    case Kind::join:
      return "join";
    case Kind::complement:
      return "complement";
    case Kind::left_paren:
      return "(";
    case Kind::right_paren:
      return ")";
    case Kind::caret:
      return "^";
    case Kind::range:
      return "..";
    case Kind::greater:
      return ">";
    case Kind::less:
      return "<";
    case Kind::comma:
      return ",";
    case Kind::order:
      return "order";
    case Kind::dot:
      return ".";
    case Kind::group:
      return "group";
    case Kind::one_of:
    case Kind::one_of_number:
      return "one-of";
    case Kind::replace:
      return "replace";
    case Kind::accession:
    case Kind::number:
    case Kind::string:
      return token.text;
    default:
      return {};
  }
}

}  // namespace

LocationTokens Qel_gbparselex(std::string_view text, bool versions) {
  return Lexer(text, versions).read();
}

// `last` may equal the number of tokens, as it does when the parser stands at the end; then all
// are shown.
std::string Qel_gbparse_point(const std::vector<LocationToken>& tokens, size_t last) {
  std::string context;
  for (size_t i = 0; i < tokens.size() && i <= last; ++i) {
    context += context_text(tokens[i]);
    context += ' ';
  }
  return context;
}

}  // namespace quorl
