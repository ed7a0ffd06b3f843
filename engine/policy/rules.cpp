/*
 * Finds the permission rule or the earlier grant that applies to an action. deciding_rule walks
 * the rules from last to first and picks a way of matching by the kind of action and by whether
 * the rule allows; rule_decision wraps it and sends MCP tools elsewhere. Rules that allow are
 * matched narrowly, on the whole target, while the others also reach the single commands of a line
 * and further folders. Grants take a separate path: is_granted builds the grant that the action
 * would need with grant_for and looks for it among those given.
 */
#include "engine/policy/rules.h"

#include <algorithm>

#include "base/files/resolve_path.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/glob.h"
#include "base/text/utf8.h"
#include "engine/policy/command_line.h"
#include "engine/policy/mcp_names.h"
#include "engine/policy/programs.h"
#include "engine/policy/shell_environment.h"
#include "engine/policy/target.h"

namespace zelk::policy {
namespace {

using Decision = PermissionRule::Decision;

bool is_stars(std::string_view pattern) {
    // An empty pattern is not one of stars, though matches_value lets it match an empty value.
    return !pattern.empty() && pattern.find_first_not_of('*') == std::string_view::npos;
}

// "/src" of "/src/**"
std::string_view folder_of(std::string_view pattern) {
    return pattern == "/**" ? "/" : pattern.substr(0, pattern.size() - 3);
}

bool is_command(const Action& action) {
    return action.kind == "bash" || action.kind == "monitor:stream" ||
           action.kind.starts_with("monitor:scheduled:");
}

bool is_domain(std::string_view text) {
    // True only for a text that domain_target gives back unchanged, so that equal domains can be
    // compared as strings.
    auto domain = domain_target(text);
    return text.starts_with("domain:") && domain && *domain == text;
}

bool matches_domain(const PermissionRule& rule, std::string_view target) {
    if (!is_domain(target)) return false;
    // To allow, a rule must name the tool and the domain exactly, with no wildcards in either.
    if (rule.decision == Decision::allow)
        return rule.tool == "web_fetch" && is_domain(rule.pattern) && rule.pattern == target;
    if (rule.pattern == "*") return true;
    // Other rules may be written more loosely: "domain:*.Example.org." is compared as
    // "*.example.org". The 7 is the length of "domain:".
    std::string_view host = rule.pattern;
    if (!host.starts_with("domain:")) return false;
    host.remove_prefix(7);
    if (host.ends_with('.')) host.remove_suffix(1);
    return host.size() <= 253 && wildcard_match(lower_ascii(host), target.substr(7));
}

// `*` and `?` stand for something only outside of quotes, and never for a quote.
bool matches_command_pattern(std::string_view pattern, std::string_view command) {
    // Remembers only the last star and, on a mismatch, lets it take one character more. For "git *
    // -v" and "git a -v" the star first takes nothing, " " fails against "a", and the second try
    // starts at the space behind it and matches to the end.
    size_t p = 0, c = 0, star = std::string_view::npos, retry = 0;
    bool quoted = false, quoted_at_star = false;
    while (c < command.size()) {
        char want = p < pattern.size() ? pattern[p] : '\0';
        // Inside quotes a star falls through to the next branch and has to equal the command's
        // character.
        if (p < pattern.size() && !quoted && want == '*') {
            star = ++p;
            retry = c;
            quoted_at_star = quoted;
        } else if (p < pattern.size() && (want == command[c] || (!quoted && want == '?'))) {
            if (want == '\'') quoted = !quoted;
            ++p, ++c;
        } else if (star != std::string_view::npos) {
            p = star;
            c = ++retry;
            // The characters behind the star are read anew, so the state of the quotes must go
            // back with them.
            quoted = quoted_at_star;
        } else {
            return false;
        }
    }
    while (p < pattern.size() && pattern[p] == '*') ++p;
    return p == pattern.size();
}

bool allows_command(const std::string& pattern, std::string_view command) {
    // Without wildcards the whole line must be the same, and it needn't be a plain one. With them,
    // both pattern and command have to be.
    if (pattern.find_first_of("*?") == std::string::npos) return pattern == command;
    return is_plain_command(pattern, true) && is_plain_command(command) &&
           matches_command_pattern(pattern, command);
}

// Whether the rule names something at that place, by what it says before its first wildcard.
bool leads_to(const PermissionRule& rule, std::string_view workspace, std::string_view place) {
    std::string_view named = std::string_view(rule.pattern).substr(0, rule.pattern.find_first_of("*?"));
    return !named.empty() && is_inside(normal_path(workspace, named), place);
}

// The command lines that a command comes down to, made only when a rule asks for them.
class StartedCommands {
public:
    // Takes the action's parsed line if its text is the target, which saves parsing again. Both
    // are only referred to, so action and target must outlive this object.
    StartedCommands(const Action& action, std::string_view target) : target_(target) {
        auto* run = std::get_if<CommandAction>(&action.detail);
        if (run && run->command.text() == target) line_ = &run->command;
    }

    bool match(std::string_view pattern) {
        // Parses on the first call and keeps the lines for the rules that follow.
        if (!read_) read(line_ ? *line_ : CommandLine(target_));
        const auto names_one = [&](std::string_view wanted) {
            return std::ranges::any_of(lines_, [&](auto& line) { return matches_value(wanted, line); });
        };
        if (names_one(pattern)) return true;
        // "git push *" is about "git push", too.
        if (!pattern.ends_with(" *")) return false;
        pattern.remove_suffix(2);
        // The space keeps this to patterns with a subcommand: "git push *" also covers "git push",
        // but "git *" isn't cut down to a bare "git".
        return pattern.contains(' ') && names_one(pattern);
    }

private:
    // Keeps up to three forms of each command. "/usr/bin/git -C x push" is kept as written, as
    // "git -C x push", and as "git push".
    void read(const CommandLine& line) {
        read_ = true;
        for (const Texts& words : line.started()) {
            const std::string_view name = program_name(words[0]);
            lines_.push_back(join(words, " "));
            // Has to follow the push_back above, since it takes the arguments from the line just
            // added.
            if (name != words[0]) lines_.push_back(std::string(name) + lines_.back().substr(words[0].size()));
            // "git -C x push" is "git push", too.
            const Program& program = find_program(name);
            // Steps over options, and over the value too where an option takes one: with "-C x
            // push" it goes from 1 to 3.
            size_t verb = 1;
            while (verb < words.size() && words[verb].starts_with('-'))
                verb += is_listed(program.valued, words[verb]) ? 2 : 1;
            // At 1 there were no options to leave out. At or past the end there is no verb, also
            // where the last option lacks its value.
            if (verb == 1 || verb >= words.size()) continue;
            lines_.push_back(std::string(name) + " " +
                             join(Texts(words.begin() + static_cast<ptrdiff_t>(verb), words.end()), " "));
        }
    }

    std::string_view target_;
    const CommandLine* line_ = nullptr;
    bool read_ = false;
    Texts lines_;
};

}  // namespace

bool names_tool(const PermissionRule& rule, const Action& action) {
    // A command answers to "bash" and "run_command" whatever its kind, so rules for either also
    // hold for monitors.
    return wildcard_match(rule.tool, action.kind) || wildcard_match(rule.tool, action.tool) ||
           (is_command(action) &&
            (wildcard_match(rule.tool, "bash") || wildcard_match(rule.tool, "run_command")));
}

bool matches_value(std::string_view pattern, std::string_view value) {
    // With no value only an empty pattern or one of stars matches; a rule about something
    // particular doesn't.
    if (value.empty()) return pattern.find_first_not_of('*') == std::string_view::npos;
    // The length is checked so that folder_of has three characters to cut.
    if (pattern.size() > 2 && pattern.ends_with("/**") && is_inside(value, folder_of(pattern))) return true;
    return wildcard_match(pattern, value);
}

const PermissionRule* deciding_rule(std::span<const PermissionRule> rules, const Action& action,
                                    std::string_view target, const RuleContext& context) {
    const bool command = is_command(action);
    // Cheap to make, as nothing is parsed until a rule asks for the started commands.
    StartedCommands started(action, target);
    // A path is tried as it is and, if absolute, also in the form that rule_path gives for the
    // workspace, so rules can be written either way.
    auto matches_path = [&](const PermissionRule& rule, std::string_view path) {
        return matches_value(rule.pattern, path) ||
               (path.starts_with('/') && matches_value(rule.pattern, rule_path(context.workspace, path)));
    };
    // Later rules win, so the first match from the back decides. The result points into rules and
    // is valid only as long as they are; null means that no rule applies.
    for (size_t i = rules.size(); i-- > 0;) {
        const PermissionRule& rule = rules[i];
        if (!names_tool(rule, action)) continue;
        // Decides how far a rule reaches. One that allows "npm test" doesn't cover "npm test; rm
        // x", while one that denies "rm *" does, through the started commands. For paths, an
        // allowing rule must also lead to context.own_place if there is one, and the others match
        // at any of context.folders, too.
        const bool allows = rule.decision == Decision::allow;
        bool matches = false;
        if (action.kind == "web_fetch")
            matches = matches_domain(rule, target);
        else if (command && allows)
            matches = allows_command(rule.pattern, target);
        else if (command)
            matches = matches_value(rule.pattern, target) || started.match(rule.pattern);
        else if (allows)
            matches = matches_path(rule, target) &&
                      (context.own_place.empty() || leads_to(rule, context.workspace, context.own_place));
        else
            matches = matches_path(rule, target) || std::ranges::any_of(context.folders, [&](auto& folder) {
                          return matches_path(rule, folder);
                      });
        if (matches) return &rule;
    }
    return nullptr;
}

std::optional<Decision> rule_decision(std::span<const PermissionRule> rules, const Action& action,
                                      std::string_view target, const RuleContext& context) {
    // An MCP tool is judged by its server and tool, so target and context play no part.
    if (auto* mcp = std::get_if<McpIdentity>(&action.detail)) return mcp_rule_decision(rules, action, *mcp);
    const PermissionRule* rule = deciding_rule(rules, action, target, context);
    return rule ? std::optional(rule->decision) : std::nullopt;
}

bool is_tool_denied(std::span<const PermissionRule> rules, const Action& action) {
    for (size_t i = rules.size(); i-- > 0;) {
        if (!names_tool(rules[i], action)) continue;
        if (rules[i].decision != Decision::deny) return false;
        if (is_stars(rules[i].pattern)) return true;
    }
    return false;
}

bool is_granted(std::span<const Grant> grants, const Action& action, std::string_view target,
                GrantScope scope) {
    // Made by the same function as the grants for single targets, so that both sides are put
    // together alike.
    const Grant wanted = grant_for(action, target);
    return std::ranges::any_of(grants, [&](const Grant& grant) {
        if (grant == wanted) return true;
        // A file's name may hold wildcards: only a folder that was meant stands for more than itself.
        return scope == GrantScope::any && grant.below && grant.tool == wanted.tool &&
               is_inside(wanted.value, folder_of(grant.value));
    });
}

Grant grant_for(const Action& action, std::string_view target) {
    Grant grant{.tool = action.kind, .value = std::string(target), .bound = action.bound};
    // Ties the grant to the shell environment as it is now, so that it can be told from one given
    // under another generation.
    if (is_command(action)) grant.generation = shell_environment_generation();
    if (auto* run = std::get_if<CommandAction>(&action.detail)) grant.bound = command_setting(*run);
    if (auto* mcp = std::get_if<McpIdentity>(&action.detail)) {
        grant.tool = mcp_tool_name(mcp->server, mcp->tool);
        // The length tells where the server's name ends: server "ab" with tool "c" gives "2:abc",
        // server "a" with tool "bc" gives "1:abc".
        grant.value = std::to_string(mcp->server.size()) + ":" + mcp->server + mcp->tool;
    }
    return grant;
}

Grant grant_below(std::string_view kind, std::string_view folder) {
    return {.tool = std::string(kind),
            .value = std::string(folder) + (folder.ends_with('/') ? "**" : "/**"),
            .below = true};
}

}  // namespace zelk::policy
