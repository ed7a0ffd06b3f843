#include "engine/tui/app/agent_work.h"

#include <sys/eventfd.h>

#include <utility>

#include "base/trace/trace.h"

namespace zelk::tui {

AgentWork::AgentWork(agent::AgentSession session)
    : wake_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)),
      questions_([this] { wake(); }),
      worker_(std::move(session), *this) {}

Result<void> AgentWork::end() {
    constexpr int64_t kPatienceMs = 5000;
    const auto store = worker_.session()->store;
    Result<void> closed;
    worker_.rest();
    worker_.cancel();
    if (!worker_.wait(Deadline::in_ms(kPatienceMs), Cancel::never())) {
        trace("tui", "an agent doesn't end: drop");
        if (store) closed = store->close();
        (void)worker_.wait({}, Cancel::never());
    }
    return store ? store->close() : closed;
}

void AgentWork::wake() const { eventfd_write(wake_.get(), 1); }

std::vector<agent::SessionEvent> AgentWork::take_events() {
    eventfd_t count;
    eventfd_read(wake_.get(), &count);
    std::lock_guard lock(mutex_);
    return std::exchange(events_, {});
}

std::shared_ptr<void> AgentWork::begin_sign_in() {
    auto here = std::make_shared<bool>();
    std::lock_guard lock(mutex_);
    signing_in_ = here;
    return here;
}

bool AgentWork::signing_in() const {
    std::lock_guard lock(mutex_);
    return !signing_in_.expired();
}

void AgentWork::report(const agent::SessionEvent& event) {
    {
        std::lock_guard lock(mutex_);
        events_.push_back(event);
        if (events_.size() > 1) return;  // the loop knows already
    }
    wake();
}

Result<policy::ApprovalAnswer> AgentWork::approve(const policy::ApprovalRequest& request,
                                                  const Cancel& cancel) {
    return std::get<policy::ApprovalAnswer>(TRY(questions_.ask(request, cancel)));
}

Result<Texts> AgentWork::ask(const std::vector<tools::UserQuestion>& questions, const Cancel& cancel) {
    return std::get<Texts>(TRY(questions_.ask(questions, cancel)));
}

}  // namespace zelk::tui
