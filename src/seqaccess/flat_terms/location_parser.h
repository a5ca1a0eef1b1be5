// Reads the location text of flat files, such as "complement(join(12..78,AB123456.1:134..>202))".
#pragma once

#include <cstdint>
#include <string_view>

#include "objects/forward.h"

namespace quorl {

// What a text says beside its location.
struct LocationReading {
  bool keep_raw = false;  // the location doesn't say all that the text does, or had errors
  bool sites = false;     // it names the sites of a citation
  int32_t errors = 0;
};

// How the version behind an accession is read.
enum class AccessionVersion {
  in_accession,  // "AB123456.1" is the accession
  none,          // an error
  separate,      // accession "AB123456", version 1
};

// The location as a new record; null when there is none, or anything was wrong. Positions without
// an accession lie on `id`, which may be null. Each error is posted.
SeqLoc* Qel_gbparseint(std::string_view text, const SeqId* id, LocationReading* reading,
                       AccessionVersion version = AccessionVersion::in_accession);

// Gets each message of the calling thread's parses, with what was read up to the fault. Null posts
// them. Gives the one before.
using LocationErrorHandler = void (*)(const char* message, const char* context);
LocationErrorHandler Qel_install_gbparse_error_handler(LocationErrorHandler handler);

// Tells the length of a sequence, 0 if unknown, so that positions can be checked. Null: no check.
struct LocationRange {
  int32_t (*length)(void* data, const SeqId* id) = nullptr;
  void* data = nullptr;
};
LocationRange Qel_install_gbparse_range_func(LocationRange range);

}  // namespace quorl
