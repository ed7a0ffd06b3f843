/*
 * Links a registry to the saved sign-ins: it turns a saved login into the token that a connection
 * uses, and has old ones renewed. A lookup answers its caller directly. A renewal runs on a thread
 * of its own and reports later through with_registry_, as refresh_ended with the server's key. A
 * renewed login that couldn't be saved stays in unsaved_ for the next renewal of that server.
 */
#include "engine/extensions/mcp/auth/renewals.h"

#include "base/trace/trace.h"
#include "engine/extensions/mcp/auth/challenge.h"
#include "engine/extensions/mcp/auth/credentials.h"

namespace zelk::extensions::mcp {
namespace {

HttpLink::Token token_of(const SavedSignIn& login) {
    HttpLink::Token token{.access = login.access,
                          .old_at_ms = {},
                          .can_refresh = !login.refresh.empty(),
                          .lacks_access = !login.more_scopes.empty()};
    // Old a little before it expires: an expiry at 1,000,000 with early_ms at 30,000 gives
    // 970,000. Without an expiry old_at_ms stays empty.
    if (login.expires_at_ms) token.old_at_ms = *login.expires_at_ms - login.early_ms;
    return token;
}

HttpLink::Token lost_token(const std::string& server, const LostSignIn& lost) {
    HttpLink::Token none;
    const bool login = lost.problem == LoginProblem::login_refused;
    BearerChallenge said;
    said.error = lost.code;
    none.problem = lost.problem;
    // The words depend on who refused: the server itself, which didn't take the login, or the
    // sign-in server, which didn't renew it.
    none.lost = login ? describe_refused_login(server, said, lost.at_ms)
                      : describe_refused_renewal(lost.code, lost.status, lost.at_ms);
    return none;
}

}  // namespace

Registry::SignIns Renewals::hooks() {
    return {.saved =
                [](const Launch& launch) {
                    auto login = load_sign_in(sign_in_key(launch));
                    if (login && *login) return token_of(**login);
                    HttpLink::Token none;
                    // An unreadable store and a missing login are told apart: the first fills
                    // `unread`, the second fills `problem` and `lost` if it is known how the login
                    // ended.
                    if (!login) {
                        trace("mcp", "no saved login for {}: {}", launch.name, login.error().name);
                        none.unread = words_for_unread_store(login.error());
                    } else if (const auto lost = lost_sign_in(sign_in_key(launch))) {
                        none = lost_token(launch.name, *lost);
                    }
                    return none;
                },
            .refresh = [this](const Launch& launch, const Secret& old) { renew(launch, old); },
            .wants_scopes =
                [this](const Launch& launch, const std::vector<std::string>& scopes) {
                    auto noted = Thread::start("mcp-scopes", [key = sign_in_key(launch), scopes] {
                        if (auto saved = note_wanted_scopes(key, scopes); !saved)
                            trace("mcp", "wanted scopes aren't noted: {}", saved.error().name);
                    });
                    if (noted) notes_[key_text(launch)] = *std::move(noted);
                }};
}

void Renewals::renew(const Launch& launch, const Secret& old) {
    const std::string key = key_text(launch);
    // References into a std::map stay good when other keys are added, so the thread can keep its
    // entry while this one starts renewals for other servers.
    auto work = [this, key, launch, old, &unsaved = unsaved_[key]] {
        auto login = renew_sign_in(sign_in_key(launch), old, unsaved, cancel_);
        auto how = TokenGate::Refresh::ok;
        HttpLink::Token token;
        std::string why;
        if (login) {
            token = token_of(*login);
            // Still a success: the token works, and `why` only tells that it couldn't be saved.
            if (unsaved) why = unsaved->why;
        } else {
            trace("mcp", "the login for {} wasn't renewed: {}", launch.name, login.error().name);
            how = TokenGate::Refresh::failed;
            if (login.error() == "CredentialRefreshRejected") {
                // The record may be missing; the status is 0 then.
                LostSignIn lost = lost_sign_in(sign_in_key(launch)).value_or(LostSignIn{});
                why = describe_refused_renewal(login.error().text, lost.status);
            }
            // Refused means that the sign-in is over or was never there. Other errors stay
            // `failed`, as the saved login is still as it was.
            if (!why.empty() || login.error() == "NotSignedIn") how = TokenGate::Refresh::refused;
        }
        with_registry_(
            [key, how, token, why](Registry& registry) { registry.refresh_ended(key, how, token, why); });
    };
    // The one before has told its end: nobody asks for two at once.
    auto thread = Thread::start("mcp-renewal", std::move(work));
    if (thread) {
        running_[key] = *std::move(thread);
        return;
    }
    // No thread, so the end is told from here; otherwise the registry would never hear of this
    // renewal.
    with_registry_(
        [key](Registry& registry) { registry.refresh_ended(key, TokenGate::Refresh::failed, {}, {}); });
}

}  // namespace zelk::extensions::mcp
