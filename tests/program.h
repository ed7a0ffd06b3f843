#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "base/process/child.h"
#include "tests/temp_folder.h"

namespace zelk::test {

// The real program, that of the same build unless ZELK_PROGRAM names another, with a home folder of its own.
class Program {
public:
    // How to start it. Nothing of our environment but PATH reaches it; HOME is the home folder.
    Command command(std::vector<std::string> words, std::vector<std::string> environment = {}) const;

    // Runs it to its end; three minutes are the most.
    RunResult run(std::vector<std::string> words, std::vector<std::string> environment = {},
                  std::string_view input = {}) const;

    TempFolder home;
};

}  // namespace zelk::test
