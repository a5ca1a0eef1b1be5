/*
 * Checks the texts that describe the object manager's state: the full report, the report on one
 * record, the dump and the short status line. The text is caught through printed, which runs a
 * function that writes to a file and returns what was written. Other records may be registered at
 * the same time, so the tests look for passages instead of comparing whole reports. The last test
 * covers the removal of an entity's remaining views.
 */
#include "objmgr/registry_report.h"

#include <gtest/gtest.h>

#include <regex>
#include <string>

#include "objmgr/entity_ids.h"
#include "objmgr/types_procs.h"
#include "objmgr/user_data.h"
#include "runtime/files/printed.h"
#include "runtime/record.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

TEST(RegistryReport, TellsOfRecordsAndTheirUserData) {
  const OwnedEntry entry = make_sequence("lcl|reported", "ACGT");
  const uint16_t entity = ObjMgrGetEntityIDForChoice(entry.get());
  ObjMgrAddUserData(entity, 3, OMPROC_VIEW, 9);
  // Procedure type 14 has no name in the report, so its number is printed instead.
  ObjMgrAddUserData(entity, 4, 14, 0);
  const std::string number = std::to_string(entity);
  const std::string expected =
      "  EntityID " + number + "\n  Datatype OBJ_BIOSEQ lcl|reported, length 4\n" +
      "  Lockcnt 0\n  Tempload TL_NOT_TEMP\n  Clipboard FALSE\n  Dirty FALSE\n"
      "  Being_freed FALSE\n  Free FALSE\n\n"
      "    Proctype OMPROC_VIEW\n    Procid 3\n    Userkey 9\n\n"
      "    Unrecognized proctype 14\n    Procid 4\n    Userkey 0\n\n";
  const std::string all = printed(ObjMgrReportProc);
  EXPECT_TRUE(all.starts_with("Object Manager\n\n  HighestEntityID ")) << all;
  EXPECT_NE(all.find(expected), all.npos) << all;
  EXPECT_NE(all.find("  Hold 0\n  Reaping FALSE\n  Is_write_locked TRUE\n\n"), all.npos) << all;

  // This record is filled by hand and never registered, which lets the report meet values without
  // a name. Everything not set here is zero.
  ObjMgrData unknown{};
  unknown.tempload = 3;
  unknown.datatype = 99;
  // With the flag set, the entity is marked as selected and the item 5 of type 7 is printed below
  // it.
  const std::string one =
      printed([&](std::FILE* file) { ReportOnEntity(&unknown, nullptr, true, 5, 7, 0, file); });
  EXPECT_TRUE(
      one.starts_with("Data Element\n\n  EntityID 0 selected\n  ItemID 5, Itemtype 7\n"
                      "  Unregistered datatype 99\n"));
  EXPECT_NE(one.find("  Unrecognized tempload 3\n"), one.npos);
  const ObjMgrData untyped{};
  // A last argument of 1 instead of 0 changes the heading to a numbered top element, and a
  // datatype of 0 is reported as OBJ_ALL.
  const std::string top =
      printed([&](std::FILE* file) { ReportOnEntity(&untyped, nullptr, false, 0, 0, 1, file); });
  EXPECT_TRUE(top.starts_with("Top Data Element 1\n\n  EntityID 0\n  Datatype OBJ_ALL\n")) << top;

  const std::string dump = printed([](std::FILE* file) { ObjMgrDump(file, "now"); });
  // Addresses and most numbers differ from run to run, so the pattern fixes only the layout, the
  // entity number and the identifier. The repeated group in the middle skips lines about other
  // records.
  EXPECT_TRUE(std::regex_search(
      dump,
      std::regex("\nnow currobj=\\d+ tempcnt=0\n(.*\n)*\\[\\d+\\] \\[" + number +
                 " 2 -?\\d+\\] \\[0 0\\] -?\\d+ \\(0\\) \\d+ld\n\\[lcl\\|reported -?\\d+\\]\n")))
      << dump;

  char status[20];
  EXPECT_TRUE(ObjMgrStatusString(status, sizeof status));
  EXPECT_TRUE(std::string(status).starts_with("HighID "));
  // A buffer of size 0 has no room even for the closing null, and the call reports failure.
  EXPECT_FALSE(ObjMgrStatusString(status, 0));
}

TEST(RegistryReport, TheLastViewsGoTogether) {
  const OwnedEntry entry = make_sequence("lcl|viewed", "ACGT");
  const uint16_t entity = ObjMgrGetEntityIDForChoice(entry.get());
  const uint16_t desktop = ObjMgrProcLoad(
      OMPROC_EDIT, "ZORV DeskTop", "", 0, 0, 0, 0, nullptr,
      [](ObjMgrProcControl*) { return int16_t{OMRET_OK}; }, 0);
  ObjMgrAddUserData(entity, desktop, OMPROC_EDIT, 1);
  // The number after the desktop's merely stands for a different procedure; none is loaded for it
  // here.
  ObjMgrAddUserData(entity, uint16_t(desktop + 1), OMPROC_VIEW, 1);
  // The view of the other procedure is still there, so the desktop's user data stays. Once that
  // view is removed, the same call takes the desktop's data too.
  DeleteRemainingViews(entity);
  // Zeros for the procedure type and the user key match whatever was stored, here OMPROC_EDIT and
  // 1.
  EXPECT_NE(ObjMgrGetUserData(entity, desktop, 0, 0), nullptr);
  ObjMgrFreeUserData(entity, uint16_t(desktop + 1), 0, 0);
  DeleteRemainingViews(entity);
  EXPECT_EQ(ObjMgrGetUserData(entity, desktop, 0, 0), nullptr);
}

}  // namespace
}  // namespace quorl
