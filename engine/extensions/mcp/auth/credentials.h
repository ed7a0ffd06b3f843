#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/crypto/secret.h"
#include "base/error.h"
#include "base/net/oauth.h"
#include "engine/extensions/mcp/config/launch.h"
#include "engine/extensions/mcp/values.h"

// Sign-ins to MCP servers, as all processes of this user share them.
namespace zelk::extensions::mcp {

// Whose sign-in it is. A server of a project or a mod never gets one that was made for another.
struct SignInKey {
    std::string name, url, workspace, mod;  // the third only for a project's server
    bool operator==(const SignInKey&) const = default;
};
SignInKey sign_in_key(const Launch& launch);

struct SavedSignIn {
    Secret access, refresh;
    std::optional<int64_t> expires_at_ms;
    int64_t early_ms = 30'000;  // how long before that it counts as old
    std::string token_endpoint, revocation_endpoint, resource;
    oauth::Client client;
    std::vector<std::string> scopes;
    std::vector<std::string> more_scopes{};  // that the server has asked for since: for the next sign-in

    void take(const oauth::Tokens& tokens, int64_t now_ms);
};

// Nothing: nobody is signed in. CredentialStoreUnreadable: it is damaged, or a newer version's, and stays as
// it is.
Result<std::optional<SavedSignIn>> load_sign_in(const SignInKey& key);
Result<void> save_sign_in(const SignInKey& key, const SavedSignIn& saved);
// The server wants these too, which only a new sign-in brings.
Result<void> note_wanted_scopes(const SignInKey& key, const std::vector<std::string>& scopes);
// Only while it holds that token, if one is given: another process may have a newer one by now.
Result<bool> remove_sign_in(const SignInKey& key, const Secret* access = nullptr);

// Why a login that was saved is no longer there: its server ended it.
struct LostSignIn {
    LoginProblem problem{};  // refused by the server, or by who signs people in
    std::string code;        // that came with it
    int status{};            // HTTP's
    int64_t at_ms{};
};
std::optional<LostSignIn> lost_sign_in(const SignInKey& key);
// The server doesn't take the login that was just made.
void forget_refused_sign_in(const SignInKey& key);

// Asks the sign-in server for a newer token, once for all processes: whoever comes second takes what the
// first one got. CredentialRefreshRejected: it has ended the sign-in, which is gone here too; NotSignedIn.
// All other errors leave it as it was.
// What couldn't be saved, on a full disk say, stays in `unsaved` for the next time: the old one is good no
// more.
struct UnsavedSignIn {
    SavedSignIn login;
    std::string why;  // for the end of a sentence
};
Result<SavedSignIn> renew_sign_in(const SignInKey& key, const Secret& old_access,
                                  std::optional<UnsavedSignIn>& unsaved, const Cancel& cancel);

// Why the saved sign-ins couldn't be written, or read, for the end of a sentence.
std::string words_for_store_error(std::string_view error);
std::string words_for_unread_store(const Error& error);

}  // namespace zelk::extensions::mcp
