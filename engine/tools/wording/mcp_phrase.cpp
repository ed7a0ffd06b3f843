/*
 * Builds a readable phrase from a server's name and a tool's name. mcp_phrase strips the server's
 * name from the front of the tool's and splits the rest into lower-case words; mcp_phrase_of first
 * divides the combined name, and gives a general phrase where the division is not certain.
 */
#include "engine/tools/wording/mcp_phrase.h"

#include <algorithm>

#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/letters.h"

namespace zelk::tools {
namespace {

// "create_issue", "createIssue" and "getHTMLPage" as people write them.
std::string as_words(std::string_view name) {
    std::string words;
    for (size_t i = 0; i < name.size(); ++i) {
        const char c = name[i], before = i ? name[i - 1] : '_',
                   after = i + 1 < name.size() ? name[i + 1] : '_';
        // In "getHTMLPage" H begins a word because a small letter precedes it, and P because one
        // follows it, so the other capitals stay together: "get html page".
        const bool begins =
            c == '_' ||
            (is_upper(c) && (is_lower(before) || is_digit(before) || (is_upper(before) && is_lower(after))));
        if (begins && !words.empty() && !words.ends_with(' ')) words += ' ';
        if (c != '_') words += small_letter(c);
    }
    return std::string(trim(words));
}

// Servers often name their tools after themselves.
std::string_view without_server(std::string_view tool, std::string_view server) {
    auto same = [](char a, char b) {
        const auto plain = [](char c) {
            return is_word_byte(c) || c == '-' ? static_cast<char>(c | 0x20) : '_';
        };
        return plain(a) == plain(b);
    };
    const size_t size = server.size();
    // Something must remain behind the server and its '_', so a tool named just like its server
    // keeps its name. The length test also gives std::equal enough characters to read.
    if (size == 0 || tool.size() <= size + 1 || tool[size] != '_') return tool;
    return std::equal(server.begin(), server.end(), tool.begin(), same) ? tool.substr(size + 1) : tool;
}

}  // namespace

std::string mcp_phrase(std::string_view server, std::string_view tool) {
    const std::string words = as_words(without_server(tool, server));
    if (words.empty()) return {};
    return printable(capitalized(server) + " to " + words);
}

std::string mcp_phrase_of(std::string_view name) {
    constexpr std::string_view kPrefix = "mcp_", kSome = "an MCP tool";
    constexpr size_t kLongest = 64;
    if (!name.starts_with(kPrefix) || name.size() >= kLongest) return std::string(kSome);
    name.remove_prefix(kPrefix.size());
    const size_t sign = name.find('_');
    // Exactly one '_' may be left: "mcp_tracker_search" gives "Tracker to search", but in
    // "mcp_tracker_create_issue" the server's name could end at either sign.
    if (sign == 0 || sign == name.npos || std::ranges::count(name, '_') != 1) return std::string(kSome);
    const std::string phrase = mcp_phrase(name.substr(0, sign), name.substr(sign + 1));
    return phrase.empty() ? std::string(kSome) : phrase;
}

}  // namespace zelk::tools
