#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

namespace zelk::git {

// The paths that git tracks, from the repository's own index file. Large repositories have a hundred
// thousand: only their hashes are kept.
class TrackedPaths {
public:
    // A missing file tracks nothing. Errors are named for what is wrong ("index_truncated") or for what can't
    // be read here ("index_split", "index_sparse").
    static Result<TrackedPaths> read(const std::string& index_file, bool sha256_objects);
    static TrackedPaths listed(std::string_view tracked);  // by ask_tracked()

    bool has_file(std::string_view path) const { return has(Kind::file, path); }
    bool has_submodule(std::string_view path) const { return has(Kind::submodule, path); }
    bool has_any_in(std::string_view folder) const { return has(Kind::folder, folder); }

private:
    enum class Kind : uint64_t { file, submodule, folder };

    Result<void> parse(class IndexFile& file, size_t hash_size);
    void add(Kind kind, std::string_view path);
    bool insert(Kind kind, std::string_view path);  // false: it was there
    bool has(Kind kind, std::string_view path) const;
    size_t slot_of(uint64_t hash) const;
    static uint64_t hash_of(Kind kind, std::string_view path);

    std::vector<uint64_t> slots_;  // 0: free; a power of two of them
    size_t used_ = 0;
};

}  // namespace zelk::git
