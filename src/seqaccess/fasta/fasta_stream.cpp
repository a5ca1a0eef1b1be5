#include "seqaccess/fasta/fasta_stream.h"

#include <algorithm>
#include <cstdlib>
#include <string>
#include <string_view>

#include "objects/entry.h"
#include "objects/features/feature.h"
#include "objects/features/gene_rna_protein.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objects/visitors.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/entries.h"
#include "objmgr/registry.h"
#include "runtime/byte_store.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "seqaccess/features/index.h"
#include "seqaccess/features/placement.h"
#include "seqaccess/flat_terms/flat_location.h"
#include "seqaccess/flat_terms/sequence_makeup.h"
#include "seqaccess/gather/visitor.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/bioseq_access.h"
#include "seqaccess/records/coding_data.h"
#include "seqaccess/residues/translate.h"
#include "seqaccess/titles/record_title.h"

namespace quorl {

namespace {

constexpr size_t kLongestTitle = 4095;

class Output {
 public:
  explicit Output(const FastaStreamTarget& target)
      : file_(target.file), store_(target.store), failed_(file_ && std::ferror(file_)) {}

  void write(std::string_view text) {
    if (file_) {
      failed_ |= std::fwrite(text.data(), 1, text.size(), file_) != text.size();
    } else {
      failed_ |= Qel_BSWrite(store_, text.data(), int32_t(text.size())) != int32_t(text.size());
    }
  }
  // A count of residues, or its negative when something is missing.
  int32_t result(int32_t count) const { return failed_ ? std::min(-1, -std::abs(count)) : count; }

 private:
  std::FILE* file_;
  ByteStore* store_;
  bool failed_;
};

// Breaks a stream of residues into lines, blocks and groups.
class ResidueLines {
 public:
  // `skipped` residues at the start are left out.
  ResidueLines(Output& output, const FastaLayout& layout, int32_t skipped)
      : output_(output),
        line_length_(layout.line_length < 1 ? 60 : std::min(layout.line_length, 128)),
        block_length_(std::clamp(layout.block_length, 0, 100)),
        group_length_(std::clamp(layout.group_length, 0, 100)),
        skipped_(skipped) {}

  void add(std::string_view residues) {
    if (std::ranges::all_of(residues, is_space)) return;
    const size_t dropped = std::min(residues.size(), size_t(skipped_));
    skipped_ -= int32_t(dropped);
    residues.remove_prefix(dropped);
    while (!residues.empty()) {
      if (block_length_ > 0 && in_block_ == block_length_) {
        line_ += ' ';
        in_block_ = 0;
      }
      int32_t count = line_length_ - in_line_;
      if (block_length_ > 0) count = std::min(count, block_length_ - in_block_);
      const std::string_view piece = residues.substr(0, size_t(count));
      line_ += piece;
      residues.remove_prefix(piece.size());
      in_line_ += int32_t(piece.size());
      in_block_ += int32_t(piece.size());
      if (in_line_ == line_length_) end_line();
    }
  }
  void finish() {
    if (in_line_ > 0) end_line();
  }
  static void FsaStreamProc(char* text, void* lines) {
    static_cast<ResidueLines*>(lines)->add(text);
  }

 private:
  void end_line() {
    if (group_length_ > 0 && in_group_ == group_length_) {
      output_.write("\n");
      in_group_ = 0;
    }
    line_ += '\n';
    output_.write(line_);
    line_.clear();
    in_line_ = in_block_ = 0;
    ++in_group_;
  }

  Output& output_;
  const int32_t line_length_, block_length_, group_length_;
  int32_t skipped_;
  std::string line_;
  int32_t in_line_ = 0, in_block_ = 0, in_group_ = 0;
};

// The identifiers of the nucleotide that codes for a protein; else the sequence's own.
const SeqId* ChooseFastaID(Bioseq* sequence, bool in_any_set) {
  if (sequence->mol != MOL_AA) return sequence->id;
  const BioseqSet* set = set_around(sequence->index);
  if (!set) return sequence->id;
  for (const SeqId& id : each(sequence->id)) {
    if (id.choice == SEQID_MARDECK) return &id;
  }
  const SeqEntry* first = set->seq_set;
  const bool is_alone = first && first->next && !first->next->next;
  if (set->class_ != SETCLASS_NUC_PROT || !first || (!is_alone && !in_any_set)) {
    return sequence->id;
  }
  if (Bioseq_set_class(first) == SETCLASS_SEGSET) {
    first = record_of<BioseqSet>(first)->seq_set;
  }
  return first && first->choice == ENTRY_SEQ ? record_of<Bioseq>(first)->id : sequence->id;
}

std::string head_line(Bioseq* sequence, FastaIds ids) {
  std::string title = record_title(sequence, false, false);
  title.resize(std::min(title.size(), kLongestTitle));
  std::ranges::replace(title, '>', '_');
  const SeqId* id = ids == FastaIds::own
                        ? sequence->id
                        : ChooseFastaID(sequence, ids == FastaIds::of_nucleotide_in_any_set);
  return ">" + seqid_text(id, SEQID_TEXT_FASTA_LONG) + " " + title + "\n";
}

class EntryWriter {
 public:
  EntryWriter(std::FILE* file, const FastaLayout& layout, const FastaEntryKinds& kinds,
              FastaIds ids)
      : file_(file), layout_(layout), kinds_(kinds), ids_(ids) {
    layout_.definition_line = true;
  }
  static void FastaOneBioseq(Bioseq* sequence, void* writer) {
    static_cast<EntryWriter*>(writer)->visit(sequence);
  }
  int32_t result() const { return failed_ ? std::min(-1, -total_) : total_; }

 private:
  void visit(Bioseq* sequence) {
    const BioseqSet* parts = kinds_.whole_segmented ? nullptr : GetSegParts(sequence);
    if (!parts) return write(sequence);
    for (const SeqEntry& part : each(parts->seq_set)) {
      if (part.choice == ENTRY_SEQ) write(record_of<Bioseq>(&part));
    }
  }
  void write(Bioseq* sequence) {
    if (sequence->mol == MOL_AA && !kinds_.proteins) return;
    if (is_nucleotide(sequence->mol) && !kinds_.nucleotides) return;
    switch (sequence->repr) {
      case REPR_RAW:
      case REPR_SEG:
      case REPR_CONST:
      case REPR_DELTA: {
        const int32_t count = BioseqFastaStreamEx(sequence, file_, layout_, ids_);
        failed_ |= count < 0;
        total_ += std::abs(count);
      }
    }
  }

  std::FILE* file_;
  FastaLayout layout_;
  const FastaEntryKinds& kinds_;
  const FastaIds ids_;
  int32_t total_ = 0;
  bool failed_ = false;
};

// ---- Coding regions

std::string accession_version(const SeqId* id) {
  if (!id) return "";
  return single_id_text(*id, SEQID_TEXT_ACC_VERSION);
}

std::string product_id(const SeqFeat* coding_region) {
  const SeqId* id = coding_region->product ? SeqLocId(coding_region->product) : nullptr;
  if (id && id->choice == SEQID_KX) {
    const Bioseq* product = BioseqFindCore(id);
    id = product ? SeqIdFindWorst(product->id) : nullptr;
  }
  return accession_version(id);
}

// "[gene=catA] [protein=purr protein] ...".
std::string coding_title(const SeqFeat* coding_region, Bioseq* sequence) {
  FeatureIndexContext context = {};
  if (sequence) index_features_once(sequence);
  if (!sequence || !SeqMgrGetDesiredFeature(0, sequence, 0, 0, coding_region, &context)) return "?";
  std::string title;
  const auto add = [&title](const char* name, std::string_view value) {
    if (!value.empty()) ((title += name) += value) += "] ";
  };
  const GeneRef* gene = SeqMgrGetGeneXref(coding_region);
  if (!gene || !SeqMgrGeneIsSuppressed(gene)) {
    FeatureIndexContext overlapping = {};
    const bool found = SeqMgrGetOverlappingGene(coding_region->location, &overlapping);
    if (found && overlapping.label) add("[gene=", overlapping.label);
  }
  if (context.label) add("[protein=", context.label);
  const uint8_t frame = coding_data(coding_region)->frame;
  if (frame == 2 || frame == 3) add("[frame=", std::to_string(frame));
  bool partial5 = false, partial3 = false;
  CheckSeqLocForPartial(coding_region->location, &partial5, &partial3);
  add("[partial=", partial5 && partial3 ? "5',3'" : partial5 ? "5'" : partial3 ? "3'" : "");
  add("[protein_id=", product_id(coding_region));
  // A location of very many pieces would bury the rest.
  constexpr size_t kLongestLine = 502;
  const std::string location = FFFlatLoc(sequence, coding_region->location, false, nullptr);
  if (title.size() + location.size() < kLongestLine) add("[location=", location);
  if (title.ends_with(' ')) title.pop_back();
  return title;
}

void write_coding_head(const SeqFeat* coding_region, std::string_view kind, std::FILE* file) {
  Bioseq* sequence = BioseqFindFromSeqLoc(coding_region->location);
  const SeqId* id = sequence ? SeqIdFindWorst(sequence->id) : SeqLocId(coding_region->location);
  const std::string title = coding_title(coding_region, sequence);  // numbers the features, too
  Output({.file = file})
      .write(">lcl|" + accession_version(id) + std::string(kind) +
             std::to_string(coding_region->index.item_id) + " " + title + "\n");
}

}  // namespace

int32_t BioseqFastaStreamInternal(const FastaStreamSource& source, const FastaStreamTarget& target,
                                  const FastaLayout& layout, FastaIds ids, int32_t skipped) {
  if (!target.file && !target.store) return 0;
  if (source.sequence && source.sequence->repr == REPR_VIRTUAL) return 0;
  Output output(target);
  ResidueLines lines(output, layout, skipped);
  int32_t count = 0;
  if (source.sequence) {
    if (layout.definition_line) output.write(head_line(source.sequence, ids));
    count = SeqPortStream(source.sequence, layout.gaps, &lines, ResidueLines::FsaStreamProc);
  } else if (source.location) {
    count = SeqPortStreamLoc(source.location, layout.gaps, &lines, ResidueLines::FsaStreamProc);
  } else {
    lines.add(source.text);
    count = int32_t(source.text.size());
  }
  lines.finish();
  return output.result(count);
}

int32_t BioseqFastaStreamEx(Bioseq* sequence, std::FILE* file, const FastaLayout& layout,
                            FastaIds ids) {
  return BioseqFastaStreamInternal({.sequence = sequence}, {.file = file}, layout, ids);
}

int32_t BioseqFastaStream(Bioseq* sequence, std::FILE* file, const FastaLayout& layout) {
  return BioseqFastaStreamEx(sequence, file, layout, FastaIds::own);
}

int32_t BioseqFastaMemStream(Bioseq* sequence, ByteStore* store, const FastaLayout& layout) {
  return BioseqFastaStreamInternal({.sequence = sequence}, {.store = store}, layout);
}

int32_t SeqLocFastaStream(const SeqLoc* location, std::FILE* file, const FastaLayout& layout) {
  return BioseqFastaStreamInternal({.location = location}, {.file = file}, layout);
}

int32_t CdRegionFastaStream(SeqFeat* coding_region, std::FILE* file, const FastaLayout& layout) {
  const CdRegion* data = coding_data(coding_region);
  if (!data || !coding_region->location || !file) return 0;
  const EntityScope own(coding_region);
  if (layout.definition_line) write_coding_head(coding_region, "_cds_", file);
  return BioseqFastaStreamInternal({.location = coding_region->location}, {.file = file}, layout,
                                   FastaIds::own, bases_before_codons(data->frame));
}

int32_t TranslationFastaStream(SeqFeat* coding_region, std::FILE* file, const FastaLayout& layout) {
  if (!coding_data(coding_region) || !coding_region->location || !file) return 0;
  const EntityScope own(coding_region);
  const Owned<ByteStore, Qel_BSFree> protein(ProteinFromCdRegionEx(coding_region, true, false));
  if (!protein) return 0;
  if (layout.definition_line) write_coding_head(coding_region, "_prt_", file);
  std::string letters(protein->content.begin(), protein->content.end());
  Qel_StringUpper(letters.data());
  if (letters.size() > 1 && letters.ends_with('*')) letters.pop_back();
  return BioseqFastaStreamInternal({.text = letters}, {.file = file}, layout);
}

int32_t SeqEntryFastaStream(SeqEntry* entry, std::FILE* file, const FastaLayout& layout,
                            const FastaEntryKinds& kinds) {
  return SeqEntryFastaStreamEx(entry, file, layout, kinds, FastaIds::own);
}

int32_t SeqEntryFastaStreamEx(SeqEntry* entry, std::FILE* file, const FastaLayout& layout,
                              const FastaEntryKinds& kinds, FastaIds ids) {
  const uint16_t entity =
      entry && file ? ObjMgrGetEntityIDForPointer(entry->data.pointer_value) : 0;
  if (entity == 0) return 0;
  AssignIDsInEntity(entity, 0, nullptr);
  EntryWriter writer(file, layout, kinds, ids);
  const SearchScope scope(entry);
  VisitSequencesInSep(entry, &writer, SEQUENCES_MAIN, EntryWriter::FastaOneBioseq);
  return writer.result();
}

}  // namespace quorl
