/*
 * Checks that a sequence to which a record only refers is fetched when a job is set up, stays
 * locked while the job lives, and is still cached, but unlocked, afterwards. A fetch procedure
 * registered with the object manager supplies sequence 901, and two hooks give its accession and
 * note which lookups were asked for. The hooks are global, so the test takes them back at its end.
 */
#include <gtest/gtest.h>

#include "objects/location.h"
#include "objects/registry_hooks.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/load_cache.h"
#include "objmgr/sequence_hooks.h"
#include "objmgr/types_procs.h"
#include "runtime/text/text.h"
#include "tests/flatfile/printed_pages.h"

namespace quorl {
namespace {

constexpr int32_t kFar = 901;

int16_t fetch(ObjMgrProcControl* control) {
  const auto* id = static_cast<SeqId*>(control->input_data);
  if (id->choice != SEQID_KX || id->data.int_value != kFar) return OMRET_OK;
  // release() gives up ownership, since the entry has to outlive this call: the control block
  // hands it on.
  SeqEntry* entry = read_record(
                        "Seq-entry ::= seq { id { kx 901 } , inst { repr raw , mol dna , length 4 ,"
                        " seq-data iupacna \"TTTT\" } }")
                        .release();
  control->output_data = entry->data.pointer_value;
  control->output_entityID = ObjMgrGetEntityIDForChoice(entry);
  return OMRET_DONE;
}

TEST(FlatFile, FarSequencesStayForTheLifeOfAJob) {
  ObjMgrProcLoad(OMPROC_FETCH, "FarSequence", "", OBJ_SEQID, 0, OBJ_BIOSEQ, 0, nullptr, fetch, 0);
  SeqMgrSetAccnVerFunc(
      [](int32_t kx) { return kx == kFar ? Qel_StringSave("AC000901.3") : nullptr; });
  // Static, because the hook below captures nothing and couldn't reach a local variable.
  static uint32_t looked_up = 0;
  SeqMgrSetPreCache([](SeqEntry*, uint32_t kinds) { return int32_t(looked_up = kinds); });

  const OwnedEntry record = read_record(
      "Seq-entry ::= seq { id { mardeck { accession \"AB123456\" , version 2 } } ,"
      " inst { repr delta , mol dna , length 4 , ext delta {"
      " loc int { from 0 , to 3 , id kx 901 } } } }");
  FFOptions options;
  options.style = FLATSTYLE_CONTIG;
  options.locks = FLATLOCK_COMPONENTS | FLATLOOKUP_PRODUCTS | FLATLOOKUP_OTHER;
  SeqId far{};
  far.choice = SEQID_KX;
  far.data.int_value = kFar;
  {
    const auto job = asn2vqbk_setup(record_of<Bioseq>(record.get()), nullptr, nullptr, options);
    ASSERT_TRUE(job);
    ASSERT_NE(BioseqFindCore(&far), nullptr);
    EXPECT_EQ(SeqMgrGetOmdpForBioseq(BioseqFindCore(&far))->lockcnt, 1);
  }
  // The sequence is still found after the job; its lock count has gone back from 1 to 0.
  EXPECT_EQ(SeqMgrGetOmdpForBioseq(BioseqFindCore(&far))->lockcnt, 0);
  EXPECT_EQ(looked_up, FAR_PRODUCTS | FAR_OTHER);
  const std::string page = printed(record.get(), options);
  EXPECT_NE(page.find("CONTIG      join(AC000901.3:1..4)\n"), page.npos) << page;

  SeqMgrSetAccnVerFunc(nullptr);
  SeqMgrSetPreCache(nullptr);
  ObjMgrFreeCache(kAllLoaded);
}

}  // namespace
}  // namespace quorl
