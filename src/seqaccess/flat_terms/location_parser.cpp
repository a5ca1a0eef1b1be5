/*
 * Builds a SeqLoc from location text by recursive descent over the lexer's tokens. Qel_gbparseint
 * runs the lexer, gives up if that counts errors, and otherwise lets a Parser read: the first
 * token decides the rule, Qel_gbloc handles nested locations, and Qel_gbint points and intervals.
 * The rules share the token index, the count of open parentheses and the caller's LocationReading,
 * where errors add up; if there are any, the location is dropped at the end. Positions change from
 * one-based text to zero-based values on the way. The error handler and the range function are
 * kept per thread.
 */
#include "seqaccess/flat_terms/location_parser.h"

#include <charconv>
#include <cstdio>
#include <optional>
#include <utility>
#include <vector>

#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "runtime/errors/error_post.h"
#include "runtime/lists/value_node.h"
#include "runtime/record.h"
#include "runtime/text/text_edit.h"
#include "seqaccess/flat_terms/location_lexer.h"
#include "seqaccess/locations/location_parts.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

using Kind = LocationToken::Kind;
using OwnedLocation = Owned<SeqLoc, SeqLocFree>;

thread_local LocationErrorHandler own_error_handler = nullptr;
// Without a length function no position is checked against the end of its sequence.
thread_local LocationRange own_range;

constexpr int kMaxDepth = 100;  // far more than any record has

// Both are zero-based: "(5.8)" gives a = 7 and b = 4.
IntFuzz* new_range(int32_t smallest, int32_t largest) {
  IntFuzz* fuzz = IntFuzzNew();
  fuzz->choice = FUZZ_RANGE;
  fuzz->a = largest;
  fuzz->b = smallest;
  return fuzz;
}

// "one-of(5,8)..100" is an interval with an uncertain start, "one-of(1..5,8..10)" a choice of
// locations. What follows the parenthesis tells which.
void Qel_find_one_of_num(std::vector<LocationToken>* tokens) {
  // Going backwards, this tells of the nearest right parenthesis behind the current word. In
  // "one-of(5,8)..100" a range follows it, so the keyword changes; in "one-of(1..5,8..10)" nothing
  // follows and it stays.
  bool range_follows = false;  // the next right parenthesis
  for (size_t i = tokens->size(); i-- > 0;) {
    LocationToken& token = (*tokens)[i];
    if (token.kind == Kind::right_paren) {
      range_follows = i + 1 < tokens->size() && (*tokens)[i + 1].kind == Kind::range;
    }
    // Behind "..", as in "1..one-of(5,8)", the word stays one_of; Qel_gbload_number takes both
    // kinds.
    const bool may_begin =
        i == 0 || (*tokens)[i - 1].kind == Kind::comma || (*tokens)[i - 1].kind == Kind::left_paren;
    if (token.kind == Kind::one_of && may_begin && range_follows) token.kind = Kind::one_of_number;
  }
}

// An end of an interval.
struct End {
  int32_t position = 0;
  Owned<IntFuzz, IntFuzzFree> fuzz;
};

// Each rule begins at the current word and leaves it behind what it has read. It tells of an error
// where it finds one, so that a bad text gives all its messages.
class Parser {
 public:
  Parser(std::vector<LocationToken> tokens, const SeqId* id, AccessionVersion version,
         LocationReading* reading)
      : tokens_(std::move(tokens)), id_(id), version_(version), reading_(*reading) {
    // Must come before any rule runs, since Qel_gbloc sends one_of to list and one_of_number to
    // Qel_gbint.
    Qel_find_one_of_num(&tokens_);
  }

  OwnedLocation read();

 private:
  bool at_end() const { return at_ == tokens_.size(); }
  Kind kind() const { return at_end() ? Kind::unknown : tokens_[at_].kind; }
  bool sees(Kind kind) const { return !at_end() && tokens_[at_].kind == kind; }
  bool sees_number() const {
    return sees(Kind::left_paren) || sees(Kind::number) || sees(Kind::one_of_number);
  }
  void next() { at_ += !at_end(); }
  bool take(Kind kind) {
    const bool found = sees(kind);
    if (found) next();
    return found;
  }
  void post(const char* message) const {
    Qel_gbparse_error(message, Qel_gbparse_point(tokens_, at_));
  }
  void fault(const char* message) {
    post(message);
    ++reading_.errors;
    reading_.keep_raw = true;
  }

  OwnedLocation Qel_gbloc(int depth);
  OwnedLocation complement(int depth);
  OwnedLocation list(int depth);
  bool open_parenthesis(const char* message_at_end);
  OwnedLocation Qel_gbgap();
  OwnedLocation Qel_gbreplace();
  OwnedLocation Qel_gbint();
  SeqId* accession_id();
  OwnedLocation between(const SeqId* id, End from);
  void Qel_gbload_number(End* end, bool is_from);
  void uncertain_number(End* end, bool is_from);
  void alternative_numbers(End* end);
  bool take_position(int32_t* position);
  void Qel_gbcheck_range(int32_t position, const SeqId* id);
  void Qel_gbparse_better_be_done();

  std::vector<LocationToken> tokens_;
  size_t at_ = 0;
  int parentheses_ = 0;  // that are open
  const SeqId* const id_;
  const AccessionVersion version_;
  LocationReading& reading_;
};

OwnedLocation Parser::read() {
  while (take(Kind::sites)) {
    reading_.sites = true;
    // "sites" by itself gives null without an error, so a caller can't take null alone for
    // failure.
    if (at_end()) return nullptr;
  }
  OwnedLocation found;
  switch (kind()) {
    case Kind::join:
    case Kind::complement:
    case Kind::order:
    case Kind::group:
    case Kind::one_of:
    case Kind::left_paren:
    case Kind::caret:
    case Kind::accession:
    case Kind::greater:
    case Kind::less:
    case Kind::number:
    case Kind::one_of_number:
      found = Qel_gbloc(0);
      Qel_gbparse_better_be_done();
      break;
    // No check for leftover words here: Qel_gbreplace stops at the comma and leaves the new bases
    // unread.
    case Kind::replace:
      found = Qel_gbreplace();
      break;
    case Kind::string:
      fault("string in loc");
      [[fallthrough]];
    default:
      fault("illegal initial token");
      break;
  }
  if (reading_.errors > 0) return nullptr;
  return found;
}

// Right parentheses left over are still counted: "1..5)" brings parentheses_ to -1, which is
// reported as mismatched.
void Parser::Qel_gbparse_better_be_done() {
  if (at_end()) {
    if (parentheses_ != 0) fault("text after last legal right parenthesis");
    return;
  }
  while (take(Kind::right_paren)) --parentheses_;
  if (at_end() && parentheses_ != 0) {
    char message[48];
    snprintf(message, sizeof message, "mismatched parentheses (%d)", parentheses_);
    fault(message);
  }
  if (parentheses_ != 0) fault("text after last legal right parenthesis");
  if (!at_end()) fault("text after end");
}

// ---- Locations

OwnedLocation Parser::Qel_gbloc(int depth) {
  // Lists and complements pass depth + 1 down, so this bounds the recursion and with it the stack
  // used.
  if (depth == kMaxDepth) {
    fault("too many nested parentheses");
    return nullptr;
  }
  while (take(Kind::sites)) {
    reading_.sites = true;
    if (at_end()) return nullptr;
  }
  switch (kind()) {
    case Kind::join:
    case Kind::order:
    case Kind::group:
    case Kind::one_of:
      return list(depth);
    case Kind::complement:
      return complement(depth);
    // A parenthesis here opens an uncertain number such as "(5.8)", not a group of locations.
    case Kind::left_paren:
    case Kind::caret:
    case Kind::accession:
    case Kind::greater:
    case Kind::less:
    case Kind::number:
    case Kind::one_of_number:
      return Qel_gbint();
    case Kind::gap:
    case Kind::unknown_gap:
      return Qel_gbgap();
    case Kind::replace:
      fault("illegal replace");
      return nullptr;
    case Kind::string:
      fault("string in loc");
      return nullptr;
    default:
      fault("illegal initial loc token");
      return nullptr;
  }
}

// Behind a keyword; true when a location may follow.
bool Parser::open_parenthesis(const char* message_at_end) {
  next();
  if (!take(Kind::left_paren)) {
    fault(at_end() ? message_at_end : "Missing '('");
    return false;
  }
  ++parentheses_;
  const bool empty = at_end() || sees(Kind::right_paren);
  if (empty) fault(at_end() ? "illegal null contents" : "Premature ')'");
  return !empty;
}

OwnedLocation Parser::complement(int depth) {
  if (!open_parenthesis("unexpected end of usable tokens")) return nullptr;
  OwnedLocation inner = Qel_gbloc(depth + 1);
  // Works on the finished inner location, so in "join(complement(1..5),8..10)" just the first part
  // is turned round.
  SeqLocRevCmp(inner.get());
  if (take(Kind::right_paren)) {
    --parentheses_;
  } else {
    fault("Missing ')'");
  }
  return inner;
}

OwnedLocation Parser::list(int depth) {
  const Kind keyword = kind();
  // A group is built just like a join, so only the raw text tells them apart.
  if (keyword == Kind::group) reading_.keep_raw = true;
  if (!open_parenthesis("unexpected end of interval tokens")) return nullptr;

  ListBuilder<SeqLocSetFree> parts;
  while (true) {
    parts.append(Qel_gbloc(depth + 1).release());
    if (at_end()) {
      fault("unexpected end of usable tokens");
      break;
    }
    if (take(Kind::right_paren)) {
      --parentheses_;
      break;
    }
    if (!take(Kind::comma)) {
      fault("Illegal token after interval");
      break;
    }
    // "order(1..5,8..10)" becomes interval, null, interval; the nulls between the parts set it
    // apart from a join.
    if (keyword == Kind::order) parts.add(SEQLOC_NULL, nullptr);
    if (sees(Kind::right_paren)) {
      while (take(Kind::right_paren)) --parentheses_;
      fault(at_end() ? "unexpected end of usable tokens" : "Missing ')'");
      break;
    }
    if (reading_.errors > 0) break;
    if (at_end()) {
      fault("unexpected end of usable tokens");
      break;
    }
  }
  // The new node takes over the list. Alternatives of "one-of" become SEQLOC_EQUIV, other lists a
  // mix.
  return OwnedLocation(ValNodeAddPointer(
      nullptr, keyword == Kind::one_of ? SEQLOC_EQUIV : SEQLOC_MIX, parts.release()));
}

// "gap(100)", "gap(unk100)" or "gap()". What is none leaves its words to the list around it.
OwnedLocation Parser::Qel_gbgap() {
  const size_t start = at_;
  const bool unknown = sees(Kind::unknown_gap);
  next();
  if (take(Kind::left_paren)) {
    if (take(Kind::right_paren))
      return OwnedLocation(ValNodeAddPointer(nullptr, SEQLOC_NULL, nullptr));
    // Stays -1 without a number, and also when the number overflows, since from_chars then leaves
    // it alone; neither is a gap.
    int32_t length = -1;
    if (sees(Kind::number)) {
      const std::string_view digits = tokens_[at_].text;
      std::from_chars(digits.data(), digits.data() + digits.size(), length);
      next();
    }
    if (length >= 0 && take(Kind::right_paren))
      return OwnedLocation(GapToSeqLocEx(length, unknown));
  }
  // Back to the gap word without counting an error; the caller finds it where it expects a comma
  // or parenthesis and reports it.
  at_ = start;
  return nullptr;
}

// "replace(100..200,"atc")": the new bases have no place in a location.
OwnedLocation Parser::Qel_gbreplace() {
  reading_.keep_raw = true;
  next();
  // Not added to parentheses_, which read doesn't check for a replace.
  if (!take(Kind::left_paren)) {
    fault("Missing '('");
    return nullptr;
  }
  if (at_end()) {
    fault("unexpected end of interval tokens");
    return nullptr;
  }
  OwnedLocation replaced = Qel_gbloc(1);
  if (!sees(Kind::comma)) {
    fault(at_end() ? "unexpected end of interval tokens"
                   : "Missing comma after first location in replace");
  }
  return replaced;
}

// ---- Intervals and points

// A kx number, or an accession of the same kind as the caller's identifier.
SeqId* Parser::accession_id() {
  std::string_view text = tokens_[at_].text;
  if (text.starts_with("kx|")) return SeqIdParse(std::string(text).c_str());
  TextSeqId* accession = TextSeqIdNew();
  // Splits "AB123456.1" into accession "AB123456" and version 1. Otherwise the token's text is
  // used whole. A missing version is reported but isn't counted as an error.
  if (version_ == AccessionVersion::separate) {
    const size_t dot = text.find('.');
    if (dot == std::string_view::npos) {
      post("Missing accession's version");
    } else {
      const std::string_view digits = text.substr(dot + 1);
      std::from_chars(digits.data(), digits.data() + digits.size(), accession->version);
      text = text.substr(0, dot);
    }
  }
  accession->accession = StrDupPtr(text.data(), text.data() + text.size());
  // Without an identifier, or with one of another kind, the result is SEQID_MARDECK.
  const uint8_t choice = id_ ? id_->choice : 0;
  const bool is_nucleotide_database =
      choice == SEQID_MARDECK || choice == SEQID_EMBL || choice == SEQID_DDBJ;
  return ValNodeAddPointer(nullptr, is_nucleotide_database ? choice : uint8_t{SEQID_MARDECK},
                           accession);
}

// Takes over `fuzz`, which is null for an exact point, and duplicates `id`, since the one from
// Qel_gbint's accession dies with that call.
OwnedLocation new_point(int32_t position, const SeqId* id, IntFuzz* fuzz) {
  SeqPnt* point = SeqPntNew();
  point->point = position;
  point->id = SeqIdDup(id);
  point->fuzz = fuzz;
  return OwnedLocation(ValNodeAddPointer(nullptr, SEQLOC_PNT, point));
}

// Reads an optional accession, an optional "<", the first number and then, by the next word, a
// point, a site or an interval. "<12..78" becomes from 11 with LIM_LT and to 77.
OwnedLocation Parser::Qel_gbint() {
  Owned<SeqId, SeqIdFree> other;
  if (sees(Kind::accession)) {
    other.reset(accession_id());
    next();
    if (at_end()) {
      fault("Nothing after accession");
      return nullptr;
    }
  }
  const SeqId* id = other ? other.get() : id_;
  End from, to;
  if (take(Kind::less)) {
    from.fuzz.reset(new_limit(LIM_LT));
    if (at_end()) {
      fault("Nothing after '<'");
      return nullptr;
    }
  }
  // Compared below, so that only errors found in this interval end it.
  const int32_t errors = reading_.errors;
  if (!sees_number() && !sees(Kind::greater)) {
    if (sees(Kind::caret)) {
      fault("caret (^) before number");
    } else if (sees(Kind::accession) || sees(Kind::less)) {
      if (id) fault(sees(Kind::less) ? "duplicate '<'" : "duplicate accessions");
    } else {
      fault("No number when expected");
    }
    return nullptr;
  }
  Qel_gbload_number(&from, true);
  Qel_gbcheck_range(from.position, id);
  if (reading_.errors > errors) return nullptr;

  if (at_end() || sees(Kind::right_paren) || sees(Kind::comma)) {
    return new_point(from.position, id, from.fuzz.release());
  }
  if (sees(Kind::caret)) return between(id, std::move(from));
  // The ".." may be left out between two numbers: "5 8" reads like "5..8".
  if (take(Kind::range)) {
    if (at_end()) {
      fault("unexpected end of usable tokens");
    } else if (sees(Kind::right_paren) && from.fuzz) {
      fault("'^' then '>'");
    }
  } else if (!sees_number()) {
    fault(sees(Kind::greater) || sees(Kind::less) ? "Missing '..'" : "problem with 2nd number");
  }
  if (reading_.errors > errors) return nullptr;
  Qel_gbload_number(&to, false);
  Qel_gbcheck_range(to.position, id);
  if (reading_.errors > errors) return nullptr;
  // "5..5" becomes a point, but "<5..5" stays an interval, where each end has its own fuzz.
  if (from.position == to.position && !from.fuzz && !to.fuzz) {
    return new_point(from.position, id, nullptr);
  }
  SeqInt* interval = SeqIntNew();
  interval->from = from.position;
  interval->to = to.position;
  interval->id = SeqIdDup(id);
  interval->if_from = from.fuzz.release();
  interval->if_to = to.fuzz.release();
  return OwnedLocation(ValNodeAddPointer(nullptr, SEQLOC_INT, interval));
}

// "5^6" is the place between two bases, "5^8" one of those between several.
OwnedLocation Parser::between(const SeqId* id, End from) {
  if (from.fuzz) {
    fault("'<' then '^'");
    return nullptr;
  }
  next();
  if (at_end() || sees(Kind::right_paren)) {
    fault(at_end() ? "unexpected end of usable tokens" : "'^' then '>'");
    return nullptr;
  }
  const int32_t errors = reading_.errors;
  End to;
  Qel_gbload_number(&to, false);
  Qel_gbcheck_range(to.position, id);
  if (reading_.errors > errors) return nullptr;
  // "5^6" has from 4 and to 5, so it is a point at 5 with LIM_TL; "5^8" is a point at 4 with the
  // range 4 to 7.
  if (to.position - 1 == from.position) return new_point(to.position, id, new_limit(LIM_TL));
  return new_point(from.position, id, new_range(from.position, to.position));
}

// ---- Numbers

// The current word, less one; false when it is no number.
bool Parser::take_position(int32_t* position) {
  if (!sees(Kind::number)) return false;
  const std::string_view digits = tokens_[at_].text;
  // from_chars leaves this untouched on overflow, so the test below catches that as well as "0".
  int32_t number = 0;
  std::from_chars(digits.data(), digits.data() + digits.size(), number);
  if (number < 1) fault("range error");  // none, or more than a position can be
  *position = number - 1;
  next();
  // Also true after a range error, as the word was a number and is passed; callers go by the error
  // count.
  return true;
}

void Parser::Qel_gbcheck_range(int32_t position, const SeqId* id) {
  const int32_t length = own_range.length ? own_range.length(own_range.data, id) : 0;
  // A length below 1 counts as unknown. On 100 residues "100" is position 99 and passes, "101" is
  // 100 and doesn't.
  if (length >= 1 && position >= length) fault("range error");
}

// Fills in one end from the current words; ">202" gives 201 with LIM_GT. `is_from` matters only to
// an uncertain number.
void Parser::Qel_gbload_number(End* end, bool is_from) {
  bool found = false;
  switch (kind()) {
    case Kind::number:
      found = take_position(&end->position);
      break;
    case Kind::less:
    case Kind::greater:
      end->fuzz.reset(new_limit(sees(Kind::less) ? LIM_LT : LIM_GT));
      next();
      found = take_position(&end->position);
      break;
    case Kind::caret:
      fault("duplicate carets");
      next();
      if (at_end()) fault("unexpected end of interval tokens");
      found = take_position(&end->position);
      fault("Incorrect uncertainty");
      if (at_end() && !found) return;
      break;
    case Kind::left_paren:
      return uncertain_number(end, is_from);
    case Kind::one_of:
    case Kind::one_of_number:
      break;
    default:
      next();
      found = take_position(&end->position);
      break;
  }
  if (found) return;
  reading_.keep_raw = true;
  if (at_end()) {
    fault("unexpected end of interval tokens");
  } else if (sees(Kind::one_of) || sees(Kind::one_of_number)) {
    alternative_numbers(end);
  } else {
    fault("Number not found when expected");
  }
}

// "(5.8)"
void Parser::uncertain_number(End* end, bool is_from) {
  next();
  int32_t smallest = 0, largest = 0;
  const bool complete = take_position(&smallest) && take(Kind::dot) && take_position(&largest) &&
                        take(Kind::right_paren);
  if (!complete) fault("Incorrect uncertainty");
  // The wider choice at both ends: "(5.8)..(10.12)" runs from 4 to 11.
  end->position = is_from ? smallest : largest;
  end->fuzz.reset(new_range(smallest, largest));
}

// "one-of(5,8)" stands for its first number.
void Parser::alternative_numbers(End* end) {
  // The other numbers are lost: "one-of(5,8)..100" starts at position 4 without fuzz, so the raw
  // text must be kept.
  reading_.keep_raw = true;
  next();
  if (take(Kind::left_paren) && take_position(&end->position)) {
    while (sees(Kind::comma) || sees(Kind::number)) next();
    if (take(Kind::right_paren)) return;
  }
  while (!at_end() && !take(Kind::right_paren)) next();
  fault("bad one-of() syntax as number");
}

}  // namespace

// The caller owns the result and may pass null for `reading`.
SeqLoc* Qel_gbparseint(std::string_view text, const SeqId* id, LocationReading* reading,
                       AccessionVersion version) {
  LocationReading unread;
  if (!reading) reading = &unread;
  *reading = {};
  LocationTokens found = Qel_gbparselex(text, version != AccessionVersion::none);
  reading->errors = found.errors;
  // The lexer adds tokens for words it only guessed, so after its errors they aren't parsed.
  if (found.errors > 0) {
    reading->keep_raw = true;
    return nullptr;
  }
  if (found.tokens.empty()) {
    // A text without any words is an error, but gives no message.
    reading->errors = 1;
    return nullptr;
  }
  return Parser(std::move(found.tokens), id, version, reading).read().release();
}

// Used by both lexer and parser. `context` and sometimes `message` end with the call, so a handler
// that keeps them must copy them.
void Qel_gbparse_error(const char* message, const std::string& context) {
  if (own_error_handler) {
    own_error_handler(message, context.c_str());
  } else {
    post_error(ErrorSource("validatr", "gbparint"), SEV_ERROR, 1, 5, "%s at %s", message,
               context.c_str());
  }
}

// Returns the former handler so that a caller can put it back; null brings post_error back.
// Affects this thread only.
LocationErrorHandler Qel_install_gbparse_error_handler(LocationErrorHandler handler) {
  return std::exchange(own_error_handler, handler);
}

// The same for the range; its `data` is handed to each length call and must stay valid while
// installed.
LocationRange Qel_install_gbparse_range_func(LocationRange range) {
  return std::exchange(own_range, range);
}

}  // namespace quorl
