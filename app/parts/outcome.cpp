/*
 * Keeps the one line that a settings page shows about the last click, in the window's memory.
 * Results pass through show_outcome, which turns an error into a sentence, a success into its
 * phrase, and a success without one into no line. The variants for engines and preferences build
 * on it and may renew the new task.
 */
#include "app/parts/outcome.h"

#include "app/parts/main_window.h"
#include "app/parts/settings_memory.h"
#include "app/state/threads.h"
#include "background/store/preferences.h"
#include "base/error_words.h"
#include "base/text/ascii.h"
#include "base/text/interface_language.h"

namespace zelk::app {
namespace {

struct OutcomeMemory {
    std::optional<SettingsOutcome> shown;
};

}  // namespace

std::string outcome_sentence(const Error& error) {
    const std::string told = error_notice(error);
    // The empty check guards front(). A reason such as "disk full" goes into the longer sentence
    // below; "Disk full." would stand alone.
    if (told.empty() || !is_lower(told.front())) return translate_if_known(told);
    return translate("That could not be saved: {reason}", {{"reason", translate_if_known(told)}});
}

const std::optional<SettingsOutcome>& shown_outcome(const MainWindow& window) {
    return window.memory.of<OutcomeMemory>().shown;
}

void clear_outcome(MainWindow& window) {
    auto& shown = window.memory.of<OutcomeMemory>().shown;
    // The notice goes only if it repeats this line, so one from elsewhere stays.
    if (shown && window.app.notice == shown->text) window.app.notice.clear();
    shown.reset();
}

void say_on_page(MainWindow& window, std::string text, bool failed) {
    clear_outcome(window);
    // Who has left the page meanwhile still hears what went wrong.
    if (failed && window.app.page_over.kind != Page::Kind::settings) window.app.notice = text;
    // This moves the text away, so the notice has to copy it before.
    window.memory.of<OutcomeMemory>().shown = SettingsOutcome{failed, std::move(text)};
}

void show_outcome(MainWindow& window, const Result<void>& done, Phrase success) {
    if (!done) return say_on_page(window, outcome_sentence(done.error()), true);
    success.empty() ? clear_outcome(window) : say_on_page(window, translate(success));
}

void show_engine_outcome(MainWindow& window, const Result<void>& done, Phrase success) {
    show_outcome(window, done, success);
    read_providers(window);
    if (done) renew_new_task(window.app);
}

void show_preference_outcome(MainWindow& window, std::string_view key, const Result<void>& saved) {
    using enum background::Preference::Counts;
    const background::Preference* known = background::preference(key);
    // An unknown key counts as at_once, which has no phrase, so a success just clears the old
    // line.
    const auto counts = known ? known->counts : at_once;
    show_outcome(window, saved,
                 counts == next_task    ? "New tasks begin with it."_t
                 : counts == next_start ? "It counts when Zelk is started again."_t
                                        : Phrase());
    if (saved && counts == next_task) renew_new_task(window.app);
}

}  // namespace zelk::app
