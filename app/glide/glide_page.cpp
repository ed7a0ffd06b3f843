/*
 * Draws the Glide page from the window's Glide state and turns clicks into calls that change it.
 * The page has three layers: a scrolling feed, and over it a header with the switches and a dock
 * with the input, both fading into the background. Handlers change Glide or the store and ask for
 * a redraw, and the next draw reads everything again. Presence outlasts single draws; its end
 * tells that the page has gone, so that hearing and watching stop.
 */
#include "app/glide/glide_page.h"

#include <algorithm>

#include "app/chat/option_menus.h"
#include "app/chat/rows.h"
#include "app/glide/glide.h"
#include "app/state/page.h"
#include "app/voice/voice.h"
#include "app/voice/voice_setup.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "ui/widgets/motion.h"
#include "ui/widgets/widgets.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

// Shared by the feed and the input line, so that their edges meet.
constexpr float kColumn = 720;

// The common ground of the notices in the feed. It wraps, so a button that finds no room beside
// its text goes below it.
Element card(float x, float y, float corner, const Theme& theme) {
    return ui::row()
        .width(ui::percent(100))
        .padding(x, y)
        .gap(12)
        .wrap()
        .radius(corner)
        .fill(theme.surface)
        .align(ui::Align::center);
}

// Takes a plain function, so a lambda passed here can't capture anything; it finds its state
// through the window.
Element header_button(std::string id, Phrase label, bool on, void (*toggle)(MainWindow&, Cx&), Cx& cx) {
    return ui::text_button(std::move(id), translate(label), on, cx.theme())
        .height(30)
        .padding(13, 0)
        .text_size(12.5f)
        .on_click(cx.listen(toggle));
}

// Speech goes before listening in the label, because ear stays on while an answer is spoken. The
// button's lit state follows ear alone, as that is what a click switches.
Element header(const Glide& glide, Cx& cx) {
    const Theme& theme = cx.theme();
    Element row =
        ui::row()
            .width(ui::percent(100))
            .max_width(780)
            .padding(ui::Edges{28, 20, 28, 22})
            .gap(8)
            .align(ui::Align::center)
            .child(ui::icon("glide", 18, theme.text))
            .child(ui::text(as_written("Glide"))
                       .text_size(15.5f, 22)
                       .weight(ui::Weight::semibold)
                       .colour(theme.text))
            .child(ui::row().fill_rest())
            .child(header_button("glide-voice",
                                 glide.voice ? "Speaking"_t
                                 : glide.ear ? "Listening"_t
                                             : "Talk live"_t,
                                 bool(glide.ear), toggle_talk_live, cx))
            .child(header_button("glide-watch", glide.watch ? "Watching screen"_t : "Watch screen"_t,
                                 bool(glide.watch), toggle_watch_screen, cx));
    // Offered while anything at all goes on, and it ends all of it. The handler asks for no
    // redraw, since stop_glide does so itself.
    if (glide.is_busy())
        row.add(header_button(
                    "glide-stop", "Stop"_t, false, [](MainWindow& in, Cx&) { stop_glide(in); }, cx)
                    .colour(theme.red));
    // Lies over the feed, so the background is solid behind the buttons and fades out below them,
    // where entries scroll past.
    return ui::column()
        .absolute(0, 0, 0)
        .align(ui::Align::center)
        .gradient({.angle = 180, .from = theme.bg, .to = theme.bg.faded(0), .from_at = 0.58f})
        .child(std::move(row));
}

// Shown until computer_use is true in the store. The yes is kept there, not in Glide, so it holds
// for later turns as well.
Element permission_card(Cx& cx) {
    const Theme& theme = cx.theme();
    return card(16, 16, 14, theme)
        .child(ui::title_with_words(
            translate("Desktop control permission"),
            translate(
                "Allow Glide to open apps, capture your screen, and control your Linux desktop. It may then "
                "also type commands into a terminal, without asking."),
            theme))
        .child(ui::text_button("glide-enable-cu", translate("Allow control"), true, theme)
                   .rigid()
                   .on_click(cx.listen([](MainWindow& in, Cx& now) {
                       // If the setting can't be kept, the card stays and the reason appears as
                       // Glide's error.
                       if (const auto kept = in.store->set_flag("computer_use", true); !kept)
                           glide_of(in).error = kept.error().text;
                       // The next draw asks glide_may_act again, and the card goes if the flag was
                       // kept.
                       now.notify();
                   })));
}

// The problem is an error's text as taking the frame gave it, so it is translated only where a
// translation is known.
Element screen_notice(const std::string& problem, Cx& cx) {
    const Theme& theme = cx.theme();
    return card(14, 10, 12, theme)
        .child(ui::text(translate_if_known(problem))
                   .id("glide-perm")
                   .fill_rest()
                   .text_size(12.5f, 18)
                   .colour(theme.red));
}

// The height is fixed, so new frames don't move the entries below.
Element preview(const ui::Image& image, const Theme& theme) {
    return ui::row()
        .width(ui::percent(100))
        .clip()
        .justify(ui::Justify::center)
        .radius(14)
        .fill(theme.surface)
        .border(1, theme.tint_soft)
        .child(ui::picture(image).id("glide-frame").height(220).width(ui::percent(100)));
}

Element listening_card(float level, const std::string& heard, const Theme& theme) {
    // Keeps the bar visible in silence and inside its track when loud: 0 gives 6 percent, 0.42
    // gives 42, and 1.5 gives 100.
    const float share = std::clamp(level, 0.06f, 1.f);
    Element shown = ui::column()
                        .id("glide-level")
                        .width(ui::percent(100))
                        .padding(14, 10)
                        .gap(6)
                        .radius(12)
                        .fill(theme.surface)
                        .child(ui::row()
                                   .height(4)
                                   .radius(ui::kRound)
                                   .clip()
                                   .fill(theme.tint_soft)
                                   .child(ui::row().width(ui::percent(100 * share)).fill(theme.accent)));
    // Words that still wait for their turn; they go from here once a question takes them.
    if (!heard.empty()) shown.add(ui::text(heard).text_size(12.5f, 18).colour(theme.text_soft));
    return shown;
}

// The model's words are drawn as markdown, the person's as they were typed, so signs such as
// asterisks stay visible in a question.
Element entry(MainWindow& window, Cx& cx, size_t index) {
    const Theme& theme = cx.theme();
    const GlideEntry& said = glide_of(window).feed[index];
    // Entries are only added at the end of the feed, so an index, and with it this id, belongs to
    // the same entry from draw to draw. The fourth entry is glide-turn-3.
    const std::string name = "glide-turn-" + std::to_string(index);
    if (!said.from_user)
        return ui::column()
            .id(name)
            .width(ui::percent(100))
            .text_size(14, 21)
            .child(markdown_text(window, cx, said.text, name, {}));
    return ui::row()
        .id(name)
        .width(ui::percent(100))
        .justify(ui::Justify::end)
        .child(ui::text(said.text)
                   .max_width(560)
                   .padding(16, 10)
                   .radius(18)
                   .fill(theme.surface_high)
                   .text_size(14, 20)
                   .colour(theme.text));
}

// Notices come first, then what is seen and heard, then the conversation and the sign of work.
// Each notice depends on state read in this draw, so none has to be taken away by hand.
Element feed(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    const Glide& glide = glide_of(window);
    // A steady value stands in for the measured level while an answer is spoken.
    const float level = glide.voice ? 0.42f : voice_state().level;
    // The space above and below the column lets the first and last entries scroll clear of the
    // header and the dock, which lie over it.
    Element body =
        ui::column().width(ui::percent(100)).max_width(kColumn).padding(ui::Edges{0, 74, 0, 110}).gap(16);
    if (!glide.error.empty())
        body.add(card(14, 10, 12, theme)
                     .child(ui::text(glide.error).id("glide-error").text_size(12.5f, 18).colour(theme.red)));
    if (auto setup = voice_setup_card(cx)) body.add(*std::move(setup));
    if (!glide_may_act(*window.store)) body.add(permission_card(cx));
    if (!glide.screen_problem.empty()) body.add(screen_notice(glide.screen_problem, cx));
    // Both are needed: watch is there before the first frame arrives, and also after a frame that
    // failed.
    if (glide.watch && glide.frame) body.add(preview(glide.frame->image, theme));
    // In silence the card stays away unless words are waiting; a level of 0.01 or less counts as
    // silence.
    if (glide.ear && (level > 0.01f || !glide.unanswered.empty()))
        body.add(listening_card(level, glide.unanswered, theme));
    for (size_t i = 0; i < glide.feed.size(); ++i) body.add(entry(window, cx, i));
    if (glide.turn)
        body.add(ui::row()
                     .padding(ui::Edges{0, 4, 0, 0})
                     .child(ui::working_indicator("glide-working", translate("Working"), theme)));
    return ui::column()
        .id("glide-feed")
        .fill_rest()
        .padding(28, 0)
        .align(ui::Align::center)
        .scroll_y(glide.scroll)
        .child(ui::fade_in(std::move(body), "glide-feed-body", 6));
}

// One button for two things: it sends while idle and stops while a turn runs. Stopping here ends
// hearing and watching too, not just the turn.
Element send_button(const Glide& glide, Cx& cx) {
    const Theme& theme = cx.theme();
    // Spaces alone don't enable it, in line with submit_glide_input, which ignores them.
    const bool can = glide.turn || !trim(glide.input->text()).empty();
    return ui::round_button("glide-send", 34, glide.turn ? ui::icon("stop", 12) : ui::icon("send", 15), can,
                            theme)
        .on_click(cx.listen([](MainWindow& in, Cx& now) {
            // Looked up at the click, as the turn may have ended since the button was drawn.
            if (glide_of(in).turn)
                stop_glide(in);
            else
                submit_glide_input(in, now);
        }));
}

// The input stays usable during a turn, but what is typed then isn't sent until the turn is over.
Element dock(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    const Glide& glide = glide_of(window);
    Element mode = ui::row()
                       .id("glide-mode-toggle")
                       .height(28)
                       .rigid()
                       .padding(9, 0)
                       .radius(9)
                       .align(ui::Align::center)
                       .fill(glide.thinking ? theme.tint_strong : theme.tint_faint)
                       .colour(glide.thinking ? theme.text : theme.text_muted)
                       .text_size(12, 17)
                       .weight(ui::Weight::medium)
                       .cursor(ui::Cursor::hand)
                       .on_click(cx.listen([](MainWindow& in, Cx& now) {
                           // Holds from the next question on; a running turn has its own copy of
                           // the choice.
                           glide_of(in).thinking = !glide_of(in).thinking;
                           now.notify();
                       }))
                       .child(ui::text(translate(glide.thinking ? "Thinking"_t : "Instant"_t)));
    Element line = ui::row()
                       .id("glide-composer")
                       .width(ui::percent(100))
                       .max_width(kColumn)
                       .min_height(48)
                       .padding(ui::Edges{16, 7, 8, 7})
                       .gap(8)
                       .align(ui::Align::center)
                       .radius(ui::kRound)
                       .fill(theme.surface)
                       .border(1, theme.tint_faint)
                       .child(ui::row().fill_rest().text_size(14).child(ui::text_input(glide.input, cx)))
                       .child(std::move(mode));
    // The picker may be absent, and the line then does without it. A choice goes into Glide's own
    // model and leaves the task's as it is.
    if (auto picker =
            model_picker(window, cx, ModelOwner{glide.model, [](MainWindow& in, Cx& now, std::string value) {
                                                    glide_of(in).model = std::move(value);
                                                    now.notify();
                                                }}))
        line.add(*std::move(picker));
    // Added after the picker, so it stays at the end of the line whether or not there is one.
    line.add(send_button(glide, cx));
    return ui::column()
        .absolute(0, {}, 0, 0)
        .padding(ui::Edges{28, 26, 28, 18})
        .align(ui::Align::center)
        .gradient({.angle = 180, .from = theme.bg.faded(0), .to = theme.bg, .to_at = 0.42f})
        .child(std::move(line));
}

// Goes with the page.
struct Presence {
    // Empty until the page's first draw fills it.
    std::function<void()> left;
    ~Presence() {
        // Posted, not called, so it runs after this object's end and can look at which page is
        // shown by then. The post gets the function itself, not a reference into the dying object.
        if (left) ui::post(left);
    }
};

}  // namespace

// Besides drawing, this sets up the watch for the page's end and takes the focus if it was asked
// for.
Element glide_page(MainWindow& window, Cx& cx) {
    Glide& glide = glide_of(window);
    glide.input.cell().value.options.placeholder = "Talk live or type a desktop instruction"_t;
    // The state is found again under its key at each draw, so the listener is made once and kept.
    if (std::function<void()>& left = cx.state<Presence>("glide-view").left; !left)
        left = cx.listen([](MainWindow& in, Cx&) {
            // The state may also end while Glide is still the page shown; hearing and watching
            // then go on.
            if (shown_page(in.app).kind != Page::Kind::glide) leave_glide(in);
        });
    // The window is tested first, so the wish for focus isn't used up where there is none. The
    // exchange clears it, or each draw would pull the focus back to the input.
    if (const auto screen = cx.window(); screen && std::exchange(window.app.focus_composer, false))
        screen->focus(glide.input->focus);
    return ui::column()
        .id("glide-view")
        .fill_rest()
        .clip()
        .child(feed(window, cx))
        .child(header(glide, cx))
        .child(dock(window, cx));
}

void open_glide(MainWindow& window, Cx& cx) {
    show_page(window.app, {Page::Kind::glide, {}});
    // The page isn't drawn yet, so the wish is left here for glide_page to fulfil.
    window.app.focus_composer = true;
    cx.notify();
}

// Shows whether Glide is open by a filled icon in a stronger colour.
Element glide_button(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    const bool open = window.app.page_over.kind == Page::Kind::glide;
    Element button =
        ui::row()
            .id("glide-btn")
            .size(34, 34)
            .rigid()
            .centred()
            .radius(ui::kRound)
            .cursor(ui::Cursor::hand)
            .tooltip(as_written("Glide"))
            .child(ui::icon(open ? "glide-filled" : "glide", 18, open ? theme.text : theme.text_soft));
    // No hover effect while open, since a click would lead to where one already is.
    return open ? std::move(button) : std::move(button).hover({.fill = theme.tint_faint});
}

}  // namespace zelk::app
