#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/crypto/secret.h"
#include "base/error.h"
#include "base/files/file.h"
#include "base/json/json.h"

// The Slack bot that was installed from this computer, and the private file that keeps it.
namespace zelk::cli::slack {

constexpr std::string_view kScope = "app_mentions:read";

struct Installation {
    struct Renewal {  // of tokens that end
        Secret token;
        int64_t access_ends_ms{}, ends_ms{};
    };
    std::string relay;  // the web service that it was installed through
    std::string client_id, app_id, team_id, bot_user_id, bot_id, installed_by;
    Secret access_token;
    std::optional<Renewal> renewal;
};

// "A0123ABC": one of the letters, then capitals and digits.
bool is_slack_id(std::string_view id, std::string_view letters);

// Whether an object has these members, each once, and no other. UnknownField, DuplicateField, MissingField.
Result<void> check_members(json::Value object, std::initializer_list<std::string_view> names);

// Takes no lock and makes nothing. UnsafeSlackCredentialFile, InvalidSlackCredentialFile, SyntaxError and
// those of check_members.
Result<std::optional<Installation>> read_installation();

// The same file, while no other command can change it.
class InstallationFile {
public:
    static Result<InstallationFile> open(const Cancel& cancel);  // also LockBusy
    const std::optional<Installation>& installation() const { return installation_; }
    Result<void> replace(Installation installation);

private:
    InstallationFile(Folder folder, FileLock lock, std::optional<Installation> installation)
        : folder_(std::move(folder)), lock_(std::move(lock)), installation_(std::move(installation)) {}

    Folder folder_;
    FileLock lock_;
    std::optional<Installation> installation_;
};

}  // namespace zelk::cli::slack
