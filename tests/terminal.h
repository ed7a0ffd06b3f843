#pragma once
#include <string>
#include <string_view>

#include "base/files/fd.h"

namespace zelk::test {

// A terminal as a person has it: what a program writes there can be read, and what is typed reaches it.
class Terminal {
public:
    Terminal();
    int program_end() const { return program_.get(); }  // for the program's standard streams
    void close_program_end() { program_.reset(); }      // ours, once the program has it

    void type(std::string_view keys);
    // Everything written so far, at the latest when `text` is among it, the program has gone, or a minute has
    // passed.
    const std::string& read_until(std::string_view text);

private:
    Fd program_, ours_;
    std::string seen_;
};

}  // namespace zelk::test
