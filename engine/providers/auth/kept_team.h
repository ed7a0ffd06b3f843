#pragma once
#include <string>
#include <string_view>

#include "base/files/folder.h"

namespace zelk::providers {

// The team that a login had which is gone: the next sign-in gets it again. Empty texts: not known.
struct KeptTeam {
    std::string id, slug;
};
KeptTeam read_kept_team();  // what is wrong with the file is only traced
void write_kept_team(const Folder& state, const KeptTeam& team);  // with neither of use: removes the file

bool is_team_name(std::string_view text);  // of an id or a slug: up to 128 letters, digits, "_" and "-"

}  // namespace zelk::providers
