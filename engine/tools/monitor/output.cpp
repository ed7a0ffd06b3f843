#include "engine/tools/monitor/output.h"

#include <fmt/format.h>

#include "base/text/counted.h"
#include "base/text/cut.h"

namespace zelk::tools::monitor {
namespace {

constexpr size_t kLongestLine = 64 << 10;
constexpr size_t kMostLines = 20, kMostBytes = 2048;

std::string_view without_ending(std::string_view line) {
    while (line.ends_with('\r')) line.remove_suffix(1);
    return line;
}

}  // namespace

bool LineMatcher::matches(std::string_view line) const { return pattern_->found_in(line); }

std::optional<std::string> LineMatcher::find(std::string_view bytes, bool last) {
    if (!pattern_) return std::nullopt;
    auto keep = [&](std::string_view part) { begun_ += part.substr(0, kLongestLine - begun_.size()); };
    for (size_t end; (end = bytes.find('\n')) != std::string_view::npos; bytes.remove_prefix(end + 1)) {
        std::string_view line = bytes.substr(0, end);
        std::string whole;
        if (!begun_.empty()) {
            keep(line);
            whole = std::exchange(begun_, {});
            line = whole;
        }
        line = without_ending(line.substr(0, kLongestLine));
        if (matches(line)) return std::string(line);
    }
    keep(bytes);
    if (!last || begun_.empty()) return std::nullopt;
    const std::string rest = std::exchange(begun_, {});
    const std::string_view line = without_ending(rest);
    return matches(line) ? std::optional<std::string>(line) : std::nullopt;
}

std::string summary(std::string_view output) {
    output = output.substr(0, output.find_last_not_of("\r\n") + 1);
    if (output.empty()) return {};
    std::string text;
    size_t taken = 0, left = 0;
    for (std::string_view line : split(output, '\n')) {
        const size_t with_end = text.size() + (taken > 0 ? 1 : 0);
        if (left > 0 || taken == kMostLines || with_end >= kMostBytes) {
            ++left;
            continue;
        }
        if (taken++ > 0) text += '\n';
        text += cut_end(without_ending(line), kMostBytes - with_end);
    }
    if (left > 0) text += fmt::format("{}+{}", text.empty() ? "" : "\n", counted(left, "more line"));
    return text;
}

}  // namespace zelk::tools::monitor
