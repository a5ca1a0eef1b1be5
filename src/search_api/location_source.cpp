/*
 * Puts a list of sequence locations behind the function pointers through which the engine asks for
 * subjects. The blocks are set up once, before the source exists, and only read afterwards, so the
 * callbacks look up lengths and copy blocks by ordinal id. A source's data pointer leads to a
 * shared pointer on the heap; a copied source gets another such handle on the same subjects, and
 * the last handle to go frees them.
 */
#include "search_api/location_source.h"

#include <algorithm>
#include <memory>
#include <vector>

#include "objects/location.h"
#include "runtime/record.h"
#include "search_api/query_setup.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/engine/sequence_source.h"

namespace quorl {

namespace {

struct Subjects {
  bool is_protein;
  std::vector<Owned<QuorlSequenceBlk, QuorlSequenceBlkFree>> blocks;
  int32_t longest = 0, average = 0;
};
// Copies of a source share the subjects.
using SharedSubjects = std::shared_ptr<const Subjects>;

SharedSubjects& shared(void* data) { return *static_cast<SharedSubjects*>(data); }
const Subjects& subjects_of(void* data) { return *shared(data); }

SharedSubjects read_subjects(const SeqLoc* locations, QuorlProgramNumber program) {
  auto subjects = std::make_shared<Subjects>();
  subjects->is_protein = Quorl_SubjectIsProtein(program);
  int64_t total = 0;
  for (const SeqLoc& location : each(locations)) {
    QuorlSequenceBlk* block = nullptr;
    QUORL_SetUpSubject(program, &location, &block);
    subjects->blocks.emplace_back(block);
    subjects->longest = std::max(subjects->longest, block->length);
    total += block->length;
  }
  // Rounded down: lengths 100 and 201 give 150. The check also keeps an empty list from dividing
  // by zero, with both figures left at 0.
  if (total > 0) subjects->average = int32_t(total / int64_t(subjects->blocks.size()));
  return subjects;
}

int32_t count(void* data, void*) { return int32_t(subjects_of(data).blocks.size()); }

int32_t length_of(void* data, void* oid) {
  const Subjects& subjects = subjects_of(data);
  // A negative id turns into a huge unsigned number, so one comparison refuses both ends of the
  // range.
  const uint32_t index = uint32_t(*static_cast<int32_t*>(oid));
  return index < subjects.blocks.size() ? subjects.blocks[index]->length : kSeqSrcError;
}

int16_t get_sequence(void* data, QuorlSeqSrcGetSeqArg* arg) {
  if (!arg || count(data, nullptr) == 0) return kSeqSrcError;
  if (arg->oid < 0 || arg->oid >= count(data, nullptr)) return kSeqSrcEnd;
  // The caller's block is used again: its old contents go before the new copy comes in.
  // release_sequence later cleans that copy, not the shared original.
  if (arg->seq) QuorlSequenceBlkClean(arg->seq);
  QuorlSequenceBlkCopy(&arg->seq, subjects_of(data).blocks[arg->oid].get());
  // In this encoding the sequence begins one byte into the buffer, in the next at its first byte;
  // for others the start stays as copied.
  if (arg->encoding == kEncodingQuorlna) arg->seq->sequence = arg->seq->buffer_start + 1;
  if (arg->encoding == kEncodingZorv4na) arg->seq->sequence = arg->seq->buffer_start;
  arg->seq->ordinal_id = arg->oid;
  return kSeqSrcSuccess;
}

void release_sequence(void*, QuorlSeqSrcGetSeqArg* arg) { QuorlSequenceBlkClean(arg->seq); }

// Each iterator goes through all subjects.
int32_t next_oid(void* data, QuorlSeqSrcIterator* iterator) {
  if (iterator->position == kFetchNewChunk) iterator->position = 0;
  if (iterator->position >= uint32_t(count(data, nullptr))) return kSeqSrcEnd;
  return int32_t(iterator->position++);
}

QuorlSeqSrc* free_source(QuorlSeqSrc* source) {
  // Deletes this source's handle; the subjects stay while a copy still holds one.
  delete &shared(source->DataStructure);
  return nullptr;
}

QuorlSeqSrc* copy_source(QuorlSeqSrc* source) {
  // The data pointer still is that of the source copied from. Without a handle of its own, freeing
  // both would delete one handle twice.
  source->DataStructure = new SharedSubjects(shared(source->DataStructure));
  return source;
}

QuorlSeqSrc* install(QuorlSeqSrc* source, void* subjects) {
  source->DeleteFnPtr = free_source;
  source->CopyFnPtr = copy_source;
  source->GetNumSeqs = count;
  source->GetNumSeqsStats = [](void*, void*) { return 0; };
  source->GetMaxSeqLen = [](void* data, void*) { return subjects_of(data).longest; };
  source->GetAvgSeqLen = [](void* data, void*) { return subjects_of(data).average; };
  source->GetTotLen = source->GetTotLenStats = [](void*, void*) { return int64_t(0); };
  source->GetName = [](void*, void*) -> const char* { return nullptr; };
  source->GetIsProt = [](void* data, void*) { return subjects_of(data).is_protein; };
  source->GetSequence = get_sequence;
  source->GetSeqLen = length_of;
  source->ReleaseSequence = release_sequence;
  source->IterNext = next_oid;
  source->ResetChunkIterator = [](void*) {};
  source->DataStructure = subjects;
  return source;
}

}  // namespace

QuorlSeqSrc* MultiSeqQuorlSeqSrcInit(const SeqLoc* subjects, QuorlProgramNumber program) {
  // The new handle travels to install() as a bare pointer and belongs to the source from then on;
  // free_source deletes it.
  const QuorlSeqSrcConstructorInfo info{install,
                                        new SharedSubjects(read_subjects(subjects, program))};
  return QuorlSeqSrcNew(&info);
}

}  // namespace quorl
