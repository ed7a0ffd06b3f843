/*
 * Strips the blocks that programs put before a person's words, then any heading before the request
 * itself, and returns a view into the text it was given.
 */
#include "engine/conversation/context_blocks.h"

#include <algorithm>
#include <string>

#include "base/text/cut.h"

namespace zelk::conversation {
namespace {

constexpr std::string_view kBlocks[] = {"environment_context", "environmentcontext", "pasted_content",
                                        "pastedcontent",       "ide_opened_file",    "system-reminder",
                                        "user_instructions"};

}  // namespace

std::string_view strip_context_blocks(std::string_view text) {
    text = trim(text);
    auto skip_block = [&](std::string_view name) {
        if (!text.starts_with('<') || !text.substr(1).starts_with(name)) return false;
        std::string_view rest = text.substr(1 + name.size());
        // The name must end here, so "<pasted_contents>" is not taken for "pasted_content".
        if (rest.empty() || std::string_view(" >\n").find(rest[0]) == std::string_view::npos) return false;
        const std::string close = "</" + std::string(name) + ">";
        size_t end = text.find(close);
        // A block that is never closed takes the rest of the text with it.
        text = end == text.npos ? std::string_view() : trim(text.substr(end + close.size()));
        return true;
    };
    // Starts over after each block, so they may come in any order and number. Each round shortens
    // the text, so the loop ends.
    while (std::ranges::any_of(kBlocks, skip_block)) {}
    constexpr std::string_view kRequest = "## My request:";
    // Comes before the test for AGENTS.md, so a request below such instructions is kept.
    if (size_t at = text.find(kRequest); at != text.npos) return trim(text.substr(at + kRequest.size()));
    if (text.starts_with("AGENTS.md instructions") || text.starts_with("# AGENTS.md instructions")) return {};
    return text;
}

}  // namespace zelk::conversation
