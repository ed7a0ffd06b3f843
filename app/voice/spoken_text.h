#pragma once
#include <string>
#include <string_view>

namespace zelk::app {

// What is read aloud of a reply in Markdown: its sentences on one line without marks and code, at most 420
// bytes. Empty where there is nothing to say.
std::string spoken_text(std::string_view reply);

}  // namespace zelk::app
