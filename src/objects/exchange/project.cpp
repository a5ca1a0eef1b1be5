/*
 * Describes a project and its items to the codec, registers the type with the object manager and
 * writes its label. A project's data is one choice node, whose number selects the codec at that
 * place in the ProjectItem table. The same number serves as the manager's subtype and as the index
 * of the label text, so the enum in project.h, the table and kKinds have to keep the same order.
 */
#include "objects/exchange/project.h"

#include "objects/citation/lumedo_entry.h"
#include "objects/codec/codec.h"
#include "objects/descriptor.h"
#include "objects/entry_selection.h"
#include "objects/exchange/structure_modules.h"
#include "objects/general.h"
#include "objects/label.h"
#include "objects/module_texts.h"

namespace quorl {

namespace {

constexpr std::string_view texts[] = {modules::kZorvProject_asn};
// AllObjLoad returns a pointer, so a lambda turns it into the bool that the array's function type
// asks for.
constexpr bool (*needs[])() = {[] { return AllObjLoad() != nullptr; }, objlumdoAsnLoad,
                               objorrin1AsnLoad, objorrin2AsnLoad, objorrin3AsnLoad};

// A project without data gives 0, which is no PROJECT_ value.
int16_t kind_of_items(const Project* project) { return project->data ? project->data->choice : 0; }

void register_types() {
  // The lambda drops the label kind that the manager passes, since ProjectLabel has a single form.
  manage<ProjectNew, ProjectAsnRead, ProjectAsnWrite, ProjectFree,
         [](const Project* project, char* buffer, int16_t length, uint8_t) {
           return ProjectLabel(project, buffer, length);
         },
         kind_of_items>(OBJ_PROJECT, "Project", "Project", "Zorv Project",
                        project_unit.type("Project"));
}

}  // namespace

constinit Unit project_unit{
    .tree_name = "asnproj.h63", .texts = texts, .needs = needs, .register_types = register_types};
bool objprojAsnLoad() { return project_unit.load(); }

namespace {

constexpr Unit& unit = project_unit;
// Shared by the UID alternatives: a chain of nodes with one int32_t each.
constexpr auto& numbers = nodes<number<int32_t>>;

}  // namespace

// An alternative's place is its choice number, counted from 1: pub is 1 and title is 4, as in the
// PROJDESC_ enum. In ProjectItem, structid and structent keep their places with a codec for no
// value, so the numbers after them still fit.
CHOICE(Projdesc, "Projdesc", ALTERNATIVE(pub, one<kPubdesc>), ALTERNATIVE(date, one<kDate>),
       ALTERNATIVE(comment, text), ALTERNATIVE(title, text))
RECORD(ProjectDescr, "Project-descr", FIELD_AS(id, nodes<text>), FIELD(name),
       FIELD_AS(descr, list<kProjdesc>))
CHOICE(ProjectItem, "Project-item", ALTERNATIVE(lduid, numbers), ALTERNATIVE(protuid, numbers),
       ALTERNATIVE(nucuid, numbers), ALTERNATIVE(sequid, numbers), ALTERNATIVE(genomeuid, numbers),
       ALTERNATIVE(structuid, numbers), ALTERNATIVE(lmid, numbers),
       ALTERNATIVE(protid, list<kSeqId>), ALTERNATIVE(nucid, list<kSeqId>),
       ALTERNATIVE(seqid, list<kSeqId>), ALTERNATIVE(genomeid, list<kSeqId>),
       ALTERNATIVE(structid, nothing), ALTERNATIVE(lment, nodes<one<kLumedoEntry>>),
       ALTERNATIVE(protent, list<kSeqEntry>), ALTERNATIVE(nucent, list<kSeqEntry>),
       ALTERNATIVE(seqent, list<kSeqEntry>), ALTERNATIVE(genomeent, list<kSeqEntry>),
       ALTERNATIVE(structent, nothing), ALTERNATIVE(seqannot, list<kSeqAnnot>),
       ALTERNATIVE(loc, list<kSeqLoc>), ALTERNATIVE(proj, list<kProject>))
RECORD(Project, "Project", FIELD(descr), FIELD_AS(data, one<kProjectItem>))

int16_t ProjectLabel(const Project* project, char* buffer, int16_t length) {
  // Indexed by choice: PROJECT_PROTID is 8 and gives "Protein ID"; PROJECT_PROJ is 21, the last
  // entry.
  static constexpr const char* kKinds[] = {
      "Project..",        "Lumedo UID",     "Protein UID",  "Nucleotide UID",  "Sequence UID",
      "Genome UID",       "Structure UID",  "Lumedo ID",    "Protein ID",      "Nucleotide ID",
      "Sequence ID",      "Genome ID",      "Structure ID", "Lumedo Entry",    "Protein Entry",
      "Nucleotide Entry", "Sequence Entry", "Genome Entry", "Structure Entry", "Annotation",
      "Location",         "Subproject"};
  // The buffer is left untouched here, without even a terminator, so callers have to look at the
  // returned 0.
  if (!project || !project->data || length < 1) return 0;
  LabelWriter label(buffer, length);
  const uint8_t kind = project->data->choice;
  // A choice of 22 or more falls back to entry 0 instead of reading past the table.
  label.add(kKinds[kind < std::size(kKinds) ? kind : 0]);
  return label.written();
}

}  // namespace quorl
