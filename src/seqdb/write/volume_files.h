// The files of a database as things to be renamed and removed.
#pragma once

#include <functional>
#include <string>

#include "seqdb/write/writer.h"

namespace quorl {

// Removes one volume, its index file first, so that nobody opens the rest.
void remove_volume(const std::string& base, bool is_protein);
// Gives a volume the name of another one, whose files go. False after a message.
bool rename_volume(const std::string& from, const std::string& to, bool is_protein);

// Removes the alias file of a name if it lists only volumes of that name. False when there is an
// alias file that lists anything else.
bool remove_volume_list(const std::string& base, bool is_protein);

// Writes the alias file of a database that was divided into volumes; nothing, and false, for one.
bool SDX_MakeAliasFile(const SDMOptions& options,
                       const std::function<void()>& once_written = nullptr);

}  // namespace quorl
