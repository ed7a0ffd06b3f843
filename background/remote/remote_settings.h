#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

// Who may drive this computer from elsewhere, and which other ones we know: remote.json. Passwords and
// pairings are kept as digests. A file that can't be read lets nobody in and is never written over. Errors
// carry a sentence for people. Any thread may call.
namespace zelk::background {

bool has_remote_password();
bool admits_anybody();  // by a password or a pairing
// Ends all sessions and pairings: somebody may have lost a phone. Says whether there were pairings.
Result<bool> set_remote_password(std::string_view password);

// What a phone is paired with. It is good until another password is set.
Result<std::string> create_passkey();
bool is_passkey(std::string_view text);
bool is_remote_password(std::string_view text);  // takes some hundredths of a second

constexpr int64_t kSessionSeconds = 86'400;
Result<std::string> issue_session_token(int64_t now_s);
bool is_session_token(std::string_view text, int64_t now_s);

// Another computer's server, as the person entered it.
struct RemoteInstance {
    std::string id, name, url;
    std::string token;  // what lets us in there
    bool active = false;
};
std::vector<RemoteInstance> remote_instances();
Result<void> add_remote_instance(std::string_view name, std::string_view url, std::string_view token);
Result<void> use_remote_instance(std::string_view id);  // empty: this computer
Result<void> remove_remote_instance(std::string_view id);

}  // namespace zelk::background
