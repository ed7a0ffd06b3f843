#include "background/notes/relevant_memories.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/letters.h"
#include "base/text/utf8.h"

namespace zelk::background {
namespace {

constexpr size_t kMostBytes = 4000, kBytesAround = 24;

constexpr std::string_view kAboutTheTool =
    " You have a persistent memory tool (`memory_manage`) supporting global and project scopes. Store "
    "lasting user preferences or key project decisions concisely when helpful, and search before repeating "
    "discovery. Never store API keys, tokens, or secrets.";

using Terms = std::set<std::string, std::less<>>;

Terms memory_terms(std::string_view text) {
    Terms terms;
    auto take = [&](std::string_view word) {
        if (word.size() >= 3 &&
            !is_one_of(word, {"the",  "and",  "for",  "are",  "was",   "you",   "our",  "can",
                              "how",  "with", "that", "this", "from",  "have",  "were", "your",
                              "will", "into", "when", "what", "about", "should"}))
            terms.emplace(word);
    };
    const std::string lower = lower_ascii(text);
    size_t begin = 0, at = 0;
    while (at < lower.size()) {
        const Utf8Step step = utf8_step(lower, at);
        if (!step.valid ||
            !(is_word_character(step.character) || step.character == '_' || step.character == '-')) {
            take(std::string_view(lower).substr(begin, at - begin));
            begin = at + step.size;
        }
        at += step.size;
    }
    take(std::string_view(lower).substr(begin));
    return terms;
}

int score_memory(const MemoryRecord& memory, std::string_view project, const Terms& query) {
    if (!memory.enabled || !is_visible_from(memory, project)) return 0;
    int score = memory.scope == "project" ? 4 : 1;
    if (memory.category == "preference" || memory.category == "profile") score |= 2;
    if (query.empty()) return score;
    const Terms own = memory_terms(memory.content + " " + memory.tags + " " + memory.category);
    for (const std::string& term : query) score += own.contains(term) ? 3 : 0;
    return score;
}

// Whatever stands in it: no memory can pose as something else that the agent is told.
std::string on_one_line(std::string_view content) {
    std::string line;
    for (const char c : printable(content, Keep::prose))
        c == '\n' ? line += "\\n" : line += c == '\t' ? ' ' : c;
    return line;
}

}  // namespace

std::vector<MemoryRecord> select_relevant_memories(const std::vector<MemoryRecord>& memories,
                                                   std::string_view project, std::string_view query,
                                                   size_t limit) {
    const Terms terms = memory_terms(query);
    std::vector<std::pair<int, const MemoryRecord*>> scored;
    for (const MemoryRecord& memory : memories)
        if (const int score = score_memory(memory, project, terms)) scored.emplace_back(score, &memory);
    std::ranges::stable_sort(scored, [](const auto& a, const auto& b) {
        return a.first != b.first ? a.first > b.first : a.second->updated_ms > b.second->updated_ms;
    });
    std::vector<MemoryRecord> chosen;
    std::set<std::string> said;
    size_t used = kBytesAround;
    for (const auto& [score, memory] : scored) {
        if (chosen.size() >= limit) break;
        if (used + memory->content.size() > kMostBytes) continue;  // a shorter one may still fit
        if (!said.insert(lower_letters(trim_white_space(memory->content))).second) continue;
        used += memory->content.size() + kBytesAround;
        chosen.push_back(*memory);
    }
    return chosen;
}

std::string memory_prompt(const AppStore& store, std::string_view folder) {
    if (!store.flag("memory_enabled")) return {};
    std::string prompt(kAboutTheTool);
    const std::vector<MemoryRecord> chosen = store.in_database([&](Database& database) {
        const auto all = load_memories(database);
        return all ? select_relevant_memories(*all, memory_project(database, folder), "", kMemoriesOfATask)
                   : std::vector<MemoryRecord>();
    });
    if (!chosen.empty()) prompt += " Relevant memories:\n";
    for (const MemoryRecord& memory : chosen)
        prompt += fmt::format("- [#{}: {}] {}\n", memory.id, memory.scope == "project" ? "project" : "global",
                              on_one_line(memory.content));
    return prompt;
}

}  // namespace zelk::background
