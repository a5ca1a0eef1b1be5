/*
 * Turns locations into compact text. A Writer descends through the parts, appends to one string
 * and remembers the last identifier, so that intervals and points name their sequence only where
 * it changes. Both get their numbers and marks of uncertainty from position_text. The outer
 * functions deliver the result as a string, a new C string, an addition to a byte store or text in
 * the caller's buffer.
 */
#include "seqaccess/locations/location_text.h"

#include <cstring>

#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "runtime/byte_store.h"
#include "runtime/text/text.h"
#include "seqaccess/locations/location_parts.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

constexpr size_t kIdRoom = 127;

const char* strand_symbol(uint8_t strand) {
  switch (strand) {
    case STRAND_MINUS:
      return "c";
    case STRAND_BOTH:
      return "b";
    case STRAND_BOTH_REV:
      return "r";
    default:
      return "";
  }
}

std::string short_id(const SeqId* id, size_t room) {
  char buffer[kIdRoom] = "";
  // The smaller limit holds, so a caller may ask for more room than the buffer has.
  SeqIdWrite(id, buffer, SEQID_TEXT_FASTA_SHORT, std::min(room, sizeof buffer));
  return buffer;
}

// Another identifier is shown only if the sequence is loaded and a best one is found; otherwise
// the given one stays, even when it is null.
const SeqId* shown_id(const SeqId* id, bool use_best_id) {
  const Bioseq* loaded = use_best_id && id ? BioseqFindCore(id) : nullptr;
  const SeqId* best = loaded ? SeqIdFindBest(loaded->id, SEQID_MARDECK) : nullptr;
  return best ? best : id;
}

// Writes a chain of locations; an identifier is not repeated while it stays the same.
class Writer {
 public:
  Writer(const SeqId* last_id, bool use_best_id) : last_id_(last_id), use_best_id_(use_best_id) {}

  // With first false a comma precedes even the first location, which lets a chain continue text
  // written earlier.
  void write_chain(const SeqLoc* chain, bool first) {
    for (const SeqLoc& location : each(chain)) {
      if (!first) text_ += ", ";
      first = false;
      write(&location);
    }
  }

  void write(const SeqLoc* location) {
    const void* data = location->data.pointer_value;
    switch (location->choice) {
      case SEQLOC_NULL:
        text_ += "~";
        break;
      case SEQLOC_EMPTY:
        text_ += "{" + short_id(static_cast<const SeqId*>(data), kIdRoom) + "}";
        // Empty and whole locations print their identifier even if it is a repetition, but they
        // also record it, so an interval on the same sequence that follows goes without.
        last_id_ = static_cast<const SeqId*>(data);
        break;
      case SEQLOC_WHOLE:
        text_ += short_id(static_cast<const SeqId*>(data), kIdRoom);
        last_id_ = static_cast<const SeqId*>(data);
        break;
      case SEQLOC_INT:
        write_interval(static_cast<const SeqInt*>(data));
        break;
      case SEQLOC_PACKED_INT:
      case SEQLOC_MIX:
        write_parts(location, "(", ")");
        break;
      case SEQLOC_EQUIV:
        write_parts(location, "[", "]");
        break;
      case SEQLOC_PNT:
        write_point(static_cast<const SeqPnt*>(data));
        break;
      case SEQLOC_PACKED_PNT:
        if (data) text_ += "PackSeqPnt";
        break;
      case SEQLOC_BOND: {
        auto* bond = static_cast<const SeqBond*>(data);
        write_point(bond->a);
        text_ += "=";
        write_point(bond->b);
        break;
      }
      case SEQLOC_FEAT:
        text_ += "(feat)";
        break;
      default:
        // The backslash keeps the characters from forming a trigraph, which would turn the last
        // three into a closing bracket.
        text_ += "(?\?)";
    }
  }

  const std::string& text() const { return text_; }
  const SeqId* last_id() const { return last_id_; }

 private:
  void write_id(const SeqId* id) {
    // Compares the identifiers the locations carry and not the ones shown, so the choice of a best
    // identifier does not affect what counts as a repetition.
    if (SeqIdMatch(id, last_id_)) return;
    text_ += short_id(shown_id(id, use_best_id_), kIdRoom) + ":";
    last_id_ = id;
  }

  void write_interval(const SeqInt* interval) {
    write_id(interval->id);
    text_ += strand_symbol(interval->strand);
    // A minus interval is printed from its high end: the stored 30-40 becomes c41-31. The lower
    // position then stands on the right, so its mark has to be placed as for a right end.
    const bool backwards = is_minus(interval->strand);
    const std::string from = position_text(interval->if_from, interval->from, backwards);
    const std::string to = position_text(interval->if_to, interval->to, !backwards);
    text_ += backwards ? to + "-" + from : from + "-" + to;
  }

  void write_point(const SeqPnt* point) {
    char buffer[kIdRoom];
    const SeqId* id =
        point ? SeqPointWriteEx(point, buffer, last_id_, sizeof buffer, use_best_id_) : nullptr;
    // A point that cannot be written becomes a question mark and leaves the remembered identifier
    // as it was.
    text_ += id ? buffer : "?";
    if (id) last_id_ = id;
  }

  void write_parts(const SeqLoc* location, const char* open, const char* close) {
    text_ += open;
    write_chain(parts_chain(location), true);
    text_ += close;
  }

  std::string text_;
  const SeqId* last_id_;
  bool use_best_id_;
};

}  // namespace

std::string position_text(const IntFuzz* fuzz, int32_t position, bool right_end) {
  // Widened before adding 1, because the largest 32-bit position would overflow.
  const std::string number = std::to_string(int64_t(position) + 1);
  if (!fuzz) return number;
  std::string mark;
  switch (fuzz->choice) {
    case FUZZ_P_M:
      mark = "<+-" + std::to_string(fuzz->a) + ">";
      break;
    case FUZZ_RANGE:  // b is the minimum; both stand as they are stored
      mark = "<" + std::to_string(fuzz->b) + "." + std::to_string(fuzz->a) + ">";
      break;
    case FUZZ_PCT:
      mark = "<" + std::to_string(fuzz->a) + "%>";
      break;
    case FUZZ_LIM:
      switch (fuzz->a) {
        case LIM_UNK:
        case LIM_OTHER:
          mark = "<?>";
          break;
        // The signs for greater and less stand before the number at either end: position 19 gives
        // >20 or <20.
        case LIM_GT:
          return ">" + number;
        case LIM_LT:
          return "<" + number;
        case LIM_TL:
          return "^" + number;
        case LIM_TR:
          // The one limit whose sign changes sides: 20^ at a right end and ^20 at a left one.
          return right_end ? number + "^" : "^" + number;
        default:
          break;
      }
      break;
    default:
      break;
  }
  // With an uncertainty of 2, position 9 reads <+-2>10 at a left end and 10<+-2> at a right one.
  // Kinds without a mark leave the bare number.
  return right_end ? number + mark : mark + number;
}

std::string location_text(const SeqLoc* location, bool use_best_id) {
  Writer writer(nullptr, use_best_id);
  if (location) writer.write(location);
  return writer.text();
}

char* SeqLocPrintEx(const SeqLoc* location, bool use_best_id) {
  return location ? Qel_StringSave(location_text(location, use_best_id).c_str()) : nullptr;
}
char* SeqLocPrint(const SeqLoc* location) { return SeqLocPrintEx(location, false); }
char* SeqLocPrintUseBestID(const SeqLoc* location) { return SeqLocPrintEx(location, true); }

// Passing the result as last_id of the next call continues the text without repeating the
// identifier. It is not a copy but belongs to the chain or is last_id itself, so it must not
// outlive its owner.
SeqId* SeqLocPrintProc(const SeqLoc* chain, ByteStore* store, bool first, const SeqId* last_id,
                       bool use_best_id) {
  Writer writer(last_id, use_best_id);
  writer.write_chain(chain, first);
  BSstring(store, writer.text().c_str());
  return const_cast<SeqId*>(writer.last_id());
}

void BSstring(ByteStore* store, const char* text) {
  if (text) Qel_BSWrite(store, text, strlen(text));
}

SeqId* SeqPointWriteEx(const SeqPnt* point, char* buffer, const SeqId* last_id, int16_t size,
                       bool use_best_id) {
  if (!buffer || size < 1) return nullptr;
  *buffer = '\0';
  // One byte holds just the terminator, which has been written already.
  if (!point || size == 1) return nullptr;
  std::string text;
  if (!SeqIdMatch(point->id, last_id)) {
    // Two bytes are set aside, for the colon and the terminator.
    text = short_id(shown_id(point->id, use_best_id), size_t(size) - 2) + ":";
  }
  text += strand_symbol(point->strand);
  // A single point counts as a right end, so marks such as <?> follow its number.
  text += position_text(point->fuzz, point->point, true);
  Qel_StringNCpy_0(buffer, text.c_str(), size);
  return point->id;
}

SeqId* SeqPointWrite(const SeqPnt* point, char* buffer, const SeqId* last_id, int16_t size) {
  return SeqPointWriteEx(point, buffer, last_id, size, false);
}

SeqId* SeqPointPrint(const SeqPnt* point, char* buffer, const SeqId* last_id) {
  // No size is passed in, so the buffer has to hold 255 bytes.
  return SeqPointWrite(point, buffer, last_id, 255);
}

void IntFuzzPrint(const IntFuzz* fuzz, int32_t position, char* buffer, bool right_end) {
  strcpy(buffer, position_text(fuzz, position, right_end).c_str());
}

}  // namespace quorl
