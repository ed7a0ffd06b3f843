/*
 * Searches the messages of the current task and steps through those that match. `connect_find`
 * ties typing and Enter in the bar's input to `find_next`, which picks a match, unfolds its turn
 * and leaves the item in `ChatMemory` as the wanted one. `FindMemory` is shared by all of it: the
 * input, the matches found so far, and the current item with the thread it belongs to. Items are
 * indexes into that thread's transcript, so they mean nothing without it.
 */
#include "app/chat/find_bar.h"

#include <algorithm>
#include <utility>

#include "app/chat/chat_memory.h"
#include "app/parts/commands.h"
#include "app/state/transcript.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/letters.h"
#include "ui/widgets/motion.h"
#include "ui/widgets/widgets.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

using ui::Element;

enum class Step { to_older, to_newer };

// Only what the person and the agent said is searched; thoughts and tool calls give null. The
// pointer leads into the item and lasts no longer than it does.
const std::string* said_in(const TranscriptItem& item) {
    if (const auto* message = std::get_if<UserMessage>(&item)) return &message->text;
    if (const auto* message = std::get_if<AgentMessage>(&item)) return &message->text;
    return nullptr;
}

// The older or newer neighbour, around the ends; the newest where there is no match yet.
size_t next_match(const std::vector<size_t>& matches, std::optional<size_t> now, Step step) {
    // `matches` must not be empty, which `find_next` makes sure of, and has to be in ascending
    // order for the searches below.
    if (!now) return matches.back();
    if (step == Step::to_newer) {
        // With matches 3, 8 and 12, newer leads from 8 to 12 and from 12 around to 3; older leads
        // from 3 to 12. The current item needn't be a match any more: older from 9 gives 8.
        const auto after = std::ranges::upper_bound(matches, *now);
        return after == matches.end() ? matches.front() : *after;
    }
    const auto before = std::ranges::lower_bound(matches, *now);
    return before == matches.begin() ? matches.back() : *(before - 1);
}

void find_next(MainWindow& window, Step step) {
    const ThreadState* thread = current_thread(std::as_const(window.app));
    auto& find = window.memory.of<FindMemory>();
    if (!thread) return;
    const std::vector<size_t>& matches = find.found.in(*thread, find.input->text());
    // Forgetting the item takes the mark off a message that no longer matches.
    if (matches.empty()) return find.item.reset();
    // An item remembered from another thread doesn't count, so the search there starts at the
    // newest match.
    const size_t target =
        next_match(matches, find.thread == thread->id ? find.item : std::optional<size_t>(), step);
    find.thread = thread->id;
    find.item = target;

    // All since its turn shows, and that turn's work is unfolded.
    size_t turn = target;
    while (turn > 0 && !std::holds_alternative<UserMessage>(thread->items[turn])) --turn;
    ChatMemory& chat = window.memory.of<ChatMemory>();
    // The larger number is kept, so a jump to a recent match never hides older turns that were
    // already showing.
    size_t& shown = chat.shown_turns.try_emplace(thread->id, kTurnsAtOnce).first->second;
    shown = std::max(shown, count_user_messages(*thread) - count_user_messages(*thread, turn) + 1);
    // The key names the turn by the index of its user message, not by that of the match, which may
    // be an answer further down.
    chat.open.insert("wk-" + thread->id + "-" + std::to_string(turn));
    chat.wanted = {.item = target};
}

auto steps(Cx& cx, Step step) {
    return cx.listen([step](MainWindow& window, Cx& now) {
        find_next(window, step);
        now.notify();
    });
}

// The typed query stays in the input for the next time. Clearing the item ends the marking, and
// the focus goes back to the composer.
void close_find_bar(MainWindow& window, Cx& cx) {
    auto& find = window.memory.of<FindMemory>();
    find.open = false;
    find.item.reset();
    window.app.focus_composer = true;
    cx.notify();
}

// Shows nothing without a query, "No matches", just the total while no match is current, or a
// place such as "2 of 3". Places count from the oldest, so the first match that is found, the
// newest, reads "3 of 3".
std::string counter(MainWindow& window, const ThreadState& thread) {
    auto& find = window.memory.of<FindMemory>();
    if (trim(find.input->text()).empty()) return {};
    const std::vector<size_t>& matches = find.found.in(thread, find.input->text());
    if (matches.empty()) return translate("No matches");
    std::string all = std::to_string(matches.size());
    // An empty optional equals no index, so without a current item this ends at `end` and only the
    // total shows.
    const auto at =
        std::ranges::find(matches, find.thread == thread.id ? find.item : std::optional<size_t>());
    if (at == matches.end()) return all;
    return translate("{i} of {n}", {{"i", std::to_string(at - matches.begin() + 1)}, {"n", all}});
}

}  // namespace

// Keeps its result between calls, so a growing conversation is searched only from its last known
// item on. The returned reference is to that kept list, which the next call may change.
const std::vector<size_t>& FoundMessages::in(const ThreadState& thread, std::string_view query) {
    const std::string wanted = lower_letters(trim(query));
    // Another thread, reload or query, or a transcript that became shorter, makes the kept matches
    // useless and starts from the beginning.
    const bool same = thread.id == thread_ && thread.loaded == loaded_ && wanted == query_ &&
                      searched_ <= thread.items.size();
    if (!same) {
        thread_ = thread.id, loaded_ = thread.loaded, query_ = wanted;
        searched_ = 0;
        items_.clear();
    }
    // The last one may have grown.
    const size_t from = searched_ > 0 ? searched_ - 1 : 0;
    // The last item is searched again, so its old match goes first or it would be listed twice.
    // With 5 items searched, `from` is 4 and a match at 4 is dropped before the loop tests it
    // anew.
    if (!items_.empty() && items_.back() >= from) items_.pop_back();
    searched_ = thread.items.size();
    if (wanted.empty()) return items_;
    // For a query in plain ASCII it is enough to lower the ASCII letters of each message. Only
    // other queries need the full lowering of all scripts.
    const bool simple = std::ranges::all_of(wanted, [](char c) { return c >= 0; });
    for (size_t i = from; i < searched_; ++i) {
        const std::string* text = said_in(thread.items[i]);
        if (text && (simple ? lower_ascii(*text) : lower_letters(*text)).contains(wanted))
            items_.push_back(i);
    }
    return items_;
}

void open_find_bar(MainWindow& window, Cx& cx) {
    const ThreadState* thread = current_thread(std::as_const(window.app));
    // Needs the setting to be on and no other page lying over the task.
    if (!window.store->flag("extra_find") || window.app.page_over.kind != Page::Kind::task) return;
    if (!thread || !has_begun(*thread)) return;
    close_palette(window);
    // Taken back so that the composer doesn't claim the focus that the bar's input is about to
    // get.
    window.app.focus_composer = false;
    auto& find = window.memory.of<FindMemory>();
    find.open = true;
    take_focus(find.input->focus);
    cx.notify();
}

// Meant to be called once for a window: each call adds two more subscriptions, and Enter would
// then step twice.
void connect_find(MainWindow& window, Cx& cx) {
    const auto& input = window.memory.of<FindMemory>().input;
    window.subscriptions.push_back(
        cx.subscribe<ui::TextChanged>(input, [](MainWindow& in, Cx& now, const ui::TextChanged&) {
            // Without a current item `find_next` takes the newest match, so each change of the
            // query starts there again instead of stepping on from the last one.
            in.memory.of<FindMemory>().item.reset();
            find_next(in, Step::to_older);
            now.notify();
        }));
    window.subscriptions.push_back(
        cx.subscribe<ui::Submitted>(input, [](MainWindow& in, Cx& now, const ui::Submitted&) {
            find_next(in, Step::to_older);
            now.notify();
        }));
}

std::optional<Element> find_strip(MainWindow& window, Cx& cx) {
    const ThreadState* thread = current_thread(std::as_const(window.app));
    const auto& find = window.memory.of<FindMemory>();
    // Leaves `open` as it is, so a bar hidden by another page is back when the task shows again.
    if (!find.open || window.app.page_over.kind != Page::Kind::task || !thread || !has_messages(*thread))
        return std::nullopt;
    const ui::Theme& theme = cx.theme();
    auto button = [&](const char* id, const char* icon) { return ui::icon_button(id, icon, 14, theme); };
    Element bar = ui::row()
                      .id("find-bar")
                      .key_context("Picker")
                      .size(330, 40)
                      .padding(ui::Edges{14, 0, 6, 0})
                      .gap(2)
                      .align(ui::Align::center)
                      .radius(16)
                      .fill(theme.surface_high)
                      .border(1, theme.tint_faint)
                      .on_action("picker::PickUp", steps(cx, Step::to_older))
                      .on_action("picker::PickDown", steps(cx, Step::to_newer))
                      .on_key_first(cx.listen([](MainWindow& in, Cx& now, ui::KeyEvent& event) {
                          // Escape closes the bar and is stopped here, so that it sets off nothing
                          // else; other keys pass on to the input.
                          if (event.key != "escape") return;
                          close_find_bar(in, now);
                          event.stop();
                      }))
                      .child(ui::row().fill_rest().child(ui::text_input(find.input, cx)))
                      .child(ui::text(counter(window, *thread))
                                 .text_size(12)
                                 .colour(theme.text_muted)
                                 .rigid()
                                 .padding(6, 0))
                      .child(button("find-up", "arrow-up").on_click(steps(cx, Step::to_older)))
                      .child(button("find-down", "chevron-down").on_click(steps(cx, Step::to_newer)))
                      .child(button("find-close", "close").on_click(cx.listen(close_find_bar)));
    return ui::row()
        .rigid()
        .width(ui::percent(100))
        .padding(ui::Edges{20, 0, 20, 8})
        .justify(ui::Justify::end)
        .child(ui::fade_in(std::move(bar), "find-bar", -4));
}

// The thread is compared as well, because the same index exists in other conversations.
bool is_found(const MainWindow& window, const ThreadState& thread, size_t item) {
    const auto& find = window.memory.of<FindMemory>();
    return find.open && find.item == item && find.thread == thread.id;
}

// The negative margins equal the padding, so the tint reaches beyond the row while its content
// stays where it was.
Element ring_of_match(Element row, const ui::Theme& theme) {
    return ui::column()
        .id("match")
        .margin(ui::Edges{-10, -6, -10, -6})
        .padding(10, 6)
        .radius(14)
        .fill(theme.accent.faded(0.13f))
        .child(std::move(row));
}

}  // namespace zelk::app
