/*
 * Describes, field by field, how the blocks of particular sequence databases are read from and
 * written to ASN.1. The descriptions go by member name, so their order may differ from that of the
 * structs: PirBlock has its keywords last but one, yet they are described before the
 * cross-reference. The modules behind them form one unit, whose types become available through
 * SeqBlockAsnLoad.
 */
#include "objects/database_blocks.h"

#include "objects/codec/codec.h"
#include "objects/general.h"
#include "objects/location.h"
#include "objects/module_texts.h"

namespace quorl {

namespace {

constexpr std::string_view texts[] = {modules::kEMBLGeneral_asn, modules::kSPGeneral_asn,
                                      modules::kPIRGeneral_asn,  modules::kMardeckGeneral_asn,
                                      modules::kPRFGeneral_asn,  modules::kPDBGeneral_asn};
// These run before the unit's own modules are made from their text, and if one fails the whole
// load fails.
constexpr bool (*needs[])() = {GeneralAsnLoad, SeqLocAsnLoad};

}  // namespace

// Constant initialization lets code that runs during the start-up of other files load the unit
// already. No `register_types` is given, so loading skips that step.
constinit Unit database_block_unit{.tree_name = "asnblock.h60", .texts = texts, .needs = needs};
// Once the unit is ready, a call costs one atomic read. After a failure `loaded` is false again,
// so the next call makes a new attempt.
bool SeqBlockAsnLoad() { return database_block_unit.load(); }

namespace {

constexpr Unit& unit = database_block_unit;
constexpr auto& text_list = nodes<text>;

}  // namespace

// A database is given by its name, else by its code.
PART_WITH(database_name, EMBLXref, chosen_by([](const void* xref) {
            return static_cast<const EMBLXref*>(xref)->name ? 1 : 0;
          }),
          FIELD(code), FIELD(name))
namespace {
DESCRIBE_AS(embl_xref, EMBLXref, "EMBL-xref", traits_of<EMBLXref>(),
            PLACED("dbname", database_name), FIELD_AS(id, nodes<one<kObjectId>>))
}
RECORD(EMBLBlock, "EMBL-block", FIELD(class_).called("class").absent_as(1),
       FIELD(div).absent_as(255), FIELD(creation_date), FIELD(update_date),
       FIELD_AS(extra_acc, text_list), FIELD_AS(keywords, text_list),
       FIELD_AS(xref, list<embl_xref>))

RECORD(SPBlock, "SP-block", FIELD(class_).called("class"), FIELD_AS(extra_acc, text_list),
       FIELD(imeth), FIELD_AS(plasnm, text_list), FIELD_AS(seqref, kSeqIdSet),
       FIELD_AS(dbref, nodes<one<kDbtag>>), FIELD_AS(keywords, text_list), FIELD(created),
       FIELD(sequpd), FIELD(annotupd))

RECORD(PirBlock, "PIR-block", FIELD(had_punct), FIELD(host), FIELD(source), FIELD(summary),
       FIELD(genetic), FIELD(includes), FIELD(placement), FIELD(superfamily),
       FIELD_AS(keywords, text_list), FIELD(cross_reference), FIELD(date), FIELD(seq_raw),
       FIELD_AS(seqref, kSeqIdSet))

RECORD(VQBlock, "VQ-block", FIELD_AS(extra_accessions, text_list), FIELD(source),
       FIELD_AS(keywords, text_list), FIELD(origin), FIELD(date), FIELD(entry_date), FIELD(div),
       FIELD(taxonomy))

namespace {

DESCRIBE_AS(prf_source, PrfExtraSrc, "PRF-ExtraSrc", traits_of<PrfExtraSrc>(), FIELD(host),
            FIELD(part), FIELD(state), FIELD(strain), FIELD(taxon))

// A source that says nothing is not written.
class PrfSource final : public Like<one<prf_source>> {
 public:
  bool is_set(const void* field, int32_t) const override {
    // Two tests are needed, since a record may exist and yet have none of its texts: first for the
    // pointer, then for content. A source with all five texts null counts as not set.
    const void* source = Pointer::pointer_in(field);
    return source && prf_source.is_set(source, 0);
  }
};
constexpr PrfSource source_with_content;

DESCRIBE_AS(pdb_replace, PdbReplace, "PDB-replace", traits_of<PdbReplace>(), FIELD(date),
            FIELD_AS(ids, text_list))

}  // namespace

// `extra_src` needs the codec with the stricter test; with a plain `one<prf_source>` the override
// above would have no effect.
RECORD(PrfBlock, "PRF-block", FIELD_AS(extra_src, source_with_content),
       FIELD_AS(keywords, text_list))
RECORD(PdbBlock, "PDB-block", FIELD(deposition), FIELD(class_).called("class"),
       FIELD_AS(compound, text_list), FIELD_AS(source, text_list), FIELD(exp_method),
       FIELD_AS(replace, one<pdb_replace>))

}  // namespace quorl
