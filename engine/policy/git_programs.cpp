#include "engine/policy/git_programs.h"

#include <algorithm>

#include "base/process/child.h"
#include "base/text/cut.h"

namespace zelk::policy {
namespace {

using namespace std::chrono_literals;

// Settings that make git start something, by section and last part; what stands between is a name.
bool starts_program(std::string_view key) {
    static constexpr std::string_view kWhole[]{"core.fsmonitor", "core.hookspath", "core.sshcommand",
                                               "core.gitproxy", "core.alternaterefscommand"};
    static constexpr std::pair<std::string_view, std::string_view> kNamed[]{
        {"filter.", ".clean"},      {"filter.", ".smudge"}, {"filter.", ".process"},   {"hook.", ".command"},
        {"remote.", ".uploadpack"}, {"remote.", ".vcs"},    {"credential", ".helper"}, {"url.", ".insteadof"},
        {"submodule.", ".update"},  {"diff.", ".textconv"}, {"diff.", ".command"},     {"diff", ".external"}};
    return std::ranges::find(kWhole, key) != std::end(kWhole) ||
           std::ranges::any_of(kNamed, [&](auto& parts) {
               return key.starts_with(parts.first) && key.ends_with(parts.second);
           });
}

// The name in "filter.NAME.clean".
std::string_view middle(std::string_view key) {
    size_t first = key.find('.') + 1, last = key.rfind('.');
    return first < last ? key.substr(first, last - first) : std::string_view();
}

}  // namespace

Result<GitPrograms> git_programs(const std::string& folder, const Cancel& cancel) {
    Command command{.argv = {std::string(kGit), "--no-pager", "-c", "core.fsmonitor=false", "config", "-z",
                             "--show-scope", "--name-only", "--list"},
                    .cwd = folder,
                    .err = Command::Stream::null};
    auto listed = run(std::move(command), {.deadline = Deadline::in(5s), .out_bytes = 4 << 20}, cancel);
    if (cancel.requested()) return fail("Cancelled");
    if (!listed || !listed->end.ok() || listed->out_cut) return fail("UnsafeGit");

    GitPrograms programs;
    Texts filters, hooks;
    std::vector<std::string_view> parts = split(listed->out, '\0');
    for (size_t i = 0; i + 1 < parts.size(); i += 2) {
        std::string_view scope = parts[i], key = parts[i + 1];
        if (!starts_program(key)) continue;
        if (scope == "local" || scope == "worktree") programs.repository_starts = true;
        const bool filter = key.starts_with("filter."), hook = key.starts_with("hook.");
        if (!filter && !hook) continue;
        std::string name(middle(key));
        if (name.empty() || name.contains('=')) return fail("UnsafeGit");
        Texts& names = filter ? filters : hooks;
        if (std::ranges::find(names, name) == names.end()) names.push_back(std::move(name));
    }

    auto turn_off = [&](std::string setting) {
        programs.off.emplace_back("-c");
        programs.off.push_back(std::move(setting));
    };
    for (std::string_view setting :
         {"core.fsmonitor=false", "core.hooksPath=/dev/null", "log.showSignature=false"})
        turn_off(std::string(setting));
    for (const std::string& name : filters)
        for (std::string_view variable : {"clean", "smudge", "process"})
            turn_off("filter." + name + "." + std::string(variable) + "=");
    for (const std::string& name : hooks) turn_off("hook." + name + ".enabled=false");
    return programs;
}

}  // namespace zelk::policy
