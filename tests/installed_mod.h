#pragma once
#include <string>
#include <string_view>

#include "tests/temp_folder.h"

namespace zelk::test {

// A mod as it lies below `home`/`state`mods once it is installed. `manifest`: more members of its mod.json,
// each with a comma in front. `version`: the last digit of its folder's name. Answers its files' folder,
// below the home folder.
std::string install_mod(const TempFolder& home, const std::string& name, std::string_view manifest = {},
                        char version = '0', const std::string& state = {});

}  // namespace zelk::test
