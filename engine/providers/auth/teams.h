#pragma once
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/crypto/secret.h"
#include "base/error.h"
#include "base/sync/cancel.h"

// The teams of a Brantel account: each request to Sorvane is billed to one.
namespace zelk::providers {

struct Team {
    std::string id, slug;
    std::string name;  // can be shown as it is; the slug where the team's own name can't
    enum class Access { unchecked, usable, refused, needs_sign_in, busy } access{};
    enum class Refusal { no_access, login_not_accepted, no_models, refused } refusal{};
    int http_status{};
    bool needs_sso{};        // with needs_sign_in
    std::string limited_by;  // "limited", "limited_scope", "limited_mfa" or "limited_invalidated"; empty: not

    bool selectable() const { return access != Access::refused && access != Access::needs_sign_in; }
};

std::string_view team_label(const Team& team);  // "no access", "needs SSO sign-in"…; empty: may be used
std::string team_refusal(const Team& team);     // "NAME (SLUG) cannot use Sorvane: …"

// TeamRequestFailed, InvalidTeamsResponse, network errors.
Result<std::vector<Team>> list_teams(const Secret& token, const std::string& issuer, const Cancel& cancel);

// The teams of the login that is saved, its token renewed where it was due. NoSession, TeamRequestFailed,
// the errors of a renewal, Cancelled.
struct LoginTeams {
    std::vector<Team> teams;
    std::optional<size_t> current;
    Secret token;  // of the login that they were listed with
};
Result<LoginTeams> load_teams(const Cancel& cancel);

// Asks Sorvane whether the login can use the team, twice where it is busy. Changes `access` and what belongs
// to it; it stays unchecked when cancelled.
Result<void> check_team(Team& team, const Secret& token, const Cancel& cancel);
// All that are unchecked, at most 16 and for at most four seconds.
Result<void> check_teams(std::vector<Team>& teams, const Secret& token, const Cancel& cancel);

// From now on requests are billed to that team. SessionChanged: another login is saved now.
Result<void> save_team(const Team& team, const Secret& token, const Cancel& cancel);

}  // namespace zelk::providers
