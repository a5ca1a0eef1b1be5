// Titles made from the features of a record.
#pragma once

#include <string>

#include "objects/forward.h"
#include "seqaccess/titles/title_text.h"

namespace quorl {

// What a protein is called: its names, description or activity, or the gene that codes for it.
std::string FindProtDefLine(Bioseq* protein, bool all_names);
// The functions below index the record's features when they need it.
const SeqFeat* coding_region_of(Bioseq* protein);  // null when it is not known
// The organism of the source, but where an ordinary one has a piece of another, and the protein is
// coded there, that of the piece.
std::string organism_of(Bioseq* protein, const BioSource* source);
// "Homo sapiens actin (ACTB), mRNA"; "" unless there is one gene, one coding region and a protein.
std::string FindNMDefLine(Bioseq* sequence, const BioSource* source);
// "Homo sapiens X, miscRNA"; "" without a gene.
std::string FindNRDefLine(Bioseq* sequence, const BioSource* source, uint8_t biomolecule);
// "Mus musculus actin (Actb) gene, partial cds"; without a coding region "Mus musculus clone 7".
std::string SimpleSegSeqTitle(Bioseq* sequence, const BioSource* source, TitleRules rules);

}  // namespace quorl
