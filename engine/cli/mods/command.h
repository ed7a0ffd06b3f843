#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "engine/cli/command_table.h"

// `zelk mod`. A terminal session's /mods runs it as a child of its own.
namespace zelk::cli::mods {

struct Words {
    enum class Verb { list, show, add, update, enable, disable, remove } verb{};
    std::string name;  // a mod's; of add the source; of update perhaps none
    bool json{}, yes{};
};
struct Usage {  // asked for, or after a mistake
    std::string complaint;
    std::optional<Words::Verb> verb;
};
std::variant<Words, Usage> read_words(const std::vector<std::string>& words, bool in_session);
std::string usage_text(std::optional<Words::Verb> verb, bool in_session);

// Set for the child that a session's /mods runs, and names that session.
constexpr const char* kSession = "ZELK_MODS_IN_SESSION";

}  // namespace zelk::cli::mods

namespace zelk::cli {

Result<int> run_mod(const Invocation& invocation);

}  // namespace zelk::cli
