/*
 * Describes the graph record to the codec, field by field, and adds the reading and writing of
 * graph sets and a label. Numbers that may be absent go through Flagged, which records their
 * presence in the graph's `flags`. The last of these flags holds the kind, which selects one of
 * three layouts for the limits and values. The unit ties the descriptions to their module text and
 * registers the type with the object manager.
 */
#include "objects/graph.h"

#include "objects/codec/codec.h"
#include "objects/label.h"
#include "objects/location.h"
#include "objects/module_texts.h"
#include "runtime/byte_store.h"

namespace quorl {

namespace {

constexpr std::string_view texts[] = {modules::kZorvSeqres_asn};
// A graph contains a location, so the location types are needed as well.
constexpr bool (*needs[])() = {SeqLocAsnLoad};

void register_types() {
  manage<SeqGraphNew, SeqGraphAsnRead, SeqGraphAsnWrite, SeqGraphFree,
         [](const SeqGraph* graph, char* buffer, int16_t length, uint8_t) {
           return SeqGraphLabel(graph, buffer, length);
         },
         [](const SeqGraph*) { return 0; }>(OBJ_SEQGRAPH, "Seq-graph", "SeqGraph", "Sequence Graph",
                                            graph_unit.type("Seq-graph"));
}

}  // namespace

constinit Unit graph_unit{
    .tree_name = "asnres.h60", .texts = texts, .needs = needs, .register_types = register_types};
bool SeqResAsnLoad() { return graph_unit.load(); }

namespace {

constexpr Unit& unit = graph_unit;

// What `flags` says.
enum : int { kHasCompression, kHasScaling, kKind };

// An optional number that a flag marks as present.
template <class T, int flag, size_t offset>
class Flagged final : public Like<number<T>> {
 public:
  bool read(void* field, AsnIo* in, AsnType* type) const override {
    // The codec passes just the field's address; the offset leads back to the graph that holds the
    // flags.
    SeqGraph& graph = record_around<SeqGraph, offset>(field);
    // The first of the scaling's two numbers to come sets the default of both.
    if (flag == kHasScaling && !graph.flags[flag]) graph.a = 1.0;
    // `a` and `b` share one flag, so reading either makes both count as set. If `b` = 5 comes
    // alone, `a` is 1.0 and a stored 7 stands for 12.
    graph.flags[flag] = true;
    return number<T>.read(field, in, type);
  }
  bool is_set(const void* field, int32_t) const override {
    return record_around<SeqGraph, offset>(field).flags[flag];
  }
  void copy(void* to, const void* from) const override {
    number<T>.copy(to, from);
    // The flag travels with the number, since a value of 0 alone would not show whether it was
    // present.
    record_around<SeqGraph, offset>(to).flags[flag] =
        record_around<SeqGraph, offset>(from).flags[flag];
  }
};
template <class T, int flag, size_t offset>
constexpr Flagged<T, flag, offset> flagged;
// Takes type and offset from the same field name, so record_around cannot be given the offset of
// another field.
#define FLAGGED(field, flag) \
  FIELD_AS(field, (flagged<decltype(SeqGraph::field), flag, offsetof(SeqGraph, field)>))

// The length of `values` is kept in `numval`, which the record below lists ahead of the graph
// part.
int64_t value_count(const SeqGraph& graph) { return graph.numval; }

}  // namespace

// The three kinds share the same members of SeqGraph and differ in the number type of the limits
// and in what `values` points to. Byte graphs have integer limits and octets without a count
// function.
#define GRAPH_PART(name, T, values_member)                                 \
  PART(name, SeqGraph, FIELD_AS(max, number<T>), FIELD_AS(min, number<T>), \
       FIELD_AS(axis, number<T>), values_member)
#define VALUES(T, message) \
  FIELD_AS(values, (array<T, offsetof(SeqGraph, values), &value_count, message>))
GRAPH_PART(real_graph, double, VALUES(double, "Too %s real values in Seq-graph"))
GRAPH_PART(integer_graph, int32_t, VALUES(int32_t, "Too %s integer values in Seq-graph"))
GRAPH_PART(byte_graph, int32_t, FIELD_AS(values, octets))
#undef VALUES
#undef GRAPH_PART

PART_WITH(graph_by_kind, SeqGraph, chosen_by(offsetof(SeqGraph, flags) + kKind),
          PLACED("real", real_graph), PLACED("int", integer_graph), PLACED("byte", byte_graph))
RECORD_WITH(SeqGraph, "Seq-graph", managed(OBJ_SEQGRAPH), FIELD(title), FIELD(comment),
            FIELD_AS(loc, one<kSeqLoc>), FIELD(title_x), FIELD(title_y),
            FLAGGED(comp, kHasCompression), FLAGGED(a, kHasScaling), FLAGGED(b, kHasScaling),
            FIELD(numval), PLACED("graph", graph_by_kind))

constinit const List kSeqGraphSet(kSeqGraph, List::kAllowed);
// The caller must supply the set's type; without it the result is null. The element type is not
// used.
SeqGraph* SeqGraphSetAsnRead(AsnIo* in, AsnType* set, AsnType*) {
  return set ? static_cast<SeqGraph*>(read_alone(kSeqGraphSet, in, set, unit, nullptr)) : nullptr;
}
bool SeqGraphSetAsnWrite(const SeqGraph* first, AsnIo* out, AsnType* set, AsnType*) {
  return out && set && unit.load() && kSeqGraphSet.write(&first, out, set);
}

// The text is the same for every graph; a null graph or a length below 1 writes nothing and gives
// 0.
int16_t SeqGraphLabel(const SeqGraph* graph, char* buffer, int16_t length) {
  if (!graph || length < 1) return 0;
  LabelWriter label(buffer, length);
  label.add("SeqGraph");
  return label.written();
}

}  // namespace quorl
