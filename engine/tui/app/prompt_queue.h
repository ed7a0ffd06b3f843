#pragma once
#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "engine/tui/app/working_agent.h"

namespace zelk::tui {

// The person's prompts to one agent that no turn has read: they wait for the session to open or for the turn
// that runs, or an earlier process never came to them.
class PromptQueue {
public:
    // Before the session is open only so many can wait.
    static constexpr size_t kMost = 64;
    bool has_room() const { return agent_ || held_.size() <= kMost; }
    struct Held {
        UserContent prompt;
        bool is_command{};  // which no model reads
    };
    void hold(Held one) { held_.push_back(std::move(one)); }
    std::deque<Held> take_held() { return std::exchange(held_, {}); }

    void open(WorkingAgent* agent, std::shared_ptr<sessions::OpenSession> store);  // null: it has gone
    std::vector<std::string> texts() const;
    std::optional<UserContent> take_back() { return agent_ ? agent_->take_back() : std::nullopt; }
    UnsentPrompts unsent() const;
    void save(UserContent& prompt);  // one that begins a turn: it comes back unless that has it on disk
    // One that its turn has taken, while hooks still think about it.
    void hold_back(UserContent prompt) { at_hooks_ = std::move(prompt); }
    bool holds_back() const { return at_hooks_.has_value(); }
    std::optional<UserContent> release() { return std::exchange(at_hooks_, std::nullopt); }
    std::optional<UserContent> take_along();  // that, to another session; not if it has waited in this one

    // Prompts that an earlier process never came to stand in the composer. Until they are sent or deleted
    // they stay undelivered: they come back again, should this process die as well.
    void keep_undelivered(const std::vector<uint64_t>& inputs) {
        undelivered_.insert(undelivered_.end(), inputs.begin(), inputs.end());
    }
    void keep(const std::vector<UserContent>& prompts);  // so do those whose turn never began
    bool has_undelivered() const { return !undelivered_.empty(); }
    void withdraw_undelivered() {
        delivers_ = false;
        withdraw(std::exchange(undelivered_, {}));
    }
    void deliver() { delivers_ = has_undelivered(); }  // by what is sent now
    void delivered() {                                 // that is on disk
        if (delivers_) withdraw_undelivered();
    }

private:
    bool has_waited() const { return at_hooks_->input_id != begins_; }
    void withdraw(const std::vector<uint64_t>& inputs) const;

    WorkingAgent* agent_{};
    std::shared_ptr<sessions::OpenSession> store_;
    std::optional<UserContent> at_hooks_;
    std::deque<Held> held_;
    uint64_t begins_{};  // the last one that was saved so
    std::vector<uint64_t> undelivered_;
    bool delivers_{};
};

// "1 queued prompt was not sent. It comes back when you reopen the session you left."
// `stays`: the session is still the one that shows.
std::string unsent_prompts_text(UnsentPrompts unsent, bool stays = false);

}  // namespace zelk::tui
