/*
 * Recognises a command's answer in the older plain-text form and hands back views of what it
 * printed. The first line has to be an end that is_end accepts. Behind it come the output and
 * error sections in that order, either of which may be absent, or the words for no output. Any
 * text left over makes the whole answer count as something else.
 */
#include "engine/tui/activity/process_text.h"

#include <cstdint>

#include "base/text/number.h"
#include "base/text/take_start.h"

namespace zelk::tui {
namespace {

bool is_end(std::string_view line) {
    if (line == "process finished") return true;
    for (std::string_view name : {"exit_code=", "signal="})
        if (line.starts_with(name)) return read_number<int64_t>(line.substr(name.size())).has_value();
    return false;
}

// What stands between the tags, and reads on behind them. False: the closing one is missing.
bool take_stream(std::string_view& rest, std::string_view opening, std::string_view closing,
                 std::string_view& stream, bool& found) {
    if (!take_start(rest, opening)) return true;
    const size_t end = rest.find(closing);
    if (end == rest.npos) return false;
    stream = rest.substr(0, end);
    rest.remove_prefix(end + closing.size());
    return found = true;
}

}  // namespace

std::optional<ProcessText> read_process_text(std::string_view text) {
    const size_t line = text.find('\n');
    if (line == text.npos || !is_end(text.substr(0, line))) return std::nullopt;
    std::string_view rest = text.substr(line + 1);
    ProcessText read;
    if (rest == "(no output)\n") return read;
    bool found = false;
    // Without `found`, a bare end line with nothing behind it would pass.
    if (!take_stream(rest, "<stdout>\n", "\n</stdout>\n", read.output, found) ||
        !take_stream(rest, "<stderr>\n", "\n</stderr>\n", read.errors, found) || !found || !rest.empty())
        return std::nullopt;
    return read;
}

}  // namespace zelk::tui
