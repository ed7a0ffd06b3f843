#include "ui/desktop/path_window.h"

#include "base/files/home.h"
#include "base/files/path.h"
#include "ui/input/text_input.h"
#include "ui/widgets/widgets.h"

namespace zelk::ui {
namespace {

struct PathQuestion {
    std::string title, button;
    Entity<TextInput> path = make_text_input({});
    Subscription submitted;
    std::function<void(std::vector<std::string>)> answer;
    std::weak_ptr<Window> window;

    void finish(bool chosen) {
        if (!answer) return;
        std::string text(path->text());
        if (text == "~" || text.starts_with("~/")) text.replace(0, 1, home_folder());
        std::vector<std::string> files;
        if (chosen && !text.empty()) files.push_back(std::move(text));
        std::exchange(answer, {})(std::move(files));
        if (auto open = window.lock()) open->close();
    }
};

Element path_view(PathQuestion& question, Cx<PathQuestion>& cx) {
    const Theme& theme = cx.theme();
    auto choose = cx.listen([](PathQuestion& self, Cx<PathQuestion>&) { self.finish(true); });
    return column()
        .full()
        .fill(theme.bg)
        .colour(theme.text)
        .padding(20)
        .gap(14)
        .child(text(question.title).weight(Weight::semibold))
        .child(text_field_box(text_input(question.path, cx), theme))
        .child(row()
                   .justify(Justify::end)
                   .child(text_button("choose", question.button, true, theme).on_click(std::move(choose))))
        .on_key(cx.listen([](PathQuestion& self, Cx<PathQuestion>&, KeyEvent& event) {
            if (event.key == "escape") self.finish(false);
        }));
}

}  // namespace

void ask_for_path(const FileQuestion& question, std::function<void(std::vector<std::string>)> answer) {
    auto state = Entity<PathQuestion>::make();
    state.update([&](PathQuestion& self, Cx<PathQuestion>& cx) {
        self.title = question.title;
        self.button = question.button.empty() ? "OK" : question.button;
        self.answer = std::move(answer);
        const std::string folder = question.folder.empty() ? home_folder() : question.folder;
        self.path.update(
            [&](TextInput& input, Cx<TextInput>&) { input.set_text(join_path(folder, question.name)); });
        self.submitted =
            cx.subscribe<Submitted>(self.path, [](PathQuestion& me, Cx<PathQuestion>&) { me.finish(true); });
    });
    auto window = Application::current().open(
        {.title = question.title, .width = 520, .height = 170, .resizable = false},
        view_of(state, path_view));
    state.update([&](PathQuestion& self, Cx<PathQuestion>&) { self.window = window; });
    window->focus(state->path->focus);
    window->on_close([state] {
        state.update([](PathQuestion& self, Cx<PathQuestion>&) { self.finish(false); });
        return true;
    });
}

}  // namespace zelk::ui
