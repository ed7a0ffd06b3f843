// window_sample                  opens a window with every element in every state
// window_sample PREFIX           writes it to PREFIX-dark.png and PREFIX-light.png
// window_sample PREFIX chat      a conversation; "asking": one that waits for an answer
#include <cstdio>
#include <string>
#include <string_view>

#include "app/assets/assets.h"
#include "app/chat/transcript.h"
#include "base/files/file.h"
#include "tests/window/chat_sample.h"
#include "tests/window/sample.h"
#include "ui/application.h"

using namespace zelk;

namespace {

ui::Element chat_view(app::MainWindow& window, app::Cx& cx) {
    const ui::Theme& theme = cx.theme();
    return ui::column()
        .full()
        .fill(theme.bg)
        .text({.colour = theme.text, .size = 14, .font = ui::kSans, .weight = ui::Weight::normal})
        .child(app::transcript(window, cx));
}

}  // namespace

int main(int argc, char** argv) {
    app::use_carried_fonts();
    auto application = ui::Application::start({.headless = argc > 1, .asset = app::asset});
    if (!application) return std::puts("no display"), 1;
    (*application)->bind(ui::text_input_keys());
    (*application)->set_theme(ui::dark_sample_theme());
    auto sample = ui::Sample::make();
    ui::View view = ui::view_of(sample, ui::sample_view);
    auto main_window = ui::Entity<app::MainWindow>::make();
    if (argc > 2) {
        app::fill_with_sample(main_window.cell().value, std::string_view(argv[2]) == "asking");
        view = ui::view_of(main_window, chat_view);
    }
    auto window = (*application)->open({.title = "Sample"}, view);
    if (argc < 2) return (*application)->run();
    for (bool dark : {true, false}) {
        (*application)->set_theme(dark ? ui::dark_sample_theme() : ui::light_sample_theme());
        window->pass_time(std::chrono::milliseconds(300));
        std::string path = std::string(argv[1]) + (dark ? "-dark.png" : "-light.png");
        if (!replace_user_file(path, window->picture().png())) return std::puts("can't write the picture"), 1;
    }
}
