// Names of sequences and clones as maps show them, and identifiers made of such names.
#pragma once

#include <optional>
#include <string>

#include "objects/forward.h"

namespace quorl {

// Each of the two is kept only if it begins with a letter and has at least four.
SeqId* vq_id_make(const char* name, const char* accession);
SeqId* general_id_make(const char* tag, const char* database);

const SeqId* find_sip(const SeqId* ids);  // the one that displays name a sequence by
bool Is_Local_Seq(const SeqId* ids);      // does that belong to no public database?

struct SequenceName {
  std::string name, accession, database;
};
std::optional<SequenceName> get_seq_name(const SeqId& id);  // none for kinds without names
std::string get_sip_comment(const SeqId& id);               // "Dbase MIT; Name A12"

enum class CloneKind : uint8_t { kSequence = 1, kClone, kYeastChromosome };
CloneKind get_clone_type(const SeqId& id);

}  // namespace quorl
