// Text reports of what the object manager holds, for those who look for a fault.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>

#include "objmgr/registry.h"

namespace quorl {

// One line for each registered record. Without a file it is appended to "ObjMgr.log".
void ObjMgrDump(std::FILE* file, const char* title);

// The manager, the top records and those inside them, with their flags and user data.
void ObjMgrReportProc(std::FILE* file);
void ObjMgrReportFunc(const char* path);  // creates the file

// One record; as the holder of a selected item, or with its number in a report.
void ReportOnEntity(const ObjMgrData* record, ObjMgr*, bool selected, uint32_t item_id,
                    uint16_t item_type, int32_t number, std::FILE* file);

// "HighID     3  NumIDs     3  TotObj     7  TempObj     0", cut to the size.
bool ObjMgrStatusString(char* buffer, size_t size);

}  // namespace quorl
