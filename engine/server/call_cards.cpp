/*
 * Turns what happens to a turn's tool calls into updates for the client. Each call has a card in a
 * map, keyed by the call's id: announcing creates it, printed output and progress are sent as
 * in-progress updates, and an ending marks it finished so that later activity is dropped. A
 * subagent's report is sent at once if its card has finished, else it is kept on the card. One
 * mutex guards the map and stays locked while an update is sent, so helpers that lock it must be
 * called before it is taken. The free functions above choose the text and status that an ending
 * shows.
 */
#include "engine/server/call_cards.h"

#include <fmt/format.h>

#include "base/sync/deadline.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/utf8.h"
#include "engine/server/plain_text.h"
#include "engine/sessions/load/turn_builder.h"
#include "engine/sessions/log/record.h"
#include "engine/sessions/open_session.h"
#include "engine/tools/mcp/tool_identities.h"
#include "engine/tools/wording/outcomes.h"

namespace zelk::server {
namespace {

using agent::ToolActivity;
using Stage = ToolActivity::Stage;

constexpr size_t kMostOutputBytes = 8192;  // of a running call
constexpr int kMostOutputUpdates = 20;     // a second

// Bytes that are no text show as "\xff".
std::string as_text(std::string_view bytes) {
    if (is_utf8(bytes)) return without_escapes(bytes);
    std::string text;
    for (size_t at = 0; at < bytes.size();) {
        const Utf8Step step = utf8_step(bytes, at);
        if (step.valid)
            text += bytes.substr(at, step.size);
        else
            text += fmt::format("\\x{:02x}", static_cast<unsigned char>(bytes[at]));
        at += step.size;
    }
    return without_escapes(text);
}

// Of a character's bytes at most three can be there while it is incomplete, so looking back three
// is enough. For a tail of e2 82, the 82 is skipped as a continuation byte, then e2 at back = 2
// asks for three bytes, and both are held back. With e2 82 ac, back reaches 3, the size is no
// larger, and nothing is cut.
std::string utf8_tail(std::string_view bytes) {
    // The start of a character whose rest is still to come waits for it.
    size_t end = bytes.size();
    for (size_t back = 1; back <= 3 && back <= bytes.size(); ++back) {
        const auto byte = static_cast<unsigned char>(bytes[bytes.size() - back]);
        if ((byte & 0xc0) == 0x80) continue;
        const size_t size = byte >= 0xf0 ? 4 : byte >= 0xe0 ? 3 : byte >= 0xc0 ? 2 : 1;
        if (size > back) end = bytes.size() - back;
        break;
    }
    return as_text(bytes.substr(0, end));
}

}  // namespace

bool is_internal_tool(std::string_view name) { return name == "read_tool_result" || name == "toolbox"; }

std::string shown_output(std::string_view tool, const ToolResult& result, std::string_view printed) {
    if (!result.display_output.empty()) return output_preview(result.display_output, result.failed);
    // The model is also told where to find what there was.
    if (printed.empty() && tools::was_cancelled(result)) return "Cancelled";
    // Other tools take the same way as a shell answer that doesn't parse: what was printed while
    // running wins, else a preview of the raw result.
    auto answer = tool == "shell" ? json::Document::parse(result.output) : fail("NotJson");
    if (!answer || !(*answer)["output_delta"].string()) {
        return printed.empty() ? output_preview(result.output, result.failed) : as_text(printed);
    }
    std::string shown((*answer)["notice"].text());
    if (!shown.empty()) shown += '\n';
    // What came while it ran replaces output_delta altogether, so neither the truncation line nor
    // the exit code is added here.
    if (!printed.empty()) return shown + as_text(printed);
    std::string_view output = (*answer)["output_delta"].text();
    const std::string preview = output_preview(output, false);
    shown += preview;
    // Output counts as truncated if the preview left some out or if the tool says so itself.
    if (preview.size() < output.size() || (*answer)["output_truncated"].boolean().value_or(false)) {
        if (!preview.empty() && !preview.ends_with('\n')) shown += '\n';
        shown += "... output truncated ...";
    }
    // A card that failed without a word would leave people guessing.
    for (const auto& [key, words] : {std::pair("exit_code", "exit code"), {"signal", "signal"}})
        if (const int64_t value = (*answer)[key].integer().value_or(0); shown.empty() && value)
            return fmt::format("{} {}", words, value);
    // Still empty when there was no notice, no output and no exit code or signal other than 0;
    // finish() then falls back to the activity's own text. A silent exit code 2 has already
    // returned "exit code 2".
    return shown;
}

CallStatus status_of(const ToolResult& result) {
    // This comes before the test of the failed flag, so a cancelled call shows as stopped even if
    // its result is also marked failed.
    if (tools::was_cancelled(result) || result.output == sessions::kStoppedWhileRunning)
        return CallStatus::stopped;
    if (tools::was_not_executed(result) || result.output == sessions::kStoppedWhileWaiting)
        return CallStatus::refused;
    return result.failed ? CallStatus::failed : CallStatus::completed;
}

std::string report_update(std::string_view call_id, std::string_view how, std::string_view words) {
    // A word that isn't listed here counts as failed. The last argument below, false, takes back
    // the mark that finish() sets while a subagent still works.
    const CallStatus status = how == "completed"                           ? CallStatus::completed
                              : how == "cancelled" || how == "interrupted" ? CallStatus::stopped
                                                                           : CallStatus::failed;
    const std::string text = without_escapes(words.empty() ? how : words);
    return tool_call_update(call_id, status, cut_end(text, kMostOutputBytes), {}, false);
}

void ClientCards::announce(const ToolCall& call, std::string_view title,
                           const policy::McpIdentity* identity) {
    std::lock_guard lock(mutex_);
    // The first caller for an id makes the card; a second one sends nothing. That lets take()
    // announce both at the start and at the end.
    if (!cards_.try_emplace(call.id).second) return;
    // Without a store an empty string is looked up instead. An identity given by the caller wins
    // over a remembered one.
    const auto stored = store_ ? store_->get(sessions::SessionSettingKey::tool_identities)
                               : Result<std::string>(std::string());
    const auto remembered =
        tools::remembered_tool(stored.value_or(std::string()), call.name).value_or(tools::ToolIdentity());
    send(tool_call({.id = call.id,
                    .name = call.name,
                    .title = title,
                    .arguments_json = call.arguments_json,
                    .internal = is_internal_tool(call.name),
                    .server = identity ? identity->server : remembered.server,
                    .servers_tool = identity ? identity->tool : remembered.tool}));
}

void ClientCards::take(const ToolActivity& activity) {
    // While an answer streams, a call has no arguments yet.
    if (activity.stage == Stage::announced) return;
    if (activity.stage == Stage::started || activity.stage == Stage::progress) {
        if (activity.stage == Stage::started) announce(activity.call, activity.title);
        // Empty text is passed on as no text, not as an empty string. The view points into the
        // local copy, which therefore has to live until the update is sent.
        std::optional<std::string_view> text;
        const std::string clean = without_escapes(activity.text);
        if (!clean.empty()) text = clean;
        // Locked only now: announce() takes the same mutex, which can't be locked twice by one
        // thread.
        std::lock_guard lock(mutex_);
        const auto card = cards_.find(activity.call.id);
        if (card != cards_.end() && card->second.finished) return;
        send(tool_call_update(activity.call.id, CallStatus::in_progress, text));
        return;
    }
    // A call that was only begun has no card.
    const bool whole = activity.result != nullptr;
    // A result that arrives for a call that never started still gets its card first. Without a
    // result no card is made, and finish() stays silent unless there is one already.
    if (whole) announce(activity.call, activity.title);
    finish(activity);
}

void ClientCards::end(const std::string& call_id, CallStatus status, std::string_view text) {
    std::lock_guard lock(mutex_);
    // This makes the entry if there is none, so announcing the same id later sends nothing.
    cards_[call_id].finished = true;
    send(tool_call_update(call_id, status, text));
}

void ClientCards::finish(const ToolActivity& activity) {
    std::lock_guard lock(mutex_);
    auto card = cards_.find(activity.call.id);
    // Tests and sets the mark in one step under the lock, so of two endings only the first is
    // sent.
    if (card == cards_.end() || std::exchange(card->second.finished, true)) return;
    const ToolResult* result = activity.result.get();
    std::string text =
        result ? shown_output(activity.call.name, *result, card->second.output) : activity.text;
    if (text.empty()) text = activity.text;
    text = without_escapes(text);
    if (activity.stage != Stage::completed) {
        // The stage has the last word: a result that looks completed is still shown as failed when
        // the activity ended in another stage.
        const CallStatus end = result ? status_of(*result) : CallStatus::failed;
        return send(
            tool_call_update(card->first, end == CallStatus::completed ? CallStatus::failed : end, text));
    }
    if (result && result->file) return send(file_change(card->first, *result->file, workspace_, text));
    send(tool_call_update(card->first, CallStatus::completed, text,
                          result ? std::string_view(result->command_result) : std::string_view(),
                          card->second.agent_works ? std::optional(true) : std::nullopt));
    // A report that came before the ending goes out after it; the other way round, the ending's
    // content would replace the subagent's last word.
    if (!card->second.report.empty()) send(card->second.report);
}

void ClientCards::hand_on(std::string_view call_id) {
    std::lock_guard lock(mutex_);
    if (const auto card = cards_.find(call_id); card != cards_.end()) card->second.agent_works = true;
}

void ClientCards::report(std::string_view call_id, std::string_view how, std::string_view words) {
    std::lock_guard lock(mutex_);
    const auto card = cards_.find(call_id);
    if (card == cards_.end()) return;
    // Cleared even while the call runs, so that finish() doesn't claim that the subagent is still
    // at work.
    card->second.agent_works = false;
    std::string update = report_update(call_id, how, words);
    if (card->second.finished)
        send(update);
    else
        card->second.report = std::move(update);
}

// The content of an update takes the place of what the card had: it is always the output's end.
void ClientCards::take(const agent::CommandOutput& output) {
    std::lock_guard lock(mutex_);
    auto found = cards_.find(output.call_id);
    if (found == cards_.end() || found->second.finished || output.bytes.empty()) return;
    Card& card = found->second;
    card.output += output.bytes;
    if (card.output.size() > kMostOutputBytes) {
        // Keeps the last 8192 bytes and then moves on to the start of a line, if there is one. At
        // 10000 bytes from is 1808; with the next newline at 1850 the text starts at 1851.
        size_t from = card.output.size() - kMostOutputBytes;
        if (size_t line = card.output.find('\n', from); line != std::string::npos) from = line + 1;
        card.output.erase(0, from);
    }
    const int64_t second = monotonic_ms() / 1000;
    // The count starts anew when the whole second changes. Output over the limit isn't lost: it is
    // already in the card, and the next update or the ending shows it.
    if (std::exchange(card.second, second) != second) card.updates = 0;
    if (++card.updates > kMostOutputUpdates) return;
    send(tool_call_update(found->first, CallStatus::in_progress, utf8_tail(card.output)));
}

}  // namespace zelk::server
