#include "base/net/proxy.h"

#include <gtest/gtest.h>

#include <map>

namespace zelk {
namespace {

TEST(Proxy, IsReadFromTheEnvironment) {
    auto read = [](std::map<std::string, std::string> variables) {
        return ProxySettings::read([=](const char* name) -> const char* {
            auto found = variables.find(name);
            return found == variables.end() ? nullptr : found->second.c_str();
        });
    };
    ProxySettings settings = read({{"http_proxy", "  "},
                                   {"HTTP_PROXY", "http://u%3a:p%40@proxy:81/"},
                                   {"https_proxy", "https://secure"},  // decides, though it can't be used
                                   {"HTTPS_PROXY", "other"},
                                   {"no_proxy", " .a.example, B.example:1,*.c.example "}});
    ASSERT_TRUE(settings.http);
    EXPECT_EQ(settings.http->host, "proxy");
    EXPECT_EQ(settings.http->port, 81);
    EXPECT_EQ(settings.http->authorization, "Basic dTo6cEA=");
    EXPECT_FALSE(settings.https);
    EXPECT_TRUE(settings.route(false, "example.com"));
    EXPECT_FALSE(settings.route(false, "a.example"));
    EXPECT_FALSE(settings.route(true, "example.com"));
    EXPECT_EQ(read({{"ALL_PROXY", "all"}}).https->port, 80);
    std::string long_list(4000, 'x');
    EXPECT_EQ(read({{"NO_PROXY", long_list + "," + long_list}}).no_proxy, long_list);
}

TEST(Proxy, IsBypassedForSomeHosts) {
    for (const char* host : {"localhost", "[::1]", "127.255.255.255", "a.example", "x.A.example", "b"})
        EXPECT_TRUE(bypasses_proxy(" ..a.example , ,B", host)) << host;
    for (const char* host : {"ba.example", "example", "127.0.0.256", "10.0.0.1", "::2"})
        EXPECT_FALSE(bypasses_proxy(".a.example,10.0.0.0/8,::2", host)) << host;
    EXPECT_TRUE(bypasses_proxy("x,*", "anything"));
}

TEST(Proxy, AddressesAreChecked) {
    for (const char* text : {"ftp://a", "https://a", "wss://a"})
        EXPECT_EQ(parse_proxy(text).error(), "UnsupportedProxyScheme") << text;
    for (const std::string& text : {std::string("http://[::1]:80"), std::string("a:b"), std::string("a b"),
                                    std::string(2049, 'a'), std::string(256, 'u') + "@a"})
        EXPECT_EQ(parse_proxy(text).error(), "InvalidProxyUrl") << text;
}

}  // namespace
}  // namespace zelk
