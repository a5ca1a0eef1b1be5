#include "seqaccess/records/sequence_edit.h"

#include <algorithm>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/residue_codes.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/registry.h"
#include "runtime/byte_store.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "seqaccess/features/index.h"
#include "seqaccess/gather/stack_interval.h"
#include "seqaccess/locations/moved_location.h"
#include "seqaccess/locations/regions.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/feature_tables.h"
#include "seqaccess/residues/alphabet.h"
#include "seqaccess/residues/convert.h"
#include "seqaccess/residues/packing.h"
#include "seqaccess/residues/seq_port.h"

namespace quorl {

namespace {

bool can_be_edited(Bioseq* sequence) {
  return sequence &&
         (sequence->repr == REPR_RAW || sequence->repr == REPR_VIRTUAL || map_features(sequence));
}

// ---- Residues

// What comes between the kept residues of a sequence.
struct Inserted {
  int32_t position = -1;  // before this one
  std::span<const uint8_t> residues;
};

void rebuild_residues(Bioseq* sequence, std::span<const KeptStretch> kept, Inserted inserted) {
  auto* data = static_cast<ByteStore*>(sequence->seq_data);
  const uint8_t code = sequence->seq_data_type;
  if (!data || code == SEQCODE_GAP) return;
  std::vector<uint8_t> rebuilt;
  rebuilt.reserve(data->content.size() + stored_bytes(code, inserted.residues.size()) + 1);
  ResiduePacker packer(rebuilt, code);
  auto insert = [&] {
    for (const uint8_t residue : inserted.residues) packer.add(residue);
  };
  int32_t position = 0;
  auto stretch = kept.begin();
  unpack_residues(data->bytes(), code, sequence->length, [&](uint8_t residue) {
    if (position == inserted.position) insert();
    while (stretch != kept.end() && stretch->to < position) ++stretch;
    if (stretch != kept.end() && stretch->from <= position) packer.add(residue);
    ++position;
    return true;
  });
  if (inserted.position == sequence->length) insert();
  packer.finish();
  data->content = std::move(rebuilt);
  data->position = 0;
}

// Residues from..to of the source, as the target stores them. A target that can't store all of them
// gets a larger alphabet.
std::vector<uint8_t> residues_for(Bioseq* target, Bioseq* source, int32_t from, int32_t to,
                                  uint8_t strand) {
  if (!target->seq_data) {
    target->seq_data = Qel_BSNew(0);
    target->seq_data_type = is_nucleotide(target->mol) ? SEQCODE_ZORV4NA : SEQCODE_ZORVEAA;
  }
  const bool two_bits = target->seq_data_type == SEQCODE_ZORV2NA;
  const OwnedSeqPort port(SeqPortNew(source, from, to, strand,
                                     two_bits ? uint8_t{SEQCODE_ZORV4NA} : target->seq_data_type));
  if (!port) return {};
  SeqPortSet_do_virtual(port.get(), true);
  std::vector<uint8_t> residues = remaining_residues(port.get());
  if (!two_bits) return residues;
  const SeqMapTable* exact = SeqMapTableFind(SEQCODE_ZORV2NA, SEQCODE_ZORV4NA);
  const bool all_exact = std::ranges::all_of(
      residues, [](uint8_t base) { return base == 1 || base == 2 || base == 4 || base == 8; });
  if (all_exact) {
    for (uint8_t& base : residues) base = SeqMapTableConvert(exact, base);
  } else if (!BioseqRawConvert(target, SEQCODE_ZORV4NA)) {
    target->seq_data_type = SEQCODE_ZORV4NA;  // it has no residues yet
  }
  return residues;
}

void drop_index(const Bioseq* sequence) {
  SeqMgrClearFeatureIndexes(ObjMgrGetEntityIDForPointer(sequence), nullptr);
}

void delete_parts(Bioseq* sequence, const SeqLoc* unwanted, bool features, bool split) {
  const StackInterval all(0, sequence->length - 1, STRAND_PLUS, sequence->id);
  const Owned<SeqLoc, SeqLocFree> rest(SeqLocSubtract(all, unwanted));
  SequenceMove move{.sequence = sequence, .kept = {}, .split = split};
  int32_t length = 0;
  for (const SeqLoc& part : parts_of(rest.get())) {
    const KeptStretch stretch{SeqLocStart(&part), SeqLocStop(&part), length};
    move.kept.push_back(stretch);
    length += stretch.to - stretch.from + 1;
  }
  rebuild_residues(sequence, move.kept, {});
  if (SeqFeat** parts = map_features(sequence)) move_features(parts, move);
  if (features) move_entity_features(move);
  sequence->length = length;
  drop_index(sequence);
}

}  // namespace

void AddBasesToByteStore(ByteStore* store, const char* letters) {
  if (!store || !letters) return;
  constexpr std::string_view kBases = "ACGTMRWSYKVHDBN";
  std::string bases;
  for (; *letters; ++letters) {
    if (!is_letter(*letters)) {
      post_error("SeqAccess", SEV_ERROR, 0, 0, "Illegal character in Bioseq [%c]", *letters);
      continue;
    }
    const char letter = to_upper(*letters) == 'U' ? 'T' : to_upper(*letters);
    bases += kBases.find(letter) != std::string_view::npos ? letter : 'N';
  }
  Qel_BSSeek(store, 0, kSeekEnd);
  Qel_BSWrite(store, bases.data(), int32_t(bases.size()));
}

bool BioseqDelete(const SeqId* id, int32_t from, int32_t to, bool features, bool split) {
  Bioseq* sequence = id ? BioseqFind(id) : nullptr;
  if (!can_be_edited(sequence)) return false;
  if (to == kToLastResidue) to = sequence->length - 1;
  if (from < 0 || to < from || to >= sequence->length) return false;
  const StackInterval unwanted(from, to, STRAND_PLUS, sequence->id);
  delete_parts(sequence, unwanted, features, split);
  return true;
}

bool SeqDeleteByLoc(const SeqLoc* location, bool features, bool split) {
  std::vector<Bioseq*> sequences;
  for (const SeqLoc& part : parts_of(location)) {
    if (part.choice == SEQLOC_NULL) continue;
    Bioseq* sequence = BioseqFind(SeqLocId(&part));
    if (!can_be_edited(sequence)) return false;
    sequences.push_back(sequence);
  }
  std::ranges::sort(sequences);
  const auto repeated = std::ranges::unique(sequences);
  sequences.erase(repeated.begin(), repeated.end());
  for (Bioseq* sequence : sequences) delete_parts(sequence, location, features, split);
  return !sequences.empty();
}

bool BioseqInsert(const SeqId* source_id, int32_t from, int32_t to, uint8_t strand,
                  const SeqId* target_id, int32_t position, bool source_features,
                  bool target_features, bool split) {
  Bioseq* source = source_id ? BioseqFind(source_id) : nullptr;
  Bioseq* target = target_id ? BioseqFind(target_id) : nullptr;
  if (!can_be_edited(source) || !can_be_edited(target)) return false;
  const bool fits = (source->repr == REPR_MAP) == (target->repr == REPR_MAP) &&
                    is_nucleotide(source->mol) == is_nucleotide(target->mol);
  if (!fits) return false;
  if (to == kToLastResidue) to = source->length - 1;
  if (position == kBehindLast) position = target->length;
  if (from < 0 || to < from || to >= source->length || position < 0 || position > target->length) {
    return false;
  }
  const int32_t length = to - from + 1;
  if (length > INT32_MAX - target->length) return false;

  // The source may be the target itself, so all that is taken from it comes first.
  std::vector<uint8_t> residues;
  if (target->repr == REPR_RAW) {
    residues = residues_for(target, source, from, to, strand);
    if (int32_t(residues.size()) != length) return false;
  }
  SeqFeat* copies = nullptr;
  if (source_features || source->repr == REPR_MAP) {
    copies = copied_features({.sequence = source,
                              .kept = {{from, to, position}},
                              .new_id = SeqIdFindBest(target->id, 0),
                              .turned = is_minus(strand)});
  }

  SequenceMove move{.sequence = target, .kept = {}, .split = split};
  if (position > 0) move.kept.push_back({0, position - 1, 0});
  if (position < target->length) {
    move.kept.push_back({position, target->length - 1, position + length});
  }
  rebuild_residues(target, move.kept, {position, residues});
  if (SeqFeat** parts = map_features(target)) move_features(parts, move);
  if (target_features) move_entity_features(move);
  target->length += length;
  add_features(target, copies);
  drop_index(target);
  return true;
}

bool SeqFeatsCopy(Bioseq* target, Bioseq* source, int32_t from, int32_t to, int32_t offset) {
  if (!target || !source || from < 0 || to < from || offset < 0) return false;
  add_features(target, copied_features({.sequence = source,
                                        .kept = {{from, to, offset}},
                                        .new_id = SeqIdFindBest(target->id, 0)}));
  drop_index(target);
  return true;
}

}  // namespace quorl
