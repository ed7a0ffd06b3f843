/*
 * Picks sentences out of the user's own messages that read like standing rules. Each message is
 * split into lines, code blocks and lines that aren't prose are passed over, and the remaining
 * sentences are tested by their words. A sentence that can't be understood alone is stored with up
 * to two sentences before it. Turns are searched in the order given, and the search ends at the
 * first candidate that would exceed the total size.
 */
#include "engine/agent/compaction/rule_candidates.h"

#include <algorithm>
#include <utility>

#include "base/contains.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/replace_all.h"
#include "base/trace/trace.h"

namespace zelk::agent {
namespace {

constexpr size_t kMostBytes = 12288, kLongestLine = 400;

std::vector<std::string> words_of(std::string_view sentence) {
    std::string text = lower_ascii(sentence);
    // Typographic apostrophes become plain ones, so that "don't" matches the word lists however it
    // was typed.
    replace_all(text, "\u2019", "'");
    std::vector<std::string> words;
    for (size_t from = 0; from < text.size();) {
        constexpr std::string_view kBetween = "\t !\"()*,.:;_`";
        const size_t start = text.find_first_not_of(kBetween, from);
        if (start == text.npos) break;
        from = std::min(text.find_first_of(kBetween, start), text.size());
        words.push_back(text.substr(start, from - start));
    }
    return words;
}

bool sounds_like_a_rule(const std::vector<std::string>& words) {
    constexpr std::string_view kAlone[] = {"never", "don't",   "dont", "avoid", "every",  "only",
                                           "must",  "mustn't", "stop", "skip",  "always", "ignore"};
    constexpr std::string_view kPairs[] = {"do not",    "instead of", "rather than", "at most",
                                           "make sure", "no longer",  "no more"};
    constexpr std::string_view kAfterNot[] = {"a", "an", "the", "by", "from", "to", "in"};
    for (size_t i = 0; i < words.size(); ++i) {
        // For the last word this is empty, and the pair then ends in a space and matches nothing.
        const std::string next = i + 1 < words.size() ? words[i + 1] : std::string();
        if (contains(kAlone, words[i]) || contains(kPairs, words[i] + " " + next)) return true;
        // "not" counts only before these words: "not the cache" sounds like a rule, "not sure"
        // doesn't.
        if (words[i] == "not" && contains(kAfterNot, next)) return true;
        if (words[i] == "under" && !next.empty() && next[0] >= '0' && next[0] <= '9') return true;
    }
    return false;
}

// "Don't do it there": it takes the sentences before to know what.
bool leans_on_others(const std::vector<std::string>& words) {
    constexpr std::string_view kLeading[] = {"do",     "dont", "don't", "not", "never", "only", "always",
                                             "please", "just", "so",    "and", "but",   "then"};
    constexpr std::string_view kPointing[] = {"it", "that", "this", "them", "those", "these"};
    // Fewer than seven words are taken as too short to stand alone.
    if (words.size() < 7) return true;
    // Skips leading words and looks at the first that remains. "And that must never go into the
    // public header" leans on others, since "that" follows "and".
    auto first =
        std::ranges::find_if(words, [&](const std::string& word) { return !contains(kLeading, word); });
    return first != words.end() && contains(kPointing, *first);
}

// Quotes, table rows and long lines are refused. Of the rest at least 70 percent must be letters,
// spaces, apostrophes or commas, so 28 of 40 bytes; this keeps out paths, logs and code outside of
// fences.
bool is_prose(std::string_view line) {
    if (line.empty() || line.size() > kLongestLine || line[0] == '>' || line[0] == '|' ||
        line.starts_with("┃") || line.starts_with("│"))
        return false;
    const auto plain =
        std::ranges::count_if(line, [](char c) { return is_letter(c) || c == ' ' || c == '\'' || c == ','; });
    return plain * 10 >= static_cast<ptrdiff_t>(line.size()) * 7;
}

std::vector<std::string_view> sentences_of(std::string_view line) {
    std::vector<std::string_view> sentences;
    size_t from = 0;
    for (size_t i = 0; i < line.size(); ++i) {
        const bool ends = line[i] == '.' || line[i] == '!' || line[i] == '?';
        // A mark ends a sentence only before a space, so "v1.2" isn't split. The end of the line
        // closes the last sentence with or without a mark.
        if (i + 1 != line.size() && !(ends && line[i + 1] == ' ')) continue;
        if (std::string_view one = trim(line.substr(from, i + 1 - from)); !one.empty())
            sentences.push_back(one);
        from = i + 1;
    }
    return sentences;
}

}  // namespace

std::vector<RuleCandidate> find_rule_candidates(std::span<const WorkTurn> turns,
                                                std::span<const NotesEntry> known) {
    std::vector<RuleCandidate> found;
    size_t bytes = 0;
    // False when there is no room left.
    auto add = [&](uint64_t turn, std::string text, std::string_view sentence) {
        // Repeats and sentences that a known rule already contains are skipped with true, so the
        // search goes on. The known rules are compared with the bare sentence, without the ones
        // put before it.
        const bool repeated = contains(found, text, &RuleCandidate::text);
        if (repeated || std::ranges::any_of(known, [&](const NotesEntry& entry) {
                return entry.id.starts_with('R') && entry.text.contains(sentence);
            }))
            return true;
        // Nothing shorter is tried afterwards: false passes through search and ends the whole run.
        if (bytes + text.size() > kMostBytes) {
            trace("context_compaction",
                  "rule candidates over their room; the newest are left out candidates={}", found.size());
            return false;
        }
        bytes += text.size();
        found.push_back({turn, std::move(text)});
        return true;
    };
    auto search = [&](uint64_t turn, std::string_view message) {
        // Kept across the lines of one message but not between messages, so a rule can lean on the
        // paragraph above it. They are views into the message.
        std::string_view before, before_that;  // the sentences ahead of this one
        bool in_code = false;
        for (std::string_view line : split(message, '\n')) {
            line = trim(line);
            if (line.starts_with("```")) {
                // An unclosed fence leaves the rest of the message as code.
                in_code = !in_code;
                continue;
            }
            if (in_code || !is_prose(line)) continue;
            for (std::string_view sentence : sentences_of(line)) {
                const auto words = words_of(sentence);
                // A question is no rule, yet it is still remembered below as context for the next
                // sentence.
                if (!sentence.ends_with('?') && sounds_like_a_rule(words)) {
                    std::string text;
                    // The older sentence comes first, to keep the order of the message. At its
                    // start both are empty and nothing is put before.
                    if (leans_on_others(words))
                        for (std::string_view one : {before_that, before})
                            if (!one.empty()) text.append(one).append(" ");
                    if (!add(turn, text.append(sentence), sentence)) return false;
                }
                // Shifts the window by one: the sentence before moves back a place, and this one
                // takes its place.
                before_that = std::exchange(before, sentence);
            }
        }
        return true;
    };
    for (const WorkTurn& turn : turns) {
        if (!search(turn.number, turn.prompt)) break;
        // Messages added while the assistant worked count like the prompt and carry the same turn
        // number; answers, notes and calls are not searched.
        for (const WorkPiece& piece : turn.pieces)
            if (piece.kind == WorkPiece::Kind::user && !search(turn.number, piece.text)) return found;
    }
    return found;
}

}  // namespace zelk::agent
