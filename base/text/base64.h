#pragma once
#include <optional>
#include <string>
#include <string_view>

namespace zelk {

std::string base64(std::string_view bytes);  // with padding
void append_base64(std::string& out, std::string_view bytes);
std::string base64url(std::string_view bytes);  // "-" and "_", without padding

// Nothing when the text is not exactly what the encoder gives: no white space, the right padding (none for
// base64url), no bits left over.
std::optional<std::string> from_base64(std::string_view text);
std::optional<std::string> from_base64url(std::string_view text);

}  // namespace zelk
