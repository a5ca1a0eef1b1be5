// The item types with their operations, and the procedures that other folders offer: above all
// those that fetch a record which is not in memory.
#pragma once

#include <cstdint>

#include "objmgr/registry.h"

namespace quorl {

struct ObjMgrType {
  uint16_t datatype;    // OBJ_...
  const char* asnname;  // "Seq-entry"
  const char* label;    // short
  const char* name;     // longer
  AsnType* atp;
  RecordNew newfunc;
  RecordAsnRead asnread;
  RecordAsnWrite asnwrite;
  RecordFree freefunc;
  RecordLabel labelfunc;      // never null
  RecordSubtype subtypefunc;  // never null
};

// Registers a type; its code, or 0 when there can't be such a type. The texts are copied, and a
// type without a function for labels or subtypes gets the usual one.
uint16_t ObjMgrTypeAdd(const ObjMgrType& type);
// By code, else by ASN.1 name, else by name; null when there is none. The manager may be null.
const ObjMgrType* ObjMgrTypeFind(ObjMgr*, uint16_t type, const char* asn_name, const char* name);
const ObjMgrType* ObjMgrTypeFindNext(ObjMgr*, const ObjMgrType* last);  // in the order of codes
bool ObjMgrTypeSetLabelFunc(uint16_t type, RecordLabel);
int16_t ObjMgrDefaultLabelFunc(const void* data, char* buffer, int16_t length, uint8_t kind);
int16_t ObjMgrDefaultSubTypeFunc(const void* data);  // 0
// Is a record of type `kind` meant by a request for `type`? 1 the same, 2 a part of it, 0 no.
int ObjMgrMatch(uint16_t type, uint16_t kind);

enum : uint16_t {
  OMPROC_OPEN = 1,
  OMPROC_DELETE,
  OMPROC_VIEW,
  OMPROC_EDIT,
  OMPROC_SAVE,
  OMPROC_CUT,
  OMPROC_COPY,
  OMPROC_PASTE,
  OMPROC_ANALYZE,
  OMPROC_FIND,
  OMPROC_REPLACE,
  OMPROC_FILTER,
  OMPROC_FETCH
};

// What procedures and listeners answer.
enum : int16_t {
  OMRET_ERROR = 0,   // an error was posted; the next one is tried
  OMRET_OK = 1,      // not handled; the next one is tried
  OMRET_DELETE = 2,  // a listener that wants to be removed
  OMRET_DONE = 3,
};

struct ObjMgrProcControl;
using ObjMgrProcFunc = int16_t (*)(ObjMgrProcControl*);

struct ObjMgrProc {
  uint16_t proctype;  // OMPROC_...
  uint16_t procid;    // from 1, in the order of registration
  const char *procname, *proclabel, *submenu;
  uint16_t inputtype, subinputtype;    // OBJ_..., 0 for any
  uint16_t outputtype, suboutputtype;  // OBJ_..., 0 for any
  void* procdata;                      // the registrant's own
  ObjMgrProcFunc func;
  int16_t priority;  // higher runs first; INT16_MAX never
};

// The question to a procedure and its answer.
//
// A fetch procedure gets the wanted SeqId in input_data. It builds the record, registers its entry
// (SeqMgrSeqEntry), and gives the sequence in output_data and its entity in output_entityID. User
// data (its own procid, OMPROC_FETCH, key 0) on that entity may hold what it needs to load the same
// record again: for such a call input_entityID is the entity, 0 otherwise.
struct ObjMgrProcControl {
  bool whole;  // the input is a whole entity
  void *input_data, *input_choice;
  uint16_t input_entityID, input_itemtype, input_choicetype;
  uint32_t input_itemID;
  void *output_data, *output_choice;
  uint16_t output_entityID, output_itemtype, output_choicetype;
  uint32_t output_itemID;
  const ObjMgrProc* proc;
  bool no_reload;
};

// Registers a procedure and returns its procid. The texts are copied. Priority 0 means before all
// earlier ones for the same types.
uint16_t ObjMgrProcAdd(const ObjMgrProc& proc, int16_t priority);
// The same, unless one of that type and name is registered already: then it gives that one's.
uint16_t ObjMgrProcLoad(uint16_t proctype, const char* procname, const char* proclabel,
                        uint16_t inputtype, uint16_t subinputtype, uint16_t outputtype,
                        uint16_t suboutputtype, void* procdata, ObjMgrProcFunc, int16_t priority);
uint16_t ObjMgrProcLoadEx(uint16_t proctype, const char* procname, const char* proclabel,
                          uint16_t inputtype, uint16_t subinputtype, uint16_t outputtype,
                          uint16_t suboutputtype, void* procdata, ObjMgrProcFunc, int16_t priority,
                          const char* submenu);

// By procid, else by name and type (0 for any). Procedures are never unregistered; the registrant
// may change procdata.
ObjMgrProc* ObjMgrProcFind(ObjMgr*, uint16_t procid, const char* procname, uint16_t proctype);
uint16_t ObjMgrGetProcID(ObjMgr*, const char* procname, uint16_t proctype);
// The next procedure in the order of priority; 0 matches any type.
ObjMgrProc* ObjMgrProcFindNext(ObjMgr*, uint16_t proctype, uint16_t inputtype, uint16_t outputtype,
                               const ObjMgrProc* last);

// Asks the procedures that open records of a type (OMPROC_OPEN) until one is done. The last answer.
int16_t ObjMgrProcOpen(ObjMgr*, uint16_t outputtype);

// A copy of the record and of all that it holds; null when its type can't be written.
void* ObjMgrMemCopy(uint16_t type, const void* data);
// Free a record through its type's destructor. Always false.
bool ObjMgrFree(uint16_t type, void* data);
bool ObjMgrFreeByEntityID(uint16_t entity);

}  // namespace quorl
