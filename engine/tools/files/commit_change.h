#pragma once
#include <expected>
#include <string>
#include <vector>

#include "base/sync/cancel.h"
#include "engine/tools/files/prepare_change.h"

namespace zelk::tools {

struct CommitFailure {
    enum class Kind {
        binding_mismatch,
        stale_preimage,
        cancelled,
        traversal_changed,
        staged_source_changed,
        io_failure
    } kind{};
    // Folders that were made for the file and could not be removed again, and why.
    struct Residue {
        std::string folder;
        std::string_view reason;  // not_empty, identity_changed, remove_failed
    };
    std::vector<Residue> residue;
    std::string_view error{};  // the name of an io_failure
};
std::string describe(const CommitFailure& failure);  // for the model

// Writes what was prepared, if the file and the way to it are still as they were. At every moment, also after
// a power failure, the file is the old one or the new one; a failure leaves all as it was.
std::expected<void, CommitFailure> commit_change(const PreparedChange& change, const Cancel& cancel);

}  // namespace zelk::tools
