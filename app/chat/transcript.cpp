#include "app/chat/transcript.h"

#include <algorithm>

#include "app/chat/chat_memory.h"
#include "app/chat/checkpoint_card.h"
#include "app/chat/request_card.h"
#include "app/chat/rows.h"
#include "app/chat/tool_words.h"
#include "app/chat/turn_groups.h"
#include "app/state/transcript.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "ui/widgets/motion.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using ui::Element;

constexpr size_t kTurnsAtOnce = 12;
constexpr float kColumn = 760;  // lines longer than this are hard to read

float space_between(ChatRow::Kind before, ChatRow::Kind now) {
    if (before == ChatRow::none) return 0;
    if (now == ChatRow::user) return 20;
    if (before == ChatRow::agent) return now == ChatRow::tool ? 8 : 10;
    if (before == ChatRow::user) return 14;
    if (before == ChatRow::tool && now == ChatRow::tool) return 3;
    if (before == ChatRow::tool && now == ChatRow::agent) return 8;
    return 10;
}

bool has_any(std::string_view text, std::initializer_list<std::string_view> words) {
    return std::ranges::any_of(words, [&](std::string_view word) { return text.contains(word); });
}

// Builds the rows of the groups, from top to bottom.
class Rows {
public:
    Rows(MainWindow& window, Cx& cx, const ThreadState& thread, ShownPart part)
        : window_(window),
          cx_(cx),
          thread_(thread),
          groups_(group_items(thread, part.start)),
          marks_(mark_turns(thread, groups_)),
          messages_(count_user_messages(thread, part.start)) {}

    void add_to(Element& list) {
        for (size_t i = 0; i < groups_.size();) {
            if (const size_t item = groups_[i].items[0];
                std::holds_alternative<UserMessage>(thread_.items[item])) {
                if (begins_turn(item)) {
                    add_checkpoint(list);
                    turn_ = {item, messages_};
                }
                ++messages_;
            }
            if (auto summary = marks_.summaries.find(i); summary != marks_.summaries.end()) {
                list.add(summary_row(i, summary->second));
                before_ = ChatRow::tool;
                i = summary->second.end;
                continue;
            }
            if (auto reply = marks_.reply_durations.find(i); reply != marks_.reply_durations.end())
                list.add(empty_work(i, reply->second));
            ChatRow row = one(i);
            float space = space_between(before_, row.kind);
            before_ = row.kind;
            list.add(entering(std::move(row.element), std::to_string(groups_[i].items[0]), space));
            ++i;
        }
        if (!thread_.running) add_checkpoint(list);
    }

private:
    // Others are said while a turn runs.
    bool begins_turn(size_t message) const {
        const auto& known = thread_.turn_durations;
        return !turn_ || !known.contains(turn_->first) || known.contains(message) ||
               message == thread_.turn_start_index;
    }

    // Below the turn that has just been shown.
    void add_checkpoint(Element& list) {
        auto card = turn_ ? checkpoint_card(window_, cx_, thread_, turn_->second) : std::nullopt;
        if (card) list.add(entering(*std::move(card), "cp" + std::to_string(turn_->second), 12));
    }

    ChatRow one(size_t group) {
        RowPlace place{thread_, groups_, group, has_prompt_ ? &last_prompt_ : nullptr};
        ChatRow row = transcript_row(window_, cx_, place);
        if (row.kind == ChatRow::user) {
            last_prompt_ = std::get<UserMessage>(thread_.items[groups_[group].items[0]]).text;
            has_prompt_ = true;
        }
        return row;
    }

    Element entering(Element row, const std::string& item, float space) const {
        row.style.margin.top += space;
        return ui::fade_in(std::move(row), "ap-" + thread_.id + "-" + item, 6);
    }

    Element worked(const std::string& key, uint64_t seconds) {
        const ui::Theme& theme = cx_.theme();
        std::string label =
            seconds > 0 ? translate("Worked for {n}", {{"n", duration_text(seconds)}}) : translate("Worked");
        return fold_header("fold-" + key, key, cx_)
            .child(ui::icon(window_.memory.of<ChatMemory>().is_open(key) ? "chevron-down" : "chevron-right",
                            11, theme.text_faint))
            .child(ui::text(std::move(label)).text_size(13, 21).colour(theme.text_muted));
    }

    Element summary_row(size_t first, const TurnSummary& summary) {
        const std::string user = std::to_string(summary.user_item), key = "wk-" + thread_.id + "-" + user;
        Element all = ui::column().gap(6).child(worked(key, summary.seconds));
        if (window_.memory.of<ChatMemory>().is_open(key)) {
            Element work = detail_panel(cx_.theme());
            ChatRow::Kind before = ChatRow::none;
            for (size_t i = first; i < summary.end; ++i) {
                ChatRow row = one(i);
                if (before != ChatRow::none)
                    row.element.style.margin.top +=
                        before == ChatRow::tool && row.kind == ChatRow::tool ? 6.f : 12.f;
                before = row.kind;
                work.add(std::move(row.element));
            }
            all.add(std::move(work));
        }
        float space = before_ == ChatRow::none ? 0.f : before_ == ChatRow::user ? 14.f : 12.f;
        return entering(std::move(all), "g" + user, space);
    }

    Element empty_work(size_t reply, uint64_t seconds) {
        const std::string key = "wk-empty-" + thread_.id + "-" + std::to_string(reply);
        Element all = ui::column().gap(4).margin(ui::Edges{0, 12, 0, 0}).child(worked(key, seconds));
        if (window_.memory.of<ChatMemory>().is_open(key))
            all.add(ui::text(translate("No tool calls or thinking recorded for this reply"))
                        .text_size(13, 21)
                        .colour(cx_.theme().text_faint));
        return all;
    }

    MainWindow& window_;
    Cx& cx_;
    const ThreadState& thread_;
    std::vector<TranscriptGroup> groups_;
    TurnMarks marks_;
    ChatRow::Kind before_ = ChatRow::none;
    size_t messages_;                                // that the person has written so far
    std::optional<std::pair<size_t, size_t>> turn_;  // its first message: the item and its number
    std::string last_prompt_;
    bool has_prompt_ = false;
};

Element show_earlier(Cx& cx, const std::string& thread, size_t hidden) {
    std::string count = std::to_string(std::min(hidden, kTurnsAtOnce));
    return ui::row()
        .justify(ui::Justify::center)
        .padding(ui::Edges{0, 0, 0, 16})
        .child(ui::text_button("show-earlier", translate("Show {n} earlier messages", {{"n", count}}), false,
                               cx.theme())
                   .on_click(cx.listen([thread](MainWindow& window, Cx& now) {
                       window.memory.of<ChatMemory>()
                           .shown_turns.try_emplace(thread, kTurnsAtOnce)
                           .first->second += kTurnsAtOnce;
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

}  // namespace

std::string live_status(const ThreadState& thread) {
    const ToolCallItem* running = nullptr;
    for (size_t i = thread.items.size(); i-- > 0 && !running;)
        if (const auto* call = std::get_if<ToolCallItem>(&thread.items[i]); call && is_live(*call))
            running = call;
    if (!running) return translate("Zelk is cooking...");

    const std::string kind = lower_ascii(running->kind), subject = tool_call_subject(*running);
    std::string_view word = trim(subject);
    word = word.substr(0, word.find_first_of(" \t\n"));
    word = word.substr(word.find_last_of("/\\") + 1);
    std::string file = truncate_with_dots(word, 28);
    if (file.size() > word.size()) file = word;
    const bool is_file = file.contains('.');
    if (has_any(kind, {"glob", "grep", "search", "find"})) return "Zelk is searching the project...";
    if (has_any(kind, {"read", "view", "inspect"}))
        return is_file ? "Zelk is reading " + file + "..." : "Zelk is reading the code...";
    if (has_any(kind, {"write", "edit", "patch"}))
        return is_file ? "Zelk is editing " + file + "..." : "Zelk is writing code...";
    if (has_any(kind, {"shell", "bash", "exec", "cmd", "term"})) {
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

Element transcript(MainWindow& window, Cx& cx) {
    ChatMemory& chat = window.memory.of<ChatMemory>();
    const ThreadState* thread = current_thread(std::as_const(window.app));
    if (!thread)  // its engine is being started
        return ui::column().full().centred().child(
            ui::activity_dots_row("load-task", translate("Opening task"), cx.theme()));
    chat.begin_frame();
    if (std::exchange(chat.shown_thread, thread->id) != thread->id) {
        chat.scroll = {};
        chat.scroll.to_end();
    }
    if (std::exchange(window.app.follow_transcript, false)) chat.scroll.to_end();

    auto turns = chat.shown_turns.find(thread->id);
    ShownPart part = shown_part(*thread, turns == chat.shown_turns.end() ? kTurnsAtOnce : turns->second);
    Element list = ui::column().width(ui::percent(100)).max_width(kColumn);
    if (part.hidden > 0) list.add(show_earlier(cx, thread->id, part.hidden));
    Rows(window, cx, *thread, part).add_to(list);

    const PermissionRequest* request = thread->pending_permission();
    auto below = [&](Element row) {
        row.style.margin.top += 14;
        list.add(std::move(row));
    };
    if (thread->opening) below(ui::activity_dots_row("load-task", translate("Opening task"), cx.theme()));
    if (thread->running && !request)
        below(ui::activity_dots_row("work-live", live_status(*thread), cx.theme()));
    if (thread->running && !thread->recovery_message.empty())
        below(recovery(thread->recovery_message, cx.theme()));
    if (request) below(request_card(window, cx, *request));

    return ui::column()
        .id("transcript")
        .fill_rest()
        .align(ui::Align::center)
        .padding(ui::Edges{24, 20, 24, 28})
        .text_size(14, 23)
        .scroll_y(chat.scroll)
        .child(std::move(list).rigid());
}

}  // namespace zelk::app
