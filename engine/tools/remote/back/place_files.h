#pragma once
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_set>

#include "base/files/tar.h"
#include "engine/tools/remote/back/journal.h"
#include "engine/tools/remote/back/pending.h"
#include "engine/tools/remote/there/selection.h"

namespace zelk::tools::remote {

// How many files came back, and why others didn't.
struct BroughtBack {
    uint64_t back = 0, kept = 0;  // kept: this machine's version
    uint64_t not_regular = 0, outside = 0, inside_git = 0, case_differs = 0, folder_blocked = 0;
    uint64_t refused = 0;  // by rights here; `deferred` has them
    uint64_t withheld =
        0;  // files here that aren't sent, though the rules that came back would have them sent
    uint64_t over_size = 0, past_limit = 0, too_many = 0;
    Texts guarded{};      // could start programs here, or are somebody's own: they stay there
    Texts instructing{};  // came back, and tell agents what to do
    Texts gone{};         // deleted there, and still here
};

inline constexpr uint64_t kMostBack = 2000, kMostBytesBack = 64 << 20;  // of one run

// Gives the files of an archive from the sandbox their places here: whatever it holds, nothing outside of the
// folder is written, and nothing that somebody changed here is replaced.
class FilePlacer {
public:
    struct Order {
        const Folder& target;
        const Folder* journal{};  // null: nobody will ask what was placed
        Manifest& manifest;
        const Texts& roots;                                     // what always comes back
        std::map<std::string, Baseline, std::less<>> before{};  // by the stamps of runs: how those were
        std::string off_limits{};                               // a folder into which nothing comes
        // The first file gets its place that tells git what to ignore.
        std::function<Result<void>()> before_rules{};
        std::function<bool(std::string_view path)> is_guarded{};  // nobody's command may write there unasked
    };
    explicit FilePlacer(Order order) : order_(std::move(order)) {}

    TarReader::Receiver receiver();
    void count_since(std::string_view stamp) { since_ = stamp; }  // whose `before` holds

    BroughtBack counts;
    Texts deferred;        // for the next run
    bool changed = false;  // the manifest has

private:
    Result<void> begin(const TarEntry& entry);
    Result<void> end();
    Result<bool> find_folder();
    Result<void> open_new();
    Result<void> refuse(const Error& error);
    Result<void> place();
    bool stays_there();
    Result<bool> may_place();
    Result<void> place_new(const FileState& state);
    Result<void> replace(const FileState& state, const struct stat& old, const Digest& old_sha);
    Result<void> make_executable(const struct stat& old, bool executable);
    Result<void> finish(const JournalRecord& record);
    bool has_exact_name(const Folder& folder, std::string_view where, const std::string& name);
    const Baseline::File* baseline() const;
    const FileState* brought() const;

    Order order_;
    std::string since_;
    std::unordered_set<std::string> seen_;
    uint64_t bytes_ = 0;
    bool rules_told_ = false;

    // The entry that is read now:
    bool wanted_ = false;
    std::string path_, name_;
    Texts missing_;  // folders that it needs
    Folder folder_;  // the last one that is there
    Fd file_;
    std::string hidden_;  // its name, where files can't be without one
    Sha256 sum_;
    uint64_t size_ = 0;
    bool executable_ = false;

    std::string listed_;  // folder whose names these are
    std::unordered_set<std::string> names_;
};

}  // namespace zelk::tools::remote
