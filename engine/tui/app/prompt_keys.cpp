/*
 * Gives each key its meaning for the agent that shows. take() tries the meanings in a fixed order,
 * and the composer gets what is left. Leaving, clearing and cancelling by repeated keys rest on
 * three deadlines: a first press sets one, a second before it acts, and armed() reads them for the
 * footer. enter() decides whether the line is a command to run or a prompt to submit.
 */
#include "engine/tui/app/prompt_keys.h"

#include <optional>
#include <string>
#include <utility>

#include "base/sync/deadline.h"
#include "engine/conversation/attach_image.h"
#include "engine/tui/accounts/account_commands.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"
#include "engine/tui/commands/agent_commands.h"
#include "engine/tui/commands/command_table.h"
#include "engine/tui/commands/copy.h"
#include "engine/tui/commands/keys.h"
#include "engine/tui/commands/model_commands.h"
#include "engine/tui/hooks/hook_desk.h"
#include "engine/tui/view/layer.h"

namespace zelk::tui {
namespace {

constexpr int64_t kCancelWindowMs = 1001;  // a second escape cancels the turn
constexpr int64_t kClearWindowMs = 501;    // a second escape drops what was written
constexpr int64_t kExitWindowMs = 3000;    // a second ctrl+c ends the program

}  // namespace

// The first that applies wins. With a draft and a running turn, two escapes clear the draft, and
// it takes two more to stop the turn.
EscapeUse escape_use(Face& face) {
    AgentTab& tab = face.agents.shown();
    return face.kept<HookDesk>().can_stop()   ? EscapeUse::stop_hooks
           : !tab.prompt().composer().empty() ? EscapeUse::clear
           : tab.running() && !tab.stopping() ? EscapeUse::stop_turn
                                              : EscapeUse::nothing;
}

PromptKeys::PromptKeys(Face& face) : face_(face), shortcuts_(face.kept<ShortcutKeys>()) {}

PromptArea& PromptKeys::prompt() const { return face_.agents.shown().prompt(); }

void PromptKeys::take(const Key& key) {
    AgentTab& tab = face_.agents.shown();
    PromptArea& prompt = tab.prompt();
    Composer& composer = prompt.composer();
    // Comes before the lists, so none of them can swallow it.
    if (key.is(Key::Kind::control, 'c')) return interrupt();
    // Any other key in between makes the next ctrl+c a first one again.
    exit_armed_until_ = 0;
    if (prompt.list_key(key)) return;
    if (const Shortcut* shortcut = prompt.listing() ? nullptr : shortcuts_.find(key)) return use(*shortcut);
    if (const KeyEntry* entry = find_key(key)) return entry->run(face_);
    if (key.kind == Key::Kind::escape) return escape();
    // A key that gets this far breaks a pair of escapes: the next escape counts as the first.
    clear_armed_until_ = cancel_armed_until_ = 0;
    if (key.kind == Key::Kind::enter && !key.shift && !key.alt) return enter();
    // While a turn runs, ctrl+d is swallowed rather than ending the program. With text in the
    // composer it goes there as an ordinary key.
    if (key.is(Key::Kind::control, 'd') && composer.empty()) {
        if (!tab.running()) face_.exit.emplace();
        return;
    }
    if (key.kind == Key::Kind::up && composer.empty()) {
        // With nothing to take back, the key goes on to the composer below.
        if (auto taken = tab.running() ? tab.queue().take_back() : std::nullopt)
            return prompt.set_text(std::move(taken->text));
    }
    const bool taken = prompt.key(key);
    if (!taken && key.kind == Key::Kind::down && composer.empty() && face_.agents.all().size() > 1)
        return open_agents_menu(face_);
    say_remark();
    if (std::string copied = composer.take_copied(); !copied.empty()) copy_text(face_, std::move(copied));
}

// Each press does the first thing that applies. With a running turn and a draft, the first press
// clears the draft and arms nothing, the second cancels the turn and arms the exit, and a third
// within three seconds leaves.
void PromptKeys::interrupt() {
    const int64_t now = monotonic_ms();
    if (face_.layers.menu_open()) return face_.layers.close_menus();
    AgentTab& tab = face_.agents.shown();
    if (stop_errand(face_)) return;
    if (now < exit_armed_until_) {  // what stands there then came back, and does so again
        face_.exit.emplace();
        return;
    }
    // What is being written goes first; the turn takes a key of its own.
    const bool writes = !prompt().composer().empty();
    if (tab.running() && writes) return prompt().set_text("");
    exit_armed_until_ = now + kExitWindowMs;
    tab.cancel();
    // writes was read before cancel(), so a prompt that cancel() may bring back into an empty
    // composer isn't wiped.
    if (writes) prompt().set_text("");
}

void PromptKeys::escape() {
    using enum EscapeUse;
    if (stop_errand(face_)) return;
    const EscapeUse use = escape_use(face_);
    if (use == nothing) return;
    const int64_t now = monotonic_ms();
    // Clearing has its own deadline, so an escape that armed it can't confirm a cancel. Stopping
    // hooks and stopping a turn share the other.
    int64_t& armed_until = use == clear ? clear_armed_until_ : cancel_armed_until_;
    const bool armed = now < armed_until;
    // A first escape at 10000 ms with a draft arms until 10501: one at 10500 clears, one at 10501
    // arms anew. Acting disarms, so a third press starts over.
    armed_until = armed ? 0 : now + (use == clear ? kClearWindowMs : kCancelWindowMs);
    if (!armed) return;
    if (use == clear) prompt().set_text("");
    if (use == stop_hooks) face_.kept<HookDesk>().stop();
    if (use == stop_turn) face_.agents.shown().cancel();
}

// Only compares times, so an announcement lapses without anything being reset. The exit outranks
// the others.
Footer::Armed PromptKeys::armed() const {
    using enum Footer::Armed;
    const int64_t now = monotonic_ms();
    return now < exit_armed_until_     ? exit
           : now < clear_armed_until_  ? clear
           : now < cancel_armed_until_ ? interrupt
                                       : nothing;
}

void PromptKeys::use(const Shortcut& shortcut) {
    if (shortcut.preset) return use_preset(face_, *shortcut.preset);
    // May hold nothing. It is dereferenced only under run, so shortcut_use() must give run only
    // for text that parses.
    auto command = parse_command(shortcut.command);
    switch (shortcut_use(shortcut.command)) {
        case ShortcutUse::run: return run_command(face_, *command);
        case ShortcutUse::type:
            // The command is only written out, for the person to send. It must neither replace a
            // draft nor go in while prompts are queued.
            if (prompt().composer().empty() && face_.agents.shown().queue().texts().empty())
                return prompt().set_text(shortcut.command);
            return say("shortcut", "clear the draft to use this shortcut's command; nothing changed");
        case ShortcutUse::none:
            return say("shortcut", "this command is not available from shortcuts; nothing ran");
    }
}

void PromptKeys::enter() {
    AgentTab& tab = face_.agents.shown();
    Composer& composer = prompt().composer();
    const std::string line = prompt().line();
    // Enter on a blank line sends nothing: it resumes a turn that broke off, or retries at once
    // where a countdown runs.
    if (line.find_first_not_of(" \t\r\n") == std::string::npos) {
        if (tab.broken_off() && !tab.running()) tab.resume();
        if (tab.running() && tab.status().counts_down()) tab.retry();
        return;
    }
    // What is written beside an image is for the model, unless it is about images.
    const bool with_images = !composer.images().empty();
    // Right behind a prompt that came back a command is meant as one, and the prompt stays.
    const std::string& back = tab.returned();
    // With "fix it" returned and "fix it/x" in the composer, words becomes "/x" if that parses as
    // a command. Otherwise the whole line is treated as usual.
    const bool behind = !back.empty() && line.starts_with(back + "/") &&
                        parse_command(std::string_view(line).substr(back.size()));
    const std::string words = behind ? line.substr(back.size()) : with_images ? composer.words() : line;
    auto command = parse_command(words);
    // A command dropped here goes on as a prompt. Images don't matter behind a returned prompt,
    // since they belong to the text that stays.
    if (command && (!is_offered(*command->command, face_) ||
                    (with_images && !behind && command->command->section != "Media")))
        command.reset();
    if (command) {
        // For a command "/x" that needs an argument, the first enter writes "/x " and waits; a
        // second finds just that and shows the usage.
        if (command->command->argument == CommandEntry::Argument::must && command->argument.empty()) {
            const std::string ready = std::string(command->command->name) + " ";
            if (behind || words == ready)  // and still without a word
                say({}, "usage: " + std::string(command->command->usage), Notice::Tone::error);
            if (!with_images && !behind) prompt().set_text(ready);
            return;
        }
        // Behind "fix it", only the length of "/x", 2, is passed, so the prompt before it stays; 0
        // stands for a command that is the whole text. This is done before the command runs, which
        // may itself write to the composer.
        composer.take_command(without_key(*command, words),
                              behind ? words.size() : 0);  // up brings it back, too
        prompt().changed();
        return run_command(face_, *command);
    }
    const bool calls_skill = !command && prompt().skills().calls_skill(line);
    // line already has the selected name in full, while the composer may hold only its beginning.
    // take() below reads the composer, so the two are made equal first.
    if (calls_skill && prompt().listing() && !with_images) prompt().take_line();
    if (!with_images && !calls_skill && is_failed_command(line))
        return say("command", failed_command_text(line), Notice::Tone::error);
    AgentTab& reader = face_.agents.for_prompts();
    // Checked before composer.take(), so that a refused prompt is still there to send later.
    if (!reader.queue().has_room())
        return say("prompt", std::to_string(PromptQueue::kMost) +
                                 " prompts already wait behind one that has not started, so this one "
                                 "stays in the composer.");
    for (auto& [label, paste] : composer.pastes()) reader.transcript().know_paste(label, paste);
    auto content = composer.take();
    if (!content) return say("images", conversation::image_problem(content.error()), Notice::Tone::error);
    say_remark();
    reader.submit(std::move(*content));
    prompt().changed();
}

void PromptKeys::say(std::string_view about, std::string_view text, Notice::Tone tone) {
    tui::say(face_.agents.shown(), tone, about, text);
}

// Taking the remark removes it from the composer, so it is told once.
void PromptKeys::say_remark() {
    if (Composer::Remark remark = prompt().composer().take_remark(); !remark.text.empty())
        say(remark.about, remark.text, remark.failed ? Notice::Tone::error : Notice::Tone::info);
}

}  // namespace zelk::tui
