#include "engine/agent/calls/recent_calls.h"

#include <algorithm>
#include <mutex>

#include "base/sync/deadline.h"
#include "base/sync/ring.h"
#include "base/text/redaction/secrets.h"
#include "base/text/utf8.h"

namespace zelk::agent {
namespace {

constexpr size_t kRecentKept = 64, kTroubledKept = 32;
constexpr size_t kMostArguments = 1200, kMostResult = 2000, kMostNote = 1024, kMostName = 64;

struct Calls {
    Ring<RecentCall> recent{kRecentKept};
    Ring<TroubledCall> troubled{kTroubledKept};
    std::mutex mutex;  // of the sums
    ToolHistory sums;
};
Calls& recent_calls() {
    static Calls& calls = *new Calls;  // tools may outlive main()
    return calls;
}

std::string start_of(std::string_view text, size_t most) {
    return redact_secrets(text.substr(0, safe_cut(text, most)));
}

// What a file's text stands in: "<path>…</path>\n<content>…</content>".
std::string_view without_frame(std::string_view text) {
    constexpr std::string_view kOpen = "</path>\n<content>", kClose = "</content>";
    const size_t open = text.starts_with("<path>") ? text.find(kOpen) : text.npos;
    const size_t close = text.rfind(kClose);
    if (open == text.npos || close == text.npos || close < open + kOpen.size()) return text;
    return text.substr(open + kOpen.size(), close - open - kOpen.size());
}

}  // namespace

Excerpt excerpt_of(std::string_view text) {
    constexpr size_t kMost = 8192, kMostHead = 4096, kLongestSecret = 16384;
    if (text.size() <= kMost) return {redact_secrets(text), {}, text.size()};
    Excerpt excerpt{start_of(text, kMostHead), {}, text.size()};
    // Cut where no secret is under way: what goes before tells where one begins.
    const size_t room = kMost - kMostHead, start = text.size() - room,
                 from = start - std::min(start, kLongestSecret);
    const std::string end = redact_secrets(utf8_suffix(text, text.size() - from));
    excerpt.tail = utf8_suffix(end, room);
    return excerpt;
}

void note_tool_call(const std::string& session, const ToolCall& call, std::string_view result,
                    ToolActivity::Stage end, int64_t started_at_ms, std::string_view note) {
    const auto elapsed =
        static_cast<uint32_t>(std::clamp<int64_t>(monotonic_ms() - started_at_ms, 0, UINT32_MAX));
    const std::string name(utf8_prefix(call.name, kMostName));
    const bool silent = call.name == "web_fetch";  // whole pages, and addresses that are nobody's business
    const std::string_view said = without_frame(result);
    RecentCall recent{.tool = name,
                      .at_ms = wall_ms(),
                      .elapsed_ms = elapsed,
                      .argument_bytes = call.arguments_json.size(),
                      .result_bytes = result.size(),
                      .end = end,
                      .session = session};
    if (!silent) {
        recent.arguments = start_of(call.arguments_json, kMostArguments);
        recent.result = start_of(said, kMostResult);
    }
    if (end != ToolActivity::Stage::completed) {
        TroubledCall troubled{.tool = name,
                              .note = start_of(note, kMostNote),
                              .at_ms = recent.at_ms,
                              .elapsed_ms = elapsed,
                              .end = end,
                              .session = session};
        if (!silent) {
            troubled.arguments = excerpt_of(call.arguments_json);
            troubled.result = excerpt_of(said);
        }
        recent_calls().troubled.add(std::move(troubled));
    }
    recent_calls().recent.add(std::move(recent));
    std::lock_guard lock(recent_calls().mutex);
    ToolHistory& sums = recent_calls().sums;
    ++sums.calls;
    ++sums.by_end[static_cast<size_t>(end)];
    sums.elapsed_ms += elapsed;
}

ToolHistory tool_history() {
    ToolHistory history;
    {
        std::lock_guard lock(recent_calls().mutex);
        history = recent_calls().sums;
    }
    history.recent = recent_calls().recent.read().entries;
    history.troubled = recent_calls().troubled.read().entries;
    return history;
}

}  // namespace zelk::agent
