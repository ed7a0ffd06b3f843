#pragma once
#include <string>
#include <string_view>

namespace zelk {

// A web address as people may read it: "[redacted]" stands for user names, passwords and tokens, also in an
// address that another one holds; all else is as it was written. "[redacted URL]" where it is none.
std::string redact_url(std::string_view url);

// The last part of its path, else its host: "page.html". "[redacted]" for a token.
std::string url_label(std::string_view url);

bool is_secret_parameter(std::string_view name);  // "X-Amz-Signature", "key"

}  // namespace zelk
