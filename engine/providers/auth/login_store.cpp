#include "engine/providers/auth/login_store.h"

#include <errno.h>
#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>

#include "base/files/file.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/files/put_in_place.h"
#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/text/base64.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"
#include "engine/config/service.h"

namespace zelk::providers {
namespace {

constexpr int64_t kLoginLockMs = 17'000;
constexpr size_t kMostAccounts = 16, kMostScopes = 32, kMostGoogleText = 8192;

// What a file holds: one login, of Google's accounts up to 16.
struct Logins {
    std::string active;  // whose account id
    std::vector<Login> all;
};

struct LoginFile {
    Account account;
    std::string_view file, lock, label;  // the trace's word for the lock
    size_t most_bytes;
    std::string_view invalid, too_large;
    Result<Logins> (*read)(json::Value root);
    void (*write)(const Logins& logins, std::string& text);
};

// Nothing for a member that is of no use.
std::optional<std::string_view> optional_text(json::Value value) {
    if (!value || value.is(json::Kind::null)) return "";
    return value.text().empty() ? std::nullopt : value.string();
}

bool is_issuer(std::string_view issuer) {
    return (!issuer.empty() && issuer == config::kSignInIssuer) || is_test_origin(issuer);
}

Result<Logins> read_brantel(json::Value root) {
    auto expires_at = root["expires_at_ms"].integer();
    auto team_slug = optional_text(root["team_slug"]), team_id = optional_text(root["team_id"]);
    if (root["version"].integer() != 1 || !is_issuer(root["issuer"].text()) || !expires_at || !team_slug ||
        !team_id)
        return fail("");
    for (std::string_view name : {"client_id", "access_token", "refresh_token", "scope", "token_type"})
        if (root[name].text().empty()) return fail("");
    Login login;
    login.access_token = Secret(root["access_token"].text());
    login.refresh_token = Secret(root["refresh_token"].text());
    login.expires_at_ms = *expires_at;
    login.issuer = root["issuer"].text();
    login.client_id = root["client_id"].text();
    login.scope = root["scope"].text();
    login.token_type = root["token_type"].text();
    login.team_id = *team_id;
    login.team_slug = *team_slug;
    Logins logins;
    logins.all.push_back(std::move(login));
    return logins;
}

void write_brantel(const Logins& logins, std::string& text) {
    const Login& login = logins.all.front();
    json::Writer writer(text);
    writer.begin_object()
        .member("version", 1)
        .member("issuer", login.issuer)
        .member("client_id", login.client_id)
        .member("access_token", login.access_token.reveal())
        .member("refresh_token", login.refresh_token.reveal())
        .member("expires_at_ms", login.expires_at_ms)
        .member("scope", login.scope)
        .member("token_type", login.token_type);
    if (!login.team_slug.empty()) writer.member("team_slug", login.team_slug);
    if (!login.team_id.empty()) writer.member("team_id", login.team_id);
    writer.end_object();
}

Result<Logins> read_subscription(json::Value root) {
    auto expires_at = root["expires_at_ms"].integer();
    std::string_view access = root["access_token"].text(), refresh = root["refresh_token"].text(),
                     id = root["account_id"].text();
    if (root["version"].integer() != 1 || access.empty() || refresh.empty() || !is_account_id(id) ||
        !expires_at)
        return fail("");
    Login login;
    login.account_id = id;
    login.access_token = Secret(access);
    login.refresh_token = Secret(refresh);
    login.expires_at_ms = *expires_at;
    Logins logins{.active = login.account_id, .all = {}};
    logins.all.push_back(std::move(login));
    return logins;
}

void write_subscription(const Logins& logins, std::string& text) {
    const Login& login = logins.all.front();
    json::Writer(text)
        .begin_object()
        .member("version", 1)
        .member("access_token", login.access_token.reveal())
        .member("refresh_token", login.refresh_token.reveal())
        .member("expires_at_ms", login.expires_at_ms)
        .member("account_id", login.account_id)
        .end_object();
}

bool is_google_text(std::string_view text) {
    return !text.empty() && text.size() <= kMostGoogleText && is_utf8(text) &&
           std::ranges::none_of(text, [](char c) { return (unsigned char)c < ' ' || c == 0x7f; });
}

bool is_scope(std::string_view text) {
    return !text.empty() && text.size() <= kMostGoogleText &&
           std::ranges::all_of(text, [](char c) { return c >= '!' && c <= '~'; });
}

// Whether the key is one of the curve shows when it is used.
bool is_google_login(const Login& login) {
    auto key = from_base64url(login.dpop_key.reveal());
    bool whole = key && key->size() == 32;
    if (key) wipe(*key);
    return whole && is_account_id(login.account_id) && is_google_text(login.email) &&
           is_google_text(login.client_id) && is_google_text(login.refresh_token.reveal()) &&
           is_google_text(login.access_token.reveal()) &&
           (login.dpop_nonce.empty() || is_google_text(login.dpop_nonce)) &&
           login.scopes.size() <= kMostScopes && std::ranges::all_of(login.scopes, is_scope);
}

std::optional<Login> read_google_login(json::Value value) {
    auto expires_at = value["access_token_expires_at_s"].integer(),
         refresh_expires_at = value["refresh_token_expires_at_s"].integer();
    json::Value nonce = value["dpop_nonce"], scopes = value["granted_scopes"];
    if (!expires_at || !refresh_expires_at || !scopes.is(json::Kind::array) ||
        (nonce && nonce.text().empty()))
        return {};
    Login login;
    login.account_id = value["subject"].text();
    login.email = value["email"].text();
    login.client_id = value["client_id"].text();
    login.refresh_token = Secret(value["refresh_token"].text());
    login.refresh_expires_at_s = *refresh_expires_at;
    login.access_token = Secret(value["access_token"].text());
    login.expires_at_ms = std::clamp<int64_t>(*expires_at, 0, INT64_MAX / 1000) * 1000;
    login.dpop_key = Secret(value["dpop_private_key"].text());
    login.dpop_nonce = nonce.text();
    for (json::Value scope : scopes.items()) login.scopes.emplace_back(scope.text());
    if (!is_google_login(login)) return {};
    return login;
}

Result<Logins> read_google(json::Value root) {
    json::Value accounts = root["accounts"];
    Logins logins{.active = std::string(root["active_account_sub"].text()), .all = {}};
    if (root["schema_version"].integer() != 1 || !accounts.is(json::Kind::object) || accounts.size() == 0)
        return fail("");
    if (accounts.size() > kMostAccounts) return fail("GoogleSessionTooManyAccounts");
    for (json::Member member : accounts.members()) {
        auto login = read_google_login(member.value);
        if (!login || login->account_id != member.key) return fail("");
        logins.all.push_back(std::move(*login));
    }
    if (std::ranges::find(logins.all, logins.active, &Login::account_id) == logins.all.end()) return fail("");
    return logins;
}

void write_google(const Logins& logins, std::string& text) {
    json::Writer writer(text);
    writer.begin_object().member("schema_version", 1).member("active_account_sub", logins.active);
    writer.key("accounts").begin_object();
    for (const Login& login : logins.all) {
        writer.key(login.account_id)
            .begin_object()
            .member("subject", login.account_id)
            .member("email", login.email)
            .member("client_id", login.client_id)
            .member("refresh_token", login.refresh_token.reveal())
            .member("refresh_token_expires_at_s", login.refresh_expires_at_s)
            .member("access_token", login.access_token.reveal())
            .member("access_token_expires_at_s", login.expires_at_ms / 1000)
            .member("dpop_private_key", login.dpop_key.reveal());
        if (!login.dpop_nonce.empty()) writer.member("dpop_nonce", login.dpop_nonce);
        writer.key("granted_scopes").begin_array();
        for (const std::string& scope : login.scopes) writer.value(scope);
        writer.end_array().end_object();
    }
    writer.end_object().end_object();
}

// clang-format off
constexpr LoginFile kLoginFiles[] = {
    {Account::brantel, "auth.json", "auth.lock", "zelk login", 65536,
     "InvalidAuthSession", "CredentialStorageUnavailable", read_brantel, write_brantel},
    {Account::codex, "chatgpt-auth.json", "chatgpt-auth.lock", "ChatGPT login", 65536,
     "InvalidChatGptAuthSession", "CredentialStorageUnavailable", read_subscription, write_subscription},
    {Account::grok, "grok-auth.json", "grok-auth.lock", "Grok login", 65536,
     "InvalidGrokAuthSession", "CredentialStorageUnavailable", read_subscription, write_subscription},
    {Account::google, "google-auth.json", "google-auth.lock", "Google login", 262144,
     "InvalidGoogleSession", "GoogleSessionTooLarge", read_google, write_google},
};
// clang-format on

const LoginFile& file_of(Account account) {
    return *std::ranges::find(kLoginFiles, account, &LoginFile::account);
}

std::unexpected<Error> unavailable(const LoginFile& row, const Error& error) {
    trace("auth", "{}: {}", row.file, error.name);
    if (error == "OutOfMemory" || error == "Cancelled" || error == "LockBusy") return std::unexpected(error);
    return fail("CredentialStorageUnavailable");
}

// A file that was just replaced has no name any more when it is looked at.
Result<std::pair<Fd, struct stat>> open_login(const Folder& folder, std::string_view name) {
    for (int tries = 0; tries < 3; ++tries) {
        Fd file = TRY(folder.file(name, O_RDONLY));
        struct stat status;
        if (::fstat(file.get(), &status) != 0) return fail_errno(errno);
        if (status.st_nlink != 0) return std::pair(std::move(file), status);
    }
    return fail("LoginFileKeptChanging");
}

Result<std::optional<Logins>> read_logins(const LoginFile& row, const Folder& folder) {
    auto insecure = [&] {
        trace("auth", "{}: others could use it", row.file);
        return fail("InsecureAuthFile");
    };
    auto file = open_login(folder, row.file);
    if (!file && file.error() == "FileNotFound") return std::nullopt;
    if (!file && (file.error() == "SymLinkLoop" || file.error() == "DurablePathUnsafe")) return insecure();
    if (!file) return unavailable(row, file.error());
    if (file->second.st_nlink != 1 || file->second.st_mode & 077) return insecure();
    auto text = read_all(file->first.get(), row.most_bytes);
    if (!text && text.error() == "StreamTooLong") {
        trace("auth", "{}: too large", row.file);
        return fail(row.too_large);
    }
    if (!text) return unavailable(row, text.error());
    auto document = json::Document::parse(
        std::move(*text), {.refuse_duplicates = row.account == Account::google, .secret = true});
    auto logins = document ? row.read(document->root()) : fail("");
    if (logins) return std::move(*logins);
    std::string_view name = logins.error().name.empty() ? row.invalid : logins.error().name;
    trace("auth", "{}: {}", row.file, name);
    return fail(name);
}

std::optional<Login> active_of(std::optional<Logins> logins) {
    if (!logins) return {};
    auto found = std::ranges::find(logins->all, logins->active, &Login::account_id);
    return std::move(*found);
}

Result<void> save_logins(const LoginFile& row, const Folder& folder, const Logins& logins) {
    size_t most = 1024;
    for (const Login& login : logins.all) {
        most += 1024 + login.access_token.reveal().size() + login.refresh_token.reveal().size() +
                login.scope.size() + login.email.size() + login.client_id.size() + login.dpop_nonce.size();
        for (const std::string& scope : login.scopes) most += scope.size() + 3;
    }
    std::string text;
    text.reserve(2 * most);  // it never moves and leaves no copy behind
    row.write(logins, text);
    text += '\n';
    remove_unfinished(folder, row.file);
    auto written = text.size() > row.most_bytes ? fail(row.too_large) : replace_file(folder, row.file, text);
    wipe(text);
    if (!written) trace("auth", "{} not saved: {}", row.file, written.error().name);
    return written;
}

bool is_damaged(const LoginFile& row, const Error& error) {
    return error == row.invalid || error == row.too_large || error == "InsecureAuthFile" ||
           error == "GoogleSessionTooManyAccounts";
}

Result<void> check_private(const Folder& folder, std::string_view name) {
    struct stat status;
    if (::fstat(folder.fd(), &status) != 0 || !(status.st_mode & S_IWUSR))
        return fail("CredentialStorageUnavailable");
    auto file = folder.status(name);
    if (!file && file.error() == "FileNotFound") return {};
    if (!file || !S_ISREG(file->st_mode) || file->st_nlink != 1 || (file->st_mode & 0777) != 0600)
        return fail("CredentialStorageUnavailable");
    return {};
}

// A full disk had better show before the person goes to his browser.
Result<void> check_room(const Folder& folder) {
    constexpr off_t kRoom = 65'536;
    const Fd nameless(::openat(folder.fd(), ".", O_TMPFILE | O_WRONLY | O_CLOEXEC, 0600));
    if (!nameless) return {};  // not on every file system
    const int error = ::posix_fallocate(nameless.get(), 0, kRoom);
    return error == ENOSPC || error == EDQUOT ? fail("NoSpaceLeft") : Result<void>();
}

}  // namespace

ResolvedCredential credential_of(Account account, const Login& login) {
    const int64_t margin = account == Account::google ? 300'000 : 60'000;
    return {.source = source_of(account),
            .token = login.access_token,
            .account_id = login.account_id,
            .team_id = login.team_id,
            .team_slug = login.team_slug,
            .expires_at_ms = std::max<int64_t>(login.expires_at_ms, margin) - margin};
}

Result<std::optional<Login>> read_login(Account account) {
    const LoginFile& row = file_of(account);
    auto state = open_state_folder(StateUse::read);
    if (!state) return unavailable(row, state.error());
    if (!*state) return std::nullopt;
    return active_of(TRY(read_logins(row, *state)));
}

Result<std::optional<LoginStore>> LoginStore::lock(Account account, Open open, const Cancel& cancel) {
    const LoginFile& row = file_of(account);
    if (state_folder().empty()) return fail("HomeNotSet");
    if (open == Open::existing) {
        auto found = open_state_folder(StateUse::repair);
        if (!found) return unavailable(row, found.error());
        if (!*found) return std::nullopt;
    }
    auto state = open_state_folder(StateUse::write);
    if (!state) return unavailable(row, state.error());
    auto lock = StampedLock::take(*state, row.lock, kLoginLockMs, "auth", std::string(row.label), cancel);
    if (!lock) return unavailable(row, lock.error());
    return LoginStore(account, *std::move(state), std::move(*lock));
}

Result<std::optional<Login>> LoginStore::read() const {
    return active_of(TRY(read_logins(file_of(account_), folder_)));
}

Result<void> LoginStore::write(const Login& login) const {
    const LoginFile& row = file_of(account_);
    Logins logins;
    if (account_ == Account::google) {
        if (!is_google_login(login)) return fail(row.invalid);
        auto saved = read_logins(row, folder_);
        if (!saved && !is_damaged(row, saved.error())) return std::unexpected(std::move(saved).error());
        if (saved && *saved) logins = std::move(**saved);
    } else if (account_ != Account::brantel && !is_account_id(login.account_id)) {
        return fail(row.invalid);
    }
    auto same = std::ranges::find(logins.all, login.account_id, &Login::account_id);
    if (same != logins.all.end())
        *same = login;
    else if (logins.all.size() == kMostAccounts)
        return fail("GoogleSessionTooManyAccounts");
    else
        logins.all.push_back(login);
    logins.active = login.account_id;
    return save_logins(row, folder_, logins);
}

Result<LoginStore::Removed> LoginStore::remove() const {
    const LoginFile& row = file_of(account_);
    auto saved = read_logins(row, folder_);
    if (saved && *saved && (*saved)->all.size() > 1) {  // the others of a person's accounts stay
        std::erase_if((*saved)->all, [&](const Login& one) { return one.account_id == (*saved)->active; });
        (*saved)->active = (*saved)->all.front().account_id;
        auto written = save_logins(row, folder_, **saved);
        if (!written && written.error() != "ReplaceIndeterminate") return std::unexpected(written.error());
        return Removed{.removed = true, .unsynced = !written};
    }
    before_durable_change();
    auto removed = folder_.remove_file(row.file);
    if (!removed && removed.error() == "FileNotFound") return Removed();
    if (!removed) return std::unexpected(std::move(removed).error());
    auto synced = folder_.sync();
    if (!synced) trace("auth", "{}: removed, not synced: {}", row.file, synced.error().name);
    return Removed{.removed = true, .unsynced = !synced};
}

Result<void> LoginStore::check_writable() const { return check_private(folder_, file_of(account_).file); }

Result<void> check_login_can_be_saved(Account account) {
    const LoginFile& row = file_of(account);
    const std::string path = state_folder();
    if (path.empty()) return fail("CredentialStorageUnavailable");
    auto state = open_state_folder(StateUse::repair);
    if (!state) return fail("CredentialStorageUnavailable");
    if (!*state) {  // it will be made
        struct stat above;
        bool writable =
            ::stat(std::string(parent_path(path)).c_str(), &above) == 0 && above.st_mode & S_IWUSR;
        return writable ? Result<void>() : fail("CredentialStorageUnavailable");
    }
    TRY(check_private(*state, row.file));
    TRY(check_private(*state, row.lock));
    return check_room(*state);
}

}  // namespace zelk::providers
