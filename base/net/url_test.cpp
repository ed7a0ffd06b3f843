/*
 * Checks the address functions with tables of inputs and expected results, most of them chosen at
 * the border between what is accepted and what is not. The tests are independent of each other,
 * and their messages print the input, so that a failing row can be told from its neighbours.
 */
#include "base/net/url.h"

#include <gtest/gtest.h>

namespace zelk {
namespace {

TEST(Url, ReadsWebAddresses) {
    struct Case {
        const char *text, *host;
        int port;
        const char *target, *written;  // written: how text() gives it back
    };
    // Between them the rows cover lower-casing, dropped user info and fragment, the "/" put before
    // a bare query, a default port left out again, and raw bytes encoded beside an existing code.
    for (const Case& c : {
             Case{"http://Example.COM", "example.com", 80, "/", "http://example.com/"},
             Case{"HTTPS://u:p@a.b:8443/x?y=1#z", "a.b", 8443, "/x?y=1", "https://a.b:8443/x?y=1"},
             Case{"https://a.b?q=a/b", "a.b", 443, "/?q=a/b", "https://a.b/?q=a/b"},
             Case{"http://[::1]:80/", "::1", 80, "/", "http://[::1]/"},
             Case{"http://a/\xc3\xa9%20", "a", 80, "/%C3%A9%20", "http://a/%C3%A9%20"},
         }) {
        auto url = Url::parse(c.text);
        ASSERT_TRUE(url) << c.text;
        EXPECT_EQ(url->host, c.host);
        EXPECT_EQ(url->port, c.port);
        EXPECT_EQ(url->target, c.target);
        EXPECT_EQ(url->text(), c.written);
    }
}

TEST(Url, RefusesWhatIsNoWebAddress) {
    for (const char* text : {"", "example.com", "ftp://a/", "http:/a", "http://", "http://:80/",
                             "http://a b/", "http://a/\r\nX: y", "http://a\\@b/", "http://a/%4", "http://a:/",
                             "http://a:65536/", "http://a:8x/", "http://[::1/", "http://[::1]x/",
                             "http://[::1%25lo]/", "http://[12]/", "http://a%2fb/"}) {
        auto url = Url::parse(text);
        ASSERT_FALSE(url) << text;
        EXPECT_EQ(url.error(), "InvalidUrl") << text;
    }
}

TEST(Url, KnowsLoopback) {
    for (const char* host :
         {"localhost", "LocalHost", "api.localhost", "127.0.0.1", "127.255.255.255", "::1", "[::1]"})
        EXPECT_TRUE(is_loopback_host(host)) << host;
    for (const char* host : {"notlocalhost", "localhost.example.com", "127.0.0.256", "127.1",
                             "127.0.0.1.example", "128.0.0.1", "::2", ""})
        EXPECT_FALSE(is_loopback_host(host)) << host;
}

TEST(Url, FindsMalformedAuthorities) {
    // A port out of range passes behind a plain host, since only its digits are checked there. A
    // missing authority passes, and so does a colon that belongs to the user info or the path.
    for (const char* url : {"mailto:a", "s://host:8080/", "s://host:99999", "s://u:p@host", "s://[::1]:443",
                            "s://[::1]:0", "s:///p", "s://host/a:b@c"})
        EXPECT_FALSE(has_malformed_authority(url)) << url;
    for (const char* url : {"s://host:", "s://host:80a", "s://host:-1", "s://[::1", "s://[]", "s://[::1]x",
                            "s://[::1]:", "s://[::1]:65536"})
        EXPECT_TRUE(has_malformed_authority(url)) << url;
}

TEST(Url, MeasuresHosts) {
    EXPECT_EQ(web_scheme("HTTPS://a"), "HTTPS");
    EXPECT_EQ(web_scheme("https:/a"), "");
    // The brackets count: "[::1]" is 5 long, and the port and path behind it are left alone.
    EXPECT_EQ(host_length("[::1]:80/x"), 5u);
    EXPECT_EQ(host_length("a-1.b:80"), 5u);
    EXPECT_EQ(host_length("[::1%lo]").error(), HostError::zone_in_brackets);
    EXPECT_EQ(host_length("[::1]x").error(), HostError::junk_after_bracket);
    EXPECT_EQ(host_length("a_b").error(), HostError::bad_char_in_host);
    EXPECT_EQ(host_length("a%20b").error(), HostError::percent_in_host);
    EXPECT_EQ(host_length("\xc3\xa9").error(), HostError::non_ascii_host);
}

TEST(Url, TellsWhereALinkLeadsThatNamesAnotherHost) {
    struct Case {
        const char *text, *target, *told;
    };
    for (const Case& c : {
             Case{"https://bank.example", "https://evil.example/login", "evil.example"},
             Case{"\u200b WWW.bank.example", "http://u:p@Evil.example:80", "evil.example"},
             Case{"https://bank.example", "//evil.example\\@bank.example", "evil.example"},
             Case{"https://bank.example", "https://bank.example@evil.example", "evil.example"},
             Case{"https://bank.example", "login.html?to=https://bank.example",
                  "login.html?to=https://bank.example"},
             Case{"https://www.Bank.example:8443/a, say", "http://bank.example/b", ""},
             Case{"www.bank.example…", "https://bank.example/a/b", ""},
             Case{"http://[::1]:80", "http://[::1]/", ""},
             Case{"our bank", "https://evil.example", ""},
         })
        EXPECT_EQ(undisclosed_target(c.text, c.target), c.told) << c.text << " " << c.target;
}

TEST(Url, PercentCodesGoBothWays) {
    // The two bytes of the last letter become two codes, while "~" is plain by default.
    EXPECT_EQ(percent_encode("a b/\xc3\xa9~"), "a%20b%2F%C3%A9~");
    // Small hex digits are read as well, and "+" stays a plus, not a space.
    EXPECT_EQ(percent_decode("a%20b%2f%C3%A9+"), "a b/\xc3\xa9+");
    for (const char* text : {"%", "%4", "%4g", "%00"}) EXPECT_FALSE(percent_decode(text)) << text;
}

}  // namespace
}  // namespace zelk
