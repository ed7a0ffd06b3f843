#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "engine/providers/auth/account.h"
#include "engine/providers/auth/teams.h"
#include "engine/providers/provider.h"

namespace zelk::providers {

struct SignInWishes {
    // brantel: stop at Stage::team before anything is saved, until choose_team(). Else the login gets the
    // team of the one that it replaces, or the one kept from an earlier one, or none.
    bool ask_team = false;
    // brantel: sign in for this team, which wants that. Unless the new login can use it, it is revoked and
    // the old one stays: SignedIn::saved is false, and `teams` tells why.
    std::string team_id;
    bool ask_consent_again = false;  // google
};

struct SignedIn {
    ResolvedCredential credential;  // empty where nothing was saved
    bool saved{};
    std::string label;        // google: the account's address, from outside
    std::vector<Team> teams;  // brantel
};

// One sign-in, from its start until the login is saved and the browser has its page. The work runs on a
// thread of its own; whoever shows it waits on the descriptor and asks for the state. Nobody opens the
// browser but he.
//
//            address is            code   paste()          time       errors of its own
//   brantel  where the code goes   yes    -                issuer's   AccessDenied, ExpiredToken,
//                                                                     TeamRequestFailed, InvalidTeamId
//   codex    for the browser       -      -                5 min      ChatGptAuthorizationFailed…
//   grok     for the browser       -      the code         5 min      GrokAuthorizationFailed…
//   google   for the browser       -      whole address    10 min     GoogleAuthorizationFailed,
//                                                                     GoogleAccessDenied, GoogleScopeMissing…
//   all      LoginTimedOut, CredentialPersistenceFailed, network errors
class SignIn {
public:
    // Nothing was asked yet: ClientIdMissing, GoogleClientNotConfigured, CredentialStorageUnavailable (the
    // login couldn't be saved), ChatGptOAuthCallbackPortUnavailable, InvalidE2E….
    static Result<SignIn> start(Account account, SignInWishes wishes = {});
    SignIn(SignIn&&) noexcept;
    SignIn& operator=(SignIn&&) noexcept;
    ~SignIn();  // gives up: nothing is saved any more, and tokens that come all the same are revoked

    enum class Stage {
        preparing,  // brantel: the address and the code aren't known yet
        waiting,    // for the person
        team,       // he has to choose one
        signed_in,  // and saved: take()
        failed
    };
    struct State {
        Stage stage{};
        std::string address, code;
        std::vector<Team> teams;     // at Stage::team
        std::optional<size_t> team;  // the one to offer first
        Error error;                 // when failed
    };
    State state() const;  // resets the descriptor
    int fd() const;       // readable since the state changed

    // InvalidGrokAuthorizationCode, InvalidGoogleCallbackUrl, GoogleOAuthStateMismatch (of an earlier
    // sign-in): the sign-in goes on. NothingToPaste: not in this flow, or not any more.
    Result<void> paste(std::string_view text);
    void choose_team(std::optional<size_t> team);  // nothing: a login without one

    // What it came to, once: SignInUnfinished before the end, then the error of the state.
    Result<SignedIn> take();

private:
    struct Work;
    explicit SignIn(std::shared_ptr<Work> work) : work_(std::move(work)) {}
    std::shared_ptr<Work> work_;
};

}  // namespace zelk::providers
