// Where a program finds the data files that were installed with it.
#pragma once

namespace quorl {

// Points the settings for data, type trees and message files at the directories beside the program
// or one level up, when its data directory is there. False when there is none.
bool UseLocalAsnloadDataAndErrMsg();

}  // namespace quorl
