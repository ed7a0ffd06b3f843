/*
 * Keeps the credential in turn_.model.credential usable over a long turn. renew() looks for a
 * newer one ahead of a request, and replace() does so after a refusal; both go through newer() and
 * differ in the policies they pass. What renew() couldn't get is kept in trouble_, which missing()
 * hands on when there is no login at all. explain() and tell_team() put the same credential into
 * words for the person.
 */
#include "engine/agent/turn/request_credential.h"

#include "base/text/cut.h"
#include "engine/agent/retry/provider_failure.h"
#include "engine/providers/auth/credential_texts.h"
#include "engine/providers/auth/renewal.h"

namespace zelk::agent {

using providers::RefreshPolicy;

Result<std::optional<providers::ResolvedCredential>> RequestCredential::newer(RefreshPolicy policy) const {
    return providers::renew_credential(turn_.session.route.model.provider,
                                       turn_.session.settings->now()->settings, turn_.model.credential,
                                       policy, turn_.cancel);
}

Result<void> RequestCredential::renew() {
    // A failed renewal isn't returned: it goes to trouble_, and the old credential stays in place.
    // A success clears trouble_ again.
    auto next = newer(RefreshPolicy::if_needed);
    if (next && *next) {
        // Asked before the credential is replaced, so a login that the route turns down leaves the
        // old one where it was.
        if (!turn_.session.route.login.take(**next))  // who signed in for a turn that waited
            return std::unexpected(providers::credential_error("CredentialAuthorityChanged"));
        turn_.model.credential = std::move(**next);
    }
    trouble_ = next ? Error() : std::move(next).error();
    return {};
}

Result<bool> RequestCredential::replace(const providers::ModelFailure& refusal) {
    // Set ahead of the attempts, so it holds even when they bring nothing.
    replaced = true;
    // The first policy that yields a credential ends the loop. An error leads on to the next
    // policy, except a changed authority, which is final.
    for (RefreshPolicy policy : {RefreshPolicy::reload, RefreshPolicy::force}) {
        auto next = newer(policy);
        if (!next && next.error() == "CredentialAuthorityChanged") {
            turn_.session.route.login.forget();  // told now, not once more by the next turn
            return std::unexpected(std::move(next).error());
        }
        if (!next || !*next) continue;
        turn_.model.credential = std::move(**next);
        return true;
    }
    // Nothing new was found, so the refusal itself decides whether the same request is worth
    // repeating.
    return refusal.retry_now;
}

// With another account or team too: the next try then tells of it.
bool RequestCredential::somebody_signed_in() const {
    auto next = newer(RefreshPolicy::stored);
    return next ? next->has_value() : next.error() == "CredentialAuthorityChanged";
}

std::optional<providers::ModelFailure> RequestCredential::missing() {
    if (!providers::is_awaited(turn_.model.credential)) return {};
    return providers::missing_login(turn_.model.credential, std::move(trouble_));
}

SessionText RequestCredential::explain(providers::ModelFailure& refusal) const {
    const bool in_terminal = turn_.session.setup.surface == Surface::interactive;  // with slash commands
    SessionText notice = refusal_notice(refusal, in_terminal);
    // Only a 401 without a message gets the sentence. As the message is filled in below,
    // explaining the same refusal again stops here.
    if (refusal.http_status != 401 || !refusal.message.empty()) return notice;
    // Which one it was, and what repairs it. Who reads of it later may be elsewhere.
    auto text = [&](bool in_session) {
        return providers::refused_credential_text(turn_.model.credential.source,
                                                  turn_.session.route.model.provider,
                                                  turn_.session.settings->now()->settings, in_session);
    };
    refusal.message = text(false);
    if (!trim(refusal.details).empty()) refusal.message += " The provider says: " + notice.text;
    // The provider's own words move to the detail. This has to follow the use of notice.text in
    // the message above.
    notice.detail = std::exchange(notice.text, text(in_terminal));
    return notice;
}

void RequestCredential::tell_team() {
    const providers::ResolvedCredential& credential = turn_.model.credential;
    // The exchange stands last in the chain, so a call that fails an earlier test doesn't use up
    // the one notice.
    if (credential.source != CredentialSource::zelk_login || credential.team_id.empty() ||
        !turn_.host.person_can_help() || std::exchange(team_told_, true))
        return;
    const std::string team = credential.team_slug.empty() ? "this login's Brantel team"
                                                          : "the Brantel team " + credential.team_slug;
    turn_.host.report(SessionText{SessionText::Kind::notice,
                                  "zelk sent this request for " + team +
                                      ".\n└ Wrong team? Press Esc twice, run /login, choose another "
                                      "team, and send it again.",
                                  {},
                                  {}});
}

}  // namespace zelk::agent
