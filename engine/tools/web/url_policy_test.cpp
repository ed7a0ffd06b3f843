/*
 * Checks the url policy through judge_url, which folds both outcomes of read_public_url, the
 * rebuilt address or the error's name, into one string. The cases can so be plain pairs of input
 * and expected text. Nothing is looked up, since the policy works on the text alone.
 */
#include "engine/tools/web/url_policy.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <netinet/in.h>

namespace zelk::tools {
namespace {

std::string judge_url(std::string_view text) {
    auto url = read_public_url(text);
    return url ? url->text() : std::string(url.error().name);
}

TEST(UrlPolicy, LetsOnlyPublicServersThrough) {
    struct Case {
        std::string_view text, is;
    };
    // The first cases show what is rewritten: scheme, case of the host, its final dot, the
    // fragment and port 80 of http. Dot segments such as /x/../y stay as they are.
    for (const Case& c : {
             Case{"HTTP://Docs.Example.ORG.?q=1#top", "https://docs.example.org/?q=1"},
             Case{"http://e.org:80/a%20b/@x", "https://e.org/a%20b/@x"},
             Case{"http://e.org:8080", "https://e.org:8080/"},
             Case{"https://e.org:80/", "https://e.org:80/"},
             Case{"https://e.org:443/x/../y", "https://e.org/x/../y"},
             Case{"https://123.com/", "https://123.com/"},
             Case{"https://1.2.3.4/", "https://1.2.3.4/"},
             Case{"https://[2A00::1]/", "https://[2a00::1]/"},
             Case{"https://[64:ff9b::102:304]/", "https://[64:ff9b::102:304]/"},
             Case{"", "EmptyUrl"},
             Case{"ftp://e.org/", "UnsupportedScheme"},
             Case{"https://me@e.org/", "CredentialedUrl"},
             Case{"https:///x", "MissingHost"},
             Case{"https://e.org/a b", "RequestTargetWhitespace"},
             Case{"https://e.org/\n", "ControlByte"},
             Case{"https://e.org/%4", "MalformedPercentEncoding"},
             Case{"https://e%2eorg/", "PercentEncodedHost"},
             Case{"https://\xc3\xa9.org/", "UnicodeHost"},
             Case{"https://e.org:/", "InvalidPort"},
             Case{"https://e.org:65536/", "InvalidPort"},
             Case{"https://a_b.org/", "MalformedHost"},
             Case{"https://-a.org/", "MalformedHost"},
             Case{"https://printer/", "SingleLabelHost"},
             Case{"https://x.local/", "NonPublicAddress"},
             Case{"https://metadata.google.internal/", "NonPublicAddress"},
             // Numbers as hosts, in all that some program reads as an address.
             Case{"https://2130706433/", "InvalidIpv4"},
             Case{"https://0x7f.1/", "InvalidIpv4"},
             Case{"https://127.1/", "InvalidIpv4"},
             Case{"https://0177.0.0.1/", "InvalidIpv4"},
             Case{"https://1.2.3.256/", "InvalidIpv4"},
             Case{"https://1.2.3.x/", "InvalidIpv4"},
             Case{"https://1.2.3.4.5/", "InvalidIpv4"},
             Case{"https://a..org/", "InvalidIpv4"},
         })
        EXPECT_EQ(judge_url(c.text), c.is) << c.text;
    // The part before the row of x has 14 characters, so 1986 more make exactly 2000, the longest
    // that passes, and 1987 are one too many.
    EXPECT_EQ(judge_url("https://e.org/" + std::string(1986, 'x')).size(), 2000u);
    EXPECT_EQ(judge_url("https://e.org/" + std::string(1987, 'x')), "UrlTooLong");
    for (const char* host :
         {"127.0.0.1", "10.1.2.3", "169.254.169.254", "100.64.0.1", "172.31.0.1", "192.168.1.1", "198.19.0.1",
          "224.0.0.1", "255.255.255.255", "0.0.0.0", "[::1]", "[::]", "[fe80::1]", "[fc00::1]", "[ff02::1]",
          "[::ffff:1.2.3.4]", "[64:ff9b::a00:1]", "[2001:db8::1]", "[2002:7f00:1::]"})
        EXPECT_EQ(judge_url("https://" + std::string(host) + "/"), "NonPublicAddress") << host;
    // %25 is a well-formed escape, so the text gets past the percent check, and it is the reading
    // of the host that finds the zone.
    EXPECT_EQ(judge_url("https://[fe80::1%25eth0]/"), "ScopeIdRejected");
}

}  // namespace
}  // namespace zelk::tools
