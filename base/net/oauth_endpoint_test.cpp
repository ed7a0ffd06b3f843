/*
 * Runs check_endpoint over a table of endpoints, each with the server that named it, and compares
 * the name of the error, or an empty text where the endpoint is allowed. Hosts are given as names
 * and literal addresses, so nothing needs a network.
 */
#include "base/net/oauth_endpoint.h"

#include <gtest/gtest.h>

namespace zelk::oauth {
namespace {

TEST(OAuthEndpoint, KeepsTokensFromWhereTheyDontBelong) {
    constexpr std::string_view kServer = "https://mcp.example/mcp", kLocal = "http://localhost:8080/mcp";
    struct Case {
        std::string_view endpoint, server, outcome;
    };
    for (const Case& c : {
             Case{"https://login.example/token", kServer, ""},
             Case{"HTTPS://login.example/token", kServer, ""},
             Case{"https://100.63.255.255/", kServer, ""},
             Case{"https://172.32.0.1/", kServer, ""},
             Case{"https://[2001:db8::1]/", kServer, ""},
             Case{"http://127.0.0.1:9/token", kLocal, ""},
             Case{"http://login.example/token", kServer, "InsecureEndpoint"},
             Case{"http://10.1.2.3/token", kLocal, "InsecureEndpoint"},
             Case{"https://me@login.example/token", kServer, "InsecureEndpoint"},
             Case{"file:///token", kServer, "InsecureEndpoint"},
             Case{"", kServer, "InsecureEndpoint"},
             Case{"http://127.0.0.1:9/token", kServer, "InternalEndpoint"},
             Case{"http://127.0.0.1:9/token", "", "InternalEndpoint"},
             Case{"https://localhost./", kServer, "InternalEndpoint"},
             Case{"https://10.1.2.3/", kServer, "InternalEndpoint"},
             Case{"https://10.1.2.3/", kLocal, "InternalEndpoint"},
             Case{"https://100.64.0.1/", kServer, "InternalEndpoint"},
             Case{"https://172.31.255.255/", kServer, "InternalEndpoint"},
             Case{"https://169.254.169.254/", kServer, "InternalEndpoint"},
             Case{"https://198.19.0.1/", kServer, "InternalEndpoint"},
             Case{"https://255.255.255.255/", kServer, "InternalEndpoint"},
             Case{"https://2130706433/", kServer, "InternalEndpoint"},  // 127.0.0.1 as one number
             Case{"https://0x7f.1/", kServer, "InternalEndpoint"},
             Case{"https://[::]/", kServer, "InternalEndpoint"},
             Case{"https://[0:0:0:0:0:0:0:1]/", kServer, "InternalEndpoint"},
             Case{"https://[::ffff:c0a8:1]/", kServer, "InternalEndpoint"},
             Case{"https://[fe80::1]/", kServer, "InternalEndpoint"},
             Case{"https://[fd00::1]/", kServer, "InternalEndpoint"},
             Case{"https://Metadata.Google.Internal./", kServer, "InternalEndpoint"},
         }) {
        auto allowed = check_endpoint(c.endpoint, c.server);
        EXPECT_EQ(allowed ? "" : allowed.error().name, c.outcome) << c.endpoint << " for " << c.server;
    }
}

}  // namespace
}  // namespace zelk::oauth
