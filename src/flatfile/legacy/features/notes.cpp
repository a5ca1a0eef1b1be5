/*
 * Words the texts that go into a feature's note. One part joins the collected notes, comparing
 * simplified copies while it writes the pieces with their own punctuation. The others read user
 * objects, by label or by numeric id, and make sentences about the evidence for a transcript or a
 * match in a protein database. An object of another type gives an empty string, which callers take
 * as nothing to print.
 */
#include "flatfile/legacy/features/notes.h"

#include <algorithm>

#include "flatfile/items.h"
#include "flatfile/text/flat_text.h"
#include "objects/features/feature.h"
#include "objects/features/gene_rna_protein.h"
#include "objects/general.h"

namespace quorl {
namespace {

constexpr std::string_view kSpace = " \t\n\r";

// Of "ab; " without " ;" it leaves "ab"; a text made up of unwanted characters becomes empty.
std::string_view without_end(std::string_view text, std::string_view unwanted) {
  const size_t last = text.find_last_not_of(unwanted);
  return text.substr(0, last == text.npos ? 0 : last + 1);
}

// A note as it is compared: on one line, without punctuation around it.
std::string tmp_save(std::string_view text) {
  std::string plain;
  // The search gives npos for a text of nothing but blanks and commas, and remove_prefix must not
  // go past the end.
  text.remove_prefix(std::min(text.find_first_not_of(" \t\n\r,"), text.size()));
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] != '\n' && text[i] != '\r') {
      plain += text[i];
      continue;
    }
    // A line break and the blanks after it become one space, so "a\n  b" compares as "a b". Blanks
    // before the break stay.
    plain += ' ';
    while (i + 1 < text.size() && kSpace.find(text[i + 1]) != kSpace.npos) ++i;
  }
  return std::string(without_end(plain, " \t\",.;"));
}

// Of the products just the first counts, which is why ComposeVQQuals puts the one that shows in
// front.
bool CompareStringWithGsp(const GeneStruct& gene, const std::string& text) {
  const auto lists = [&](const std::vector<std::string>& texts) {
    return std::ranges::find(texts, text) != texts.end();
  };
  return text == gene.name || text == gene.map || lists(gene.standard_names) ||
         lists(gene.ec_numbers) || (!gene.products.empty() && text == gene.products.front());
}

const UserField* field_of(const UserObject& object, const char* label) {
  for (const UserField& field : each(object.data)) {
    if (has_label(field, label)) return &field;
  }
  return nullptr;
}

// How many sequences are named in the lists of a field.
int32_t accessions_below(const UserField* field) {
  // Goes two levels down: the field holds lists, and each part labelled "accession" in them adds
  // one.
  int32_t count = 0;
  for (const UserField& list : each(fields_of(field))) {
    for (const UserField& part : each(fields_of(&list))) count += has_label(part, "accession");
  }
  return count;
}

}  // namespace

std::string ComposeNoteFromNoteStruct(const NoteStruct& notes, const GeneStruct* gene) {
  std::string note, plain_note;
  std::vector<std::string> earlier;
  for (const auto& [prefix, text] : notes) {
    // Spaces and semicolons are cut from the end, so that the separator added later doesn't double
    // them.
    std::string piece(without_end(prefix.empty() ? text : prefix + " " + text, " ;"));
    if (piece.empty() || (gene && CompareStringWithGsp(*gene, text))) continue;
    // Compares the text without its prefix: the same text under another prefix is dropped too.
    if (std::ranges::find(earlier, text) != earlier.end()) continue;
    earlier.push_back(text);
    // A later piece is dropped when its simplified form occurs anywhere in the note so far: after
    // "similar to kinase", "kinase." adds nothing. The test goes one way, so a longer piece that
    // contains an earlier one is still added.
    if (note.empty()) {
      note = std::move(piece);
    } else if (plain_note.find(tmp_save(piece)) == plain_note.npos) {
      // "A." and "B" give "A.  B", while "A" and "B" give "A; B".
      note += (note.ends_with('.') ? "  " : "; ") + piece;
    } else {
      continue;
    }
    plain_note = tmp_save(note);
  }
  return note;
}

std::string mRNAEvidenceComment(const UserObject& object, bool whole) {
  if (!is_type(object, "ModelEvidence")) return "";
  const std::string method(field_text(object, "Method"));
  const int32_t transcripts = accessions_below(field_of(object, "mRNA"));
  int32_t tags = 0;
  std::string organism;
  for (const UserField& field : each(fields_of(field_of(object, "EST")))) {
    // A count that isn't stored as an integer leaves 0, and the ESTs are then not mentioned.
    if (has_label(field, "count") && field.choice == USERFIELD_INT) tags = field.data.int_value;
    if (has_label(field, "organism")) organism = text_of(field);
  }

  std::string text;
  if (whole) {
    text = "Derived by automated computational analysis";
    if (has_text(method)) text += " using gene prediction method: " + method;
    text += ".";
  }
  // Without counts the result is the first sentence alone, or nothing when `whole` is false.
  if (transcripts == 0 && tags == 0) return text;
  if (whole) text += " ";
  text += "Supporting evidence includes similarity to:";
  if (transcripts > 0) {
    text += " " + std::to_string(transcripts) + (transcripts == 1 ? " mRNA" : " mRNAs");
  }
  // One mRNA and three ESTs without an organism end as "similarity to: 1 mRNA, 3 ESTs".
  if (tags > 0) {
    if (transcripts > 0) text += ",";
    text += " " + std::to_string(tags) + " " + (organism.empty() ? "" : organism + " ") + "ESTs";
  }
  return text;
}

std::string mRNAFeatEvidenceComment(const SeqFeat& feature) {
  // The kind is tested first, because the data may be read as an RnaRef for RNA features alone.
  const bool is_transcript =
      feature.data.choice == SEQFEAT_RNA && record_of<RnaRef>(feature.data)->type == RNA_MRNA;
  if (!is_transcript || !feature.ext || !is_type(*feature.ext, "CombinedFeatureUserObjects")) {
    return "";
  }
  // The evidence is an object nested in the first field; later fields aren't looked at.
  const UserField* first = feature.ext->data;
  const bool holds_object = first && first->choice == USERFIELD_OBJECT && first->data.pointer_value;
  return holds_object
             ? mRNAEvidenceComment(*static_cast<UserObject*>(first->data.pointer_value), true)
             : "";
}

std::string MakeVQSelectNote(const SeqFeat& feature) {
  const UserObject* object = feature.data.choice == SEQFEAT_CDREGION ? feature.ext : nullptr;
  if (!object || view(object->class_name) != "VQ-Select" || !is_type(*object, "SPmatch")) return "";
  std::string_view accession;
  int32_t kind = -1;
  for (const UserField& field : each(object->data)) {
    // Fields are told apart by id here: 2 holds the accession, 3 the kind of match. A field
    // without a label counts as 0 and is ignored.
    const int32_t number = field.label ? field.label->id : 0;
    if (number == 2) accession = text_of(field);
    if (number == 3 && field.choice == USERFIELD_INT) kind = field.data.int_value;
  }
  // Kind 1 reads "Identical", 2 and 3 read "Similar". The initial -1 makes a match without a kind
  // fail here.
  if (accession.empty() || kind < 1 || kind > 3) return "";
  return (kind == 1 ? "Identical" : "Similar") + std::string(" to Swiss-Prot Accession Number ") +
         std::string(accession);
}

}  // namespace quorl
