// Features of a report as five-column tables, made by the flat-file generator.
#include <map>
#include <unordered_map>

#include "discrepancy/report.h"
#include "discrepancy/walks.h"
#include "flatfile/job.h"

namespace quorl {
namespace {

// The text of one feature, with the header that was in force when its block was met.
struct TableLines {
  std::string header, text;
};

// Of all wanted features on a sequence. Only these are formatted.
void add_lines(Bioseq* sequence, const std::unordered_map<uint32_t, const SeqFeat*>& wanted,
               std::map<const SeqFeat*, TableLines>* lines) {
  constexpr int32_t kFeatureTable = 5;
  const auto job =
      asn2vqbk_setup(sequence, nullptr, nullptr,
                     {.format = kFeatureTable, .mode = FLATMODE_DUMP, .style = FLATSTYLE_NORMAL});
  if (!job) return;
  std::string header;
  for (size_t i = 0; i < job->paragraphs.size(); ++i) {
    const FFBlock& block = *job->paragraphs[i];
    if (block.type == BLOCK_FEATHEADER) {
      // A header block holds for the feature blocks behind it, so the latest one is remembered and
      // copied to each feature found.
      header = asn2vqbk_format(*job, int32_t(i)).value_or("");
    } else if (block.type == BLOCK_FEATURE && block.item.item_type == OBJ_SEQFEAT) {
      const auto feature = wanted.find(block.item.item_id);
      if (feature == wanted.end()) continue;
      // The insertion leaves an entry alone that is already there, so a feature with several
      // blocks keeps the text of its first.
      lines->insert({feature->second, {header, asn2vqbk_format(*job, int32_t(i)).value_or("")}});
    }
  }
}

}  // namespace

// Objects are first grouped by sequence, so that the costly generator job is set up once for each
// sequence and not for each feature. The texts are then put back by position, which keeps the
// order of the list. An object that is no feature, or for which no text was made, stays as it was.
ObjectList ReplaceDiscrepancyItemWithFeatureTableStrings(ObjectList objects, bool own_headers) {
  std::vector<const SeqFeat*> features(objects.size());
  std::vector<std::pair<Bioseq*, std::unordered_map<uint32_t, const SeqFeat*>>> by_sequence;
  std::unordered_map<Bioseq*, size_t> places;
  for (size_t i = 0; i < objects.size(); ++i) {
    if (objects[i].type != OBJ_SEQFEAT || !objects[i].object) continue;
    SeqFeat* feature = coding_region_of(static_cast<SeqFeat*>(objects[i].object));
    // The feature that coding_region_of gives is remembered, not the object's own pointer, because
    // the lines are looked up by it later. Skipped objects keep a null here.
    features[i] = feature;
    Bioseq* sequence = sequence_of_object(OBJ_SEQFEAT, feature);
    if (!sequence) continue;
    const auto [place, is_new] = places.try_emplace(sequence, by_sequence.size());
    if (is_new) by_sequence.push_back({sequence, {}});
    by_sequence[place->second].second.emplace(feature->index.item_id, feature);
  }
  std::map<const SeqFeat*, TableLines> lines;
  for (const auto& [sequence, wanted] : by_sequence) add_lines(sequence, wanted, &lines);

  std::string last_header;
  for (size_t i = 0; i < objects.size(); ++i) {
    const auto found = lines.find(features[i]);
    if (!features[i] || found == lines.end()) continue;
    const TableLines& table = found->second;
    // With shared headers, objects whose headers are A, A, B get A, none and B; a return to A
    // later prints A again, as only the last one is remembered.
    const bool needs_header = own_headers || table.header != last_header;
    objects[i] = {0, nullptr, (needs_header ? table.header : "") + table.text};
    last_header = table.header;
  }
  return objects;
}

}  // namespace quorl
