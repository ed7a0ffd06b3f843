#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/files/folder.h"

namespace zelk::sessions {

// A terminal that has several sessions notes them in a file, hosts/<name>.json in Zelk's own folder:
//     {"version":1,"updated_ms":1700000000000,"sessions":["a","b"],"profiles":[null,"reviewer"]}
// Who resumes one of them gets the others as well.
struct NotedSession {
    std::string id, profile;  // that it ran under; empty: none
    bool operator==(const NotedSession&) const = default;
};
struct HostRecord {
    std::string name;
    int64_t updated_ms{};
    std::vector<NotedSession> sessions;
};

// In the folder's order. Files that break a rule are left out; none where there is no such folder.
Result<std::vector<HostRecord>> load_host_records(const std::string& folder);

// The record's name: a new one, and older records go, where it is empty. InvalidHostRecord.
Result<std::string> write_host_record(const std::string& folder, std::string name,
                                      const std::vector<NotedSession>& sessions);
Result<void> remove_host_record(const std::string& folder, std::string_view name);

struct SessionsBeside {
    std::string host;     // the record to go on with; empty: a new one
    std::string profile;  // that the session itself ran under
    std::vector<NotedSession> others;
};
// What was open together with that session when it was open last, but for what is newer somewhere else. Of
// the records, the newest 100 and the one that is gone on with stay.
SessionsBeside take_sessions_beside(const std::string& folder, std::string_view id);

}  // namespace zelk::sessions
