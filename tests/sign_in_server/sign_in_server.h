#pragma once
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "tests/model_server/model_server.h"

namespace zelk::test {

// What issuers have; a stand-in for one more is a row of the table in issuers.cpp.
enum class Endpoint { discovery, page, device, token, user_info, revocation, teams, registration };

struct Team {
    std::string id, slug, name;
    bool limited = false, sso = false;
    std::string limited_by;    // "scope", "mfa", "invalidated"
    int gateway_status = 200;  // what the gateway answers who uses it for this team
};

// What makes a program sign in at the server of that address, and use its models:
// "ZELK_TEST_OAUTH_ISSUER_URL=http://127.0.0.1:8123" and the like.
std::vector<std::string> sign_in_environment(std::string_view address);

// Everybody who signs people in, at the address of a model server: the maker with its teams, ChatGPT, Grok
// and Google. Refresh tokens rotate, a used one ends its sign-in, Google wants a proof with its nonce and the
// right time. A person is who the browser says: any name, or "nobody", who refuses.
class SignInServer {
public:
    explicit SignInServer(ModelServer& server);
    ~SignInServer();

    std::vector<std::string> environment() const;

    // The next answers of an endpoint ("token", or "grok.token" for one issuer's) go wrong. `how`:
    //   hotel            a login page in place of an answer     busy   503
    //   endless          1 GiB                                  silent nothing comes
    //   lost             done, but the answer never arrives     slow   done after three seconds
    //   held             done once release() was called
    //   elsewhere        discovery names other hosts
    //   other-account    a token of somebody else               no-refresh-token, no-scope (but "openid")
    //   old-nonce, other-client, old-token                      in Google's ID token
    // Any other word is the error that it refuses with: slow_down, expired_token, invalid_grant…
    void misbehave(std::string_view endpoint, std::string_view how, int times = 1);

    void release();

    void set_teams(std::vector<Team> teams);           // everybody's; 25 of them come in three pages
    void set_token_life(std::chrono::seconds life);    // of access tokens from now on; before: an hour
    void set_clock_ahead(std::chrono::seconds ahead);  // Google's, before ours
    void set_device_life(std::chrono::seconds life, std::chrono::seconds interval);  // 600 and 1

    int count(std::string_view issuer, Endpoint endpoint) const;  // of "zelk", "codex", "grok", "google"

    bool accepts(std::string_view access_token) const;  // it is ours, and good now
    void end_access();  // every access token so far is refused from now on; refresh tokens still count

private:
    struct State;
    std::shared_ptr<State> state_;
};

// A browser that goes to the address as that person and wherever it is sent.
struct Visit {
    int status = 0;       // of the last page; 0: nobody answered
    std::string address;  // what its address bar shows
    std::string page;
};
// Unless it reaches us, it stops before the address on this machine that it was sent to at the end, as a
// browser on another machine would.
Visit browse(std::string_view address, std::string_view person = "alex", bool reaches_us = true);

}  // namespace zelk::test
