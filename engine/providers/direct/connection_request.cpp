/*
 * Builds the HTTP request that chats and model listings of a connection share, along with the list
 * of secrets it contains. Headers from the settings go in first, then those of a sign-in helper,
 * then the bearer token, which comes from the caller, a saved key or the helper. A helper's token
 * is remembered by its generation, so that refuse_helper_token can drop just that one after a 401.
 * fetch_model_ids sends such a request itself, while chats are sent by the caller. The remaining
 * functions turn failures into sentences that say what to fix.
 */
#include "engine/providers/direct/connection_request.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <set>

#include "base/error_words.h"
#include "base/json/json.h"
#include "base/process/environment.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"
#include "engine/config/agent_bridge.h"
#include "engine/config/connection_checks.h"
#include "engine/config/key_files.h"
#include "engine/config/mods/installed.h"
#include "engine/config/provider_keys.h"
#include "engine/config/settings.h"
#include "engine/providers/auth/credential_texts.h"
#include "engine/providers/direct/command_token.h"

namespace zelk::providers {

namespace {

// Why the variable's value can't go out as a header, and what to do about it.
struct HeaderTrouble {
    // Views of string literals, so a copy may outlive the call that made it.
    std::string_view error, reason, remedy;
};
std::optional<HeaderTrouble> header_trouble(const char* value) {
    constexpr std::string_view kMissing = "MissingConfiguredProviderHeader",
                               kInvalid = "InvalidConfiguredProviderHeader",
                               kSet = "; set it, or remove the header from ";
    // The null check has to precede the string_view, which can't be made from a null pointer.
    if (!value) return HeaderTrouble{kMissing, "which is not set", kSet};
    const std::string_view text = value;
    if (text.empty()) return HeaderTrouble{kMissing, "which is empty", kSet};
    if (text.size() > 16384)
        return HeaderTrouble{kInvalid, "whose value is longer than 16384 bytes", "; shorten it"};
    // Taken as unsigned, bytes from 128 up pass; as signed characters they could be negative and
    // count as below 32. A tab is refused as well.
    if (std::ranges::any_of(text, [](unsigned char c) { return c < 32 || c == 127; }))
        return HeaderTrouble{kInvalid, "whose value has a character a header can't carry",
                             "; fix the variable"};
    return {};
}

// All headers that can't be sent, in one sentence.
Result<void> check_headers(const config::Connection& connection) {
    constexpr size_t kMostNamed = 3;
    std::vector<std::string> named;
    std::optional<HeaderTrouble> first;
    size_t count = 0;
    for (const config::Connection::Header& header : connection.headers) {
        const auto trouble = header_trouble(std::getenv(header.variable.c_str()));
        if (!trouble) continue;
        // The first trouble gives the whole failure its error name, even when later headers fail
        // for another reason.
        if (count++ == 0) first = trouble;
        if (named.size() < kMostNamed)
            named.push_back(fmt::format("{} of connection {} reads {}, {}", header.name, connection.id,
                                        header.variable, trouble->reason));
    }
    if (count == 0) return {};
    // A remedy that ends in "from " is an unfinished sentence and gets the place of the connection
    // appended; the others are complete as they stand.
    if (count == 1)
        return fail(first->error,
                    fmt::format("the header {}{}{}", named[0], first->remedy,
                                first->remedy.ends_with("from ") ? connection_place(&connection) : ""));
    // Five bad headers give "5 headers can't be sent:", the first three with their reasons, then
    // "(2 more)".
    return fail(
        first->error,
        fmt::format("{} headers can't be sent: {}{}. Set or fix each variable, or remove its header from "
                    "{} or its mod",
                    count, join(named, "; "),
                    count > kMostNamed ? fmt::format(" ({} more)", count - kMostNamed) : "",
                    config::user_settings_label()));
}

// What the command would print: its program may have moved, and a key that was just saved counts at once.
Result<Secret> key_kept_by_us(const config::Connection& connection) {
    Secret key(trim(config::stored_provider_key(connection.id).reveal()));
    // The stored value kSignedIn is not a key, so it is treated like an empty one.
    if (key.empty() || key.reveal() == config::kSignedIn)
        return fail("ConfiguredCommandAuthFailed", config::no_key_text(connection.id));
    if (!config::is_key(key.reveal()))
        return fail("ConfiguredCommandAuthFailed",
                    "The key saved for " + connection.id + " has characters that no key has.");
    return key;
}

Result<CommandToken> helper_token(const config::Connection& connection, const Cancel& cancel,
                                  Deadline deadline) {
    // refuse_helper_token computes the same fingerprint; with a different id the refused token
    // would stay in use.
    const Digest id = config::connection_fingerprint(connection);
    auto token = get_command_token(id, connection.command, cancel, deadline,
                                   connection.mod ? connection.mod->folder : std::string());
    // Errors other than these two, such as a cancel or a timeout, pass through under their own
    // names.
    if (!token && token.error() == "HelperFailed")
        return fail("ConfiguredCommandAuthFailed",
                    fmt::format("the sign-in command of connection {} ({}) failed: {}; run it yourself to "
                                "sign in, or fix {}{}",
                                connection.id, printable(utf8_prefix(connection.command[0], 128)),
                                command_token_failure(id),
                                connection.mod ? "" : "providers." + connection.id + ".auth.command in ",
                                connection_place(&connection)));
    if (!token && token.error() == "TooManyConnections")
        return fail("ConfiguredCommandAuthLimit",
                    "zelk hit its custom-connection limit; restart zelk to clear older connections");
    return token;
}

bool has_header(const http::Headers& headers, std::string_view name) {
    return std::ranges::any_of(headers, [&](const auto& one) { return equal_ignoring_case(one.name, name); });
}

}  // namespace

Result<ConnectionRequest> connection_request(const config::Connection& connection, std::string_view path,
                                             std::string_view accept, const Secret& token,
                                             const Cancel& cancel, Deadline deadline) {
    ConnectionRequest out;
    http::Headers& headers = out.http.headers;
    // Each value is also listed as a secret. The copy has to be made first, since the next line
    // moves the value away.
    auto add_secret = [&](std::string name, std::string value) {
        out.secrets.emplace_back(value);
        headers.push_back({std::move(name), std::move(value)});
    };
    out.http.url = TRY(Url::parse(connection.base_url + std::string(path)));
    out.http.allow_address = config::bridge_rule(connection.base_url);
    headers.push_back({"accept", std::string(accept)});
    // Done before the helper is asked, so a missing variable fails the request without running a
    // program.
    TRY(check_headers(connection));
    for (const config::Connection::Header& header : connection.headers)
        add_secret(header.name, std::string(environment_variable(header.variable.c_str())));
    Secret bearer = token;
    // This comes before the command branch: a connection that uses a saved key never starts its
    // command, even if it names one.
    if (config::asks_for_saved_key(connection)) {
        bearer = TRY(key_kept_by_us(connection));
    } else if (connection.auth == config::Connection::Auth::command) {
        CommandToken helper = TRY(helper_token(connection, cancel, deadline));
        // Without this number a later 401 couldn't be traced back to the helper's token, and the
        // same token would be used again.
        out.helper_token = helper.generation;
        bearer = std::move(helper.token);
        for (http::Header& header : helper.headers) {
            // The user's settings win over the helper. This works only because their headers are
            // already in the list; the trace gives the name and leaves out the value.
            if (has_header(headers, header.name)) {
                trace("command_auth", "connection {}: its own header {} goes before the helper's",
                      connection.id, header.name);
            } else {
                add_secret(std::move(header.name), std::move(header.value));
            }
        }
    }
    // Comes after both sources of headers, so that a version from the settings or the helper
    // replaces the default instead of being sent twice.
    if (connection.protocol == config::Protocol::messages && !has_header(headers, "anthropic-version"))
        headers.push_back({"anthropic-version", "2023-06-01"});
    // An empty token sends no Authorization header at all. The header is written before the token
    // is moved into the secrets, as it would be empty afterwards.
    if (!bearer.empty()) {
        headers.push_back({"Authorization", "Bearer " + std::string(bearer.reveal())});
        out.secrets.insert(out.secrets.begin(), std::move(bearer));
    }
    return out;
}

bool refuse_helper_token(const config::Connection& connection, const ConnectionRequest& request) {
    // False tells the caller that no helper token was used, so that trying again would change
    // nothing.
    if (!request.helper_token) return false;
    refuse_command_token(config::connection_fingerprint(connection), *request.helper_token);
    return true;
}

Result<std::vector<std::string>> fetch_model_ids(const config::Connection& connection, const Secret& token,
                                                 const Cancel& cancel) {
    std::chrono::milliseconds limit(connection.first_response_ms.value_or(30'000));
    // One deadline covers both the wait for the helper and the request: if the helper takes 10 of
    // the default 30 s, 20 are left for the server.
    Deadline deadline = Deadline::in(limit);
    ConnectionRequest request =
        TRY(connection_request(connection, "/models", "application/json", token, cancel, deadline));
    request.http.limits.total = deadline;
    // The list may be at most 4 MiB.
    request.http.limits.body_bytes = 4 << 20;
    auto response = http::Client::shared().send(request.http, cancel);
    if (!response) return std::unexpected(std::move(response).error().error);
    // The listing isn't tried again here, but the next request gets a fresh token.
    if (response->status == 401) refuse_helper_token(connection, request);
    if (response->status != 200) return fail("HttpStatus", std::to_string(response->status));

    auto document = json::Document::parse(std::move(response->body));
    json::Value list = document ? document->root() : json::Value();
    // Both a bare array and an object with the array under "data" are accepted. A body that isn't
    // JSON leaves the value empty and ends as MalformedModelList.
    if (list.is(json::Kind::object)) list = list["data"];
    if (!list.is(json::Kind::array)) return fail("MalformedModelList");
    std::vector<std::string> ids;
    // The views point into the document, which lives until the return. Views of the strings in ids
    // would break whenever that vector grows and moves them.
    std::set<std::string_view> known;
    for (json::Value model : list.items()) {
        auto id = model["id"].string();
        // Entries without a usable id are skipped without failing the list. The insert comes last,
        // so only accepted ids are remembered, and a repeated one keeps its first place.
        if (id && config::check_model_id(*id) && known.insert(*id).second) ids.emplace_back(*id);
    }
    return ids;
}

UnreachableText unreachable_text(const config::Connection& connection, const Error& error) {
    const std::string reason = error_notice(error);
    // The scheme alone decides the advice: an address with "http:" is taken for a server the user
    // runs, any other for one across the network.
    const bool is_local = connection.base_url.starts_with("http:");
    // Dots around the reason are trimmed because the text goes on after it: send_chat joins both
    // parts with "; ".
    return {fmt::format("connection {} gives no answer at {}: {}", connection.id, connection.base_url,
                        trim(reason, ".")),
            fmt::format("{}, or correct providers.{}.base_url in {}",
                        is_local ? "start its server" : "check the network", connection.id,
                        connection_place(&connection))};
}

}  // namespace zelk::providers
