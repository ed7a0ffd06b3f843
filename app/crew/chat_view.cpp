/*
 * Builds the chat page of the crew: the row of teammates with its controls, a bar while a relay
 * runs, the messages or a welcome, and the composer with what stands over it. The builders read
 * the state that crew_of(window) holds and keep none of their own. Clicks change that state,
 * mostly through functions shared with the other crew pages, and the page is then built again from
 * it. Some builders rely on crew_chat_view() or feed() having checked that a relay or an answer
 * exists.
 */
#include <algorithm>
#include <cmath>

#include "app/crew/crew_chat.h"
#include "app/crew/crew_files.h"
#include "app/crew/crew_page.h"
#include "app/crew/crew_words.h"
#include "app/crew/mentions.h"
#include "app/crew/relay_run.h"
#include "app/parts/open_menu.h"
#include "background/crew/words.h"
#include "base/text/interface_language.h"
#include "ui/widgets/motion.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using background::CrewMessage, background::CrewTeammate;
using ui::Element, ui::Theme;

// How many older messages each "Show more" adds.
constexpr size_t kMoreMessages = 60;
constexpr float kColumn = 720;
// Serves both as the button's id and as the value of open_menu while its card is open.
constexpr std::string_view kFirstMenu = "crew-first";

// At work means answering in the chat or having the relay's current step. A relay can be without a
// step, so that is checked before its index into mates is used.
bool is_active(const CrewMemory& crew, const CrewTeammate& teammate) {
    const auto& relay = crew.running;
    return (crew.answer && crew.answer->ask.teammate == teammate.id) ||
           (relay && relay->step && relay->mates[relay->step->mate].id == teammate.id);
}

// Replaces the whole text of the composer, so callers that want to keep what is there must pass it
// in again, as names_them() does.
void write_to_composer(MainWindow& window, Cx& cx, std::string text) {
    crew_of(window).input.cell().value.set_text(std::move(text));
    window.app.focus_composer = true;
    cx.notify();
}

// The listener owns its copy of the name, as it is called after this drawing is done. The
// composer's text is read at the click, so words typed since the page was built are kept.
auto names_them(Cx& cx, std::string name) {
    return cx.listen([name = std::move(name)](MainWindow& in, Cx& now) {
        write_to_composer(in, now, with_mention(crew_of(in).input->text(), name));
    });
}

// The usual six stand closer together there, so that all are seen beside the buttons.
bool is_narrow(CrewRoom room) { return room.width < 700; }

Element people(MainWindow& window, Cx& cx, CrewRoom room) {
    // Six teammates take 6 × 42 = 252 across when narrow, against 6 × 62 + 5 × 2 = 382 otherwise.
    // More than fit can be scrolled to, and the position is kept in crew.people between drawings.
    const bool narrow = is_narrow(room);
    const Theme& theme = cx.theme();
    const CrewMemory& crew = crew_of(window);
    Element all = ui::row().id("crew-people").fill_rest().gap(narrow ? 0 : 2).scroll_x(crew.people);
    for (size_t i = 0; i < crew.files.roster.size(); ++i) {
        const CrewTeammate& teammate = crew.files.roster[i];
        const bool active = is_active(crew, teammate);
        // A teammate at work is lit in either case; the focused one only while crew.editing is not
        // set.
        const bool lit = active || (!crew.editing && crew.focused == teammate.id);
        // A low room shrinks the figure to 38 as a narrow one does, but leaves the width of 62.
        all.add(ui::column()
                    .id("crew-person", i)
                    .width(narrow ? 42 : 62)
                    .rigid()
                    .align(ui::Align::center)
                    .cursor(ui::Cursor::hand)
                    .on_click(names_them(cx, teammate.name))
                    .child(teammate_figure(window, cx, teammate,
                                           active ? FigurePose::working : FigurePose::portrait,
                                           "crew-top-" + teammate.id, narrow || room.height < 560 ? 38 : 46))
                    .child(ui::text(teammate.name)
                               .max_width(narrow ? 42 : 60)
                               .text_size(narrow ? 10.5f : 11.5f, 16)
                               .weight(lit ? ui::Weight::semibold : ui::Weight::normal)
                               .colour(lit ? theme.text : theme.text_muted)
                               .ellipsis()));
    }
    return all;
}

// Needs a running relay that has a step: both are read without a check, for the dot's colour and
// the words.
Element relay_bar(const CrewMemory& crew, Cx& cx) {
    const Theme& theme = cx.theme();
    // The total is the leg under way plus those that ended: legs of 40,000 and 25,000 ms and 5,000
    // ms so far give 70,000.
    uint64_t ms = running_leg_ms(crew);
    for (const background::RelayLeg& leg : crew.running->legs) ms += leg.ms;
    // After a stop is requested the relay may take a while to end. The bar stays until then and
    // says "Stopping" in place of what the teammate is doing.
    return ui::row()
        .id("crew-bar")
        .rigid()
        .margin(ui::Edges{28, 4, 28, 4})
        .padding(ui::Edges{16, 7, 8, 7})
        .gap(10)
        .align(ui::Align::center)
        .radius(ui::kRound)
        .fill(theme.surface)
        .text_size(13, 19)
        .colour(theme.text)
        .child(ui::pulse(ui::row()
                             .size(8, 8)
                             .rigid()
                             .radius(ui::kRound)
                             .fill(role_colour(crew.running->mates[crew.running->step->mate].kind)),
                         "crew-bar-dot", 0.35f))
        .child(ui::text(crew.leg.stop.requested() ? translate("Stopping") : mate_doing_text(*crew.running))
                   .fill_rest()
                   .ellipsis())
        .child(ui::text(crew_duration(ms)).rigid().colour(theme.text_muted))
        .child(ui::text_button("crew-bar-open", translate("Open relay"), false, theme)
                   .on_click(cx.listen(show_relay_view)))
        .child(ui::text_button("crew-bar-stop", translate("Stop"), false, theme)
                   .on_click(cx.listen(stop_relay)));
}

// Messages from bots match on from_bot alone. The others must also agree on is_delegated(), so a
// delegated message and an ordinary one don't run together.
bool same_author(const CrewMessage& a, const CrewMessage& b) {
    return a.from_bot == b.from_bot && (a.from_bot || is_delegated(a) == is_delegated(b));
}

// The first message shown begins a run even if a hidden one before it has the same author. That
// test also comes before messages[i - 1], which doesn't exist for index 0.
bool begins_run(const std::vector<CrewMessage>& messages, size_t i, size_t first) {
    constexpr uint64_t kPause = 300'000;
    if (i == first || !same_author(messages[i - 1], messages[i])) return true;
    // More than five minutes apart begins a new run: 300,000 ms later still joins, 300,001
    // doesn't. The pause is added rather than the times subtracted, since unsigned numbers would
    // wrap if a message were stamped earlier than the one before it.
    return messages[i].ts_ms > messages[i - 1].ts_ms + kPause;
}

Element typing_dot(size_t i, ui::Colour colour) {
    // Each rises after the one before it, and rests for half of the time.
    constexpr float kRound = 6.2832f, kLater = 0.8f;
    return ui::row()
        .size(7, 7)
        .rigid()
        .radius(ui::kRound)
        .fill(colour)
        .opacity(0.55f)
        .animate({.name = "crew-dot-" + std::to_string(i),
                  .seconds = 1.21f,
                  .repeats = true,
                  .change = [i](ui::Look& look, float t) {
                      // One round of the sine for t from 0 to 1; max() cuts off its lower half,
                      // which is the rest. Each dot lags by 0.8 of 6.2832, about 0.15 of the 1.21
                      // seconds.
                      const float up = std::max(0.f, std::sin(kRound * t - kLater * static_cast<float>(i)));
                      // At the top a dot is 4 higher and fully opaque, 0.55 + 0.45; at rest it is
                      // back at the opacity it was built with.
                      look.shift_y = -4 * up;
                      look.opacity = 0.55f + 0.45f * up;
                  }});
}

Element typing_row(MainWindow& window, Cx& cx, const CrewTeammate& teammate) {
    const Theme& theme = cx.theme();
    const CrewMemory& crew = crew_of(window);
    // Reads crew.answer without a check, so it may be called only while an answer is under way.
    // With a tool step the row tells what the tool is doing; without one it says "Typing".
    const auto& step = crew.answer->step;
    Element dots = ui::row().gap(4).padding(4, 0).align(ui::Align::center);
    for (size_t i = 0; i < 3; ++i) dots.add(typing_dot(i, theme.text_muted));
    return ui::row()
        .id("crew-typing-row")
        .gap(10)
        .padding(ui::Edges{0, 14, 0, 0})
        .align(ui::Align::center)
        .text_size(13, 19)
        .child(teammate_figure(window, cx, teammate, FigurePose::working, "crew-typing", 40))
        .child(ui::text(teammate.name).rigid().weight(ui::Weight::semibold).colour(theme.text))
        .child(ui::text(step ? tool_step_text(step->name, step->target, crew.files.choices.project)
                             : translate("Typing"))
                   .colour(theme.text_muted)
                   .ellipsis())
        .child(std::move(dots).rigid());
}

Element failure_row(const CrewMemory& crew, Cx& cx) {
    const Theme& theme = cx.theme();
    // The teammate may have left the roster since the failure; the sentence then has an empty
    // name. The reason is clipped so that a long error can't fill the feed.
    const CrewTeammate* teammate = crew.teammate(crew.failure->ask.teammate);
    return ui::row()
        .id("crew-failure")
        .gap(12)
        .padding(ui::Edges{50, 12, 0, 0})
        .align(ui::Align::center)
        .child(ui::text(translate("{name} could not answer. {reason}",
                                  {{"name", teammate ? teammate->name : ""},
                                   {"reason", background::clip_chars(crew.failure->reason, 300)}}))
                   .fill_rest()
                   .text_size(13, 19)
                   .colour(theme.red))
        .child(ui::text_button("crew-ask-again", translate("Try again"), false, theme)
                   .on_click(cx.listen(try_answer_again)));
}

Element feed(MainWindow& window, Cx& cx, CrewRoom room) {
    CrewMemory& crew = crew_of(window);
    const auto& messages = crew.conversation.messages;
    // Index of the oldest message shown. With 100 messages and 60 to show it is 40; with 20 it is
    // 0, since min() keeps the unsigned subtraction from wrapping.
    const size_t first = messages.size() - std::min(messages.size(), crew.shown_messages);
    // The request is cleared as it is read, so that later drawings don't pull people back to the
    // end.
    if (std::exchange(crew.follows, false)) crew.feed.to_end();  // and it stays there until somebody scrolls
    Element list =
        ui::column().width(ui::percent(100)).max_width(kColumn).rigid().padding(ui::Edges{20, 8, 20, 40});
    if (first > 0)
        list.add(crew_link("crew-chat-older", translate("Show more"), cx.theme())
                     .align_self(ui::Align::center)
                     .on_click(cx.listen([](MainWindow& in, Cx& now) {
                         // The count may go past the number of messages; the subtraction above
                         // takes care of that at the next drawing.
                         crew_of(in).shown_messages += kMoreMessages;
                         now.notify();
                     })));
    // What a message row is given to lay itself out in: 720 - 102 = 618 at the widest, and 498 in
    // a room of 600.
    const float width = std::min(room.width, kColumn) - 102;
    for (size_t i = first; i < messages.size(); ++i)
        list.add(crew_message_row(window, cx, i, begins_run(messages, i, first), width));
    // The typing row is left out if the answering teammate is no longer in the roster.
    if (crew.answer)
        if (const CrewTeammate* teammate = crew.teammate(crew.answer->ask.teammate))
            list.add(typing_row(window, cx, *teammate));
    if (crew.failure) list.add(failure_row(crew, cx));
    return ui::column()
        .id("crew-feed")
        .fill_rest()
        .align(ui::Align::center)
        .scroll_y(crew.feed)
        .child(std::move(list));
}

Element welcome(MainWindow& window, Cx& cx, CrewRoom room) {
    constexpr size_t kMostFigures = 6;
    const Theme& theme = cx.theme();
    const CrewMemory& crew = crew_of(window);
    // Either too low or too narrow is enough to shrink both the figures and the title.
    const bool compact = room.height < 560 || room.width < 620;
    // A sixth of the width less the margins, kept within limits. A roomy 900 gives 140, cut to
    // 118; a compact 400 gives about 57. The compact minimum of 0 keeps a room under 60 from
    // giving a negative size.
    const float figure = std::clamp((room.width - 60) / 6, compact ? 0.f : 76.f, compact ? 64.f : 118.f);
    Element figures = ui::row();
    for (size_t i = 0; i < std::min(crew.files.roster.size(), kMostFigures); ++i)
        figures.add(teammate_figure(window, cx, crew.files.roster[i], FigurePose::portrait, {}, figure));
    Element hints = ui::row().wrap().gap(8).justify(ui::Justify::center).margin(ui::Edges{0, 14, 0, 0});
    // Kept as phrases and translated when drawn and again when clicked, so the words follow the
    // interface language.
    constexpr Phrase kHints[] = {"What changed lately?"_t, "What should I do next?"_t,
                                 "Where does this app start?"_t};
    for (size_t i = 0; i < std::size(kHints); ++i)
        hints.add(ui::text_button("crew-hint/" + std::to_string(i), translate(kHints[i]), false, theme)
                      .on_click(cx.listen([hint = kHints[i]](MainWindow& in, Cx& now) {
                          // A hint only fills the composer, replacing what was there; the person
                          // still has to send it.
                          write_to_composer(in, now, translate(hint));
                      })));
    return ui::column()
        .id("crew-welcome")
        .fill_rest()
        .centred()
        .padding(20, 0)
        .gap(6)
        .child(std::move(figures))
        .child(ui::text(translate("Say hello to your crew"))
                   .text_size(compact ? 24 : 32, compact ? 30 : 38)
                   .weight(ui::Weight::medium)
                   .colour(theme.text))
        .child(ui::text(
                   ui::Text{.text = translate("Ask anything, or type @ to call one teammate. Nothing in your "
                                              "project changes until you start a task."),
                            .align = ui::Align::center})
                   .max_width(440)
                   .text_size(14, 21)
                   .colour(theme.text_muted))
        .child(std::move(hints));
}

// Over the composer

std::optional<Element> mention_list(const CrewMemory& crew, Cx& cx) {
    const Theme& theme = cx.theme();
    const auto query = mention_query(crew.input->text());
    // No mention being typed and no name that fits end alike: no list at all. That check also
    // makes names.size() - 1 below valid.
    const auto names = query ? mention_candidates(*query, crew.files.roster) : std::vector<std::string>();
    if (names.empty()) return std::nullopt;
    Element list = ui::popover_surface(theme).id("crew-names");
    // The marked row can lie beyond a list that has shrunk while somebody types: row 4 of a list
    // of two names becomes row 1, the last.
    const size_t chosen = std::min(crew.mention, names.size() - 1);
    for (size_t i = 0; i < names.size(); ++i) {
        // A candidate may be a name that isn't a teammate's; its row then has no role beside it.
        const auto teammate = std::ranges::find(crew.files.roster, names[i], &CrewTeammate::name);
        list.add(
            ui::menu_row("crew-name/" + std::to_string(i), names[i], i == chosen, theme)
                .height(30)
                .on_click(names_them(cx, names[i]))
                .child(ui::text(teammate == crew.files.roster.end() ? "" : translate_if_known(teammate->role))
                           .text_size(12, 17)
                           .colour(theme.text_muted)
                           .ellipsis()));
    }
    return list;
}

std::optional<Element> reply_quote(MainWindow& window, Cx& cx) {
    const CrewMemory& crew = crew_of(window);
    // No reply chosen and a message that can't be found both give null, and then no quote is
    // shown.
    const CrewMessage* message = crew.message(crew.reply_to);
    if (!message) return std::nullopt;
    return ui::row()
        .align(ui::Align::center)
        .gap(8)
        .padding(8, 0)
        .child(quoted_message(window, cx, "crew-quote", *message).fill_rest())
        .child(ui::icon_button("crew-quote-close", "close", 12, cx.theme())
                   .id("crew-quote-close")
                   .on_click(cx.listen(forget_reply)));
}

// One line of the card: title and explanation, then its control. The control is taken by value and
// moved in, so callers hand theirs over.
Element setting(Phrase title, Phrase about, Element control, const Theme& theme) {
    return ui::row()
        .gap(14)
        .align(ui::Align::start)
        .child(ui::title_with_words(translate(title), translate(about), theme))
        .child(std::move(control));
}

Element first_card(const CrewMemory& crew, Cx& cx) {
    const Theme& theme = cx.theme();
    const auto& choices = crew.files.choices;
    // The click stores the opposite of the state that was drawn, which is captured here, rather
    // than flipping whatever is stored by then.
    Element first = ui::toggle_switch("crew-first-on", choices.talks_first, theme)
                        .on_click(cx.listen([on = !choices.talks_first](MainWindow& in, Cx& now) {
                            set_crew_switch(in, now, "talks_first", on);
                        }));
    // Depends on the switch above: while that is off, this one is drawn as off, faded and without
    // a click handler. The stored choice isn't touched, so it shows again when the first is turned
    // back on.
    Element own = ui::toggle_switch("crew-first-own", choices.talks_first && choices.own_words, theme);
    own = choices.talks_first
              ? std::move(own).on_click(cx.listen([on = !choices.own_words](MainWindow& in, Cx& now) {
                    set_crew_switch(in, now, "own_words", on);
                }))
              : std::move(own).opacity(0.4f);
    // Hangs from the button's lower right corner, 6 below it, and closes on a press outside.
    return ui::popover_surface(theme)
        .id("crew-first-card")
        .width(300)
        .padding(16)
        .gap(16)
        .radius(20)
        .on_press_outside(close_menu(cx))
        .child(setting(
            "Teammates can write first"_t,
            "About a relay that ended or edits left uncommitted. Three a day at most, and no model is "
            "used."_t,
            std::move(first), theme))
        .child(setting("In their own words"_t,
                       "The model writes those messages. Each one costs a small call."_t, std::move(own),
                       theme))
        .overlay({.of = ui::Overlay::bottom_right, .own = ui::Overlay::top_right, .shift = {0, 6}});
}

}  // namespace

Element writes_first_button(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    const CrewMemory& crew = crew_of(window);
    // The window has one open_menu, so opening this card closes another menu that is recorded
    // there.
    const bool open = window.open_menu == kFirstMenu;
    Element button = ui::row()
                         .id(std::string(kFirstMenu))
                         .height(30)
                         .rigid()
                         .padding(10, 0)
                         .gap(5)
                         .align(ui::Align::center)
                         .radius(ui::kRound)
                         .fill(open ? theme.tint_soft : ui::Colour{})
                         .hover({.fill = theme.tint_soft})
                         .colour(theme.text_soft)
                         .text_size(12.5f, 18)
                         .weight(ui::Weight::medium)
                         .cursor(ui::Cursor::hand)
                         .on_click(cx.listen([open](MainWindow& in, Cx& now) {
                             // Toggles from the state at drawing time; an empty name means that no
                             // menu is open.
                             in.open_menu = open ? "" : kFirstMenu;
                             now.notify();
                         }))
                         .child(ui::text(translate(crew.files.choices.talks_first ? "Writes first: on"_t
                                                                                  : "Writes first: off"_t)))
                         .child(ui::icon("chevron-down", 11));
    // The card has to be a child of the button, because its overlay is placed against its parent.
    if (open) button.add(first_card(crew, cx));
    return button;
}

Element crew_chat_view(MainWindow& window, Cx& cx, CrewRoom room) {
    const CrewMemory& crew = crew_of(window);
    tick_while_running(window, cx);
    Element page = ui::column().fill_rest();
    page.add(ui::row()
                 .rigid()
                 .gap(is_narrow(room) ? 2 : 8)
                 .padding(is_narrow(room) ? ui::Edges{14, 2, 8, 6} : ui::Edges{24, 2, 24, 6})
                 .align(ui::Align::center)
                 .child(people(window, cx, room))
                 .child(project_chooser(window, cx))
                 .child(writes_first_button(window, cx)));
    // Both tests are needed: relay_bar() reads the relay and its step without checking.
    if (crew.running && crew.running->step) page.add(relay_bar(crew, cx));
    // An answer under way counts as talk, so the feed with its typing row shows even before there
    // are messages.
    const bool talks = !crew.conversation.messages.empty() || crew.answer;
    page.add(talks ? feed(window, cx, room) : welcome(window, cx, room));
    // The list of names goes before the quoted message; either, both or neither may be there.
    std::vector<Element> above;
    if (auto names = mention_list(crew, cx)) above.push_back(*std::move(names));
    if (auto quote = reply_quote(window, cx)) above.push_back(*std::move(quote));
    page.add(crew_composer(window, cx, std::move(above), crew.answer || !crew.written.empty()));
    return page;
}

}  // namespace zelk::app
