/*
 * Finds the model meant by a loosely typed name. An id that is equal but for case wins at once;
 * otherwise `judge` scores each id and `match_model` keeps the best. If some ids contain the typed
 * text, the others drop out and a single best one counts as found; if none does, the best are only
 * offered as close.
 */
#include "engine/providers/model_names.h"

#include <algorithm>

#include "base/text/cut.h"

namespace zelk::providers {
namespace {

constexpr size_t kMostClose = 4, kMostWords = 16;

std::vector<std::string_view> words_of(std::string_view name) {
    std::vector<std::string_view> words;
    while (words.size() < kMostWords) {
        // `min` turns "not found" into the whole length, so trailing separators leave an empty
        // name and end the loop.
        name.remove_prefix(std::min(name.find_first_not_of(" -/_"), name.size()));
        if (name.empty()) break;
        words.push_back(name.substr(0, name.find_first_of(" -/_")));
        name.remove_prefix(words.back().size());
    }
    return words;
}

// The characters must come in this order, with gaps allowed: "gt5" is spread in "gpt-5".
bool is_spread_in(std::string_view model, std::string_view name) {
    for (char c : name) {
        const size_t at = model.find(c);
        if (at == std::string_view::npos) return false;
        model.remove_prefix(at + 1);
    }
    return true;
}

struct Candidate {
    std::string id;
    bool contains{};
    size_t score{};
};

// `name` is in lower case, and not empty.
Candidate judge(const std::string& id, std::string_view typed, std::string_view name) {
    const std::string low = lower_ascii(id);
    if (low.contains(name)) {
        // For "gpt-5", "openai/gpt-5" gets 125 and "x/my-gpt-5-old" 105. The length adds the same
        // to each id, so among these only 120 or 100 decides.
        const bool whole = id.starts_with(typed) || low.ends_with("/" + std::string(name));
        return {id, true, (whole ? 120 : 100) + std::min<size_t>(name.size(), 50)};
    }
    const auto words = words_of(name);
    const auto there = static_cast<size_t>(
        std::ranges::count_if(words, [&](std::string_view word) { return low.contains(word); }));
    // Two words in any order give 90, above the 60 that spread characters can reach at most.
    if (words.size() > 1 && there == words.size()) return {id, false, 80 + 5 * words.size()};
    if (is_spread_in(low, name)) return {id, false, 40 + std::min<size_t>(name.size(), 20)};
    return {id, false, there ? 20u : 0u};
}

}  // namespace

ModelMatch match_model(const std::vector<std::string>& models, std::string_view typed) {
    if (typed.empty()) return {};
    // Comes before the scores, so "gpt-5" is found even next to "gpt-5-mini".
    for (const std::string& id : models)
        if (equal_ignoring_case(id, typed)) return {.found = id, .close = {}};
    const std::string name = lower_ascii(typed);
    std::vector<Candidate> all;
    for (const std::string& id : models) all.push_back(judge(id, typed, name));
    const bool some_contain = std::ranges::any_of(all, &Candidate::contains);
    std::erase_if(all, [&](const Candidate& one) { return one.contains != some_contain || one.score == 0; });
    size_t best = 0;
    for (const Candidate& one : all) best = std::max(best, one.score);
    ModelMatch match{.found = {}, .close = {}, .ambiguous = some_contain};
    for (const Candidate& one : all)
        if (one.score == best && match.close.size() < kMostClose) match.close.push_back(one.id);
    // Four are kept at most, so a size of 1 means that there really was no equal.
    if (some_contain && match.close.size() == 1) return {.found = match.close[0], .close = {}};
    return match;
}

}  // namespace zelk::providers
