/*
 * Checks that a record is reported when its accession differs from the one a repository holds
 * under the same kx number. A lookup function set at the start answers for number 77 alone, and
 * each check then writes identifiers into a known record, validates it and compares the findings.
 */
#include "objects/ids/seqid.h"
#include "objmgr/sequence_hooks.h"
#include "runtime/lists/value_node.h"
#include "tests/validator/clean_record.h"
#include "tests/validator/findings.h"

namespace quorl {
namespace {

TEST(Repository, RemembersTheIdentifiersOfARecord) {
  SeqMgrSetSeqIdSetFunc([](int32_t number) -> SeqId* {
    if (number != 77) return nullptr;
    std::string text = "Seq-id ::= mardeck { accession \"AB123456\" , version 1 }";
    AsnIoMem* in = AsnIoMemOpen("r", text.data(), text.size());
    SeqId* id = SeqIdAsnRead(in->stream, nullptr);
    AsnIoMemClose(in);
    // The kx id is linked behind the accession, so the answer is a chain of two ids.
    id->next = ValNodeAddInt(nullptr, SEQID_KX, 77);
    return id;
  });
  const auto findings_for = [](const char* ids) {
    std::string record = kCleanRecord;
    const std::string own = "id { local str \"dna\" }";
    record.replace(record.find(own), own.size(),
                   "id { local str \"dna\" , " + std::string(ids) + " }");
    const OwnedEntry entry = read_entry(record);
    const OwnedState state(ValidStructNew());
    state->validateIdSet = true;
    return findings(state.get(), entry.get());
  };
  EXPECT_EQ(findings_for(R"(mardeck { accession "AB123456" , version 1 } , kx 77)"), "");
  // The lookup gives null for 78, so there is nothing to compare and no finding.
  EXPECT_EQ(findings_for(R"(mardeck { accession "AB123456" , version 1 } , kx 78)"), "");
  EXPECT_EQ(findings_for(R"(mardeck { accession "AB123457" , version 1 } , kx 77)"),
            "2 UnexpectedIdentifierChange: New accession (vq|AB123457.1|) does not match one in "
            "Zorv sequence repository (vq|AB123456.1|) on kx (77)\n");
  // The hook would otherwise stay set for later tests; EXPECT lets a failed check still reach this
  // line.
  SeqMgrSetSeqIdSetFunc(nullptr);
}

}  // namespace
}  // namespace quorl
