/*
 * Runs a table of addresses through check_loopback_url and compares the error names, with an
 * accepted address counted as an empty name. The refused ones have a wrong or missing scheme, a
 * blank, a bad or missing port, credentials or a foreign host.
 */
#include "base/net/loopback_url.h"

#include <gtest/gtest.h>

namespace zelk {

TEST(LoopbackUrl, OnlyPlainAddressesOfThisMachinePass) {
    struct Case {
        std::string_view text, error;
    };
    for (const Case& c :
         {Case{"http://127.0.0.1:8080", ""}, Case{"HTTP://LOCALHOST:9/path?q#f", ""},
          Case{"http://[::1]:3000/", ""}, Case{"https://127.0.0.1:8080", "NotHttp"},
          Case{"localhost:8080", "NotHttp"}, Case{"127.0.0.1", "InvalidUrl"},
          Case{" http://127.0.0.1:8080", "InvalidUrl"}, Case{"http://127.0.0.1:8x", "InvalidUrl"},
          Case{"http://127.0.0.1:", "InvalidUrl"}, Case{"http://u:p@127.0.0.1:80", "HasCredentials"},
          Case{"http://127.0.0.1/", "NoPort"}, Case{"http://[::1]", "NoPort"},
          Case{"http://10.0.0.1:80", "HostNotLoopback"},
          Case{"http://127.0.0.1.evil.example:80", "HostNotLoopback"}}) {
        auto checked = check_loopback_url(c.text);
        // The address is printed on a mismatch, since all cases share this one expectation.
        EXPECT_EQ(checked ? std::string_view() : checked.error().name, c.error) << c.text;
    }
}

}  // namespace zelk
