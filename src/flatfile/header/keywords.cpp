// The KEYWORDS, SEGMENT and DT lines.
#include <algorithm>
#include <vector>

#include "flatfile/blocks.h"
#include "flatfile/header/keyword_lists.h"
#include "flatfile/items.h"
#include "flatfile/text/links.h"
#include "objects/database_blocks.h"
#include "objects/ids/seqid.h"
#include "objects/organism.h"
#include "objects/sequence.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

// Keywords stay in the order they were added, and one that differs from an earlier one only in
// case is dropped, so the first spelling is the one printed. Each added word is checked against
// technique, which therefore has to be set before the first add.
class KeywordList {
 public:
  void add(std::initializer_list<const char*> keywords) {
    for (const char* keyword : keywords) add(keyword);
  }
  void add(const char* keyword) {
    // A blank keyword would leave an empty place between two separators in the joined text.
    if (!Qel_StringDoesHaveText(keyword)) return;
    const bool is_there = std::any_of(words_.begin(), words_.end(), [&](const std::string& word) {
      return Qel_StringICmp(word.c_str(), keyword) == 0;
    });
    // CheckSpecialKeyword can turn a word down for the current technique, so the same word may
    // enter one list and not another.
    if (!is_there && CheckSpecialKeyword(technique, keyword)) words_.push_back(keyword);
  }
  void add(const ValNode* keywords) {
    for (const ValNode& node : each(keywords)) {
      if (node.data.pointer_value) add(record_of<char>(&node));
    }
  }
  const std::vector<std::string>& words() const { return words_; }
  // Puts "; " before each word but the first. An empty list gives an empty string, which
  // AddKeywordsBlock prints as a lone period.
  std::string joined() const {
    std::string text;
    for (const std::string& word : words_) (text += text.empty() ? "" : "; ") += word;
    return text;
  }

  // Stays at none for a record without a MolInfo descriptor, and the later words are then checked
  // against none.
  TagSequence technique = TagSequence::none;

 private:
  std::vector<std::string> words_;
};

// Reads the first source descriptor of the sequence. Without one the answer is false, and no "ENV"
// is added.
bool is_environmental(Bioseq* sequence) {
  const auto source = first_descriptor<BioSource>(sequence, DESCR_SOURCE);
  if (!source) return false;
  const auto subtypes = each(source->subtype);
  return std::any_of(subtypes.begin(), subtypes.end(), [](const SubSource& sub) {
    return sub.subtype == SUBSOURCE_ENVIRONMENTAL_SAMPLE;
  });
}

void add_by_technique(KeywordList& list, uint8_t technique, bool environmental) {
  // Set before any word is added, since add() looks at it.
  list.technique = tag_kind(technique);
  for (const char* word : technique_keywords(technique)) list.add(word);
  // For a technique outside this list the environmental mark of the source adds no keyword.
  constexpr uint8_t kFromSamples[] = {TECH_UNKNOWN, TECH_STANDARD, TECH_OTHER, TECH_EST,
                                      TECH_SURVEY};
  if (environmental && std::ranges::find(kFromSamples, technique) != std::end(kFromSamples)) {
    list.add("ENV");
  }
}

struct FinishingStatus {
  const char *status, *keyword;
};
constexpr FinishingStatus kFinishingStatus[] = {
    {"Standard-Draft", "STANDARD_DRAFT"},
    {"High-quality-draft", "HIGH_QUALITY_DRAFT"},
    {"Improved-high-quality-draft", "IMPROVED_HIGH_QUALITY_DRAFT"},
    {"Annotation-grade", "ANNOTATION_GRADE"},
    {"Non-contiguous-finished", "NON_CONTIGUOUS_FINISHED"},
    {"Finished", "FINISHED"},
};

// Blanks count as hyphens and case is ignored: "High quality draft" becomes "High-quality-draft"
// and gives "HIGH_QUALITY_DRAFT". The result is null for a status that is not in the table.
const char* GetFinishingStatus(std::string_view text) {
  std::string status(text);
  std::replace(status.begin(), status.end(), ' ', '-');
  for (const FinishingStatus& row : kFinishingStatus) {
    if (Qel_StringICmp(status.c_str(), row.status) == 0) return row.keyword;
  }
  return nullptr;
}

// The flags are gathered over all user objects before a word is added, so the assembly prefix and
// the finishing status may come from different structured comments, in either order.
void add_from_user_objects(KeywordList& list, Bioseq* sequence) {
  bool is_encode = false, is_assembly = false;
  const char* finishing = nullptr;
  each_descriptor<UserObject>(sequence, DESCR_USER, [&](const UserObject& object, const ItemRef&) {
    is_encode |= is_type(object, "ENCODE");
    if (!is_type(object, "StructuredComment")) return;
    is_assembly |=
        field_text(object, "StructuredCommentPrefix") == "##Genome-Assembly-Data-START##";
    const std::string_view status = field_text(object, "Current Finishing Status");
    if (has_text(status)) finishing = GetFinishingStatus(status);
  });
  if (is_encode) list.add("ENCODE");
  // A finishing status counts only beside a genome assembly comment; on its own it adds nothing.
  if (is_assembly && finishing) list.add(finishing);
}

}  // namespace

// The order of the steps is the order of the printed words: those of the technique, of user
// objects, of third-party identifiers, then the record's own. Later duplicates of earlier words
// vanish in the list.
void AddKeywordsBlock(FFWork& work) {
  Bioseq* sequence = work.bioseq;
  ItemRef item;
  KeywordList list;
  // Has to come first, because it sets the technique that the list uses to check all later words.
  if (const auto info = first_descriptor<MolInfo>(sequence, DESCR_MOLINFO)) {
    item = info.item;
    add_by_technique(list, info->tech, is_environmental(sequence));
  }
  add_from_user_objects(list, sequence);
  if (has_id_of(sequence, {SEQID_TPV, SEQID_TPE, SEQID_TPD})) {
    list.add({"Third Party Annotation", "TPA"});
  }
  for (const DescriptorIndexContext& at : descriptors_of(sequence)) {
    const ValNode* keywords =
        at.descriptor->data.pointer_value ? keywords_of(*at.descriptor) : nullptr;
    if (!keywords) continue;
    list.add(keywords);
    // The last descriptor with keywords becomes the item of the block. The MolInfo descriptor
    // keeps that place only when there is no such descriptor.
    item = item_of(at);
  }
  Paragraph text = work.job.FFStartPrint({.label = "KEYWORDS", .code = "KW"});
  const std::string keywords = list.joined();
  if (keywords.empty()) {
    text.add(".");
  } else {
    text.FFAddOneString(keywords, Tildes::to_space).FFAddPeriod();
  }
  if (work.exchange()) {
    // Exchange records take the words one by one, not the joined text.
    for (const std::string& word : list.words()) work.exchange()->add(&VQSeq::keywords, word);
  }
  if (work.index()) work.index()->keywords = list.words();
  Asn2vqAddBlock(work, BLOCK_KEYWORDS, item, text.FFEndPrint());
}

void AddSegmentBlock(FFWork& work) {
  // Segment number 0 marks a record that is no segment, which gets no block.
  if (work.segment_number == 0 || work.segment_count <= 0) return;
  const FFJob& job = work.job;
  Paragraph text = job.FFStartPrint({.label = "SEGMENT", .code = "XX", .separator = false});
  const std::string count = std::to_string(work.segment_count);
  text.add(std::to_string(work.segment_number)).add(" of ");
  const std::string parent =
      work.is_part && work.parent ? seqid_text(work.parent->id, SEQID_TEXT_ACC_VERSION) : "";
  // In "2 of 5" just the "5" carries the link, which is built from the accession and version of
  // the parent. The parent is empty for a record that is not a part or has no known parent.
  text.add_link(record_address(job, parent, is_nucleotide(work.bioseq->mol)), count);
  if (work.exchange()) {
    work.exchange()->set(&VQSeq::segment, std::to_string(work.segment_number) + " of " + count);
  }
  Asn2vqAddBlock(work, BLOCK_SEGMENT, {}, text.FFEndPrint());
}

// Writes two DT lines, first the creation and then the update date. A missing update date falls
// back to the creation date, and that to "01-JAN-1900", so with neither both lines read
// "01-JAN-1900".
void AddDateBlock(FFWork& work) {
  const auto date_text = [&](uint8_t kind, std::string otherwise) {
    const auto date = first_descriptor<Date>(work.bioseq, kind);
    if (!date) return otherwise;
    // A date that gives no text is treated like a missing one.
    const std::string text = DateToFF(date.record);
    return text.empty() ? otherwise : text;
  };
  const std::string created = date_text(DESCR_CREATE_DATE, "01-JAN-1900");
  // Each line is a block of its own. Just the first asks for a separator, which keeps the pair
  // together.
  const auto add_line = [&](const std::string& date, bool separator) {
    Paragraph text = work.job.FFStartPrint({.code = "DT", .separator = separator});
    text.add(date);
    Asn2vqAddBlock(work, BLOCK_DATE, {}, text.FFEndPrint());
  };
  add_line(created, true);
  add_line(date_text(DESCR_UPDATE_DATE, created), false);
}

}  // namespace quorl
