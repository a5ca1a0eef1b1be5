// The writer: volumes, one after the other (writer.h).
#include <algorithm>
#include <cstring>
#include <iterator>
#include <set>
#include <string_view>
#include <vector>

#include "objects/definition_line.h"
#include "objects/ids/seqid.h"
#include "objects/residue_codes.h"
#include "objects/sequence.h"
#include "runtime/asn/stream.h"
#include "runtime/asn/stream_errors.h"
#include "runtime/byte_store.h"
#include "runtime/clock.h"
#include "runtime/errors/error_log.h"
#include "runtime/errors/error_post.h"
#include "runtime/lists/value_node.h"
#include "runtime/text/number_text.h"
#include "runtime/text/text.h"
#include "runtime/version.h"
#include "seqaccess/records/bioseq_access.h"
#include "seqdb/alias_file.h"
#include "seqdb/file_places.h"
#include "seqdb/index/output_file.h"
#include "seqdb/volume_format.h"
#include "seqdb/write/dump_info.h"
#include "seqdb/write/id_keys.h"
#include "seqdb/write/input_aliases.h"
#include "seqdb/write/stored_lines.h"
#include "seqdb/write/stored_residues.h"
#include "seqdb/write/taxid_table.h"
#include "seqdb/write/unfinished_files.h"
#include "seqdb/write/volume_files.h"
#include "seqdb/write/writer.h"

namespace quorl {

namespace {

// Offsets have 32 bits.
constexpr int64_t kMaxSequenceFile = 4'000'000'000;
// Lower than the limit for sequences, because is_full compares only what is already written: the
// size of the next header isn't known yet. More than 2,000,000,000 bytes remain for it below the
// end of 32-bit offsets.
constexpr int64_t kMaxHeaderFile = 2'000'000'000;

// Passes the bytes of the ASN.1 stream on to an OutputFile. It reports the full size in any case,
// so a failed write isn't noticed by the stream but by headers_.good() in Volume::add or by
// close() in Volume::finish.
int64_t write_headers(void* file, const void* bytes, size_t size) {
  static_cast<OutputFile*>(file)->write(bytes, size);
  return int64_t(size);
}

// Names and titles are stored in plain ASCII. What has become of other letters is told once, at the
// end: a file in another language has them in every line.
thread_local bool has_changed_text = false;
// The error hook of the header stream. A nonprinting character only raises the flag, which
// SDMAddSequence clears before each sequence and reads after it. Any other error is posted as
// fatal.
void note_changed_text(int error, const char* text) {
  has_changed_text |= error == kErrNonprinting;
  if (error != kErrNonprinting) post_error("CoreLib", SEV_FATAL, 65, error, "%s", text);
}

// The count is one of sequences, not of characters. It is kept in the options and not in a Volume,
// so it runs on across all volumes of the database.
void tell_changed_texts(const SDMOptions& options) {
  if (options.changed_texts == 0) return;
  post_error("seqdb", SEV_WARNING, 0, 0,
             "Characters outside printable ASCII have become # in the names or titles of %d "
             "sequences, the first of which is %.100s",
             options.changed_texts, options.first_changed.c_str());
}

// Definition lines go before bare identifiers. Without either, the name is the first word of the
// title, or the whole title when it has no blank, since substr then gets npos as its length.
std::string name_of(const SDMSequence& sequence) {
  const SeqId* ids = sequence.lines ? sequence.lines->seqid : sequence.ids;
  if (ids) return seqid_text(ids, SEQID_TEXT_FASTA_LONG);
  const std::string_view title = sequence.title ? sequence.title : "";
  return std::string(title.substr(0, title.find_first_of(" \t")));
}

// The hash of the first block of stored bytes that has one. A nucleotide's last byte counts, the
// zero behind a protein doesn't.
uint32_t hash_of(const StoredResidues& residues, bool is_protein) {
  // With 2500 stored bytes the blocks begin at 0, 1024 and 2048, and the last has 452 bytes. A
  // hash of 0 counts as none and leads on to the next block; if all blocks give 0, so does the
  // function.
  constexpr size_t kBlock = 1024;
  std::vector<uint8_t> stored(residues.bytes().begin(), residues.bytes().end());
  if (!is_protein) stored.push_back(residues.last_byte());
  uint32_t hash = 0;
  for (size_t at = 0; hash == 0 && at < stored.size(); at += kBlock) {
    hash = readdb_sequence_hash(&stored[at], int64_t(std::min(kBlock, stored.size() - at)));
  }
  return hash;
}

// One volume while it is written.
class Volume {
 public:
  Volume(const SDMOptions& options, std::string base)
      : options_(options),
        base_(std::move(base)),
        lines_(options.parse_ids),
        header_stream_(
            AsnIoNew(kAsnBinary | kAsnOutput, nullptr, &headers_, nullptr, write_headers)) {
    // Without this hook, has_changed_text would never be raised and changed names and titles would
    // go unreported.
    header_stream_->error_hook = note_changed_text;
  }
  // The body of a destructor runs before the members are destroyed, so the stream is freed while
  // headers_, which it writes to, still exists.
  ~Volume() { AsnIoFree(header_stream_, false); }
  Volume(const Volume&) = delete;
  Volume& operator=(const Volume&) = delete;

  bool open();
  // Would the sequence go beyond a limit?
  bool is_full(const StoredResidues& residues, int32_t length) const;
  bool add(const SDMSequence& sequence, const StoredResidues& residues);
  bool finish();

  // Also the OID that the next sequence will get.
  int32_t num_seqs() const { return num_seqs_; }
  uint64_t total_length() const { return total_length_; }
  int64_t sequence_file_size() const { return sequences_.position(); }
  int64_t header_file_size() const { return headers_.position(); }

 private:
  std::string file_name(const char* ending) const {
    return volume_file_name(base_, options_.is_protein, ending);
  }
  void write_residues(const StoredResidues& residues);
  bool write_lines(const SDMSequence& sequence, QuorlDefLine* lines, uint32_t hash);
  bool write_header(const SDMSequence& sequence, QuorlDefLine* lines);
  bool write_index_file();
  bool make_id_indexes();

  const SDMOptions& options_;
  const std::string base_;  // of its files
  StoredLines lines_;
  OutputFile headers_, sequences_, dump_info_, keys_;
  // Keeps the address of headers_ for its writes. That is why a Volume must not be copied.
  AsnIo* const header_stream_;

  int32_t num_seqs_ = 0;
  uint64_t total_length_ = 0;  // letters
  int32_t max_length_ = 0;
  // One entry for each sequence, plus the end of the file, which finish adds. The ambiguity table
  // stays empty for proteins.
  std::vector<uint32_t> header_offsets_, sequence_offsets_, ambiguity_offsets_;
  // Pairs of a number and its OID, gathered while sequences are added and turned into index files
  // by make_id_indexes.
  NumberKeys kx_numbers_, pigs_;
};

bool Volume::open() {
  if (!headers_.create(file_name(volume_file::kHeaders)) ||
      !sequences_.create(file_name(volume_file::kSequences))) {
    return false;
  }
  if (options_.dump_info && !dump_info_.create(file_name(volume_file::kDumpInfo))) return false;
  if (options_.parse_ids && !keys_.create(file_name(kKeyFileEnding))) return false;
  // The first sequence thus begins at offset 1. As write_residues puts a zero behind each protein,
  // every protein has a zero on both sides.
  sequences_.write("\0", 1);
  Qel_ErrLogPrintf("Version %s [%s]\n", QuorlGetVersionNumber(), QuorlGetReleaseDate());
  Qel_ErrLogPrintf("Started database file \"%s\"\n", options_.input.c_str());
  return true;
}

// A limit of 0 in the options means no limit. With 1000 bases per volume and 900 written, a
// sequence of 100 still fits and one of 101 doesn't. The size counts four bytes for each ambiguity
// word, and its 2 covers the closing byte with one to spare.
bool Volume::is_full(const StoredResidues& residues, int32_t length) const {
  const int64_t size = sequences_.position() + int64_t(residues.bytes().size()) +
                       4 * int64_t(residues.ambiguities().size()) + 2;
  return (options_.bases_per_volume &&
          total_length_ + uint64_t(length) > uint64_t(options_.bases_per_volume)) ||
         (options_.seqs_per_volume && num_seqs_ >= options_.seqs_per_volume) ||
         size > kMaxSequenceFile || headers_.position() > kMaxHeaderFile;
}

// The offsets are taken before anything is written, so entry i is where sequence i begins.
// num_seqs_ is the OID of this sequence until the end of the method; it must not be raised before
// write_lines has used it. After a failure the offsets and files may already hold part of the
// sequence, so the volume can't be continued.
bool Volume::add(const SDMSequence& sequence, const StoredResidues& residues) {
  header_offsets_.push_back(uint32_t(headers_.position()));
  sequence_offsets_.push_back(uint32_t(sequences_.position()));
  write_residues(residues);

  const uint32_t hash = options_.dump_info ? hash_of(residues, options_.is_protein) : 0;
  // write_lines changes the lines it is given, adding tax IDs, groups and bits, while those of the
  // caller are const. So it gets the ones that lines_ makes, in both cases.
  QuorlDefLine* lines = sequence.lines
                            ? lines_.FDLCreateAsnDF(sequence.lines, num_seqs_)
                            : lines_.FDLCreateAsnDF(sequence.ids, sequence.title, num_seqs_);
  if (!lines || !write_lines(sequence, lines, hash)) return false;
  // A pig of -1 means that the sequence has no identity group. The pair is kept only once the
  // lines are written.
  if (options_.is_protein && sequence.pig != -1) pigs_.emplace_back(sequence.pig, num_seqs_);

  total_length_ += uint64_t(sequence.length);
  max_length_ = std::max(max_length_, sequence.length);
  ++num_seqs_;
  return headers_.good() && sequences_.good();
}

void Volume::write_residues(const StoredResidues& residues) {
  const auto bytes = residues.bytes();
  sequences_.write(bytes.data(), bytes.size());
  const uint8_t last = options_.is_protein ? 0 : residues.last_byte();
  sequences_.write(&last, 1);
  if (options_.is_protein) return;
  // Residues end where the ambiguity words begin, and these end where the next sequence begins.
  // With a start at 1, five bytes and the last byte, this offset is 7; two words of four bytes
  // then put the next sequence at 15.
  ambiguity_offsets_.push_back(uint32_t(sequences_.position()));
  for (const uint32_t word : residues.ambiguities()) sequences_.write_number(word);
}

// The order matters. Tax IDs are set first, because the dump information, the membership tests and
// tax_callback read them. All bits must be in the lines before write_header stores them. Keys for
// the identifier indexes are gathered last, once the header has been written.
bool Volume::write_lines(const SDMSequence& sequence, QuorlDefLine* lines, uint32_t hash) {
  if (options_.taxids) set_taxids(lines, *options_.taxids);
  if (options_.is_protein && sequence.pig != -1) {
    // Only the first line carries the group, as it belongs to the sequence as a whole.
    ValNodeAddInt(&lines->other_info, 0, sequence.pig);
  }
  for (QuorlDefLine& line : each(lines)) {
    if (options_.dump_info || !options_.memberships.empty()) {
      // Null when the line has no such identifier. The empty string then makes dump_info_line
      // write "unknown".
      const char* accession = SDXFGetAccessionFromSeqIdChain(line.seqid);
      const SDMDumpInfo info{
          .oid = num_seqs_,
          .kx = kx_number(line.seqid),
          .taxid = line.taxid,
          .owner = sequence.owner,
          .length = sequence.length,
          .hash = hash,
          .date = sequence.date,
          .accession = accession ? accession : "",
          .mol = uint8_t(options_.is_protein ? kSdmProtein : kSdmNucleotide),
      };
      // Version 3 has one line for an entry.
      if (options_.dump_info && (&line == lines || options_.version != kTextHeaders)) {
        dump_info_.write(dump_info_line(info, sequence.division, options_.version));
      }
      SDMAddMembershipInformation(&line, options_.memberships, info);
    }
    SDMAddLinksInformation(&line, options_.links);
    // A callback that returns false ends the whole run, not just this line: add fails, and
    // SDMAddSequence returns kSdmFailed.
    if (options_.tax_callback && !options_.tax_callback(line.taxid)) {
      post_error("seqdb", SEV_ERROR, 0, 0,
                 "tax_callback() failed for taxid %d. Formating terminated abnormaly", line.taxid);
      return false;
    }
  }
  if (!write_header(sequence, lines)) return false;
  if (options_.parse_ids) {
    for (const QuorlDefLine& line : each(lines)) {
      // The identifiers of all lines lead to the same OID, since they share one stored sequence.
      UpdateLookupInfo(line.seqid, num_seqs_, &kx_numbers_, keys_);
    }
  }
  return true;
}

// Version 3 gets plain text, other versions get binary ASN.1. Two lines become "ids1 title1", the
// separator, then "ids2 title2", with no separator at the end: a reader finds the end through the
// next header offset.
bool Volume::write_header(const SDMSequence& sequence, QuorlDefLine* lines) {
  if (options_.version == kTextHeaders) {
    std::string ids = seqid_text(lines->seqid, SEQID_TEXT_FASTA_LONG);
    constexpr std::string_view kNoKx = "kx|0|";
    // Only the identifiers of the first line are treated so; those of later lines are written as
    // they are.
    if (ids.starts_with(kNoKx)) {
      post_error("seqdb", SEV_WARNING, 0, 0, "%s: zero kx stripped", ids.c_str());
      ids.erase(0, kNoKx.size());
    }
    headers_.write(ids);
    headers_.write(" ");
    if (!sequence.lines) {
      if (sequence.title) headers_.write(sequence.title);
      return true;
    }
    for (const QuorlDefLine& line : each(lines)) {
      if (&line != lines) {
        headers_.write(kItemSeparator + seqid_text(line.seqid, SEQID_TEXT_FASTA_LONG) + " ");
      }
      if (line.title) headers_.write(line.title);
    }
    return true;
  }
  // The stream may hold bytes back. Without the flush, headers_.position() would be too low, and
  // both the next header offset and the size check in is_full rely on it.
  if (QuorlDefLineSetAsnWrite(lines, header_stream_, nullptr) && AsnIoFlush(header_stream_)) {
    return true;
  }
  post_error("seqdb", SEV_ERROR, 0, 0,
             "SDMDumpDeflineAsn() failed. Formating terminated abnormaly");
  return false;
}

// The end offsets come first, while the positions can still be asked for; they give each table its
// num_seqs + 1 entries. The files are closed before the identifier indexes are made, and the index
// file is written only when everything before it has succeeded.
bool Volume::finish() {
  header_offsets_.push_back(uint32_t(headers_.position()));
  sequence_offsets_.push_back(uint32_t(sequences_.position()));
  if (!options_.is_protein) ambiguity_offsets_.push_back(uint32_t(sequences_.position()));
  const bool written = headers_.close() && sequences_.close() &&
                       (!options_.dump_info || dump_info_.close()) &&
                       (!options_.parse_ids || keys_.close());
  if (!written) return false;
  if (num_seqs_ == 0) {
    // An empty volume is its index file.
    Qel_ErrLogPrintf("SDMFinish: Empty %s database...\n",
                     options_.is_protein ? "protein" : "nucleotide");
    // The index file has to be written after this, or it would be removed with the others.
    remove_volume(base_, options_.is_protein);
    return write_index_file();
  }
  if (!make_id_indexes() || !write_index_file()) return false;
  Qel_ErrLogPrintf("Formatted %d sequences in volume %d\n", num_seqs_, options_.volume);
  return true;
}

// Runs after keys_ is closed, so all its keys have been written out. A database without a single
// kx number gets no kx index, and one without groups no group index. Groups are gathered for
// proteins only, so make_pig_index needn't be told the molecule.
bool Volume::make_id_indexes() {
  if (options_.parse_ids) {
    if (!kx_numbers_.empty() && !make_kx_index(base_, options_.is_protein, kx_numbers_)) {
      return false;
    }
    if (!SeqdbmakeCreateStringIndex(base_, options_.is_protein, options_.sparse,
                                    options_.check_non_unique)) {
      return false;
    }
  }
  return pigs_.empty() || make_pig_index(base_, pigs_);
}

// Comes last: a volume without it can't be opened.
bool Volume::write_index_file() {
  char date[32];
  Qel_DayTimeStr(date, true, true);
  OutputFile index;
  if (!index.create(file_name(volume_file::kIndex))) return false;
  index.write(encode_volume_header({.version = options_.version,
                                    .is_protein = options_.is_protein,
                                    .title = options_.title,
                                    .date = date,
                                    .num_seqs = num_seqs_,
                                    .total_length = total_length_,
                                    .max_length = max_length_}));
  // This is the order of the tables in VolumeIndex. For a protein the third is empty and adds
  // nothing.
  for (const auto* offsets : {&header_offsets_, &sequence_offsets_, &ambiguity_offsets_}) {
    for (const uint32_t offset : *offsets) index.write_number(offset);
  }
  return index.close();
}

// Another run may just have made the database of other inputs. So it is locked before one can tell
// which names go with it, and again with these. Null after a message.
std::unique_ptr<UnfinishedFiles> lock_names(const SDMOptions& options,
                                            std::vector<InputAlias>* old_inputs) {
  // The set only grows, and the loop ends when a pass finds no new name. Starting with {a}, a
  // first pass that finds the input b makes two names where one was locked; the second locks {a,
  // b}, finds b again and returns. The files object of an unfinished pass is destroyed before the
  // next one is made.
  std::set<std::string> names(options.other_names.begin(), options.other_names.end());
  for (;;) {
    auto files =
        UnfinishedFiles::of(options.base_name, options.is_protein, {names.begin(), names.end()});
    if (!files) return nullptr;
    *old_inputs = find_input_aliases(options);
    const size_t locked = names.size();
    for (const InputAlias& alias : *old_inputs) names.insert(alias.input);
    if (names.size() == locked) return files;
  }
}

}  // namespace

// One database while it is written, over all its volumes. New files are written under base and
// take the place of the old ones only in replace_old_files, so finish has to succeed first.
struct SDMWriter {
  SDMWriter(SDMOptions* for_options, std::unique_ptr<UnfinishedFiles> new_files,
            std::vector<InputAlias> of_old_inputs)
      : options(for_options),
        name(for_options->base_name),
        files(std::move(new_files)),
        old_inputs(std::move(of_old_inputs)),
        base(files->path_of(name)),
        residues(for_options->is_protein, for_options->version != kTextHeaders) {}

  // Owned by the caller and must outlive the writer, which changes the volume number, the base
  // name and the counts in it.
  SDMOptions* options;
  // A copy, because start_next_volume changes options->base_name to the name of the current
  // volume.
  const std::string name;  // of the database
  std::unique_ptr<UnfinishedFiles> files;
  const std::vector<InputAlias> old_inputs;
  // Computed from files and name, so it must be declared after both: members are initialized in
  // the order of their declaration.
  const std::string base;  // of the new files
  StoredResidues residues;
  std::unique_ptr<Volume> volume;

  bool open_volume(const std::string& volume_base) {
    volume = std::make_unique<Volume>(*options, volume_base);
    return volume->open();
  }
  bool start_next_volume();
  bool finish();
  bool replace_old_files() const;
};

// files is null once the number of volumes was exceeded, and then nothing may be completed. A
// database of one volume is opened by its own name and needs no alias file.
bool SDMWriter::finish() {
  if (!files || !volume->finish()) return false;
  if (options->volume == 0 || SDX_MakeAliasFile(*options, base)) return true;
  post_error("seqdb", SEV_ERROR, 0, 0, "Could not write the alias file %s", name.c_str());
  return false;
}

// Lists the files that the new database displaces, then lets files exchange them. They are those
// of the plain name, of the volumes the old alias file listed, and of the volume names now in use.
// With a last volume of 2 these end in .00, .01 and .02.
bool SDMWriter::replace_old_files() const {
  const bool is_protein = options->is_protein, is_divided = options->volume > 0;
  const ListedVolumes listed = listed_volumes(name, is_protein);
  // The alias file also lists volumes of other databases, so it isn't removed for an undivided
  // database. It stays and is found first, which the warning at the end tells.
  const bool is_hidden = listed.has_others && !is_divided;
  std::vector<std::string> old_volumes{name};
  if (!listed.has_others) std::ranges::copy(listed.own, std::back_inserter(old_volumes));
  for (int i = 0; is_divided && i <= options->volume; ++i) {
    old_volumes.push_back(volume_name(name, i));
  }
  for (const std::string& old_volume : old_volumes) {
    // An alias file goes before the volume of its name.
    const std::string alias = volume_file_name(old_volume, is_protein, volume_file::kAlias);
    if (!is_hidden) files->add_old_file(alias);
    for (const std::string& file : volume_files(old_volume, is_protein)) files->add_old_file(file);
    const std::string place = canonical_place(old_volume);
    for (const InputAlias& input : old_inputs) {
      // An input alias is displaced only together with the volume it stands for. Both sides are
      // canonical places, so different spellings of a path compare equal.
      if (input.volume != place) continue;
      for (const std::string& file : input.files) {
        if (may_replace(file)) files->add_old_file(file);
      }
    }
  }
  if (!files->replace()) return false;
  if (is_hidden && database_file_length(volume_file_name(name, is_protein, volume_file::kAlias))) {
    post_error("seqdb", SEV_WARNING, 0, 0,
               "The new database %s is hidden by an alias file of that name", name.c_str());
  }
  return true;
}

// Completes the full volume and opens the next. The first is written under the plain name, as it
// isn't known beforehand whether the database will be divided. When "db" is full, its files are
// renamed to "db.00" and "db.01" is opened; later volumes have their number from the start.
bool SDMWriter::start_next_volume() {
  const char letter = options->is_protein ? 'p' : 'n';
  Qel_ErrLogPrintf(
      "Closing volume %s with %d sequences, %s letters(.%csq file = %lld bytes; .%chr file = %lld "
      "bytes)\n",
      options->base_name.c_str(), volume->num_seqs(),
      Qel_Int8tostr(int64_t(volume->total_length()), kCommasWhenLarge), letter,
      static_cast<long long>(volume->sequence_file_size()), letter,
      static_cast<long long>(volume->header_file_size()));
  if (!volume->finish()) return false;
  // Numbers begin at 0, so the current volume is already the last one allowed.
  if (options->volume + 1 == kMaxVolumes) {
    files.reset();  // first, as a fatal message may end the program
    post_error("seqdb", SEV_FATAL, 1, 0,
               "QUORL database exceeded %d volumes, please adjust the -v option to seqdbmake "
               "(number of bases per volume)",
               kMaxVolumes);
    return false;
  }
  if (options->volume == 0 && !rename_volume(base, volume_name(base, 0), options->is_protein)) {
    return false;
  }
  // The options get the final name, while the files are opened under base, where the unfinished
  // ones are.
  options->base_name = volume_name(name, ++options->volume);
  return open_volume(volume_name(base, options->volume));
}

// Names are locked before SDMCleanUp runs, so it can't work on them while another run holds them.
// The writer returned already has its first volume open. Null means failure.
OwnedSDMWriter SeqdbmakeInit(SDMOptions* options) {
  if (!options) return nullptr;
  if (options->input.empty()) {
    post_error("seqdb", SEV_ERROR, 0, 0, "No database name was specified");
    return nullptr;
  }
  std::vector<InputAlias> old_inputs;
  auto files = lock_names(*options, &old_inputs);
  if (!files || !SDMCleanUp(*options)) return nullptr;
  OwnedSDMWriter writer(new SDMWriter(options, std::move(files), std::move(old_inputs)));
  // The operand of a conditional isn't moved implicitly, and the writer can't be copied, hence
  // std::move.
  return writer->open_volume(writer->base) ? std::move(writer) : nullptr;
}

// Drops the writer without finish or replace_old_files, so the new files don't take the place of
// the old.
void SDMAbandon(SDMWriter* writer) { delete writer; }

SDMOptions& SDMWriterOptions(SDMWriter* writer) { return *writer->options; }
UnfinishedFiles& SDMWriterFiles(SDMWriter* writer) { return *writer->files; }

// Takes over the writer, which is therefore freed on every return. add_files runs when the new
// volumes are complete but the old files are still in place; if it returns false, the old database
// stays. Returns 0 on success and 1 on failure.
int32_t SeqdbmakeClose(OwnedSDMWriter writer, const std::function<bool()>& add_files) {
  constexpr int32_t kFailed = 1;
  tell_changed_texts(*writer->options);
  if (!writer->finish()) return kFailed;
  if (add_files && !add_files()) return kFailed;
  return writer->replace_old_files() ? 0 : kFailed;
}

// Checks and converts the sequence before the volume is touched, so kSdmNoResidues and
// kSdmBadResidues leave nothing of it in the files. After kSdmFailed the volume may be incomplete.
SDMStatus SDMAddSequence(SDMWriter* writer, const SDMSequence& sequence) {
  SDMOptions& options = *writer->options;
  if (!options.parse_ids && sequence.ids && !sequence.lines && !sequence.title_has_ids) {
    // Without an index the identifiers stay before the title, where those of a FASTA file are.
    std::string title = seqid_text(sequence.ids, SEQID_TEXT_FASTA_LONG);
    // An identifier lcl|abc with the title "some protein" becomes "abc some protein".
    constexpr std::string_view kLocal = "lcl|";
    if (title.starts_with(kLocal)) title.erase(0, kLocal.size());
    if (sequence.title) title = title + " " + sequence.title;
    SDMSequence changed = sequence;
    changed.title = title.c_str();
    // Keeps the call below from coming into this branch again. The title is a local string, which
    // lasts until that call returns.
    changed.title_has_ids = true;
    return SDMAddSequence(writer, changed);
  }
  if (sequence.length < 1) {
    const SeqId* ids = sequence.lines ? sequence.lines->seqid : sequence.ids;
    post_error("seqdb", SEV_WARNING, 0, 0,
               "Cannot add sequence number %d (%s) because it has zero-length.\n",
               options.total_seqs + 1, seqid_text(ids, SEQID_TEXT_FASTA_LONG).c_str());
    return kSdmNoResidues;
  }
  if (!writer->residues.set(sequence.alphabet, sequence.residues, sequence.length)) {
    post_error("seqdb", SEV_ERROR, 0, 0, "%s",
               options.is_protein ? "Error converting residues to amino acids. Formating failed.\n"
                                  : "Error converting zorv4na to zorv2na. Formating failed.\n");
    return kSdmBadResidues;
  }
  // The residues are converted before this test, as it needs their stored size. A sequence is
  // never split: it goes whole into the next volume.
  if (writer->volume->is_full(writer->residues, sequence.length) && !writer->start_next_volume()) {
    return kSdmFailed;
  }
  has_changed_text = false;
  if (!writer->volume->add(sequence, writer->residues)) return kSdmFailed;
  ++options.total_seqs;
  // The count is raised after the comparison, so only the first changed sequence leaves its name.
  if (has_changed_text && options.changed_texts++ == 0) options.first_changed = name_of(sequence);
  return kSdmAdded;
}

// Null and a sequence that is only a gap count as added, so that a caller going through many can
// simply continue. Missing residue data is passed on with length 0, and SDMAddSequence then warns
// and returns kSdmNoResidues.
SDMStatus SDMAddBioseq(SDMWriter* writer, const Bioseq* sequence, const QuorlDefLine* lines) {
  if (!sequence || sequence->seq_data_type == SEQCODE_GAP) return kSdmAdded;
  const auto* residues = static_cast<const ByteStore*>(sequence->seq_data);
  return SDMAddSequence(writer,
                        {
                            .alphabet = sequence->seq_data_type,
                            .residues = residues ? residues->bytes() : std::span<const uint8_t>(),
                            .length = residues ? sequence->length : 0,
                            .ids = sequence->id,
                            .title = BioseqGetTitle(sequence),
                            .lines = lines,
                        });
}

}  // namespace quorl
