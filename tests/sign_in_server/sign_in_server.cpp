/*
 * Plays the sign-in services of several issuers for tests, over routes on one local server. The
 * constructor turns an issuer's paths into routes, and they all share one `State`. A request is
 * counted and may draw a planned fault; after that the method for its endpoint answers it under
 * the mutex. A sign-in starts at the page or the device endpoint, waits as a code or an approved
 * device, and becomes tokens at the token endpoint. Tokens of one sign-in point to the same
 * `SignIn`, so ending it makes them all worthless at once, also to the guard in front of the
 * server's other routes.
 */
#include "tests/sign_in_server/sign_in_server.h"

#include <fmt/format.h>
#include <openssl/crypto.h>

#include <algorithm>
#include <atomic>
#include <ctime>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <stdexcept>

#include "background/sign_ins/sealed_answer.h"
#include "base/crypto/p256.h"
#include "base/crypto/random.h"
#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/net/oauth.h"
#include "base/net/oauth_callback.h"
#include "base/sync/deadline.h"
#include "base/text/base64.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/enum_words.h"
#include "tests/sign_in_server/issuers.h"

namespace zelk::test {
namespace {

using std::chrono::milliseconds;
using std::chrono::seconds;
using Fields = std::map<std::string, std::string, std::less<>>;

// The words by which `misbehave` finds an endpoint.
constexpr auto kEndpoints = enum_words<Endpoint>({{Endpoint::discovery, "discovery"},
                                                  {Endpoint::page, "page"},
                                                  {Endpoint::device, "device"},
                                                  {Endpoint::token, "token"},
                                                  {Endpoint::user_info, "user_info"},
                                                  {Endpoint::revocation, "revocation"},
                                                  {Endpoint::teams, "teams"},
                                                  {Endpoint::registration, "registration"}});
// What the "hotel" fault sends with status 200: a login page of a network in between, where the
// client expects JSON.
constexpr std::string_view kHotel =
    "<!doctype html><title>Hotel Lindenhof</title><h1>Welcome!</h1><p>Accept our terms to go online.</p>";
constexpr std::string_view kJsonHead = "application/json", kHtmlHead = "text/html; charset=utf-8";
// An eleventh team makes a second page necessary; the four that the constructor sets fit on one.
constexpr size_t kTeamsOnAPage = 10;
// How far a proof's time may lie from the server's, either way: 60 seconds off passes, 61 does
// not.
constexpr int64_t kProofSlackS = 60;

// A missing field and an empty one look the same to the callers.
std::string text_of(const Fields& fields, std::string_view name) {
    auto found = fields.find(name);
    return found == fields.end() ? std::string() : found->second;
}

// Of a name that comes twice the first value stays, because `emplace` doesn't overwrite. A pair
// that can't be decoded or has no name is dropped. So "a=1&b&a=2" gives a = "1" and b = "".
void add_pairs(Fields& fields, std::string_view pairs) {
    for (std::string_view pair : split(pairs, '&')) {
        // Without an equals sign `find` gives `npos`; cut down to the pair's size it makes the
        // whole pair the name. The second `min` keeps `substr` from starting behind the end, which
        // would throw.
        const size_t equals = std::min(pair.find('='), pair.size());
        auto name = oauth::decode_form_value(pair.substr(0, equals));
        auto value = oauth::decode_form_value(pair.substr(std::min(equals + 1, pair.size())));
        if (name && value && !name->empty()) fields.emplace(*name, *value);
    }
}

// The query goes in first and therefore wins over a field of the same name in the body. `json`
// tells how the body was labelled, not whether it could be parsed: a broken JSON body just adds no
// fields.
Fields fields_of(const http::ServerRequest& request, bool& json) {
    Fields fields;
    if (const size_t query = request.target.find('?'); query != std::string::npos)
        add_pairs(fields, std::string_view(request.target).substr(query + 1));
    // Only the start is compared, so that a charset may follow.
    json = request.header("Content-Type").starts_with(kJsonHead);
    if (!json) {
        add_pairs(fields, request.body);
    } else if (auto body = json::Document::parse(request.body)) {
        for (const json::Member& member : body->root().members())
            fields.emplace(member.key, member.value.text());
    }
    return fields;
}

// The claims as a token that nobody signed.
std::string web_token(std::string_view claims) { return base64url("{}") + '.' + base64url(claims) + ".c2ln"; }

// The kind in front keeps the secrets apart for a human reader. With hex digits behind it the
// result can stand in a URL as it is.
std::string new_secret(std::string_view kind) { return fmt::format("{}-{}", kind, random_hex(12)); }

}  // namespace

// The routes hold this by `shared_ptr`, so it lives as long as the last of them. `serve`,
// `misbehave` and `refusal` lock the mutex themselves; the methods that touch the changing fields
// otherwise expect it locked. The mutex is not recursive, so those must not call these three.
struct SignInServer::State {
    // One person's consent to one client. `key` is the public key of the first accepted proof and
    // stays empty until then. `nonce` came with the page's request and returns in the ID token; it
    // has nothing to do with the nonce for proofs in `State`.
    struct SignIn {
        const Issuer* issuer = nullptr;
        std::string person, client, scope, nonce, key;
        bool ended = false;
    };
    // Access and refresh tokens lie in one map. `until_ms` counts for access tokens only, `used`
    // for refresh tokens only; a refresh token has no time limit.
    struct Token {
        std::shared_ptr<SignIn> sign_in;
        bool refreshes = false, used = false;
        int64_t until_ms = 0;
    };
    // The redirect and the challenge are kept because the token request has to match what the page
    // was given.
    struct Code {
        std::shared_ptr<SignIn> sign_in;
        std::string redirect, challenge;
    };
    // `person` is empty as long as nobody has answered on the page, and "nobody" if the answer was
    // no. With `next_ms` at 0 the first poll can't be too early.
    struct Device {
        std::string user_code, client, scope, person;
        int64_t until_ms = 0, next_ms = 0;
    };
    // `times` is counted down to 0; a used-up fault stays in the list and is passed over.
    struct Fault {
        std::string issuer, how;  // no issuer: any
        Endpoint endpoint{};
        int times = 0;
    };
    // `type` stands apart from `headers` because `serve` adds it as Content-Type at the end.
    struct Answer {
        int status = 200;
        std::string body;
        std::string type{kJsonHead};
        http::Headers headers;
    };

    // Set once, before there are routes, so `environment` may read it without the mutex.
    std::string origin;
    mutable std::mutex mutex;
    std::map<std::pair<std::string, Endpoint>, int> asked;  // of each issuer
    // Atomic because a held request looks at it without the mutex. It is never set back: after a
    // release the "held" fault no longer holds anything.
    std::atomic<bool> released = false;
    std::vector<Fault> faults;
    std::map<std::string, Token, std::less<>> tokens;
    std::map<std::string, Code, std::less<>> codes;
    std::map<std::string, Device, std::less<>> devices;
    std::set<std::string, std::less<>> proofs;  // each counts once
    // The one that proofs must contain, the same for all issuers and sign-ins. It changes after
    // each grant to an issuer with proofs and after a proof with a wrong time.
    std::string nonce = new_secret("nonce");
    std::vector<Team> teams;
    // `clock_ahead` moves only what the server believes and says about the time, by way of
    // `server_now_s`. The tokens' own ends are reckoned with the real clock.
    seconds token_life{3600}, clock_ahead{0}, device_life{600}, device_interval{1};

    // The form of an OAuth error, with the word under "error".
    static Answer refuse(std::string_view word, int status = 400) {
        std::string body;
        json::Writer(body).begin_object().member("error", word).end_object();
        return {.status = status, .body = std::move(body)};
    }

    // Takes "token" for any issuer or "NAME.token" for one, split at the first dot. An unknown
    // endpoint throws before anything is stored, so a misspelt one can't become a fault that never
    // strikes.
    void misbehave(std::string_view endpoint, std::string_view how, int times) {
        Fault fault{.how = std::string(how), .times = times};
        if (const size_t dot = endpoint.find('.'); dot != endpoint.npos) {
            fault.issuer = endpoint.substr(0, dot);
            endpoint.remove_prefix(dot + 1);
        }
        const auto found = kEndpoints.find(endpoint);
        if (!found) throw std::invalid_argument("no such endpoint: " + std::string(endpoint));
        fault.endpoint = *found;
        std::lock_guard lock(mutex);
        faults.push_back(std::move(fault));
    }

    // One fault for each request, the oldest with times left. After "busy" twice and then "slow"
    // once for the same endpoint, two requests get "busy", the third "slow" and the fourth a
    // normal answer. An empty result means: behave.
    std::string take_fault(const Issuer& issuer, Endpoint endpoint) {
        for (Fault& fault : faults)
            if (fault.endpoint == endpoint && (fault.issuer.empty() || fault.issuer == issuer.name) &&
                fault.times > 0) {
                --fault.times;
                return fault.how;
            }
        return {};
    }

    // Whether the sender holds the key of this sign-in, and knows our nonce and the time.
    std::optional<Answer> check_proof(const Issuer& issuer, const http::ServerRequest& request,
                                      SignIn& sign_in) {
        const std::string_view proof = request.header("DPoP");
        const auto parts = split(proof, '.');
        // Only a proof of exactly three parts gets a head, and without a head there is no key.
        // Whatever passes the refusal below therefore has a `parts[2]`.
        const auto head = parts.size() == 3 ? from_base64url(parts[0]) : std::nullopt;
        const auto key = head ? json::Document::parse(*head) : fail("InvalidJwt");
        const auto claims = oauth::token_claims(proof);
        if (!key || !claims) return refuse("invalid_request");
        // An uncompressed curve point: the byte 4, then x and y. With 32 bytes for each that makes
        // 65.
        const std::string point = "\x04" + from_base64url((*key)["jwk"]["x"].text()).value_or("") +
                                  from_base64url((*key)["jwk"]["y"].text()).value_or("");
        // The signature covers the first two parts as they were sent, still encoded, with the dot
        // between them.
        const std::string_view signed_part = proof.substr(0, proof.rfind('.'));
        // The proof must be made for this very request: a POST to this issuer's token endpoint,
        // with the full address.
        const bool sound =
            p256_signed(point, signed_part, from_base64url(parts[2]).value_or("")) &&
            (*claims)["htm"].text() == "POST" &&
            (*claims)["htu"].text() == origin + std::string(issuer.root) + std::string(issuer.token);
        // The identifier is noted only if the proof is sound, since `||` stops before that
        // otherwise. A sound proof refused further down has used up its identifier, so the next
        // try needs a new one.
        if (!sound || !proofs.emplace((*claims)["jti"].text()).second) return refuse("invalid_request");
        // The first accepted proof ties the sign-in to its key; a later refresh with another key
        // fails here.
        if (!sign_in.key.empty() && sign_in.key != point) return refuse("invalid_grant");
        // The usual first round: the client doesn't know the nonce yet, gets it in the header and
        // asks again. That works because the callers run this check before they spend the code or
        // the refresh token.
        if ((*claims)["nonce"].text() != nonce) {
            Answer answer = refuse("use_dpop_nonce");
            answer.headers = {{"DPoP-Nonce", nonce}};
            return answer;
        }
        const int64_t now = server_now_s();
        // A proof without a time counts as one from 1970 and is refused.
        if (std::abs((*claims)["iat"].integer().value_or(0) - now) > kProofSlackS) {
            // The Date header lets the client correct its clock, but the new nonce is not in this
            // answer. The next proof, even with the right time, is thus first told
            // `use_dpop_nonce` and only the one after it can pass.
            nonce = new_secret("nonce");
            Answer answer = refuse("invalid_dpop_proof");
            answer.headers = {{"Date", http_date(now)}};
            return answer;
        }
        // Reached only when everything was right, so a refused proof never ties a key to the
        // sign-in.
        sign_in.key = point;
        return std::nullopt;
    }

    // With the clock set 120 seconds ahead, a proof stamped with the real time is 120 off and
    // exceeds the slack of 60.
    int64_t server_now_s() const { return wall_ms() / 1000 + clock_ahead.count(); }

    static std::string http_date(int64_t seconds_) {
        const time_t at = seconds_;
        std::tm parts{};
        ::gmtime_r(&at, &parts);
        char text[64];
        // `strftime` returns the length it wrote, which together with `text` makes the string. The
        // 29 characters of such a date fit well into 64.
        return {text, std::strftime(text, sizeof text, "%a, %d %b %Y %H:%M:%S GMT", &parts)};
    }

    // Only some issuers put claims into their access tokens. The others, and one `with_team` for
    // anyone but "crew", drop the claims begun here and return a plain random token.
    std::string access_token(const SignIn& sign_in, std::string_view person) const {
        std::string claims;
        json::Writer out(claims);
        // The random "jti" keeps two tokens for the same person in the same second apart; as equal
        // keys they would share one entry in `tokens`.
        out.begin_object().member("jti", random_hex(8)).member("exp", wall_ms() / 1000 + token_life.count());
        if (sign_in.issuer->access == Issuer::Access::with_account)
            out.key(kChatGptClaim)
                .begin_object()
                .member("chatgpt_account_id", account_of(person))
                .end_object();
        else if (sign_in.issuer->access == Issuer::Access::with_team && person == "crew")
            out.member("principal_type", "Team").member("principal_id", account_of(person));
        else if (sign_in.issuer->access == Issuer::Access::with_owner)
            out.member("owner_id", account_of(person)).member("project_id", "zelk");
        else
            return new_secret("access");
        out.end_object();
        return web_token(claims);
    }

    // Gives "alex-1" for "alex". Access tokens, ID tokens and the user info all use it, so a
    // client can compare them.
    static std::string account_of(std::string_view person) { return fmt::format("{}-1", person); }

    // The common end of the code, refresh and device ways: it notes the new tokens under the same
    // sign-in and words the answer. Most of the faults here change only what the answer says.
    // "other-account", for one, puts "somebody" into the claims while the sign-in keeps its
    // person.
    Answer grant(const std::shared_ptr<SignIn>& sign_in, std::string_view fault) {
        const std::string person = fault == "other-account" ? "somebody" : sign_in->person;
        const std::string scope = fault == "no-scope" ? "openid" : sign_in->scope;
        const std::string access = access_token(*sign_in, person);
        const int64_t life = token_life.count();
        tokens[access] = {.sign_in = sign_in, .until_ms = wall_ms() + life * 1000};
        Answer answer;
        json::Writer out(answer.body);
        out.begin_object().member("access_token", access).member("token_type", "Bearer");
        out.member("expires_in", life).member("scope", scope);
        if (fault != "no-refresh-token") {
            const std::string refresh = new_secret("refresh");
            // No end is set, as `good_access` never accepts this token and the refresh way doesn't
            // look at the time.
            tokens[refresh] = {.sign_in = sign_in, .refreshes = true};
            out.member("refresh_token", refresh);
        }
        // The faults in these claims are for a client that checks them: another audience, another
        // nonce, or an end 86,400 seconds, one day, in the past. The end follows the server's
        // clock, not the real one.
        if (sign_in->issuer->id_tokens) {
            std::string claims;
            json::Writer(claims)
                .begin_object()
                .member("iss", origin)
                .member("aud", fault == "other-client" ? "another-client" : sign_in->client)
                .member("exp", server_now_s() + (fault == "old-token" ? -86'400 : 3600))
                .member("nonce", fault == "old-nonce" ? "yesterday" : sign_in->nonce)
                .member("sub", account_of(person))
                .member("email", person + "@example.com")
                .end_object();
            out.member("id_token", web_token(claims));
        }
        out.end_object();
        return answer;
    }

    // Decides by the issuer first: one that gives keys doesn't look at `grant_type`. Otherwise a
    // code or a refresh token leads to a sign-in, and any other type is taken as a device's poll.
    // What remains gets new tokens from `grant`.
    Answer answer_token(const Issuer& issuer, const http::ServerRequest& request, const Fields& fields,
                        std::string_view fault) {
        const std::string type = text_of(fields, "grant_type");
        std::shared_ptr<SignIn> sign_in;
        if (issuer.gives == Issuer::Gives::key) {
            // `extract` takes the code out before the verifier is checked, so even a wrong try
            // uses it up.
            const auto code = codes.extract(text_of(fields, "code"));
            if (!code || oauth::pkce_challenge(text_of(fields, "code_verifier")) != code.mapped().challenge)
                return refuse("invalid_grant", 403);
            Answer answer;
            json::Writer(answer.body).begin_object().member("key", new_secret("sk")).end_object();
            return answer;
        } else if (type == "authorization_code") {
            // Only looked up here and not yet taken out: a proof refused for its nonce must leave
            // the code usable for the next try.
            auto code = codes.find(text_of(fields, "code"));
            if (code == codes.end() || code->second.sign_in->issuer != &issuer)
                return refuse("invalid_grant");
            sign_in = code->second.sign_in;
            if (issuer.proofs)
                if (auto refused = check_proof(issuer, request, *sign_in)) return *refused;
            // Computed before the erase, which makes `code` invalid. The code is then gone whether
            // or not everything matched.
            const bool same =
                text_of(fields, "client_id") == sign_in->client &&
                text_of(fields, "redirect_uri") == code->second.redirect &&
                oauth::pkce_challenge(text_of(fields, "code_verifier")) == code->second.challenge;
            codes.erase(code);
            if (!same) return refuse("invalid_grant");
        } else if (type == "refresh_token") {
            auto token = tokens.find(text_of(fields, "refresh_token"));
            // A used refresh token still counts as known, or its second use would go unnoticed
            // below.
            const bool known =
                token != tokens.end() && token->second.refreshes && !token->second.sign_in->ended;
            if (!known || token->second.sign_in->issuer != &issuer) return refuse("invalid_grant");
            sign_in = token->second.sign_in;
            if (issuer.proofs)
                if (auto refused = check_proof(issuer, request, *sign_in)) return *refused;
            if (text_of(fields, "client_id") != sign_in->client) return refuse("invalid_client", 401);
            if (token->second.used) {  // a thief has it, or the program used it twice
                // This hits the successors too. If A was exchanged for B and A comes again, B is
                // refused from now on, and so are the access tokens of both.
                sign_in->ended = true;
                return refuse("invalid_grant");
            }
            // When the fault withholds a new refresh token, the client has to go on with the old
            // one, so that isn't marked as used.
            token->second.used = fault != "no-refresh-token";
        } else {
            return answer_device_poll(issuer, fields, fault);
        }
        if (issuer.proofs && text_of(fields, "client_secret") != kClientSecret)
            return refuse("invalid_client", 401);
        Answer answer = grant(sign_in, fault);
        if (issuer.proofs) {
            // Each grant makes the old nonce invalid and brings the next one along. A client that
            // misses it has to take the extra round through `use_dpop_nonce`.
            nonce = new_secret("nonce");
            answer.headers = {{"DPoP-Nonce", nonce}};
        }
        return answer;
    }

    // The order matters: an expired code is reported even to a hurried client, and a hurried one
    // isn't told whether the person has answered.
    Answer answer_device_poll(const Issuer& issuer, const Fields& fields, std::string_view fault) {
        auto found = devices.find(text_of(fields, "device_code"));
        if (found == devices.end()) return refuse("invalid_grant");
        Device& device = found->second;
        const int64_t now = wall_ms();
        if (now >= device.until_ms) return refuse("expired_token");
        const bool hurried = now < device.next_ms;
        // A tenth less than the interval, so that a timer firing slightly early is forgiven: 900
        // ms for 1 second. Hurried polls move the time on as well, so a client that asks every 500
        // ms hears `slow_down` each time after its first poll.
        device.next_ms = now + device_interval.count() * 1000 * 9 / 10;
        if (hurried) return refuse("slow_down");
        if (device.person.empty()) return refuse("authorization_pending");
        if (device.person == "nobody") return refuse("access_denied");
        auto sign_in = std::make_shared<SignIn>(SignIn{
            .issuer = &issuer, .person = device.person, .client = device.client, .scope = device.scope});
        // `device` refers to this entry, so its fields have to be copied before. A further poll
        // with the same code gets `invalid_grant`.
        devices.erase(found);
        return grant(sign_in, fault);
    }

    // Opens a device sign-in that the person finds by `user_code` on the page and the program by
    // `device_code` when it polls.
    Answer answer_device(const Issuer& issuer, const Fields& fields) {
        const std::string code = new_secret("device");
        std::string user_code = "XXXX-XXXX";
        // Twenty consonants, so no words can come out. The cast matters where `char` is signed: a
        // byte over 127 would otherwise give a negative index.
        for (char& letter : user_code)
            if (letter == 'X') letter = "BCDFGHJKLMNPQRSTVWXZ"[static_cast<uint8_t>(random_bytes(1)[0]) % 20];
        devices[code] = {.user_code = user_code,
                         .client = text_of(fields, "client_id"),
                         .scope = text_of(fields, "scope"),
                         .until_ms = wall_ms() + device_life.count() * 1000};
        const std::string page = origin + std::string(issuer.root) + std::string(issuer.page);
        Answer answer;
        json::Writer(answer.body)
            .begin_object()
            .member("device_code", code)
            .member("user_code", user_code)
            .member("verification_uri", page)
            .member("verification_uri_complete", page + "?user_code=" + user_code)
            .member("expires_in", device_life.count())
            .member("interval", device_interval.count())
            .end_object();
        return answer;
    }

    // "elsewhere" moves the endpoints to a foreign host while "issuer" keeps the right root, for a
    // client that should notice the difference.
    Answer answer_discovery(const Issuer& issuer, std::string_view fault) const {
        const std::string root = origin + std::string(issuer.root);
        const std::string host = fault == "elsewhere" ? "http://192.0.2.7:80" : root;
        Answer answer;
        json::Writer out(answer.body);
        out.begin_object().member("issuer", root);
        // An issuer with a device endpoint announces that one in place of the page.
        if (issuer.device.empty())
            out.member("authorization_endpoint", host + std::string(issuer.page));
        else
            out.member("device_authorization_endpoint", host + std::string(issuer.device));
        out.member("token_endpoint", host + std::string(issuer.token));
        out.member("revocation_endpoint", host + std::string(issuer.revocation));
        if (!issuer.registration.empty())
            out.member("registration_endpoint", host + std::string(issuer.registration));
        out.key("code_challenge_methods_supported").begin_array().value("S256").end_array().end_object();
        return answer;
    }

    // The page on which people say who they are. By its links, or at once for who brings "as=NAME" along.
    Answer answer_page(const Issuer& issuer, const http::ServerRequest& request, const Fields& fields) {
        const std::string person = text_of(fields, "as");
        if (person.empty()) {
            std::string page = "<!doctype html><title>Sign in</title><h1>Who are you?</h1>";
            // The links repeat the whole request and add the person, so state, challenge or user
            // code survive the click. As this is an attribute in HTML, the target is escaped and
            // the join is written as an entity.
            const std::string target = escape_markup(request.target);
            const char* join = target.contains('?') ? "&amp;" : "?";
            for (std::string_view name : {"alex", "sam", "crew", "nobody"})
                page += fmt::format(R"(<p><a href="{}{}as={}">{}</a>)", target, join, name,
                                    name == "nobody" ? "Nobody: refuse" : name);
            return {.body = page, .type = std::string(kHtmlHead)};
        }
        // The program isn't told from here; it learns the answer with its next poll. Only a device
        // without an answer matches, so a second visit with the same code gets 404.
        if (!issuer.device.empty()) {
            const std::string user_code = text_of(fields, "user_code");
            for (auto& [code, device] : devices)
                if (device.user_code == user_code && device.person.empty()) {
                    // "nobody" is stored like a name and turns into `access_denied` at the poll.
                    device.person = person;
                    return {.body = "<!doctype html><h1>Thank you. You can close this page.</h1>",
                            .type = std::string(kHtmlHead)};
                }
            return {.status = 404,
                    .body = "<!doctype html><h1>No such code.</h1>",
                    .type = std::string(kHtmlHead)};
        }
        if (issuer.gives == Issuer::Gives::sealed_key) return hand_over_key(fields, person);
        const bool key = issuer.gives == Issuer::Gives::key;
        // Issuers that give keys call the address `callback_url` and need no `response_type`.
        const std::string redirect = text_of(fields, key ? "callback_url" : "redirect_uri"),
                          code = new_secret("code");
        // Without an address to return to, or with a challenge that isn't S256, the browser gets
        // the error itself and isn't sent on.
        if ((!key && text_of(fields, "response_type") != "code") ||
            text_of(fields, "code_challenge_method") != "S256" || redirect.empty())
            return refuse("invalid_request");
        // The state goes back as it came, encoded again because `fields_of` decoded it. The
        // redirect address must not have a query of its own, since one is begun here.
        std::string back = redirect + "?state=" + percent_encode(text_of(fields, "state"));
        if (person == "nobody") {
            back += "&error=access_denied";
        } else {
            // What the request said is kept for the exchange: `answer_token` compares client,
            // redirect and challenge, and `grant` uses scope and nonce.
            codes[code] = {.sign_in = std::make_shared<SignIn>(SignIn{.issuer = &issuer,
                                                                      .person = person,
                                                                      .client = text_of(fields, "client_id"),
                                                                      .scope = text_of(fields, "scope"),
                                                                      .nonce = text_of(fields, "nonce")}),
                           .redirect = redirect,
                           .challenge = text_of(fields, "code_challenge")};
            back += "&code=" + code;
        }
        return {.status = 302, .headers = {{"Location", back}}};
    }

    // The browser carries a key that only the program can read. Afterwards it comes back here.
    Answer hand_over_key(const Fields& fields, std::string_view person) const {
        // Nothing is noted in `State`, as there is no code to exchange later. A refusal by
        // "nobody" travels the same way, as a sealed answer whose "sk" is empty.
        std::string key;
        json::Writer(key)
            .begin_object()
            .member("sk", person == "nobody" ? "" : new_secret("sk"))
            .member("url", "https://models.mimo.example/v1")
            .end_object();
        // Sealed for the public key that came with the page's request; an empty result means that
        // this failed.
        const std::string sealed = background::SealedAnswer::seal(key, text_of(fields, "pk"));
        if (sealed.empty()) return refuse("invalid_request");
        const std::string back = text_of(fields, "redirect_uri") + "?u=" + base64url(sealed);
        return {.status = 302, .headers = {{"Location", back}}};
    }

    // What GitHub's own program gets for an account's token: one for the models, for half an hour.
    Answer answer_copilot(const http::ServerRequest& request) {
        // Expects the scheme "token ", six characters, instead of "Bearer ".
        const std::string_view account = request.header("Authorization");
        const Token* token = account.starts_with("token ") ? good_access(account.substr(6)) : nullptr;
        Answer answer{.status = token ? 200 : 401};
        json::Writer out(answer.body);
        out.begin_object();
        if (!token) {
            out.member("message", "Bad credentials");
        } else {
            const std::string access = new_secret("copilot");
            // The new token shares the sign-in of the old one, so ending that ends both. Adding to
            // a `std::map` moves no other entry, so `token` stays valid.
            tokens[access] = {.sign_in = token->sign_in, .until_ms = wall_ms() + token_life.count() * 1000};
            // `expires_at` is a point in time in seconds, unlike the `expires_in` of `grant`,
            // which is a duration.
            out.member("token", access).member("expires_at", wall_ms() / 1000 + token_life.count());
        }
        out.end_object();
        return answer;
    }

    // Good means known, not a refresh token, its sign-in not ended and its time not over. The
    // pointer leads into `tokens`, so use it only under the same lock.
    const Token* good_access(std::string_view token) const {
        auto found = tokens.find(token);
        const bool good = found != tokens.end() && !found->second.refreshes &&
                          !found->second.sign_in->ended && wall_ms() < found->second.until_ms;
        return good ? &found->second : nullptr;
    }

    // Any other scheme gives an empty view, which no token matches.
    static std::string_view bearer(const http::ServerRequest& request) {
        std::string_view value = request.header("Authorization");
        return value.starts_with("Bearer ") ? value.substr(7) : std::string_view();
    }

    // Names the person of the sign-in. After the "other-account" fault this differs from the
    // claims in the tokens.
    Answer answer_user_info(const http::ServerRequest& request) const {
        const Token* token = good_access(bearer(request));
        if (!token) return refuse("invalid_token", 401);
        Answer answer;
        json::Writer(answer.body)
            .begin_object()
            .member("sub", account_of(token->sign_in->person))
            .end_object();
        return answer;
    }

    // An access token and a refresh token do equally well: either ends the sign-in with all its
    // tokens. An unknown one is an error only for issuers with proofs; the others report success.
    Answer answer_revocation(const Issuer& issuer, const Fields& fields) {
        auto found = tokens.find(text_of(fields, "token"));
        if (found == tokens.end()) return issuer.proofs ? refuse("invalid_token") : Answer{.body = "{}"};
        found->second.sign_in->ended = true;
        // If a person signed in twice with this issuer, revoking a token of one sign-in ends the
        // other as well.
        if (issuer.proofs)  // the whole account leaves the program
            for (auto& [name, token] : tokens)
                if (token.sign_in->issuer == &issuer &&
                    token.sign_in->person == found->second.sign_in->person)
                    token.sign_in->ended = true;
        return {.body = "{}"};
    }

    Answer answer_teams(const http::ServerRequest& request, const Fields& fields) const {
        if (!good_access(bearer(request))) return refuse("invalid_token", 401);
        // The cursor falls from page to page, as times would that say "older than this".
        const std::string until = text_of(fields, "until");
        // The cursor is the number of teams still to come. With 25 teams the first page ends with
        // 15, which leads to index 10; the next ends with 5, which leads to 20; the third reaches
        // the end and gives null. One that is too large is cut down and starts at the front.
        const size_t first =
            until.empty() ? 0 : teams.size() - std::min<size_t>(std::stoul(until), teams.size());
        const size_t last = std::min(first + kTeamsOnAPage, teams.size());
        Answer answer;
        json::Writer out(answer.body);
        out.begin_object().key("teams").begin_array();
        for (size_t i = first; i < last; ++i) {
            const Team& team = teams[i];
            out.begin_object().member("id", team.id).member("slug", team.slug).member("name", team.name);
            out.member("limited", team.limited).key("limitedBy").begin_array();
            // Without a reason the list stays empty but is still there.
            if (!team.limited_by.empty()) out.value(team.limited_by);
            out.end_array().key("saml").begin_object().member("enforced", team.sso).end_object().end_object();
        }
        out.end_array().key("pagination").begin_object().key("next");
        last < teams.size() ? out.value(teams.size() - last) : out.null();
        out.end_object().end_object();
        return answer;
    }

    // Runs under the mutex that `serve` holds. Faults that replace the whole answer come first and
    // change no state; then the endpoint's method gets the rest.
    Answer answer(const Issuer& issuer, Endpoint endpoint, const http::ServerRequest& request,
                  std::string_view fault) {
        bool json = false;
        const Fields fields = fields_of(request, json);
        if (fault == "hotel") return {.body = std::string(kHotel), .type = std::string(kHtmlHead)};
        if (fault == "busy") return refuse("temporarily_unavailable", 503);
        // Faults that are acted out in `serve` or in an endpoint's method, and the empty word for
        // none. Any other word is sent as the error itself: "invalid_grant" gives a 400 with just
        // that. A new kind of fault has to be added here, or it ends as such an error.
        static constexpr std::string_view kDone[] = {"",
                                                     "lost",
                                                     "slow",
                                                     "held",
                                                     "elsewhere",
                                                     "other-account",
                                                     "no-refresh-token",
                                                     "no-scope",
                                                     "old-nonce",
                                                     "other-client",
                                                     "old-token"};
        if (std::ranges::find(kDone, fault) == std::end(kDone)) return refuse(fault);
        switch (endpoint) {
            case Endpoint::discovery: return answer_discovery(issuer, fault);
            case Endpoint::page: return answer_page(issuer, request, fields);
            case Endpoint::device: return answer_device(issuer, fields);
            case Endpoint::token:
                // The body must have the form the issuer expects: JSON for a key, or for a refresh
                // where `json_refresh` is set, and a form in all other cases. JSON in place of a
                // form is refused too.
                if (json != (issuer.gives == Issuer::Gives::key ||
                             (issuer.json_refresh && text_of(fields, "grant_type") == "refresh_token")))
                    return refuse("invalid_request");
                return answer_token(issuer, request, fields, fault);
            case Endpoint::user_info: return answer_user_info(request);
            case Endpoint::revocation: return answer_revocation(issuer, fields);
            case Endpoint::teams: return answer_teams(request, fields);
            case Endpoint::registration: {
                // The new client isn't noted anywhere; the page takes any `client_id` and the
                // exchange only compares with that.
                Answer answer{.status = 201};
                json::Writer(answer.body)
                    .begin_object()
                    .member("client_id", new_secret("client"))
                    .end_object();
                return answer;
            }
        }
        return refuse("invalid_request");
    }

    // Counting and drawing the fault happen under one lock, so a request is counted whatever
    // becomes of it. The waiting faults run without the lock, or one slow request would stop all
    // others.
    void serve(const Issuer& issuer, Endpoint endpoint, const http::ServerRequest& request,
               http::Responder& responder) {
        std::string fault;
        {
            std::lock_guard lock(mutex);
            ++asked[{std::string(issuer.name), endpoint}];
            fault = take_fault(issuer, endpoint);
        }
        if (fault == "silent") {
            responder.wait(std::chrono::hours(1));
            return responder.cut();
        }
        if (fault == "endless") {
            // Pieces of 1 MiB, at most 1024 of them, so 1 GiB in all unless writing fails earlier.
            // Leading spaces are valid before JSON, so a parser alone wouldn't object.
            const std::string piece(1 << 20, ' ');
            responder.begin(200, {{"Content-Type", std::string(kJsonHead)}});
            for (int sent = 0; sent < 1024 && responder.write(piece);) ++sent;
            return;
        }
        // "slow" and "held" only delay: the answer is made afterwards, from the state of that
        // moment. Holding ends with `release` or when `wait` returns false.
        if (fault == "slow") responder.wait(seconds(3));
        while (fault == "held" && !released && responder.wait(std::chrono::milliseconds(5)));
        Answer answer_;
        {
            std::lock_guard lock(mutex);
            answer_ = answer(issuer, endpoint, request, fault);
            OPENSSL_thread_stop();  // the test may end before this thread, which would look like a leak
        }
        // By now the request has had its effect, which sets this apart from "silent": the code or
        // refresh token is spent, but the client never hears of it. If it repeats a refresh, the
        // sign-in ends.
        if (fault == "lost") return responder.cut();
        answer_.headers.push_back({"Content-Type", answer_.type});
        responder.reply(answer_.status, answer_.headers, answer_.body);
    }

    // The gateway and the plans take a token of ours only as long as it is good, and for a team that may.
    int refusal(const http::ServerRequest& request) const {
        const std::string_view token = bearer(request);
        std::lock_guard lock(mutex);
        // 0 means no objection. A token not issued here is none of our business and passes.
        if (!tokens.contains(token)) return 0;
        if (!good_access(token)) return 401;
        // The header goes before the query. From the query everything behind "?teamId=", eight
        // characters, is taken, so it has to be the only parameter.
        std::string wanted(request.header("x-brantel-sorvane-team"));
        if (wanted.empty())
            if (const size_t query = request.target.find("?teamId="); query != std::string::npos)
                wanted = request.target.substr(query + 8);
        // A team may be named by its id or its slug. "archive" gives its 403; a team that isn't in
        // the list gives 0.
        for (const Team& team : teams)
            if (team.id == wanted || team.slug == wanted)
                return team.gateway_status == 200 ? 0 : team.gateway_status;
        return 0;
    }
};

// The address and the teams are set before the first route exists, so no request finds them
// missing.
SignInServer::SignInServer(ModelServer& server) : state_(std::make_shared<State>()) {
    state_->origin = server.url();
    set_teams({{.id = "team_1", .slug = "research", .name = "Research"},
               {.id = "team_2", .slug = "workshop", .name = "Workshop"},
               {.id = "team_3", .slug = "archive", .name = "Archive", .gateway_status = 403},
               {.id = "team_4", .slug = "vault", .name = "Vault", .limited = true, .sso = true}});
    // The routes keep a reference to the issuer and sign-ins compare its address, so what
    // `issuers` returns must outlive the server.
    for (const Issuer& issuer : issuers()) {
        struct Place {
            Endpoint endpoint;
            std::string_view path;
        };
        for (const Place& place :
             {Place{Endpoint::discovery, issuer.discovery ? "/.well-known/openid-configuration" : ""},
              Place{Endpoint::page, issuer.page}, Place{Endpoint::device, issuer.device},
              Place{Endpoint::token, issuer.token}, Place{Endpoint::user_info, issuer.user_info},
              Place{Endpoint::revocation, issuer.revocation}, Place{Endpoint::teams, issuer.teams},
              Place{Endpoint::registration, issuer.registration}}) {
            // An empty path would register the bare root as an endpoint.
            if (place.path.empty()) continue;
            server.serve(std::string(issuer.root).append(place.path),
                         [state = state_, &issuer, endpoint = place.endpoint](
                             const http::ServerRequest& request, http::Responder& responder) {
                             state->serve(issuer, endpoint, request, responder);
                         });
        }
    }
    // Not in the issuers' table, so requests here are neither counted nor given faults. They take
    // the lock themselves because `serve` isn't involved.
    server.serve("/github-api/copilot_internal/v2/token",
                 [state = state_](const http::ServerRequest& request, http::Responder& responder) {
                     State::Answer answer;
                     {
                         std::lock_guard lock(state->mutex);
                         answer = state->answer_copilot(request);
                     }
                     responder.reply(answer.status, {{"Content-Type", std::string(kJsonHead)}}, answer.body);
                 });
    server.serve("/mimo/authorize/callback", [](const http::ServerRequest& request,
                                                http::Responder& responder) {
        responder.reply(200, {}, request.target.contains("status=success") ? "Signed in." : "That failed.");
    });
    // By hand: curl 'ADDRESS/misbehave?at=token&how=hotel'
    server.serve("/misbehave",
                 [state = state_](const http::ServerRequest& request, http::Responder& responder) {
                     // `fields_of` wants somewhere to put this; here either kind of body will do.
                     bool json;
                     const Fields fields = fields_of(request, json);
                     state->misbehave(text_of(fields, "at"), text_of(fields, "how"), 1);
                     responder.reply(200, {}, "I will.\n");
                 });
    // Lets the tokens issued here decide on requests elsewhere on the server.
    server.guard([state = state_](const http::ServerRequest& request) { return state->refusal(request); });
}
SignInServer::~SignInServer() = default;

std::vector<std::string> sign_in_environment(std::string_view address) {
    std::vector<std::string> all;
    for (const Issuer& issuer : issuers())
        for (std::string_view variable : issuer.environment) {
            // The first of the two signs decides, and later ones belong to the value. "A=/b"
            // becomes "A=", the address and "/b"; "A:b=c" becomes "A=b=c". Each entry must contain
            // one of them.
            const size_t after = variable.find_first_of("=:");
            all.push_back(fmt::format("{}={}{}", variable.substr(0, after),
                                      variable[after] == '=' ? address : "", variable.substr(after + 1)));
        }
    return all;
}

std::vector<std::string> SignInServer::environment() const { return sign_in_environment(state_->origin); }

void SignInServer::misbehave(std::string_view endpoint, std::string_view how, int times) {
    state_->misbehave(endpoint, how, times);
}

// Replaces the whole list; the next request sees the new one.
void SignInServer::set_teams(std::vector<Team> teams) {
    std::lock_guard lock(state_->mutex);
    state_->teams = std::move(teams);
}
// For tokens issued from now on; those already out keep their end.
void SignInServer::set_token_life(seconds life) {
    std::lock_guard lock(state_->mutex);
    state_->token_life = life;
}
void SignInServer::set_clock_ahead(seconds ahead) {
    std::lock_guard lock(state_->mutex);
    state_->clock_ahead = ahead;
}
// Devices already waiting keep their end, but their next poll is measured by the new interval.
void SignInServer::set_device_life(seconds life, seconds interval) {
    std::lock_guard lock(state_->mutex);
    state_->device_life = life;
    state_->device_interval = interval;
}

void SignInServer::release() { state_->released = true; }

// Includes requests that met a fault. One that never came gives 0.
int SignInServer::count(std::string_view issuer, Endpoint endpoint) const {
    std::lock_guard lock(state_->mutex);
    const auto asked = state_->asked.find({std::string(issuer), endpoint});
    return asked == state_->asked.end() ? 0 : asked->second;
}

// Asks without a request, so it changes no count and uses up no fault.
bool SignInServer::accepts(std::string_view access_token) const {
    std::lock_guard lock(state_->mutex);
    return state_->good_access(access_token) != nullptr;
}
// Makes the access tokens look expired but ends no sign-in, so a client can still refresh. Refresh
// tokens don't use this field.
void SignInServer::end_access() {
    std::lock_guard lock(state_->mutex);
    for (auto& [name, token] : state_->tokens) token.until_ms = 0;
}

}  // namespace zelk::test
