#include "engine/tui/app/prompt_queue.h"

#include <fmt/format.h>

#include <string_view>

#include "base/trace/trace.h"
#include "engine/sessions/open_session.h"

namespace zelk::tui {

void PromptQueue::open(WorkingAgent* agent, std::shared_ptr<sessions::OpenSession> store) {
    agent_ = agent;
    store_ = std::move(store);
}

std::vector<std::string> PromptQueue::texts() const {
    std::vector<std::string> texts = agent_ ? agent_->unread() : Texts();
    for (const UserContent& prompt : held_) texts.push_back(prompt.text);
    texts.insert(texts.end(), commands_.begin(), commands_.end());
    return texts;
}

UnsentPrompts PromptQueue::unsent() const {
    UnsentPrompts unsent = agent_ ? agent_->unsent() : UnsentPrompts();
    unsent.lost += held_.size();
    return unsent;
}

void PromptQueue::withdraw_undelivered() {
    delivers_ = false;
    for (uint64_t input : std::exchange(undelivered_, {}))
        if (auto done = store_->withdraw_input(input); !done)
            trace("tui", "an undelivered prompt stays: {}", done.error().name);
}

std::string unsent_prompts_text(UnsentPrompts unsent, bool stays) {
    auto count = [](size_t prompts, std::string_view which) {
        return fmt::format("{} {}{} not sent.", prompts, which, prompts == 1 ? "prompt was" : "prompts were");
    };
    std::string text;
    if (unsent.kept)
        text =
            count(unsent.kept, "queued ") + (unsent.kept == 1 ? " It comes" : " They come") +
            (stays ? " back when you reopen this session." : " back when you reopen the session you left.");
    if (unsent.lost)
        text += (text.empty() ? "" : " ") + count(unsent.lost, unsent.kept ? "more queued " : "queued ") +
                (unsent.lost == 1 ? " It was not saved, so it cannot come back."
                                  : " They were not saved, so they cannot come back.");
    if (unsent.of_subagents)
        text += (text.empty() ? "" : " ") + count(unsent.of_subagents, "queued subagent ");
    return text;
}

}  // namespace zelk::tui
