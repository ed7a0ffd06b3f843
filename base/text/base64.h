#pragma once
#include <string>
#include <string_view>

namespace zelk {

void append_base64(std::string& out, std::string_view bytes);  // the standard alphabet, padded

}  // namespace zelk
