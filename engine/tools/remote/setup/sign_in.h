#pragma once
#include <optional>
#include <string>

#include "base/crypto/secret.h"

namespace zelk::tools::remote {

// Who uses the maker's platform: by BRANTEL_TOKEN, else as the maker's own command line has signed them in,
// whose files are only read.
struct SignIn {
    enum class State { usable, missing, expired } state = State::missing;
    Secret token;
};
SignIn read_sign_in();
bool has_environment_token();

// The team that this command line works with; empty: none, or its file can't be believed.
std::string team_of_tool();

}  // namespace zelk::tools::remote
