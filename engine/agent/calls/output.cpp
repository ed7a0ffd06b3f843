/*
 * Brings a tool's output under a byte limit, in place in its ToolResult. Text that holds a NUL or
 * isn't valid UTF-8 is replaced first, then what is too long is cut, and last a line about saved
 * images is put in front. The order matters: cuts at character boundaries need valid text, and the
 * image line takes its room from what the cut has left. The output is saved before it is
 * shortened, and whether that gave a handle decides the form of the cut.
 */
#include "engine/agent/calls/output.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text/utf8.h"
#include "base/trace/trace.h"
#include "engine/sessions/store/saved_outputs.h"

namespace zelk::agent {
namespace {

constexpr uint64_t kShellAndMcpLimit = 16384;  // they are often long, and what matters stands at the ends
// 8 MiB, a ceiling for the body even where the limit is higher.
constexpr size_t kMaxElementBody = 8 << 20;
constexpr size_t kPreview = 4096;

size_t digits(size_t number) { return fmt::formatted_size("{}", number); }

struct Ends {
    std::string_view head, tail;
    size_t omitted;
};
// An odd byte goes to the head. The tail is looked for only behind the head, so the two can't
// overlap, and `omitted` comes from the real sizes, so bytes given up at a character boundary are
// counted too.
Ends both_ends(std::string_view text, size_t room) {
    const std::string_view head = utf8_prefix(text, room - room / 2);
    const std::string_view tail = utf8_suffix(text.substr(head.size()), room / 2);
    return {head, tail, text.size() - head.size() - tail.size()};
}

std::string cut_in_middle(std::string_view text, size_t limit) {
    if (text.size() <= limit) return std::string(text);
    // 30 is the length of the marker's fixed text with both line breaks, and must change with its
    // wording. The omitted count has no more digits than the whole. For 10000 bytes and a limit of
    // 4096, 40 are set aside, head and tail get 2028 each, 5944 are omitted, and the result has
    // 4095 bytes.
    const size_t marker = 30 + 2 * digits(text.size());
    if (limit <= marker) return std::string(utf8_prefix(text, limit));
    const Ends ends = both_ends(text, limit - marker);
    return fmt::format("{}\n... [omitted {} of {} bytes] ...\n{}", ends.head, ends.omitted, text.size(),
                       ends.tail);
}

std::string cut_at_end(std::string_view tool, std::string_view text, size_t limit) {
    const std::string note =
        fmt::format("\n... [tool result truncated for {}: original {} bytes; cap is {} bytes]\n", tool,
                    text.size(), limit);
    // The min keeps the subtraction from wrapping round when the note is longer than the limit; no
    // text is kept then.
    return std::string(utf8_prefix(text, limit - std::min(limit, note.size()))) + note;
}

// For outputs that are saved nowhere.
std::string cut_for_good(std::string_view tool, std::string_view text, size_t limit) {
    // 82 is the fixed text of the notice below. For 20000 bytes of shell output and a limit of
    // 16384, the notice takes 82 + 5 + 5 + 10 = 102, which leaves 8141 bytes for each end.
    const size_t notice = 82 + tool.size() + digits(limit) + 2 * digits(text.size());
    if (limit <= notice) return cut_at_end(tool, text, limit);
    const Ends ends = both_ends(text, limit - notice);
    return fmt::format(
        "{}\n... [tool result truncated for {}: omitted {} bytes; original {} bytes; cap is {} bytes]\n{}",
        ends.head, tool, ends.omitted, text.size(), limit, ends.tail);
}

// The handle, or nothing when the output can't be kept: the model gets what there is, and the turn notices a
// store that fails by itself.
std::string save(const ToolResult& result, sessions::OpenSession* store) {
    if (!store || result.output.size() > sessions::kMaxSavedOutput) return {};
    auto handle = store->save_output(result.call_id, result.output);
    if (handle) return std::move(*handle);
    trace("tool", "output of {} not saved: {}", result.call_id, handle.error().name);
    return {};
}

void cut(ToolResult& result, uint64_t limit, sessions::OpenSession* store) {
    const bool mcp = result.tool_name.starts_with("mcp_");
    const uint64_t small = std::min(limit, kShellAndMcpLimit);
    // With a limit of 50000, shell gets 16384 and read_file 50000. An MCP result gets 16384 with a
    // store, but the full 50000 without one, where what is cut couldn't be read later.
    const uint64_t saved_limit = mcp || result.tool_name == "shell" ? small : limit;
    if (result.output.size() <= (mcp && !store ? limit : saved_limit)) return;

    trace("tool", "model-facing tool result truncated label={} original_bytes={} cap_bytes={}",
          result.tool_name, result.output.size(), saved_limit);
    // Taken before the output is replaced: the element and stored_bytes both need the size of the
    // whole.
    const size_t size = result.output.size();
    result.output_handle = save(result, store);
    result.completeness = ToolResult::Completeness::partial;
    result.display_output.clear();  // it would show more than the model knows
    if (result.tool_name == "read_tool_result") {
        result.output = cut_at_end(result.tool_name, result.output, limit);
    } else if (result.output_handle.empty()) {
        result.output = cut_for_good(result.tool_name, result.output, mcp && !store ? limit : saved_limit);
    } else {
        // The element is built around an empty body to measure its frame, which depends on handle
        // and size. A frame that fills the limit leaves no room, and the body is then empty.
        const size_t frame = sessions::preview_element(result.output_handle, size, "").size();
        const size_t room = std::min(saved_limit - std::min<uint64_t>(saved_limit, frame), kMaxElementBody);
        const std::string body = cut_in_middle(result.output, room);
        // Cut anew from the whole output, not from the body, so that it has one marker with true
        // counts. This has to come before the output is overwritten.
        result.preview = body.size() <= kPreview ? body : cut_in_middle(result.output, kPreview);
        result.output = sessions::preview_element(result.output_handle, size, body);
    }
    result.stored_bytes = result.output_handle.empty() ? result.output.size() : size;
}

Result<std::string> save_image_list(const ToolResult& result, sessions::OpenSession& store) {
    const std::string list = TRY(sessions::image_list_json(result.images));
    if (list.size() > sessions::kMaxSavedOutput) return fail("ResultTooLarge");
    const std::string handle = TRY(store.save_output(result.call_id, list));
    return sessions::image_list_handle(handle);
}

// Models forget images; this tells them how to see these again.
void save_images(ToolResult& result, uint64_t limit, sessions::OpenSession* store) {
    if (result.images.empty() || !result.image_handle.empty() || !store) return;
    auto handle = save_image_list(result, *store);
    if (!handle) {
        trace("tool", "images of {} not saved: {}", result.call_id, handle.error().name);
        return;
    }
    result.image_handle = std::move(*handle);
    std::string note = fmt::format(
        "Saved images: {}. Use read_tool_result with this handle to load them again.\n", result.image_handle);
    // `kept` points into result.output, so it is appended to the note before the output is
    // assigned. With a limit of 1000, an output of 990 and a note of 100 bytes, 900 are kept and
    // the result becomes partial.
    const std::string_view kept = utf8_prefix(result.output, limit - std::min<uint64_t>(limit, note.size()));
    if (kept.size() < result.output.size()) result.completeness = ToolResult::Completeness::partial;
    result.output = std::move(note.append(kept));
}

}  // namespace

void fit_output(ToolResult& result, uint64_t limit, sessions::OpenSession* store) {
    if (result.output_bytes == 0) result.output_bytes = result.output.size();
    // NUL is valid UTF-8, so it needs its own check. As this comes before the cut, the raw bytes
    // aren't saved either.
    if (result.output.find('\0') != result.output.npos || !is_utf8(result.output))
        result.output =
            fmt::format("binary or non-utf8 tool output omitted ({} bytes)", result.output.size());
    cut(result, limit, store);
    save_images(result, limit, store);
}

}  // namespace zelk::agent
