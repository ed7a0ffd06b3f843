#pragma once
#include <functional>
#include <string>

#include "engine/providers/auth/login_store.h"

namespace zelk::providers {

// Brantel's sign-in: the person types a code on a page, wherever he has a browser, and we ask until he has
// done so. `show` gets the page and the code. The login has no team yet. `given_up` ends the wait, `stop` a
// request that is out, too.
Result<Login> sign_in_by_device(const Issuer& issuer, const std::string& team_id,
                                const std::function<void(std::string address, std::string code)>& show,
                                const Cancel& given_up, const Cancel& stop);

}  // namespace zelk::providers
