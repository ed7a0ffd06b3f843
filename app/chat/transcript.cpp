/*
 * Builds the scrolling conversation as a list whose rows are made on demand. Each frame,
 * transcript() first has plan_rows turn the thread's items into planned rows and tell the list
 * which stretch of them changed; the row callback then has build_row make an element by its index
 * in that same plan. ChatMemory is the state they share: the plan, the list with its scroll
 * position, the open folds, the number of turns shown, and a wanted place. Showing earlier turns
 * or ending a turn stores a wanted place, which plan_rows takes out once the new plan stands, so
 * that what is being read doesn't jump.
 */
#include "app/chat/transcript.h"

#include <algorithm>

#include "app/chat/chat_memory.h"
#include "app/chat/checkpoint_card.h"
#include "app/chat/find_bar.h"
#include "app/chat/request_card.h"
#include "app/chat/rows.h"
#include "app/chat/tool_words.h"
#include "app/parts/pictures.h"
#include "app/state/transcript.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "ui/widgets/motion.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using ui::Element;

constexpr float kColumn = 760;  // lines longer than this are hard to read

// Matches parts of words and minds the case, so callers pass text in lower case: "exec" also finds
// "execute".
bool has_any(std::string_view text, std::initializer_list<std::string_view> words) {
    return std::ranges::any_of(words, [&](std::string_view word) { return text.contains(word); });
}

// The key names the fold in ChatMemory, and with "fold-" before it, the header element. Zero
// seconds means there is no time to tell, and the label leaves it out.
Element worked(const ChatMemory& chat, Cx& cx, const std::string& key, uint64_t seconds) {
    const ui::Theme& theme = cx.theme();
    std::string label =
        seconds > 0 ? translate("Worked for {n}", {{"n", duration_text(seconds)}}) : translate("Worked");
    return fold_header("fold-" + key, key, cx)
        .child(ui::icon(chat.is_open(key) ? "chevron-down" : "chevron-right", 11, theme.text_faint))
        .child(ui::text(std::move(label)).text_size(13, 21).colour(theme.text_muted));
}

// A turn that began at once with its answer.
Element no_work(const ChatMemory& chat, Cx& cx, const std::string& key, uint64_t seconds) {
    Element all = ui::column().gap(4).child(worked(chat, cx, key, seconds));
    if (chat.is_open(key))
        all.add(ui::text(translate("No tool calls or thinking recorded for this reply"))
                    .text_size(13, 21)
                    .colour(cx.theme().text_faint));
    return all;
}

// The rule at the left goes through from row to row.
Element within_work(Element row, float space, bool first, const ui::Theme& theme) {
    // The space goes into the padding, inside the border, so the rule at the left also runs beside
    // the gap. As a margin it would break the rule between two rows; just the first row under the
    // header gets one.
    return ui::column()
        .margin(ui::Edges{6, first ? 8.f : 0.f, 0, 0})
        .padding(ui::Edges{16, space, 0, 0})
        .border(ui::Edges{1, 0, 0, 0}, theme.tint_soft)
        .child(std::move(row));
}

// Where an item's row shows now, to be brought there again; none where it doesn't.
std::optional<ChatMemory::Wanted> place_of(const Cx& cx, const std::string& row, size_t item) {
    // Positions are relative to the list's top, so they hold if the list itself moves. A row that
    // begins above the top edge still counts and gives a negative value; one that begins below the
    // bottom edge doesn't.
    const auto on = cx.window();
    const auto list = on ? on->box_of("transcript") : std::nullopt, box = on ? on->box_of(row) : std::nullopt;
    if (!list || !box || box->y > list->y + list->height) return std::nullopt;
    return ChatMemory::Wanted{item, box->y - list->y};
}

Element show_earlier(Cx& cx, const std::string& thread, size_t hidden) {
    // The last press may bring fewer turns than a full step, so the number is the smaller of the
    // two.
    std::string count = std::to_string(std::min(hidden, kTurnsAtOnce));
    return ui::row()
        .justify(ui::Justify::center)
        .padding(ui::Edges{0, 0, 0, 16})
        .child(ui::text_button("show-earlier", translate("Show {n} earlier messages", {{"n", count}}), false,
                               cx.theme())
                   .on_click(cx.listen([thread](MainWindow& window, Cx& now) {
                       ChatMemory& chat = window.memory.of<ChatMemory>();
                       // A thread without an entry shows kTurnsAtOnce turns, so its entry starts
                       // there before the step is added: the first press leads to twice that
                       // number.
                       chat.shown_turns.try_emplace(thread, kTurnsAtOnce).first->second += kTurnsAtOnce;
                       // What stood below the button stays where it is.
                       const size_t next = chat.planned.rows().size() > 1 ? chat.planned.rows()[1].place : 0;
                       // Row 0 is the button, so row 1 is the first thing below it. Its place is
                       // measured now, before the plan grows, and the next plan_rows scrolls it
                       // back there.
                       chat.wanted = place_of(now, "u-" + std::to_string(next), next);
                       now.notify();
                   })));
}

Element recovery(const std::string& message, const ui::Theme& theme) {
    Element line = ui::row()
                       .gap(7)
                       .align(ui::Align::center)
                       .text_size(13, 20)
                       .colour(theme.text_muted)
                       .child(ui::icon("alert", 13))
                       .child(ui::text(message + "  " + translate("Press stop to cancel")));
    return ui::fade_in(std::move(line), "recovery", 4);
}

// The running turn in a few words, by the call that runs.
std::string live_status(const ThreadState& thread) {
    // Goes from the end, so of several live calls the latest one gives the words.
    const ToolCallItem* running = nullptr;
    for (size_t i = thread.items.size(); i-- > 0 && !running;)
        if (const auto* call = std::get_if<ToolCallItem>(&thread.items[i]); call && is_live(*call))
            running = call;
    if (!running) return translate("Zelk is cooking...");

    const std::string kind = lower_ascii(running->kind), subject = tool_call_subject(*running);
    // The word is a view into subject, which therefore has to outlive it. With "src/ui/a.cpp
    // --fast" the steps leave "src/ui/a.cpp" and then "a.cpp". Where no slash is found, npos + 1
    // wraps to 0 and the word stays whole.
    std::string_view word = trim(subject);
    word = word.substr(0, word.find_first_of(" \t\n"));
    word = word.substr(word.find_last_of("/\\") + 1);
    std::string file = truncate_with_dots(word, 28);
    // Dots can take more bytes than the letters they replace; then the word is shown uncut.
    if (file.size() > word.size()) file = word;
    // A name without a dot, such as "Makefile", gets the general sentence instead.
    const bool is_file = file.contains('.');
    // The first group that matches wins, so the order of these checks matters: a kind "read_image"
    // is told as reading, not as crafting output.
    if (has_any(kind, {"glob", "grep", "search", "find"})) return "Zelk is searching the project...";
    if (has_any(kind, {"read", "view", "inspect"}))
        return is_file ? "Zelk is reading " + file + "..." : "Zelk is reading the code...";
    if (has_any(kind, {"write", "edit", "patch"}))
        return is_file ? "Zelk is editing " + file + "..." : "Zelk is writing code...";
    if (has_any(kind, {"shell", "bash", "exec", "cmd", "term"})) {
        // The number of items picks the sentence, so it stays the same from frame to frame until
        // an item is added. With 7 items, 7 % 3 is 1: "running a command".
        static constexpr std::string_view kRunning[] = {"Zelk is cooking — running checks...",
                                                        "Zelk is running a command...",
                                                        "Zelk is grinding through commands..."};
        return std::string(kRunning[thread.items.size() % 3]);
    }
    if (has_any(kind, {"web", "fetch", "browse"})) return "Zelk is looking that up...";
    if (has_any(kind, {"crew", "delegate", "agent"})) return "Zelk is teaming up with the crew...";
    if (has_any(kind, {"media", "image", "doc"})) return "Zelk is crafting the output...";
    if (has_any(kind, {"toolbox"})) return "Zelk is picking the right tools...";
    return "Zelk is cooking...";
}

// What waits at the end of the conversation, and for whom.
Element below(MainWindow& window, Cx& cx, const ThreadState& thread) {
    // A request for permission takes the place of the status line, as the turn then waits for an
    // answer. A recovery message still shows beside it.
    const PermissionRequest* request = thread.pending_permission();
    Element all = ui::column().gap(14);
    if (thread.opening) all.add(ui::activity_dots_row("load-task", translate("Opening task"), cx.theme()));
    if (thread.running && !request)
        all.add(ui::activity_dots_row("work-live", live_status(thread), cx.theme()));
    if (thread.running && !thread.recovery_message.empty())
        all.add(recovery(thread.recovery_message, cx.theme()));
    if (request) all.add(request_card(window, cx, *request));
    return all;
}

// The number counts planned rows, while row.place counts within the thread, so the two mustn't be
// mixed up. The folds key has to be spelled as in the work_shows callback of plan_rows, or a click
// on the header would not unfold the work.
Element build_row(MainWindow& window, Cx& cx, const ThreadState& thread, size_t number) {
    const ChatMemory& chat = window.memory.of<ChatMemory>();
    const PlannedRow& row = chat.planned.rows()[number];
    const std::string place = std::to_string(row.place), folds = "wk-" + thread.id + "-" + place;
    // The name in the key keeps a work header, a checkpoint card and an item apart where they have
    // the same place.
    auto enters = [&](Element element, const char* name) {
        return ui::fade_in(std::move(element), "ap-" + thread.id + "-" + name + place, 6);
    };
    switch (row.kind) {
        case PlannedRow::earlier: return show_earlier(cx, thread.id, chat.planned.hidden());
        case PlannedRow::work: return enters(worked(chat, cx, folds, row.seconds), "g");
        case PlannedRow::no_work:
            // This key differs from that of real work, so opening the note never counts as
            // unfolded work when rows are planned.
            return no_work(chat, cx, "wk-empty-" + thread.id + "-" + place, row.seconds);
        case PlannedRow::checkpoint: return enters(checkpoint_card(window, cx, thread, row.place), "cp");
        case PlannedRow::below: return below(window, cx, thread);
        case PlannedRow::item: break;
    }
    const bool has_prompt = row.prompt != PlannedRow::kNone;
    // Null both where the row has no prompt and where the item there isn't a user message.
    const UserMessage* prompt = has_prompt ? std::get_if<UserMessage>(&thread.items[row.prompt]) : nullptr;
    const auto& rows = chat.planned.rows();
    const bool above_card = number + 1 < rows.size() && rows[number + 1].kind == PlannedRow::checkpoint;
    Element shown = transcript_row(
        window, cx, {thread, chat.planned.groups(), row.group, prompt ? &prompt->text : nullptr, above_card});
    if (is_found(window, thread, row.place)) shown = ring_of_match(std::move(shown), cx.theme());
    // Rows of unfolded work come without the fade and get the rule at their left.
    if (!row.within) return enters(std::move(shown), "");
    const bool first = number > 0 && chat.planned.rows()[number - 1].kind == PlannedRow::work;
    return within_work(std::move(shown), row.space, first, cx.theme());
}

// Rows that are the same as before keep their heights and their place.
void follow(ui::Rows& list, const std::vector<PlannedRow>& before, const std::vector<PlannedRow>& now) {
    // Finds the rows that both plans share at the start and at the end, and replaces just the
    // stretch between. From A B C D to A X Y C D, from is 1 and end is 2, so replace(1, 2, 2) gets
    // a first changed row of 1, an old end of 2 and two new rows.
    auto same = [](const PlannedRow& a, const PlannedRow& b) { return a.is_same_row(b); };
    const auto first = std::ranges::mismatch(before, now, same);
    if (first.in1 == before.end() && first.in2 == now.end()) return;
    const auto from = static_cast<size_t>(first.in1 - before.begin());
    size_t end = 0;
    // The limit keeps the shared end from reaching into the shared start. When A A grows to A A A,
    // from is 2 and nothing is left to compare, so one row is added at the end.
    while (end < std::min(before.size(), now.size()) - from &&
           same(before[before.size() - 1 - end], now[now.size() - 1 - end]))
        ++end;
    list.replace(from, before.size() - end, now.size() - end - from);
}

void plan_rows(MainWindow& window, const Cx& cx, const ThreadState& thread) {
    ChatMemory& chat = window.memory.of<ChatMemory>();
    // The work above an answer folds up when the turn ends: who reads the answer already goes on reading.
    const bool ended = std::exchange(chat.works, thread.running) && !thread.running;
    // Somebody at the end follows the newest text and needs no place kept; neither does a place
    // that is already wanted get replaced. The measuring comes before the new plan, while the
    // boxes are still those on screen.
    if (ended && !chat.wanted && !chat.rows.scroll().at_end(4))
        for (size_t i = thread.items.size(); i-- > 0;)
            if (std::holds_alternative<AgentMessage>(thread.items[i])) {
                chat.wanted = place_of(cx, "a-" + std::to_string(i), i);
                break;
            }
    // Heights, plan and pictures belong to the thread shown before, so another thread starts
    // without them, and at its end.
    if (std::exchange(chat.shown_thread, thread.id) != thread.id) {
        chat.rows = ui::Rows(0, 60);
        chat.planned = {};
        window.memory.of<Pictures>().by_name.clear();
        chat.rows.scroll().to_end();
    }
    // The number asked for with the button holds per thread. While one reads further up, it is
    // raised to the number of questions from the plan's present start on: if 20 show and another
    // is asked, 21 stay.
    const auto asked = chat.shown_turns.find(thread.id);
    size_t turns = asked == chat.shown_turns.end() ? kTurnsAtOnce : asked->second;
    // Nothing leaves at the top while somebody reads there.
    if (chat.planned.start() > 0 && !chat.rows.scroll().at_end(4))
        turns =
            std::max(turns, count_user_messages(thread) - count_user_messages(thread, chat.planned.start()));
    // A copy, since planning changes the rows it has to be compared with.
    const std::vector<PlannedRow> before = chat.planned.rows();
    chat.planned.plan(
        thread,
        {.turns = turns,
         .work_shows =
             [&](size_t user) { return chat.is_open("wk-" + thread.id + "-" + std::to_string(user)); },
         .has_checkpoint = [&](size_t turn) { return has_checkpoint_card(thread, turn); },
         .has_below = thread.opening || thread.running || thread.pending_permission() != nullptr});
    const std::vector<PlannedRow>& rows = chat.planned.rows();
    follow(chat.rows, before, rows);
    // Taken out at once, so it moves the list a single time, even if its item has no row now. The
    // kind is checked too, because other rows can carry the same number as their place.
    if (const auto wanted = std::exchange(chat.wanted, std::nullopt)) {
        const auto row = std::ranges::find_if(rows, [&](const PlannedRow& each) {
            return each.kind == PlannedRow::item && each.place == wanted->item;
        });
        // The place was measured at the item's own box, but the list positions whole rows, which
        // begin with their space. A box wanted at 150 with a space of 16 puts the row at 134.
        if (row != rows.end())
            chat.rows.show_at(static_cast<size_t>(row - rows.begin()), wanted->top - row->space);
    }
}

}  // namespace

Element transcript(MainWindow& window, Cx& cx) {
    ChatMemory& chat = window.memory.of<ChatMemory>();
    const ThreadState* thread = current_thread(std::as_const(window.app));
    if (!thread)  // its engine is being started
        return ui::column().full().centred().child(
            ui::activity_dots_row("load-task", translate("Opening task"), cx.theme()));
    chat.begin_frame();
    plan_rows(window, cx, *thread);
    // Comes after the planning, so the end includes the rows just added. The exchange clears the
    // wish, and later frames leave the scroll position alone.
    if (std::exchange(window.app.follow_transcript, false)) chat.rows.scroll().to_end();
    // Rows are built while this frame is laid out.
    auto row = [&window, thread, cx](size_t i) mutable {
        // For rows within work the margin is 0, as within_work already puts their space inside the
        // rule. Adding it here too would double it.
        const PlannedRow& planned = window.memory.of<ChatMemory>().planned.rows()[i];
        return ui::row()
            .justify(ui::Justify::center)
            .margin(ui::Edges{0, planned.within ? 0.f : planned.space, 0, 0})
            .child(ui::column()
                       .width(ui::percent(100))
                       .max_width(kColumn)
                       .child(build_row(window, cx, *thread, i)));
    };
    return ui::rows(chat.rows, std::move(row))
        .id("transcript")
        .fill_rest()
        .padding(ui::Edges{24, 20, 24, 28})
        .text_size(14, 23);
}

}  // namespace zelk::app
