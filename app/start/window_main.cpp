#include "app/start/window_main.h"

#include <cstdio>

#include "ui/application.h"

namespace zelk::app {

int window_main(int, char**) {
    auto application = ui::Application::start({});
    if (!application) {
        std::fputs("zelk: no display to open a window on\n", stderr);
        return 1;
    }
    (*application)->open({.title = "Zelk"}, [](const ui::Context& cx) {
        return ui::column().full().fill(cx.theme().bg).centred().child(ui::text("Zelk"));
    });
    return (*application)->run();
}

}  // namespace zelk::app
