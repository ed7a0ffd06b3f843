#include "background/remote/remote_settings.h"

#include <algorithm>
#include <functional>

#include "base/crypto/hash.h"
#include "base/crypto/hmac.h"
#include "base/crypto/random.h"
#include "base/crypto/secret.h"
#include "base/error_words.h"
#include "base/files/home.h"
#include "base/files/shared_file.h"
#include "base/json/edit.h"
#include "base/json/values.h"
#include "base/json/writer.h"
#include "base/text/base64.h"
#include "base/text/cut.h"
#include "base/text/number.h"

namespace zelk::background {
namespace {

constexpr std::string_view kFile = "remote.json";
constexpr size_t kLongestFile = 4 << 20, kSaltBytes = 16, kKeyBytes = 32;
constexpr int kRounds = 100'000;

json::Document read_settings() {
    auto file =
        json::Document::parse(read_file(state_path(kFile), kLongestFile).value_or(""), {.secret = true});
    return file ? std::move(*file) : json::Document();
}

std::unexpected<Error> not_saved(const Error& error) {
    return fail(error.name, "The remote settings could not be saved: " + error_notice(error.name));
}

// Reads the file, lets `act` change it and writes it back; nobody else writes in between.
Result<void> change_settings(const std::function<Result<void>(json::Editor&)>& act) {
    const auto state = open_state_folder(StateUse::write);
    if (!state) return not_saved(state.error());
    auto file = SharedFile::open(*state, kFile, kLongestFile);
    if (!file) return not_saved(file.error());
    auto settings = json::Editor::open(trim(file->text()).empty() ? "{}" : file->text(), {.secret = true});
    if (!settings || !settings->root().is(json::Kind::object))
        return fail("InvalidFile", "remote.json can't be read as JSON. It stays as it is: mend or move it.");
    if (auto changed = act(*settings); !changed) return not_saved(changed.error());
    std::string text = json::pretty(settings->root()) + "\n";
    const auto written = file->replace(text);
    wipe(text);
    return written ? Result<void>() : not_saved(written.error());
}

std::optional<std::string> key_of(json::Value value, size_t bytes) {
    auto key = from_base64url(value.text());
    return key && key->size() == bytes ? std::move(key) : std::nullopt;
}

Result<void> ensure_session_secret(json::Editor& settings) {
    if (key_of(settings.root()["session_secret"], kKeyBytes)) return {};
    TRY(settings.set({"session_secret"}, json::quoted(base64url(random_bytes(kKeyBytes)))));
    return {};
}

std::string password_digest(std::string_view salt, std::string_view password) {
    std::string text = std::string(salt).append(password);
    Digest digest = sha256(text);
    wipe(text);
    std::string round(kKeyBytes + kSaltBytes, '\0');
    std::ranges::copy(salt, round.begin() + kKeyBytes);
    for (int i = 1; i < kRounds; ++i) {
        std::ranges::copy(bytes_of(digest), round.begin());
        digest = sha256(round);
    }
    return std::string(bytes_of(digest));
}

bool same_secret(std::string_view a, std::string_view b) { return Secret(a) == Secret(b); }

std::string instances_json(const std::vector<RemoteInstance>& instances) {
    std::string text;
    json::Writer out(text);
    out.begin_array();
    for (const RemoteInstance& each : instances)
        out.begin_object()
            .member("id", each.id)
            .member("name", each.name)
            .member("url", each.url)
            .member("token", each.token)
            .member("active", each.active)
            .end_object();
    out.end_array();
    return text;
}

std::vector<RemoteInstance> read_instances(json::Value list) {
    std::vector<RemoteInstance> found;
    for (json::Value each : list.items())
        if (!each["id"].text().empty())
            found.push_back({.id = std::string(each["id"].text()),
                             .name = std::string(each["name"].text()),
                             .url = std::string(each["url"].text()),
                             .token = std::string(each["token"].text()),
                             .active = each["active"].boolean().value_or(false)});
    return found;
}

Result<void> change_instances(const std::function<void(std::vector<RemoteInstance>&)>& act) {
    return change_settings([&](json::Editor& settings) -> Result<void> {
        std::vector<RemoteInstance> list = read_instances(settings.root()["instances"]);
        act(list);
        TRY(settings.set({"instances"}, instances_json(list)));
        return {};
    });
}

}  // namespace

bool has_remote_password() {
    const json::Document settings = read_settings();
    return !settings["password_salt"].text().empty() && !settings["password_hash"].text().empty();
}

bool admits_anybody() { return has_remote_password() || read_settings()["passkey_hashes"].size() > 0; }

Result<bool> set_remote_password(std::string_view password) {
    if (password.empty()) return fail("EmptyPassword", "Password cannot be empty");
    const std::string salt = random_bytes(kSaltBytes), digest = password_digest(salt, password);
    bool paired = false;
    const auto saved = change_settings([&](json::Editor& settings) -> Result<void> {
        paired = settings.root()["passkey_hashes"].size() > 0;
        settings.remove({"session_secret"});
        settings.remove({"passkey_hashes"});
        TRY(settings.set({"password_salt"}, json::quoted(base64url(salt))));
        TRY(settings.set({"password_hash"}, json::quoted(base64url(digest))));
        return ensure_session_secret(settings);
    });
    if (!saved) return std::unexpected(saved.error());
    return paired;
}

bool is_remote_password(std::string_view text) {
    const json::Document settings = read_settings();
    const auto salt = key_of(settings["password_salt"], kSaltBytes),
               digest = key_of(settings["password_hash"], kKeyBytes);
    return salt && digest && same_secret(password_digest(*salt, text), *digest);
}

Result<std::string> create_passkey() {
    std::string passkey = base64url(random_bytes(kKeyBytes));
    const std::string entry = json::quoted(base64url(bytes_of(sha256(passkey))));
    const auto saved = change_settings([&](json::Editor& settings) -> Result<void> {
        const json::Value known = settings.root()["passkey_hashes"];
        if (!known.is(json::Kind::array))
            TRY(settings.set({"passkey_hashes"}, "[" + entry + "]"));
        else
            TRY(settings.set({"passkey_hashes", known.size()}, entry));
        return ensure_session_secret(settings);
    });
    if (!saved) return std::unexpected(saved.error());
    return passkey;
}

bool is_passkey(std::string_view text) {
    if (text.empty()) return false;
    const Digest digest = sha256(text);
    const json::Document settings = read_settings();
    bool found = false;
    for (json::Value each : settings["passkey_hashes"].items())
        if (const auto known = key_of(each, kKeyBytes)) found |= same_secret(*known, bytes_of(digest));
    return found;
}

Result<std::string> issue_session_token(int64_t now_s) {
    auto secret = key_of(read_settings()["session_secret"], kKeyBytes);
    if (!secret) {
        const auto made = change_settings([&](json::Editor& settings) -> Result<void> {
            const auto ensured = ensure_session_secret(settings);
            secret = key_of(settings.root()["session_secret"], kKeyBytes);
            return ensured;
        });
        if (!made) return std::unexpected(made.error());
    }
    std::string token = std::to_string(std::max<int64_t>(now_s, 0) + kSessionSeconds) + "." +
                        base64url(random_bytes(kSaltBytes));
    return token + "." + base64url(bytes_of(hmac_sha256(*secret, token)));
}

bool is_session_token(std::string_view text, int64_t now_s) {
    const size_t first = text.find('.'), second = text.find('.', first + 1);
    if (first == text.npos || second == text.npos || text.find('.', second + 1) != text.npos) return false;
    const auto expiry = read_number<int64_t>(text.substr(0, first));
    if (!expiry || now_s >= *expiry) return false;
    const auto signature = from_base64url(text.substr(second + 1));
    const auto secret = key_of(read_settings()["session_secret"], kKeyBytes);
    return signature && secret &&
           same_secret(*signature, bytes_of(hmac_sha256(*secret, text.substr(0, second))));
}

std::vector<RemoteInstance> remote_instances() { return read_instances(read_settings()["instances"]); }

Result<void> add_remote_instance(std::string_view name, std::string_view url, std::string_view token) {
    constexpr size_t kIdBytes = 12;
    name = trim(name), url = trim(url), token = trim(token);
    if (url.empty()) return fail("EmptyAddress", "Enter a server URL");
    return change_instances([&](std::vector<RemoteInstance>& list) {
        list.push_back({.id = base64url(random_bytes(kIdBytes)),
                        .name = std::string(name.empty() ? url : name),
                        .url = std::string(url),
                        .token = std::string(token),
                        .active = list.empty()});
    });
}

Result<void> use_remote_instance(std::string_view id) {
    return change_instances([&](std::vector<RemoteInstance>& list) {
        for (RemoteInstance& each : list) each.active = !id.empty() && each.id == id;
    });
}

Result<void> remove_remote_instance(std::string_view id) {
    return change_instances([&](std::vector<RemoteInstance>& list) {
        std::erase_if(list, [&](const RemoteInstance& each) { return each.id == id; });
    });
}

}  // namespace zelk::background
