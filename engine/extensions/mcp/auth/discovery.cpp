/*
 * Finds out where, and as which client, zelk can sign in to a server. The search has three steps,
 * each fed by the one before: a request without a token, whose refusal may name a metadata address
 * and scopes; the resource metadata, which names an issuer; and the issuer's metadata, which holds
 * the endpoints. What it finds then decides the client: a configured id, an address that serves as
 * id, or a new registration. Every request goes through ask_endpoint together with the launch's
 * address, so its checks also cover addresses that a server named.
 */
#include "engine/extensions/mcp/auth/discovery.h"

#include <algorithm>

#include "base/json/writer.h"
#include "base/net/oauth_endpoint.h"
#include "base/net/redirect.h"
#include "base/net/url.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/extensions/mcp/auth/challenge.h"
#include "engine/extensions/mcp/auth/endpoint.h"

namespace zelk::extensions::mcp {
namespace {

using Method = oauth::Client::Method;

constexpr std::string_view kNotFound = "zelk couldn't find how to sign in to it",
                           kNotRegistered =
                               "it didn't register zelk as a client; set oauth.client_id for it in mcp.json";

constexpr size_t kMostTypeBytes = 300;

std::unexpected<Error> give_up(std::string_view why) { return fail("SignInFailed", std::string(why)); }

// No slash at the end, so a path that starts with one can follow directly. Equal texts count as
// the same origin.
std::string origin_of(const Url& url) { return url.scheme + "://" + url.authority(); }

// Without a query find gives npos, and substr then takes the whole target. An empty result means
// the root of the host.
std::string path_of(const Url& url) { return without_slashes(url.target.substr(0, url.target.find('?'))); }

bool contains(const std::vector<std::string>& all, std::string_view one) {
    return std::ranges::find(all, one) != all.end();
}

// A web page in place of the metadata gives "its sign-in metadata isn't JSON (text/html)".
std::string not_json(const http::Response& response) {
    const std::string type = cut_printable(response.header("Content-Type"), kMostTypeBytes);
    return "its sign-in metadata isn't JSON" + (type.empty() ? "" : " (" + type + ")");
}

// Good for one run(), which moves place_ out. It keeps references to the launch and the cancel, so
// both must outlive it.
class Search {
public:
    Search(const Launch& launch, Url server, const Cancel& cancel)
        : launch_(launch), server_(std::move(server)), cancel_(cancel) {}

    Result<SignInPlace> run() {
        // A request that fails gives an empty challenge, and the search goes on with the
        // well-known addresses alone.
        const BearerChallenge wanted = read_challenge(ask_for_challenge());
        // The order matters: this one sets place_.issuer.issuer, from which find_issuer starts.
        TRY(find_resource(wanted.metadata_url));
        TRY(find_issuer());
        // All that it supports only where nobody says what is needed.
        std::vector<std::string> needed = launch_.scopes;
        // Configured scopes come first, then new ones from the challenge. With "read" configured
        // and "read write" in the challenge, the result is read, write, and an "admin" from the
        // metadata's list is dropped. Two spaces in a row give an empty piece, which is skipped.
        for (std::string_view scope : split(wanted.scope, ' '))
            if (!scope.empty() && !contains(needed, scope)) needed.emplace_back(scope);
        if (!needed.empty()) place_.scopes = std::move(needed);
        return std::move(place_);
    }

private:
    // A request as any other: who isn't signed in hears where to do that.
    std::string ask_for_challenge() {
        http::Request request{.method = "POST",
                              .url = server_,
                              .headers = {{"Accept", "application/json, text/event-stream"},
                                          {"Content-Type", "application/json"}},
                              .body = R"({"jsonrpc":"2.0","id":0,"method":"server/discover","params":{}})"};
        auto response = ask_endpoint(launch_.url, std::move(request), cancel_);
        // Only the headers of a refusal count. With another status, or no response, there is no
        // challenge to read.
        const bool refused = response && (response->status == 401 || response->status == 403);
        return refused ? challenges_of(response->headers) : std::string();
    }

    // A cancelled request comes back as an error like the others, so both loops that call this
    // look at cancel_ before they go on to the next address.
    Result<http::Response> get(const std::string& address) {
        http::Request request{.url = TRY(Url::parse(address)), .headers = {{"Accept", "application/json"}}};
        http::Response response = TRY(ask_endpoint(launch_.url, std::move(request), cancel_));
        if (response.status != 200) return fail("OAuthRequestFailed");
        return response;
    }

    // Tries the address from the challenge, then the well-known one with the server's path, then
    // the one without. For a server at /mcp the last two end in /oauth-protected-resource/mcp and
    // /oauth-protected-resource. The first document that fits the server and names an issuer wins.
    Result<void> find_resource(const std::string& named) {
        const std::string base = origin_of(server_) + "/.well-known/oauth-protected-resource";
        const std::string own = path_of(server_);
        std::vector<std::string> places;
        // The named address may be relative. One on another origin is left out, and only the
        // well-known places are asked.
        if (auto url = http::resolve_url(server_, named);
            !named.empty() && url && origin_of(*url) == origin_of(server_))
            places.push_back(url->text());
        if (!own.empty()) places.push_back(base + own);
        places.push_back(base);
        std::string why(kNotFound);
        for (const std::string& address : places) {
            auto response = get(address);
            if (cancel_.requested()) return fail("Cancelled");
            if (!response) continue;
            auto document = json::Document::parse(response->body);
            if (!document) why = not_json(*response);
            if (!document) continue;
            const json::Value resource = (*document)["resource"];
            auto url = Url::parse(resource.text());
            const std::string path = url ? path_of(*url) : "";
            // The resource must cover the server: same origin, and a path that ends at a segment's
            // border. For a server at /api/mcp, /api fits, but /ap doesn't, since the next
            // character is "i" and not "/". An empty path covers the whole host.
            const bool ours = url && origin_of(*url) == origin_of(server_) && own.starts_with(path) &&
                              (own.size() == path.size() || own[path.size()] == '/');
            // Only the first sign-in server in the list is used; the others aren't tried if it
            // fails later.
            const std::string_view issuer = (*document)["authorization_servers"][0].text();
            if (!ours || issuer.empty()) continue;
            // A configured resource wins. If the document's differs from the launch's address only
            // by slashes at the end, the configured spelling is kept; else the document's own text
            // is taken, such as a parent path.
            place_.resource = !launch_.resource.empty() ? launch_.resource
                              : without_slashes(std::string(resource.text())) == without_slashes(launch_.url)
                                  ? launch_.url
                                  : resource.text();
            place_.issuer.issuer = issuer;
            // Provisional: run() replaces these as soon as the launch or the challenge names a
            // scope.
            for (json::Value scope : (*document)["scopes_supported"].items())
                if (!scope.text().empty()) place_.scopes.emplace_back(scope.text());
            return {};
        }
        return give_up(why);
    }

    // For an issuer with the path /tenant it asks for
    // /.well-known/oauth-authorization-server/tenant, /.well-known/openid-configuration/tenant and
    // /tenant/.well-known/openid-configuration. Without a path the last two would be the same, so
    // the third is left out.
    Result<void> find_issuer() {
        const std::string issuer = place_.issuer.issuer;
        auto url = Url::parse(issuer);
        if (!url) return give_up(kNotFound);
        const std::string origin = origin_of(*url), path = path_of(*url);
        std::vector<std::string> places{origin + "/.well-known/oauth-authorization-server" + path,
                                        origin + "/.well-known/openid-configuration" + path};
        if (!path.empty()) places.push_back(origin + path + "/.well-known/openid-configuration");
        std::string why(kNotFound);
        for (const std::string& address : places) {
            auto found = read_issuer(address, issuer);
            if (cancel_.requested()) return fail("Cancelled");
            if (found) {
                place_.issuer = *std::move(found);
                return {};
            }
            // Only these errors change the reason. If a later address merely answers 404, the more
            // telling reason from an earlier one stays.
            if (found.error() == "NotJson") why = found.error().text;
            if (found.error() == "InsecureEndpoint") why = "its sign-in server uses plain HTTP, not HTTPS";
            if (found.error() == "InternalEndpoint" || found.error() == "AddressRefused")
                why = "its sign-in server points at an internal address zelk won't contact";
        }
        return give_up(why);
    }

    Result<oauth::Metadata> read_issuer(const std::string& address, const std::string& issuer) {
        const http::Response response = TRY(get(address));
        // Parsed here only to tell this case apart and name the content type; read_metadata gets
        // the response itself.
        if (!json::Document::parse(response.body)) return fail("NotJson", not_json(response));
        oauth::Metadata found = TRY(oauth::read_metadata(response, issuer));
        // S256 is a must, as the sign-in address is built with that challenge method and no other.
        // Without a token endpoint the code couldn't be redeemed.
        if (!contains(found.challenge_methods, "S256") || found.token.empty()) return fail("NoPkce");
        // Checked now, so a bad endpoint ends the search before a browser opens. Registration and
        // revocation may be missing.
        for (const std::string* endpoint : {&found.token, &found.registration, &found.revocation})
            if (!endpoint->empty()) TRY(oauth::check_endpoint(*endpoint, launch_.url));
        // This page is for the browser and isn't requested here, so it has its own rule: HTTPS, or
        // plain HTTP on this machine.
        const Url page = TRY(Url::parse(found.authorization));
        if (!page.secure() && !is_loopback_host(page.host)) return fail("InsecureEndpoint");
        return found;
    }

    const Launch& launch_;
    const Url server_;
    const Cancel& cancel_;
    SignInPlace place_;
};

// Registers a client without a secret that may also renew its tokens. The redirect holds the port
// of the listener that waits for the browser, so the registration is made for that very address.
std::string registration_text(const std::string& redirect) {
    std::string body;
    json::Writer(body)
        .begin_object()
        .member("client_name", "zelk")
        .key("redirect_uris")
        .begin_array()
        .value(redirect)
        .end_array()
        .key("grant_types")
        .begin_array()
        .value("authorization_code")
        .value("refresh_token")
        .end_array()
        .key("response_types")
        .begin_array()
        .value("code")
        .end_array()
        .member("token_endpoint_auth_method", "none")
        .member("application_type", "native")
        .end_object();
    return body;
}

// How a client proves who it is, where nobody said it.
Method usual_method(const oauth::Client& client, const oauth::Metadata& issuer) {
    if (client.secret.empty()) return Method::none;
    // Post only if the server lists it and doesn't list basic. Both listed, or an empty list, give
    // basic, which is OAuth's default.
    const bool only_post = !contains(issuer.client_methods, "client_secret_basic") &&
                           contains(issuer.client_methods, "client_secret_post");
    return only_post ? Method::post : Method::basic;
}

}  // namespace

Result<SignInPlace> find_sign_in(const Launch& launch, const Cancel& cancel) {
    return Search(launch, TRY(Url::parse(launch.url)), cancel).run();
}

Result<oauth::Client> find_client(const Launch& launch, const SignInPlace& place, const std::string& redirect,
                                  const Cancel& cancel) {
    // A configured id comes before all else, so nothing is registered then, even if the server
    // offers it.
    if (!launch.client_id.empty()) {
        oauth::Client client{.id = launch.client_id, .secret = launch.client_secret, .method = {}};
        client.method = usual_method(client, place.issuer);
        return client;
    }
    // The address itself is the id, and no secret goes with it. Only for servers whose metadata
    // says that they take such ids.
    if (place.issuer.client_id_by_address && !launch.client_metadata_url.empty())
        return oauth::Client{.id = launch.client_metadata_url, .secret = {}, .method = {}};
    if (place.issuer.registration.empty()) return give_up(kNotRegistered);

    const std::string body = registration_text(redirect);
    http::Request request{.method = "POST",
                          .url = TRY(Url::parse(place.issuer.registration)),
                          .headers = {{"Accept", "application/json"}, {"Content-Type", "application/json"}},
                          .body = body};
    auto response = ask_endpoint(launch.url, std::move(request), cancel);
    // Looked at before the response, or a cancelled request would be reported as a refused
    // registration.
    if (cancel.requested()) return fail("Cancelled");
    // The standard's answer is 201, but 200 is taken as well. Whatever else happens, the user gets
    // the same advice: configure an id.
    if (!response || (response->status != 200 && response->status != 201)) return give_up(kNotRegistered);
    auto answer = json::Document::parse(response->body, {.secret = true});
    // The body may hold the client's secret. Nothing below may read it again; use `answer`.
    wipe(response->body);
    if (!answer || (*answer)["client_id"].text().empty()) return give_up(kNotRegistered);
    oauth::Client client{.id = std::string((*answer)["client_id"].text()),
                         .secret = Secret((*answer)["client_secret"].text()),
                         .method = {}};
    // The request asked for "none", but the server's answer decides. A method that isn't in
    // kClientMethods ends the registration, since zelk couldn't prove itself to the token
    // endpoint.
    const std::string_view method = (*answer)["token_endpoint_auth_method"].text();
    if (method.empty())
        client.method = usual_method(client, place.issuer);
    else if (auto known = kClientMethods.find(method))
        client.method = *known;
    else
        return give_up(kNotRegistered);
    return client;
}

}  // namespace zelk::extensions::mcp
