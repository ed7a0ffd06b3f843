/*
 * Joins the composer with three lists: commands, files and skills. Keys go to list_key() first and
 * to key() only if no list wants them; after a change of text, changed() must run so that the
 * lists match what is written. view() stacks a rule, the text and, where there is one, a list or
 * remark below a second rule.
 */
#include "engine/tui/app/prompt_area.h"

#include <algorithm>
#include <iterator>

#include "engine/tui/commands/command_table.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"
#include "engine/tui/view/status_rows.h"

namespace zelk::tui {

PromptArea::PromptArea(Jobs& jobs, std::string workspace, FileMenu::Folders folders,
                       SlashPalette::Source commands, SkillMenu::Source skills)
    : composer_(std::move(workspace)), files_(jobs, std::move(folders)), skills_(std::move(skills)) {
    // This captures the area's own address, so a PromptArea must not be moved; take_draft()
    // therefore moves only the composer.
    commands.skills = [this](std::string_view typed, bool with_source) {
        return skills_.named(typed, with_source);
    };
    palette_ = SlashPalette(std::move(commands));
}

bool PromptArea::list_key(const Key& key) {
    // The skill menu learns of the choice before palette_.key() can change the text and with it
    // the selection.
    if (const auto* item = key.kind == Key::Kind::tab ? palette_.selected() : nullptr) skills_.choose(*item);
    if (palette_.key(key, composer_) || files_.key(key, composer_) || skills_.key(key, composer_))
        return true;
    if (key.kind != Key::Kind::tab || key.shift || suggestion().empty()) return false;
    composer_.insert(suggestion());
    changed();
    return true;
}

bool PromptArea::key(const Key& key) {
    const bool taken = composer_.key(key);
    changed();
    return taken;
}

void PromptArea::changed() {
    palette_.update(composer_);
    files_.update(composer_);
    skills_.update(composer_);
}

void PromptArea::take_line() {
    if (const auto* item = palette_.selected()) skills_.choose(*item);
    set_text(line());
}

void PromptArea::set_text(std::string text) {
    composer_.set_text(std::move(text));
    changed();
}

// The rest of a command's name that is being written within a text, where no list helps.
std::string_view PromptArea::suggestion() const {
    const std::string& text = composer_.shown();
    if (listing() || composer_.recalling() || composer_.cursor() != text.size()) return {};
    constexpr std::string_view kBlanks = " \t\r\n";
    // Without a blank, npos + 1 wraps to 0, the start of the text. In "see /he" the word starts at
    // 4 and its rest is suggested; in "/he" it is also the first word, so nothing is.
    const size_t word = text.find_last_of(kBlanks) + 1;
    if (word >= text.size() || text[word] != '/' || text.find_first_not_of(kBlanks) == word) return {};
    return rest_of_command(std::string_view(text).substr(word));
}

Layer::View PromptArea::view(const Room& room, const Theme& theme) {
    // One row is kept for the rule, and at least one for text, as clamp needs its upper bound no
    // lower than 1. With 30 terminal rows and 12 of room, the text gets at most 10.
    const int rows = std::max(room.rows - 1, 1);
    Composer::View text =
        composer_.view(room.columns, std::clamp(room.terminal.rows / 3, 1, rows), theme, suggestion());
    View view{.rows = {rule_row(room.columns, theme)}, .cursor = text.cursor};
    // The rule above the text moves the cursor down by one.
    ++view.cursor->row;
    std::ranges::move(text.rows, std::back_inserter(view.rows));
    if (!has_rows_below()) return view;
    view.rows.push_back(rule_row(room.columns, theme));
    if (!listing()) {
        view.rows.push_back(
            fit_line({{"  ", {}, {}}, {std::string(palette_.remark()), theme.dim, {}}}, room.columns));
        return view;
    }
    // With 10 rows in both room and terminal and one line of text, this is min(9, 5) - 3 + 1 = 3.
    // A list gets one to eight rows.
    const int left = std::min(rows, room.terminal.rows - 5) - static_cast<int>(view.rows.size()) + 1;
    const int height = std::clamp(left, 1, 8);
    std::ranges::move(palette_.open() ? palette_.view(room.columns, height, theme)
                      : files_.open() ? files_.view(room.columns, height, theme)
                                      : skills_.view(room.columns, height, theme),
                      std::back_inserter(view.rows));
    return view;
}

}  // namespace zelk::tui
