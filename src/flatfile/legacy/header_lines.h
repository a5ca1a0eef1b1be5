// The lines that open an entry: from LOCUS (or ID) to ORGANISM (or OC), and the heading of the
// features.
#pragma once

#include "flatfile/legacy/entries.h"

namespace quorl {

void PrintLocusLine(Awp& run, VQEntry& entry);
void PrintEPLocusLine(Awp& run, VQEntry& entry);  // ID of an EMBL protein
void PrintAccessLine(Awp& run, VQEntry& entry);
void PrintVersionLine(Awp& run, VQEntry& entry);
void PrintNID(Awp& run, VQEntry& entry);  // the number of the sequence, else its older one
void PrintDateLines(Awp& run, VQEntry& entry);
void PrintSegmentLine(Awp& run, VQEntry& entry);
void PrintKeywordLine(Awp& run, VQEntry& entry);
void PrintDefinitionLine(Awp& run, VQEntry& entry);
void PrintVQSourceLine(Awp& run, VQEntry& entry);
void PrintVQOrganismLine(Awp& run, VQEntry& entry);
void PrintTaxonomy(Awp& run, VQEntry& entry);      // of a genome report
void PrintOrganismLine(Awp& run, VQEntry& entry);  // OS, OC and OG
void PrintXrefLine(Awp& run, VQEntry& entry);      // DR
bool CheckXrefLine(const VQEntry& entry);          // is there any?
void PrintFeatHeader(Awp& run, VQEntry& entry);

}  // namespace quorl
