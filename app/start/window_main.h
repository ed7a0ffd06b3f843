#pragma once

namespace zelk::app {

// Opens the application's window and runs until it is closed. Answers the exit status of the process.
int window_main(int argc, char** argv);

}  // namespace zelk::app
