#include "engine/server/replay.h"

#include <algorithm>

#include "base/trace/trace.h"
#include "engine/agent/conversation/history_replay.h"
#include "engine/agent/conversation/injected_frames.h"
#include "engine/conversation/image.h"
#include "engine/server/call_cards.h"
#include "engine/server/updates.h"
#include "engine/sessions/log/record.h"
#include "engine/sessions/open_session.h"
#include "engine/tools/mcp/tool_identities.h"
#include "engine/tools/toolbox/request.h"
#include "engine/tools/wording/titles.h"

namespace zelk::server {
namespace {

constexpr std::string_view kResumed = "Resuming from unexpected session interruption.";
constexpr std::string_view kShownResumed = "Resuming the interrupted request";

class Replay {
public:
    Replay(const agent::AgentSession& session, const TakeUpdate& take, bool* after_words)
        : session_(session), take_(take), after_words_(after_words) {
        constexpr auto kKey = sessions::SessionSettingKey::tool_identities;
        if (session.store) remembered_ = session.store->get(kKey).value_or(std::string());
        tools_ = tools::with_remembered(session.setup.tools, remembered_);
    }

    void user(const UserContent& content) {
        if (content.text == agent::kUnfinishedTurn) return agent(kShownResumed);
        if (content.by != UserContent::By::user) return;
        const std::string id = new_message_id();
        if (!content.text.empty()) send(user_chunk(id, content.text), id);
        for (const ImageAttachment& image : content.images) {
            auto loaded = conversation::load_image(image);
            if (!loaded) trace("acp", "image {} isn't shown: {}", image.id, loaded.error().name);
            send(loaded ? image_chunk(id, loaded->media_type, *loaded->bytes)
                        : user_chunk(id, "Image #" + std::to_string(image.id) + " unavailable"),
                 id);
        }
    }

    void agent(std::string_view text) {
        if (text.empty()) return;
        const bool follows = after_words_ && *after_words_;
        send(agent_chunk(new_message_id(), (follows ? "\n\n" : "") + std::string(text)), {});
        if (after_words_) *after_words_ = true;
    }

    void steering(const SteeringEntry& entry) {
        agent(entry.assistant_prefix);
        if (entry.text.empty()) return;
        if (entry.text == kResumed) return agent(kShownResumed);
        UserMessage message = agent::steering_message(entry);
        if (message.kind != UserMessage::Kind::steering || agent::is_untrusted_output(entry.text)) return;
        send(steering_chunk(new_message_id(), entry.text), {});
    }

    void step(const ToolStep& step) {
        agent(step.assistant.text);
        for (const ToolCall& call : step.assistant.tool_calls) {
            auto result = std::ranges::find(step.tool_results, call.id, &ToolResult::call_id);
            this->call(call, result == step.tool_results.end() ? nullptr : &*result);
        }
        for (const ToolResult& result : step.tool_results) {
            if (std::ranges::find(step.assistant.tool_calls, result.call_id, &ToolCall::id) !=
                step.assistant.tool_calls.end())
                continue;
            ToolCall lost;
            lost.id = result.call_id;
            lost.name = result.tool_name;
            call(lost, &result);
        }
    }

private:
    void send(std::string update, std::string_view message_id) {
        if (after_words_) *after_words_ = false;
        take_(std::move(update), message_id);
    }

    void call(const ToolCall& written, const ToolResult* result) {
        const auto inner = tools::call_in_toolbox(written);
        const ToolCall& call = inner ? *inner : written;
        const std::string title =
            tools::past_title(tools_.get(), call, session_.setup.workspace_root, result);
        const auto identity = tools::remembered_tool(remembered_, call.name).value_or(tools::ToolIdentity());
        send(tool_call({.id = call.id,
                        .name = call.name,
                        .title = title,
                        .arguments_json = call.arguments_json,
                        .internal = is_internal_tool(call.name),
                        .server = identity.server,
                        .servers_tool = identity.tool}),
             {});
        if (!result) return;
        const std::string text = shown_output(call.name, *result);
        if (result->file && !result->failed)
            send(file_change(call.id, *result->file, session_.setup.workspace_root, text), {});
        else
            send(tool_call_update(call.id, status_of(*result), text), {});
    }

    const agent::AgentSession& session_;
    std::string remembered_;  // of servers' tools, by the session
    tools::ToolSet tools_;    // also those of servers that may be gone
    const TakeUpdate& take_;
    bool* const after_words_;
};

}  // namespace

void replay_turn(const Turn& turn, bool broken_off, const agent::AgentSession& session,
                 const TakeUpdate& take, bool* after_words) {
    Replay replay(session, take, after_words);
    replay.user(turn.user);
    const auto& steering = turn.execution.steering;
    auto next = steering.begin();
    auto steer_until = [&](uint64_t steps) {
        for (; next != steering.end() && next->after_tool_step_count == steps; ++next) replay.steering(*next);
    };
    steer_until(0);
    for (size_t i = 0; i < turn.execution.tool_steps.size(); ++i) {
        replay.step(turn.execution.tool_steps[i]);
        steer_until(i + 1);
    }
    for (; next != steering.end(); ++next) replay.steering(*next);
    replay.agent(turn.assistant.text);
    if (broken_off)
        replay.agent("zelk stopped before this turn finished");
    else if (turn.interruption)
        replay.agent(!turn.interruption->failed       ? "Cancelled"
                     : turn.interruption->why.empty() ? "Failed"
                                                      : "Failed: " + turn.interruption->why);
}

}  // namespace zelk::server
