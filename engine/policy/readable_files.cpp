/*
 * Decides file by file what a search may show, without asking anyone. The constructor copies the
 * rules and grants for reading; below() then fits them to the folder where the search starts, and
 * contains() judges each path by them.
 */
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
    folders_ = permissions.folders;
}

std::optional<size_t> ReadableFiles::rule_for(std::string_view path) const {
    const std::string_view workspace = folders_.empty() ? std::string_view() : folders_[0];
    const PermissionRule* rule = deciding_rule(rules_, reading(), path, {.workspace = workspace});
    // An index stays true in the copy that below() makes, where a pointer would still lead to the
    // old rules.
    return rule ? std::optional(static_cast<size_t>(rule - rules_.data())) : std::nullopt;
}

ReadableFiles ReadableFiles::below(std::string_view root) const {
    ReadableFiles files = *this;
    if (all_) return files;
    files.places_ = std::make_shared<const Places>(folders_);
    files.secrets_too_ = files.places_->to_read(root) != Guard::none;
    files.settled_ = rule_for(root);
    files.all_ = files.secrets_too_ &&
                 std::ranges::all_of(rules_, [](auto& rule) { return rule.decision == Rule::allow; });
    return files;
}

bool ReadableFiles::contains(std::string_view path) const {
    if (all_) return true;
    const std::optional<size_t> rule = rule_for(path);
    // The rule that already decided on the root isn't applied again: if it asks, the yes to the
    // search covers the files it matches. Another rule still counts.
    const Rule decision = rule && rule != settled_ ? rules_[*rule].decision : Rule::allow;
    const bool held_back =
        decision == Rule::deny || (decision == Rule::ask && !is_granted(grants_, reading(), path));
    if (held_back) return false;
    const Guard guard = secrets_too_ || !places_ ? Guard::none : places_->to_read(path);
    // Guard::person is refused here whatever the rules say. Only looked_at goes on, and needs an
    // allowing rule or a grant for the file itself.
    if (guard != Guard::looked_at) return guard == Guard::none;
    return (rule && rules_[*rule].decision == Rule::allow) ||
           is_granted(grants_, reading(), path, GrantScope::itself);
}

}  // namespace zelk::policy
