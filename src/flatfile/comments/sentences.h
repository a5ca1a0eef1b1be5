// Comments that are made from facts: the history of a record, how complete it is, how far the
// sequencing has come.
#pragma once

#include <string>
#include <string_view>

#include "flatfile/job.h"

namespace quorl {

struct MolInfo;

constexpr std::string_view kReferenceCollection = "TOVLITH";

// "On Mar 5, 2001 this sequence version replaced kx:12." Nothing without a date and identifiers.
void AddHistCommentString(const FFJob& job, FFString& text, std::string_view prefix,
                          std::string_view message, const Date* date, const SeqId* ids,
                          bool is_nucleotide);
// What a sequence of the high-throughput projects lacks yet; nothing for other techniques.
void AddHTGSCommentString(FFString& text, const Bioseq* sequence, uint8_t technique);
// The same with tildes for line ends. Contigs are counted as one more than the gaps, or as the
// pieces that are no gaps.
enum class ContigCount : uint8_t { by_gaps, by_pieces };
std::string draft_note(const Bioseq* sequence, uint8_t technique, ContigCount count);
void AddWGSMasterCommentString(FFString& text, Bioseq* sequence, std::string_view accession,
                               std::string_view name);
// How much of the molecule the sequence covers; a protein has other words for its ends.
std::string GetMolInfoCommentString(const MolInfo& info, bool protein);

// The build of a genome annotation that a record belongs to.
struct GenomeBuild {
  std::string number, version;
};
GenomeBuild genome_build(Bioseq* sequence);
void add_build_sentence(const FFJob& job, FFString& text, const GenomeBuild& build);

// The collection's name; and where its annotation is explained.
void add_collection(const FFJob& job, FFString& text, std::string_view more = {});
void add_also_see(const FFJob& job, FFString& text);

std::string GetEncodeString(const UserObject& object, Bioseq* sequence);

// What a predicted transcript or protein rests on.
struct ModelEvidence {
  std::string contig, method;
  bool has_mrna = false, has_est = false;
};
ModelEvidence GetAnnotationComment(Bioseq* sequence);  // without a contig there is none
void add_model_sentence(const FFJob& job, FFString& text, Bioseq* sequence,
                        const ModelEvidence& evidence);

}  // namespace quorl
