// Misspelt words in what users read: the record as a flat file.

#include "discrepancy/item_text.h"
#include "discrepancy/phrases.h"
#include "discrepancy/tests/tests.h"
#include "discrepancy/walks.h"
#include "flatfile/job.h"
#include "objmgr/bioseq_index.h"
#include "record_utils/edit/replace_text.h"
#include "record_utils/entries.h"
#include "runtime/errors/error_post.h"
#include "runtime/text/text.h"
#include "runtime/text/text_scan.h"
#include "runtime/text/word_automaton.h"
#include "seqaccess/features/placement.h"
#include "seqaccess/gather/visitor.h"

namespace quorl {
namespace {

// Writes each entry out as a flat file and files the objects whose text contains one of the given
// phrases. FindTextInFlatfileEx hands a Search to the flat file writer as callback data, and
// FlatfileTextFind gets the text back block by block. A block passes the quick test of the
// automaton first, then each phrase is tried by itself and the object is kept under the index of
// that phrase. Only when all entries are written are the lists moved into report items.
// OncallerToolSpellFix stands apart from the search and replaces two misspelt words in whole
// entities.
struct Search {
  std::span<const char* const> phrases;
  bool whole_word;
  std::vector<ObjectList> found;           // for each phrase
  Owned<TextFsa, TextFsaFree> any_phrase;  // in small letters: most blocks have none

  Search(std::span<const char* const> phrases, bool whole_word)
      : phrases(phrases), whole_word(whole_word), found(phrases.size()), any_phrase(TextFsaNew()) {
    // The text is put in small letters too before it is matched, so this first test ignores case.
    for (const char* phrase : phrases) TextFsaAdd(any_phrase.get(), in_small_letters(phrase));
  }
  bool may_find(std::string_view text) const {
    return has_word_of(any_phrase.get(), in_small_letters(text));
  }
  static std::string in_small_letters(std::string_view text) {
    std::string small(text);
    for (char& c : small) c = to_lower(c);
    return small;
  }
};

// Cuts from the qualifier name through the closing quote, since the letters of a protein could
// spell a phrase by chance. With the value MKV that is 14 + 3 + 1 = 18 characters. If the
// qualifier or its closing quote isn't found, end is npos and the text stays whole.
void RemoveTranslation(std::string* text) {
  constexpr std::string_view kStart = "/translation=\"";
  const size_t start = text->find(kStart);
  const size_t end = start == text->npos ? start : text->find('"', start + kStart.size());
  if (end != text->npos) text->erase(start, end + 1 - start);
}

DiscrepancyObject object_with_id(uint16_t entity, uint16_t type, uint32_t item) {
  switch (type) {
    case OBJ_BIOSEQ:
      return {type, GetBioseqGivenIDs(entity, item, type)};
    case OBJ_SEQDESC:
      return {type, SeqMgrGetDesiredDescriptor(entity, nullptr, item, 0, nullptr, nullptr)};
    case OBJ_SEQFEAT:
      return {type, SeqMgrGetDesiredFeature(entity, nullptr, item, 0, nullptr, nullptr)};
    // The empty object has a null pointer, which makes the callback give up the block.
    default:
      return {};
  }
}

const char* GetTaxnameForObject(const DiscrepancyObject& one) {
  Bioseq* sequence = one.type == OBJ_BIOSEQ ? static_cast<Bioseq*>(one.object) : nullptr;
  if (one.type == OBJ_SEQFEAT) {
    sequence = BioseqFindFromSeqLoc(static_cast<SeqFeat*>(one.object)->location);
  } else if (one.type == OBJ_SEQDESC) {
    sequence = sequence_of_descriptor(static_cast<SeqDescr*>(one.object));
  }
  return taxname_of(first_record<BioSource>(sequence, DESCR_SOURCE));
}

void remove_words(std::string* text, std::string_view words) {
  // An empty string would be erased as zero characters, so the loop below might never move on.
  if (words.empty()) return;
  for (size_t at = 0; (at = find_text(*text, words, {.whole_word = true}, at)) != text->npos;) {
    // The search goes on from the same place, because the text behind the erased words has moved
    // up to it.
    text->erase(at, words.size());
  }
}

void FlatfileTextFind(const char* block, void* data, int32_t block_type, uint16_t entity,
                      uint16_t item_type, uint32_t item_id) {
  if (!block || block_type == BLOCK_SEQUENCE || block_type == BLOCK_ORGANISM) return;
  auto& search = *static_cast<Search*>(data);
  if (!search.may_find(block)) return;
  std::string text = block;
  if (block_type == BLOCK_FEATURE) RemoveTranslation(&text);
  DiscrepancyObject object;
  bool without_taxname = false;
  for (size_t i = 0; i < search.phrases.size(); ++i) {
    // Reads text when it is called, so the second call below sees it without the organism name.
    const auto has_phrase = [&] {
      return DoesStringContainPhrase(text, search.phrases[i], false, search.whole_word);
    };
    if (!has_phrase()) continue;
    // Looked up only once a phrase has turned up, then kept for the other phrases of this block.
    if (!object.object) object = object_with_id(entity, item_type, item_id);
    if (!object.object) return;
    // An organism may be called so.
    if (!without_taxname) {
      if (const char* taxname = GetTaxnameForObject(object)) {
        remove_words(&text, taxname);
        // The name stays out for the later phrases as well, so it needs to be removed only once
        // for each block.
        without_taxname = true;
      }
    }
    if (has_phrase()) search.found[i].push_back(object);
  }
}

void FindTextInFlatfileEx(ItemList* items, Entries entries, std::span<const char* const> phrases,
                          bool whole_word) {
  constexpr int kShowNothing = 6;
  Search search(phrases, whole_word);
  // The writer may post errors that don't concern this search. The old level is kept and must be
  // set again after the loop.
  const int shown = ErrSetMessageLevel(kShowNothing);
  FFExtra extra;
  extra.callback = FlatfileTextFind;
  extra.callback_data = &search;
  for (SeqEntry* entry : entries) {
    const SearchScope scope(entry);
    SeqEntryToVqbk(entry, nullptr,
                   {.format = 1,
                    .mode = FLATMODE_TOOL,
                    .style = FLATSTYLE_NORMAL,
                    .flags = FLAT_CONTIG_FEATURES,
                    .extra = &extra},
                   nullptr);
  }
  ErrSetMessageLevel(shown);
  for (size_t i = 0; i < phrases.size(); ++i) {
    add_item(items, DISC_FLATFILE_FIND_ONCALLER, "%d objects contain %s",
             std::move(search.found[i]), {phrases[i]});
  }
}

}  // namespace

void FindTextInFlatfileOncaller(ItemList* items, Entries entries) {
  // The two lists differ in how they match, so each needs its own pass, and every entry is written
  // out twice.
  FindTextInFlatfileEx(items, entries, flatfile_find_list_oncaller, false);
  FindTextInFlatfileEx(items, entries, flatfile_find_list_oncaller_wholeword, true);
}

// Whatever the phrase was, these two are put right everywhere.
void OncallerToolSpellFix(const ObjectList& objects, FixLog*) {
  constexpr std::pair<const char*, const char*> kFixes[] = {
      {"homologue", "homolog"}, {"charaterization", "characterization"}};
  for (const uint16_t entity : entities_of(objects)) {
    for (const auto& [wrong, right] : kFixes) FindReplaceInEntity(entity, wrong, right, {});
  }
}

}  // namespace quorl
