#pragma once

namespace zelk::cli {

// The program starts itself for work that needs a process of its own, and waits for it: these forms come
// before anything else in main. Returns when the command line has none of them.
void run_internal_form(int argc, char** argv);

}  // namespace zelk::cli
