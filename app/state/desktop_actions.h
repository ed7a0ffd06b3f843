#pragma once
#include <span>
#include <string_view>

#include "base/json/json.h"
#include "base/text/interface_language.h"

namespace zelk::app {

// What can be done on the desktop: a row for each, with all that there is to say of it.
struct DesktopAction {
    enum class Kind : uint8_t { shows, looks, acts };
    std::string_view name;
    Kind kind;
    std::string_view cue = {};     // how the overlay shows it; empty: "show"
    Phrase label = {};             // beside the overlay's pointer
    Phrase words = {};             // on the card that asks for it: "Click at {place}"
    Phrase title = {};             // once it was done; empty: its name
    std::string_view detail = {};  // the member that follows the title
};
std::span<const DesktopAction> desktop_actions();
const DesktopAction* desktop_action(std::string_view name);

std::string fill_desktop_words(std::string_view words, json::Value input);  // "{app}" and the like

constexpr size_t kMostDesktopSteps = 32;  // of one answer; what follows isn't done

// What a call would do, a line for each step, with the whole text that would be typed.
std::string desktop_call_words(json::Value input);

}  // namespace zelk::app
