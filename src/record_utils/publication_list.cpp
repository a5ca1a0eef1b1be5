#include "record_utils/publication_list.h"

#include <algorithm>
#include <atomic>
#include <string>
#include <unordered_map>
#include <utility>

#include "objects/citation/bibliography.h"
#include "objects/features/feature.h"
#include "record_utils/publication_facts.h"
#include "runtime/asn/stream_copy.h"
#include "runtime/lists/heap_sort.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

std::atomic<LumedoFetch> lumedo_fetch = nullptr;

constexpr int16_t kLabelLength = 120;

// Several citations of one work become one publication.
Pub* copy_of(const Pub* citations) {
  if (!citations || !citations->next) return AsnIoMemCopy(citations, PubAsnRead, PubAsnWrite);
  auto* all = new_record<Pub>();
  all->choice = PUB_EQUIV;
  all->data.pointer_value = AsnIoMemCopy(citations, PubEquivAsnRead, PubEquivAsnWrite);
  return all;
}

// The title of a work that has no pages yet. Labels have the initials of titles only, which then
// don't tell two works of the same authors apart.
const char* title_without_pages(const Pub& citation) {
  if (citation.choice == PUB_GEN) {
    const auto& general = *record_of<const CitGen>(&citation);
    return general.pages ? nullptr : general.title;
  }
  if (citation.choice != PUB_ARTICLE) return nullptr;
  const auto& article = *record_of<const CitArt>(&citation);
  const Imprint* imprint = imprint_of(article);
  return article.title && !(imprint && imprint->pages) ? record_of<const char>(article.title)
                                                       : nullptr;
}

bool is_same_citation(const Pub& one, const Pub& other) {
  const std::string a = unique_label(&one, kLabelLength);
  const std::string b = unique_label(&other, kLabelLength);
  const size_t shorter = std::min(a.size(), b.size());
  if (shorter == 0 || Qel_StringNICmp(a.c_str(), b.c_str(), ptrdiff_t(shorter)) != 0) return false;
  const char *title = title_without_pages(one), *other_title = title_without_pages(other);
  return !title || !other_title || Qel_StringICmp(title, other_title) == 0;
}

// Records of the same work have one of these in common: a number, or the label of a citation.
std::vector<std::string> keys_of(const Pub* publication) {
  std::vector<std::string> keys;
  const PublicationFacts facts = publication_facts(publication);
  if (facts.phuid) keys.push_back("P" + std::to_string(facts.phuid));
  if (facts.lmid) keys.push_back("L" + std::to_string(facts.lmid));
  Pub alone = *publication;
  alone.next = nullptr;
  const bool several = publication->choice == PUB_EQUIV;
  for (const Pub& citation : each(several ? record_of<Pub>(publication) : &alone)) {
    if (citation.choice == PUB_PHUID || citation.choice == PUB_LMID) continue;
    std::string label = unique_label(&citation, kLabelLength);
    if (label.empty()) continue;
    if (const char* title = title_without_pages(citation)) label += title;
    Qel_StringUpper(label.data());
    keys.push_back("T" + label);
  }
  return keys;
}

// The one with the lower start stays, with the features of both.
void take_over(PubStruct* kept, PubStruct* other) {
  if (other->start < kept->start) {
    std::swap(*kept, *other);
    std::swap(kept->features, other->features);
  }
  for (SeqFeat* feature : other->features) {
    const bool known = !kept->features.empty() && kept->features.back() == feature;
    if (!known) kept->features.push_back(feature);
  }
}

}  // namespace

void StorePub(PubList* list, const Pubdesc* descr, SeqFeat* feature, PubStart start, PubItem item) {
  const auto store = [&](const Pub* citations, const Pubdesc* description) {
    PubStruct stored{.pub = Owned<Pub, PubFree>(copy_of(citations)),
                     .descr = Owned<Pubdesc, PubdescFree>(
                         AsnIoMemCopy(description, PubdescAsnRead, PubdescAsnWrite)),
                     .number = 0,
                     .start = start,
                     .features = {},
                     .entity_id = item.entity_id,
                     .item_id = item.item_id,
                     .item_type = item.item_type};
    if (!stored.pub) return;
    if (feature && start != PUBSTART_WHOLE) stored.features.push_back(feature);
    list->push_back(std::move(stored));
  };
  if (start == PUBSTART_SITES) {
    const PubSet* cited = feature ? feature->cit : nullptr;
    for (const Pub& citation : each(cited ? record_of<Pub>(cited) : nullptr)) {
      Pub alone = citation;
      alone.next = nullptr;
      store(&alone, nullptr);
    }
    return;
  }
  if (!descr && feature && feature->data.choice == SEQFEAT_PUB) {
    descr = record_of<Pubdesc>(feature->data);
  }
  if (descr) store(descr->pub, descr);
}

void UniquePubs(PubList* list) {
  std::unordered_map<std::string, size_t> known;
  PubList unique;
  for (PubStruct& publication : *list) {
    const std::vector<std::string> keys = keys_of(publication.pub.get());
    size_t place = unique.size();
    for (const std::string& key : keys) {
      if (const auto found = known.find(key); found != known.end()) place = found->second;
    }
    for (const std::string& key : keys) known.emplace(key, place);
    if (place == unique.size()) {
      unique.push_back(std::move(publication));
    } else {
      take_over(&unique[place], &publication);
    }
  }
  *list = std::move(unique);
}

void OrganizePubList(PubList* list) {
  struct Entry {
    PubStruct publication;
    PublicationFacts facts;
    std::string label;
  };
  std::vector<Entry> entries;
  for (PubStruct& publication : *list) {
    const PublicationFacts facts = publication_facts(publication.pub.get());
    const bool named = facts.lmid || facts.phuid;
    std::string label = named ? "" : unique_label(publication.pub.get(), kLabelLength);
    entries.push_back({std::move(publication), facts, std::move(label)});
  }
  // Those that the record numbers come first.
  heap_sort(entries, [](const Entry& a, const Entry& b) {
    const auto serial = [](const Entry& entry) {
      return entry.facts.serial > 0 ? entry.facts.serial : INT32_MAX;
    };
    if (serial(a) != serial(b)) return serial(a) < serial(b) ? -1 : 1;
    if (const int order = compare_publications(a.facts, b.facts)) return order;
    if (a.publication.start != b.publication.start) {
      return a.publication.start < b.publication.start ? -1 : 1;
    }
    if (a.label.empty() || b.label.empty()) return 0;
    return Qel_StringICmp(a.label.c_str(), b.label.c_str());
  });
  int32_t last = 0;
  for (const Entry& entry : entries) {
    if (entry.facts.serial > 0) last = entry.facts.serial;
  }
  list->clear();
  for (Entry& entry : entries) {
    entry.publication.number = entry.facts.serial > 0 ? entry.facts.serial : ++last;
    list->push_back(std::move(entry.publication));
  }
}

bool PubLabelMatch(const Pub* citation, const Pub* publication) {
  if (!citation || !publication) return false;
  switch (citation->choice) {
    case PUB_PHUID:
      return publication_facts(publication).phuid == citation->data.int_value;
    case PUB_LMID:
      return publication_facts(publication).lmid == citation->data.int_value;
    case PUB_EQUIV:
      return std::ranges::any_of(each(record_of<Pub>(citation)), [&](const Pub& member) {
        return PubLabelMatch(&member, publication);
      });
    default:
      if (publication->choice != PUB_EQUIV) return is_same_citation(*citation, *publication);
      return std::ranges::any_of(each(record_of<Pub>(publication)), [&](const Pub& member) {
        return is_same_citation(*citation, member);
      });
  }
}

void set_lumedo_fetch(LumedoFetch fetch) { lumedo_fetch = fetch; }

LumedoEntry* GetLumedoForUid(int32_t number) {
  const LumedoFetch fetch = lumedo_fetch;
  return fetch ? fetch(number) : nullptr;
}

}  // namespace quorl
