#include "engine/cli/internal_modes.h"

#include <string_view>

#include "engine/cli/foreground_session.h"
#include "engine/tools/shell/session_protocol.h"

namespace zelk::cli {

void run_internal_form(int argc, char** argv) {
    if (argc > 1 && argv[1] == tools::shell::kSessionForm) run_foreground_session({argv + 2, argv + argc});
}

}  // namespace zelk::cli
