#include "align/blocks/blocks.h"

#include <algorithm>
#include <string>

#include "objects/ids/seqid.h"
#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"

namespace quorl {

namespace {

size_t most_rows(const BlockList& blocks) {
  size_t rows = 0;
  for (const AlignBlock& block : blocks) rows = std::max(rows, block.segments.size());
  return rows;
}

// What the segments of a row tell about it.
struct RowFacts {
  std::shared_ptr<const SeqId> id;
  int32_t last = -1;  // the residue before the next segment; for the first one, where it would be
  bool has_residues = false;

  void learn(const BlockSegment& segment) {
    if (!id) id = segment.id;
    if (has_residues || !segment.is_aligned()) return;
    has_residues = true;
    last = segment.is_minus() ? segment.stop + 1 : segment.start - 1;
  }
  void pass(BlockSegment* segment) {
    if (!segment->id) segment->id = id;
    if (segment->is_aligned()) {
      last = segment->is_minus() ? segment->start : segment->stop;
    } else if (segment->kind == SegmentKind::kGap) {
      segment->start = segment->stop = last;
    }
  }
};

bool has_rows_of(const AlignBlock& block, const AlignBlock& other) {
  return std::ranges::equal(block.segments, other.segments,
                            [](const BlockSegment& a, const BlockSegment& b) {
                              return a.id == b.id || SeqIdMatch(a.id.get(), b.id.get());
                            });
}

bool complain_if_empty(const BlockList& blocks, const char* text) {
  if (blocks.empty()) post_error("ALIGN", SEV_ERROR, 0, 0, "%s", text);
  return blocks.empty();
}

}  // namespace

void IndexBlocks(BlockList* blocks) {
  std::erase_if(*blocks, [](const AlignBlock& block) { return block.segments.empty(); });
  std::vector<RowFacts> rows(most_rows(*blocks));
  for (const AlignBlock& block : *blocks) {
    for (size_t row = 0; row < block.segments.size(); ++row) rows[row].learn(block.segments[row]);
  }
  int32_t number = 0, column = 0;
  for (AlignBlock& block : *blocks) {
    const auto aligned = std::ranges::find_if(block.segments, &BlockSegment::is_aligned);
    const int32_t length =
        aligned == block.segments.end() ? block.length() : aligned->stop - aligned->start + 1;
    block.number = ++number;
    block.start = column;
    block.stop = (column += length) - 1;
    for (size_t row = 0; row < block.segments.size(); ++row) {
      block.segments[row].row = int32_t(row) + 1;
      rows[row].pass(&block.segments[row]);
    }
  }
}

void IndexNewBlocks(BlockList* blocks) {
  for (AlignBlock& block : *blocks) {
    for (BlockSegment& segment : block.segments) segment.is_visible = true;
  }
  IndexBlocks(blocks);
}

BlockInfo GetBlockInfo(const BlockList& blocks) {
  BlockInfo info;
  if (blocks.empty()) return info;
  info.rows = int32_t(blocks[0].segments.size());
  info.blocks = int32_t(blocks.size());
  for (int32_t i = 0; i < info.blocks; ++i) {
    info.length += blocks[i].length();
    if (!info.inconsistent && !has_rows_of(blocks[i], blocks[0])) info.inconsistent = i + 1;
  }
  return info;
}

const AlignBlock* SAReturnBlock(const BlockList& blocks, int32_t column) {
  if (complain_if_empty(blocks, "Invalid call on SAReturnBlock")) return nullptr;
  const auto found = std::ranges::find_if(blocks, [column](const AlignBlock& block) {
    return block.start <= column && column <= block.stop;
  });
  return found == blocks.end() ? nullptr : &*found;
}

const BlockSegment* SAReturnSegment(const BlockList& blocks, int32_t column, int32_t row) {
  if (complain_if_empty(blocks, "Invalid call on SAReturnSegment")) return nullptr;
  const AlignBlock* block = SAReturnBlock(blocks, column);
  if (!block || row < 0 || size_t(row) >= block->segments.size()) return nullptr;
  return &block->segments[row];
}

bool SATraverse(BlockList* blocks, const std::function<void(BlockSegment&)>& visit) {
  if (complain_if_empty(*blocks, "Invalid call on SATraverse")) return false;
  for (AlignBlock& block : *blocks) std::ranges::for_each(block.segments, visit);
  return true;
}

bool SATraverseBlock(BlockList* blocks, const std::function<void(AlignBlock&)>& visit) {
  if (complain_if_empty(*blocks, "Invalid call on SABlockTraverse")) return false;
  std::ranges::for_each(*blocks, visit);
  return true;
}

void SAClearMove(BlockSegment& segment) { segment.has_moved = false; }

void SARegionBounds(const AlignBlock& block, int32_t* highest) {
  *highest = std::max(*highest, block.region);
}

bool blk_PrintSABP(const BlockList& blocks) {
  std::FILE* file = Qel_FileOpen("zsabp.txt", "w");
  if (!file) return false;
  const auto repeat = [file](const char* text, size_t times) {
    while (times-- > 0) std::fputs(text, file);
  };
  const char* link = "";
  for (const AlignBlock& block : blocks) {
    std::fprintf(file, "%s{%4i}[%7i..%7i]", link, block.number, block.start, block.stop);
    link = "<-->";
  }
  std::fputs("\n", file);
  repeat("============================", blocks.size());
  std::fputs("\n\n", file);
  const size_t rows = blocks.empty() ? 0 : blocks[0].segments.size();
  for (size_t row = 0; row < rows; ++row) {
    std::string flags;
    link = "";
    for (const AlignBlock& block : blocks) {
      if (row >= block.segments.size()) continue;
      const BlockSegment& segment = block.segments[row];
      std::fprintf(file, "%s(%4i)[%7i..%7i]", link, segment.row, segment.start, segment.stop);
      link = "<-->";
      flags += std::string("      (") + (segment.is_aligned() ? 'a' : '-') + ") (" +
               (segment.is_minus() ? '-' : '+') + ") (" + (segment.is_visible ? '1' : '0') +
               ")           ";
    }
    std::fprintf(file, "\n%s\n", flags.c_str());
    repeat("----------------------------", rows - row);
    std::fputs("\n", file);
  }
  std::fputs("\n\n", file);
  return Qel_FileClose(file);
}

}  // namespace quorl
