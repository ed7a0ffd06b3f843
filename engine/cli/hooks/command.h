#pragma once
#include <cstdint>
#include <expected>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "engine/cli/command_table.h"

// `zelk hook`: the hooks of the folder that it runs in. A terminal session's /hook runs it as a child of its
// own.
namespace zelk::cli::hooks {

struct Words {
    enum class Verb : uint8_t { list, show, trust, untrust, enable, disable, test, log } verb{};
    bool json{};
    std::string subject;  // a hook's id, or an event's name
    std::optional<std::string> match, input;
    uint64_t limit = 20;
};
struct Mistake {
    std::string_view code;
    std::string text;
};
std::expected<Words, Mistake> read_words(std::span<const std::string> words);
std::string_view verb_word(Words::Verb verb);

// How programs know the answer to these words: "hook_show".
std::string_view kind_of(std::span<const std::string> words);

}  // namespace zelk::cli::hooks

namespace zelk::cli {

Result<int> run_hook(const Invocation& invocation);

}  // namespace zelk::cli
