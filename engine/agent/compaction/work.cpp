#include "engine/agent/compaction/work.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>

#include "base/json/json.h"
#include "base/text/cut.h"

namespace zelk::agent {
namespace {

constexpr size_t kDigest = 240;
constexpr int kDeepest = 4;

void add_strings(std::string& digest, json::Value value, int depth) {
    if (digest.size() >= kDigest || depth > kDeepest) return;
    if (auto text = value.string()) digest.append(digest.empty() ? "" : " ").append(text->substr(0, kDigest));
    if (value.is(json::Kind::array))
        for (json::Value item : value.items()) add_strings(digest, item, depth + 1);
    if (value.is(json::Kind::object))
        for (const auto& [name, member] : value.members()) add_strings(digest, member, depth + 1);
}

std::optional<int64_t> exit_code(std::string_view result) {
    constexpr std::string_view kKey = R"("exit_code":)";
    const size_t at = result.starts_with('{') ? result.find(kKey) : result.npos;
    if (at == result.npos) return {};
    int64_t code = 0;
    const char* from = result.data() + at + kKey.size();
    return std::from_chars(from, result.data() + result.size(), code).ec == std::errc() ? std::optional(code)
                                                                                        : std::nullopt;
}

}  // namespace

std::vector<WorkTurn> taken_work(std::span<const conversation::Turn* const> turns, bool open,
                                 const CompactionCut& cut, const CompactionState& before) {
    std::vector<WorkTurn> work;
    uint64_t next_turn = before.turn_count, next_call = before.tool_count;
    for (size_t i = 0; i < turns.size() && (i < cut.turn || (i == cut.turn && cut.steps > 0)); ++i) {
        const conversation::Turn& turn = *turns[i];
        const TurnRecord& record = turn.execution;
        const bool part = i == cut.turn || (open && i + 1 == turns.size());
        WorkTurn& taken = work.emplace_back();
        if (!part) taken.number = ++next_turn;
        taken.prompt = turn.user.text;
        if (i == 0 && before.open && before.open->text == turn.user.text) taken.before = before.open;

        auto steering = record.steering.begin();
        auto add_steering = [&](size_t step) {
            for (; steering != record.steering.end() && steering->after_tool_step_count <= step; ++steering)
                taken.pieces.push_back({WorkPiece::Kind::user, steering->text});
        };
        const size_t steps = i == cut.turn ? cut.steps : record.tool_steps.size();
        for (size_t s = 0; s < steps; ++s) {
            add_steering(s);
            const ToolStep& step = record.tool_steps[s];
            if (!trim(step.assistant.text).empty())
                taken.pieces.push_back({WorkPiece::Kind::answer, step.assistant.text});
            for (const ToolCall& call : step.assistant.tool_calls) {
                auto result = std::ranges::find(step.tool_results, call.id, &ToolResult::call_id);
                taken.pieces.push_back({WorkPiece::Kind::call, {}, taken.calls.size()});
                taken.calls.push_back(
                    {++next_call, &call, result == step.tool_results.end() ? nullptr : &*result});
            }
        }
        if (i == cut.turn) continue;
        add_steering(SIZE_MAX);
        taken.final_reply = turn.assistant.text;
    }
    return work;
}

std::string arguments_digest(std::string_view json) {
    std::string digest;
    if (auto parsed = json::Document::parse(std::string(json)))
        add_strings(digest, parsed->root(), 0);
    else
        digest = json.substr(0, 2 * kDigest);
    return cut_end(collapse_white_space(digest), kDigest, "");
}

std::string call_line(const WorkCall& call) {
    std::string line = call.call->name;
    if (std::string digest = arguments_digest(call.call->arguments_json); !digest.empty())
        line += " " + cut_end(digest, 123, "…");
    if (!call.result) return line + " (no result)";
    const std::string& output = call.result->output;
    line += call.result->failed ? " (failed, " : " (";
    if (auto code = exit_code(output)) line += fmt::format("exit {}, ", *code);
    const auto lines = std::ranges::count(output, '\n') + (!output.empty() && !output.ends_with('\n'));
    return line + (lines > 1 ? fmt::format("{} lines)", lines) : fmt::format("{} bytes)", output.size()));
}

std::string call_record(const WorkCall& call) {
    const std::string digest = arguments_digest(call.call->arguments_json);
    std::string text =
        fmt::format("T{} {}{}{}\nCall ID: {}\n\nArguments:\n{}\nResult:\n", call.number, call.call->name,
                    digest.empty() ? "" : ": ", digest, call.call->id, call.call->arguments_json);
    if (!call.result) return text + "(not recorded)\n";
    text += call.result->output + "\n";
    if (!call.result->output_handle.empty())
        text += "The whole result is saved as " + call.result->output_handle +
                "; open it with read_tool_result.\n";
    return text;
}

std::string turn_record(const WorkTurn& turn) {
    std::string text =
        fmt::format("M{} turn: {}\nUser {}:\n{}\n\n", turn.number,
                    cut_end(collapse_white_space(turn.prompt), kDigest, ""), turn.number, turn.prompt);
    if (turn.before)
        text +=
            "[This saved turn is partial: its earlier part was compacted while it ran. Each of its "
            "tool calls is saved as its own T record.]\n\n";
    for (const WorkPiece& piece : turn.pieces) {
        switch (piece.kind) {
            case WorkPiece::Kind::user:
                text.append("User, added while the assistant worked:\n").append(piece.text).append("\n\n");
                break;
            case WorkPiece::Kind::answer:
                text.append("Assistant:\n").append(piece.text).append("\n\n");
                break;
            case WorkPiece::Kind::call: {
                const WorkCall& call = turn.calls[piece.call];
                const std::string digest = arguments_digest(call.call->arguments_json);
                text += fmt::format("[T{} {}{}{}]\n\n", call.number, call.call->name,
                                    digest.empty() ? "" : ": ", digest);
                break;
            }
        }
    }
    if (!turn.final_reply.empty())
        text.append("Assistant, final reply:\n").append(turn.final_reply).append("\n\n");
    return text;
}

}  // namespace zelk::agent
