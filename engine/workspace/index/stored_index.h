#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/sync/cancel.h"

namespace zelk::workspace {

// The files and folders of one folder, and what tells whether they are still the same. It is kept as its
// part of the stored index, so that nothing has to be made of a hundred thousand paths that are only read.
class IndexedRoot {
public:
    // Reads the disk. RootUnavailable, Cancelled.
    static Result<IndexedRoot> scan(const std::string& root, const Cancel& cancel);
    // Takes the first one off a stored index; nothing when it is damaged.
    static std::optional<IndexedRoot> take(std::string_view& body, std::shared_ptr<const std::string> owner);

    std::string_view path() const { return path_; }
    std::string_view stored() const { return stored_; }
    // Whether another scan would find the same.
    bool is_current() const;

    struct Entry {
        std::string_view path;  // relative to the root
        bool folder{};
    };
    // Goes through them: for (IndexedRoot::Reader read(root); read.next();) use(read.entry());
    class Reader {
    public:
        explicit Reader(const IndexedRoot& root) : rest_(root.entries_) {}
        bool next();
        const Entry& entry() const { return entry_; }

    private:
        std::string_view rest_;
        Entry entry_;
    };

private:
    std::shared_ptr<const std::string> owner_;  // of the views
    std::string_view stored_, path_, entries_, folders_, watched_;
    uint64_t inode_{};
    bool never_current_{};
};

// What was stored for these folders, in their order; empty when nothing is or it can't be trusted.
std::vector<IndexedRoot> load_index(const std::vector<std::string>& roots);
Result<void> store_index(const std::vector<IndexedRoot>& roots);

}  // namespace zelk::workspace
