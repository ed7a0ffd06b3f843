#include "app/start/window_main.h"

// The one door of the module that `zelk` loads when a window is asked for.
extern "C" __attribute__((visibility("default"))) int zelk_window_main(int argc, char** argv) {
    return zelk::app::window_main(argc, argv);
}
