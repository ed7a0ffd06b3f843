/*
 * Shows and changes what the agent on screen may do without asking. The argument picks the path:
 * nothing opens a panel with the rules in force, a rule command becomes a question to confirm, and
 * other words must name a mode or say reset. Mode changes, typed or stepped through, meet in
 * change_mode, which files a request under the shown agent's id. What must follow the change
 * travels with the request as a callback.
 */
#include "engine/tui/commands/permission_commands.h"

#include <fmt/format.h>

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "base/contains.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/config/words.h"
#include "engine/policy/remembered.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"
#include "engine/tui/app/open_agent.h"
#include "engine/tui/app/setting_changes.h"
#include "engine/tui/commands/rule_commands.h"
#include "engine/tui/menus/details_panel.h"

namespace zelk::tui {
namespace {

using Tone = Notice::Tone;

// Works from one snapshot of the access state, so the mode, rules and grants listed belong to the
// same moment.
void open_rules(Face& face, const AgentTab& tab) {
    const auto now = tab.access()->now();
    std::vector<Detail> rules{{"Mode", std::string(config::permission_mode_label(now->mode))}};
    // Only the first row of a group carries its label: two settings rules give "Settings" and then
    // "". Rows of one group must therefore be added in a row, or an unlabelled one would seem to
    // belong to the group above it.
    auto add = [&](std::string_view from, const std::string& rule) {
        const bool first = !contains(rules, from, &Detail::label);
        rules.push_back({first ? std::string(from) : "", printable(rule), true});
    };
    for (const policy::PermissionRule& rule : now->rules)
        add("Settings",
            fmt::format("{} {} {}", config::kDecisionWords[rule.decision], rule.tool, rule.pattern));
    for (const policy::Grant& grant : now->grants)
        add("Session grants", fmt::format("allow {} {}", grant.tool, grant.value));
    // The rule id is printed because "/permissions revoke" takes it as its argument.
    if (const auto& remembered = now->remembered)
        for (const auto& entry : remembered->entries())
            add("Saved session", fmt::format("{} {} (rule {})", entry.refused ? "deny" : "allow",
                                             one_line(entry.label, 120), entry.id));
    // One row means that only the mode is there. The test has to come before the usage rows, which
    // would make the list longer in any case.
    if (rules.size() == 1) rules.push_back({"Rules", "none of your own"});
    for (std::string_view usage : {"[ask|auto|full-access|reset]",
                                   "remember <allow|deny> <tool-name> <arguments-json>", "revoke <rule-id>"})
        add("Usage", "/permissions " + std::string(usage));
    face.layers.open(std::make_unique<DetailsPanel>("Permissions", std::move(rules)));
}

void change_mode(Face& face, PermissionMode mode, std::function<void(AgentTab&)> made = {}) {
    SettingChange change{
        .agent = face.agents.shown_id(), .about = "permission-mode", .mode = mode, .made = std::move(made)};
    change.values.set("permission_mode", config::permission_mode_word(mode));
    face.changes.request(std::move(change));
}

}  // namespace

void run_permissions(Face& face, std::string_view word) {
    AgentTab* tab = ready_agent(face);
    if (!tab) return;
    if (word.empty()) return open_rules(face, *tab);
    if (is_rule_command(word)) {
        if (auto question = rule_question(word, face)) face.layers.open(std::move(question));
        return;
    }
    // A reset is a change to ask mode that also clears the session grants, so it skips the parser
    // and is told apart later by this flag.
    const bool reset = equal_ignoring_case(word, "reset");
    auto mode = reset ? PermissionMode::ask : config::parse_permission_mode(word);
    if (!mode)
        return say(*tab, Tone::error, {}, "usage: /permissions [ask|auto|full-access|reset]",
                   "       /permissions remember <allow|deny> <tool-name> <arguments-json>\n"
                   "       /permissions revoke <rule-id>");
    // The callback holds copies of the mode and the flag, since both locals end with this call.
    // Grants are forgotten in there and not here, so that they go along with the mode change.
    change_mode(face, *mode, [mode = *mode, reset](AgentTab& its) {
        if (reset) its.access()->forget_grants();
        if (reset)
            return say(its, Tone::info, "permissions", "permissions reset to ask, session grants cleared");
        say(its, mode == PermissionMode::full_access ? Tone::warning : Tone::info, "permissions",
            "mode set to " + std::string(config::permission_mode_label(mode)));
    });
}

void set_mode(Face& face, PermissionMode mode) { change_mode(face, mode); }

void next_mode(Face& face) {
    const AgentTab& tab = face.agents.shown();
    if (!tab.is_open()) return;
    // Steps through the modes by number and wraps: 1 gives 2, and 2 gives (2 + 1) % 3 = 0. This
    // needs the modes to be numbered 0 to 2 without gaps; a fourth would never be reached.
    const int now = static_cast<int>(tab.access()->now()->mode);
    change_mode(face, static_cast<PermissionMode>((now + 1) % 3));
}

}  // namespace zelk::tui
