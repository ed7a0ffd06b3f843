/*
 * Lets a tab treat a subagent like any other working agent, though its parent's team does the
 * work. What the subagent reports goes through TeamView::report() into a queue, which TeamMember
 * hands out by event_fd() and take_events(). In the other direction, prompts, answers, choices and
 * stops are passed to the team under the subagent's id.
 */
#pragma once
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "engine/agent/subagents/team.h"
#include "engine/tui/app/event_queue.h"
#include "engine/tui/app/working_agent.h"

namespace zelk::tui {

// A subagent's events, and the person who sees them. Its team has the worker.
struct TeamView final : agent::TurnHost {
    void report(const agent::SessionEvent& event) override { events.push(event); }
    bool person_can_help() const override { return true; }
    bool signing_in() const override { return sign_in.is_open(); }
    EventQueue events;
    SignInDesk sign_in;
};

// A subagent: its parent's team does all that is done here.
struct TeamMember final : WorkingAgent {
    TeamMember(std::string its_id, std::string its_name, std::string its_purpose,
               std::shared_ptr<agent::Team> its_team, std::shared_ptr<TeamView> its_view)
        : id(std::move(its_id)),
          name(std::move(its_name)),
          purpose(std::move(its_purpose)),
          team(std::move(its_team)),
          view(std::move(its_view)) {}

    int event_fd() const override { return view->events.fd(); }
    std::vector<agent::SessionEvent> take_events() override { return view->events.take(); }
    bool at_rest() const override { return true; }

    std::vector<agent::Questions::Waiting> questions() const override { return team->questions(id); }
    bool answer(uint64_t question, agent::Questions::Answer answer) override {
        return team->answer(id, question, std::move(answer));
    }
    void help(const sessions::SteeringDecision& decision) override { team->help(id, decision); }
    SignInDesk& sign_in() override { return view->sign_in; }
    void choose(const ModelChoice& model) override { team->choose(id, model); }
    void stop() override { team->stop(id); }

    // The prompt is the team's from here on and nothing is queued on this side. That is why
    // take_back() has nothing to return and unsent() counts what the team still calls unread.
    bool post(UserContent prompt, Texts) override {
        team->tell(id, std::move(prompt));
        return true;
    }
    Texts unread() const override { return team->unread(id); }
    std::optional<UserContent> take_back() override { return std::nullopt; }
    UnsentPrompts unsent() const override { return {.of_subagents = unread().size()}; }

    std::string id, name, purpose;
    std::shared_ptr<agent::Team> team;
    // Shared with the team, which is given the same view to report to, so the view lasts as long
    // as either holds it.
    std::shared_ptr<TeamView> view;
};

}  // namespace zelk::tui
