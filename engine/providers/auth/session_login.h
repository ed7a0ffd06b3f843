#pragma once
#include <optional>

#include "engine/providers/provider.h"

namespace zelk::providers {

// Whose login a session's requests go out with. Another one that is merely found on the disk must not pay for
// them unasked; one that the person chose in this process counts.
class SessionLogin {
public:
    // Whether the session goes on with it. Of another account or team that is said once.
    bool take(const ResolvedCredential& next);
    void forget() { known_.reset(); }

private:
    std::optional<ResolvedCredential> known_;  // without its token
    unsigned choices_ = 0;                     // that had been made by then
};

void note_login_choice();  // the person signed in or out here, or chose a team or a credential

}  // namespace zelk::providers
