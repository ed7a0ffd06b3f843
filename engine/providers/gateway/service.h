#pragma once
#include <string_view>

// Where the maker's services are. A build for other services sets them on the compiler's command line.
#ifndef ZELK_GATEWAY_ORIGIN
#define ZELK_GATEWAY_ORIGIN "https://gateway.sorvane.example"
#endif
#ifndef ZELK_SIGN_IN_ISSUER
#define ZELK_SIGN_IN_ISSUER "https://id.brantel.example"
#endif

namespace zelk::providers {

constexpr std::string_view kGatewayOrigin = ZELK_GATEWAY_ORIGIN;
constexpr std::string_view kSignInIssuer = ZELK_SIGN_IN_ISSUER;
constexpr std::string_view kHomePage = "https://zelk.example";

}  // namespace zelk::providers
