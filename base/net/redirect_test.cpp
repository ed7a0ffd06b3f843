#include "base/net/redirect.h"

#include <gtest/gtest.h>

#include "base/net/http_server.h"

namespace zelk::http {
namespace {

TEST(Redirect, FindsWhereAnAddressLeads) {
    const Url base = *Url::parse("https://host.example/a/b?q=1");
    struct Case {
        std::string_view reference, leads_to;
    };
    for (const Case& c :
         {Case{"c", "https://host.example/a/c"}, Case{"/c/./d/../e", "https://host.example/c/e"},
          Case{"../../../x/", "https://host.example/x/"}, Case{"..", "https://host.example/"},
          Case{"?z", "https://host.example/a/b?z"}, Case{"", "https://host.example/a/b?q=1"},
          Case{"//other.example:8/p#part", "https://other.example:8/p"},
          Case{"http://other.example", "http://other.example/"},
          Case{"x?at=a:b", "https://host.example/a/x?at=a:b"},
          Case{"two words", "https://host.example/a/two%20words"}, Case{"javascript:alert(1)", ""},
          Case{"file:///etc/passwd", ""}}) {
        auto url = resolve_url(base, c.reference);
        EXPECT_EQ(url ? url->text() : "", c.leads_to) << c.reference;
    }
}

TEST(Redirect, FollowsWithoutCarryingCredentialsElsewhere) {
    std::vector<std::string> seen;
    auto note = [&](const ServerRequest& request) {
        seen.push_back(request.method + " " + request.target + " " +
                       std::string(request.header("Authorization")) +
                       std::string(request.header("X-Api-Key")) + " " + request.body);
    };
    auto second = std::move(*Server::start([&](const ServerRequest& request, Responder& answer) {
        note(request);
        answer.reply(200, {}, "there");
    }));
    const std::string away = "http://127.0.0.1:" + std::to_string(second->port()) + "/end";
    auto first = std::move(*Server::start([&](const ServerRequest& request, Responder& answer) {
        note(request);
        const bool starts = request.target == "/start", leaves = request.target == "/next";
        const Header to{"Location", starts ? "next" : leaves ? away : request.target};
        answer.reply(starts ? 307 : leaves ? 302 : 301, {to}, std::string(leaves ? 1 << 20 : 10, 'x'));
    }));
    Client client;
    Request request;
    request.url = *Url::parse("http://127.0.0.1:" + std::to_string(first->port()) + "/start");
    request.method = "POST";
    request.body = "words";
    request.headers = {{"Authorization", "Bearer x"}, {"X-Api-Key", "y"}, {"Accept", "*/*"}};
    std::string body;
    const BodySink sink{{}, [&](std::string_view piece) {
                            body += piece;
                            return true;
                        }};
    auto answer = send_following(client, request, {}, {}, &sink);
    ASSERT_TRUE(answer) << answer.error().error.name;
    EXPECT_EQ(body, "there");
    EXPECT_EQ(request.url.text(), away);
    EXPECT_EQ(seen, (std::vector<std::string>{"POST /start Bearer xy words", "POST /next Bearer xy words",
                                              "GET /end  "}));

    request.url = *Url::parse("http://127.0.0.1:" + std::to_string(first->port()) + "/ring");
    EXPECT_EQ(send_following(client, request, {}, {}).error().error.name, "TooManyRedirects");
    request.url.target = "/next";
    const RedirectRule stay = [&](const Url& from, const Url& to) -> Result<void> {
        if (from.authority() == to.authority()) return {};
        return fail("AddressRefused");
    };
    EXPECT_EQ(send_following(client, request, stay, {}).error().error.name, "AddressRefused");
}

}  // namespace
}  // namespace zelk::http
