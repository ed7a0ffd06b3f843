// window_sample             opens a window with every element in every state
// window_sample PREFIX      writes it to PREFIX-dark.png and PREFIX-light.png
#include <cstdio>
#include <string>

#include "base/files/file.h"
#include "tests/window/sample.h"
#include "ui/application.h"

using namespace zelk;

int main(int argc, char** argv) {
    auto application = ui::Application::start({.headless = argc > 1});
    if (!application) return std::puts("no display"), 1;
    (*application)->bind(ui::text_input_keys());
    (*application)->set_theme(ui::dark_sample_theme());
    auto sample = ui::Sample::make();
    auto window = (*application)->open({.title = "Sample"}, ui::view_of(sample, ui::sample_view));
    if (argc < 2) return (*application)->run();
    for (bool dark : {true, false}) {
        (*application)->set_theme(dark ? ui::dark_sample_theme() : ui::light_sample_theme());
        std::string path = std::string(argv[1]) + (dark ? "-dark.png" : "-light.png");
        if (!replace_user_file(path, window->picture().png())) return std::puts("can't write the picture"), 1;
    }
}
