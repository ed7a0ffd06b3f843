/*
 * Shows a window to choose a path in: a text field above a list of the folder's content. The
 * field's text leads: clicks only write to it, and each change of it runs `follow`, which reads
 * the folder named there if it is a new one. The list shows those names that fit what is typed
 * after the last slash. `choose` looks at the text and either enters a folder, fills in a name,
 * shows a problem or calls `finish`. Cancel, Escape and closing the window reach `finish` with an
 * empty list.
 */
#include "ui/desktop/path_window.h"

#include <algorithm>
#include <filesystem>
#include <tuple>

#include "base/files/home.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "ui/input/text_input.h"
#include "ui/widgets/widgets.h"

namespace zelk::ui {
namespace {

constexpr float kRowHeight = 28;

struct Found {
    std::string name;
    bool is_folder;
};

// Folders first, each kind by its name.
std::vector<Found> look_into(const std::string& folder, bool with_files, const Cancel& stop) {
    std::vector<Found> found;
    std::error_code error;
    // With an error code nothing throws here: a folder that can't be read gives an empty list, and
    // an error on the way keeps the names found so far.
    for (std::filesystem::directory_iterator at(folder, error), end; !error && at != end;
         at.increment(error)) {
        if (stop.requested()) return {};
        // Kept apart from `error`, so that one entry that can't be looked at counts as a file and
        // doesn't end the loop.
        std::error_code unknown;
        const bool is_folder = at->is_directory(unknown);
        if (is_folder || with_files) found.push_back({at->path().filename().string(), is_folder});
    }
    // False sorts before true, hence the negation for folders. Case is ignored until two names
    // differ in nothing else: "A.txt", "a.txt", "b.txt".
    std::ranges::sort(found, {}, [](const Found& each) {
        return std::tuple(!each.is_folder, lower_ascii(each.name), each.name);
    });
    return found;
}

// Adds a slash only where none is, so "/" and "b" give "/b". An empty name gives the folder with
// its slash, the form in which `follow` recognises a folder.
std::string inside(std::string folder, std::string_view name) {
    if (!folder.ends_with('/')) folder += '/';
    return folder.append(name);
}

struct PathQuestion {
    FileQuestion asked;
    std::function<void(std::vector<std::string>)> answer;
    std::weak_ptr<Window> window;
    Entity<TextInput> path = make_text_input({});
    std::vector<Subscription> subscriptions;

    std::string folder;        // whose content shows
    std::vector<Found> there;  // all of it
    std::string clicked;  // the path as a click left it; what is typed after that chooses among the names
    Phrase problem;
    Task looking;
    Scroll scroll;

    std::string typed() const {
        std::string text(path->text());
        // Only one's own home is put in: "~/a" changes, "~b" stays as it is.
        if (text == "~" || text.starts_with("~/")) text.replace(0, 1, home_folder());
        return text;
    }

    std::vector<Found> shown() const {
        const std::string text = typed();
        // "/home/a/Rep" gives "rep". Without a slash rfind gives npos, which plus 1 is 0, so the
        // whole text is the name.
        std::string name = lower_ascii(text.substr(text.rfind('/') + 1));
        // A clicked name would hide all others, and a name to save under is usually new, so
        // neither narrows the list.
        if (text == clicked || asked.kind == FileQuestion::save) name.clear();
        std::vector<Found> fitting;
        for (const Found& each : there)
            if (each.name.starts_with('.') == name.starts_with('.') && lower_ascii(each.name).contains(name))
                fitting.push_back(each);
        return fitting;
    }

    void go_to(std::string place) {
        // Set before the field changes, so that `shown` already takes the new text for a click.
        clicked = std::move(place);
        path.update([&](TextInput& input, Cx<TextInput>& cx) {
            input.set_text(clicked);
            cx.notify();
        });
    }

    void enter(const std::string& into) {
        const std::string text = typed();
        // When saving, the typed name moves along: "/a/x.txt" entering "/b" becomes "/b/x.txt".
        // Otherwise the text becomes "/b/".
        go_to(inside(into, asked.kind == FileQuestion::save ? text.substr(text.rfind('/') + 1) : ""));
    }

    void follow(Cx<PathQuestion>& cx) {
        problem = {};
        const std::string text = typed();
        // Everything up to the last slash: "/home/a/rep" gives "/home/a/". Typing on in the same
        // folder leaves this as it is, so nothing is read again.
        std::string now = text.substr(0, text.rfind('/') + 1);
        if (now == folder) return;
        folder = now;
        scroll.to({});
        looking = cx.run([now, files = asked.kind == FileQuestion::open_files](
                             const Cancel& stop) { return look_into(now, files, stop); },
                         [](PathQuestion& self, Cx<PathQuestion>& then, std::vector<Found> found) {
                             self.there = std::move(found);
                             then.notify();
                         });
    }

    void choose() {
        std::string text = typed();
        std::error_code error;
        const bool is_folder = std::filesystem::is_directory(text, error);
        // A few letters of a name are enough where nothing else has them.
        const std::vector<Found> fitting = shown();
        // With "/home/a/rep" typed and just "report.txt" fitting, this fills in the full name and
        // waits for a second press; a folder is entered. Saving is left out, as its name needn't
        // exist.
        if (asked.kind != FileQuestion::save && !std::filesystem::exists(text, error) && fitting.size() == 1)
            return fitting[0].is_folder ? enter(folder + fitting[0].name) : go_to(folder + fitting[0].name);
        if (asked.kind == FileQuestion::open_folder && !is_folder) {
            problem = "There is no folder with this name."_t;
        } else if (asked.kind == FileQuestion::open_files && is_folder) {
            // Where a file is wanted, a folder is a step on the way and not an answer.
            enter(text);
        } else if (asked.kind == FileQuestion::open_files && !std::filesystem::exists(text, error)) {
            problem = "There is no file with this name."_t;
        } else if (text.empty() || (asked.kind == FileQuestion::save && text.ends_with('/'))) {
            problem = "A name is missing."_t;
        } else {
            while (text.size() > 1 && text.ends_with('/')) text.pop_back();
            // The path goes out without slashes at its end, so "/home/a/" becomes "/home/a", but
            // "/" stays.
            finish({std::move(text)});
        }
    }

    void finish(std::vector<std::string> files) {
        // `answer` is emptied before it is called, so it runs once, even when closing the window
        // leads back here.
        if (!answer) return;
        std::exchange(answer, {})(std::move(files));
        if (auto open = window.lock()) open->close();
    }
};

Element path_row(std::string id, std::string_view name, std::string label, const Theme& theme) {
    Element line = menu_row(std::move(id), std::move(label), false, theme);
    line.children.insert(line.children.begin(), icon(name, 15, theme.text_muted));
    return line;
}

Element path_list(PathQuestion& question, Cx<PathQuestion>& cx) {
    const Theme& theme = cx.theme();
    const std::vector<Found> fitting = question.shown();
    const std::string& folder = question.folder;
    // "/" has nothing above it and gets no such row. Where there is one, the names begin at row 1,
    // hence `i - above` below.
    const size_t above = folder.size() > 1 ? 1 : 0;  // the row that leads up
    // Rows are made when they show, after this view.
    auto row_at = [theme, cx, fitting, folder, above](size_t i) {
        if (i < above)
            return path_row("up", "arrow-up", "..", theme)
                .on_click(cx.listen([folder](PathQuestion& self, Cx<PathQuestion>& now) {
                    // The search starts before the closing slash: "/home/a/" finds the slash in
                    // front of "a" and gives "/home/".
                    self.enter(folder.substr(0, folder.rfind('/', folder.size() - 2) + 1));
                    now.notify();
                }));
        const Found& found = fitting[i - above];
        // The prefix keeps the id of a file called "up" apart from that of the row that leads up.
        return path_row("there/" + found.name, found.is_folder ? "folder" : "file", found.name, theme)
            .on_click(cx.listen([path = folder + found.name, is_folder = found.is_folder](
                                    PathQuestion& self, Cx<PathQuestion>& now, PointerEvent& event) {
                // A folder opens at the first click. A file is only written into the field by it,
                // and the second click chooses it.
                if (is_folder)
                    self.enter(path);
                else if (event.clicks > 1)
                    self.choose();
                else
                    self.go_to(path);
                now.notify();
            }));
    };
    return rows(question.scroll, fitting.size() + above, kRowHeight, std::move(row_at)).fill_rest();
}

Element path_view(PathQuestion& question, Cx<PathQuestion>& cx) {
    const Theme& theme = cx.theme();
    // Takes a plain function pointer, so what is passed in can't capture anything and works on
    // `self` alone.
    auto on = [&](void (*act)(PathQuestion&)) {
        return cx.listen([act](PathQuestion& self, Cx<PathQuestion>& now) {
            act(self);
            now.notify();
        });
    };
    auto cancel = on([](PathQuestion& self) { self.finish({}); });
    return column()
        .full()
        .fill(theme.bg)
        .colour(theme.text)
        .text_size(13)
        .padding(20)
        .gap(12)
        .child(text_field_box(text_input(question.path, cx), theme).rigid())
        .child(path_list(question, cx))
        .child(row()
                   .rigid()
                   .gap(8)
                   .align(Align::center)
                   .child(text(translate(question.problem)).colour(theme.red).fill_rest())
                   .child(text_button("cancel", translate("Cancel"), false, theme).on_click(cancel))
                   .child(text_button("choose", question.asked.button, true, theme)
                              .on_click(on([](PathQuestion& self) { self.choose(); }))))
        .on_key(cx.listen([](PathQuestion& self, Cx<PathQuestion>&, KeyEvent& event) {
            if (event.key == "escape") self.finish({});
        }));
}

}  // namespace

void ask_for_path(const FileQuestion& question, std::function<void(std::vector<std::string>)> answer) {
    auto state = Entity<PathQuestion>::make();
    state.update([&](PathQuestion& self, Cx<PathQuestion>& cx) {
        self.asked = question;
        if (question.title.empty())
            self.asked.title = translate(question.kind == FileQuestion::open_files    ? "Choose a file"_t
                                         : question.kind == FileQuestion::open_folder ? "Choose folder"_t
                                                                                      : "Save as a file"_t);
        if (question.button.empty()) self.asked.button = "OK";
        self.answer = std::move(answer);
        self.subscriptions.push_back(cx.observe(self.path, [](PathQuestion& me, Cx<PathQuestion>& now) {
            me.follow(now);
            now.notify();
        }));
        self.subscriptions.push_back(
            cx.subscribe<Submitted>(self.path, [](PathQuestion& me, Cx<PathQuestion>& now) {
                me.choose();
                now.notify();
            }));
        self.go_to(inside(question.folder.empty() ? home_folder() : question.folder, question.name));
        // Starts reading the first folder. If the observer runs for the same text, it finds the
        // folder unchanged and stops early.
        self.follow(cx);
    });
    auto window = Application::current().open(
        {.title = state->asked.title, .width = 560, .height = 460, .min_width = 360, .min_height = 280},
        view_of(state, path_view));
    // Known only now, since the window is opened with a view of this state. The reference is weak
    // because the window's close handler holds the state, and the two would otherwise keep each
    // other.
    state.update([&](PathQuestion& self, Cx<PathQuestion>&) { self.window = window; });
    window->focus(state->path->focus);
    // Closing the window counts as cancelling, so whoever asked still gets an answer. After a
    // choice was made this does nothing.
    window->on_close([state] {
        state.update([](PathQuestion& self, Cx<PathQuestion>&) { self.finish({}); });
        return true;
    });
}

}  // namespace zelk::ui
