// Molecular structures, which other records may refer to. The system has none: whoever asks for
// them is told so, whatever the arguments.
#pragma once

namespace quorl {

// The loaders of the structure records' modules, which a project may name among its items: there is
// nothing to load.
inline bool objorrin1AsnLoad() { return true; }
inline bool objorrin2AsnLoad() { return true; }
inline bool objorrin3AsnLoad() { return true; }

inline constexpr auto kNoStructure = [](auto&&...) { return nullptr; };
inline constexpr auto GetPRGDDictionary = kNoStructure, MakeAModelstruc = kNoStructure,
                      LoadDict = kNoStructure, Biostruc2Modelstruc = kNoStructure,
                      BiostrucAsnGet = kNoStructure, BiostrucAsnRead = kNoStructure,
                      BiostrucFree = kNoStructure, BiostrucResidueGraphSetFree = kNoStructure,
                      BiostrucAnnotSetNew = kNoStructure, BiostrucAnnotSetFree = kNoStructure,
                      BiostrucAnnotSetAsnRead = kNoStructure, BiostrucFeatureNew = kNoStructure,
                      BiostrucFeatureSetNew = kNoStructure, BiostrucIdFree = kNoStructure,
                      BiostrucIdAsnRead = kNoStructure;

inline constexpr auto kNotDone = [](auto&&...) { return false; };
inline constexpr auto OpenOrrinAPI = kNotDone, BiostrucAvail = kNotDone,
                      BiostrucAsnWrite = kNotDone, BiostrucAnnotSetAsnWrite = kNotDone,
                      BiostrucIdAsnWrite = kNotDone, WritePDBAllModel = kNotDone,
                      WriteStructSummary = kNotDone, WriteKinAllModel = kNotDone,
                      AssignAtomLocId = kNotDone;

inline constexpr auto kNothingToDo = [](auto&&...) {};
inline constexpr auto CloseOrrinAPI = kNothingToDo, FreeAModelstruc = kNothingToDo,
                      ClearStructures = kNothingToDo, FreeListDNMS = kNothingToDo,
                      WritePDBRemarks = kNothingToDo, AssignBackBone = kNothingToDo,
                      AssignVirtual = kNothingToDo, AssignIons = kNothingToDo;

}  // namespace quorl
