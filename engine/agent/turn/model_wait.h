#pragma once
#include <optional>
#include <string_view>

#include "engine/agent/retry/supervisor.h"
#include "engine/agent/turn/answer_output.h"
#include "engine/agent/turn/request_credential.h"

namespace zelk::agent {

// Waits while a step's model can't answer, and does to the turn what the person decides meanwhile.
class ModelWait {
public:
    ModelWait(RunningTurn& turn, AnswerOutput& output, RequestCredential& credential);

    enum class End { again, gave_up, turn_over };
    Result<End> wait(const RetryFailure& trouble) { return take(retry.failed(trouble)); }
    Result<End> resume(std::string_view recovery) { return take(retry.resume(recovery)); }
    Ending interrupted();

    RetrySupervisor retry;
    std::optional<Ending> ending;  // of the turn
    std::string_view note;         // what the next request tells of the answer that broke off

private:
    Result<End> take(RetrySupervisor::Next next);

    RunningTurn& turn_;
    AnswerOutput& output_;
    RequestCredential& credential_;
};

}  // namespace zelk::agent
