#include "engine/tui/menus/session_menu.h"

#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>

#include "base/text/display.h"
#include "base/text/width.h"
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
    const std::string text = providers::credential_error_text(error.name);
    return text.empty() ? "Unable to resume this session." : text;
}

}  // namespace

void SessionMenu::want() {
    scope().state = Scope::State::reading;
    wanted_ = {everywhere_ ? std::nullopt : std::optional(workspace_), std::nullopt};
    if (const auto& entries = scope().entries; !entries.empty())
        wanted_->after = {entries.back().updated_at_ms, entries.back().id};
    fill();
}

void SessionMenu::add(const Page& page, Result<sessions::SessionListPage> more, int64_t now_ms) {
    Scope& scope = scopes_[!page.workspace];
    scope.state = more ? Scope::State::read : Scope::State::failed;
    scope.now_ms = now_ms;
    if (more) {
        scope.has_more = more->has_more;
        std::ranges::move(more->entries, std::back_inserter(scope.entries));
    }
    if (&scope == &this->scope()) fill();
}

void SessionMenu::fill() {
    const Scope& scope = this->scope();
    struct Columns {
        std::string folder, age, turns;
    };
    std::vector<Columns> rows;
    int folders = 0, ages = 0;
    for (const sessions::CatalogEntry& entry : scope.entries) {
        rows.push_back({folder_name(folder_of(entry)), age(entry.updated_at_ms, scope.now_ms),
                        fmt::format("{} turn{}", entry.history_len, entry.history_len == 1 ? "" : "s")});
        folders = std::max(folders, display_width(rows.back().folder));
        ages = std::max(ages, display_width(rows.back().age));
    }
    std::vector<ListView::Item> items;
    for (size_t i = 0; i < rows.size(); i++) {
        const sessions::CatalogEntry& entry = scope.entries[i];
        const std::string& title = entry.title.empty() ? entry.preview : entry.title;
        auto [folder, age, turns] = rows[i];
        folder.append(folders - display_width(folder), ' ');
        items.push_back({.name = title.empty() ? "Untitled session" : one_line(title, kWidestTitle),
                         .cells = {{.text = fmt::format("{} · {:>{}} · {}", folder, age, ages, turns),
                                    .searched = true,
                                    .whole = true}},
                         .value = i + 1,
                         .aliases = {entry.preview}});
    }
    const bool reading = scope.state == Scope::State::reading;
    if (!scope.entries.empty() && scope.has_more)
        items.push_back({.name = reading ? "↓ Loading more…" : "↓ Load more",
                         .value = rows.size() + 1,  // where the next ones will begin
                         .kind = ListView::Item::Kind::last});
    const char* none = reading                               ? "Loading sessions…"
                       : scope.state == Scope::State::failed ? "Unable to load sessions."
                                                             : "No sessions found.";
    list_.renew(ListView(std::move(items), {.none = none}, {}));
}

const sessions::CatalogEntry& SessionMenu::selected() const {
    return scope().entries[std::get<uint64_t>(list_.selected()->value) - 1];
}

void SessionMenu::choose(bool here) {
    if (!list_.selected() || opens()) return;
    problem_.clear();
    if (list_.selected()->kind == ListView::Item::Kind::last) {
        if (scope().state != Scope::State::reading) want();
        return;
    }
    const sessions::CatalogEntry& entry = selected();
    const std::string& folder = folder_of(entry);
    const bool elsewhere = folder != workspace_ && ::access(folder.c_str(), X_OK) == 0;
    if (elsewhere && !here && !std::exchange(asks_where_, true)) return;
    choice_ = {entry.id, elsewhere && !here ? folder : ""};
    asks_where_ = false;
    opening_ = entry.id;
}

void SessionMenu::failed(const Error& error) {
    opening_.clear();
    problem_ = problem_text(error);
}

bool SessionMenu::key(const Key& key) {
    using Kind = Key::Kind;
    if (key.kind == Kind::enter) {
        choose(false);
        return true;
    }
    if (std::exchange(asks_where_, false)) {
        if (key.kind == Kind::text && (key.text == "n" || key.text == "N")) choose(true);
        if (key.kind == Kind::text || key.kind == Kind::escape) return true;
    }
    if (list_.key(key)) {
        problem_.clear();
    } else if (key.kind == Kind::tab) {
        everywhere_ = !everywhere_;
        problem_.clear();
        list_ = {};
        list_.filter(typed_);
        if (scope().state == Scope::State::unread || scope().state == Scope::State::failed)
            want();
        else
            fill();
    } else if (key.kind == Kind::escape && typed_.empty()) {
        return false;
    } else if (edit_filter(key, typed_)) {
        list_.filter(typed_);
    }
    return true;
}

std::string SessionMenu::note() const {
    if (!asks_where_) return problem_;
    return "This session works in " + printable(folder_of(selected())) + ". Restart zelk there?";
}

Line SessionMenu::header(int columns, const Theme& theme) const {
    Style strong = theme.text;
    strong.bold = true;
    Line head{{fmt::format("  Sessions {}", list_.size()), strong, {}}};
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
    if (!opening_.empty())
        view.back() = {{one_line("  • Opening…", columns), theme.selected_completion, {}}};
    else if (const std::string text = note(); !text.empty())
        view.back() = {{"  " + one_line(text, std::max(columns - 2, 1)), theme.notice_text, {}}};
    for (Line& row : list_.view(columns, std::max(rows - 5, 1), theme)) view.push_back(std::move(row));
    view.push_back(rule_row(columns, theme));
    view.push_back(asks_where_ ? hint_row(kWhere, columns, theme) : hint_row(kHints, columns, theme));
    return view;
}

}  // namespace zelk::tui
