/*
 * Stores sign-ins to MCP servers in a private JSON file and renews their tokens. A change starts
 * with Store::open(), which takes the store's lock before it reads; load_sign_in() reads without
 * it. A second file notes the logins that servers ended: lost_sign_in() looks there, and a newly
 * saved login clears its note. renew_sign_in() holds another lock, one for each login, across the
 * whole request, and takes the store's lock inside it only for the short steps of saving or
 * removing.
 */
#include "engine/extensions/mcp/auth/credentials.h"

#include <fmt/core.h>

#include <algorithm>

#include "base/contains.h"
#include "base/crypto/hash.h"
#include "base/files/file.h"
#include "base/files/home.h"
#include "base/files/stamped_lock.h"
#include "base/json/edit.h"
#include "base/json/members.h"
#include "base/json/writer.h"
#include "base/net/oauth_endpoint.h"
#include "base/sync/deadline.h"
#include "base/text/cut.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"
#include "engine/extensions/mcp/auth/endpoint.h"

namespace zelk::extensions::mcp {
namespace {

constexpr std::string_view kStoreFolder = "mcp-credentials";
constexpr std::string_view kStoreFile = "credentials-v3.json", kStoreLock = "credentials-v3.lock";
constexpr size_t kMostStoreBytes = 1 << 20;
// How many further scopes note_wanted_scopes() gathers for one login.
constexpr size_t kMostScopes = 31;
// The store's lock covers only work on files, the one for renewal also a request over the network.
constexpr int64_t kStoreLockMs = 2000, kRenewalLockMs = 32'000;

// For callers that go on to write: makes the folder if it isn't there. load_sign_in() and
// lost_sign_in() open it themselves, to make nothing.
Result<Folder> open_store() {
    Folder home = TRY(open_state_folder(StateUse::write));
    // Having no state folder isn't an error of open_state_folder(), but nothing can be stored
    // then. load_sign_in() takes the same case for "nothing saved".
    if (!home) return fail("HomeNotSet");
    return home.folder(kStoreFolder, Folder::Mode::require_private, true);
}

Result<json::Editor> read_entries(const Folder& folder) {
    auto text = read_file(folder, kStoreFile, kMostStoreBytes, true);
    // Only a missing file may start an empty store. After any other failure a later write would
    // replace logins that just couldn't be read.
    if (!text && text.error() != "FileNotFound")
        return fail("CredentialStoreUnreadable", std::string(text.error().name));
    auto entries = json::Editor::open(text ? *text : R"({"version":2,"servers":[]})", {.secret = true});
    // The text holds tokens, so it is wiped at once, also when it couldn't be parsed.
    if (text) wipe(*text);
    if (!entries) return fail("CredentialStoreUnreadable");
    const json::Value root = entries->root();
    const auto version = root["version"].integer();
    // Version 1 is still read; write_entry() raises it to 2. An entry without a name, url or
    // credential makes the whole store unreadable instead of being passed over.
    bool sound = (version == 1 || version == 2) && root["servers"].is(json::Kind::array);
    for (json::Value server : root["servers"].items())
        sound = sound && server["name"].string() && server["url"].string() && server["credential"].string();
    if (!sound) return fail("CredentialStoreUnreadable");
    return entries;
}

std::optional<size_t> find(const json::Editor& entries, const SignInKey& key) {
    size_t at = 0;
    for (json::Value server : entries.root()["servers"].items()) {
        // All four parts have to match. write_entry() leaves out an empty workspace or mod, and a
        // missing member reads as empty text here, so such keys are found again.
        if (server["name"].text() == key.name && server["url"].text() == key.url &&
            server["workspace"].text() == key.workspace && server["mod_name"].text() == key.mod)
            return at;
        ++at;
    }
    return std::nullopt;
}

json::Value credential(const json::Editor& entries, size_t at) {
    return entries.root()["servers"][at]["credential"];
}

// The entries are read under the lock and stay true as long as this value lives. Whatever calls
// something that opens a Store of its own should have let go of this one.
struct Store {  // for changes: nobody else makes one meanwhile
    Folder folder;
    FileLock lock;
    json::Editor entries;

    static Result<Store> open() {
        Folder folder = TRY(open_store());
        FileLock lock = TRY(FileLock::take(folder, kStoreLock, Deadline::in_ms(kStoreLockMs)));
        json::Editor entries = TRY(read_entries(folder));
        return Store{std::move(folder), std::move(lock), std::move(entries)};
    }
    Result<void> write() const { return replace_file(folder, kStoreFile, entries.text()); }
};

// This JSON goes into its entry as one string, so a credential is JSON within JSON; read_record()
// parses it a second time. The names here have to stay those that it looks for.
Secret record_text(const SavedSignIn& saved) {
    std::string text;
    json::Writer out(text);
    out.begin_object().member("access", saved.access.reveal());
    write_or_null(out, "refresh", saved.refresh.reveal());
    // Null when the server named no lifetime; read back, it is again no time at all.
    if (saved.expires_at_ms)
        out.member("expires_at_ms", *saved.expires_at_ms);
    else
        out.key("expires_at_ms").null();
    out.member("skew_ms", saved.early_ms).member("token_endpoint", saved.token_endpoint);
    write_or_null(out, "revocation_endpoint", saved.revocation_endpoint);
    out.member("resource", saved.resource).member("client_id", saved.client.id);
    write_or_null(out, "client_secret", saved.client.secret.reveal());
    out.member("method", kClientMethods[saved.client.method]).key("scope").begin_array();
    for (const std::string& scope : saved.scopes) out.value(scope);
    out.end_array().key("step_up").begin_array();
    for (const std::string& scope : saved.more_scopes) out.value(scope);
    out.end_array().end_object();
    return Secret::take(std::move(text));
}

// Nothing where it can't be used: what was stored is no more trusted than what a server says now.
std::optional<SavedSignIn> read_record(json::Value credential, const SignInKey& key) {
    auto record = json::Document::parse(std::string(credential.text()), {.secret = true});
    if (!record) return std::nullopt;
    const json::Value root = record->root();
    const auto method = kClientMethods.find(root["method"].text());
    const std::string revocation(root["revocation_endpoint"].text());
    const std::string_view access = root["access"].text();
    // The token is sent in a header, where a line break would start another one. Only the
    // characters from space to '~' pass.
    const bool fits_a_header = std::ranges::all_of(access, [](char c) { return c >= ' ' && c <= '~'; });
    // The endpoints are checked against the server's url again, since the stored tokens would be
    // sent there. A revocation endpoint may be missing, but a bad one costs the whole record. To
    // load_sign_in() a refused record looks like no login.
    if (access.empty() || !fits_a_header || !method || !root["resource"].string() ||
        !root["client_id"].string() || !oauth::check_endpoint(root["token_endpoint"].text(), key.url) ||
        (!revocation.empty() && !oauth::check_endpoint(revocation, key.url)))
        return std::nullopt;
    SavedSignIn saved{.access = Secret(access),
                      .refresh = Secret(root["refresh"].text()),
                      .expires_at_ms = root["expires_at_ms"].integer(),
                      .early_ms = root["skew_ms"].integer().value_or(30'000),
                      .token_endpoint = std::string(root["token_endpoint"].text()),
                      .revocation_endpoint = revocation,
                      .resource = std::string(root["resource"].text())};
    saved.client = {std::string(root["client_id"].text()), Secret(root["client_secret"].text()), *method};
    for (json::Value scope : root["scope"].items()) saved.scopes.emplace_back(scope.text());
    for (json::Value scope : root["step_up"].items()) saved.more_scopes.emplace_back(scope.text());
    return saved;
}

}  // namespace

// The same url under another name, project or mod is a login of its own.
SignInKey sign_in_key(const Launch& launch) { return {launch.name, launch.url, launch.project, launch.mod}; }

void SavedSignIn::take(const oauth::Tokens& tokens, int64_t now_ms) {
    access = tokens.access;
    // A server may renew the access token without sending a new refresh token; the old one then
    // stays in use.
    if (!tokens.refresh.empty()) refresh = tokens.refresh;
    // Cleared first, so that an answer without a lifetime doesn't keep the expiry of the former
    // token.
    expires_at_ms.reset();
    early_ms = 30'000;
    if (!tokens.expires_in_s) return;
    // The limit keeps the products below within 64 bits, however large a number the server sends.
    const int64_t life_s = std::min<int64_t>(*tokens.expires_in_s, INT32_MAX);
    expires_at_ms = now_ms + life_s * 1000;
    // Half of the life in milliseconds, at most 30 seconds: 3600 s give 30'000, 20 s give 10'000.
    // A short-lived token so isn't due for renewal as soon as it arrives.
    early_ms = std::min<int64_t>(life_s * 500, 30'000);
}

Result<std::optional<SavedSignIn>> load_sign_in(const SignInKey& key) {
    // Nobody makes folders only to find that nothing is in them.
    Folder home = TRY(open_state_folder(StateUse::read));
    if (!home) return std::nullopt;
    auto folder = home.folder(kStoreFolder, Folder::Mode::require_private, false);
    if (!folder && folder.error() == "FileNotFound") return std::nullopt;
    if (!folder) return std::unexpected(std::move(folder).error());
    const json::Editor entries = TRY(read_entries(*folder));
    const auto at = find(entries, key);
    // No entry and a record that can't be used look alike to the caller; only a store that can't
    // be read is an error.
    return at ? read_record(credential(entries, *at), key) : std::nullopt;
}

namespace {

// Adds or replaces the entry of `key` and writes the whole file. The Store shows that the caller
// has the lock.
Result<void> write_entry(Store& store, const SignInKey& key, const SavedSignIn& saved) {
    std::string entry;
    json::Writer out(entry);
    out.begin_object().member("name", key.name).member("url", key.url);
    if (!key.workspace.empty()) out.member("workspace", key.workspace);
    if (!key.mod.empty()) out.member("mod_name", key.mod);
    out.member("credential", record_text(saved).reveal()).end_object();
    if (store.entries.root()["version"].integer() != 2) TRY(store.entries.set({"version"}, "2"));
    // Without a match this is one past the last entry, which appends: with three servers and no
    // match, index 3.
    const size_t at = find(store.entries, key).value_or(store.entries.root()["servers"].size());
    // The result waits until the entry is wiped, so that the tokens in it don't stay behind when
    // set() fails.
    auto set = store.entries.set({"servers", at}, entry);
    wipe(entry);
    TRY(std::move(set));
    return store.write();
}

// --- logins that were ended by their servers: whoever looks later can say why ---

constexpr std::string_view kLostFile = "dropped-v1.json";
constexpr size_t kMostLostBytes = 65'536, kMostLost = 64, kMostLostCodeBytes = 64;
// The words of the file. change_lost() writes them, and lost_sign_in() takes whatever isn't the
// first for a refused renewal.
constexpr std::string_view kLoginRefused = "login_refused", kRenewalRefused = "refresh_refused";

// The zero bytes keep "ab" with "c" apart from "a" with "bc". A key without a mod has three parts
// and no empty fourth. Its hash names the login in the list of lost ones and in the lock for
// renewal, so a change here loses track of the old notes.
std::string identity_of(const SignInKey& key) {
    return key.name + '\0' + key.url + '\0' + key.workspace + '\0' +
           (key.mod.empty() ? std::string() : key.mod + '\0');
}

// Without the store's lock only to read. `what` is put behind the others; none: this one is forgotten.
void change_lost(const Folder& folder, const SignInKey& key, const std::optional<LostSignIn>& what) {
    // Returns no errors: the note only explains, and failing to write it is traced without
    // spoiling the sign-in or removal it goes with.
    auto text = read_file(folder, kLostFile, kMostLostBytes, true);
    if (!text && text.error() != "FileNotFound") return trace("mcp", "{}: {}", kLostFile, text.error().name);
    if (!text && !what) return;
    const auto document = json::Document::parse(text ? *text : R"({"version":1,"dropped":[]})");
    const json::Value all = document ? (*document)["dropped"] : json::Value();
    // A file of another version or shape is left as it is, not replaced.
    if (!document || (*document)["version"].integer() != 1 || !all.is(json::Kind::array))
        return trace("mcp", "{} can't be read", kLostFile);
    const std::string digest = sha256_hex(identity_of(key));
    // These point into `document`, which has to live until they are written.
    std::vector<std::string_view> kept;
    for (json::Value record : all.items())
        if (record["key"].text() != digest) kept.push_back(record.raw());
    // Nothing was taken out and nothing is added, so the file can stay.
    if (!what && kept.size() == all.size()) return;
    // New notes go to the end, so the first is the oldest: with 64 others there, it makes room.
    if (what && kept.size() == kMostLost) kept.erase(kept.begin());
    std::string changed;
    json::Writer out(changed);
    out.begin_object().member("version", 1).key("dropped").begin_array();
    for (const std::string_view record : kept) out.raw(record);
    if (what) {
        out.begin_object()
            .member("key", digest)
            .member("kind", what->problem == LoginProblem::login_refused ? kLoginRefused : kRenewalRefused);
        write_or_null(out, "code", utf8_prefix(what->code, kMostLostCodeBytes));
        out.member("status", what->status).member("at_ms", what->at_ms).end_object();
    }
    out.end_array().end_object();
    if (auto written = replace_file(folder, kLostFile, changed); !written)
        trace("mcp", "{}: {}", kLostFile, written.error().name);
}

}  // namespace

// Takes no lock and makes no folder. Whatever goes wrong on the way, the answer is just that no
// reason is known.
std::optional<LostSignIn> lost_sign_in(const SignInKey& key) {
    const auto home = open_state_folder(StateUse::read);
    if (!home || !*home) return std::nullopt;
    const auto folder = home->folder(kStoreFolder, Folder::Mode::require_private, false);
    // A step that fails hands an error to the next, so that the one check below is enough.
    const auto text = folder ? read_file(*folder, kLostFile, kMostLostBytes, true) : fail("FileNotFound");
    const auto document = text ? json::Document::parse(*text) : fail("FileNotFound");
    if (!document) return std::nullopt;
    const std::string digest = sha256_hex(identity_of(key));
    for (json::Value record : (*document)["dropped"].items())
        if (record["key"].text() == digest)
            return LostSignIn{.problem = record["kind"].text() == kLoginRefused
                                             ? LoginProblem::login_refused
                                             : LoginProblem::renewal_refused,
                              .code = std::string(record["code"].text()),
                              .status = static_cast<int>(record["status"].integer().value_or(0)),
                              .at_ms = record["at_ms"].integer().value_or(0)};
    return std::nullopt;
}

void forget_refused_sign_in(const SignInKey& key) {
    // Removing comes first, because without an access token remove_sign_in() also clears the note
    // of this key and would take the new one with it. It opens and closes a Store of its own, so
    // the next is opened only after it. If there was no login, no note is made.
    const auto removed = remove_sign_in(key);
    const auto store = removed && *removed ? Store::open() : fail("NotSignedIn");
    if (!store) return trace("mcp", "a refused login stays: {}", store.error().name);
    change_lost(
        store->folder, key,
        LostSignIn{.problem = LoginProblem::login_refused, .code = {}, .status = 401, .at_ms = wall_ms()});
}

Result<void> save_sign_in(const SignInKey& key, const SavedSignIn& saved) {
    Store store = TRY(Store::open());
    TRY(write_entry(store, key, saved));
    // Only after the login is written: if that fails, the reason for the last loss can still be
    // told.
    change_lost(store.folder, key, std::nullopt);
    return {};
}

// Remembers scopes that a server asked for beyond those of the login, without touching its tokens.
// The login is read again under the lock, so that one renewed meanwhile isn't overwritten by an
// older copy.
Result<void> note_wanted_scopes(const SignInKey& key, const std::vector<std::string>& scopes) {
    Store store = TRY(Store::open());
    const auto at = find(store.entries, key);
    auto saved = at ? read_record(credential(store.entries, *at), key) : std::nullopt;
    if (!saved) return {};  // somebody has signed out: the next sign-in asks the server anyway
    bool news = false;
    for (const std::string& scope : scopes) {
        if (contains(saved->scopes, scope) || contains(saved->more_scopes, scope)) continue;
        // Scopes beyond the limit are dropped without an error; those added before are still
        // written.
        if (saved->more_scopes.size() == kMostScopes) break;
        saved->more_scopes.push_back(scope);
        news = true;
    }
    if (!news) return {};
    return write_entry(store, key, *saved);
}

// Without `access` the login goes whatever it is. With it, only while the stored token is still
// that one, so that a login which another process saved meanwhile survives. False means that
// nothing was removed.
Result<bool> remove_sign_in(const SignInKey& key, const Secret* access) {
    Store store = TRY(Store::open());
    const auto at = find(store.entries, key);
    // Also when there is no login: whoever signs out needs no reason for an older loss.
    if (!access) change_lost(store.folder, key, std::nullopt);
    if (!at) return false;
    if (access) {
        const auto saved = read_record(credential(store.entries, *at), key);
        // A record that can't be read has no token to compare and is removed.
        if (saved && !(saved->access == *access)) return false;
    }
    store.entries.remove({"servers", *at});
    TRY(store.write());
    return true;
}

// Only one process at a time renews a login, since a server may accept a refresh token just once.
// `unsaved` carries a renewed login that couldn't be stored from one call to the next. Errors that
// don't end the login leave it in the store for another try.
Result<SavedSignIn> renew_sign_in(const SignInKey& key, const Secret& old_access,
                                  std::optional<UnsavedSignIn>& unsaved, const Cancel& cancel) {
    Folder folder = TRY(open_store());
    // A name for each login, so that renewals for different servers don't wait for each other.
    const std::string name = "refresh-v3-" + sha256_hex(identity_of(key)).substr(0, 16) + ".lock";
    StampedLock lock = TRY(StampedLock::take(folder, name, kRenewalLockMs, "mcp", "MCP refresh", cancel));
    // Read only under the lock: whoever held it before may have stored new tokens.
    std::optional<SavedSignIn> saved = TRY(load_sign_in(key));
    if (!saved) return fail("NotSignedIn");
    // If the last renewal couldn't be saved, the store still has the tokens from before it. The
    // login in memory is the one that belongs to the caller's token.
    if (unsaved && unsaved->login.access == old_access) saved = unsaved->login;
    if (!(saved->access == old_access)) return *std::move(saved);  // another process was first
    if (saved->refresh.empty()) return fail("CredentialRefreshRejected");

    const oauth::Field fields[] = {{"grant_type", "refresh_token"},
                                   {"refresh_token", saved->refresh.reveal()},
                                   {"resource", saved->resource}};
    const Secret form = oauth::form(fields, saved->client);
    const http::Request request =
        oauth::form_request(TRY(Url::parse(saved->token_endpoint)), form, saved->client);
    lock.stamp();
    http::Response response = TRY(ask_endpoint(key.url, request, cancel));
    lock.stamp();
    auto answer = oauth::read_answer(response);
    // The body may hold new tokens. `answer` has been read from it by now, and of the response
    // only the status is used below.
    wipe(response.body);
    if (!answer) {
        const Error& error = answer.error();
        // Only these answers mean that the login can't be renewed any more. Others, such as a
        // server in trouble, are passed on and nothing is removed.
        const bool ended = error == "InvalidGrant" || error == "InvalidClient" ||
                           is_one_of(error.text, {"unauthorized_client", "invalid_refresh_token"});
        if (!ended) return std::unexpected(error);
        // False when another login has taken its place; that one wasn't refused, so no note is
        // made. The note needs a second Store because remove_sign_in() has closed its own.
        if (TRY(remove_sign_in(key, &old_access))) {
            const Store store = TRY(Store::open());
            change_lost(store.folder, key,
                        LostSignIn{.problem = LoginProblem::renewal_refused,
                                   .code = error.text,
                                   .status = response.status,
                                   .at_ms = wall_ms()});
        }
        return fail("CredentialRefreshRejected", error.text);
    }
    saved->take(TRY(oauth::read_tokens(*answer)), wall_ms());
    // Failing to save isn't an error for the caller: the old refresh token may be used up already,
    // so the new login is returned and kept in `unsaved`, with words for the person.
    const auto written = save_sign_in(key, *saved);
    if (!written) trace("mcp", "the renewed login isn't saved: {}", written.error().name);
    unsaved.reset();
    if (!written) unsaved = UnsavedSignIn{*saved, words_for_store_error(written.error().name)};
    return *std::move(saved);
}

namespace {

std::string words_for_store(std::string_view error, std::string_view verb, std::string_view done) {
    static constexpr std::pair<std::string_view, std::string_view> kReasons[] = {
        {"DiskQuota", "the disk is full"},
        {"NoSpaceLeft", "the disk is full"},
        {"ReadOnlyFileSystem", "its disk is read-only"},
        {"DurablePathUnsafe", "it isn't a plain file"},
        {"PrivateStatePermissionsUnsupported",
         "its permissions let others read it, or zelk can't make them private"},
        {"LockBusy", "another zelk kept it busy"},
        {"StreamTooLong", "a newer zelk saved it, or it's damaged"},
        {"CredentialStoreUnreadable", "a newer zelk saved it, or it's damaged"},
    };
    // An error that isn't in the table is shown by its own name.
    std::string reason(error);
    // Not in the table because its words depend on what was tried: "to read it" or "to write it".
    if (error == "AccessDenied") reason = fmt::format("zelk isn't allowed to {} it", verb);
    for (auto [name, words] : kReasons)
        if (name == error) reason = words;
    return fmt::format("{}/mcp-credentials/credentials-v3.json couldn't be {}: {}", state_folder_label(),
                       done, reason);
}

}  // namespace

std::string words_for_store_error(std::string_view error) {
    return words_for_store(error, "write", "written");
}

std::string words_for_unread_store(const Error& error) {
    // read_entries() puts the name of the file's error into the text, and that one has better
    // words: "DurablePathUnsafe" says more than that the store is unreadable. Without such a text
    // the error's own name is looked up.
    const bool says_why = error == "CredentialStoreUnreadable" && !error.text.empty();
    return words_for_store(says_why ? std::string_view(error.text) : error.name, "read", "read");
}

}  // namespace zelk::extensions::mcp
