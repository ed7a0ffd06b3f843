#include "engine/tui/menus/session_menu.h"

#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <iterator>

#include "base/text/counted.h"
#include "base/text/display.h"
#include "base/text/width.h"
#include "engine/config/model_choice.h"
#include "engine/providers/auth/credential_texts.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"
#include "engine/tui/view/status_rows.h"

namespace zelk::tui {
namespace {

constexpr int kWidestTitle = 60;

std::string age(int64_t then_ms, int64_t now_ms) {
    const int64_t minutes = std::max<int64_t>(now_ms - then_ms, 0) / 60'000;
    if (minutes == 0) return "now";
    if (minutes < 60) return fmt::format("{}m", minutes);
    return minutes < 24 * 60 ? fmt::format("{}h", minutes / 60) : fmt::format("{}d", minutes / (24 * 60));
}

std::string folder_name(std::string_view path) {
    while (path.ends_with('/')) path.remove_suffix(1);
    return path.empty() ? "(unknown workspace)" : printable(path.substr(path.rfind('/') + 1));
}

const std::string& folder_of(const sessions::CatalogEntry& entry) {
    return entry.workspace_root.empty() ? entry.origin_workspace_root : entry.workspace_root;
}

std::string problem_text(const Error& error) {
    if (error == "SessionBusy")
        return "This session is open in another zelk. Close it there, then press enter to retry.";
    if (error == "SessionAuthorityBoundaryUnavailable" || error == "SessionCommitBoundaryUnavailable")
        return "This session is being updated. Wait a moment, then press enter to retry.";
    if (error == "ConfiguredProviderChanged")
        return "This session's custom connection changed in settings. Change it back, or start a new "
               "session.";
    if (error == "ConfiguredProviderRemoved")
        return "This session's custom connection is no longer in settings. Add it back, or start a new "
               "session.";
    if (!error.text.empty()) return error.text;
    if (std::string text = config::missing_model_text(error.name); !text.empty()) return text;
    const std::string text = providers::credential_error_text(error.name);
    return text.empty() ? "Unable to resume this session." : text;
}

ListView waiting(std::string text) { return ListView({}, {.none = std::move(text)}, {}); }

}  // namespace

SessionMenu::SessionMenu(std::string workspace) : workspace_(std::move(workspace)) {
    for (ListView& list : sessions_.lists) list = waiting("Loading sessions…");
}

SessionMenu::Sessions SessionMenu::list(std::vector<sessions::CatalogEntry> entries,
                                        std::string_view workspace, int64_t now_ms) {
    Sessions sessions{.entries = std::move(entries), .lists = {}};
    for (const bool everywhere : {false, true}) {
        struct Columns {
            std::string folder, age, turns;
        };
        std::vector<std::pair<size_t, Columns>> rows;
        int folders = 0, ages = 0;
        for (size_t i = 0; i < sessions.entries.size(); ++i) {
            const sessions::CatalogEntry& entry = sessions.entries[i];
            if (!everywhere && folder_of(entry) != workspace) continue;
            Columns columns{folder_name(folder_of(entry)), age(entry.updated_at_ms, now_ms),
                            counted(entry.history_len, "turn")};
            folders = std::max(folders, display_width(columns.folder));
            ages = std::max(ages, display_width(columns.age));
            rows.emplace_back(i, std::move(columns));
        }
        std::vector<ListView::Item> items;
        items.reserve(rows.size());
        for (auto& [i, columns] : rows) {
            const sessions::CatalogEntry& entry = sessions.entries[i];
            const std::string& title = entry.title.empty() ? entry.preview : entry.title;
            columns.folder.append(folders - display_width(columns.folder), ' ');
            if (!entry.problem.empty()) columns.turns = "damaged";
            items.push_back({.name = title.empty() ? "Untitled session" : one_line(title, kWidestTitle),
                             .cells = {{.text = fmt::format("{} · {:>{}} · {}", columns.folder, columns.age,
                                                            ages, columns.turns),
                                        .searched = true,
                                        .whole = true}},
                             .value = entry.id,
                             .details = {folder_of(entry), entry.preview}});
        }
        sessions.lists[everywhere] =
            ListView(std::move(items), {.none = "No sessions found."}, {.whole_row = true});
    }
    return sessions;
}

void SessionMenu::show(Result<Sessions> read) {
    if (!read) {
        if (sessions_.entries.empty())
            for (ListView& list : sessions_.lists) list.renew(waiting("Unable to load sessions."));
        return;
    }
    sessions_.entries = std::move(read->entries);
    for (size_t i = 0; i < sessions_.lists.size(); ++i) sessions_.lists[i].renew(std::move(read->lists[i]));
    list().filter(typed_);
}

const sessions::CatalogEntry* SessionMenu::selected() const {
    const ListView::Item* item = list().selected();
    const auto* id = item ? std::get_if<std::string>(&item->value) : nullptr;
    if (!id) return nullptr;
    auto entry = std::ranges::find(sessions_.entries, *id, &sessions::CatalogEntry::id);
    return entry == sessions_.entries.end() ? nullptr : &*entry;
}

void SessionMenu::choose(std::string_view id) {
    everywhere_ = true;
    list().select(std::string(id));
    if (const auto* entry = selected(); entry && entry->id == id) choose_selected(false);
}

void SessionMenu::choose_selected(bool here) {
    const sessions::CatalogEntry* entry = selected();
    if (!entry || opens()) return;
    problem_ = entry->problem;
    if (!problem_.empty()) return;
    const std::string& folder = folder_of(*entry);
    const bool elsewhere = folder != workspace_ && ::access(folder.c_str(), X_OK) == 0;
    if (elsewhere && !here && !std::exchange(asks_where_, true)) return;
    choice_ = {entry->id, elsewhere && !here ? folder : ""};
    asks_where_ = false;
    opening_ = entry->id;
}

void SessionMenu::failed(const Error& error) {
    opening_.clear();
    problem_ = problem_text(error);
}

bool SessionMenu::key(const Key& key) {
    using Kind = Key::Kind;
    if (key.kind == Kind::enter) {
        choose_selected(false);
        return true;
    }
    if (asks_where_) {
        const bool no = key.text == "n" || key.text == "N";
        if (key.kind == Kind::text && !no && key.text != "y" && key.text != "Y") return true;
        asks_where_ = key.kind == Kind::text && !no;
        if (key.kind == Kind::text) choose_selected(no);
        if (key.kind == Kind::text || key.kind == Kind::escape) return true;
    }
    if (list().key(key)) {
        problem_.clear();
    } else if (key.kind == Kind::tab) {
        everywhere_ = !everywhere_;
        problem_.clear();
        list().filter(typed_);
    } else if (leaves(key, typed_)) {
        return false;
    } else if (edit_filter(key, typed_)) {
        list().filter(typed_);
    }
    return true;
}

std::string SessionMenu::note() const {
    const sessions::CatalogEntry* entry = selected();
    if (asks_where_ && entry)
        return "This session works in " + printable(folder_of(*entry)) + ". Restart zelk there?";
    return problem_.empty() && entry ? printable(entry->problem) : printable(problem_);
}

Line SessionMenu::header(int columns, const Theme& theme) const {
    Style strong = theme.text;
    strong.bold = true;
    Line head{{fmt::format("  Sessions {}", list().size()), strong, {}}};
    if (!typed_.empty()) append(head, "  " + printable(typed_), theme.accent);
    const std::string_view here = "Current workspace", all = "All workspaces";
    auto chip = [&](std::string_view label, bool active) {
        append(head, active ? fmt::format("  [{}]", label) : fmt::format("  {}", label),
               active ? strong : theme.dim);
    };
    const bool both = line_width(head) + display_width(here) + display_width(all) + 6 <= columns;
    if (both || !everywhere_) chip(here, !everywhere_);
    if (both || everywhere_) chip(all, everywhere_);
    return fit_line(std::move(head), columns);
}

std::vector<Line> SessionMenu::view(int columns, int rows, const Theme& theme) const {
    constexpr std::string_view kHints[] = {"↑↓ navigate     tab scope     enter resume     esc close",
                                           "↑↓ navigate  tab scope  enter resume  esc close",
                                           "↑↓ move  tab scope  enter  esc", "enter resume  esc close",
                                           "enter esc"};
    constexpr std::string_view kWhere[] = {"enter restart there     n open here     esc back",
                                           "enter restart there  n open here  esc back",
                                           "enter restart  n here  esc back", "enter n esc"};
    std::vector<Line> view{rule_row(columns, theme), header(columns, theme), {}};
    if (!opening_.empty()) {
        view.back() = {{one_line("  • Opening…", columns), theme.selected_completion, {}}};
    } else if (const std::string text = note(); !text.empty()) {
        constexpr int kMostRows = 3, kRoomy = 12;
        const Line margin{{"  ", {}, {}}};
        std::vector<Line> lines;
        wrap({{text, theme.notice_text, {}}}, {.columns = columns, .first = margin, .rest = margin}, lines);
        if (rows < kRoomy || std::ssize(lines) > kMostRows)
            lines = {{{"  " + one_line(text, std::max(columns - 2, 1)), theme.notice_text, {}}}};
        view.pop_back();
        std::ranges::move(lines, std::back_inserter(view));
    }
    const int left = rows - static_cast<int>(view.size()) - 2;
    for (Line& row : list().view(columns, std::max(left, 1), theme)) view.push_back(std::move(row));
    view.push_back(rule_row(columns, theme));
    view.push_back(asks_where_ ? hint_row(kWhere, columns, theme) : hint_row(kHints, columns, theme));
    return view;
}

}  // namespace zelk::tui
