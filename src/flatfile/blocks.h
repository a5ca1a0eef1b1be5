// The builders of the blocks of a page. Each adds its blocks to the section that is being built, or
// nothing when the record has nothing for them.
#pragma once

#include <string>

#include "flatfile/job.h"

namespace quorl {

void AddLocusBlock(FFWork& work);
void AddDeflineBlock(FFWork& work);
void AddAccessionBlock(FFWork& work);
void AddVersionBlock(FFWork& work);
void AddDblinkBlock(FFWork& work);
void AddDbsourceBlock(FFWork& work);
void AddDateBlock(FFWork& work);
void AddKeywordsBlock(FFWork& work);
void AddSegmentBlock(FFWork& work);
void AddSourceBlock(FFWork& work);
void AddOrganismBlock(FFWork& work);
bool AddReferenceBlock(FFWork& work, bool is_reference_collection);  // was there any?
void AddCommentBlock(FFWork& work);
void AddPrimaryBlock(FFWork& work);
void AddFeatHeaderBlock(FFWork& work);
void AddSourceFeatBlock(FFWork& work);
void AddFeatureBlock(FFWork& work);
void AddWGSBlock(FFWork& work);
void AddGenomeBlock(FFWork& work);
void AddBasecountBlock(FFWork& work);
void AddOriginBlock(FFWork& work);
void AddSequenceBlock(FFWork& work);
void AddContigBlock(FFWork& work);
void AddSlashBlock(FFWork& work);
void AddRefStatsBlock(FFWork& work);
void AddFeatStatsBlock(FFWork& work);

// Blocks that only name their item get their text from these. Empty when the item is gone, or has
// nothing to say. Each also puts what it says into the section's records for other programs.
std::string FormatSourceBlock(FFJob& job, FFSection& section, const FFBlock& block);
std::string FormatOrganismBlock(FFJob& job, FFSection& section, const FFBlock& block);
std::string FormatReferenceBlock(FFJob& job, FFSection& section, const FFBlock& block);
std::string FormatCommentBlock(FFJob& job, FFSection& section, const FFBlock& block);
std::string FormatFeatHeaderBlock(FFJob& job, FFSection& section, const FFBlock& block);
std::string FormatSourceFeatBlock(FFJob& job, FFSection& section, const FFBlock& block);
std::string FormatFeatureBlock(FFJob& job, FFSection& section, const FFBlock& block);
std::string FormatBasecountBlock(FFJob& job, FFSection& section, const FFBlock& block);
std::string FormatSequenceBlock(FFJob& job, FFSection& section, const FFBlock& block);
std::string FormatContigBlock(FFJob& job, FFSection& section, const FFBlock& block);
std::string FormatSlashBlock(FFJob& job, FFSection& section, const FFBlock& block);

}  // namespace quorl
