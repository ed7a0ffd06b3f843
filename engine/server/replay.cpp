/*
 * Plays stored turns back to a client as updates: what the user wrote, steering entries slotted
 * between the tool steps, each step's words and calls, the closing words and a note on how the
 * turn broke off. A subagent's call can leave an entry in works_, which a report in a later step
 * or turn takes out to end that call, so turns have to be fed oldest first. after_words_ tells
 * agent() whether its text directly follows other words of the agent.
 */
#include "engine/server/replay.h"

#include <algorithm>

#include "base/text/cut.h"
#include "base/trace/trace.h"
#include "engine/agent/conversation/history_replay.h"
#include "engine/agent/conversation/injected_frames.h"
#include "engine/agent/subagents/team.h"
#include "engine/agent/subagents/words.h"
#include "engine/conversation/image.h"
#include "engine/conversation/tool_facts.h"
#include "engine/server/call_cards.h"
#include "engine/server/plain_text.h"
#include "engine/server/updates.h"
#include "engine/sessions/log/record.h"
#include "engine/sessions/open_session.h"
#include "engine/tools/mcp/tool_identities.h"
#include "engine/tools/toolbox/request.h"
#include "engine/tools/wording/call_subject.h"
#include "engine/tools/wording/titles.h"

namespace zelk::server {
namespace {

// Compared with a steering entry's whole text, so it must stay equal to what stored sessions hold;
// the client sees the wording below instead.
constexpr std::string_view kResumed = "Resuming from unexpected session interruption.";
constexpr std::string_view kShownResumed = "Resuming the interrupted request";

}  // namespace

Replay::Replay(const agent::AgentSession& session, Take take, bool plain_client)
    : session_(session), take_(std::move(take)), plain_client_(plain_client) {
    // remembered_ has to be filled before tools_ is built from it. Without a store, or without
    // that setting, it stays empty.
    constexpr auto kKey = sessions::SessionSettingKey::tool_identities;
    if (session.store) remembered_ = session.store->get(kKey).value_or(std::string());
    tools_ = tools::with_remembered(session.setup.tools, remembered_);
}

void Replay::turn(const Turn& turn, bool broken_off) {
    user(turn.user);
    const auto& steered = turn.execution.steering;
    auto next = steered.begin();
    // Stops at the first entry with another count, so entries are taken in stored order. With
    // counts 0, 2, 2 and three steps, the first comes before any step and the other two after the
    // second step.
    auto steer_until = [&](uint64_t steps) {
        for (; next != steered.end() && next->after_tool_step_count == steps; ++next) steering(*next);
    };
    steer_until(0);
    for (size_t i = 0; i < turn.execution.tool_steps.size(); ++i) {
        step(turn.execution.tool_steps[i]);
        steer_until(i + 1);
    }
    // Entries that no step count matched, such as count 5 in a turn of two steps, still come out
    // before the closing words.
    for (; next != steered.end(); ++next) steering(*next);
    agent(turn.assistant.text);
    if (broken_off)
        agent("zelk stopped before this turn finished");
    else if (turn.interruption)
        agent(!turn.interruption->failed       ? "Cancelled"
              : turn.interruption->why.empty() ? "Failed"
                                               : "Failed: " + turn.interruption->why);
}

void Replay::user(const UserContent& content) {
    if (content.text == agent::kUnfinishedTurn) return agent(kShownResumed);
    if (content.by != UserContent::By::user) return hear(content.text);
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

void Replay::agent(std::string_view text) {
    if (text.empty()) return;
    send(agent_chunk(new_message_id(), (plain_client_ && after_words_ ? "\n\n" : "") + std::string(text)));
    // Set after send(), which clears it for whatever it sends. For a plain client, "a" then "b" go
    // out as "a" and "b" with a blank line before it, while a tool call in between leaves "b" as
    // it is.
    after_words_ = true;
}

// What a subagent reports is the end of the call that gave it its work.
void Replay::hear(std::string_view text) {
    const auto report = agent::subagent_words(text);
    if (report && !report->outcome.empty()) end_work(report->agent, report->outcome, report->text);
}

void Replay::end_work(const std::string& agent, std::string_view how, std::string_view words) {
    // extract() takes out the first entry with that key, and equal keys keep their insertion
    // order, so the oldest open call gets the report; without an entry nothing is sent. This goes
    // past send(), so after_words_ stays as it was.
    if (const auto work = works_.extract(agent)) take_(report_update(work.mapped(), how, words), {});
}

void Replay::steering(const SteeringEntry& entry) {
    agent(entry.assistant_prefix);
    if (entry.text.empty()) return;
    // Heard before the checks below, so that a report ends its call even where its text isn't
    // shown.
    hear(entry.text);
    if (entry.text == kResumed) return agent(kShownResumed);
    UserMessage message = agent::steering_message(entry);
    if (message.kind != UserMessage::Kind::steering || agent::is_untrusted_output(entry.text)) return;
    send(steering_chunk(new_message_id(), entry.text));
}

void Replay::step(const ToolStep& step) {
    agent(step.assistant.text);
    for (const ToolCall& call : step.assistant.tool_calls) {
        auto result = std::ranges::find(step.tool_results, call.id, &ToolResult::call_id);
        this->call(call, result == step.tool_results.end() ? nullptr : &*result);
    }
    // A result whose call isn't among the step's calls gets one made of its id and name, without
    // arguments, so that its output is still shown.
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

void Replay::call(const ToolCall& written, const ToolResult* result) {
    const auto inner = tools::call_in_toolbox(written);
    const ToolCall& call = inner ? *inner : written;
    const std::string title = tools::past_title(tools_.get(), call, session_.setup.workspace_root, result);
    const auto identity = tools::remembered_tool(remembered_, call.name).value_or(tools::ToolIdentity());
    send(tool_call({.id = call.id,
                    .name = call.name,
                    .title = title,
                    .arguments_json = call.arguments_json,
                    .internal = is_internal_tool(call.name),
                    .server = identity.server,
                    .servers_tool = identity.tool}));
    if (!result) return;
    const std::string text = without_escapes(shown_output(call.name, *result));
    if (result->file && !result->failed)
        send(file_change(call.id, *result->file, session_.setup.workspace_root, text));
    else
        send(tool_call_update(call.id, status_of(*result), text));
    // Of a subagent's last work the team knows more than was reported.
    if (const auto ended = session_.team ? session_.team->end_of(call.id) : std::nullopt)
        return send(report_update(call.id, ended->how, ended->words));
    // From here on works_ is kept in step with the subagents: a call that sent work opens an
    // entry, a stop or close ends entries.
    const auto* tool = conversation::facts_of(call.name);
    if (!tool || tool->kind != conversation::CallKind::subagent || result->failed) return;
    const auto subject = tools::subject_of(call);
    // Else it joined what was under way, or nobody hears what comes of it.
    if (text.contains(agent::sent_text(subject.text)) &&
        tools::CallArguments(call.arguments_json).text("report") != "never")
        works_.emplace(subject.text, call.id);
    if (subject.action != "stop" && subject.action != "close") return;
    // One call may name several: "a, b" is split at the comma, and trimming makes the second name
    // match its key in works_. A name is ended only if the result holds the stopped or closed text
    // for it.
    for (std::string_view each : split(subject.text, ',')) {
        // Who was done by then still reports what it did.
        const std::string name(trim(each));
        if (!text.contains(agent::stopped_text(name, false, 0)) &&
            !text.contains(agent::closed_text(name, false, 0)))
            end_work(name, "cancelled", {});
    }
}

void Replay::send(std::string update, std::string_view message_id) {
    after_words_ = false;
    take_(std::move(update), message_id);
}

}  // namespace zelk::server
