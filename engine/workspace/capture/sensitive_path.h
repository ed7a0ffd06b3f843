#pragma once
#include <string_view>

namespace zelk::workspace {

// Whether a file of that name mostly holds passwords or keys, as ".env" and "id_rsa" do. It is never opened.
bool is_sensitive_path(std::string_view path);

}  // namespace zelk::workspace
