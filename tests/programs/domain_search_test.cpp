// Profile databases from records and from checkpoints, and the programs that search them.
#include <cmath>
#include <vector>

#include "align/alignment_access.h"
#include "legacy_engine/core/options.h"
#include "legacy_engine/front/engine.h"
#include "legacy_engine/front/profile_databases.h"
#include "legacy_engine/iterate/included_subjects.h"
#include "record_utils/domain_features.h"
#include "search_api/genetic_codes.h"
#include "seqaccess/fasta/fasta_reader.h"
#include "seqaccess/records/align_scores.h"
#include "tests/collected_posts.h"
#include "tests/programs/killed_builds.h"
#include "tests/programs/report_hits.h"
#include "tests/programs/run_program.h"
#include "tests/random_sequences.h"
#include "tests/search_core/exhaustive_score.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

using testing::blosum62;

// The factor by which the scores in the records are multiplied, and which the records state as
// their scalingFactor.
constexpr int kScale = 100;

// Tests share the domains of make_domains, where domains_[i] has the letters of the profile named
// "d" and i. Searches for them go through hits_of, which also demands a silent run.
class DomainSearches : public ProgramTest {
 protected:
  // A record whose scores are those of BLOSUM62 against the letters of the domain.
  static std::string scoremat(const std::string& name, const std::string& letters,
                              const std::string& gap_open = "11", int scale = kScale) {
    // The scores go position by position, with 28 for each letter of the domain, in agreement with
    // numRows 28 and byRow FALSE. A W against W scores 11, which becomes 1100 at scale 100. The
    // gap, U, O and J get -32768.
    std::string scores;
    for (const char letter : letters) {
      for (const char other : std::string_view("-ABCDEFGHIKLMNPQRSTVWXYZU*OJ")) {
        const bool is_known = std::string_view("-UOJ").find(other) == std::string_view::npos;
        scores += std::to_string(is_known ? scale * blosum62(letter, other) : -32768) + " ,\n";
      }
    }
    // Takes off the " ,\n" behind the last score. The letters must not be empty, or there would be
    // nothing to take it from.
    scores.resize(scores.size() - 3);
    const std::string length = std::to_string(letters.size());
    // Real numbers are written as mantissa, base and exponent: { 267, 10, -3 } is 0.267. Both
    // lengths come from the letters, so they agree with each other and with the number of scores.
    return "PssmWithParameters ::= { pssm { isProtein TRUE , numRows 28 , numColumns " + length +
           " , byRow FALSE , query seq { id { local str \"" + name +
           "\" } , descr { title \"a domain\" } , inst { repr raw , mol aa , length " + length +
           " , seq-data zorveaa \"" + letters + "\" } } , finalData { scores {\n" + scores +
           " } , lambda { 267, 10, -3 } , kappa { 41, 10, -3 } , h { 14, 10, -2 } , "
           "scalingFactor " +
           std::to_string(scale) +
           " } } , params { rpsdbparams { matrixName \"BLOSUM62\" , gapOpen " + gap_open +
           " , gapExtend 1 } } }\n";
  }

  // The domains d0, d1 and so on, and a database of their profiles.
  void make_domains(const std::vector<int>& lengths) {
    // Names go on from the domains that are already there, but the list, and so the database,
    // takes just those of this call.
    std::string list;
    for (const int length : lengths) {
      const std::string name = "d" + std::to_string(domains_.size());
      domains_.push_back(random_.protein(length));
      write(name + ".asnt", scoremat(name, domains_.back()));
      list += name + ".asnt\n";
    }
    write("list", list);
    const Outcome made = run("domdbmake -i list -n domains");
    ASSERT_EQ(made.status, 0) << made.err;
  }

  static std::vector<ReportedHit> hits_of(const std::string& command) {
    const Outcome outcome = run(command);
    // These are EXPECTs because an ASSERT can't leave a function that returns a value. The empty
    // error output makes a mere warning fail the test as well.
    EXPECT_EQ(outcome.status, 0) << command;
    EXPECT_EQ(outcome.err, "") << command;
    return read_hits(outcome.out);
  }

  testing::RandomSequences random_;
  std::vector<std::string> domains_;
};

TEST_F(DomainSearches, PlantedDomainsAreFoundAtTheirPlaces) {
  make_domains({120, 60, 300, 90, 150});
  const std::string first = random_.protein(200), last = random_.protein(77);
  // d4 has 150 letters and fills positions 201 to 350. After 77 more letters, d1 fills 428 to 487.
  const std::string both = first + domains_[4] + last + domains_[1];
  write("proteins.fa", ">both\n" + both + "\n>none\n" + random_.protein(500) + "\n>changed\n" +
                           last + random_.mutate(domains_[2], 40, 10) + "\n");
  const auto found = hits_of("qdomain -d domains -i proteins.fa -e 1e-4");
  ASSERT_EQ(found.size(), 3u);
  // `before` is the number of letters ahead of the domain. The distance between query and profile
  // positions must equal it exactly, as no gap is expected, while the ends may be off by 4.
  const auto expect_domain = [&](const ReportedHit& hit, size_t domain, size_t before) {
    EXPECT_EQ(hit.subject, "d" + std::to_string(domain));
    // The alignment may go on a little where the borders happen to fit.
    EXPECT_NEAR(hit.query_from - hit.subject_from, before, 0.1);
    EXPECT_NEAR(hit.query_from, before + 1, 4);
    EXPECT_NEAR(hit.query_to, before + domains_[domain].size(), 4);
    EXPECT_GE(hit.identities, int(domains_[domain].size()) - 4);
  };
  expect_domain(found[0], 4, 200);
  expect_domain(found[1], 1, 200 + 150 + 77);
  EXPECT_EQ(found[2].query, "changed");
  EXPECT_EQ(found[2].subject, "d2");
  // The relative of d2 starts behind 77 letters, at 78. Changes near its border may cut the
  // alignment short, hence the wider margin.
  EXPECT_NEAR(found[2].query_from, 78, 12);
  EXPECT_GT(found[2].subject_to, 250);

  // The range starts right behind d4, which leaves d1 as the first hit. Positions are still
  // counted from the start of the whole query.
  const auto behind_350 = hits_of("qdomain -d domains -i proteins.fa -e 1e-4 -L 351,0");
  ASSERT_FALSE(behind_350.empty());
  EXPECT_EQ(behind_350[0].subject, "d1");
  EXPECT_EQ(behind_350[0].query_from, found[1].query_from);
  for (const ReportedHit& hit : behind_350) EXPECT_GT(hit.query_from, 350);

  // 31 bases come first, so the coding part starts at base 32. As 31 leaves 1 when divided by 3,
  // that is frame +2.
  const std::string gene = random_.dna(31) + testing::coding_dna(domains_[3]) + random_.dna(60);
  write("genes.fa", ">plus\n" + gene + "\n>minus\n" + testing::reverse_complement(gene) + "\n");
  const auto genes = hits_of("qdomain -p F -d domains -i genes.fa -e 1e-4");
  ASSERT_EQ(genes.size(), 2u);
  EXPECT_EQ(genes[0].subject, "d3");
  EXPECT_EQ(genes[0].where, "+2");
  EXPECT_NEAR(genes[0].query_from, 32, 12);
  EXPECT_EQ(genes[1].where, "-2");
  // In the reverse complement, base 32 of the gene stands at the gene's size - 31. The 31 bases
  // now lie behind the coding part and make the frame -2.
  EXPECT_NEAR(genes[1].query_from, int(gene.size()) - 31, 12);
}

TEST_F(DomainSearches, KeepTheirFilesWhileOthersTakeTheirPlace) {
  make_domains({120, 60});
  // With d1 alone, all three files of the new database differ from those of the old one.
  write("list", "d1.asnt\n");
  for (const std::string file : {"domains.rps", "domains.loo", "domains.aux"}) {
    // Descriptor 3 is opened before the build and read after it. It must still give the old bytes
    // while the name leads to new ones, so a build has to put new files in place rather than write
    // into those that a search has open.
    const std::string line = "cp " + file + " old; exec 3<" + file +
                             "; domdbmake -i list -n domains; cmp old - <&3 && ! cmp -s old ";
    EXPECT_EQ(run(line + file).status, 0) << file;
    // Goes back to both domains, so that the next file also starts from a database that the build
    // will change.
    ASSERT_EQ(run("ls d0.asnt d1.asnt >both; domdbmake -i both -n domains").status, 0);
  }
  // ls fails if no name matches, so this asks that the builds leave no unfinished files behind.
  EXPECT_NE(run("ls *.unfinished*").status, 0);
}

TEST_F(DomainSearches, FindTheEarlierDomainsAfterAFailedBuild) {
  make_domains({60, 40});
  write("query.fa", ">query\n" + domains_[0] + "\n");
  const std::string look = "qdomain -d domains -i query.fa -m 8";
  const std::string before = run(look).out;
  // Without this, the comparisons below would also hold if the search had found nothing from the
  // start.
  EXPECT_NE(before, "");
  ASSERT_EQ(run("(cat list; echo none.asnt) >misspelt").status, 0);
  // The last build has a good list but may not write large files. With the signal XFSZ ignored,
  // the write fails with an error that the program must handle, instead of ending it at once.
  for (const std::string build :
       {"domdbmake -i misspelt", "domdbmake -i list -b T", "domdbmake -i list -U PAM30",
        "trap '' XFSZ; ulimit -f 100; domdbmake -i list"}) {
    EXPECT_EQ(run(build + " -n domains").status, 5) << build;
    EXPECT_EQ(run(look).out, before) << build;
  }
}

TEST_F(DomainSearches, FindWholeDomainsWhereverABuildIsKilled) {
  make_domains({60, 40, 50});
  write("query.fa", ">query\n" + domains_[0] + domains_[1] + "\n");
  // The query has d0 and d1. A database of the first list has both, and one of this list has d1
  // alone, so the search tells which of the two it reads.
  write("other", "d2.asnt\nd1.asnt\n");
  testing::expect_whole_after_kills(run, {"domdbmake -i other -n x", "domdbmake -i list -n x"},
                                    "qdomain -d x -i query.fa -m 8 -e 1e-6");
}

TEST_F(DomainSearches, FindWholeDomainsWhileSeveralBuildsReplaceThem) {
  make_domains({60, 40, 50});
  write("query.fa", ">query\n" + domains_[0] + domains_[1] + "\n");
  write("other", "d2.asnt\nd1.asnt\n");
  // $job is left to the shell, so that builds which run at the same time can have logs of their
  // own.
  const std::string build = "domdbmake -n x -l log$job -i ";
  testing::expect_whole_during_builds(run, {build + "list", build + "other"},
                                      "qdomain -d x -i query.fa -m 8 -e 1e-6");
}

// "d4 from 201, d1 from 428": the profiles of a chain, which are named by their place in the
// database, with the first positions on the query.
std::string places_of(const SeqAlign* alignments) {
  std::string text;
  for (const SeqAlign& alignment : each(alignments)) {
    if (!text.empty()) text += ", ";
    // SeqAlignStart counts from 0 and the reports from 1. The added 1 lets this text be compared
    // with that of the other overload.
    text += "d" + seqid_text(TxGetSubjectIdFromSeqAlign(&alignment), SEQID_TEXT_ACCESSION) +
            " from " + std::to_string(SeqAlignStart(&alignment, 0) + 1);
  }
  return text;
}
// Writes hits of a report in the same form as the alignments above, where the subject already has
// its "d".
std::string places_of(const std::vector<ReportedHit>& hits) {
  std::string text;
  for (const ReportedHit& hit : hits) {
    if (!text.empty()) text += ", ";
    text += hit.subject + " from " + std::to_string(hit.query_from);
  }
  return text;
}

TEST_F(DomainSearches, AreOpenToCallersOfTheOlderEngine) {
  make_domains({120, 60, 300, 90, 150});
  const std::string protein =
      random_.protein(200) + domains_[4] + random_.protein(77) + domains_[1];
  const std::string gene = random_.dna(31) + testing::coding_dna(domains_[3]) + random_.dna(60);
  const std::string fasta = ">protein\n" + protein + "\n";
  write("protein.fa", fasta);
  write("gene.fa", ">gene\n" + gene + "\n");

  const GeneticCodes codes;
  const auto found_with = [](const std::string& letters, const char* program) {
    // The program's name tells the kind of query: "tquorln" starts with t and gets DNA, "quorlp"
    // gets protein.
    const OwnedEntry query = make_sequence("lcl|query", letters, program[0] == 't');
    const OwnedLocation where(whole_location(sequence_of(query)->id));
    const OwnedOptions options(QUORLOptionNew(program, true));
    options->profile_db_search = true;
    options->expect_value = 1e-4;
    std::unique_ptr<QuorlOtherReturns> returns;
    QuorlErrorList errors;
    EngineQuery what;
    what.query = where.get();
    what.program = program;
    what.database = "domains";
    const Owned<SeqAlign, SeqAlignSetFree> found(
        BioseqQuorlEngineByLoc(what, options.get(), &returns, &errors));
    EXPECT_TRUE(errors.empty());
    EXPECT_EQ(returns->databases->number_seqs, 5);
    EXPECT_NE(returns->parameters, "");
    // The scale was not set above. The search must have left that of the profiles in the caller's
    // options.
    EXPECT_EQ(options->matrix_scale, kScale);
    return places_of(found.get());
  };
  // The engine and the program must agree on the domains, their order and their first positions.
  EXPECT_EQ(found_with(protein, "quorlp"),
            places_of(hits_of("qdomain -d domains -i protein.fa -e 1e-4")));
  EXPECT_EQ(found_with(gene, "tquorln"),
            places_of(hits_of("qdomain -p F -d domains -i gene.fa -e 1e-4")));

  // The same in two steps, between which a domain may be left out.
  const OwnedEntry query = make_sequence("lcl|query", protein, false);
  const OwnedLocation where(whole_location(sequence_of(query)->id));
  const OwnedOptions usual(QUORLOptionNew("quorlp", true));
  usual->expect_value = 1e-4;
  const std::unique_ptr<RPSInfo> domains = RPSInitEx("domains", true, usual.get());
  const auto found_without = [&](int32_t domain) {
    ScannedSubjects hits = RPSQuorlSearchEx(*domains, where.get(), *usual, nullptr);
    // The scanned hits belong to this vector until they are moved into the second step. What is
    // erased here gets no alignment.
    std::erase_if(hits, [domain](const auto& hit) { return hit->oid == domain; });
    const Owned<SeqAlign, SeqAlignSetFree> aligned(
        RPSQuorlSearchLight(*domains, where.get(), *usual, std::move(hits), nullptr, nullptr));
    return places_of(aligned.get());
  };
  // No domain has the number -1, so nothing is left out and the two steps must give what the
  // single call gives.
  EXPECT_EQ(found_without(-1), found_with(protein, "quorlp"));
  EXPECT_EQ(found_without(4).substr(0, 5), "d1 fr");
  EXPECT_EQ(found_without(4).find("d4"), std::string::npos);

  // A batch of queries, from behind the first domain on.
  const OwnedOptions options(QUORLOptionNew("quorlp", true));
  options->expect_value = 1e-4;
  // d4 ends at position 350, so the range leaves d1 as the domain to be found.
  options->query_from = 350;
  // This points into fasta, which must outlive the search. The read function below moves it on,
  // and returns null to end the batch once it is null.
  const char* next = fasta.c_str();
  std::vector<std::string> found;
  const bool searched = RPSQuorlSearchMT(
      {.database = "domains",
       .query_is_protein = true,
       .believe_query = false,
       .options = options.get(),
       .read = [&](SeqLoc**) { return next ? FastaToSeqBuff(next, &next, false) : nullptr; },
       .take = [&](const SeqAlign* alignments,
                   const QuorlOtherReturns&) { found.push_back(places_of(alignments)); }});
  EXPECT_TRUE(searched);
  ASSERT_EQ(found.size(), 1u);
  // d1 starts at 428. The text is cut after the 4 because the alignment may begin a few letters
  // earlier or later.
  EXPECT_TRUE(found[0].starts_with("d1 from 4")) << found[0];
}

TEST_F(DomainSearches, OfTheOlderEngineNameTheirDomains) {
  const std::string letters = random_.protein(90);
  std::string record = scoremat("d0", letters);
  // Changes the first place where the old text stands. The text must be there, since replace
  // throws for a position that was not found. The later calls build on the earlier ones: "pfam1"
  // exists only after the first.
  const auto replace = [&record](std::string_view old, const char* text) {
    record.replace(record.find(old), old.size(), text);
  };
  replace("local str \"d0\"", "general { db \"Pfam\" , tag str \"pfam1\" }");
  replace("a domain", "first, A domain. More.");
  write("a.asnt", record);
  replace("pfam1", "pfam2");
  replace("first", "second");
  write("b.asnt", record);
  const OwnedEntry query = make_sequence("lcl|query", letters, false);
  const OwnedLocation where(whole_location(sequence_of(query)->id));
  const OwnedOptions options(QUORLOptionNew("quorlp", true));
  // Builds a database of one file under the same name as before, searches it, and joins accession,
  // short name and definition of the first hit with slashes. No hit gives an empty text.
  const auto domain_in = [&](const std::string& file, const std::string& indexed) {
    EXPECT_EQ(run("ls " + file + " >list; domdbmake -i list -n domains -o " + indexed).status, 0);
    const std::unique_ptr<RPSInfo> profiles = RPSInitEx("domains", true, options.get());
    const Owned<SeqAlign, SeqAlignSetFree> found(
        RPSQuorlSearch(*profiles, where.get(), *options, nullptr, nullptr));
    const std::vector<PelmaxHit> hits = RPSBgetPelmaxHits(found.get());
    return hits.empty() ? ""
                        : hits[0].accession + "/" + hits[0].short_name + "/" + hits[0].definition;
  };
  // With T the title is taken apart: "first" is what precedes the comma, and "A domain" goes up to
  // the full stop. With F the first two fields stay empty and the whole title follows the id.
  EXPECT_EQ(domain_in("a.asnt", "T"), "pfam1/first/A domain");
  EXPECT_EQ(domain_in("a.asnt", "F"), "//gnl|Pfam|pfam1 first, A domain. More.");
  // The database has the same name as the one before it, so this fails if anything of the earlier
  // one is still in use.
  EXPECT_EQ(domain_in("b.asnt", "F"), "//gnl|Pfam|pfam2 second, A domain. More.");
}

TEST_F(DomainSearches, OfTheOlderEngineNeedNoParameters) {
  const std::string domain = random_.protein(120);
  // At scale 1 the scores can be used as they are, without a factor from the parameters file.
  write("domain.asnt", scoremat("domain", domain, "11", 1));
  write("list", "domain.asnt\n");
  ASSERT_EQ(run("domdbmake -i list -n plain").status, 0);
  const OwnedEntry query = make_sequence("lcl|query", random_.protein(50) + domain, false);
  const OwnedLocation where(whole_location(sequence_of(query)->id));
  const OwnedOptions options(QUORLOptionNew("quorlp", true));
  const auto evalue = [&] {
    const std::unique_ptr<RPSInfo> profiles = RPSInitEx("plain", true, options.get());
    const Owned<SeqAlign, SeqAlignSetFree> found(
        RPSQuorlSearch(*profiles, where.get(), *options, nullptr, nullptr));
    // A search without hits counts as 10, far above the limit that the first call must keep.
    return found ? getEvalueFromSeqAlign(*found) : 10;
  };
  const double stated = evalue();
  EXPECT_LT(stated, 1e-50);
  // Without its parameters file the database must still be searched. The statistics may then
  // differ a little, so the ratio of the two values may be off by 0.3.
  ASSERT_EQ(run("rm plain.aux").status, 0);
  EXPECT_NEAR(evalue() / stated, 1, 0.3);
  EXPECT_EQ(options->gap_open_cost, 11);

  ASSERT_EQ(run("mv plain.loo x").status, 0);
  // The call ends the process, so it runs in a child process and the test goes on.
  EXPECT_EXIT(evalue(), ::testing::ExitedWithCode(1), "RPSInit: mmap of lookup failed");
}

// A query like the profile raises the expected score above 0.
TEST_F(DomainSearches, OfTheOlderEngineNameProfilesThatTheyCantScore) {
  const std::string tryptophans(60, 'W');
  write("d0.asnt", scoremat("d0", tryptophans));
  // substr(50) leaves 10 of the 60 tryptophans. Behind 90 random letters they are few enough for
  // the profile to be scored, yet still match the query.
  write("d1.asnt", scoremat("d1", random_.protein(90) + tryptophans.substr(50)));
  write("list", "d0.asnt\nd1.asnt\n");
  ASSERT_EQ(run("domdbmake -i list -n domains").status, 0);
  const OwnedEntry query = make_sequence("lcl|query", tryptophans, false);
  const OwnedLocation where(whole_location(sequence_of(query)->id));
  const OwnedOptions options(QUORLOptionNew("quorlp", true));
  const std::unique_ptr<RPSInfo> profiles = RPSInitEx("domains", true, options.get());
  // This must exist before the search starts, so that it collects what the search posts.
  const CollectedPosts posts;
  const Owned<SeqAlign, SeqAlignSetFree> found(
      RPSQuorlSearch(*profiles, where.get(), *options, nullptr, nullptr));
  // The profile that can't be scored is named and passed over. The search goes on to d1, whose hit
  // is the first in the result.
  EXPECT_EQ(posts.lines(), "BAD matrix for the sequence gnl|QZ_ORD_ID|0 d0 a domain\n");
  EXPECT_EQ(places_of(found.get()).substr(0, 8), "d1 from ");
}

TEST_F(DomainSearches, ThreadsVolumesAndOtherQueriesChangeNothing) {
  make_domains(std::vector<int>(40, 200));
  std::string queries, one_by_one;  // there are enough letters for two batches
  for (size_t i = 0; i < domains_.size(); ++i) {
    const std::string query =
        ">q" + std::to_string(i) + "\n" + random_.protein(random_.below(200)) +
        random_.mutate(domains_[i], 50, 10) + random_.mutate(domains_[i / 2], 60, 10) + "\n";
    queries += query;
    write("query.fa", query);
    // The tabular lines of single searches, put one after the other, must equal those of the whole
    // batch below. A query's hits may therefore not depend on its neighbours.
    one_by_one += run("qdomain -d domains -i query.fa -m 8").out;
  }
  write("queries.fa", queries);
  const Outcome one = run("qdomain -d domains -i queries.fa");
  ASSERT_EQ(one.status, 0) << one.err;
  EXPECT_GT(read_hits(one.out).size(), 60u);
  // Compares the full report, so five threads may not even change the order of the hits.
  EXPECT_EQ(run("qdomain -d domains -i queries.fa -a 5").out, one.out);
  EXPECT_EQ(run("qdomain -d domains -i queries.fa -m 8").out, one_by_one);

  // More than the quarter of a million letters that a protein volume takes.
  std::string list;
  // The 40 domains of 200 letters have 8,000 letters. Listed 33 times they have 264,000, which
  // takes a second volume, many.01.
  for (int i = 0; i < 33; ++i) list += read("list");
  write("many", list);
  ASSERT_EQ(run("domdbmake -i many -v 1").status, 0);
  EXPECT_EQ(run("ls many.01.pin").status, 0);
  const auto of_many = hits_of("qdomain -d many -i queries.fa -L 1,0 -e 1e-6 -v 999 -b 999");
  // -z gives the small database about the size of the large one, as e-values grow with the size.
  // Otherwise the limit of 1e-6 would cut the two lists at different scores.
  const auto of_one = hits_of("qdomain -d domains -i queries.fa -e 1e-6 -z 264033");
  // Each domain stands in the large database 33 times, and each copy must give its hit, whichever
  // volume it is in.
  EXPECT_EQ(of_many.size(), 33 * of_one.size());
}

TEST_F(DomainSearches, SayWhatIsWrong) {
  make_domains({80, 40});
  write("query.fa", ">query\n" + domains_[0] + "\n");
  // Opens gaps at 10 where the others have 11. One database can't take both.
  write("other_costs.asnt", scoremat("other", domains_[1], "10"));
  std::string shorter = read("d1.asnt");
  // Both texts have 13 characters. The record now states 39 columns, but its sequence and scores
  // are still those of 40.
  shorter.replace(shorter.find("numColumns 40"), 13, "numColumns 39");
  write("short.asnt", shorter);
  struct Case {
    const char* command;
    int status;
    const char* message;
  };
  // The order matters, as the cases share one directory. The failed builds leave what the search
  // of "bad" meets, and domains.aux is moved to y in one case and back in the next. A new case
  // must not disturb the files that later ones use.
  for (const Case& c : {
           Case{"domdbmake -i none", 3, "Could not open none"},
           Case{"domdbmake -i /dev/null -n x", 5, "names no scoremat files"},
           Case{"(cat list; echo none.asnt) >bad; domdbmake -i bad", 5, "'none.asnt' not found"},
           Case{"(cat list; echo query.fa) >bad; domdbmake -i bad", 5, "no data found in file"},
           Case{"(cat list; echo short.asnt) >bad; domdbmake -i bad", 5, "does not match size"},
           Case{"(cat list; echo other_costs.asnt) >bad; domdbmake -i bad", 5, "RPS update failed"},
           // What stands after a failure is no database.
           Case{"qdomain -d bad -i query.fa", 1, "Missing Karlin parameters"},
           Case{"qdomain -d none -i query.fa", 1, "Unable to open none"},
           Case{"qdomain -d domains -i none", 1, "Unable to open input file none"},
           Case{"qdomain -d domains -i query.fa -o query.fa", 1, "would replace the file query.fa"},
           Case{"qdomain -d domains -i query.fa -L 20,10", 1, "Invalid subject sequence location"},
           Case{"qdomain -d domains -i query.fa -p F -L 1,9", 1, "No query range allowed"},
           Case{"qdomain -d domains -i query.fa -m 12", 1, "Unknown alignment view: -m 12"},
           Case{"qdomain -d domains -i query.fa -l none/log", 1, "none/log"},
           Case{"sed s/BLOSUM62/NONE/ domains.aux >x; mv domains.aux y; mv x domains.aux; "
                "qdomain -d domains -i query.fa",
                255, "Unable to read matrix NONE"},
           // A score far beyond all others.
           Case{"mv y domains.aux; printf '\\177' | dd of=domains.rps bs=1 seek=4003 conv=notrunc; "
                "qdomain -d domains -i query.fa",
                104, "The profile database is damaged"},
           Case{"truncate -s -4 domains.rps; qdomain -d domains -i query.fa", 1, "corrupt"},
           Case{"rm domains.aux; qdomain -d domains -i query.fa", 1, "parameters file"},
           Case{"seqdbmake -i query.fa; qdomain -d query.fa -i query.fa", 1, "Cannot map"},
       }) {
    const Outcome outcome = run(c.command);
    EXPECT_EQ(outcome.status, c.status) << c.command;
    EXPECT_NE(outcome.err.find(c.message), std::string::npos) << c.command << outcome.err;
  }
  // One case named the query as its output file. It must be refused before the file is opened for
  // writing, which would empty it.
  EXPECT_EQ(read("query.fa"), ">query\n" + domains_[0] + "\n");
}

// Adds the route through checkpoints to the domains of the base class. domains_[0], [1] and [2]
// are the ancestors of "one", "two" and "three", and each test builds the files anew.
class FamilyLibraries : public DomainSearches {
 protected:
  // What searches with the ancestors of three families leave: checkpoints, which become the library
  // `library` and its database, and the records of the database `records`.
  FamilyLibraries() {
    std::string relatives;
    for (const std::string& name : kNames) {
      const std::string ancestor = domains_.emplace_back(random_.protein(150));
      write(name + ".fa", ">lcl|" + name + " " + name + "\n" + ancestor + "\n");
      write(name + ".csq", ">" + name + "\n" + ancestor);
      // Twelve relatives for each family let the rounds of the search build a profile from more
      // than the ancestor itself.
      for (int i = 0; i < 12; ++i) {
        relatives += ">" + name + std::to_string(i) + "\n" + random_.mutate(ancestor, 35) + "\n";
      }
    }
    write("relatives", relatives);
    run_all("seqdbmake -i relatives");
    for (const std::string& name : kNames) {
      // The command ends in the bare name, to which the two runs below add .chk and .asn. The same
      // search thus leaves its checkpoint in both forms, so library and records come from the same
      // profiles.
      const std::string search =
          "qprofile -d relatives -j 3 -J T -o report -i " + name + ".fa -C " + name;
      run_all(search + ".chk && " + search + ".asn -u 2");
    }
    // Line n of this list and line n of the next belong together, so both must keep the same
    // order.
    write("library.pn", "one.chk\ntwo.chk\nthree.chk\n");
    write("library.sn", "one.csq\ntwo.csq\nthree.csq\n");
    run_all(
        "mtxbuild -P library -z 100000 -S 100 && mtxprep -P library && mtxprep -P library -r F");
    run_all("seqdbmake -i library");
    write("records", "one.asn\ntwo.asn\nthree.asn\n");
    run_all("domdbmake -i records -b T");
  }
  // Commands that are joined by && stop at the first failure, so the one status stands for all of
  // them.
  static void run_all(const std::string& commands) {
    const Outcome outcome = run(commands);
    EXPECT_EQ(outcome.status, 0) << commands << outcome.err;
  }

  // The order gives the indices in domains_. The lists in the constructor spell the names out
  // again and must change with it.
  inline static const std::string kNames[] = {"one", "two", "three"};
};

TEST_F(FamilyLibraries, GiveTheSameHitsAsRecords) {
  write("query.fa", ">query\n" + random_.protein(50) + random_.mutate(domains_[1], 50, 5) +
                        random_.protein(30) + random_.mutate(domains_[0], 50, 5) + "\n");
  // Hits are compared in order. A difference of 0 demands equal scores and ends, while 3 allows 3
  // in the score and 12 in the positions.
  const auto expect_same = [](const std::vector<ReportedHit>& a, const std::vector<ReportedHit>& b,
                              int score_difference) {
    ASSERT_EQ(a.size(), b.size());
    for (size_t i = 0; i < a.size(); ++i) {
      EXPECT_EQ(a[i].subject, b[i].subject);
      EXPECT_NEAR(a[i].score, b[i].score, score_difference);
      EXPECT_NEAR(a[i].query_from, b[i].query_from, 4 * score_difference);
      EXPECT_NEAR(a[i].subject_to, b[i].subject_to, 4 * score_difference);
    }
  };
  const auto of_records = hits_of("qdomain -d records -i query.fa -e 1e-3");
  const auto of_library = hits_of("qdomain -d library -i query.fa -e 1e-3");
  // The query holds relatives of "two" and "one". The count makes sure that the comparison is not
  // one of empty lists.
  EXPECT_EQ(of_records.size(), 2u);
  expect_same(of_records, of_library, 0);
  // The other program scores the same profiles with statistics of its own.
  expect_same(hits_of("profscan -P library -i query.fa -e 1e-3"), of_library, 3);
}

TEST_F(FamilyLibraries, ListTheirRecordsWithAnyLineEnds) {
  // Puts a UTF-8 byte order mark before the first name and a carriage return behind each. If
  // either were taken as part of a name, the file would not be found.
  run_all("sed '1s/^/\\xEF\\xBB\\xBF/; s/$/\\r/' records >other_ends");
  run_all("domdbmake -i other_ends -b T");
  EXPECT_EQ(run("domdbmake -i records -b T -n none -S -1").status, 5);
  EXPECT_EQ(read("other_ends.rps"), read("records.rps"));
}

TEST_F(FamilyLibraries, HaveNoFrequenciesBeyondReason) {
  run_all(
      "qprofile -d relatives -i one.fa -j 3 -J T -u 1 -C one.asnt -o report; echo one.asnt >text");
  // The unchanged text must build first, so that the failures below come from the changed number.
  run_all("domdbmake -i text");
  for (const char* ratio : {"400", "40"}) {
    // Only the first real number that is not 0 is replaced. { 1, 10, 400 } is 10 to the power of
    // 400, too large for a double, while 10 to the power of 40 fits and must be refused too. The
    // second round replaces the number that the first put there.
    const std::string change =
        std::string("sed -i '0,/{ [1-9][0-9]*, 10, .*}/s//{ 1, 10, ") + ratio;
    EXPECT_EQ(run(change + " }/' one.asnt && domdbmake -i text").status, 5) << ratio;
  }
}

TEST_F(FamilyLibraries, KeepScoresAndTheirFactorTogether) {
  run_all(
      "domdbmake -i records -b T -n by_three -S 3 && domdbmake -i records -b T -n about -S 2.7");
  // A factor of 2.7 must act as 3 in both files. If just one of them used the rounded value, the
  // search would scale the scores back wrongly.
  EXPECT_EQ(read("about.rps"), read("by_three.rps"));
  EXPECT_EQ(read("about.aux"), read("by_three.aux"));

  // Changes the stated factor but not the scores. A factor below 1 must be refused.
  run_all("sed -i 's/^100.000000$/0.500000/' library.aux");
  const Outcome too_small = run("qdomain -d library -i one.fa");
  EXPECT_EQ(too_small.status, 1);
  EXPECT_NE(too_small.err.find("must be scaled by 1 or more"), std::string::npos) << too_small.err;
}

TEST_F(FamilyLibraries, AreScannedForEveryCopyOfADomain) {
  const std::string between = random_.protein(60);
  write("query.fa",
        ">query\n" + domains_[2] + between + domains_[2] + between + domains_[0] + "\n");
  const auto found = hits_of("profscan -P library -i query.fa -e 1e-3");
  ASSERT_EQ(found.size(), 3u);
  std::vector<int> places;
  for (const ReportedHit& hit : found) {
    // The difference is where the copy starts in the query, even if the alignment leaves out its
    // first letters. With domains of 150 letters and 60 between them, the copies start at 0, 210
    // and 420.
    places.push_back(hit.query_from - hit.subject_from);
    EXPECT_GT(hit.identities, 140);
  }
  EXPECT_EQ(found[1].subject, "three");
  EXPECT_EQ(found[2].subject, "three");
  // Two copies of one domain score alike, so their order among the hits is not relied on.
  std::ranges::sort(places);
  EXPECT_EQ(places, (std::vector<int>{0, 210, 420}));
  EXPECT_EQ(run("profscan -P library -i query.fa -a 3").out,
            run("profscan -P library -i query.fa").out);

  run_all("profscan -P library -i query.fa -e 1e-3 -J T -O aligns.asn -b 1");
  const std::string record = read("aligns.asn");
  EXPECT_TRUE(record.starts_with("Seq-annot ::= {"));
  size_t scores = 0;  // of all hits, not only of those that are shown
  // The step by 1 takes the next search past the place just found. It ends when find gives npos.
  for (size_t at = 0; (at = record.find("\"e_value\"", at)) != record.npos; ++at) ++scores;
  EXPECT_EQ(scores, 3u);

  write("unknown.fa", ">query\n" + std::string(200, 'X') + "\n");
  EXPECT_NE(run("profscan -P library -i unknown.fa").out.find("No hits found"), std::string::npos);
}

TEST_F(FamilyLibraries, SeeWhatTheFilterLeavesOfAQuery) {
  std::string query = domains_[1];
  // Twenty equal letters are a region of low complexity that the filter must mask. The length
  // stays the same.
  query.replace(70, 20, "QQQQQQQQQQQQQQQQQQQQ");
  write("query.fa", ">query\n" + query + "\n");
  const Outcome filtered = run("profscan -P library -i query.fa -e 1e-3 -F T");
  EXPECT_EQ(filtered.status, 0) << filtered.err;
  EXPECT_NE(filtered.out.find("XXXXXXXXXX"), std::string::npos) << filtered.out;
  // The letters may not show up anywhere in the report, so the query must be printed as it was
  // searched.
  EXPECT_EQ(filtered.out.find("QQQQQQQQQQ"), std::string::npos) << filtered.out;
}

TEST_F(FamilyLibraries, AreNotScannedWhenTheyAreDamaged) {
  struct Case {
    const char* command;
    const char* message;
  };
  // The cases run in order on the same files, and the damage stays. Copying one.csq over two.csq
  // brings back a length of 150, so that the next check is reached. In the last case library.mat
  // is already gone, so library.aux has to be checked before it.
  for (const Case& c : {
           Case{"profscan -P library -i one.fa -O aligns.asn", "-J option must be TRUE"},
           Case{"profscan -P library -i one.fa -o one.fa", "would replace the file one.fa"},
           Case{"profscan -P library -i one.fa -o one.mtx", "would replace the file one.mtx"},
           Case{"profscan -P none -i one.fa", "Unable to open auxiliary file none.aux"},
           Case{"profscan -P library -i one.fa -e 0", "expect value must be greater than zero"},
           Case{"echo A >>two.csq; profscan -P library -i one.fa",
                "length in sequence file is 151, length in matrix file is 150"},
           Case{"printf '\\177' | dd of=library.mat bs=1 seek=4003 conv=notrunc; "
                "cp one.csq two.csq; profscan -P library -i one.fa",
                "library.mat is damaged"},
           Case{"truncate -s -4 library.mat; profscan -P library -i one.fa",
                "does not have the matrices of the library"},
           Case{"rm library.mat; profscan -P library -i one.fa", "library.mat"},
           Case{"sed 's/^100.000000$/1e9/' library.aux >x; mv x library.aux; "
                "profscan -P library -i one.fa",
                "library.aux is damaged"},
       }) {
    const Outcome outcome = run(c.command);
    EXPECT_EQ(outcome.status, 1) << c.command;
    EXPECT_NE(outcome.err.find(c.message), std::string::npos) << c.command << outcome.err;
  }
}

TEST_F(FamilyLibraries, AreNotScannedWithEarlierMatrices) {
  // The library is made again without mtxprep. Matrices of the earlier library must not be used
  // with it, so both programs have to fail.
  run_all("mtxbuild -P library -z 100000");
  EXPECT_NE(run("profscan -P library -i one.fa").err.find("Unable to open"), std::string::npos);
  EXPECT_NE(run("qdomain -d library -i one.fa").err.find("no domains"), std::string::npos);
}

TEST_F(FamilyLibraries, TellWhichGapCostsTheirStatisticsAreFor) {
  EXPECT_EQ(run("profscan -P library -i one.fa").err, "");
  // The statistics are for 11 and 1. Other costs are accepted with status 0, but the message must
  // name those that fit.
  const Outcome other_costs = run("profscan -P library -i one.fa -G 10");
  EXPECT_EQ(other_costs.status, 0);
  EXPECT_NE(other_costs.err.find("-M BLOSUM62 -G 11 -E 1"), std::string::npos) << other_costs.err;
}

}  // namespace
}  // namespace quorl
