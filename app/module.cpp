#include "app/desktop_control/overlay.h"
#include "app/start/window_main.h"
#include "base/process/crash_record.h"
#include "base/process/live_children.h"
#include "base/process/own_forms.h"
#include "base/trace/trace.h"

// The one door of the module that `zelk` loads when a window is asked for. The module has a copy of `base`
// that is its own, with its own children and trace.
extern "C" __attribute__((visibility("default"))) int zelk_window_main(int argc, char** argv) {
    zelk::record_crashes();
    zelk::end_children_on_signals();
    zelk::start_trace();
    const int status = argc > 1 && argv[1] == zelk::kOverlayForm ? zelk::app::run_overlay()
                                                                 : zelk::app::window_main(argc, argv);
    zelk::end_live_children();
    zelk::stop_trace();
    return status;
}
