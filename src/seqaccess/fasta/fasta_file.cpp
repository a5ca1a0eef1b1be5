/*
 * Steps through a FASTA file, keeping the identifier, title and residues of the latest record
 * until next() replaces them.
 */
#include "seqaccess/fasta/fasta_file.h"

namespace quorl {

bool FastaFile::next() {
  residues_.clear();
  id_.clear();
  has_title_ = false;
  const int first = find_fasta_record(lines_);
  if (!begins_fasta_record(first)) return false;
  has_definition_ = first == '>';
  if (has_definition_) {
    std::string_view line;
    lines_.next(&line);
    line.remove_prefix(1);
    if (line.starts_with('?')) return true;  // a gap has no residues
    const FastaDefinition definition = split_definition(line, parse_ids_);
    // Copied, as these views may lie in the line buffer, which reading the residues overwrites.
    id_ = definition.id;
    has_title_ = definition.title.has_value();
    title_ = definition.title.value_or("");
  }
  read_residue_lines(lines_, residues_);
  residues_.finish();
  // After a read error the residues may be incomplete, so they don't pass as a sequence.
  return !std::ferror(file_);
}

}  // namespace quorl
