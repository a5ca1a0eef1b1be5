/*
 * Walks the texts of records by the descriptions of their types, which hand texts to a visitor.
 * Replacing is one walk from the entity's top record down, after which the feature indexes are
 * dropped if a text changed. Finding goes through the items of the entity and starts a walk of its
 * own at each, which stays out of nested items, so that a text is told with the item nearest to
 * it.
 */
#include "record_utils/edit/replace_text.h"

#include <string>

#include "objects/codec/codec.h"
#include "objects/codec/descriptions.h"
#include "objects/registry_hooks.h"
#include "objmgr/entity_ids.h"
#include "objmgr/registry.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "runtime/text/word_automaton.h"
#include "seqaccess/features/index.h"
#include "seqaccess/gather/visitor.h"

namespace quorl {

namespace {

// The description of an item that is searched by itself; null for others, which are parts of one.
const Record* item_description(uint16_t type) {
  switch (type) {
    case OBJ_BIOSEQ:
      return &kBioseq;
    case OBJ_BIOSEQSET:
      return &kBioseqSet;
    case OBJ_SEQDESC:
      return &kSeqDescr;
    case OBJ_SEQANNOT:
      return &kSeqAnnot;
    case OBJ_ANNOTDESC:
      return &kAnnotDesc;
    case OBJ_SEQFEAT:
      return &kSeqFeat;
    case OBJ_SEQALIGN:
      return &kSeqAlign;
    case OBJ_SEQGRAPH:
      return &kSeqGraph;
    case OBJ_SUBMIT_BLOCK:
      return &kSubmitBlock;
    default:
      return nullptr;
  }
}

// The entry isn't listed above but counts too: it wraps a sequence or set, and a walk from a set
// would otherwise go through it into the members.
bool is_item(const Record& description) {
  for (uint16_t type = 0; type < OBJ_MAX; ++type) {
    if (item_description(type) == &description) return true;
  }
  return &description == &kSeqEntry;
}

class Replacer final : public TextVisitor {
 public:
  Replacer(const char* find, const char* replace, FindHow how)
      : find_(find), replace_(replace), how_(how) {}

  // Other records point to identifiers.
  bool enters(const Record& description, const void*) override {
    return &description != &kSeqId && &description != &kFeatId && &description != &kDbtag;
  }
  // The call may leave another string in the pointer, so that one goes back to the field.
  char* visit(char* text) override {
    changed_ += FindReplaceString(&text, find_, replace_, how_);
    return text;
  }
  int32_t changed() const { return changed_; }

 private:
  const char *find_, *replace_;
  const FindHow how_;
  int32_t changed_ = 0;
};

// Looks for all words at once, in one item after the other.
class Finder final : public TextVisitor {
 public:
  Finder(std::span<const std::string_view> words, FindHow how, const TextFound& found)
      : how_(how), found_(found), fsa_(TextFsaNew()) {
    // Folded like the text in has_word(), or a capital in a word would never match when case is
    // ignored.
    for (const std::string_view word : words) {
      std::string letters(word);
      for (char& c : letters) c = folded(c);
      TextFsaAdd(fsa_.get(), letters);
    }
  }

  void search(const VisitedItem& item) {
    const Record* description = item_description(item.item_type);
    if (!description) return;
    // Must be set before the walk: enters() and visit() read it.
    item_ = &item;
    description->visit_texts(item.item, *this);
  }

  // The item itself must pass though its type is an item's. Other items wait for their own search.
  bool enters(const Record& description, const void* record) override {
    return record == item_->item || !is_item(description);
  }
  char* visit(char* text) override {
    if (has_word(text)) found_(item_->item_id, item_->item_type);
    return text;
  }

 private:
  char folded(char c) const { return how_.case_sensitive ? c : to_lower(c); }
  // One pass looks for all words, each found at its last letter. For "cat" in "concat", i is 5 and
  // start 6 - 3 = 3; the "n" before it means no whole word, so the search goes on. In "a cat"
  // start is 2, between a space and the end, which counts.
  bool has_word(std::string_view text) const {
    int32_t state = 0;
    for (size_t i = 0; i < text.size(); ++i) {
      const TextFsaMatch* words;
      state = TextFsaNext(fsa_.get(), state, folded(text[i]), &words);
      for (const TextFsaMatch& match : each(words)) {
        const size_t start = i + 1 - match.word.size();
        const bool stands_alone = (start == 0 || !is_alphanumeric(text[start - 1])) &&
                                  (i + 1 == text.size() || !is_alphanumeric(text[i + 1]));
        if (stands_alone || !how_.whole_word) return true;
      }
    }
    return false;
  }

  const FindHow how_;
  const TextFound& found_;
  const Owned<TextFsa, TextFsaFree> fsa_;
  const VisitedItem* item_ = nullptr;
};

}  // namespace

int32_t FindReplaceInEntity(uint16_t entity, const char* find, const char* replace, FindHow how) {
  const ObjMgrData* top = ObjMgrGetData(entity);
  if (!top) return 0;
  Replacer replacer(find, replace, how);
  // Submissions have no item description, hence this branch. Top records of other unlisted types
  // stay unchanged and give 0.
  if (top->datatype == OBJ_SEQSUB) {
    kSeqSubmit.visit_texts(top->dataptr, replacer);
  } else if (const Record* description = item_description(top->datatype)) {
    description->visit_texts(top->dataptr, replacer);
  }
  // It keeps names of features.
  if (replacer.changed() > 0) SeqMgrClearFeatureIndexes(entity, nullptr);
  return replacer.changed();
}

void FindStringsInEntity(uint16_t entity, std::span<const std::string_view> words, FindHow how,
                         const TextFound& found) {
  Finder finder(words, how, found);
  const auto search = [](const VisitedItem* item) {
    static_cast<Finder*>(item->user_data)->search(*item);
    return true;
  };
  GatherObjectsInEntity(entity, 0, nullptr, search, &finder, nullptr);
}

}  // namespace quorl
