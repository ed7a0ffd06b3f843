#pragma once
#include <string>
#include <string_view>

#include "base/json/json.h"

namespace zelk::app {

// What a document of that format ("markdown", "slides", "chart", "obj"…) holds. Most are their content as it
// is; charts, decks and solids are made from the call's "data" and "slides" where there is none.
std::string document_text(std::string_view format, std::string_view title, std::string_view content,
                          json::Value arguments);

std::string_view document_ending(std::string_view format);  // "md"

}  // namespace zelk::app
