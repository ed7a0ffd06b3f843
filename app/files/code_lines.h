#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/text/code_spans.h"
#include "ui/element.h"
#include "ui/theme.h"

namespace zelk::app {

// The beginning of a file that shows.
struct TextPreview {
    std::string text;        // valid UTF-8
    bool truncated = false;  // the file goes on
};
// Nothing for what isn't text, can't be read or is no file. Reads at most 512 KiB.
std::optional<TextPreview> read_text_preview(const std::string& path);

// A line of code as it shows: short enough, without characters that pretend to be others, and coloured.
struct CodeLine {
    std::string text;
    std::vector<CodeSpan> spans;
};
// `path` tells the language. A comment or string that one line opens goes on in the next. In an `excerpt`,
// which may begin within a string, one that doesn't end is the end of another: code follows it.
std::vector<CodeLine> code_lines(const std::vector<std::string_view>& lines, std::string_view path,
                                 bool excerpt = false);

ui::Element code_line(const CodeLine& line, const ui::Theme& theme);

}  // namespace zelk::app
