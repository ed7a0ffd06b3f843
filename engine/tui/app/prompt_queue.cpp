/*
 * Keeps account of prompts that no turn has read: those held before the session opens, one at the
 * hooks, and those an earlier process left behind. The store gives a saved prompt an input id, and
 * 0 stands for one that isn't saved. Old prompts are withdrawn from the store once what replaces
 * them is on disk, which deliver() and delivered() mark off between them.
 */
#include "engine/tui/app/prompt_queue.h"

#include <fmt/format.h>

#include <algorithm>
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
    // The one at the hooks was taken by its turn before the others, so it comes first; held ones
    // come last.
    if (at_hooks_) texts.insert(texts.begin(), at_hooks_->text);
    for (const Held& one : held_) texts.push_back(one.prompt.text);
    return texts;
}

UnsentPrompts PromptQueue::unsent() const {
    UnsentPrompts unsent = agent_ ? agent_->unsent() : UnsentPrompts();
    // Held prompts have no copy in the store, so they count as lost. Commands aren't counted.
    unsent.lost += static_cast<size_t>(std::ranges::count(held_, false, &Held::is_command));
    if (at_hooks_) ++(!has_waited() ? unsent.unstarted : store_ ? unsent.kept : unsent.of_subagents);
    // Undelivered {7, 0} adds one kept and one lost. While they are being delivered they count as
    // part of what is sent.
    if (!delivers_)
        for (uint64_t input : undelivered_) ++(input ? unsent.kept : unsent.lost);
    return unsent;
}

void PromptQueue::save(UserContent& prompt) {
    begins_ = prompt.input_id = store_ ? store_->accept_input(prompt).value_or(0) : 0;
    // Only a saved prompt may replace the undelivered ones; after a failure they must stay on
    // disk.
    if (begins_) delivered();
}

std::optional<UserContent> PromptQueue::take_along() {
    // has_waited() dereferences at_hooks_, so the test for it comes first. Withdrawing keeps the
    // prompt from coming back here as well as in the other session.
    if (!at_hooks_ || has_waited()) return std::nullopt;
    withdraw({at_hooks_->input_id});
    return release();
}

void PromptQueue::keep(const std::vector<UserContent>& prompts) {
    if (prompts.empty()) return;
    std::vector<uint64_t> inputs;  // 0: it couldn't be saved
    for (const UserContent& prompt : prompts)
        inputs.push_back(!store_           ? 0
                         : prompt.input_id ? prompt.input_id
                                           : store_->accept_input(prompt).value_or(0));
    // Must run before the new inputs are listed, or it would withdraw them too.
    delivered();  // what came back before was a part of them
    keep_undelivered(inputs);
}

// Inputs of 0 have nothing to withdraw. A failure is only traced, and the rest are still tried.
void PromptQueue::withdraw(const std::vector<uint64_t>& inputs) const {
    for (uint64_t input : inputs)
        if (auto done = input ? store_->withdraw_input(input) : Result<void>(); !done)
            trace("tui", "an undelivered prompt stays: {}", done.error().name);
}

// Two kept and one lost give "2 queued prompts were not sent.", how they come back, then "1 more
// queued prompt was not sent." and that it can't. All zero gives an empty text.
std::string unsent_prompts_text(UnsentPrompts unsent, bool stays) {
    std::string text;
    auto add = [&](size_t prompts, std::string_view which, std::string_view of_one = {},
                   std::string_view of_more = {}) {
        if (prompts == 0) return;
        text += fmt::format("{}{} {}{} not sent.{}", text.empty() ? "" : " ", prompts, which,
                            prompts == 1 ? "prompt was" : "prompts were", prompts == 1 ? of_one : of_more);
    };
    if (unsent.unstarted == 1)
        text = "Your last prompt had not started, so it was not sent.";
    else if (unsent.unstarted)
        text = fmt::format("Your last {} prompts had not started, so they were not sent.", unsent.unstarted);
    const std::string back =
        stays ? " back when you reopen this session." : " back when you reopen the session you left.";
    add(unsent.kept, "queued ", " It comes" + back, " They come" + back);
    add(unsent.lost, unsent.kept ? "more queued " : "queued ", " It was not saved, so it cannot come back.",
        " They were not saved, so they cannot come back.");
    add(unsent.of_subagents, "queued subagent ");
    return text;
}

}  // namespace zelk::tui
