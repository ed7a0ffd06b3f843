/*
 * Edits and draws a text that stays hidden. edit_secret applies a key to the caller's string and
 * tells whether the key had a place there; secret_row draws dots for it, or a placeholder while it
 * is empty.
 */
#include "engine/tui/accounts/secret_text.h"

#include <algorithm>

#include "base/crypto/secret.h"
#include "base/text/cut.h"
#include "base/text/utf8.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"

namespace zelk::tui {

Typed edit_secret(const Key& key, std::string& typed) {
    using Kind = Key::Kind;
    constexpr size_t kMost = 8192;
    if (key.is(Kind::control, 'u')) {
        wipe(typed);
    } else if (key.kind == Kind::backspace) {
        if (!typed.empty()) typed.resize(utf8_prefix(typed, typed.size() - 1).size());
    } else if (key.kind == Kind::text || key.kind == Kind::paste) {
        const std::string_view more = key.kind == Kind::paste ? trim(key.text) : std::string_view(key.text);
        // Checked before anything changes, so a text that is too long leaves the old one whole. It
        // also keeps the total within the 8192 bytes reserved below.
        if (typed.size() + more.size() > kMost) return Typed::too_long;
        if (typed.capacity() < kMost) {  // it never moves and leaves no copy behind
            std::string roomy;
            roomy.reserve(kMost);
            roomy = typed;
            wipe(typed);
            typed.swap(roomy);
        }
        typed += more;
    } else {
        return Typed::no;
    }
    return Typed::yes;
}

Line secret_row(std::string_view typed, std::string_view placeholder, int columns, const Theme& theme) {
    Line row{{"  ┃ ", theme.selected_completion, {}}};
    if (typed.empty()) {
        append(row, placeholder, theme.dim);
    } else {
        std::string dots;
        // Four columns go to the bar and its blanks and one stays free: 80 columns show at most 75
        // dots. Dots count bytes, so "é" gives two.
        const int most = std::max(columns - 5, 1);
        for (int i = 0; i < std::min(static_cast<int>(typed.size()), most); ++i) dots += "•";
        append(row, dots, theme.selected_completion);
    }
    return fit_line(std::move(row), columns);
}

}  // namespace zelk::tui
