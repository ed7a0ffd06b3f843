#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zelk::workspace {

enum class CaptureStatus { complete, partial, failed, unavailable };
enum class CaptureReason {
    sensitive,
    too_large,
    file_limit,
    submodule,
    untracked_timeout,
    timeout,
    not_git,
    git_refused,
    index_sparse,
    capture_locked,
    foreign_git_dir,
    cancelled,
    budget,
    private_root,
    inconsistent,
    io_error,
    invalid_request,
};
std::string_view word(CaptureStatus status);
std::string_view word(CaptureReason reason);

struct LeftOutFile {
    enum class Why { sensitive, too_large, file_limit, missing, submodule } why{};
    std::string path;
};

// The files of a repository at one moment, as a commit in a store of our own; or why there is none.
struct CaptureResult {
    CaptureStatus status = CaptureStatus::unavailable;
    std::optional<CaptureReason> reason;  // none: complete
    bool end{};                           // of the turn; else its start
    std::string work_tree;
    std::string ref;  // in the store; what follows stands empty where it isn't known
    enum class Head { unknown, unborn, commit } head_state{};
    std::string head, tree, commit;
    bool sha256{};
    enum class Index { unknown, copied, rebuilt, persisted } index{};
    std::string trigger_tool;  // whose call it was made for
    std::vector<LeftOutFile> left_out;
};

// On one line, for the session's log.
std::string to_json(const CaptureResult& result);

}  // namespace zelk::workspace
