#pragma once

namespace zelk::cli {

// Loads the window's module from beside the program and runs it to its end. Answers its status, that of a
// failure when this copy of the program came without the module.
int run_window(int argc, char** argv);

}  // namespace zelk::cli
