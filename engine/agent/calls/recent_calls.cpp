/*
 * Keeps a short memory of ended tool calls and running sums over all of them. note_tool_call turns
 * an ended call into a record with cut and redacted texts, adds it to one ring, or to two when it
 * didn't succeed, and then counts it. tool_history puts a copy of the sums and both rings
 * together. The mutex covers the sums alone, so a snapshot may hold a call that isn't counted yet.
 */
#include "engine/agent/calls/recent_calls.h"

#include <algorithm>
#include <mutex>

#include "base/files/path.h"
#include "base/json/json.h"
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

// `most` bounds the text before redaction, so the result may differ in length from the cut.
std::string start_of(std::string_view text, size_t most) {
    return redact_secrets(text.substr(0, safe_cut(text, most)));
}

// What a file's text stands in: "<path>…</path>\n<content>…</content>".
std::string_view without_frame(std::string_view text) {
    constexpr std::string_view kOpen = "</path>\n<content>", kClose = "</content>";
    const size_t open = text.starts_with("<path>") ? text.find(kOpen) : text.npos;
    // The last closing tag is taken, so a file that contains "</content>" itself stays whole. Text
    // without the full frame comes back as it was.
    const size_t close = text.rfind(kClose);
    if (open == text.npos || close == text.npos || close < open + kOpen.size()) return text;
    return text.substr(open + kOpen.size(), close - open - kOpen.size());
}

CallOutcome outcome_of(const EndedCall& ended) {
    using Stage = ToolActivity::Stage;
    switch (ended.end) {
        case Stage::completed: return CallOutcome::succeeded;
        case Stage::denied:
        case Stage::deferred: return CallOutcome::rejected;
        case Stage::cancelled: return CallOutcome::runtime_failed;
        // Other ends count by whether a process ran: a shell command that exits with 1 is
        // command_failed, a read_file that fails is tool_failed.
        default: return ended.result.process ? CallOutcome::command_failed : CallOutcome::tool_failed;
    }
}

// A relative "cwd" is taken from the workspace: "app" in /home/me gives /home/me/app. Arguments
// that don't parse count as having no "cwd".
std::string folder_of(const EndedCall& ended) {
    const auto arguments = json::Document::parse(ended.call.arguments_json);
    const std::string_view wished = arguments ? (*arguments)["cwd"].text() : std::string_view();
    return redact_secrets(wished.starts_with('/') ? std::string(wished) : join_path(ended.workspace, wished));
}

}  // namespace

Excerpt excerpt_of(std::string_view text) {
    constexpr size_t kMost = 8192, kMostHead = 4096, kLongestSecret = 16384;
    if (text.size() <= kMost) return {redact_secrets(text), {}, text.size()};
    Excerpt excerpt{start_of(text, kMostHead), {}, text.size()};
    // Cut where no secret is under way: what goes before tells where one begins.
    const size_t room = kMost - kMostHead, start = text.size() - room,
                 from = start - std::min(start, kLongestSecret);
    // Redacts up to 16384 bytes more than are shown, and only then takes the last 4096. For a text
    // of 30000 bytes the tail would start at 25904, so redaction starts at 9520; a secret that
    // began before the tail is still seen with its beginning.
    const std::string end = redact_secrets(utf8_suffix(text, text.size() - from));
    excerpt.tail = utf8_suffix(end, room);
    return excerpt;
}

void note_tool_call(const EndedCall& ended) {
    const ToolCall& call = ended.call;
    // Clamped before the cast, so a negative difference becomes 0 and a huge one doesn't wrap.
    const auto elapsed =
        static_cast<uint32_t>(std::clamp<int64_t>(monotonic_ms() - ended.started_at_ms, 0, UINT32_MAX));
    const NotedCall noted{.session = ended.session,
                          .id = std::string(utf8_prefix(call.id, kMostName)),
                          .tool = std::string(utf8_prefix(call.name, kMostName)),
                          .at_ms = wall_ms(),
                          .elapsed_ms = elapsed,
                          .outcome = outcome_of(ended)};
    const bool silent = call.name == "web_fetch";  // whole pages, and addresses that are nobody's business
    const std::string_view said = without_frame(ended.result.output);
    // The byte counts are those of the uncut texts, the frame included, and are kept for web_fetch
    // too.
    RecentCall recent{noted, {}, {}, call.arguments_json.size(), ended.result.output.size()};
    if (!silent) {
        recent.arguments = start_of(call.arguments_json, kMostArguments);
        recent.result = start_of(said, kMostResult);
    }
    if (noted.outcome != CallOutcome::succeeded) {
        TroubledCall troubled{noted, start_of(ended.note, kMostNote), {}, {}, {}};
        if (ended.result.process) troubled.folder = folder_of(ended);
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
    // Indexed by the enumerator's value: another CallOutcome needs a longer array in ToolHistory.
    ++sums.outcomes[static_cast<size_t>(noted.outcome)];
    sums.elapsed_ms += elapsed;
}

ToolHistory tool_history() {
    ToolHistory history;
    {
        // The sums are read before the rings, while note_tool_call writes the rings first. So a
        // call that is counted here has already been added to its rings.
        std::lock_guard lock(recent_calls().mutex);
        history = recent_calls().sums;
    }
    history.recent = recent_calls().recent.read().entries;
    history.troubled = recent_calls().troubled.read().entries;
    return history;
}

}  // namespace zelk::agent
