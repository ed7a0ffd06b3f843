/*
 * One local HTTP server plays both Slack's API and the web service in front of it. The install
 * page gives out a code tied to a PKCE challenge, and give_token() trades that code, or later the
 * refresh token, for a new pair. browse() is the other side: it loads the page, posts the result
 * to the program's own callback and follows the redirect. The mutex guards what the request
 * handler shares with the test's calls.
 */
#include "tests/slack_server/slack_server.h"

#include <algorithm>

#include "base/net/http_client.h"
#include "base/net/oauth.h"
#include "base/net/oauth_callback.h"

namespace zelk::test {
namespace {

std::string field(std::string_view form, std::string_view name) {
    return oauth::query_value(form, name).value_or("");
}

std::string refusal(std::string_view word) { return R"({"ok":false,"error":")" + std::string(word) + "\"}"; }

// Only the first occurrence is replaced, and a text without the place stays as it is, so "rubbish"
// is sent unchanged.
void fill_in(std::string& text, std::string_view place, std::string_view value) {
    if (const size_t at = text.find(place); at != text.npos) text.replace(at, place.size(), value);
}

http::Response send(std::string_view address, std::string_view form = {}, std::string origin = {}) {
    http::Request request;
    request.url = *Url::parse(address);
    request.reuse = false;
    if (!form.empty()) {
        request.method = "POST";
        request.body = form;
        request.headers = {{"Content-Type", "application/x-www-form-urlencoded"},
                           {"Origin", std::move(origin)}};
    }
    return http::Client::shared().send(request, Cancel::never()).value_or(http::Response());
}

}  // namespace

SlackServer::SlackServer() {
    // The handler keeps `this`, so server_ is declared last: it is destroyed first, while the
    // mutex and strings still exist. Refusals have status 200 too and differ only in "ok".
    server_ = *http::Server::start([this](const http::ServerRequest& request, http::Responder& responder) {
        responder.reply(200, {}, answer(request));
    });
}

std::string SlackServer::answer(const http::ServerRequest& request) {
    std::lock_guard lock(mutex_);
    const std::string path = request.target.substr(0, request.target.find('?'));
    // "/a?x=1" gives "/a" and "x=1"; without a question mark min() keeps the start within the
    // target, and the query is empty.
    const std::string query = request.target.substr(std::min(path.size() + 1, request.target.size()));
    asked_.push_back(path);
    // Taking the entry out makes it count once. The request is already recorded by then, but no
    // code or token changes.
    if (auto other = once_.extract(path)) return other.mapped();
    if (path == "/api/slack/install/config")
        return R"({"client_id":"12.34","app_id":"A1","team_id":"T1","redirect_uri":")" + address() +
               R"(/api/slack/oauth/callback","scope":"app_mentions:read"})";
    if (path == "/api/slack/install") {
        // Each visit replaces the challenge and the code, so only the latest page's code can be
        // redeemed.
        challenge_ = field(query, "challenge");
        return code_ = "code-" + std::to_string(++given_);
    }
    if (path == "/api/oauth.v2.access") return give_token(request.body);
    if (path == "/api/auth.test") {
        if (request.header("Authorization") != "Bearer " + access_) return refusal("invalid_auth");
        return R"({"ok":true,"team_id":"T1","user_id":"U1","bot_id":"B1"})";
    }
    return "done";
}

std::string SlackServer::give_token(std::string_view form) {
    const bool renewal = field(form, "grant_type") == "refresh_token";
    if (field(form, "client_id") != "12.34") return refusal("bad_client_id");
    if (renewal && field(form, "refresh_token") != refresh_) return refusal("invalid_refresh_token");
    // A missing field reads as "", which would equal a spent code if emptiness weren't checked.
    if (!renewal && (code_.empty() || field(form, "code") != code_)) return refusal("invalid_code");
    if (!renewal && oauth::pkce_challenge(field(form, "code_verifier")) != challenge_)
        return refusal("invalid_code_verifier");
    // Nothing changes before all checks have passed, so a refused request spends nothing. Codes
    // and tokens share one counter: after "code-1" come "xoxb-2" and "xoxe-2".
    code_.clear();
    access_ = "xoxb-" + std::to_string(++given_);
    refresh_ = "xoxe-" + std::to_string(given_);
    std::string answer = R"({"ok":true,"access_token":")" + access_ + R"(","refresh_token":")" + refresh_ +
                         R"(","expires_in":43200)";
    if (!renewal)
        answer += R"(,"token_type":"bot","scope":"app_mentions:read","app_id":"A1","bot_user_id":"U1",)"
                  R"("team":{"id":"T1"},"authed_user":{"id":"W2"},"is_enterprise_install":false)";
    return answer + "}";
}

// No lock is held here, because send() comes back to answer(), which takes it.
std::string SlackServer::browse(std::string_view page, std::string form) {
    const std::string query(page.substr(page.find('?') + 1));
    fill_in(form, "{code}", send(page).body);
    fill_in(form, "{state}", field(query, "state"));
    const http::Response back =
        send("http://127.0.0.1:" + field(query, "port") + "/slack/oauth/callback", form, address());
    const std::string_view next = back.header("Location");
    if (next.empty()) return std::to_string(back.status) + " " + back.body;
    send(next);
    return std::string(next);
}

void SlackServer::answer_once(const std::string& path, std::string body) {
    std::lock_guard lock(mutex_);
    once_[path] = std::move(body);
}

int SlackServer::count(std::string_view path) const {
    std::lock_guard lock(mutex_);
    return static_cast<int>(std::ranges::count(asked_, path));
}

bool SlackServer::accepts(std::string_view access_token) const {
    std::lock_guard lock(mutex_);
    return access_token == access_;
}

}  // namespace zelk::test
