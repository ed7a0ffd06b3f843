#pragma once
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/test_switches.h"

namespace zelk::providers {

// The address below the build's origin, or the one that a test puts in its place: `bad_test` where that one
// isn't on this machine. ServiceAddressMissing: this build knows none.
Result<std::string> service_address(TestSwitch test, std::string_view origin, std::string_view path,
                                    std::string_view bad_test);

}  // namespace zelk::providers
