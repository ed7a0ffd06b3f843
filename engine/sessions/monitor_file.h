#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/files/folder.h"
#include "base/files/shared_file.h"

namespace zelk::sessions {

// What goes on beside a session, as it outlives the process: ~/.zelk/monitors/KEY.json. The key is a
// session's id, or "tides" for the prompts that run on a schedule.
struct StoredMonitor {
    std::string id{}, label{}, command{}, until{}, every{}, prompt{};
    int64_t next_run_ms{};
    // Of a tide:
    std::string workspace{}, model{}, access{}, last_session{}, last_status{};
    bool paused{};
    int64_t last_run_ms{};
    bool operator==(const StoredMonitor&) const = default;
};
struct MonitorFile {
    uint64_t next_id = 1;
    std::vector<StoredMonitor> monitors{};  // 16 at most
};

// Nothing: there is none, or nothing in it can be used.
std::optional<MonitorFile> read_monitor_file(std::string_view key);
// Without monitors the file goes. InvalidSessionId, and errors of files.
Result<void> write_monitor_file(std::string_view key, const MonitorFile& file);

// The same for what several processes change. Missing: an empty one. One that can't be read is an error.
Result<MonitorFile> load_monitor_file(std::string_view key);

// Read, changed and written back while nobody else changes it. The file stays when it is empty, so that no
// number is given twice.
class MonitorFileEdit {
public:
    static Result<MonitorFileEdit> open(std::string_view key);
    MonitorFile file;
    Result<void> save();

private:
    MonitorFileEdit(SharedFile stored, MonitorFile now) : file(std::move(now)), stored_(std::move(stored)) {}
    SharedFile stored_;
};

// How often something runs: "30s" to "30d", in milliseconds. InvalidFormat, OutOfRange.
Result<uint64_t> read_interval(std::string_view text);

// The number in "mon-7"; 0: another name.
uint64_t monitor_number(std::string_view id);
// The folder with all of them, and with a folder of logs for each session. FileNotFound unless `create`.
Result<Folder> monitor_folder(bool create);
bool is_monitor_key(std::string_view key);

}  // namespace zelk::sessions
