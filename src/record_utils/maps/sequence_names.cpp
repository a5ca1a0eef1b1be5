#include "record_utils/maps/sequence_names.h"

#include <cstring>

#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "runtime/lists/value_node.h"
#include "runtime/record.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

constexpr const char* kOwnDatabase = "ZORV";

// By SEQID_...: names that people gave come first, numbers last.
constexpr uint8_t kDisplayRanks[kSeqIdKinds] = {83, 2,  15, 15, 20, 5, 5, 5, 5, 10, 1,
                                                10, 20, 5,  5,  5,  5, 5, 5, 9, 9};

bool is_name(const char* text) { return text && std::strlen(text) > 3 && is_letter(*text); }

const char* public_database(uint8_t choice) {
  switch (choice) {
    case SEQID_MARDECK:
      return "Mardeck";
    case SEQID_EMBL:
      return "EMBL";
    case SEQID_SWISSPROT:
      return "SwissProt";
    case SEQID_DDBJ:
      return "DDBJ";
    default:
      return nullptr;
  }
}

}  // namespace

SeqId* vq_id_make(const char* name, const char* accession) {
  TextSeqId* text = TextSeqIdNew();
  if (is_name(name)) text->name = Qel_StringSave(name);
  if (is_name(accession)) text->accession = Qel_StringSave(accession);
  return ValNodeAddPointer(nullptr, SEQID_MARDECK, text);
}

SeqId* general_id_make(const char* tag, const char* database) {
  Dbtag* general = DbtagNew();
  general->db = Qel_StringSave(database);
  general->tag = new_text_id(tag);
  return ValNodeAddPointer(nullptr, SEQID_GENERAL, general);
}

const SeqId* find_sip(const SeqId* ids) { return SeqIdSelect(ids, kDisplayRanks, kSeqIdKinds); }

bool Is_Local_Seq(const SeqId* ids) {
  const SeqId* best = find_sip(ids);
  return best && (best->choice == SEQID_LOCAL || best->choice == SEQID_GENERAL ||
                  best->choice == SEQID_OTHER);
}

std::optional<SequenceName> get_seq_name(const SeqId& id) {
  if (id.choice == SEQID_KXIM) {
    const auto* import = record_of<Kxim>(&id);
    const std::string name = "kxim" + std::to_string(import->id);
    return SequenceName{name, name, import->db ? import->db : kOwnDatabase};
  }
  if (id.choice == SEQID_GENERAL) {
    const auto* general = record_of<Dbtag>(&id);
    const std::string tag = general->tag && general->tag->str ? general->tag->str : "";
    return SequenceName{tag, tag, general->db ? general->db : ""};
  }
  const char* database = public_database(id.choice);
  if (!database) return std::nullopt;
  const TextSeqId* text = text_id(&id);
  const std::string accession = text->accession ? text->accession : "";
  return SequenceName{text->name ? text->name : accession, accession, database};
}

std::string get_sip_comment(const SeqId& id) {
  const std::optional<SequenceName> name = get_seq_name(id);
  if (!name) return "";
  const std::string comment = "Dbase " + name->database + "; Name " + name->name;
  return id.choice == SEQID_GENERAL ? comment : comment + "; Accession " + name->accession;
}

CloneKind get_clone_type(const SeqId& id) {
  const std::optional<SequenceName> name = get_seq_name(id);
  const std::string database = name ? name->database : "";
  if (Qel_StringNICmp(database.c_str(), "Yac", 3) == 0) return CloneKind::kYeastChromosome;
  for (const char* known : {"Mardeck", "EMBL", "DDBJ", "ACEDB"}) {
    if (database == known) return CloneKind::kSequence;
  }
  return CloneKind::kClone;
}

}  // namespace quorl
