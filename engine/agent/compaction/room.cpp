/*
 * Shrinks a compaction's state in stages until its rendered text fits a token budget. Long texts
 * are clipped first, then lines on calls go, then whole entries and turns, and the size is
 * estimated anew from the rendered conversation after each change. The stages run from the least
 * to the most costly loss. Only the last one makes fit_into return true, and the state can still
 * be over the budget when nothing is left to drop.
 */
#include "engine/agent/compaction/room.h"

#include <fmt/format.h>

#include <algorithm>
#include <functional>

#include "base/text/cut.h"
#include "engine/agent/compaction/block.h"
#include "engine/agent/compaction/notes_request.h"

namespace zelk::agent {
namespace {

constexpr size_t kShortText = 512;     // not worth clipping
constexpr size_t kLongestRule = 1500;  // in the person's words, with the sentences that it leans on

// Every text that a message, an answer or a model may have made long, with the record that has the whole.
void each_text(CompactionState& state, const std::function<void(std::string&, std::string_view)>& visit) {
    for (CompactedTurn& turn : state.turns) {
        // A clip can name the record only where the turn was saved under a number; otherwise the
        // name is empty.
        const std::string saved = state.saved && turn.number ? fmt::format("M{}", turn.number) : "";
        for (std::string& user : turn.users) visit(user, saved);
        visit(turn.work, saved);
        visit(turn.final, saved);
    }
    if (state.open) {
        for (std::string& user : state.open->users) visit(user, {});
        visit(state.open->work, {});
    }
    // Rules up to 1500 bytes are never handed out for clipping, so their wording stays whole.
    for (NotesEntry& entry : state.entries)
        if (!entry.is("R") || entry.text.size() > kLongestRule) visit(entry.text, {});
    visit(state.earlier, {});
}

// Of those for which that holds.
template <typename T>
bool drop_older_half(std::vector<T>& items, const std::function<bool(const T&)>& which) {
    // Rounds up, so five matching items lose the first three and a single one goes too. Each
    // success removes something, which lets callers repeat this until it returns false.
    auto drop = (std::ranges::count_if(items, which) + 1) / 2;
    return std::erase_if(items, [&](const T& item) { return drop > 0 && which(item) && drop-- > 0; }) > 0;
}

bool drop_entries(CompactionState& state, std::string_view letters) {
    return drop_older_half<NotesEntry>(state.entries, [&](const NotesEntry& entry) {
        return !entry.id.empty() && letters.contains(entry.id[0]);
    });
}

// The oldest, about as many as are too much.
bool drop_lines_on_calls(CompactionState& state, uint64_t too_much) {
    bool dropped = false;
    for (uint64_t tokens = 0; CompactedTurn & turn : state.turns) {
        // Turns without lines are skipped, so true means that lines really went and the caller's
        // loop comes to an end.
        if (turn.tools.empty()) continue;
        if (tokens >= too_much) break;
        for (const ToolNote& note : turn.tools)
            tokens += estimate_tokens(note.line) + estimate_tokens(note.why);
        turn.tools.clear();
        dropped = true;
    }
    if (dropped) return true;
    // Of the turn that runs the newest stay longest.
    return state.open && drop_older_half<ToolNote>(state.open->tools, [](const ToolNote&) { return true; });
}

}  // namespace

bool fit_into(CompactionState& state, uint64_t tokens) {
    auto too_much = [&] {
        const uint64_t all = estimate_tokens(compacted_conversation(state));
        // The min keeps the unsigned difference at 0 when there is room to spare.
        return all - std::min(all, tokens);
    };
    auto fits = [&] { return too_much() == 0; };
    if (fits()) return false;

    size_t clip = 0;
    each_text(state, [&](std::string& text, std::string_view) { clip = std::max(clip, text.size()); });
    const CompactionState whole = state;
    // Halves the limit from the longest text down. With 3000 bytes the limits are 1500, 750 and
    // 375, and then the loop ends. Each pass starts again from the untouched copy, so no text is
    // clipped twice.
    while (clip >= kShortText && !fits()) {
        clip /= 2;
        state = whole;
        each_text(state,
                  [&](std::string& text, std::string_view saved) { text = clip_middle(text, clip, saved); });
    }
    while (const uint64_t over = too_much())
        if (!drop_lines_on_calls(state, over)) break;

    bool dropped = false;
    const std::function<bool()> kSteps[] = {
        [&] { return drop_entries(state, "SO"); },
        [&] { return drop_entries(state, "FD"); },
        [&] { return drop_older_half<CompactedTurn>(state.turns, [](auto&) { return true; }); },
        [&] {
            return state.open && drop_older_half<std::string>(state.open->users, [](auto&) { return true; });
        },
        [&] {
            return drop_older_half<NotesEntry>(
                state.entries, [](const NotesEntry& entry) { return entry.is("R") && entry.is_doubted(); });
        },
        [&] { return drop_entries(state, "R"); }};
    // Each step repeats until the state fits or the step has nothing more to drop; only then does
    // the next kind suffer.
    for (const auto& step : kSteps)
        while (!fits() && step()) dropped = true;
    return dropped;
}

}  // namespace zelk::agent
