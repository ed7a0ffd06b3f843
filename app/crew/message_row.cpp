/*
 * Builds the row for one chat message out of the crew's memory. crew_message_row() places the
 * tools beside the column that message_column() stacks from name, quote, bubble, files, relay
 * link, task offer and reactions, leaving out what the message doesn't have. Clicks go through
 * listeners that change the crew's memory or hand over to the chat and relay functions. Those
 * listeners hold copies of ids and texts, not references into the message list, which may have
 * changed by the time of the click. Element ids are made from the message's index, which keeps
 * them apart between rows.
 */
#include <algorithm>

#include "app/chat/rows.h"
#include "app/crew/crew_chat.h"
#include "app/crew/crew_page.h"
#include "app/crew/crew_words.h"
#include "app/crew/relay_run.h"
#include "app/state/projects.h"
#include "background/crew/words.h"
#include "base/files/path.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/letters.h"
#include "ui/widgets/widgets.h"

// One message of the crew's chat, and what can be done with it.
namespace zelk::app {
namespace {

using background::CrewMessage, background::CrewReaction, background::CrewTeammate, background::kPerson,
    background::ReactionKind;
using ui::Element, ui::Theme;

// Indexed by the value of ReactionKind, so the order here must follow that enum. A new kind needs
// its glyph at the same place.
constexpr std::string_view kGlyphs[] = {"👍", "❤️", "😂", "🙏", "❓"};

// Having no bot as its sender isn't enough: a delegated message is laid out on the crew's side as
// well.
bool is_mine(const CrewMessage& message) { return !message.from_bot && !is_delegated(message); }

// For example "say" and 3 give "say/3". The row's hover group and its action bar must build the
// same name to find each other.
std::string numbered(std::string_view name, size_t index) {
    return std::string(name) + "/" + std::to_string(index);
}

// Shared by the chips under a message and by the picker, so a click on either toggles the person's
// own reaction of that kind.
auto react_with(Cx& cx, const std::string& message, ReactionKind kind) {
    return cx.listen(
        [message, kind](MainWindow& in, Cx& now) { toggle_my_reaction(in, now, message, kind); });
}

// Makes one chip for each kind of reaction, in the order in which the kinds first occur. Two
// hearts from Ann and the person and one thumb from Bo become a chip "Ann, You" and a chip "Bo".
Element reactions(const CrewMemory& crew, Cx& cx, size_t index) {
    const Theme& theme = cx.theme();
    const CrewMessage& message = crew.conversation.messages[index];
    struct Group {
        ReactionKind kind;
        std::string names;
        bool mine = false;
    };
    std::vector<Group> groups;
    for (const CrewReaction& reaction : message.reactions) {
        auto group = std::ranges::find(groups, reaction.kind, &Group::kind);
        // Inserting may move the vector's contents, so the iterator is taken anew from insert().
        if (group == groups.end()) group = groups.insert(groups.end(), Group{reaction.kind, {}});
        const CrewTeammate* teammate = crew.teammate(reaction.by);
        const bool mine = reaction.by == kPerson;
        if (!group->names.empty()) group->names += ", ";
        group->names += mine ? translate("You") : teammate ? teammate->name : "";
        // One reaction of the person's own is enough to give the whole chip the stronger fill.
        group->mine |= mine;
    }
    Element line = ui::row().gap(4).wrap();
    for (const Group& group : groups)
        line.add(ui::row()
                     .id("felt-" + std::to_string(index) + "-" + std::string(reaction_word(group.kind)))
                     .height(24)
                     .padding(9, 0)
                     .gap(5)
                     .align(ui::Align::center)
                     .radius(ui::kRound)
                     .fill(group.mine ? theme.tint_strong : theme.tint_faint)
                     .hover({.fill = theme.tint_strong})
                     .cursor(ui::Cursor::hand)
                     .on_click(react_with(cx, message.id, group.kind))
                     .child(ui::text(std::string(kGlyphs[static_cast<size_t>(group.kind)])).text_size(13, 18))
                     .child(ui::text(group.names)
                                .text_size(12, 17)
                                .weight(ui::Weight::medium)
                                .colour(theme.text_soft)));
    return line;
}

// Takes the place of the action bar while `reacting_to` holds this message's id. A press elsewhere
// clears that id, and the next drawing shows the bar again.
Element reaction_picker(const CrewMessage& message, Cx& cx, size_t index) {
    const Theme& theme = cx.theme();
    Element strip = ui::row()
                        .id(numbered("crew-reactions", index))
                        .rigid()
                        .padding(3)
                        .radius(ui::kRound)
                        .fill(theme.surface_high)
                        .border(1, theme.tint_soft)
                        .on_press_outside(cx.listen([](MainWindow& in, Cx& now) {
                            crew_of(in).reacting_to.clear();
                            now.notify();
                        }));
    // The position in kGlyphs is turned straight into a ReactionKind, which holds only as long as
    // both have the same order.
    for (size_t i = 0; i < std::size(kGlyphs); ++i)
        strip.add(ui::row()
                      .id("feel-" + std::to_string(index) + "-" + std::string(reaction_word(ReactionKind(i))))
                      .size(30, 30)
                      .centred()
                      .radius(ui::kRound)
                      .hover({.fill = theme.tint_soft})
                      .cursor(ui::Cursor::hand)
                      .on_click(react_with(cx, message.id, ReactionKind(i)))
                      .child(ui::text(std::string(kGlyphs[i])).text_size(16, 22)));
    return strip;
}

// Gives the look alone; the caller adds what a click does. The id joins the action's name and the
// message's index, so the same action can stand in many rows.
Element action(std::string_view id, size_t index, Phrase label, const Theme& theme) {
    return ui::row()
        .id(numbered(id, index))
        .height(24)
        .rigid()
        .padding(7, 0)
        .align(ui::Align::center)
        .radius(ui::kRound)
        .text_size(12, 17)
        .weight(ui::Weight::medium)
        .colour(theme.text_muted)
        .hover({.fill = theme.tint_soft, .text = theme.text})
        .cursor(ui::Cursor::hand)
        .child(ui::text(translate(label)));
}

// The bar is built with the row but stays hidden until the pointer is over the row's group. It
// takes its space all the while, next to the message in the row's layout.
Element action_bar(const CrewMessage& message, Cx& cx, size_t index) {
    const Theme& theme = cx.theme();
    Element bar = ui::row().rigid();
    bar.add(action("crew-react", index, "React"_t, theme)
                .on_click(cx.listen([id = message.id](MainWindow& in, Cx& now) {
                    // Only the id is kept, and crew_message_row() compares it with each message,
                    // so at most one message's picker is asked for at a time.
                    crew_of(in).reacting_to = id;
                    now.notify();
                })));
    bar.add(action("crew-reply", index, "Reply"_t, theme)
                .on_click(cx.listen(
                    [id = message.id](MainWindow& in, Cx& now) { reply_to_message(in, now, id); })));
    // Offered for the person's own words only. A message with `about` set already belongs to
    // something, such as the relay that start_relay() recorded it for, and a blank one would give
    // no goal.
    if (is_mine(message) && !message.about && !trim_white_space(message.text).empty())
        bar.add(action("crew-start", index, "Start as a task"_t, theme)
                    .on_click(cx.listen([id = message.id, text = message.text](MainWindow& in, Cx& now) {
                        start_relay_from_message(in, now, text, id);
                    })));
    bar.look.visible = false;
    // The group's name must equal the one that crew_message_row() gives the row, or the bar would
    // never show.
    return std::move(bar).group_hover(numbered("say", index), {.visible = true});
}

// The person's own text is shown just as typed, while the others' text goes through Markdown with
// the chosen project folder. An asterisk that the person typed therefore stays an asterisk.
Element body(MainWindow& window, Cx& cx, size_t index) {
    const Theme& theme = cx.theme();
    const CrewMemory& crew = crew_of(window);
    const CrewMessage& message = crew.conversation.messages[index];
    const std::string_view text = shown_text(message);
    const bool mine = is_mine(message);
    Element bubble = ui::column()
                         .padding(14, 9)
                         .radius(18)
                         .fill(mine ? theme.tint_soft : theme.surface)
                         .text_size(14, 21)
                         .colour(theme.text)
                         .child(mine ? ui::text(std::string(text))
                                     : markdown_text(window, cx, text, numbered("crew-say", index),
                                                     crew.files.choices.project));
    // The message that was jumped to gets a frame, for as long as `jumped_to` names it.
    return crew.jumped_to == message.id ? std::move(bubble).border(2, theme.accent) : std::move(bubble);
}

Element files(const CrewMessage& message, const Theme& theme) {
    Element all = ui::row().gap(5).wrap();
    for (const std::string& path : message.files) {
        const std::string_view name = file_name(path);
        // A path whose last part is empty or ".." would give a chip that says nothing, so the
        // whole path is shown then.
        all.add(ui::text(std::string(name.empty() || name == ".." ? std::string_view(path) : name))
                    .max_width(200)
                    .padding(10, 3)
                    .radius(ui::kRound)
                    .fill(theme.tint_faint)
                    .text_size(12, 17)
                    .colour(theme.text_soft)
                    .ellipsis());
    }
    return all;
}

// The relay that runs in this window comes before the list, whose label may be from an earlier
// state. For a relay that is in neither place no state is shown, but the link to open it stays.
Element relay_link(const CrewMemory& crew, Cx& cx, size_t index, const std::string& relay) {
    const Theme& theme = cx.theme();
    const auto known = std::ranges::find(crew.relays, relay, &background::RelaySummary::id);
    std::string state;
    if (crew.running && crew.running->id == relay)
        state = translate("Running");
    else if (known != crew.relays.end())
        state = known->label;
    Element line = ui::row().gap(4).align(ui::Align::center);
    if (!state.empty())
        line.add(ui::text(translate("Task: {state}", {{"state", state}}))
                     .padding(10, 3)
                     .radius(ui::kRound)
                     .fill(theme.tint_faint)
                     .text_size(12, 17)
                     .colour(theme.text_soft));
    line.add(action("crew-open-relay", index, "Open relay"_t, theme)
                 .on_click(cx.listen([relay](MainWindow& in, Cx& now) { open_relay(in, now, relay); })));
    return line;
}

// A suggested task is offered until a later message replies to this one and is about something.
// start_relay() records just such a message when it is given a source, so the offer goes once it
// was taken up. A plain reply has no `about` and leaves the offer in place.
bool offers_task(const std::vector<CrewMessage>& messages, size_t index) {
    return messages[index].task &&
           std::none_of(
               messages.begin() + static_cast<ptrdiff_t>(index) + 1, messages.end(),
               [&](const CrewMessage& later) { return later.about && later.reply_to == messages[index].id; });
}

// Reads `message.task` without a check, so it may be called only after offers_task() has said yes.
Element task_offer(const CrewMessage& message, Cx& cx, size_t index) {
    const Theme& theme = cx.theme();
    return ui::column()
        .gap(9)
        .padding(14, 11)
        .radius(18)
        .border(1, theme.tint_soft)
        .align(ui::Align::start)
        .child(ui::text(*message.task).text_size(13, 19).colour(theme.text_soft))
        .child(ui::text_button(numbered("crew-offer", index), translate("Start this as a task"), true, theme)
                   .on_click(cx.listen([id = message.id, task = *message.task](MainWindow& in, Cx& now) {
                       start_relay_from_message(in, now, task, id);
                   })));
}

Element message_column(MainWindow& window, Cx& cx, size_t index, bool begins_run, float width) {
    const Theme& theme = cx.theme();
    const CrewMemory& crew = crew_of(window);
    const auto& messages = crew.conversation.messages;
    const CrewMessage& message = messages[index];
    const bool mine = is_mine(message);
    Element column = ui::column()
                         .max_width(std::min(0.66f * width, 500.f))
                         .min_width(0)
                         .gap(4)
                         .align(mine ? ui::Align::end : ui::Align::start);
    // Name and age stand only above the first of several messages in a row from the crew's side;
    // the person's own never get them.
    if (!mine && begins_run)
        column.add(
            ui::row()
                .gap(7)
                .align(ui::Align::baseline)
                .child(ui::text(sender_name(message, crew.files.roster))
                           .text_size(13, 18)
                           .weight(ui::Weight::semibold)
                           .colour(theme.text))
                .child(ui::text(relative_age(message.ts_ms)).text_size(11.5f, 16).colour(theme.text_faint)));
    // The quoted message may not be found any more. The reply is then shown without a quote.
    if (message.reply_to)
        if (const CrewMessage* quoted = crew.message(*message.reply_to))
            column.add(quoted_message(window, cx, numbered("quote", index), *quoted));
    // A message may consist of files alone, and an empty bubble is left out.
    if (!trim_white_space(shown_text(message)).empty()) column.add(body(window, cx, index));
    if (!message.files.empty()) column.add(files(message, theme));
    // The prefix is the one that start_relay() gives its ids. The same `about` on a mate's report
    // gets no link, since only the person's own message shows it.
    if (mine && message.about && message.about->starts_with("relay-"))
        column.add(relay_link(crew, cx, index, *message.about));
    if (offers_task(messages, index)) column.add(task_offer(message, cx, index));
    if (!message.reactions.empty()) column.add(reactions(crew, cx, index));
    return column;
}

}  // namespace

// The preview is one line of plain text: the marks for code and bold are dropped, white space is
// collapsed and the rest is clipped to 120 characters. "**Done** in `a.cpp`" becomes "Done in
// a.cpp".
Element quoted_message(MainWindow& window, Cx& cx, std::string id, const CrewMessage& message) {
    const Theme& theme = cx.theme();
    std::string preview(shown_text(message));
    std::erase_if(preview, [](char c) { return c == '`' || c == '*'; });
    return ui::column()
        .id(std::move(id))
        .min_width(0)
        .padding(ui::Edges{9, 1, 6, 1})
        .border(ui::Edges{2, 0, 0, 0}, theme.accent)
        .text_size(12.5f, 17)
        .colour(theme.text_muted)
        .hover({.text = theme.text})
        .cursor(ui::Cursor::hand)
        .on_click(cx.listen([id = message.id](MainWindow& in, Cx& now) { jump_to_message(in, now, id); }))
        .child(ui::text(sender_name(message, crew_of(window).files.roster)).weight(ui::Weight::semibold))
        .child(ui::text(background::clip_chars(collapse_white_space(preview), 120)).ellipsis());
}

// The tools stand on the inner side of the message: before it when it is the person's own and thus
// at the right edge, after it otherwise. `index` must be valid in the conversation, as it is used
// unchecked.
Element crew_message_row(MainWindow& window, Cx& cx, size_t index, bool begins_run, float width) {
    constexpr float kFigure = 40;
    const CrewMemory& crew = crew_of(window);
    const auto& messages = crew.conversation.messages;
    const CrewMessage& message = messages[index];
    const bool mine = is_mine(message);
    // The gap above is 14 where a new run begins, 9 below a message with reactions and 3
    // otherwise. The check of `index` keeps the first message from looking at one before it.
    const float above = begins_run ? 14 : index > 0 && !messages[index - 1].reactions.empty() ? 9 : 3;
    Element row = ui::row()
                      .id("say-" + message.id)
                      .group(numbered("say", index))
                      .width(ui::percent(100))
                      .rigid()
                      .gap(10)
                      .padding(ui::Edges{0, above, 0, 0})
                      .justify(mine ? ui::Justify::end : ui::Justify::start);
    Element tools = ui::row()
                        .align_self(ui::Align::center)
                        .rigid()
                        .child(crew.reacting_to == message.id ? reaction_picker(message, cx, index)
                                                              : action_bar(message, cx, index));
    Element said = message_column(window, cx, index, begins_run, width);
    if (mine) return std::move(row).child(std::move(tools)).child(std::move(said));
    const CrewTeammate* teammate = message.from_bot ? crew.teammate(*message.from_bot) : nullptr;
    // Later messages of a run, and senders that aren't found among the teammates, get an empty box
    // as wide as the figure, so that the bubbles stay in line.
    row.add(begins_run && teammate ? teammate_figure(window, cx, *teammate, FigurePose::portrait, {}, kFigure)
                                   : ui::row().size(kFigure, 1).rigid());
    return std::move(row).child(std::move(said)).child(std::move(tools));
}

}  // namespace zelk::app
