#pragma once
#include <cstddef>
#include <string>
#include <string_view>

namespace zelk::tools {

// A web page as text for a model: paragraphs, headings, lists, links, code and tables as Markdown has them.
// It takes one pass, whatever the markup is like; what is malformed stays as text. At most `limit` bytes.
std::string html_to_text(std::string_view html, size_t limit);

}  // namespace zelk::tools
