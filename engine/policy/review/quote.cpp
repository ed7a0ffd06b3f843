/*
 * Decides whether a quote given by a reviewer really stands in some texts, though models change
 * spacing, escapes and labels when they copy. Quote and texts are both reduced by stripped() and
 * compared byte by byte, first as a whole. If that fails, a long quote still counts when a long
 * enough run of it stands in one text; PartsOf finds that run in a single pass over each text. The
 * resulting Match carries the forms that were found, so stands_in() can look for the same words
 * elsewhere.
 */
#include "engine/policy/review/quote.h"

#include <string.h>

#include <algorithm>
#include <array>
#include <cstdint>

#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/utf8.h"

namespace zelk::policy {
namespace {

// The first limit counts bytes of the quote as given, behind its label; the other two count what
// is left after stripping.
constexpr size_t kLongestQuote = 1024, kShortestQuote = 4, kShortestRun = 40;

// Our names for what the reviewer sees; it likes to put them before a quote.
constexpr std::string_view kLabels[] = {"command",
                                        "cwd",
                                        "arguments_json",
                                        "path",
                                        "diff",
                                        "tool",
                                        "schema_json",
                                        "description_untrusted",
                                        "proven_current_branch",
                                        "chars",
                                        "receiver_session_id",
                                        "receiver_launch_command",
                                        "receiver_cwd",
                                        "receiver_screen_untrusted",
                                        "shell",
                                        "every",
                                        "stop_conditions"};

// "command: make all" becomes "make all", while "error: no such file" stays whole because error is
// no label. Only the first label goes, and a reference such as "target[1]: x" counts as one if it
// has no space.
std::string_view without_label(std::string_view text) {
    text = trim(text);
    const size_t colon = text.find(": ");
    if (colon == text.npos) return text;
    const std::string_view label = text.substr(0, colon);
    const bool is_reference =
        label.find(' ') == label.npos && (label.starts_with("prior_tool_result[") ||
                                          label.starts_with("review[") || label.starts_with("target["));
    return is_reference || std::ranges::find(kLabels, label) != std::end(kLabels) ? text.substr(colon + 2)
                                                                                  : text;
}

// Drops spaces, backslashes, tabs and line breaks, so a rewrapped or differently escaped copy
// still compares equal. With decode, entities are resolved once: "&amp;lt;" becomes "&lt;", not
// "<".
std::string stripped(std::string_view text, bool decode = false) {
    struct Escape {
        std::string_view name;
        char character;
    };
    constexpr Escape kEscapes[] = {
        {"&lt;", '<'}, {"&gt;", '>'}, {"&amp;", '&'}, {"&quot;", '"'}, {"&apos;", '\''}};
    std::string out;
    out.reserve(text.size());
    for (size_t at = 0; at < text.size(); ++at) {
        char c = text[at];
        if (c == ' ' || c == '\\' || (c >= '\t' && c <= '\r')) continue;
        if (decode && c == '&')
            for (const Escape& escape : kEscapes)
                if (text.substr(at).starts_with(escape.name)) {
                    c = escape.character;
                    // One less than the name, since the loop steps over the last byte itself.
                    at += escape.name.size() - 1;
                    break;
                }
        out += c;
    }
    return out;
}

// The text as it can be quoted: as it is, and as the reviewer saw it where that differs.
std::vector<std::string> forms_of(const std::string& text) {
    std::vector<std::string> forms{stripped(text)};
    // Where the reviewer saw \x1b for an unseen byte, a quote strips to "x1b", which the raw text
    // doesn't hold.
    std::string shown = stripped(printable(text, Keep::lines_and_tabs));
    if (shown != forms[0]) forms.push_back(std::move(shown));
    return forms;
}

// An empty needle has to be skipped: memmem() finds it in every text, which would make an empty
// quote stand everywhere.
bool holds(const std::vector<std::string>& texts, const std::vector<std::string>& needles) {
    return std::ranges::any_of(texts, [&](const std::string& text) {
        return std::ranges::any_of(needles, [&](const std::string& needle) {
            // In linear time, whatever both look like.
            return !needle.empty() && ::memmem(text.data(), text.size(), needle.data(), needle.size());
        });
    });
}

// All parts of a text at once, as a suffix automaton: whatever else is read goes through it byte by byte.
class PartsOf {
public:
    // Letters are numbered from 1 before the first state is added, because their count is the row
    // width of next_. The text is only viewed: it has to outlive this object and what longest_in()
    // returns.
    explicit PartsOf(std::string_view text) : text_(text) {
        for (unsigned char c : text)
            if (!letter_[c]) letter_[c] = ++letters_;
        states_.reserve(2 * text.size() + 1);
        add_state({});
        uint16_t last = 0;
        for (size_t at = 0; at < text.size(); ++at) last = append(last, at);
    }

    // The longest part that stands in the other text.
    std::string_view longest_in(std::string_view other) const {
        size_t length = 0, best = 0, end = 0;
        uint16_t state = 0;
        // state and length describe the longest end of what was read so far that is a part of the
        // text. With the text "abcd" and "xbcdy" to read, x resets, b, c and d raise length to 3
        // with end 4, y resets again, and the result is "bcd".
        for (unsigned char c : other) {
            const uint16_t letter = letter_[c];
            if (!letter) {
                state = 0;
                length = 0;
                continue;
            }
            // Following a link drops bytes from the front of the match until the rest can go on
            // with this letter.
            while (state && !next(state, letter)) {
                state = states_[state].link;
                length = states_[state].length;
            }
            if (const uint16_t follows = next(state, letter)) {
                state = follows;
                ++length;
            }
            if (length > best) {
                best = length;
                end = states_[state].end;
            }
        }
        return text_.substr(end - best, best);
    }

private:
    // Sixteen bits are enough because a quote has at most 1024 bytes and each byte adds at most
    // two states. A longer text would need wider types here and in next_.
    struct State {
        uint16_t length{}, link{}, end{};  // end: behind its first place in the text
    };

    uint16_t& next(size_t state, size_t letter) { return next_[state * letters_ + letter - 1]; }
    uint16_t next(size_t state, size_t letter) const { return next_[state * letters_ + letter - 1]; }

    uint16_t add_state(State state) {
        states_.push_back(state);
        // Adds a row of zeros. It may move the table, so a reference from next() mustn't be kept
        // across this call.
        next_.resize(states_.size() * letters_);
        return static_cast<uint16_t>(states_.size() - 1);
    }

    // Adds all parts that end at this byte. last is the state of the whole text so far, and the
    // state returned is the last of the next call.
    uint16_t append(uint16_t last, size_t at) {
        const uint16_t letter = letter_[static_cast<unsigned char>(text_[at])];
        const auto size = static_cast<uint16_t>(at + 1);
        const uint16_t added = add_state({.length = size, .end = size});
        bool at_root = false;
        uint16_t state = last;
        while (!next(state, letter)) {
            next(state, letter) = added;
            // The root links to itself. Without the flag, the transition just written would be
            // taken below for an older one.
            if (state == 0) {
                at_root = true;
                break;
            }
            state = states_[state].link;
        }
        if (at_root) return added;
        const uint16_t follows = next(state, letter);
        const auto length = static_cast<uint16_t>(states_[state].length + 1);
        if (states_[follows].length == length) {
            states_[added].link = follows;
            return added;
        }
        // follows also stands for longer parts that don't end here, so the shorter ones move to a
        // copy. In "abb", one state holds "ab" and "b" until the second b: "b" now ends in two
        // places and gets its own state of length 1, with end 2 as before.
        const uint16_t copy =
            add_state({.length = length, .link = states_[follows].link, .end = states_[follows].end});
        for (size_t i = 1; i <= letters_; ++i) next(copy, i) = next(follows, i);
        states_[follows].link = states_[added].link = copy;
        while (next(state, letter) == follows) {
            next(state, letter) = copy;
            if (state == 0) break;
            state = states_[state].link;
        }
        return added;
    }

    std::string_view text_;
    std::array<uint16_t, 256> letter_{};  // 0: isn't in the text
    uint16_t letters_ = 0;
    std::vector<State> states_;
    std::vector<uint16_t> next_;  // 0: there is none
};

}  // namespace

Quote::Quote(std::string_view as_given) {
    const std::string_view text = utf8_prefix(without_label(as_given), kLongestQuote);
    // forms_[0] always exists, and the other methods rely on it. The undecoded form is added for
    // texts that really contain an entity such as "&lt;".
    forms_.push_back(stripped(text, true));
    if (std::string plain = stripped(text); plain != forms_[0]) forms_.push_back(std::move(plain));
}

// Counted after stripping: "rm x" leaves three bytes and is missing.
bool Quote::is_missing() const { return forms_[0].size() < kShortestQuote; }

Quote::Match Quote::find_in(std::span<const std::string> texts) const {
    std::vector<std::string> all;
    for (const std::string& text : texts) {
        std::vector<std::string> forms = forms_of(text);
        // A whole match in a later text wins over a partial one in an earlier text, since runs are
        // tried only after this loop.
        if (holds(forms, forms_)) return {.found = true, .forms = forms_};
        std::ranges::move(forms, std::back_inserter(all));
    }
    if (forms_[0].size() < kShortestRun) return {};
    const PartsOf parts(forms_[0]);
    std::string_view best;
    // Each text is searched on its own, so a run can't span two. A quote of 100 bytes with a wrong
    // one at position 45 still has 55 good bytes behind it and is found; one of 60 with a wrong
    // byte in the middle isn't.
    for (const std::string& text : all)
        if (std::string_view run = parts.longest_in(text); run.size() > best.size()) best = run;
    if (best.size() < kShortestRun) return {};
    // Copied, because best points into the quote's own form. Only this run is passed on, not the
    // bytes that matched nothing.
    return {.found = true, .forms = {std::string(best)}};
}

// A match that wasn't found has no forms, so it stands nowhere.
bool Quote::stands_in(std::span<const std::string> texts, const Match& match) {
    return std::ranges::any_of(texts,
                               [&](const std::string& text) { return holds(forms_of(text), match.forms); });
}

}  // namespace zelk::policy
