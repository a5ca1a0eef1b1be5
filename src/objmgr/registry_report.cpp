#include "objmgr/registry_report.h"

#include <algorithm>
#include <iterator>
#include <string>
#include <vector>

#include "objects/entry.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objmgr/entity_ids.h"
#include "objmgr/manager.h"
#include "objmgr/user_data.h"
#include "runtime/files/files.h"
#include "runtime/files/owned_file.h"
#include "runtime/record.h"

namespace quorl {

namespace {

constexpr const char* kTypeNames[] = {
    "OBJ_ALL",
    "OBJ_SEQENTRY",
    "OBJ_BIOSEQ",
    "OBJ_BIOSEQSET",
    "OBJ_SEQDESC",
    "OBJ_SEQANNOT",
    "OBJ_ANNOTDESC",
    "OBJ_SEQFEAT",
    "OBJ_SEQALIGN",
    "OBJ_SEQGRAPH",
    "OBJ_SEQSUB",
    "OBJ_SUBMIT_BLOCK",
    "OBJ_SEQSUB_CONTACT",
    "13",
    "OBJ_BIOSEQ_MAPFEAT",
    "OBJ_BIOSEQ_SEG",
    "OBJ_SEQHIST",
    "OBJ_SEQHIST_ALIGN",
    "OBJ_BIOSEQ_DELTA",
    "19",
    "OBJ_PUB",
    "OBJ_SEQFEAT_CIT",
    "OBJ_SEQSUB_CIT",
    "OBJ_PHARLIT_ENTRY",
    "OBJ_PUB_SET",
    "OBJ_SEQLOC",
    "OBJ_SEQID",
    "OBJ_SEQCODE",
    "OBJ_SEQCODE_SET",
    "OBJ_GENETIC_CODE",
    "OBJ_GENETIC_CODE_SET",
    "OBJ_TEXT_REPORT",
    "OBJ_FASTA",
    "OBJ_TULMEX_PICTURE",
    "OBJ_PROJECT",
};
static_assert(std::size(kTypeNames) == OBJ_MAX);

constexpr const char* kProcedureNames[] = {
    "0",           "OMPROC_OPEN",    "OMPROC_DELETE", "OMPROC_VIEW",  "OMPROC_EDIT",
    "OMPROC_SAVE", "OMPROC_CUT",     "OMPROC_COPY",   "OMPROC_PASTE", "OMPROC_ANALYZE",
    "OMPROC_FIND", "OMPROC_REPLACE", "OMPROC_FILTER", "OMPROC_FETCH"};

constexpr const char* kLoadStates[] = {"TL_NOT_TEMP", "TL_LOADED", "TL_CACHED"};

// The name of a code, or a line that says that there is none.
template <size_t size>
void print_name(std::FILE* file, const char* label, const char* unknown,
                const char* const (&names)[size], int code) {
  if (code >= 0 && size_t(code) < size) {
    std::fprintf(file, "%s %s\n", label, names[code]);
  } else {
    std::fprintf(file, "%s %d\n", unknown, code);
  }
}

void PrintABool(std::FILE* file, const char* text, bool value) {
  std::fprintf(file, "%s %s\n", text, value ? "TRUE" : "FALSE");
}

long number_of(const void* pointer) {
  return static_cast<long>(reinterpret_cast<intptr_t>(pointer));
}

std::string name_of(const Bioseq* sequence) {
  return sequence->id ? seqid_text(sequence->id, SEQID_TEXT_FASTA_LONG) : "";
}

size_t loaded_count(const ObjMgr& manager) { return manager.idle.size() + manager.busy.size(); }

std::vector<const Registered*> by_address(const ObjMgr& manager) {
  std::vector<const Registered*> all;
  for (const auto& [data, record] : manager.records) all.push_back(&record);
  std::ranges::sort(all, std::less<>(), &Registered::dataptr);
  return all;
}

void report(std::FILE* file) {
  const Hold manager;
  std::fprintf(file, "Object Manager\n\n");
  std::fprintf(file, "  HighestEntityID %zu\n", manager->entities.size() - 1);
  std::fprintf(file, "  Totobj %zu\n", manager->records.size());
  std::fprintf(file, "  Currobj %zu\n", manager->records.size());
  std::fprintf(file, "  Maxtemp %zu\n", kKeptUnlocked);
  std::fprintf(file, "  Tempcnt %zu\n", loaded_count(manager));
  std::fprintf(file, "  Hold %d\n", manager->hold);
  PrintABool(file, "  Reaping", manager->reaping > 0);
  PrintABool(file, "  Is_write_locked", manager->levels > 0);
  std::fprintf(file, "\n");
  const std::vector<const Registered*> all = by_address(manager);
  for (const bool inner : {false, true}) {
    for (size_t i = 0; i < all.size(); ++i) {
      if ((all[i]->parentptr != nullptr) != inner) continue;
      ReportOnEntity(all[i], manager, false, 0, 0, int32_t(i + 1), file);
    }
  }
}

}  // namespace

void ObjMgrDump(std::FILE* file, const char* title) {
  const OwnedFile log(file ? nullptr : Qel_FileOpen("ObjMgr.log", "a"));
  if (!file) file = log.get();
  if (!file) return;
  const Hold manager;
  const std::vector<const Registered*> all = by_address(manager);
  std::fprintf(file, "\n%s currobj=%zu tempcnt=%zu\n", title ? title : "", all.size(),
               loaded_count(manager));
  int slot = 0;
  for (const Registered* record : all) {
    // Each line has always ended in "ld", and whoever reads such logs may count on it.
    std::fprintf(file, "[%d] [%d %d %ld] [%d %ld] %ld (%d) %lluld\n", slot++, record->EntityID,
                 record->datatype, number_of(record->dataptr), record->parenttype,
                 number_of(record->parentptr), number_of(record->choice), record->lockcnt,
                 static_cast<unsigned long long>(record->number));
    if (record->datatype != OBJ_BIOSEQ) continue;
    const auto* sequence = static_cast<const Bioseq*>(record->dataptr);
    std::fprintf(file, "[%s %ld]\n", name_of(sequence).c_str(), number_of(sequence));
  }
}

void ObjMgrReportProc(std::FILE* file) {
  if (file) report(file);
}

void ObjMgrReportFunc(const char* path) {
  std::FILE* file = Qel_FileOpen(path, "w");
  if (!file) return;
  report(file);
  Qel_FileClose(file);
}

void ReportOnEntity(const ObjMgrData* record, ObjMgr*, bool selected, uint32_t item_id,
                    uint16_t item_type, int32_t number, std::FILE* file) {
  if (!record || !file) return;
  if (selected) {
    std::fprintf(file, "Data Element\n\n  EntityID %d selected\n  ItemID %u, Itemtype %d\n",
                 record->EntityID, item_id, item_type);
  } else {
    std::fprintf(file, "%s Data Element %d\n\n  EntityID %d\n", record->parentptr ? "Inner" : "Top",
                 number, record->EntityID);
  }
  if (record->datatype >= OBJ_MAX) {
    std::fprintf(file, "  Unregistered datatype %d\n", record->datatype);
  } else {
    std::fprintf(file, "  Datatype %s", kTypeNames[record->datatype]);
    if (record->datatype == OBJ_BIOSEQ) {
      const auto* sequence = static_cast<const Bioseq*>(record->dataptr);
      std::fprintf(file, " %s, length %d", name_of(sequence).c_str(), sequence->length);
    } else if (record->datatype == OBJ_BIOSEQSET) {
      std::fprintf(file, " class %d", static_cast<const BioseqSet*>(record->dataptr)->class_);
    }
    std::fprintf(file, "\n");
  }
  std::fprintf(file, "  Lockcnt %d\n", record->lockcnt);
  print_name(file, "  Tempload", "  Unrecognized tempload", kLoadStates, record->tempload);
  PrintABool(file, "  Clipboard", record->clipboard);
  PrintABool(file, "  Dirty", record->dirty);
  PrintABool(file, "  Being_freed", record->being_freed);
  PrintABool(file, "  Free", false);  // no record is, but its line belongs to the report
  std::fprintf(file, "\n");
  for (const ObjMgrUserData& data : each(record->userdata)) {
    print_name(file, "    Proctype", "    Unrecognized proctype", kProcedureNames, data.proctype);
    std::fprintf(file, "    Procid %d\n    Userkey %d\n\n", data.procid, data.userkey);
  }
}

bool ObjMgrStatusString(char* buffer, size_t size) {
  if (!buffer || size == 0) return false;
  const Hold manager;
  std::snprintf(buffer, size, "HighID %5zu  NumIDs %5d  TotObj %5zu  TempObj %5zu",
                manager->entities.size() - 1, ObjMgrCountAssignedEntityIDs(),
                manager->records.size(), loaded_count(manager));
  return true;
}

}  // namespace quorl
