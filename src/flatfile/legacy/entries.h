// The entries of a report: the sequences that get a page of their own, and what is known of each
// before its lines are printed.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "flatfile/legacy/features/records.h"
#include "flatfile/legacy/job.h"
#include "objects/forward.h"
#include "record_utils/publication_list.h"

namespace quorl {

// A comment, ready to print.
struct ComStruct {
  std::string text;         // with tildes
  bool keep_as_is = false;  // no final period when it is the only one
  ItemRef item;             // the descriptor that it came from
};

// A descriptor that applies to an entry.
struct DescrStruct {
  const SeqDescr* descriptor;
  ItemRef item;
};

struct VQEntry {
  Bioseq* sequence = nullptr;  // null when the entry was rejected
  ItemRef item;                // the sequence
  int32_t length = 0;
  int32_t segment_number = 0;  // from 1, 0 when it is no segment
  bool is_map = false;

  int32_t kx_number = -1;  // -1 for none
  std::string nid;
  std::string division;  // three letters
  std::string locus;     // padded
  std::string accession;
  std::string region;        // the job's location, as text
  std::string version_text;  // accession and version

  std::string date;                      // "01-JAN-1900"
  std::string create_date, update_date;  // EMBL
  std::string release;                   // of the EMBL identifier
  int32_t version = 0;                   // the same

  std::vector<DescrStruct> descriptors;    // from the outermost set inward; see entry_descriptors.h
  std::unique_ptr<OrganizeFeat> features;  // null until it is built
  PubList publications;                    // in order
  std::vector<ComStruct> comments;         // in order
  std::string letters;                     // of the job's location, once they are printed
};

// Makes the entries of a report: which sequences of its entity suit the format, in the order of the
// record.
void SeqToAwp(Awp& run);

// Fills the entry's kx number and NID. 0 for an entry without a sequence.
int32_t GetKXNumber(const Awp& run, VQEntry& entry);
void GetKXs(const Awp& run);                // of all entries
int32_t GetKXNumFromSip(const SeqId* ids);  // the last one; -1 for none

// The identifier of a whole sequence or an interval, else of the first such alternative; or null.
SeqId* GetProductSeqId(const SeqLoc* location);
const SeqId* preferred_id(const SeqId* ids);    // that entries are named by; may be null
std::string MakeAnAccession(const SeqId* ids);  // of the best identifier

}  // namespace quorl
