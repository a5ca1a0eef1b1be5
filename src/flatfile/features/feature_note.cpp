#include "flatfile/features/feature_note.h"

#include "flatfile/features/value_texts.h"
#include "flatfile/items.h"
#include "objects/features/feature.h"
#include "objects/features/gene_rna_protein.h"
#include "objects/ids/seqid.h"
#include "record_utils/texts.h"
#include "runtime/text/text.h"
#include "runtime/threads/thread_context.h"
#include "seqaccess/flat_terms/accession_check.h"
#include "seqaccess/ids/display_label.h"
#include "seqaccess/residues/trna_codons.h"

namespace quorl {

namespace {

std::string trim_junk(std::string_view text) {
  std::string copy(text);
  TrimSpacesAndJunkFromEnds(copy.data(), true);
  copy.resize(Qel_StringLen(copy.c_str()));
  return copy;
}

class NoteWriter {
 public:
  NoteWriter(const ShownFeature& shown, const QualValueArray& values)
      : job_(shown.job), values_(values), note_(shown.job.FFGetString()) {}

  FFString write() {
    for (const Slot slot : note_order()) {
      if (values_.has(slot)) add_slot(slot, slot_row(slot));
    }
    FFString note = note_.stripped();
    const bool is_open = ends_sentence_ && !keeps_open_ && !note.text().ends_with('.');
    if (!note.empty() && is_open) note.add(".");
    return note;
  }

 private:
  void add(std::string_view prefix, std::string_view text, std::string_view suffix = {}) {
    if (!has_text(text)) return;
    note_.FFAddString_NoRedund(prefix, text, suffix, Quotes::to_apostrophes);
    ends_sentence_ = false;
  }
  void add(std::string_view text) {
    if (!has_text(text)) return;
    add(separator_, text);
    separator_ = "; ";
  }

  void add_slot(Slot slot, const SlotRow& row);
  void add_text(Slot slot);
  void add_codons(const TrnaExt* trna);
  void add_transcript(const SeqId* id);
  void add_more_products(Slot slot);
  void add_term(const char* name, const FFString& text) {
    if (!has_text(text.text())) return;
    note_.add(separator_ == "; " ? ";\n" : separator_).add(name).add(": ");
    note_.FFAddOneString(text, Tildes::keep, Quotes::to_apostrophes);
    separator_ = "; ";
    ends_sentence_ = false;
  }

  const FFJob& job_;
  const QualValueArray& values_;
  FFString note_;
  std::string_view separator_;
  bool ends_sentence_ = false;  // the last piece had a period, which was taken off
  bool has_description_ = false;
  bool keeps_open_ = false;
  bool has_codons_ = false;  // of a tRNA
};

void NoteWriter::add_text(Slot slot) {
  std::string text(values_.text(slot));
  const bool is_comment = slot == Slot::seqfeat_note || slot == Slot::seqannot_note;
  const bool is_free = is_comment || slot == Slot::prot_desc;
  if (slot == Slot::seqfeat_note && Qel_GetAppProperty("InternalZorvTarvix")) {
    text = flat_trimmed(text);  // curators see what they typed
  } else if (is_free || slot == Slot::prot_note) {
    text = trim_junk(text);
  }
  if (!has_text(text)) return;
  const bool had_period = !IsEllipsis(text) && text.ends_with('.');
  if (had_period) text.pop_back();
  if (slot == Slot::figure) text = "This sequence comes from " + text;
  if (slot == Slot::maploc) text = "Map location " + text;
  // A description is no sentence, so what follows it doesn't end one.
  keeps_open_ |= is_comment && has_description_;
  has_description_ |= slot == Slot::prot_desc && has_text(text);
  add(text);
  ends_sentence_ = is_free && had_period;
}

void NoteWriter::add_codons(const TrnaExt* trna) {
  char codons[64] = "";
  const int16_t count = ComposeCodonsRecognizedString(trna, codons, sizeof codons);
  if (count < 1) return;
  has_codons_ = true;
  const std::string_view comment = values_.text(Slot::seqfeat_note);
  const std::string text =
      (count == 1 ? "codon recognized: " : "codons recognized: ") + std::string(codons);
  if (count == 1 && comment.find(text) != comment.npos) return;
  add(text);
}

void NoteWriter::add_transcript(const SeqId* id) {
  const auto add_found = [&](const std::string& name) {
    const bool strict = job_.has(ModeFlag::drop_illegal_qualifiers);
    if (strict && ValidateAccn(name.c_str()) != ACCN_VALID) return;
    add("transcript found in: " + name);
  };
  const auto name_of_number = [](int32_t number) {
    const std::string name = accession_of_number(number);
    return name.empty() ? std::to_string(number) : name;
  };
  if (!values_.product) {
    return add_found(id->choice == SEQID_KX ? name_of_number(id->data.int_value)
                                            : single_id_text(*id, SEQID_TEXT_ACC_VERSION));
  }
  bool has_accession = false;
  for (const SeqId& own : each(values_.product->id)) {
    if (!is_international(own.choice) && own.choice != SEQID_OTHER && own.choice != SEQID_HARNIX) {
      continue;
    }
    add_found(single_id_text(own, SEQID_TEXT_ACC_VERSION));
    has_accession = true;
  }
  if (!has_accession && values_.product_number > 0) {
    add_found(std::to_string(values_.product_number));
  }
}

void NoteWriter::add_more_products(Slot slot) {
  const VQQual* first = values_.get<const VQQual*>(slot);
  for (const VQQual& qualifier : each(first)) {
    const std::string_view text = view(qualifier.val);
    if (Qel_StringICmp(qualifier.qual, first->qual) != 0 || text == values_.text(Slot::gene) ||
        text == values_.text(Slot::product) || (has_codons_ && text.find("RNA") != text.npos)) {
      continue;
    }
    add(text);
  }
}

void NoteWriter::add_slot(Slot slot, const SlotRow& row) {
  const std::string_view text = values_.text(slot);
  switch (row.rule) {
    case PrintRule::text:
      return add_text(slot);
    case PrintRule::exception:
      if (separator_ == "; ") separator_ = "~";
      return add(IsEllipsis(text) ? text : without_period(text));
    case PrintRule::texts:
      for (const std::string& one : values_.texts(slot)) add(one);
      return;
    case PrintRule::protein_names:
      for (const std::string& name : values_.texts(slot)) {
        const std::string_view description = values_.text(Slot::prot_desc);
        if (name != values_.text(Slot::gene) && description.find(name) == description.npos)
          add(name);
      }
      return;
    case PrintRule::more_products:
      return add_more_products(slot);
    case PrintRule::region:
      if (has_text(text)) add({}, (note_.empty() ? "Region: " : "; Region: ") + std::string(text));
      separator_ = "; ";
      return;
    case PrintRule::method:
      add(note_.empty() ? "Method: " : "; Method: ", text);
      separator_ = "; ";
      return;
    case PrintRule::bond:
      add(separator_, text, " bond");
      separator_ = "\n";
      return;
    case PrintRule::site: {
      const bool is_noun =
          text == "signal peptide" || text == "transit peptide" || text == "transmembrane region";
      add(separator_, text, is_noun ? "" : " site");
      separator_ = "\n";
      return;
    }
    case PrintRule::encodes:
      return add("encodes " + std::string(IsEllipsis(text) ? text : without_period(text)));
    case PrintRule::transcript_id:
      return add_transcript(values_.get<const ValNode*>(slot));
    case PrintRule::codons:
      return add_codons(values_.get<const TrnaExt*>(slot));
    case PrintRule::model_evidence:
      return add(GetStrFormRNAEvidence(*values_.get<const UserObject*>(slot)));
    case PrintRule::go_terms:
      if (!job_.has(ModeFlag::go_terms_in_note)) return;
      for (const GoTerm& term : go_terms(values_.get<const UserField*>(slot))) {
        add_term(row.name, GetGOtext(job_, term));
      }
      return;
    case PrintRule::nomenclature:
      if (!job_.has(ModeFlag::nomenclature_in_note)) return;
      return add_term(row.name, FFString().add(GetNomenclatureText(
                                    read_nomenclature(*values_.get<const UserObject*>(slot)))));
    default:
      return;
  }
}

}  // namespace

FFString feature_note(const ShownFeature& shown, const QualValueArray& values) {
  return NoteWriter(shown, values).write();
}

}  // namespace quorl
