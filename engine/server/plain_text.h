#pragma once
#include <string>
#include <string_view>

namespace zelk::server {

// Text that was made for a terminal, for a client that shows Markdown: without escape sequences, links in
// brackets. Nothing in the text can forge where a link leads.
std::string without_escapes(std::string_view text);

// The same for a notice of one line: trimmed, without the tag "[context]" in front.
std::string notice_text(std::string_view text);

// A block of Markdown that shows the text as it is, whatever it holds.
std::string fenced(std::string_view text, std::string_view language = {});

// The start of a tool's output as a card shows it: 200 bytes, or all of a refusal that says why.
std::string output_preview(std::string_view output, bool failed);

}  // namespace zelk::server
