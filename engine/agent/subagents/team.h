#pragma once
#include <atomic>
#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "base/sync/thread.h"
#include "engine/agent/host.h"
#include "engine/agent/questions.h"
#include "engine/agent/subagents/child_session.h"
#include "engine/agent/subagents/words.h"
#include "engine/sessions/open_session.h"
#include "engine/sessions/records/child_json.h"

namespace zelk::agent {

class ChildAgent;

// The subagents of one session: who they are, what they do, and their mail. They work on while their parent
// rests, and what they find out comes to its inbox. One that rests is a few lines here and a session on disk;
// the next message opens it again.
//
// Truth is in the logs: the parent's says who works on what and which reports it has read, a subagent's own
// what it was told and what it answered. Any thread may call.
class Team {
public:
    explicit Team(const AgentSession& parent);
    ~Team();  // end()

    // Whom a stored session has. Their messages that nobody read, which it takes out, and what they still owe
    // come with the parent's next turn. Answers what the person should know: whose records can't be read.
    Texts restore(sessions::LoadedSession& loaded);
    // With the parent's session: everybody at once. Their reports come when it is opened again.
    void end();

    // The parent's side. Refusals of a call are its answer.
    void turn_begins(TurnHost& host);  // which is there as long as the team
    void turn_over();
    std::string note() const;  // for its turn; empty: there is nobody
    Result<tools::ToolOutput> carry_out(const tools::SubagentRequest& request, const RunningTurn& turn);
    void cancel();      // the turns that run
    bool busy() const;  // somebody works, or a report is on its way
    // Until nobody does, or all who do wait for their parent's leave.
    Result<void> wait(Deadline until, const Cancel& cancel) const;
    void refuse_unanswered();  // the parent is done, and nobody else is there to answer

    // The person's, by the id of the subagent's session. Only close() may take a moment.
    struct Member : MemberInfo {
        std::string id;
        ModelChoice model;
    };
    std::vector<Member> members() const;
    struct EndedWork {
        std::string_view how;  // "completed", "failed", "cancelled"
        std::string words;
    };
    // What became of the work that a call gave, if its subagent had none since.
    std::optional<EndedWork> end_of(const std::string& call_id) const;
    uint64_t version() const { return version_; }  // another one when somebody came or went
    void show(const std::string& id, std::shared_ptr<TurnHost> view);  // from its next turn on
    void tell(const std::string& id, UserContent content);
    void stop(const std::string& id);
    Result<void> close(const std::string& id);
    Texts unread(const std::string& id) const;  // of what the person typed
    std::vector<Questions::Waiting> questions(const std::string& id) const;
    bool answer(const std::string& id, uint64_t question, Questions::Answer answer);
    bool waits_for_person(const std::string& id) const;  // its parent was asked, and ended its turn
    // To one that waits because of its model; another one is its own from then on.
    void help(const std::string& id, const sessions::SteeringDecision& decision);
    void choose(const std::string& id, const ModelChoice& model);

    // A subagent's own, on its threads:
    Result<tools::ToolOutput> call_of(ChildAgent& child, const tools::SubagentRequest& request,
                                      const RunningTurn& turn);
    Result<void> tell_parent(ChildAgent& child, std::string text);
    void asked();                             // its parent, for leave
    TurnHost* host() const { return host_; }  // its parent's; null: that one hasn't worked yet
    void turn_ended(ChildAgent& child);
    bool ending() const { return ending_; }  // with the process: what waits is for the next one
    void at_rest(const ChildAgent& child);

private:
    struct Entry;
    using EntryRef = std::shared_ptr<Entry>;
    class Hold;

    // With the lock:
    EntryRef find(std::string_view id) const;
    EntryRef find_named(std::string_view name) const;
    EntryRef named(std::string_view name) const {
        std::lock_guard lock(mutex_);
        return find_named(name);
    }
    Texts names() const;
    Member info(const Entry& entry) const;
    bool is_busy() const;
    bool is_stuck() const;

    // These are the parent's calls; the next are for who holds the entry.
    Result<tools::ToolOutput> message(const tools::SubagentRequest& request, const RunningTurn& turn);
    Result<tools::ToolOutput> start_new(Entry& entry, const tools::SubagentRequest& request,
                                        const RunningTurn& turn);
    Result<tools::ToolOutput> send(Entry& entry, const tools::SubagentRequest& request,
                                   const RunningTurn& turn);
    static UserContent content_of(const tools::SubagentRequest& request);
    Result<tools::ToolOutput> wait_for_news(const RunningTurn& turn);
    Result<tools::ToolOutput> wait_for_parent(const ChildAgent& child, const RunningTurn& turn);
    tools::ToolOutput status(const std::string& name) const;
    tools::ToolOutput stop_named(const std::string& name, const Cancel& cancel);
    tools::ToolOutput close_named(const tools::SubagentRequest& request, const Cancel& cancel);
    Result<tools::ToolOutput> answer_leave(const tools::SubagentRequest& request, const RunningTurn& turn);
    tools::ToolOutput unknown(const std::string& name) const;

    Result<void> wake(Entry& entry, const std::string& instructions, TurnHost* host);
    Result<void> log(const Entry& entry, std::string_view outcome, const sessions::ChildFinish& finish);
    Result<void> begin_work(Entry& entry, UserContent content);
    Result<void> give_work(Entry& entry, const tools::SubagentRequest& request, const RunningTurn& turn);
    Result<void> deliver(Entry& entry, UserContent content);
    void tell_delegation(const Entry& entry, std::string_view phase, std::string_view said = {}) const;
    void end_work(Entry& entry, ChildOutcome outcome, const sessions::ChildFinish& finish,
                  std::string output);
    void settle(Entry& entry);
    struct Stopped {
        bool was_working{};
        uint64_t dropped{};
    };
    Stopped stop_turn(Entry& entry, const std::string& why, bool all_mail);
    Stopped stop_entry(Entry& entry, bool by_user);
    Result<Stopped> close_entry(Entry& entry, bool by_user);
    void let_go(Entry& entry);
    void forget(Entry& entry);  // one that never began

    void post_report(const sessions::ChildSpawn& spawn, const std::string& id, const std::string& work_id,
                     ChildOutcome outcome, std::string output, const sessions::ChildFinish& finish);
    void post_owed();
    void each_awake(const std::function<void(ChildAgent&)>& f) const;
    void keep(std::function<void()> errand);
    void run_errands();
    uint64_t most_words() const;

    const TeamHome home_;
    mutable std::mutex mutex_;  // never held while something is opened, asked, told or written
    mutable std::condition_variable changed_;
    std::vector<EntryRef> entries_;
    Texts closed_by_user_;
    std::vector<sessions::ChildEntry> owed_;   // reports of an earlier process
    std::vector<UserContent> unread_;          // and messages
    uint64_t silent_ends_ = 0;                 // of work whose parent hears nothing of it
    std::pair<int64_t, size_t> refused_wait_;  // a turn, and a message there that wasn't answered
    bool parent_works_ = false, parent_waits_ = false;
    bool posting_ = false;  // of those reports, some are on their way
    std::atomic<bool> ending_ = false;
    std::atomic<TurnHost*> host_ = nullptr;
    std::atomic<uint64_t> version_ = 0;
    std::deque<std::function<void()>> errands_;
    bool errands_run_ = false;
    Thread errand_thread_;
};

}  // namespace zelk::agent
