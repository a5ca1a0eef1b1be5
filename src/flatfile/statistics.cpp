// Blocks that keep a place for statistics of a page. No page has them by itself.
#include "flatfile/blocks.h"

namespace quorl {

namespace {

void add_place(FFWork& work, BlockType type, const char* label) {
  if (is_embl_style(work.job.format)) return;
  Paragraph text = work.job.FFStartPrint({.label = label});
  text.add("placeholder");
  Asn2vqAddBlock(work, type, {}, text.FFEndPrint());
}

}  // namespace

void AddRefStatsBlock(FFWork& work) { add_place(work, BLOCK_REFSTATS, "REFSTATS"); }
void AddFeatStatsBlock(FFWork& work) { add_place(work, BLOCK_FEATSTATS, "FEATSTATS"); }

}  // namespace quorl
