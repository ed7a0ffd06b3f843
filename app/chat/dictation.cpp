/*
 * Takes down speech for the composer and puts the words where the selection was when dictation
 * began. `toggle_dictation` records the draft, its text and the selection, then starts the
 * listener and a meter; recognised words gather in `Dictation` and reach the composer only at the
 * end. `stop_dictation` ends at once, while `finish_dictation` asks the listener for its last
 * words and waits for it to report its end. Both ways lead through `put_in`, which writes only
 * where the text is still the one that was recorded.
 */
#include "app/chat/dictation.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <memory>

#include "app/chat/composer_view.h"
#include "app/parts/pages.h"
#include "app/state/backstage.h"
#include "app/state/composer.h"
#include "app/state/page.h"
#include "app/voice/voice.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/letters.h"
#include "base/text/utf8.h"
#include "ui/paint/canvas.h"
#include "ui/state/repaint.h"
#include "ui/widgets/widgets.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

using std::chrono::milliseconds, std::chrono::seconds;
using ui::Element, ui::Theme;

// One bar is added every 60 ms, so 144 of them hold the last 8.6 seconds or so.
constexpr size_t kBars = 144;

// A default one means that nothing runs, so ending is a swap with an empty state. `base` is the
// composer's text at the start; comparing with it shows whether someone has edited since. `notice`
// is what may stand here while nothing is active.
struct Dictation {
    bool active = false, finishing = false;
    std::string draft, base, language;  // where the words go, and what stands there
    ui::TextRange selection;
    std::string words;
    std::shared_ptr<std::vector<uint8_t>> levels;  // the oldest first; what is drawn has them, too
    ui::Task ear, meter, patience;
    Phrase notice;
};
Dictation& dictation_of(MainWindow& window) { return window.memory.of<Dictation>(); }

// Compares only the beginning, so "zh-TW" counts as well as "zh".
bool has_no_blanks(std::string_view language) {
    return language.starts_with("ja") || language.starts_with("zh");
}

// The blank goes before each later piece: "fix" and then "the bug" give "fix the bug", while
// Japanese and Chinese pieces are joined directly.
void add_words(Dictation& dictation, std::string_view words) {
    if (!dictation.words.empty() && !has_no_blanks(dictation.language)) dictation.words += ' ';
    dictation.words += words;
}

// The notice has to be set after the stop, which replaces the whole state and would wipe it. What
// was understood so far is still put in, and an empty phrase shows no notice.
void end_with_notice(MainWindow& window, Cx& cx, Phrase notice) {
    stop_dictation(window, cx, false);
    dictation_of(window).notice = notice;
}

void finish_dictation(MainWindow& window, Cx& cx) {
    constexpr seconds kPatience{12};
    Dictation& dictation = dictation_of(window);
    // The exchange lets a second Enter or click pass without effect, so the timer is set once for
    // each dictation.
    if (!dictation.active || std::exchange(dictation.finishing, true)) return;
    finish_listening();
    // Dictation stays active while the last words come in. Normally the listener's `ended` closes
    // it; this timer does so if no end is reported within 12 seconds.
    dictation.patience = cx.after(kPatience, [](MainWindow& in, Cx& now) {
        end_with_notice(in, now, "Speech recognition timed out."_t);
    });
}

void add_level(MainWindow& window, Cx& cx) {
    Dictation& dictation = dictation_of(window);
    // Who typed or went elsewhere has ended it.
    if (composer_draft(window.app) != dictation.draft || window.app.composer.text != dictation.base ||
        shown_page(window.app).kind != Page::Kind::task)
        return stop_dictation(window, cx, false);
    std::vector<uint8_t>& levels = *dictation.levels;
    // Moves the oldest level to the back, where the new one overwrites it: a b c becomes b c a,
    // then b c and the new one. The length stays the same.
    std::ranges::rotate(levels, levels.begin() + 1);
    // The root lifts quiet speech: a level of 0.25 gives 9 instead of 4.5, and 1 gives 18.
    levels.back() = static_cast<uint8_t>(std::sqrt(voice_state().level) * 18);
    // A repaint is enough, since the drawing shares this vector and reads the changed levels from
    // it.
    ui::repaint();
}

// Gets the state after it was taken out of the window's memory. Blanks alone count as no words and
// leave the draft untouched.
void put_in(MainWindow& window, const Dictation& dictation) {
    const std::string_view words = trim(dictation.words);
    if (words.empty()) return;
    Dictated dictated = insert_dictated(dictation.base, dictation.selection, words, dictation.language);
    background::AppStore& store = window.app.backstage->store;
    if (composer_draft(window.app) != dictation.draft) {
        // Another draft is showing, so the words go to the stored one, and only if that still
        // holds the recorded text.
        if (store.draft(dictation.draft) == dictation.base) store.save_draft(dictation.draft, dictated.text);
        return;
    }
    // The selection's offsets fit only the recorded text, so nothing is inserted into a changed
    // one.
    if (window.app.composer.text != dictation.base) return;
    // The input and the app's state each hold the text and have to agree. The state comes last
    // because it takes the string over.
    ui::TextInput& input = window.memory.of<ComposerMemory>().input.cell().value;
    input.set_text(dictated.text);
    input.move_to(dictated.caret);
    composer_edited(window.app, std::move(dictated.text));
}

// UTF-8 uses one to four bytes for a character, so this steps back until a valid one ends exactly
// at the end of the text. For "é" one byte back fails and two fit. Empty or broken text gives
// none.
std::optional<char32_t> last_character(std::string_view text) {
    for (size_t back = 1; back <= std::min<size_t>(text.size(), 4); ++back)
        if (const Utf8Step step = utf8_step(text, text.size() - back); step.valid && step.size == back)
            return step.character;
    return std::nullopt;
}

// A blank is added only between two word characters: "fix" and "this" need one, "(" and "this"
// don't, nor does text that already ends in a blank. `after` is checked for being empty before its
// first character is read.
std::string_view blank_between(std::string_view before, std::string_view after, std::string_view language) {
    const auto last = last_character(before);
    return last && !after.empty() && !has_no_blanks(language) && is_word_character(*last) &&
                   is_word_character(utf8_step(after).character)
               ? " "
               : "";
}

// Needs a vector with at least one level. Sharing its ownership keeps the levels alive for the
// drawing even after dictation has been reset.
Element waves(std::shared_ptr<const std::vector<uint8_t>> shown, const Theme& theme) {
    return ui::drawing({.paint =
                            [shown = std::move(shown), colour = theme.text_soft](
                                ui::Canvas& canvas, ui::Box box, const ui::TextStyle&) {
                                const std::vector<uint8_t>& levels = *shown;
                                // One bar for every 4 units of width: 400 wide shows the newest
                                // 100, with the latest at the right. A very narrow box still gets
                                // one, and a wide one no more than there are levels.
                                const size_t count =
                                    std::clamp<size_t>(static_cast<size_t>(box.width / 4), 1, levels.size());
                                const float step = box.width / static_cast<float>(count);
                                for (size_t i = 0; i < count; ++i) {
                                    const float height =
                                        static_cast<float>(levels[levels.size() - count + i]) + 3;
                                    canvas.fill({box.x + (static_cast<float>(i) + 0.5f) * step - 1,
                                                 box.y + (box.height - height) / 2, 2, height},
                                                colour, 1);
                                }
                            }})
        .height(26)
        .fill_rest();
}

}  // namespace

// The selection must lie within `base`. With "Fix bug", the cursor at 4 and the word "the", the
// result is "Fix the bug" with the caret at 7, before the added blank.
Dictated insert_dictated(std::string_view base, ui::TextRange selection, std::string_view words,
                         std::string_view language) {
    const std::string_view before = base.substr(0, selection.begin), after = base.substr(selection.end);
    Dictated all{.text = std::string(before)};
    all.text.append(blank_between(before, words, language)).append(words);
    all.caret = all.text.size();
    all.text.append(blank_between(words, after, language)).append(after);
    return all;
}

bool dictates(const MainWindow& window) { return window.memory.of<Dictation>().active; }

void toggle_dictation(MainWindow& window, Cx& cx, std::string_view language) {
    constexpr milliseconds kBar{60};
    if (dictates(window)) return stop_dictation(window, cx, false);
    Dictation& dictation = dictation_of(window);
    cx.notify();
    // The microphone is already in use, and since no dictation runs here, it isn't ours to stop.
    // The earlier `notify` makes the notice appear.
    if (voice_state().listening) {
        dictation.notice = "Close Glide before starting dictation."_t;
        return;
    }
    // Replaces everything, an old notice and old words included. It has to come before `listen`,
    // which takes its language from here and whose callbacks write here.
    dictation = {.active = true,
                 .draft = composer_draft(window.app),
                 .base = window.app.composer.text,
                 .language = std::string(language),
                 .selection = window.memory.of<ComposerMemory>().input->selection(),
                 .levels = std::make_shared<std::vector<uint8_t>>(kBars)};
    dictation.ear = listen({.language = dictation.language,
                            .heard = cx.listen([](MainWindow& in, Cx&, const std::string& words) {
                                add_words(dictation_of(in), words);
                            }),
                            .ended = cx.listen(end_with_notice)});
    dictation.meter = cx.every(kBar, add_level);
}

void stop_dictation(MainWindow& window, Cx& cx, bool discard) {
    if (!dictates(window)) return;
    // The state is emptied before the words go in, so whatever `put_in` sets off finds no
    // dictation running. It also makes a second stop do nothing.
    const Dictation was = std::exchange(dictation_of(window), {});
    if (!discard) put_in(window, was);
    cx.notify();
}

Element voice_composer(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    const ui::Focus& focus = window.memory.of<ComposerMemory>().input->focus;
    const bool finishing = dictation_of(window).finishing;  // the last words are being understood
    // Clicking the button could leave the focus there, so it is handed back to the composer's
    // input.
    const auto accept = [focus](MainWindow& in, Cx& now) {
        finish_dictation(in, now);
        if (const auto on = now.window()) on->focus(focus);
    };
    return ui::row()
        .id("voice-composer")
        .focus(focus)
        .padding(10, 8)
        .gap(10)
        .align(ui::Align::center)
        .radius(24)
        .fill(theme.surface)
        .border(1, theme.tint_faint)
        .on_key(cx.listen([](MainWindow& in, Cx& now, ui::KeyEvent& event) {
            // The card uses the input's focus, so keys meant for the composer arrive here. Escape
            // throws the words away and Enter waits for the last ones; other keys go on unhandled.
            if (event.key == "escape")
                stop_dictation(in, now, true);
            else if (event.key == "enter")
                finish_dictation(in, now);
            else
                return;
            event.stop();
        }))
        .child(ui::icon_button("discard-voice", "close", 16, theme)
                   .tooltip(translate("Discard"))
                   .on_click(cx.listen([](MainWindow& in, Cx& now) { stop_dictation(in, now, true); })))
        .child(waves(dictation_of(window).levels, theme))
        .child(ui::round_button("accept-voice", 30, ui::icon("arrow-up", 16), !finishing, theme)
                   .tooltip(translate("Insert"))
                   .on_click(cx.listen(accept)));
}

void clear_dictation_notice(MainWindow& window) { dictation_of(window).notice = {}; }

std::optional<Element> dictation_notice(MainWindow& window, Cx& cx) {
    const Phrase notice = dictation_of(window).notice;
    if (notice.empty()) return std::nullopt;
    const Theme& theme = cx.theme();
    return composer_note("dictation-notice", theme)
        .child(ui::text(translate(notice)).fill_rest())
        .when(notice.english.contains("recognition unavailable") && interface_language() != "en",
              [&] {
                  // Offered only when recognition is unavailable and the interface isn't in
                  // English already. The test reads the phrase's English wording, so it works in
                  // each interface language but depends on that wording.
                  return ui::text_button("dictate-english", as_written("English"), false, theme)
                      .on_click(cx.listen([](MainWindow& in, Cx& now) {
                          in.app.focus_composer = true;
                          toggle_dictation(in, now, "en");
                      }));
              })
        .when(!voice_models_installed(),
              [&] {
                  return ui::text_button("dictate-install", as_written("Glide"), false, theme)
                      .on_click(cx.listen(page_of(Page::Kind::glide).open));
              })
        .child(ui::icon_button("dismiss-dictation", "close", 12, theme)
                   .on_click(cx.listen([](MainWindow& in, Cx& now) {
                       dictation_of(in).notice = {};
                       now.notify();
                   })));
}

}  // namespace zelk::app
