// Sorted indexes: from a key to its data with a look at one page of a large file.
//
// The data file holds all records in the order of their keys, the index file the first record of
// each page. Keys are numbers (kx to OID) or texts (identifier to OID).
//
// Any number of threads may search one object at once. Building an index and closing it are for one
// thread alone.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <vector>

#include "seqdb/mapped_file.h"

namespace quorl {

enum ISAMKind : uint32_t {
  kNumericIsam = 0,      // records of a key and its data, both 32-bit numbers
  kNumericKeysIsam = 1,  // keys alone
  kStringIsam = 2,       // lines of a key, Ctrl-B and its data
  kTermIsam = 3,         // the same with lists of records for each term: term_index.h
};

inline constexpr char kIsamDataMark = '\x02';  // between key and data of a text record

// What the functions give. Numbers below 0 are failures.
enum ISAMStatus : int32_t {
  kIsamFound = 0,  // and every other success
  kIsamNotFound = 1,
  kIsamNoFile = -3,
  kIsamWrongKind = -4,  // not a function for this kind of index
  kIsamUnsorted = -6,   // or a key occurs twice
  kIsamBadArgument = -8,
  kIsamBadVersion = -10,
  kIsamOtherKind = -11,    // the index file is of another kind than the object
  kIsamOtherLength = -12,  // the data file is not the one that the index was built from
  kIsamNoTermInfo = -13,
  kIsamBadTerms = -14,
  kIsamFailed = -99,
};

// The contents of an index that is open for searching.
struct ISAMFiles {
  MFILE index, data;
  int32_t num_terms = 0;    // records
  int32_t num_samples = 0;  // pages
  int32_t page_size = 0;    // records of a page
  uint32_t option = 0;      // whatever the builder stored

  // Inside the index file. Texts have tables of where each page begins in the data file and where
  // its sample begins in the index file, both with one entry more for the end.
  std::span<const uint8_t> samples;
  std::span<const uint8_t> page_offsets, sample_offsets;
};

struct ISAMObject {
  ISAMKind kind;
  std::string data_file, index_file;

  // For building.
  bool check_non_unique = true;  // report keys that are out of order or occur twice
  bool data_sorted = false;      // the data need no such check

  // Opened by the first search.
  std::atomic<const ISAMFiles*> open{nullptr};
  std::mutex opening;

  ~ISAMObject() { delete open.load(); }
};

// The index file's default name is that of the data file with ".nisam" or ".isam". Null without a
// data file name.
ISAMObject* ISAMObjectNew(ISAMKind kind, const char* data_file, const char* index_file = nullptr);
ISAMObject* ISAMObjectFree(ISAMObject* object);  // null

// Builds the index file from the data file. Page size 0 is the usual one.
int32_t ISAMMakeIndex(ISAMObject* object, int32_t page_size, uint32_t option);
// Indexes can't be changed, only built anew: always kIsamWrongKind.
inline int32_t ISAMUpdateDatabase(ISAMObject*) { return kIsamWrongKind; }
inline void ISAMSetDataSorted(ISAMObject* object) { object->data_sorted = true; }
inline void ISAMSetCheckForNonUnique(ISAMObject* object, bool check) {
  object->check_non_unique = check;
}

// Searches open the index by themselves; this tells whether it can be opened.
int32_t ISAMInitSearch(ISAMObject* object);
void ISAMUninitSearch(ISAMObject* object);
int32_t ISAMGetIdxOption(ISAMObject* object, uint32_t* option);
int32_t ISAMNumTerms(ISAMObject* object, int32_t* count);

// Numbers. An index of keys alone gives the number of the record as data. Results may be null. A
// key that isn't found sets them to 1.
int32_t NISAMSearch(ISAMObject* object, uint32_t key, uint32_t* data, uint32_t* record);
// Several keys, each with its results; stops at the first failure, which it gives.
int32_t NISAMSearchList(ISAMObject* object, std::span<const uint32_t> keys, uint32_t* data,
                        uint32_t* records);
// The records from first to last, both inclusive.
int32_t NISAMFindKeys(ISAMObject* object, int32_t first, int32_t last, uint32_t* keys,
                      uint32_t* data);
int32_t NISAMFindKey(ISAMObject* object, int32_t record, uint32_t* key, uint32_t* data);

// Texts. Letters are compared without regard to case, and blanks behind a stored key don't count.
enum ISAMMatch : int {
  kMatchWholeKey = 0,
  kMatchNearest = 1,  // also keys that begin with the term, else the first key behind it
  kMatchPrefix = 2,   // also keys that begin with the term
};
// A record that matches: of several with the same key one that begins a page, if any does, else the
// first. Results may be null.
int32_t SISAMSearch(ISAMObject* object, const char* term, std::string* data,
                    ISAMMatch match = kMatchWholeKey, std::string* key = nullptr,
                    int32_t* record = nullptr);
// The numbers stored with all records of a key; -1 for other data.
int32_t SISAMFindAllData(ISAMObject* object, const char* term, std::vector<int32_t>* numbers);

}  // namespace quorl
