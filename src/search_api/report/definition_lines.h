// What a database says about a subject: a definition line for each record that was merged into it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "objects/forward.h"

namespace quorl {

struct RDBTaxNames;  // seqdb/tax_names.h

// The lines that the database stored with the sequence; null when there are none. The caller owns
// what this and the next functions give.
QuorlDefLine* SDXGetDeflineAsnFromBioseq(const Bioseq* sequence);
// The identifiers that the database has for the sequence, as a new chain. Its record has another
// one when the name alone would lead to a different sequence.
SeqId* named_ids(const Bioseq* sequence);
// The lines of every sequence: without stored lines they are made of its identifiers and its title,
// whose further records each begin with ">". A list of kx numbers keeps only the lines that have
// one of them.
QuorlDefLine* definition_lines(const Bioseq* sequence, const std::vector<int32_t>& kx_numbers);
// Frees the lines that have none of the numbers, and gives the others.
QuorlDefLine* FilterAsn1DefLine(QuorlDefLine* lines, const std::vector<int32_t>& kx_numbers);

// The first line whose identifiers name the sequence, else the first of all.
const QuorlDefLine* getQuorlDefLineForSeqId(const QuorlDefLine* lines, const SeqId* id);

// The names of an organism that the database stored with the sequence; none for another organism.
std::optional<RDBTaxNames> SDXGetTaxNamesFromBioseq(const Bioseq* sequence, int32_t tax_id);

// All titles, each but the first behind " >" and its identifiers.
std::string Tx_PrintDefLine(const QuorlDefLine* lines);

// Identifiers as reports show them: a kx number in front only where it is asked for.
std::string shown_id(const SeqId* ids, bool show_kx);
// Entries of databases without identifiers have but their place in the database, which isn't shown.
bool is_unnamed(const SeqId* ids);

// The kx numbers that an alignment's scores restrict its subject to.
std::vector<int32_t> ScorePtrUseThisKx(const Score* scores);
std::vector<int32_t> GetUseThisKx(const SeqAlign* align);

}  // namespace quorl
