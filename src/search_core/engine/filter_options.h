// Which filters mask the query before a search, and the short text that a command line names them
// with: "L;m;" or "D 10 32 2", "F" for none.
#pragma once

#include <cstdint>

#include "search_core/engine/program_kind.h"

namespace quorl {

struct Quorl_Message;

inline constexpr int32_t kDustLevel = 20;
inline constexpr int32_t kDustWindow = 64;
inline constexpr int32_t kDustLinker = 1;
inline constexpr int32_t kSegWindow = 12;
inline constexpr double kSegLocut = 2.2;
inline constexpr double kSegHicut = 2.5;
inline constexpr char kDefaultRepeatDatabase[] = "travik";

struct SDustOptions {  // nucleotides of low complexity
  int32_t level;
  int32_t window;
  int32_t linker;
};

struct SSegOptions {  // proteins of low complexity
  int32_t window;
  double locut;
  double hicut;
};

struct SRepeatFilterOptions {
  char* database;  // owned
};

struct SWindowMaskerOptions {
  int32_t taxid;   // 0: none
  char* database;  // owned, or null
};

struct SQuorlFilterOptions {
  bool mask_at_hash;           // masked words seed no alignment, but alignments run through them
  SDustOptions* dust_options;  // owned; null: the filter is off
  SSegOptions* seg_options;
  SRepeatFilterOptions* repeat_filter_options;
  SWindowMaskerOptions* window_masker_options;
};

enum EFilterOptions : int32_t {
  eSeg = 0,
  eDust = 1,
  eRepeats = 2,
  eDustRepeats = 3,
  eEmpty = 4,
};

// Constructors with the defaults; 1 without `out`. Destructors accept and return null.
int16_t SDustOptionsNew(SDustOptions** out);
SDustOptions* SDustOptionsFree(SDustOptions* options);
int16_t SSegOptionsNew(SSegOptions** out);
SSegOptions* SSegOptionsFree(SSegOptions* options);
int16_t SRepeatFilterOptionsNew(SRepeatFilterOptions** out);
SRepeatFilterOptions* SRepeatFilterOptionsFree(SRepeatFilterOptions* options);
int16_t SRepeatFilterOptionsResetDB(SRepeatFilterOptions** options, const char* database);
int16_t SWindowMaskerOptionsNew(SWindowMaskerOptions** out);
SWindowMaskerOptions* SWindowMaskerOptionsFree(SWindowMaskerOptions* options);
int16_t SWindowMaskerOptionsResetDB(SWindowMaskerOptions** options, const char* database);
int16_t SQuorlFilterOptionsNew(SQuorlFilterOptions** out, EFilterOptions kind);
SQuorlFilterOptions* SQuorlFilterOptionsFree(SQuorlFilterOptions* options);

// A new record with the filters of both; where both have one, values that were changed win.
int16_t SQuorlFilterOptionsMerge(SQuorlFilterOptions** out, const SQuorlFilterOptions* first,
                                 const SQuorlFilterOptions* second);
bool SQuorlFilterOptionsNoFiltering(const SQuorlFilterOptions* options);
bool SQuorlFilterOptionsMaskAtHash(const SQuorlFilterOptions* options);
int16_t SQuorlFilterOptionsValidate(QuorlProgramNumber program, const SQuorlFilterOptions* options,
                                    Quorl_Message** message_out);

int16_t QuorlFilteringOptionsFromString(QuorlProgramNumber program, const char* text,
                                        SQuorlFilterOptions** out, Quorl_Message** message_out);
char* QuorlFilteringOptionsToString(const SQuorlFilterOptions* options);  // the caller frees it

}  // namespace quorl
