#pragma once
#include <string>

#include "engine/config/themes/colours.h"
#include "engine/tui/render/line.h"

namespace zelk::tui {

// The colours of everything, by purpose. In theme files `success` is "green", `error` "red", `code`
// "inline_code", `border` "divider", `selection` "approval_button_inactive", and `added`, `notice` and `card`
// stand for "diff_added", "system_notice" and "user_card".
struct Theme {
    std::string name;
    bool dark{};
    bool shows_code = true;         // in colours
    Colour foreground, background;  // that the terminal gets as its own; `standard`: it keeps them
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
    Style syntax_keyword, syntax_string, syntax_number, syntax_comment, syntax_type;
    Style syntax_function, syntax_called;  // a command's name; a function's, where code calls it
    Style syntax_variable, syntax_operator, syntax_constant, syntax_punctuation;
    bool operator==(const Theme&) const = default;
};

// With the terminal's background, where it is known, the band behind prompts is a shade of it.
Theme make_theme(const config::themes::Colours& colours, Colour background = {});

// The program's own theme.
const Theme& built_in_theme(bool dark);

// The theme that a setting names, as far as it can be used; else the program's own.
Theme theme_of_setting(std::string_view setting, bool dark);

}  // namespace zelk::tui
