#pragma once
#include <string>
#include <string_view>

#include "base/error.h"
#include "engine/extensions/mcp/config/config_files.h"

namespace zelk::extensions::mcp {

// The problem as one line for people: which file, which server, what to do.
std::string describe(const ConfigProblem& problem);

// "its "url" isn't valid": what is wrong with an entry, for the end of a sentence.
std::string_view words_for(EntryFault fault);

// The same for an error of reading or changing a configuration file.
std::string words_for_config_error(const Error& error);

// Why that file couldn't be changed; looks at what lies there.
std::string words_for_file_error(std::string_view error, const std::string& path);

// "~/.zelk/mcp.json" or ".mcp.json", as a user would type it; a mod's has the mod in it.
std::string config_file_label(Source source, std::string_view mod = {});

}  // namespace zelk::extensions::mcp
