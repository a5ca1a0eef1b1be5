/*
 * Gathers the facts about a record that decide how its title is made. Two constructors turn the
 * identifiers and the keywords into flags and pointers, and a function turns the sequencing
 * technique into a phase. The others find a descriptor, through a context or directly, and tell
 * which item of the record it is. The pointers kept by RecordKind lead into the identifiers, which
 * must outlive it.
 */
#include "seqaccess/titles/record_kind.h"

#include <string_view>

#include "objects/descriptor.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/sequence.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "seqaccess/gather/visitor.h"
#include "seqaccess/records/bioseq_access.h"
#include "seqaccess/records/bioseq_context.h"
#include "seqaccess/titles/title.h"
#include "seqaccess/titles/title_text.h"

namespace quorl {

namespace {

// An empty view stands in for a null accession, so that the callers can measure and cut it without
// a test.
std::string_view accession_of(const SeqId* id) {
  const char* accession = record_of<TextSeqId>(id)->accession;
  return accession ? accession : "";
}

}  // namespace

// The flags add up over all identifiers, so one that matches is enough and later ones don't clear
// it.
RecordKind::RecordKind(const SeqId* ids) {
  for (const SeqId& id : each(ids)) {
    switch (id.choice) {
      case SEQID_MARDECK:
      case SEQID_EMBL:
      case SEQID_DDBJ: {
        const std::string_view accession = accession_of(&id);
        // Twelve characters with six zeros at the end: "ABCD01000000" matches, "ABCD01000001"
        // doesn't.
        whole_genome_master |= accession.size() == 12 && accession.ends_with("000000");
        break;
      }
      case SEQID_OTHER: {
        const std::string_view prefix = accession_of(&id).substr(0, 3);
        chromosome |= same_ignoring_case(prefix, "NC_");
        mrna |= same_ignoring_case(prefix, "NM_");
        other_rna |= same_ignoring_case(prefix, "NR_");
        break;
      }
      case SEQID_TPV:
      case SEQID_TPE:
      case SEQID_TPD:
        third_party = true;
        break;
      case SEQID_PDB:
        is_structure = true;
        // Keeps the first identifier whose chain is above a blank. Without such a chain the record
        // still counts as a structure, but the pointer isn't set here.
        if (!structure && record_of<PDBSeqId>(&id)->chain > ' ') {
          structure = record_of<PDBSeqId>(&id);
        }
        break;
      case SEQID_PATENT:
        patent = record_of<PatentSeqId>(&id);
        break;
      case SEQID_GENERAL:
        if (IsSkippableDbtag(record_of<Dbtag>(&id))) break;
        general_tag = record_of<Dbtag>(&id)->tag;
        if (general_tag && Qel_StringDoesHaveText(general_tag->str)) {
          general_text = general_tag->str;
        }
        break;
      default:
        break;
    }
  }
}

Keywords::Keywords(const ValNode* list) {
  for (const ValNode& keyword : each(list)) {
    // Compares the whole keyword and ignores case. Each one is held against all six names, so a
    // list can set several flags.
    auto is = [&](const char* text) {
      return Qel_StringICmp(record_of<char>(&keyword), text) == 0;
    };
    draft |= is("HTGS_DRAFT");
    cancelled |= is("HTGS_CANCELLED");
    pooled |= is("HTGS_POOLED_MULTICLONE");
    experimental |= is("TPA:experimental");
    inferential |= is("TPA:inferential");
    reassembly |= is("TPA:reassembly");
  }
}

int high_throughput_phase(uint8_t technique) {
  if (technique == TECH_HTGS_0) return 0;
  // Relies on the values for phases 1 to 3 following each other, so TECH_HTGS_2 gives 2. Phase 0
  // has its own test, and -1 means any other technique.
  return technique >= TECH_HTGS_1 && technique <= TECH_HTGS_3 ? technique - TECH_HTGS_1 + 1 : -1;
}

const SeqDescr* GatherDescrOnBioseq(TitleSource* item, Bioseq* sequence, BioseqContext* context,
                                    int16_t kind) {
  const SeqDescr* found = context ? BioseqContextGetSeqDescr(context, kind, nullptr, nullptr)
                                  : BioseqGetSeqDescr(sequence, kind, nullptr);
  // When nothing is found, *item keeps what the caller had in it.
  if (item && found) *item = item_of(sequence, found);
  return found;
}

const SeqDescr* title_descriptor(Bioseq* sequence, BioseqContext* context, const RecordKind& kind) {
  // For a protein that is no structure the context is withheld, which sends the search through
  // BioseqGetSeqDescr on the sequence itself.
  const bool own_only = sequence->mol == MOL_AA && !kind.is_structure;
  return GatherDescrOnBioseq(nullptr, sequence, own_only ? nullptr : context, DESCR_TITLE);
}

TitleSource item_of(Bioseq* sequence, const SeqDescr* descriptor) {
  // Comes before index_of, whose block supplies the numbers; a descriptor without a block gives an
  // empty TitleSource.
  number_items(sequence);
  const IndexBlock* index = index_of(descriptor);
  return index ? TitleSource{index->entity_id, index->item_type, index->item_id} : TitleSource{};
}

}  // namespace quorl
