/*
 * Loads a shared module from the program's own folder, hands it the arguments and passes its
 * status back; a failure before that prints its reason and gives 1.
 */
#include "engine/cli/window.h"

#include <dlfcn.h>
#include <unistd.h>

#include <string>

#include "base/files/path.h"
#include "base/process/environment.h"
#include "engine/cli/console.h"

namespace zelk::cli {
namespace {

constexpr std::string_view kModule = "zelk-window.so";

int refuse(std::string_view why) {
    (void)write_err("zelk: " + std::string(why) + "\n");
    return 1;
}

}  // namespace

int run_window(int argc, char** argv) {
    if (own_program().empty()) return refuse("the program's own folder can't be found");
    const std::string path = join_path(parent_path(own_program()), kModule);
    if (::access(path.c_str(), F_OK) != 0)
        return refuse("this copy has no window: " + std::string(kModule) + " isn't beside the program");
    // RTLD_NOW binds the module's symbols here, so one that can't be resolved gives a message now
    // instead of a failure in the middle of the run.
    void* module = ::dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
    auto* start =
        module ? reinterpret_cast<int (*)(int, char**)>(::dlsym(module, "zelk_window_main")) : nullptr;
    if (!start) return refuse("the window can't be loaded: " + std::string(::dlerror()));
    return start(argc, argv);
}

}  // namespace zelk::cli
