// How the data model's records travel as ASN.1.
//
// Every record is described once, in its own module: which of its fields holds which member of its
// ASN.1 type. From that description come its constructor, destructor, reader, writer and copy:
//
//   RECORD(SeqPnt, "Seq-point", FIELD(point), FIELD(strand), FIELD_AS(id, one<kSeqId>),
//   FIELD(fuzz))
//
// defines SeqPntNew, SeqPntFree, SeqPntAsnRead and SeqPntAsnWrite, and the description kSeqPnt, by
// which other records refer to this one. The type tree knows what is optional, a number or a
// Boolean, and the field's C++ type says how wide it is; a description adds what neither knows.
#pragma once

#include <algorithm>
#include <cstddef>
#include <span>
#include <type_traits>
#include <utility>

#include "objects/codec/descriptions.h"
#include "objects/codec/unit.h"
#include "objects/forward.h"
#include "runtime/asn/element_io.h"
#include "runtime/asn/stream.h"
#include "runtime/asn/stream_copy.h"
#include "runtime/asn/stream_errors.h"
#include "runtime/asn/type_tree.h"
#include "runtime/errors/error_post.h"

namespace quorl {

// Sees the texts of a record, wherever they stand in it.
class TextVisitor {
 public:
  virtual bool enters(const Record& description, const void* record) = 0;
  // Gives the text itself, or the one that takes its place; then it has freed the old one.
  virtual char* visit(char* text) = 0;

 protected:
  ~TextVisitor() = default;
};

// How one kind of value lies in memory. `field` is the address of the field that holds it, `type`
// the element as which it stands in its record.
class Codec {
 public:
  // Reads the value of an element that has just been identified.
  virtual bool read(void* field, AsnIo* in, AsnType* type) const = 0;
  virtual bool write(const void* field, AsnIo* out, AsnType* type) const = 0;
  // Does the field hold something for which an optional element must be written?
  virtual bool is_set(const void* field, int32_t absent) const = 0;
  virtual void copy(void* to, const void* from) const = 0;
  virtual void free(void*) const {}  // what the field owns
  virtual void visit_texts(void*, TextVisitor&) const {}
  virtual void prepare(void*, int32_t) const {}  // the field of a new, cleared record

 protected:
  ~Codec() = default;
};

// A codec that does most things like another one, for classes that do the rest their own way.
template <const auto& codec>
class Like : public Codec {
 public:
  bool read(void* field, AsnIo* in, AsnType* type) const override {
    return codec.read(field, in, type);
  }
  bool write(const void* field, AsnIo* out, AsnType* type) const override {
    return codec.write(field, out, type);
  }
  bool is_set(const void* field, int32_t absent) const override {
    return codec.is_set(field, absent);
  }
  void copy(void* to, const void* from) const override { codec.copy(to, from); }
  void free(void* field) const override { codec.free(field); }
  void visit_texts(void* field, TextVisitor& visitor) const override {
    codec.visit_texts(field, visitor);
  }
  void prepare(void* field, int32_t absent) const override { codec.prepare(field, absent); }

 protected:
  ~Like() = default;
};

// The record that a field belongs to, for codecs that need more of it than the field.
template <class T, size_t offset>
T& record_around(const void* field) {
  return *reinterpret_cast<T*>(static_cast<char*>(const_cast<void*>(field)) - offset);
}
#define RECORD_AROUND(T, field_name, field) record_around<T, offsetof(T, field_name)>(field)

// ---- Single values

// INTEGER, ENUMERATED, BOOLEAN and REAL, and whether a NULL is there.
template <class T>
class Number final : public Codec {
 public:
  bool read(void* field, AsnIo* in, AsnType* type) const override {
    DataValue value{};
    if (AsnReadVal(in, type, &value) <= 0) return false;
    const int16_t kind = AsnFindBaseIsa(type);
    if constexpr (sizeof(T) < sizeof value.int_value && !std::is_same_v<T, bool>) {
      const bool is_integer = kind == kAsnInteger || kind == kAsnEnumerated;
      if (is_integer && !std::in_range<T>(value.int_value)) return asn_refuse_number(in, type);
    }
    at(field) = kind == kAsnBoolean ? static_cast<T>(value.bool_value)
                : kind == kAsnReal  ? static_cast<T>(value.real_value)
                : kind == kAsnNull  ? static_cast<T>(1)
                                    : static_cast<T>(value.int_value);
    return true;
  }
  bool write(const void* field, AsnIo* out, AsnType* type) const override {
    DataValue value{};
    const int16_t kind = AsnFindBaseIsa(type);
    if (kind == kAsnBoolean) {
      value.bool_value = at(field) != T{};
    } else if (kind == kAsnReal) {
      value.real_value = static_cast<double>(at(field));
    } else {
      value.int_value = static_cast<int32_t>(at(field));
    }
    return AsnWrite(out, type, &value);
  }
  bool is_set(const void* field, int32_t absent) const override {
    return at(field) != static_cast<T>(absent);
  }
  void copy(void* to, const void* from) const override { at(to) = at(from); }
  void prepare(void* field, int32_t absent) const override { at(field) = static_cast<T>(absent); }

 private:
  static T& at(void* field) { return *static_cast<T*>(field); }
  static const T& at(const void* field) { return *static_cast<const T*>(field); }
};
template <class T>
inline constexpr Number<T> number{};

// A number that can't be below `lowest`: what damaged records have there is raised to it.
template <class T, int lowest>
class NotBelow : public Like<number<T>> {
 public:
  bool read(void* field, AsnIo* in, AsnType* type) const override {
    if (!number<T>.read(field, in, type)) return false;
    T& value = *static_cast<T*>(field);
    value = std::max(value, T(lowest));
    return true;
  }
};
template <class T, int lowest>
inline constexpr NotBelow<T, lowest> not_below{};

// A number that says something only from `lowest` on; all below mean that it isn't there.
template <class T, int lowest>
class AtLeast final : public NotBelow<T, lowest - 1> {
 public:
  bool is_set(const void* field, int32_t) const override {
    return *static_cast<const T*>(field) >= lowest;
  }
};
template <class T, int lowest>
inline constexpr AtLeast<T, lowest> at_least{};

// A number whose values from `first_new` on are left out for format versions below `since`.
template <int first_new, int since>
class NewerValues final : public Like<number<uint8_t>> {
 public:
  bool write(const void* field, AsnIo* out, AsnType* type) const override {
    const int16_t version = out->format_version;
    const bool unknown = version && version < since;
    return (unknown && *static_cast<const uint8_t*>(field) >= first_new) ||
           number<uint8_t>.write(field, out, type);
  }
};
template <int first_new, int since>
inline constexpr NewerValues<first_new, since> newer_values{};

// An alternative that says all by being chosen.
class Nothing final : public Codec {
 public:
  bool read(void*, AsnIo* in, AsnType* type) const override {
    return AsnReadVal(in, type, nullptr) > 0;
  }
  bool write(const void*, AsnIo* out, AsnType* type) const override {
    const DataValue value{};
    return AsnWrite(out, type, &value);
  }
  bool is_set(const void*, int32_t) const override { return true; }
  void copy(void*, const void*) const override {}
};
inline constexpr Nothing nothing{};

// A field that points to something it owns, or is null.
class Pointer : public Codec {
 public:
  bool is_set(const void* field, int32_t) const final { return pointer_in(field); }
  void prepare(void* field, int32_t) const final { store(field, nullptr); }

  // Fields hold pointers of many types; these treat them all alike.
  static void* pointer_in(const void* field);
  static void store(void* field, const void* pointer);

 protected:
  ~Pointer() = default;
};

// A character string. A StringStore is kept as one, too.
class Text final : public Pointer {
 public:
  bool read(void* field, AsnIo* in, AsnType* type) const override;
  bool write(const void* field, AsnIo* out, AsnType* type) const override;
  void copy(void* to, const void* from) const override;
  void free(void* field) const override;
  void visit_texts(void* field, TextVisitor& visitor) const override;
};
inline constexpr Text text{};

// A ByteStore.
class Octets final : public Pointer {
 public:
  bool read(void* field, AsnIo* in, AsnType* type) const override;
  bool write(const void* field, AsnIo* out, AsnType* type) const override;
  void copy(void* to, const void* from) const override;
  void free(void* field) const override;
};
inline constexpr Octets octets{};

// The reader and the writer of a value that such a field points to, as callers know them. Without a
// type it stands alone on the stream, under a type of its own.
void* read_alone(const Codec& codec, AsnIo* in, AsnType* type, Unit& unit, const char* own_type);
bool write_alone(const Codec& codec, const void* value, AsnIo* out, AsnType* type, Unit& unit,
                 const char* own_type);

// ---- Records

// One line of a description: a member of the ASN.1 type, and the field that holds it.
struct Member {
  static constexpr int16_t kByPlace = -1;

  const char* name;  // of the element, with "_" for "-"
  uint16_t offset;   // of the field in its record
  const Codec* codec;
  bool in_place = false;      // a structure whose members are fields of the same record
  int32_t absent = 0;         // the number that stands for "not there"
  int16_t choice = kByPlace;  // the number of an alternative, unless that is its place from 1
  bool always = false;        // written also when it is optional and not there
  // Versions of the format that lack the member, and what is reported when it falls away.
  struct Versions {
    int16_t from = 0, to = 0;  // 0: no version
    const char* message = nullptr;
  };
  Versions not_written = {}, not_read = {};

  template <class T>
  constexpr Member with(T Member::*field, std::type_identity_t<T> value) const {
    Member changed = *this;
    changed.*field = value;
    return changed;
  }
  constexpr Member called(const char* element) const { return with(&Member::name, element); }
  constexpr Member absent_as(int32_t value) const { return with(&Member::absent, value); }
  constexpr Member chosen_as(int16_t number) const { return with(&Member::choice, number); }
  constexpr Member always_written() const { return with(&Member::always, true); }
  constexpr Member stripped(int16_t from, int16_t to, const char* message = nullptr) const {
    return with(&Member::not_written, {from, to, message});
  }
  // Without this, readers keep what an old version has nevertheless.
  constexpr Member dropped(int16_t from, int16_t to, const char* message) const {
    return with(&Member::not_read, {from, to, message});
  }
  constexpr Member not_in(int16_t from, int16_t to, const char* message) const {
    return stripped(from, to, message).dropped(from, to, message);
  }
};

// What a record has and does beyond its members.
struct Traits {
  static constexpr uint16_t kNone = 0xffff;

  uint16_t size = 0;
  uint16_t next = kNone;          // offset of the link to the next record of a list
  uint16_t choice = kNone;        // offset of the byte that tells the alternative of a CHOICE
  uint16_t present_bits = kNone;  // offset of the word that marks optional numbers as present
  uint16_t item_type = 0;         // OBJ_...: the object manager hears when such a record is freed
  bool skips_unknown = false;     // a choice that the type lacks is left out, not refused
  const char* reading = nullptr;  // told to the progress monitor, which may stop the operation
  const char* writing = nullptr;
  // The alternative (from 0, -1 for none) of a CHOICE whose record has no byte for it.
  int (*alternative)(const void* record) = nullptr;
  void (*made)(void* record) = nullptr;
  bool (*complete)(void* record) = nullptr;  // after the last member has been read
  void (*freeing)(void* record) = nullptr;

  template <class T>
  constexpr Traits with(T Traits::*field, std::type_identity_t<T> value) const {
    Traits changed = *this;
    changed.*field = value;
    return changed;
  }
  constexpr Traits chosen_by(size_t offset) const {
    return with(&Traits::choice, static_cast<uint16_t>(offset));
  }
  constexpr Traits chosen_by(int (*function)(const void*)) const {
    return with(&Traits::alternative, function);
  }
  constexpr Traits skipping_unknown() const { return with(&Traits::skips_unknown, true); }
  constexpr Traits sized(size_t bytes) const {
    return with(&Traits::size, static_cast<uint16_t>(bytes));
  }
  constexpr Traits managed(uint16_t type) const { return with(&Traits::item_type, type); }
  constexpr Traits announced(const char* on_reading, const char* on_writing) const {
    return with(&Traits::reading, on_reading).with(&Traits::writing, on_writing);
  }
  constexpr Traits on_made(void (*function)(void*)) const { return with(&Traits::made, function); }
  constexpr Traits on_complete(bool (*function)(void*)) const {
    return with(&Traits::complete, function);
  }
  constexpr Traits on_freeing(void (*function)(void*)) const {
    return with(&Traits::freeing, function);
  }
};

// The traits that the record's own type tells. A record that is a list element has a field `next`,
// one with optional numbers that may be 0 a field `present_bits`.
template <class T>
constexpr Traits traits_of() {
  Traits traits{.size = sizeof(T)};
  if constexpr (requires(T record) { record.next; }) traits.next = offsetof(T, next);
  if constexpr (requires(T record) { record.present_bits; }) {
    traits.present_bits = offsetof(T, present_bits);
  }
  return traits;
}

// The description of a SEQUENCE or CHOICE. Used as a codec it stands for a record that is itself a
// field of another; one<> and list<> are for fields that point to records.
class Record final : public Codec {
 public:
  constexpr Record(Unit& unit, const char* asn_name, std::span<const Member> members, Traits traits)
      : unit_(&unit), asn_name_(asn_name), members_(members), traits_(traits) {
    for (const Member& m : members) has_defaults_ |= m.absent != 0 || m.in_place;
  }

  void* make() const;
  void* copy_one(const void* record) const;
  void free_one(void* record) const;
  void free_list(void* first) const;
  // The reader and the writer of a record. Without a type it stands alone on the stream.
  void* read_new(AsnIo* in, AsnType* type) const;
  bool write_one(const void* record, AsnIo* out, AsnType* type) const;

  // The same for the members of a record that is there.
  bool read(void* record, AsnIo* in, AsnType* type) const override;
  bool write(const void* record, AsnIo* out, AsnType* type) const override;
  bool is_set(const void* record, int32_t) const override;
  void copy(void* to, const void* from) const override;
  void free(void* record) const override;
  void visit_texts(void* record, TextVisitor& visitor) const override;
  void prepare(void* record, int32_t) const override;

  // Has the record chosen an alternative that the stream's version lacks? Then it isn't written,
  // nor read as part of a list.
  bool falls_away(const void* record, const AsnIo* stream, Member::Versions Member::*lacking) const;

  void* next_of(const void* record) const;
  void set_next(void* record, void* next) const;
  Unit& unit() const { return *unit_; }
  const char* asn_name() const { return asn_name_; }
  std::span<const Member> members() const { return members_; }
  AsnType* own_type() const { return unit_->type(asn_name_); }

 private:
  bool is_choice() const { return traits_.choice != Traits::kNone || traits_.alternative; }
  int chosen(const void* record) const;
  bool read_member(void* record, AsnIo* in, AsnType* first, AsnType* element) const;
  bool write_choice(const void* record, AsnIo* out, AsnType* type) const;

  Unit* unit_;
  const char* asn_name_;
  std::span<const Member> members_;
  Traits traits_;
  bool has_defaults_ = false;
};

// A pointer to one record or choice node.
class One final : public Pointer {
 public:
  constexpr explicit One(const Record& record) : record_(record) {}
  bool read(void* field, AsnIo* in, AsnType* type) const override;
  bool write(const void* field, AsnIo* out, AsnType* type) const override;
  void copy(void* to, const void* from) const override;
  void free(void* field) const override { record_.free_one(pointer_in(field)); }
  void visit_texts(void* field, TextVisitor& visitor) const override {
    if (void* record = pointer_in(field)) record_.visit_texts(record, visitor);
  }

 private:
  const Record& record_;
};
template <const Record& record>
inline constexpr One one{record};

// A record that is read, written and freed by functions of its own.
template <class T, T* (*Read)(AsnIo*, AsnType*), bool (*Write)(const T*, AsnIo*, AsnType*),
          T* (*Free)(T*)>
class ByFunctions final : public Pointer {
 public:
  bool read(void* field, AsnIo* in, AsnType* type) const override {
    T* record = Read(in, type);
    store(field, record);
    return record;
  }
  bool write(const void* field, AsnIo* out, AsnType* type) const override {
    return Write(in_field(field), out, type);
  }
  void copy(void* to, const void* from) const override {
    store(to, AsnIoMemCopy<T>(in_field(from), Read, Write));
  }
  void free(void* field) const override { Free(in_field(field)); }
  void visit_texts(void* field, TextVisitor& visitor) const override {
    if constexpr (requires { DescriptionOf<T>::record; }) {
      if (T* record = in_field(field)) DescriptionOf<T>::record.visit_texts(record, visitor);
    }
  }

 private:
  static T* in_field(const void* field) { return static_cast<T*>(pointer_in(field)); }
};
template <class T, auto Read, auto Write, auto Free>
inline constexpr ByFunctions<T, Read, Write, Free> by_functions{};

// ---- Lists

// In a long list the progress monitor is asked every so many elements whether to go on.
struct Progress {
  int step = 0;
  const char *reading = nullptr, *writing = nullptr;
};

// SEQUENCE OF or SET OF records that are linked to each other.
class List final : public Pointer {
 public:
  // What a reader and a writer make of a list without elements.
  enum Empty : uint8_t { kAllowed, kNotRead, kRefused };
  // `message` reports an empty list in the input, with the line number.
  constexpr List(const Record& element, Empty empty, Severity severity = SEV_NONE,
                 const char* message = nullptr, Progress progress = {})
      : element_(element),
        empty_(empty),
        severity_(severity),
        message_(message),
        progress_(progress) {}

  bool read(void* field, AsnIo* in, AsnType* type) const override;
  bool write(const void* field, AsnIo* out, AsnType* type) const override;
  void copy(void* to, const void* from) const override;
  void free(void* field) const override { element_.free_list(pointer_in(field)); }
  void visit_texts(void* field, TextVisitor& visitor) const override;

 private:
  const Record& element_;
  Empty empty_;
  Severity severity_;
  const char* message_;
  Progress progress_;
};
template <const Record& element>
inline constexpr List list{element, List::kAllowed};
template <const Record& element>
inline constexpr List filled_list{element, List::kRefused};

// SEQUENCE OF or SET OF other values, each in a list node of the given choice.
class Nodes final : public Pointer {
 public:
  constexpr Nodes(const Codec& value, uint8_t choice) : value_(value), choice_(choice) {}
  bool read(void* field, AsnIo* in, AsnType* type) const override;
  bool write(const void* field, AsnIo* out, AsnType* type) const override;
  void copy(void* to, const void* from) const override;
  void free(void* field) const override;
  void visit_texts(void* field, TextVisitor& visitor) const override;

 private:
  const Codec& value_;
  uint8_t choice_;
};
template <const auto& value, uint8_t choice = 0>
inline constexpr Nodes nodes{value, choice};

// A list that is refused in the input when it is empty, though its codec allows that elsewhere.
template <const auto& codec>
class NotEmpty final : public Like<codec> {
 public:
  bool read(void* field, AsnIo* in, AsnType* type) const override {
    return codec.read(field, in, type) && Pointer::pointer_in(field);
  }
};
template <const auto& codec>
inline constexpr NotEmpty<codec> not_empty{};

// SEQUENCE OF or SET OF values side by side in one block.
class Array final : public Pointer {
 public:
  // How many values a record has, or must have.
  struct Count {
    int64_t (*get)(const void* record);
    void (*set)(void* record, int64_t count);  // null when other members tell the number
    const char* message;                       // "Too %s ...": few or many; may add the line
  };

  constexpr Array(const Codec& value, size_t value_size, size_t offset, Count count)
      : value_(value), value_size_(value_size), offset_(offset), count_(count) {}
  bool read(void* field, AsnIo* in, AsnType* type) const override;
  bool write(const void* field, AsnIo* out, AsnType* type) const override;
  void copy(void* to, const void* from) const override;
  void free(void* field) const override;
  void visit_texts(void* field, TextVisitor& visitor) const override;

 private:
  const Codec& value_;
  size_t value_size_;
  size_t offset_;  // of the field in its record
  Count count_;
};

// ---- Writing descriptions

// The codec that a field's type tells by itself. Fields of choices and lists must name theirs.
template <class T>
constexpr const Codec* codec_for() {
  if constexpr (std::is_arithmetic_v<T>) {
    return &number<T>;
  } else if constexpr (std::is_same_v<T, char*>) {
    return &text;
  } else if constexpr (std::is_same_v<T, ByteStore*>) {
    return &octets;
  } else {
    return &one<DescriptionOf<std::remove_pointer_t<T>>::record>;
  }
}

// What tells the size of an array: the field that keeps it, which the reader sets unless another
// member has done so before, or a function of the record.
template <auto count>
struct CountedBy;
template <class T, class N, N T::*field>
struct CountedBy<field> {
  static constexpr Array::Count count(const char* message) {
    return {[](const void* record) -> int64_t { return static_cast<const T*>(record)->*field; },
            [](void* record, int64_t n) { static_cast<T*>(record)->*field = static_cast<N>(n); },
            message};
  }
};
template <class T, int64_t (*function)(const T&)>
struct CountedBy<function> {
  static constexpr Array::Count count(const char* message) {
    return {[](const void* record) { return function(*static_cast<const T*>(record)); }, nullptr,
            message};
  }
};

// A text that can be a template argument.
template <size_t size>
struct Literal {
  constexpr Literal(const char (&letters)[size]) { std::copy_n(letters, size, text); }
  char text[size];
};

template <class T, size_t offset, auto count, Literal message = "">
inline constexpr Array array{*codec_for<T>(), sizeof(T), offset,
                             CountedBy<count>::count(message.text)};

// Where a choice keeps the value of its alternative.
template <class T>
constexpr size_t value_offset() {
  if constexpr (requires(T choice) { choice.value; }) {
    return offsetof(T, value);
  } else {
    return offsetof(T, data);
  }
}

// A member that is held by the field of the same name, by a codec of one's choice, or by the value
// of a choice. ARRAY is a block whose size another field or a function tells; PLACED is a structure
// without a record: its members are fields of this one.
// clang-format off
#define FIELD(field) \
  Member{#field, offsetof(Self, field), codec_for<decltype(Self::field)>()}
#define FIELD_AS(field, ...) \
  Member{#field, offsetof(Self, field), &__VA_ARGS__}
#define ARRAY(field, ...) \
  FIELD_AS(field, (array<std::remove_pointer_t<decltype(Self::field)>, offsetof(Self, field), \
                         __VA_ARGS__>))
#define ALTERNATIVE(name, ...) \
  Member{#name, value_offset<Self>(), &__VA_ARGS__}
#define PLACED(name, part) \
  Member{name, 0, &part, true}
// clang-format on

#define DESCRIBE_AS(description, T, asn_name, traits, ...) \
  namespace {                                              \
  struct description##Table {                              \
    using Self = T;                                        \
    static constexpr Member members[] = {__VA_ARGS__};     \
  };                                                       \
  }                                                        \
  constinit const Record description(unit, asn_name, description##Table::members, traits);

// Only the description, for records whose functions are written out.
#define DESCRIBE(T, asn_name, ...) DESCRIBE_AS(k##T, T, asn_name, traits_of<T>(), __VA_ARGS__)
#define DESCRIBE_WITH(T, asn_name, traits, ...) \
  DESCRIBE_AS(k##T, T, asn_name, traits_of<T>().traits, __VA_ARGS__)

// Description and functions.
#define RECORD(T, asn_name, ...)     \
  DESCRIBE(T, asn_name, __VA_ARGS__) \
  NEW_FUNCTION(T)                    \
  FUNCTIONS(T, T, k##T)
#define RECORD_WITH(T, asn_name, traits, ...)     \
  DESCRIBE_WITH(T, asn_name, traits, __VA_ARGS__) \
  NEW_FUNCTION(T)                                 \
  FUNCTIONS(T, T, k##T)

// A list element whose destructor takes the whole list.
#define CHAINED_RECORD(T, asn_name, ...) \
  DESCRIBE(T, asn_name, __VA_ARGS__)     \
  NEW_FUNCTION(T)                        \
  STREAM_FUNCTIONS(T, T, k##T)           \
  T* T##Free(T* first) {                 \
    k##T.free_list(first);               \
    return nullptr;                      \
  }

// Choices: nodes, or records with a field `choice`.
#define DESCRIBE_CHOICE(T, asn_name, ...) \
  DESCRIBE_WITH(T, asn_name, chosen_by(offsetof(T, choice)), __VA_ARGS__)
#define CHOICE(T, asn_name, ...)            \
  DESCRIBE_CHOICE(T, asn_name, __VA_ARGS__) \
  FUNCTIONS(T, T, k##T)

// A structure whose members are fields of its owner.
#define PART(name, T, ...)                             \
  namespace {                                          \
  DESCRIBE_AS(name, T, nullptr, Traits{}, __VA_ARGS__) \
  }
#define PART_WITH(name, T, traits, ...)                       \
  namespace {                                                 \
  DESCRIBE_AS(name, T, nullptr, Traits{}.traits, __VA_ARGS__) \
  }

#define NEW_FUNCTION(T) \
  T* T##New() { return static_cast<T*>(k##T.make()); }
#define FUNCTIONS(T, prefix, description) \
  T* prefix##Free(T* record) {            \
    description.free_one(record);         \
    return nullptr;                       \
  }                                       \
  STREAM_FUNCTIONS(T, prefix, description)
#define STREAM_FUNCTIONS(T, prefix, description)                      \
  T* prefix##AsnRead(AsnIo* in, AsnType* type) {                      \
    return static_cast<T*>(description.read_new(in, type));           \
  }                                                                   \
  bool prefix##AsnWrite(const T* record, AsnIo* out, AsnType* type) { \
    return description.write_one(record, out, type);                  \
  }

// The functions of a list that has an ASN.1 type of its own, and of one that is read and written
// under the types that its owner gives. Only the first reports a null list.
#define LIST_FUNCTIONS(T, prefix, codec, own_type)                       \
  T* prefix##Free(T* first) {                                            \
    codec.free(&first);                                                  \
    return nullptr;                                                      \
  }                                                                      \
  T* prefix##AsnRead(AsnIo* in, AsnType* type) {                         \
    return static_cast<T*>(read_alone(codec, in, type, unit, own_type)); \
  }                                                                      \
  bool prefix##AsnWrite(const T* first, AsnIo* out, AsnType* type) {     \
    return write_alone(codec, first, out, type, unit, own_type);         \
  }
#define SET_FUNCTIONS(T, prefix, codec)                                                \
  T* prefix##SetFree(T* first) {                                                       \
    codec.free(&first);                                                                \
    return nullptr;                                                                    \
  }                                                                                    \
  T* prefix##SetAsnRead(AsnIo* in, AsnType* set, AsnType*) {                           \
    return set ? static_cast<T*>(read_alone(codec, in, set, unit, nullptr)) : nullptr; \
  }                                                                                    \
  bool prefix##SetAsnWrite(const T* first, AsnIo* out, AsnType* set, AsnType*) {       \
    return out && set && unit.load() && codec.write(&first, out, set);                 \
  }

}  // namespace quorl
