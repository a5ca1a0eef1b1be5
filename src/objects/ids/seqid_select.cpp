// Comparing identifiers, and choosing one of a chain (seqid.h).
#include <algorithm>

#include "objects/citation/citation_match.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/ids/seqid_kinds.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

// Compares identifiers and picks one from a chain. Choosing works through tables with one rank per
// kind: the finders differ only in the table they hand to SeqIdSelect, where the lowest rank wins.
// Comparing has three outcomes, since two identifiers of unrelated kinds prove nothing about each
// other, and the matching and searching functions rest on that third, uncertain result. Chains are
// only read here, and a chosen identifier still belongs to its chain.
SeqId* select(const SeqId* ids, const SeqIdRanks& ranks) {
  return SeqIdSelect(ids, ranks.data(), int(ranks.size()));
}

uint8_t same_if(bool same) { return same ? SEQID_COMP_SAME : SEQID_COMP_DIFFERENT; }

// Accessions decide when both have one, else names; versions only when both are known.
uint8_t compare_text_ids(const TextSeqId* a, const TextSeqId* b) {
  auto same = [&](const char* one, const char* other) {
    // A version of 0 counts as unknown: X00001 is the same as X00001.2, but X00001.1 is not.
    // Versions are weighed in the comparison by name as well.
    const bool versions_differ = a->version > 0 && b->version > 0 && a->version != b->version;
    return same_if(Qel_StringICmp(one, other) == 0 && !versions_differ);
  };
  if (!a || !b) return SEQID_COMP_UNCERTAIN;
  if (a->accession && b->accession) return same(a->accession, b->accession);
  if (a->name && b->name) return same(a->name, b->name);
  return SEQID_COMP_UNCERTAIN;
}

// The text of a name that whoever made the database was free to choose; null for others.
const char* chosen_text(const SeqId* id) {
  // A general identifier must have its record here, as it is dereferenced. has_same_spelling
  // ensures this by calling SeqIdMatch first, which does not match missing records.
  const ObjectId* object = id->choice == SEQID_LOCAL     ? record_of<ObjectId>(id)
                           : id->choice == SEQID_GENERAL ? record_of<Dbtag>(id)->tag
                                                         : nullptr;
  return object ? object->str : nullptr;
}

}  // namespace

uint8_t SeqIdBestRank(uint8_t* ranks, int count) {
  // Copies no more than `count` ranks and treats a negative count as 0. The number of kinds is
  // returned even without a buffer, so a caller can ask for it first.
  if (ranks) std::copy_n(kBestRanks.data(), std::clamp(count, 0, kSeqIdKinds), ranks);
  return kSeqIdKinds;
}

SeqId* SeqIdSelect(const SeqId* ids, const uint8_t* ranks, int count) {
  if (!ranks) return nullptr;
  const SeqId* best = nullptr;
  for (const SeqId& id : each(ids)) {
    // The table ends at `count`, so this test must come before the lookup. A kind that is merely
    // beyond the table is skipped, but a choice above kSeqIdKinds gives up the whole chain.
    if (id.choice >= count) {
      post_error("SeqAccess", SEV_ERROR, 0, 0, "SeqIdSelect: choice [%d] out of range [%d]",
                 id.choice, count);
      if (id.choice > kSeqIdKinds) return nullptr;
      continue;
    }
    const uint8_t rank = ranks[id.choice];
    // Rank 255 excludes a kind altogether. The strict comparison lets the earlier of two equal
    // ranks win, so the order of the chain matters.
    if (rank != 255 && (!best || rank < ranks[best->choice])) best = &id;
  }
  return const_cast<SeqId*>(best);
}

SeqId* SeqIdFindBest(const SeqId* ids, uint8_t preferred) {
  if (preferred >= kSeqIdKinds) {
    post_error("SeqAccess", SEV_ERROR, 0, 0, "SeqIdFindBest: target [%d] out of range [%d]",
               preferred, kSeqIdKinds);
    preferred = 0;
  }
  if (preferred == 0) return select(ids, kBestRanks);
  SeqIdRanks ranks = kBestRanks;
  // Works on a copy, so the shared table stays as it is. If the chain has no identifier of the
  // preferred kind, the usual ranks decide.
  ranks[preferred] = 0;
  return select(ids, ranks);
}

SeqId* SeqIdFindBestAccession(const SeqId* ids) {
  static constexpr SeqIdRanks kRanks = [] {
    SeqIdRanks ranks = kBestRanks;
    // Puts kx numbers one rank behind local names.
    ranks[SEQID_KX] = ranks[SEQID_LOCAL] + 1;
    return ranks;
  }();
  return select(ids, kRanks);
}

SeqId* SeqIdFindWorst(const SeqId* ids) {
  // Accessions of the sequence databases, then the other kinds, local, general and kx numbers.
  static constexpr SeqIdRanks kRanks = [] {
    // The lowest rank still wins: of a kx number (50), a general identifier (40) and an accession
    // (10), the accession is taken. As no rank is 255, no kind is excluded.
    SeqIdRanks ranks{};
    for (uint8_t choice = 0; choice < kSeqIdKinds; ++choice) {
      ranks[choice] = is_text_seqid(choice) ? 10 : 20;
    }
    ranks[SEQID_LOCAL] = 30;
    ranks[SEQID_GENERAL] = 40;
    ranks[SEQID_KX] = 50;
    ranks[SEQID_NOT_SET] = 60;
    return ranks;
  }();
  return select(ids, kRanks);
}

// Gives the first kx number of the chain, or 0 when there is none.
int32_t kx_number(const SeqId* ids) {
  for (const SeqId& id : each(ids)) {
    if (id.choice == SEQID_KX) return id.data.int_value;
  }
  return 0;
}

uint8_t SeqIdComp(const SeqId* a, const SeqId* b) {
  if (!a || !b) return SEQID_COMP_UNCERTAIN;
  // Different kinds are comparable only if both draw on the common pool of accessions; there the
  // same accession under two tags can still match.
  if (a->choice != b->choice && !(shares_accessions(a->choice) && shares_accessions(b->choice))) {
    return SEQID_COMP_UNCERTAIN;
  }
  const void* left = a->data.pointer_value;
  const void* right = b->data.pointer_value;
  switch (a->choice) {
    case SEQID_NOT_SET:
      return SEQID_COMP_UNCERTAIN;
    case SEQID_KXBBSQ:
    case SEQID_KXBBMT:
    case SEQID_KX:
      return same_if(a->data.int_value == b->data.int_value);
    default:
      break;
  }
  if (a->choice >= kSeqIdKinds) {
    post_error("SeqAccess", SEV_ERROR, 0, 0, "SeqIdComp: unsupported type [%d]", a->choice);
    return SEQID_COMP_UNCERTAIN;
  }
  if (is_text_seqid(a->choice)) {
    return compare_text_ids(static_cast<const TextSeqId*>(left),
                            static_cast<const TextSeqId*>(right));
  }
  // A missing record makes the result uncertain, even when both are missing. The casts below rely
  // on this test.
  if (!left || !right) return SEQID_COMP_UNCERTAIN;
  switch (a->choice) {
    case SEQID_LOCAL:
      return same_if(
          ObjectIdMatch(static_cast<const ObjectId*>(left), static_cast<const ObjectId*>(right)));
    case SEQID_KXIM:
      return same_if(static_cast<const Kxim*>(left)->id == static_cast<const Kxim*>(right)->id);
    case SEQID_PATENT: {
      auto *one = static_cast<const PatentSeqId*>(left),
           *other = static_cast<const PatentSeqId*>(right);
      return same_if(one->seqid == other->seqid && IdPatMatch(one->cit, other->cit));
    }
    case SEQID_GENERAL: {
      auto *one = static_cast<const Dbtag*>(left), *other = static_cast<const Dbtag*>(right);
      if (DbtagMatch(one, other)) return SEQID_COMP_SAME;
      // Another tag in the same database is a different item, but tags of two databases cannot
      // contradict each other.
      return Qel_StringICmp(one->db, other->db) ? SEQID_COMP_UNCERTAIN : SEQID_COMP_DIFFERENT;
    }
    default: {
      auto *one = static_cast<const PDBSeqId*>(left), *other = static_cast<const PDBSeqId*>(right);
      // The name ignores case, the chain does not: 'a' and 'A' are two chains.
      return same_if(Qel_StringICmp(one->mol, other->mol) == 0 && one->chain == other->chain);
    }
  }
}

bool SeqIdMatch(const SeqId* a, const SeqId* b) { return SeqIdComp(a, b) == SEQID_COMP_SAME; }

bool has_same_spelling(const SeqId* a, const SeqId* b) {
  return SeqIdMatch(a, b) && Qel_StringCmp(chosen_text(a), chosen_text(b)) == 0;
}

// The first comparable identifier decides, and the rest is not looked at. With a kx number sought,
// an accession in front is uncertain and passed over, but another kx number ends the search with
// false.
bool SeqIdIn(const SeqId* id, const SeqId* chain) {
  for (const SeqId& other : each(chain)) {
    uint8_t result = SeqIdComp(id, &other);
    if (result != SEQID_COMP_UNCERTAIN) return result == SEQID_COMP_SAME;
  }
  return false;
}

// Counts from 1, with 0 for not found. Unlike SeqIdIn it goes on after a differing identifier.
int32_t SeqIdOrderInList(const SeqId* id, const SeqId* list) {
  int32_t place = 0;
  for (const SeqId& other : each(list)) {
    ++place;
    if (SeqIdMatch(id, &other)) return place;
  }
  return 0;
}

SeqId* SeqIdStripLocus(SeqId* id) {
  if (!id || !is_text_seqid(id->choice)) return id;
  auto* text = record_of<TextSeqId>(id);
  // The name is dropped only if an accession remains to identify the sequence. Only this one
  // identifier is changed, not those behind it.
  if (text && !Qel_StringHasNoText(text->accession)) {
    Qel_MemFree(text->name);
    text->name = nullptr;
  }
  return id;
}

bool IsSkippableDbtag(const Dbtag* tag) {
  if (!tag) return true;
  for (const char* name : {"ZIZOVAD", "Dorvex", "ZORVFILE"}) {
    if (Qel_StringICmp(tag->db, name) == 0) return true;
  }
  return false;
}

const TextSeqId* text_id(const SeqId* id) {
  return id && is_text_seqid(id->choice) ? record_of<TextSeqId>(id) : nullptr;
}

}  // namespace quorl
