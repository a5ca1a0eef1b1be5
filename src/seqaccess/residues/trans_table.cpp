/*
 * Builds and caches, for each genetic code, a state machine that turns every new base into an
 * amino acid and a start mark for both strands. The 15 base symbols give 3375 codon states, each
 * filled by merging the letters of the plain codons it may stand for, so ambiguity costs nothing
 * at look-up time. Tables are made under a lock and then handed out as const, so threads can share
 * them. The scan of a whole nucleotide feeds its bases through such a table.
 */
#include "seqaccess/residues/trans_table.h"

#include <cstring>
#include <map>
#include <memory>

#include "objects/features/feature.h"
#include "objects/genetic_code.h"
#include "objects/residue_codes.h"
#include "objects/sequence.h"
#include "runtime/record.h"
#include "runtime/threads/locks.h"
#include "seqaccess/records/bioseq_access.h"
#include "seqaccess/residues/seq_port.h"

namespace quorl {

namespace {

constexpr char kStandardCode[] = "FFLLSSSSYY**CC*WLLLLPPPPHHQQRRRRIIIMTTTTNNKKSSRRVVVVAAAADDEEGGGG";
constexpr char kStandardStarts[] =
    "---M---------------M---------------M----------------------------";

constexpr char kSymbols[] = "ACGTMRWSYKVHDBN";
// The expansions of each symbol, as bits A 1, C 2, G 4, T 8; also its four-bit value.
constexpr uint8_t kBases[15] = {1, 2, 4, 8, 3, 5, 9, 6, 10, 12, 7, 11, 13, 14, 15};
// The place of A, C, G, T in the order of codons, and the places of their complements.
constexpr int kPlace[4] = {2, 1, 3, 0};
constexpr int kComplementPlace[4] = {0, 3, 1, 2};

// Four-bit values 1 to 15 and letters don't collide, so one table serves both. U counts as T, and
// a byte that is neither counts as N.
constexpr std::array<uint8_t, 256> kBaseIndex = [] {
  std::array<uint8_t, 256> table{};
  table.fill(14);
  for (uint8_t i = 0; i < 15; ++i) {
    table[kBases[i]] = i;
    table[uint8_t(kSymbols[i])] = table[uint8_t(kSymbols[i] + 32)] = i;
  }
  table['U'] = table['u'] = 3;
  return table;
}();

// Runs from 1 to 3375 for symbol indexes 0 to 14, which leaves 0 for the start state.
constexpr int state_of(int b1, int b2, int b3) { return 1 + 225 * b1 + 15 * b2 + b3; }

// Only the current letter may be the group's common one, as the result of an earlier merge: B with
// D stays B, while B with K becomes X.
bool both_in(char a, char b, std::string_view group) {
  return group.find(a) != group.npos && group.substr(1).find(b) != group.npos;
}

// What stands for two amino acids that a codon may mean. Groups begin with their common letter.
char merge_amino_acids(char current, char next) {
  if (current == 0 || current == next) return next;
  for (std::string_view group : {"BDN", "ZEQ", "JIL"}) {
    if (both_in(current, next, group)) return group[0];
  }
  return 'X';
}

char merge_starts(char current, char next) { return current == 0 || current == next ? next : 'X'; }

const char* entry_text(const GeneticCode* code, uint8_t kind) {
  for (const ValNode& entry : each(code ? record_of<ValNode>(code) : nullptr)) {
    if (entry.choice == kind) return record_of<char>(&entry);
  }
  return nullptr;
}

int16_t normalised(int32_t gen_code) {
  return int16_t(gen_code == 0 || gen_code == 8 ? 1 : gen_code == 7 ? 4 : gen_code);
}

// The new table is zeroed, which ends both code texts and marks each letter as not yet set for the
// merges.
std::unique_ptr<TransTable> TransTableNew(int16_t gen_code) {
  auto table = std::make_unique<TransTable>();
  table->gen_code = gen_code;
  const GeneticCode* code = GeneticCodeFind(gen_code, nullptr);
  const char* letters = entry_text(code, GENCODE_ZORVEAA);
  const char* starts = entry_text(code, GENCODE_SZORVEAA);
  // Both texts must hold 64 letters, else both come from the standard code, so that starts and
  // amino acids belong together.
  const bool known = letters && starts && strlen(letters) >= 64 && strlen(starts) >= 64;
  memcpy(table->aa_codes, known ? letters : kStandardCode, 64);
  memcpy(table->start_codes, known ? starts : kStandardStarts, 64);
  table->base_index = kBaseIndex;

  constexpr int kAny = 14;
  table->next_base[0] = int16_t(state_of(kAny, kAny, 0));
  table->amino_acid[0] = {'X', 'X'};
  table->orf_start[0] = {'-', '-'};
  for (int b1 = 0; b1 < 15; ++b1) {
    for (int b2 = 0; b2 < 15; ++b2) {
      for (int b3 = 0; b3 < 15; ++b3) {
        const int state = state_of(b1, b2, b3);
        // Drops the oldest base and leaves the third at index 0, so that next() only has to add
        // the new base's index.
        table->next_base[state] = int16_t(state_of(b2, b3, 0));
        auto& amino_acid = table->amino_acid[state];
        auto& start = table->orf_start[state];
        for (int xyz = 0; xyz < 64; ++xyz) {
          const int x = xyz >> 4, y = xyz >> 2 & 3, z = xyz & 3;
          if (!(kBases[b1] >> x & kBases[b2] >> y & kBases[b3] >> z & 1)) continue;
          // ATG is x 0, y 3, z 2. That gives 16 * 2 + 4 * 0 + 3 = 35 on the plus strand and 16 * 1
          // + 4 * 2 + 0 = 24, the place of CAT, on the minus strand.
          const int codons[] = {
              16 * kPlace[x] + 4 * kPlace[y] + kPlace[z],
              16 * kComplementPlace[z] + 4 * kComplementPlace[y] + kComplementPlace[x]};
          for (int strand : {TransTable::plus, TransTable::minus}) {
            amino_acid[strand] =
                merge_amino_acids(amino_acid[strand], table->aa_codes[codons[strand]]);
            start[strand] = merge_starts(start[strand], table->start_codes[codons[strand]]);
          }
        }
      }
    }
  }
  return table;
}

QelMutex tables_mutex;

}  // namespace

const TransTable* PersistentTransTableByGenCode(int16_t gen_code) {
  gen_code = normalised(gen_code);
  thread_local const TransTable* last = nullptr;
  if (last && last->gen_code == gen_code) return last;
  static auto& tables = *new std::map<int16_t, std::unique_ptr<TransTable>>;
  MutexGuard hold(tables_mutex);
  // The table is built with the lock held, so two threads can't both build it. The map owns it
  // through a pointer, so its address stays good as the map grows.
  auto& table = tables[gen_code];
  if (!table) table = TransTableNew(gen_code);
  return last = table.get();
}

const TransTable* PersistentTransTableByCdRegion(const SeqFeat* coding_region) {
  int32_t gen_code = 0;
  if (coding_region && coding_region->data.choice == SEQFEAT_CDREGION) {
    const GeneticCode* code = record_of<CdRegion>(coding_region->data)->code;
    for (const ValNode& entry : each(code ? record_of<ValNode>(code) : nullptr)) {
      // Without an id the code stays 0, which leads to table 1. Of several ids the last one
      // counts.
      if (entry.choice == GENCODE_ID) gen_code = entry.data.int_value;
    }
  }
  return PersistentTransTableByGenCode(int16_t(gen_code));
}

void TransTableProcessBioseq(const TransTable* table, TransTableMatch match, void* data,
                             Bioseq* sequence) {
  if (!table || !match || !sequence || !is_nucleotide(sequence->mol)) return;
  const OwnedSeqPort port(SeqPortNew(sequence, 0, -1, 0, SEQCODE_IUPACNA));
  if (!port || port->length <= 5) return;
  if (sequence->repr == REPR_DELTA) SeqPortSet_do_virtual(port.get(), true);
  const int atg = table->codon("ATG"), cat = table->codon("CAT");
  int state = 0;
  int32_t bases = 0;
  for (uint8_t base; (base = SeqPortGetResidue(port.get())) != SEQPORT_EOF;) {
    // Values above 250 leave the state and the count as they are, so positions count bases only.
    if (base > 250) continue;
    state = table->next(state, base);
    if (++bases < 3) continue;
    const int32_t position = bases - 3;
    const int16_t frame = int16_t(position % 3);
    // Position and frame are those of the codon's leftmost base, for both strands. A start mark of
    // X, where the expansions disagree, is reported as no start.
    auto tell = [&](TransTable::Strand strand, int start_codon) {
      const char residue = table->amino_acid[state][strand];
      const bool starts = table->orf_start[state][strand] == 'M';
      match(position, residue, starts && state == start_codon, starts && state != start_codon,
            residue == '*', frame, uint8_t(strand + 1), data);
    };
    tell(TransTable::plus, atg);
    tell(TransTable::minus, cat);
  }
}

}  // namespace quorl
