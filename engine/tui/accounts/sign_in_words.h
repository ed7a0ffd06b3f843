#pragma once
#include "base/error.h"
#include "engine/providers/auth/account.h"
#include "engine/tui/render/notice_rows.h"

namespace zelk::tui {

// What the person reads about a sign-in that came to nothing. `turn_waits`: for it; its prompt is still
// there.
Notice sign_in_failure(providers::Account account, const Error& error, bool turn_waits);

}  // namespace zelk::tui
