// What becomes of a loaded record that a viewer shows.
#pragma once

namespace quorl {

// These are false after a message for a record that isn't loaded.
bool SAM_MakeViewerFree(const void* record);  // it goes with its last viewer
bool SAM_MakeTemp(const void* record);        // it may go when the memory is needed

}  // namespace quorl
