/*
 * Decides where a provider's requests go, with a test's address taking precedence over the given
 * origin.
 */
#include "engine/providers/direct/service_address.h"

#include "base/net/loopback_url.h"
#include "base/net/url.h"

namespace zelk::providers {

Result<std::string> service_address(TestSwitch test, std::string_view origin, std::string_view path,
                                    std::string_view bad_test) {
    // A test's address is used whole, without origin or path. One that fails the loopback check is
    // an error and doesn't fall back to the origin.
    if (const std::string_view chosen = test_switch(test); !chosen.empty())
        return check_loopback_url(chosen) ? Result<std::string>(chosen) : fail(bad_test);
    if (origin.empty())
        return fail("ServiceAddressMissing",
                    "This build of zelk doesn't know where these models are. Install "
                    "one that does, or choose another provider.");
    return without_slashes(std::string(origin)).append(path);
}

}  // namespace zelk::providers
