/*
 * Describes a gene record and its parts as field tables, from which the macros define the
 * functions that make, free, read and write them. Smaller parts are described first; Ostrelgene,
 * which holds them, comes near the end, followed by the functions for a set. A commentary contains
 * lists of commentaries, so work on one recurses through the same table. The tables share one
 * unit, which carries the module text and the loader that it depends on.
 */
#include "objects/exchange/gene_record.h"

#include "objects/citation/publication.h"
#include "objects/codec/codec.h"
#include "objects/features/feature.h"
#include "objects/features/gene_rna_protein.h"
#include "objects/general.h"
#include "objects/location.h"
#include "objects/module_texts.h"
#include "objects/organism.h"

namespace quorl {

namespace {
constexpr std::string_view texts[] = {modules::kZorvOstrelgene_asn};
constexpr bool (*needs[])() = {SeqFeatAsnLoad};
}  // namespace

// constinit fixes the unit's starting state at compile time, so static initialisers elsewhere can
// use it whatever their order.
constinit Unit gene_unit{.tree_name = "asnostgene.h31", .texts = texts, .needs = needs};
bool objostgeneAsnLoad() { return gene_unit.load(); }

namespace {

// The tables below name no unit themselves; the macros find it under this name.
constexpr Unit& unit = gene_unit;
// Bound by reference ahead of its table, because GeneCommentary's own fields products, properties
// and comment use this list.
constexpr auto& commentaries = list<kGeneCommentary>;
constexpr auto& terms = list<kXtraTerms>;
constexpr auto& tags = list<kEGDbtag>;

}  // namespace

// In these tables always_written() marks fields where zero or false is a value too: status 0 is
// GENESTATUS_LIVE.
RECORD(XtraTerms, "Xtra-Terms", FIELD(tag), FIELD(value))
RECORD(OtherSource, "Other-source", FIELD(src), FIELD(pre_text), FIELD(anchor), FIELD(url),
       FIELD(post_text))
RECORD(GeneSource, "Gene-source", FIELD(src), FIELD(src_int).always_written(), FIELD(src_str1),
       FIELD(src_str2), FIELD(gene_display).always_written(), FIELD(locus_display).always_written(),
       FIELD(extra_terms).always_written())
RECORD(GeneTrack, "Gene-track", FIELD(geneid), FIELD(status).always_written(),
       FIELD_AS(current_id, tags), FIELD(create_date), FIELD(update_date), FIELD(discontinue_date))

DESCRIBE_CHOICE(MapsMethod, "Maps.method", ALTERNATIVE(proxy, text),
                ALTERNATIVE(map_type, number<int32_t>))
FUNCTIONS(MapsMethod, Method_method, kMapsMethod)
RECORD(Maps, "Maps", FIELD(display_str), FIELD_AS(method, one<kMapsMethod>))

RECORD(GeneCommentary, "Gene-commentary", FIELD(type), FIELD(heading), FIELD(label), FIELD(text),
       FIELD(accession), FIELD(version).always_written(), FIELD_AS(xtra_properties, terms),
       FIELD_AS(refs, list<kPub>), FIELD_AS(source, list<kOtherSource>),
       FIELD_AS(genomic_coords, list<kSeqLoc>), FIELD_AS(seqs, list<kSeqLoc>),
       FIELD_AS(products, commentaries), FIELD_AS(properties, commentaries),
       FIELD_AS(comment, commentaries), FIELD(create_date), FIELD(update_date))
RECORD(Ostrelgene, "Ostrelgene", FIELD(track_info), FIELD(type), FIELD(source), FIELD(gene),
       FIELD(prot), FIELD(rna), FIELD(summary), FIELD_AS(location, list<kMaps>), FIELD(gene_source),
       FIELD_AS(locus, commentaries), FIELD_AS(properties, commentaries),
       FIELD_AS(pellorin, commentaries), FIELD_AS(homology, commentaries),
       FIELD_AS(comments, commentaries), FIELD_AS(unique_keys, tags),
       FIELD_AS(xtra_index_terms, nodes<text>), FIELD_AS(xtra_properties, terms),
       FIELD_AS(xtra_iq, terms), FIELD_AS(non_unique_keys, tags))
LIST_FUNCTIONS(Ostrelgene, OstrelgeneSet, list<kOstrelgene>, "Ostrelgene-Set")

}  // namespace quorl
