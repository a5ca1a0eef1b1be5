// The scan of a database: its subjects are divided among threads, searched, judged and saved.
#pragma once

#include <cstdint>
#include <thread>

namespace quorl {

struct QuorlSearchBlk;
struct QuorlThrInfo;

// Searches the whole database. A subject that can't be searched ends the scan of all threads: the
// search is marked invalid then, and its messages say why.
void do_the_quorl_run(QuorlSearchBlk* search);

// Gives the HSPs of the subject in hand to the search's callback, or else to its results.
void save_subject(QuorlSearchBlk* search);

// The steps of such a scan, for searches that go over their database together.

// Prepares progress and the division of the subjects, and tells for how many threads.
int32_t start_scan(QuorlSearchBlk* search);
// Shows progress up to a subject.
void show_progress(QuorlThrInfo* info, int32_t oid);
void show_progress(QuorlSearchBlk* search, int32_t oid);
// Threads that find no subject of their own help with long ones.
int32_t threads_for_subject(const QuorlSearchBlk& search, int32_t oid);
// Gives the HSPs of the subject in hand their e-values, drops those that chance explains and saves
// the others. False when the subject can't be read.
bool finish_subject(QuorlSearchBlk* search);
// Notes that a subject could not be searched.
void stop_scan(QuorlThrInfo* info, int32_t oid);
// Marks a search that was stopped.
void end_scan(QuorlSearchBlk* search);

// Start a thread that calls a search's callback when nothing else has shown progress for a minute:
// while its words are indexed, and while a long search goes over the database. The thread ends with
// its handle. There is none without such a callback, or when the program has no threads.
std::jthread start_index_thread(const QuorlSearchBlk& search);
std::jthread QuorlStartAwakeThread(const QuorlSearchBlk& search);

}  // namespace quorl
