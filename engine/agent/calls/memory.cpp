#include "engine/agent/calls/memory.h"

#include <fmt/format.h>

#include <algorithm>
#include <initializer_list>

namespace zelk::agent {
namespace {

constexpr size_t kMaxRefusals = 64;

// Each piece with its length before it: no two lists of pieces look the same.
Digest digest_of(std::initializer_list<std::string_view> pieces) {
    Sha256 hash;
    for (std::string_view piece : pieces) {
        hash.add(std::to_string(piece.size()) + ":");
        hash.add(piece);
    }
    return hash.finish();
}

// A change of a file is the same when it leaves the same file behind, however the model asked for it.
Digest digest_of(const policy::Action& action) {
    if (const auto* change = std::get_if<policy::FileMutation>(&action.detail))
        return digest_of({change->edit ? "edit" : "write", change->path, bytes_of(change->content)});
    // A command may do something else when a file that decides about it has changed.
    std::string unseen;
    if (const auto* run = std::get_if<policy::CommandAction>(&action.detail))
        for (const policy::UnseenChange& one : run->unseen)
            unseen += fmt::format("{} {}\n", fmt::ptr(one.change.get()), one.path);
    return digest_of({"call", action.tool, action.arguments_json, unseen});
}

template <typename Value>
auto find_digest(std::vector<std::pair<Digest, Value>>& list, const Digest& digest) {
    return std::ranges::find(list, digest, &std::pair<Digest, Value>::first);
}

}  // namespace

unsigned CallMemory::count_failure(const ToolCall& call) {
    const Digest digest = digest_of({call.name, call.arguments_json});
    auto known = find_digest(failures_, digest);
    if (known != failures_.end()) return ++known->second;
    failures_.emplace_back(digest, 1);
    return 1;
}

const policy::Verdict* CallMemory::refusal(const policy::Action& action, PermissionMode mode) const {
    if (refusals_.empty()) return nullptr;
    const Digest digest = digest_of(action);
    for (const auto& [refused, verdict] : refusals_) {
        if (refused != digest) continue;
        const bool by_person = verdict.outcome == policy::PermissionOutcome::user_denied &&
                               std::holds_alternative<policy::FileMutation>(action.detail);
        return mode == PermissionMode::auto_ || by_person ? &verdict : nullptr;
    }
    return nullptr;
}

void CallMemory::remember_refusal(const policy::Action& action, const policy::Verdict& verdict) {
    if (refusals_.size() >= kMaxRefusals) return;
    const Digest digest = digest_of(action);
    if (find_digest(refusals_, digest) == refusals_.end()) refusals_.emplace_back(digest, verdict);
}

}  // namespace zelk::agent
