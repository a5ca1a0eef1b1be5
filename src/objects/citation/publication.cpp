/*
 * Describes publications of any kind to the codec, registers them as object types and finds the
 * authors a citation lists. A Pub is a node whose choice selects the record, or the bare number,
 * that its data holds, and the alternatives below pair each choice with the functions for it. A
 * Pub may hold a chain of equivalent Pubs, so the descriptions of the two refer to each other. A
 * PubSet holds one chain whose members are either Pubs or records of a single kind.
 */
#include "objects/citation/publication.h"

#include "objects/citation/bibliography.h"
#include "objects/citation/pharlit_entry.h"
#include "objects/citation/publication_label.h"
#include "objects/codec/codec.h"
#include "objects/general.h"
#include "objects/module_texts.h"

namespace quorl {

namespace {

constexpr std::string_view texts[] = {modules::kZorvPub_asn};
constexpr bool (*needs[])() = {GeneralAsnLoad, BiblioAsnLoad, PharlitAsnLoad};

void register_types() {
  AsnType* pub = pub_unit.type("Pub");
  constexpr auto manage_pub =
      manage<new_choice_node, PubAsnRead, PubAsnWrite, PubFree, PubLabel, choice_of>;
  manage_pub(OBJ_PUB, "Pub", "Pub", "Publication", pub);
  manage<CitSubNew, CitSubAsnRead, CitSubAsnWrite, CitSubFree,
         [](const CitSub* submission, char* buffer, int16_t length, uint8_t kind) {
           // The label of a bare CitSub comes from PubLabel, which expects a Pub, so the
           // submission is wrapped in one on the stack. The const_cast only fits the pointer to
           // the data field; the wrapper owns nothing and ends with the call.
           const Pub as_pub{.choice = PUB_SUB,
                            .extended = 0,
                            .data = {const_cast<CitSub*>(submission)},
                            .next = nullptr};
           return PubLabel(&as_pub, buffer, length, kind);
         },
         [](const CitSub*) { return 0; }>(OBJ_SEQSUB_CIT, "Cit", "Cit", "Submission Citation",
                                          asn_elements(pub)->next);
  // Uses the same functions as OBJ_PUB, registered a second time under the type for citations in
  // features.
  manage_pub(OBJ_SEQFEAT_CIT, "Seqfeat.cit", "Cit", "Feature Citation", pub);
  manage<new_choice_node, PubSetAsnRead, PubSetAsnWrite, PubSetFree, PubSetLabel, choice_of>(
      OBJ_PUB_SET, "Pub-set", "PubSet", "Set of Publications", pub_unit.type("Pub-set"));
}

}  // namespace

constinit Unit pub_unit{
    .tree_name = "asnpub.h60", .texts = texts, .needs = needs, .register_types = register_types};
bool PubAsnLoad() { return pub_unit.load(); }

namespace {

constexpr Unit& unit = pub_unit;
// Proceedings and letters are held as a CitBook, like a plain book; their reading and writing
// differ, but CitBookFree releases both.
constexpr auto& proceedings = by_functions<CitBook, CitProcAsnRead, CitProcAsnWrite, CitBookFree>;
constexpr auto& letter = by_functions<CitBook, CitLetAsnRead, CitLetAsnWrite, CitBookFree>;

}  // namespace

DESCRIBE_WITH(Pub, "Pub", chosen_by(offsetof(Pub, choice)).managed(OBJ_PUB),
              ALTERNATIVE(gen, one<kCitGen>), ALTERNATIVE(sub, one<kCitSub>),
              ALTERNATIVE(pharlit, one<kPharlitEntry>), ALTERNATIVE(phuid, number<int32_t>),
              ALTERNATIVE(article, one<kCitArt>), ALTERNATIVE(journal, one<kCitJour>),
              ALTERNATIVE(book, one<kCitBook>), ALTERNATIVE(proc, proceedings),
              ALTERNATIVE(patent, one<kCitPat>), ALTERNATIVE(pat_id, one<kIdPat>),
              ALTERNATIVE(man, letter), ALTERNATIVE(equiv, kPubEquiv),
              ALTERNATIVE(lmid, number<int32_t>).stripped(1, 4, "ASN4: LumedoId stripped"))
FUNCTIONS(Pub, Pub, kPub)

constinit const List kPubEquiv(kPub, List::kRefused);
LIST_FUNCTIONS(Pub, PubEquiv, kPubEquiv, "Pub-equiv")

// Members that are not Pubs stand in nodes with the choice that a Pub of their kind has.
DESCRIBE_WITH(PubSet, "Pub-set", chosen_by(offsetof(PubSet, choice)).managed(OBJ_PUB_SET),
              ALTERNATIVE(pub, list<kPub>).chosen_as(PUB_GEN),
              ALTERNATIVE(pharlit, nodes<one<kPharlitEntry>, PUB_PHARLIT>).chosen_as(PUB_PHARLIT),
              ALTERNATIVE(article, nodes<one<kCitArt>, PUB_ARTICLE>).chosen_as(PUB_ARTICLE),
              ALTERNATIVE(journal, nodes<one<kCitJour>, PUB_JOURNAL>).chosen_as(PUB_JOURNAL),
              ALTERNATIVE(book, nodes<one<kCitBook>, PUB_BOOK>).chosen_as(PUB_BOOK),
              ALTERNATIVE(proc, nodes<proceedings, PUB_PROC>).chosen_as(PUB_PROC),
              ALTERNATIVE(patent, nodes<one<kCitPat>, PUB_PATENT>).chosen_as(PUB_PATENT))
FUNCTIONS(PubSet, PubSet, kPubSet)

AuthList* authors_of(const Pub& citation) {
  if (!citation.data.pointer_value) return nullptr;
  switch (citation.choice) {
    case PUB_GEN:
      return record_of<CitGen>(&citation)->authors;
    case PUB_SUB:
      return record_of<CitSub>(&citation)->authors;
    // Gives the article's own authors, without falling back on those of the book it appeared in.
    case PUB_ARTICLE:
      return record_of<CitArt>(&citation)->authors;
    case PUB_BOOK:
    case PUB_PROC:
    case PUB_MAN:
      return record_of<CitBook>(&citation)->authors;
    case PUB_PATENT:
      return record_of<CitPat>(&citation)->authors;
    // A Pharlit entry ends here too, although the article in its cit may have authors; so do
    // numbers and equivalents.
    default:
      return nullptr;
  }
}

}  // namespace quorl
