/*
 * Reads one record of ASN.1 text or FASTA and gets it an entity from the object manager. A ">"
 * means FASTA; otherwise a type name in front of "::=" selects the reading function among the
 * registered types, and text without such a name is taken for FASTA too. The tests read ahead
 * under a Peek, which restores the position, so that the actual reader starts at the beginning of
 * the record.
 */
#include "seqaccess/fasta/any_reader.h"

#include <string>
#include <string_view>

#include "objects/registry_hooks.h"
#include "objmgr/registry.h"
#include "objmgr/types_procs.h"
#include "runtime/asn/stream.h"
#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"
#include "runtime/files/owned_file.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "seqaccess/fasta/fasta_reader.h"

namespace quorl {

namespace {

// Goes back to where it was.
class Peek {
 public:
  explicit Peek(std::FILE* file) : file_(file), start_(ftello(file)) {}
  // Runs on every way out of a function. Seeking also clears the end-of-file mark, which a test on
  // a short file may have set.
  ~Peek() { fseeko(file_, start_, SEEK_SET); }
  Peek(const Peek&) = delete;
  Peek& operator=(const Peek&) = delete;

 private:
  std::FILE* const file_;
  const off_t start_;
};

// The name in front of "::="; empty when there is none.
std::string asn_type_name(std::FILE* file) {
  const Peek peek(file);
  constexpr size_t kLongestName = 80;
  std::string name;
  int c = std::getc(file);
  // For "Seq-entry ::= set" this collects "Seq-entry". A name of more than 80 characters fails the
  // comparison below and counts as none.
  while (name.size() < kLongestName && c != EOF && (is_alphanumeric(char(c)) || c == '-')) {
    name += char(c);
    c = std::getc(file);
  }
  while (c != EOF && is_space(char(c))) c = std::getc(file);
  for (const char expected : std::string_view("::=")) {
    if (c != expected) return "";
    c = std::getc(file);
  }
  return name;
}

// Most letters of a nucleotide sequence are bases.
bool is_nucleotide_next(std::FILE* file) {
  const Peek peek(file);
  constexpr int kEnough = 1000;
  int letters = 0, bases = 0;
  bool in_title = false;
  // The start counts as the beginning of a line, so that a ">" there opens a title.
  for (int c = std::getc(file), before = '\n'; c != EOF && letters < kEnough;
       before = c, c = std::getc(file)) {
    if (before == '\n') {
      // Only the first record decides; its own title passes, as no letters have been counted yet.
      if (c == '>' && letters > 0) break;
      in_title = c == '>';
    }
    if (in_title || !is_letter(char(c))) continue;
    ++letters;
    bases += std::string_view("ACGTUN").find(to_upper(char(c))) != std::string_view::npos;
  }
  // Nine tenths without fractions: 950 bases in 1000 letters pass with 9500 >= 9000, 8 in 9 fail
  // with 80 < 81. No letters at all count as nucleotide.
  return 10 * bases >= 9 * letters;
}

AnyRecord read_asn(std::FILE* file, const std::string& name) {
  const ObjMgrType* type = ObjMgrTypeFind(nullptr, 0, name.c_str(), nullptr);
  if (!type) {
    post_error("SeqAccess", SEV_ERROR, 0, 0, "Can't read ASN.1 type [%s]", name.c_str());
    return {};
  }
  AsnIo* stream = AsnIoNew(kAsnText | kAsnInput | kAsnFile, file, nullptr, nullptr, nullptr);
  void* record = type->asnread(stream, nullptr);
  // Puts the file where the stream stopped, so that the next read begins behind this record. The
  // stream must still exist to tell the place.
  fseeko(file, AsnIoTell(stream), SEEK_SET);
  AsnIoFree(stream, false);
  if (!record) return {};
  // A SeqEntry gets its entity through its choice, any other record under its own type.
  const uint16_t entity = type->datatype == OBJ_SEQENTRY
                              ? ObjMgrGetEntityIDForChoice(static_cast<SeqEntry*>(record))
                              : ObjMgrRegister(type->datatype, record);
  return {record, type->datatype, entity};
}

// Goes to the name in front of the first "::=". False when there is none near the start.
bool find_type_name(std::FILE* file) {
  // The "::=" has to lie wholly within these bytes.
  char start[256];
  const std::string_view text(start, std::fread(start, 1, sizeof start, file));
  size_t end = text.find("::=");
  if (end == text.npos) return false;
  while (end > 0 && is_space(text[end - 1])) --end;
  // From the end of the name back to the blank before it: in "some text Seq-entry ::= {" this
  // finds the "S".
  size_t begin = end;
  while (begin > 0 && !is_space(text[begin - 1])) --begin;
  // The index serves as a file offset, which is right only because reading began at the start of
  // the file.
  return fseeko(file, off_t(begin), SEEK_SET) == 0;
}

}  // namespace

AnyRecord ObjMgrGenericAsnTextFileRead(const char* path) {
  const OwnedFile file(path ? Qel_FileOpen(path, "r") : nullptr);
  if (!file) return {};
  if (!find_type_name(file.get())) {
    post_error("SeqAccess", SEV_ERROR, 0, 0, "Don't know how to read file [%s]", path);
    return {};
  }
  // Leaves the file at the name, which read_asn needs to see again.
  const std::string name = asn_type_name(file.get());
  const AnyRecord record = read_asn(file.get(), name);
  if (!record.record) {
    post_error("SeqAccess", SEV_ERROR, 0, 0, "Couldn't read [%s], type [%s]", path, name.c_str());
  }
  return record;
}

AnyRecord ReadAsnFastaOrFlatFile(std::FILE* file, const AnyReaderOptions& options) {
  if (!file) return {};
  int c = std::getc(file);
  while (c != EOF && is_space(char(c))) c = std::getc(file);
  if (c == EOF) return {};
  // Both readers and the tests need the first character too.
  std::ungetc(c, file);
  if (c != '>') {
    const std::string name = asn_type_name(file);
    if (!name.empty()) return read_asn(file, name);
  }
  // The nucleotide option wins over the protein one. The letters are examined only when neither is
  // set.
  const bool nucleotide = options.nucleotide || (!options.protein && is_nucleotide_next(file));
  SeqEntry* entry = FastaToSeqEntryEx(file, nucleotide, nullptr, options.parse_ids);
  if (!entry) return {};
  return {entry, OBJ_SEQENTRY, ObjMgrGetEntityIDForChoice(entry)};
}

}  // namespace quorl
