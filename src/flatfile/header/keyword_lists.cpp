#include "flatfile/header/keyword_lists.h"

#include <algorithm>
#include <initializer_list>

#include "objects/database_blocks.h"
#include "objects/descriptor.h"

namespace quorl {

namespace {

constexpr std::string_view kEstWords[] = {
    "EST",
    "EST PROTO((expressed sequence tag)",
    "expressed sequence tag",
    "EST (expressed sequence tag)",
    "EST(expressed sequence tag)",
    "partial cDNA sequence",
    "transcribed sequence fragment",
    "TSR",
    "putatively transcribed partial sequence",
    "UK putts",
};
constexpr std::string_view kStsWords[] = {
    "STS",          "STS(sequence tagged site)", "STS (sequence tagged site)",
    "STS sequence", "sequence tagged site",
};
constexpr std::string_view kGssWords[] = {"GSS", "trapped exon"};

struct TechniqueWords {
  uint8_t technique;
  std::initializer_list<const char*> words;
};
constexpr TechniqueWords kTechniques[] = {
    {TECH_EST, {"EST"}},
    {TECH_STS, {"STS"}},
    {TECH_SURVEY, {"GSS"}},
    {TECH_HTGS_0, {"HTG", "HTGS_PHASE0"}},
    {TECH_HTGS_1, {"HTG", "HTGS_PHASE1"}},
    {TECH_HTGS_2, {"HTG", "HTGS_PHASE2"}},
    {TECH_HTGS_3, {"HTG"}},
    {TECH_FLI_CDNA, {"FLI_CDNA"}},
    {TECH_HTC, {"HTC"}},
    {TECH_WGS, {"WGS"}},
    {TECH_TSA, {"TSA", "Transcriptome Shotgun Assembly"}},
};

}  // namespace

TagSequence tag_kind(uint8_t technique) {
  return technique == TECH_EST      ? TagSequence::est
         : technique == TECH_STS    ? TagSequence::sts
         : technique == TECH_SURVEY ? TagSequence::gss
                                    : TagSequence::none;
}

std::span<const char* const> technique_keywords(uint8_t technique) {
  for (const TechniqueWords& row : kTechniques) {
    if (row.technique == technique) return {row.words.begin(), row.words.end()};
  }
  return {};
}

bool CheckSpecialKeyword(TagSequence technique, std::string_view keyword) {
  const auto is_in = [&](const auto& words) {
    return std::find(std::begin(words), std::end(words), keyword) != std::end(words);
  };
  switch (technique) {
    case TagSequence::est:
      return !is_in(kStsWords) && !is_in(kGssWords);
    case TagSequence::sts:
      return !is_in(kEstWords) && !is_in(kGssWords);
    case TagSequence::gss:
      return !is_in(kStsWords) && !is_in(kEstWords);
    default:
      return true;
  }
}

const ValNode* keywords_of(const SeqDescr& descriptor) {
  switch (descriptor.choice) {
    case DESCR_PIR:
      return record_of<PirBlock>(&descriptor)->keywords;
    case DESCR_MARDECK:
      return record_of<VQBlock>(&descriptor)->keywords;
    case DESCR_SP:
      return record_of<SPBlock>(&descriptor)->keywords;
    case DESCR_EMBL:
      return record_of<EMBLBlock>(&descriptor)->keywords;
    case DESCR_PRF:
      return record_of<PrfBlock>(&descriptor)->keywords;
    default:
      return nullptr;
  }
}

}  // namespace quorl
