#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <initializer_list>

#include "engine/cli/internal_modes.h"

#ifdef __SANITIZE_ADDRESS__
// The list of installed fonts hides its pointers from the search for leaks, and a thread that is just ending
// what it is about to free.
extern "C" const char* __lsan_default_suppressions() {
    return "leak:libfontconfig\nleak:__cxa_thread_atexit_impl";
}
#endif

// The program starts itself for some of its work. In a test that is the test program, which has another main:
// the inner forms run here, and commands such as `acp` in the program that lies beside it. Without this, it
// would run all tests once more for each of them. Tests that start the whole program find it by ZELK_PROGRAM.
__attribute__((constructor)) static void take_internal_form(int argc, char** argv) {
    zelk::cli::run_internal_form(argc, argv);
    char path[4096] = {};
    if (readlink("/proc/self/exe", path, sizeof path - 8) > 0)
        if (char* name = std::strrchr(path, '/')) std::strcpy(name + 1, "zelk");
    if (argc < 2 || argv[1][0] == '-') {
        setenv("ZELK_PROGRAM", path, 0);
        // Tests read what it says in English, whatever the desktop of who runs them speaks.
        for (const char* other : {"LC_ALL", "LC_MESSAGES", "LANGUAGE", "ZELK_LANG"}) unsetenv(other);
        setenv("LANG", "C.UTF-8", 1);
        return;
    }
    execv(path, argv);
    _exit(127);
}
