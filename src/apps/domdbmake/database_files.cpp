/*
 * Writes the score rows, the word table and the parameters of a profile database side by side.
 * RPS_DbInfoInit has to succeed first; then accepts is asked about a profile before add takes it,
 * and RPS_DbClose ends the files. The first profile added fixes the gap costs and the scale that
 * later ones must match.
 */
#include "apps/domdbmake/database_files.h"

#include <strings.h>

#include <utility>

#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"

namespace quorl {

namespace {

constexpr ProfileFormat kFormat = ProfileFormat::kNewer;

bool refuse(const char* reason) {
  post_error("domdbmake", SEV_ERROR, 0, 0, "%s", reason);
  return false;
}

}  // namespace

ProfileDatabaseFiles::~ProfileDatabaseFiles() {
  // RPS_DbClose sets the pointers to null as it closes, so this closes just what an early end left
  // open.
  for (std::FILE* file : {rows_file_, words_file_, parameters_file_}) {
    if (file) Qel_FileClose(file);
  }
}

bool ProfileDatabaseFiles::RPS_DbInfoInit(const std::string& base, int32_t profile_count,
                                          const std::string& matrix, double threshold) {
  base_ = base;
  threshold_ = threshold;
  parameters_.matrix = matrix;
  const auto create = [&](const char* ending, const char* mode) {
    const std::string path = base + ending;
    std::FILE* file = Qel_FileOpen(path.c_str(), mode);
    if (!file) post_error("domdbmake", SEV_FATAL, 1, 0, "Could not open %s\n", path.c_str());
    return file;
  };
  // The first failure stops the chain; files opened before it are left to the destructor.
  if (!(rows_file_ = create(".rps", "wb")) || !(words_file_ = create(".loo", "wb")) ||
      !(parameters_file_ = create(".aux", "w"))) {
    return false;
  }
  rows_.emplace(rows_file_, kFormat, profile_count);
  return true;
}

bool ProfileDatabaseFiles::accepts(const ScorematProfile& profile) const {
  // Before the first profile there are no costs or scale to compare with, and the matrix alone
  // decides.
  if (words_) {
    if (profile.gap_open != parameters_.gap_open) return refuse("Gap open penalties do not match");
    if (profile.gap_extend != parameters_.gap_extend) {
      return refuse("Gap extend penalties do not match");
    }
    if (profile.scale != parameters_.scale_factor) return refuse("Scaling factor does not match");
  }
  if (strcasecmp(profile.matrix.c_str(), parameters_.matrix.c_str()) != 0) {
    return refuse(("Score matrix does not match: input=\"" + profile.matrix +
                   "\" vs command-line=\"" + parameters_.matrix + "\"")
                      .c_str());
  }
  return true;
}

void ProfileDatabaseFiles::add(const ScorematProfile& profile) {
  if (!words_) {
    parameters_.gap_open = profile.gap_open;
    parameters_.gap_extend = profile.gap_extend;
    parameters_.scale_factor = profile.scale;
    // The threshold is brought to the scale of the scores: 11.0 at a scale of 100 becomes 1100.
    words_.emplace(kFormat, profile.scale * threshold_);
  }
  const int32_t length = profile.length();
  // The inner call runs first: the rows are stored, and what that returns goes into the word
  // table.
  words_->add(profile.rows, length, rows_->add(profile.rows, length, letters_of(kFormat)));
  parameters_.profiles.push_back({length, profile.K});
}

bool ProfileDatabaseFiles::RPS_DbClose() {
  // The argument `written` is worked out before the body runs, so the last data goes out before
  // the file is closed. A failed write still closes the file.
  const auto finish = [&](const char* ending, std::FILE*& file, bool written) {
    if (Qel_FileClose(std::exchange(file, nullptr)) && written) return true;
    return refuse(("Could not write " + base_ + ending).c_str());
  };
  const auto count = static_cast<int32_t>(parameters_.profiles.size());
  const bool rows_written = finish(".rps", rows_file_, rows_->finish());
  // Without a profile there is no word table, and the empty file counts as written. Separate
  // results let all three files be finished even if one fails.
  const bool words_written =
      finish(".loo", words_file_, !words_ || words_->write(words_file_, count));
  const bool parameters_written =
      finish(".aux", parameters_file_,
             count == 0 || write_profile_parameters(parameters_file_, parameters_));
  return rows_written && words_written && parameters_written;
}

}  // namespace quorl
