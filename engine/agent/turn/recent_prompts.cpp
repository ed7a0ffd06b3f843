/*
 * Keeps a bounded, process-wide list of the prompts that have started, with their model, effort,
 * times and outcome. note_prompt() adds an entry and returns its number, and note_prompt_end()
 * uses that number to find the entry again and fill in how it ended. The list, the counters and
 * the numbers of subagents are globals behind one mutex, so turns on several threads can share
 * them.
 */
#include "engine/agent/turn/recent_prompts.h"

#include <algorithm>
#include <deque>
#include <mutex>
#include <utility>

#include "base/sync/deadline.h"
#include "base/text/utf8.h"

namespace zelk::agent {
namespace {

constexpr size_t kMost = 128;
constexpr size_t kPreview = 240;

std::mutex mutex;
std::deque<RecentPrompt> prompts;
uint64_t last_number = 0;
std::deque<std::pair<std::string, uint64_t>> subagents;  // by their sessions, the newest last
uint64_t last_subagent = 0;

// Ends with a whole word where there is one.
std::string preview_of(std::string_view text) {
    std::string_view start = utf8_prefix(text, kPreview);
    if (start.size() == text.size()) return std::string(text);
    // The byte after the prefix is searched too, so a word that ends right at the cut stays: "ab
    // cd" cut to 2 gives "ab". With no blank the position is npos, and substr() keeps the whole
    // prefix.
    const size_t blank = text.substr(0, start.size() + 1).find_last_of(" \t\n");
    return std::string(start.substr(0, blank));
}

// Under the lock.
uint64_t number_of(std::string_view session) {
    const auto known = std::ranges::find(subagents, session, &std::pair<std::string, uint64_t>::first);
    return known == subagents.end() ? 0 : known->second;
}

}  // namespace

uint64_t note_prompt(std::string_view session, bool of_subagent, std::string_view model,
                     std::string_view effort, std::string_view prompt) {
    RecentPrompt noted{.started_at_ms = wall_ms(), .bytes = prompt.size()};
    noted.session = utf8_prefix(session, 64);
    noted.model = utf8_prefix(model, 96);
    noted.effort = utf8_prefix(effort, 16);
    noted.preview = preview_of(prompt);
    std::lock_guard lock(mutex);
    // A session gets its number once, and later prompts find it. Past 1024 the oldest session
    // drops out, and counts as new if it prompts again.
    if (of_subagent && !number_of(noted.session)) {
        constexpr size_t kMostSubagents = 1024;
        subagents.emplace_back(noted.session, ++last_subagent);
        if (subagents.size() > kMostSubagents) subagents.pop_front();
    }
    noted.subagent = number_of(noted.session);
    noted.number = ++last_number;
    prompts.push_back(std::move(noted));
    if (prompts.size() > kMost) prompts.pop_front();
    return last_number;
}

void note_prompt_end(uint64_t number, TurnEnd::Outcome outcome) {
    std::lock_guard lock(mutex);
    // The entry is gone once 128 newer prompts have pushed it out.
    auto noted = std::ranges::find(prompts, number, &RecentPrompt::number);
    if (noted == prompts.end()) return;
    // At least 1, as 0 means that it still runs.
    noted->ended_at_ms = std::max<int64_t>(1, wall_ms());
    noted->outcome = outcome;
}

uint64_t subagent_number(std::string_view session) {
    std::lock_guard lock(mutex);
    // Cut as in note_prompt(), or a longer id would never match.
    return number_of(utf8_prefix(session, 64));
}

std::vector<RecentPrompt> recent_prompts() {
    std::lock_guard lock(mutex);
    return {prompts.begin(), prompts.end()};
}

}  // namespace zelk::agent
