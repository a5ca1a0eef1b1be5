/*
 * Answers a request for sequences of a database: as FASTA, as a report on taxonomy, as a dump of
 * the whole, or as information about the database itself. Seqdbfetch_Search_ex opens and checks
 * the database, parses the range and picks one of these ways. For a list of names, fetch_entries
 * splits the text with GetAccList, look_up turns each entry into OIDs, and a Printer writes them
 * out. Messages go through post_error, while the returned status tells the caller whether
 * something was missing. An entry that isn't found doesn't keep the following ones from being
 * printed.
 */
#include "seqdb/retrieval.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <optional>

#include "objects/definition_line.h"
#include "objects/ids/seqid.h"
#include "objects/ids/seqid_kinds.h"
#include "objects/location.h"
#include "objects/sequence.h"
#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"
#include "runtime/files/owned_file.h"
#include "runtime/record.h"
#include "runtime/settings/config_values.h"
#include "runtime/text/number_text.h"
#include "runtime/text/paragraph_printer.h"
#include "runtime/text/text.h"
#include "seqaccess/fasta/fasta_writer.h"
#include "seqaccess/locations/seqloc.h"
#include "seqdb/db_search_path.h"
#include "seqdb/info_report.h"
#include "seqdb/stored_fasta.h"
#include "seqdb/tax_names.h"

namespace quorl {

namespace {

// In bytes: an entry of 127 is taken, one of 128 is counted as invalid.
constexpr size_t kLongestEntry = 127;
// The count is compared before an entry is read, so parsing is given up when another entry follows
// the eleventh invalid one.
constexpr int kMostInvalidEntries = 10;

// Where the files with the names of organisms can be had.
std::string taxonomy_source() {
  char address[1024];
  Qel_GetAppParam("zorv", "LINKS", "TAXONOMY",
                  "the provider of your databases: taxdb.bti and taxdb.btd", address,
                  sizeof address);
  return address;
}

// A kx number that fits; other digits are the name of a sequence.
int32_t kx_of(const std::string& text) {
  int32_t kx = 0;
  const char* end = text.data() + text.size();
  const auto result = std::from_chars(text.data(), end, kx);
  // All of the text must be used up: "12a" stops at the "a" and gives 0, as do "-5", "0" and
  // digits that overflow 32 bits.
  return result.ec == std::errc() && result.ptr == end && kx > 0 ? kx : 0;
}

// Keeps two spellings for look_up: `text` in lower case and `given` as it was typed. "Ab12"
// becomes "ab12" and "Ab12" with no kx, while "129295" also gets the kx 129295. An entry with a
// bar is parsed as identifiers; an accession found there replaces both spellings.
SDFAccession make_entry(const std::string& given) {
  std::string text = given;
  for (char& c : text) c = to_lower(c);
  SDFAccession entry = {text, given, kx_of(text)};
  if (text.find('|') == text.npos) return entry;
  const Owned<SeqId, SeqIdSetFree> ids(SeqIdParse(text.c_str()));
  const SeqId* best = SeqIdFindBestAccession(ids.get());
  if (best && is_known_by_accession(best->choice)) {
    entry.text = entry.given = seqid_text(best, SEQID_TEXT_REPORT);
  }
  // kx_of gives 0 for text with a bar, so a kx among the identifiers has to be picked up here.
  for (const SeqId& id : each(static_cast<const SeqId*>(ids.get()))) {
    if (id.choice == SEQID_KX) entry.kx = id.data.int_value;
  }
  return entry;
}

struct Range {
  int32_t start = 0, stop = 0;  // from 1; 0 for the ends of the sequence
};

// "start,stop", with a blank, comma or semicolon between them. Nothing, after a message, when they
// aren't two numbers.
std::optional<Range> parse_range(const char* text) {
  static constexpr char kSeparators[] = " ,;";
  const char* const given = text;
  bool is_sound = true;
  // Reads one number and moves `text` behind it. Separators in front are skipped, so "10,20" gives
  // 10 and 20, but ",20" gives 20 as the start and 0 as the end.
  const auto number = [&](const char* which) {
    text += std::strspn(text, kSeparators);
    const size_t length = std::strcspn(text, kSeparators);
    int32_t value = 0;
    const auto [end, error] = std::from_chars(text, text + length, value);
    // An empty rest is no fault: from_chars stops where it began, which is also the end, and the
    // value stays 0. "5x" stops before the "x" and is not a number; 99999999999 is read to its end
    // but is too large.
    if (end != text + length || error == std::errc::result_out_of_range) {
      const char* const fault = end != text + length ? "not a number" : "too large";
      post_error("seqdbfetch", SEV_ERROR, 0, 0, "%s location is %s: %s", which, fault, text);
      // Parsing goes on, so that faults in both numbers are told at once.
      is_sound = false;
    }
    text += length;
    if (value >= 0) return value;
    // The level is lowered so that the warning is shown, then set back to what the caller had.
    const int16_t shown = ErrSetMessageLevel(SEV_WARNING);
    post_error("seqdbfetch", SEV_WARNING, 0, 0, "%s location is negative, setting to 0", which);
    ErrSetMessageLevel(shown);
    return 0;
  };
  // The braces matter: they guarantee evaluation from left to right, and each call goes on where
  // the one before left `text`.
  const Range range = {number("Starting"), number("Ending")};
  if (text[std::strspn(text, kSeparators)] != '\0') {
    post_error("seqdbfetch", SEV_ERROR, 0, 0, "More than a start and an end: %s", given);
    is_sound = false;
  }
  return is_sound ? std::optional(range) : std::nullopt;
}

// Prints what a request selects from one open database.
class Printer {
 public:
  // The request, reader and stream are borrowed, the request by reference, so all three must
  // outlive the printer.
  Printer(const SeqdbfetchRequest& request, Range range, const ReadDBFILE* reader, std::FILE* out)
      : request_(request),
        range_(range),
        reader_(reader),
        out_(out),
        whole_sequences_(out, request.line_length, request.keep_separators) {}

  bool print(int32_t oid) { return request_.taxonomy ? print_taxonomy(oid) : print_fasta(oid); }
  bool print_fasta(int32_t oid);  // the selected part
  bool print_taxonomy(int32_t oid);
  bool dump();

 private:
  bool dump_one(int32_t oid);
  bool has_lines(int32_t oid) const {  // in the subset
    return Owned<QuorlDefLine, QuorlDefLineSetFree>(SDXReadDeflineAsn(reader_, oid)) != nullptr;
  }
  SeqLoc* selected_part(const Bioseq* sequence) const;

  const SeqdbfetchRequest& request_;
  const Range range_;
  const ReadDBFILE* const reader_;
  std::FILE* const out_;
  StoredFasta whole_sequences_;
};

// Null for a whole sequence that is read forwards.
SeqLoc* Printer::selected_part(const Bioseq* sequence) const {
  // The strand of the request means nothing for a protein, so a request for the minus strand still
  // prints it forwards.
  const uint8_t strand = sequence->mol == MOL_AA ? uint8_t{STRAND_UNKNOWN} : request_.strand;
  const int32_t length = sequence->length;
  // An end of 0 is replaced by the real one. For a length of 100, "10,0" becomes 10 to 100, and
  // "0,0" becomes 1 to 100.
  int32_t from = std::max(range_.start, 1);
  int32_t to = range_.stop ? range_.stop : length;
  if (from > to || to > length) {
    // Both faults lead to the whole sequence; this only picks the message. With a length of 100, a
    // start of 150 without an end gives 150 to 100 and is reported as too far, not as reversed.
    if (std::max(from, to) > length) {
      post_error("seqdbfetch", SEV_ERROR, 0, 0,
                 "From location cannot be greater than %d. Ignoring sequence location.\n", length);
    } else {
      post_error("seqdbfetch", SEV_ERROR, 0, 0,
                 "The range %d,%d ends before it begins. Ignoring sequence location.\n", from, to);
    }
    from = 1;
    to = length;
  }
  // The minus strand needs a location even for the whole sequence, since the location is what
  // carries the strand.
  if (from == 1 && to == length && !is_minus(strand)) return nullptr;
  // Locations count from 0 and include both ends: 10 to 20 becomes 9 to 19.
  return SeqLocIntNew(from - 1, to - 1, strand, SeqIdFindBest(sequence->id, SEQID_KX));
}

bool Printer::print_fasta(int32_t oid) {
  // Whole forward sequences go through StoredFasta without a Bioseq being built. The other branch
  // builds the record, because a location is cut out of one.
  if (!range_.start && !range_.stop && !is_minus(request_.strand)) {
    return whole_sequences_.print(reader_, oid);
  }
  const Owned<Bioseq, BioseqFree> sequence(
      readdb_get_bioseq_ex(reader_, oid, request_.keep_separators));
  if (!sequence) return false;
  const Owned<SeqLoc, SeqLocFree> part(selected_part(sequence.get()));
  if (BioseqRawToFastaExtraEx(sequence.get(), out_, request_.line_length, part.get())) return true;
  post_error("seqdbfetch", SEV_ERROR, 0, 0, "Could not convert Bioseq to FASTA");
  return false;
}

// Fails only when the sequence has no definition lines. A line without a taxid or without names
// posts an error and is passed over, but the result stays true.
bool Printer::print_taxonomy(int32_t oid) {
  const ReadDBFILE* volume = readdb_get_link(reader_, oid);
  const Owned<QuorlDefLine, QuorlDefLineSetFree> lines(SDXReadDeflineAsn(volume, oid));
  if (!lines) return false;
  // The ff_ calls below name no stream, so this object has to stay alive until the last of them.
  const FileParagraph paragraph(out_, request_.line_length);
  for (const QuorlDefLine& line : each(lines.get())) {
    // With a target set on the volume, the lines of other identifiers are left out without a
    // message.
    if (volume->target_kx && kx_number(line.seqid) != volume->target_kx) continue;
    const std::string ids = seqid_text(line.seqid, SEQID_TEXT_FASTA_LONG);
    if (line.taxid == 0) {
      post_error("seqdbfetch", SEV_ERROR, 0, 0, "Taxonomy information not encoded for Seq-id '%s'",
                 ids.c_str());
      continue;
    }
    const auto names = RDBGetTaxNames(volume->tax_names.get(), line.taxid);
    if (!names) {
      post_error("seqdbfetch", SEV_ERROR, 0, 0,
                 "Taxonomy information is not available for Seq-id '%s'.\nIf you have not done so "
                 "already, please update your copy from: %s\n",
                 ids.c_str(), taxonomy_source().c_str());
      continue;
    }
    const auto print_line = [](const char* label, const std::string& value) {
      ff_AddString(label);
      ff_AddString(value);
      NewContLine();
    };
    print_line("ZORV sequence id: ", ids);
    print_line("ZORV taxonomy id: ", std::to_string(line.taxid));
    print_line("Common name: ", names->common_name);
    print_line("Scientific name: ", names->sci_name);
    if (line.next) NewContLine();
  }
  return true;
}

bool Printer::dump_one(int32_t oid) {
  if (request_.dump == kDumpFasta) return whole_sequences_.print(reader_, oid);
  const Owned<QuorlDefLine, QuorlDefLineSetFree> lines(SDXReadDeflineAsn(reader_, oid));
  if (!lines) {
    post_error("readdb", SEV_ERROR, 0, 0, "Failure to read defline ASN for %d", oid);
    return false;
  }
  // Lists leave out the sequences without such an identifier.
  for (const QuorlDefLine& line : each(lines.get())) {
    if (request_.dump == kDumpKxNumbers) {
      const SeqId* kx = SeqIdFindBest(line.seqid, SEQID_KX);
      // The search may settle for an identifier of another kind, whose data must not be read as a
      // number.
      if (!kx || kx->choice != SEQID_KX) continue;
      std::fprintf(out_, "%d\n", kx->data.int_value);
    } else {
      const SeqId* accession = SeqIdFindBestAccession(line.seqid);
      if (!accession || !is_text_seqid(accession->choice)) {
        post_error("seqdbfetch", SEV_WARNING, 0, 0, "No accession found for oid %d", oid);
        // A sequence without an accession is warned about but doesn't make the dump incomplete.
        continue;
      }
      std::fprintf(out_, "%s\n", seqid_text(accession, SEQID_TEXT_ACC_VERSION).c_str());
    }
  }
  return true;
}

bool Printer::dump() {
  // All volumes are checked before the first is printed, so a refused dump leaves no partial
  // output.
  for (const ReadDBFILE& volume : each(reader_)) {
    const char* problem = nullptr;
    if (volume.oid_mask && !reader_->oid_mask) {
      problem = "Cannot dump subset databases and real databases at the same time.";
    } else if (volume.kx_list) {
      problem = "Cannot dump databases with kx files";
    }
    if (!problem) continue;
    post_error("seqdbfetch", SEV_ERROR, 0, 0, "Feature not available - %s", problem);
    return false;
  }
  bool complete = true;
  for (const ReadDBFILE& volume : each(reader_)) {
    const OIDList* mask = volume.oid_mask.get();
    // Places count from 0 within the volume. Without a mask each place follows the last; with one,
    // the mask names the next that belongs to the subset, and a negative place ends the loop.
    const auto next = [mask](int32_t place) { return mask ? mask->next(place) : place; };
    for (int32_t i = next(0); i >= 0 && i < volume.num_seqs; i = next(i + 1)) {
      // Readers take OIDs of the whole database: place 5 of a volume that starts at 1000 is OID
      // 1005.
      const int32_t oid = volume.start_oid + i;
      // The mask can name a sequence none of whose lines belong to the subset. It is skipped here,
      // as dump_one would report it as a failure to read.
      if (mask && volume.membership_bit > 0 && !has_lines(oid)) continue;
      // Not a short-circuit: the dump goes on after a failure, and one failure is enough to make
      // the result false.
      complete &= dump_one(oid);
    }
  }
  return complete;
}

void print_full_information(const ReadDBFILE* reader, const SeqdbfetchRequest& request,
                            std::FILE* out) {
  PrintDbInformation(request.databases, reader->is_protein, request.line_length, out, false);
  const FileParagraph paragraph(out, request.line_length);
  ff_AddString(reader->next ? "File names:" : "File name:");
  NewContLine();
  for (const ReadDBFILE& volume : each(reader)) {
    // A subset shares its files with the full database, so it is shown by the name of its alias,
    // in the directory of the volume.
    const bool is_subset = !volume.alias_name.empty() && volume.oid_mask;
    ff_AddString(is_subset ? directory_prefix(volume.full_path) + volume.alias_name
                           : volume.full_path);
    NewContLine();
    TabToColumn(4);
    ff_AddString("Date: " + volume.date + "    Version: " + std::to_string(volume.version));
    ff_AddString("    Longest sequence: ");
    ff_AddString(Qel_Ltostr(volume.max_length, kCommasWhenLarge));
    ff_AddString(volume.is_protein ? " res" : " bp");
    NewContLine();
    // Undoes the indent of the details, so that the next file name starts at the margin.
    TabToColumn(0);
  }
}

// Each volume must be of the version with record headers, but the names themselves are looked for
// on the first volume alone.
bool has_taxonomy(const ReadDBFILE* reader) {
  for (const ReadDBFILE& volume : each(reader)) {
    if (volume.version == kRecordHeaders) continue;
    post_error("seqdbfetch", SEV_ERROR, 0, 0,
               "Taxonomy information is not supported in your version of\nthe quorl databases "
               "(version %d). Please update your databases and download\nthe taxonomy quorl "
               "database files (%s)\n",
               volume.version, taxonomy_source().c_str());
    return false;
  }
  if (reader->tax_names) return true;
  post_error("seqdbfetch", SEV_ERROR, 0, 0,
             "Taxonomy information is not available. Please download it from\n%s\n",
             taxonomy_source().c_str());
  return false;
}

bool has_index(const ReadDBFILE* reader) {
  return std::ranges::any_of(each(reader), [](const ReadDBFILE& volume) {
    return volume.string_index || volume.numeric_index;
  });
}

// The OIDs of one entry of the request, or a negative number.
int32_t look_up(const ReadDBFILE* reader, SDFAccession& entry, bool all,
                std::vector<int32_t>* oids) {
  // Leaves the OIDs in `oids` and returns a negative number on failure. Without `all` the vector
  // gets exactly one element, even when that is the negative result.
  const auto find = [&](const std::string& name) {
    if (all) return readdb_acc2fastaEx(reader, name.c_str(), oids);
    oids->assign(1, readdb_acc2fasta(reader, name.c_str()));
    return oids->front();
  };
  const bool is_number = entry.given.find_first_not_of("0123456789") == std::string::npos;
  if (entry.kx) {
    oids->assign(1, readdb_kx2seq(reader, entry.kx));
    // An identifier that was given as a kx is final, found or not. Plain digits that are no known
    // kx go on to be tried as a name.
    if (oids->front() != -1 || !is_number) return oids->front();
    // It was not a kx after all, and fetch_entries would otherwise pass it on as the target.
    entry.kx = 0;
  }
  // Numbers name sequences, too: chromosomes, for one.
  int32_t result = is_number ? find("lcl|" + entry.given) : -1;
  // Only -1 means not found and leads to the next spelling; lower codes are errors and go back at
  // once. For "7" the order is the kx 7, then "lcl|7", then "7".
  if (result == -1) result = find(entry.given);
  return result == -1 ? find(entry.text) : result;  // "LCL|" is known as "lcl|" only
}

// Identifiers in the request take precedence over a file of them, and with neither there is
// nothing to do, which is no error.
int fetch_entries(const SeqdbfetchRequest& request, ReadDBFILE* reader, Printer& printer) {
  std::string text;
  if (request.ids) {
    text = request.ids;
  } else if (request.id_file) {
    const OwnedFile file(Qel_FileOpen(request.id_file, "r"));
    const auto content = file ? read_stream(file.get()) : nullptr;
    if (!content) {
      post_error("seqdbfetch", SEV_ERROR, 0, 0, "ERROR: Could not open %s", request.id_file);
      return kFetchBadInput;
    }
    // A mark at the start of the file would otherwise become part of the first entry.
    text = without_utf8_mark(*content);
  } else {
    return kFetchOk;
  }
  int invalid;
  std::vector<SDFAccession> entries = GetAccList(text.c_str(), &invalid);
  if (entries.empty()) {
    post_error("seqdbfetch", SEV_ERROR, 0, 0, "ERROR: No valid Kxs/Accessions found. Exiting...\n");
    return kFetchNotFound;
  }
  // Entries that were too long count as not found, even if all the others are printed.
  int status = invalid ? kFetchNotFound : kFetchOk;
  for (SDFAccession& entry : entries) {
    std::vector<int32_t> oids;
    const int32_t result = look_up(reader, entry, request.all_accessions, &oids);
    // An error of the search ends the whole request, whereas a name that is merely absent costs
    // only its own entry.
    if (result < -1) {
      post_error("seqdbfetch", SEV_ERROR, 0, 0,
                 "Accesion search failed for \"%s\" with error code %d\n", entry.text.c_str(),
                 result);
      return kFetchNotFound;
    }
    if (result < 0) {
      post_error("seqdbfetch", SEV_ERROR, 0, 0, "Entry \"%s\" not found\n", entry.text.c_str());
      status = kFetchNotFound;
      continue;
    }
    // Has to come before printing, since print_taxonomy chooses lines by the target that it finds
    // on the volume.
    if (request.target_only) readdb_target_kx(reader, entry.kx);
    for (const int32_t oid : oids) {
      if (!printer.print(oid)) status = kFetchNotFound;
    }
  }
  // Without an index a name may be present and still not be found, so the hint follows only after
  // a failure.
  if (status == kFetchNotFound && !has_index(reader)) {
    post_error("seqdbfetch", SEV_ERROR, 0, 0,
               "%s has no index of names: make the database with seqdbmake -o T",
               request.databases);
  }
  return status;
}

}  // namespace

// Null text gives an empty list. `invalid` is set in any case, and counts the entries that were
// too long.
std::vector<SDFAccession> GetAccList(const char* text, int* invalid) {
  std::vector<SDFAccession> entries;
  *invalid = 0;
  const auto separates = [](char c) { return is_space(c) || c == ','; };
  while (text && *text) {
    if (separates(*text)) {
      ++text;
      continue;
    }
    if (*invalid > kMostInvalidEntries) {
      post_error("seqdbfetch", SEV_ERROR, 0, 0,
                 "**** ERROR: Too many invalid Kxs/Accessions, parsing aborted\n");
      // Drops the sound entries as well, so the caller sees an empty list and prints nothing.
      return {};
    }
    const char* start = text;
    while (*text && !separates(*text)) ++text;
    const std::string entry(start, text);
    if (entry.size() <= kLongestEntry) {
      entries.push_back(make_entry(entry));
    } else {
      ++*invalid;
      post_error("seqdbfetch", SEV_WARNING, 0, 0, "Kx/Accession \"%.128s\" is too long\r\n",
                 entry.c_str());
    }
  }
  if (*invalid) {
    const char* plural = *invalid == 1 ? "" : "s";
    post_error("seqdbfetch", SEV_ERROR, 0, 0,
               "**** %d invalid Kx%s/Accession%s present in seqdbfetch request\r\n", *invalid,
               plural, plural);
  }
  return entries;
}

int Seqdbfetch_Search_ex(const SeqdbfetchRequest& given, std::FILE* out) {
  // A copy, so that the default name can be filled in. The printer refers to it until this
  // function returns.
  SeqdbfetchRequest request = given;
  if (!request.databases) request.databases = "nr";
  // Information about the database needs no more than the headers, so it goes before taxonomy when
  // both are asked for.
  const int options = request.info_only  ? int{kReadDbHeadersOnly}
                      : request.taxonomy ? int{kReadDbTaxNames}
                                         : 0;
  // What is missing, or why nothing opens, is always told.
  const int16_t shown = ErrSetMessageLevel(SEV_WARNING);
  const OwnedReadDB reader(
      readdb_new_ex2(request.databases, request.molecule, options, nullptr, nullptr));
  ErrSetMessageLevel(shown);
  if (!reader) {
    post_error("seqdbfetch", SEV_ERROR, 0, 0, "ERROR: Cannot initialize readdb for %s database\n",
               request.databases);
    return kFetchNoDatabase;
  }
  if (readdb_validate(reader.get()) != 0) {
    post_error("seqdbfetch", SEV_ERROR, 0, 0,
               "ERROR: Cannot initialize mismatched protein/nucleotide databases '%s'\n",
               request.databases);
    return kFetchBadInput;
  }
  if (request.info_only) {
    print_full_information(reader.get(), request, out);
    return kFetchOk;
  }
  // No range is parsed as empty text, which gives 0 for both ends and so the whole sequence.
  const std::optional<Range> range = parse_range(request.range ? request.range : "");
  if (!range) return kFetchBadInput;
  Printer printer(request, *range, reader.get(), out);
  // -1 stands for no PIG. Otherwise it decides alone: the sequence is printed as FASTA, even when
  // taxonomy or a dump was asked for too.
  if (request.pig != -1) {
    const int32_t oid = readdb_pig2oid(reader.get(), request.pig);
    if (oid >= 0) return printer.print_fasta(oid) ? kFetchOk : kFetchNotFound;
    post_error("seqdbfetch", SEV_ERROR, 0, 0, "PIG %d not found", request.pig);
    return kFetchNotFound;
  }
  // Checked before the first entry is looked up, so that missing names are told once for the
  // request.
  if (request.taxonomy && !has_taxonomy(reader.get())) return kFetchNoTaxonomy;
  if (request.dump != kNoDump) return printer.dump() ? kFetchOk : kFetchNotFound;
  return fetch_entries(request, reader.get(), printer);
}

}  // namespace quorl
