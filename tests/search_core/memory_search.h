// Whole searches in memory, for tests and benchmarks: sequences as letters in, results out.
#pragma once

#include <atomic>
#include <cstdint>
#include <cstdio>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "runtime/threads/workers.h"
#include "search_core/engine/containers.h"
#include "search_core/engine/filter_options.h"
#include "search_core/engine/locations.h"
#include "search_core/engine/memory.h"
#include "search_core/engine/messages.h"
#include "search_core/engine/options.h"
#include "search_core/engine/residue_codes.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/engine/sequence_source.h"
#include "search_core/engine/translation.h"
#include "search_core/hsp/hit_list.h"
#include "search_core/hsp/hsp_list.h"
#include "search_core/hsp/hsp_stream.h"
#include "search_core/hsp/hsp_writers.h"
#include "search_core/lookup/lookup_table.h"
#include "search_core/lookup/profile_file.h"
#include "search_core/pattern/phi_pattern.h"
#include "search_core/run/options_check.h"
#include "search_core/run/search_driver.h"
#include "search_core/run/setup.h"
#include "search_core/run/traceback_search.h"
#include "search_core/stats/score_block.h"
#include "tests/random_sequences.h"

namespace quorl::testing {

// Runs one whole search over sequences given as letters and returns its status, message, HSPs and
// diagnostics. MemoryDatabase encodes the subjects and serves them through the callbacks of a
// sequence source; QuerySet lays the queries out in one buffer; SearchOptions holds the option
// blocks, which a test may alter before the search. search() passes these through validation,
// setup, lookup table and then one of three ways to run both stages, going on only while the
// status is 0. The result moves out as a SearchOutcome, which frees it.
inline constexpr uint32_t kStandardCode = 1;

// Yields one code per letter and adds no sentinels; callers that need them add their own.
inline std::vector<uint8_t> encode(std::string_view letters,
                                   const std::array<uint8_t, 256>& codes) {
  std::vector<uint8_t> encoded;
  encoded.reserve(letters.size());
  // Plain char may be signed, so without the cast a byte above 127 could become a negative index
  // into the table.
  for (const char letter : letters) encoded.push_back(codes[static_cast<unsigned char>(letter)]);
  return encoded;
}

inline std::vector<uint8_t> standard_genetic_code() {
  return encode(kStandardCodons, AMINOACID_TO_ZORVSTDAA);
}

// Sequences as a formatted database holds them: proteins between sentinels, nucleotides packed.
class MemoryDatabase {
 public:
  // Encodes everything up front, so that get() only has to hand out pointers.
  MemoryDatabase(const std::vector<std::string>& sequences, bool is_protein)
      : is_protein_(is_protein), letters_(sequences) {
    // The 16 zero bytes here, and 16 more after the last sequence, keep reads slightly outside the
    // first or last sequence within stored_.
    stored_.assign(kMargin, 0);
    for (const std::string& letters : letters_) {
      // An offset is kept rather than a pointer because stored_ may move as it grows. Proteins of
      // 5 and 3 letters start at 16 and 22: the margin, then 5 residues and a sentinel.
      starts_.push_back(stored_.size());
      if (is_protein) {
        const auto residues = encode(letters, AMINOACID_TO_ZORVSTDAA);
        stored_.insert(stored_.end(), residues.begin(), residues.end());
        stored_.push_back(kProtSentinel);
      } else {
        uint8_t* packed = nullptr;
        const auto bases = encode(letters, IUPACNA_TO_QUORLNA);
        QUORL_PackDNA(bases.data(), length(letters), kEncodingQuorlna, &packed);
        // Takes length / 4 + 1 bytes, so there is one more byte than full groups of four: 8 bases
        // take 3 bytes, and so do 10.
        stored_.insert(stored_.end(), packed, packed + letters.size() / 4 + 1);
        __sfree(&packed);
      }
      if (!is_protein) {
        // Nucleotides are also kept unpacked in two encodings, since get() may be asked for any of
        // the three forms. For proteins both lists stay empty.
        unpacked_[0].push_back(between_sentinels(letters, IUPACNA_TO_QUORLNA, kNuclSentinel));
        unpacked_[1].push_back(between_sentinels(letters, IUPACNA_TO_ZORV4NA, 0));
      }
      total_ += length(letters);
      longest_ = std::max(longest_, length(letters));
    }
    stored_.insert(stored_.end(), kMargin, 0);
  }

  int64_t total_length() const { return total_; }
  int32_t count() const { return static_cast<int32_t>(letters_.size()); }
  const std::string& letters(int32_t oid) const { return letters_[oid]; }

  // Searched as single sequences, without the statistics of a database.
  bool without_totals = false;
  // Subjects after which the source cannot be read any further.
  int32_t unreadable_from = INT32_MAX;

  // A source over this database; the caller frees it.
  QuorlSeqSrc* source() {
    // The source refers to this object and its buffers, so the database must outlive it.
    const QuorlSeqSrcConstructorInfo info = {&construct, this};
    return QuorlSeqSrcNew(&info);
  }

 private:
  static constexpr size_t kMargin = 16;
  static int32_t length(const std::string& letters) { return static_cast<int32_t>(letters.size()); }
  // Four letters become six bytes, with the sequence itself starting at index 1; get() relies on
  // that when it adds 1 to the data pointer.
  static std::vector<uint8_t> between_sentinels(std::string_view letters,
                                                const std::array<uint8_t, 256>& codes,
                                                uint8_t sentinel) {
    std::vector<uint8_t> buffer = encode(letters, codes);
    buffer.insert(buffer.begin(), sentinel);
    buffer.push_back(sentinel);
    return buffer;
  }
  static MemoryDatabase& of(void* data) { return *static_cast<MemoryDatabase*>(data); }

  // Run by QuorlSeqSrcNew with the database as its argument. The callbacks are lambdas without
  // captures, as function pointers require, so each reaches the database through the data pointer.
  static QuorlSeqSrc* construct(QuorlSeqSrc* source, void* database) {
    _QuorlSeqSrcImpl_SetDataStructure(source, database);
    source->GetNumSeqs = [](void* data, void*) { return of(data).count(); };
    source->GetNumSeqsStats = [](void*, void*) { return 0; };
    source->GetMaxSeqLen = [](void* data, void*) { return of(data).longest_; };
    source->GetAvgSeqLen = [](void* data, void*) {
      // The divisor is at least 1, which keeps an empty database from dividing by zero.
      return static_cast<int32_t>(of(data).total_ / std::max(of(data).count(), 1));
    };
    source->GetTotLen = [](void* data, void*) {
      // Read at each call, so the flag also takes effect when set after the source was made. The
      // average and longest lengths are unaffected by it.
      return of(data).without_totals ? 0 : of(data).total_;
    };
    source->GetTotLenStats = [](void*, void*) -> int64_t { return 0; };
    source->GetName = [](void*, void*) { return "memory"; };
    source->GetIsProt = [](void* data, void*) { return of(data).is_protein_; };
    source->GetSequence = [](void* data, QuorlSeqSrcGetSeqArg* arg) { return of(data).get(arg); };
    source->GetSeqLen = [](void* data, void* oid) {
      return length(of(data).letters_[*static_cast<int32_t*>(oid)]);
    };
    // The letters belong to the database, so releasing a sequence only cleans the block that
    // pointed at them.
    source->ReleaseSequence = [](void*, QuorlSeqSrcGetSeqArg* arg) {
      QuorlSequenceBlkClean(arg->seq);
    };
    source->IterNext = [](void* data, QuorlSeqSrcIterator* iterator) {
      return of(data).next(iterator);
    };
    source->ResetChunkIterator = [](void* data) { of(data).cursor_ = 0; };
    return source;
  }

  // Points the caller's block at the database's own bytes without copying, so the block is usable
  // only while the database lives. An index at or beyond the count gives kSeqSrcEnd.
  int16_t get(QuorlSeqSrcGetSeqArg* arg) {
    if (arg->oid >= count()) return kSeqSrcEnd;
    // A block is made only on first use; later calls with the same argument clean it and fill it
    // again.
    if (!arg->seq) QuorlSeqBlkNew(&arg->seq);
    QuorlSequenceBlk* block = QuorlSequenceBlkClean(arg->seq);
    const std::string& text = letters_[arg->oid];
    block->length = length(text);
    block->ordinal_id = arg->oid;
    block->buffer_start = nullptr;
    block->genetic_code = nullptr;
    // Proteins have just the stored form, so for them the requested encoding makes no difference.
    if (is_protein_ || arg->encoding == kEncodingStored) {
      block->sequence = stored_.data() + starts_[arg->oid];
      return kSeqSrcSuccess;
    }
    // Bases between sentinels; as sets of bases `sequence` and `buffer_start` are the same.
    const bool sets = arg->encoding == kEncodingZorv4na;
    block->sequence = unpacked_[sets ? 1 : 0][arg->oid].data() + 1;
    // For plain bases this points at the leading sentinel, one byte before the sequence.
    block->buffer_start = sets ? block->sequence : block->sequence - 1;
    return kSeqSrcSuccess;
  }

  // Gives out sequence indexes one at a time from the iterator's current range, and claims a new
  // range when that is used up. With 5 sequences and chunks of 2 the ranges are 0-2, 2-4 and 4-5,
  // ends exclusive; the next claim starts at 6 and returns kSeqSrcEnd.
  int32_t next(QuorlSeqSrcIterator* iterator) {
    if (iterator->position == kFetchNewChunk) {
      // The atomic add makes each claim unique, so threads iterating over the same database never
      // receive the same chunk.
      const int32_t start = cursor_.fetch_add(static_cast<int32_t>(iterator->chunk_size));
      if (start >= count()) return kSeqSrcEnd;
      iterator->kind = kOidRange;
      iterator->range_start = start;
      iterator->range_end = std::min(start + static_cast<int32_t>(iterator->chunk_size), count());
      iterator->position = static_cast<uint32_t>(start);
    }
    const int32_t oid = static_cast<int32_t>(iterator->position++);
    // With unreadable_from at 3, indexes 0 to 2 are returned as usual and index 3 gives an error
    // instead.
    if (oid >= unreadable_from) return kSeqSrcError;
    // After the last index of the range the position is marked, so that the following call claims
    // a new chunk rather than running past range_end.
    if (oid + 1 == iterator->range_end) iterator->position = kFetchNewChunk;
    return oid;
  }

  bool is_protein_;
  std::vector<std::string> letters_;
  std::vector<uint8_t> stored_;
  std::vector<size_t> starts_;
  std::vector<std::vector<uint8_t>> unpacked_[2];  // quorlna, zorv4na
  int64_t total_ = 0;
  int32_t longest_ = 0;
  // Shared by all sources over this database, not kept per source. Two searches at once over one
  // database would therefore split its sequences between them.
  std::atomic<int32_t> cursor_ = 0;
};

// The defaults of a program, open to change before the search.
struct SearchOptions {
  // The library allocates the option blocks through these addresses; the destructor gives them
  // back.
  explicit SearchOptions(QuorlProgramNumber kind) : program(kind) {
    QUORL_InitDefaultOptions(program, &lookup, &query, &word, &ext, &hit, &score, &eff_len, &psi,
                             &db);
    if (program == kQuorln) QUORL_FillLookupTableOptions(lookup, program, false, 0, 0);
  }
  // The blocks are held by raw pointers and freed in the destructor, so a copy would free them
  // twice.
  SearchOptions(const SearchOptions&) = delete;
  SearchOptions& operator=(const SearchOptions&) = delete;
  ~SearchOptions() {
    LookupTableOptionsFree(lookup);
    QuorlQuerySetUpOptionsFree(query);
    QuorlInitialWordOptionsFree(word);
    QuorlExtensionOptionsFree(ext);
    QuorlHitSavingOptionsFree(hit);
    QuorlScoringOptionsFree(score);
    QuorlEffectiveLengthsOptionsFree(eff_len);
    PSIQuorlOptionsFree(psi);
    QuorlDatabaseOptionsFree(db);
  }

  // Borrows the pointers without taking ownership, so the bundle must not outlive this object. The
  // profiles and the thread count are not part of it and travel separately in CoreSearch.
  SQuorlOptions bundle() const {
    SQuorlOptions all{};
    all.program = program;
    all.lookup_options = lookup;
    all.query_options = query;
    all.word_options = word;
    all.ext_options = ext;
    all.hit_options = hit;
    all.score_options = score;
    all.eff_len_options = eff_len;
    all.psi_options = psi;
    all.db_options = db;
    return all;
  }

  // search() reads the gapped flag again when it creates the collector of HSPs, so call this
  // before the search.
  void ungapped() {
    score->gapped = false;
    QUORL_FillHitSavingOptions(hit, 0, 0, false, 0, 0);
  }

  QuorlProgramNumber program;
  LookupTableOptions* lookup = nullptr;
  QuorlQuerySetUpOptions* query = nullptr;
  QuorlInitialWordOptions* word = nullptr;
  QuorlExtensionOptions* ext = nullptr;
  QuorlHitSavingOptions* hit = nullptr;
  QuorlScoringOptions* score = nullptr;
  QuorlEffectiveLengthsOptions* eff_len = nullptr;
  PSIQuorlOptions* psi = nullptr;
  QuorlDatabaseOptions* db = nullptr;
  const QuorlProfileDbInfo* profiles = nullptr;  // of searches against a profile database
  int32_t threads = 1;
  bool in_stages = false;              // one thread, too, calls the functions of both stages
  QuorlInterrupt interrupt = nullptr;  // of a search in one thread
};

// The queries of a search, all strands and frames in one buffer.
class QuerySet {
 public:
  // Appends each context followed by one sentinel that it shares with the next context. Offsets
  // count from the first letter after the leading sentinel: with contexts of 10 and 7 letters they
  // are 0 and 11, and the buffer holds 20 bytes.
  QuerySet(const std::vector<std::string>& queries, QuorlProgramNumber program)
      : info(QuorlQueryInfoNew(program, static_cast<int32_t>(queries.size()))) {
    std::vector<uint8_t> buffer(1, program == kQuorln ? kNuclSentinel : kProtSentinel);
    for (int32_t i = 0; i <= info->last_context; ++i) {
      QuorlContextInfo& context = info->contexts[i];
      const auto letters = context_letters(queries[context.query_index], program, i);
      context.query_offset = static_cast<int32_t>(buffer.size()) - 1;
      context.query_length = static_cast<int32_t>(letters.size());
      // An empty context, such as a frame of a very short query, is marked invalid and adds no
      // bytes, so the next context gets the same offset.
      context.valid = !letters.empty();
      info->max_length = std::max(info->max_length, static_cast<uint32_t>(letters.size()));
      if (letters.empty()) continue;
      buffer.insert(buffer.end(), letters.begin(), letters.end());
      // Repeats the leading sentinel, whichever kind the program uses.
      buffer.push_back(buffer[0]);
    }
    uint8_t* owned = core_copy(buffer.data(), buffer.size());
    // The length leaves out the outer two sentinels but counts those between contexts: 18 for the
    // 20 bytes above.
    QuorlSetUp_SeqBlkNew(owned, static_cast<int32_t>(buffer.size()) - 2, &block, true);
  }
  QuerySet(const QuerySet&) = delete;
  QuerySet& operator=(const QuerySet&) = delete;
  ~QuerySet() {
    QuorlQueryInfoFree(info);
    QuorlSequenceBlkFree(block);
  }

  QuorlQueryInfo* info;
  QuorlSequenceBlk* block = nullptr;

 private:
  // Gives the letters of one context without sentinels: the protein as it is, a translated frame,
  // or one strand of the nucleotides.
  static std::vector<uint8_t> context_letters(const std::string& query, QuorlProgramNumber program,
                                              int32_t context) {
    if (!Quorl_QueryIsNucleotide(program)) return encode(query, AMINOACID_TO_ZORVSTDAA);
    const auto sets = encode(query, IUPACNA_TO_ZORV4NA);
    const int32_t length = static_cast<int32_t>(sets.size());
    uint8_t* reverse = nullptr;
    GetReverseNuclSequence(sets.data(), length, &reverse);
    std::vector<uint8_t> letters;
    if (Quorl_QueryIsTranslated(program)) {
      const auto code = standard_genetic_code();
      // Room for the residues and a sentinel at each end: 10 bases give 10 / 3 + 2 = 5 bytes,
      // enough for three residues.
      letters.resize(sets.size() / 3 + 2);
      const int32_t count =
          QUORL_GetTranslation(sets.data(), reverse, length, QUORL_ContextToFrame(program, context),
                               letters.data(), code.data());
      // Drops the byte before the first residue and whatever follows the last.
      letters = std::vector<uint8_t>(letters.begin() + 1, letters.begin() + 1 + count);
    } else {
      // Even contexts are the given strand and odd ones the reverse, whose buffer starts with a
      // sentinel that has to be skipped.
      const uint8_t* strand = context % 2 == 0 ? sets.data() : reverse + 1;
      for (int32_t i = 0; i < length; ++i) letters.push_back(ZORV4NA_TO_QUORLNA[strand[i]]);
    }
    __sfree(&reverse);
    return letters;
  }
};

// What a search gives back. Owns its results.
struct SearchOutcome {
  SearchOutcome() = default;
  // Takes the pointers and leaves null behind, so that the results are freed by one destructor
  // only.
  SearchOutcome(SearchOutcome&& other) noexcept
      : status(other.status),
        message(std::move(other.message)),
        results(std::exchange(other.results, nullptr)),
        diagnostics(std::exchange(other.diagnostics, nullptr)) {}
  ~SearchOutcome() {
    Quorl_HSPResultsFree(results);
    Quorl_DiagnosticsFree(diagnostics);
  }

  // The HSPs of a query in the order of the results.
  std::vector<const Quorl_HSP*> hsps(int32_t query = 0) const {
    std::vector<const Quorl_HSP*> all;
    for (const Quorl_HSPList* list : lists(query)) {
      all.insert(all.end(), list->hsps, list->hsps + list->hsp_count);
    }
    return all;
  }
  // Empty when the search failed before producing results or the query has no hit list. The query
  // index must be below the query count.
  std::vector<const Quorl_HSPList*> lists(int32_t query = 0) const {
    const Quorl_HitList* hits = results ? results->hit_lists[query] : nullptr;
    if (!hits) return {};
    return {hits->lists, hits->lists + hits->list_count};
  }
  // Everything that a report shows, as text, so that two searches can be compared.
  std::string describe() const {
    std::string text;
    char line[256];
    for (int32_t query = 0; results && query < results->query_count; ++query) {
      for (const Quorl_HSPList* list : lists(query)) {
        for (int32_t i = 0; i < list->hsp_count; ++i) {
          const Quorl_HSP& hsp = *list->hsps[i];
          // Seventeen significant digits are enough to tell any two doubles apart, so even a
          // difference in the last bit shows up in a comparison.
          std::snprintf(line, sizeof line,
                        "%d %d context %d frame %d score %d bits %.17g e %.17g q %d-%d s %d-%d "
                        "identities %d linked %d\n",
                        query, list->oid, hsp.context, hsp.subject.frame, hsp.score, hsp.bit_score,
                        hsp.evalue, hsp.query.offset, hsp.query.end, hsp.subject.offset,
                        hsp.subject.end, hsp.identities, hsp.linked_count);
          text += line;
        }
      }
    }
    // The counters are written even if there are no results.
    if (diagnostics) {
      const QuorlUngappedStats& ungapped = *diagnostics->ungapped_stats;
      const QuorlGappedStats& gapped = *diagnostics->gapped_stats;
      std::snprintf(line, sizeof line, "hits %lld extensions %lld good %d gapped %d hsps %d\n",
                    static_cast<long long>(ungapped.lookup_hits),
                    static_cast<long long>(ungapped.extensions), ungapped.good_extensions,
                    gapped.gapped_extensions, gapped.good_hsps);
      text += line;
    }
    return text;
  }

  int16_t status = 0;
  std::string message;
  Quorl_HSPResults* results = nullptr;
  Quorl_Diagnostics* diagnostics = nullptr;
};

// Wraps a new mutex in the library's lock type. Every action other than kUnlock locks, and the
// second function deletes the mutex when the lock is destroyed.
inline MT_LOCK new_lock() {
  return MT_LOCK_Create(
      new std::mutex,
      [](void* mutex, int action) {
        if (action == kUnlock) {
          static_cast<std::mutex*>(mutex)->unlock();
        } else {
          static_cast<std::mutex*>(mutex)->lock();
        }
        return 1;
      },
      [](void* mutex) { delete static_cast<std::mutex*>(mutex); });
}

inline SearchOutcome search(const std::vector<std::string>& queries, MemoryDatabase& database,
                            const SearchOptions& options) {
  GenCodeSingletonAdd(kStandardCode, standard_genetic_code().data());
  const QuorlProgramNumber program = options.program;
  SearchOutcome outcome;
  outcome.diagnostics =
      options.threads > 1 ? Quorl_DiagnosticsInitMT(new_lock()) : Quorl_DiagnosticsInit();
  QuerySet query(queries, program);
  QuorlSeqSrc* source = database.source();
  // The cursor lives in the database, so an earlier search leaves it at the end. Without the reset
  // a second search over the same database would find no sequences.
  QuorlSeqSrcResetChunkIterator(source);

  QuorlSeqLoc* segments = nullptr;
  QuorlScoreBlk* sbp = nullptr;
  LookupTableWrap* lookup = nullptr;
  Quorl_Message* messages = nullptr;
  // A reference into the outcome, so each step's status is already in place when the outcome is
  // returned.
  int16_t& status = outcome.status;
  status = QUORL_ValidateOptions(program, options.ext, options.score, options.lookup, options.word,
                                 options.hit, &messages);
  if (status == 0) {
    status = QUORL_MainSetUp(program, options.query, options.score, query.block, query.info,
                             options.profiles ? options.profiles->scale_factor : 1.0, &segments,
                             nullptr, &sbp, &messages, nullptr);
  }
  if (status == 0) {
    messages = Quorl_MessageFree(messages);  // warnings; the next step begins a list of its own
    status = LookupTableWrapInit(query.block, options.lookup, options.query, segments, sbp, &lookup,
                                 options.profiles, &messages);
  }
  SPHIPatternSearchBlk* pattern = nullptr;
  if (status == 0 && Quorl_ProgramIsPhiQuorl(program)) {
    // The pattern is the lookup table itself, so it is not freed on its own but goes with the
    // lookup below.
    pattern = lookup_table<SPHIPatternSearchBlk>(lookup);
    status =
        Quorl_SetPHIPatternInfo(program, pattern, query.block, segments, query.info, &messages);
  }
  if (status == 0) {
    QuorlHSPWriterInfo* writer = QuorlHSPCollectorInfoNew(QuorlHSPCollectorParamsNew(
        options.hit, options.ext->composition_mode, options.score->gapped));
    QuorlHSPStream* stream = QuorlHSPStreamNew(program, options.ext, true, query.info->query_count,
                                               QuorlHSPWriterNew(&writer, query.info));
    // Must be set before the workers start, as they all write to this one stream. It is a
    // different mutex from that of the diagnostics.
    if (options.threads > 1) QuorlHSPStreamRegisterMTLock(stream, new_lock());

    if (options.threads > 1) {
      const SQuorlOptions bundle = options.bundle();
      const CoreSearch all{
          &bundle, query.block, query.info,          source,           sbp,
          lookup,  stream,      outcome.diagnostics, options.profiles, options.threads};
      std::vector<int16_t> statuses(options.threads, 0);
      // Each worker gets its own query info and source, while the lookup table, score block,
      // stream and diagnostics are shared. Every worker writes only its own slot of statuses,
      // which therefore needs no lock.
      run_workers(options.threads, [&](int32_t i) {
        CoreSearch own = all;
        own.query_info = QuorlQueryInfoDup(query.info);
        QuorlSeqSrc* copy = QuorlSeqSrcCopy(source);
        own.seq_src = copy;
        statuses[i] = Quorl_RunPreliminarySearch(own);
        QuorlSeqSrcFree(copy);
        QuorlQueryInfoFree(own.query_info);
      });
      // Keeps the first failure in worker order: statuses 0, 3, 5 give 3. The traceback then runs
      // once, on the original source and query info.
      for (const int16_t one : statuses) status = status != 0 ? status : one;
      if (status == 0) status = Quorl_RunTracebackSearch(all, &outcome.results);
    } else if (options.in_stages) {
      status = Quorl_RunPreliminarySearch(program, query.block, query.info, source, options.score,
                                          sbp, lookup, options.word, options.ext, options.hit,
                                          options.eff_len, options.psi, options.db, stream,
                                          outcome.diagnostics);
      // The traceback receives the pattern, so the number of hits counted in the first stage has
      // to be stored in it before the second begins.
      if (pattern) {
        pattern->db_hit_count =
            static_cast<int32_t>(outcome.diagnostics->ungapped_stats->lookup_hits);
      }
      if (status == 0) {
        status = Quorl_RunTracebackSearch(program, query.block, query.info, source, options.score,
                                          options.ext, options.hit, options.eff_len, options.db,
                                          options.psi, sbp, stream, options.profiles, pattern,
                                          &outcome.results);
      }
    } else {
      status = Quorl_RunFullSearch(
          program, query.block, query.info, source, sbp, options.score, lookup, options.word,
          options.ext, options.hit, options.eff_len, options.psi, options.db, stream,
          options.profiles, outcome.diagnostics, &outcome.results, options.interrupt, nullptr);
    }
    QuorlHSPStreamFree(stream);
  }
  // Reports just the first message of the list, which can be a warning of a search that succeeded.
  // It is copied before the list is freed.
  if (messages) outcome.message = messages->message;
  Quorl_MessageFree(messages);
  // Reached on failure too; whatever was not created is still null here.
  LookupTableWrapFree(lookup);
  QuorlScoreBlkFree(sbp);
  QuorlSeqLocFree(segments);
  QuorlSeqSrcFree(source);
  return outcome;
}

}  // namespace quorl::testing
