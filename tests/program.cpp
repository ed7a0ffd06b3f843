/*
 * Starts the program as a child in a home folder of its own. One method puts together words,
 * folder and environment; the other runs that to its end and throws if no result comes back.
 */
#include "tests/program.h"

#include <cstdlib>
#include <stdexcept>

namespace zelk::test {

Command Program::command(std::vector<std::string> words, std::vector<std::string> environment) const {
    const char* program = std::getenv("ZELK_PROGRAM");
    if (!program) throw std::runtime_error("ZELK_PROGRAM must name the program");
    words.insert(words.begin(), program);
    // A variable that isn't set here is left out, not passed on empty.
    for (const char* name : {"PATH", "ASAN_OPTIONS", "UBSAN_OPTIONS"}) {
        if (const char* value = std::getenv(name)) environment.push_back(std::string(name) + "=" + value);
    }
    // Comes after the caller's entries: a HOME among them stands first, and glibc's getenv takes
    // the first of two.
    environment.push_back("HOME=" + home.path());
    return {.argv = std::move(words), .cwd = home.path(), .environment = std::move(environment)};
}

RunResult Program::run(std::vector<std::string> words, std::vector<std::string> environment,
                       std::string_view input) const {
    auto result =
        zelk::run(command(std::move(words), std::move(environment)),
                  {.deadline = Deadline::in_ms(180'000), .out_bytes = 64 << 20}, Cancel::never(), input);
    if (!result) throw std::runtime_error(std::string(result.error().name));
    return std::move(*result);
}

}  // namespace zelk::test
