/*
 * Compares the first argument with the words by which the program starts itself and hands the
 * remaining arguments to the matching routine. For the last three forms the exact argument count
 * is part of the match, so a wrong count runs none of them.
 */
#include "engine/cli/internal_modes.h"

#include <unistd.h>

#include <string>
#include <vector>

#include "base/process/orphans.h"
#include "base/svg/draw_svg.h"
#include "base/trace/trace.h"
#include "engine/cli/foreground_session.h"
#include "engine/extensions/mcp/owner/find_owner.h"
#include "engine/extensions/mcp/owner/owner_process.h"
#include "engine/tools/remote/runner.h"
#include "engine/tools/shell/session_protocol.h"

namespace zelk::cli {

void run_internal_form(int argc, char** argv) {
    if (argc > 1 && argv[1] == tools::shell::kSessionForm) run_foreground_session({argv + 2, argv + argc});
    if (argc > 1 && argv[1] == tools::remote::kRunnerForm) {
        const std::vector<std::string> words(argv + 2, argv + argc);
        const int status = tools::remote::run_runner(words);
        // _exit runs no atexit handlers or static destructors, so the trace has to be stopped
        // before it.
        stop_trace();
        _exit(status);
    }
    if (argc == 2 && argv[1] == kOrphanGuardForm) run_orphan_guard();
    if (argc == 4 && argv[1] == kDrawSvgForm) run_draw_svg(argv[2], argv[3]);
    if (argc == 3 && argv[1] == extensions::mcp::kOwnerForm) extensions::mcp::run_owner_process(argv[2]);
}

}  // namespace zelk::cli
