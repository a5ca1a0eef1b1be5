// The PRIMARY block: which stretch of an assembled record comes from which other record.
#include <algorithm>
#include <utility>
#include <vector>

#include "align/alignment_access.h"
#include "align/alignment_edits.h"
#include "align/index/index_build.h"
#include "flatfile/blocks.h"
#include "flatfile/comments/tracking.h"
#include "flatfile/items.h"
#include "objects/alignment.h"
#include "objects/ids/seqid.h"
#include "objects/residue_data.h"
#include "objects/sequence.h"
#include "runtime/text/text.h"
#include "seqaccess/ids/display_label.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/residues/seq_stream.h"

namespace quorl {

namespace {

// A span in both records, 0-based and inclusive.
struct PrimarySpan {
  // The record's own positions are wider than those of the source, since GetPrimaryStrForDelta
  // adds them up over many pieces.
  int64_t from, to;
  std::string source;
  int32_t source_from, source_to;
  bool is_turned;       // on the other strand
  // Serves the sorting of alignments alone; the lists that are not sorted leave it 0.
  int32_t columns = 0;  // of the alignment
};

// Pads a short text and also cuts a long one: in a column of 18 a name of 20 characters loses its
// last two.
std::string column(std::string text, size_t width) {
  text.resize(width, ' ');
  return text;
}

// The one place where positions become 1-based, so callers pass them as stored: 0 and 99 give
// "1-100".
std::string span_text(int64_t from, int64_t to) {
  return std::to_string(from + 1) + "-" + std::to_string(to + 1);
}

// The table of spans; its lines are parted by tildes.
class Listing {
 public:
  // The heading is laid down at once, but take() gives it out only if a row has followed.
  explicit Listing(const char* label)
      : text_(column(label, 20) + "PRIMARY_IDENTIFIER PRIMARY_SPAN        COMP") {}

  void add(const PrimarySpan& span) {
    add_row(span_text(span.from, span.to), span.source, span_text(span.source_from, span.source_to),
            span.is_turned);
  }
  // A stretch that no other record has, with its letters.
  void add_own(int32_t from, int32_t to, const std::string& letters) {
    // The letters stand in quotes where the name of a source would be, and their span counts from
    // 1: positions 10 to 14 give "11-15" and "1-5".
    add_row(span_text(from, to), "\"" + letters + "\"", "1-" + std::to_string(to - from + 1),
            false);
  }
  // Moves the text out, so a listing can be taken once.
  std::string take() { return has_rows_ ? std::move(text_) : ""; }

 private:
  void add_row(const std::string& span, const std::string& source, const std::string& source_span,
               bool is_turned) {
    // The tilde comes before each row and so closes the heading or the row above it; no tilde is
    // left at the end.
    text_ += "~" + column(span, 20) + column(source, 18) + " " + column(source_span, 20);
    if (is_turned) text_ += "c";
    has_rows_ = true;
  }

  std::string text_;
  bool has_rows_ = false;
};

// "AB123456.1"; a read of the trace archive as "TI123". Empty when nobody knows the number.
std::string source_name(const SeqId* id) {
  // An empty name is the sign for callers to skip the span, or, in GetPrimaryStrForDelta, to fall
  // back on the bare number.
  if (!id) return "";
  if (id->choice == SEQID_KX) return accession_of_number(id->data.int_value);
  if (id->choice == SEQID_GENERAL) {
    const auto& tag = *record_of<Dbtag>(id);
    if (Qel_StringICmp(tag.db, "ti") == 0) return "TI" + number_text(tag.tag);
  }
  return single_id_text(*id, SEQID_TEXT_ACC_VERSION);
}

std::string letters_of(Bioseq* sequence, int32_t from, int32_t to) {
  const auto read = [&](int32_t start, int32_t stop) {
    std::string letters(static_cast<size_t>(stop - start) + 4, '\0');
    const int32_t count = SeqPortStreamInt(sequence, start, stop, STRAND_PLUS, STREAM_EXPAND_GAPS,
                                           letters.data(), nullptr);
    // A negative count from the reader becomes an empty string instead of a huge size.
    letters.resize(static_cast<size_t>(std::max(count, 0)));
    return letters;
  };
  // Up to 14 residues are shown whole. Positions 0 to 19 are shown as those from 0 to 3, three
  // dots, and those from 16 to 19.
  constexpr int32_t kWhole = 15, kEnd = 4;
  if (to - from + 1 < kWhole) return read(from, to);
  return read(from, from + kEnd - 1) + "..." + read(to - kEnd + 1, to);
}

// Turns the alignments of the history into spans, sorts them by where they begin in this record,
// and lists them. Row 0 of an alignment is this record, row 1 the source.
std::string GetStrForTpaOrTovlithHist(Bioseq* sequence, const ThirdParty& kind) {
  // One alignment for each stretch, whatever sets and diagonals they came in. The record's own stay
  // as they are.
  const Owned<SeqAlign, SeqAlignFree> assembly(SeqAlignNew());
  assembly->segtype = SEGS_DISC;
  // The index is built over a copy of the list, which the owner frees with the rest when the
  // function ends.
  assembly->segs = SeqAlignListDup(sequence->hist->assembly);
  AlnMgr2IndexLite(assembly.get());
  std::vector<PrimarySpan> spans;
  for (const SeqAlign& align : each(static_cast<const SeqAlign*>(assembly->segs))) {
    const auto range = [&](int16_t row) {
      // Puts the lower position first, as start and stop may come in either order.
      return std::minmax({SeqAlignStart(&align, row), SeqAlignStop(&align, row)});
    };
    const auto [from, to] = range(0);
    const auto [source_from, source_to] = range(1);
    std::string name = source_name(SeqAlignId(&align, 1));
    // A row without a position or a source without a name can't fill a line of the table.
    if (from < 0 || source_from < 0 || name.empty()) continue;
    // Only a difference counts: with both rows on the minus strand the source is not turned.
    const bool is_turned =
        (SeqAlignStrand(&align, 0) == STRAND_MINUS) != (SeqAlignStrand(&align, 1) == STRAND_MINUS);
    spans.push_back(
        {from, to, std::move(name), source_from, source_to, is_turned, SeqAlignLength(&align)});
  }
  // Of those that begin together, the longest comes first.
  std::stable_sort(spans.begin(), spans.end(), [](const PrimarySpan& a, const PrimarySpan& b) {
    return a.from != b.from ? a.from < b.from : a.columns > b.columns;
  });
  Listing listing(kind.reference_collection ? "TOVLITH_SPAN"
                  : kind.transcriptome      ? "TSA_SPAN"
                                            : "TPA_SPAN");
  int64_t next = 0;  // the position behind the last span
  for (const PrimarySpan& span : spans) {
    // Only the reference collection shows stretches without a source. If the last span ended at 99
    // and this one begins at 150, positions 100 to 149 get a row of their own, "101-150".
    if (kind.reference_collection && span.from > next) {
      const auto first = int32_t(next), last = int32_t(span.from - 1);
      listing.add_own(first, last, letters_of(sequence, first, last));
    }
    listing.add(span);
    next = span.to + 1;
  }
  return listing.take();
}

// Each entry of the object is a group of fields that makes one row. It needs all four numbers and
// a name; otherwise it is passed over.
std::string GeStrForTSA(const UserObject& object) {
  Listing listing("TSA_SPAN");
  for (const UserField& entry : each(object.data)) {
    struct Number {
      const char* label;
      int32_t value = 0;
      bool found = false;
    } numbers[] = {{"assembly from"}, {"assembly to"}, {"primary from"}, {"primary to"}};
    std::string name;
    for (const UserField& field : each(fields_of(&entry))) {
      if (has_label(field, "primary ID")) name = text_of(field);
      for (Number& number : numbers) {
        if (field.choice != USERFIELD_INT || !has_label(field, number.label)) continue;
        number.value = field.data.int_value;
        // Kept apart from the value because 0 is a proper first position.
        number.found = true;
      }
    }
    const bool is_complete = std::all_of(std::begin(numbers), std::end(numbers),
                                         [](const Number& number) { return number.found; });
    if (!is_complete || name.empty()) continue;
    if (name.starts_with("gnl|ti|")) name = "TI" + name.substr(7);
    // The source numbers are not put in order: from 499 to 400 is listed as "500-401", and the
    // falling order is what marks it as turned.
    listing.add({numbers[0].value, numbers[1].value, name, numbers[2].value, numbers[3].value,
                 numbers[3].value < numbers[2].value});
  }
  return listing.take();
}

// Walks the pieces in order with a running position. Literals and components that give no row must
// still move it on, or the later rows would be shifted.
std::string GetPrimaryStrForDelta(const Bioseq* sequence) {
  if (sequence->repr != REPR_DELTA || sequence->seq_ext_type != SEQEXT_DELTA) return "";
  Listing listing("CONTIG_SPAN");
  int64_t position = 0;
  for (const DeltaSeq& piece : each(static_cast<const DeltaSeq*>(sequence->seq_ext))) {
    if (!piece.data.pointer_value) continue;
    if (piece.choice == DELTA_LITERAL) {
      position += std::max(record_of<SeqLit>(&piece)->length, 0);
      continue;
    }
    const SeqLoc* location = record_of<SeqLoc>(&piece);
    const int32_t length = SeqLocLen(location);
    if (length <= 0) continue;
    // Components of other kinds only take their place.
    const auto* interval = location->choice == SEQLOC_INT ? record_of<SeqInt>(location) : nullptr;
    const SeqId* id = interval ? interval->id : nullptr;
    std::string name = source_name(id);
    if (name.empty() && id && id->choice == SEQID_KX) name = std::to_string(id->data.int_value);
    if (!name.empty()) {
      listing.add({position, position + length - 1, name, interval->from, interval->to,
                   interval->strand == STRAND_MINUS});
    }
    position += length;
  }
  return listing.take();
}

}  // namespace

void AddPrimaryBlock(FFWork& work) {
  Bioseq* sequence = work.bioseq;
  const UserObject* transcriptome = nullptr;
  bool has_assembly = false;
  ItemRef item;
  each_descriptor<UserObject>(
      sequence, DESCR_USER, [&](const UserObject& object, const ItemRef& at) {
        const std::string_view type = view(object.type ? object.type->str : nullptr);
        // The first object of either type decides, and later ones are ignored.
        if (transcriptome || has_assembly) return;
        if (type == "TSA") transcriptome = &object;
        if (type == "TpaAssembly") {
          has_assembly = true;
          item = at;
        }
      });
  std::string listing;
  if (transcriptome) {
    listing = GeStrForTSA(*transcriptome);
  } else {
    const ThirdParty kind = IsTpa(sequence, has_assembly);
    if (kind.is_one && sequence->hist && sequence->hist->assembly) {
      listing = GetStrForTpaOrTovlithHist(sequence, kind);
    } else if (work.primary) {
      listing = GetPrimaryStrForDelta(sequence);
      // This listing rests on the sequence itself, so the block must not point to an assembly
      // descriptor found above.
      item = {};
    }
  }
  if (listing.empty()) return;
  // The exchange record gets the listing with its tildes; in the paragraph they become line ends.
  if (work.exchange()) work.exchange()->set(&VQSeq::primary, listing);
  Paragraph text = work.job.FFStartPrint({.label = "PRIMARY", .code = "PR"});
  text.FFAddOneString(listing, Tildes::to_newline);
  Asn2vqAddBlock(work, BLOCK_PRIMARY, item, text.FFEndPrint());
}

}  // namespace quorl
