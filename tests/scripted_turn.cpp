/*
 * Plays the model and the host of an agent session, so that a test can script one side and read
 * what came out at the other. ScriptedProvider answers a request with the step of the same number:
 * it records the request, streams the step's events to the sink, and then returns a reply or a
 * failure. ScriptedHost gathers the reported events into its fields under a mutex. The helpers
 * build steps, set a session up with a local connection, and post mail to its inbox.
 */
#include "tests/scripted_turn.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace zelk::test {

// The step has a call and no stop reason of its own, so send_chat() ends it with tool_calls.
ModelStep call_tool(std::string name, std::string id, std::string arguments) {
    ModelStep step;
    step.calls.push_back(
        {.id = std::move(id), .name = std::move(name), .arguments_json = std::move(arguments)});
    return step;
}

std::string text_of(const ModelMessage& message) {
    if (const auto* user = std::get_if<UserMessage>(&message)) return user->content.text;
    if (const auto* answer = std::get_if<AssistantMessage>(&message)) return answer->text;
    if (const auto* result = std::get_if<ToolResult>(&message)) return result->output;
    return {};
}

std::shared_ptr<config::ActiveSettings> with_settings(config::Settings settings) {
    return std::make_shared<config::ActiveSettings>(config::LoadedSettings{.settings = std::move(settings)},
                                                    "/w");
}

void use_local_model(agent::AgentSession& session) {
    config::Connection local;
    local.id = "local";
    config::Settings settings;
    settings.connections.push_back(local);
    settings.project_instructions = false;
    session.settings = with_settings(std::move(settings));
    session.route.model.provider = *config::bind_provider({ProviderKind::connection, "local", {}}, {local});
    session.route.model.model = "tiny";
    session.inbox = std::make_shared<sessions::Inbox>();
    // Made from the session's settings, so it has to come after they are set.
    session.access = std::make_shared<policy::Access>(session.settings, PermissionMode::full_access);
}

providers::ModelResult ScriptedProvider::send_chat(
    const providers::ModelRequest& request, const providers::ResolvedCredential& credential,
    const std::function<void(const providers::StreamEvent&)>& sink, const Cancel& cancel) {
    using Kind = providers::StreamEvent::Kind;
    using Stop = providers::ModelReply::Stop;
    // Taken before the push, so the first request gets step 0. A request past the script's end
    // gets the text "end of script" and no calls.
    const size_t at = requests.size();
    requests.push_back(request.messages);
    efforts.push_back(request.effort.value_or(""));
    tokens.emplace_back(credential.token.reveal());
    ModelStep step = at < steps_.size() ? steps_[at] : ModelStep{.text = "end of script"};
    // Runs when the request is recorded and before the first event is sent.
    if (step.before) step.before(request);
    if (!step.text.empty()) sink({.kind = Kind::text_delta, .text = step.text});
    for (const ToolCall& call : step.calls) {
        sink({.kind = Kind::tool_call_started, .call_id = call.id, .tool_name = call.name});
        // Pieces of five: 12 characters come as 5, 5 and 2, and empty arguments send none.
        for (size_t told = 0; told < call.arguments_json.size(); told += 5)
            sink({.kind = Kind::tool_arguments_delta,
                  .text = std::string_view(call.arguments_json).substr(told, 5),
                  .call_id = call.id,
                  .tool_name = call.name});
        // A step that fails leaves its calls without this event, like a stream that breaks off.
        // The pointer leads into the local step, so a sink must not keep it.
        if (!step.failure) sink({.kind = Kind::tool_call_done, .call_id = call.id, .call = &call});
    }
    // Looked at after the events and before the failure, so a cancelled request is told as
    // cancelled even where the step would fail.
    if (cancel.requested()) return std::unexpected(providers::ModelFailure{.error = {"Cancelled", {}}});
    if (step.failure) return std::unexpected(*step.failure);
    providers::ModelReply reply;
    reply.message.text = std::move(step.text);
    reply.message.tool_calls = std::move(step.calls);
    reply.message.replay = std::move(step.replay);
    reply.usage = step.usage;
    reply.stop_reason_text = std::move(step.stop_text);
    reply.error_text = std::move(step.error_text);
    // The calls have been moved into the reply by now, so the default is chosen from there. With
    // no_finish the reason is left as the reply had it.
    if (!step.no_finish)
        reply.stop_reason =
            step.stop.value_or(reply.message.tool_calls.empty() ? Stop::stop : Stop::tool_calls);
    return reply;
}

void ScriptedHost::report(const agent::SessionEvent& event) {
    using Text = agent::SessionText::Kind;
    const auto* trouble = std::get_if<agent::TurnState>(&event);
    if (trouble && !trouble->message.empty()) {
        {
            std::lock_guard lock(mutex_);
            heard.push_back(trouble->message);
        }
        // Called without the lock, which is not recursive, so that it may lead to another report.
        if (in_trouble) in_trouble();
        return;
    }
    std::lock_guard lock(mutex_);
    if (const auto* text = std::get_if<agent::SessionText>(&event)) {
        if (text->kind == Text::answer) answer += text->text;
        if (text->kind == Text::answer_withdrawn) answer += "<withdrawn>";
        if (text->kind == Text::answer_continued) answer += "<continued>";
        if (text->kind == Text::notice || text->kind == Text::aside || text->kind == Text::attention ||
            text->kind == Text::error)
            heard.push_back(text->text);
    } else if (const auto* activity = std::get_if<agent::ToolActivity>(&event)) {
        activities.push_back(*activity);
    } else if (const auto* end = std::get_if<agent::TurnEnd>(&event)) {
        if (end->unrecorded) heard.push_back(end->unrecorded->text);
        ++ends;
    }
}

Result<policy::ApprovalAnswer> ScriptedHost::approve(const policy::ApprovalRequest&, const Cancel&) {
    return approval;
}

// ASSERT_TRUE marks the test as failed and returns from this function alone; the caller goes on.
void steer(agent::AgentSession& session, std::string text) {
    sessions::Mail mail;
    mail.content.text = std::move(text);
    ASSERT_TRUE(session.inbox->post(std::move(mail)));
}

}  // namespace zelk::test
