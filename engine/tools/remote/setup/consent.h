#pragma once
#include <string>
#include <string_view>

#include "base/files/folder.h"
#include "engine/tools/remote/setup/config.h"

namespace zelk::tools::remote {

// What is kept of a repository lies in a folder of this name: it is another one for another person.
std::string repository_key(std::string_view user_id, std::string_view root);

// Whether the person agreed that this repository is copied to that team and project. What can't be read is no
// yes.
bool has_consent(const std::string& states, const std::string& key, const RemoteTarget& target);
Result<void> write_consent(const Folder& states, const std::string& key, const RemoteTarget& target);

}  // namespace zelk::tools::remote
