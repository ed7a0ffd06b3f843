#pragma once
#include <atomic>
#include <memory>
#include <mutex>
#include <string>

#include "engine/agent/questions.h"
#include "engine/agent/worker.h"

namespace zelk::agent {

class Team;

// A subagent at work: a worker whose host turns to the agent that started it. What it asks leave for waits
// until the parent has answered, or the person in the subagent's own view; the first answer counts.
class ChildAgent final : public TurnHost {
public:
    // `view`: who shows it, or null.
    ChildAgent(Team& team, AgentSession session, std::shared_ptr<TurnHost> view);

    const std::string& id() const { return id_; }
    const std::string& name() const { return name_; }

    Worker& worker() { return worker_; }
    const std::shared_ptr<sessions::Inbox>& inbox() const { return inbox_; }
    Questions& questions() { return questions_; }
    // What its last turn came to; the text is what it found out.
    struct Ended {
        TurnEnd::Outcome outcome{};
        bool delivered{};  // as in TurnEnd
        std::string text, failure;
    };
    Ended ended() const;
    struct Activity {
        std::string tool;
        int64_t since_ms{};
    };
    Activity activity() const;
    std::string typed() const;  // by the person, for the turn that runs
    // Requested once that question has its answer, or needs none any more.
    Cancel until_answered(uint64_t question);
    // It asked its parent, who was told of it and hasn't answered.
    bool waits_for_parent() const;
    // It asked, and its parent ended its turn without an answer: whoever shows it may help.
    void parent_is_done();
    bool waits_for_person() const;
    bool asks_person() const { return asking_ > 0; }  // for a server
    // Answers what waits for leave: nobody will.
    void refuse_all(const std::string& why);

    void report(const SessionEvent& event) override;
    Result<policy::ApprovalAnswer> approve(const policy::ApprovalRequest& request,
                                           const Cancel& cancel) override;
    Result<tools::ToolOutput> call_parent(const tools::SubagentRequest& request,
                                          const RunningTurn& turn) override;
    Result<std::optional<ToolResult>> run_host_tool(const ToolCall& call, std::string_view persons_words,
                                                    const Cancel& cancel) override;
    // Only a person can answer that, and they look at the agent that started it.
    Result<extensions::ServerAnswer> ask_for_server(const extensions::ServerQuestion& question,
                                                    const Cancel& withdrawn) override;
    std::shared_ptr<TurnHost> child_begins(const AgentSession& session) override {
        return view_ ? view_->child_begins(session) : nullptr;
    }
    void child_waits(const std::string& name, const TurnState& state) override;
    void hear(const Moment& moment) override {
        if (view_) view_->hear(moment);
    }
    bool person_can_help() const override { return view_ && view_->person_can_help(); }
    bool signing_in() const override { return view_ && view_->signing_in(); }

private:
    void note(const SessionEvent& event);
    void note_typed(const UserContent& content);
    void ask_parent();
    std::string at_parent(const std::string& call_id) const;

    Team& team_;
    const std::string id_, name_;
    const std::shared_ptr<TurnHost> view_;
    const std::shared_ptr<sessions::Inbox> inbox_;
    mutable std::mutex mutex_;  // of the next
    Ended ended_;
    Activity activity_;
    std::string activity_call_, quiet_command_;
    std::atomic<bool> stuck_ = false;  // its request waits for somebody
    std::atomic<int> asking_ = 0;      // questions of servers, for the person
    Texts typed_;
    uint64_t prompt_input_ = 0;  // what its turn began with, among the session's inputs
    std::vector<std::pair<uint64_t, Cancel>> watched_;
    uint64_t last_asked_ = 0;  // the number of the last question that the parent was told of
    uint64_t last_told_ = 0;   // and of the last one that is in its mail
    uint64_t last_left_ = 0;   // and of the last one that it left to the person
    Questions questions_;
    Worker worker_;  // it reports to all of the above
};

}  // namespace zelk::agent
