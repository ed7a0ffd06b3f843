/*
 * Draws the composer: notes on the plan, dictation and queued prompts, then a card with chips,
 * text input and buttons, or the voice composer while dictating. The text lives in two places, the
 * input and the app's state, and settle_text makes them agree before a frame is built, a key is
 * handled or a prompt is submitted. connect_composer subscribes to the input's events;
 * composer_view builds the elements from the state. Handlers change the state and call notify to
 * have it drawn again. What must outlast a frame, such as whether the plan is open, is kept in
 * ComposerMemory.
 */
#include "app/chat/composer_view.h"

#include <algorithm>

#include "app/chat/chat_memory.h"
#include "app/chat/checkpoint_card.h"
#include "app/chat/context_gauge.h"
#include "app/chat/dictation.h"
#include "app/chat/option_menus.h"
#include "app/chat/popups.h"
#include "app/chat/request_card.h"
#include "app/chat/tool_words.h"
#include "app/media/media_viewer.h"
#include "app/media/posters.h"
#include "app/parts/main_window.h"
#include "app/parts/pictures.h"
#include "app/parts/settings_memory.h"
#include "app/state/composer.h"
#include "app/state/links.h"
#include "app/state/page.h"
#include "app/state/prompt_content.h"
#include "app/state/submit.h"
#include "app/state/turn.h"
#include "base/text/characters.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/tag_letters.h"
#include "ui/application.h"
#include "ui/widgets/motion.h"
#include "ui/widgets/widgets.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

// Counts attached files only; chips for commands and skills are all shown.
constexpr size_t kMostChips = 4;

// A line of what may be a long text.
Element shown_line(std::string_view text) {
    // Cut to 400 characters first, so that the rest of a very long prompt needn't be tidied and
    // laid out for a single line.
    return ui::text(collapse_white_space(first_characters(text, 400))).ellipsis().fill_rest();
}

// The redraw is asked for here, so act only has to change the state.
Element small_close(std::string id, Cx& cx, std::function<void(MainWindow&)> act) {
    const Theme& theme = cx.theme();
    return ui::row()
        .id(std::move(id))
        .size(16, 16)
        .rigid()
        .centred()
        .radius(5)
        .cursor(ui::Cursor::hand)
        .hover({.fill = theme.tint_soft, .text = theme.text})
        .colour(theme.text_muted)
        .on_click(cx.listen([act = std::move(act)](MainWindow& window, Cx& now) {
            act(window);
            now.notify();
        }))
        .child(ui::icon("close", 9));
}

// The common base of the chips; callers set fill, colour or padding again over these values.
Element chip(const Theme& theme) {
    return ui::row()
        .height(26)
        .padding(ui::Edges{9, 0, 5, 0})
        .gap(6)
        .align(ui::Align::center)
        .radius(9)
        .fill(theme.tint_faint)
        .text_size(12)
        .colour(theme.text_soft);
}

// Shows an attached picture or video as a square that opens it. While no image can be had, the
// square is only filled, but it can still be clicked and removed.
Element thumbnail(MainWindow& window, Cx& cx, const std::string& path, size_t i) {
    const Theme& theme = cx.theme();
    const std::string group = "att-g-" + std::to_string(i);
    Element square = ui::row()
                         .id("att-img", i)
                         .group(group)
                         .size(44, 44)
                         .rigid()
                         .radius(10)
                         .clip()
                         .fill(theme.tint_faint)
                         .cursor(ui::Cursor::hand)
                         .on_click(cx.listen([path](MainWindow& in, Cx& now) {
                             if (!open_in_viewer(in, now, path)) open_link(in.app, path);
                         }));
    const bool is_film = media_kind(path) == MediaKind::video;
    // A video is shown by its poster, other media by the file itself. Either lookup may come back
    // empty; a video gets its play sign all the same.
    if (const auto file = is_film ? poster_for(window, cx, path) : std::optional(path))
        if (ui::Image image = picture_of(window, cx, *file, 132))
            square.add(ui::picture(std::move(image), ui::Fit::cover).size(44, 44).radius(10));
    if (is_film) square.add(ui::row().absolute(0, 0, 0, 0).centred().child(ui::icon("play", 16, ui::kWhite)));
    Element close = small_close("rm-att/" + std::to_string(i), cx,
                                [path](MainWindow& in) { remove_attachment(in.app, path); })
                        .fill(theme.surface_high)
                        .absolute({}, 2, 2);
    // Hidden until the pointer is over the square. The group name holds the index, so hovering
    // over one thumbnail doesn't bring up the buttons of its neighbours.
    close.look.visible = false;
    return std::move(square).child(std::move(close).group_hover(group, {.visible = true}));
}

// What goes with the text: commands and files.
Element chips(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    const Composer& composer = window.app.composer;
    Element all = ui::row().gap(6).wrap().align(ui::Align::center);
    for (size_t i = 0; i < composer.chips.size(); ++i) {
        // The close handler keeps a copy of the tag, not its index, so a click still means this
        // chip if the list has changed since the frame was drawn.
        const std::string& tag = composer.chips[i];
        const bool is_skill = tag.starts_with('$');
        all.add(chip(theme)
                    .fill(is_skill ? theme.accent.faded(0.14f) : theme.tint_faint)
                    .colour(is_skill ? theme.accent : theme.text_soft)
                    .id("ctag", i)
                    .child(ui::text(tag).mono().text_size(11.5f).weight(ui::Weight::medium))
                    .child(small_close("rm-ctag/" + std::to_string(i), cx,
                                       [tag](MainWindow& in) { remove_chip(in.app, tag); })));
    }
    const auto& paths = composer.attached_paths;
    // With six files attached, four are shown and a last chip reads "+2".
    for (size_t i = 0; i < std::min(paths.size(), kMostChips); ++i) {
        const std::string& path = paths[i];
        if (media_kind(path) != MediaKind::other) {
            all.add(thumbnail(window, cx, path, i));
            continue;
        }
        all.add(chip(theme)
                    .id("att", i)
                    .max_width(220)
                    .child(ui::icon("paperclip", 12, theme.text_muted))
                    .child(ui::text(name_in_message(path_tail_for_display(path))).ellipsis())
                    .child(small_close("rm-att/" + std::to_string(i), cx,
                                       [path](MainWindow& in) { remove_attachment(in.app, path); })));
    }
    if (paths.size() > kMostChips)
        all.add(chip(theme).padding(9, 0).child(ui::text("+" + std::to_string(paths.size() - kMostChips))));
    return all;
}

// How far the agent is with its list, while it works.
Element plan_progress(MainWindow& window, Cx& cx, const ThreadState& thread) {
    const Theme& theme = cx.theme();
    const auto& plan = thread.plan;
    // At least one entry must be unfinished, which composer_view checks before it calls. Otherwise
    // both searches would give the end of the plan, and now->content below would read past it.
    auto now = std::ranges::find(plan, "in_progress", &PlanEntry::status);
    if (now == plan.end())
        now = std::ranges::find_if(plan, [](const PlanEntry& entry) { return entry.status != "completed"; });
    // The entry in work is counted too: two completed of five give "3 of 5". As one entry is
    // unfinished, the number can't pass the total.
    auto done = std::ranges::count(plan, "completed", &PlanEntry::status) + 1;
    std::string count = translate("{done} of {total}",
                                  {{"done", std::to_string(done)}, {"total", std::to_string(plan.size())}});
    Element all = ui::column().gap(4).padding(4, 0);
    all.add(
        ui::row()
            .id("prog-bar")
            .gap(8)
            .align(ui::Align::center)
            .text_size(12.5f, 20)
            .colour(theme.text_muted)
            .cursor(ui::Cursor::hand)
            .on_click(cx.listen([](MainWindow& in, Cx& cx_now) {
                // Kept with the window, not the task, so the choice holds from frame to frame and
                // for the plan of another task.
                in.memory.of<ComposerMemory>().plan_open = !in.memory.of<ComposerMemory>().plan_open;
                cx_now.notify();
            }))
            .child(ui::pulse(ui::icon("loading", 13, theme.accent), "prog-spin", 0.35f, 0.9f))
            .child(ui::text(std::move(count)).rigid())
            .child(shown_line(now->content).colour(theme.text_soft))
            .child(ui::icon(window.memory.of<ComposerMemory>().plan_open ? "chevron-down" : "chevron-right",
                            11, theme.text_faint)));
    if (window.memory.of<ComposerMemory>().plan_open)
        for (const PlanEntry& entry : plan) {
            const bool over = entry.status == "completed", current = entry.status == "in_progress";
            ui::Text words{.text = entry.content};
            if (over) words.runs.push_back({.begin = 0, .end = words.text.size(), .strike = true});
            all.add(ui::row()
                        .gap(8)
                        .align(ui::Align::center)
                        .text_size(12.5f, 20)
                        .colour(current ? theme.text
                                : over  ? theme.text_faint
                                        : theme.text_muted)
                        .child(ui::icon(current ? "chevron-right"
                                        : over  ? "check"
                                                : "circle",
                                        12))
                        .child(ui::text(std::move(words)).ellipsis()));
        }
    return all;
}

// Needs at least one queued prompt, since size() - 1 would wrap round on an empty queue. The first
// is shown; with three waiting, "+2" follows it.
Element queued(Cx& cx, const ThreadState& thread) {
    const Theme& theme = cx.theme();
    const size_t more = thread.queued_prompts.size() - 1;
    return composer_note("queued", theme)
        .child(ui::icon("clock", 13, theme.text_faint))
        .child(shown_line(thread.queued_prompts.front().text))
        .when(more > 0, [&] { return ui::text("+" + std::to_string(more)).colour(theme.text_faint); })
        .child(ui::icon_button("clear-queue", "close", 12, theme)
                   .on_click(cx.listen([](MainWindow& in, Cx& now) {
                       remove_queued_prompt(in.app);
                       now.notify();
                   })));
}

// The files are chosen after this function has returned, so the callback holds the view weakly and
// reaches the window through update. The keyboard goes to the input even if the list of paths is
// empty.
void attach_by_dialog(const App& app, Cx& cx) {
    ui::Application::current().ask_for_files(
        {.several = true, .title = translate("Attach"), .folder = current_folder(app)},
        [self = cx.weak()](std::vector<std::string> paths) {
            self.update([&](MainWindow& in, Cx& now) {
                for (std::string& path : paths) attach_file(in.app, std::move(path));
                in.app.focus_composer = true;
                now.notify();
            });
        });
}

// Has three looks: an arrow that sends when there is text or a file, also while a turn runs; a
// square that stops a running turn when there is nothing to send; and otherwise a pale arrow
// without hover.
Element send_or_stop(const MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    const ThreadState* thread = current_thread(window.app);
    const Composer& composer = window.app.composer;
    const bool has_something = !composer.text.empty() || !composer.attached_paths.empty();
    const bool running = thread && thread->running, stops = running && !has_something,
               live = has_something || running;
    Element button =
        ui::row()
            .id("send")
            .size(30, 30)
            .rigid()
            .centred()
            .radius(ui::kRound)
            .fill(live ? theme.accent_strong : theme.tint_soft)
            .once()  // the next click would stop what was sent
            .on_click(cx.listen([](MainWindow& in, Cx& now) {
                // The state is read again at the click, since the turn may have ended after the
                // button was drawn. The text is trimmed for the test, so white space alone isn't
                // sent.
                const ThreadState* shown = current_thread(std::as_const(in.app));
                if (!trim(in.app.composer.text).empty() || !in.app.composer.attached_paths.empty())
                    submit_composer_message(in.app, in.app.composer.text);
                else if (shown && shown->running)
                    stop_current_task(in.app);
                now.notify();
            }));
    if (live) button = std::move(button).cursor(ui::Cursor::hand).hover({.opacity = 0.88f});
    if (stops) return std::move(button).child(ui::row().size(11, 11).radius(3).fill(theme.on_accent));
    return std::move(button).child(ui::icon("arrow-up", 16, live ? theme.on_accent : theme.text_faint));
}

// In place of the models where there are none to choose from.
Element connect_provider(Cx& cx) {
    const Theme& theme = cx.theme();
    return ui::row()
        .id("connect-provider-pill")
        .height(28)
        .padding(10, 0)
        .gap(6)
        .rigid()
        .align(ui::Align::center)
        .radius(ui::kRound)
        .fill(theme.tint_faint)
        .hover({.fill = theme.tint_soft})
        .cursor(ui::Cursor::hand)
        .text_size(12.5f)
        .on_click(cx.listen([](MainWindow& in, Cx& now) {
            show_page(in.app, {Page::Kind::settings, std::string(kProvidersPage)});
            now.notify();
        }))
        .child(ui::icon("plug", 13))
        .child(ui::text(translate("Connect a provider")));
}

// A short text stands between the buttons, on one line with them.
bool is_compact(const MainWindow& window) {
    const Composer& composer = window.app.composer;
    if (!composer.chips.empty() || !composer.attached_paths.empty() || composer.text.contains('\n'))
        return false;
    // A window without a store is treated as if the flag were on.
    if (window.store && !window.store->flag("compact_composer")) return false;
    size_t width = 0;  // a letter beyond ASCII counts as two
    // Goes by UTF-8 bytes: an ASCII byte adds 1, the first byte of a longer character 2 and the
    // bytes after it 0. So 32 ASCII letters or 16 Chinese characters still fit, and one more of
    // either gives the tall form.
    for (char c : composer.text) width += (c & 0x80) == 0 ? 1 : (c & 0xc0) == 0xc0 ? 2 : 0;
    return width <= 32;
}

// In the compact form the input sits in this line and the mode chip is left out. Otherwise the
// caller draws the input above, and an empty stretch here pushes the later buttons to the far end.
Element controls(MainWindow& window, Cx& cx, bool compact) {
    const Theme& theme = cx.theme();
    Element line = ui::row().align(ui::Align::center).gap(4);
    line.add(ui::icon_button("attach", "plus", 17, theme)
                 .tooltip(translate("Attach files"))
                 .on_click(cx.listen([](MainWindow& in, Cx& now) { attach_by_dialog(in.app, now); })));
    if (compact) {
        line.add(ui::row().fill_rest().padding(6, 0).child(
            ui::text_input(window.memory.of<ComposerMemory>().input, cx)));
    } else {
        if (auto mode = option_chip(window, cx, "mode")) line.add(std::move(*mode));
        line.add(ui::row().fill_rest());
    }
    // Without a model picker, the provider button appears only if a provider is missing or the
    // settings aren't ready; else the place stays empty.
    if (auto model = model_picker(window, cx))
        line.add(std::move(*model));
    else if (window.app.provider_missing || !window.memory.of<SettingsMemory>().ready)
        line.add(connect_provider(cx));
    if (auto gauge = context_gauge(window, cx)) line.add(*std::move(gauge));
    line.add(ui::icon_button("dictate", "mic", 17, theme)
                 .radius(ui::kRound)
                 .tooltip(translate("Dictate"))
                 .on_click(cx.listen([](MainWindow& in, Cx& now) {
                     in.app.focus_composer = true;
                     toggle_dictation(in, now, interface_language());
                 })));
    line.add(send_or_stop(window, cx).margin(ui::Edges{4, 0, 0, 0}));
    return line;
}

// The input and the state agree before a key counts. Events and frames come later than the next key may: it
// would go on with a text that was sent, or with another task's.
void settle_text(MainWindow& window) {
    const Composer& composer = window.app.composer;
    ComposerMemory& memory = window.memory.of<ComposerMemory>();
    const auto& input = memory.input;
    // A replaced value other than the one last taken over means that the state has put in a text
    // of its own; that text wins over what the input holds. Otherwise the input is the newer side
    // and the state is told its text. The exchange notes the value in the same step, so one
    // replacement is taken over once and can't wipe out later typing.
    if (std::exchange(memory.taken_over, composer.replaced) != composer.replaced)
        input.cell().value.set_text(composer.text);
    else if (input->text() != composer.text)
        composer_edited(window.app, std::string(input->text()));
}

// Settles twice: first so that the last typed letters are sent too, then so that the input takes
// over what the submit left in the state before another key reaches it.
void submit(MainWindow& window, Cx& cx) {
    settle_text(window);
    clear_dictation_notice(window);
    submit_composer_message(window.app, window.app.composer.text);
    settle_text(window);
    cx.notify();
}

// Keys go to the list over the input first; what it has no use for goes on to the input.
Element with_popup_keys(Element card, Cx& cx) {
    // The five actions share one handler, told apart by the key's name. A return before pass_on
    // means that the key has been used.
    for (auto [action, key] : {std::pair{"picker::PickUp", "up"},
                               {"picker::PickDown", "down"},
                               {"picker::PickEnter", "enter"},
                               {"picker::PickLeft", "left"},
                               {"picker::PickRight", "right"}})
        card = std::move(card).on_action(action, cx.listen([key = std::string(key)](MainWindow& in, Cx& now,
                                                                                    ui::ActionEvent& event) {
            settle_text(in);
            if (popup_key(in, now, key)) return;
            // Up from an empty line leads to the question that stands above it.
            const ThreadState* thread = current_thread(std::as_const(in.app));
            const auto on = now.window();
            if (key == "up" && on && in.app.composer.text.empty() && thread && thread->pending_permission())
                return on->focus(in.memory.of<ChatMemory>().request.focus);
            // Submits only with the keyboard in the input itself, so that enter on another focused
            // element is passed on.
            if (key == "enter" && on && on->focused() == in.memory.of<ComposerMemory>().input->focus)
                return submit(in, now);
            event.pass_on();
        }));
    // Works ahead of the action handlers above. is_key_of_card is asked about any key; after that
    // only tab and escape count. Tab goes to the undo button if the popup had no use for it and no
    // modifier is held, so shift+tab doesn't. A key that nothing took isn't stopped and keeps its
    // usual effect.
    return std::move(card).on_key_first(cx.listen([](MainWindow& in, Cx& now, ui::KeyEvent& event) {
        settle_text(in);
        if (is_key_of_card(in, now, event)) return event.stop();
        if (event.key != "tab" && event.key != "escape") return;
        const bool plain = event.with == ui::Modifiers();
        if (popup_key(in, now, event.key) || (event.key == "tab" && plain && go_to_undo(in, now)))
            event.stop();
    }));
}

}  // namespace

// The shared look of a note line; it has no children yet, so the caller adds the icon, text and
// button.
Element composer_note(std::string id, const Theme& theme) {
    return ui::row()
        .id(std::move(id))
        .gap(8)
        .padding(ui::Edges{12, 4, 6, 4})
        .radius(12)
        .fill(theme.surface_low)
        .align(ui::Align::center)
        .text_size(12.5f, 20)
        .colour(theme.text_muted);
}

// To be called once for a window: a second call would add the subscriptions again and each change
// would be handled twice. They are stored in window.subscriptions so that they outlive this
// function.
void connect_composer(MainWindow& window, Cx& cx) {
    connect_requests(window, cx);
    const auto& input = window.memory.of<ComposerMemory>().input;
    window.subscriptions.push_back(
        cx.subscribe<ui::TextChanged>(input, [](MainWindow& in, Cx& now, const ui::TextChanged&) {
            composer_edited(in.app, std::string(in.memory.of<ComposerMemory>().input->text()));
            in.memory.of<ComposerMemory>().typing = true;
            // Each change puts a new wait in place of the last, so typing turns false when 700 ms
            // pass without a change. A redraw is then asked for only if a permission question is
            // pending.
            in.memory.of<ComposerMemory>().pause =
                now.after(std::chrono::milliseconds(700), [](MainWindow& then, Cx& later) {
                    then.memory.of<ComposerMemory>().typing = false;
                    if (const ThreadState* thread = current_thread(std::as_const(then.app));
                        thread && thread->pending_permission())
                        later.notify();
                });
            now.notify();
        }));
    // A pasted image arrives as a path and is attached like a file from the dialog.
    window.subscriptions.push_back(
        cx.subscribe<ui::ImagePasted>(input, [](MainWindow& in, Cx& now, const ui::ImagePasted& image) {
            attach_file(in.app, image.path);
            now.notify();
        }));
}

Element composer_view(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    ComposerMemory& memory = window.memory.of<ComposerMemory>();
    const ThreadState* thread = current_thread(std::as_const(window.app));
    // Has to come before the text is looked at: the compact form and the send button are chosen by
    // it.
    settle_text(window);
    // The request is cleared as it is read, so it moves the keyboard once. Left set, it would pull
    // the focus back to the input in every frame.
    if (std::exchange(window.app.focus_composer, false))
        if (auto in = cx.window()) in->focus(memory.input->focus);

    Element all = ui::column().width(ui::percent(100)).max_width(760).gap(8);
    // Gives plan_progress the unfinished entry it relies on; an empty or fully completed plan
    // isn't shown.
    if (thread && thread->running &&
        std::ranges::any_of(thread->plan, [](const PlanEntry& entry) { return entry.status != "completed"; }))
        all.add(plan_progress(window, cx, *thread));
    if (auto notice = dictation_notice(window, cx)) all.add(*std::move(notice));
    if (thread && !thread->queued_prompts.empty()) all.add(queued(cx, *thread));
    // The voice composer takes the place of the card, while the notes above it stay.
    if (dictates(window)) return std::move(all).child(voice_composer(window, cx));

    // Worked out once for the padding, the input and the controls. If two of them went by
    // different answers, the input could be drawn twice or not at all.
    const bool compact = is_compact(window);
    Element card = ui::column()
                       .id("composer")
                       .key_context("Picker")
                       .padding(ui::Edges{15, compact ? 8.f : 12.f, 10, 8})
                       .gap(10)
                       .radius(24)
                       .fill(theme.surface)
                       .border(1, theme.tint_faint)
                       .on_press(cx.listen([](MainWindow& in, Cx& now, ui::PointerEvent& event) {
                           // A left press on the card's own space also gives the keyboard to the
                           // input, so the padding acts as part of it.
                           if (event.button != ui::PointerEvent::left) return;
                           if (auto on = now.window()) on->focus(in.memory.of<ComposerMemory>().input->focus);
                       }));
    card = with_popup_keys(std::move(card), cx);
    if (!window.app.composer.chips.empty() || !window.app.composer.attached_paths.empty())
        card.add(chips(window, cx));
    if (!compact) card.add(ui::text_input(memory.input, cx));
    card.add(controls(window, cx, compact).margin(ui::Edges{-7, 0, 0, 0}));
    if (auto popup = composer_popup(window, cx)) card.add(std::move(*popup));
    return std::move(all).child(std::move(card));
}

}  // namespace zelk::app
