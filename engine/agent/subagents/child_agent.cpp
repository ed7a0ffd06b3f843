/*
 * Stands between one subagent's worker and everybody who follows it: the view that shows it, its
 * team and the host of the parent's turn. Events come in through report(), which first updates the
 * state kept here and then passes them on. Requests for approval wait in questions_, and
 * ask_parent() tells the parent of them by mail. The question numbers rise, and three marks
 * compare against them: asked, told, and left to the person once the parent is done. The state is
 * guarded by mutex_, which is released before the team or the view is called.
 */
#include "engine/agent/subagents/child_agent.h"

#include <algorithm>
#include <utility>

#include "base/contains.h"
#include "base/sync/deadline.h"
#include "base/text/utf8.h"
#include "engine/agent/calls/call.h"
#include "engine/agent/failure_words.h"
#include "engine/agent/subagents/team.h"
#include "engine/agent/subagents/words.h"

namespace zelk::agent {
namespace {

// Together they bound typed() to 8 times 2048 bytes and seven line breaks, 16391 bytes in all.
constexpr size_t kMostTyped = 8, kMostTypedBytes = 2048;

policy::ApprovalAnswer refusal(std::string why) {
    using Choice = policy::ApprovalAnswer::Choice;
    return {.choice = Choice::deny, .note = {}, .refusal = std::move(why)};
}

}  // namespace

// The members are set up in the order of their declaration. The worker has to come after those
// that read the session, because it moves the session away.
ChildAgent::ChildAgent(Team& team, AgentSession session, std::shared_ptr<TurnHost> view)
    : team_(team),
      id_(session.setup.session_id),
      name_(session.setup.agent_name),
      view_(std::move(view)),
      inbox_(session.inbox),
      questions_([this] { ask_parent(); }),
      worker_(std::move(session), *this) {}

ChildAgent::Ended ChildAgent::ended() const {
    std::lock_guard lock(mutex_);
    return ended_;
}
ChildAgent::Activity ChildAgent::activity() const {
    std::lock_guard lock(mutex_);
    return activity_;
}
std::string ChildAgent::typed() const {
    std::lock_guard lock(mutex_);
    std::string all;
    for (const std::string& text : typed_) all += (all.empty() ? "" : "\n") + text;
    return all;
}

// The caller holds mutex_. A ninth text pushes out the oldest, and a long one is cut between
// characters.
void ChildAgent::note_typed(const UserContent& content) {
    if (content.by != UserContent::By::user || content.text.empty()) return;
    if (typed_.size() == kMostTyped) typed_.erase(typed_.begin());
    typed_.emplace_back(utf8_prefix(content.text, kMostTypedBytes));
}

void ChildAgent::note(const SessionEvent& event) {
    std::lock_guard lock(mutex_);
    if (auto* begun = std::get_if<PromptBegun>(&event)) {
        // Kept so that report() can withdraw this prompt if its turn never ran.
        prompt_input_ = begun->prompt.input_id;
        typed_.clear();
        note_typed(begun->prompt);
    } else if (auto* mail = std::get_if<sessions::Mail>(&event)) {
        note_typed(mail->content);
    } else if (auto* call = std::get_if<ToolActivity>(&event)) {
        using enum ToolActivity::Stage;
        if (call->stage == started) {
            activity_ = {call->call.name, monotonic_ms()};
            // Remembers whose activity is shown. When A and then B have started, the end of A
            // leaves B in place.
            activity_call_ = call->call.id;
        } else if (call->stage != announced && call->stage != progress && call->call.id == activity_call_) {
            activity_ = {};
        }
    } else if (std::get_if<CommandOutput>(&event)) {
        // New output makes the command count as news again, so a later silence is reported once
        // more.
        quiet_command_.clear();
    } else if (auto* end = std::get_if<TurnEnd>(&event)) {
        activity_ = {};
        ended_ = {.outcome = end->outcome, .delivered = end->delivered, .text = {}, .failure = {}};
        // Without a turn, or with an entry of another kind, the text stays empty.
        if (end->turn)
            if (auto* turn = std::get_if<conversation::Turn>(end->turn.get()))
                ended_.text = turn->assistant.text;
        if (end->outcome == TurnEnd::Outcome::failed) ended_.failure = failure_notice(*end);
    }
}

void ChildAgent::report(const SessionEvent& event) {
    note(event);
    if (view_) view_->report(event);
    if (auto* quiet = std::get_if<QuietCommand>(&event)) {
        {
            std::lock_guard lock(mutex_);
            // A command is reported once per silence, until output clears it.
            if (std::exchange(quiet_command_, quiet->command) == quiet->command) return;  // it was told
        }
        (void)team_.tell_parent(*this,
                                quiet_note(quiet->command, quiet->ms, quiet->uses_cpu, quiet->writes_files));
    }
    if (auto* state = std::get_if<TurnState>(&event)) {
        const bool stuck = state->state == TurnState::State::need_user;
        // Only the change into being stuck is told to the parent, while the host gets each state.
        const bool was_stuck = stuck_.exchange(stuck);
        if (stuck && !was_stuck) (void)team_.tell_parent(*this, trouble_note(*state));
        child_waits(name_, *state);
    }
    if (auto* end = std::get_if<TurnEnd>(&event)) {
        // Its sender knows that it didn't run. Else it would, once somebody wakes this one.
        if (!end->turn && !team_.ending()) inbox_->withdraw(prompt_input_);
        // Comes after note() has stored how the turn ended, so the team can read it.
        team_.turn_ended(*this);
    }
    if (std::holds_alternative<AtRest>(event)) team_.at_rest(*this);
}

void ChildAgent::child_waits(const std::string& name, const TurnState& state) {
    if (TurnHost* host = team_.host()) host->child_waits(name, state);
}

// Once a question waits, so that no answer comes too early.
void ChildAgent::ask_parent() {
    const std::vector<Questions::Waiting> all = questions_.waiting();
    std::vector<std::pair<uint64_t, Cancel>> over;
    {
        std::lock_guard lock(mutex_);
        // Watched questions that no longer wait are split off under the lock, and their tokens are
        // requested after it, because callbacks run then.
        const auto rest = std::ranges::partition(
            watched_, [&](auto& one) { return contains(all, one.first, &Questions::Waiting::number); });
        over.assign(rest.begin(), rest.end());
        watched_.erase(rest.begin(), rest.end());
    }
    for (auto& [question, cancel] : over) cancel.request();
    for (const Questions::Waiting& waiting : all) {
        {
            std::lock_guard lock(mutex_);
            // This runs whenever the questions change, so the mark keeps a question from being
            // told twice.
            if (waiting.number <= last_asked_) continue;
            last_asked_ = waiting.number;
        }
        const auto& request = std::get<policy::ApprovalRequest>(*waiting.asked);
        // A question that the parent can't hear of is refused at once, or the subagent might wait
        // for nothing.
        if (!team_.tell_parent(*this, approval_note(name_, asked_action(request))))
            questions_.answer(
                waiting.number,
                refusal("zelk could not tell your parent about this request, so it was refused."));
        {
            std::lock_guard lock(mutex_);
            // Calls may finish out of order: after 5, a late 4 leaves the mark at 5.
            last_told_ = std::max(last_told_, waiting.number);
        }
        team_.asked();
    }
    if (view_) view_->report(LeaveChanged{});
}

Cancel ChildAgent::until_answered(uint64_t question) {
    Cancel over;
    {
        std::lock_guard lock(mutex_);
        // Registered before the check, so a question that is settled in between is noticed by one
        // of the two.
        watched_.emplace_back(question, over);
    }
    if (!contains(questions_.waiting(), question, &Questions::Waiting::number)) over.request();
    return over;
}

bool ChildAgent::waits_for_parent() const {
    const std::vector<Questions::Waiting> all = questions_.waiting();
    std::lock_guard lock(mutex_);
    // The newest question counts: one that isn't told yet makes this false.
    return !all.empty() && all.back().number <= last_told_;
}

void ChildAgent::parent_is_done() {
    {
        std::lock_guard lock(mutex_);
        // Leaves to the person what the parent was told of but didn't answer. With 3 told and 1
        // left before, questions 2 and 3 pass over; with no change, the view hears nothing.
        if (std::exchange(last_left_, last_told_) == last_told_) return;
    }
    if (view_) view_->report(LeaveChanged{});
}
bool ChildAgent::waits_for_person() const {
    const std::vector<Questions::Waiting> all = questions_.waiting();
    std::lock_guard lock(mutex_);
    // The oldest question counts here: with 3 and 5 waiting and 3 left, this is true.
    return !all.empty() && all.front().number <= last_left_;
}

void ChildAgent::refuse_all(const std::string& why) {
    for (const Questions::Waiting& waiting : questions_.waiting())
        questions_.answer(waiting.number, refusal(why));
}

Result<policy::ApprovalAnswer> ChildAgent::approve(const policy::ApprovalRequest& request,
                                                   const Cancel& cancel) {
    return std::get<policy::ApprovalAnswer>(TRY(questions_.ask(request, cancel)));
}

// The client knows its parent's calls, which may have the same ids.
std::string ChildAgent::at_parent(const std::string& call_id) const {
    // For the call "7" of a subagent named "tests", this gives "subagent:tests:7".
    return "subagent:" + name_ + ":" + call_id;
}

Result<std::optional<ToolResult>> ChildAgent::run_host_tool(const ToolCall& call,
                                                            std::string_view persons_words,
                                                            const Cancel& cancel) {
    TurnHost* host = team_.host();
    // Without a host there is no result, which isn't an error.
    if (!host) return std::nullopt;
    ToolCall relayed = call;
    relayed.id = at_parent(call.id);
    return host->run_host_tool(relayed, persons_words, cancel);
}

Result<extensions::ServerAnswer> ChildAgent::ask_for_server(const extensions::ServerQuestion& question,
                                                            const Cancel& withdrawn) {
    TurnHost* host = team_.host();
    if (!host) return fail("McpInputRequired");
    extensions::ServerQuestion relayed = question;
    relayed.call_id = at_parent(question.call_id);
    // Counts the questions under way, and goes down again whether the answer is a success or an
    // error.
    ++asking_;
    auto answer = agent::ask_for_server(*host, relayed, withdrawn);
    --asking_;
    return answer;
}

Result<tools::ToolOutput> ChildAgent::call_parent(const tools::SubagentRequest& request,
                                                  const RunningTurn& turn) {
    return team_.call_of(*this, request, turn);
}

}  // namespace zelk::agent
