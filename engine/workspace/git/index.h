#pragma once
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/text/text_store.h"

namespace zelk::workspace {

// The paths that git tracks, from the repository's own index file.
class TrackedPaths {
public:
    TrackedPaths() = default;
    // A missing file tracks nothing. Errors are named for what is wrong ("index_truncated") or for what can't
    // be read here ("index_split", "index_sparse").
    static Result<TrackedPaths> read(const std::string& index_file, bool sha256_objects);

    bool has_file(std::string_view path) const;
    bool has_submodule(std::string_view path) const;
    bool has_any_in(std::string_view folder) const;

private:
    struct Entry {
        std::string_view path;
        bool submodule{};
    };
    const Entry* find(std::string_view path) const;

    Result<void> parse(size_t hash_size);
    Result<void> check_extensions(std::string_view rest) const;

    std::unique_ptr<const std::string> bytes_;  // of the file: most paths lie in it
    TextStore texts_;                           // those that it has in pieces
    std::string_view last_path_;                // while it is read
    std::vector<Entry> entries_;                // in the order of their bytes
};

}  // namespace zelk::workspace
