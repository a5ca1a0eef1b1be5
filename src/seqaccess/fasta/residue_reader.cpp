/*
 * Turns sequence text, given in pieces of any size, into residues of one byte each, and packs them
 * into a byte store. A table gives for each character its residue or a special action; add()
 * copies plain residues in a tight loop and leaves the rest to add_special(), which handles
 * comments, stops, lower-case runs and removed characters. Comment, pending stop and open run last
 * from one add() to the next, so finish() has to follow the last piece, and clear() readies the
 * reader for another sequence.
 */
#include "seqaccess/fasta/residue_reader.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "objects/residue_codes.h"
#include "runtime/byte_store.h"
#include "runtime/text/text.h"
#include "seqaccess/residues/alphabet.h"
#include "seqaccess/residues/two_bit_form.h"

namespace quorl {

namespace {

// What is done with a character that is no residue.
enum Action : uint8_t { kFirstAction = 250, kComment = kFirstAction, kStop, kDash, kUnknown };

// Values below kFirstAction are the residue itself, so one lookup both sorts and converts a
// character. The special characters are entered after the loop, since they must override what the
// map says of them.
std::array<uint8_t, 256> make_actions(bool nucleotide) {
  const SeqMapTable* map = nucleotide ? SeqMapTableFind(SEQCODE_ZORV4NA, SEQCODE_IUPACNA)
                                      : SeqMapTableFind(SEQCODE_ZORVSTDAA, SEQCODE_ZORVEAA);
  std::array<uint8_t, 256> actions;
  for (int i = 0; i < 256; ++i) {
    char letter = to_upper(char(i));
    if (nucleotide && letter == 'U') letter = 'T';
    if (nucleotide && letter == 'X') letter = 'N';
    const uint8_t residue = SeqMapTableConvert(map, uint8_t(letter));
    actions[i] = residue == kNoResidue ? uint8_t(kUnknown) : residue;
  }
  actions[';'] = kComment;
  actions['-'] = kDash;
  if (!nucleotide) actions['*'] = kStop;
  return actions;
}

const std::array<uint8_t, 256>& actions_for(bool nucleotide) {
  static const std::array<uint8_t, 256> nucleotides = make_actions(true);
  static const std::array<uint8_t, 256> proteins = make_actions(false);
  return nucleotide ? nucleotides : proteins;
}

// A file can have thousands of short sequences. Their readers take turns with one block: what stays
// of each would lie between new ones, scattered over much more memory.
constexpr size_t kShort = 4096;
thread_local std::unique_ptr<uint8_t[], FreedBy<Qel_MemFree>> short_buffer;

constexpr uint8_t kStopResidue = 25;
constexpr uint8_t kBaseA = 1;

constexpr bool is_lower(char letter) { return letter >= 'a' && letter <= 'z'; }

}  // namespace

ResidueReader::ResidueReader(bool nucleotide, bool wants_mask)
    : nucleotide_(nucleotide),
      wants_mask_(wants_mask),
      actions_(actions_for(nucleotide)),
      capacity_(kShort),
      buffer_(std::move(short_buffer)) {
  // The shared block is missing on first use, and also while another reader of this thread holds
  // it; this one then gets a block of its own.
  if (!buffer_) buffer_.reset(static_cast<uint8_t*>(Qel_MemGet(capacity_, kMemPost)));
}

ResidueReader::~ResidueReader() {
  // A block that has grown isn't handed on, because the constructor takes kShort for the capacity
  // of whatever it finds.
  if (capacity_ == kShort) short_buffer = std::move(buffer_);
}

void ResidueReader::clear() {
  length_ = 0;
  in_comment_ = stop_pending_ = false;
  run_start_ = -1;
  lower_case_.clear();
  if (any_removed_) removed_.fill(0);
  any_removed_ = false;
}

void ResidueReader::make_room(size_t count) {
  if (length_ + count <= capacity_) return;
  // At least doubles, so that many small pieces don't copy the residues each time: from 4096, a
  // need of 5000 gives 8192.
  capacity_ = std::max(length_ + count, 2 * capacity_);
  buffer_.reset(static_cast<uint8_t*>(Qel_MemMore(buffer_.release(), capacity_)));
}

void ResidueReader::add(std::string_view text) {
  make_room(text.size() + 1);  // there may be a stop to write before them
  const char* at = text.data();
  const char* const end = at + text.size();
  while (at < end) {
    if (in_comment_) {
      // The line end itself is left to be read as an ordinary character. Without one in this
      // piece, the comment goes on in the next.
      at = std::find_if(at, end, [](char c) { return c == '\n' || c == '\r'; });
      if (at == end) return;
      in_comment_ = false;
    }
    // Plain residues, which nearly all characters are.
    uint8_t* out = buffer_.get() + length_;
    if (wants_mask_) {
      for (; at < end && !stop_pending_; ++at) {
        const uint8_t action = actions_[uint8_t(*at)];
        // A letter whose case doesn't fit the open or closed run goes to add_special(), which
        // opens or closes it.
        if (action >= kFirstAction || is_lower(*at) != (run_start_ >= 0)) break;
        *out++ = action;
      }
    } else {
      for (; at < end && !stop_pending_; ++at) {
        const uint8_t action = actions_[uint8_t(*at)];
        if (action >= kFirstAction) break;
        *out++ = action;
      }
    }
    length_ = out - buffer_.get();
    if (at < end) add_special(*at++);
  }
}

// Any character, with all rules in their order.
void ResidueReader::add_special(char letter) {
  const uint8_t action = actions_[uint8_t(letter)];
  // A stop is held back until something is written after it, so a single one at the end is
  // dropped: "MK*" gives two residues, "MK*L" four.
  if (action == kStop && !stop_pending_) {
    stop_pending_ = true;
    return;
  }
  if (action == kComment) {
    in_comment_ = true;
    return;
  }
  // A pending stop will be written before this letter, which therefore lies one further: in "MK*l"
  // the run starts at 3, not 2.
  if (is_lower(letter) && run_start_ < 0) run_start_ = length() + stop_pending_;
  if (!is_lower(letter) && run_start_ >= 0) {
    // A run in which nothing was written, for instance of removed letters only, leaves no
    // interval.
    if (length() > run_start_) lower_case_.push_back({run_start_, length() - 1});
    run_start_ = -1;
  }
  if (action == kDash || action == kUnknown) {
    const char upper = to_upper(letter);
    // Blanks, digits and line ends are passed over without being counted.
    if (is_letter(upper) || upper == '-' || upper == '?') {
      ++removed_[uint8_t(upper)];
      any_removed_ = true;
    }
    return;
  }
  if (stop_pending_) put(kStopResidue);
  stop_pending_ = false;
  put(action == kStop ? kStopResidue : action);
}

void ResidueReader::finish() {
  if (run_start_ >= 0 && length() > run_start_) lower_case_.push_back({run_start_, length() - 1});
  run_start_ = -1;
}

// Counts of 2 for J and 1 for "-" give "3 illegal characters were removed:", then "2 Js, 1 -" on
// the next line.
std::string ResidueReader::removal_report() const {
  if (!any_removed_) return "";
  std::string entries;
  uint64_t total = 0;
  auto add_entry = [&](char letter) {
    const uint32_t count = removed_[uint8_t(letter)];
    if (count == 0) return;
    if (!entries.empty()) entries += ", ";
    entries += std::to_string(count) + " " + letter + (count == 1 ? "" : "s");
    total += count;
  };
  for (char letter = 'A'; letter <= 'Z'; ++letter) add_entry(letter);
  add_entry('-');
  add_entry('?');
  return std::to_string(total) + " illegal " + (total == 1 ? "character was" : "characters were") +
         " removed:\n" + entries;
}

// Leaves out "-" and "?", which say nothing about the molecule.
int64_t ResidueReader::removed_letters() const {
  return any_removed_ ? std::accumulate(&removed_['A'], &removed_['Z'] + 1, int64_t{0}) : 0;
}

ByteStore* ResidueReader::store() const {
  ByteStore* store = Qel_BSNew(0);
  if (!nucleotide_) {
    store->content.assign(residues().begin(), residues().end());
    return store;
  }
  // Two residues share a byte, the first in the high half. An odd last one leaves the low half 0,
  // so 5 residues take 3 bytes.
  store->content.resize((length_ + 1) / 2);
  for (size_t i = 0; i < length_ / 2; ++i) {
    store->content[i] = uint8_t(buffer_[2 * i] << 4 | buffer_[2 * i + 1]);
  }
  if (length_ % 2) store->content.back() = uint8_t(buffer_[length_ - 1] << 4);
  return store;
}

// Sets the code that fits the returned store. Nucleotides take two bits each if none is ambiguous;
// a single ambiguous one sends the whole sequence to store(), with four bits each.
ByteStore* ResidueReader::packed_store(uint8_t* code) {
  if (!nucleotide_) {
    const SeqMapTable* letters = SeqMapTableFind(SEQCODE_ZORVEAA, SEQCODE_ZORVSTDAA);
    *code = SEQCODE_ZORVEAA;
    ByteStore* store = Qel_BSNew(0);
    store->content.resize(length_);
    std::transform(residues().begin(), residues().end(), store->content.begin(),
                   [letters](uint8_t residue) { return letters->table[residue]; });
    return store;
  }
  // Behind the last residue, As fill up what is looked at in blocks.
  make_room(8);
  // The filling isn't counted in length_. With 10 residues the second block of eight reads 6 of
  // these, and the third packed byte holds 2, so a reader of the store needs the length as well.
  std::fill_n(&buffer_[length_], 8, kBaseA);
  for (size_t i = 0; i < length_; i += 8) {
    if (are_exact_nucleotides(&buffer_[i])) continue;
    *code = SEQCODE_ZORV4NA;
    return store();
  }
  *code = SEQCODE_ZORV2NA;
  ByteStore* store = Qel_BSNew(0);
  store->content.resize((length_ + 3) / 4);
  for (size_t i = 0; i < store->content.size(); ++i) {
    store->content[i] = pack_four_nucleotides(&buffer_[4 * i]);
  }
  return store;
}

}  // namespace quorl
