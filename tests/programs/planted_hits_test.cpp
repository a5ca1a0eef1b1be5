// Hits that are known because they were planted: their scores, places, frames and strands.
#include <array>
#include <vector>

#include "tests/programs/report_hits.h"
#include "tests/programs/run_program.h"
#include "tests/random_sequences.h"
#include "tests/search_core/exhaustive_score.h"

namespace quorl {
namespace {

using testing::coding_dna;
using testing::reverse_complement;

constexpr int kBefore = 90;  // bases before the planted gene in frame 1

// The score of a protein aligned with itself from end to end without a gap, the expected value for
// a planted copy.
int own_score(const std::string& protein) {
  int score = 0;
  for (const char residue : protein) score += testing::blosum62(residue, residue);
  return score;
}

// A sequence that codes for the protein in one of the frames 1, 2, 3, -1, -2, -3.
struct Gene {
  int frame;
  std::string dna;
  // For the negative frames from is larger than to.
  int from, to;  // first and last base, 1-based, in the protein's direction

  std::string name() const { return "frame" + std::to_string(frame); }
};

class PlantedHits : public ProgramTest {
 protected:
  // The gene lies between repeats of a codon that no alignment can cross.
  std::vector<Gene> genes(const std::string& protein, const std::string& codon) {
    std::string border;
    // 12 codons are 36 bases, a multiple of three, so the border keeps the reading frame of the
    // gene.
    for (int i = 0; i < 12; ++i) border += codon;
    std::vector<Gene> all;
    for (const int frame : {1, 2, 3, -1, -2, -3}) {
      // Each base in front shifts the frame by one. For frame 2 there are 91 bases, so the gene
      // begins at base 92, the second of a codon counted from base 1.
      const int before = kBefore + std::abs(frame) - 1;
      // before counts the border too, so just the rest of it is random: 54 bases for frame 1. The
      // gene and another border follow, then 100 random bases.
      Gene gene{.frame = frame,
                .dna = random_.dna(before - int(border.size())) + border + coding_dna(protein) +
                       border + random_.dna(100),
                .from = before + 1,
                .to = before + 3 * int(protein.size())};
      // The gene was built on the strand that reads it, so the other strand is stored and the
      // places are counted from the far end. For 150 residues in frame -1 the length is 676, and
      // 91 to 540 becomes 586 to 137.
      if (frame < 0) {
        const int length = int(gene.dna.size());
        gene.dna = reverse_complement(gene.dna);
        gene.from = length + 1 - gene.from;
        gene.to = length + 1 - gene.to;
      }
      all.push_back(gene);
    }
    return all;
  }

  static std::string fasta(const std::vector<Gene>& genes) {
    std::string text;
    for (const Gene& gene : genes) text += ">" + gene.name() + " a gene\n" + gene.dna + "\n";
    return text;
  }

  std::vector<ReportedHit> search(const std::string& options) {
    const Outcome outcome = run("qmain -F F " + options);
    EXPECT_EQ(outcome.status, 0) << options;
    // A warning is a failure too, as planted sequences give no reason for one.
    EXPECT_EQ(outcome.err, "") << options;
    return read_hits(outcome.out);
  }

  testing::RandomSequences random_;
};

TEST_F(PlantedHits, AProteinIsFoundInEveryReadingFrame) {
  const std::string protein = random_.protein(150);
  const int score = own_score(protein);
  // TAA is a stop codon and TGG codes for tryptophan. In the tquorlx search the two borders lie
  // against each other; if both were the same codon, they would match and lengthen the hit beyond
  // the protein.
  const std::vector<Gene> genes_of_database = genes(protein, "TAA"),
                          queries = genes(protein, "TGG");
  write("protein.fa", ">protein\n" + protein + "\n");
  write("subjects.fa", fasta(genes_of_database));
  write("queries.fa", fasta(queries));
  ASSERT_EQ(run("seqdbmake -i protein.fa").status, 0);
  ASSERT_EQ(run("seqdbmake -i subjects.fa -p F").status, 0);
  auto expect_protein = [&](const ReportedHit& hit) {
    EXPECT_EQ(hit.score, score);
    EXPECT_EQ(hit.identities, 150);
    EXPECT_EQ(hit.length, 150);
    EXPECT_EQ(hit.query_letters, protein);
    EXPECT_EQ(hit.subject_letters, protein);
  };
  auto frame_text = [](int frame) { return (frame > 0 ? "+" : "") + std::to_string(frame); };

  const auto tquorln = search("-p tquorln -d subjects.fa -i protein.fa -C F -e 1e-20");
  // One hit for each planted frame; 1e-20 keeps out what matches by chance.
  EXPECT_EQ(tquorln.size(), 6u);
  for (const ReportedHit& hit : tquorln) {
    SCOPED_TRACE("tquorln " + hit.subject);
    expect_protein(hit);
    const auto gene = std::ranges::find(genes_of_database, hit.subject, &Gene::name);
    ASSERT_NE(gene, genes_of_database.end());
    EXPECT_EQ(hit.where, frame_text(gene->frame));
    EXPECT_EQ(std::pair(hit.query_from, hit.query_to), std::pair(1, 150));
    EXPECT_EQ(std::pair(hit.subject_from, hit.subject_to), std::pair(gene->from, gene->to));
  }

  const auto quorlx = search("-p quorlx -d protein.fa -i queries.fa -e 1e-20");
  EXPECT_EQ(quorlx.size(), 6u);
  for (const ReportedHit& hit : quorlx) {
    SCOPED_TRACE("quorlx " + hit.query);
    expect_protein(hit);
    const auto gene = std::ranges::find(queries, hit.query, &Gene::name);
    ASSERT_NE(gene, queries.end());
    EXPECT_EQ(hit.where, frame_text(gene->frame));
    EXPECT_EQ(std::pair(hit.query_from, hit.query_to), std::pair(gene->from, gene->to));
    EXPECT_EQ(std::pair(hit.subject_from, hit.subject_to), std::pair(1, 150));
  }

  // The same bases match in the other frames, too: the protein's own pair of frames is one of them.
  const auto tquorlx = search("-p tquorlx -d subjects.fa -i queries.fa -e 1e-20");
  for (const Gene& query : queries) {
    for (const Gene& subject : genes_of_database) {
      const std::string where = frame_text(query.frame) + " / " + frame_text(subject.frame);
      SCOPED_TRACE("tquorlx " + where);
      // The names alone don't tell which of the hits between a query and a subject is meant, so
      // the frames have to agree as well.
      const auto hit = std::ranges::find_if(tquorlx, [&](const ReportedHit& found) {
        return found.query == query.name() && found.subject == subject.name() &&
               found.where == where;
      });
      ASSERT_NE(hit, tquorlx.end());
      expect_protein(*hit);
      EXPECT_EQ(std::pair(hit->query_from, hit->query_to), std::pair(query.from, query.to));
      EXPECT_EQ(std::pair(hit->subject_from, hit->subject_to), std::pair(subject.from, subject.to));
    }
  }
}

// RAY may be the codon of D or N, and scores as X.
TEST_F(PlantedHits, AmbiguousCodonsCountAsTheyScore) {
  const std::string before = random_.protein(80), behind = random_.protein(80);
  write("protein.fa", ">protein\n" + before + "D" + behind + "\n");
  write("gene.fa", ">gene\n" + coding_dna(before) + "RAY" + coding_dna(behind) + "\n");
  ASSERT_EQ(run("seqdbmake -i gene.fa -p F").status, 0);
  for (const std::string engine : {"F", "T"}) {
    const std::string line = "qmain -F F -p tquorln -C F -d gene.fa -i protein.fa -V " + engine;
    const std::string report = run(line).out;
    const std::vector<ReportedHit> hits = read_hits(report);
    ASSERT_GE(hits.size(), 1u);
    // X against D costs 1 point in BLOSUM62, which the matches on both sides outweigh, so one
    // alignment spans all 161 residues.
    EXPECT_EQ(hits[0].score, own_score(before + behind) - 1);
    // The X counts neither as identical nor as positive: 160 of 161 is 99.4 percent, printed as
    // 99.
    EXPECT_NE(report.find("Identities = 160/161 (99%), Positives = 160/161 (99%)"),
              std::string::npos)
        << report;
    EXPECT_NE(run(line + " -m 7").out.find(">" + before + "X" + behind + "<"), std::string::npos);
  }
}

TEST_F(PlantedHits, BothStrandsAndGapsAreWhereTheyWerePlanted) {
  // The extra bases fit between A and T in one way only: a gap moved left would need start to end
  // in C, and one moved right would need rest to begin with C. So the place of the gap is certain.
  const std::string start = random_.dna(150) + "A", extra = "CGC", rest = "T" + random_.dna(120);
  const std::string shorter = start + rest, longer = start + extra + rest;
  const std::string before = random_.dna(70), after = random_.dna(33);
  const int total = int(before.size() + longer.size() + after.size());
  write("subjects.fa", ">same\n" + before + longer + after + "\n>other\n" +
                           reverse_complement(before + longer + after) + "\n>cut\n" + before +
                           shorter + after + "\n");
  write("longer.fa", ">longer\n" + longer + "\n");
  write("shorter.fa", ">shorter\n" + shorter + "\n");
  ASSERT_EQ(run("seqdbmake -i subjects.fa -p F").status, 0);
  // longer has 151 + 3 + 121 = 275 bases and total is 378, so it lies at 71 to 345. On the other
  // strand that is 379 - 71 = 308 down to 34.
  const int first = int(before.size()) + 1, last = total - int(after.size());
  // 5 points open the gap and 2 are paid for each of its three bases, 11 in all, while a match
  // earns 1. So the 272 common bases score 261 across the gap.
  constexpr int kGapCost = 5 + 3 * 2;

  struct Case {
    std::string query, subject, where;
    int score, gaps, query_to, from, to;
  };
  const int both = int(shorter.size()), all = int(longer.size());
  const std::vector<Case> cases = {
      {"longer", "same", "Plus / Plus", all, 0, all, first, last},
      {"longer", "other", "Plus / Minus", all, 0, all, total + 1 - first, total + 1 - last},
      {"longer", "cut", "Plus / Plus", both - kGapCost, 3, all, first, last - 3},
      {"shorter", "cut", "Plus / Plus", both, 0, both, first, last - 3},
      {"shorter", "same", "Plus / Plus", both - kGapCost, 3, both, first, last},
      {"shorter", "other", "Plus / Minus", both - kGapCost, 3, both, total + 1 - first,
       total + 1 - last},
  };
  std::vector<ReportedHit> hits = search("-p quorln -d subjects.fa -i longer.fa -e 1e-20");
  for (const ReportedHit& hit : search("-p quorln -d subjects.fa -i shorter.fa -e 1e-20")) {
    hits.push_back(hit);
  }
  EXPECT_EQ(hits.size(), cases.size());
  for (const Case& wanted : cases) {
    SCOPED_TRACE(wanted.query + " in " + wanted.subject);
    const auto hit = std::ranges::find_if(hits, [&](const ReportedHit& found) {
      return found.query == wanted.query && found.subject == wanted.subject;
    });
    ASSERT_NE(hit, hits.end());
    EXPECT_EQ(hit->where, wanted.where);
    EXPECT_EQ(hit->score, wanted.score);
    EXPECT_EQ(hit->gaps, wanted.gaps);
    // The three columns of a gap aren't identical, so the shorter sequence gives the number: 272
    // of 275.
    EXPECT_EQ(hit->identities, wanted.gaps ? both : hit->length);
    EXPECT_EQ(std::pair(hit->query_from, hit->query_to), std::pair(1, wanted.query_to));
    EXPECT_EQ(std::pair(hit->subject_from, hit->subject_to), std::pair(wanted.from, wanted.to));
    // The hyphens stand in the shorter of the two and must begin right after the 151 bases of
    // start, at index 151.
    const std::string& gapped =
        wanted.query == "longer" ? hit->subject_letters : hit->query_letters;
    EXPECT_EQ(gapped.find("---"), wanted.gaps ? start.size() : std::string::npos);
  }
  // Strand 1 finds same and cut, strand 2 finds the reversed copy in other.
  for (const auto& [strand, subjects] : {std::pair(1, 2u), std::pair(2, 1u)}) {
    EXPECT_EQ(search("-p quorln -d subjects.fa -i longer.fa -e 1e-20 -S " + std::to_string(strand))
                  .size(),
              subjects);
  }
}

}  // namespace
}  // namespace quorl
