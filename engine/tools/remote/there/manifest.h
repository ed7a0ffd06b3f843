#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/crypto/hash.h"
#include "base/files/folder.h"
#include "base/text/text_store.h"
#include "engine/conversation/choices.h"

namespace zelk::tools::remote {

using conversation::Texts;

struct FileState {
    uint64_t size = 0;
    int64_t mtime_ns = 0;
    Digest sha{};
    bool executable = false;
    bool operator==(const FileState&) const = default;
};

// Files by their paths below the repository, in the order of the paths' bytes: a project has a hundred
// thousand.
class FileTable {
public:
    struct Entry {
        std::string_view path;  // kept by the table
        FileState state;
    };
    const std::vector<Entry>& entries() const { return entries_; }
    const FileState* find(std::string_view path) const;
    void put(std::string_view path, const FileState& state);
    void remove(const Texts& paths);

    // For many at once: they may come in any order, a later one of the same path counts.
    void append(std::string_view path, const FileState& state) {
        entries_.push_back({texts_->keep(path), state});
    }
    void sort();

private:
    std::unique_ptr<TextStore> texts_ = std::make_unique<TextStore>();
    std::vector<Entry> entries_;
};

// What the sandbox's copy of a repository holds, as far as this machine gave or took it.
struct Manifest {
    std::string generation;  // the same text lies in that copy
    FileTable files;         // as they were sent, or came back
    struct Brought {
        std::string path;
        FileState state;
    };
    std::vector<Brought> brought;                         // made there and never sent; the oldest first
    Texts pending_back;                                   // didn't come back yet
    Texts skipped;                                        // too large to; told of already
    std::string excludes, bring_back_roots, pending_sha;  // digests of what the sandbox was told
};

// Fails with the errors of files. Damaged: an empty one, and `was_damaged`.
Result<Manifest> load_manifest(const Folder& state, bool& was_damaged);
Result<void> save_manifest(const Folder& state, const Manifest& manifest);
std::string manifest_text(const Manifest& manifest);

inline constexpr size_t kMostFiles = 100'000, kMostManifest = 64 << 20, kMostPaths = 10'000,
                        kLongestPath = 1024;

// Which of our commands' starts a file in the sandbox marks: "zelk-stamp-" and 16 hexadecimal digits.
std::string stamp_name(std::string_view run_id);
bool is_stamp_name(std::string_view name);

// A file of our state, whole; nothing where it is missing.
Result<std::optional<std::string>> read_state_file(const Folder& state, std::string_view name, size_t most);

std::string nul_terminated(const Texts& texts);

// A path as JSON can hold it: one that isn't UTF-8 begins with a zero, which no path has.
std::string path_as_text(std::string_view path);
std::string path_from_text(std::string_view text);

}  // namespace zelk::tools::remote
