/*
 * Keeps one Slack installation as a JSON object in its own folder and turns it back into an
 * Installation. Reading goes through read_from to parse, which checks the shape of the whole
 * object before it gives anything back; writing goes through written, whose output parse has to
 * accept again. InstallationFile takes a lock first, reads under it and holds it along with the
 * value, so a later replace builds on what was read. read_installation does without the lock, and
 * a missing folder or file is an empty result there, not an error.
 */
#include "engine/cli/slack/installation.h"

#include <algorithm>

#include "base/contains.h"
#include "base/files/home.h"
#include "base/files/put_in_place.h"
#include "base/json/writer.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"

namespace zelk::cli::slack {
namespace {

constexpr std::string_view kFolder = "slack", kFile = "installation.json", kLock = "installation.lock";
// 65536 bytes, both the most that read_from takes in and what written reserves, so a text within
// it stays in one buffer.
constexpr size_t kMostBytes = 64 << 10;
constexpr int64_t kLockMs = 2000;

std::unexpected<Error> invalid() { return fail("InvalidSlackCredentialFile"); }

Result<Installation> parse(std::string text) {
    const auto document = TRY(json::Document::parse(std::move(text), {.secret = true}));
    const json::Value root = document.root();
    if (!root.is(json::Kind::object)) return invalid();
    // Without a version it is the first one.
    if (root["version"]) {
        TRY(check_members(root, {"version", "bridge_origin", "client_id", "app_id", "team_id", "bot_user_id",
                                 "bot_id", "installed_by", "scope", "access_token", "refresh_token",
                                 "expires_at_ms", "refresh_expires_at_ms"}));
        if (root["version"].integer() != 1) return invalid();
    } else {
        // All the members must be there even for tokens that don't end: the last three are null
        // then, not left out.
        TRY(check_members(
            root, {"bridge_origin", "client_id", "app_id", "team_id", "bot_user_id", "bot_id", "installed_by",
                   "scope", "access_token", "refresh_token", "expires_at_ms", "refresh_expires_at_ms"}));
    }
    Installation found{.relay = std::string(root["bridge_origin"].text()),
                       .client_id = std::string(root["client_id"].text()),
                       .app_id = std::string(root["app_id"].text()),
                       .team_id = std::string(root["team_id"].text()),
                       .bot_user_id = std::string(root["bot_user_id"].text()),
                       .bot_id = std::string(root["bot_id"].text()),
                       .installed_by = std::string(root["installed_by"].text()),
                       .access_token = Secret(root["access_token"].text()),
                       .renewal = {}};
    const json::Value token = root["refresh_token"], ends = root["expires_at_ms"],
                      renewal_ends = root["refresh_expires_at_ms"];
    // The three stand or fall together. All given makes a renewal and all null makes none; a token
    // with one time and a null counts 2 given and 1 missing, so the file is refused.
    const int given =
        token.string().has_value() + ends.integer().has_value() + renewal_ends.integer().has_value();
    const int missing =
        token.is(json::Kind::null) + ends.is(json::Kind::null) + renewal_ends.is(json::Kind::null);
    if (given == 3)
        found.renewal = {Secret(token.text()), *ends.integer(), *renewal_ends.integer()};
    else if (missing != 3)
        return invalid();
    // The fields above were copied unchecked, and this is where they are judged. The scope must be
    // exactly kScope, so a file made for another scope is invalid and not merely old.
    const bool sound = root["bridge_origin"].string() && root["client_id"].string() &&
                       is_slack_id(found.app_id, "A") && is_slack_id(found.team_id, "T") &&
                       is_slack_id(found.bot_user_id, "UW") && is_slack_id(found.bot_id, "B") &&
                       is_slack_id(found.installed_by, "UW") && root["scope"].text() == kScope &&
                       !found.access_token.empty();
    if (!sound) return invalid();
    return found;
}

Secret written(const Installation& installation) {
    std::string text;
    text.reserve(kMostBytes);  // it never moves and leaves no copy behind
    json::Writer out(text);
    out.begin_object()
        .member("version", 1)
        .member("bridge_origin", installation.relay)
        .member("client_id", installation.client_id)
        .member("app_id", installation.app_id)
        .member("team_id", installation.team_id)
        .member("bot_user_id", installation.bot_user_id)
        .member("bot_id", installation.bot_id)
        .member("installed_by", installation.installed_by)
        .member("scope", kScope)
        .member("access_token", installation.access_token.reveal());
    // Tokens that don't end get three nulls, since parse refuses a file that lacks these members.
    if (const auto& renewal = installation.renewal)
        out.member("refresh_token", renewal->token.reveal())
            .member("expires_at_ms", renewal->access_ends_ms)
            .member("refresh_expires_at_ms", renewal->ends_ms);
    else
        out.key("refresh_token").null().key("expires_at_ms").null().key("refresh_expires_at_ms").null();
    out.end_object();
    return Secret::take(std::move(text));
}

Result<std::optional<Installation>> read_from(const Folder& folder) {
    auto text = read_file(folder, kFile, kMostBytes, true);
    // A missing file means that nothing is installed. The two errors about where the file lies or
    // who may read it become one that names the credential file; others pass unchanged.
    if (!text && text.error() == "FileNotFound") return std::nullopt;
    if (!text && is_one_of(text.error().name, {"DurablePathUnsafe", "PrivateStatePermissionsUnsupported"}))
        return fail("UnsafeSlackCredentialFile");
    if (!text) return std::unexpected(std::move(text).error());
    return TRY(parse(*std::move(text)));
}

}  // namespace

// The letters are a set and not a prefix: with "UW" both "U01" and "W01" pass, while "U" is too
// short and "u01" has a small letter. The size is tested first, so id[0] exists.
bool is_slack_id(std::string_view id, std::string_view letters) {
    return id.size() >= 2 && id.size() <= 64 && letters.contains(id[0]) &&
           std::ranges::all_of(id, [](char c) { return is_upper(c) || is_digit(c); });
}

Result<void> check_members(json::Value object, std::initializer_list<std::string_view> names) {
    size_t known = 0;
    for (json::Member member : object.members()) {
        if (!contains(names, member.key)) return fail("UnknownField");
        ++known;
    }
    for (std::string_view name : names)
        if (!object[name]) return fail("MissingField");
    // Here every member is known and every name was found, so a different count can only mean a
    // repeat: for the names a and b, the members a, a, b count 3 against 2.
    return known == names.size() ? Result<void>() : fail("DuplicateField");
}

Result<std::optional<Installation>> read_installation() {
    if (state_folder().empty()) return fail("HomeNotSet");
    const Folder state = TRY(open_state_folder(StateUse::read));
    if (!state) return std::nullopt;
    const auto folder = state.folder(kFolder);
    if (!folder && folder.error() == "FileNotFound") return std::nullopt;
    if (!folder) return fail("UnsafeSlackCredentialFile");
    return read_from(*folder);
}

Result<InstallationFile> InstallationFile::open(const Cancel& cancel) {
    if (state_folder().empty()) return fail("HomeNotSet");
    const Folder state = TRY(open_state_folder(StateUse::write));
    Folder folder = TRY(state.folder(kFolder, Folder::Mode::repair_private, true));
    // The lock lies inside the folder, so the folder is made first. The file is read after the
    // lock is held: read earlier, it could change during the wait of up to two seconds, and
    // replace would then overwrite the newer tokens.
    FileLock lock = TRY(FileLock::take(folder, kLock, Deadline::in_ms(kLockMs), cancel));
    auto installation = TRY(read_from(folder));
    return InstallationFile(std::move(folder), std::move(lock), std::move(installation));
}

Result<void> InstallationFile::replace(Installation installation) {
    const Secret text = written(installation);
    remove_unfinished(folder_, kFile);
    TRY(replace_file(folder_, kFile, text.reveal()));
    // The value in memory changes after the file does. When the write fails, installation() still
    // gives what it held before.
    installation_ = std::move(installation);
    return {};
}

}  // namespace zelk::cli::slack
