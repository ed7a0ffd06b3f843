#pragma once
#include <atomic>
#include <functional>
#include <mutex>
#include <optional>
#include <string>

#include "engine/agent/host.h"
#include "engine/server/call_cards.h"
#include "engine/server/event_records.h"
#include "engine/server/initialize.h"
#include "engine/server/server_questions.h"
#include "engine/server/session_params.h"

namespace zelk::server {

// What the agent says to the person outside of its tool calls. One thread at a time.
class AgentWords {
public:
    AgentWords(Client& client, std::string session_id, bool notices)
        : client_(client), session_id_(std::move(session_id)), notices_(notices) {}

    void begin_answer() {
        answer_id_.clear();
        new_paragraph_ |= !notices_;  // plain editors put all answers to a prompt together
    }
    void answer(std::string_view text);
    // A remark: as a notice where the client takes those, else as a paragraph of its own.
    void remark(std::string_view text, bool warning = false);

private:
    void send(std::string_view message_id, std::string_view text);

    Client& client_;
    const std::string session_id_;
    const bool notices_;
    std::string answer_id_, remark_id_;
    size_t line_feeds_ = 2;       // at the end of what was sent, up to a blank line
    bool new_paragraph_ = false;  // begins with the next piece of an answer
};

// An agent whose person sits at the client.
class ClientHost : public agent::TurnHost {
public:
    ClientHost(Client& client, const ClientAbilities& abilities, const agent::AgentSession& session);

    // Ahead of each prompt, while the agent rests. What became of it stands in the members below.
    void begin_prompt(bool compacts);

    // Something for the person, beside what the agent says.
    void remark(std::string_view text, bool warning);
    bool waits_for_model() const { return waits_for_model_; }
    // The client has another model for the next turn: where only a person could help the turn waits for that,
    // once, and doesn't fail.
    void expect_other_model(bool has_one) { has_other_model_ = has_one; }
    bool person_can_help() const override { return has_other_model_; }

    bool shows_notices() const { return abilities_.notices; }

    // Gets the next prompt once hooks have let it pass, as they left it. Set ahead of each prompt.
    std::function<void(const std::string& text)> on_passed;

    // What the client wants to know of all that happens; none: nothing.
    void record(const std::optional<WantedRecords>& wanted);

    void report(const agent::SessionEvent& event) override;
    void hear(const agent::Moment& moment) override;
    void child_waits(const std::string& name, const agent::TurnState& state) override;
    std::shared_ptr<agent::TurnHost> child_begins(const agent::AgentSession& child) override;
    Result<policy::ApprovalAnswer> approve(const policy::ApprovalRequest& request,
                                           const Cancel& cancel) override;
    Result<Texts> ask(const std::vector<tools::UserQuestion>& questions, const Cancel& cancel) override;
    Result<extensions::ServerAnswer> ask_for_server(const extensions::ServerQuestion& question,
                                                    const Cancel& withdrawn) override;
    Result<std::optional<ToolResult>> run_host_tool(const ToolCall& call, std::string_view persons_words,
                                                    const Cancel& cancel) override;

    // The client's requests that steered the turn, as JSON ids: those that it read, and the rest.
    Texts steered, unread;
    agent::TurnEnd end;                   // of the last turn, with what all used
    agent::ContextCompaction compaction;  // that was asked for: how it went
    UsageRecord compaction_usage;

private:
    Result<rpc::Frame> ask_person(const Client::Params& params, const Cancel& cancel);
    void take(const agent::SessionText& text);
    void take(const agent::TurnState& state);
    void take_steering(const UserContent& content, const std::string& ref);

    Client& client_;
    const ClientAbilities& abilities_;
    const std::string session_id_, workspace_;
    const std::shared_ptr<const config::ActiveSettings> settings_;
    const std::shared_ptr<policy::Access> access_;
    const std::shared_ptr<sessions::Inbox> inbox_;
    const std::shared_ptr<const sessions::OpenSession> store_;
    const std::shared_ptr<agent::Team> team_;
    ServerQuestions servers_;
    bool compacts_ = false;
    std::atomic<bool> waits_for_model_{}, has_other_model_{};
    UsageRecord usage_;
    std::mutex mutex_;                         // of the next six
    Texts waiting_children_;                   // subagents whose model doesn't answer
    std::optional<agent::TurnState> trouble_;  // of this turn, with its own model
    std::optional<AgentWords> words_;
    std::optional<WantedRecords> wanted_;
    std::shared_ptr<EventRecords> records_;  // null: nobody wants them
    std::optional<ClientCards> cards_;
};

}  // namespace zelk::server
