/*
 * Cuts a byte stream that comes in pieces of any size into lines, checks each as JSON and hands it
 * to the callback as output, running or ended. A caller feeds add() until the data stops, then
 * calls finish() for a last line without a newline. The first line that fails makes both return
 * false for good.
 */
#include "engine/tools/remote/platform/command_stream.h"

namespace zelk::tools::remote {
namespace {

constexpr size_t kLongestLine = 256 << 10, kLongestId = 256;

}  // namespace

bool CommandStream::add(std::string_view piece) {
    while (!broken_ && !piece.empty()) {
        const size_t end = piece.find('\n');
        const std::string_view part = piece.substr(0, end);
        // Checked before anything is appended, so partial_ never holds more than 256 KiB even when
        // no newline comes.
        if (partial_.size() + part.size() > kLongestLine) {
            broken_ = true;
            break;
        }
        if (end == piece.npos) {
            partial_ += part;
            break;
        }
        piece.remove_prefix(end + 1);
        if (partial_.empty()) {
            broken_ = !read(part);
        } else {
            partial_ += part;
            broken_ = !read(partial_);
            partial_.clear();
        }
    }
    return !broken_;
}

bool CommandStream::finish() {
    if (!broken_ && !partial_.empty()) broken_ = !read(partial_);
    partial_.clear();
    return !broken_;
}

bool CommandStream::read(std::string_view line) {
    if (!document_.read(line)) return false;
    const json::Value root = document_.root(), command = root["command"], exit = command["exitCode"];
    if (!command) {
        const std::string_view stream = root["stream"].text();
        if ((stream != "stdout" && stream != "stderr") || !root["data"].string()) return false;
        take_({.kind = CommandNews::Kind::output,
               .to_stderr = stream == "stderr",
               .data = root["data"].text(),
               .id = {}});
        return true;
    }
    const std::string_view id = command["id"].text();
    // The id later becomes a segment of the path that command_path() builds, where a dot segment
    // would change the target.
    if (id.empty() || id.size() > kLongestId || id == "." || id == "..") return false;
    if (!exit.is(json::Kind::null) && !exit.integer()) return false;
    take_({.kind = exit.integer() ? CommandNews::Kind::ended : CommandNews::Kind::running,
           .data = {},
           .id = id,
           .exit_code = exit.integer().value_or(0)});
    return true;
}

}  // namespace zelk::tools::remote
