#include "objects/codec/codec.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "runtime/asn/stream.h"
#include "runtime/asn/value_lists.h"
#include "runtime/byte_store.h"
#include "runtime/errors/progress_monitor.h"
#include "runtime/lists/value_node.h"
#include "runtime/memory.h"
#include "runtime/record.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

char* at(void* record, size_t offset) { return static_cast<char*>(record) + offset; }
const char* at(const void* record, size_t offset) {
  return static_cast<const char*>(record) + offset;
}

bool go_on(const char* progress) { return !progress || Qel_ProgMon(progress); }

long line_of(const AsnIo* in) { return in->line_number; }

// Faults of the input that the readers see themselves. A fatal one ends the program, unless that
// has been switched off.
template <class... Values>
void report(Severity severity, const char* format, Values... values) {
  if (severity == SEV_FATAL) {
    Qel_ErrPost(67, 1, format, values...);
  } else {
    post_error("zorvobj", severity, 0, 0, format, values...);
  }
}

// Does the stream's format version lack the member?
bool strips(const AsnIo* stream, const Member::Versions& lacking) {
  const int16_t version = stream->format_version;
  if (version < lacking.from || version > lacking.to || !lacking.to) return false;
  if (lacking.message) report(SEV_ERROR, "%s", lacking.message);
  return true;
}

// A reader that gives up marks the stream, so that the readers around it know.
bool fail(AsnIo* stream) {
  stream->failed = true;
  return false;
}

// The bit in present_bits of a member: they number the OPTIONAL members that hold a plain number.
// 0 for other members.
uint32_t present_bit(const AsnType* first, const AsnType* element) {
  const auto has_bit = [](const AsnType* type) {
    const int16_t kind = AsnFindBaseIsa(type);
    return (type->flags & kAsnOptional) && (kind == kAsnBoolean || kind == kAsnInteger ||
                                            kind == kAsnReal || kind == kAsnEnumerated);
  };
  if (!has_bit(element)) return 0;
  uint32_t bit = 1;
  for (; first != element; first = first->next) {
    if (has_bit(first)) bit <<= 1;
  }
  return bit;
}

// The type to read, when the record stands alone; this reads its identifier.
AsnType* type_on_stream(AsnIo* in, AsnType* type, const Unit& unit, const char* own_type) {
  return type ? type : AsnReadId(in, unit.modules, unit.type(own_type));
}

}  // namespace

// ---- Values

void* Pointer::pointer_in(const void* field) {
  void* pointer;
  std::memcpy(&pointer, field, sizeof pointer);
  return pointer;
}
void Pointer::store(void* field, const void* pointer) {
  std::memcpy(field, &pointer, sizeof pointer);
}

void* read_alone(const Codec& codec, AsnIo* in, AsnType* type, Unit& unit, const char* own_type) {
  if (!in || !unit.load()) return nullptr;
  type = type_on_stream(in, type, unit, own_type);
  void* value = nullptr;
  if (!type || codec.read(&value, in, type)) return value;
  fail(in);
  codec.free(&value);
  return nullptr;
}
bool write_alone(const Codec& codec, const void* value, AsnIo* out, AsnType* type, Unit& unit,
                 const char* own_type) {
  if (!out || !unit.load()) return false;
  if (!type) type = unit.type(own_type);
  if (value) return codec.write(&value, out, type);
  AsnNullValueMsg(out, type);
  return false;
}

bool Text::read(void* field, AsnIo* in, AsnType* type) const {
  DataValue value{};
  if (AsnReadVal(in, type, &value) <= 0) return false;
  if (AsnFindBaseIsa(type) == kAsnStringStore) {
    auto* store_read = static_cast<ByteStore*>(value.pointer_value);
    value.pointer_value = Qel_BSMerge(store_read, nullptr);
    Qel_BSFree(store_read);
  }
  store(field, value.pointer_value);
  return true;
}
bool Text::write(const void* field, AsnIo* out, AsnType* type) const {
  DataValue value{.pointer_value = pointer_in(field)};
  if (!value.pointer_value) return true;  // the stream reports a missing element by itself
  if (AsnFindBaseIsa(type) != kAsnStringStore) return AsnWrite(out, type, &value);
  const auto* letters = static_cast<const char*>(value.pointer_value);
  const auto length = static_cast<int32_t>(std::strlen(letters));
  ByteStore* to_write = Qel_BSNew(length);
  Qel_BSWrite(to_write, letters, length);
  value.pointer_value = to_write;
  const bool written = AsnWrite(out, type, &value);
  Qel_BSFree(to_write);
  return written;
}
void Text::copy(void* to, const void* from) const {
  store(to, Qel_StringSave(static_cast<char*>(pointer_in(from))));
}
void Text::free(void* field) const { Qel_MemFree(pointer_in(field)); }
void Text::visit_texts(void* field, TextVisitor& visitor) const {
  auto* letters = static_cast<char*>(pointer_in(field));
  char* visited = letters ? visitor.visit(letters) : nullptr;
  if (visited != letters) store(field, visited);  // others may read what doesn't change
}

bool Octets::read(void* field, AsnIo* in, AsnType* type) const {
  DataValue value{};
  if (AsnReadVal(in, type, &value) <= 0) return false;
  store(field, value.pointer_value);
  return true;
}
bool Octets::write(const void* field, AsnIo* out, AsnType* type) const {
  const DataValue value{.pointer_value = pointer_in(field)};
  return !value.pointer_value || AsnWrite(out, type, &value);
}
void Octets::copy(void* to, const void* from) const {
  const auto* original = static_cast<ByteStore*>(pointer_in(from));
  store(to, original ? Qel_BSDup(original) : nullptr);
}
void Octets::free(void* field) const { Qel_BSFree(static_cast<ByteStore*>(pointer_in(field))); }

// ---- Records

void* Record::make() const {
  void* record = Qel_MemNew(traits_.size);
  if (has_defaults_) prepare(record, 0);
  if (traits_.made) traits_.made(record);
  return record;
}

void Record::prepare(void* record, int32_t) const {
  for (const Member& m : members_) {
    if (m.absent || m.in_place) m.codec->prepare(at(record, m.offset), m.absent);
  }
}

void* Record::copy_one(const void* record) const {
  if (!record) return nullptr;
  void* copied = make();
  copy(copied, record);
  return copied;
}

void Record::free_one(void* record) const {
  if (!record) return;
  if (traits_.item_type) ObjMgrDelete(traits_.item_type, record);
  free(record);
  Qel_MemFree(record);
}

void Record::free_list(void* first) const {
  while (first) {
    void* next = next_of(first);
    free_one(first);
    first = next;
  }
}

void* Record::next_of(const void* record) const {
  return Pointer::pointer_in(at(record, traits_.next));
}
void Record::set_next(void* record, void* next) const {
  Pointer::store(at(record, traits_.next), next);
}

// The place of the alternative that a CHOICE has chosen, or -1.
int Record::chosen(const void* record) const {
  if (traits_.alternative) return traits_.alternative(record);
  const auto number = static_cast<uint8_t>(*at(record, traits_.choice));
  for (size_t place = 0; place < members_.size(); ++place) {
    const int16_t own = members_[place].choice;
    if ((own == Member::kByPlace ? static_cast<int>(place) + 1 : own) == number) {
      return static_cast<int>(place);
    }
  }
  return -1;
}

// A CHOICE with a byte for the alternative may keep all of them in one field.
void Record::free(void* record) const {
  if (traits_.freeing) traits_.freeing(record);
  if (traits_.choice == Traits::kNone) {
    for (const Member& m : members_) m.codec->free(at(record, m.offset));
  } else if (const int place = chosen(record); place >= 0) {
    members_[place].codec->free(at(record, members_[place].offset));
  }
}
void Record::visit_texts(void* record, TextVisitor& visitor) const {
  if (!visitor.enters(*this, record)) return;
  if (!is_choice()) {
    for (const Member& m : members_) m.codec->visit_texts(at(record, m.offset), visitor);
  } else if (const int place = chosen(record); place >= 0) {
    const Member& m = members_[static_cast<size_t>(place)];
    m.codec->visit_texts(at(record, m.offset), visitor);
  }
}
void Record::copy(void* to, const void* from) const {
  if (traits_.choice == Traits::kNone) {
    for (const Member& m : members_) m.codec->copy(at(to, m.offset), at(from, m.offset));
  } else {
    *at(to, traits_.choice) = *at(from, traits_.choice);
    if (const int place = chosen(from); place >= 0) {
      const Member& m = members_[place];
      m.codec->copy(at(to, m.offset), at(from, m.offset));
    }
  }
  if (traits_.present_bits != Traits::kNone) {
    std::memcpy(at(to, traits_.present_bits), at(from, traits_.present_bits), sizeof(uint32_t));
  }
}

bool Record::is_set(const void* record, int32_t) const {
  // A choice that the type lacks is set, too, so that writing it fails.
  if (traits_.alternative) return chosen(record) >= 0;
  if (traits_.choice != Traits::kNone) return *at(record, traits_.choice) != 0;
  return std::ranges::any_of(members_, [record](const Member& m) {
    return m.codec->is_set(at(record, m.offset), m.absent);
  });
}

void* Record::read_new(AsnIo* in, AsnType* type) const {
  if (!in || !unit_->load()) return nullptr;
  type = type_on_stream(in, type, *unit_, asn_name_);
  if (!type) return nullptr;
  void* record = make();
  if (read(record, in, type)) return record;
  fail(in);
  free_one(record);
  return nullptr;
}

bool Record::read(void* record, AsnIo* in, AsnType* type) const {
  if (!go_on(traits_.reading) || AsnReadVal(in, type, nullptr) <= 0) return false;
  AsnType* first = asn_elements(type);
  if (is_choice()) {
    AsnType* element = AsnReadId(in, unit_->modules, type);
    if (!element || !read_member(record, in, first, element)) return false;
    return !traits_.complete || traits_.complete(record);
  }
  while (AsnType* element = AsnReadId(in, unit_->modules, type)) {
    if (element == type) {
      return AsnReadVal(in, type, nullptr) > 0 && (!traits_.complete || traits_.complete(record));
    }
    if (!read_member(record, in, first, element)) return false;
  }
  return false;
}

// Members stand in a description in the order of their tags.
bool Record::read_member(void* record, AsnIo* in, AsnType* first, AsnType* element) const {
  const auto place = static_cast<size_t>(element->tag_number);
  const Member& m = members_[place];
  if (traits_.choice != Traits::kNone) {
    *at(record, traits_.choice) =
        static_cast<char>(m.choice == Member::kByPlace ? place + 1 : m.choice);
  }
  if (traits_.present_bits != Traits::kNone) {
    uint32_t bits;
    std::memcpy(&bits, at(record, traits_.present_bits), sizeof bits);
    bits |= present_bit(first, element);
    std::memcpy(at(record, traits_.present_bits), &bits, sizeof bits);
  }
  void* field = at(record, m.offset);
  if (!m.codec->read(field, in, element)) return false;
  if (!is_choice() && strips(in, m.not_read)) {
    m.codec->free(field);
    m.codec->prepare(field, m.absent);
  }
  return true;
}

bool Record::write_one(const void* record, AsnIo* out, AsnType* type) const {
  if (!out || !unit_->load()) return false;
  if (!type) type = own_type();
  if (!record) {
    AsnNullValueMsg(out, type);
    return false;
  }
  return (out->format_version && falls_away(record, out, &Member::not_written)) ||
         write(record, out, type);
}

bool Record::falls_away(const void* record, const AsnIo* stream,
                        Member::Versions Member::*lacking) const {
  if (is_choice()) {
    const int place = chosen(record);
    return place >= 0 && strips(stream, members_[static_cast<size_t>(place)].*lacking);
  }
  return std::ranges::any_of(members_, [&](const Member& m) {
    return m.in_place && static_cast<const Record*>(m.codec)->falls_away(record, stream, lacking);
  });
}

bool Record::write(const void* record, AsnIo* out, AsnType* type) const {
  if (is_choice()) return write_choice(record, out, type);
  if (!go_on(traits_.writing) || !AsnOpenStruct(out, type, record)) return false;
  uint32_t present = 0;
  if (traits_.present_bits != Traits::kNone) {
    std::memcpy(&present, at(record, traits_.present_bits), sizeof present);
  }
  AsnType* const first = asn_elements(type);
  AsnType* element = first;
  for (const Member& m : members_) {
    const void* field = at(record, m.offset);
    const bool wanted = m.always || !(element->flags & (kAsnOptional | kAsnHasDefault)) ||
                        m.codec->is_set(field, m.absent) ||
                        (present && (present & present_bit(first, element)));
    if (wanted && !strips(out, m.not_written) && !m.codec->write(field, out, element)) return false;
    element = element->next;
  }
  return AsnCloseStruct(out, type, record);
}

bool Record::write_choice(const void* record, AsnIo* out, AsnType* type) const {
  const int place = chosen(record);
  // The alternative must follow, so a choice without one can't be written at all.
  if (place < 0) return traits_.skips_unknown || fail(out);
  const Member& m = members_[static_cast<size_t>(place)];
  const int number = m.choice == Member::kByPlace ? place + 1 : m.choice;
  if (!AsnWriteChoice(out, type, static_cast<int16_t>(number), record)) return false;
  AsnType* element = asn_elements(type);
  for (int i = 0; i < place; ++i) element = element->next;
  return m.codec->write(at(record, m.offset), out, element);
}

bool One::read(void* field, AsnIo* in, AsnType* type) const {
  void* record = record_.read_new(in, type);
  store(field, record);
  return record;
}
bool One::write(const void* field, AsnIo* out, AsnType* type) const {
  return record_.write_one(pointer_in(field), out, type);
}
void One::copy(void* to, const void* from) const { store(to, record_.copy_one(pointer_in(from))); }

// ---- Lists

bool List::read(void* field, AsnIo* in, AsnType* type) const {
  void* last = nullptr;
  int count = 0;
  const bool complete = AsnReadList(in, nullptr, type, [&](AsnType* element) {
    void* record = element_.read_new(in, element);
    if (!record) return false;
    if (in->format_version && element_.falls_away(record, in, &Member::not_read)) {
      element_.free_one(record);
      return true;
    }
    if (last) {
      element_.set_next(last, record);
    } else {
      store(field, record);
    }
    last = record;
    return !progress_.step || ++count % progress_.step || go_on(progress_.reading);
  });
  if (!complete) return false;
  if (last) return true;
  if (message_) {
    report(severity_, message_, line_of(in));
  } else if (empty_ == kRefused) {
    report(SEV_ERROR, "%s is an empty list. line %ld", AsnErrGetTypeName(type->name), line_of(in));
  }
  return empty_ == kAllowed;
}

bool List::write(const void* field, AsnIo* out, AsnType* type) const {
  const void* record = pointer_in(field);
  if (!record && empty_ == kRefused) {
    AsnNullValueMsg(out, type);
    return false;
  }
  AsnType* element = asn_elements(type);
  if (!AsnOpenStruct(out, type, record)) return false;
  for (int count = 1; record; record = element_.next_of(record), ++count) {
    if (!element_.write_one(record, out, element)) return false;
    if (progress_.step && count % progress_.step == 0 && !go_on(progress_.writing)) return false;
  }
  return AsnCloseStruct(out, type, pointer_in(field));
}

void List::copy(void* to, const void* from) const {
  void* last = nullptr;
  store(to, nullptr);
  for (void* record = pointer_in(from); record; record = element_.next_of(record)) {
    void* copied = element_.copy_one(record);
    if (last) {
      element_.set_next(last, copied);
    } else {
      store(to, copied);
    }
    last = copied;
  }
}

void List::visit_texts(void* field, TextVisitor& visitor) const {
  for (void* record = pointer_in(field); record; record = element_.next_of(record)) {
    element_.visit_texts(record, visitor);
  }
}

bool Nodes::read(void* field, AsnIo* in, AsnType* type) const {
  ValNode* last = nullptr;
  return AsnReadList(in, nullptr, type, [&](AsnType* element) {
    auto* node = new_record<ValNode>();
    node->choice = choice_;
    if (last) {
      last->next = node;
    } else {
      store(field, node);
    }
    last = node;
    return value_.read(&node->data, in, element);
  });
}
bool Nodes::write(const void* field, AsnIo* out, AsnType* type) const {
  auto* first = static_cast<ValNode*>(pointer_in(field));
  AsnType* element = asn_elements(type);
  if (!AsnOpenStruct(out, type, first)) return false;
  for (const ValNode& node : each(first)) {
    if (!value_.write(&node.data, out, element)) return false;
  }
  return AsnCloseStruct(out, type, first);
}
void Nodes::copy(void* to, const void* from) const {
  ListBuilder<ValNodeFree> copied;
  for (const ValNode& node : each(static_cast<ValNode*>(pointer_in(from)))) {
    value_.copy(&copied.add(node.choice, nullptr)->data, &node.data);
  }
  store(to, copied.release());
}
void Nodes::free(void* field) const {
  for (ValNode& node : each(static_cast<ValNode*>(pointer_in(field)))) {
    value_.free(&node.data);
    Qel_MemFree(&node);
  }
}

void Nodes::visit_texts(void* field, TextVisitor& visitor) const {
  for (ValNode& node : each(static_cast<ValNode*>(pointer_in(field)))) {
    value_.visit_texts(&node.data, visitor);
  }
}

bool Array::read(void* field, AsnIo* in, AsnType* type) const {
  void* record = static_cast<char*>(field) - offset_;
  std::vector<char> block;
  bool good = AsnReadList(in, nullptr, type, [&](AsnType* element) {
    block.resize(block.size() + value_size_);
    return value_.read(block.data() + block.size() - value_size_, in, element);
  });
  const auto count = static_cast<int64_t>(block.size() / value_size_);
  const int64_t expected = count_.get(record);
  if (good && count_.set && expected <= 0) {
    count_.set(record, count);
  } else if (good && count != expected) {
    report(SEV_FATAL, count_.message, count < expected ? "few" : "many", line_of(in));
    good = false;
  }
  if (good) {
    store(field, Qel_MemDup(block.data(), block.size()));
  } else {
    for (size_t i = 0; i < block.size(); i += value_size_) value_.free(&block[i]);
  }
  return good;
}
bool Array::write(const void* field, AsnIo* out, AsnType* type) const {
  const auto* values = static_cast<const char*>(pointer_in(field));
  const int64_t count = count_.get(static_cast<const char*>(field) - offset_);
  if (!values && count > 0) {
    AsnNullValueMsg(out, type);
    return false;
  }
  AsnType* element = asn_elements(type);
  if (!AsnOpenStruct(out, type, values)) return false;
  for (int64_t i = 0; i < count; ++i, values += value_size_) {
    if (!value_.write(values, out, element)) return false;
  }
  return AsnCloseStruct(out, type, pointer_in(field));
}
void Array::copy(void* to, const void* from) const {
  const auto* values = static_cast<const char*>(pointer_in(from));
  const int64_t count = values ? count_.get(static_cast<const char*>(from) - offset_) : 0;
  if (count_.set) count_.set(static_cast<char*>(to) - offset_, count);
  char* copied = new_array<char>(static_cast<size_t>(count) * value_size_);
  store(to, copied);
  for (int64_t i = 0; i < count; ++i, values += value_size_, copied += value_size_) {
    value_.copy(copied, values);
  }
}
void Array::free(void* field) const {
  auto* values = static_cast<char*>(pointer_in(field));
  const int64_t count = values ? count_.get(static_cast<char*>(field) - offset_) : 0;
  for (int64_t i = 0; i < count; ++i) value_.free(values + i * value_size_);
  Qel_MemFree(values);
}

void Array::visit_texts(void* field, TextVisitor& visitor) const {
  auto* values = static_cast<char*>(pointer_in(field));
  const int64_t count = values ? count_.get(static_cast<char*>(field) - offset_) : 0;
  for (int64_t i = 0; i < count; ++i) value_.visit_texts(values + i * value_size_, visitor);
}

}  // namespace quorl
