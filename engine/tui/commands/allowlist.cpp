/*
 * Shows and changes the rules that let tools run without asking. A command is parsed into an Order
 * on the loop; viewing reads the settings and answers at once, while a change runs as a job that
 * writes the settings, loads them again and has the running ones reloaded. The job touches no
 * transcript: it hands back a closure that adds the notice once it is called on the loop. One
 * table of kinds serves parsing, listing and completion, so its words have to agree with what a
 * person types.
 */
#include "engine/tui/commands/allowlist.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/error_words.h"
#include "base/text/counted.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/enum_words.h"
#include "base/trace/trace.h"
#include "engine/config/write_settings.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"
#include "engine/tui/app/open_agent.h"

namespace zelk::tui {
namespace {

using config::RuleChange;
using Kind = RuleChange::Kind;
using Tone = Notice::Tone;

constexpr std::string_view kAllowlistUsage =
    "usage: /allowlist [view [effective|workspace|global]|[workspace|global] add|remove|reset ...]";
constexpr std::string_view kResetUsage =
    "usage: /allowlist reset [commands|tools|urls|web-fetch-domains|all]";

struct KindWords {
    Kind kind{};
    std::string_view one, many, heading;
    std::string_view tool;  // that its rules name; empty: what is typed
};
// The order matters: listings follow it, and allowlist_words() reaches the tools row by its index,
// 1.
constexpr KindWords kKinds[] = {
    {Kind::commands, "command", "commands", "commands", "bash"},
    {Kind::tools, "tool", "tools", "tools", ""},
    {Kind::urls, "url", "urls", "urls", "url"},
    {Kind::web_fetch_domains, "web-fetch-domain", "web-fetch-domains", "web-fetch domains", "web_fetch"}};

Notice notice(Tone tone, std::string text, std::string extra = {}) {
    // Usage texts go without a title and are known by this prefix, so a new one has to begin with
    // it.
    const bool usage = text.starts_with("usage: ");
    return {
        .tone = tone, .title = usage ? "" : "allowlist", .text = std::move(text), .extra = std::move(extra)};
}

// Sorts a stored rule by its tool. Three names count as urls, though a rule added here is written
// as "url"; a name that isn't listed, such as "read_file", falls under tools. It never gives
// Kind::all, which the callers handle themselves.
Kind kind_of(std::string_view tool) {
    if (tool == "bash") return Kind::commands;
    if (tool == "web_fetch") return Kind::web_fetch_domains;
    return tool == "url" || tool == "open_url" || tool == "browser_navigate" ? Kind::urls : Kind::tools;
}

enum class View { effective, workspace, global };
constexpr auto kViews = enum_words<View>(
    {{View::effective, "effective"}, {View::workspace, "workspace"}, {View::global, "global"}});
// Keeps allow rules only. The effective view takes them from both scopes; otherwise the rule's
// workspace flag has to equal whether the workspace was asked for, so the global view keeps those
// where it is false.
std::vector<config::PermissionRule> allowed(const config::Settings& settings, View view) {
    std::vector<config::PermissionRule> rules;
    for (const config::PermissionRule& rule : settings.permission_rules)
        if (rule.decision == config::PermissionRule::Decision::allow &&
            (view == View::effective || rule.workspace == (view == View::workspace)))
            rules.push_back(rule);
    return rules;
}

// A tool rule is shown by its tool, since its pattern is just "*"; the others by their pattern.
// Kinds without rules get no heading, so an empty text means there are none at all.
Notice listing(const config::Settings& settings, View view) {
    std::string text;
    for (const KindWords& words : kKinds) {
        std::string group;
        for (const config::PermissionRule& rule : allowed(settings, view))
            if (kind_of(rule.tool) == words.kind)
                group += "    " + printable(words.kind == Kind::tools ? rule.tool : rule.pattern) + "\n";
        if (!group.empty()) text += fmt::format("  {}:\n{}", words.heading, group);
    }
    // Drops the last line break, which would otherwise end the notice with an empty row.
    if (!text.empty()) text.pop_back();
    std::string head = fmt::format("{} rules", kViews[view]);
    if (text.empty()) head += ": none";
    return notice(Tone::info, std::move(head), std::move(text));
}

// Runs beside the loop. The new rules hold at once, for all agents here.
struct Order {
    // Stays set for a global change too, as loading needs it; an empty change.workspace is what
    // marks the change as global.
    std::string workspace;  // the session's
    RuleChange change;
    // A view is enough here: it points to a literal, which outlives the job.
    std::string_view kind;  // as it is told
    // Copied, because the job may run after the command's argument is gone.
    std::string rule;
};
// The tab may be closed meanwhile: only what comes back to the loop may look at it.
Jobs::Done carry_out(const Order& order, config::ActiveSettings& settings, AgentTab& tab) {
    using Action = RuleChange::Action;
    const std::string_view scope = order.change.workspace.empty() ? "global" : "workspace";
    const View view = order.change.workspace.empty() ? View::global : View::workspace;
    const Action action = order.change.action;
    // Binds the tab by reference and uses it only inside the returned closure, which keeps the job
    // itself away from it.
    auto tell = [&tab](Notice told) -> Jobs::Done {
        return [&tab, told = std::move(told)] { tab.transcript().add_notice(told); };
    };
    // Has to be read before the write, as a reset counts its rules by comparison. If it can't be
    // read the change goes ahead and the count is given as 0.
    auto before = config::load_settings(order.workspace);
    auto written = config::write_settings(order.change);
    if (!written) {
        trace("tui", "allow rules not changed: {}", written.error().name);
        static constexpr auto kFailed = enum_words<Action>({{Action::remember, "add rule to"},
                                                            {Action::forget, "remove rule from"},
                                                            {Action::revoke_allowed, "reset rules in"}});
        return tell(notice(Tone::error, fmt::format("failed to {} settings (scope={}, error={})",
                                                    kFailed[action], scope, written.error().name)));
    }
    // From here on the change is written. Failing to load it again or to reload the running
    // settings leads to the same warning, which says that it was saved, not that it is in force.
    auto after = config::load_settings(order.workspace);
    if (after)
        if (auto taken = settings.reload({"permission"}); !taken) after = std::unexpected(taken.error());
    if (!after)
        return tell(notice(Tone::warning, fmt::format("saved but effective source unknown and runtime reload "
                                                      "failed ({})",
                                                      after.error().name)));
    std::string text;
    if (action == Action::revoke_allowed) {
        // Compares the allow rules of the changed scope: 8 before and 5 after make 3 removed.
        const size_t removed =
            before ? allowed(before->settings, view).size() - allowed(after->settings, view).size() : 0;
        text = fmt::format("reset {}: removed {} (scope={})", order.kind, counted(removed, "rule"), scope);
        const auto stays = [&](const config::PermissionRule& rule) {
            return order.change.kind == Kind::all || kind_of(rule.tool) == order.change.kind;
        };
        // A global reset leaves the workspace's own rules alone. If some of the reset kind are
        // still there, the notice adds this, since they go on allowing things.
        if (view == View::global && std::ranges::any_of(allowed(after->settings, View::workspace), stays))
            text += "; global rules shadowed by workspace settings";
    } else if (action == Action::forget && !written->committed) {
        // The write succeeded but committed nothing, which for a removal means that no rule
        // matched.
        text = fmt::format("no matching rule for {} {}", order.kind, order.rule);
    } else {
        text = fmt::format("{} {} {} (scope={})", action == Action::forget ? "removed" : "added", order.kind,
                           order.rule, scope);
    }
    return tell(notice(Tone::info, std::move(text)));
}

}  // namespace

// Builds the tree of completions to mirror what run_allowlist() parses: add, remove and reset
// stand at the top and again under each scope, because the scope may be left out.
std::vector<PaletteWord> allowlist_words() {
    auto plain = [](std::initializer_list<std::string_view> names) {
        std::vector<PaletteWord> words;
        for (std::string_view name : names) words.push_back({.name = std::string(name), .detail = {}});
        return words;
    };
    std::vector<PaletteWord> kinds, resets;
    // Adding and removing take the singular, resetting the plural, just as the two lookups in
    // run_allowlist() do.
    for (const KindWords& words : kKinds) {
        kinds.push_back({.name = std::string(words.one), .detail = {}, .goes_on = true});
        resets.push_back({.name = std::string(words.many), .detail = {}});
    }
    kinds[1].next = plain({"read_file", "write_file", "edit_file", "glob_files", "grep_files", "skill",
                           "install_skill", "subagent"});
    resets.push_back({.name = "all", .detail = {}});
    // The kinds and resets are copied in here, so they have to be complete by now.
    const std::vector<PaletteWord> changes = {
        {.name = "add", .detail = {}, .next = kinds, .goes_on = true},
        {.name = "remove", .detail = {}, .next = kinds, .goes_on = true},
        {.name = "reset", .detail = {}, .next = resets, .goes_on = true}};
    std::vector<PaletteWord> words = {
        {.name = "view", .detail = {}, .next = plain({"effective", "workspace", "global"}), .goes_on = true}};
    words.insert(words.end(), changes.begin(), changes.end());
    for (const char* scope : {"workspace", "global"})
        words.push_back({.name = scope, .detail = {}, .next = changes, .goes_on = true});
    return words;
}

void run_allowlist(Face& face, std::string_view argument) {
    if (!ready_agent(face)) return;
    AgentTab& tab = face.agents.shown();
    auto say = [&](Notice told) { tab.transcript().add_notice(std::move(told)); };
    const std::string workspace = tab.settings()->workspace();
    // Each take_word() also shortens the argument, so what is left at the end is the pattern.
    // Keywords are lowered and the pattern stays as typed: "GLOBAL Add command git status" ends
    // with the rule "git status".
    std::string action = lower_ascii(take_word(argument));
    if (action.empty() || action == "view") {
        const std::string which = lower_ascii(take_word(argument));
        const auto view = which.empty() ? View::effective : kViews.find(which);
        if (!view) return say(notice(Tone::error, std::string(kAllowlistUsage)));
        auto settings = config::load_settings(workspace);
        if (!settings)
            return say(
                notice(Tone::error, "the settings can't be read: " + error_notice(settings.error().name)));
        return say(listing(settings->settings, *view));
    }
    // Without a scope word the change goes to the workspace.
    Order order{.workspace = workspace, .change = {.workspace = workspace}, .kind = {}, .rule = {}};
    if (action == "workspace" || action == "global") {
        if (action == "global") order.change.workspace.clear();
        action = lower_ascii(take_word(argument));
    }
    const std::string kind = lower_ascii(take_word(argument));
    if (action == "reset") {
        auto words = std::ranges::find(kKinds, kind, &KindWords::many);
        // "all" has no row in the table, so words is then the end and mustn't be dereferenced; the
        // two choices below test for it first.
        if (words == std::end(kKinds) && kind != "all")
            return say(notice(Tone::error, std::string(kResetUsage)));
        order.change.action = RuleChange::Action::revoke_allowed;
        order.change.kind = kind == "all" ? Kind::all : words->kind;
        order.kind = kind == "all" ? "all" : words->many;
    } else if (action == "add" || action == "remove") {
        auto words = std::ranges::find(kKinds, kind, &KindWords::one);
        if (words == std::end(kKinds) || argument.empty())
            return say(notice(
                Tone::error,
                fmt::format("usage: /allowlist {} [command|tool|url|web-fetch-domain] <pattern>", action)));
        order.change.action = action == "add" ? RuleChange::Action::remember : RuleChange::Action::forget;
        order.change.decision = config::PermissionRule::Decision::allow;
        const bool tool = words->kind == Kind::tools;
        // For a tool the typed text is the tool and the pattern is "*"; otherwise the table gives
        // the tool and the typed text is the pattern. "add tool read_file" makes read_file with
        // "*", "add command git status" makes bash with "git status".
        order.change.tool = tool ? argument : words->tool;
        order.change.pattern = tool ? "*" : std::string(argument);
        order.kind = words->one;
        order.rule = argument;
    } else {
        return say(notice(Tone::error, std::string(kAllowlistUsage)));
    }
    (void)tab.jobs().start("allowlist", [&tab, settings = tab.settings(), order = std::move(order)](
                                            const Cancel&) { return carry_out(order, *settings, tab); });
}

}  // namespace zelk::tui
