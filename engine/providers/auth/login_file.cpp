#include "engine/providers/auth/login_file.h"

#include <fcntl.h>
#include <sys/stat.h>

#include "base/files/file.h"
#include "base/files/home.h"
#include "base/json/json.h"
#include "base/net/loopback_url.h"
#include "base/trace/trace.h"
#include "engine/config/service.h"

namespace zelk::providers {
namespace {

constexpr size_t kMostBytes = 65536;

bool is_issuer(std::string_view issuer) {
    if (!issuer.empty() && issuer == config::kSignInIssuer) return true;
    if (!check_loopback_url(issuer)) return false;  // a test's
    return issuer.find_first_of("/?#", issuer.find("://") + 3) == std::string_view::npos;
}

// Empty for a member that is missing or null; nothing for one that is of no use.
std::optional<std::string_view> optional_text(json::Value value) {
    if (!value || value.is(json::Kind::null)) return "";
    return value.text().empty() ? std::nullopt : value.string();
}

std::optional<SavedLogin> parse_login(json::Value root) {
    auto expires_at = root["expires_at_ms"].integer();
    auto team_slug = optional_text(root["team_slug"]), team_id = optional_text(root["team_id"]);
    if (root["version"].integer() != 1 || !is_issuer(root["issuer"].text()) || !expires_at || !team_slug ||
        !team_id)
        return {};
    for (std::string_view name : {"client_id", "access_token", "refresh_token", "scope", "token_type"})
        if (root[name].text().empty()) return {};
    SavedLogin login;
    login.issuer = root["issuer"].text();
    login.client_id = root["client_id"].text();
    login.scope = root["scope"].text();
    login.token_type = root["token_type"].text();
    login.team_slug = *team_slug;
    login.team_id = *team_id;
    login.access_token = Secret(root["access_token"].text());
    login.refresh_token = Secret(root["refresh_token"].text());
    login.expires_at_ms = *expires_at;
    return login;
}

}  // namespace

Result<std::optional<SavedLogin>> read_saved_login() {
    auto unavailable = [](const Error& error) {
        trace("auth", "auth.json: {}", error.name);
        return fail("CredentialStorageUnavailable");
    };
    auto state = open_state_folder(StateUse::read);
    if (!state) return unavailable(state.error());
    if (!state->folder) return std::nullopt;
    auto file = state->folder.file("auth.json", O_RDONLY);
    if (!file) {
        if (file.error() == "FileNotFound") return std::nullopt;
        return unavailable(file.error());
    }
    struct stat status;
    if (::fstat(file->get(), &status) != 0) return unavailable(error_from_errno(errno));
    if (status.st_nlink != 1 || status.st_mode & 077) {
        trace("auth", "auth.json: others could use it");
        return fail("InsecureAuthFile");
    }
    auto text = read_all(file->get(), kMostBytes);
    if (!text) return unavailable(text.error());
    auto document = json::Document::parse(std::move(*text), {.secret = true});
    auto login = document ? parse_login(document->root()) : std::nullopt;
    if (!login) {
        trace("auth", "auth.json: not a sign-in");
        return fail("InvalidAuthSession");
    }
    return login;
}

}  // namespace zelk::providers
