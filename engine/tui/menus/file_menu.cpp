/*
 * Offers files for the mention at the composer's cursor. update() takes the mention and starts the
 * reading of the file list and a search; show() puts the result in found_, which key() and view()
 * work on. The jobs write no member themselves: the closures they return do. A list that arrives
 * calls search() again, and so does a result for a path that has changed meanwhile. update() has
 * to follow each change of the composer, since accept() replaces the mention that query_ last saw.
 */
#include "engine/tui/menus/file_menu.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/sync/deadline.h"
#include "base/text/display.h"
#include "base/text/width.h"
#include "base/trace/trace.h"
#include "engine/tui/app/jobs.h"
#include "engine/tui/commands/command_table.h"
#include "engine/tui/composer/composer.h"
#include "engine/tui/menus/list_view.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"

namespace zelk::tui {
namespace {

using std::string_view;
using workspace::FoundFile;

constexpr int64_t kFreshMs = 5000;  // files that come and go are seen with the next mention after that

// Only these forms count: ".git" and "~x" are not explicit, "./x" and "~/x" are. An explicit path
// is looked up in its folder alone, not in the list, and its failure may raise an alert.
bool is_explicit(string_view typed) {
    return typed == "~" || typed == "." || typed == ".." || typed.starts_with('/') ||
           typed.starts_with("~/") || typed.starts_with("./") || typed.starts_with("../");
}

// Commands with arguments have lists of their own; the one for images takes a file.
bool is_other_command(string_view text) {
    text.remove_prefix(std::min(text.find_first_not_of(" \t"), text.size()));
    const CommandEntry* command = find_command(text.substr(0, text.find_first_of(" \t")));
    return command && command->argument != CommandEntry::Argument::none && command->name != "/image";
}

// A path in few columns: its folder may lose its middle, its name keeps its start.
class PathRow {
public:
    PathRow(const FoundFile& file, const Style& style) : file_(file), style_(style) {}

    Line fitted(int columns) {
        string_view path = file_.path;
        if (display_width(path) <= columns) {
            add(0, path.size());
            return std::move(line_);
        }
        // A folder's path ends in a slash. It is kept out of the search for the name, so
        // "src/menus/" splits after "src", and it is added last so that it is never cut.
        const size_t slash = file_.is_folder() ? 1 : 0;
        size_t name = path.substr(0, path.size() - slash).rfind('/');
        // A third of the row, held between 3 and 12, but no more than the folder is wide: 30
        // columns give it 10, 60 give it 12, and a folder "src" takes 3 in either.
        const int folder_columns =
            std::min({std::max(columns / 3, 3), 12,
                      name == string_view::npos ? 0 : display_width(path.substr(0, name))});
        // Here the folder is left out. Where the path has no slash before its name, name is npos
        // and name + 1 wraps to 0, the start of the path.
        if (folder_columns == 0 || columns < 8) {
            add_fitted(name + 1, path.size() - slash, columns - static_cast<int>(slash), true);
        } else {
            add_fitted(0, name, folder_columns, false);
            add(name, name + 1);
            add_fitted(name + 1, path.size() - slash, columns - static_cast<int>(slash) - 1 - folder_columns,
                       true);
        }
        add(path.size() - slash, path.size());
        return std::move(line_);
    }

private:
    void add(size_t start, size_t end) {
        Style strong = style_;
        strong.bold = true;
        // The offsets in matching have to ascend, for lower_bound() and for the single pass below.
        // They count bytes: one that falls anywhere inside a character makes all of it bold.
        auto match = std::ranges::lower_bound(file_.matching, start);
        while (start < end) {
            const size_t size = std::max<size_t>(width_step(file_.path, start).size, 1);
            const bool matches = match != file_.matching.end() && *match < start + size;
            while (match != file_.matching.end() && *match < start + size) ++match;
            append(line_, printable(string_view(file_.path).substr(start, size)), matches ? strong : style_);
            start += size;
        }
    }

    void add_fitted(size_t start, size_t end, int columns, bool keep_start) {
        string_view part = string_view(file_.path).substr(start, end - start);
        if (columns <= 0) return;
        if (display_width(part) <= columns) return add(start, end);
        // One column is for the ellipsis; the end gets a quarter of the others in a name, half in
        // a folder. With 21 columns a name keeps up to 15 in front and 5 behind, a folder 10 and
        // 10.
        const int after = keep_start ? (columns - 1) / 4 : (columns - 1) / 2;
        const size_t head = fit_columns(part, columns - 1 - after).size();
        size_t tail = head;
        while (tail < part.size() && display_width(part.substr(tail)) > after)
            tail += std::max<size_t>(width_step(part, tail).size, 1);
        add(start, start + head);
        append(line_, "…", style_);
        add(start + tail, end);
    }

    const FoundFile& file_;
    Style style_;
    Line line_;
};

}  // namespace

void FileMenu::update(const Composer& composer) {
    std::optional<MentionQuery> query;
    if (!composer.recalling() && !is_other_command(composer.shown()))
        query = mention_at(composer.shown(), composer.cursor());
    if (query == query_) {
        query_ = std::move(query);  // what follows the cursor may be another
        return;
    }
    // A mention is fresh when it begins elsewhere than the last one. More letters in the same one
    // keep the old results and selection on screen until show() brings the new.
    const bool fresh = query && (!query_ || query_->mention.start != query->mention.start);
    query_ = std::move(query);
    closed_ = answered_ = early_enter_ = locked_ = false;
    if (!query_ || fresh) {
        found_.clear();
        selected_ = first_ = 0;
    }
    if (!query_) {
        if (search_) search_->request();
        return;
    }
    if (fresh && (monotonic_ms() - read_at_ms_ > kFreshMs || folders_() != read_folders_)) read_files();
    search();
}

// What was there the last time is right in nearly everything, and at hand before the first letter.
void FileMenu::read_files() {
    if (reading_) return;
    reading_ = true;
    const bool first = !std::exchange(begun_, true);
    read_folders_ = folders_();
    auto take = [this](std::shared_ptr<const workspace::FileList> files) {
        if (files) files_ = std::move(files);
        if (query_) search();
    };
    auto started = jobs_.start(
        "files", [this, first, take, folders = read_folders_](const Cancel& cancel) -> Jobs::Done {
            // The first time, a stored list is handed over at once, and its closure starts the
            // real reading. reading_ has to be false by then, or read_files() would return at its
            // first line; begun_ is set already, so the second round skips this.
            if (first)
                if (auto files = workspace::FileList::stored(folders))
                    return [this, take, files = std::move(files)] {
                        reading_ = false;
                        take(files);
                        read_files();
                    };
            auto files = workspace::FileList::read(folders, cancel);
            if (!files) trace("tui", "no list of files: {}", files.error().name);
            return [this, take, files = std::move(files)] {
                reading_ = false;
                // A failure counts only while there is no older list. With one, take() gets null,
                // leaves files_ as it is and searches on.
                unreadable_ = !files && !files_;
                read_at_ms_ = monotonic_ms();
                take(files.value_or(nullptr));
            };
        });
    if (!started) reading_ = false;
}

// One search at a time: another one waits for the end of the one that nobody wants any more.
void FileMenu::search() {
    // The running search is asked to stop; its show() then sees that the path has changed and
    // searches for the new one.
    if (search_) return search_->request();
    const std::string& typed = query_->path;
    const bool in_folder = is_explicit(typed) || typed.contains('/');
    if (!files_ && !in_folder) return;  // begins when they are there
    search_ = Cancel();
    auto started =
        jobs_.start("find",
                    [this, folder = folders_().front(), typed, in_folder, files = files_,
                     cancel = *search_](const Cancel& ending) -> Jobs::Done {
                        Cancel::Callback end(ending, [&] { cancel.request(); });
                        Result<std::vector<FoundFile>> found;
                        if (in_folder) found = workspace::find_in_folder(folder, typed, cancel);
                        // "src/ma" is tried in the folder first, and in the list when that fails
                        // or finds nothing; "ma" goes to the list alone; "./ma" never gets there.
                        if (files && !is_explicit(typed) && (!found || found->empty()))
                            found = files->find(typed, cancel);
                        return [this, typed, found = std::move(found)] { show(typed, std::move(found)); };
                    });
    if (!started) search_.reset();
}

void FileMenu::show(string_view typed, Result<std::vector<FoundFile>> found) {
    // Has to come first, or the search() below would only ask a finished search to stop, and no
    // new one would begin.
    search_.reset();
    if (!query_) return;
    if (query_->path != typed) return search();
    // For an explicit path, a missing folder just leaves no matches, while other errors lock it.
    // For the rest a failure is quiet: open() is false as long as nothing is found.
    locked_ = !found && is_explicit(typed) && found.error() != "FileNotFound";
    quiet_ = !found && !is_explicit(typed);
    found_ = found ? std::move(*found) : std::vector<FoundFile>();
    std::erase_if(found_, [](const FoundFile& file) { return printable(file.path) != file.path; });
    answered_ = true;
    selected_ = first_ = 0;
}

bool FileMenu::key(const Key& key, Composer& composer) {
    using Kind = Key::Kind;
    if (!open() || key.shift || key.alt || key.ctrl) return false;
    switch (key.kind) {
        case Kind::escape: closed_ = true; return true;
        case Kind::tab: return accept(composer, false);
        case Kind::enter: return accept(composer, true);
        case Kind::up:
        case Kind::down:
            if (found_.empty()) return false;
            selected_ = (selected_ + (key.kind == Kind::up ? found_.size() - 1 : 1)) % found_.size();
            return true;
        default: return false;
    }
}

std::string_view FileMenu::alert() const {
    if (!open() || !found_.empty()) return {};
    if (locked_) return "Directory unavailable. tab to retry; esc to dismiss.";
    return unreadable_ ? "Files unavailable. tab to retry; esc to dismiss." : "";
}

bool FileMenu::accept(Composer& composer, bool by_enter) {
    if (!by_enter && !alert().empty()) {
        answered_ = false;
        locked_ ? search() : read_files();
        return true;
    }
    // enter is remembered for take_early_enter(), tab is just swallowed. When the list can't be
    // read, enter isn't held back and goes on to the composer.
    if (!answered_) {  // what is meant isn't there yet
        early_enter_ = by_enter && !unreadable_;
        return !unreadable_;
    }
    if (found_.empty()) return !by_enter;
    const FoundFile& file = found_[selected_];
    const bool opens = file.is_folder() && !by_enter;
    std::string path = file.path;
    // Found by "notes", a path "~notes" goes in as "./~notes", so the mention doesn't start with a
    // ~ that nobody typed.
    if (path.starts_with('~') && !query_->path.starts_with('~')) path.insert(0, "./");
    std::string text = mention_text(path, opens);
    const Mention mention = query_->mention;
    const std::string& shown = composer.shown();
    // The mention already reads like this, so enter has nothing to change here and is left to the
    // composer.
    if (by_enter && shown.compare(mention.start, mention.end - mention.start, text) == 0) return false;
    const bool blank = mention.end == shown.size() || !string_view(" \t\r\n").contains(shown[mention.end]);
    if (!opens && blank) text += ' ';
    composer.replace(mention.start, mention.end, text);
    // Has to come before closed_ is set, because update() clears it for a new query. After tab on
    // a folder it starts the search of what is inside.
    update(composer);
    closed_ = !opens;
    return true;
}

std::vector<Line> FileMenu::view(int columns, int rows, const Theme& theme) const {
    constexpr int kIndent = 2;
    std::vector<Line> lines;
    const int room = columns - kIndent;
    if (room <= 0 || rows <= 0) return lines;
    auto add = [&](Line row) {
        row.insert(row.begin(), {std::string(kIndent, ' '), {}, {}});
        lines.push_back(std::move(row));
    };
    if (found_.empty()) {
        string_view message = !answered_ && !unreadable_ ? "indexing files..."
                              : unreadable_              ? "unable to index files"
                                                         : "no matching files";
        add({{one_line(message, room), theme.dim, {}}});
        return lines;
    }
    const ListWindow window = list_window(found_.size(), selected_, first_, static_cast<size_t>(rows));
    first_ = window.first;
    for (size_t i = window.first; i < window.first + window.visible; ++i)
        add(PathRow(found_[i], i == selected_ ? theme.selection : theme.dim).fitted(room));
    if (window.below) add({{one_line(fmt::format("↓ {} more", window.below), room), theme.dim, {}}});
    return lines;
}

}  // namespace zelk::tui
