#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/text/interface_language.h"

namespace zelk::app {

struct MainWindow;

// What a click on a page of the settings did: one line at its top, until another page or another click.
struct SettingsOutcome {
    bool failed = false;
    std::string text;  // in the person's language
};
const std::optional<SettingsOutcome>& shown_outcome(const MainWindow& window);
void clear_outcome(MainWindow& window);
// How it goes on, in the person's language.
void say_on_page(MainWindow& window, std::string text, bool failed = false);

// An error tells a sentence, or only the reason: that begins with a small letter.
std::string outcome_sentence(const Error& error);

// Without `success` nothing needs to be said.
void show_outcome(MainWindow& window, const Result<void>& done, Phrase success = {});
// The same for what engines read when they start: the one that waits for the next task begins anew.
void show_engine_outcome(MainWindow& window, const Result<void>& done, Phrase success);
// The same for one of background::preferences(), which says when it counts.
void show_preference_outcome(MainWindow& window, std::string_view key, const Result<void>& saved);

}  // namespace zelk::app
