#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "engine/agent/session_setup.h"
#include "engine/agent/subagents/last_words.h"
#include "engine/tui/app/agent_work.h"
#include "engine/tui/app/jobs.h"
#include "engine/tui/app/loop.h"
#include "engine/tui/app/prompt_area.h"
#include "engine/tui/app/prompt_queue.h"
#include "engine/tui/app/team_member.h"
#include "engine/tui/commands/known_models.h"
#include "engine/tui/transcript/transcript.h"
#include "engine/tui/view/status_rows.h"

namespace zelk::tui {

struct Face;

// One agent: its conversation, where the person writes to it, and its session with the turn that runs. It
// opens one session and never another. Prompts that come before wait for it.
class AgentTab {
public:
    explicit AgentTab(Face& face);

    // `shown`: the last turns as people see them, where the model knows only a part of them, and where they
    // begin in the log.
    void open(agent::PreparedSession prepared, const History& shown, uint64_t begin);
    void open(TeamMember child, const AgentTab& parent, const agent::Team::Member& member);
    void show(const agent::SavedChild& saved);  // one that an earlier process started
    bool is_open() const { return agent_; }
    const std::optional<TeamMember>& child() const { return child_; }  // of another tab's agent
    // Its questions are its parent's first, unless the person gave it the work, or the parent left them.
    bool asks_parent() const {
        return child_ && !told_by_person_ && !child_->team->waits_for_person(child_->id);
    }
    const std::shared_ptr<agent::Team>& team() const { return session_->team; }  // null: none; only once open
    bool is_new(uint64_t team_version) { return std::exchange(team_seen_, team_version) != team_version; }
    std::shared_ptr<TeamView> view_of(const std::string& id) { return work_ ? work_->view_of(id) : nullptr; }
    std::unique_ptr<AgentWork> take_work();  // for whoever ends it
    const std::string& session_id() const { return session_id_; }
    bool was_used() const { return used_; }  // there is something to resume
    Result<void> save() const;               // all of it; only while nothing runs

    Transcript& transcript() { return transcript_; }
    PromptArea& prompt() { return prompt_; }
    KnownModels& models() { return models_; }
    const KnownModels& models() const { return models_; }
    Jobs& jobs() { return jobs_; }          // which end with it
    Jobs& choosing() { return choosing_; }  // its next provider, one at a time
    Jobs& opening() { return opening_; }    // its session, one at a time
    void stop_jobs();

    void submit(UserContent prompt);  // starts a turn, or joins the one that runs
    PromptQueue& queue() { return queue_; }
    const PromptQueue& queue() const { return queue_; }
    // Those that wait come back when the session is opened again, but for those that couldn't be saved.
    UnsentPrompts leave();  // the turn is cancelled, and no other one begins
    void stay();            // after all
    void hold();            // what runs goes on, but nothing else begins until it may stay()
    // Another session takes its place, after `f`: what runs shows as over from now on, and ends beside.
    void make_way(std::function<void()> f);
    void follow_composer();  // what was deleted there is settled

    bool broken_off() const { return broken_off_; }  // the last turn, by the end of its process
    void resume();                                   // goes on with it
    void compact();                                  // the conversation; only while nothing runs
    bool running() const { return running_; }
    int64_t active_ms() const { return active_ms_; }  // when something last came of it
    bool stopping() const { return status_.stopping; }
    std::optional<agent::TurnEnd::Outcome> last_outcome() const { return last_outcome_; }
    void cancel();
    // What waits for the person's answer, the oldest first.
    using Question = agent::Questions::Waiting;
    std::vector<Question> questions() const { return agent_ ? agent_->questions() : std::vector<Question>(); }
    std::vector<Question> take_new_questions();  // each once
    // False: nobody waits for that.
    bool answer(uint64_t question, agent::Questions::Answer answer) {
        return agent_ && agent_->answer(question, std::move(answer));
    }
    void show_held_calls();  // as such
    // A prompt that wasn't sent in the end stands in the composer again.
    void bring_back(const UserContent& prompt);
    const std::string& returned() const { return returned_; }  // the composer's text as that left it
    // What was sent while nothing was connected, once: it is back in the composer.
    std::optional<std::string> take_unanswerable() { return std::exchange(unanswerable_, std::nullopt); }
    bool needs_person() const;  // there is trouble with the model that only they can end
    void retry();
    // For the turn that waits for it, as long as the answer lives; then whether it came to nothing.
    std::shared_ptr<void> begin_sign_in() { return agent_ ? agent_->sign_in().open() : nullptr; }
    void close_sign_in();

    // From the next turn on, or the next try of one that waits because of its model.
    const ModelChoice& model() const { return model_; }
    void set_model(ModelChoice model);
    // Not a subagent's, unless it waits because of it: it is told so.
    bool takes_model();
    bool between_tries() const { return running() && status_.trouble && !status_.stopping; }
    // Null until it is open:
    const std::shared_ptr<const agent::AgentSession>& session() const { return session_; }  // as it was then
    std::shared_ptr<const agent::AgentSession> session_now() const;  // as its last turn left it
    const std::shared_ptr<providers::Provider>& provider() const { return provider_; }
    const std::shared_ptr<sessions::OpenSession>& store() const { return store_; }
    // Only once it is open:
    const std::shared_ptr<policy::Access>& access() const { return session_->access; }
    const tools::ToolSet& tools() const { return session_->setup.tools; }
    const tools::Workshop& workshop() const { return session_->workshop; }
    const std::shared_ptr<config::ActiveSettings>& settings() const { return session_->settings; }
    std::string profile() const;  // empty: the main one
    std::string excerpt() const;  // of the newest turns, for a title; empty: there are none

    const TurnStatus& status() const { return status_; }
    struct ContextUse {
        uint64_t tokens{}, window{};  // 0: not known
    };
    ContextUse context_use() const { return context_use_; }
    const std::string& title() const { return title_; }  // of the session; empty: it has none
    void set_title(std::string title) { title_ = std::move(title); }
    const std::string& first_prompt() const { return first_prompt_; }  // here that says something; its start
    const std::string& preview() const { return preview_; }            // the start of its first prompt here
    size_t turns() const { return turns_; }                            // since it began

private:
    void start(agent::PromptBegun begun);
    void take_events();
    void take(const agent::SessionEvent& event);
    void shorten_transcript(size_t most_bytes);
    void rest();
    void stop();  // what runs
    void help(sessions::SteeringDecision::Kind how);

    Transcript transcript_;
    std::unique_ptr<AgentWork> work_;  // or
    std::optional<TeamMember> child_;
    WorkingAgent* agent_{};  // the one of them that is there
    PromptQueue queue_;
    bool told_by_person_{};
    uint64_t team_seen_{};
    std::shared_ptr<const agent::AgentSession> session_;  // as it was opened
    std::string session_id_, title_, preview_, first_prompt_;
    std::optional<std::string> unanswerable_;
    std::vector<UserContent> stopped_too_;
    std::string returned_;
    std::shared_ptr<providers::Provider> provider_;
    std::shared_ptr<sessions::OpenSession> store_;
    ModelChoice model_;
    TurnStatus status_;
    ContextUse context_use_;
    UserContent broken_prompt_;
    std::optional<agent::TurnEnd::Outcome> last_outcome_;
    size_t turns_{};
    uint64_t last_question_{};  // that was taken
    int64_t active_ms_{};
    bool running_{}, used_{}, broken_off_{};
    std::function<void()> successor_;
    std::string excerpt_;  // while the conversation is on disk
    bool idles_{};         // that was asked for since the last turn
    Waker events_, way_, idle_;
    Jobs jobs_, choosing_, opening_;  // before all that they work on goes
    PromptArea prompt_;
    KnownModels models_{*this};
};

// Shows a notice in the tab's transcript.
void say(AgentTab& tab, Notice::Tone tone, std::string_view about, std::string_view text,
         std::string_view extra = {});

}  // namespace zelk::tui
