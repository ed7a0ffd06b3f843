/*
 * Builds what the conversation shows for one group of a transcript. transcript_row() hands a run
 * of tool calls on to tool_run() and picks a builder for a single item by its type; messages of
 * both sides then go through document(), which cuts them, has them parsed by the window's
 * ChatMemory and draws them with markdown_look(). That ChatMemory also holds which folds are open,
 * so a click changes it and calls notify() instead of touching an element. Ids and hover groups
 * are made from the item's number in the thread. Handlers that copy or edit a message keep that
 * number too and fetch the text at the click.
 */
#include "app/chat/rows.h"

#include <algorithm>

#include "app/chat/chat_memory.h"
#include "app/chat/tool_card.h"
#include "app/chat/tool_words.h"
#include "app/markdown/render.h"
#include "app/media/media_card.h"
#include "app/parts/pictures.h"
#include "app/state/composer.h"
#include "app/state/links.h"
#include "app/state/prompt_content.h"
#include "app/state/references.h"
#include "app/state/sent_message.h"
#include "app/state/site_icons.h"
#include "base/contains.h"
#include "base/text/ascii.h"
#include "base/text/characters.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/letters.h"
#include "base/text/tag_letters.h"
#include "base/text/utf8.h"
#include "ui/application.h"
#include "ui/widgets/motion.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

constexpr float kTextSize = 14;
constexpr size_t kMostShown = 200'000, kMostLines = 3'000;  // bytes and lines of one message
// Opens the block of suggested prompts, which ends with "]]" and has "|" between them, as in
// "[[followups: Run the tests | Show the diff]]".
constexpr std::string_view kFollowUps = "[[followups:";

// For text that is empty or all space the search gives npos, and npos + 1 wraps to 0: the result
// is empty, not the whole text.
std::string_view without_end_space(std::string_view text) {
    return text.substr(0, text.find_last_not_of(" \t\r\n") + 1);
}

// What no screen could keep up with is cut: a model that has lost its way repeats a short line without end.
std::string_view shown_start(std::string_view text) {
    // The byte limit goes first, so the search for line ends below has a bounded stretch to walk.
    text = utf8_prefix(text, kMostShown);
    size_t end = 0;
    // Each round steps behind one line end. With a limit of 3, "a\nb\nc\nd" is cut to "a\nb\nc\n",
    // while "a\nb\nc\n" comes back whole: its third line end is also its last character, so
    // nothing would be left to announce as cut.
    for (size_t lines = 0; lines < kMostLines; ++lines)
        if ((end = text.find('\n', end)) == text.npos || ++end == text.size()) return text;
    return text.substr(0, end);
}

// Expects the whole message and does the cutting itself, as it has to count what it leaves out.
// `folder` is where relative links begin, and `by_person` goes to the parser, which is told whose
// text it reads.
Element document(MainWindow& window, Cx& cx, std::string_view text, std::string name,
                 const std::string& folder, bool by_person = false, float size = kTextSize) {
    const MarkdownLook look = markdown_look(window, cx, std::move(name), folder, size);
    const std::string_view start = shown_start(text);
    Element shown = show_markdown(window.memory.of<ChatMemory>().read(start, by_person), look);
    // `start` is a view of the beginning of `text`, so equal sizes mean that nothing was cut and
    // no note is due.
    if (start.size() == text.size()) return shown;
    return ui::column()
        .gap(8)
        .child(std::move(shown))
        .child(ui::text(translate("{n} more characters. Copy the message to have all of it.",
                                  {{"n", std::to_string(count_characters(text.substr(start.size())))}}))
                   .text_size(12.5f, 18)
                   .colour(cx.theme().text_muted));
}

// Buttons under a message: always there, or coming into sight with the pointer, in the space between
// messages where they don't get a room of their own.
Element actions(const std::string& group, bool always, bool right, bool has_room = false) {
    // `group` must be the name that the message's column got with group(), or the pointer never
    // brings the buttons into sight. With `has_room` they stay in the flow below the text;
    // otherwise they hang below the message's lower edge, on the side that `right` tells, and add
    // nothing to its height.
    Element all = ui::row().gap(2);
    if (always || has_room) all = std::move(all).margin(ui::Edges{-7, 0, 0, 0});
    if (always) return all;
    all.look.visible = false;
    all = std::move(all).group_hover(group, {.visible = true});
    if (has_room) return all;
    return right ? std::move(all).absolute({}, {}, 0, -28) : std::move(all).absolute(-7, {}, {}, -28);
}

// To such buttons the pointer goes slantwise, out of the message before it is at them: on its way through the
// space between messages it is still there.
Element way_to_actions(const std::string& group) {
    // Lies right below the message, as wide as it is. It belongs to the same hover group, so while
    // the pointer is on it the buttons stay.
    Element way = ui::row().height(14).absolute(0, {}, 0, -14).cursor(ui::Cursor::arrow);
    way.look.visible = false;
    return std::move(way).group_hover(group, {.visible = true});
}

// Texts may be long, and buttons are made for each frame: they look for theirs when they are clicked.
template <typename Message>
const std::string& text_at(const App& app, size_t item) {
    // Gives the callers something to refer to when there is no thread, the number is past its end
    // or the item is of another type. They then copy or edit an empty text. The result refers into
    // the thread's items, so use it before these change.
    static const std::string none;
    const ThreadState* thread = current_thread(app);
    const auto* message =
        thread && item < thread->items.size() ? std::get_if<Message>(&thread->items[item]) : nullptr;
    return message ? message->text : none;
}

// A file that went with a message and is neither picture nor film.
Element sent_file(Cx& cx, const std::string& path, const std::string& name) {
    // `name` is the element's id, not what is shown; the label comes from the path.
    const Theme& theme = cx.theme();
    Element pill = ui::row();
    // Only an absolute path can be opened. Any other stays a plain pill without id, hand or click.
    if (path.starts_with('/'))
        pill = ui::row()
                   .id(name)
                   .cursor(ui::Cursor::hand)
                   .hover({.fill = theme.tint_soft})
                   .on_click(cx.listen([path](MainWindow& in, Cx&) { open_link(in.app, path); }));
    // The label is what follows the last slash: "/home/notes/plan.txt" shows "plan.txt". Without a
    // slash, npos + 1 is 0 and the whole path stands there.
    return std::move(pill)
        .height(28)
        .padding(10, 0)
        .gap(6)
        .align(ui::Align::center)
        .radius(9)
        .fill(theme.tint_faint)
        .text_size(12.5f)
        .colour(theme.text_soft)
        .child(ui::icon("file", 13, theme.text_muted))
        .child(ui::text(std::string(std::string_view(path).substr(path.rfind('/') + 1))).ellipsis());
}

// What went with a message: pictures and films by their look, others by their name.
Element sent_files(MainWindow& window, Cx& cx, const std::vector<std::string>& paths, const std::string& n) {
    // Media are gathered before any tile is made, because each tile gets the full list together
    // with its own place in it.
    Element files = ui::row().gap(6).wrap().justify(ui::Justify::end);
    std::vector<ViewerItem> media;
    for (const std::string& path : paths)
        if (path.starts_with('/') && media_kind(path) != MediaKind::other)
            media.push_back({path, media_kind(path) == MediaKind::video});
    for (size_t i = 0; i < media.size(); ++i)
        files.add(media_tile(window, cx, media, i, "um-" + n + "-" + std::to_string(i)));
    // The exact opposite of the test above, so a path is shown once, as a tile or as a pill. A
    // change to one test needs the same change in the other. Tiles come first, whatever the order
    // in the message.
    for (size_t i = 0; i < paths.size(); ++i)
        if (!paths[i].starts_with('/') || media_kind(paths[i]) == MediaKind::other)
            files.add(sent_file(cx, paths[i], "uf-" + n + "/" + std::to_string(i)));
    return files;
}

// The stored text holds the files too; split_message() parts them from the words. Files stand
// above the bubble, and a message of files alone gets no bubble.
Element user_message(MainWindow& window, Cx& cx, const UserMessage& message, size_t item) {
    const Theme& theme = cx.theme();
    const std::string n = std::to_string(item);
    SentMessage parts = split_message(message.text);
    Element all = ui::column().id("u-" + n).group("u-" + n).gap(6).align(ui::Align::end);
    if (!parts.files.empty()) all.add(sent_files(window, cx, parts.files, n));
    if (!trim(parts.text).empty()) {
        Element bubble = ui::column()
                             .max_width(ui::percent(82))
                             .padding(16, 10)
                             .radius(18)
                             .fill(theme.surface)
                             .child(document(window, cx, parts.text, "u" + n, "", true));
        // The columns of a table share what room there is: it takes all.
        const auto& blocks = window.memory.of<ChatMemory>().read(shown_start(parts.text), true);
        // These blocks come from the same cut text and the same `by_person` as in document(), so a
        // table behind the cut, which isn't drawn, doesn't widen the bubble.
        const bool table = contains(blocks, MarkdownBlock::table, &MarkdownBlock::kind);
        all.add(table ? std::move(bubble).width(ui::percent(82)) : std::move(bubble));
    }
    all.add(way_to_actions("u-" + n));
    // Both handlers split the stored message anew: editing takes the files along, copying takes
    // the words alone.
    all.add(actions("u-" + n, false, true)
                .child(ui::icon_button("ue-" + n, "pencil", 14, theme)
                           .tooltip(translate("Edit"))
                           .on_click(cx.listen([item](MainWindow& in, Cx& now) {
                               write_again(in.app, split_message(text_at<UserMessage>(in.app, item)));
                               now.notify();
                           })))
                .child(copy_button("uc-" + n, theme).on_click(cx.listen([item](const MainWindow& in, Cx&) {
                    ui::Application::current().copy(split_message(text_at<UserMessage>(in.app, item)).text);
                }))));
    return all;
}

// An answer may be several messages with tool calls between them. Buttons come under the one that
// ends the turn, and suggestions and "retry" under the last of the conversation.
Element agent_message(MainWindow& window, Cx& cx, const AgentMessage& message, size_t item,
                      const RowPlace& place) {
    const Theme& theme = cx.theme();
    const std::string n = std::to_string(item);
    const bool last = place.group + 1 == place.groups.size();
    // The last group ends its turn once the thread no longer runs. An earlier one does if a
    // message of the person follows: in user, agent, tools, agent, user the first agent message
    // gets no buttons and the second does. Looking at items[0] relies on groups never being empty.
    bool ended = last && !place.thread.running;
    if (!last) {
        const TranscriptGroup& next = place.groups[place.group + 1];
        ended = std::holds_alternative<UserMessage>(place.thread.items[next.items[0]]);
    }
    // Views into message.text, which must stay as it is until the elements are made. The
    // suggestions are taken out of the body even where no chips are shown.
    FollowUps parts = split_follow_ups(message.text);
    Element all = ui::column().id("a-" + n).group("a-" + n).gap(8);
    all.add(document(window, cx, parts.body, "a" + n, place.thread.folder));
    if (!ended) return all;
    // Chips wait for the end of the turn, so they don't come and go while the block is still being
    // written.
    if (last && place.last_prompt && !parts.prompts.empty()) {
        Element chips = ui::row().gap(6).wrap();
        for (size_t i = 0; i < parts.prompts.size(); ++i)
            chips.add(ui::row()
                          .id("fu-" + n, i)
                          .padding(10, 5)
                          .radius(9)
                          .fill(theme.tint_faint)
                          .text_size(12.5f)
                          .colour(theme.text_soft)
                          .cursor(ui::Cursor::hand)
                          .hover({.fill = theme.tint_soft, .text = theme.text})
                          .on_click(cx.listen([prompt = parts.prompts[i]](MainWindow& in, Cx& now) {
                              // The handler has its own copy of the prompt, since `parts` is gone
                              // when the click comes.
                              send_again(in.app, prompt);
                              now.notify();
                          }))
                          .child(ui::text(parts.prompts[i])));
        all.add(std::move(chips));
    }
    // Not needed where the buttons are always in sight, nor above a card, where they have their
    // own room in the flow.
    if (!last && !place.above_card) all.add(way_to_actions("a-" + n));
    Element buttons = actions("a-" + n, last, false, place.above_card);
    // Copies the message without its block of suggestions, but in full: the cut of document() is
    // for the screen alone.
    buttons.add(copy_button("ac-" + n, theme).on_click(cx.listen([item](const MainWindow& in, Cx&) {
        ui::Application::current().copy(
            std::string(split_follow_ups(text_at<AgentMessage>(in.app, item)).body));
    })));
    // The prompt is copied into the handler; `last_prompt` is a pointer that need not live until
    // the click.
    if (last && place.last_prompt)
        buttons.add(ui::icon_button("ar-" + n, "retry", 14, theme)
                        .tooltip(translate("Retry"))
                        .on_click(cx.listen([prompt = *place.last_prompt](MainWindow& in, Cx& now) {
                            send_again(in.app, prompt);
                            now.notify();
                        })));
    return std::move(all).child(std::move(buttons));
}

// The thread's id is part of the fold's key, as item numbers start anew in each thread: without
// it, opening item 4 here would open item 4 elsewhere.
Element thought(MainWindow& window, Cx& cx, const Thought& thought, size_t item, const ThreadState& thread) {
    const Theme& theme = cx.theme();
    const std::string n = std::to_string(item), key = "th-" + thread.id + "-" + n;
    const bool open = window.memory.of<ChatMemory>().is_open(key);
    Element header = fold_header("thg-" + n, key, cx);
    if (thought.finished) {
        // Zero seconds would read oddly as a duration, so it has words of its own.
        std::string label = thought.elapsed_secs == 0
                                ? translate("Thought for a moment")
                                : translate("Thought for {n}", {{"n", duration_text(thought.elapsed_secs)}});
        header.add(ui::icon("thought", 14, theme.text_faint));
        header.add(ui::text(std::move(label)).text_size(13, 21).colour(theme.text_muted));
    } else {
        header.add(ui::pulse(ui::icon("thought", 14, theme.text_muted), "thic-" + n, 0.45f));
        header.add(ui::shimmer_text("shm-" + n, translate("Thinking"), 13, theme));
    }
    header.add(ui::icon(open ? "chevron-down" : "chevron-right", 11, theme.text_faint));
    Element all = ui::column().gap(4).child(std::move(header));
    // Shown as plain text, not as Markdown, and cut by bytes alone, without the limit on lines. A
    // thought that has no text yet can be toggled but shows no empty panel.
    if (open && !thought.text.empty())
        all.add(detail_panel(theme).child(ui::text(std::string(utf8_prefix(thought.text, kMostShown)))
                                              .text_size(13, 20)
                                              .colour(theme.text_soft)));
    return all;
}

Element plan(const PlanItem& plan, const Theme& theme) {
    // Only "completed" counts as done. With two such entries among five the heading says "2 of 5",
    // and an entry in progress isn't counted.
    auto done = std::ranges::count(plan.entries, "completed", &PlanEntry::status);
    std::string count = translate("{done} of {total}", {{"done", std::to_string(done)},
                                                        {"total", std::to_string(plan.entries.size())}});
    Element panel = detail_panel(theme).gap(2);
    for (const PlanEntry& entry : plan.entries) {
        // Any status other than these two is drawn as still to do, so an unknown one does no harm.
        const bool completed = entry.status == "completed", active = entry.status == "in_progress";
        ui::Text words{.text = entry.content};
        // The run spans the whole text in bytes, which is what size() gives, so letters of more
        // than one byte are struck through to the end.
        if (completed) words.runs.push_back({.begin = 0, .end = words.text.size(), .strike = true});
        Element mark =
            completed || active
                ? ui::row().size(6, 6).radius(ui::kRound).fill(completed ? theme.text_faint : theme.text)
                : ui::icon("circle", 12, theme.text_faint);
        // The mark sits in a box of fixed size, as high as a line of the text. Dots of 6 and
        // circles of 12 thus leave the words at the same indent, and a mark stays at the first
        // line when the words wrap.
        panel.add(ui::row()
                      .gap(9)
                      .child(ui::row().size(14, 21).rigid().centred().child(std::move(mark)))
                      .child(ui::text(std::move(words))
                                 .text_size(13.5f, 21)
                                 .colour(completed ? theme.text_faint
                                         : active  ? theme.text
                                                   : theme.text_muted)));
    }
    return ui::column()
        .gap(4)
        .child(
            ui::row()
                .gap(6)
                .align(ui::Align::center)
                .child(ui::icon("todo", 14, theme.text_faint))
                .child(
                    ui::text(translate("To-dos") + "  " + count).text_size(13, 21).colour(theme.text_muted)))
        .child(std::move(panel));
}

// The icon's box is as high as one line of the text, 20 for a size of 13, so the icon is centred
// on the first line however many follow.
Element notice(std::string_view icon, float size, std::string text, float text_size, ui::Colour colour) {
    return ui::row()
        .gap(7)
        .child(ui::row()
                   .height(text_size + 7)
                   .rigid()
                   .align(ui::Align::center)
                   .child(ui::icon(icon, size, colour)))
        .child(ui::text(std::move(text)).text_size(text_size, text_size + 7).colour(colour));
}

// In a terminal the engine's words go on behind a name; here they begin a line. File names stay as they are.
std::string as_sentence(std::string words) {
    // Only a first word of nothing but small letters with a space behind it is changed: "request
    // timed out" becomes "Request timed out", while "config.toml is broken" stops at the dot and
    // stays. A single word also stays.
    const auto word_end = std::ranges::find_if_not(words, is_lower);
    return word_end != words.end() && *word_end == ' ' ? capitalized(words) : words;
}

}  // namespace

Element notice_row(const Notice& said, const Theme& theme) {
    // Only the icon tells how serious it is, the colour is the same for all. A severity that isn't
    // known counts as information.
    const bool serious = said.severity == "error" || said.severity == "warning";
    std::string text = said.detail.empty() ? said.title : said.title + "  " + said.detail;
    return notice(serious ? "alert" : "info", 13, std::move(text), 12.5f, theme.text_faint);
}

// Comes without a click handler: whoever places it adds on_click() and says what is copied.
Element copy_button(std::string id, const Theme& theme) {
    return ui::icon_button(id, "copy", 14, theme).tooltip(translate("Copy"));
}

Element detail_panel(const Theme& theme) {
    return ui::column()
        .margin(ui::Edges{6, 2, 0, 4})
        .padding(ui::Edges{16, 0, 0, 0})
        .border(ui::Edges{1, 0, 0, 0}, theme.tint_soft);
}

// `id` is for the element, `key` for the memory. The caller has to ask is_open() with the same key
// and adds the label and the arrow itself. The line is as wide as its content, so the empty space
// beside it doesn't fold anything; a long one is clipped.
Element fold_header(std::string id, std::string key, Cx& cx) {
    return ui::row()
        .id(std::move(id))
        .gap(6)
        .align(ui::Align::center)
        .align_self(ui::Align::start)
        .max_width(ui::percent(100))
        .min_width(0)
        .clip()
        .cursor(ui::Cursor::hand)
        .on_click(cx.listen([key = std::move(key)](MainWindow& window, Cx& now) {
            window.memory.of<ChatMemory>().toggle(key);
            now.notify();
        }));
}

// `body` is a view into `message` and must not outlive it; the prompts are copies. A message
// without the marker comes back untouched.
FollowUps split_follow_ups(std::string_view message) {
    size_t at = message.find(kFollowUps);
    if (at == std::string_view::npos) {
        // A marker that is still arriving doesn't show.
        size_t line = message.rfind('\n') + 1;
        // Without a line end, rfind() + 1 is 0, and the whole message is the last line.
        std::string_view last = message.substr(line);
        last.remove_prefix(std::min(last.find_first_not_of(" \t"), last.size()));
        // Asks whether the last line could still grow into the marker: after "Done.\n[[fol" the
        // body is "Done.", and if other letters follow, the line shows again. An empty last line
        // is ruled out first, since any text starts with an empty one.
        if (last.empty() || !kFollowUps.starts_with(last)) return {message, {}};
        return {without_end_space(message.substr(0, line)), {}};
    }
    // The body ends at the marker, wherever in a line it stands. What comes behind "]]" is in
    // neither part.
    FollowUps out{without_end_space(message.substr(0, at)), {}};
    std::string_view block = message.substr(at + kFollowUps.size());
    // While "]]" hasn't arrived, find() gives npos and all that is there so far is taken.
    for (std::string_view piece : split(block.substr(0, block.find("]]")), '|')) {
        piece = trim(piece, " \t\r\n\"");
        // A command might change what the agent may do, also behind a chip or a file.
        const bool commands = piece.starts_with('/') || piece.starts_with('$') || piece.contains('\n');
        // Bounds what becomes a chip: under 80 bytes and three at most, counted after the others
        // are dropped. From ` "Run the tests" | none | /clear ` only "Run the tests" is left.
        if (!piece.empty() && !commands && piece.size() < 80 && !equal_ignoring_case(piece, "none") &&
            out.prompts.size() < 3)
            out.prompts.push_back(show_tag_letters(std::string(piece)));
    }
    return out;
}

Element transcript_row(MainWindow& window, Cx& cx, const RowPlace& place) {
    const TranscriptGroup& group = place.groups[place.group];
    // For tool calls the group counts as a whole. Below this line it is a single one, and its
    // first item is all there is to show.
    if (group.kind != TranscriptGroup::single) return tool_run(window, cx, place.thread, group);
    const Theme& theme = cx.theme();
    const size_t item = group.items[0];
    const TranscriptItem& shown = place.thread.items[item];
    if (const auto* message = std::get_if<UserMessage>(&shown))
        return user_message(window, cx, *message, item);
    if (const auto* message = std::get_if<AgentMessage>(&shown))
        return agent_message(window, cx, *message, item, place);
    if (const auto* thinking = std::get_if<Thought>(&shown))
        return thought(window, cx, *thinking, item, place.thread);
    if (const auto* list = std::get_if<PlanItem>(&shown)) return plan(*list, theme);
    if (const auto* error = std::get_if<ErrorNotice>(&shown))
        return notice("alert", 14, as_sentence(translate_if_known(error->text)), 13, theme.red);
    if (const auto* said = std::get_if<Notice>(&shown)) return notice_row(*said, theme);
    // std::get throws if the item is of another type, so a new type of item needs its own branch
    // above.
    return tool_card(window, cx, std::get<ToolCallItem>(shown));
}

MarkdownLook markdown_look(MainWindow& window, Cx& cx, std::string name, const std::string& folder,
                           float size) {
    MarkdownLook look{.theme = cx.theme(), .size = size, .name = std::move(name), .folder = folder};
    // This and `site_icon` hold `window` and `cx` by reference, which is why the look serves only
    // for elements made right away. `scroll` and `open` have copies of what they need.
    look.media = [&](const MediaSource& source, std::string id) {
        return media_card(window, cx, source, std::move(id));
    };
    look.site_icon = [&](const std::string& address) {
        const std::string path = site_icon_path(address);
        return path.empty() ? ui::Image() : picture_of(window, cx, path, 28);
    };
    look.scroll = [cx](const std::string& table) { return cx.state<ui::Scroll>("scroll-" + table); };
    // Without a store, or with any other value, the font of the look stays as it is by default.
    const std::string font = window.store ? window.store->text("reply_font") : "";
    if (font == "mono") look.font = ui::kMono;
    if (font == "system") look.font = ui::font_named("Sans Serif");  // whatever the desktop takes for it
    look.translate = [](Phrase words) { return translate(words); };
    // A link that linked_path() finds a path for is opened by that path, any other as it is
    // written. The viewer is asked first, and what it doesn't take goes to open_link().
    look.open = cx.listen([folder](MainWindow& in, Cx& now, const std::string& link) {
        const std::string target = linked_path(link, folder).value_or(link);
        if (!open_in_viewer(in, now, target)) open_link(in.app, target);
        now.notify();
    });
    return look;
}

// For text outside the messages: it has the same cut and note, and is never read as a person's
// own.
Element markdown_text(MainWindow& window, Cx& cx, std::string_view text, std::string name,
                      const std::string& folder, float size) {
    return document(window, cx, text, std::move(name), folder, false, size);
}

}  // namespace zelk::app
