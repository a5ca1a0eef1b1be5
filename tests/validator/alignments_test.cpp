// Alignments of four short sequences, each with one thing wrong.
#include <algorithm>

#include "objects/alignment.h"
#include "objects/annotation.h"
#include "objects/entry.h"
#include "tests/collected_posts.h"
#include "tests/seqaccess/submission.h"
#include "tests/validator/findings.h"
#include "validator/alignments/checks.h"
#include "validator/alignments/identity.h"

namespace quorl {
namespace {

// The sequences a and b agree, r is their other strand, x has nothing in common with them.
std::string entry_text(const std::string& alignments) {
  // The length is counted from the letters, so a sequence cannot disagree with its own record and
  // add a fault that the test did not mean.
  const auto sequence = [](const std::string& name, const std::string& letters) {
    return "\nseq { id { local str \"" + name + "\" } , inst { repr raw , mol dna , length " +
           std::to_string(letters.size()) + " , seq-data iupacna \"" + letters + "\" } }";
  };
  // All four are ten bases long. r is the reverse complement of a, while x is a read backwards
  // without the complement, so ACGTACGTAC against CATGCATGCA has no equal column. The annotation
  // hangs on the set and not on a sequence, and alignments_of() relies on that. Several alignments
  // come as one text with commas between them.
  return "Seq-entry ::= set { seq-set { " + sequence("a", "ACGTACGTAC") + " , " +
         sequence("b", "ACGTACGTAC") + " , " + sequence("r", "GTACGTACGT") + " , " +
         sequence("x", "CATGCATGCA") + " } , annot { { data align {\n" + alignments + " } } } }";
}
OwnedEntry entry_with(const std::string& alignments) { return read_entry(entry_text(alignments)); }
// This refers to the pointer inside the record and is no copy of it, so a test sees the new head
// after the first alignment has been removed. The entry has to be a set whose first annotation
// holds alignments, as entry_text() writes it, and has to outlive the reference.
SeqAlign*& alignments_of(const OwnedEntry& entry) {
  return reinterpret_cast<SeqAlign*&>(record_of<BioseqSet>(entry.get())->annot->data);
}

// Each letter of ids names a row. The starts go segment by segment with one value for each row, -1
// for a gap, and the strands are laid out alike. For "ar" with starts 0, 5, 5, 0 and lengths 5, 5,
// the first segment pairs a from 0 with r from 5, and the second a from 5 with r from 0. Nothing
// here checks that there are rows times segments starts.
std::string dense(const char* ids, const char* starts, const char* lengths,
                  const char* strands = nullptr, const char* type = "partial") {
  const std::string list(ids);
  // Commas plus one, so "5 , 5" makes two segments and "10" one. The number of segments thus
  // follows the lengths and not the starts.
  const auto count = [](const std::string& text) { return std::ranges::count(text, ',') + 1; };
  std::string names;
  for (const char id : list) {
    names += std::string(names.empty() ? "" : " , ") + "local str \"" + id + "\"";
  }
  return std::string("\n{ type ") + type + " , segs denseg { dim " + std::to_string(list.size()) +
         " , numseg " + std::to_string(count(lengths)) + " , ids { " + names + " } , starts { " +
         starts + " } , lens { " + lengths + " }" +
         (strands ? std::string(" , strands { ") + strands + " }" : "") + " } }";
}

// Each row has a single start, and present tells with one bit for each row of each segment,
// highest bit first, who takes part. 'F0'H begins with 1111, both rows in both segments. 'D0'H
// begins with 1101, so a is missing from segment 2, and 'C0'H with 1100, which leaves segment 2
// empty. With two rows and two segments, the low four bits mean nothing.
std::string packed(const char* starts, const char* present, const char* lengths) {
  return std::string(
             "\n{ type diags , segs packed { dim 2 , numseg 2 , ids { local str \"a\" , "
             "local str \"b\" } , starts { ") +
         starts + " } , present " + present + " , lens { " + lengths + " } } }";
}

TEST(Alignments, NameTheOneThingThatIsWrong) {
  // An empty expectation means that no fault is found. Otherwise it has a line for each fault with
  // its severity, name and text, in the order in which the check returns them.
  struct Row {
    std::string alignment;
    const char* expected;
  };
  // A start has to follow from the segment before. With starts 0, 0, 4, 5 and lengths 4, 4, b
  // covers 0 to 3 and should go on at 4, not 5. On the minus strand r goes from 5 down to 0. A
  // start of 4 with length 10 would end at 14 in a sequence of 10. Where x is absent from the last
  // 2 of 10 columns, only those 2 are alike, hence 20%. The packed lengths 2147483647 and 5 add up
  // to 2147483652, more than 32 signed bits hold, so the sum needs a wider type.
  const Row rows[] = {
      {dense("ab", "0 , 0", "10"), ""},
      // On the minus strand the segments run from high to low positions.
      {dense("ar", "0 , 5 , 5 , 0", "5 , 5", "plus , minus , plus , minus"), ""},
      {dense("ar", "0 , 0 , 5 , 5", "5 , 5", "plus , minus , plus , minus"),
       "3 DensegLenStart: Start/Length: There is a problem with sequence lcl|r, in segment 2 (near "
       "sequence position 5), context a: the segment is too long or short or the next segment has "
       "an incorrect start position\n"
       "2 PercentIdentity: PercentIdentity: This alignment has a percent identity of 0%\n"},
      // A gap is passed over.
      {dense("ab", "0 , 0 , 3 , -1 , 5 , 3", "3 , 2 , 2"), ""},
      {dense("ab", "0 , 0 , 4 , 5", "4 , 4"),
       "3 DensegLenStart: Start/Length: There is a problem with sequence lcl|b, in segment 1 (near "
       "sequence position 0), context a: the segment is too long or short or the next segment has "
       "an incorrect start position\n"},
      {dense("ab", "0 , 4", "10"),
       "3 SumLenStart: Start: In sequence lcl|b, segment 1 (near sequence position 4) context a, "
       "the alignment claims to contain residue coordinates that are past the end of the sequence. "
       " Either the sequence is too short, or there are extra characters or formatting errors in "
       "the alignment\n"},
      {dense("ab", "0 , 0 , 4 , 4", "4 , 4", "plus , plus , plus , minus"),
       "3 StrandRev: Strand: The strand labels for SeqId lcl|b are inconsistent across the "
       "alignment; the first inconsistent region is the 2(th) region, near sequence position 4, "
       "context a\n"},
      {dense("ab", "0 , 0 , -1 , -1 , 4 , 4", "4 , 2 , 4"),
       "3 SegmentGap: Segs: Segment 2 (near alignment position 4) in the context of a contains "
       "only gaps.  Each segment must contain at least one actual sequence -- look for columns "
       "with all gaps and delete them.\n"},
      {dense("a", "0", "10"),
       "3 AlignDimOne: Dim: This seqalign apparently has only one sequence.  Each alignment must "
       "have at least two sequences.  context a\n"},
      {dense("ax", "0 , 0", "10"),
       "2 PercentIdentity: PercentIdentity: This alignment has a percent identity of 0%\n"},
      {dense("aqb", "0 , 0 , 0", "10"),
       "3 SeqIdProblem: SeqId: The sequence corresponding to SeqId lcl|q could not be found\n"
       "2 FastaLike: Fasta: This may be a fasta-like alignment for SeqId: lcl|a in the context of "
       "a\n"},
      // A sequence without a row counts, too.
      {R"({ type partial , segs denseg { dim 3 , numseg 1 , ids { local str "a" , local str "b" , local str "a" , local str "x" } , starts { 0 , 0 , 0 } , lens { 10 } } })",
       "3 AlignDimSeqIdNotMatch: SeqId: The Seqalign has more or fewer ids than the number of rows "
       "in the alignment (context a).  Look for possible formatting errors in the ids.\n"
       "2 FastaLike: Fasta: This may be a fasta-like alignment for SeqId: lcl|a in the context of "
       "a\n"},
      {dense("abx", "0 , 0 , 0 , 8 , 8 , -1", "8 , 2"),
       "2 FastaLike: Fasta: This may be a fasta-like alignment for SeqId: lcl|a in the context of "
       "a\n"
       "2 PercentIdentity: PercentIdentity: This alignment has a percent identity of 20%\n"},
      {R"({ type diags , segs dendiag { { dim 2 , ids { local str "a" , local str "b" } , starts { 0 , 4 } , len 8 } } })",
       "3 SumLenStart: Start: In sequence lcl|b, segment 0 (near sequence position -1) context a, "
       "the alignment claims to contain residue coordinates that are past the end of the sequence. "
       " Either the sequence is too short, or there are extra characters or formatting errors in "
       "the alignment\n"},
      {R"({ type diags , segs std { { dim 2 , loc { int { from 0 , to 4 , strand plus , id local str "a" } , int { from 0 , to 4 , strand plus , id local str "b" } } } , { dim 2 , loc { int { from 5 , to 9 , strand plus , id local str "a" } , int { from 5 , to 9 , strand minus , id local str "b" } } } } })",
       "3 StrandRev: Strand: The strand labels for SeqId lcl|b are inconsistent across the "
       "alignment; the first inconsistent region is the 2(th) region, near sequence position 5, "
       "context a\n"},
      {R"({ type diags , segs std { { dim 2 , loc { int { from 0 , to 10 , id local str "a" } , int { from 0 , to 4 , id local str "b" } } } } })",
       "3 EndMorethanBiolen: Length: In sequence lcl|a, segment 1 (near sequence position 0) "
       "context a, the alignment claims to contain residue coordinates that are past the end of "
       "the sequence.  Either the sequence is too short, or there are extra characters or "
       "formatting errors in the alignment\n"
       "3 LenMorethanBiolen: Length: In sequence lcl|a, segment 1 (near sequence position 0) "
       "context a, the alignment claims to contain residue coordinates that are past the end of "
       "the sequence.  Either the sequence is too short, or there are extra characters or "
       "formatting errors in the alignment\n"},
      // Sequence by sequence.
      {R"({ type diags , segs std { { dim 2 , loc { int { from 0 , to 2 , strand plus , id local str "a" } , int { from 0 , to 2 , strand plus , id local str "b" } } } , { dim 2 , loc { int { from 3 , to 5 , strand minus , id local str "a" } , int { from 3 , to 5 , strand minus , id local str "b" } } } , { dim 2 , loc { int { from 6 , to 8 , strand minus , id local str "a" } , int { from 6 , to 8 , strand plus , id local str "b" } } } } })",
       "3 StrandRev: Strand: The strand labels for SeqId lcl|a are inconsistent across the "
       "alignment; the first inconsistent region is the 2(th) region, near sequence position 3, "
       "context a\n"
       "3 StrandRev: Strand: The strand labels for SeqId lcl|a are inconsistent across the "
       "alignment; the first inconsistent region is the 3(th) region, near sequence position 6, "
       "context a\n"
       "3 StrandRev: Strand: The strand labels for SeqId lcl|b are inconsistent across the "
       "alignment; the first inconsistent region is the 2(th) region, near sequence position 3, "
       "context a\n"},
      {R"({ type diags , segs std { { dim 2 , loc { null NULL , empty local str "b" } } } })",
       "3 SegsDimSeqIdNotMatch: SeqId: In segment 1, there are more or fewer rows than there are "
       "seqids (context b).  Look for possible formatting errors in the ids.\n"
       "3 SegmentGap: Segs: Segment 1 (near alignment position -1) in the context of b contains "
       "only gaps.  Each segment must contain at least one actual sequence -- look for columns "
       "with all gaps and delete them.\n"},
      {packed("0 , 0", "'FF'H", "5 , 5"), ""},
      {packed("0 , 4", "'F0'H", "5 , 5"),
       "3 SumLenStart: Start: In sequence lcl|b, segment 2 (near sequence position 10) context a, "
       "the alignment claims to contain residue coordinates that are past the end of the sequence. "
       " Either the sequence is too short, or there are extra characters or formatting errors in "
       "the alignment\n"},
      {packed("-1 , 10", "'D0'H", "5 , 5"),
       "3 StartLessthanZero: Start: Start point is less than zero in segment 0 (near sequence "
       "position -1) for sequence ID: lcl|a in the context of a\n3 StartMorethanBiolen: Start: In "
       "sequence lcl|b, segment 0 (near sequence position -1) context a, the alignment claims to "
       "contain residue coordinates that are past the end of the sequence.  Either the sequence is "
       "too short, or there are extra characters or formatting errors in the alignment\n3 "
       "SumLenStart: Start: In sequence lcl|b, segment 2 (near sequence position 10) context a, "
       "the alignment claims to contain residue coordinates that are past the end of the sequence. "
       " Either the sequence is too short, or there are extra characters or formatting errors in "
       "the alignment\n3 SumLenStart: Start: In sequence lcl|b, segment 2 (near sequence position "
       "10) context a, the alignment claims to contain residue coordinates that are past the end "
       "of the sequence.  Either the sequence is too short, or there are extra characters or "
       "formatting errors in the alignment\n"},
      {packed("0 , 1", "'70'H", "2147483647 , 5"),
       "3 SumLenStart: Start: In sequence lcl|b, segment 2 (near sequence position 2147483652) "
       "context a, the alignment claims to contain residue coordinates that are past the end of "
       "the sequence.  Either the sequence is too short, or there are extra characters or "
       "formatting errors in the alignment\n3 SumLenStart: Start: In sequence lcl|b, segment 2 "
       "(near sequence position 2147483652) context a, the alignment claims to contain residue "
       "coordinates that are past the end of the sequence.  Either the sequence is too short, or "
       "there are extra characters or formatting errors in the alignment\n"},
      {packed("0 , 0", "'C0'H", "5 , 5"),
       "3 SegmentGap: Segs: Segment 2 (near alignment position 5) in the context of a contains "
       "only gaps.  Each segment must contain at least one actual sequence -- look for columns "
       "with all gaps and delete them.\n"},
      {R"({ type diags , segs dendiag { { dim 1 , ids { local str "a" } , starts { 0 } , len 2 } , { dim 3 , ids { local str "a" , local str "b" } , starts { 0 , 0 , 0 } , len 2 } } })",
       "3 SegsDimOne: Segs: Segment 1 apparently has only one sequence.  Each portion of the "
       "alignment must have at least two sequences.  context a\n3 SegsDimSeqIdNotMatch: SeqId: In "
       "segment 2, there are more or fewer rows than there are seqids (context a).  Look for "
       "possible formatting errors in the ids.\n"},
      {R"({ type diags , segs dendiag { { dim 2 , ids { local str "a" , local str "b" } , starts { -1 , 10 } , len -2 } } })",
       "3 StartLessthanZero: Start: Start point is less than zero in segment 0 (near sequence "
       "position -1) for sequence ID: lcl|a in the context of a\n3 LenLessthanZero: Length: "
       "Segment length is less than zero in segment 0 (near sequence position -1) for sequence ID: "
       "lcl|a in the context of a.  Look for extra characters in this segment or flanking "
       "segments\n3 StartMorethanBiolen: Start: In sequence lcl|b, segment 0 (near sequence "
       "position -1) context a, the alignment claims to contain residue coordinates that are past "
       "the end of the sequence.  Either the sequence is too short, or there are extra characters "
       "or formatting errors in the alignment\n3 LenLessthanZero: Length: Segment length is less "
       "than zero in segment 0 (near sequence position -1) for sequence ID: lcl|b in the context "
       "of a.  Look for extra characters in this segment or flanking segments\n"},
      {R"({ type diags , segs spliced { product-type protein , exons { } } })",
       "2 Segtype: Segs: This alignment has a undefined or unsupported Seqalign segtype 6\n"},
      {R"({ type global , segs std { { dim 2 , loc { int { from 0 , to 4 , id local str "a" } , int { from 0 , to 4 , id local str "b" } } } } })",
       "3 UnexpectedAlignmentType: UnexpectedAlignmentType: This is not a DenseSeg alignment.\n"},
  };
  for (const Row& row : rows) {
    const OwnedEntry entry = entry_with(row.alignment);
    // Stops at a text that could not be read, before alignments_of() would follow a null pointer.
    ASSERT_TRUE(entry) << row.alignment;
    std::string lines;
    for (const AlignFault& fault :
         ValidateSeqAlignFunc(alignments_of(entry), {.check_bioseqs = true})) {
      // The kind is written as its name, so the expectations do not depend on the numbers of the
      // enumeration for a reader to understand them.
      lines += std::to_string(fault.severity) + " " + GetValidErrorName(6, int(fault.kind)) + ": " +
               fault.text + "\n";
    }
    // The whole text is compared, so a further fault, a missing one or another order fails as
    // well.
    EXPECT_EQ(lines, row.expected) << row.alignment;
  }
}

TEST(Alignments, OfThirdPartiesNeedNotBeAlike) {
  // a and x have no column in common, which gives exactly one fault as long as nothing marks the
  // entry as an assembly by a third party.
  std::string record = entry_text(dense("ax", "0 , 0", "10"));
  // The entry is a temporary that lives to the end of the full expression, long enough for the
  // check to follow the pointer into it.
  EXPECT_EQ(ValidateSeqAlignFunc(alignments_of(read_entry(record)), {}).size(), 1u);
  // What the set says holds for its sequences.
  record.insert(record.find("seq-set"),
                R"(descr { user { type str "TpaAssembly" , data { } } } , )");
  // The same alignment passes now, although the descriptor was put before the sequences of the set
  // and not into a or x themselves.
  EXPECT_TRUE(ValidateSeqAlignFunc(alignments_of(read_entry(record)), {}).empty());
}

TEST(Alignments, LeaveTheChainWhenTheyAreFaulty) {
  // The faulty ones stand at the head, inside a nested alignment and at the tail, since each of
  // these places is taken out of a chain in a different way. The two good ones are to remain.
  const std::string good = dense("ab", "0 , 0", "10"), bad = dense("a", "0", "10");
  const OwnedEntry entry = entry_with(bad + " , " + good + " , { type disc , segs disc { " + bad +
                                      " } } , " + good + " , " + bad);
  // Has to be a reference: the first alignment is deleted, and a copy of the pointer would still
  // lead to it.
  SeqAlign*& chain = alignments_of(entry);
  // Made before the check, so that it is there to collect the messages that the check posts.
  const CollectedPosts posts;
  // The answer is false although the faulty alignments have been removed: it tells what was found
  // and not what is left.
  EXPECT_FALSE(
      ValidateSeqAlignInSeqEntry(entry.get(), {}, {.post = true, .delete_failed = true}, false));
  EXPECT_NE(CollectedPosts::lines().find("apparently has only one sequence"), std::string::npos);
  // Exactly two remain, so the nested alignment has gone together with the only one that it held.
  ASSERT_TRUE(chain && chain->next);
  EXPECT_EQ(chain->next->next, nullptr);
  // A second check of the same chain confirms that the remaining alignments pass. An empty chain,
  // by contrast, does not count as valid.
  EXPECT_TRUE(ValidateSeqAlign(&chain, {}, {}));
  SeqAlign* none = nullptr;
  EXPECT_FALSE(ValidateSeqAlign(&none, {}, {}));
}

TEST(Alignments, OfEachEntryOfASubmissionAreChecked) {
  // Ownership leaves the two handles here and goes to the submission below. The plain pointers
  // stay usable for as long as that lives.
  SeqEntry* good = entry_with(dense("ab", "0 , 0", "10")).release();
  SeqEntry* bad = entry_with(dense("a", "0", "10")).release();
  const OwnedSubmission submission = submission_of({good, bad});
  // Each entry is checked by itself, so the faulty neighbour in the same submission does not
  // change the answer for the good one.
  EXPECT_TRUE(ValidateSeqAlignInSeqEntry(good, {}, {}, false));
  EXPECT_FALSE(ValidateSeqAlignInSeqEntry(bad, {}, {}, false));
}

TEST(Alignments, AreAsAlikeAsTheirColumns) {
  // The first pair counts a column as alike or not; the weighted pair gives it the share of its
  // most frequent letter. In each pair the second value also counts the columns with a gap. -1
  // means that no identity can be worked out.
  struct Row {
    std::string alignment;
    int identity, with_gaps, weighted, weighted_with_gaps;
  };
  // In the third row ACGT stands against CGTA: no column is alike, but each letter is half of its
  // column, hence 0 and 50. In the fourth, 8 columns are alike and 2 have a gap in b. Without the
  // gaps this is 100, with them 8 of 10, or 80, and weighted (8 + 2 * 0.5) / 10, or 90. In the
  // fifth the gaps lie at the ends, where they do not count even when gaps are asked for. q is not
  // in the entry.
  const Row rows[] = {
      {dense("ab", "0 , 0", "10"), 100, 100, 100, 100},
      {dense("ar", "0 , 0", "10", "plus , minus"), 100, 100, 100, 100},
      {dense("ab", "0 , 1", "4"), 0, 0, 50, 50},
      // A gap within b, then gaps at the ends of both.
      {dense("ab", "0 , 0 , 2 , -1 , 4 , 4", "2 , 2 , 6"), 100, 80, 100, 90},
      {dense("ab", "0 , -1 , 4 , 4 , -1 , 8", "4 , 4 , 2"), 100, 100, 100, 100},
      {dense("aq", "0 , 0", "4"), -1, -1, -1, -1},
      // More columns than letters.
      {dense("ab", "0 , 0", "2147483647"), -1, -1, -1, -1},
  };
  for (const Row& row : rows) {
    const OwnedEntry entry = entry_with(row.alignment);
    const SeqAlign* align = alignments_of(entry);
    // The second argument decides whether gaps count: false here, true in the next call.
    EXPECT_EQ(AlignmentPercentIdentity(align, false, true), row.identity) << row.alignment;
    EXPECT_EQ(AlignmentPercentIdentity(align, true, true), row.with_gaps) << row.alignment;
    if (row.identity < 0) continue;  // says so to the user
    EXPECT_EQ(WeightedAlignmentPercentIdentity(align, false), row.weighted) << row.alignment;
    EXPECT_EQ(WeightedAlignmentPercentIdentity(align, true), row.weighted_with_gaps);
  }
  // Three segments of 4, 2 and 4 columns make columns 0 to 9, with b missing from 4 and 5.
  const OwnedEntry entry = entry_with(dense("abx", "0 , 0 , 0 , 4 , -1 , 4 , 6 , 6 , 6", "4,2,4"));
  // Columns 3 to 11, both included, make nine shares, so shares[i] belongs to column i + 3. Column
  // 3 has T, T and G, hence two thirds. The range may go past the end of the alignment, and the
  // result still has a value for each column asked for.
  const std::vector<double> shares =
      GetAlignmentColumnPercentIdentities(alignments_of(entry), 3, 11, true);
  ASSERT_EQ(shares.size(), 9u);
  EXPECT_DOUBLE_EQ(shares[0], 2.0 / 3);
  EXPECT_DOUBLE_EQ(shares[1], 1.0 / 3);  // A, a gap, C
  EXPECT_EQ(shares[8], 0);               // behind the last column
  // A column is the same, wherever one begins to look.
  EXPECT_EQ(GetAlignmentColumnPercentIdentities(alignments_of(entry), 4, 4, true)[0], shares[1]);
}

}  // namespace
}  // namespace quorl
