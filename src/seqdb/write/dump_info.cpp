/*
 * Turns facts about a definition line into a line of text with blanks between its fields, reads
 * files of such lines back, and tests the facts for membership in subsets. dump_info_line and
 * ScanDIFile know the fields only by position, so their order must be changed in both together.
 * The tests take an SDMDumpInfo, whether it was just filled by the writer or read from a file, and
 * DB_Subset combines several of them.
 */
#include "seqdb/write/dump_info.h"

#include <algorithm>
#include <fstream>
#include <sstream>

#include "objects/location.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "seqdb/volume_format.h"

namespace quorl {

// Version 3 lines stop after the date, with eight fields. Others have ten, the number ScanDIFile
// asks for.
std::string dump_info_line(const SDMDumpInfo& info, const char* division, int32_t version) {
  std::ostringstream line;
  line << info.oid << ' ' << info.kx << ' ' << info.taxid << ' ' << info.owner << ' ' << division
       << ' ' << info.length << ' ' << info.hash << ' ' << info.date;
  if (version != kTextHeaders) {
    line << ' ' << (info.accession.empty() ? "unknown" : info.accession) << ' ' << int(info.mol);
  }
  line << '\n';
  return line.str();
}

// The first non-empty accession in the order of the chain, or null. The pointer is to text inside
// the chain, so it is valid only as long as that is.
const char* SDXFGetAccessionFromSeqIdChain(const SeqId* ids) {
  for (const SeqId& id : each(ids)) {
    const bool has_accession = id.choice == SEQID_MARDECK || id.choice == SEQID_EMBL ||
                               id.choice == SEQID_OTHER || id.choice == SEQID_DDBJ;
    const auto* text = has_accession ? record_of<TextSeqId>(&id) : nullptr;
    if (text && text->accession && *text->accession) return text->accession;
  }
  return nullptr;
}

bool is_EST_HUMAN(const SDMDumpInfo& info) { return info.taxid == 9606; }

bool is_EST_MOUSE(const SDMDumpInfo& info) {
  constexpr int32_t kMice[] = {10090, 10091, 10092, 35531, 80274, 57486};
  return std::ranges::find(kMice, info.taxid) != std::end(kMice);
}

bool is_EST_OTHERS(const SDMDumpInfo& info) { return !is_EST_HUMAN(info) && !is_EST_MOUSE(info); }
bool is_SWISSPROT(const SDMDumpInfo& info) { return info.owner == 6; }
bool is_PDB(const SDMDumpInfo& info) { return info.owner == 10; }
bool is_CONTIG(const SDMDumpInfo& info) { return info.owner == 28; }

// A threshold of -1 means none is set, and then nothing holds. The threshold itself is excluded:
// with 500, a kx of 501 holds and 500 doesn't.
bool is_MONTH(const SDMDumpInfo& info) {
  return info.kx_threshold != -1 && info.kx > info.kx_threshold;
}

// AB_123456 has nine characters and holds; AB_12345 is too short. The length is tested first, so
// the indexes after it are in range. The "unknown" of a line without an accession fails too.
bool is_TOVLITH(const SDMDumpInfo& info) {
  const std::string& accession = info.accession;
  return accession.size() >= 9 && is_letter(accession[0]) && is_letter(accession[1]) &&
         accession[2] == '_';
}

bool is_TOVLITH_RNA(const SDMDumpInfo& info) { return is_TOVLITH(info) && info.mol == kSdmRna; }
// Whatever has such an accession and isn't marked as RNA counts here, whichever molecule it is.
bool is_TOVLITH_GENOMIC(const SDMDumpInfo& info) {
  return is_TOVLITH(info) && !is_TOVLITH_RNA(info);
}

bool DB_Subset(std::span<SDMPredicate* const> predicates, const SDMDumpInfo& info) {
  // Without any predicates this is true, so an empty subset selects everything.
  return std::ranges::all_of(predicates, [&info](SDMPredicate* holds) { return holds(info); });
}

// Visits each selected OID once if its lines stand together. A line with too few fields ends the
// scan with false, but visits made before it have already happened.
bool ScanDIFile(const char* path, std::span<SDMPredicate* const> subset,
                const std::function<void(const SDMDumpInfo&)>& visit, std::FILE* errors,
                int32_t kx_threshold) {
  constexpr int kFields = 10;
  std::ifstream in(path);
  if (!in) {
    std::fprintf(errors, "\nERROR: cannot open '%s'", path);
    return false;
  }
  int32_t last_oid = -1;
  std::string text;
  for (int number = 1; std::getline(in, text); ++number) {
    // A division may be empty, so that two blanks stand together.
    std::string fields[kFields];
    int count = 0;
    std::istringstream line(text);
    while (count < kFields && std::getline(line, fields[count], ' ')) ++count;
    if (count < kFields) {
      std::fprintf(errors,
                   "\nError occurred while parsing %s, line %d (read %d fields instead of the "
                   "expected %d)",
                   path, number, count, kFields);
      return false;
    }
    // Text that isn't a number gives 0. A hash above the range of int32_t survives the detour:
    // 4000000000 becomes -294967296 and is 4000000000 again as uint32_t.
    const auto number_in = [&fields](int i) { return int32_t(std::atoll(fields[i].c_str())); };
    const SDMDumpInfo info{
        .oid = number_in(0),
        .kx = number_in(1),
        .taxid = number_in(2),
        .owner = number_in(3),
        .length = number_in(5),
        .hash = uint32_t(number_in(6)),
        .date = number_in(7),
        .accession = fields[8],
        .mol = uint8_t(number_in(9)),
        .kx_threshold = kx_threshold,
    };
    // An OID can have several lines, one for each definition line. last_oid changes only on a hit,
    // so when the first line of an OID isn't in the subset, a later one can still select it.
    if (info.oid == last_oid || !DB_Subset(subset, info)) continue;
    last_oid = info.oid;
    visit(info);
  }
  return true;
}

}  // namespace quorl
