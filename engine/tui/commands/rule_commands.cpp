/*
 * Lets a person add or remove a saved-session rule for one exact action. Each command is checked
 * first and turned into a confirm card, so nothing changes until the answer is yes. The confirmed
 * callback reads the rules again, edits its own copy and passes it to keep, which stores it before
 * putting it in force. Refusals on the way are said as notices, and the caller gets null instead
 * of a card.
 */
#include "engine/tui/commands/rule_commands.h"

#include <algorithm>
#include <functional>
#include <utility>

#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/number.h"
#include "base/trace/trace.h"
#include "engine/policy/approval.h"
#include "engine/policy/remembered.h"
#include "engine/sessions/log/record.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"
#include "engine/tui/cards/confirm_card.h"

namespace zelk::tui {
namespace {

using policy::RememberedDecisions;
using Tone = Notice::Tone;

constexpr std::string_view kUsage =
    "usage: /permissions remember <allow|deny> <tool-name> <arguments-json>\n"
    "       /permissions revoke <rule-id>";

// Returns a copy, empty when nothing was remembered, so callers can edit it without touching the
// rules in force.
RememberedDecisions decisions_of(const AgentTab& tab) {
    const auto remembered = tab.access()->now()->remembered;
    return remembered ? *remembered : RememberedDecisions();
}

// The store comes first: if writing fails, the old rules stay in force and match what is saved.
// The other order could leave a rule at work that is gone after a restart.
void keep(AgentTab& tab, RememberedDecisions decisions) {
    if (auto stored = tab.store()->set(sessions::SessionSettingKey::permissions, decisions.json()); !stored) {
        trace("tui", "permission rules not stored: {}", stored.error().name);
        return say(tab, Tone::error, "permissions", "failed to persist current session");
    }
    tab.access()->set_remembered(std::make_shared<RememberedDecisions>(std::move(decisions)));
    say(tab, Tone::info, "permissions", "saved-session permission rule updated");
}

// The card holds the agent's id, not its tab. The answer thus reaches the agent that was shown
// when the question was asked, even if another one is on screen by then.
std::unique_ptr<Layer> question(Face& face, std::string question, std::string_view about,
                                std::string consequence, std::function<void(AgentTab&)> confirm) {
    return std::make_unique<ConfirmCard>(
        ConfirmCard::About{.kind = "Permission rule",
                           .question = std::move(question),
                           .subject = std::string(about),
                           .consequence = std::move(consequence)},
        [&face, agent = face.agents.shown_id(), confirm = std::move(confirm)](bool yes) {
            AgentTab* tab = face.agents.find(agent);
            if (!tab) return;  // another session has its place by now
            if (yes) return confirm(*tab);
            say(*tab, Tone::info, "permissions", "saved-session permission change cancelled");
        });
}

// What the call would do, found out without doing it.
std::optional<policy::Action> exact_action(std::string_view name, std::string_view arguments, AgentTab& tab) {
    // Preparing yields the same kind of action that a real call would be judged by. An unknown
    // tool, one that cannot prepare, a failed preparation or a result that is not a run all give
    // no action.
    const tools::ToolRef tool = tools::find_tool(tab.tools(), name);
    if (!tool || !tool->prepare) return std::nullopt;
    const std::string& folder = tab.settings()->workspace();
    tools::ToolContext context;
    context.workspace_root = context.cwd = folder;
    context.call_id = "permission-rule-management";
    context.mode = tab.access()->now()->mode;
    context.session = tab.store().get();
    context.cancel = &Cancel::never();
    const ToolCall call{
        .id = context.call_id, .name = std::string(name), .arguments_json = std::string(arguments)};
    auto prepared = tool->prepare(call, context);
    if (!prepared || !std::holds_alternative<std::unique_ptr<tools::ToolRun>>(*prepared)) return std::nullopt;
    // The action is returned by value, because the prepared run that it comes from ends with this
    // function.
    return std::get<std::unique_ptr<tools::ToolRun>>(*prepared)->action();
}

// Expects the text after the word "remember". A rule is made only if the arguments can be prepared
// into an action that has a canonical form.
std::unique_ptr<Layer> remember(std::string_view rest, Face& face) {
    AgentTab& tab = face.agents.shown();
    // Each take_word cuts a word off the front, so the order counts. From "deny shell {"a": 1}"
    // they take "deny" and "shell", and the JSON stays whole in rest, spaces included.
    const std::string_view decision = take_word(rest), name = take_word(rest);
    const bool refuse = equal_ignoring_case(decision, "deny");
    if ((!refuse && !equal_ignoring_case(decision, "allow")) || name.empty() || rest.empty()) {
        say(tab, Tone::error, {}, kUsage);
        return nullptr;
    }
    auto action = exact_action(name, rest, tab);
    if (!action || policy::canonical_action(*action).empty()) {
        say(tab, Tone::error, "permissions",
            "could not prepare that exact permission action without executing it");
        return nullptr;
    }
    // Asks only whether there is an answer for this action already, not which one, since the new
    // rule would replace either.
    const bool replaces = decisions_of(tab).refused(*action).has_value();
    // The text shown on the card is also the label stored with the rule. It is copied out here,
    // before the action that command points into is moved to the callback.
    const auto* command = std::get_if<policy::CommandAction>(&action->detail);
    const std::string about =
        command ? command->command.text() : policy::approval_preview(*action, name).header;
    return question(
        face, refuse ? "Remember deny for this saved session?" : "Remember allow for this saved session?",
        about,
        replaces ? "Confirm replacement of the existing exact saved-session rule. The action "
                   "will not run."
                 : "Confirm this exact saved-session permission rule. The action will not run.",
        [refuse, about, action = std::move(*action)](AgentTab& its) {
            // Read again at the moment of the yes, because other rules may have changed while the
            // card was open; saving the earlier copy would undo them.
            RememberedDecisions decisions = decisions_of(its);
            if (auto added = decisions.remember(action, refuse, about); !added)
                return say(its, Tone::warning, "permissions",
                           added.error() == "PermissionStateFull"
                               ? "saved-session permission rule capacity reached"
                               : "saved-session permission rule is invalid");
            keep(its, std::move(decisions));
        });
}

// Looks the rule up now only to show its label and to turn down unknown ids early. The callback
// keeps just the id.
std::unique_ptr<Layer> revoke(std::string_view rest, Face& face) {
    AgentTab& tab = face.agents.shown();
    const auto id = read_number<uint64_t>(rest);
    if (!id) {
        say(tab, Tone::error, {}, kUsage);
        return nullptr;
    }
    const RememberedDecisions decisions = decisions_of(tab);
    auto rule = std::ranges::find(decisions.entries(), *id, &RememberedDecisions::Entry::id);
    if (rule == decisions.entries().end()) {
        say(tab, Tone::warning, "permissions", "saved-session permission rule not found");
        return nullptr;
    }
    // The label lives in the local copy of the rules, and question makes its own string of it
    // before that copy ends.
    return question(face, "Revoke this saved-session permission rule?", rule->label,
                    "Confirm revocation of this stored rule. No current action will be prepared or run.",
                    [id = *id](AgentTab& its) {
                        RememberedDecisions left = decisions_of(its);
                        // False if the rule went away while the card was open; nothing is stored
                        // then.
                        if (!left.forget(id))
                            return say(its, Tone::warning, "permissions",
                                       "saved-session permission rule changed before confirmation");
                        keep(its, std::move(left));
                    });
}

}  // namespace

// Takes the word off its own copy of the view, so the caller's argument stays whole and
// rule_question can take the word off again.
bool is_rule_command(std::string_view argument) {
    const std::string_view word = take_word(argument);
    return equal_ignoring_case(word, "remember") || equal_ignoring_case(word, "revoke");
}

// Call this only after is_rule_command said yes: a first word other than "revoke" is handled as
// "remember".
std::unique_ptr<Layer> rule_question(std::string_view argument, Face& face) {
    AgentTab& tab = face.agents.shown();
    const bool revokes = equal_ignoring_case(take_word(argument), "revoke");
    if (!tab.store()) {
        say(tab, Tone::error, "permissions",
            "saved-session permission rules require an active saved session");
        return nullptr;
    }
    // Rules wait until the agent has no open question, so that they do not change under a prompt
    // that is still to be answered.
    if (!tab.questions().empty()) {
        say(tab, Tone::warning, "permissions",
            "finish the active permission prompt before managing saved-session rules");
        return nullptr;
    }
    return revokes ? revoke(argument, face) : remember(argument, face);
}

}  // namespace zelk::tui
