#include "engine/tui/commands/permission_commands.h"

#include <fmt/format.h>

#include <string>
#include <utility>
#include <vector>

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

namespace zelk::tui {
namespace {

using Tone = Notice::Tone;

constexpr std::string_view kUsage =
    "usage: /permissions [ask|auto|full-access|reset]\n"
    "       /permissions remember <allow|deny> <tool-name> <arguments-json>\n"
    "       /permissions revoke <rule-id>";

void say_rules(AgentTab& tab) {
    std::string rules;
    const auto now = tab.access()->now();
    for (const policy::PermissionRule& rule : now->rules)
        rules += fmt::format("settings: {} {} {}\n", config::kDecisionWords[rule.decision], rule.tool,
                             rule.pattern);
    for (const policy::Grant& grant : now->grants)
        rules += fmt::format("this session: allow {} {}\n", grant.tool, grant.value);
    if (const auto& remembered = now->remembered)
        for (const auto& entry : remembered->entries())
            rules += fmt::format("remembered: {} {} (rule {})\n", entry.refused ? "deny" : "allow",
                                 one_line(entry.label, 120), entry.id);
    if (rules.empty()) rules = "no rules of your own\n";
    say(tab, Tone::info, "permissions", "mode " + std::string(config::permission_mode_label(now->mode)),
        rules + std::string(kUsage));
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
    if (word.empty()) return say_rules(*tab);
    if (is_rule_command(word)) {
        if (auto question = rule_question(word, *tab)) face.layers.open(std::move(question));
        return;
    }
    const bool reset = equal_ignoring_case(word, "reset");
    auto mode = reset ? PermissionMode::ask : config::parse_permission_mode(word);
    if (!mode)
        return say(*tab, Tone::error, {}, kUsage.substr(0, kUsage.find('\n')),
                   kUsage.substr(kUsage.find('\n') + 1));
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
    const int now = static_cast<int>(tab.access()->now()->mode);
    change_mode(face, static_cast<PermissionMode>((now + 1) % 3));
}

}  // namespace zelk::tui
