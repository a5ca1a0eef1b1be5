/*
 * Words the sentences that comments are made of, from the descriptors, user objects and pieces of
 * a sequence. Functions such as genome_build and GetAnnotationComment gather facts first;
 * add_build_sentence and add_model_sentence then write them out. Where there is nothing to say,
 * the gathered strings stay empty, so that a caller can ask before it opens a paragraph. The fixed
 * texts mark their line ends with tildes, which AddHTGSCommentString resolves as it writes.
 */
#include "flatfile/comments/sentences.h"

#include <vector>

#include "flatfile/citation/citation_parts.h"
#include "flatfile/items.h"
#include "flatfile/text/links.h"
#include "objects/content_visitors.h"
#include "objects/features/feature.h"
#include "objects/features/gene_rna_protein.h"
#include "objects/organism.h"
#include "objects/sequence.h"
#include "objects/visitors.h"
#include "objmgr/entries.h"
#include "runtime/text/text.h"
#include "search_api/report/report_links.h"
#include "seqaccess/ids/accession_class.h"
#include "seqaccess/records/delta_gaps.h"
#include "seqaccess/records/record_texts.h"

namespace quorl {

namespace {

struct PartListing {
  int32_t segments = 0, gaps = 0;
  std::string text;
};

// Asks twice: the first call counts, and the second fills a buffer whose size rests on these
// counts, 80 characters for each segment and gap and one for the closing zero.
PartListing list_parts(const Bioseq* sequence) {
  PartListing parts;
  if (!CountGapsInDeltaSeq(sequence, &parts.segments, &parts.gaps)) return parts;
  std::vector<char> buffer(static_cast<size_t>(parts.segments + parts.gaps) * 80 + 1);
  CountGapsInDeltaSeq(sequence, nullptr, nullptr, nullptr, nullptr, buffer.data(), buffer.size());
  parts.text = buffer.data();
  return parts;
}

constexpr char kUnassembled[] =
    "* sequencing reads that have not been assembled into~"
    "* contigs. Runs of N are used to separate the reads~"
    "* and the order in which they appear is completely~"
    "* arbitrary. Low-pass sequence sampling is useful for~"
    "* identifying clones that may be gene-rich and allows~"
    "* overlap relationships among clones to be deduced.~"
    "* However, it should not be assumed that this clone~"
    "* will be sequenced to completion. In the event that~"
    "* the record is updated, the accession number will~"
    "* be preserved.";
// Begins in the middle of a sentence, because draft_note puts the number of pieces before it;
// kOrdered does the same.
constexpr char kUnordered[] =
    " contigs. The true order of the pieces~"
    "* is not known and their order in this sequence record is~"
    "* arbitrary. Gaps between the contigs are represented as~"
    "* runs of N, but the exact sizes of the gaps are unknown.";
// The leading tilde closes the line before, whether that is the end of the contig text or the bare
// "working draft" sentence.
constexpr char kWillBeUpdated[] =
    "~* This record will be updated with the finished sequence~"
    "* as soon as it is available and the accession number will~"
    "* be preserved.";
constexpr char kOrdered[] =
    " contigs. Gaps between the contigs~"
    "* are represented as runs of N. The order of the pieces~"
    "* is believed to be correct as given, however the sizes~"
    "* of the gaps between them are based on estimates that have~"
    "* provided by the submittor.";
constexpr char kWillBeReplaced[] =
    "~* This sequence will be replaced~"
    "* by the finished sequence as soon as it is available and~"
    "* the accession number will be preserved.";

// The two digits of a whole-genome accession that count its versions.
std::string_view project_version(std::string_view name) {
  // "ABCD01000000" gives "01". In a name of 15 characters three more go first, so
  // "NZ_ABCD01000000" gives "01" too. Names of other lengths give an empty text.
  if (name.size() == 12 || name.size() == 13) return name.substr(4, 2);
  return name.size() == 15 ? name.substr(7, 2) : std::string_view();
}

// Support by mRNA or EST can be told in two ways: by a field of that label, or by a count under
// "Counts". Where several objects carry the evidence, the last contig and method stay, while the
// support adds up.
ModelEvidence DoGetAnnotationComment(Bioseq* sequence) {
  ModelEvidence evidence;
  each_descriptor<UserObject>(sequence, DESCR_USER, [&](UserObject& object, const ItemRef&) {
    if (!FindUopByTag(&object, "ModelEvidence")) return;
    for (const UserField& field : each(object.data)) {
      const std::string_view label = label_of(field);
      if (label == "Contig Name") evidence.contig = text_of(field);
      if (label == "Method") evidence.method = text_of(field);
      evidence.has_mrna |= label == "mRNA";
      evidence.has_est |= label == "EST";
      if (label != "Counts") continue;
      for (const UserField& count : each(fields_of(&field))) {
        // A count of zero is no support and must not bring "supported by" into the sentence.
        if (count.choice != USERFIELD_INT || count.data.int_value <= 0) continue;
        evidence.has_mrna |= label_of(count) == "mRNA";
        evidence.has_est |= label_of(count) == "EST";
      }
    }
  });
  // The contig is the key to the whole: without it method and support are dropped too, and callers
  // need to test just this field.
  if (!has_text(evidence.contig)) return {};
  return evidence;
}

// The build and its version, as the user object "GenomeBuild" tells them; empty for none.
std::string_view GetGenomeBuildNumber(const UserObject& object) {
  // The first field that fits wins. "ZORV build 37.2" under "Annotation" yields "37.2"; with
  // nothing behind the prefix the search goes on.
  static constexpr std::string_view kPrefix = "ZORV build ";
  for (const UserField& field : each(object.data)) {
    const std::string_view text = text_of(field);
    if (has_label(field, "ZorvAnnotation") && has_text(text)) return text;
    if (has_label(field, "Annotation") && begins_with(text, kPrefix) &&
        has_text(text.substr(kPrefix.size()))) {
      return text.substr(kPrefix.size());
    }
  }
  return {};
}
std::string_view GetGenomeVersionNumber(const UserObject& object) {
  for (const UserField& field : each(object.data)) {
    if (has_label(field, "ZorvVersion") && has_text(text_of(field))) return text_of(field);
  }
  return {};
}

// The number that a gene has in the databases of genes, the last one that is listed.
void FindDadidAr(const ValNode* tags, std::string& number) {
  for (const ValNode& node : each(tags)) {
    const auto* tag = record_of<Dbtag>(&node);
    if (tag && tag->tag &&
        (Qel_StringICmp(tag->db, "DadidAR") == 0 || Qel_StringICmp(tag->db, "InterimID") == 0)) {
      number = number_text(tag->tag);
    }
  }
}

struct GeneAndLocus {
  std::string_view gene;
  std::string locus_number, taxon;  // the latter may be empty
};

// The last gene of the record that holds the sequence; none when it lacks a name or number.
std::optional<GeneAndLocus> GetGeneAndLocus(Bioseq* sequence) {
  // Looks through the whole top entry and not just this sequence, so the gene may be annotated on
  // another sequence of the same entry.
  const SeqFeat* last = nullptr;
  each_feature_in(top_entry_of(sequence), [&](const SeqFeat& feature) {
    if (feature.data.choice == SEQFEAT_GENE) last = &feature;
  });
  const auto* gene = last ? record_of<GeneRef>(last->data) : nullptr;
  if (!gene) return std::nullopt;
  GeneAndLocus found;
  found.gene = view(gene->locus);
  // A gene without a name of its own goes by its first synonym.
  if (!has_text(found.gene) && gene->syn) found.gene = view(record_of<char>(gene->syn));
  FindDadidAr(last->dbxref, found.locus_number);
  // Runs second on the same string, so a number given by the gene itself replaces one from the
  // feature's references; if the gene gives none, the earlier one stays.
  FindDadidAr(gene->db, found.locus_number);
  if (!has_text(found.gene) || !has_text(found.locus_number)) return std::nullopt;
  const auto source = first_descriptor<BioSource>(sequence, DESCR_SOURCE);
  for (const ValNode& node : each(source && source->org ? source->org->db : nullptr)) {
    const auto* tag = record_of<Dbtag>(&node);
    if (tag && tag->tag && view(tag->db) == "taxon") found.taxon = number_text(tag->tag);
  }
  return found;
}

// The page that tells what a prediction rests on; empty when its gene can't be named.
std::string evidence_address(const FFJob& job, Bioseq* sequence, const std::string& contig) {
  // The search for the gene walks the entry, so it is left out when there is no page to link to.
  const std::string start = page_address(job, Page::model_evidence);
  const auto found = start.empty() ? std::nullopt : GetGeneAndLocus(sequence);
  if (!found) return "";
  // The contig comes already fit for an address from add_model_sentence; gene, number and taxon
  // are made so here.
  std::string address = start + "contig=" + contig + "&gene=" + MakeURLSafe(found->gene) +
                        "&lid=" + MakeURLSafe(found->locus_number);
  if (has_text(found->taxon)) address += "&taxid=" + MakeURLSafe(found->taxon);
  return address;
}

}  // namespace

void AddHistCommentString(const FFJob& job, FFString& text, std::string_view prefix,
                          std::string_view message, const Date* date, const SeqId* ids,
                          bool is_nucleotide) {
  // Gathered before anything is written, because the opening depends on how many there are: one
  // gives "On" and the day, two or more give "On or before". Identifiers of other kinds and the
  // number 0 are left out.
  std::vector<int32_t> numbers;
  for (const SeqId& id : each(ids)) {
    if (id.choice == SEQID_KX && id.data.int_value != 0) numbers.push_back(id.data.int_value);
  }
  const std::string day = asn2vq_PrintDate(date);
  text.add(prefix).add(numbers.size() > 1 ? " or before " : " ").add(day.empty() ? "?" : day);
  text.add(" ").add(message);
  if (numbers.empty()) {
    text.add(" kx:?");
    return;
  }
  // Numbers 5 and 7 come out as " kx:5, kx:7" and the closing period.
  for (size_t i = 0; i < numbers.size(); ++i) {
    text.add(i > 0 ? ", kx:" : " kx:");
    FF_www_accession(job, text, std::to_string(numbers[i]), is_nucleotide);
  }
  text.add(".");
}

std::string draft_note(const Bioseq* sequence, uint8_t technique, ContigCount count) {
  const PartListing parts = list_parts(sequence);
  // The two ways agree for 7 segments with 3 gaps, which is 4 either way. They part when pieces
  // touch without a gap: 9 segments with 3 gaps are 4 by gaps and 6 by segments.
  const std::string pieces =
      std::to_string(count == ContigCount::by_gaps ? parts.gaps + 1 : parts.segments - parts.gaps);
  const bool has_parts = parts.segments > 0;
  std::string text;
  switch (technique) {
    case TECH_HTGS_0:
      // Without parts this note would have nothing to count. The working draft below still has its
      // general sentences and leaves out only the number of contigs.
      if (!has_parts) return "";
      return "* NOTE: This record contains " + pieces + " individual~" + kUnassembled + "~" +
             parts.text;
    case TECH_HTGS_1:
    case TECH_HTGS_2: {
      const bool ordered = technique == TECH_HTGS_2;
      text = "* NOTE: This is a \"working draft\" sequence.";
      if (has_parts) {
        text += " It currently~* consists of " + pieces + (ordered ? kOrdered : kUnordered);
      }
      return text + (ordered ? kWillBeReplaced : kWillBeUpdated) + "~" + parts.text;
    }
    default: {
      // Techniques below TECH_EST give no text, nor does one for which StringForSeqTech has no
      // name.
      const char* method = technique >= TECH_EST ? StringForSeqTech(technique) : nullptr;
      return method ? "Method: " + std::string(method) : "";
    }
  }
}

void AddHTGSCommentString(FFString& text, const Bioseq* sequence, uint8_t technique) {
  const std::string comment = draft_note(sequence, technique, ContigCount::by_gaps);
  // The test keeps a lone period from being written; add_molecule_facts relies on the text staying
  // empty then.
  if (has_text(comment))
    text.FFAddOneString(comment, Tildes::to_newline, Quotes::to_apostrophes).FFAddPeriod();
}

void AddWGSMasterCommentString(FFString& text, Bioseq* sequence, std::string_view accession,
                               std::string_view name) {
  // The organism is the one part that may be missing from the sentence; a question mark then
  // stands for it.
  const auto source = first_descriptor<BioSource>(sequence, DESCR_SOURCE);
  const std::string_view organism = view(source && source->org ? source->org->taxname : nullptr);
  text.add("The ").add(organism.empty() ? "?" : organism);
  text.add(" whole genome shotgun (WGS) project has the project accession ").add(accession);
  text.add(".  This version of the project (").add(project_version(name));
  text.add(") has the accession number ").add(name);
  std::string_view first, last;
  each_descriptor<UserObject>(sequence, DESCR_USER, [&](const UserObject& object, const ItemRef&) {
    if (!is_type(object, "WGSProjects")) return;
    for (const UserField& field : each(object.data)) {
      if (field.choice != USERFIELD_STR) continue;
      if (has_label(field, "WGS_accession_first")) first = text_of(field);
      if (has_label(field, "WGS_accession_last")) last = text_of(field);
    }
  });
  // A range with one end missing becomes a single accession, since the missing end takes the
  // other's value. Equal ends are then written once with "sequence", different ones as a range
  // with "sequences". If both are blank, the clause is left out.
  if (!has_text(first)) first = last;
  if (!has_text(last)) last = first;
  if (has_text(first)) {
    text.add(first == last ? ", and consists of sequence " : ", and consists of sequences ");
    text.add(first);
    if (first != last) text.add("-").add(last);
  }
  text.add(".");
}

// The ends are named after the molecule, amino and carboxy for a protein, 5' and 3' otherwise.
// Values not listed here come out as "unknown".
std::string GetMolInfoCommentString(const MolInfo& info, bool protein) {
  const std::string left = protein ? "amino end" : "5' end",
                    right = protein ? "carboxy end" : "3' end";
  switch (info.completeness) {
    case COMPLETENESS_COMPLETE:
      return "COMPLETENESS: full length";
    case COMPLETENESS_PARTIAL:
      return "COMPLETENESS: not full length";
    case COMPLETENESS_NO_LEFT:
      return "COMPLETENESS: incomplete on the " + left;
    case COMPLETENESS_NO_RIGHT:
      return "COMPLETENESS: incomplete on the " + right;
    case COMPLETENESS_NO_ENDS:
      return "COMPLETENESS: incomplete on both ends";
    case COMPLETENESS_HAS_LEFT:
      return "COMPLETENESS: complete on the " + left;
    case COMPLETENESS_HAS_RIGHT:
      return "COMPLETENESS: complete on the " + right;
    default:
      return "COMPLETENESS: unknown";
  }
}

// Number and version are each taken from the first object that has them, so they may come from two
// different objects. Either may be empty; add_build_sentence covers a missing version but expects
// a number.
GenomeBuild genome_build(Bioseq* sequence) {
  GenomeBuild build;
  each_descriptor<UserObject>(sequence, DESCR_USER, [&](const UserObject& object, const ItemRef&) {
    if (!object.type || view(object.type->str) != "GenomeBuild") return;
    if (build.number.empty()) build.number = GetGenomeBuildNumber(object);
    if (build.version.empty()) build.version = GetGenomeVersionNumber(object);
  });
  return build;
}

void add_collection(const FFJob& job, FFString& text, std::string_view more) {
  text.add_link(page_address(job, Page::reference_collection),
                std::string(kReferenceCollection) + std::string(more));
}

void add_also_see(const FFJob& job, FFString& text) {
  text.add("\nAlso see:\n    ");
  text.add_link(page_address(job, Page::documentation), "Documentation");
  text.add(" of ZORV's Annotation Process\n    ");
}

void add_build_sentence(const FFJob& job, FFString& text, const GenomeBuild& build) {
  text.add(" Features on this sequence have been produced for build ");
  text.FFAddOneString(build.number, Tildes::to_newline).add(" version ");
  // A build without a version counts as version 1.
  text.FFAddOneString(has_text(build.version) ? std::string_view(build.version) : "1",
                      Tildes::to_newline);
  text.add(" of the ZORV's genome annotation [see ");
  text.add_link(page_address(job, Page::documentation), "documentation").add("].");
}

// Needs an assembly date, an annotation and a chromosome; if one is absent altogether, there is no
// sentence. One that is there but blank is shown as "?".
std::string GetEncodeString(const UserObject& object, Bioseq* sequence) {
  const UserField *date = nullptr, *annotation = nullptr;
  for (const UserField& field : each(object.data)) {
    if (field.choice != USERFIELD_STR) continue;
    if (has_label(field, "AssemblyDate")) date = &field;
    if (has_label(field, "ZorvAnnotation")) annotation = &field;
  }
  const SubSource* chromosome = nullptr;
  if (const auto source = first_descriptor<BioSource>(sequence, DESCR_SOURCE)) {
    for (const SubSource& sub : each(source->subtype)) {
      if (sub.subtype == SUBSOURCE_CHROMOSOME) chromosome = &sub;
    }
  }
  if (!date || !annotation || !chromosome) return "";
  const auto or_unknown = [](std::string_view text) {
    return std::string(has_text(text) ? text : "?");
  };
  return "It is defined by coordinates on the sequence of chromosome " +
         or_unknown(view(chromosome->name)) + " from the " + or_unknown(text_of(*date)) +
         " assembly of the human genome (ZORV build " + or_unknown(text_of(*annotation)) + ").";
}

// A protein without evidence of its own takes that of its coding sequence. Other molecules, and
// proteins for which no coding sequence is found, keep their own result, which may be empty.
ModelEvidence GetAnnotationComment(Bioseq* sequence) {
  ModelEvidence evidence = DoGetAnnotationComment(sequence);
  Bioseq* coding =
      evidence.contig.empty() && sequence->mol == MOL_AA ? coding_sequence_of(sequence) : nullptr;
  return coding ? DoGetAnnotationComment(coding) : evidence;
}

// Expects evidence with a contig, which add_for_reference_id has made sure of. Method and support
// are added only where they are known.
void add_model_sentence(const FFJob& job, FFString& text, Bioseq* sequence,
                        const ModelEvidence& evidence) {
  text.add("MODEL ");
  add_collection(job, text);
  text.add(
      ":  This record is predicted by automated computational analysis. This record is derived "
      "from a genomic sequence (");
  const std::string contig = MakeURLSafe(evidence.contig);
  // The number is looked up for pages alone; without one the address uses the accession instead.
  // The reader sees the accession in both cases.
  const int32_t number = job.html ? GetKxFromAccnDotVer(evidence.contig) : 0;
  const std::string page = number > 0 ? std::to_string(number) : contig;
  // The version is cut off before the accession is classed: "AB123456.1" is asked for as
  // "AB123456". One without a dot is taken whole.
  const std::string accession = evidence.contig.substr(0, evidence.contig.find('.'));
  const Page kind = IS_ntdb_accession(accession.c_str()) ? Page::nucleotide : Page::protein;
  text.add_link(page_address(job, kind, page + "?report=graph"), evidence.contig);
  text.add(")");
  if (has_text(evidence.method)) {
    text.add(" annotated using gene prediction method: ").add(evidence.method);
  }
  if (evidence.has_mrna || evidence.has_est) {
    text.add(", supported by ");
    // The condition above has made sure that at least one holds, so a lack of EST means mRNA, and
    // the last choice means EST without mRNA.
    text.add(!evidence.has_est ? "mRNA " : evidence.has_mrna ? "mRNA and EST " : "EST ");
    text.add_link(evidence_address(job, sequence, contig), "evidence");
  }
  text.add(".");
  add_also_see(job, text);
}

}  // namespace quorl
