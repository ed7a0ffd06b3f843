/*
 * Matches a wanted reasoning effort to the levels a model offers, words the refusal when that
 * fails, and gives the instruction text for a level. Names are looked up without regard to case in
 * two separate tables: one ranks levels for comparison, the other picks a text. Their numbers are
 * unrelated: "max" is 6 in the first and 3 in the second.
 */
#include "engine/agent/turn/effort.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/contains.h"
#include "base/text/cut.h"
#include "base/text/display.h"

namespace zelk::agent {
namespace {

struct Named {
    std::string_view name;
    int value;
};

// Answers -1 for an unknown name, so the values in a table must not be negative.
int find(std::span<const Named> table, std::string_view name) {
    for (const Named& row : table)
        if (equal_ignoring_case(row.name, name)) return row.value;
    return -1;
}

// "xhigh" and "extra" share a rank, so either can stand in for the other.
int rank(std::string_view name) {
    constexpr Named kRanks[] = {{"none", 0},  {"minimal", 1}, {"low", 2}, {"medium", 3},   {"high", 4},
                                {"xhigh", 5}, {"extra", 5},   {"max", 6}, {"ultracode", 7}};
    return find(kRanks, name);
}

}  // namespace

std::optional<Effort> closest_effort(std::span<const Effort> offered, const Effort& wanted) {
    // An offered level is taken as it is, even if it has no rank here.
    if (wanted == "auto" || contains(offered, wanted)) return wanted;
    const int aim = rank(wanted);
    if (aim < 0) return {};
    // One pass keeps the highest level not above the aim and the lowest of all. Wanting "high" (4)
    // from low, medium and max gives medium (3); wanting "low" (2) from high and max finds nothing
    // below and gives high.
    const Effort *below = nullptr, *lowest = nullptr;
    for (const Effort& level : offered) {
        const int at = rank(level);
        // Offered names without a rank can't be compared and are passed over; if none has a rank,
        // the answer is empty.
        if (at < 0) continue;
        if (at <= aim && (!below || at > rank(*below))) below = &level;
        if (!lowest || at < rank(*lowest)) lowest = &level;
    }
    if (const Effort* found = below ? below : lowest) return *found;
    return {};
}

std::string missing_effort_text(const std::vector<Effort>& offered, const Effort& wanted,
                                std::string_view model) {
    if (offered.empty()) return "Reasoning effort is unavailable for the active model";
    return fmt::format("Reasoning effort \"{}\" is not available for model \"{}\" (available: {})",
                       printable(wanted), printable(model), join(offered, ", "));
}

std::string_view effort_instruction(std::string_view effort) {
    constexpr std::string_view kTexts[] = {
        "[Effort: Low] Execute at top speed with minimal thinking and minimum turns: emit all "
        "independent file writes/edits/reads in one turn, skip slow interactive wizards, never re-read "
        "files you just wrote, and finish immediately once working.",
        "[Effort: High] Execute decisively with minimal round trips: batch reads/writes/edits "
        "together, avoid circular thinking or redundant re-reads, and verify with one focused build or "
        "test run.",
        "[Effort: Extra] Plan once into clean phases proportional to task size, parallelize independent "
        "reads/searches, write clean edits without churning the same files repeatedly, and verify with "
        "builds/tests before finishing.",
        "[Effort: Max] Plan cleanly once, execute end-to-end with high momentum, avoid redundant probe "
        "scripts or re-reading unchanged files, recover automatically from errors, and verify before "
        "finishing.",
        "[Effort: Ultracode] Autonomous engineering mode: decompose large work once, parallelize "
        "independent exploration and implementation via subagents or crew_delegate without duplicating "
        "work, keep reasoning tight and action-focused, avoid unnecessary boilerplate, and verify "
        "builds and tests before completing."};
    // The values are indexes into kTexts, so the order of the texts and these numbers must change
    // together. "medium" and "auto" have no row and so get no instruction.
    constexpr Named kLevels[] = {{"none", 0},       {"minimal", 0}, {"low", 0},       {"instant", 0},
                                 {"high", 1},       {"extra", 2},   {"xhigh", 2},     {"extra_high", 2},
                                 {"extra-high", 2}, {"max", 3},     {"ultracode", 4}, {"ultra", 4},
                                 {"swarm", 4}};
    const int level = find(kLevels, effort);
    return level < 0 ? std::string_view() : kTexts[level];
}

}  // namespace zelk::agent
