#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <variant>
#include <vector>

#include "engine/sessions/log/record.h"

namespace zelk::sessions {

struct IndexEntry {
    std::string id, workspace;
    std::optional<std::string> origin;                     // the workspace it was created in
    std::optional<std::string> title_json, language_json;  // as set
    std::optional<std::string> parent;
    uint64_t created{}, updated{}, turns{};
    std::array<uint64_t, 5> opened{};  // when each SessionHost last had it
    uint64_t log_size{}, log_mtime{};  // of the log that this tells of; with another log it is out of date
    uint64_t lost_turns{};             // that it told of and the log no longer has: for who opens it next
    SessionRole role{};
    SessionHost host{};
    bool deleted{};
};
struct IndexOpened {
    SessionHost host{};
    uint64_t ts{};
};
struct IndexDeleted {
    uint64_t ts{};
};
struct IndexRecord {
    std::string id;
    std::variant<IndexEntry, IndexOpened, IndexDeleted> what;
};

Result<void> write_index_line(std::string& out, const IndexRecord& record);  // TooLarge

// All sessions that the index ever named, in that order.
class IndexTable {
public:
    static IndexTable read(std::string_view text);  // lines that can't be read are counted and left out

    // A deleted session never comes back.
    void apply(IndexRecord record);
    const IndexEntry* find(std::string_view id) const;
    const std::vector<IndexEntry>& entries() const { return entries_; }

    size_t bad_lines = 0, applied_lines = 0;

private:
    std::vector<IndexEntry> entries_;
    std::unordered_map<std::string, size_t> places_;
};

}  // namespace zelk::sessions
