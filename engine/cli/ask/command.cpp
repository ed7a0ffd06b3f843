#include "engine/cli/ask/command.h"

#include "engine/cli/dispatch.h"

namespace zelk::cli {

Result<int> run_ask(const Invocation& invocation) { return not_in_this_build(invocation.command.name); }

}  // namespace zelk::cli
