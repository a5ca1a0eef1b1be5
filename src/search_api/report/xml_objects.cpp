#include "search_api/report/xml_objects.h"

#include "objects/codec/codec.h"
#include "objects/module_texts.h"

namespace quorl {

namespace {

constexpr std::string_view texts[] = {modules::kZORVQuorlOutput_asn};
constinit Unit unit{.tree_name = "qxmlobj.h", .texts = texts};

// INTEGER of 64 bits.
class BigNumber final : public Like<number<int64_t>> {
 public:
  bool read(void* field, AsnIo* in, AsnType* type) const override {
    DataValue value{};
    if (AsnReadVal(in, type, &value) <= 0) return false;
    *static_cast<int64_t*>(field) = value.bigint_value;
    return true;
  }
  bool write(const void* field, AsnIo* out, AsnType* type) const override {
    const DataValue value{.bigint_value = *static_cast<const int64_t*>(field)};
    return AsnWrite(out, type, &value);
  }
};
constexpr BigNumber big_number{};

}  // namespace

bool qxmlobjAsnLoad() { return unit.load(); }
AsnType* xml_report_type() { return unit.type("QuorlOutput"); }

RECORD(Hsp, "Hsp", FIELD(num), FIELD(bit_score), FIELD(score), FIELD(evalue), FIELD(query_from),
       FIELD(query_to), FIELD(hit_from), FIELD(hit_to), FIELD(pattern_from), FIELD(pattern_to),
       FIELD(query_frame), FIELD(hit_frame), FIELD(identity), FIELD(positive), FIELD(gaps),
       FIELD(align_len), FIELD(density), FIELD(qseq), FIELD(hseq), FIELD(midline))

RECORD(Hit, "Hit", FIELD(num), FIELD(id), FIELD(def), FIELD(accession), FIELD(len),
       FIELD_AS(hsps, list<kHsp>))

RECORD(Statistics, "Statistics", FIELD(db_num), FIELD_AS(db_len, big_number), FIELD(hsp_len),
       FIELD(eff_space), FIELD(kappa), FIELD(lambda), FIELD(entropy))

RECORD(Iteration, "Iteration", FIELD(iter_num), FIELD(query_ID), FIELD(query_def), FIELD(query_len),
       FIELD_AS(hits, list<kHit>), FIELD_AS(stat, one<kStatistics>), FIELD(message))

RECORD(Parameters, "Parameters", FIELD(matrix), FIELD(expect), FIELD(include), FIELD(sc_match),
       FIELD(sc_mismatch), FIELD(gap_open), FIELD(gap_extend), FIELD(filter), FIELD(pattern),
       FIELD(ostrel_query))

RECORD(QuorlOutput, "QuorlOutput", FIELD(program), FIELD(version), FIELD(reference), FIELD(db),
       FIELD(query_ID), FIELD(query_def), FIELD(query_len), FIELD(query_seq),
       FIELD_AS(param, one<kParameters>), FIELD_AS(iterations, list<kIteration>),
       FIELD_AS(qgstat, one<kStatistics>))

}  // namespace quorl
