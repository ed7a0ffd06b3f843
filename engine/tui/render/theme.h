#pragma once
#include <span>
#include <string_view>

#include "engine/tui/render/line.h"

namespace zelk::tui {

// The colours of everything, by purpose. In theme files `success` is "green", `error` "red", `code`
// "inline_code", `border` "divider", `selection` "approval_button_inactive", and `added`, `notice` and `card`
// stand for "diff_added", "system_notice" and "user_card".
struct Theme {
    std::string_view name;
    bool dark{};
    Style text, dim, accent, success, warning, error, heading, link, code, quote, border, selection;
    Style added, removed;                // lines of a diff
    Style added_word, removed_word;      // what changed within a line
    Style added_marker, removed_marker;  // their numbers and signs
    Style hint, statusline, tag, subtitle;
    Style notice_label, notice_text;
    Style selected_completion;  // the chosen entry of a menu
    Style permission_auto;
    Style card;                      // the band behind the person's prompts
    Style card_marker, card_accent;  // the rail beside them, and what stands out in them
    Style task_completed, list_marker, rule;
    Style tool_stdout, tool_stderr;
    Style agent1, agent2, agent3, agent4, agent5, agent6;  // tell agents apart
    Style syntax_keyword, syntax_string, syntax_number, syntax_comment, syntax_type, syntax_function;
    Style syntax_variable, syntax_operator, syntax_constant, syntax_punctuation;
    bool operator==(const Theme&) const = default;
};

// The program's own theme.
const Theme& built_in_theme(bool dark);

// The theme that a setting names: "off" (the terminal's own colours), "dark", "light", or one of the built-in
// themes. Any other name means the program's own, dark or light as the terminal is. With the terminal's
// background colour, where it is known, the band behind prompts is a shade of it.
Theme find_theme(std::string_view setting, bool dark, Colour background = {});

struct ThemeName {
    std::string_view name, description;
};
std::span<const ThemeName> built_in_theme_names();

}  // namespace zelk::tui
