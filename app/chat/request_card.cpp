/*
 * Draws the card on which a waiting request is answered, either a permission with buttons or a
 * question with a list, and decides which clicks and keys count as an answer. Each drawing goes
 * through request_card, which first lets offer_keys reset the state for a new request and perhaps
 * give the card the focus. Keys go through a gate that has them written, taken as a number, held
 * back for a while or dropped. Clicks and numbers meet in answer_with, which refuses a yes that
 * came before the end was read. The state between drawings is the RequestMemory in ChatMemory.
 */
#include "app/chat/request_card.h"

#include <algorithm>
#include <utility>

#include "app/chat/chat_memory.h"
#include "app/chat/composer_view.h"
#include "app/markdown/render.h"
#include "app/parts/commands.h"
#include "app/state/composer.h"
#include "app/state/turn.h"
#include "base/text/interface_language.h"
#include "engine/conversation/limit_answers.h"
#include "ui/widgets/widgets.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

using ui::Element;
using KeyTarget = conversation::KeyGate::Target;
using KeyUse = conversation::KeyGate::Use;

constexpr std::chrono::milliseconds kSettles(300);  // nobody answers what they didn't see
// Fourteen lines of 19 and the padding of 9 above and below make 284. The keys scroll by the same
// line height, so text size and steps must change together.
constexpr float kSubjectLine = 19, kSubjectHeight = 14 * kSubjectLine + 18;

Phrase heading_of(std::string_view kind) {
    if (kind == "edit") return "Allow Zelk to edit this file?"_t;
    if (kind == "delete") return "Allow Zelk to delete this?"_t;
    if (kind == "execute") return "Allow Zelk to run this command?"_t;
    if (kind == "fetch") return "Allow Zelk to open this link?"_t;
    return "Allow Zelk to use this tool?"_t;
}

// A yes counts once all that it allows was there to be read.
bool may_answer(const PermissionRequest& request, const RequestMemory& memory, std::string_view option) {
    const auto chosen = std::ranges::find(request.options, option, &PermissionOption::option_id);
    // A question needs no reading, and a refusal counts at any time. An option that isn't among
    // those of the request is treated like a yes and has to wait.
    return request.is_question || memory.end_seen || !conversation::must_be_read(request.asked) ||
           (chosen != request.options.end() && chosen->kind.starts_with("reject"));
}

// Null without an open conversation or when nothing waits in it. Handlers ask for it when they
// run, as the request that was drawn may be answered by then.
const PermissionRequest* waiting_request(const MainWindow& window) {
    const ThreadState* thread = current_thread(window.app);
    return thread ? thread->pending_permission() : nullptr;
}

// False: it doesn't count yet.
bool answer_with(MainWindow& window, Cx& cx, const std::string& option) {
    const PermissionRequest* request = waiting_request(window);
    RequestMemory& memory = window.memory.of<ChatMemory>().request;
    if (request && !may_answer(*request, memory, option)) {
        // Turns the hint under the subject red at the next drawing.
        memory.told_to_read = true;
        cx.notify();
        return false;
    }
    // Worked out before the answer is given, while the request is still there to be asked, and
    // needed again after it.
    const bool ends_for_another = request && leads_to_models(*request, option);
    if (ends_for_another) {  // else what waits begins now, and would be what the other model is asked
        ThreadState& thread = *current_thread(window.app);
        take_back(window.app, thread.id, std::exchange(thread.queued_prompts, {}));
    }
    answer_permission(window.app, option);
    // Asked anew, since the answer may have ended this request and brought up the next. The
    // composer gets the focus only when none is left.
    if (!waiting_request(window)) window.app.focus_composer = true;
    if (ends_for_another) command_of("zelk_extras::RetryWithModel").run(window, cx);
    cx.notify();
    return true;
}

// The listener keeps the id and a copy of the option, not the request itself, which may be gone by
// the time of the click.
auto answer(Cx& cx, const PermissionRequest& request, const std::string& option) {
    return cx.listen([id = request.request_id, option](MainWindow& window, Cx& now, ui::PointerEvent& event) {
        const PermissionRequest* first = waiting_request(window);
        // Another one may have come to its place since it was drawn, or since a double click began. And it
        // may have come to where somebody was about to click.
        const bool was_seen = window.memory.of<ChatMemory>().request.listens;
        if (first && first->request_id == id && event.clicks < 2 && was_seen)
            answer_with(window, now, option);
    });
}

// Runs at each drawing of the card. It makes the state ready for a request that hasn't been shown
// before, then offers the card the focus once at most.
void offer_keys(MainWindow& window, Cx& cx, const PermissionRequest& request) {
    RequestMemory& memory = window.memory.of<ChatMemory>().request;
    const std::string name = window.app.current_thread_id + " " + request.request_id;
    // The id of the conversation is part of the name, so changing to another conversation counts
    // as a new card even if both requests had the same id.
    if (std::exchange(memory.shown, name) != name) {
        // All that was true of the last card must go before anything below reads it; an end_seen
        // left over would let a yes through unread.
        memory.offered = memory.listens = memory.end_seen = memory.told_to_read = false;
        memory.words.cell().value.clear();
        memory.scroll = {};
        // Until this has run, clicks on the answers do nothing and typed keys reach the gate as
        // keys for a new card.
        memory.settling = cx.after(kSettles, [](MainWindow& in, Cx& now) {
            in.memory.of<ChatMemory>().request.listens = true;
            now.notify();
        });
    }
    const auto on = cx.window();
    // A draft in the composer uses up the offer, so that the card doesn't take the focus later
    // when the draft is sent or deleted.
    memory.offered |= !window.app.composer.text.empty();
    // While somebody types, or the composer is about to get the focus, the offer is only put off:
    // offered stays false and the next drawing tries again.
    if (memory.offered || !on || window.app.focus_composer || window.memory.of<ComposerMemory>().typing)
        return;
    const ui::Focus now = on->focused();
    // The focus is taken from nothing but the composer. If another element has it, the offer also
    // waits for a later drawing.
    if (now && now != window.memory.of<ComposerMemory>().input->focus && now != memory.focus) return;
    memory.offered = true;
    on->focus(memory.focus);
}

// How far a key scrolls what a yes allows.
float rows_of_key(std::string_view key) {
    // Zero means that the key doesn't scroll. A page is 13 of the 14 lines that fit, so one line
    // stays in view.
    return key == "down" ? 3 : key == "up" ? -3 : key == "pagedown" ? 13 : key == "pageup" ? -13 : 0;
}

// Somebody begins to write.
void write_text(MainWindow& window, Cx& cx, std::string_view text) {
    const PermissionRequest* request = waiting_request(window);
    // The words go to the card's own field if the request takes them, else to the composer. The
    // focus goes along, so that the next keys arrive there too.
    const auto& input = request && takes_own_words(*request) ? window.memory.of<ChatMemory>().request.words
                                                             : window.memory.of<ComposerMemory>().input;
    if (const auto on = cx.window()) on->focus(input->focus);
    input.cell().value.insert(text);
}

// The text must not be empty. What is no number of an option is written instead of being lost.
void take_number(MainWindow& window, Cx& cx, std::string_view text) {
    const PermissionRequest* request = waiting_request(window);
    // "1" gives 0 and "3" gives 2. For "0" the difference is -1, which as a size_t is huge and so
    // fails the test for the range below.
    const size_t number = static_cast<size_t>(text[0] - '1');
    if (!request || text.size() > 1 || number >= std::min<size_t>(request->options.size(), 9))
        return write_text(window, cx, text);
    // The id is passed as a copy, so it holds even if answering removes the request it came from.
    // The gate hears of a closed card only if the answer counted.
    if (answer_with(window, cx, std::string(request->options[number].option_id)))
        window.memory.of<ChatMemory>().request.keys.closed(KeyTarget::card, text, cx.now_ms());
}

// Decides about the keys held back in waiting, and does nothing while the gate still wants to
// wait. It runs from the timer as well as before each new key.
void settle_keys(MainWindow& window, Cx& cx) {
    RequestMemory& memory = window.memory.of<ChatMemory>().request;
    const KeyUse use = memory.waiting.empty() ? KeyUse::wait : memory.keys.waited(cx.now_ms());
    if (use == KeyUse::wait) return;
    // Emptied before anything is done with them, so that no key is used twice.
    const std::string keys = std::exchange(memory.waiting, {});
    const auto on = cx.window();
    if (use == KeyUse::write) write_text(window, cx, keys);
    // Only the last key can be the answer: of "a2", writing puts in both and taking uses the 2. If
    // the card has lost the focus in the meantime or doesn't listen yet, the keys are dropped.
    if (use == KeyUse::take && memory.listens && on && on->focused() == memory.focus)
        take_number(window, cx, std::string_view(keys).substr(keys.size() - 1));
}

// What becomes of the key now; those before it are settled.
KeyUse use_of_key(MainWindow& window, Cx& cx, std::string_view text, KeyTarget target) {
    RequestMemory& memory = window.memory.of<ChatMemory>().request;
    const KeyUse use = memory.keys.use(text, target, cx.now_ms());
    // What waited is settled before the new key is used or added, so that written text keeps the
    // order in which it was typed.
    settle_keys(window, cx);
    if (use != KeyUse::wait) return use;
    memory.waiting += text;
    const auto due = memory.keys.due().at().time_since_epoch();
    // The gate names a point in time and the timer needs a delay: due at 5250 ms, with the clock
    // at 5000, gives 250.
    memory.waits = cx.after(
        std::chrono::duration_cast<std::chrono::milliseconds>(due) - std::chrono::milliseconds(cx.now_ms()),
        settle_keys);
    return use;
}

void take_key(MainWindow& window, Cx& cx, ui::KeyEvent& event) {
    const auto on = cx.window();
    RequestMemory& memory = window.memory.of<ChatMemory>().request;
    // The field for a question's own words lies inside the card. While that has the focus, its
    // keys are left alone here.
    if (!on || !waiting_request(window) || on->focused() != memory.focus) return;
    if (event.with.control || event.with.alt || event.with.command) return;
    if (event.key == "escape") {
        event.stop();
        // Escape leaves the request unanswered and only gives the focus back to the composer.
        return on->focus(window.memory.of<ComposerMemory>().input->focus);
    }
    // Where everything fits, the keys for scrolling are not taken and go on to others.
    if (const float rows = rows_of_key(event.key); rows != 0 && memory.scroll.largest().y > 0) {
        event.stop();
        // Stops at the top: from an offset of 38, up would lead to 38 - 57 = -19, which becomes 0.
        return memory.scroll.to({0, std::max(memory.scroll.offset().y + rows * kSubjectLine, 0.f)});
    }
    const std::string& text = event.text;
    if (text.empty()) return;
    event.stop();
    if (event.repeated) {  // held since something else stood there
        // A held key is neither written nor taken. The gate only learns of it, which may decide
        // what becomes of the keys that wait.
        memory.keys.held(text, cx.now_ms());
        return settle_keys(window, cx);
    }
    const KeyUse use = use_of_key(window, cx, text, memory.listens ? KeyTarget::card : KeyTarget::new_card);
    if (use == KeyUse::write) write_text(window, cx, text);
    if (use == KeyUse::take) take_number(window, cx, text);
}

// The lines of a change, in the colours of what comes and goes.
Element changed_lines(std::string_view rows, const ui::Theme& theme) {
    Element all = ui::column();
    while (!rows.empty()) {
        const char sign = rows[0];
        size_t end = 0;
        // Gathers the lines that begin with the same sign into one text. In "+a\n+b\n-c" end goes
        // from 0 to 3 to 6, where the sign changes. A last line without a line break ends at the
        // end of the text, and as the first character always matches, each round takes something
        // away.
        while (end < rows.size() && rows[end] == sign)
            end = std::min(rows.find('\n', end), rows.size() - 1) + 1;
        std::string_view lines = rows.substr(0, end);
        if (lines.ends_with('\n')) lines.remove_suffix(1);
        all.add(ui::text(std::string(lines))
                    .colour(sign == '+'   ? theme.green()
                            : sign == '-' ? theme.red
                                          : theme.text_muted));
        rows.remove_prefix(end);
    }
    return all;
}

Element shown(const conversation::AskedPart& part, const ui::Theme& theme) {
    using Part = conversation::AskedPart::Kind;
    if (part.kind == Part::change) return changed_lines(part.text, theme);
    // Shell, screen and remark are set back in a fainter colour than the rest.
    const bool frames = part.kind == Part::shell || part.kind == Part::screen || part.kind == Part::remark;
    return ui::text((part.kind == Part::words ? "> " : "") + part.text)
        .colour(frames ? theme.text_muted : theme.text_soft);
}

// Whether the end of what a yes allows is on the screen.
bool shows_end(const ChatMemory& chat) {
    const ui::Scroll list = chat.rows.scroll();
    (void)list.offset();  // asked for that, the card is built anew when the conversation scrolls
    const ui::Box around = list.view(), subject = chat.request.scroll.view();
    const float end = subject.y + subject.height;
    // Two scrolls have to agree: the subject must be at its own end, and its lower edge must lie
    // within the list around it. With a list from 50 to 650 an edge at 650.5 still counts, one at
    // 652 doesn't. A subject without height never counts.
    return subject.height > 0 && chat.request.scroll.at_end() && end > around.y &&
           end <= around.y + around.height + 1;
}

// All that a yes allows. Where that is long it begins at its beginning, and says that there is more.
Element subject(const PermissionRequest& request, const RequestMemory& memory, const ui::Theme& theme) {
    Element parts = ui::column().rigid();
    for (const conversation::AskedPart& part : shown_parts(request)) parts.add(shown(part, theme));
    return ui::column()
        .gap(6)
        .child(ui::column()
                   .id("request-subject")
                   .max_height(kSubjectHeight)
                   .padding(12, 9)
                   .radius(10)
                   .fill(theme.tint_faint)
                   .mono()
                   .text_size(12.5f, kSubjectLine)
                   .scroll_y(memory.scroll)
                   .child(std::move(parts)))
        .when(memory.scroll.largest().y > 0, [&] {
            // Red only between a refused yes and the moment the end has been seen.
            return ui::text(translate("There is more of it: scroll to read it to its end."))
                .text_size(12.5f, 18)
                .colour(memory.told_to_read && !memory.end_seen ? theme.red : theme.text_muted);
        });
}

Element permission(Cx& cx, const PermissionRequest& request, const RequestMemory& memory, bool numbered) {
    const ui::Theme& theme = cx.theme();
    Element buttons = ui::row().gap(8).wrap();
    for (size_t i = 0; i < request.options.size(); ++i) {
        const PermissionOption& option = request.options[i];
        Element button =
            ui::text_button("perm-" + option.option_id, shown_words(request, option.name), i == 0, theme)
                .on_click(answer(cx, request, option.option_id));
        // Such a button looks faint but still takes the click, which is how answer_with comes to
        // point at the hint.
        if (!may_answer(request, memory, option.option_id)) button = std::move(button).opacity(0.45f);
        // The numbers appear only while the card has the focus and stop at 9, as take_number reads
        // a single digit.
        if (numbered && i < 9)
            button.add(
                ui::text(std::to_string(i + 1)).text_size(11).opacity(0.6f).margin(ui::Edges{7, 0, 0, 0}));
        buttons.add(std::move(button));
    }
    return ui::column()
        .gap(12)
        .child(ui::row()
                   .gap(8)
                   .align(ui::Align::center)
                   .weight(ui::Weight::medium)
                   .child(ui::icon("shield", 14, theme.text))
                   .child(ui::text(translate(heading_of(request.kind)))))
        .child(subject(request, memory, theme))
        .when(!request.notes.empty(),
              [&] { return ui::text(shown_notes(request)).text_size(12.5f, 18).colour(theme.text_muted); })
        .child(std::move(buttons));
}

Element question(MainWindow& window, Cx& cx, const PermissionRequest& request) {
    const ui::Theme& theme = cx.theme();
    MarkdownLook look{.theme = theme, .size = 14, .name = "question"};
    Element all = ui::column().gap(10).child(
        show_markdown(window.memory.of<ChatMemory>().read(shown_words(request, request.title)), look));
    Element answers = ui::column().gap(2);
    for (size_t i = 0; i < request.options.size(); ++i)
        answers.add(ui::row()
                        .id("q-" + request.options[i].option_id)
                        .padding(8, 7)
                        .gap(10)
                        .radius(10)
                        .align(ui::Align::center)
                        .cursor(ui::Cursor::hand)
                        .hover({.fill = theme.tint_faint})
                        .on_click(answer(cx, request, request.options[i].option_id))
                        .child(ui::row()
                                   .size(20, 20)
                                   .rigid()
                                   .centred()
                                   .radius(6)
                                   .fill(theme.tint_soft)
                                   .text_size(11.5f)
                                   .colour(theme.text_muted)
                                   .child(ui::text(std::to_string(i + 1))))
                        .child(ui::text(shown_words(request, request.options[i].name))));
    all.add(std::move(answers));
    // What is entered in this field is sent by the subscription made in connect_requests, not by a
    // listener here.
    if (takes_own_words(request))
        all.add(ui::text_field_box(ui::text_input(window.memory.of<ChatMemory>().request.words, cx), theme));
    return all;
}

}  // namespace

// For keys typed while the composer has the focus. True means that the composer must not insert
// the key: it was dropped, or it waits and settle_keys will write it if it turns out to be text.
bool is_key_of_card(MainWindow& window, Cx& cx, const ui::KeyEvent& event) {
    const std::string& text = event.text;
    const auto on = cx.window();
    if (text.empty() || !on || on->focused() != window.memory.of<ComposerMemory>().input->focus) return false;
    // Until the card has been offered the focus, a key in the composer may have been meant for
    // either, so the gate treats it as one for a new card.
    const bool is_new = waiting_request(window) && !window.memory.of<ChatMemory>().request.offered;
    const KeyUse use = use_of_key(window, cx, text, is_new ? KeyTarget::new_card : KeyTarget::composer);
    return use == KeyUse::wait || use == KeyUse::drop;
}

// Each call adds another subscription, so it belongs where a window is set up; made twice, it
// would send the same words twice.
void connect_requests(MainWindow& window, Cx& cx) {
    window.subscriptions.push_back(cx.subscribe<ui::Submitted>(window.memory.of<ChatMemory>().request.words,
                                                               [](MainWindow& in, Cx& now, const auto& said) {
                                                                   answer_question_text(in.app, said.text);
                                                                   in.app.focus_composer = true;
                                                                   now.notify();
                                                               }));
}

Element request_card(MainWindow& window, Cx& cx, const PermissionRequest& request) {
    const ui::Theme& theme = cx.theme();
    // Must come first: it clears end_seen for a new request and may move the focus, and both are
    // read below.
    offer_keys(window, cx, request);
    ChatMemory& chat = window.memory.of<ChatMemory>();
    // Once seen, the end stays seen, even if the text is scrolled back. The |= still calls
    // shows_end each time, so the card goes on following the scrolling of the conversation.
    if (!request.is_question) chat.request.end_seen |= shows_end(chat);
    const ui::Focus focus = chat.request.focus;
    const bool chosen = cx.window() && cx.window()->focused() == focus;
    return ui::column()
        .id("request")
        .padding(16, 14)
        .radius(16)
        .fill(theme.surface_low)
        .border(1, chosen ? theme.accent.faded(0.45f) : theme.tint_soft)
        .focus(focus)
        .on_key(cx.listen(take_key))
        .child(request.is_question ? question(window, cx, request)
                                   : permission(cx, request, chat.request, chosen))
        .when(chat.request.offered && !chosen && window.app.composer.text.empty(), [&] {
            // Shown once the card has had its offer and the focus is elsewhere, and only while the
            // composer is empty.
            return ui::text(translate("Click here or press ↑ to answer with number keys"))
                .margin(ui::Edges{0, 10, 0, 0})
                .text_size(12.5f, 18)
                .colour(theme.text_muted);
        });
}

}  // namespace zelk::app
