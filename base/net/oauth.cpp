/*
 * Turns OAuth fields into form bodies and POST requests, and HTTP answers into tokens, issuer
 * metadata or device codes. The text from form goes into form_request; the readers of metadata and
 * device codes pass their response through read_answer, while read_tokens takes a document that is
 * already parsed. Refusals get their names in one place, refused, so a device sign-in can hand the
 * error to next_try and learn whether to ask again. The rest makes PKCE values, unpacks token
 * claims and signs DPoP proofs.
 */
#include "base/net/oauth.h"

#include <algorithm>

#include "base/crypto/hash.h"
#include "base/crypto/random.h"
#include "base/json/members.h"
#include "base/json/writer.h"
#include "base/text/base64.h"
#include "base/text/cut.h"
#include "base/text/plain_run.h"

namespace zelk::oauth {
namespace {

constexpr int64_t kAnswerMs = 15'000;
constexpr size_t kMaxAnswer = 64 << 10, kMaxWord = 128;
constexpr int64_t kSlowerMs = 5000;
// More seconds than these overflow where they are added to a clock: in milliseconds, and in nanoseconds.
constexpr int64_t kMostSeconds = 9'000'000'000'000'000, kMostToWait = 4'000'000'000;

// The encoded copy is wiped because the text may be a client's secret; only `out` keeps it.
void append_encoded(std::string& out, std::string_view text) {
    std::string encoded = percent_encode(text);
    out += encoded;
    wipe(encoded);
}

bool is_printable(std::string_view text) { return plain_run(text, 0) == text.size(); }

// The word with which an answer refuses: {"error": "invalid_grant"}, and with some issuers
// {"error": {"code": "invalid_grant", "message": …}}.
std::string_view refusal_of(json::Value answer) {
    json::Value error = answer["error"];
    std::string_view word = trim(error.is(json::Kind::object) ? error["code"].text() : error.text());
    // An issuer's word ends up in an error's text, so a long or unprintable one is dropped.
    // misunderstood then sees no refusal at all, and refused an unknown one.
    return word.size() <= kMaxWord && is_printable(word) ? word : std::string_view();
}

Error refused(std::string_view word) {
    struct Name {
        std::string_view word, name;
    };
    for (const Name& known :
         {Name{"authorization_pending", "AuthorizationPending"}, Name{"slow_down", "SlowDown"},
          Name{"access_denied", "AccessDenied"}, Name{"expired_token", "ExpiredToken"},
          Name{"invalid_client", "InvalidClient"}, Name{"invalid_grant", "InvalidGrant"}})
        if (word == known.word) return {known.name, std::string(word)};
    return {"OAuthRequestFailed", std::string(word)};
}

// Why a document of a good status isn't what was asked for: some issuers refuse with 200.
std::unexpected<Error> misunderstood(json::Value answer) {
    std::string_view word = refusal_of(answer);
    return word.empty() ? fail("InvalidOAuthResponse") : std::unexpected(refused(word));
}

// The caller names the failure: the same bad text is InvalidJwt in a token and
// InvalidOAuthResponse in an answer. An array is valid JSON but is refused too, because the
// readers look up members by name.
Result<json::Document> parse_object(std::string text, std::string_view otherwise) {
    auto document = json::Document::parse(std::move(text), {.secret = true});
    if (!document || !document->root().is(json::Kind::object)) return fail(otherwise);
    return std::move(*document);
}

// Not there, null, or an address.
bool read_address(json::Value value, std::string& address) {
    if (!value || value.is(json::Kind::null)) return true;
    // Stored before it is judged, so the address counts only when this returns true.
    address = value.text();
    return Url::parse(address).has_value();
}

}  // namespace

std::string random_token() {
    // 256 bits at 6 to a character need 43 characters without padding, which is also the shortest
    // verifier that PKCE allows.
    std::string bytes = random_bytes(32), token = base64url(bytes);
    wipe(bytes);
    return token;
}

// This is the S256 method of PKCE: the hash goes in as raw bytes, not as hex digits.
std::string pkce_challenge(std::string_view verifier) { return base64url(bytes_of(sha256(verifier))); }

Secret form(std::span<const Field> fields, const Client& client) {
    std::vector<Field> all(fields.begin(), fields.end());
    // With basic, the id travels in the Authorization header and stays out of the body. The list
    // holds views, so fields and client must live until the text is built.
    if (!client.id.empty() && client.method != Client::Method::basic) all.push_back({"client_id", client.id});
    if (client.method == Client::Method::post) all.push_back({"client_secret", client.secret.reveal()});

    size_t most = 0;
    // An encoded byte takes up to three characters, and '=' and '&' are the other two: a name of 4
    // bytes with a value of 6 reserves 32.
    for (const Field& field : all) most += 3 * (field.name.size() + field.value.size()) + 2;
    std::string text;
    text.reserve(most);  // it never moves and leaves no copy behind
    for (const Field& field : all) {
        if (!text.empty()) text += '&';
        append_encoded(text, field.name);
        text += '=';
        append_encoded(text, field.value);
    }
    return Secret::take(std::move(text));
}

http::Request form_request(Url url, const Secret& form, const Client& client) {
    http::Request request;
    request.method = "POST";
    request.url = std::move(url);
    request.headers = {{"Content-Type", "application/x-www-form-urlencoded"}, {"Accept", "application/json"}};
    if (client.method == Client::Method::basic) {
        std::string login;
        login.reserve(3 * (client.id.size() + client.secret.reveal().size()) + 1);
        // OAuth wants both halves encoded before they are joined, so that a ':' within the id
        // isn't taken for the separator. The reserve above leaves room for the worst case, so the
        // secret isn't copied by growth.
        append_encoded(login, client.id);
        login += ':';
        append_encoded(login, client.secret.reveal());
        std::string encoded = base64(login);
        request.headers.push_back({"Authorization", "Basic " + encoded});
        // Base64 hides nothing, so both working strings are wiped once the header is made.
        wipe(encoded);
        wipe(login);
    }
    request.body = form.reveal();
    request.limits.total = Deadline::in_ms(kAnswerMs);
    request.limits.body_bytes = kMaxAnswer;
    // On a kept connection that had closed, the form would go out twice, and many a token counts only once.
    request.reuse = false;
    return request;
}

Result<void> check_answer(const http::Response& response) {
    if (response.ok()) return {};
    const int status = response.status;
    // A redirect isn't an answer from the endpoint itself, so its body isn't searched for a
    // refusal.
    if (status < 400) return fail("OAuthRequestFailed");
    auto answer = parse_object(response.body, "OAuthRequestFailed");
    if (!answer) return std::unexpected(std::move(answer).error());
    Error error = refused(refusal_of(answer->root()));
    // Who is overloaded may ask for patience, but what else it says isn't about this sign-in.
    bool overloaded = status == 429 || status >= 500;
    // A 503 that says "invalid_grant" becomes OAuthRequestFailed and can't be taken for the end of
    // the sign-in; "slow_down" with a 429 is kept.
    if (overloaded && error != "AuthorizationPending" && error != "SlowDown")
        return fail("OAuthRequestFailed");
    return std::unexpected(std::move(error));
}

Result<json::Document> read_answer(const http::Response& response) {
    // The status comes first, so that a refusal keeps its own name instead of ending as
    // InvalidOAuthResponse.
    TRY(check_answer(response));
    return parse_object(response.body, "InvalidOAuthResponse");
}

Result<Tokens> read_tokens(const json::Document& answer) {
    std::string_view access = answer["access_token"].text();
    json::Value type = answer["token_type"];
    // The token has to fit into a header, hence the printable check. A missing or null type
    // passes, one that isn't a string doesn't.
    if (access.empty() || !is_printable(access) || (type && !type.is(json::Kind::null) && !type.string()))
        return misunderstood(answer.root());
    // Case is ignored, so "DPoP" is caught as well. A type outside this list passes and is handed
    // on as sent.
    for (std::string_view bound : {"dpop", "pop", "mac", "n_a"})
        if (equal_ignoring_case(type.text(), bound)) return fail("InvalidOAuthResponse");

    Tokens tokens{.access = Secret(access),
                  .refresh = Secret(answer["refresh_token"].text()),
                  .id = Secret(answer["id_token"].text()),
                  .type = std::string(type.text()),
                  .scope = std::string(answer["scope"].text()),
                  .expires_in_s = answer["expires_in"].integer()};
    // A lifetime out of range is dropped, not refused: the tokens remain, with no expiry known.
    // The upper bound is 9×10^18 in milliseconds, just below the int64_t limit of about
    // 9.22×10^18.
    if (tokens.expires_in_s && (*tokens.expires_in_s <= 0 || *tokens.expires_in_s > kMostSeconds))
        tokens.expires_in_s.reset();
    return tokens;
}

Result<Metadata> read_metadata(const http::Response& response, std::string_view issuer) {
    json::Document document = TRY(read_answer(response));
    Metadata metadata;
    metadata.issuer = document["issuer"].text();
    if (metadata.issuer.empty()) return misunderstood(document.root());
    // Compared byte for byte, so even an added slash at the end makes another issuer. This keeps
    // one issuer's document from speaking for another.
    if (metadata.issuer != issuer) return fail("InvalidIssuer");
    // One address that is there but can't be parsed fails the whole document; a missing one only
    // leaves its member empty.
    if (!read_address(document["authorization_endpoint"], metadata.authorization) ||
        !read_address(document["token_endpoint"], metadata.token) ||
        !read_address(document["device_authorization_endpoint"], metadata.device) ||
        !read_address(document["registration_endpoint"], metadata.registration) ||
        !read_address(document["revocation_endpoint"], metadata.revocation))
        return fail("InvalidOAuthResponse");
    metadata.scopes = texts_of(document["scopes_supported"]);
    metadata.client_methods = texts_of(document["token_endpoint_auth_methods_supported"]);
    metadata.challenge_methods = texts_of(document["code_challenge_methods_supported"]);
    // A flag that yields no boolean counts as not supported.
    metadata.issuer_in_callback =
        document["authorization_response_iss_parameter_supported"].boolean().value_or(false);
    metadata.client_id_by_address =
        document["client_id_metadata_document_supported"].boolean().value_or(false);
    return metadata;
}

Result<DeviceCode> read_device_code(const http::Response& response) {
    json::Document document = TRY(read_answer(response));
    std::string plain, complete;
    bool addresses = read_address(document["verification_uri"], plain) &&
                     read_address(document["verification_uri_complete"], complete);
    DeviceCode code{.code = Secret(document["device_code"].text()),
                    .user_code = std::string(document["user_code"].text()),
                    .address = complete.empty() ? plain : complete};
    int64_t lasts = document["expires_in"].integer().value_or(0);
    // Without an interval the device flow's standard wait of 5 seconds holds; 0 or less is raised
    // to 1, so that there is a pause between tries.
    int64_t interval = std::max<int64_t>(document["interval"].integer().value_or(5), 1);
    // The plain address is required even where the complete one is there and preferred.
    if (code.code.empty() || code.user_code.empty() || plain.empty() || !addresses || lasts < 1 ||
        lasts > kMostToWait || interval > kMostToWait)
        return misunderstood(document.root());
    // At most 4×10^9 seconds get here, which is 4×10^12 in milliseconds and 4×10^18 in
    // nanoseconds, both within int64_t.
    code.lasts_ms = lasts * 1000;
    code.interval_ms = interval * 1000;
    return code;
}

// The longer interval is kept in `code`: two SlowDown answers take 5000 ms to 15000, and a later
// AuthorizationPending still waits 15000. So the same object must be passed for the whole sign-in.
std::optional<int64_t> next_try(DeviceCode& code, const Error& last) {
    if (last == "SlowDown")
        code.interval_ms += kSlowerMs;
    else if (last != "AuthorizationPending")
        return std::nullopt;
    return code.interval_ms;
}

Result<json::Document> token_claims(std::string_view token) {
    size_t first = token.find('.');
    size_t second = first == token.npos ? first : token.find('.', first + 1);
    // Exactly two dots are accepted. In "aaa.bbb.cc" they stand at 3 and 7, so the claims are the
    // 3 characters from 4 on; an encrypted token with its five parts is refused.
    if (second == token.npos || token.find('.', second + 1) != token.npos) return fail("InvalidJwt");
    auto claims = from_base64url(token.substr(first + 1, second - first - 1));
    if (!claims) return fail("InvalidJwt");
    return parse_object(std::move(*claims), "InvalidJwt");
}

Result<std::string> dpop_proof(const P256Key& key, std::string_view url, int64_t now_s, std::string_view id,
                               std::string_view nonce) {
    // The "htu" claim is defined without query and fragment. They aren't cut off here, so the
    // caller must pass the bare address.
    if (url.find_first_of("?#") != url.npos) return fail("InvalidDpopUrl");
    std::string head, claims;
    // The public half of the key goes into the head, so that the receiver can check the signature
    // with it.
    json::Writer(head)
        .begin_object()
        .member("typ", "dpop+jwt")
        .member("alg", "ES256")
        .key("jwk")
        .begin_object()
        .member("kty", "EC")
        .member("crv", "P-256")
        .member("x", base64url(key.x()))
        .member("y", base64url(key.y()))
        .end_object()
        .end_object();
    json::Writer writer(claims);
    // "htm" is fixed, so the proof serves only a POST. `id` should be new for each proof, since a
    // server may refuse one it has seen.
    writer.begin_object().member("jti", id).member("htm", "POST").member("htu", url).member("iat", now_s);
    if (!nonce.empty()) writer.member("nonce", nonce);
    writer.end_object();

    std::string proof = base64url(head) + '.' + base64url(claims);
    // The signature covers the encoded text with its dot, so exactly these characters must be
    // sent; writing the JSON anew could break it.
    std::string signature = TRY(key.sign(proof));
    return proof + '.' + base64url(signature);
}

}  // namespace zelk::oauth
