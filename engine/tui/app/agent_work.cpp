#include "engine/tui/app/agent_work.h"

#include <utility>

#include "base/trace/trace.h"

namespace zelk::tui {

std::shared_ptr<void> SignInDesk::open() {
    auto here = std::make_shared<bool>();
    std::lock_guard lock(mutex_);
    here_ = here;
    return here;
}
bool SignInDesk::is_open() const {
    std::lock_guard lock(mutex_);
    return !here_.expired();
}

AgentWork::AgentWork(agent::AgentSession session)
    : questions_([this] { events_.wake(); }), worker_(std::move(session), *this) {}

Result<void> AgentWork::end() {
    constexpr int64_t kPatienceMs = 5000;
    const auto store = worker_.session()->store;
    Result<void> closed;
    worker_.rest();
    worker_.cancel();
    if (const auto team = worker_.session()->team) team->end();
    if (!worker_.wait(Deadline::in_ms(kPatienceMs), Cancel::never())) {
        trace("tui", "an agent doesn't end: drop");
        if (store) closed = store->close();
        (void)worker_.wait({}, Cancel::never());
    }
    return store ? store->close() : closed;
}

std::shared_ptr<TeamView> AgentWork::view_of(const std::string& id) {
    std::lock_guard lock(mutex_);
    std::weak_ptr<TeamView>& known = views_[id];
    auto view = known.lock();
    if (!view) known = view = std::make_shared<TeamView>();
    return view;
}

Result<policy::ApprovalAnswer> AgentWork::approve(const policy::ApprovalRequest& request,
                                                  const Cancel& cancel) {
    return std::get<policy::ApprovalAnswer>(TRY(questions_.ask(request, cancel)));
}

Result<Texts> AgentWork::ask(const std::vector<tools::UserQuestion>& questions, const Cancel& cancel) {
    return std::get<Texts>(TRY(questions_.ask(questions, cancel)));
}

}  // namespace zelk::tui
