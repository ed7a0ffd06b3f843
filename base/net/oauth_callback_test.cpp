/*
 * Drives the callback reader and the reply writer over a real socket pair, with one end playing
 * the browser and the other the local server. Requests go in as raw bytes, and what read_callback
 * makes of them is flattened to one line of text, so that a result, a refusal, an error and no
 * request at all can be compared in one table. Replies go the other way and are checked as the
 * bytes a browser would get. The query decoder needs no socket and is tested on plain strings.
 */
#include "base/net/oauth_callback.h"

#include <gtest/gtest.h>
#include <sys/socket.h>

#include <array>

namespace zelk::oauth {
namespace {

std::array<Connection, 2> connected() {
    int ends[2];
    EXPECT_EQ(::socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, ends), 0);
    return {Connection(Fd(ends[0])), Connection(Fd(ends[1]))};
}

// Runs the writer on the server's end to its finish before anything is read, then takes what one
// read of the browser's end yields. A reply of more than 8192 bytes would come back cut.
std::string reply_of(const std::function<Result<void>(Connection&)>& write) {
    auto [browser, server] = connected();
    EXPECT_TRUE(write(server));
    std::string reply(8192, '\0');
    reply.resize(browser.read(reply.data(), reply.size(), {}, {}).value());
    return reply;
}

TEST(OAuthCallback, TellsRequestsApart) {
    // Each Case refers to one of these three rule sets without copying it, so they must outlive
    // the table. They stand for any sender, a page's script and a posted form.
    const CallbackRules any, page{.allowed_origin = "https://a.example"},
        form{.form_origin = "https://b.example", .form_path = "/done", .port = 80};
    // Ends without the blank line that closes the headers, so a case can add more of them. Adding
    // a second Host line, even an equal one, makes the request invalid.
    const std::string posted = "POST /done HTTP/1.1\r\nHost: 127.0.0.1:80\r\nOrigin: https://b.example\r\n";
    const std::string type = "Content-Type: application/x-www-form-urlencoded; charset=utf-8\r\n";
    struct Case {
        const CallbackRules& rules;
        std::string request;
        const char* outcome;  // kind, target and origin; or the error
    };
    for (const Case& c : {
             Case{any, "GET /callback?code=1 HTTP/1.1\r\nHost: x\r\n\r\n", "callback /callback?code=1 "},
             Case{any, "POST / HTTP/1.1\r\nHost: x\r\n\r\n", "InvalidOAuthCallbackRequest"},
             Case{any, "nonsense\r\n\r\n", "InvalidOAuthCallbackRequest"},
             Case{any, "GET / HTTP/1.1\r\nX: " + std::string(16384, 'x') + "\r\n\r\n",
                  "OAuthCallbackRequestTooLarge"},
             Case{any, "", "none"},
             Case{any, "GET / HT", "none"},  // and nothing more in time
             Case{page, "GET /callback HTTP/1.1\r\n\r\n", "callback /callback "},
             Case{page, "GET /callback HTTP/1.1\r\nOrigin: https://a.example\r\n\r\n",
                  "callback /callback https://a.example"},
             Case{page, "GET /callback HTTP/1.1\r\nOrigin: https://evil.example\r\n\r\n",
                  "rejected /callback "},
             Case{page,
                  "OPTIONS /callback?x HTTP/1.1\r\nOrigin: https://a.example\r\n"
                  "Access-Control-Request-Method: GET\r\n\r\n",
                  "preflight /callback?x "},
             Case{page,
                  "OPTIONS /callbackx HTTP/1.1\r\nOrigin: https://a.example\r\n"
                  "Access-Control-Request-Method: GET\r\n\r\n",
                  "rejected /callbackx "},
             Case{form, posted + type + "Content-Length: 3\r\n\r\na=1", "callback a=1 "},
             Case{form, posted + type + "Content-Length: 0\r\n\r\n", "OAuthCallbackRequestTooLarge"},
             Case{form, posted + type + "Content-Length: 8193\r\n\r\n" + std::string(8193, 'x'),
                  "OAuthCallbackRequestTooLarge"},
             Case{form, posted + "Host: 127.0.0.1:80\r\n" + type + "Content-Length: 3\r\n\r\na=1",
                  "InvalidOAuthCallbackRequest"},
             Case{form, posted + "Content-Type: text/plain\r\nContent-Length: 3\r\n\r\na=1",
                  "InvalidOAuthCallbackRequest"},
         }) {
        auto [browser, server] = connected();
        // The browser's end stays open until the end of the round, so a request that breaks off is
        // met by waiting in vain and not by a closed connection.
        ASSERT_TRUE(browser.write(c.request, {}, {}, {}, {}));
        auto read = read_callback(server, c.rules, {});
        std::string outcome = "none";
        if (!read) {
            outcome = read.error().name;
        } else if (*read) {
            // The words stand in the order of the values of kind. A value put in between would
            // shift the names or read past the array.
            outcome = std::array{"callback", "preflight", "rejected"}[static_cast<size_t>((*read)->kind)];
            outcome += " " + (*read)->target + " " + (*read)->echo_origin;
        }
        EXPECT_EQ(outcome, c.outcome) << c.request.substr(0, 200);
    }
}

TEST(OAuthCallback, AnswersTheBrowser) {
    std::string page =
        reply_of([](Connection& c) { return write_callback_reply(c, CallbackReply::success); });
    // The body starts after the four bytes of the blank line, and Content-Length has to equal what
    // follows from there.
    size_t body = page.find("\r\n\r\n") + 4;
    EXPECT_TRUE(page.starts_with("HTTP/1.1 200 OK\r\nCache-Control: no-store\r\n"));
    EXPECT_NE(page.find("Content-Length: " + std::to_string(page.size() - body) + "\r\n"), page.npos);
    EXPECT_NE(page.find("<h1>Authorization complete</h1>"), page.npos);
    EXPECT_EQ(page.find("@@"), page.npos);
    std::string missing = reply_of(
        [](Connection& c) { return write_callback_reply(c, CallbackReply::not_found, "https://a.example"); });
    EXPECT_TRUE(
        missing.starts_with("HTTP/1.1 404 Not Found\r\nAccess-Control-Allow-Origin: https://a.example\r\n"));
}

TEST(OAuthCallback, ReadsQueries) {
    // The empty piece between the two ampersands is skipped and the first b wins over the later
    // one. Its %41 becomes A and its plus a space, which gives "A c".
    EXPECT_EQ(query_value("a=1&&b=%41+c&b=2", "b").value(), "A c");
    EXPECT_EQ(query_value("x&b=2", "b").value(), "2");
    EXPECT_EQ(query_value("a=1", "c").error(), "MissingQueryParameter");
    // query_value has one name for every bad escape tried here, while decode_form_value tells a
    // cut one from a wrong digit.
    EXPECT_EQ(query_value("b=%4", "b").error(), "InvalidPercentEncoding");
    EXPECT_EQ(decode_form_value("%4").error(), "TruncatedPercentEncoding");
    EXPECT_EQ(decode_form_value("%4x").error(), "InvalidPercentDigit");
    EXPECT_EQ(decode_form_value("%+1").error(), "InvalidPercentDigit");
}

}  // namespace
}  // namespace zelk::oauth
