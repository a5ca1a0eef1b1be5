// How findings reach the caller, and what the caller's options leave out.
#include <cstring>
#include <string>

#include "objects/descriptor.h"
#include "objects/sequence.h"
#include "objmgr/registry.h"
#include "seqaccess/features/index.h"
#include "seqaccess/gather/gather.h"
#include "seqaccess/records/bioseq_access.h"
#include "tests/collected_posts.h"
#include "tests/validator/clean_record.h"
#include "tests/validator/findings.h"
#include "validator/texts.h"

namespace quorl {
namespace {

// Every text to replace must be there: find would otherwise give npos, for which replace throws
// std::out_of_range. The changes apply in order, to the first match each.
std::string changed(std::string text, const std::vector<Change>& changes) {
  for (const Change& change : changes) {
    text.replace(text.find(change.from), change.from.size(), change.to);
  }
  return text;
}

// A record with something wrong in its set, its descriptors, a sequence and a feature.
std::string faulty_record() {
  // Each change causes its own finding, and the new set class causes two: the one about the class,
  // and the one about the protein product that is no longer in a nuc-prot set.
  return changed(kCleanRecord, {{"class nuc-prot", "class not-set"},
                                {"coli gene\"", "coli gene JavaScript:x\""},
                                {"Norway: Bergen", "Norge"},
                                {"CCGTATT", "NCGTATT"},
                                with_feature(R"(imp { key "odd" })")});
}

// What is said of each.
const std::string set = "2 BioseqSetClassNotSet: Bioseq_set class not set\n";
const std::string source = "2 BadCountryCode: Bad country name [Norge]\n";
const std::string key = "2 UnknownImpFeatKey: Unknown feature key odd\n";
const std::string product =
    "3 CDSproductPackagingProblem: Protein product not packaged in nuc-prot set with "
    "nucleotide\n";
const std::string letters = "2 TerminalNs: N at beginning of sequence\n";

// The findings are compared as one text, so their order counts as well as their presence. The
// script line comes just in the rows with scope 0. The cutoff SEV_ERROR leaves the lines that
// start with 3 and drops those with 2.
TEST(Options, ChooseWhatIsChecked) {
  struct Row {
    int16_t scope;
    bool descriptors_only;
    int16_t cutoff;
    std::string expected;
  };
  const std::string script = "3 EmbeddedScript: Script tag found in item\n";
  const Row rows[] = {
      {0, false, SEV_NONE, set + source + key + product + letters + script},
      {0, true, SEV_NONE, source + script},
      {0, false, SEV_ERROR, product + script},
      {1, false, SEV_NONE, letters},
      {5, false, SEV_NONE, set},
      {6, false, SEV_NONE, key + product},
      {7, false, SEV_NONE, source},
  };
  // Each row reads the record again and takes a new state, so no option or count carries over from
  // the row before.
  for (const Row& row : rows) {
    const OwnedEntry entry = read_entry(faulty_record());
    const OwnedState state(ValidStructNew());
    state->validationScope = row.scope;
    state->descriptorsOnly = row.descriptors_only;
    state->reportCutoff = row.cutoff;
    EXPECT_EQ(findings(state.get(), entry.get()), row.expected) << row.scope;
  }
}

// Here Valid1GatherProc is run directly by the gather functions instead of through
// ValidateSeqEntry, and the script line does not appear.
TEST(Items, AreCheckedOneByOne) {
  for (const bool indexed : {false, true}) {
    const OwnedEntry entry = read_entry(faulty_record());
    const OwnedState state(ValidStructNew());
    std::string lines;
    collect_findings(state.get(), &lines);
    state->useFeatureIndex = indexed;
    const uint16_t entity = ObjMgrGetEntityIDForChoice(entry.get());
    // Setting useFeatureIndex doesn't build the index, so it is built here, before gathering. The
    // finding about the protein product is expected just in this case.
    if (indexed) SeqMgrIndexFeatures(entity, nullptr);
    GatherSeqEntry(entry.get(), state.get(), Valid1GatherProc, nullptr);
    EXPECT_EQ(lines, set + source + key + (indexed ? product : "") + letters) << indexed;
    lines.clear();
    // Visits a single descriptor, the first of the entity, which is the one with the bad country
    // name. The lines were cleared so that findings of the full pass don't mix with this one.
    GatherItem(entity, 1, OBJ_SEQDESC, state.get(), Valid1GatherProc);
    EXPECT_EQ(lines, source) << indexed;
  }
}

// What is wrong with a single descriptor or feature is found in any case.
TEST(Items, AreCheckedInTheirContextWithoutAFeatureIndex) {
  const std::string no_region =
      "3 NoCdRegionPtr: No CdRegion in nuc-prot set points to this protein\n";
  const std::string invalid = "3 InvalidForType: Invalid feature for a nucleotide Bioseq.\n";
  const std::string no_molinfo = "3 NoMolInfoFound: No Mol-info applies to this Bioseq\n";
  const std::string title = "2 BadPunctuation: Title descriptor ends in bad punctuation\n";
  const std::string no_protein =
      "3 NoProtRefFound: No full length Prot-ref feature applied to this Bioseq\n";
  // The first row changes nothing and must give nothing, which shows that the findings of the
  // other rows come from their changes. The molinfo is swapped for a comment rather than cut out,
  // so the list of descriptors stays well formed. Ending at 13 instead of 14 makes the protein
  // feature 14 residues long instead of 15, so it no longer covers the full length.
  const ChangedRecord rows[] = {
      {{}, ""},
      {{{"coli gene\"", "coli gene;\""}}, title},
      {{{"molinfo { biomol genomic }", "comment \"text\""}}, no_molinfo},
      {{{"product whole local str \"protein\" ,", ""}}, no_region},
      {{with_feature("psec-str helix")}, invalid},
      {{{"from 0 , to 14", "from 0 , to 13"}}, no_protein},
  };
  for (const ChangedRecord& row : rows) {
    const OwnedEntry entry = read_entry(changed(kCleanRecord, row.changes));
    const OwnedState state(ValidStructNew());
    std::string lines;
    collect_findings(state.get(), &lines);
    state->validationScope = 3;
    GatherSeqEntry(entry.get(), state.get(), Valid1GatherProc, nullptr);
    EXPECT_EQ(lines, row.expected);
  }
}

TEST(Messages, EndWithTheObjectThatTheyAreAbout) {
  std::string parts;
  // Two hundred intervals start at 70 and end at 70 to 79 in turn, which makes a location far too
  // long to be shown whole. The first one, 70-70, appears in the message as 71-71, since messages
  // count from 1.
  for (int i = 0; i < 200; ++i) parts += (i ? " , " : "") + at(70, 70 + i % 10) + "\n";
  const OwnedEntry entry = read_entry(
      changed(kCleanRecord, {with_feature(R"(imp { key "odd" })", "mix { " + parts + " }")}));
  const OwnedState state(ValidStructNew());
  const CollectedPosts posts;
  ASSERT_TRUE(ValidateSeqEntry(entry.get(), state.get()));
  // The state has no message callback here, so the text is taken from the collected posts.
  const std::string lines = CollectedPosts::lines();
  const size_t start = lines.find(" [(lcl|dna:71-71"), end = lines.find("...]", start);
  ASSERT_TRUE(start != lines.npos && end != lines.npos) << lines.substr(0, 2000);
  // The distance covers the space and the bracket, 2 characters, and then 797 of the location.
  // With the three dots that makes 800.
  EXPECT_EQ(end - start, 2 + 797u);
}

TEST(Messages, NameTheAnnotationToShow) {
  // The alignment lies in an annotation that has a user descriptor with a type of its own. It sets
  // 40 bases of "dna" against themselves.
  const OwnedEntry entry = read_entry(changed(
      kCleanRecord, {{"{ data ftable", R"({ desc { user { type str "Quorl Type" , data { } } } ,
        data align { { type partial , dim 2 , segs denseg { dim 2 , numseg 1 ,
          ids { local str "dna" , local str "dna" } , starts { 0 , 0 } , lens { 40 } } } } } ,
      { data ftable)"}}));
  const OwnedState state(ValidStructNew());
  std::string items;
  state->callbackUserData = &items;
  // collect_findings doesn't record the item, so this callback writes its type after the text. The
  // finding must point to the annotation, OBJ_SEQANNOT, and not to the alignment inside it.
  state->messageCallback = [](const ValidMessage& message, void* data) {
    *static_cast<std::string*>(data) +=
        message.text + (" " + std::to_string(message.item.item_type)) + "\n";
  };
  ValidateSeqEntry(entry.get(), state.get());
  EXPECT_EQ(items, "Record contains QUORL alignments " + std::to_string(OBJ_SEQANNOT) + "\n");
}

TEST(Messages, HaveRoomForALongLabel) {
  // Each round adds 16 characters, so the loop stops after 125 rounds at exactly 2000.
  std::string comment;
  while (comment.size() < 2000) comment += "\nwords and words";
  const OwnedEntry entry =
      read_entry(changed(kCleanRecord, {with_descriptor("comment \"" + comment + "\"")}));
  const OwnedState state(ValidStructNew());
  // Takes the third descriptor of the sequence as the object that the messages below are about. If
  // the record gets other descriptors, the two steps along the list must follow.
  SeqDescr* descriptor = record_of<Bioseq>(FindNthBioseq(entry.get(), 1))->descr->next->next;
  const LookAt here(state.get(), descriptor, nullptr);
  const auto post = [&](size_t length) {
    ValidErr(state.get(), SEV_ERROR, DescrError::Unknown, "%s", std::string(length, 'x').c_str());
  };
  {
    const CollectedPosts posts;
    // A posted text holds at most 1022 characters here, message and label together. A message of
    // 10 leaves room for a label that is cut and closed with ">", one of 1021 leaves room for the
    // ">" alone, and one of 1022 leaves none.
    for (const size_t length : {10, 1021, 1022}) post(length);
    const std::vector<std::string>& texts = CollectedPosts::texts();
    ASSERT_EQ(texts.size(), 3u);
    EXPECT_EQ(texts[0].size(), 1022u);
    EXPECT_TRUE(texts[0].ends_with(">"));
    EXPECT_EQ(texts[1], std::string(1021, 'x') + ">");
    EXPECT_EQ(texts[2], std::string(1022, 'x'));
  }
  // The callback gets the label apart from the text, and there it is not held to the 1022
  // characters of a post.
  size_t label = 0;
  state->callbackUserData = &label;
  state->messageCallback = [](const ValidMessage& message, void* data) {
    *static_cast<size_t*>(data) = std::strlen(message.label);
  };
  post(10);
  EXPECT_GT(label, 1500u);
}

TEST(Messages, AreCountedOverAllMembersOfACollection) {
  // The leading "Seq-entry ::= " is removed because the record becomes a member inside another
  // entry, where the type name may not be repeated.
  const std::string member =
      changed(kCleanRecord, {{"Seq-entry ::= ", ""}, {"coli gene\"", "coli gene;\""}});
  const auto renamed = [&](const std::string& number) { return renumbered(member, number); };
  const OwnedEntry entry = read_entry("Seq-entry ::= set { class kx , seq-set {\n" + renamed("1") +
                                      " ,\n" + renamed("2") + " ,\n" + renamed("3") + " } }\n");
  const OwnedState state(ValidStructNew());
  const std::string one = "2 BadPunctuation: Title descriptor ends in bad punctuation\n";
  EXPECT_EQ(findings(state.get(), entry.get()), one + one + one);
  // The count runs on through all three members instead of starting again at each.
  // ValidStructClear then sets it back to 0 but leaves the caller's callback in place.
  EXPECT_EQ(state->errorCounts[SEV_WARNING], 3);
  ValidStructClear(state.get());
  EXPECT_EQ(state->errorCounts[SEV_WARNING], 0);
  EXPECT_NE(state->messageCallback, nullptr);
}

TEST(Words, AreCheckedByTheCallersSpeller) {
  const OwnedEntry entry = read_entry(kCleanRecord);
  const OwnedState state(ValidStructNew());
  state->spellCheckCallback = SpellCallBack;
  // The speller reports a word by calling the function that it is handed. The word is a local
  // array because that function takes a writable char pointer.
  state->spellCheckFunc = [](char* text, ValidStruct::SpellCallback unknown) -> char* {
    char word[] = "shining";
    if (std::string(text).find(word) != std::string::npos) unknown(word);
    return nullptr;
  };
  EXPECT_EQ(findings(state.get(), entry.get()), "3 Spell: [ shining ]\n");
  // The same state and entry are checked twice, so the change from 3 to 2 in the severity comes
  // from this option alone.
  state->spellingAsWarning = true;
  EXPECT_EQ(findings(state.get(), entry.get()), "2 Spell: [ shining ]\n");
}

// The entry must be the same in all three runs. The middle one replaces the "1" among the bases in
// the record itself, so the last run finds nothing although patching is off again.
TEST(BadResidues, AreReplacedOnRequest) {
  const OwnedEntry entry = read_entry(changed(kCleanRecord, {{"CCGTATT", "C1GTATT"}}));
  const OwnedState state(ValidStructNew());
  EXPECT_NE(findings(state.get(), entry.get()), "");
  state->patchBadSequence = true;
  findings(state.get(), entry.get());
  state->patchBadSequence = false;
  EXPECT_EQ(findings(state.get(), entry.get()), "");
  EXPECT_EQ(FindIDForEntry(entry.get()), "lcl|dna");
}

// Of the two identifiers, the label takes the accession with its version and not the local one.
// Mode 0 describes the sequence, mode 1 gives the identifier, and mode 2 joins both with ": ".
TEST(SequenceLabels, NameTheirWorstIdentifier) {
  const OwnedEntry entry = read_entry(
      R"(Seq-entry ::= seq { id { local str "a" , mardeck { accession "AB123456" , version 2 } } ,
    inst { repr raw , mol dna , length 1500 } })");
  const auto label = [&](uint8_t mode) {
    char text[80] = "";
    // The returned size must equal the length of the text written, without the null at its end.
    const int16_t size = WorstBioseqLabel(record_of<Bioseq>(entry.get()), text, sizeof text, mode);
    EXPECT_EQ(size, int16_t(std::string(text).size()));
    return std::string(text);
  };
  EXPECT_EQ(label(0), "raw, dna len= 1500");
  EXPECT_EQ(label(1), "vq|AB123456.2|");
  EXPECT_EQ(label(2), "vq|AB123456.2|: raw, dna len= 1500");
}

}  // namespace
}  // namespace quorl
