// What stands behind the features of a page: base counts, the sequence or the pieces that it is
// made of, and the closing line.
#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "flatfile/blocks.h"
#include "flatfile/items.h"
#include "flatfile/sequence/base_counts.h"
#include "flatfile/sequence/residue_lines.h"
#include "flatfile/text/links.h"
#include "objects/database_blocks.h"
#include "objects/ids/seqid.h"
#include "objects/residue_data.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/kx_cache.h"
#include "runtime/text/text.h"
#include "search_api/report/report_links.h"
#include "seqaccess/flat_terms/sequence_makeup.h"
#include "seqaccess/ids/display_label.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/delta_gaps.h"
#include "seqaccess/residues/seq_stream.h"

namespace quorl {

namespace {

// Twenty full lines of sixty. It has to stay a multiple of sixty, because FormatSequenceBlock
// starts a fresh line at the start of its block: the second block begins at 1200 and its first
// line is numbered 1201.
constexpr int32_t kBlockResidues = 1200;

// A stretch of the sequence that is shown.
struct FFSeqBlock : FFBlock {
  // A block whose text is ready when it is added gets 0, 0, for its range is not what its text is
  // made from.
  FFSeqBlock(int32_t start, int32_t stop) : FFBlock(BLOCK_SEQUENCE), start(start), stop(stop) {}
  int32_t start, stop;  // 0-based, one past the last
};

// The position counts from 0 and belongs to the first residue that will be added, so a block from
// the middle of the sequence passes its own start.
ResidueLines lines_from(const FFJob& job, int32_t position) {
  ResidueLines lines(is_embl_style(job.format) ? ResidueLines::embl : ResidueLines::database,
                     position);
  if (job.html) lines.escape_markup();
  return lines;
}

// Writes the sequence while it is read, a block at a time.
struct SequencePrinter {
  FFWork& work;
  ResidueLines lines;
  // Moves the printed text into a block of its own once it is longer than `from_size`, and leaves
  // the printer empty for the next one. The size is that of finished text with its numbers and
  // blanks, not of residues, and a line that is still filling up is not in it. With 0 whatever is
  // there goes out.
  void write(size_t from_size) {
    if (lines.size() <= from_size) return;
    auto block = std::make_unique<FFSeqBlock>(0, 0);
    block->item = item_of(work.bioseq);
    block->text = lines.take();
    Asn2vqAddBlock(work, std::move(block));
  }
};

// The callback of the stream: `data` has to be the SequencePrinter that was handed to
// read_letters. The pieces may have any length, since ResidueLines joins them into lines.
void print_letters(char* letters, void* data) {
  auto* printer = static_cast<SequencePrinter*>(data);
  printer->lines.add(letters);
  printer->write(kBlockResidues);
}

// The number of letters, or below 1 when some part could not be read: those behind it would stand
// under wrong numbers.
int32_t read_letters(FFWork& work, uint32_t flags, void* data, StreamProc take) {
  return work.location() ? SeqPortStreamLoc(work.location(), flags, data, take)
                         : SeqPortStream(work.bioseq, flags, data, take);
}

// Behind the length of a gap that is left out; empty for pages that have no such link.
std::string link_to_full_sequence(const FFWork& work) {
  // Without a positive number there is no page to point to, so the gap line then ends behind its
  // length.
  if (!work.has_anchors() || work.kx_number <= 0) return "";
  const Bioseq& sequence = *work.bioseq;
  std::string wanted = std::to_string(work.kx_number) + "?fmt_mask=65536";
  // A delta sequence that has more than literals asks for the report with its parts.
  if (sequence.repr == REPR_DELTA && !DeltaLitOnly(&sequence)) wanted += "&report=vqwithparts";
  // Built in a string of its own, because ResidueLines wants finished text that it can repeat
  // behind each gap.
  FFString link = work.job.FFGetString();
  const Page page = is_nucleotide(sequence.mol) ? Page::nucleotide : Page::protein;
  const std::string address = page_address(work.job, page, wanted);
  return address.empty() ? "" : link.add("    ").add_link(address, "Expand Ns").printed();
}

// Prints the sequence in one pass and adds blocks as they fill up, so that the whole text is never
// held at once. A contig record is read twice: the first pass throws its letters away and only
// finds out whether all of them can be had.
void stream_sequence(FFWork& work) {
  FFJob& job = work.job;
  if (IsContigRecord(work.bioseq) &&
      read_letters(work, STREAM_EXPAND_GAPS, nullptr, [](char*, void*) {}) < 1) {
    job.release_problem = true;
    auto block = std::make_unique<FFSeqBlock>(0, 0);
    block->item = item_of(work.bioseq);
    // One question mark stands for the whole sequence, and nothing has been printed before it.
    block->text = "?\n";
    return Asn2vqAddBlock(work, std::move(block));
  }
  SequencePrinter printer = {work, lines_from(job, 0)};
  uint32_t flags = STREAM_EXPAND_GAPS | STREAM_CORRECT_INVAL;
  // Gaps have to arrive as dashes here, for that is how ResidueLines knows them from residues that
  // are merely unknown.
  if (job.compact_gaps) {
    flags = STREAM_EXPAND_GAPS_TO_DASHES | STREAM_CORRECT_INVAL;
    printer.lines.compact_gaps(is_nucleotide(work.bioseq->mol), link_to_full_sequence(work));
  }
  if (read_letters(work, flags, &printer, print_letters) < 1) job.release_problem = true;
  // The order matters: finish() turns the short last line and a gap that is still open into text,
  // and only then can write(0) hand over the rest.
  printer.lines.finish();
  printer.write(0);
}

// The value of the last field that has either label; an earlier match is overwritten. Empty when
// none matches.
std::string_view last_field(const UserObject& object, const char* one, const char* other) {
  std::string_view text;
  for (const UserField& field : each(object.data)) {
    if (has_label(field, one) || has_label(field, other)) text = text_of(field);
  }
  return text;
}

}  // namespace

// Adds one line for each user object that names a range of accessions, under the label that
// belongs to its type. The anchor comes first and is there even if no object fits.
void AddWGSBlock(FFWork& work) {
  if (is_embl_style(work.job.format)) return;
  add_anchor(work, "wgs");
  struct Kind {
    const char *type, *label;
  };
  static constexpr Kind kKinds[] = {{"WGSProjects", "WGS"},
                                    {"WGS-Scaffold-List", "WGS_SCAFLD"},
                                    {"WGS-Contig-List", "WGS_CONTIG"}};
  each_descriptor<UserObject>(
      work.bioseq, DESCR_USER, [&](const UserObject& object, const ItemRef& at) {
        for (const Kind& kind : kKinds) {
          if (!is_type(object, kind.type)) continue;
          const std::string_view first =
              last_field(object, "WGS_accession_first", "Accession_first");
          const std::string_view last = last_field(object, "WGS_accession_last", "Accession_last");
          // Half a range is of no use, so an object without a first or a last accession gets no
          // line.
          if (!has_text(first) || !has_text(last)) continue;
          Paragraph text = work.job.FFStartPrint({.label = kind.label});
          // A range of one is a plain accession with its link. Otherwise the link searches for the
          // range: from AB01 to AB09 it asks for "AB01:AB09[PACC]" and shows "AB01-AB09".
          if (first == last) {
            FF_www_accession(work.job, text, first, true);
          } else {
            const std::string range = MakeURLSafe(first) + ":" + MakeURLSafe(last) + "[PACC]";
            text.add_link(page_address(work.job, Page::record_search, range),
                          std::string(first) + "-" + std::string(last));
          }
          Asn2vqAddBlock(work, BLOCK_WGS, at, text.FFEndPrint());
        }
      });
}

// Gathers the chromosomes of all GenomeProject objects into one paragraph, one to a line, such as
// "AB01 (DNA)". The paragraph is added once, behind the loop.
void AddGenomeBlock(FFWork& work) {
  if (is_embl_style(work.job.format)) return;
  add_anchor(work, "genome");
  Paragraph text = work.job.FFStartPrint({.label = "GENOME"});
  bool is_first = true;
  for (const DescriptorIndexContext& at : descriptors_of(work.bioseq, DESCR_USER)) {
    const auto* project = record_of<UserObject>(at.descriptor);
    if (!project || !is_type(*project, "GenomeProject")) continue;
    for (const UserField& field : each(project->data)) {
      if (!has_label(field, "Chromosome")) continue;
      // Declared inside the loop, so that a chromosome can't inherit the accession or the molecule
      // of the one before it.
      std::string_view accession, molecule;
      for (const UserField& part : each(fields_of(&field))) {
        if (has_label(part, "accession")) accession = text_of(part);
        if (has_label(part, "Moltype")) molecule = text_of(part);
      }
      if (!has_text(accession)) continue;
      // The break goes in front of each entry but the first, so none is left over at the end.
      if (!is_first) text.add("\n");
      is_first = false;
      text.FFAddOneString(accession, Tildes::to_space);
      if (has_text(molecule)) text.add(" (").FFAddOneString(molecule, Tildes::to_space).add(")");
    }
  }
  Asn2vqAddBlock(work, BLOCK_GENOME, {}, text.FFEndPrint());
}

// The block carries no text yet. The letters are counted in FormatBasecountBlock, so adding the
// block costs no pass over the sequence.
void AddBasecountBlock(FFWork& work) {
  auto block = std::make_unique<FFBlock>(BLOCK_BASECOUNT);
  block->item = item_of(work.bioseq);
  Asn2vqAddBlock(work, std::move(block));
}

std::string FormatBasecountBlock(FFJob& job, FFSection& section, const FFBlock&) {
  const std::string line =
      base_counts(section.bioseq, job.location.get(), is_embl_style(job.format));
  // An empty line means that some part could not be read. The block is then left out and the job
  // remembers the problem, rather than showing counts that are too low.
  if (line.empty()) {
    job.release_problem = true;
    return "";
  }
  Paragraph text = job.FFStartPrint({.label = "BASE COUNT", .continuation = 0, .code = "SQ"});
  text.add(line);
  return text.FFEndPrint();
}

// The label is printed even if the record says nothing about its origin; only the text and the
// item behind it depend on that.
void AddOriginBlock(FFWork& work) {
  if (is_embl_style(work.job.format)) return;
  const auto block = first_descriptor<VQBlock>(work.bioseq, DESCR_MARDECK);
  Paragraph text = work.job.FFStartPrint({.label = "ORIGIN"});
  const std::string_view origin = block ? view(block->origin) : std::string_view();
  // At most 67 characters of the origin are kept, and a shorter one is taken whole. The period is
  // added after the cut, so it is not lost with the rest.
  if (has_text(origin)) text.FFAddOneString(origin.substr(0, 67), Tildes::to_space).FFAddPeriod();
  std::string line = text.FFEndPrint();
  Asn2vqAddBlock(work, BLOCK_ORIGIN, has_text(origin) ? block.item : ItemRef(), std::move(line));
}

// Streams the text at once, or cuts the sequence into ranges whose letters FormatSequenceBlock
// reads later. An exchange record rules streaming out and gets a single range, since its sequence
// is set in one go.
void AddSequenceBlock(FFWork& work) {
  add_anchor(work, "sequence");
  if (work.job.streaming && !work.exchange()) return stream_sequence(work);
  const int32_t length = work.location() ? SeqLocLen(work.location()) : work.bioseq->length;
  const int32_t step = work.exchange() ? length : kBlockResidues;
  for (int32_t start = 0; start < length; start += step) {
    // Compares what is left instead of the sum, which could overflow near the largest length. A
    // length of 2500 gives 0-1200, 1200-2400 and 2400-2500.
    const int32_t stop = length - start > step ? start + step : length;
    auto block = std::make_unique<FFSeqBlock>(start, stop);
    block->item = item_of(work.bioseq);
    Asn2vqAddBlock(work, std::move(block));
    // Leaves before the loop adds another step, which could overflow as well.
    if (stop == length) break;
  }
}

// Reads the letters of one stretch and prints them, or hands them to the exchange record. The
// block has to be an FFSeqBlock, for the cast does not check it.
std::string FormatSequenceBlock(FFJob& job, FFSection& section, const FFBlock& block) {
  const auto& stretch = static_cast<const FFSeqBlock&>(block);
  constexpr uint32_t kFlags = STREAM_EXPAND_GAPS | STREAM_CORRECT_INVAL;
  std::string letters(static_cast<size_t>(stretch.stop - stretch.start) + 4, '\0');
  if (job.location) {
    // A location is read whole by the first block that needs it, and the later blocks cut their
    // stretch out of the letters kept in the section.
    if (section.letters.empty()) section.letters = streamed_letters(job.location.get(), kFlags);
    if (section.letters.size() <= static_cast<size_t>(stretch.start))
      letters.clear();
    else
      letters = section.letters.substr(stretch.start, stretch.stop - stretch.start);
  } else {
    // The stretch ends one past its last residue, but the call takes the last residue itself: 0 to
    // 1200 is read as 0 to 1199.
    const int32_t count = SeqPortStreamInt(section.bioseq, stretch.start, stretch.stop - 1,
                                           STRAND_PLUS, kFlags, letters.data(), nullptr);
    letters.resize(count > 0 ? count : 0);
  }
  if (letters.empty()) {
    job.release_problem = true;
    return "";
  }
  if (section.exchange) {
    // In one piece, for who reads the record reads the blocks beside it.
    std::string residues = letters;
    // The record gets letters only, in lower case, while the text that is returned keeps them as
    // they were read.
    std::erase_if(residues, [](char c) { return !is_letter(c); });
    Qel_StringLower(residues.data());
    section.exchange->set(&VQSeq::sequence, residues);
    return letters;
  }
  // Each block has lines of its own, so finish() has to bring out the short last line here; no
  // later block would complete it.
  ResidueLines lines = lines_from(job, stretch.start);
  lines.add(letters);
  lines.finish();
  return lines.take();
}

namespace {

// The pieces of a CONTIG line.
class ContigWriter {
 public:
  // Keeps references to the job and the paragraph, so both have to outlive the writer.
  ContigWriter(const FFJob& job, Paragraph& text, bool nucleotide)
      : job_(job), text_(text), nucleotide_(nucleotide) {}

  // The length is text because it may be empty or have a prefix: "gap()", "gap(100)" or
  // "gap(unk100)".
  void add_gap(const std::string& length) { begin().add("gap(").add(length).add(")"); }

  // Writes one piece, such as "complement(AB01.1:1..500)" for positions 0 to 499 on the minus
  // strand. What is neither null, whole nor an interval is passed over before begin() is called,
  // and so leaves no stray comma.
  void add_location(const SeqLoc& location) {
    if (location.choice == SEQLOC_NULL) return add_gap("");
    const SeqId* id = location.choice == SEQLOC_WHOLE || location.choice == SEQLOC_INT
                          ? SeqLocId(&location)
                          : nullptr;
    if (!id) return;
    // A numeric id is first turned into the id behind it, since only that tells whether the part
    // is virtual. The result is owned here and freed on return.
    const Owned<SeqId, SeqIdSetFree> known(
        id->choice == SEQID_KX ? GetSeqIdForKX(id->data.int_value) : nullptr);
    // The gap is already written when this is true, so there is nothing left to add.
    if (known && is_virtual_part(known.get())) return;
    std::string name;
    if (id->choice != SEQID_KX) {
      // An accession with its version is preferred; a number without an accession falls back to
      // the long FASTA form.
      name = seqid_text(id, SEQID_TEXT_ACC_VERSION);
    } else if (name = accession_of_number(id->data.int_value); name.empty()) {
      name = seqid_text(id, SEQID_TEXT_FASTA_LONG);
    }
    const bool is_minus_strand = SeqLocStrand(&location) == STRAND_MINUS;
    // begin() is needed on the plus strand too, since it writes the comma.
    begin().add(is_minus_strand ? "complement(" : "");
    if (const int32_t number = page_number(id); number > 0) {
      FF_www_nuc_or_prot_id(job_, text_, name, number, nucleotide_);
    } else {
      text_.add(name);
    }
    // Positions count from 0 in the record and from 1 on the page. The wider type keeps the added
    // 1 from overflowing.
    text_.add(":" + std::to_string(int64_t{SeqLocStart(&location)} + 1) + ".." +
              std::to_string(int64_t{SeqLocStop(&location)} + 1));
    if (is_minus_strand) text_.add(")");
  }

 private:
  // To be called once for each piece, before anything else of it is written: it puts the comma
  // between this piece and the one before.
  FFString& begin() {
    if (!is_first_) text_.add(",");
    is_first_ = false;
    return text_;
  }

  // Only sequences whose number is known have a page.
  int32_t page_number(const SeqId* id) const {
    // 0 stands for no page, and add_location then prints the bare name.
    if (!job_.html || id->choice == SEQID_GENERAL) return 0;
    return id->choice == SEQID_KX ? id->data.int_value : GetKXForSeqId(id);
  }

  // Old records know gaps as virtual sequences.
  bool is_virtual_part(const SeqId* id) {
    if (id->choice != SEQID_KXBBSQ && id->choice != SEQID_KXBBMT && id->choice != SEQID_KXIM) {
      return false;
    }
    const Bioseq* part = BioseqFind(id);
    if (!part || part->repr != REPR_VIRTUAL) return false;
    // A virtual sequence without a positive length becomes "gap()".
    add_gap(part->length > 0 ? std::to_string(part->length) : "");
    return true;
  }

  const FFJob& job_;
  Paragraph& text_;
  const bool nucleotide_;
  bool is_first_ = true;
};

}  // namespace

void AddContigBlock(FFWork& work) {
  add_anchor(work, "contig");
  Asn2vqAddBlock(work, std::make_unique<FFBlock>(BLOCK_CONTIG));
}

// Builds "join(...)" from the parts of a segmented sequence or the pieces of a delta sequence, in
// the order of the record.
std::string FormatContigBlock(FFJob& job, FFSection& section, const FFBlock&) {
  const Bioseq& sequence = *section.bioseq;
  Paragraph text = job.FFStartPrint({.label = "CONTIG", .code = "CO", .separator = false});
  // Remembers where the label ends, so that the exchange record can be given the pieces without
  // it.
  const size_t start = text.size();
  text.add("join(");
  ContigWriter writer(job, text, is_nucleotide(sequence.mol));
  if (sequence.seq_ext_type == SEQEXT_SEG) {
    for (const SeqLoc& part : each(static_cast<const SeqLoc*>(sequence.seq_ext))) {
      writer.add_location(part);
    }
  } else if (sequence.seq_ext_type == SEQEXT_DELTA) {
    for (const DeltaSeq& piece : each(static_cast<const DeltaSeq*>(sequence.seq_ext))) {
      if (!piece.data.pointer_value) continue;
      if (piece.choice == DELTA_LOC) {
        writer.add_location(*record_of<SeqLoc>(&piece));
        continue;
      }
      const auto& literal = *record_of<SeqLit>(&piece);
      const bool is_gap = IsDeltaSeqGap(&piece);
      // A gap has an estimated length if its fuzz says that the limit is unknown. With a length of
      // 100 it becomes "gap(unk100)", else "gap(100)".
      const bool is_estimate = literal.length > 0 && literal.fuzz &&
                               literal.fuzz->choice == FUZZ_LIM && literal.fuzz->a == LIM_UNK;
      // A literal with residues of its own adds no piece; one of length 0 is written as "gap(0)".
      if (is_gap || literal.length == 0) {
        writer.add_gap((is_gap && is_estimate ? "unk" : "") + std::to_string(literal.length));
      }
    }
  }
  text.add(")");
  if (section.exchange) {
    std::string pieces = text.text().substr(start);
    std::erase(pieces, ' ');
    section.exchange->set(&VQSeq::contig, pieces);
  }
  return text.FFEndPrint();
}

void AddSlashBlock(FFWork& work) {
  // On an HTML page the preformatted text ends here, and the anchor comes behind its end.
  std::string text = work.job.html ? "//</pre>\n" : "//\n";
  if (work.has_anchors()) text += anchor(work, "slash");
  Asn2vqAddBlock(work, BLOCK_SLASH, {}, std::move(text));
}

namespace {

// Sorts without regard to case and drops repeats. Sorting comes first because unique() only
// compares neighbours. The sort is stable, so of "Actin" and "ACTIN" the one that came first in
// the record stays.
void sort_texts(std::vector<std::string>& texts) {
  const auto compare = [](const std::string& a, const std::string& b) {
    return Qel_StringICmp(a.c_str(), b.c_str());
  };
  std::stable_sort(texts.begin(), texts.end(),
                   [&](const auto& a, const auto& b) { return compare(a, b) < 0; });
  const auto end = std::unique(texts.begin(), texts.end(),
                               [&](const auto& a, const auto& b) { return compare(a, b) == 0; });
  texts.erase(end, texts.end());
}

}  // namespace

// The page is finished, so what it says goes to other programs.
std::string FormatSlashBlock(FFJob& job, FFSection& section, const FFBlock& block) {
  // Runs as the last step of a section: the index is moved out to the job and an empty one left
  // behind, so nothing may be added to it afterwards.
  if (section.index) {
    FlatIndexRecord& index = *job.index_record = std::exchange(*section.index, {});
    for (auto* texts : {&index.authors, &index.genes, &index.journals, &index.keywords,
                        &index.secondary_accessions}) {
      sort_texts(*texts);
    }
  }
  // Without a stream the record goes to the caller's own. With one it is written out, and a failed
  // write marks the whole output as failed.
  if (section.exchange && !job.exchange_stream) {
    section.exchange->move_to(*job.exchange_record);
  } else if (section.exchange && !section.exchange->write(job.exchange_stream, job.exchange_type,
                                                          job.exchange_as_insd)) {
    job.output.fail();
  }
  return block.text;
}

}  // namespace quorl
