/*
 * Runs a local HTTP server through which engines reach the installed agent programs as if these
 * were model providers. start() gets the secret, opens a port and corrects the addresses in the
 * settings. A request first passes admits(), which sees only its head, and then answer(), which
 * serves a ping, the list of models or a chat completion. The secret is part of the address and
 * shared by all windows, so one window can serve or recognize the address of another. mutex_
 * guards servers_, while secret_ is read without it and so must be set before a server listens.
 */
#include "background/cli_bridge/cli_bridge.h"

#include <algorithm>

#include "background/engine/engine_files.h"
#include "base/crypto/random.h"
#include "base/files/home.h"
#include "base/files/shared_file.h"
#include "base/json/edit.h"
#include "base/json/writer.h"
#include "base/net/http_client.h"
#include "base/net/url.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/hex.h"
#include "base/text/take_start.h"
#include "base/trace/trace.h"
#include "engine/config/agent_bridge.h"
#include "engine/config/words.h"
#include "engine/config/write_settings.h"

namespace zelk::background {
namespace {

// cli_kind_of() and the routes point into this array, so it has to live as long as the program.
constexpr CliKind kKinds[] = {CliKind::claude_code, CliKind::antigravity};
constexpr size_t kLongestBody = 48 << 20, kConnections = 64;
constexpr std::string_view kService = "zelk-cli-bridge";

// Hex digits hold no slash, so behind_secret() can take the next slash as the end of the secret,
// and the address needs no escaping.
bool is_secret(std::string_view text) { return is_any_hex(text, 32, text.npos); }

// The one that other windows have, or a new one for all.
Result<std::string> shared_secret() {
    const Folder state = TRY(open_state_folder(StateUse::write));
    SharedFile file = TRY(SharedFile::open(state, "cli-bridge.json"));
    auto known = json::Document::parse(file.text());
    // An entry that doesn't look like a secret is treated like a missing one and replaced. If
    // writing fails, the error goes back instead of a secret that the other windows couldn't know.
    if (known && is_secret((*known)["secret"].text())) return std::string((*known)["secret"].text());
    std::string secret = random_hex(24), text;
    json::Writer(text).begin_object().member("secret", secret).end_object();
    TRY(file.replace(text));
    return secret;
}

// Takes as long for a wrong one as for the right one.
bool same_secret(std::string_view a, std::string_view b) {
    // Empty ones never match, so nothing gets through while secret_ isn't set yet.
    if (a.size() != b.size() || a.empty()) return false;
    unsigned char different = 0;
    for (size_t i = 0; i < a.size(); ++i) different |= static_cast<unsigned char>(a[i] ^ b[i]);
    return different == 0;
}

// Cuts off the port and compares the rest: "LocalHost:8123" becomes "localhost". In "[::1]" the
// last colon is followed by "1]", which isn't all digits, so the address stays whole.
bool is_own_host(std::string host) {
    const size_t colon = host.rfind(':');
    if (colon != host.npos && colon + 1 < host.size() &&
        std::ranges::all_of(host.substr(colon + 1), [](unsigned char c) { return is_digit(c); }))
        host.resize(colon);
    return is_one_of(lower_ascii(host), {"127.0.0.1", "localhost", "[::1]"});
}

// The rest of a path behind "/k/SECRET/"; nothing when the secret is another one.
std::optional<std::string_view> behind_secret(std::string_view target, std::string_view secret) {
    // The query goes first, so that a slash in it can't count. "/k/SECRET/models?x=1" gives
    // "models". The result is a view into the target, which must outlive it.
    target = target.substr(0, target.find('?'));
    if (!target.starts_with(config::kBridgePath)) return {};
    target.remove_prefix(config::kBridgePath.size());
    const size_t slash = target.find('/');
    if (slash == target.npos || !same_secret(target.substr(0, slash), secret)) return {};
    return target.substr(slash + 1);
}

void refuse(http::Responder& out, int status, std::string_view message) {
    write_json_response(out, status, error_body("refused", message));
}

// Whether a window that knows our secret answers there.
bool answers(const Url& url, const std::string& secret) {
    // Asks for the ping that answer() serves. A bridge with another secret refuses it with a body
    // that lacks kService. The limits are short because start() and take_over() wait for this.
    http::Request request;
    request.url = url;
    request.url.target = std::string(config::kBridgePath) + secret + "/ping";
    request.allow_address = config::bridge_rule(url.text());
    request.limits.connect = std::chrono::milliseconds(200);
    request.limits.total = Deadline::in_ms(700);
    request.limits.body_bytes = 4096;
    const auto response = http::Client::shared().send(request, Cancel::never());
    return response && response->body.contains(kService);
}

// The folder comes percent-encoded. If it can't be decoded it stays empty, and the program then
// works in the bridge's own folder.
TurnPlace place_of(const http::ServerRequest& request) {
    TurnPlace place;
    if (auto folder = percent_decode(request.header(config::kBridgeFolderHeader))) place.folder = *folder;
    place.permission_mode = config::parse_permission_mode(request.header(config::kBridgeModeHeader));
    return place;
}

}  // namespace

const CliKind* cli_kind_of(std::string_view provider) {
    for (const CliKind& kind : kKinds)
        if (names_of(kind).family == provider) return &kind;
    return nullptr;
}

CliBridge::CliBridge() : CliBridge(Setup()) {}
CliBridge::CliBridge(Setup setup) : setup_(std::move(setup)) {}
CliBridge::~CliBridge() = default;

// The first server is the one that start() opened, since take_over() does nothing before that.
// Servers added later don't change the address that base_url() gives.
uint16_t CliBridge::port() const {
    std::lock_guard lock(mutex_);
    return servers_.empty() ? uint16_t(0) : servers_.front()->port();
}

std::string CliBridge::base_url(CliKind kind) const {
    const uint16_t own = port();
    if (own == 0) return {};
    return std::string(config::kBridgeHost) + std::to_string(own) + std::string(config::kBridgePath) +
           secret_ + "/" + std::string(names_of(kind).family) + "/v1";
}

// Null when the server can't start, as on a port that is taken. Both functions hold this, so the
// server mustn't outlive the bridge. The gate decides by the head alone.
std::unique_ptr<http::Server> CliBridge::listen(uint16_t port) {
    auto server = http::Server::start(
        [this](const http::ServerRequest& request, http::Responder& out) { answer(request, out); }, port,
        {.limits = {.head_bytes = 64 << 10,
                    .body_bytes = kLongestBody,
                    .connections = kConnections,
                    .request = std::chrono::seconds(20)},
         .gate = [this](const http::ServerRequest& head, http::Responder& out) {
             return admits(head, out);
         }});
    return server ? std::move(*server) : nullptr;
}

void CliBridge::start() {
    if (port() != 0) return;
    auto secret = shared_secret();
    if (!secret) return trace("cli_bridge", "no secret: {}", secret.error().name);
    // Has to come before listen(), because the first request may arrive at once and is checked
    // against it.
    secret_ = std::move(*secret);
    // The ports are tried in order and the first that can be opened is kept. If none can, port()
    // stays 0 and a later start() tries again.
    for (uint16_t port : setup_.ports) {
        auto server = listen(port);
        if (!server) continue;
        std::lock_guard lock(mutex_);
        servers_.push_back(std::move(server));
        break;
    }
    if (port() == 0) return trace("cli_bridge", "all ports are taken");
    refresh_bridge_provider_urls();
}

// Looks at our own servers first and asks over the network only for a port that isn't ours. The
// secret in the path was already compared, so the port is enough here.
bool CliBridge::is_served(const std::string& base_url) const {
    auto url = Url::parse(base_url);
    if (!url || !config::is_agent_bridge(base_url) || !behind_secret(url->target, secret_)) return false;
    {
        std::lock_guard lock(mutex_);
        if (std::ranges::any_of(servers_, [&](const auto& own) { return own->port() == url->port; }))
            return true;
    }
    // Outside the lock, since this may take up to 700 ms and port() needs the same mutex.
    return answers(*url, secret_);
}

// Finds the stale addresses before the file is edited, because is_served() may wait for the
// network. Only providers that the settings already have are touched; none is added.
void CliBridge::refresh_bridge_provider_urls() {
    const json::Document settings = read_engine_settings();
    std::vector<CliKind> changed;
    for (CliKind kind : kKinds) {
        const json::Value connection = settings["providers"][names_of(kind).family];
        if (connection && !is_served(std::string(connection["base_url"].text()))) changed.push_back(kind);
    }
    if (changed.empty()) return;
    auto written = config::write_settings(config::FileChange{[&](json::Editor& file) -> Result<bool> {
        bool any = false;
        for (CliKind kind : changed) {
            const std::string_view id = names_of(kind).family;
            // The settings were read earlier, and the provider may have been removed since.
            if (!file.root()["providers"][id]) continue;
            any |= TRY(file.set({"providers", id, "base_url"}, json::quoted(base_url(kind))));
        }
        return any;
    }});
    if (!written) trace("cli_bridge", "the settings stay as they are: {}", written.error().name);
}

// Brings back an address whose window is gone. If its port can be opened here, this window serves
// it too and the settings stay as they are; otherwise they get the address of this window.
void CliBridge::take_over(std::string_view provider) {
    const CliKind* kind = cli_kind_of(provider);
    if (!kind || port() == 0) return;
    const json::Document settings = read_engine_settings();
    const std::string now(settings["providers"][provider]["base_url"].text());
    if (now.empty() || is_served(now)) return;
    // Engines that run know the old address: where its port is free, it just comes to life again.
    const auto url = Url::parse(now);
    // Engines send the old path, secret included, so listening there helps only if that secret is
    // still ours.
    if (url && config::is_agent_bridge(now) && behind_secret(url->target, secret_)) {
        if (auto server = listen(url->port)) {
            std::lock_guard lock(mutex_);
            servers_.push_back(std::move(server));
            return;
        }
    }
    refresh_bridge_provider_urls();
}

// Refuses what a browser sends, then a foreign host name, then a wrong secret, then too long a
// body. The presence of one of the browser's headers is enough, even if it is empty.
bool CliBridge::admits(const http::ServerRequest& head, http::Responder& out) const {
    for (std::string_view name : {"origin", "referer", "sec-fetch-site", "sec-fetch-mode"}) {
        if (std::ranges::none_of(
                head.headers, [&](const http::Header& one) { return equal_ignoring_case(one.name, name); }))
            continue;
        refuse(out, 403, "This address only answers Zelk.");  // no page of a browser
        return false;
    }
    if (!is_own_host(std::string(head.header("host")))) {
        refuse(out, 403, "This address only answers Zelk.");
        return false;
    }
    if (!behind_secret(head.target, secret_)) {
        refuse(out, 403, "This address is out of date. Restart Zelk, then send again.");
        return false;
    }
    const std::string length(head.header("content-length"));
    // Up to 18 digits surely fit into 64 bits. 50331648 bytes still pass and one more doesn't.
    // Without the header the length counts as 0, and the server's own limit in listen() applies.
    if (length.size() > 18 || std::strtoull(length.c_str(), nullptr, 10) > kLongestBody) {
        refuse(out, 413, "This message is too large. Remove some images and send again.");
        return false;
    }
    return true;
}

void CliBridge::answer(const http::ServerRequest& request, http::Responder& out) {
    // "FAMILY/v1/chat/completions" sets the route and ends as "chat/completions". Without a family
    // the route stays null, and the name of the model has to tell the program.
    std::string_view path = behind_secret(request.target, secret_).value_or("");
    const CliKind* route = nullptr;
    for (const CliKind& kind : kKinds)
        if (!route && take_start(path, std::string(names_of(kind).family) + "/")) route = &kind;
    take_start(path, "v1/");
    if (request.method == "GET" && path == "ping") {
        std::string body;
        json::Writer(body).begin_object().member("service", kService).end_object();
        return write_json_response(out, 200, body);
    }
    if (request.method == "GET" && path == "models")
        return write_json_response(out, 200, programs_.models_list(route));
    if (request.method != "POST" || path != "chat/completions") return refuse(out, 404, "Not found");
    auto asked = read_chat_request(programs_, route, request.body, place_of(request));
    // Comes before the reply exists, so a refused request gets plain JSON with 400 even if it
    // asked for a stream.
    if (!asked) return write_json_response(out, 400, error_body(asked.error().code, asked.error().message));
    ChatReply reply(out, asked->asked_model, asked->stream, asked->include_usage);
    run_agent_cli(*asked, reply, setup_.patience);
}

}  // namespace zelk::background
