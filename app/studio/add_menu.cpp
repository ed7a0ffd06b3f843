/*
 * Builds the document lines of the panel's menu and carries out what they offer: a new file from a
 * template, a recently changed document or a file the user picks. look_for_recent_documents()
 * walks the project in a background task and leaves its list in the window's memory, and
 * document_menu() draws whatever list is there. A new document is opened directly, while an
 * existing one is asked for through `panel_wish`. Failures to create a file end up as a notice.
 */
#include "app/studio/add_menu.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <deque>

#include "app/parts/main_window.h"
#include "app/state/composer.h"
#include "app/studio/documents.h"
#include "app/studio/frame.h"
#include "base/contains.h"
#include "base/error_words.h"
#include "base/files/file.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "ui/application.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

// `ending` has no leading dot; make_document() puts it in, after the number if there is one.
struct Template {
    DocumentKind kind;
    Phrase label;
    std::string_view name, ending, content;
};
constexpr std::string_view kDesign =
    R"(<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 800 500">
  <rect x="40" y="40" width="720" height="420" rx="24" fill="#e8eefc"/>
  <text x="400" y="262" text-anchor="middle" font-family="sans-serif" font-size="36" fill="#1b2b4b">Design</text>
</svg>
)";
// The position in this table is part of each menu line's id, such as "st-new2" for the document,
// so a new order changes what an id creates.
constexpr Template kTemplates[] = {
    {DocumentKind::sheet, "New sheet"_t, "sheet", "csv", "\n"},
    {DocumentKind::board, "New whiteboard"_t, "board", "zelkboard.json", ""},
    {DocumentKind::doc, "New document"_t, "notes", "md", ""},
    {DocumentKind::design, "New design"_t, "design", "svg", kDesign},
};
// The last name tried ends in "-999"; after that make_document() gives up with NoFreeName.
constexpr int kMostNumbered = 999;

struct RecentDocuments {
    std::string folder;  // whose they are
    std::vector<RecentDocument> list;
    ui::Task looking;
};

// "notes.md", or "notes-2.md" and so on: never over anything.
Result<std::string> make_document(const std::string& folder, const Template& from) {
    // With notes.md and notes-2.md in the folder, the third round makes notes-3.md. The first name
    // has no number.
    for (int n = 1; n <= kMostNumbered; ++n) {
        const std::string number = n == 1 ? "" : "-" + std::to_string(n);
        std::string path =
            join_path(folder, std::string(from.name) + number + "." + std::string(from.ending));
        // O_EXCL makes the test for a free name and the creation one step, so a file that another
        // program makes in between is not overwritten.
        const Fd file(::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666));
        // Only a taken name is worth another number. Other errors, such as a folder without write
        // permission, end the search at once.
        if (!file && errno == EEXIST) continue;
        if (!file) return fail_errno(errno);
        TRY(write_all(file.get(), from.content));
        return path;
    }
    return fail("NoFreeName");
}

void create_document(MainWindow& window, Cx& cx, const Template& from) {
    window.open_menu.clear();
    const auto path = make_document(current_folder(window.app), from);
    if (path)
        open_studio_document(window, cx, *path);
    else if (path.error() == "NoFreeName")
        window.app.notice = translate("Could not find a free name");
    else
        window.app.notice =
            translate("Could not save: {error}", {{"error", translated_notice(path.error())}});
    cx.notify();
}

void choose_document(MainWindow& window, Cx& cx) {
    window.open_menu.clear();
    ui::Application::current().ask_for_files(
        {.title = translate("Choose a file"), .folder = current_folder(window.app)},
        cx.listen([](MainWindow& in, Cx& now, const std::vector<std::string>& paths) {
            // No paths means nothing was chosen, and the panel stays as it is. Of several paths
            // only the first is used.
            if (!paths.empty()) in.app.panel_wish = {"files", paths[0]};
            now.notify();
        }));
    cx.notify();
}

// Looking through a project.

constexpr size_t kMostRecent = 6;
// Entries count as soon as they are read, including those passed over, so the limit bounds the
// work and not the number of documents.
constexpr int kMostEntries = 6000, kMostDeep = 4;
constexpr std::string_view kPassedOver[] = {"dist",    "venv",        "build",   "target",      "vendor",
                                            "zig-out", "__pycache__", "Library", "node_modules"};

// Projects are full of these; below their own folder only whiteboards among them are documents to go on with.
bool is_seldom_meant(std::string_view name) {
    return is_one_of(lower_ascii(file_ending(name)), {"md", "htm", "html", "json"}) &&
           !lower_ascii(name).ends_with(".zelkboard.json");
}

}  // namespace

// Goes through the folders breadth first, so when the entry limit is reached it is the deeper ones
// that are left out. A cancelled search stops before the next folder and returns what it has found
// so far.
std::vector<RecentDocument> recent_documents(const std::string& folder, const Cancel& cancel) {
    struct Place {
        std::string path;
        int depth;
    };
    struct Found {
        timespec changed;
        RecentDocument document;
    };
    std::deque<Place> places{{folder, 0}};
    std::vector<Found> found;
    for (int entries = 0; !places.empty() && entries < kMostEntries && !cancel.requested();) {
        const Place place = std::move(places.front());
        places.pop_front();
        // A folder that can't be opened gives null; the loop below then has no rounds and the
        // search goes on with the next place.
        const std::unique_ptr<DIR, int (*)(DIR*)> open(::opendir(place.path.c_str()), ::closedir);
        // The limit is tested here as well, or one huge folder could go far beyond it.
        while (const dirent* entry = open && entries < kMostEntries ? ::readdir(open.get()) : nullptr) {
            ++entries;
            const std::string_view name = entry->d_name;
            // The leading dot also drops "." and "..", without which the search would go round in
            // circles.
            if (name.starts_with('.') || contains(kPassedOver, name)) continue;
            std::string path = join_path(place.path, name);
            struct stat status{};
            // Some file systems don't tell the type of an entry, and then lstat has to. Neither
            // way follows symbolic links, so a linked folder is not entered and a link to a parent
            // can't make a loop.
            if (entry->d_type == DT_UNKNOWN ? ::lstat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode)
                                            : entry->d_type == DT_DIR) {
                // The project itself has depth 0, so files in a/b/c/d are still seen and those in
                // a/b/c/d/e are not.
                if (place.depth < kMostDeep) places.push_back({std::move(path), place.depth + 1});
                continue;
            }
            // notes.md counts at the top of the project but not in sub/. The test by name comes
            // first and spares document_kind(), which may go by a file's first bytes.
            const auto kind = place.depth > 0 && is_seldom_meant(name) ? std::nullopt : document_kind(path);
            // stat follows links, so a link to a regular file counts, with the time of its target.
            if (kind && ::stat(path.c_str(), &status) == 0 && S_ISREG(status.st_mode))
                found.push_back({status.st_mtim, {std::move(path), *kind}});
        }
    }
    // Nanoseconds decide between files changed in the same second. Stable, so full ties keep the
    // order of the search, with shallower files first.
    std::ranges::stable_sort(found, [](const Found& a, const Found& b) {
        return std::pair(a.changed.tv_sec, a.changed.tv_nsec) >
               std::pair(b.changed.tv_sec, b.changed.tv_nsec);
    });
    found.resize(std::min(found.size(), kMostRecent));
    std::vector<RecentDocument> documents;
    for (Found& each : found) documents.push_back(std::move(each.document));
    return documents;
}

void look_for_recent_documents(MainWindow& window, Cx& cx) {
    auto& recent = window.memory.of<RecentDocuments>();
    const std::string folder = current_folder(window.app);
    // exchange returns the folder of the last search. For another project the old list is dropped
    // at once; for the same one it stays until the new list arrives.
    if (std::exchange(recent.folder, folder) != folder) recent.list.clear(), recent.looking = {};
    // The home folder is not searched as if it were a project. Slashes at the end are cut on both
    // sides, so "/home/me/" and "/home/me" are the same.
    if (folder.empty() || without_trailing_slashes(folder) == without_trailing_slashes(home_folder())) return;
    // The folder is captured by value because the search outlives this call.
    recent.looking = cx.run([folder](const Cancel& cancel) { return recent_documents(folder, cancel); },
                            [](MainWindow& in, Cx& now, std::vector<RecentDocument> list) {
                                in.memory.of<RecentDocuments>().list = std::move(list);
                                now.notify();
                            });
}

// Only reads the list and starts no search. Without a current folder there is nowhere to create a
// file, so just the "Open" part remains.
std::vector<Element> document_menu(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    std::vector<Element> rows;
    if (!current_folder(window.app).empty()) {
        rows.push_back(ui::menu_section_label(translate("Create"), theme));
        for (size_t i = 0; i < std::size(kTemplates); ++i) {
            const StudioKind& kind = studio_kind(kTemplates[i].kind);
            // Leaves out a kind that has no `open`. The ids keep the table's index, so they may
            // have gaps.
            if (!kind.open) continue;
            rows.push_back(menu_line(kind.icon, translate(kTemplates[i].label), theme)
                               .id("st-new" + std::to_string(i))
                               .on_click(cx.listen([i](MainWindow& in, Cx& now) {
                                   create_document(in, now, kTemplates[i]);
                               })));
        }
    }
    rows.push_back(ui::menu_section_label(translate("Open"), theme));
    const auto& recent = window.memory.of<RecentDocuments>();
    for (size_t i = 0; i < recent.list.size(); ++i) {
        const std::string& path = recent.list[i].path;
        rows.push_back(menu_line(studio_kind(recent.list[i].kind).icon, document_file_name(path), theme)
                           .id("st-near" + std::to_string(i))
                           .on_click(cx.listen([path](MainWindow& in, Cx& now) {
                               in.open_menu.clear();
                               in.app.panel_wish = {"files", path};
                               now.notify();
                           })));
    }
    rows.push_back(menu_line("folder-open", translate("Choose a file"), theme)
                       .id("st-pick")
                       .on_click(cx.listen(choose_document)));
    return rows;
}

}  // namespace zelk::app
