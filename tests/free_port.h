#pragma once
#include <cstdint>

namespace zelk::test {

// For a program that has to be told its port. Nobody has it, nor gets it meanwhile: the system gives out only
// higher ones.
uint16_t free_port();

}  // namespace zelk::test
