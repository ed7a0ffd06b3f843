/*
 * Escapes the opening sign of reserved tags and restores it, with one search and replace that runs
 * in either direction; other tags pass unchanged.
 */
#include "engine/conversation/reserved_tags.h"

#include "base/text/cut.h"

namespace zelk::conversation {
namespace {

bool names_reserved_tag(std::string_view text) {
    if (text.starts_with('/')) text.remove_prefix(1);
    constexpr std::string_view kNames[] = {"scoped-rules", "zelk-context-update", "zelk-skill-used",
                                           "hook-context", kCompactedTag};
    // Only the start has to match, so a longer name such as hook-contexts counts too.
    for (std::string_view name : kNames)
        if (starts_ignoring_case(text, name)) return true;
    return false;
}

std::string replace_openers(std::string_view text, std::string_view opener, std::string_view with) {
    std::string replaced;
    size_t copied = 0;
    for (size_t at = text.find(opener); at != text.npos; at = text.find(opener, at + opener.size())) {
        // copied stays where it was, so the skipped opener goes out unchanged with the next
        // stretch or with the tail.
        if (!names_reserved_tag(text.substr(at + opener.size()))) continue;
        replaced += text.substr(copied, at - copied);
        replaced += with;
        copied = at + opener.size();
    }
    replaced += text.substr(copied);
    return replaced;
}

}  // namespace

std::string escape_reserved_tags(std::string_view text) { return replace_openers(text, "<", "&lt;"); }
std::string unescape_reserved_tags(std::string_view text) { return replace_openers(text, "&lt;", "<"); }

}  // namespace zelk::conversation
