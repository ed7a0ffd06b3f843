#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "app/parts/main_window.h"
#include "ui/element.h"
#include "ui/input/text_client.h"

namespace zelk::app {

// Speech becomes text in the composer, where its cursor was. Who turns to another task or page meanwhile
// finds it in the draft that it was meant for.

// Begins, or ends what runs and puts in what was understood so far.
void toggle_dictation(MainWindow& window, Cx& cx, std::string_view language);
// Ends it at once, and puts in what was understood so far unless it is discarded. Nothing where none runs:
// whoever wants the microphone calls this first.
void stop_dictation(MainWindow& window, Cx& cx, bool discard);
bool dictates(const MainWindow& window);

// Stands in place of the composer's card while one dictates.
ui::Element voice_composer(MainWindow& window, Cx& cx);
// Above it: why dictation ended or didn't begin. It goes when a message is sent.
std::optional<ui::Element> dictation_notice(MainWindow& window, Cx& cx);
void clear_dictation_notice(MainWindow& window);

// `base` with the words in place of the selection, parted from the words around them as the language asks
// for. The caret goes behind them.
struct Dictated {
    std::string text;
    size_t caret = 0;
};
Dictated insert_dictated(std::string_view base, ui::TextRange selection, std::string_view words,
                         std::string_view language);

}  // namespace zelk::app
