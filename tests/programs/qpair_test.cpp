// The comparison of two sequences, against plain computations and against a database search.
#include <algorithm>
#include <functional>
#include <vector>

#include "tests/programs/report_hits.h"
#include "tests/programs/run_program.h"
#include "tests/random_sequences.h"
#include "tests/search_core/exhaustive_score.h"

namespace quorl {
namespace {

using testing::coding_dna;
using testing::exhaustive_score;
using testing::reverse_complement;
using testing::translate;

// Fixture for runs of the qpair program on files that a test writes first. GoogleTest makes a new
// fixture object for each TEST_F, so a test can rely only on what it has written itself.
class Qpair : public ProgramTest {
 protected:
  // Needs first.fa and second.fa to be in place. A nonzero status or anything on the error stream
  // fails the test, but only as an expectation, so the report is still returned and the caller's
  // own checks go on. Runs that are meant to fail have to call run directly.
  std::string compare(const std::string& options) {
    const Outcome outcome = run("qpair -i first.fa -j second.fa -F F " + options);
    EXPECT_EQ(outcome.status, 0) << options << outcome.err;
    EXPECT_EQ(outcome.err, "") << options;
    return outcome.out;
  }
  // Overwrites the pair of an earlier call, which lets a loop compare pair after pair. The word
  // after the > matters: a test expects "second" as the subject of a hit.
  void write_pair(const std::string& first, const std::string& second) {
    write("first.fa", ">first one\n" + first + "\n");
    write("second.fa", ">second one\n" + second + "\n");
  }
  testing::RandomSequences random_;
};

// What a translated sequence reads like in a frame that a report names: -2 begins at the second
// letter from the end.
std::string in_frame(const std::string& dna, int frame) {
  // For ACGTAC and frame -2 the reverse complement is GTACGT, and dropping 2 - 1 = 1 letter leaves
  // TACGT to translate. Frame 0 must not be passed: the offset would be -1, which substr takes as
  // a huge position and answers with an exception.
  return translate((frame > 0 ? dna : reverse_complement(dna)).substr(std::abs(frame) - 1));
}

// The forms in which a sequence can take part in an alignment: itself, itself and its other
// strand, or its translations. A translated sequence ignores both_strands, because the six frames
// already cover both.
std::vector<std::string> readings(const std::string& sequence, bool translated, bool both_strands) {
  if (!translated && !both_strands) return {sequence};
  if (!translated) return {sequence, reverse_complement(sequence)};
  std::vector<std::string> frames;
  for (int frame : {1, 2, 3, -1, -2, -3}) frames.push_back(in_frame(sequence, frame));
  return frames;
}

// Plants a mutated copy of one sequence in the other, scores the pair exhaustively over the
// possible readings, and demands exactly that score from the first hit of both engines. A lower
// score would mean a missed alignment, a higher one a wrong sum.
TEST_F(Qpair, FindsTheBestAlignmentOfEachKindOfPair) {
  struct Kind {
    const char* program;
    bool first_translated, second_translated, nucleotides;
  };
  for (const Kind& kind : {Kind{"quorlp", false, false, false},
                           {"quorln", false, false, true},
                           {"quorlx", true, false, false},
                           {"tquorln", false, true, false}}) {
    // The six rounds vary the strand by the parity of i and, for translated sequences, the frame
    // by the length of what stands before the coding part.
    for (int i = 0; i < 6; ++i) {
      SCOPED_TRACE(std::string(kind.program) + " " + std::to_string(i));
      const std::string ancestor =
          kind.nucleotides ? random_.dna(600 + random_.below(400)) : random_.protein(300);
      std::string pair[] = {ancestor, random_.mutate(ancestor, kind.nucleotides ? 8 : 40, 8)};
      const bool translated[] = {kind.first_translated, kind.second_translated};
      for (int side : {0, 1}) {
        if (translated[side]) {
          // The coding part starts after 40 + i letters, and the odd rounds are turned round
          // below. So i = 0 to 5 puts it in frames +2, -3, +1, -2, +3 and -1: with i = 1, for
          // instance, 41 letters leave a remainder of 2 by three, which is the third frame, on the
          // other strand.
          pair[side] = random_.dna(40 + i) + coding_dna(pair[side]) + random_.dna(30);
        }
        // Of two nucleotide sequences only the second is ever reversed. Reversing both would give
        // the same alignments again, which is also why the loops below read the first on one
        // strand only.
        const bool has_strands = translated[side] || (kind.nucleotides && side == 1);
        if (has_strands && i % 2 == 1) pair[side] = reverse_complement(pair[side]);
      }
      write_pair(pair[0], pair[1]);
      int best = 0;
      for (const std::string& first : readings(pair[0], translated[0], false)) {
        for (const std::string& second : readings(pair[1], translated[1], kind.nucleotides)) {
          const auto match = [](char a, char b) { return a == b ? 1 : -3; };
          // The command line names no scores, so these figures have to agree with what the program
          // uses by default: 1 and -3 with gaps of 5 and 2 for nucleotides, BLOSUM62 with 11 and 1
          // for the rest.
          best = std::max(best, kind.nucleotides
                                    ? exhaustive_score(first, second, match, {5, 2})
                                    : exhaustive_score(first, second, testing::blosum62, {11, 1}));
        }
      }
      for (const char* engine : {"-V F", "-V T"}) {
        const std::vector<ReportedHit> hits =
            read_hits(compare(std::string(engine) + " -p " + kind.program));
        // An assertion rather than an expectation, since hits[0] below does not exist in an empty
        // list.
        ASSERT_FALSE(hits.empty()) << engine;
        EXPECT_EQ(hits[0].score, best) << engine;
        EXPECT_EQ(hits[0].subject, "second") << engine;
      }
    }
  }
}

// The letters at the positions that a report gives; they run backwards on the other strand.
std::string letters_at(const std::string& sequence, int from, int to, bool translated) {
  // Positions count from 1 and include both ends. From 9 to 4 takes six letters starting at offset
  // 3, that is letters 4 to 9, and then reverses them. For a translated sequence the positions are
  // those of the nucleotides, so translation comes last, after the strand is settled.
  std::string letters = sequence.substr(std::min(from, to) - 1, std::abs(to - from) + 1);
  if (from > to) letters = reverse_complement(letters);
  return translated ? translate(letters) : letters;
}

// Turns a row of an alignment back into the plain stretch of sequence it shows, so that it can be
// compared with letters_at.
std::string without_gaps(std::string letters) {
  std::erase(letters, '-');
  std::ranges::transform(letters, letters.begin(),
                         ::toupper);  // nucleotides are shown in small ones
  return letters;
}

// Cuts the reported positions out of the sequences as written and compares them with the letters
// that the report shows. This is repeated with parts of the sequences selected, where positions
// must still count from the start of the whole sequence and not of the part.
TEST_F(Qpair, PositionsCountFromTheBeginningOfTheSequences) {
  const std::string protein = random_.protein(200), relative = random_.mutate(protein, 20, 10);
  const std::string dna = random_.dna(700), copy = random_.mutate(dna, 5, 5);
  const std::string gene = coding_dna(protein), other_gene = coding_dna(relative);
  struct Case {
    std::string options, first, second;
    bool first_translated, second_translated;
  };
  // Where a strand or frame matters, one member of the pair is often reversed, so that positions
  // running backwards are covered as well. Only the first entry spells out Case; the type of the
  // list is deduced from it.
  for (const Case& c : {Case{"-p quorlp", protein, relative, false, false},
                        {"-p quorln", dna, copy, false, false},
                        {"-p quorln -m T", dna, copy, false, false},
                        {"-p quorln", dna, reverse_complement(copy), false, false},
                        {"-p quorln -S 2", dna, reverse_complement(copy), false, false},
                        {"-p quorlx", gene, relative, true, false},
                        {"-p quorlx", reverse_complement(gene), relative, true, false},
                        {"-p quorlx -S 2", reverse_complement(gene), relative, true, false},
                        {"-p tquorln", protein, other_gene, false, true},
                        {"-p tquorln", protein, reverse_complement(other_gene), false, true},
                        {"-p tquorlx", gene, reverse_complement(other_gene), true, true},
                        {"-p quorlp -g F", protein, relative, false, false},
                        {"-p quorln -g F", dna, reverse_complement(copy), false, false},
                        {"-p tquorln -g F", protein, other_gene, false, true},
                        {"-V T -p quorlp", protein, relative, false, false},
                        {"-V T -p quorln", dna, reverse_complement(copy), false, false},
                        {"-V T -p quorln -m T", dna, copy, false, false},
                        {"-V T -p quorln -m T", dna, reverse_complement(copy), false, false},
                        {"-V T -p quorln -S 1", dna, copy, false, false},
                        {"-V T -p quorln -S 2", dna, reverse_complement(copy), false, false},
                        {"-V T -p quorlx", reverse_complement(gene), relative, true, false},
                        {"-V T -p tquorln", protein, reverse_complement(other_gene), false, true},
                        {"-V T -p tquorlx -g F", gene, reverse_complement(other_gene), true, true},
                        {"-V T -p quorln -g F", dna, reverse_complement(copy), false, false}}) {
    write_pair(c.first, c.second);
    const int length = int(c.first.size()), other_length = int(c.second.size());
    struct Range {
      int from, to;
    };
    // A range of {0, 0} means that no option is given, and an end of 0 means up to the last
    // letter. For a first sequence of 200 letters the second entry is 22 to 180, and the last one
    // runs from 20 to the end while the other sequence loses its last 12 letters.
    for (const auto& [first, second] : {std::pair(Range{0, 0}, Range{0, 0}),
                                        {Range{length / 10 + 2, length * 9 / 10}, {0, 0}},
                                        {{0, 0}, {other_length / 10 + 1, other_length * 9 / 10}},
                                        {{length / 10, 0}, {1, other_length - 12}}}) {
      std::string options = c.options;
      auto add = [&](const char* letter, Range range) {
        // With a beginning of 0 the option is left out altogether; 22 and 180 become " -I 22,180".
        if (range.from == 0) return;
        options += letter + std::to_string(range.from) + "," + std::to_string(range.to);
      };
      add(" -I ", first);
      add(" -J ", second);
      SCOPED_TRACE(options);
      const std::vector<ReportedHit> hits = read_hits(compare(options));
      ASSERT_FALSE(hits.empty());
      for (const ReportedHit& hit : hits) {
        EXPECT_EQ(without_gaps(hit.query_letters),
                  letters_at(c.first, hit.query_from, hit.query_to, c.first_translated));
        EXPECT_EQ(without_gaps(hit.subject_letters),
                  letters_at(c.second, hit.subject_from, hit.subject_to, c.second_translated));
        // The smaller position is the one to hold against the beginning, as from exceeds to on the
        // other strand. Without a selected range the bound is 0 and holds trivially.
        EXPECT_GE(std::min(hit.query_from, hit.query_to), first.from);
        EXPECT_LE(std::max(hit.query_from, hit.query_to), first.to ? first.to : length);
        EXPECT_GE(std::min(hit.subject_from, hit.subject_to), second.from);
        EXPECT_LE(std::max(hit.subject_from, hit.subject_to), second.to ? second.to : other_length);
      }
      // Keeps the checks above from passing on a scrap: with 200 letters the first hit has to span
      // more than 40.
      EXPECT_GT(std::abs(hits[0].query_to - hits[0].query_from), length / 5);
    }
  }
}

// The lines of a tabular report without its head.
std::string hit_lines(const std::string& report) {
  std::istringstream lines(report);
  std::string line, hits;
  while (std::getline(lines, line)) {
    if (!line.starts_with("#")) hits += line + "\n";
  }
  return hits;
}

// Runs the same pair through qpair and through a search of a database built from second.fa, and
// compares whole lines, so that any differing figure shows up.
TEST_F(Qpair, AnswersLikeADatabaseOfOneSequence) {
  const std::string protein = random_.protein(400), dna = random_.dna(2000);
  write_pair(protein, random_.mutate(protein, 50, 10));
  ASSERT_EQ(run("seqdbmake -i second.fa -n proteins").status, 0);
  const std::string compared = hit_lines(compare("-p quorlp -D 1"));
  // Two empty reports would be equal too, so something must have been found.
  EXPECT_NE(compared, "");
  EXPECT_EQ(run("qmain -p quorlp -C F -d proteins -i first.fa -F F -m 8").out, compared);

  // The second sequence carries one copy on each strand, which leaves something to find when -S 2
  // is among the options.
  write_pair(dna, random_.mutate(dna, 10, 10) + reverse_complement(random_.mutate(dna, 10, 10)));
  ASSERT_EQ(run("seqdbmake -i second.fa -n genes -p F").status, 0);
  // Each set goes unchanged to both programs, and has to have the same effect in both.
  for (const char* options : {"", "-e 1e-20", "-S 2", "-G 2 -E 2", "-W 16", "-r 2 -q -3"}) {
    const std::string same = hit_lines(compare(std::string("-p quorln -D 1 ") + options));
    EXPECT_NE(same, "") << options;
    EXPECT_EQ(run(std::string("qmain -p quorln -d genes -i first.fa -F F -m 8 ") + options).out,
              same)
        << options;
  }
}

// Two unrelated proteins of 50 letters and a strict threshold leave nothing to report. The message
// must appear with -V F and be absent with -V T, while the closing part with "Gapped" is expected
// from both.
TEST_F(Qpair, OnlyTheNewerEngineTellsThatNothingWasFound) {
  write_pair(random_.protein(50), random_.protein(50));
  for (const char* engine : {"F", "T"}) {
    const std::string report = compare(std::string("-p quorlp -e 1e-9 -V ") + engine);
    EXPECT_EQ(report.find("No hits found") != std::string::npos, *engine == 'F') << report;
    EXPECT_NE(report.find("Gapped\n"), std::string::npos) << report;
  }
}

TEST_F(Qpair, SmallLettersAreMaskedOnlyWhenAskedFor) {
  const std::string protein = random_.protein(200);
  std::string half = protein;
  // Letters 1 to 100 of 200 become small. The shared part starts at letter 51, so half of the
  // small letters have a counterpart in the second sequence and would be aligned if they were not
  // masked.
  std::transform(half.begin(), half.begin() + 100, half.begin(), ::tolower);
  // The second sequence is shorter, which must not make it the masked one.
  const std::string shared = protein.substr(50);
  const std::string masked = std::string(100, 'X') + protein.substr(100);
  write_pair(half, shared);
  // With -a the sequence keeps its own identifiers, with -I only a part is searched.
  for (const char* options : {"", " -a hits.asn", " -I 1,200", " -V T"}) {
    // Replaces the first.fa of write_pair with the same letters under fuller identifiers;
    // second.fa stays as it was.
    write("first.fa", ">kx|12|vq|X1.1| first one\n" + half + "\n");
    // Without -U the small letters count like any others: the alignment covers the whole shared
    // part of 150 letters, and shows it in capitals.
    EXPECT_EQ(read_hits(compare(std::string("-p quorlp") + options))[0].query_letters, shared);
    const std::vector<ReportedHit> hits =
        read_hits(compare(std::string("-p quorlp -U T") + options));
    // The hit must run to the end of the sequence, with X for masked letters. Its beginning is
    // left open, as an alignment may reach a little into the masked half: from 101 the row is the
    // last 100 letters, from 99 it is the same after XX.
    EXPECT_EQ(hits[0].query_letters, masked.substr(hits[0].query_from - 1)) << options;
    // The unmasked half starts at letter 101, so a later beginning would mean that good letters
    // were lost.
    EXPECT_LE(hits[0].query_from, 101) << options;
  }
}

// The two names are looked for in different forms: the first sequence by its accession without the
// version, the second by its whole title line as a string.
TEST_F(Qpair, AlignmentsAreWrittenUnderTheNamesOfTheSequences) {
  const std::string protein = random_.protein(100);
  write("first.fa", ">vq|X1.1| first one\n" + protein + "\n");
  write("second.fa", ">vq|X2.1| second one\n" + protein + "\n");
  compare("-p quorlp -a hits.asn");
  const std::string written = read("hits.asn");
  EXPECT_TRUE(written.starts_with("Seq-align-set ::= {")) << written;
  EXPECT_NE(written.find("accession \"X1\""), std::string::npos) << written;
  EXPECT_NE(written.find("str \"vq|X2.1| second one\""), std::string::npos) << written;
}

// Here -i and -j hold identifiers instead of file names. The qpair commands name no database, so
// the sequences have to be found in the two made here.
TEST_F(Qpair, TakesSequencesFromTheLocalDatabases) {
  const std::string protein = random_.protein(150);
  write("proteins.fa", ">vq|X1.1| one\n" + protein + "\n>kx|77|vq|X2.3| two\n" + protein + "\n");
  write("genes.fa", ">vq|G1.1| gene\n" + coding_dna(protein) + "\n");
  ASSERT_EQ(run("seqdbmake -i proteins.fa -n prot_dbs -o T").status, 0);
  ASSERT_EQ(run("seqdbmake -i genes.fa -n nucl_dbs -p F -o T").status, 0);
  // An accession, an accession with its version and a bare number must all lead to the same
  // record, which the report then shows under its full name, identical over all 150 letters.
  for (const char* second : {"X2", "X2.3", "77"}) {
    const Outcome outcome = run(std::string("qpair -A T -D 1 -p quorlp -i X1.1 -j ") + second);
    EXPECT_EQ(outcome.status, 0) << outcome.err;
    EXPECT_NE(outcome.out.find("\nvq|X1.1|\tkx|77|vq|X2.3|\t100.00\t150\t"), std::string::npos)
        << outcome.out;
  }
  // The gene is coded from its very first letter, hence frame +1.
  EXPECT_NE(run("qpair -A T -p quorlx -i G1 -j X1").out.find(" Frame = +1"), std::string::npos);
  EXPECT_NE(run("qpair -A T -p quorln -i G1 -j X1")
                .err.find("X1 is a protein sequence, program requires nucleotide"),
            std::string::npos);
  const Outcome unknown = run("qpair -A T -p quorlp -i X1 -j Y9");
  EXPECT_EQ(unknown.status, 1);
  EXPECT_NE(unknown.err.find("Sequence Y9 not found"), std::string::npos) << unknown.err;
}

// Each case has to end with status 1 and a message that contains the given text. Here run is
// called directly, because compare expects success and an empty error stream.
TEST_F(Qpair, WhatCannotBeComparedEndsInAMessage) {
  const std::string protein = random_.protein(50);
  write_pair(protein, protein);
  write("empty.fa", "");
  struct Case {
    const char *options, *message;
  };
  // The protein has 50 letters, so 51,60 begins just past its end. The cases with /none/x count on
  // there being no directory /none.
  for (const Case& c :
       {Case{"-i first.fa -j none.fa -p quorlp", "Unable to open input file none.fa"},
        {"-i first.fa -j empty.fa -p quorlp", "Unable to obtain bioseq"},
        {"-i first.fa -j second.fa -p rpstquorln", "not valid in Qpair_SummaryOptionsSet"},
        {"-i first.fa -j second.fa -p quorlp -I 51,60", "Location outside of the first sequence"},
        {"-i first.fa -j second.fa -p quorlp -J 60", "Location outside of the second sequence"},
        {"-i first.fa -j second.fa -p quorlp -I 20,10", "ends before it begins"},
        {"-i first.fa -j second.fa -p quorlp -G 1 -E 1", "Gap existence and extension values"},
        {"-i first.fa -j second.fa -p quorln -S 4", "The strands of a query"},
        {"-i first.fa -j second.fa -p quorlp -o /none/x", "Unable to open output file /none/x"},
        {"-i first.fa -j second.fa -p quorlp -a /none/x", "Unable to open output file /none/x"},
        {"-i first.fa -j second.fa -p quorlp -o second.fa", "would replace the file second.fa"}}) {
    const Outcome outcome = run(std::string("qpair ") + c.options);
    EXPECT_EQ(outcome.status, 1) << c.options;
    EXPECT_NE(outcome.err.find(c.message), std::string::npos) << c.options << "\n" << outcome.err;
  }
  // The last case names an input as its output. The message alone would not show that the file was
  // left untouched, so its content is compared with what was written at the start.
  EXPECT_EQ(read("second.fa"), ">second one\n" + protein + "\n");
}

}  // namespace
}  // namespace quorl
