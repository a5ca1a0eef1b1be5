// The CONTIG line: the parts that a sequence is made of.
#include <algorithm>
#include <string>

#include "flatfile/items.h"
#include "flatfile/legacy/html_links.h"
#include "objects/ids/seqid.h"
#include "objects/residue_data.h"
#include "objmgr/kx_cache.h"
#include "runtime/text/paragraph_printer.h"
#include "seqaccess/ids/display_label.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/delta_gaps.h"

namespace quorl {
namespace {

class PartPrinter {
 public:
  explicit PartPrinter(bool with_version) : with_version_(with_version) {}

  void print_gap(const std::string& length) {
    begin();
    ff_AddString("gap(" + length + ")");
  }

  void LocPrintGenome(const SeqLoc& location) {
    if (location.choice == SEQLOC_NULL) return print_gap("");
    const bool is_simple = location.choice == SEQLOC_WHOLE || location.choice == SEQLOC_INT;
    const SeqId* id = is_simple ? SeqLocId(&location) : nullptr;
    if (!id) return;
    std::string name;
    if (id->choice == SEQID_KX) name = accession_of_number(id->data.int_value);
    if (name.empty()) name = seqid_text(id, SEQID_TEXT_ACC_VERSION);
    if (!with_version_) name.resize(std::min(name.find('.'), name.size()));
    const bool is_turned = SeqLocStrand(&location) == STRAND_MINUS;
    begin();
    if (is_turned) ff_AddString("complement(");
    if (id->choice == SEQID_GENERAL) {
      www_cluster(name, GetQuandorIDForSeqId(id));
    } else {
      www_accession(name);
    }
    const int64_t start = SeqLocStart(&location), stop = SeqLocStop(&location);
    ff_AddString(":" + std::to_string(start + 1) + ".." + std::to_string(stop + 1) +
                 (is_turned ? ")" : ""));
  }

  // Only what is missing shows; residues of the record's own have no name.
  void LitPrintGenome(const DeltaSeq& piece) {
    const int32_t length = record_of<SeqLit>(&piece)->length;
    if (IsDeltaSeqGap(&piece) || length == 0) print_gap(std::to_string(length));
  }

 private:
  void begin() {
    if (!is_first_) ff_AddChar(',');
    is_first_ = false;
  }

  const bool with_version_;
  bool is_first_ = true;
};

}  // namespace

void PrintGenome(Awp& run, VQEntry& entry) {
  const Bioseq* sequence = entry.sequence;
  const bool is_report = get_www() && run.format == FMT_GENOME_REPORT;
  if (!sequence || (is_report && !sequence->seq_ext)) return;
  if (is_report) {
    www_StartBlock("<b>", "CONTIG");
  } else {
    ff_StartPrint(0, 12, 79, nullptr);
    ff_AddString("CONTIG");
    TabToColumn(13);
  }
  ff_AddString("join(");
  PartPrinter printer(run.show_version);
  if (sequence->seq_ext_type == SEQEXT_SEG) {
    for (const SeqLoc& part : each(static_cast<const SeqLoc*>(sequence->seq_ext))) {
      printer.LocPrintGenome(part);
    }
  } else if (sequence->seq_ext_type == SEQEXT_DELTA) {
    for (const DeltaSeq& piece : each(static_cast<const DeltaSeq*>(sequence->seq_ext))) {
      if (!piece.data.pointer_value) continue;
      if (piece.choice == DELTA_LOC) {
        printer.LocPrintGenome(*record_of<SeqLoc>(&piece));
      } else {
        printer.LitPrintGenome(piece);
      }
    }
  }
  ff_AddChar(')');
  ff_EndPrint();
}

}  // namespace quorl
