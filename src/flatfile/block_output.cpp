// From blocks to their texts, and these to the report's reader.
#include <algorithm>
#include <array>
#include <utility>

#include "flatfile/blocks.h"
#include "flatfile/items.h"
#include "objects/entry.h"
#include "runtime/text/paragraph_printer.h"

namespace quorl {

namespace {

// The block type is the index, so the order here must follow the BLOCK_ constants. A type that is
// added in the middle needs its label at the same place, or each later label shifts by one. The
// two null entries at the start have no label.
constexpr std::array<const char*, BLOCK_TAIL> kLabels = {
    nullptr,     nullptr,      "locus",      "defline",   "accession", "version",
    "project",   "pid",        "dbsource",   "date",      "keywords",  "segment",
    "source",    "organism",   "refstats",   "reference", "primary",   "comment",
    "featstats", "featheader", "sourcefeat", "feature",   "basecount", "origin",
    "sequence",  "contig",     "wgs",        "genome",    "slash"};

std::string format_block(FFJob& job, FFSection& section, const FFBlock& block) {
  // These have more to do than to give their text.
  const bool is_active = block.type == BLOCK_COMMENT || block.type == BLOCK_SLASH;
  // A text that was stored when the block was built wins over the formatters below. Comment and
  // slash blocks go to their formatter even when they have a stored text.
  if (!block.text.empty() && !is_active) return block.text;
  switch (block.type) {
    case BLOCK_SOURCE:
      return FormatSourceBlock(job, section, block);
    case BLOCK_ORGANISM:
      return FormatOrganismBlock(job, section, block);
    case BLOCK_REFERENCE:
      return FormatReferenceBlock(job, section, block);
    case BLOCK_COMMENT:
      return FormatCommentBlock(job, section, block);
    case BLOCK_FEATHEADER:
      return FormatFeatHeaderBlock(job, section, block);
    case BLOCK_SOURCEFEAT:
      return FormatSourceFeatBlock(job, section, block);
    case BLOCK_FEATURE:
      return FormatFeatureBlock(job, section, block);
    case BLOCK_BASECOUNT:
      return FormatBasecountBlock(job, section, block);
    case BLOCK_SEQUENCE:
      return FormatSequenceBlock(job, section, block);
    case BLOCK_CONTIG:
      return FormatContigBlock(job, section, block);
    case BLOCK_SLASH:
      return FormatSlashBlock(job, section, block);
    default:
      // A type without a formatter and without a stored text ends here. The callers put a
      // placeholder where the text is empty.
      return "";
  }
}

std::string text_of_block(FFJob& job, FFSection& section, const FFBlock& block) {
  // The rows of the table of features know nothing of HTML.
  if (job.html && job.format == FLAT_TABLE) return html_text(format_block(job, section, block));
  return format_block(job, section, block);
}

}  // namespace

const char* asn2vqbk_block_label(int32_t type) {
  // The range is tested before the cast, since a negative type would turn into a huge index.
  return type >= 0 && type < BLOCK_TAIL ? kLabels[static_cast<size_t>(type)] : nullptr;
}

// The file and the callback are independent, and when both are set both get the text. The view
// need not end in a null character, so the callback gets a temporary copy that lives only until it
// returns.
void FFOutput::write(std::string_view text, int32_t block_type, const ItemRef& item) {
  // A short write counts as a failure, and the flag stays set until finish() reports it.
  if (file) failed_ |= std::fwrite(text.data(), 1, text.size(), file) != text.size();
  if (callback) {
    callback(std::string(text).c_str(), callback_data, block_type, item.entity_id, item.item_type,
             item.item_id);
  }
}

bool FFOutput::finish() {
  // Buffered text may fail to reach the file only now, so the result of the job is known after
  // this flush and not before.
  if (file) failed_ |= std::fflush(file) != 0 || std::ferror(file);
  return !failed_;
}

namespace {

// Writes the text of a block, as soon as the block is there.
void DoImmediateFormat(FFWork& work, const FFBlock& block) {
  FFJob& job = work.job;
  const std::string text = text_of_block(job, *work.section, block);
  // A block that names no item is reported under the sequence of the job, if there is one.
  const ItemRef item = block.item.item_type == 0 && job.bioseq ? item_of(job.bioseq) : block.item;
  job.output.write(text.empty() ? "?\n" : text, block.type, item);
}

}  // namespace

// Takes over the block. When streaming, the text is written at once and the block is freed on
// return, unless it is a reference; otherwise it waits in its section.
void Asn2vqAddBlock(FFWork& work, std::unique_ptr<FFBlock> block) {
  FFJob& job = work.job;
  if (block->item.entity_id == 0) block->item.entity_id = job.entity_id;
  // The section must already be counted when its blocks are added. With three sections counted,
  // the block gets index 2, which asn2vqbk_format later uses to find the section.
  block->section = job.section_count - 1;
  ++job.block_count;
  if (job.streaming) {
    DoImmediateFormat(work, *block);
    if (block->type != BLOCK_REFERENCE) return;  // features name references
  }
  work.section->blocks.push_back(std::move(block));
}

void DoQuickLinkFormat(FFWork& work, std::string_view markup) {
  FFJob& job = work.job;
  // Markup is never stored as a block, so without streaming it is dropped here.
  if (!job.streaming) return;
  const ItemRef item =
      job.bioseq ? item_of(job.bioseq)
                 : ItemRef{job.set->index.entity_id, OBJ_BIOSEQSET, job.set->index.item_id};
  job.output.write(markup, 0, item);
}

std::string anchor(const FFWork& work, std::string_view name) {
  return "<a name=\"" + std::string(name) + "_" + std::to_string(work.kx_number) + "\"></a>";
}

void add_anchor(FFWork& work, std::string_view name) {
  if (work.has_anchors()) DoQuickLinkFormat(work, anchor(work, name));
}

int32_t paragraph_count(const FFJob& job) { return static_cast<int32_t>(job.paragraphs.size()); }

ParagraphInfo paragraph_info(const FFJob& job, int32_t paragraph) {
  // A number out of range throws here, while asn2vqbk_format answers it with an empty optional.
  const FFBlock& block = *job.paragraphs.at(static_cast<size_t>(paragraph));
  return {block.type, block.item};
}

std::vector<int32_t> paragraphs_of(const FFJob& job, const ItemRef& item) {
  std::vector<int32_t> found;
  // The search is binary, so by_item must be sorted by item. Several blocks may share one item,
  // and an unknown item gives an empty list.
  for (const FFBlock* block : std::ranges::equal_range(job.by_item, item, {}, &FFBlock::item)) {
    found.push_back(block->paragraph);
  }
  return found;
}

std::optional<std::string> asn2vqbk_format(FFJob& job, int32_t paragraph) {
  if (paragraph < 0 || static_cast<size_t>(paragraph) >= job.paragraphs.size()) return {};
  const FFBlock& block = *job.paragraphs[static_cast<size_t>(paragraph)];
  // Stays alive until the return, so it spans both the indexing and the formatting.
  const EntityInUse in_use(job.entity_id);
  job.index_features();
  std::string text = text_of_block(job, *job.sections[static_cast<size_t>(block.section)], block);
  return text.empty() ? "???\n" : text;
}

}  // namespace quorl
