// The residues of a sequence or literal, as a member of its record (codec.h).
#pragma once

#include "objects/codec/codec.h"
#include "objects/residue_data.h"

namespace quorl {

// `Sequence` has the fields length, seq_data_type and seq_data.
template <class Sequence>
class Residues final : public Codec {
 public:
  // The record's length must already be read, since it is handed on here; the call also receives
  // seq_data_type to fill in. A null result counts as failure.
  bool read(void* field, AsnIo* in, AsnType* type) const override {
    Sequence& sequence = owner(field);
    sequence.seq_data = SeqDataAsnRead(in, type, &sequence.seq_data_type, sequence.length);
    return sequence.seq_data;
  }
  bool write(const void* field, AsnIo* out, AsnType* type) const override {
    const Sequence& sequence = owner(field);
    return SeqDataAsnWriteXML(sequence.seq_data, sequence.seq_data_type, out, type,
                              sequence.length);
  }
  bool is_set(const void* field, int32_t) const override { return owner(field).seq_data; }
  // Type and data are copied together, because write and free pass both on; length is not touched
  // here.
  void copy(void* to, const void* from) const override {
    const Sequence& original = owner(from);
    owner(to).seq_data_type = original.seq_data_type;
    owner(to).seq_data = SeqDataDup(original.seq_data, original.seq_data_type);
  }
  void free(void* field) const override {
    SeqDataFree(owner(field).seq_data, owner(field).seq_data_type);
  }

 private:
  // The field must be the seq_data inside a Sequence, from which this steps back to the whole
  // record. The result is not const even for a const field.
  static Sequence& owner(const void* field) { return RECORD_AROUND(Sequence, seq_data, field); }
};
template <class Sequence>
inline constexpr Residues<Sequence> residues{};

}  // namespace quorl
