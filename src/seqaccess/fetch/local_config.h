// Chooses the local sources of sequences from the settings: the file LSQFETCH, whose section ORDER
// names further sections (ORDER_1, ORDER_2 ...) with PATH, TYPE and EXT, and ".seqinfo" in the
// current directory.
#pragma once

namespace quorl {

// With `open_now`, libraries that can't be opened are left out. False when there are neither
// libraries nor files of single sequences.
bool LocalSeqFetchInit(bool open_now);
bool BioseqFetchInit(bool open_now);
void LocalSeqFetchDisable();
void BioseqFetchDisable();

}  // namespace quorl
