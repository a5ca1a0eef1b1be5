#include "flatfile/legacy/comments.h"

#include <string>
#include <utility>

#include "flatfile/comments/sentences.h"
#include "flatfile/items.h"
#include "flatfile/legacy/entry_descriptors.h"
#include "flatfile/legacy/entry_names.h"
#include "flatfile/legacy/html_links.h"
#include "objects/features/feature.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "runtime/text/paragraph_printer.h"
#include "seqaccess/records/record_texts.h"

namespace quorl {
namespace {

constexpr std::string_view kContig =
    "GENOME ANNOTATION TOVLITH:  ZORV contigs are derived from assembled genomic sequence data. "
    "They may include both draft and finished sequence.";

struct TrackingStatus {
  const char *status, *text;
};
constexpr TrackingStatus kTracking[] = {
    {"Provisional",
     "PROVISIONAL TOVLITH: This record has not yet been subject to final ZORV review. "},
    {"Predicted",
     "PREDICTED TOVLITH: The mRNA record is supported by experimental evidence; however, the "
     "coding sequence is predicted. "},
    {"Validated",
     "VALIDATED TOVLITH: This record has undergone preliminary review of the sequence, but has "
     "not yet been subject to final ZORV review. "}};

// What the submission tool asked its users.
std::string GetStrForDorvex(const UserObject& object) {
  if (!is_type(object, "Submission")) return "";
  std::string text;
  for (const UserField& field : each(object.data)) {
    const std::string value(text_of(field));
    if (!has_text(value)) continue;
    if (has_label(field, "KestrelComment")) text = "Vector Explanation: " + value;
    if (has_label(field, "AdditionalComment")) {
      return (text.empty() ? "" : text + "~") + "Dorvex Comment: " + value;
    }
  }
  return text;
}

// How far the reference collection has checked a record, and what it was made from.
std::string GetStrForUserObject(const UserObject& object) {
  constexpr size_t kLongestAccession = 15;
  if (!is_type(object, "PellorinTracking")) return "";
  std::vector<std::string> sources;
  bool has_assembly = false;
  for (const UserField& field : each(object.data)) {
    if (!has_label(field, "Assembly") || field.choice != USERFIELD_FIELDS) continue;
    has_assembly = true;
    for (const UserField& member : each(fields_of(&field))) {
      for (const UserField& part : each(fields_of(&member))) {
        const std::string_view accession = text_of(part);
        if (has_label(part, "accession") && !accession.empty() &&
            accession.size() <= kLongestAccession) {
          sources.emplace_back(accession);
        }
      }
    }
  }
  if (!has_assembly) return "";

  const std::string_view status = field_text(object, "Status");
  const std::string_view collaborator = field_text(object, "Collaborator");
  std::string text = "TOVLITH: ";
  if (status == "Reviewed") {
    text = "REVIEWED TOVLITH: This record has been curated by " +
           std::string(has_text(collaborator) ? collaborator : "ZORV staff") + ". ";
  }
  for (const TrackingStatus& row : kTracking) {
    if (status == row.status) text = row.text;
  }
  for (size_t i = 0; i < sources.size(); ++i) {
    text += (i == 0 ? "The reference sequence was derived from " : ", ") + sources[i];
  }
  return sources.empty() ? text : text + ".~~";
}

std::string with_label(const char* label, std::string_view text) {
  return has_text(text) ? label + std::string(text) : "";
}

std::string GetStrForMap(const Dbtag& tag) {
  if (!tag.tag) return "";
  const int32_t number = tag.tag->str ? 0 : tag.tag->id;
  if (number != 0 && number != -1 && tag.db) {
    return "Map location: (Database " + std::string(tag.db) + "; id # " + std::to_string(number) +
           ")";
  }
  return with_label("Map location: ", view(tag.tag->str));
}

std::string method_text(const char* name) {
  return name ? "Method: " + std::string(name) + "." : "";
}

// The other sequences of a record's history, and when they changed places.
std::string history_text(const char* before, const char* after, const Date* date,
                         const SeqId* others) {
  std::string day = PrintDate(date);
  while (day.ends_with('\n') || day.ends_with('.')) day.pop_back();
  std::string text = before + (day.empty() ? "?" : day) + after;
  for (const SeqId& id : each(others)) {
    if (id.choice == SEQID_KX) text += " kx:" + std::to_string(id.data.int_value);
  }
  return text;
}

// Without the blanks inside parentheses.
std::string heterogen_name(std::string_view text) {
  std::string name;
  int depth = 0;
  for (const char c : text) {
    depth += (c == '(') - (c == ')');
    if (c != ' ' || depth <= 0) name += c;
  }
  return name;
}

class CommentCollector {
 public:
  CommentCollector(const Awp& run, VQEntry& entry) : run_(run), entry_(entry) {}

  void collect() {
    add_annotation();
    GetCommentByChoice(DESCR_USER);
    add_database_number();
    add_history();
    for (const uint8_t kind :
         {DESCR_COMMENT, DESCR_MAPLOC, DESCR_REGION, DESCR_MOLINFO, DESCR_METHOD}) {
      GetCommentByChoice(kind);
    }
  }

  void GetPDBHet() {
    constexpr size_t kRoom = 79 - 12;
    std::string text;
    size_t width = 0;
    ItemRef item;
    for (const DescrStruct& found : GatherDescrListByChoice(entry_, DESCR_HET)) {
      const std::string name = heterogen_name(view(record_of<char>(found.descriptor)));
      if (text.empty()) {
        text = "Heterogen Groups:";
        width = text.size() + 2;
        item = found.item;
      } else {
        text += ";";
      }
      width += name.size() + 2;
      const bool begins_line = width >= kRoom;
      if (begins_line) width = name.size() + 2;
      text += (begins_line ? "~" : " ") + name;
    }
    add(text, item);
  }

 private:
  void add(std::string text, const ItemRef& item = {}, bool keep_as_is = false) {
    if (has_text(text)) entry_.comments.push_back({std::move(text), keep_as_is, item});
  }

  void add_annotation() {
    const std::string_view accession = reference_accession(*entry_.sequence);
    if (accession.starts_with("NT")) return add(std::string(kContig));
    if (!accession.starts_with("XP_") && !accession.starts_with("XM_")) return;
    const ModelEvidence evidence = GetAnnotationComment(entry_.sequence);
    if (evidence.contig.empty()) return;
    std::string text =
        "GENOME ANNOTATION TOVLITH:  This model reference sequence was predicted from ZORV "
        "contig " +
        evidence.contig + " by automated computational analysis";
    if (has_text(evidence.method)) text += " using gene prediction method: " + evidence.method;
    add(text +
        ". ~Also see:~    Documentation of ZORV's Annotation Process~    Tolvaric - "
        "alignments supporting this model");
  }

  void add_database_number() {
    for (const SeqId& id : each(entry_.sequence->id)) {
      if (id.choice != SEQID_GENERAL) continue;
      const auto* tag = record_of<Dbtag>(&id);
      if (view(tag->db) != "GSDB" || !tag->tag) continue;
      return add("GSDB:S:" + number_text(tag->tag), {}, /*keep_as_is=*/true);
    }
  }

  void add_history() {
    const SeqHist* history = entry_.sequence->hist;
    if (!history) return;
    if (history->replaced_by_date && history->replaced_by_ids) {
      add(history_text("[WARNING] On ", " this sequence was replaced by a newer version",
                       history->replaced_by_date, history->replaced_by_ids));
    }
    if (history->replace_date && history->replace_ids) {
      add(history_text("On ", " this sequence version replaced", history->replace_date,
                       history->replace_ids));
    }
  }

  void GetCommentByChoice(uint8_t kind) {
    for (const DescrStruct& found : GatherDescrListByChoice(entry_, kind)) {
      if (kind == DESCR_USER) {
        const auto& object = *record_of<UserObject>(found.descriptor);
        if (run_.dorvex_comments) add(GetStrForDorvex(object), found.item);
        add(GetStrForUserObject(object), found.item);
      } else {
        add(text_of_kind(kind, *found.descriptor), found.item);
      }
    }
  }

  std::string text_of_kind(uint8_t kind, const SeqDescr& descriptor) const {
    switch (kind) {
      case DESCR_COMMENT:
        return std::string(view(record_of<char>(&descriptor)));
      case DESCR_MAPLOC:
        return GetStrForMap(*record_of<Dbtag>(&descriptor));
      case DESCR_REGION:
        return with_label("Region: ", view(record_of<char>(&descriptor)));
      case DESCR_METHOD: {
        const auto method = int16_t(descriptor.data.int_value);
        return method > 1 ? method_text(StringForSeqMethod(method)) : "";
      }
      case DESCR_MOLINFO:
        return molecule_text(*record_of<MolInfo>(&descriptor));
      default:
        return "";
    }
  }

  std::string molecule_text(const MolInfo& info) const {
    const SeqId* first = entry_.sequence->id;
    if (first && first->choice == SEQID_OTHER && info.completeness != 0) {
      return GetMolInfoCommentString(info, false);
    }
    return draft_note(entry_.sequence, info.tech, ContigCount::by_pieces);
  }

  const Awp& run_;
  VQEntry& entry_;
};

void print(const Awp& run, const std::string& text, bool first) {
  www_PrintComment(run, CheckEndPunctuation(text, '.'), first);
}

}  // namespace

int32_t VQ_GetSeqDescrComms(Awp& run, VQEntry& entry) {
  entry.comments.clear();
  if (entry.sequence) CommentCollector(run, entry).collect();
  return static_cast<int32_t>(entry.comments.size());
}

int32_t YT_GetSeqDescrComms(Awp& run, VQEntry& entry) {
  constexpr int32_t kNoComments = 2;
  if (run.comment_level < kNoComments && VQ_GetSeqDescrComms(run, entry) >= 0 && entry.sequence) {
    CommentCollector(run, entry).GetPDBHet();
  }
  return static_cast<int32_t>(entry.comments.size());
}

void PrintFirstComment(Awp& run, VQEntry& entry) {
  if (entry.comments.empty()) return;
  const ComStruct& first = entry.comments.front();
  if (first.keep_as_is && entry.comments.size() == 1) {
    www_PrintComment(run, first.text, true);
  } else {
    print(run, first.text, true);
  }
}

void PrintCommentByNumber(Awp& run, VQEntry& entry) {
  const auto place = static_cast<size_t>(run.paragraph_index);
  if (place < entry.comments.size()) print(run, entry.comments[place].text, false);
}

void VQDescrComFeat(Awp& run, VQEntry& entry) {
  if (!entry.features) return;
  bool is_first = entry.comments.empty();
  for (const SortStruct& feature : entry.features->comments) {
    print(run, feature.feature->comment, std::exchange(is_first, false));
  }
}

}  // namespace quorl
