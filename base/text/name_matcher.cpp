/*
 * Reads a text as one of three kinds of matcher and answers by that kind. `compile` tries the
 * simplest first: everything, then a list of whole names, then a pattern, whose plain alternatives
 * `spelled_out` collects once it has compiled. A list compares whole names, while a pattern may be
 * found anywhere in one.
 */
#include "base/text/name_matcher.h"

#include <algorithm>

#include "base/contains.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"

namespace zelk {
namespace {

// The pattern has been accepted, so brackets are balanced here.
std::vector<std::string> spelled_out(std::string_view pattern) {
    std::vector<std::string> names;
    int depth = 0;
    size_t start = 0;
    for (size_t at = 0; at <= pattern.size(); at++) {
        // One step past the end acts as a bar, which closes the last name.
        char c = at < pattern.size() ? pattern[at] : '|';
        if (c == '\\') {
            at++;
        } else if (c == '[') {
            // Bars and parentheses within a class mean themselves, so the class is passed over
            // whole. The loop below stops on its closing bracket, and the outer one steps past
            // that.
            if (pattern[++at] == '^') at++;
            // The first member may be a bracket itself.
            for (bool first = true; first || pattern[at] != ']'; at++, first = false) {
                if (pattern[at] == '\\') at++;
            }
        } else if (c == '(') {
            // Bars within a group don't part names: "^(Edit|Write)$" is a single part, and not a
            // plain one.
            depth++;
        } else if (c == ')') {
            depth--;
        } else if (c == '|' && depth == 0) {
            std::string_view name = pattern.substr(start, at - start);
            bool plain = std::ranges::all_of(name, [](char one) { return is_word_byte(one) || one == '-'; });
            if (plain && !name.empty()) names.emplace_back(name);
            start = at + 1;
        }
    }
    return names;
}

}  // namespace

Result<NameMatcher> NameMatcher::compile(std::string_view text) {
    if (text.size() > 1024) return fail("MatcherTooLong");
    NameMatcher matcher;
    if (text.empty() || text == "*") return matcher;
    // A dash isn't allowed here, so "mcp-tool" becomes a pattern and is found in "my-mcp-tool"
    // too.
    if (std::ranges::all_of(text, [](char c) { return is_word_byte(c) || c == '|'; })) {
        matcher.kind_ = Kind::names;
        for (std::string_view name : split(text, '|')) {
            if (!name.empty()) matcher.names_.emplace_back(name);
        }
        // Only bars were given. Such a list would match nothing.
        if (matcher.names_.empty()) return fail("InvalidMatcher");
        return matcher;
    }
    Result<Pattern> pattern = Pattern::compile(text);
    // The length was checked above against the same 1024 bytes, so "PatternTooLong" can only mean
    // here that the compiled form grew too large.
    if (!pattern) return fail(pattern.error() == "PatternTooLong" ? "MatcherTooLong" : "InvalidMatcher");
    matcher.kind_ = Kind::pattern;
    matcher.names_ = spelled_out(text);
    matcher.pattern_ = std::move(*pattern);
    return matcher;
}

bool NameMatcher::matches(std::string_view name) const {
    switch (kind_) {
        case Kind::any: return true;
        case Kind::names: return contains(names_, name);
        case Kind::pattern: break;
    }
    return pattern_->found_in(name);
}

}  // namespace zelk
