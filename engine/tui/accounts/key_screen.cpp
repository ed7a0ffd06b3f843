/*
 * Lets the user type or paste an API key that shows only as dots, checks it and hands it to a
 * callback as a Secret. Edits go through edit_secret and the drawing through secret_row, both on
 * typed_; refusal_ takes the place of the line on where the key is saved until an edit succeeds.
 */
#include "engine/tui/accounts/key_screen.h"

#include <utility>

#include "base/text/cut.h"
#include "engine/config/key_files.h"
#include "engine/tui/accounts/secret_text.h"
#include "engine/tui/menus/menu.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"
#include "engine/tui/view/status_rows.h"

namespace zelk::tui {

bool KeyScreen::key(const Key& key) {
    using Kind = Key::Kind;
    if (is_for_program(key) && !key.is(Kind::control, 'c')) return false;
    if (key.kind == Kind::escape || key.is(Kind::control, 'c')) {
        closed = true;
        // Ctrl-C closes the screen without calling left_, so only escape tells the opener that the
        // user went back.
        if (key.kind == Kind::escape) left_();
    } else if (key.kind == Kind::enter) {
        const std::string_view text = trim(typed_);
        if (text.empty()) return true;
        if (!config::is_key(text)) {
            refusal_ = "It has characters that no key has.";
            return true;
        }
        closed = true;
        // text is a view into typed_, so the Secret has to be made before the wipe. The callback
        // comes last, when the field is already empty and the screen closed.
        const Secret entered(text);
        wipe(typed_);
        entered_(entered);
    } else if (const Typed typed = edit_secret(key, typed_); typed != Typed::no) {
        refusal_ = typed == Typed::too_long ? "The pasted key is too long." : "";
    }
    return true;
}

Layer::View KeyScreen::view(const Room& room, const Theme& theme) {
    constexpr std::string_view kHints[] = {"enter saves     esc cancels     profile file",
                                           "enter saves  esc cancels", "enter  esc"};
    Style strong = theme.text;
    strong.bold = true;
    View view{.secret = true};
    view.rows = {rule_row(room.columns, theme),
                 {{"  Paste your " + name_ + " API key", strong, {}}},
                 secret_row(typed_, "Paste or type a key", room.columns, theme),
                 {{refusal_.empty() ? "  Saves to profile file" : "  " + refusal_,
                   refusal_.empty() ? theme.dim : theme.warning,
                   {}}},
                 rule_row(room.columns, theme),
                 hint_row(kHints, room.columns, theme)};
    for (Line& row : view.rows) row = fit_line(std::move(row), room.columns);
    return view;
}

}  // namespace zelk::tui
