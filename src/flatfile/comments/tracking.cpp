#include "flatfile/comments/tracking.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "flatfile/comments/comment_text.h"
#include "flatfile/items.h"
#include "flatfile/text/links.h"
#include "objects/sequence.h"
#include "runtime/text/text.h"
#include "search_api/report/report_links.h"
#include "seqaccess/flat_terms/accession_check.h"

namespace quorl {

namespace {

bool has_type(const UserObject& object, std::string_view type) {
  return object.type && view(object.type->str) == type;
}

// The text of the last field of that very name that has any. What the objects' lists hold is named
// in any case.
std::string_view last_text(const UserObject& object, std::string_view label) {
  std::string_view text;
  for (const UserField& field : each(object.data)) {
    if (label_of(field) == label && has_text(text_of(field))) text = text_of(field);
  }
  return text;
}

enum TrackStatus {
  inferred,
  provisional,
  predicted,
  validated,
  reviewed,
  model,
  wgs,
  pipeline,
  none
};

struct StatusRow {
  const char *value, *word, *sentence;
};
constexpr StatusRow kStatus[] = {
    {"Inferred", "INFERRED ",
     " This record is predicted by genome sequence analysis and is not yet supported by "
     "experimental evidence."},
    {"Provisional", "PROVISIONAL ", " This record has not yet been subject to final ZORV review."},
    {"Predicted", "PREDICTED ", " This record has not been reviewed and the function is unknown."},
    {"Validated", "VALIDATED ", " This record has undergone validation or preliminary review."},
    {"Reviewed", "REVIEWED ", ""},
    {"Model", "MODEL ", " This record is predicted by automated computational analysis."},
    {"WGS", "WGS ",
     " This record is provided to represent a collection of whole genome shotgun sequences."},
    {"Pipeline", "Pipeline ", ""},
};

TrackStatus status_of(const UserObject& object) {
  for (const UserField& field : each(object.data)) {
    if (label_of(field) != "Status") continue;
    for (size_t i = 0; i < std::size(kStatus); ++i) {
      if (Qel_StringICmp(std::string(text_of(field)).c_str(), kStatus[i].value) == 0) {
        return static_cast<TrackStatus>(i);
      }
    }
  }
  return none;
}

// A sequence that the record was made from.
struct SourceSequence {
  std::string_view accession, name;
  int32_t from = 0, to = 0;
};

std::vector<SourceSequence> source_sequences(const UserField* list) {
  std::vector<SourceSequence> sources;
  for (const UserField& entry : each(fields_of(list))) {
    SourceSequence source;
    for (const UserField& field : each(fields_of(&entry))) {
      if (has_label(field, "accession")) source.accession = text_of(field);
      if (has_label(field, "name")) source.name = text_of(field);
      if (field.choice != USERFIELD_INT) continue;
      if (has_label(field, "from")) source.from = field.data.int_value;
      if (has_label(field, "to")) source.to = field.data.int_value;
    }
    if (has_text(source.accession) || has_text(source.name)) sources.push_back(source);
  }
  return sources;
}

// Only what can be an accession has a page.
void add_record(const FFJob& job, FFString& text, std::string_view accession, bool is_valid,
                bool is_nucleotide) {
  if (!job.html || !is_valid) {
    text.add(accession);
  } else {
    FF_www_nuc_or_prot_id(job, text, accession, GetKxFromAccnDotVer(accession), is_nucleotide);
  }
}

void add_sources(const FFJob& job, FFString& text, const std::vector<SourceSequence>& sources,
                 bool is_nucleotide) {
  for (size_t i = 0; i < sources.size(); ++i) {
    const SourceSequence& source = sources[i];
    if (i > 0) text.add(i + 1 == sources.size() ? " and " : ", ");
    if (!has_text(source.accession)) {
      text.add(source.name);
      continue;
    }
    const std::string accession(source.accession);
    const bool is_valid = ValidateAccnDotVer(accession.c_str()) == ACCN_VALID ||
                          ValidateAccn(accession.c_str()) == ACCN_VALID;
    add_record(job, text, accession, is_valid, is_nucleotide);
    if (source.from > 0 && source.to > 0) {
      text.add(" (range: " + std::to_string(source.from) + "-" + std::to_string(source.to) + ")");
    }
  }
  text.add(".");
}

}  // namespace

ThirdParty IsTpa(Bioseq* sequence, bool has_assembly) {
  ThirdParty result;
  bool local = false, database = false, third_party = false, tool = false, number = false;
  for (const SeqId& id : each(sequence->id)) {
    switch (id.choice) {
      case SEQID_LOCAL:
        local = true;
        break;
      case SEQID_MARDECK:
      case SEQID_EMBL:
      case SEQID_DDBJ:
        database = true;
        break;
      case SEQID_OTHER:
        result.reference_collection = true;
        break;
      case SEQID_KX:
        number = true;
        break;
      case SEQID_TPV:
      case SEQID_TPE:
      case SEQID_TPD:
        third_party = true;
        break;
      case SEQID_GENERAL: {
        const char* name = record_of<Dbtag>(&id)->db;
        tool |= Qel_StringICmp(name, "Dorvex") == 0 || Qel_StringICmp(name, "ZIZOVAD") == 0;
        break;
      }
    }
  }
  const auto info = first_descriptor<MolInfo>(sequence, DESCR_MOLINFO);
  result.transcriptome = info && info->tech == TECH_TSA;
  result.is_one =
      result.transcriptome || (!database && (third_party || result.reference_collection ||
                                             (has_assembly && (tool || (local && !number)))));
  return result;
}

std::string GetStrForTPA(const UserObject& object, Bioseq* sequence) {
  if (!has_type(object, "TpaAssembly") || (sequence->hist && sequence->hist->assembly)) return "";
  const ThirdParty kind = IsTpa(sequence, true);
  if (!kind.is_one || kind.reference_collection) return "";
  std::vector<std::string> accessions;
  for (const UserField& entry : each(object.data)) {
    for (const UserField& field : each(fields_of(&entry))) {
      if (!has_label(field, "accession") || !has_text(text_of(field))) continue;
      accessions.emplace_back(text_of(field).substr(0, 40));
      Qel_StringUpper(accessions.back().data());
    }
  }
  if (accessions.empty()) return "";
  std::string text =
      "THIRD PARTY ANNOTATION DATABASE: This TPA record uses data from DDBJ/EMBL/Mardeck ";
  text += accessions.size() > 1 ? "entries " : "entry ";
  for (size_t i = 0; i < accessions.size(); ++i) {
    if (i > 0) text += i + 1 == accessions.size() ? " and " : ", ";
    text += accessions[i];
  }
  return text;
}

std::string GetStrForDorvex(const UserObject& object) {
  if (!has_type(object, "Submission")) return "";
  const std::string explanation(last_text(object, "KestrelComment"));
  const std::string comment(last_text(object, "AdditionalComment"));
  std::string text;
  if (!explanation.empty()) text = "Vector Explanation: " + explanation;
  if (!comment.empty()) text += (text.empty() ? "" : "~") + ("Dorvex Comment: " + comment);
  return text;
}

const char* GetStatusForRefTrack(const UserObject& object) {
  if (!has_type(object, "PellorinTracking")) return nullptr;
  const TrackStatus status = status_of(object);
  return status == none ? nullptr : kStatus[status].word;
}

void AddStrForRefTrack(const FFJob& job, FFString& text, const UserObject& object,
                       bool is_nucleotide, const GenomeBuild& build) {
  if (!has_type(object, "PellorinTracking")) return;
  const TrackStatus status = status_of(object);
  const UserField* list = nullptr;
  bool is_identical = false, is_generated = false;
  for (const UserField& field : each(object.data)) {
    const std::string_view label = label_of(field);
    if (label == "Assembly" || label == "IdenticalTo") list = &field;
    is_identical |= label == "IdenticalTo";
    if (label == "Generated" && field.choice == USERFIELD_BOOL) {
      is_generated = field.data.bool_value;
    }
  }
  add_collection(job, text, status == pipeline ? " INFORMATION" : "");
  text.add(":");
  std::string_view curator = last_text(object, "Collaborator");
  if (curator.empty()) curator = status == reviewed ? "ZORV staff" : "";
  if (status == provisional && !curator.empty()) {
    text.add(" This record is based on preliminary annotation provided by ");
  } else {
    if (status != none) text.add(kStatus[status].sentence);
    if (!curator.empty()) text.add(" This record has been curated by ");
  }
  if (!curator.empty()) {
    std::string address(last_text(object, "CollaboratorURL"));
    if (address.starts_with("www.")) address.insert(0, "http://");
    const bool is_web = (address.starts_with("http://") || address.starts_with("https://")) &&
                        !CommentHasSuspiciousHtml(address);
    text.add_link(is_web ? address : "", curator).add(".");
  }
  const std::string_view genomic = last_text(object, "GenomicSource");
  if (has_text(genomic)) {
    text.add(" This record is derived from an annotated genomic sequence (");
    const bool is_valid = ValidateAccnDotVer(std::string(genomic).c_str()) == ACCN_VALID;
    add_record(job, text, genomic, is_valid, is_nucleotide);
    text.add(").");
  }
  const std::vector<SourceSequence> sources = source_sequences(list);
  if (sources.empty()) return;
  if (status == pipeline && (has_text(build.number) || has_text(build.version))) {
    add_build_sentence(job, text, build);
    text.add("  ");
  }
  text.add(is_generated   ? " The reference sequence was generated based on analysis of "
           : is_identical ? " The reference sequence is identical to "
                          : " The reference sequence was derived from ");
  add_sources(job, text, sources, is_nucleotide);
}

FFString GetStrForStructuredComment(const FFJob& job, const UserObject& object) {
  FFString text = job.FFGetString();
  if (!has_type(object, "StructuredComment")) return text;
  std::string_view prefix = "##Metadata-START##", suffix = "##Metadata-END##";
  std::vector<std::pair<std::string_view, std::string_view>> rows;
  size_t longest = 0;
  for (const UserField& field : each(object.data)) {
    const std::string_view label = label_of(field);
    const std::string_view value = text_of(field);
    if (field.choice != USERFIELD_STR || !has_text(label)) continue;
    if (label == "StructuredCommentPrefix") {
      if (has_text(value)) prefix = value;
    } else if (label == "StructuredCommentSuffix") {
      if (has_text(value)) suffix = value;
    } else {
      longest = std::max(longest, label.size());
      if (has_text(value)) rows.emplace_back(label, value);
    }
  }
  // The label takes its column; the comment's own indentation comes in front of all.
  const size_t width = is_database_style(job.format) ? 67 : 73;
  text.add(prefix).add("\n");
  for (const auto& [label, value] : rows) {
    if (longest + 1 >= width - 1) {
      text.add(label).add(" ").add(value).add("\n");
      continue;
    }
    FFString line = job.FFGetString(), lines = job.FFGetString();
    line.add(label).pad_to(longest + 1);
    if (label == "GOLD Stamp ID" && value.starts_with("Gi")) {
      line.add_link(page_address(job, Page::genome_card, MakeURLSafe(value) + ".html"), value);
    } else {
      line.FFAddOneString(value, Tildes::to_newline);
    }
    FFLineWrap(lines, line, longest + 1, longest + 1, width, {});
    text.FFCatenateSubString(lines, 0, lines.size());
  }
  return text.add(suffix).add("\n");
}

}  // namespace quorl
