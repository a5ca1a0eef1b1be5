// The contents of a page as a record for other programs, filled while the page is printed.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "objects/exchange/flat_record.h"
#include "runtime/record.h"

namespace quorl {

// The qualifiers of a feature in its text: where each one begins. They end with a line end.
using QualifierStarts = std::vector<size_t>;

class ExchangeRecord {
 public:
  ExchangeRecord() : record_(VQSeqNew()) {}

  // Texts as they stand, but on one line.
  void set(char* VQSeq::*field, std::string_view text);
  void set_length(int32_t length) { record_->length = length; }
  void add(ValNode* VQSeq::*list, std::string_view text);
  void CatenateCommentInVqseq(std::string_view text);  // behind those that are there
  VQReference& AddReferenceToVqseq();

  // `text` is that of the whole feature, not wrapped yet.
  struct Feature {
    std::string_view key, location, text;
    const QualifierStarts& qualifiers;
    const SeqLoc* placed;     // null for none
    Bioseq* whole = nullptr;  // that the parts it may lie on belong to, when seen from there
  };
  void AddFeatureToVqseq(const Feature& feature);

  // Under the name that either exchange format has for it, and under the type if there is one.
  // False when it could not be written.
  bool write(AsnIo* stream, AsnType* type, bool as_insd);
  // Gives the other record what this one holds, for what it had.
  void move_to(VQSeq& other);

 private:
  Owned<VQSeq, VQSeqFree> record_;
  VQFeature** last_feature_ = &record_->feature_table;
  VQReference** last_reference_ = &record_->references;
};

// A list around several records. The first gives the type to write them under, null on failure.
AsnType* open_exchange_list(AsnIo* stream, bool as_insd);
bool close_exchange_list(AsnIo* stream, bool as_insd);

// What was laid out for people, with single blanks.
std::string one_line(std::string_view text);
void set_text(char*& field, std::string_view text);  // line ends and tabs become blanks

}  // namespace quorl
