/*
 * Prints the filled slots of one feature as qualifier lines. QualifierPrinter walks the slots in
 * print order, and the rule of each slot's row tells print_slot how to write the value: quoted,
 * bare, as a flag, in pieces, or through a method of its own. Each line starts by recording its
 * offset in the caller's QualifierStarts, then its text is added to the caller's FFString. Methods
 * that find a fault in the data set job_.release_problem rather than stop. The note is composed
 * last in its method, from several slots.
 */
#include "flatfile/features/qualifier_text.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <set>
#include <utility>

#include "flatfile/citation/references.h"
#include "flatfile/features/feature_note.h"
#include "flatfile/features/gather_values.h"
#include "flatfile/features/protein_weight.h"
#include "flatfile/features/type_names.h"
#include "flatfile/features/value_texts.h"
#include "flatfile/items.h"
#include "flatfile/text/links.h"
#include "objects/citation/publication.h"
#include "objects/features/feature.h"
#include "objects/features/gene_rna_protein.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objmgr/kx_cache.h"
#include "objmgr/sequence_hooks.h"
#include "record_utils/feature_terms.h"
#include "runtime/byte_store.h"
#include "runtime/text/text.h"
#include "search_api/report/report_links.h"
#include "seqaccess/flat_terms/accession_check.h"
#include "seqaccess/flat_terms/database_names.h"
#include "seqaccess/flat_terms/flat_location.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/residues/seq_stream.h"
#include "seqaccess/residues/translate.h"
#include "seqaccess/residues/trna_codons.h"

namespace quorl {

namespace {

constexpr const char* kDirections[] = {"LEFT", "RIGHT", "BOTH"};

bool is_splice_site_text(std::string_view text) {
  std::string value(text);
  // The case of the value does not count, but spaces and punctuation must match one of the nine
  // forms, as "(5'site:yes, 3'site:no)" does.
  Qel_StringUpper(value.data());
  for (const char* five : {"YES", "NO", "ABSENT"}) {
    for (const char* three : {"YES", "NO", "ABSENT"}) {
      if (value == std::string("(5'SITE:") + five + ", 3'SITE:" + three + ")") return true;
    }
  }
  return false;
}

bool is_one_word(std::string_view text) {
  // Blanks at the ends are trimmed off first, so only one between words makes this false.
  return has_text(text) && flat_trimmed(text).find_first_of(" \t\n\r") == text.npos;
}

bool is_direction(std::string_view text) { return StringInStringList(text, kDirections); }

// Only digits: the number of something is no label for it.
bool begins_with_number(std::string_view text) {
  // Looks at the first word only: "12 kDa" begins with a number, "p53" does not. An empty text
  // counts as a number, so callers ask for text first.
  const std::string_view word = text.substr(0, text.find(' '));
  return word.find_first_not_of("0123456789") == word.npos;
}

// Digits, "-" and ".", maybe between quotes.
bool is_ec_text(std::string_view text) {
  // A text of quotes alone has no such position, and the minimum then removes all of it. Only what
  // stands before the next quote is checked, so "1.1.1.-" passes and "3.4.21.n1" does not.
  text.remove_prefix(std::min(text.find_first_not_of('"'), text.size()));
  return text.substr(0, text.find('"')).find_first_not_of("0123456789-.") == text.npos;
}

// Are all identifiers those of databases, and one of them worth showing?
bool OnlyOneRealGeneral(const SeqId* ids) {
  int real = 0;
  for (const SeqId& id : each(ids)) {
    const auto* tag = id.choice == SEQID_GENERAL ? record_of<Dbtag>(&id) : nullptr;
    // A single identifier of another kind is enough to say no.
    if (!tag) return false;
    real += !IsSkippableDbtag(tag) && Qel_StringICmp(tag->db, "VAVIZ") != 0;
  }
  return real == 1;
}

// As accession_of_number(), for who asks why a product has no accession.
std::string traced_accession(int32_t number) {
  const auto trace = [](const char* source, const std::string& answer) {
    // The trace appears only if the environment variable is set.
    if (std::getenv("ASN2VQ_PSF_DEBUG")) std::printf("%s returned %s\n", source, answer.c_str());
  };
  std::string accession = GetAccnVerFromServer(number);
  trace("GetAccnVerFromServer", accession);
  if (!accession.empty()) return accession;
  const Owned<SeqId, SeqIdSetFree> known(GetSeqIdForKX(number));
  if (known) accession = single_id_text(*known, SEQID_TEXT_ACC_VERSION);
  trace("GetSeqIdForKX", accession);
  return accession;
}

// Serves one feature. Text and starts belong to the caller and are only added to.
class QualifierPrinter {
 public:
  QualifierPrinter(const ShownFeature& shown, const QualValueArray& values, FFString& text,
                   QualifierStarts& starts)
      : shown_(shown), job_(shown.job), values_(values), text_(text), starts_(starts) {}

  void print() {
    for (const Slot slot : print_order()) {
      const SlotRow& row = slot_row(slot);
      // An empty slot prints nothing, except that of the note, whose text comes from other slots.
      if (row.rule != PrintRule::note && !values_.has(slot)) continue;
      print_slot(slot, row);
    }
  }

 private:
  FFString& begin() {
    // The offset must be taken before the slash is added, so that it points to the start of the
    // qualifier.
    starts_.push_back(text_.size());
    return text_.add("/");
  }
  void flag(const char* name) { begin().add(name).add("\n"); }
  void quoted(const char* name, std::string_view value, Tildes tildes = Tildes::to_space) {
    // A blank value prints no line at all. Quotes inside the value become apostrophes, so the last
    // quote is the one that closes it.
    if (!has_text(value)) return;
    begin().add(name).add("=\"").FFAddOneString(value, tildes, Quotes::to_apostrophes).add("\"\n");
  }
  void quoted(const char* name, const FFString& value, Tildes tildes = Tildes::to_space) {
    if (!has_text(value.text())) return;
    begin().add(name).add("=\"").FFAddOneString(value, tildes, Quotes::to_apostrophes).add("\"\n");
  }
  // The value of a record's own qualifier. Records write an empty one as quotes.
  void quoted_own(const char* name, const FFString& value) {
    // A value of quotes alone is printed as an empty one, and a value without any characters is
    // not printed.
    if (value.text().find_first_not_of('"') != std::string::npos) {
      quoted(name, value, Tildes::keep);
    } else if (!value.empty()) {
      begin().add(name).add("=\"\"\n");
    }
  }
  void bare(const char* name, std::string_view value, Quotes quotes = Quotes::to_apostrophes) {
    if (!has_text(value)) return;
    begin().add(name).add("=").FFAddOneString(value, Tildes::to_space, quotes).add("\n");
  }

  bool drops_illegal() const { return job_.has(ModeFlag::drop_illegal_qualifiers); }
  bool is_legal(Slot slot) const {
    // Legality depends on the kind of feature, and is asked only where illegal qualifiers are
    // dropped.
    return !drops_illegal() || AllowedValQual(shown_.block.subtype, slot);
  }
  bool checks_values() const { return job_.has(ModeFlag::check_values); }

  // Calls print(value) for each qualifier of the feature with the name of the slot's first one.
  template <class Print>
  void each_value(Slot slot, Print print) {
    const VQQual* first = values_.get<const VQQual*>(slot);
    if (!first || !is_legal(slot)) return;
    for (const VQQual& qualifier : each(first)) {
      // The list runs on to the end of the feature's qualifiers, so those with other names are
      // passed over. A slot that holds no qualifier gives null above and prints nothing.
      if (Qel_StringICmp(qualifier.qual, first->qual) == 0) print(view(qualifier.val));
    }
  }
  // Prints the values as they stand. Where values are checked, the first one decides for all.
  void bare_if_first(Slot slot, bool (*is_right)(std::string_view)) {
    const VQQual* first = values_.get<const VQQual*>(slot);
    // One wrong first value silences the later ones too, even if they are right.
    if (checks_values() && first && !is_right(view(first->val))) return;
    each_value(slot, [&](std::string_view value) { bare(slot_row(slot).name, value); });
  }
  // The same for each piece of values such as "(tandem,inverted)".
  template <class Print>
  void each_piece(Slot slot, Print print) {
    each_value(slot, [&](std::string_view value) {
      // Without both parentheses and a comma the value is passed on whole, so "(tandem)" keeps its
      // parentheses.
      if (!value.starts_with('(') || !value.ends_with(')') || value.find(',') == value.npos) {
        if (has_text(value)) print(value);
        return;
      }
      value = value.substr(1, value.size() - 2);
      while (!value.empty()) {
        // With "tandem, inverted" the first comma is at 6: "tandem" is printed, seven characters
        // go, and " inverted" is trimmed and printed next. Blank pieces are skipped.
        const size_t end = std::min(value.find(','), value.size());
        if (has_text(value.substr(0, end))) print(flat_trimmed(value.substr(0, end)));
        // Behind the last piece there is no comma, and the minimum keeps the step within the text.
        value.remove_prefix(std::min(end + 1, value.size()));
      }
    });
  }

  std::string location_text(const SeqLoc* location) const;
  void print_slot(Slot slot, const SlotRow& row);
  void print_code_breaks();
  void print_anticodon();
  void print_citations();
  void print_cross_references(Slot slot);
  bool is_shown_database(const Dbtag& tag) const;
  void print_product_id(Slot slot, const char* name, bool is_nucleotide);
  void print_kx_number(int32_t number);
  void print_translation();
  void print_residues(const char* name, const SeqLoc* location);
  void print_terms_and_note();
  void print_ec_number(const char* name, std::string_view number);

  const ShownFeature& shown_;
  FFJob& job_;
  const QualValueArray& values_;
  FFString& text_;
  QualifierStarts& starts_;
  // The databases already printed for this feature. It lasts over all slots, so the gene's
  // cross-references and the feature's own are counted together.
  std::set<std::string> shown_databases_;
};

void QualifierPrinter::print_slot(Slot slot, const SlotRow& row) {
  const char* name = row.name;
  // Is 0 if the slot holds something other than a number; only the rules for numbers and
  // structures use it.
  const int32_t number = values_.get<int32_t>(slot);
  switch (row.rule) {
    case PrintRule::text:
    case PrintRule::text_but_no_note:
    case PrintRule::exception:
    case PrintRule::bond:
    case PrintRule::site:
      return quoted(name, values_.text(slot));
    case PrintRule::lines:
      return quoted(name, values_.text(slot), Tildes::to_newline);
    case PrintRule::legal_text:
      return is_legal(slot) ? quoted(name, values_.text(slot)) : void();
    case PrintRule::bare_text:
      return bare(name, values_.text(slot));
    case PrintRule::flag:
      return flag(name);
    case PrintRule::number:
      // A number below 1 means that there is nothing to tell.
      if (number < 1) return;
      begin().add(name).add("=");
      if (slot == Slot::transl_table) {
        FF_www_gcode(job_, text_, number);
      } else {
        text_.add(std::to_string(number));
      }
      text_.add("\n");
      return;
    case PrintRule::texts:
    case PrintRule::texts_but_no_note:
      for (const std::string& value : values_.texts(slot)) quoted(name, value);
      return;
    case PrintRule::joined_texts: {
      std::string all;
      for (const std::string& value : values_.texts(slot))
        (all += all.empty() ? "" : "; ") += value;
      return quoted(name, all, Tildes::keep);
    }
    case PrintRule::ec_texts:
      for (const std::string& value : values_.texts(slot)) {
        // Two checks are in use: texts from a protein need only the right characters, while the
        // feature's own qualifiers below go through ValidateECnumber.
        if (!drops_illegal() || is_ec_text(value)) print_ec_number(name, value);
      }
      return;
    case PrintRule::ec_quals:
      return each_value(slot, [&](std::string_view value) {
        if (!drops_illegal() || ValidateECnumber(std::string(value).c_str())) {
          print_ec_number(name, value);
        }
      });
    case PrintRule::quals:
      return each_value(slot,
                        [&](std::string_view value) { quoted_own(name, FFString().add(value)); });
    case PrintRule::mobile_element:
      return each_value(slot, [&](std::string_view value) {
        if (!checks_values() || ValidateMobileElement(value))
          quoted_own(name, FFString().add(value));
      });
    case PrintRule::codon:  // (seq:"cug",aa:Ser)
      // The quotes around the codon belong to the value, so they are not turned into apostrophes.
      return each_value(slot, [&](std::string_view value) { bare(name, value, Quotes::keep); });
    case PrintRule::bare_quals:
      return each_value(slot, [&](std::string_view value) { bare(name, value); });
    case PrintRule::label: {
      bool is_over = false;  // behind the first that is none
      return each_value(slot, [&](std::string_view value) {
        // Once set, it stays set: labels before the first number are printed, that one and those
        // behind it are not.
        is_over |= checks_values() && has_text(value) && begins_with_number(value);
        if (!is_over) bare(name, value);
      });
    }
    case PrintRule::word:
      return bare_if_first(slot, is_one_word);
    case PrintRule::splice_site:
      return bare_if_first(slot, is_splice_site_text);
    case PrintRule::direction:
      return bare_if_first(slot, is_direction);
    case PrintRule::quoted_pieces:
      return each_piece(slot, [&](std::string_view value) { quoted(name, value); });
    case PrintRule::bare_pieces:
      return each_piece(slot, [&](std::string_view value) { bare(name, value); });
    case PrintRule::repeat_types:
      return each_piece(slot, [&](std::string_view value) {
        if (!checks_values() || is_repeat_type(value)) bare(name, value);
      });
    case PrintRule::compared:
      return each_piece(slot, [&](std::string_view value) {
        if (!checks_values() ||
            ValidateCompareQual(std::string(value).c_str(), shown_.international)) {
          bare(name, value);
        }
      });
    case PrintRule::replacement:
      return each_value(slot, [&](std::string_view value) {
        // Written by hand because quoted() skips blank values, while an empty replacement has a
        // meaning of its own: the residues are deleted.
        begin()
            .add("replace=\"")
            .FFAddOneString(has_text(value) ? value : "", Tildes::to_space, Quotes::to_apostrophes);
        text_.add("\"\n");
      });
    case PrintRule::repeat_unit:
      return each_value(slot, [&](std::string_view value) {
        // A range such as 1..10 stands without quotes, a unit given by its sequence or words with
        // them.
        if (slot == Slot::rpt_unit_range) {
          bare(name, flat_trimmed(value));
        } else {
          quoted(name, flat_trimmed(value));
        }
      });
    case PrintRule::code_breaks:
      return print_code_breaks();
    case PrintRule::anticodon:
      return print_anticodon();
    case PrintRule::citations:
      return print_citations();
    case PrintRule::db_xrefs:
      return print_cross_references(slot);
    case PrintRule::transcript_id:
    case PrintRule::protein_id:
      return print_product_id(slot, name, row.rule == PrintRule::transcript_id);
    case PrintRule::location:
      // Unlike location_text, this does not map the location to the stretch shown, since it tells
      // of a place on another sequence or protein.
      return quoted(name, FFFlatLoc(shown_.section.target, values_.get<const ValNode*>(slot), false,
                                    &job_.release_problem));
    case PrintRule::structure:
      return quoted(name, view(structure_name(number)));
    case PrintRule::codons: {
      // A result of 0 or less means that no codon was written to the buffer.
      char codons[64] = "";
      if (ComposeCodonsRecognizedString(values_.get<const TrnaExt*>(slot), codons, sizeof codons) >
          0) {
        quoted("codon_recognized", codons);
      }
      return;
    }
    case PrintRule::translation:
      return print_translation();
    case PrintRule::transcription:
      return print_residues(name,
                            values_.product ? shown_.feature.product : shown_.feature.location);
    case PrintRule::peptide:
      return print_residues(name, shown_.feature.location);
    case PrintRule::weight: {
      const double weight = MolWtForProtFeat(shown_.section.bioseq, shown_.feature);
      // The weight is at most 0 when it is not known, and no line appears then. Otherwise it is
      // rounded, so 1234.6 gives 1235.
      if (weight > 0.01) begin().add(name).add("=").add(std::to_string(std::lround(weight)) + "\n");
      return;
    }
    case PrintRule::illegal:
      for (const std::string& line : values_.texts(slot)) {
        // The line has its slash and quotes already, so begin() would double the slash and only
        // the offset is recorded.
        starts_.push_back(text_.size());
        text_.FFAddOneString(line, Tildes::to_space).add("\n");
      }
      return;
    case PrintRule::note:
      return print_terms_and_note();
    default:
      return;  // only in the note
  }
}

// Gives the location as printed, moved to the stretch shown if the job has one. The result is
// empty if nothing of it lies there, and callers then leave the qualifier out.
std::string QualifierPrinter::location_text(const SeqLoc* location) const {
  // Declared outside the condition because location points into it until the text is made.
  Owned<SeqLoc, SeqLocFree> mapped;
  if (job_.location) {
    mapped = in_shown_stretch(job_, location);
    if (!mapped) return "";
    location = mapped.get();
  }
  return FFFlatLoc(shown_.section.target, location, job_.master_style, &job_.release_problem);
}

void QualifierPrinter::print_ec_number(const char* name, std::string_view number) {
  if (!has_text(number)) return;
  FFString text = job_.FFGetString();
  FF_AddECnumber(job_, text, number);
  quoted_own(name, text);
}

void QualifierPrinter::print_code_breaks() {
  for (const CodeBreak& exception : each(values_.get<const CodeBreak*>(Slot::transl_except))) {
    const std::string symbol = residue_symbol(exception);
    // A location of several parts gives one qualifier for each, all with the same residue, and
    // parts outside the stretch shown are skipped.
    for (const SeqLoc& part : parts_of(exception.loc)) {
      const std::string position = location_text(&part);
      if (position.empty()) continue;
      begin().add("transl_except=(pos:").add(position).add(",aa:").add(symbol).add(")\n");
    }
  }
}

// Needs both the place and the amino acid. The symbol was stored by gather_trna, and only if it
// has a letter.
void QualifierPrinter::print_anticodon() {
  const SeqLoc* location = values_.get<const ValNode*>(Slot::anticodon);
  const std::string_view symbol = values_.text(Slot::trna_aa);
  if (!location || symbol.empty()) return;
  Owned<SeqLoc, SeqLocFree> plain;
  if (job_.mode == FLATMODE_RELEASE) {  // tells the place, but no strand
    // In this mode only a single interval can be told.
    if (location->choice != SEQLOC_INT) return;
    // The strand is changed in a copy, as the location itself belongs to the record.
    plain.reset(SeqLocCopy(location));
    record_of<SeqInt>(plain.get())->strand = STRAND_PLUS;
    location = plain.get();
  }
  const std::string position = location_text(location);
  if (!position.empty()) {
    begin().add("anticodon=(pos:").add(position).add(",aa:").add(symbol).add(")\n");
  }
}

void QualifierPrinter::print_citations() {
  const PubSet* set = values_.get<const ValNode*>(Slot::citation);
  // The map sorts the numbers and keeps each once: references 3, 1 and 3 print as [1] and [3].
  std::map<int32_t, int32_t> numbers;  // with those of the literature database
  std::set<int32_t> literature;
  for (const Pub& citation : each(set ? record_of<Pub>(set) : nullptr)) {
    const int32_t place = MatchRef(&citation, shown_.section.references);
    // Places count from 1, so 1 is taken off for the index; 0 or less means that the citation is
    // not in the list.
    if (place > 0) {
      const FFRefBlock& reference = *shown_.section.references[size_t(place) - 1];
      numbers.emplace(reference.serial, reference.facts.lmid);
    } else if (shown_.reference_collection && job_.mode != FLATMODE_RELEASE &&
               citation.choice == PUB_LMID) {
      literature.insert(citation.data.int_value);
    }
  }
  for (const auto& [number, known] : numbers) {
    begin().add("citation=[");
    // Without a literature number the address is empty, and the number is given with no page to
    // link to.
    text_.add_link(known > 0 ? page_address(job_, Page::literature, std::to_string(known)) : "",
                   std::to_string(number));
    text_.add("]\n");
  }
  for (const int32_t number : literature) {
    begin().add("citation=[LUMEDO ");
    FF_www_phuid(job_, text_, number);
    text_.add("]\n");
  }
}

bool QualifierPrinter::is_shown_database(const Dbtag& tag) const {
  const std::string_view name = view(tag.db);
  // These names are left out whether or not databases are checked. For "taxon" case does not
  // matter, for the other two it does.
  if (!has_text(name) || !tag.tag || Qel_StringICmp(tag.db, "taxon") == 0 || name == "PID" ||
      name == "KX") {
    return false;
  }
  if (!job_.has(ModeFlag::check_db_xrefs)) return true;
  const DatabaseName known = DbxrefIsValid(name);
  // A known name in the wrong capitals is refused as well, and some databases are shown only for
  // the reference collection or a genome with its products.
  return known.is_valid && !known.bad_capitals &&
         (!known.only_reference || shown_.reference_collection || shown_.product_set);
}

// Prints the tags of a slot that are worth showing, without those already told by the gene or by
// the product's number.
void QualifierPrinter::print_cross_references(Slot slot) {
  const auto gene_tags = each(values_.get<const ValNode*>(Slot::gene_db_xref));
  for (const ValNode& node : each(values_.get<const ValNode*>(slot))) {
    const auto* tag = record_of<Dbtag>(&node);
    if (!tag || !is_shown_database(*tag)) continue;
    const bool is_gene_s =
        std::any_of(gene_tags.begin(), gene_tags.end(), [&](const ValNode& other) {
          return other.data.pointer_value && DbtagMatch(tag, record_of<Dbtag>(&other));
        });
    // The gene's tags have a slot of their own, so the feature's own slot does not repeat them.
    if (slot == Slot::db_xref && is_gene_s) continue;
    const std::string value = number_text(tag->tag);
    // With product number 123 the tag "PID:v123" is skipped, as print_kx_number tells the same
    // number.
    if (values_.product_number > 0 &&
        Qel_StringICmp(value.c_str(), ("PID:v" + std::to_string(values_.product_number)).c_str()) ==
            0) {
      continue;
    }
    // One number of the gene is enough.
    const bool once = StringInStringList(view(tag->db), {"DadidAR", "InterimID"});
    // The insertion comes first in the condition, so that every printed database is noted. A
    // second tag is then skipped for the two listed names only.
    if (!shown_databases_.insert(tag->db).second && once) continue;
    begin().add("db_xref=\"");
    FF_www_db_xref(job_, text_, tag->db, value, shown_.section.bioseq);
    text_.add("\"\n");
  }
}

void QualifierPrinter::print_kx_number(int32_t number) {
  if (number <= 0) return;
  begin().add("db_xref=\"");
  FF_www_db_xref(job_, text_, "KX", std::to_string(number));
  text_.add("\"\n");
}

// The accession of the feature's product.
void QualifierPrinter::print_product_id(Slot slot, const char* name, bool is_nucleotide) {
  const auto print_id = [&](const std::string& accession, int32_t number) {
    begin().add(name).add("=\"");
    FF_www_nuc_or_prot_id(job_, text_, accession, number, is_nucleotide);
    text_.add("\"\n");
  };
  if (values_.product) {
    const int32_t number = values_.product_number;
    bool has_accession = false;
    for (const SeqId& id : each(values_.product->id)) {
      const bool is_public =
          is_international(id.choice) || id.choice == SEQID_OTHER || id.choice == SEQID_HARNIX;
      // A database's own identifier counts only if it is the single one worth showing and the
      // product has no identifiers of other kinds.
      const bool is_own_general =
          id.choice == SEQID_GENERAL && !IsSkippableDbtag(record_of<Dbtag>(&id)) &&
          view(record_of<Dbtag>(&id)->db) != "PID" && OnlyOneRealGeneral(values_.product->id);
      if (!is_public && !is_own_general) continue;
      const std::string accession = seqid_text(&id, SEQID_TEXT_ACC_VERSION);
      if (!has_text(accession)) continue;
      print_id(accession, number);
      has_accession = true;
    }
    // With no accession at all, the number takes its place.
    if (!has_accession && number > 0) print_id(std::to_string(number), number);
    return print_kx_number(number);
  }
  // The slot is filled here, since print() passes over empty ones and set_list stores no null, so
  // the identifier can be read at once.
  const SeqId* id = values_.get<const ValNode*>(slot);
  std::string accession;
  int32_t number = 0;
  if (id->choice == SEQID_KX) {
    number = id->data.int_value;
    accession = traced_accession(number);
    if (accession.empty()) accession = std::to_string(number);
  } else {
    accession = single_id_text(*id, SEQID_TEXT_ACC_VERSION);
    number = GetKXForSeqId(id);
  }
  if (drops_illegal() && ValidateAccn(accession.c_str()) != ACCN_VALID) {
    // A wrong accession is not printed but reported as a problem of the job, and the kx number
    // below is still told.
    job_.release_problem = true;
  } else if (has_text(accession)) {
    print_id(accession, number);
  }
  print_kx_number(number);
}

void QualifierPrinter::print_residues(const char* name, const SeqLoc* location) {
  // Gaps are written out, so the length fits the location. With no location the text is empty and
  // quoted() prints nothing.
  std::string letters = location ? streamed_letters(location, STREAM_EXPAND_GAPS) : "";
  Qel_StringUpper(letters.data());
  quoted(name, letters);
}

void QualifierPrinter::print_translation() {
  std::string letters;
  // The coding region is translated if the job demands it, or if no product was loaded and the job
  // allows that. Otherwise the letters are read from the product's location.
  const bool translates =
      job_.always_translate || (!values_.product && job_.translate_without_product);
  if (translates) {
    const Owned<ByteStore, Qel_BSFree> protein(ProteinFromCdRegionEx(&shown_.feature, true, false));
    if (protein) letters.assign(protein->content.begin(), protein->content.end());
    // The final stop is no residue, so "MK*" becomes "MK"; a lone "*" is kept.
    if (letters.size() > 1 && letters.ends_with('*')) letters.pop_back();
  } else if (shown_.feature.product) {
    letters = streamed_letters(shown_.feature.product, STREAM_EXPAND_GAPS | STREAM_CORRECT_INVAL);
  }
  // The qualifier was called for but has no letters. No line is printed, and the job learns of it
  // here.
  if (!has_text(letters)) job_.release_problem = true;
  quoted("translation", letters);
}

void QualifierPrinter::print_terms_and_note() {
  // Terms that the mode puts into the note are not printed here as qualifiers.
  if (!job_.has(ModeFlag::go_terms_in_note)) {
    for (const Slot slot : {Slot::GO_component, Slot::GO_function, Slot::GO_process}) {
      std::vector<GoTerm> terms = go_terms(values_.get<const UserField*>(slot));
      const char* name = slot_row(slot).name;
      // This mode gets one line for each category with all its terms, the others one line for each
      // term.
      if (job_.mode == FLATMODE_SERVICE) {
        quoted(name, GetCombinedGOtext(job_, std::move(terms)));
      } else {
        for (const GoTerm& term : terms) quoted(name, GetGOtext(job_, term));
      }
    }
  }
  if (!job_.has(ModeFlag::nomenclature_in_note)) {
    if (const auto* object = values_.get<const UserObject*>(Slot::nomenclature_uop)) {
      quoted("nomenclature", GetNomenclatureText(read_nomenclature(*object)));
    }
  }
  // The gene's nomenclature is printed whatever the mode says about that of the feature's user
  // object.
  if (const auto* names = values_.get<const GeneNomenclature*>(Slot::gene_nomenclature)) {
    quoted("nomenclature", GetNomenclature(*names));
  }
  const FFString note = feature_note(shown_, values_);
  // Not done through quoted(), since tildes become semicolons here, and a note without text gets
  // no line.
  if (has_text(note.text()))
    begin().add("note=\"").FFAddOneString(note, Tildes::to_semicolon).add("\"\n");
}

}  // namespace

void FormatFeatureBlockQuals(const ShownFeature& shown, const QualValueArray& values,
                             FFString& text, QualifierStarts& starts) {
  QualifierPrinter(shown, values, text, starts).print();
}

}  // namespace quorl
