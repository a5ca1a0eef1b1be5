// The texts of a feature's /note.
#pragma once

#include <string>

#include "flatfile/legacy/features/records.h"

namespace quorl {

// The parts as one text, without what repeats others or the gene, which may be null.
std::string ComposeNoteFromNoteStruct(const NoteStruct& notes, const GeneStruct* gene);

// How a transcript was predicted; empty for others.
std::string mRNAFeatEvidenceComment(const SeqFeat& feature);
// The same of a user object "ModelEvidence"; with `whole`, from the first sentence on.
std::string mRNAEvidenceComment(const UserObject& object, bool whole);
// That a coding region matches an entry of the protein database.
std::string MakeVQSelectNote(const SeqFeat& feature);

}  // namespace quorl
