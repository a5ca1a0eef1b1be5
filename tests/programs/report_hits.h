// The hits of a pairwise report, read as a person reads them.
#pragma once

#include <cstdio>
#include <cstdlib>
#include <sstream>
#include <string>
#include <vector>

namespace quorl {

struct ReportedHit {
  std::string query, subject;  // first words of their titles
  int score = 0, identities = 0, length = 0, gaps = 0;
  std::string where{};  // "Plus / Minus", "+2 / -1" or "-3"
  int query_from = 0, query_to = 0, subject_from = 0, subject_to = 0;
  std::string query_letters{}, subject_letters{};
};

namespace reading {

// "Query: 12 ACGT 15" and the like: the first position of the first line counts, and the last one
// of the last.
inline void add_letters(const std::string& line, int* from, int* to, std::string* letters) {
  std::istringstream words(line);
  std::string label, residues;
  int first = 0;
  words >> label >> first >> residues >> *to;
  if (letters->empty()) *from = first;
  *letters += residues;
}

inline std::string word_behind(const std::string& line, size_t place) {
  return line.substr(place, line.find_first_of(" \n", place) - place);
}

}  // namespace reading

inline std::vector<ReportedHit> read_hits(const std::string& report) {
  std::vector<ReportedHit> hits;
  std::istringstream lines(report);
  std::string line, query, subject;
  while (std::getline(lines, line)) {
    if (line.starts_with("Query= ")) query = reading::word_behind(line, 7);
    if (line.starts_with(">")) subject = reading::word_behind(line, 1);
    if (const size_t bits = line.find(" bits ("); line.starts_with(" Score =") && bits < 99) {
      hits.push_back({.query = query, .subject = subject, .score = std::atoi(&line[bits + 7])});
    }
    if (hits.empty()) continue;
    ReportedHit& hit = hits.back();
    std::sscanf(line.c_str(), " Identities = %d/%d", &hit.identities, &hit.length);
    if (const size_t gaps = line.find(" Gaps = "); gaps != std::string::npos) {
      hit.gaps = std::atoi(&line[gaps + 8]);
    }
    for (const char* label : {" Strand = ", " Frame = "}) {
      if (line.starts_with(label)) hit.where = line.substr(std::string(label).size());
    }
    if (line.starts_with("Query: ")) {
      reading::add_letters(line, &hit.query_from, &hit.query_to, &hit.query_letters);
    } else if (line.starts_with("Sbjct: ")) {
      reading::add_letters(line, &hit.subject_from, &hit.subject_to, &hit.subject_letters);
    }
  }
  return hits;
}

}  // namespace quorl
