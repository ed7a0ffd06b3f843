#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "ui/action.h"
#include "ui/element.h"
#include "ui/state/cx.h"
#include "ui/theme.h"
#include "ui/window/window.h"

namespace zelk::ui {

struct ApplicationOptions {
    std::string id = "zelk";  // the desktop's name for it: its entry, its icon
    std::string name = "Zelk";
    // Windows paint into memory; time, events and answers of dialogs are given by tests.
    bool headless = false;
    // The content of a carried file, as "icons/plus.svg"; empty where there is none.
    std::function<std::string_view(std::string_view path)> asset;
};

struct MenuItem {
    std::string label, action;  // both empty: a line between groups
};
struct Menu {
    std::string title;
    std::vector<MenuItem> items;
};

struct FileQuestion {
    enum Kind : uint8_t { open_files, open_folder, save } kind = open_files;
    bool several = false;
    std::string title, button, folder, name;
};

// The one application of the process: made first, on the main thread, which is then the thread of all
// windows, states and functions of this toolkit.
class Application {
public:
    // NoDisplay when the desktop can't be reached.
    static Result<std::unique_ptr<Application>> start(ApplicationOptions options);
    virtual ~Application() = default;
    static Application& current();

    virtual int run() = 0;  // until `quit`, or the last window closed
    virtual void quit() = 0;
    // Runs before the end, in order, while work that they wait for can still come back.
    virtual void on_quit(std::function<void()> f) = 0;

    virtual void set_theme(const Theme& theme) = 0;
    virtual void set_motion(bool wanted) = 0;
    virtual bool desktop_is_dark() const = 0;
    virtual void on_desktop_colours(std::function<void()> f) = 0;

    virtual std::shared_ptr<Window> open(WindowOptions options, View view) = 0;
    virtual std::vector<std::shared_ptr<Window>> windows() const = 0;
    virtual std::vector<Box> displays() const = 0;  // the first one first; places as those of windows
    virtual void on_displays_changed(std::function<void()> f) = 0;  // one came, went or has another size

    virtual void bind(std::span<const Binding> bindings) = 0;
    // For actions that no element takes.
    virtual void on_action(std::string name, ActionListener f) = 0;
    virtual void set_menus(std::vector<Menu> menus) = 0;  // shown where the desktop has a place for them

    virtual std::string clipboard_text() const = 0;
    virtual Image clipboard_image() const = 0;
    virtual void copy(std::string text) = 0;
    // `answer` gets the chosen paths, none when it was cancelled.
    virtual void ask_for_files(FileQuestion question,
                               std::function<void(std::vector<std::string>)> answer) = 0;
    // For tests: what the next question for files is answered with.
    virtual void answer_next_question(std::vector<std::string> files) = 0;
};

}  // namespace zelk::ui
