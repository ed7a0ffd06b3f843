/*
 * Shows the settings as a list that can be filtered and changed in place, and opens it for the
 * /settings command. run_settings() first checks that the settings can be read, then puts a
 * SettingsPanel on the face's layers. The panel has two states: the list of settings, and on top
 * of it a list of models while models_ is set. Keys go to the state that is active, changes go out
 * through SettingRow::choose() or set_model(), and view() rebuilds the rows from current values,
 * so the panel keeps no copy of a setting that it would have to update.
 */
#include "engine/tui/settings/settings_panel.h"

#include <fmt/format.h>

#include <algorithm>
#include <memory>
#include <optional>

#include "base/text/display.h"
#include "engine/config/setting_sources.h"
#include "engine/config/words.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"
#include "engine/tui/commands/model_commands.h"
#include "engine/tui/menus/menu.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"
#include "engine/tui/settings/setting_rows.h"
#include "engine/tui/view/status_rows.h"

namespace zelk::tui {
namespace {

constexpr int kModelRows = 6;

// Puts all choices into one cell and marks the current one by its place in bytes. For ask, auto
// and full access with auto in force, the text is "ask  auto  full access", marked_at is 5 and
// marked is 4. A value that isn't among the choices leaves nothing marked.
ListView::Item item_of(Face& face, const SettingRow& row) {
    ListView::Item item{.name = std::string(row.name), .group = std::string(row.group)};
    const std::string now = row.now(face);
    ListView::Cell cell{.text = {}, .searched = true, .whole = true};
    constexpr int kLeastForAll = 56;  // else the choices leave no room for what they are about
    const bool narrow = face.screen.size().columns < kLeastForAll;
    for (const std::string& choice : narrow ? std::vector<std::string>() : row.choices(face)) {
        if (!cell.text.empty()) cell.text += "  ";
        if (choice == now) {
            cell.marked_at = cell.text.size();
            cell.marked = choice.size();
        }
        cell.text += choice;
    }
    // On a narrow screen, or for a row without choices such as the model, only the current value
    // is shown.
    if (cell.text.empty()) cell = {.text = printable(now), .searched = true};
    item.cells.push_back(std::move(cell));
    item.aliases.emplace_back(row.about);
    if (!row.key.empty()) item.aliases.emplace_back(row.key);  // as it stands in settings.json
    return item;
}

ListView list_of_settings(Face& face) {
    std::vector<ListView::Item> items;
    for (const SettingRow& row : setting_rows()) items.push_back(item_of(face, row));
    return ListView(std::move(items), {.none = "No settings found."}, {});
}

class SettingsPanel : public Layer {
public:
    // groups_ is read from list_, so list_ has to be declared before it. This happens while no
    // filter is set, so the tabs cover all groups.
    explicit SettingsPanel(Face& face) : face_(face), list_(list_of_settings(face)), groups_(list_.groups()) {
        list_.select(std::string("Model"));
    }

    // The order matters: the open model list takes keys before the settings do, and the list
    // itself comes before the panel's own keys, so moving the selection never ends up as filter
    // text. Keys without a meaning here are swallowed too; only those for the program are passed
    // on.
    bool key(const Key& key) override {
        using Kind = Key::Kind;
        if (is_for_program(key)) return false;
        if (models_) return model_key(key);
        if (list_.key(key)) return true;
        const SettingRow* row = selected();
        if (leaves(key, typed_))
            closed = true;
        else if (key.kind == Kind::left || key.kind == Kind::right || key.kind == Kind::enter)
            change(row, key.kind == Kind::left);
        else if (key.kind == Kind::tab) {
            // Tab 0 stands for all groups, and tab n for groups_[n - 1].
            group_ = next_tab(group_, groups_.size(), key.shift);
            list_.only(group_ ? groups_[group_ - 1] : "");
        } else if (edit_filter(key, typed_)) {
            list_.filter(typed_);
        }
        return true;
    }

    View view(const Room& room, const Theme& theme) override {
        // Values may have changed since the last drawing, through this panel or elsewhere, so the
        // items are made anew each time.
        list_.renew(list_of_settings(face_));
        // The model list is rebuilt only when the count of lists read has moved since the last
        // look. That is how models that arrive after the list was opened get into it.
        if (models_)
            if (const unsigned now = tab().models().lists_read(); std::exchange(lists_, now) != now)
                models_->renew(list_of_models(tab()));
        View view;
        view.rows = {rule_row(room.columns, theme), header(room.columns, theme), {}};
        // Five lines are spoken for: three above the list, then the rule and the hints below it. A
        // room of 24 rows is cut to 22 and leaves 17; a very low one still gets 1.
        const int rows = std::max(std::min(room.rows, 22) - 5, 1);
        auto add = [&](const ListView& list, int most) {
            for (Line& line : list.view(room.columns, most, theme)) view.rows.push_back(std::move(line));
        };
        if (models_) {
            // Its row stands at the top, and the list below it.
            if (rows > 1) view.rows.push_back(list_.view(room.columns, 1, theme).front());
            // With 17 rows the models get 6. With a single row the setting's own line is left out
            // above, and the models get that row.
            add(*models_, std::min(kModelRows, std::max(rows - 1, 1)));
        } else {
            add(list_, rows);
        }
        constexpr std::string_view kHints[] = {"↑↓ navigate     tab category     ←→ change     esc close",
                                               "↑↓ move  tab category  ←→ change  esc", "↑↓  ←→  esc"};
        constexpr std::string_view kModelHints[] = {"↑↓ navigate     enter use     esc back",
                                                    "↑↓  enter  esc"},
                                   kMakerHints[] = {"↑↓ navigate     tab provider     enter use     esc back",
                                                    "↑↓ move  tab provider  enter  esc", "tab enter esc"};
        view.rows.push_back(rule_row(room.columns, theme));
        // Models without groups have no provider to switch between, so their hint doesn't mention
        // tab.
        view.rows.push_back(!models_                    ? hint_row(kHints, room.columns, theme)
                            : models_->groups().empty() ? hint_row(kModelHints, room.columns, theme)
                                                        : hint_row(kMakerHints, room.columns, theme));
        return view;
    }

private:
    // Shows the filter text of the list that takes the keys. While models are open, the tabs give
    // way to the name of the chosen group, and the provider stands between the angle brackets.
    Line header(int columns, const Theme& theme) const {
        Style strong = theme.text;
        strong.bold = true;
        Line head{{fmt::format("  Settings {}", list_.size()), strong, {}}};
        const std::string& typed = models_ ? wanted_ : typed_;
        if (!typed.empty()) append(head, "  " + printable(typed), theme.accent);
        if (!models_) return with_tabs(std::move(head), groups_, group_, columns, theme);
        append(head, fmt::format("  [{}]", group_ ? groups_[group_ - 1] : "All"), strong);
        append(head, "  models  ", theme.dim);
        append(head, fmt::format("< {} >", maker_.empty() ? "All" : maker_), strong);
        return fit_line(std::move(head), columns);
    }

    AgentTab& tab() const { return face_.agents.shown(); }

    // List items carry only the name, so the row is looked up by it. Null if nothing is selected,
    // for instance when the filter matches no setting.
    const SettingRow* selected() const {
        const ListView::Item* item = list_.selected();
        const auto rows = setting_rows();
        const auto found = item ? std::ranges::find(rows, item->name, &SettingRow::name) : rows.end();
        return found == rows.end() ? nullptr : &*found;
    }

    // Steps through the choices in a circle. With three of them, forward from 2 gives (2 + 1) % 3
    // = 0, and back from 0 gives (0 + 2) % 3 = 2. A current value that isn't among them leads to
    // the first choice, whichever the direction.
    void change(const SettingRow* row, bool back) {
        if (!row) return;
        // The model must be dealt with first: its row has no choices and would otherwise count as
        // read-only.
        if (row->is_model()) {
            if (!tab().is_open()) return;
            tab().models().ask();
            // Starts with the models known at this moment; view() brings in later ones.
            models_ = list_of_models(tab());
            return;
        }
        const std::vector<std::string> choices = row->choices(face_);
        if (choices.empty()) return;
        const size_t now = static_cast<size_t>(std::ranges::find(choices, row->now(face_)) - choices.begin());
        row->choose(
            face_,
            choices[now >= choices.size() ? 0 : (now + (back ? choices.size() - 1 : 1)) % choices.size()]);
    }

    bool model_key(const Key& key) {
        using Kind = Key::Kind;
        if (models_->key(key)) return true;
        if (key.kind == Kind::tab) {
            // The position is found by the provider's name each time, because a renewed list may
            // have other groups. If the provider is gone, counting starts at 0, which stands for
            // all.
            const std::vector<std::string> makers = models_->groups();
            const auto now = std::ranges::find(makers, maker_);
            const size_t tab = now == makers.end() ? 0 : static_cast<size_t>(now - makers.begin()) + 1;
            const size_t next = next_tab(tab, makers.size(), key.shift);
            maker_ = next ? makers[next - 1] : "";
            models_->only(maker_);
        } else if (key.kind == Kind::enter) {
            // With nothing selected, enter just goes back. The item's value must hold a string, or
            // std::get throws.
            if (const ListView::Item* item = models_->selected())
                set_model(face_, std::get<std::string>(item->value));
            leave_models();
        } else if (key.kind == Kind::left || leaves(key, wanted_)) {
            leave_models();
        } else if (edit_filter(key, wanted_)) {
            models_->filter(wanted_);
        }
        return true;
    }

    // The model filter and the provider are forgotten, so the next opening starts with all models.
    // The settings' own filter and tab stay as they were.
    void leave_models() {
        models_.reset();
        wanted_.clear();
        maker_.clear();
    }

    Face& face_;
    ListView list_;
    std::vector<std::string> groups_;
    size_t group_{};
    std::string typed_, wanted_;  // what settings, or what models
    // Set while the models are open; this alone decides which state the panel is in.
    std::optional<ListView> models_;
    std::string maker_;  // whose models show; empty: all
    // The count from lists_read() at the last drawing with models open.
    unsigned lists_{};
};

// What holds, for somebody whose settings can't be read.
std::string summary(const AgentTab& tab, const Face& face) {
    const auto now = face.settings->now();
    // An open tab has a permission mode of its own, which may differ from the one in the settings,
    // so it goes first.
    const PermissionMode mode = tab.is_open() ? tab.access()->now()->mode : now->settings.permission_mode;
    return fmt::format("model: {}\npermission_mode: {}\nworkspace: {}\nstep_limit: {}",
                       printable(tab.model().model), config::permission_mode_word(mode),
                       printable(face.workspace), now->settings.max_agent_steps);
}

}  // namespace

void run_settings(Face& face, std::string_view argument) {
    AgentTab& tab = face.agents.shown();
    if (!argument.empty()) return say(tab, Notice::Tone::error, {}, "usage: /settings");
    // Loaded only to see whether it works: the result isn't used, and the panel reads
    // face.settings. On failure the error is followed by a summary of what is in force, and no
    // panel opens.
    if (auto read = config::load_settings(face.workspace); !read) {
        say(tab, Notice::Tone::error, "settings",
            "Failed to load settings: " + std::string(read.error().name));
        return say(tab, Notice::Tone::info, "settings", summary(tab, face));
    }
    face.layers.open(std::make_unique<SettingsPanel>(face));
}

}  // namespace zelk::tui
