#include "engine/policy/readable_files.h"

#include <algorithm>

#include "engine/policy/rules.h"
#include "engine/policy/target.h"

namespace zelk::policy {
namespace {

using Rule = PermissionRule::Decision;

const Action& reading() {
    static const Action action{.tool = "read_file", .kind = "read", .read_only = true};
    return action;
}

}  // namespace

ReadableFiles::ReadableFiles(const Permissions& permissions) : all_(false) {
    for (const PermissionRule& rule : permissions.rules)
        if (names_tool(rule, reading())) rules_.push_back(rule);
    for (const Grant& grant : permissions.grants)
        if (grant.tool == "read") grants_.push_back(grant);
    if (!permissions.folders.empty()) workspace_ = permissions.folders[0];
}

std::optional<size_t> ReadableFiles::rule_for(std::string_view path) const {
    const PermissionRule* rule = deciding_rule(rules_, reading(), path, {.workspace = workspace_});
    return rule ? std::optional(static_cast<size_t>(rule - rules_.data())) : std::nullopt;
}

ReadableFiles ReadableFiles::below(std::string_view root) const {
    ReadableFiles files = *this;
    if (all_) return files;
    files.own_ = OwnFiles::find();
    files.secrets_too_ = files.own_.is_secret(root) || !files.own_.meets(root);
    files.settled_ = rule_for(root);
    files.all_ = files.secrets_too_ &&
                 std::ranges::all_of(rules_, [](auto& rule) { return rule.decision == Rule::allow; });
    return files;
}

bool ReadableFiles::contains(std::string_view path) const {
    if (all_) return true;
    const std::optional<size_t> rule = rule_for(path);
    const Rule decision = rule && rule != settled_ ? rules_[*rule].decision : Rule::allow;
    const bool held_back =
        decision == Rule::deny || (decision == Rule::ask && !is_granted(grants_, reading(), path));
    return !held_back && (secrets_too_ || !own_.is_secret(path));
}

}  // namespace zelk::policy
