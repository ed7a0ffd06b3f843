#pragma once
#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "engine/agent/moments.h"

namespace zelk::test {

// What the model does with one request.
struct ModelStep {
    std::string text;
    std::vector<ToolCall> calls;
    std::optional<providers::ModelReply::Stop> stop;  // none: as the calls want it
    std::optional<providers::ModelFailure> failure;   // after the text
    std::function<void(const providers::ModelRequest&)> before;
    bool no_finish{};  // the stream ends before the answer does
    std::string stop_text;
    std::string error_text;
    UsageRecord usage{.input = 100, .output = 10};
    std::optional<ProviderReplay> replay;
};
ModelStep call_tool(std::string name, std::string id, std::string arguments = "{}");
std::string text_of(const ModelMessage& message);  // of a request

std::shared_ptr<config::ActiveSettings> with_settings(config::Settings settings = {});  // no files

// The session asks the model "tiny" of a connection "local", may do everything, and reads no instructions.
void use_local_model(agent::AgentSession& session);

// A provider that answers from a list, and "end of script" after it.
class ScriptedProvider : public providers::Provider {
public:
    explicit ScriptedProvider(std::vector<ModelStep> steps) : steps_(std::move(steps)) {}

    const providers::ProviderIdentity& identity() const override { return identity_; }
    providers::ModelInfo model_info(std::string_view) const override { return info; }
    Result<std::vector<providers::ModelInfo>> load_models(const providers::ResolvedCredential&, const Cancel&,
                                                          Deadline) override {
        return std::vector{info};
    }
    Result<std::string> request_body(const providers::ModelRequest& request) const override {
        return body ? body(request) : std::string();
    }
    providers::ModelResult send_chat(const providers::ModelRequest& request,
                                     const providers::ResolvedCredential& credential,
                                     const std::function<void(const providers::StreamEvent&)>& sink,
                                     const Cancel& cancel) override;
    Result<std::optional<ProviderReplay>> check_provider_state(const ProviderReplay& state,
                                                               std::span<const ToolCall>, bool,
                                                               bool) const override {
        return state;
    }
    bool binds_reasoning(std::string_view) const override { return bound; }

    providers::ModelInfo info{.id = "tiny", .fast = true};
    std::vector<std::vector<ModelMessage>> requests;  // the messages of each
    std::vector<Effort> efforts;                      // that they asked for, or ""
    std::vector<std::string> tokens;                  // that they came with
    std::function<std::string(const providers::ModelRequest&)> body;
    bool bound{};  // its reasoning goes only with the conversation that it was thought in

private:
    std::vector<ModelStep> steps_;
    providers::ProviderIdentity identity_;
};

// A front end that answers from a list and writes down what it hears.
class ScriptedHost : public agent::TurnHost {
public:
    void report(const agent::SessionEvent& event) override;
    void hear(const agent::Moment& moment) override {
        std::lock_guard lock(mutex_);  // a team speaks up from threads of its own
        moments.push_back(moment.kind);
    }
    Result<policy::ApprovalAnswer> approve(const policy::ApprovalRequest& request, const Cancel&) override;
    bool person_can_help() const override { return person; }
    Result<Texts> ask(const std::vector<tools::UserQuestion>& questions, const Cancel&) override {
        return choose ? Result<Texts>({choose(questions.at(0))}) : fail("NobodyToAsk");
    }

    // Texts by kind, in their order: "notice: …", "waiting: …". Answers are in `answer`.
    std::vector<std::string> heard;
    std::string answer;
    std::vector<agent::ToolActivity> activities;
    int ends{};
    std::vector<agent::Moment::Kind> moments;

    std::function<void()> in_trouble;  // each time that the turn says what it waits for
    std::function<std::string(const tools::UserQuestion&)> choose;  // none: nobody is asked
    policy::ApprovalAnswer approval;
    bool person{};

private:
    std::mutex mutex_;
};

// The person says something while the turn runs.
void steer(agent::AgentSession& session, std::string text);

}  // namespace zelk::test
