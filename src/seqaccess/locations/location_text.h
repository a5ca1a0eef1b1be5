// Locations, points and uncertain positions as the system's compact text, such as
// "(vq|X00001.1|:11-21, c41-31)". Printed positions are 1-based.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

#include "objects/location.h"

namespace quorl {

std::string location_text(const SeqLoc* location, bool use_best_id = false);
// A position with its uncertainty; a mark stands on the outer side of an interval.
std::string position_text(const IntFuzz* fuzz, int32_t position, bool right_end);

// The same as new strings, null for a null location.
char* SeqLocPrint(const SeqLoc* location);
char* SeqLocPrintUseBestID(const SeqLoc* location);
char* SeqLocPrintEx(const SeqLoc* location, bool use_best_id);
// Appends a chain of locations and gives the last identifier written, which is not repeated.
SeqId* SeqLocPrintProc(const SeqLoc* chain, ByteStore* store, bool first, const SeqId* last_id,
                       bool use_best_id);
void BSstring(ByteStore* store, const char* text);

// Into the caller's buffer; the identifier that was used, or null.
SeqId* SeqPointPrint(const SeqPnt* point, char* buffer, const SeqId* last_id);
SeqId* SeqPointWrite(const SeqPnt* point, char* buffer, const SeqId* last_id, int16_t size);
SeqId* SeqPointWriteEx(const SeqPnt* point, char* buffer, const SeqId* last_id, int16_t size,
                       bool use_best_id);
void IntFuzzPrint(const IntFuzz* fuzz, int32_t position, char* buffer, bool right_end);

}  // namespace quorl
