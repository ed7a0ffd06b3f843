#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "base/sync/cancel.h"

namespace zelk::app {

// The files of a folder that can be named after an "@", and the folders they lie in ("src/"): all but
// what git ignores, or outside of repositories what builds leave behind. Of what is beyond the limit there
// are only the uppermost folders. Reads the disk.
std::vector<std::string> list_mention_files(const std::string& folder, const Cancel& stop,
                                            size_t most_files = 20'000);

// The ten that fit best what was typed, in lower case; an empty text fits all.
std::vector<std::string> best_mentions(const std::vector<std::string>& files, std::string_view query);

}  // namespace zelk::app
