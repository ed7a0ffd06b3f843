/*
 * Picks the colour for a kind of code: a fixed pair for dark and light themes, a colour of the
 * theme, or an empty one for operators and punctuation.
 */
#pragma once
#include "base/text/code_spans.h"
#include "ui/theme.h"

namespace zelk::ui {

// The colour of a part of code; invisible: that of the text around.
inline Colour code_colour(CodeKind kind, const Theme& theme) {
    // There is no `default`, so a compiler that warns of missing cases can name a new kind.
    switch (kind) {
        case CodeKind::keyword:
        case CodeKind::type:
        case CodeKind::command: return rgb(theme.dark ? 0x9cb4de : 0x3056a6);
        case CodeKind::string:
        case CodeKind::added: return rgb(theme.dark ? 0x92c9a2 : 0x246b3c);
        case CodeKind::removed: return theme.red;
        case CodeKind::comment:
        case CodeKind::hunk: return theme.text_faint;
        case CodeKind::number:
        case CodeKind::constant:
        case CodeKind::variable:
        case CodeKind::call: return theme.text;
        case CodeKind::op:
        case CodeKind::punctuation: return {};
    }
    return {};
}

}  // namespace zelk::ui
