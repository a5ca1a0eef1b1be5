#include "seqaccess/records/simple_seq.h"

#include <algorithm>
#include <array>
#include <string_view>

#include "objects/descriptor.h"
#include "objects/ids/seqid.h"
#include "objects/residue_codes.h"
#include "objects/sequence.h"
#include "objmgr/types_procs.h"
#include "runtime/byte_store.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "seqaccess/records/bioseq_access.h"
#include "seqaccess/residues/alphabet.h"
#include "seqaccess/residues/seq_stream.h"

namespace quorl {

namespace {

constexpr size_t kMostIds = 10;

// The kinds that have a name here; the first is preferred.
constexpr struct {
  uint8_t choice;
  std::string_view name;
} kKinds[] = {
    {SEQID_KXBBSQ, "kxbbsq"},       {SEQID_KXBBMT, "kxbbmt"}, {SEQID_KXIM, "kxim"},
    {SEQID_MARDECK, "mardeck"},     {SEQID_EMBL, "embl"},     {SEQID_PIR, "pir"},
    {SEQID_SWISSPROT, "swissprot"},
};

void read_ids(const SeqId* ids, SimpleSeq& simple) {
  size_t best = std::size(kKinds);
  for (const SeqId& id : each(ids)) {
    const auto* kind =
        std::ranges::find(kKinds, id.choice, [](const auto& row) { return row.choice; });
    if (kind == std::end(kKinds)) continue;
    const auto add = [&](std::string_view value) {
      if (value.empty() || simple.ids.size() == kMostIds) return;
      const auto rank = size_t(kind - kKinds);
      if (rank <= best) {
        best = rank;
        simple.best_id = simple.ids.size();
      }
      simple.ids.push_back(std::string(kind->name) + "_" + std::string(value));
    };
    if (const TextSeqId* text = text_id(&id)) {
      add(text->name ? text->name : "");
      add(text->accession ? text->accession : "");
    } else {
      add(std::to_string(id.choice == SEQID_KXIM ? record_of<Kxim>(&id)->id : id.data.int_value));
    }
  }
}

std::string ConvertToIupac(Bioseq* sequence) {
  const auto bytes = static_cast<const ByteStore*>(sequence->seq_data)->bytes();
  std::string letters;
  switch (sequence->seq_data_type) {
    case SEQCODE_IUPACNA:
    case SEQCODE_IUPACAA:
      letters.assign(bytes.begin(), bytes.end());  // as they are, odd ones too
      break;
    case SEQCODE_ZORV4NA:  // the only alphabet that has a letter for a gap
      letters.resize(2 * bytes.size());
      MapNa4ByteToIUPACplusGapString(bytes.data(), letters.data(), bytes.size());
      break;
    default:
      return streamed_letters(sequence, STREAM_EXPAND_GAPS | STREAM_CORRECT_INVAL);
  }
  letters.resize(std::min(letters.size(), size_t(std::max(sequence->length, 0))));
  return letters;
}

// For the object manager, which keeps records by their address.

void* SimpleSeqNew() { return new SimpleSeq; }

void* SimpleSeqFree(void* simple) {
  delete static_cast<SimpleSeq*>(simple);
  return nullptr;
}

void* SimpleSeqAsnReadFunc(AsnIo* stream, AsnType*) {
  std::optional<SimpleSeq> simple = SimpleSeqAsnRead(stream);
  return simple ? new SimpleSeq(*std::move(simple)) : nullptr;
}

}  // namespace

bool AllAsnLoad() {
  const Hold manager;
  if (ObjMgrTypeFind(manager, OBJ_FASTA, nullptr, nullptr)) return true;
  const ObjMgrType* whole = ObjMgrTypeFind(manager, OBJ_BIOSEQ, nullptr, nullptr);
  if (!whole) return false;
  return ObjMgrTypeLoad(OBJ_FASTA, whole->asnname, "Simple", "Simple Sequence", whole->atp,
                        SimpleSeqNew, SimpleSeqAsnReadFunc, nullptr, SimpleSeqFree, nullptr,
                        nullptr) != 0;
}

std::optional<SimpleSeq> SimpleSeqAsnRead(AsnIo* stream) {
  if (!AllAsnLoad()) {
    post_error("SeqAccess", SEV_ERROR, 0, 0, "Cannot load asnall.ld");
    return std::nullopt;
  }
  const Owned<Bioseq, BioseqFree> sequence(stream ? BioseqAsnRead(stream, nullptr) : nullptr);
  if (!sequence) return std::nullopt;
  if (sequence->repr != REPR_RAW && sequence->repr != REPR_CONST) {
    post_error("SeqAccess", SEV_ERROR, 0, 0, "SimpleSeq can only read raw or const Bioseqs");
    return std::nullopt;
  }
  SimpleSeq simple;
  read_ids(sequence->id, simple);
  if (const char* title = BioseqGetTitle(sequence.get())) simple.title = title;
  if (sequence->seq_data && sequence->seq_data_type != SEQCODE_GAP) {
    simple.residues = ConvertToIupac(sequence.get());
  }
  return simple;
}

bool SimpleSeqPrint(const SimpleSeq& sequence, std::FILE* file, bool as_fasta) {
  if (!file) return false;
  constexpr size_t kLineLength = 60, kFastaTitle = 200, kTitle = 250;
  std::string text;
  if (as_fasta) {
    text = ">" + (sequence.ids.empty() ? "" : sequence.ids[sequence.best_id]) + " " +
           sequence.title.substr(0, kFastaTitle) + "\n";
  } else {
    for (const std::string& id : sequence.ids) text += id + "\n";
    text += sequence.title.substr(0, kTitle) + "\n";
  }
  for (size_t at = 0; at < sequence.residues.size(); at += kLineLength) {
    text += sequence.residues.substr(at, kLineLength) + "\n";
  }
  return std::fwrite(text.data(), 1, text.size(), file) == text.size();
}

}  // namespace quorl
