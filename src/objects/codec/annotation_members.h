// The descriptors and annotations of a sequence or set, as members of its record (codec.h).
#pragma once

#include "objects/annotation.h"
#include "objects/codec/codec.h"
#include "objects/descriptor.h"

namespace quorl {

class DescriptorList final
    : public Like<by_functions<SeqDescr, SeqDescrAsnRead, SeqDescrAsnWrite, SeqDescrFree>> {
 public:
  void visit_texts(void* field, TextVisitor& visitor) const override {
    list<kSeqDescr>.visit_texts(field, visitor);
  }
};
inline constexpr DescriptorList descriptor_list;

class AnnotationList final : public Like<list<kSeqAnnot>> {
 public:
  bool read(void* field, AsnIo* in, AsnType* type) const override {
    Pointer::store(field, SeqAnnotSetAsnRead(in, type, asn_elements(type)));
    return Pointer::pointer_in(field);
  }
};
inline constexpr AnnotationList annotation_list;

}  // namespace quorl
