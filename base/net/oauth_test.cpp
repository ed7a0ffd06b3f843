/*
 * Checks the OAuth client's parsers and builders on made-up answers, without a network. Answers go
 * through read_answer, which sorts refusals from failures, and then through the reader for tokens,
 * metadata or a device code; errors are compared as text by outcome. The other direction covers
 * forms, client credentials, PKCE and DPoP proofs, mostly compared byte for byte, so a change in
 * the order of fields or in escaping shows up here.
 */
#include "base/net/oauth.h"

#include <gtest/gtest.h>

#include "base/text/base64.h"
#include "base/text/cut.h"

namespace zelk::oauth {
namespace {

http::Response answer(int status, std::string body) {
    http::Response response;
    response.status = status;
    response.body = std::move(body);
    return response;
}

// The error's name, and its text behind a colon.
template <typename T>
std::string outcome(const Result<T>& result) {
    if (result) return "good";
    return std::string(result.error().name) + (result.error().text.empty() ? "" : ": " + result.error().text);
}

// Takes the same two steps as a caller would: an error of read_answer is passed on at once, so
// read_tokens sees only answers that were accepted.
Result<Tokens> tokens_of(const http::Response& response) {
    json::Document document = TRY(read_answer(response));
    return read_tokens(document);
}

// What a Wi-Fi network may send in place of the issuer's answer: HTML, under whatever status it
// likes.
const std::string kHotel = "<!doctype html><title>Welcome to our Wi-Fi</title><form>Room <input></form>";

TEST(OAuth, TellsRefusalsFromTrouble) {
    struct Case {
        int status;
        std::string body;
        std::string_view outcome;
    };
    // Brackets nested this deep must end in an error; a parser that recursed without a limit would
    // run out of stack.
    const std::string deep(100'000, '[');
    for (const Case& c : {
             // The status and the word in the body decide together. With 400 invalid_grant is
             // believed, but with 429, 503 or 302 the same word only gives OAuthRequestFailed, as
             // a busy or redirected server says nothing about the grant. A word without an error
             // of its own becomes OAuthRequestFailed with the word as its text. Where the body
             // holds no usable word the text stays empty, as it does for 129 letters or an escape
             // character.
             Case{400, R"({"error":"authorization_pending"})", "AuthorizationPending: authorization_pending"},
             Case{429, R"({"error":"slow_down"})", "SlowDown: slow_down"},
             Case{403, R"({"error":"access_denied"})", "AccessDenied: access_denied"},
             Case{400, R"({"error":"expired_token"})", "ExpiredToken: expired_token"},
             Case{401, R"({"error":"invalid_client"})", "InvalidClient: invalid_client"},
             Case{400, R"({"error":" invalid_grant\n","error_description":"x"})",
                  "InvalidGrant: invalid_grant"},
             Case{400, R"({"error":"use_dpop_nonce"})", "OAuthRequestFailed: use_dpop_nonce"},
             // One issuer wraps it, another refuses with a good status.
             Case{401, R"({"error":{"message":"Again","code":"refresh_token_reused"}})",
                  "OAuthRequestFailed: refresh_token_reused"},
             Case{200, R"({"error":"authorization_pending"})", "AuthorizationPending: authorization_pending"},
             // None of these may cost anybody his sign-in.
             Case{429, R"({"error":"invalid_grant"})", "OAuthRequestFailed"},
             Case{503, R"({"error":"invalid_grant"})", "OAuthRequestFailed"},
             Case{302, R"({"error":"invalid_grant"})", "OAuthRequestFailed"},
             Case{302, R"({"access_token":"a","token_type":"Bearer"})", "OAuthRequestFailed"},
             Case{511, kHotel, "OAuthRequestFailed"},
             Case{400, kHotel, "OAuthRequestFailed"},
             Case{400, R"({"error":7})", "OAuthRequestFailed"},
             Case{400, R"(["invalid_grant"])", "OAuthRequestFailed"},
             Case{200, kHotel, "InvalidOAuthResponse"},
             Case{200, "", "InvalidOAuthResponse"},
             Case{200, deep, "InvalidOAuthResponse"},
             Case{200, R"([{"access_token":"a"}])", "InvalidOAuthResponse"},
             Case{200, R"({"access_token":"a)", "InvalidOAuthResponse"},
             // What is no plain word isn't repeated to anybody.
             Case{400, R"({"error":"\u001b[2J"})", "OAuthRequestFailed"},
             Case{400, R"({"error":")" + std::string(129, 'x') + R"("})", "OAuthRequestFailed"},
         })
        EXPECT_EQ(outcome(tokens_of(answer(c.status, c.body))), c.outcome) << c.status << " " << c.body;
    // An empty body is fine for check_answer, while read_answer refuses it in the table above.
    EXPECT_TRUE(check_answer(answer(200, "")));  // a revocation's
}

TEST(OAuth, ReadsTokensAsIssuersSendThem) {
    auto tokens = tokens_of(answer(200, R"({"access_token":"a b~","token_type":"bearer","refresh_token":"r",)"
                                        R"("id_token":"i","scope":"one two","expires_in":3600,"more":[]})"));
    ASSERT_TRUE(tokens);
    // A space and a tilde are printable and stay in the token as they are; the line break in a
    // case below makes the whole answer invalid.
    EXPECT_EQ(tokens->access.reveal(), "a b~");
    EXPECT_EQ(tokens->refresh.reveal(), "r");
    EXPECT_EQ(tokens->id.reveal(), "i");
    EXPECT_EQ(tokens->type + "|" + tokens->scope, "bearer|one two");
    EXPECT_EQ(tokens->expires_in_s, 3600);

    // The access token counts although the rest is odd: where nothing new came, the old ones stay.
    for (std::string rest :
         {R"("refresh_token":null,"scope":null,"token_type":null)", R"("refresh_token":"")",
          R"("expires_in":"3600")", R"("expires_in":0)", R"("expires_in":-5)",
          R"("expires_in":9223372036854775807)", R"("expires_in":1e400)"}) {
        auto odd = tokens_of(answer(200, R"({"access_token":"a",)" + rest + "}"));
        ASSERT_TRUE(odd) << rest;
        // A lifetime that is a string, zero, negative or too large is dropped as if it hadn't been
        // sent, and so is an empty or null refresh token. None of them spoils the access token.
        EXPECT_TRUE(odd->refresh.empty() && odd->scope.empty() && !odd->expires_in_s) << rest;
    }
    // Here the answer as a whole is refused: the access token is missing, empty, no string or has
    // control characters, or the token type is one that wasn't asked for. A type of null passed
    // above, but a number doesn't.
    for (std::string body :
         {R"({"token_type":"Bearer"})", R"({"access_token":"","token_type":"Bearer"})",
          R"({"access_token":["a"]})", R"({"access_token":"a\r\nX-Other: b"})",
          R"({"access_token":"a","token_type":"DPoP"})", R"({"access_token":"a","token_type":1})"})
        EXPECT_EQ(outcome(tokens_of(answer(200, body))), "InvalidOAuthResponse") << body;
}

TEST(OAuth, FormsCarryTheClientAsItsIssuerWants) {
    using Method = Client::Method;
    // Between them these need each kind of escaping: a space becomes %20 and not a plus, an
    // ampersand in a value must not end it, the marks ~.-_ stay, and the two bytes of é are
    // escaped one by one. An empty value keeps its name and equals sign.
    const std::array fields{Field{"grant_type", "a b&c"}, Field{"~.-_", "/\xc3\xa9"}, Field{"empty", ""}};
    const std::string plain = "grant_type=a%20b%26c&~.-_=%2F%C3%A9&empty=";
    Client client{"me:1", Secret("s/t"), Method::none};
    EXPECT_EQ(form(fields).reveal(), plain);
    // With Method::none the id is sent and the secret left out, although the client has one.
    EXPECT_EQ(form(fields, client).reveal(), plain + "&client_id=me%3A1");
    client.method = Method::post;
    EXPECT_EQ(form(fields, client).reveal(), plain + "&client_id=me%3A1&client_secret=s%2Ft");
    EXPECT_TRUE(form_request({}, form(fields), client).headers.size() == 2);
    // From here on id and secret belong in a header, so the body is the same as without a client.
    // form and form_request must be given the same method, or the credentials would be sent twice
    // or not at all.
    client.method = Method::basic;
    Secret body = form(fields, client);
    EXPECT_EQ(body.reveal(), plain);

    http::Request request = form_request(Url::parse("https://a.example/token").value(), body, client);
    EXPECT_EQ(request.method + " " + request.url.text(), "POST https://a.example/token");
    EXPECT_EQ(request.body, plain);
    // Id and secret are escaped before they are joined, so me:1 becomes me%3A1 and the first colon
    // is surely the one between the two.
    EXPECT_EQ(http::find_header(request.headers, "authorization"), "Basic " + base64("me%3A1:s%2Ft"));
    EXPECT_EQ(http::find_header(request.headers, "content-type"), "application/x-www-form-urlencoded");
}

TEST(OAuth, ProvesWhoAsked) {  // the published example of RFC 7636
    EXPECT_EQ(pkce_challenge("dBjftJeZ4CVP-mB92K27uhbUJU1p1r_wW1gFWFOEjXk"),
              "E9Melhoa2OwvFrEMTJguCHaoeK1t8URWbuGJSstw-cM");
    // 43 characters are what 32 bytes take in base64url without padding, and also the least that
    // RFC 7636 allows for a verifier.
    EXPECT_EQ(random_token().size(), 43u);
    EXPECT_NE(random_token(), random_token());
}

TEST(OAuth, BelievesOnlyTheIssuersOwnDocument) {
    const std::string issuer = "https://a.example", head = R"({"issuer":"https://a.example")";
    // Only the issuer has to match: the token endpoint may be on another host. A null endpoint
    // counts as absent, and the number among the scopes is passed over without losing the rest.
    auto metadata = read_metadata(
        answer(200,
               head +
                   R"(,"authorization_endpoint":"https://a.example/go","token_endpoint":)"
                   R"("https://b.example/token","revocation_endpoint":null,"scopes_supported":["x","y",7],)"
                   R"("code_challenge_methods_supported":["S256"],)"
                   R"("authorization_response_iss_parameter_supported":true})"),
        issuer);
    ASSERT_TRUE(metadata);
    EXPECT_EQ(metadata->authorization, "https://a.example/go");
    EXPECT_EQ(metadata->token, "https://b.example/token");
    EXPECT_EQ(metadata->revocation + metadata->device, "");
    EXPECT_EQ(metadata->scopes, (std::vector<std::string>{"x", "y"}));
    EXPECT_EQ(metadata->challenge_methods, std::vector<std::string>{"S256"});
    EXPECT_TRUE(metadata->issuer_in_callback && !metadata->client_id_by_address);

    struct Case {
        int status;
        std::string body;
        std::string_view outcome;
    };
    // The issuer is compared exactly, so one more slash at the end is already InvalidIssuer, while
    // a document without any issuer is an invalid response. Endpoints are optional, but one that
    // is present must be a usable URL: an empty string is refused where null was accepted. A
    // redirect is refused even with the right document in it.
    for (const Case& c : {
             Case{200, head + "}", "good"},
             Case{200, R"({"issuer":"https://a.example/"})", "InvalidIssuer"},
             Case{200, R"({"issuer":"https://evil.example"})", "InvalidIssuer"},
             Case{200, R"({"token_endpoint":"https://a.example/"})", "InvalidOAuthResponse"},
             Case{200, head + R"(,"revocation_endpoint":""})", "InvalidOAuthResponse"},
             Case{200, head + R"(,"token_endpoint":["https://a.example"]})", "InvalidOAuthResponse"},
             Case{200, head + R"(,"authorization_endpoint":"file:///etc/passwd"})", "InvalidOAuthResponse"},
             Case{302, head + "}", "OAuthRequestFailed"},
             Case{200, kHotel, "InvalidOAuthResponse"},
         })
        EXPECT_EQ(outcome(read_metadata(answer(c.status, c.body), issuer)), c.outcome) << c.body;
}

TEST(OAuth, WaitsForTheDeviceCodeAsItsIssuerWants) {
    const std::string head =
        R"({"device_code":"d","user_code":"AB-12","verification_uri":"https://a.example/device")";
    // Has no interval, so the wait starts from the default of five seconds.
    auto code =
        read_device_code(answer(200, head + R"(,"expires_in":900,"verification_uri_complete":null})"));
    ASSERT_TRUE(code);
    EXPECT_EQ(code->code.reveal(), "d");
    EXPECT_EQ(code->user_code + " " + code->address, "AB-12 https://a.example/device");
    EXPECT_EQ(code->lasts_ms, 900'000);
    // next_try keeps the new interval in the code, so the order of these calls matters: SlowDown
    // adds 5000 ms each time, from 5000 to 10,000 and 15,000, and a later AuthorizationPending
    // stays at 15,000 and doesn't fall back.
    EXPECT_EQ(next_try(*code, {"AuthorizationPending", {}}), 5000);
    EXPECT_EQ(next_try(*code, {"SlowDown", {}}), 10'000);
    EXPECT_EQ(next_try(*code, {"SlowDown", {}}), 15'000);
    EXPECT_EQ(next_try(*code, {"AuthorizationPending", {}}), 15'000);
    // Any of these ends the waiting, which an empty result tells the caller.
    for (std::string_view end : {"AccessDenied", "ExpiredToken", "InvalidClient", "OAuthRequestFailed"})
        EXPECT_EQ(next_try(*code, {end, {}}), std::nullopt);

    // An interval below a second is raised to 1000 ms, so the issuer can't be asked without pause.
    // The complete address, which already has the user's code in it, is preferred to the plain
    // one.
    auto hasty = read_device_code(
        answer(200, head + R"(,"expires_in":9,"interval":-3,)"
                           R"("verification_uri_complete":"https://a.example/device?c=1"})"));
    ASSERT_TRUE(hasty);
    EXPECT_EQ(hasty->interval_ms, 1000);
    EXPECT_EQ(hasty->address, "https://a.example/device?c=1");

    // Unlike a token's lifetime, a bad one is fatal here, since it bounds the waiting. The largest
    // 64-bit number of seconds is refused too: times are kept in milliseconds, and a thousand
    // times as much would overflow. An address must parse as a URL, which --version doesn't.
    for (std::string rest :
         {"}", R"(,"expires_in":0})", R"(,"expires_in":"900"})", R"(,"expires_in":9223372036854775807})",
          R"(,"expires_in":9,"interval":9223372036854775807})",
          R"(,"expires_in":9,"verification_uri_complete":""})",
          R"(,"expires_in":9,"verification_uri_complete":"--version"})"})
        EXPECT_EQ(outcome(read_device_code(answer(200, head + rest))), "InvalidOAuthResponse") << rest;
}

TEST(OAuth, ReadsTheClaimsOfAToken) {
    const std::string claims = base64url(R"({"sub":"7"})");
    // Only the middle of the three parts is decoded. The others may even be empty, as the next
    // line shows, so the claims alone don't prove who issued the token.
    EXPECT_EQ(token_claims("h." + claims + ".s").value()["sub"].text(), "7");
    EXPECT_TRUE(token_claims("." + claims + "."));
    // There must be exactly two dots, and the middle must be base64url without padding that holds
    // a JSON object. Five characters can't be base64url, since the last one alone has too few bits
    // for a byte, and [1] decodes well but is a list.
    for (std::string token :
         {std::string(), claims, "h." + claims, "h." + claims + ".s.t", "h." + claims + "=.s",
          std::string("h.abcde.s"), "h." + base64url("[1]") + ".s"})
        EXPECT_EQ(outcome(token_claims(token)), "InvalidJwt") << token;
}

TEST(OAuth, ProofsVerifyWithTheKeyThatTheyName) {
    P256Key key = P256Key::generate().value();
    std::string proof = dpop_proof(key, "https://a.example/token", 784111777, "id", "n\"1").value();
    // The signature covers everything before the last dot, the header and the claims with the dot
    // between them, just as they were sent.
    size_t last = proof.rfind('.');
    EXPECT_TRUE(
        p256_signed(key.point(), proof.substr(0, last), from_base64url(proof.substr(last + 1)).value()));
    // Compared as text, so the order of the members is fixed along with their values. The header
    // carries the public key, from which the receiver can check the signature.
    EXPECT_EQ(from_base64url(proof.substr(0, proof.find('.'))),
              R"({"typ":"dpop+jwt","alg":"ES256","jwk":{"kty":"EC","crv":"P-256","x":")" +
                  base64url(key.x()) + R"(","y":")" + base64url(key.y()) + R"("}})");
    EXPECT_EQ(token_claims(proof).value().text(),
              R"({"jti":"id","htm":"POST","htu":"https://a.example/token","iat":784111777,"nonce":"n\"1"})");
    // Without a nonce the member is left out altogether, not sent as an empty string.
    EXPECT_EQ(token_claims(dpop_proof(key, "https://a.example", 1, "id").value()).value().text(),
              R"({"jti":"id","htm":"POST","htu":"https://a.example","iat":1})");
    // The proof names the address without query and fragment. One that has them is refused and not
    // cut, even if nothing follows the question mark.
    for (std::string_view url : {"https://a.example/?", "https://a.example/#x"})
        EXPECT_EQ(outcome(dpop_proof(key, url, 1, "id")), "InvalidDpopUrl");
}

}  // namespace
}  // namespace zelk::oauth
