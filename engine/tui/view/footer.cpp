/*
 * Composes the footer as one line that fits a given number of columns. A hint for ctrl+c or an
 * alert takes the row alone; otherwise the status is built for the full width first, to learn
 * whether the text at the right fits beside it, and built again for the narrower room when that
 * text stays. The status grows from the left, part by part, and the folder with its branch comes
 * last, cut to what is left.
 */
#include "engine/tui/view/footer.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/text/display.h"
#include "base/text/width.h"
#include "engine/config/words.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"

namespace zelk::tui {
namespace {

constexpr std::string_view kDot = " · ";
constexpr int kStatus = 20;         // columns that an errand leaves to mode and model
constexpr int kShortestPlace = 12;  // columns that a cut folder is still worth

// Keeps the end of the text: characters go from the front until the rest fits beside the ellipsis,
// which takes one column. "~/src/app" in 6 columns becomes "…c/app".
std::string end_cut(std::string_view text, int columns) {
    if (display_width(text) <= columns) return std::string(text);
    if (columns < 2) return columns == 1 ? "…" : "";
    size_t from = 0;
    // A step is at least one byte, so the loop moves on even where a character has no size.
    while (display_width(text.substr(from)) > columns - 1)
        from += std::max<size_t>(width_step(text, from).size, 1);
    return "…" + std::string(text.substr(from));
}

// "~/src/app (main)": both are cut where there is no room for them.
std::string place(const Footer& footer, int room) {
    const std::string folder = printable(footer.folder), branch = printable(footer.branch);
    if (branch.empty() || room < 7) return end_cut(folder, room);
    // The 3 are the blank and the brackets. The branch gets half the room, or more if the whole
    // folder leaves more, but at most 4 columns in a room under 10. With 13 columns for
    // "~/src/app" and "main", the branch takes 4 and the folder 6.
    const int most =
        std::min(display_width(branch), room < 10 ? 4 : std::max(room / 2, room - 3 - display_width(folder)));
    return fmt::format("{} ({})", end_cut(folder, room - most - 3), one_line(branch, most));
}

// In at most `columns` columns: what doesn't fit is left out.
Line status(const Footer& footer, int columns, const Theme& theme) {
    const std::string_view mode = config::permission_mode_label(footer.mode);
    const std::string model = printable(short_model_name(footer.model));
    Line line{{"  ", theme.dim, {}}};
    bool first = true;
    auto add = [&](std::string_view part, const Style& style) {
        const int dot = first ? 0 : display_width(kDot);
        // A part that is too wide is skipped whole, and a shorter one after it may still be added.
        if (part.empty() || line_width(line) + dot + display_width(part) > columns) return;
        if (!std::exchange(first, false)) append(line, kDot, theme.dim);
        append(line, part, style);
    };
    if (!footer.signed_out.empty()) add("run " + printable(footer.signed_out), theme.warning);
    const int before = line_width(line) + (first ? 0 : display_width(kDot));
    // The model goes before the mode: the mode is added only if the model still fits behind it.
    if (before + display_width(mode) + display_width(kDot) + display_width(model) <= columns)
        add(mode, footer.mode == PermissionMode::ask ? theme.dim : theme.permission_auto);
    add(model, theme.dim);
    if (footer.effort != "auto") add(printable(footer.effort), theme.dim);
    add(footer.ultrafast ? "ultrafast" : footer.fast ? "fast" : "", theme.dim);
    if (footer.context_tokens && footer.context_window)
        add(fmt::format("{}k/{}k {}%", footer.context_tokens / 1000, footer.context_window / 1000,
                        footer.context_tokens * 100 / footer.context_window),
            theme.dim);
    const int room = columns - line_width(line) - display_width(kDot);
    const int whole =
        display_width(footer.folder) + (footer.branch.empty() ? 0 : display_width(footer.branch) + 3);
    // A short place shows only whole; a longer one may be cut, as long as 12 columns are left for
    // it.
    if (room >= std::min(whole, kShortestPlace)) add(place(footer, room), theme.dim);
    return line;
}

}  // namespace

std::string short_model_name(std::string_view model) {
    // Without a slash, rfind() gives npos, and adding 1 wraps to 0, so nothing is removed.
    model.remove_prefix(model.rfind('/') + 1);
    if (!model.starts_with("claude-")) return std::string(model);
    model.remove_prefix(7);
    for (std::string_view family : {"opus", "sonnet", "haiku"})
        if (model.starts_with(family) && model.substr(family.size()).starts_with('-'))
            return std::string(family) + " " + std::string(model.substr(family.size() + 1));
    return std::string(model);
}

Line footer_row(const Footer& footer, int columns, const Theme& theme) {
    using Armed = Footer::Armed;
    if (footer.armed == Armed::exit)
        return fit_line({{"  press ctrl+c again to exit", theme.statusline, {}}}, columns);
    if (footer.armed == Armed::nothing && !footer.alert.empty())
        return fit_line({{"  " + std::string(footer.alert), theme.warning, {}}}, columns);
    const Line whole = status(footer, columns, theme);
    const bool news = !footer.news.empty();
    const std::string& more = news ? footer.news : footer.session_title;
    std::string right = footer.agent;
    if (!right.empty() && !more.empty()) right += kDot;
    // News may fill half the row, a title a third, each together with the agent's name before it.
    right = one_line(right + more, columns / (news ? 2 : 3));
    if (footer.armed == Armed::clear) right = "esc again to clear";
    const bool errand = footer.armed == Armed::nothing && !footer.errand.empty();
    if (errand) right = one_line(footer.errand, std::max(columns / 2, columns - kStatus));
    if (footer.armed == Armed::interrupt) {
        right.clear();
        const int room = columns - line_width(whole);
        // The longest hint that leaves a column free beside the whole status is taken. If even the
        // shortest doesn't fit, the hint gets the row to itself.
        for (std::string_view text : {"esc again to interrupt", "esc esc interrupt", "esc esc"})
            if (right.empty() && display_width(text) < room) right = text;
        if (right.empty()) return fit_line({{"  esc esc to interrupt", theme.statusline, {}}}, columns);
    }
    const int room = columns - display_width(right) - 1;
    // A title, news or an agent's name gives way to the whole status. An errand or the hint of an
    // armed key doesn't: for those the status is built anew in the smaller room.
    if (right.empty() || (footer.armed == Armed::nothing && !errand && line_width(whole) > room))
        return whole;
    Line row = status(footer, room, theme);
    append(
        row,
        std::string(static_cast<size_t>(std::max(columns - line_width(row) - display_width(right), 0)), ' '),
        {});
    append(row, right, theme.statusline);
    return fit_line(std::move(row), columns);
}

}  // namespace zelk::tui
