#include "flatfile/features/value_texts.h"

#include <algorithm>

#include "flatfile/items.h"
#include "flatfile/text/links.h"
#include "objects/features/feature.h"
#include "objects/features/feature_definitions.h"
#include "objects/features/gene_rna_protein.h"
#include "runtime/text/text.h"
#include "search_api/report/report_links.h"
#include "seqaccess/flat_terms/amino_acid_names.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/locations/strands.h"

namespace quorl {

namespace {

constexpr const char* kExceptions[] = {"RNA editing", "reasons given in citation",
                                       "rearrangement required for product"};
constexpr const char* kReferenceExceptions[] = {
    "alternative processing",
    "artificial frameshift",
    "nonconsensus splice site",
    "modified codon recognition",
    "alternative start codon",
    "dicistronic gene",
    "unclassified transcription discrepancy",
    "unclassified translation discrepancy",
    "mismatches in transcription",
    "mismatches in translation",
    "adjusted for low-quality genome",
    "transcribed product replaced",
    "translated product replaced",
    "transcribed pseudogene",
    "annotated by transcript or proteomic data",
    "heterogeneous population sequenced",
    "low-quality sequence region",
    "unextendable partial coding region",
};

bool may_splice_in_trans(uint8_t subtype) {
  switch (subtype) {
    case FEATDEF_GENE:
    case FEATDEF_CDS:
    case FEATDEF_PRERNA:
    case FEATDEF_MRNA:
    case FEATDEF_TRNA:
    case FEATDEF_OTHERRNA:
    case FEATDEF_3CLIP:
    case FEATDEF_3UTR:
    case FEATDEF_5CLIP:
    case FEATDEF_5UTR:
      return true;
    default:
      return false;
  }
}

void add_go_head(const FFJob& job, FFString& text, const GoTerm& term) {
  const std::string address =
      has_text(term.id) ? page_address(job, Page::go_term, MakeURLSafe(term.id)) : "";
  if (has_text(term.id)) text.add("GO:").add_link(address, term.id);
  if (has_text(term.text)) text.add(" - ").add_link(address, term.text);
}

void add_go_tail(const FFJob& job, FFString& text, const GoTerm& term) {
  if (has_text(term.evidence)) text.add(" [Evidence ").add(term.evidence).add("]");
  if (const int32_t number = term.literature_number) {
    text.add(" [LMID ");
    FF_www_phuid(job, text, number);
    text.add("]");
  } else if (has_text(term.reference)) {
    const std::string address = page_address(job, Page::go_reference, MakeURLSafe(term.reference));
    text.add(" [GO Ref ").add_link(address, term.reference).add("]");
  }
}

// How many sequences a list of objects names.
int32_t count_accessions(const UserField& field) {
  if (field.choice != USERFIELD_OBJECTS) return 0;
  int32_t count = 0;
  for (const UserObject& object : each(static_cast<UserObject*>(field.data.pointer_value))) {
    for (const UserField& part : each(object.data)) count += has_label(part, "accession");
  }
  return count;
}

std::string counted(int32_t count, const char* noun) {
  return std::to_string(count) + " " + noun + (count > 1 ? "s" : "");
}

}  // namespace

GoTerm read_go_term(const UserField* fields) {
  GoTerm term;
  for (const UserField& field : each(fields)) {
    const bool is_number = field.choice == USERFIELD_INT;
    if (has_label(field, "text string")) {
      term.text = text_of(field);
    } else if (has_label(field, "go id")) {
      term.id = is_number ? std::to_string(field.data.int_value) : std::string(text_of(field));
    } else if (has_label(field, "lumedo id") && is_number) {
      term.literature_number = field.data.int_value;
    } else if (has_label(field, "go ref")) {
      term.reference = text_of(field);
    } else if (has_label(field, "evidence")) {
      term.evidence = text_of(field);
    }
  }
  return term;
}

std::vector<GoTerm> go_terms(const UserField* category) {
  std::vector<GoTerm> terms;
  for (const UserField& term : each(fields_of(category))) {
    if (term.choice == USERFIELD_FIELDS) terms.push_back(read_go_term(fields_of(&term)));
  }
  return terms;
}

FFString GetGOtext(const FFJob& job, const GoTerm& term) {
  FFString text = job.FFGetString();
  add_go_head(job, text, term);
  add_go_tail(job, text, term);
  return text.stripped();
}

FFString GetCombinedGOtext(const FFJob& job, std::vector<GoTerm> terms) {
  std::erase_if(terms, [](const GoTerm& term) { return !has_text(term.text); });
  std::stable_sort(terms.begin(), terms.end(), [](const GoTerm& a, const GoTerm& b) {
    const int order = Qel_StringICmp(a.text.c_str(), b.text.c_str());
    if (order) return order < 0;
    // Those without a number come last.
    return static_cast<uint32_t>(a.literature_number) - 1 <
           static_cast<uint32_t>(b.literature_number) - 1;
  });
  FFString text = job.FFGetString();
  const GoTerm* previous = nullptr;
  for (const GoTerm& term : terms) {
    if (!previous || Qel_StringICmp(previous->text.c_str(), term.text.c_str()) != 0) {
      if (previous) text.add("; ");
      add_go_head(job, text, term);
    }
    add_go_tail(job, text, term);
    previous = &term;
  }
  return text.stripped();
}

Nomenclature read_nomenclature(const UserObject& object) {
  Nomenclature names;
  if (!is_type(object, "OfficialNomenclature")) return names;
  const auto read = [&](const char* label, std::string& to) {
    const std::string_view text = field_text(object, label);
    if (has_text(text)) to = text;
  };
  read("Symbol", names.symbol);
  read("Name", names.name);
  read("DataSource", names.source);
  read("Status", names.status);
  return names;
}

std::string GetNomenclatureText(const Nomenclature& names) {
  if (!has_text(names.symbol)) return "";
  std::string text = names.status + " Symbol: " + names.symbol;
  if (has_text(names.name)) text += " | Name: " + names.name;
  if (has_text(names.source)) text += " | Provided by: " + names.source;
  return text;
}

std::string GetNomenclature(const GeneNomenclature& names) {
  Nomenclature copy;
  if (names.status == 1) copy.status = "Official";
  if (names.status == 2) copy.status = "Interim";
  copy.symbol = view(names.symbol);
  copy.name = view(names.name);
  if (names.source && has_text(view(names.source->db)) && names.source->tag) {
    copy.source = names.source->db + (":" + number_text(names.source->tag));
  }
  return GetNomenclatureText(copy);
}

std::string GetStrFormRNAEvidence(const UserObject& object) {
  if (!is_type(object, "ModelEvidence")) return "";
  struct Kind {
    const char *label, *noun;
    int32_t count = 0, given = 0;
  } kinds[] = {{"mRNA", "mRNA"}, {"EST", "EST"}, {"Protein", "Protein"}};
  std::string_view method;
  const UserField* counts = nullptr;
  for (const UserField& field : each(object.data)) {
    if (has_label(field, "Method")) method = text_of(field);
    if (has_label(field, "Counts") && field.choice == USERFIELD_FIELDS) counts = &field;
    for (Kind& kind : kinds) {
      if (has_label(field, kind.label)) kind.count += count_accessions(field);
    }
  }
  for (const UserField& field : each(fields_of(counts))) {
    for (Kind& kind : kinds) {
      if (has_label(field, kind.label) && field.choice == USERFIELD_INT) {
        kind.given = field.data.int_value;
      }
    }
  }
  // They hold instead of those of the listed accessions, unless they say nothing.
  if (std::ranges::any_of(kinds, &Kind::given)) {
    for (Kind& kind : kinds) kind.count = kind.given;
  }
  std::string text = "Derived by automated computational analysis";
  if (has_text(method)) text += " using gene prediction method: " + std::string(method);
  text += ".";
  const char* separator = " Supporting evidence includes similarity to: ";
  for (const Kind& kind : kinds) {
    if (kind.count <= 0) continue;
    text += separator + counted(kind.count, kind.noun);
    separator = ", ";
  }
  return text;
}

std::string residue_symbol(const CodeBreak& exception) {
  const uint8_t alphabet = exception.aa.choice + 1;  // the types of a tRNA begin with one more
  const std::string symbol = Get3LetterSymbol(alphabet, uint8_t(exception.aa.value.int_value));
  return symbol.empty() ? "OTHER" : symbol;
}

ExceptionTexts ParseException(std::string_view text, bool is_reference_collection, bool relaxed,
                              uint8_t subtype) {
  ExceptionTexts result;
  const auto append = [](std::string& list, std::string_view piece) {
    if (!list.empty()) list += ", ";
    list += piece;
  };
  while (!text.empty()) {
    const size_t end = std::min(text.find(','), text.size());
    const std::string piece(flat_trimmed(text.substr(0, end)));
    text.remove_prefix(std::min(end + 1, text.size()));
    if (piece.empty()) continue;
    bool is_told = relaxed;  // by the qualifier /exception
    if (StringInStringList(piece, kExceptions)) {
      is_told |= is_reference_collection || subtype == FEATDEF_CDS;
    } else if (StringInStringList(piece, kReferenceExceptions)) {
      is_told |= is_reference_collection;
      const bool has_reasons =
          Qel_StringICmp(piece.c_str(), "annotated by transcript or proteomic data") == 0;
      if (!is_told && has_reasons) append(result.exception, "reasons given in citation");
    } else if (Qel_StringICmp(piece.c_str(), "ribosomal slippage") == 0) {
      if (subtype == FEATDEF_CDS) {
        result.ribosomal_slippage = true;
        continue;
      }
      is_told = false;
    } else if (Qel_StringICmp(piece.c_str(), "trans-splicing") == 0) {
      if (may_splice_in_trans(subtype)) {
        result.trans_splicing = true;
        continue;
      }
      is_told = false;
    }
    append(is_told ? result.exception : result.note, piece);
  }
  return result;
}

bool LocStrandsMatch(const SeqLoc* a, const SeqLoc* b) {
  return a && b && StrandsMatch(SeqLocStrand(a), SeqLocStrand(b));
}

}  // namespace quorl
