#pragma once
#include <string>

#include "base/process/environment.h"

namespace zelk::test {

// A program of the same build: it lies beside the tests.
inline std::string built_program(const std::string& name) {
    const std::string& own = own_program();
    return own.substr(0, own.rfind('/') + 1) + name;
}

}  // namespace zelk::test
