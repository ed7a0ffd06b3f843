/*
 * Carries prompts, questions and views between the loop and one agent's worker. Prompts go into
 * the session's inbox, where they can be read, counted or taken back while they wait; the agent's
 * questions go through questions_, which wakes the event queue. end() stops the worker and blocks
 * until it has waited for it.
 */
#include "engine/tui/app/agent_work.h"

#include <algorithm>
#include <utility>

#include "base/trace/trace.h"

namespace zelk::tui {

// The desk is open as long as the caller holds what this returns; after a second call only the
// newer one counts.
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

// inbox_ is declared before worker_, so it is copied before the session is moved away.
AgentWork::AgentWork(agent::AgentSession session)
    : inbox_(session.inbox), questions_([this] { events_.wake(); }), worker_(std::move(session), *this) {}

Result<void> AgentWork::end() {
    constexpr int64_t kPatienceMs = 5000;
    const auto store = worker_.session()->store;
    Result<void> closed;
    worker_.rest();
    worker_.cancel();
    if (const auto team = worker_.session()->team) team->end();
    // A turn that isn't over after five seconds has its store closed under it, and is then waited
    // for again.
    if (!worker_.wait(Deadline::in_ms(kPatienceMs), Cancel::never())) {
        trace("tui", "an agent doesn't end: drop");
        if (store) closed = store->close();
        (void)worker_.wait({}, Cancel::never());
    }
    return store ? store->close() : closed;
}

std::shared_ptr<TeamView> AgentWork::view_of(const std::string& id) {
    std::lock_guard lock(mutex_);
    // Weak: the same id gives the same view only while someone holds it.
    std::weak_ptr<TeamView>& known = views_[id];
    auto view = known.lock();
    if (!view) known = view = std::make_shared<TeamView>();
    return view;
}

bool AgentWork::post(UserContent prompt, Texts skills) {
    sessions::Mail mail;
    mail.skills = std::move(skills);
    mail.content = std::move(prompt);
    const auto posted = inbox_->post(std::move(mail));
    if (!posted) trace("tui", "a prompt is lost: {}", posted.error().name);
    return posted.has_value();
}

std::vector<sessions::Mail> AgentWork::of_person() const {
    std::vector<sessions::Mail> waiting = inbox_->waiting();
    std::erase_if(waiting, [](const sessions::Mail& mail) { return mail.from != SteeringSource::user; });
    return waiting;
}

Texts AgentWork::unread() const {
    Texts texts;
    for (const sessions::Mail& mail : of_person()) texts.push_back(mail.content.text);
    return texts;
}

std::optional<UserContent> AgentWork::take_back() {
    const std::vector<sessions::Mail> waiting = of_person();
    // Searched from the back and past those with images: of a text and a later image, the text
    // comes back.
    const auto newest = std::find_if(waiting.rbegin(), waiting.rend(),
                                     [](const sessions::Mail& mail) { return mail.content.images.empty(); });
    auto mail = newest == waiting.rend() ? std::nullopt : inbox_->take_back(newest->number);
    return mail ? std::optional(std::move(mail->content)) : std::nullopt;
}

UnsentPrompts AgentWork::unsent() const {
    UnsentPrompts unsent;
    // Of three prompts, two with an input_id, 2 are kept and 1 is lost.
    for (const sessions::Mail& mail : of_person()) ++(mail.content.input_id ? unsent.kept : unsent.lost);
    return unsent;
}

Result<policy::ApprovalAnswer> AgentWork::approve(const policy::ApprovalRequest& request,
                                                  const Cancel& cancel) {
    // std::get throws on an answer of the other kind, so an approval has to be answered with an
    // ApprovalAnswer.
    return std::get<policy::ApprovalAnswer>(TRY(questions_.ask(request, cancel)));
}

Result<Texts> AgentWork::ask(const std::vector<tools::UserQuestion>& questions, const Cancel& cancel) {
    return std::get<Texts>(TRY(questions_.ask(questions, cancel)));
}

}  // namespace zelk::tui
