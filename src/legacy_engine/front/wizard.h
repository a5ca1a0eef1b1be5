// Search options from a form, in which a user has filled in some values: the rest follows from the
// kind of search.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "legacy_engine/core/options.h"
#include "objects/forward.h"

namespace quorl {

// Each value goes to the option of its name; empty ones leave it to the wizard. Lists and buffers
// stay the caller's and must live as long as the options.
struct QUORL_WizardOptionsBlk {
  std::optional<double> expect_value;
  std::optional<int32_t> cutoff_s;  // in place of the e-value
  std::optional<int32_t> max_subjects;
  std::optional<double> inclusion_evalue;  // iterated searches
  std::optional<int32_t> pseudocount;
  std::optional<uint8_t> composition_mode;
  std::optional<bool> compo_flag;

  std::optional<bool> gapped;
  std::optional<int32_t> gap_open_cost, gap_extend_cost;
  std::optional<int16_t> match_score, mismatch_score;
  std::string matrix_name;
  std::optional<bool> frame_shift_alignment;

  std::optional<int16_t> word_length;
  std::optional<int32_t> word_threshold, wizard_threshold;
  std::optional<int32_t> two_hit_window;
  std::optional<int32_t> query_from, query_to;
  std::optional<uint8_t> strands;
  std::optional<int32_t> query_gencode, subject_gencode;
  std::string filter_extra;  // added to the filter of the options
  SeqLoc* lowercase_mask = nullptr;

  std::optional<bool> cull;
  std::optional<int32_t> cull_keep;
  std::optional<int32_t> cull_block;  // not greedy

  std::optional<int32_t> oid_from, oid_to;
  std::optional<int64_t> db_length_override;
  std::optional<double> search_space_override;
  std::optional<bool> keep_db_size;
  ValNode* kx_numbers = nullptr;
  void* wizard_buffer = nullptr;  // in place of a file of kx numbers
  char* wizard_string = nullptr;

  // Greedy searches.
  std::optional<float> min_identity;  // percent, from which scores and gap costs follow
  std::optional<int32_t> template_type;
  std::optional<int16_t> template_length;
  std::optional<uint8_t> greedy_output_kind;
  bool greedy_two_hits = false;

  std::string option_string;  // as parse_quorl_options reads it; goes before what stands above
};

// The kinds of search are "qgreedy", "psi", "qdomain", "velnar" for vector screening, and any other
// text for a plain one. The numbers of descriptions and alignments to show, -1 for the usual ones,
// are brought into line with the subjects that are kept; they may be null. Without a result *error
// says why.
OwnedOptions QUORL_Wizard(const char* program, const char* search_kind,
                          const QUORL_WizardOptionsBlk& wishes, int32_t* descriptions,
                          int32_t* alignments, std::string* error);

}  // namespace quorl
