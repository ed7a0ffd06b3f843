#pragma once
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <variant>
#include <vector>

#include "base/sync/cancel.h"
#include "engine/extensions/mcp/server_question.h"
#include "engine/policy/action.h"
#include "engine/tools/tool.h"

namespace zelk::agent {

// What threads ask at work and another one answers: a terminal's loop, a parent's call. Any thread.
class Questions {
public:
    using Asked =
        std::variant<policy::ApprovalRequest, std::vector<tools::UserQuestion>, extensions::ServerQuestion>;
    using Answer = std::variant<policy::ApprovalAnswer, Texts, extensions::ServerAnswer>;
    struct Waiting {
        uint64_t number{};
        std::shared_ptr<const Asked> asked;
    };

    // `changed` runs after each question that came or went, on the thread that did it: it wakes who answers.
    explicit Questions(std::function<void()> changed = {}) : changed_(std::move(changed)) {}

    // Waits for the answer, which is of the question's kind. Cancelled; Timeout for a server's that is over.
    Result<Answer> ask(Asked asked, const Cancel& cancel);

    std::vector<Waiting> waiting() const;  // the oldest first
    // False: nobody waits for that any more, or for another kind of answer.
    bool answer(uint64_t number, Answer answer);

private:
    struct Open : Waiting {
        std::optional<Answer> answer;
    };
    void tell() const;

    const std::function<void()> changed_;
    mutable std::mutex mutex_;
    std::condition_variable answered_;
    std::list<Open> open_;
    uint64_t last_ = 0;
};

}  // namespace zelk::agent
