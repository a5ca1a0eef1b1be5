#include "flatfile/exchange/exchange_record.h"

#include <algorithm>
#include <cstdint>
#include <initializer_list>
#include <utility>

#include "flatfile/text/flat_text.h"
#include "objects/codec/unit.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "runtime/asn/element_io.h"
#include "runtime/asn/stream.h"
#include "runtime/asn/text_writer.h"
#include "runtime/asn/type_tree.h"
#include "runtime/lists/value_node.h"
#include "runtime/text/text.h"
#include "seqaccess/flat_terms/flat_location.h"
#include "seqaccess/ids/display_label.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

std::string accession_of(const SeqId* id) {
  if (const Bioseq* sequence = BioseqFind(id)) {
    return seqid_text(SeqIdFindBestAccession(sequence->id), SEQID_TEXT_ACC_VERSION);
  }
  const std::string known =
      id->choice == SEQID_KX ? accession_of_number(id->data.int_value) : std::string();
  return known.empty() ? seqid_text(id, SEQID_TEXT_ACC_VERSION) : known;
}

VQInterval* make_interval(const SeqLoc& part) {
  if (part.choice != SEQLOC_WHOLE && part.choice != SEQLOC_INT && part.choice != SEQLOC_PNT) {
    return nullptr;  // the record has no form for others
  }
  const SeqId* id = SeqLocId(&part);
  const std::string accession = id ? accession_of(id) : "";
  if (accession.empty()) return nullptr;
  const int32_t start = SeqLocStart(&part), stop = SeqLocStop(&part);
  // Counted from 1, even one behind the last residue must be a number.
  constexpr int32_t kLast = INT32_MAX - 2;
  if (std::min(start, stop) < 0 || std::max(start, stop) > kLast) return nullptr;
  VQInterval* interval = VQIntervalNew();
  set_text(interval->accession, accession);
  interval->iscomp = SeqLocStrand(&part) == STRAND_MINUS;
  if (part.choice != SEQLOC_PNT) {
    interval->from = start + 1;
    interval->to = stop + 1;
    if (interval->iscomp) std::swap(interval->from, interval->to);
    return interval;
  }
  const IntFuzz* fuzz = record_of<SeqPnt>(&part)->fuzz;
  interval->point = start + 1;
  interval->interbp =
      fuzz && fuzz->choice == FUZZ_LIM && (fuzz->a == LIM_TR || (fuzz->a == LIM_TL && start > 0));
  if (!interval->interbp) return interval;
  interval->from = fuzz->a == LIM_TR ? start + 1 : start;
  interval->to = interval->from + 1;
  return interval;
}

void AddIntervalsToVqfeat(VQFeature& feature, const SeqLoc* location) {
  VQInterval** last = &feature.intervals;
  for (const SeqLoc& part : parts_of(location)) {
    if ((*last = make_interval(part))) last = &(*last)->next;
  }
}

std::string without_line_ends(std::string_view text) {
  std::string line(text);
  std::replace_if(
      line.begin(), line.end(), [](char c) { return uint8_t(c) < ' '; }, ' ');
  return line;
}

// A sequence of letters that was made readable.
bool holds_residues(std::string_view name) {
  return name == "translation" || name == "transcription" || name == "peptide";
}

VQQualifier* make_qualifier(std::string_view text) {
  text = flat_trimmed(text);
  text.remove_prefix(1);  // the slash
  const size_t equals = text.find('=');
  VQQualifier* qualifier = VQQualifierNew();
  const std::string_view name = text.substr(0, equals);
  set_text(qualifier->name, name);
  if (equals == text.npos) return qualifier;
  std::string_view quoted = text.substr(equals + 1);
  if (quoted.size() > 1 && quoted.starts_with('"') && quoted.ends_with('"')) {
    quoted = quoted.substr(1, quoted.size() - 2);
  }
  std::string value = one_line(quoted);
  if (holds_residues(name)) std::erase(value, ' ');
  set_text(qualifier->value, value);
  return qualifier;
}

// The formats demand some texts, also of a record that has nothing to put there.
void fill_required_texts(VQSeq& record) {
  const auto fill = [](std::initializer_list<char**> texts) {
    for (char** text : texts) {
      if (!*text) *text = Qel_StringSave("");
    }
  };
  fill({&record.locus, &record.moltype, &record.division, &record.update_date, &record.definition});
  for (VQReference& reference : each(record.references)) {
    fill({&reference.reference, &reference.journal});
    for (VQXref& xref : each(reference.xref)) fill({&xref.dbname, &xref.id});
  }
  for (VQFeature& feature : each(record.feature_table)) {
    fill({&feature.key, &feature.location});
    for (VQQualifier& qualifier : each(feature.quals)) fill({&qualifier.name});
  }
}

}  // namespace

std::string one_line(std::string_view text) {
  std::string line;
  for (const char c : text) {
    const bool is_blank = static_cast<unsigned char>(c) <= ' ';
    if (!is_blank) {
      line += c;
    } else if (!line.empty() && line.back() != ' ') {
      line += ' ';
    }
  }
  if (line.ends_with(' ')) line.pop_back();
  return line;
}

void set_text(char*& field, std::string_view text) {
  Qel_MemFree(field);
  field = text.empty() ? nullptr : Qel_StringSave(without_line_ends(text).c_str());
}

void ExchangeRecord::set(char* VQSeq::*field, std::string_view text) {
  set_text(record_.get()->*field, text);
}

void ExchangeRecord::add(ValNode* VQSeq::*list, std::string_view text) {
  ValNodeCopyStr(&(record_.get()->*list), 0, without_line_ends(text).c_str());
}

void ExchangeRecord::CatenateCommentInVqseq(std::string_view text) {
  const std::string_view old = view(record_->comment);
  set(&VQSeq::comment, old.empty() ? one_line(text) : std::string(old) + "; " + one_line(text));
}

VQReference& ExchangeRecord::AddReferenceToVqseq() {
  VQReference* reference = *last_reference_ = VQReferenceNew();
  last_reference_ = &reference->next;
  return *reference;
}

void ExchangeRecord::AddFeatureToVqseq(const Feature& given) {
  VQFeature* feature = *last_feature_ = VQFeatureNew();
  last_feature_ = &feature->next;
  set_text(feature->key, flat_trimmed(given.key));
  set_text(feature->location, given.location);
  for (const char* way : {"join", "order"}) {
    if (!feature->operator_ && given.location.find(way) != given.location.npos) {
      set_text(feature->operator_, way);
    }
  }
  if (given.placed) {
    const Owned<SeqLoc, SeqLocFree> merged(
        given.whole ? location_on_whole(given.whole, given.placed) : nullptr);
    const SeqLoc* placed = merged ? merged.get() : given.placed;
    CheckSeqLocForPartial(placed, &feature->partial5, &feature->partial3);
    AddIntervalsToVqfeat(*feature, placed);
  }
  VQQualifier** last = &feature->quals;
  for (size_t i = 0; i < given.qualifiers.size(); ++i) {
    const size_t start = given.qualifiers[i];
    const size_t end =
        i + 1 < given.qualifiers.size() ? given.qualifiers[i + 1] : given.text.size();
    *last = make_qualifier(given.text.substr(start, end - start));
    last = &(*last)->next;
  }
}

bool ExchangeRecord::write(AsnIo* stream, AsnType* type, bool as_insd) {
  fill_required_texts(*record_);
  const bool written = (as_insd ? INSDSeqAsnWrite : VQSeqAsnWrite)(record_.get(), stream, type);
  if (!type) AsnPrintNewLine(stream);
  const bool flushed = AsnIoFlush(stream);
  // In value notation each record says what it is.
  if (!type && !(stream->mode & kAsnXml)) AsnIoReset(stream);
  return flushed && written;
}

namespace {

AsnType* list_type(bool as_insd) {
  Unit& unit = as_insd ? insd_unit : vq_unit;
  return unit.load() ? unit.type(as_insd ? "INSDSet" : "VQSet") : nullptr;
}

}  // namespace

AsnType* open_exchange_list(AsnIo* stream, bool as_insd) {
  AsnType* list = list_type(as_insd);
  return list && AsnOpenStruct(stream, list, nullptr) ? list->members : nullptr;
}
bool close_exchange_list(AsnIo* stream, bool as_insd) {
  if (!AsnCloseStruct(stream, list_type(as_insd), nullptr)) return false;
  AsnPrintNewLine(stream);
  return AsnIoFlush(stream);
}

void ExchangeRecord::move_to(VQSeq& other) {
  std::swap(other, *record_);
  std::swap(other.next, record_->next);  // its place in the caller's list
  *this = ExchangeRecord();
}

}  // namespace quorl
