#pragma once
#include <string>

namespace zelk::agent {

// The kinds, sizes and counts in a call's arguments, for the trace: never a name or a value.
// <object_fields=2 values=[<string_bytes=5>,<number>]>
std::string argument_shape(const std::string& arguments_json);

}  // namespace zelk::agent
