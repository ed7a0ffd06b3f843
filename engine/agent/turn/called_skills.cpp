/*
 * Brings the skills that a prompt asks for into its turn. Construction starts a look at the disk
 * and keeps its number; settle decides whether the prompt calls for skills, waits for that same
 * look, then loads their text for the model and reports to the host what was loaded. A look that
 * outlasts its wait costs a notice, not the turn.
 */
#include "engine/agent/turn/called_skills.h"

#include <algorithm>

#include "engine/agent/conversation/injected_frames.h"
#include "engine/extensions/skills/skill_calls.h"
#include "engine/extensions/skills/skill_catalog.h"

namespace zelk::agent {
namespace {

constexpr int64_t kPatienceMs = 500;

// Nobody's report or event asks for a skill by what it quotes.
bool is_request(const UserContent& prompt) {
    return prompt.by != UserContent::By::child && !is_untrusted_output(prompt.text);
}

// A turn that goes on mostly has them already.
bool has_called_skills(const HistoryEntry& entry) {
    return std::ranges::any_of(
        std::get<conversation::Turn>(entry).execution.context_notes,
        [](const ContextNote& note) { return note.text.starts_with(extensions::kCalledSkillsOpening); });
}

void notify(const RunningTurn& turn, std::string text, std::string detail = {}) {
    turn.host.report(SessionText{SessionText::Kind::notice, std::move(text), "skills", std::move(detail)});
}

}  // namespace

// look_ is initialised from skills_, so skills_ must stay declared first. Without a catalog the
// number is 0 and goes unused, because settle returns at once.
SkillLook::SkillLook(const AgentSession& session)
    : skills_(session.workshop.skills), look_(skills_ ? skills_->look() : 0) {}

Result<std::string> SkillLook::settle(const RunningTurn& turn, const Texts& chosen) const {
    if (!skills_) return std::string();
    const UserContent& prompt = turn.order.prompt;
    // A resumed turn whose notes already hold called skills doesn't load them a second time. A
    // child's prompt never calls for any, even when something was chosen.
    const bool calls = is_request(prompt) &&
                       !(turn.order.resumed && has_called_skills(*turn.order.resumed)) &&
                       (!chosen.empty() || extensions::may_call_skills(prompt.text));
    const Deadline until = calls ? Deadline() : Deadline::in_ms(kPatienceMs);
    if (auto over = skills_->wait(look_, until, turn.cancel); !over) {
        if (over.error() != "Timeout") return std::unexpected(std::move(over).error());
        notify(turn, "zelk is still looking for skills. This prompt goes on with those that it knows.");
    }
    if (!calls) return std::string();
    const auto settings = turn.session.settings->now();
    auto called = TRY(
        extensions::load_called_skills(*skills_->now(), chosen, prompt.text,
                                       extensions::SkillReach(settings->settings.skill_symlink_authorities),
                                       settings->settings.context_limits, turn.cancel));
    if (called.text.empty()) return std::string();
    for (std::string& notice : called.notices) notify(turn, std::move(notice));
    notify(turn, std::move(called.summary), std::move(called.details));
    // A plain return wouldn't move a member out of a local, hence the explicit move.
    return std::move(called.text);
}

}  // namespace zelk::agent
