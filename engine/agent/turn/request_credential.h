#pragma once
#include "engine/agent/turn/running_turn.h"

namespace zelk::agent {

// What a step's requests authenticate with. A long turn outlives its token, and somebody may have signed in
// again, here or in another process. CredentialAuthorityChanged: to another account or team.
class RequestCredential {
public:
    explicit RequestCredential(RunningTurn& turn) : turn_(turn) {}

    // Ahead of a request, which goes out with what there is where nothing better is found.
    Result<void> renew();
    // After a refusal: whether another try makes sense.
    Result<bool> replace(const providers::ModelFailure& refusal);
    bool replaced{};  // tried since the last wait: a second refusal is one for the person

    bool somebody_signed_in() const;
    // Nothing: it can go out. Else what a request comes to that has no login yet.
    std::optional<providers::ModelFailure> missing();

    // What the person should know of a refusal. One of the credential has its sentence from now on.
    SessionText explain(providers::ModelFailure& refusal) const;
    void tell_team();  // it may have been refused because of the one that it was for

private:
    Result<std::optional<providers::ResolvedCredential>> newer(providers::RefreshPolicy policy) const;

    RunningTurn& turn_;
    Error trouble_;  // why there is no newer token
    bool team_told_{};
};

}  // namespace zelk::agent
