#pragma once
#include <memory>
#include <optional>
#include <string>

#include "base/files/watch.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/features.h"
#include "engine/tui/app/loop.h"
#include "engine/tui/control/control_folder.h"

namespace zelk::tui {

// Does what other programs want of the person's oldest agent, and tells them what it waits for. Does nothing
// without --control-dir.
class ControlDesk {
public:
    explicit ControlDesk(Face& face) : face_(face) {}

    void open(std::string root, ControlKey key);
    void follow();

    // Nothing is taken any more; for the process that goes on. Null: nobody drives this one.
    struct Handoff {
        std::string root;
        ControlKey key;
    };
    std::optional<Handoff> close();

private:
    struct Wait {
        enum class Kind { question, elicitation, approval, recovery } kind{};
        AgentId agent{};
        uint64_t question{};  // its number there; 0: trouble with the model
        size_t questions{};
        bool whole = true, for_session{};  // of an approval: all of it can be read; there is a yes for longer
        std::string id{};                  // as it is told
        uint64_t request{};
    };
    const Agents::Entry& main() const;
    void bind();
    void publish();
    std::optional<Wait> find_wait(std::string& text);
    void take_commands();
    ControlOutcome carry_out(const ControlCommand& command);
    ControlOutcome answer_question(const ControlCommand& command);
    ControlOutcome answer_approval(const ControlCommand& command);
    ControlOutcome answer_recovery(const ControlCommand& command);
    ControlOutcome send_prompt(const ControlCommand& command);
    ControlOutcome quit(const ControlCommand& command);
    bool is_other_wait(const ControlCommand& command) const {
        return command.wait_id && (!wait_ || *command.wait_id != wait_->id);
    }

    Face& face_;
    std::string root_;
    std::optional<ControlFolder> folder_;
    std::optional<FileWatch> watch_;
    std::unique_ptr<Waker> came_;
    std::string tried_, watched_;  // the session that was bound last; its inbox
    std::optional<Wait> wait_;
};

std::unique_ptr<Feature> watch_control_folder(Face& face);

}  // namespace zelk::tui
