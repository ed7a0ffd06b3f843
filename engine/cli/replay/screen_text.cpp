#include "engine/cli/replay/screen_text.h"

#include <algorithm>

#include "base/text/cut.h"
#include "base/text/display.h"

namespace zelk::cli {
namespace {

std::string_view content_of(std::string_view line) {
    if (line.size() >= 2 && line.front() == '|' && line.back() == '|') line = line.substr(1, line.size() - 2);
    while (line.ends_with(' ')) line.remove_suffix(1);
    return line;
}

bool is_divider(std::string_view line) {
    line = content_of(line);
    return line.contains("──") || line.contains("━━") || line.contains("══");
}

bool is_input(std::string_view line) {
    line = content_of(line);
    return line.starts_with("❯") || line.starts_with('>') ||
           (line.starts_with('[') && (line.contains("] ❯") || line.contains("] >")));
}

}  // namespace

std::string screen_text(const terminal::VtScreen& screen) {
    std::string text;
    for (int row = 0; row < screen.rows(); ++row) {
        const std::string line = screen.row_text(row);
        const int blanks = std::max(screen.columns() - display_width(line), 0);
        text.append("|").append(line).append(static_cast<size_t>(blanks), ' ').append("|\n");
    }
    return text;
}

std::vector<FooterCandidate> find_footers(std::string_view text) {
    std::vector<std::string_view> lines = split(text, '\n');
    std::erase(lines, std::string_view());
    std::vector<FooterCandidate> found;
    for (size_t i = 1; i + 1 < lines.size(); ++i)
        if (is_input(lines[i]) && is_divider(lines[i - 1]) && is_divider(lines[i + 1]))
            found.push_back({i, i + 1, i + 2});
    return found;
}

}  // namespace zelk::cli
