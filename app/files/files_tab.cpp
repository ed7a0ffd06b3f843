#include "app/files/files_tab.h"

#include <algorithm>

#include "app/files/viewer.h"
#include "app/parts/main_window.h"
#include "app/state/composer.h"
#include "base/contains.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/text/display.h"
#include "base/text/interface_language.h"
#include "base/text/letters.h"
#include "ui/widgets/motion.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

constexpr size_t kDeepest = 12, kMostRows = 900, kMostFound = 100, kMostListings = 256;
constexpr std::string_view kNotShown[] = {"dist", "build"};

void read_folder(MainWindow& window, Cx& cx, const std::string& folder) {
    if (folder.empty()) return;
    auto& listings = window.memory.of<FilesMemory>().listings;
    if (listings.size() > kMostListings) listings.clear();
    listings.try_emplace(folder);  // asked for once
    cx.run([folder](const Cancel&) { return list_folder(folder); },
           [folder](MainWindow& in, Cx& now, std::vector<FolderEntry> entries) {
               auto& memory = in.memory.of<FilesMemory>();
               memory.listings[folder] = std::move(entries);
               memory.rows_hold = false;
               now.notify();
           })
        .detach();
}

void add_rows(FilesMemory& memory, const std::string& folder, size_t depth) {
    const auto listing = memory.listings.find(folder);
    if (depth > kDeepest || memory.rows.size() > kMostRows || listing == memory.listings.end()) return;
    for (const FolderEntry& entry : listing->second) {
        if (entry.is_folder && contains(kNotShown, std::string_view(entry.name))) continue;
        std::string path = join_path(folder, entry.name);
        memory.rows.push_back({path, path.size() - entry.name.size(), depth, entry.is_folder});
        if (entry.is_folder && memory.expanded.contains(path)) add_rows(memory, path, depth + 1);
    }
}

// Only in folders that were opened: nothing is read for a search.
void find_files(FilesMemory& memory, const std::string& root, const std::string& query) {
    for (const auto& [folder, entries] : memory.listings)
        if (is_inside(folder, root))
            for (const FolderEntry& entry : entries)
                if (!entry.is_folder && lower_letters(entry.name).contains(query)) {
                    std::string path = join_path(folder, entry.name);
                    memory.rows.push_back({path, path.size() - entry.name.size(), 0, false});
                }
    std::ranges::sort(memory.rows, {}, &FilesMemory::Row::path);
    memory.rows.resize(std::min(memory.rows.size(), kMostFound));
}

void plan_rows(FilesMemory& memory, const std::string& root, const std::string& query) {
    std::string of = root + "\n" + query;
    if (memory.rows_hold && memory.rows_of == of) return;
    if (memory.rows_of != of) memory.tree.to({0, 0});
    memory.rows_of = std::move(of);
    memory.rows_hold = true;
    memory.rows.clear();
    if (query.empty())
        add_rows(memory, root, 0);
    else
        find_files(memory, root, query);
}

void toggle_folder(MainWindow& window, Cx& cx, const std::string& path) {
    auto& memory = window.memory.of<FilesMemory>();
    memory.rows_hold = false;
    if (memory.expanded.erase(path) == 0) {
        memory.expanded.insert(path);
        if (!memory.listings.contains(path)) read_folder(window, cx, path);
    }
    cx.notify();
}

Element base_row(std::string_view id, const std::string& name, const Theme& theme) {
    return ui::row()
        .id(id, name)
        .height(26)
        .padding(8, 0)
        .gap(6)
        .align(ui::Align::center)
        .radius(7)
        .cursor(ui::Cursor::hand)
        .text_size(12.5f)
        .colour(theme.text_soft)
        .hover({.fill = theme.tint_faint, .text = theme.text});
}

Element tree_row(const FilesMemory& memory, Cx& cx, size_t i) {
    const Theme& theme = cx.theme();
    const FilesMemory::Row& row = memory.rows[i];
    const float indent = static_cast<float>(row.depth) * 12 + 8;
    Element line = base_row("ft", row.path, theme).padding(ui::Edges{indent, 0, 8, 0});
    if (row.is_folder)
        line.add(ui::icon(memory.expanded.contains(row.path) ? "chevron-down" : "chevron-right", 10,
                          theme.text_faint));
    else
        line.add(ui::row().width(10).rigid());
    line.add(ui::icon(row.is_folder ? "folder" : "file", 13, theme.text_faint));
    line.add(ui::text(printable(std::string_view(row.path).substr(row.name))).ellipsis());
    return std::move(line).on_click(
        cx.listen([path = row.path, is_folder = row.is_folder](MainWindow& in, Cx& now) {
            is_folder ? toggle_folder(in, now, path) : open_in_panel(in, now, path);
        }));
}

Element found_row(const FilesMemory& memory, Cx& cx, const std::string& root, size_t i) {
    const Theme& theme = cx.theme();
    const FilesMemory::Row& row = memory.rows[i];
    const std::string_view folder = relative_to(root, std::string_view(row.path).substr(0, row.name - 1));
    return base_row("fs", std::to_string(i), theme)
        .child(ui::icon("file", 13, theme.text_faint))
        .child(ui::text(printable(std::string_view(row.path).substr(row.name))).rigid())
        .child(ui::text(printable(folder)).ellipsis().text_size(11.5f).colour(theme.text_faint))
        .on_click(cx.listen([path = row.path](MainWindow& in, Cx& now) { open_in_panel(in, now, path); }));
}

}  // namespace

TabHead files_head(MainWindow&, Cx&, std::string_view) { return {translate("Files"), "tab-files"}; }

void read_tree(MainWindow& window, Cx& cx, std::string_view) {
    const auto& memory = window.memory.of<FilesMemory>();
    const std::string& root = current_folder(window.app);
    read_folder(window, cx, root);
    for (const std::string& folder : std::set<std::string>(memory.expanded))
        if (is_inside(folder, root)) read_folder(window, cx, folder);
}

void refresh_files(MainWindow& window, Cx& cx, std::string_view part) {
    read_tree(window, cx, part);
    const std::string& open = window.memory.of<FilesMemory>().open;
    if (!open.empty()) read_open_file(window, cx, open, false);
}

Element files_tab(MainWindow& window, Cx& cx, std::string_view part) {
    auto& memory = window.memory.of<FilesMemory>();
    const ThreadState* thread = current_thread(std::as_const(window.app));
    const bool running = thread && thread->running;
    // What the agent made is there when it says so.
    if (std::exchange(memory.was_running, running) && !running) refresh_files(window, cx, part);
    if (!memory.open.empty()) return file_viewer(window, cx);

    const Theme& theme = cx.theme();
    const std::string root = current_folder(window.app);
    if (!memory.listings.contains(root)) read_folder(window, cx, root);
    const std::string query = lower_letters(memory.search->text());
    plan_rows(memory, root, query);
    Element tab = ui::column()
                      .id("file-tree")
                      .fill_rest()
                      .child(ui::text_field_box(ui::row()
                                                    .fill_rest()
                                                    .gap(8)
                                                    .align(ui::Align::center)
                                                    .child(ui::icon("search", 12, theme.text_muted))
                                                    .child(ui::text_input(memory.search, cx).fill_rest()),
                                                theme)
                                 .height(32)
                                 .rigid()
                                 .margin(ui::Edges{12, 0, 12, 8}));
    if (!query.empty() && memory.rows.empty())
        return std::move(tab).child(
            empty_tab("ft-none", "search", translate("No matches"), theme)
                .child(ui::text({.text = translate("Only folders that were opened are searched."),
                                 .align = ui::Align::center})
                           .text_size(12, 18)
                           .colour(theme.text_faint)));
    const bool searches = !query.empty();
    return std::move(tab).child(ui::fade_in(ui::rows(memory.tree, memory.rows.size(), 26,
                                                     [&memory, cx, root, searches](size_t i) mutable {
                                                         return searches ? found_row(memory, cx, root, i)
                                                                         : tree_row(memory, cx, i);
                                                     })
                                                .id("ft-rows")
                                                .fill_rest()
                                                .padding(ui::Edges{8, 0, 8, 12}),
                                            "ft-body", 4));
}

}  // namespace zelk::app
