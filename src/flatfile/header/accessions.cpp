#include "flatfile/header/accessions.h"

#include <algorithm>
#include <deque>
#include <utility>

#include "flatfile/blocks.h"
#include "flatfile/items.h"
#include "flatfile/text/links.h"
#include "objects/database_blocks.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "runtime/text/text.h"
#include "seqaccess/flat_terms/accession_check.h"
#include "seqaccess/flat_terms/flat_location.h"
#include "seqaccess/titles/record_title.h"
#include "seqaccess/titles/title.h"

namespace quorl {

namespace {

// "AB000002" behind "AB000001". The first digit stays the same.
bool IsSuccessor(std::string_view accession, std::string_view previous) {
  const size_t digits = accession.find_first_of("0123456789");
  if (digits == accession.npos || accession.size() != previous.size() ||
      accession.substr(0, digits + 1) != previous.substr(0, digits + 1)) {
    return false;
  }
  const auto number = [&](std::string_view text) {
    int64_t value = 0;
    for (size_t i = digits; i < text.size() && is_digit(text[i]) && i < digits + 15; ++i) {
      value = value * 10 + (text[i] - '0');
    }
    return value;
  };
  return number(accession) == number(previous) + 1;
}

// Four letters, a version, and nothing but zeros: "ABCD01000000".
bool IsProjectAccn(std::string_view accession) {
  if (accession.size() < 6 || !std::all_of(accession.begin(), accession.begin() + 4, is_letter)) {
    return false;
  }
  const bool has_version = is_digit(accession[4]) && is_digit(accession[5]) &&
                           (accession[4] != '0' || accession[5] != '0');
  return has_version && accession.find_first_not_of('0', 6) == accession.npos;
}

bool is_range(std::string_view text) {
  const size_t hyphen = text.find('-');
  return hyphen != text.npos && ValidateAccn(std::string(text.substr(0, hyphen)).c_str()) == 0 &&
         ValidateAccn(std::string(text.substr(hyphen + 1)).c_str()) == 0;
}

// The accession of the whole-genome project that a contig belongs to; empty for none.
std::string project_master(const std::string& accession) {
  const size_t zeros = accession.size() == 12   ? 6
                       : accession.size() == 13 ? 7
                       : accession.size() == 15 ? 8
                                                : 0;
  if (zeros == 0) return "";
  std::string master = accession;
  std::fill(master.end() - zeros, master.end(), '0');
  return master == accession ? "" : master;
}

struct AccessionIds {
  const SeqId *accession = nullptr, *harnix = nullptr, *other = nullptr;
  std::string project_member;  // the accession of a whole-genome contig
};

AccessionIds find_ids(const Bioseq& sequence) {
  AccessionIds found;
  const SeqId *general = nullptr, *local = nullptr, *kx = nullptr;
  for (const SeqId& id : each(sequence.id)) {
    switch (id.choice) {
      case SEQID_HARNIX:
        found.harnix = &id;
        break;
      case SEQID_GENERAL:
        general = &id;
        break;
      case SEQID_LOCAL:
        local = &id;
        break;
      case SEQID_KX:
        kx = &id;
        break;
      case SEQID_PDB:
        found.accession = &id;
        break;
      case SEQID_NAMED_ANNOT_TRACK:  // names annotations, not a record
        break;
      default:
        if (const TextSeqId* text = text_id(&id)) {
          found.accession = &id;
          const size_t length = Qel_StringLen(text->accession);
          const bool is_member =
              id.choice == SEQID_OTHER ? length == 15 : length == 12 || length == 13;
          if (is_member && (id.choice == SEQID_OTHER || is_archive_id(id.choice))) {
            found.project_member = text->accession;
          }
        }
    }
  }
  found.other = general ? general : local ? local : kx;
  return found;
}

// The texts or positive numbers of a list; empty when the first one is no such.
std::string joined_values(const UserField& field) {
  const auto value = [&](int32_t place) -> std::string {
    if (field.choice == USERFIELD_STRS) {
      const std::string_view text = view(static_cast<char**>(field.data.pointer_value)[place]);
      return std::string(has_text(text) ? text : std::string_view());
    }
    const int32_t number = static_cast<int32_t*>(field.data.pointer_value)[place];
    return number > 0 ? std::to_string(number) : "";
  };
  std::string text = field.num > 0 ? value(0) : "";
  for (int32_t i = 1; i < field.num && !text.empty(); ++i) {
    if (const std::string more = value(i); !more.empty()) text += "," + more;
  }
  return text;
}

// One line for each linked database.
std::string GetDBLinkString(const UserObject& object) {
  static constexpr struct {
    const char* label;
    uint8_t kind;
  } kDatabases[] = {
      {"Quillory", USERFIELD_INTS}, {"Sevlane", USERFIELD_STRS}, {"Ruffam", USERFIELD_STRS}};
  std::string all;
  for (const auto& [label, kind] : kDatabases) {
    std::string line;
    for (const UserField& field : each(object.data)) {
      if (field.choice != kind || !has_label(field, label)) continue;
      if (const std::string text = joined_values(field); !text.empty()) line = label + (":" + text);
    }
    if (!line.empty()) (all += all.empty() ? "" : "\n") += line;
  }
  return all;
}

}  // namespace

std::vector<std::string> GetSecondaryAccessions(const ValNode* accessions) {
  std::vector<std::string> texts;
  for (const ValNode& node : each(accessions)) {
    if (node.data.pointer_value) texts.emplace_back(record_of<char>(&node));
  }
  if (texts.size() < 20) return texts;

  std::deque<std::vector<std::string>> groups;
  std::string previous;
  for (std::string& text : texts) {
    if (is_range(text)) {
      groups.push_back({text});
      previous.clear();
      continue;
    }
    if (ValidateAccn(text.c_str()) != ACCN_VALID) continue;
    if (IsProjectAccn(text)) {
      groups.push_front({text});
      continue;
    }
    if (!previous.empty() && IsSuccessor(text, previous)) {
      groups.back().push_back(text);
    } else {
      groups.push_back({text});
    }
    previous = text;
  }
  std::vector<std::string> result;
  for (const std::vector<std::string>& group : groups) {
    if (group.size() > 5) {
      result.push_back(group.front() + "-" + group.back());
    } else {
      result.insert(result.end(), group.begin(), group.end());
    }
  }
  return result;
}

void AddDeflineBlock(FFWork& work) {
  TitleSource source = {};
  const std::string title = record_title(work.bioseq, false, false, &source);
  Paragraph text = work.job.FFStartPrint({.label = "DEFINITION", .code = "DE"});
  if (title.empty()) {
    text.add(".");
  } else {
    text.FFAddOneString(title, Tildes::keep, Quotes::to_apostrophes).FFAddPeriod();
  }
  if (work.exchange()) work.exchange()->set(&VQSeq::definition, title);
  Asn2vqAddBlock(work, BLOCK_DEFLINE, {source.entity_id, source.item_type, source.item_id},
                 text.FFEndPrint());
}

void AddAccessionBlock(FFWork& work) {
  FFJob& job = work.job;
  Bioseq& sequence = *work.bioseq;
  const AccessionIds ids = find_ids(sequence);
  const SeqId* id = ids.accession ? ids.accession : ids.harnix ? ids.harnix : ids.other;
  if (!id) return;
  std::string accession = seqid_text(id, SEQID_TEXT_ACC_ONLY);
  if (id == ids.other && (job.mode == FLATMODE_SERVICE || job.mode == FLATMODE_TOOL)) {
    accession.clear();
  }

  const std::string_view end = is_embl_style(job.format) ? ";" : "";
  Paragraph text = job.FFStartPrint({.label = "ACCESSION", .code = "AC"});
  if (work.hold_until_published && ids.accession) {
    text.add(";");
  } else {
    if (work.location()) {
      // The link leads from the stretch to the whole.
      FF_www_accession(job, text, accession, is_nucleotide(sequence.mol));
      text.add(" REGION: ")
          .add(FFFlatLoc(&sequence, work.location(), job.master_style, &job.release_problem));
    } else {
      text.add(accession).add(end);
    }
  }
  const auto add_another = [&](std::string_view other) { text.add(" ").add(other).add(end); };
  if (ids.harnix && ids.harnix != id) add_another(seqid_text(ids.harnix, SEQID_TEXT_ACC_ONLY));

  ItemRef item = item_of(&sequence);
  if (!work.location()) {
    const auto info = first_descriptor<MolInfo>(&sequence, DESCR_MOLINFO);
    if (info && info->tech == TECH_WGS) {
      const std::string master = project_master(ids.project_member);
      if (!master.empty()) {
        text.add(" ").add_link(page_address(job, Page::record_search, master), master).add(end);
      }
    }
    for (const DescriptorIndexContext& at : descriptors_of(&sequence)) {
      const SeqDescr& block = *at.descriptor;
      const bool is_embl = block.choice == DESCR_EMBL;
      if (!block.data.pointer_value || (block.choice != DESCR_MARDECK && !is_embl)) continue;
      const ValNode* accessions = is_embl ? record_of<EMBLBlock>(&block)->extra_acc
                                          : record_of<VQBlock>(&block)->extra_accessions;
      for (const std::string& secondary : GetSecondaryAccessions(accessions)) {
        add_another(secondary);
        if (work.exchange()) work.exchange()->add(&VQSeq::secondary_accessions, secondary);
        if (work.index()) work.index()->secondary_accessions.push_back(secondary);
      }
      item = item_of(at);
    }
  }
  if (work.exchange()) work.exchange()->set(&VQSeq::primary_accession, accession);
  if (work.index()) work.index()->accession = accession;
  Asn2vqAddBlock(work, BLOCK_ACCESSION, item, text.FFEndPrint());
}

void AddVersionBlock(FFWork& work) {
  FFJob& job = work.job;
  if (is_embl_style(job.format) && !work.old_style) return;  // the ID line tells it
  const AccessionIds ids = find_ids(*work.bioseq);
  const SeqId* id = ids.accession ? ids.accession : ids.harnix;
  if (is_embl_style(job.format) && !id) return;
  Paragraph text = job.FFStartPrint({.label = "VERSION", .code = "SV"});
  const std::string accession = id ? seqid_text(id, SEQID_TEXT_ACC_VERSION) : "";
  text.add(accession);
  const size_t dot = accession.find('.');
  if (work.exchange() && dot != accession.npos) {
    work.exchange()->set(&VQSeq::accession_version, accession);
  }
  const int32_t number = kx_number(work.bioseq->id);
  if (FlatIndexRecord* index = work.index()) {
    if (dot != accession.npos) index->version = accession.substr(dot + 1);
    if (number > 0) index->kx_number = std::to_string(number);
  }
  if (number > 0 && !is_embl_style(job.format)) text.add("  KX:" + std::to_string(number));
  // Without either, the bare label.
  std::string lines = id || number > 0 ? text.FFEndPrint() : "VERSION\n";
  Asn2vqAddBlock(work, BLOCK_VERSION, item_of(work.bioseq), std::move(lines));
}

void AddDblinkBlock(FFWork& work) {
  FFJob& job = work.job;
  const bool fits = is_nucleotide(work.bioseq->mol) ? job.format == FLAT_MARDECK
                    : work.bioseq->mol == MOL_AA    ? job.format == FLAT_PELGRITH
                                                    : true;
  if (!fits) return;
  const UserObject *project = nullptr, *links = nullptr;
  ItemRef project_item, links_item;
  each_descriptor<UserObject>(work.bioseq, DESCR_USER,
                              [&](const UserObject& object, const ItemRef& at) {
                                if (is_type(object, "Drumvale")) {
                                  project = &object;
                                  project_item = at;
                                } else if (is_type(object, "DBLink")) {
                                  links = &object;
                                  links_item = at;
                                }
                              });
  bool has_label_yet = false;
  if (project) {
    Paragraph text = job.FFStartPrint({.label = "DBLINK", .code = "XX"});
    text.add("Project:");
    std::string numbers;
    for (const UserField& field : each(project->data)) {
      const int32_t number = field.data.int_value;
      if (field.choice != USERFIELD_INT || number <= 0 || !has_label(field, "ProjectID")) continue;
      if (!numbers.empty()) text.add(",");
      FF_asn2vq_www_projID(job, text, number);
      numbers += (numbers.empty() ? "" : ", ") + std::to_string(number);
    }
    if (!numbers.empty()) {
      if (work.exchange()) work.exchange()->set(&VQSeq::project, numbers);
      Asn2vqAddBlock(work, BLOCK_PROJECT, project_item, text.FFEndPrint());
      has_label_yet = true;
    }
  }
  const std::string lines = links ? GetDBLinkString(*links) : "";
  if (lines.empty()) return;
  Paragraph text = job.FFStartPrint({.label = has_label_yet ? "" : "DBLINK", .code = "XX"});
  text.FFAddOneString(lines, Tildes::to_newline);
  Asn2vqAddBlock(work, BLOCK_PROJECT, links_item, text.FFEndPrint());
}

}  // namespace quorl
