#include "flatfile/header/keyword_lists.h"

#include <algorithm>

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

}  // namespace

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
