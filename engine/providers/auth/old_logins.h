#pragma once
#include "engine/providers/auth/login_store.h"

namespace zelk::providers {

// A login that isn't saved any more, or never will be: its tokens are revoked, at once or later.
void give_up_login(Account account, const Login& login);

}  // namespace zelk::providers
