#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/policy/action.h"
#include "engine/policy/places.h"

namespace zelk::policy {

// For tools that show lines of many files and can't ask about each: those files of a folder that may be read
// unasked. Not those that a `read` rule asks about or denies, nor keys and what else
// takes a yes of its own (places.h).
class ReadableFiles {
public:
    ReadableFiles() = default;  // every file
    explicit ReadableFiles(const Permissions& permissions);

    // For a search that was allowed to begin there. What that took a yes for, the yes holds for all the way
    // down.
    ReadableFiles below(std::string_view root) const;
    bool all() const { return all_; }
    bool contains(std::string_view path) const;  // absolute, without links

private:
    std::optional<size_t> rule_for(std::string_view path) const;

    bool all_ = true, secrets_too_ = false;
    std::vector<PermissionRule> rules_;
    std::vector<Grant> grants_;
    Texts folders_;
    std::shared_ptr<const Places> places_;  // none: secrets_too_
    std::optional<size_t> settled_;         // the rule that the search was judged by
};

}  // namespace zelk::policy
