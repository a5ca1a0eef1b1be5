#include "objmgr/types_procs.h"

#include <algorithm>
#include <limits>

#include "objects/entry.h"
#include "objmgr/entity_ids.h"
#include "objmgr/manager.h"
#include "runtime/asn/stream_copy.h"
#include "runtime/errors/error_post.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

// Procedures with these priorities, and those beyond, never run.
constexpr int16_t kOffBelow = -32766, kOffAbove = 32767;

bool any_or(uint16_t wanted, uint16_t is) { return wanted == 0 || wanted == is; }

}  // namespace

uint16_t ObjMgrTypeLoad(uint16_t type, const char* asn_name, const char* label, const char* name,
                        AsnType* node, RecordNew make, RecordAsnRead read, RecordAsnWrite write,
                        RecordFree free, RecordLabel label_record, RecordSubtype subtype) {
  return ObjMgrTypeAdd({.datatype = type,
                        .asnname = asn_name,
                        .label = label,
                        .name = name,
                        .atp = node,
                        .newfunc = make,
                        .asnread = read,
                        .asnwrite = write,
                        .freefunc = free,
                        .labelfunc = label_record,
                        .subtypefunc = subtype});
}

uint16_t ObjMgrTypeAdd(const ObjMgrType& type) {
  if (type.datatype == 0 || type.datatype >= OBJ_MAX) {
    post_error("ObjMgr", SEV_ERROR, 0, 0, "ObjMgrTypeAdd: Can't register new object types yet");
    return 0;
  }
  const Hold manager;
  const auto place = std::ranges::find_if(
      manager->types, [&](const auto& other) { return other.datatype >= type.datatype; });
  ObjMgrType& added = *manager->types.insert(place, type);
  for (const char** text : {&added.asnname, &added.label, &added.name}) {
    *text = Qel_StringSave(*text);
  }
  if (!added.labelfunc) added.labelfunc = ObjMgrDefaultLabelFunc;
  if (!added.subtypefunc) added.subtypefunc = ObjMgrDefaultSubTypeFunc;
  return type.datatype;
}

const ObjMgrType* ObjMgrTypeFind(ObjMgr*, uint16_t type, const char* asn_name, const char* name) {
  const Hold manager;
  auto find = [&]() -> const ObjMgrType* {
    for (const ObjMgrType& known : manager->types) {
      if (type       ? known.datatype == type
          : asn_name ? Qel_StringCmp(known.asnname, asn_name) == 0
                     : name && Qel_StringCmp(known.name, name) == 0) {
        return &known;
      }
    }
    return nullptr;
  };
  const ObjMgrType* known = find();
  // Types are registered when their modules are loaded, which not every program does at its start.
  if (!known && SeqSetAsnLoad()) known = find();
  return known;
}

const ObjMgrType* ObjMgrTypeFindNext(ObjMgr*, const ObjMgrType* last) {
  const Hold manager;
  auto next = manager->types.begin();
  if (last) {
    next = std::ranges::find_if(manager->types, [=](const auto& type) { return &type == last; });
    if (next != manager->types.end()) ++next;
  }
  return next == manager->types.end() ? nullptr : &*next;
}

bool ObjMgrTypeSetLabelFunc(uint16_t type, RecordLabel label) {
  const Hold manager;
  const auto known = std::ranges::find(manager->types, type, &ObjMgrType::datatype);
  if (known == manager->types.end()) return false;
  known->labelfunc = label;
  return true;
}

int16_t ObjMgrDefaultLabelFunc(const void* data, char* buffer, int16_t length, uint8_t) {
  if (!buffer || length <= 0) return 0;
  const Hold manager;
  const ObjMgrData* record = ObjMgrFindByData(manager, data);
  const ObjMgrType* type =
      record ? ObjMgrTypeFind(manager, record->datatype, nullptr, nullptr) : nullptr;
  const char* text = !type         ? "NoLabel"
                     : type->label ? type->label
                     : type->name  ? type->name
                                   : type->asnname;
  Qel_StringNCpy_0(buffer, text, size_t(length));
  return int16_t(Qel_StringLen(buffer));
}

int16_t ObjMgrDefaultSubTypeFunc(const void*) { return 0; }

int ObjMgrMatch(uint16_t type, uint16_t kind) {
  if (type == kind) return 1;
  switch (type) {
    case OBJ_SEQENTRY:
      return kind == OBJ_BIOSEQ || kind == OBJ_BIOSEQSET ? 2 : 0;
    case OBJ_SEQANNOT:
      return kind == OBJ_SEQFEAT || kind == OBJ_SEQALIGN || kind == OBJ_SEQGRAPH ? 2 : 0;
    case OBJ_SEQCODE_SET:
      return kind == OBJ_SEQCODE ? 2 : 0;
    case OBJ_GENETIC_CODE_SET:
      return kind == OBJ_GENETIC_CODE ? 2 : 0;
    default:
      return 0;
  }
}

uint16_t ObjMgrProcLoad(uint16_t proctype, const char* procname, const char* proclabel,
                        uint16_t inputtype, uint16_t subinputtype, uint16_t outputtype,
                        uint16_t suboutputtype, void* procdata, ObjMgrProcFunc func,
                        int16_t priority) {
  return ObjMgrProcLoadEx(proctype, procname, proclabel, inputtype, subinputtype, outputtype,
                          suboutputtype, procdata, func, priority, nullptr);
}

uint16_t ObjMgrProcLoadEx(uint16_t proctype, const char* procname, const char* proclabel,
                          uint16_t inputtype, uint16_t subinputtype, uint16_t outputtype,
                          uint16_t suboutputtype, void* procdata, ObjMgrProcFunc func,
                          int16_t priority, const char* submenu) {
  const Hold manager;
  if (const uint16_t known = ObjMgrGetProcID(manager, procname, proctype)) return known;
  return ObjMgrProcAdd({.proctype = proctype,
                        .procid = 0,
                        .procname = procname,
                        .proclabel = proclabel,
                        .submenu = submenu,
                        .inputtype = inputtype,
                        .subinputtype = subinputtype,
                        .outputtype = outputtype,
                        .suboutputtype = suboutputtype,
                        .procdata = procdata,
                        .func = func,
                        .priority = 0},
                       priority);
}

uint16_t ObjMgrProcAdd(const ObjMgrProc& proc, int16_t priority) {
  const Hold manager;
  if (priority == 0) {
    const ObjMgrProc* first =
        ObjMgrProcFindNext(manager, proc.proctype, proc.inputtype, proc.outputtype, nullptr);
    if (first) priority = int16_t(first->priority + 10);
  }
  ObjMgrProc& added = manager->procedures.emplace_back(proc);
  for (const char** text : {&added.procname, &added.proclabel, &added.submenu}) {
    *text = Qel_StringSave(*text);
  }
  added.priority = priority;
  added.procid = uint16_t(manager->procedures.size());
  return added.procid;
}

ObjMgrProc* ObjMgrProcFind(ObjMgr*, uint16_t procid, const char* procname, uint16_t proctype) {
  const Hold manager;
  for (ObjMgrProc& proc : manager->procedures) {
    if (procid ? proc.procid == procid
               : any_or(proctype, proc.proctype) && Qel_StringCmp(proc.procname, procname) == 0) {
      return &proc;
    }
  }
  return nullptr;
}

uint16_t ObjMgrGetProcID(ObjMgr*, const char* procname, uint16_t proctype) {
  const ObjMgrProc* proc = ObjMgrProcFind(nullptr, 0, procname, proctype);
  return proc ? proc->procid : 0;
}

ObjMgrProc* ObjMgrProcFindNext(ObjMgr*, uint16_t proctype, uint16_t inputtype, uint16_t outputtype,
                               const ObjMgrProc* last) {
  const Hold manager;
  // Those of equal priority follow each other in the order of registration.
  ObjMgrProc* next = nullptr;
  for (ObjMgrProc& proc : manager->procedures) {
    const bool is_on = proc.priority > kOffBelow && proc.priority < kOffAbove;
    const bool matches = any_or(proctype, proc.proctype) && any_or(inputtype, proc.inputtype) &&
                         any_or(outputtype, proc.outputtype);
    if (!is_on || !matches) continue;
    if (last && proc.priority == last->priority && proc.procid > last->procid) return &proc;
    const bool behind_last = !last || proc.priority < last->priority;
    if (behind_last && (!next || proc.priority > next->priority)) next = &proc;
  }
  return next;
}

int16_t run_procedure(ObjMgr& manager, ObjMgrProcControl* control) {
  const Pause pause(manager);
  const int16_t answer = control->proc->func(control);
  if (answer == OMRET_ERROR) Qel_ErrShow();
  return answer;
}

int16_t ObjMgrProcOpen(ObjMgr*, uint16_t outputtype) {
  const Hold manager;
  ObjMgrProcControl control{};
  control.output_itemtype = outputtype;
  int16_t answer = OMRET_ERROR;
  while ((control.proc = ObjMgrProcFindNext(manager, OMPROC_OPEN, 0, outputtype, control.proc))) {
    answer = run_procedure(manager, &control);
    if (answer == OMRET_DONE) return answer;
  }
  if (!ObjMgrProcFindNext(manager, OMPROC_OPEN, 0, outputtype, nullptr)) {
    post_error("ObjMgr", SEV_ERROR, 0, 0, "No OPEN function found");
  }
  return answer;
}

void* ObjMgrMemCopy(uint16_t type, const void* data) {
  const ObjMgrType* known = data ? ObjMgrTypeFind(nullptr, type, nullptr, nullptr) : nullptr;
  return known ? AsnIoMemCopy<void>(data, known->asnread, known->asnwrite) : nullptr;
}

bool ObjMgrFree(uint16_t type, void* data) {
  const ObjMgrType* known = data ? ObjMgrTypeFind(nullptr, type, nullptr, nullptr) : nullptr;
  if (known && known->freefunc) {
    const Hold manager;
    const Pause pause(manager);
    known->freefunc(data);
  }
  return false;
}

bool ObjMgrFreeByEntityID(uint16_t entity) {
  const Hold manager;
  const ObjMgrData* record = ObjMgrFindByEntityID(manager, entity);
  if (!record) return false;
  return record->choice ? ObjMgrFree(record->choicetype, record->choice)
                        : ObjMgrFree(record->datatype, record->dataptr);
}

}  // namespace quorl
