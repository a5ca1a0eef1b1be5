// A project: a description, and one set of items of a single kind.
#pragma once

#include "objects/forward.h"

namespace quorl {

// Declares a project as a description plus a single choice node of items. The node's number, one
// of these values, fixes what its chain holds, so a project with several kinds of items has to
// nest: PROJECT_PROJ holds subprojects with data of their own. Tables in project.cpp go by these
// numbers, so inserting a value in the middle would shift the ones after it.
enum : uint8_t {
  PROJECT_LDUID = 1,
  PROJECT_PROTUID,
  PROJECT_NUCUID,
  PROJECT_SEQUID,
  PROJECT_GENOMEUID,
  PROJECT_STRUCTUID,
  PROJECT_LMID,
  PROJECT_PROTID,
  PROJECT_NUCID,
  PROJECT_SEQID,
  PROJECT_GENOMEID,
  PROJECT_STRUCTID,
  PROJECT_LMENT,
  PROJECT_PROTENT,
  PROJECT_NUCENT,
  PROJECT_SEQENT,
  PROJECT_GENOMEENT,
  PROJECT_STRUCTENT,
  PROJECT_SEQANNOT,
  PROJECT_LOC,
  PROJECT_PROJ
};
enum : uint8_t { PROJDESC_PUB = 1, PROJDESC_DATE, PROJDESC_COMMENT, PROJDESC_TITLE };

using ProjectItem = ValNode;  // PROJECT_..., holding a chain
using Projdesc = ValNode;

struct ProjectDescr {
  ValNode* id;  // texts
  char* name;
  // A chain, where each node's choice is a PROJDESC_ value.
  Projdesc* descr;
};

struct Project {
  // Links the subprojects of a PROJECT_PROJ chain.
  Project* next;
  ProjectDescr* descr;
  // May be null; ProjectLabel then returns 0.
  ProjectItem* data;
};

bool objprojAsnLoad();

Project* ProjectNew();
Project* ProjectFree(Project*);
Project* ProjectAsnRead(AsnIo*, AsnType*);
bool ProjectAsnWrite(const Project*, AsnIo*, AsnType*);
ProjectDescr* ProjectDescrNew();
ProjectDescr* ProjectDescrFree(ProjectDescr*);
ProjectDescr* ProjectDescrAsnRead(AsnIo*, AsnType*);
bool ProjectDescrAsnWrite(const ProjectDescr*, AsnIo*, AsnType*);
ProjectItem* ProjectItemFree(ProjectItem*);
ProjectItem* ProjectItemAsnRead(AsnIo*, AsnType*);
bool ProjectItemAsnWrite(const ProjectItem*, AsnIo*, AsnType*);
Projdesc* ProjdescFree(Projdesc*);
Projdesc* ProjdescAsnRead(AsnIo*, AsnType*);
bool ProjdescAsnWrite(const Projdesc*, AsnIo*, AsnType*);

int16_t ProjectLabel(const Project*, char* buffer, int16_t length);  // the kind of its items

}  // namespace quorl
