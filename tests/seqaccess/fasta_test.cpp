/*
 * Reads FASTA text into records and writes records back as FASTA, mostly checking one direction by
 * means of the other. The small helpers at the top turn a string into an open file, a record into
 * text, and one input into everything that the reader reports about it. The reader is fed from
 * files and from strings, since both have to give the same results, and the cases go from single
 * characters and names to whole streams of records. The tests at the end build or parse records
 * and look at the writer alone.
 */
#include <gtest/gtest.h>

#include <cstring>

#include "objects/descriptor.h"
#include "objmgr/entries.h"
#include "runtime/asn/stream.h"
#include "runtime/errors/error_post.h"
#include "runtime/errors/error_record.h"
#include "runtime/files/printed.h"
#include "seqaccess/fasta/fasta_reader.h"
#include "seqaccess/fasta/fasta_writer.h"
#include "seqaccess/locations/location_text.h"
#include "seqaccess/records/bioseq_access.h"
#include "tests/collected_posts.h"
#include "tests/seqaccess/random_records.h"

namespace quorl {
namespace {

// Gives a temporary file that holds the text, rewound so that reading starts at its first byte.
// The caller has to close it, and it vanishes then.
std::FILE* open_text(std::string_view text) {
  std::FILE* file = tmpfile();
  fwrite(text.data(), 1, text.size(), file);
  rewind(file);
  return file;
}

// Checks that the reader chose the expected kind of molecule before it writes the record. A
// mismatch fails the test but doesn't stop it, so the text is still compared.
std::string written(SeqEntry* entry, bool nucleotide, int32_t line_length = 80) {
  EXPECT_EQ(is_nucleotide(record_of<Bioseq>(entry)->mol), nucleotide);
  return printed(
      [&](std::FILE* file) { BioseqRawToFastaExtra(record_of<Bioseq>(entry), file, line_length); });
}

struct ReadBack {
  std::string fasta, removed;
  OwnedLocation mask;
};

// Reads the first record of the text and gathers what came of it; fasta is empty if there was no
// record. The text is copied because a string_view needn't end in a zero, which the reader of
// strings relies on. The list of removed characters is copied into the result before it is freed,
// and the mask passes into the ownership of the result.
ReadBack read_one(std::string_view text, bool nucleotide, bool from_file) {
  std::FILE* file = from_file ? open_text(text) : nullptr;
  const std::string copy(text);
  FastaInput input{.file = file, .text = from_file ? nullptr : copy.c_str()};
  char* removed = nullptr;
  SeqLoc* mask = nullptr;
  const OwnedEntry entry(FastaToSeqEntryInternalExEx(input, {.nucleotide = nucleotide},
                                                     {.removed = &removed, .lower_case = &mask}));
  if (file) fclose(file);
  ReadBack result{entry ? written(entry.get(), nucleotide) : "", removed ? removed : "",
                  OwnedLocation(mask)};
  Qel_MemFree(removed);
  return result;
}

TEST(FastaReader, TurnsCharactersIntoResidues) {
  struct Case {
    const char *text, *fasta, *removed;
    bool nucleotide;
  };
  // Case, u for T and x for N are settled without a report, and so are spaces, while J and "-" are
  // counted as removed. A ";" hides the rest of its line. One last stop is dropped from a protein,
  // two are kept, and three become two; a stop in the middle stays. Line ends may be "\r\n" or
  // "\n\r", and a byte order mark before the ">" is skipped.
  const Case cases[] = {
      {">s first one\nACGT\nacgu nnx\n", ">lcl|s first one\nACGTACGTNNN\n", "", true},
      {">s t\nACGTJ-\n", ">lcl|s t\nACGT\n", "2 illegal characters were removed:\n1 J, 1 -", true},
      {">s t\nACGT;comment\nGG\n", ">lcl|s t\nACGTGG\n", "", true},
      {">s t\nMKV*\n", ">lcl|s t\nMKV\n", "", false},
      {">s t\nMK*V\n", ">lcl|s t\nMK*V\n", "", false},
      {">s t\nMKV**\n", ">lcl|s t\nMKV**\n", "", false},
      {">s t\nMKV***\n", ">lcl|s t\nMKV**\n", "", false},
      {">s t\r\nMKV\r\nLL\r\n", ">lcl|s t\nMKVLL\n", "", false},
      {">s t\n\rMKV\n\rLL\n\r", ">lcl|s t\nMKVLL\n", "", false},
      {">\"my id\" t\nMK\n", ">lcl|my id t\nMK\n", "", false},
      {">kx|12345 t\nMK\n", ">kx|12345 t\nMK\n", "", false},
      {"\xEF\xBB\xBF>s t\nMK\n", ">lcl|s t\nMK\n", "", false},
  };
  for (const Case& c : cases) {
    for (bool from_file : {true, false}) {
      const ReadBack read = read_one(c.text, c.nucleotide, from_file);
      EXPECT_EQ(read.fasta, c.fasta) << c.text;
      EXPECT_EQ(read.removed, c.removed) << c.text;
    }
  }
}

TEST(FastaReader, NotesLowerCaseAcrossLinesOfAFile) {
  // The residues are numbered A0 C1 g2 t3 g4 t5 A6 C7 N8 a9. The run from 2 to 5 crosses a line
  // end and must still be one interval, and the run at 9 has to be closed by the end of the input,
  // as no line end follows it.
  const ReadBack file = read_one(">s\nACgt\ngtAC\nNa", true, true);
  const auto* first = record_of<SeqLoc>(file.mask.get());
  EXPECT_EQ(record_of<SeqInt>(first)->from, 2);
  EXPECT_EQ(record_of<SeqInt>(first)->to, 5);
  EXPECT_EQ(record_of<SeqInt>(first->next)->from, 9);
  EXPECT_EQ(first->next->next, nullptr);
  // Without lower case there is no mask at all, rather than an empty one.
  EXPECT_EQ(read_one(">s\nACGT\n", true, true).mask, nullptr);

  const ReadBack stop = read_one(">s\nM*v\n", false, true);  // the stop came before the run
  EXPECT_EQ(record_of<SeqInt>(record_of<SeqLoc>(stop.mask.get()))->from, 2);
}

TEST(FastaReader, TakesABareNameAsALocalIdentifier) {
  // "12" and "012" are the same number but not the same name. The check of the text makes sure
  // that the leading zero isn't lost.
  for (const std::string name : {"s", "12", "012"}) {
    std::FILE* file = open_text(">" + name + " t\nMK\n");
    const OwnedEntry entry(FastaToSeqEntry(file, false));
    fclose(file);
    EXPECT_TRUE(SeqIdMatch(sequence_of(entry)->id, OwnedId(MakeSeqID(name.c_str())).get()));
    EXPECT_EQ(seqid_text(sequence_of(entry)->id, SEQID_TEXT_FASTA_SHORT), "lcl|" + name);
  }
}

// Line ends and lengths of the input don't matter, and neither does where it comes from.
TEST(FastaReader, GivesBackWhatTheWriterWrote) {
  // The fixed seed gives the same records on each run, so a failure can be repeated.
  RandomRecords random(1);
  for (bool nucleotide : {true, false}) {
    // Each plain base stands in the alphabet six times and each ambiguity code once, which makes
    // the codes rare among the bases, as "ACGT" alone would leave them untested.
    const std::string_view alphabet =
        nucleotide ? "ACGTACGTACGTACGTACGTACGTNRYKMSWBVDH" : "ACDEFGHIKLMNPQRSTVWYBZXUOJ*";
    const char* names[] = {"lcl|a", "gnl|DB|b", "vq|X00001.1|HSX", "kx|12|emb|X1.2|", "pdb|1ABC|A"};
    std::vector<std::pair<std::string, std::string>> records;
    std::string expected;
    // Every tenth record may be much longer than the others, and every seventh gets no "A" at its
    // end, so it may be empty or end in a stop.
    for (int i = 0; i < 40; ++i) {
      const std::string definition = std::string(names[i % 5]) + " record " + std::to_string(i);
      // A last stop is the one thing that is not kept.
      const std::string residues =
          random.bases(random.below(i % 10 == 0 ? 30000 : 300), alphabet) + (i % 7 ? "A" : "");
      // If nothing but stops is there, find_last_not_of() gives npos, and adding 1 wraps it to 0,
      // so that kept is empty. The input below is built from kept too, and therefore has no stops
      // at the end of a record.
      const std::string kept = residues.substr(0, residues.find_last_not_of('*') + 1);
      records.emplace_back(definition, kept);
      expected += ">" + definition + "\n";
      for (size_t at = 0; at < kept.size(); at += 80) expected += kept.substr(at, 80) + "\n";
    }
    for (const char* line_end : {"\n", "\r\n"}) {
      // One residue to a line, lines of another length than the 80 that are written, and each
      // sequence on a single line.
      for (size_t width : {size_t(1), size_t(60), size_t(100000)}) {
        std::string text;
        for (const auto& [definition, residues] : records) {
          text += ">" + definition + line_end;
          for (size_t at = 0; at < residues.size(); at += width) {
            text += residues.substr(at, width) + line_end;
          }
        }
        std::string from_file, from_text;
        std::FILE* file = open_text(text);
        while (const OwnedEntry entry{FastaToSeqEntry(file, nucleotide)}) {
          from_file += written(entry.get(), nucleotide);
        }
        fclose(file);
        // Each call moves next on to the following record and sets it to null after the last one,
        // which ends the loop.
        for (const char* next = text.c_str(); next;) {
          const OwnedEntry entry(FastaToSeqBuff(next, &next, nucleotide));
          from_text += written(entry.get(), nucleotide);
        }
        EXPECT_EQ(from_file, expected);
        EXPECT_EQ(from_text, expected);
      }
    }
  }
}

TEST(FastaReader, TellsWhatItCannotUse) {
  struct Case {
    const char* text;
    const char* message;  // posted, or ""
    const char* removed;
    int32_t length;  // -1 for no record
  };
  // Text with no definition line that starts like JSON or compressed data gives no record, while
  // ">s" alone gives an empty one. A name that can't be parsed is replaced by a numbered one that
  // ends in the "f" passed below. The byte 0xFF is dropped without being listed, which leaves the
  // 4 bases around it.
  const Case cases[] = {
      {"", "", "", -1},
      {"\n\n# nothing\n", "", "", -1},
      {"{ \"name\": 1 }", "", "", -1},
      {"\x1F\x8B\x08 compressed", "", "", -1},
      {">s\n", "", "", 0},
      {">s\nEFIJLOPQZ-?\n", "",
       "11 illegal characters were removed:\n"
       "1 E, 1 F, 1 I, 1 J, 1 L, 1 O, 1 P, 1 Q, 1 Z, 1 -, 1 ?",
       0},
      {">xyz|1 t\nACGT\n",
       "SeqIdParse Failure at xyz|1\n"
       "\"xyz|1\" is not a known kind of identifier: the sequence is named lcl|1_f. To keep "
       "such names replace the \"|\"\n",
       "", 4},
      {">vq| t\nAC\xFFGT\n",
       "SeqIdParse Failure at vq|\n"
       "\"vq|\" is not a known kind of identifier: the sequence is named lcl|1_f. To keep "
       "such names replace the \"|\"\n",
       "", 4},
      {"> \nACGT\n", "", "", 4},
  };
  for (const Case& c : cases) {
    // Has to exist before the reader runs to catch its messages. A new one for each case keeps the
    // messages of the cases apart.
    const CollectedPosts posts;
    std::FILE* file = open_text(c.text);
    char* removed = nullptr;
    const OwnedEntry entry(FastaToSeqEntryForDb(file, true, &removed, true, "f", nullptr, nullptr));
    fclose(file);
    EXPECT_EQ(entry ? sequence_of(entry)->length : -1, c.length) << c.text;
    EXPECT_STREQ(removed ? removed : "", c.removed) << c.text;
    EXPECT_EQ(posts.lines(), c.message) << c.text;
    Qel_MemFree(removed);
  }
}

TEST(FastaReader, FindsRecordsAndTellsWhatEndedThem) {
  // In the first record "#>no" is a comment that ends at the "\r", so MK and LV make 4 residues.
  // The second has none. In the third, ";>" hides the rest of a line and the ">" before the last A
  // doesn't start a record, as it isn't first on its line: 1 + 5000 + 1 = 5002. The title and the
  // line of residues are long, to go beyond buffers of a modest size.
  std::FILE* file =
      open_text("# a comment\n\n>a one\nMK\n#>no\rLV\n>b\n>c " + std::string(9999, 't') +
                "\nM;>\n" + std::string(5000, 'A') + ">A\n[");
  FastaInput input{.file = file};
  char ended_by;
  int32_t lengths[] = {4, 0, 5002};
  for (int32_t length : lengths) {
    const OwnedEntry entry(FastaToSeqEntryInternal(input, false, nullptr, true, &ended_by));
    ASSERT_NE(entry, nullptr);
    EXPECT_EQ(sequence_of(entry)->length, length);
    const char* title = SeqEntryGetTitle(entry.get());
    if (length == 5002) {
      EXPECT_EQ(strlen(title), 9999u);
    }
  }
  EXPECT_EQ(ended_by, '[');
  // The "[" that ended the last record is still reported by a further call, which finds no record.
  EXPECT_EQ(FastaToSeqEntryInternal(input, false, nullptr, true, &ended_by), nullptr);
  EXPECT_EQ(ended_by, '[');
  fclose(file);
}

TEST(FastaReader, ReadsResiduesWithoutARecord) {
  const OwnedId id = parse_id("lcl|own");
  // There is no definition line, so the reading starts with residues and stops before ">next". The
  // "-" takes no place, which leaves acGTN with the lower case at 0 and 1, printed as 1-2 because
  // the text counts from 1.
  const std::string text = "acG\nT-N\n>next\nA\n";
  std::FILE* file = open_text(text);
  for (FastaInput input : {FastaInput{.file = file}, FastaInput{.text = text.c_str()}}) {
    int32_t length = 0;
    ByteStore* residues = nullptr;
    char ended_by = 0, *removed = nullptr;
    SeqLoc* lower_case = nullptr;
    EXPECT_TRUE(FastaReadSequenceInternalEx(
        input, true, &length, &residues,
        {.removed = &removed, .lower_case = &lower_case, .ended_by = &ended_by}, id.get()));
    EXPECT_EQ(length, 5);
    // Two residues share a byte, with A = 1, C = 2, G = 4, T = 8 and N = 15 for any of them. The
    // fifth residue fills only the upper half of the last byte.
    EXPECT_EQ(residues->content, decltype(residues->content)({0x12, 0x48, 0xF0}));
    EXPECT_EQ(ended_by, '>');
    EXPECT_STREQ(removed, "1 illegal character was removed:\n1 -");
    const Owned<char> text_of_location(SeqLocPrint(lower_case));
    EXPECT_STREQ(text_of_location.get(), "(lcl|own:b1-2)");
    // The ">" that stopped the first reading must not be lost: the same input goes on with the
    // record "next" and its single base.
    const OwnedEntry next(FastaToSeqEntryInternalExEx(input, {.nucleotide = true}));
    EXPECT_EQ(sequence_of(next)->length, 1);
    Qel_BSFree(residues);
    Qel_MemFree(removed);
    SeqLocFree(lower_case);
  }
  fclose(file);
}

TEST(FastaReader, MakesGapsWithoutResidues) {
  // A "?" in place of a name makes a sequence without residues. Its length follows, either after
  // "unk" or after a space, and is -1 if none is given.
  const std::pair<const char*, int32_t> cases[] = {
      {">?unk100\n", 100}, {">? 250\n", 250}, {">?\n", -1}};
  for (auto [text, length] : cases) {
    const char* next;
    const OwnedEntry entry(FastaToSeqBuff(text, &next, true));
    EXPECT_EQ(sequence_of(entry)->repr, REPR_VIRTUAL);
    EXPECT_EQ(sequence_of(entry)->length, length);
  }
}

TEST(FastaWriter, CutsLinesAndRanges) {
  const OwnedEntry entry = make_sequence("lcl|w", std::string(150, 'A'));
  // The full stop at the end of the title is left out of the definition line.
  SeqDescrAddPointer(&sequence_of(entry)->descr, DESCR_TITLE, Qel_StringSave("Clone X."));
  EXPECT_EQ(written(entry.get(), true, 70), ">lcl|w Clone X\n" + std::string(70, 'A') + "\n" +
                                                std::string(70, 'A') + "\n" + std::string(10, 'A') +
                                                "\n");
  EXPECT_EQ(written(entry.get(), true, 0), ">lcl|w Clone X\n" + std::string(150, 'A') + "\n");
  // A line length beyond that of the sequence gives a single line, just as 0 does.
  EXPECT_EQ(written(entry.get(), true, 65536), ">lcl|w Clone X\n" + std::string(150, 'A') + "\n");
  // The places 10 to 19 count from 0 and appear in the name as 11-20. Only the start of the text
  // is compared, so the second case gives no more than its definition line.
  for (const auto& [last, text] :
       {std::pair(19, ">lcl|w:11-20 Clone X\nAAAAAAAAAA\n"), {149, ">lcl|w:11-150 Clone X\n"}}) {
    const OwnedLocation part(interval("lcl|w", 10, last));
    EXPECT_TRUE(printed([&](std::FILE* file) {
                  BioseqRawToFastaExtraEx(sequence_of(entry), file, 80, part.get());
                }).starts_with(text));
  }
  EXPECT_EQ(
      printed([&](std::FILE* file) { SeqEntrysToDefline(entry.get(), file, true, FASTA_WHOLE); }),
      ">lcl|w Clone X\n");
}

TEST(FastaWriter, ShowsGapsAsAsked) {
  // The same gap of 5 is written as five Ns by one function and as a single dash by the other.
  const char* next;
  const OwnedEntry gap(FastaToSeqBuff(">? 5\n", &next, true));
  EXPECT_EQ(printed([&](std::FILE* file) { SeqEntryToFasta(gap.get(), file, true); }),
            ">lcl|gap No definition line found\nNNNNN\n");
  EXPECT_EQ(printed([&](std::FILE* file) { SeqEntrysToFasta(gap.get(), file, true, FASTA_WHOLE); }),
            ">lcl|gap No definition line found\n-\n");
}

TEST(FastaWriter, NamesTheNucleotideOfAProtein) {
  // A set with one nucleotide and one protein, as text. Both sets name their protein "p", so only
  // the nucleotide can tell the two apart.
  const auto gene_and_protein = [](const std::string& id, const std::string& descriptor) {
    return "set { class nuc-prot , seq-set { seq { id { " + id + " } , descr { " + descriptor +
           " } , inst { repr raw , mol dna , length 4 , seq-data iupacna \"ACGT\" } } , seq { id { "
           "local str \"p\" } , descr { title \"kinase\" } , inst { repr raw , mol aa , length 2 , "
           "seq-data zorveaa \"MK\" } } } }";
  };
  const std::string text =
      "Seq-entry ::= set { seq-set { " +
      gene_and_protein("harnix { accession \"H00001\" }",
                       "source { org { taxname \"Zea mays\" } }") +
      " ,\n" + gene_and_protein("local str \"n\"", "comment \"another organism's\"") + " } }";
  AsnIoMem* memory = AsnIoMemOpen("r", text.data(), text.size());
  const OwnedEntry entry(SeqEntryAsnRead(memory->stream, nullptr));
  AsnIoMemClose(memory);
  ASSERT_NE(entry, nullptr);
  // A protein takes the accession and the organism from the nucleotide of its own set, so the
  // record that was just read is linked before it is written.
  SeqMgrLinkSeqEntry(entry.get(), 0, nullptr);
  const std::string written =
      printed([&](std::FILE* file) { EXPECT_TRUE(SeqEntryToFasta(entry.get(), file, false)); });
  // The second protein has a nucleotide with only a local name and no source. It must not borrow
  // either from the first set.
  EXPECT_EQ(written, ">lcl|p (H00001) kinase [Zea mays]\nMK\n>lcl|p kinase\nMK\n");
}

TEST(FastaWriter, ShowsOneDashForWhatHasNoResidues) {
  for (const uint8_t repr : {REPR_VIRTUAL, REPR_MAP}) {
    const OwnedEntry entry = make_sequence("lcl|x", "ACGT");
    // The residues stay in the record. The dash shows that the writer goes by repr and not by
    // whether there is data.
    sequence_of(entry)->repr = repr;
    EXPECT_EQ(
        printed([&](std::FILE* file) { SeqEntrysToFasta(entry.get(), file, true, FASTA_WHOLE); }),
        ">lcl|x No definition line found\n-\n");
  }
}

}  // namespace
}  // namespace quorl
