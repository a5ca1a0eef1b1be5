/*
 * Gathers the qualifiers of a printed feature from the record's own list, its gene, code breaks,
 * identifiers, database references and citations. GetNonGeneQuals and ComposeCodeBreakQuals add to
 * the qualifiers and stack notes in the SortStruct; ComposeVQQuals comes after them, adds what the
 * gene tells and joins the stacked notes into one. The run's mode decides which identifiers and
 * databases may show. ComposeVQQuals also changes the gene and notes it is given, so a caller that
 * needs them again has to keep copies.
 */
#include "flatfile/legacy/features/qualifiers.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "flatfile/features/value_texts.h"
#include "flatfile/items.h"
#include "flatfile/legacy/entry_names.h"
#include "flatfile/legacy/features/notes.h"
#include "flatfile/legacy/location_text.h"
#include "flatfile/legacy/messages.h"
#include "flatfile/text/flat_text.h"
#include "objects/citation/publication.h"
#include "objects/features/feature.h"
#include "objects/features/gene_rna_protein.h"
#include "objects/general.h"
#include "objects/genetic_code.h"
#include "objects/ids/seqid.h"
#include "objects/outside.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "runtime/text/sgml.h"
#include "runtime/text/text.h"
#include "seqaccess/ids/display_label.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {
namespace {

// The order matters at the front: the first four are the protein databases counted below, and the
// first three have their references rewritten in Add_dbxref. Other names belong behind them. In
// strict mode the names also serve as the permitted beginnings of db_xref values.
constexpr const char* kDatabases[] = {"PIDe",
                                      "PIDd",
                                      "PIDv",
                                      "PID",
                                      "Jendral/RazuDazar",
                                      "ATCC",
                                      "ATCC(in host)",
                                      "ATCC(dna)",
                                      "BDGP_EST",
                                      "BDGP_INS",
                                      "PELMAX",
                                      "CK",
                                      "ZUZ",
                                      "Wonvar",
                                      "Prellax",
                                      "Yeltrin",
                                      "ENSEMBL",
                                      "ESTLIB",
                                      "FANTOM_DB",
                                      "FLYBASE",
                                      "GABI",
                                      "GDB",
                                      "GeneDB",
                                      "RaruVE",
                                      "KX",
                                      "GO",
                                      "GOA",
                                      "IFO",
                                      "IMGT/LIGM",
                                      "IMGT/HLA",
                                      "InterimID",
                                      "Interpro",
                                      "ISFinder",
                                      "JCM",
                                      "DadidAR",
                                      "MaizeDB",
                                      "MGD",
                                      "MGI",
                                      "MIM",
                                      "NextDB",
                                      "niaEST",
                                      "PIR",
                                      "PSEUDO",
                                      "RATMAP",
                                      "RiceGenes",
                                      "REMTREMBL",
                                      "RGD",
                                      "RZPD",
                                      "SGD",
                                      "SoyBase",
                                      "SPTREMBL",
                                      "SWISS-PROT",
                                      "taxon",
                                      "Quandor",
                                      "Hovrent",
                                      "WorfDB",
                                      "WormBase",
                                      "ZFIN"};
constexpr int kProteinDatabases = 4;  // at the front: identifiers of proteins

int place_in_databases(std::string_view name) {
  // Upper and lower case count as different; -1 stands for an unknown name.
  const auto found = std::ranges::find(kDatabases, name);
  return found == std::end(kDatabases) ? -1 : int(found - std::begin(kDatabases));
}

// Adds a citation's number for every publication of the entry that it names.
void add_citations(const VQEntry& entry, const SeqFeat& feature, Qualifiers& to) {
  const auto add = [&](const PubStruct& publication) {
    AddVQQual(to, "citation", "[" + std::to_string(publication.number) + "]");
  };
  // A feature without citations gets none, even if a publication lists it.
  if (!feature.cit) return;
  bool found = false;
  for (const Pub& citation : each(record_of<Pub>(feature.cit))) {
    // Takes the first publication whose label matches. A citation that matches none is passed
    // over.
    const auto match = std::ranges::find_if(entry.publications, [&](const PubStruct& one) {
      return PubLabelMatch(&citation, one.pub.get());
    });
    if (match == entry.publications.end()) continue;
    add(*match);
    found = true;
  }
  // The lists of features in the publications are a fallback, used when no citation matched by
  // label. They are searched for this very object by address, not for an equal one.
  if (found) return;
  for (const PubStruct& publication : entry.publications) {
    if (std::ranges::find(publication.features, &feature) != publication.features.end()) {
      add(publication);
    }
  }
}

// A KX number is shown as its accession where one is found, otherwise as plain digits: 123 gives
// "123".
std::string product_name(const SeqId* id) {
  if (id->choice != SEQID_KX) return seqid_text(id, SEQID_TEXT_ACC_VERSION);
  const std::string accession = accession_of_number(id->data.int_value);
  return accession.empty() ? std::to_string(id->data.int_value) : accession;
}

void add_kx_number(const Awp& run, int32_t number, PrintedFeature& to) {
  if (run.show_version) AddVQQual(to.qualifiers, "db_xref", "KX:" + std::to_string(number));
}

// Goes by the printed key, so the key must be settled before. Other keys than CDS get no
// identifiers here.
void AddPID(const Awp& run, PrintedFeature& to, bool is_reference) {
  const SeqId* id = to.key == "CDS" ? GetProductSeqId(to.product) : nullptr;
  if (!id) return;
  // On a reference entry the identifier is worked out from the number alone: the product isn't
  // looked up, and no db_xref with the number is added.
  if (id->choice == SEQID_KX && is_reference) {
    AddVQQual(to.qualifiers, "protein_id", product_name(id));
    return;
  }
  const Bioseq* product = BioseqFind(id);
  // When the product can't be found, its number is all that is shown, without a protein_id.
  if (!product) {
    const int32_t number = GetKXNumFromSip(id);
    if (number > 0) add_kx_number(run, number, to);
    return;
  }
  const SeqId *accession = nullptr, *number = nullptr;
  // Keeps the first identifier of either sort, in the order of the product's list.
  for (const SeqId& one : each(product->id)) {
    const bool is_accession = is_international(one.choice) || one.choice == SEQID_OTHER;
    if (is_accession && !accession) accession = &one;
    if (one.choice == SEQID_KX && !number) number = &one;
  }
  // An accession wins over a number for the protein_id. The loop further down still lists each KX
  // number as a db_xref.
  if (const SeqId* name = accession ? accession : number) {
    AddVQQual(to.qualifiers, "protein_id", product_name(name));
  } else if (run.version_checks) {
    post_error(kLegacyFlat, SEV_ERROR, 3, 2, "%s", "");
  }
  for (const SeqId& one : each(product->id)) {
    if (one.choice == SEQID_KX) add_kx_number(run, one.data.int_value, to);
  }
}

// Of what the reference collection knows of a transcript.
void Add_trid(PrintedFeature& to) {
  const SeqId* transcript = to.key == "mRNA" ? GetProductSeqId(to.product) : nullptr;
  if (transcript) AddVQQual(to.qualifiers, "transcript_id", product_name(transcript));
}

// The number of a coding region's genetic code; 0 when the record leaves it to a qualifier.
int32_t genetic_code(const SeqFeat& feature) {
  if (feature.data.choice != SEQFEAT_CDREGION) return 0;
  const GeneticCode* code = record_of<CdRegion>(feature.data)->code;
  // The first part that is a numeric id decides. A code given in another form yields 0, as does a
  // region without one.
  for (const ValNode& part : each(code ? record_of<ValNode>(code) : nullptr)) {
    if (part.choice == GENCODE_ID) return part.data.int_value;
  }
  return 0;
}

// Does the location leave it to a qualifier to tell that the feature is partial?
bool FlatAnnotPartial(const PrintedFeature& feature) {
  const std::string& text = feature.location_text;
  // "<1..206" tells it already, so the answer is false; "1..206" leaves it to a qualifier if the
  // location has no fuzz either.
  const bool is_told = text.find_first_of("<>") != text.npos || text.find("replace") != text.npos;
  return !is_told && !LookForFuzz(feature.location);
}

}  // namespace

bool is_known_database(const char* name) { return place_in_databases(view(name)) >= 0; }

std::string reference_text(const Dbtag& tag) {
  const std::string database(view(tag.db));
  if (database.empty() || !tag.tag) return "";
  // A text wins over a number, and the number 0 counts as none: "taxon" with 9606 gives
  // "taxon:9606", with 0 it gives an empty string.
  if (tag.tag->str) return database + ":" + tag.tag->str;
  return tag.tag->id == 0 ? "" : database + ":" + std::to_string(tag.tag->id);
}

void Add_dbxref(const Awp& run, const SeqFeat& feature, PrintedFeature& to) {
  const bool is_coding = feature.data.choice == SEQFEAT_CDREGION;
  for (const ValNode& node : each(feature.dbxref)) {
    if (!node.data.pointer_value) continue;
    const auto& tag = *record_of<Dbtag>(&node);
    const int place = place_in_databases(view(tag.db));
    // For features other than coding regions, unknown databases pass outside strict mode, and
    // those of protein identifiers never do. A coding region shows them all.
    const bool is_wanted = place < 0 ? run.mode != MODE_STRICT : place >= kProteinDatabases;
    std::string text = reference_text(tag);
    // The test for an empty text has to precede the swap, which reaches for the fourth and fifth
    // characters.
    if (text.empty() || !(is_coding || is_wanted)) continue;
    // The numbers of three of them share a name: "PIDe:12" is "PID:e12".
    if (place >= 0 && place < kProteinDatabases - 1 && !tag.tag->str) std::swap(text[3], text[4]);
    AddVQQual(to.qualifiers, "db_xref", text);
  }
}

// Takes the gene's references whatever the mode and the database, unlike Add_dbxref.
void GetDBXrefFromGene(const GeneRef& gene, PrintedFeature& to) {
  for (const ValNode& tag : each(gene.db)) {
    if (!tag.data.pointer_value) continue;
    const std::string text = reference_text(*record_of<Dbtag>(&tag));
    if (!text.empty()) AddVQQual(to.qualifiers, "db_xref", text);
  }
}

void GetNonGeneQuals(const Awp& run, const SeqFeat& feature, PrintedFeature& to,
                     NoteStruct& notes) {
  // These are skipped below. ComposeVQQuals adds the first five from the GeneStruct, so copying
  // them here could show them twice.
  constexpr std::string_view kFromGene[] = {"gene", "product",   "standard_name",
                                            "map",  "EC_number", "anticodon"};
  const std::string evidence = feature.exp_ev == 1   ? "experimental"
                               : feature.exp_ev == 2 ? "not_experimental"
                                                     : "";
  const int32_t code = genetic_code(feature);
  for (const VQQual& qualifier : each(feature.qual)) {
    const std::string_view name = view(qualifier.qual), value = view(qualifier.val);
    if (std::ranges::find(kFromGene, name) != std::end(kFromGene)) continue;
    // With code 4 in the region, a qualifier "11" is dropped, with a warning if messages are on;
    // GetGeneticCode is what adds the 4. With code 0 the qualifier is kept.
    if (name == "transl_table" && code > 0) {  // the coding region's own code holds
      if (run.error_messages && value != std::to_string(code)) {
        post_error(kLegacyFlat, SEV_WARNING, 6, 4, "%s", "");
      }
      continue;
    }
    // Notes are stacked rather than printed, so that ComposeVQQuals can join them and drop
    // repeats.
    if (name == "note") {
      NoteToCharPtrStack(notes, value);
    } else if (name == "evidence") {
      std::string own(value);
      // Just these two spellings are lowered; a mixed one such as "Experimental" stays as it is.
      if (value == "EXPERIMENTAL" || value == "NOT_EXPERIMENTAL") Qel_StringLower(own.data());
      AddVQQual(to.qualifiers, name, evidence.empty() ? own : evidence);
    } else if (name == "db_xref" && run.mode == MODE_STRICT &&
               std::ranges::none_of(
                   kDatabases, [&](const char* database) { return value.starts_with(database); })) {
      // In strict mode a reference is dropped unless its value begins with a name from the table.
      continue;
    } else {
      AddVQQual(to.qualifiers, qualifier);
    }
  }
  if (!evidence.empty()) AddVQQual(to.qualifiers, "evidence", evidence);
}

void ComposeVQQuals(const Awp& run, const VQEntry& entry, SortStruct& from, PrintedFeature& to) {
  const SeqFeat& feature = *from.feature;
  GeneStruct& gene = from.gene;
  // What is collected here ends up before the qualifiers that `to` has already, in the order of
  // the calls: gene first, citations last.
  Qualifiers front;
  const auto present = [&](const char* name) {
    return VQQualPresent(name, front) || VQQualPresent(name, to.qualifiers);
  };
  const auto add_new = [&](const char* name, const std::string& value) {
    // Name and value must both agree to stop it, so a second EC_number with another value is
    // added.
    const bool known = std::ranges::any_of(to.qualifiers, [&](const PrintedQualifier& one) {
      return one.name == name && one.value == value;
    });
    if (!known) AddVQQual(front, name, value);
  };

  if (!gene.name.empty() && !present("gene")) {
    // One character more than the name, for the closing zero.
    std::vector<char> plain(gene.name.size() + 1);
    Qel_Sgml2Ascii(gene.name.c_str(), plain.data(), plain.size());
    AddVQQual(front, "gene", plain.data());
  }
  // With no product present, "A" and "B" give the product "A" and a note "B". With one present,
  // both go to the notes.
  for (const std::string& product : gene.products) {
    if (!present("product")) {
      AddVQQual(to.qualifiers, "product", product);
    } else {
      NoteToCharPtrStack(from.notes, product);
    }
  }
  // Notes don't repeat the first product, which is the one that shows.
  const auto shown = std::ranges::find(to.qualifiers, "product", &PrintedQualifier::name);
  if (shown != to.qualifiers.end()) {
    // The composer of the note compares with the first product alone. If "A" shows and the gene
    // lists "A" and "B", both were stacked above, and this drops "A" again. The insertion has to
    // wait until the loop over the products is done, as it invalidates their iterators.
    gene.products.insert(gene.products.begin(), shown->value.value_or(""));
  }
  for (const std::string& name : gene.standard_names) add_new("standard_name", name);
  for (const std::string& number : gene.ec_numbers) add_new("EC_number", number);
  for (const std::string& function : gene.functions) add_new("function", function);
  // The map is shown on the gene itself, or on other features when genes aren't printed.
  if (!gene.map.empty() && (!run.show_gene || to.key == "gene")) add_new("map", gene.map);
  // No value at all, which is not the same as an empty one.
  if (gene.pseudo && !present("pseudo")) AddVQQual(front, "pseudo", std::nullopt);
  // Stacked before the note is composed in the next step; anything stacked after that would be
  // lost.
  if (const std::string match = MakeVQSelectNote(feature); !match.empty()) {
    NoteToCharPtrStack(from.notes, match);
  }
  const std::string note = ComposeNoteFromNoteStruct(from.notes, &gene);
  if (!note.empty()) AddVQQual(front, "note", note);

  if (run.mode != MODE_NO_LOCAL_STRICT) {
    // The first two letters of the entry's reference accession choose the treatment. "NP" gets
    // transcript identifiers but doesn't count as a reference for AddPID.
    const std::string_view kind = reference_accession(*entry.sequence).substr(0, 2);
    AddPID(run, to, kind == "NT" || kind == "NC" || kind == "NG");
    if (kind == "NT" || kind == "NG" || kind == "NC" || kind == "NP") Add_trid(to);
    Add_dbxref(run, feature, to);
  }
  add_citations(entry, feature, front);
  // The strings are moved out, so `front` must not be read from here on.
  to.qualifiers.insert(to.qualifiers.begin(), std::make_move_iterator(front.begin()),
                       std::make_move_iterator(front.end()));
  // Comes last so that it covers the qualifiers from both lists. A value "120" becomes "GDB:120"
  // under the name db_xref.
  for (PrintedQualifier& qualifier : to.qualifiers) {
    if (qualifier.name != "gdb_xref") continue;
    qualifier.name = "db_xref";
    qualifier.value = "GDB:" + qualifier.value.value_or("");
  }
}

// Adds a transl_except for each part of a code break's location that can be written. The feature's
// data must be a CdRegion.
void ComposeCodeBreakQuals(const Awp& run, const VQEntry& entry, SortStruct& from,
                           PrintedFeature& to) {
  const auto& region = *record_of<CdRegion>(from.feature->data);
  size_t number = 0;
  for (const CodeBreak& exception : each(region.code_break)) {
    const std::string symbol = residue_symbol(exception);
    const SeqLoc* location = exception.loc;
    // The mapped locations run in step with the code breaks, and the index advances even at a
    // null. With a, null and c for three breaks, the second is skipped and the third still gets c.
    // The loop ends when the list runs out.
    if (from.mapped_location) {
      if (number == from.extra_locations.size()) break;
      location = from.extra_locations[number++].get();
      if (!location) continue;
    }
    for (const SeqLoc& part : parts_of(location)) {
      const auto position = FlatLoc(entry.sequence, &part);
      if (position) {
        AddVQQual(to.qualifiers, "transl_except", "(pos:" + *position + ",aa:" + symbol + ")");
      } else if (run.error_messages) {
        // The owner frees the printed location after the message.
        const Owned<char> place(SeqLocPrint(&part));
        post_error(kLegacyFlat, SEV_WARNING, 6, 6, "Invalid Code-break.location: %s",
                   place ? place.get() : "");
      }
    }
    // Stacked once for each such break; the composer of the note drops the repeats.
    if (symbol == "Sec") NoteToCharPtrStack(from.notes, "selenocysteine");
  }
}

void GetGeneticCode(const SeqFeat& coding_region, PrintedFeature& to) {
  const int32_t code = genetic_code(coding_region);
  // Codes 0 and 1 add nothing; 11 gives transl_table "11".
  if (code > 1) AddVQQual(to.qualifiers, "transl_table", std::to_string(code));
}

void LookForPartialImpFeat(PrintedFeature& feature) {
  // A qualifier "partial" is taken out in any case and counts like the flag. The flag then holds
  // only if the location doesn't tell it: with "<1..90" it is cleared, with "1..90" and no fuzz it
  // is set. A feature with neither is left alone.
  const size_t removed = std::erase_if(
      feature.qualifiers, [](const PrintedQualifier& one) { return one.name == "partial"; });
  if (removed > 0 || feature.partial) feature.partial = FlatAnnotPartial(feature);
}

}  // namespace quorl
