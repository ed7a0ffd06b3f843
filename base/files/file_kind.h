#pragma once
#include <string>

// What stands at a path. Where nobody may look, there is nothing.
namespace zelk {

bool is_there(const std::string& path);  // anything, also a link that leads nowhere
// Of these a link counts as what it leads to; `is_folder` is in file.h.
bool exists(const std::string& path);
bool is_file(const std::string& path);
bool is_program(const std::string& path);  // a file that we may run

}  // namespace zelk
