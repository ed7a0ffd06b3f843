#pragma once
#include <string_view>

// Where the maker's services are ("https://host"). A build that is to use them sets them on the compiler's
// command line; one without says so where they are needed.
#ifndef ZELK_GATEWAY_ORIGIN
#define ZELK_GATEWAY_ORIGIN ""
#endif
#ifndef ZELK_SIGN_IN_ISSUER
#define ZELK_SIGN_IN_ISSUER ""
#endif

namespace zelk::config {

constexpr std::string_view kGatewayOrigin = ZELK_GATEWAY_ORIGIN;
constexpr std::string_view kSignInIssuer = ZELK_SIGN_IN_ISSUER;
constexpr std::string_view kHomePage = "https://zelk.example";

}  // namespace zelk::config
