#include "engine/cli/internal_modes.h"

// The program starts itself for some of its work. In a test that is the test program, which has another main.
__attribute__((constructor)) static void take_internal_form(int argc, char** argv) {
    zelk::cli::run_internal_form(argc, argv);
}
