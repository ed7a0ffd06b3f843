#pragma once
#include <string>
#include <string_view>

#include "base/net/url.h"

struct sockaddr;

namespace zelk::tools {

// Which pages may be fetched: those of public servers, told by the address alone, before any name is looked
// up. The answer is always https. The errors have the words below.
Result<Url> read_public_url(std::string_view text);
std::string_view url_refusal(const Error& error);

// Whether an address that a name led to is one of the public internet's.
bool is_public_address(const sockaddr& address);

}  // namespace zelk::tools
