#pragma once

namespace zelk::cli {

// The whole life of the process behind `main`: makes it safe to run in, reads the command line, runs what it
// asks for, and ends the process with the status of that.
[[noreturn]] void run_program(int argc, char** argv);

}  // namespace zelk::cli
