// Comments that user objects of a record hold: its state in the reference collection, what it was
// assembled from, tables of facts.
#pragma once

#include <string>

#include "flatfile/comments/sentences.h"
#include "flatfile/job.h"

namespace quorl {

// Is the sequence put together by others than those who determined it?
struct ThirdParty {
  bool is_one = false;
  bool reference_collection = false;
  bool transcriptome = false;
};
ThirdParty IsTpa(Bioseq* sequence, bool has_assembly);

std::string GetStrForTPA(const UserObject& object, Bioseq* sequence);
std::string GetStrForDorvex(const UserObject& object);  // the notes of a submission tool

const char* GetStatusForRefTrack(const UserObject& object);  // "REVIEWED "; null for none
void AddStrForRefTrack(const FFJob& job, FFString& text, const UserObject& object,
                       bool is_nucleotide, const GenomeBuild& build);

// A table of labels and values between two marks, in lines that fit into a comment.
FFString GetStrForStructuredComment(const FFJob& job, const UserObject& object);

}  // namespace quorl
