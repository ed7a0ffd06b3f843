#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "base/files/fd.h"

namespace zelk::tools::monitor {

// All that a monitor's commands print, in a file that its messages name: the newest 4 to 8 MiB. Logs of 16
// monitors are kept for each session.
class Log {
public:
    // Without a session there is none.
    Log(std::string session_id, std::string monitor_id);

    const std::string& path() const { return path_; }  // empty: there is no log
    void add(std::string_view bytes);

private:
    bool open();

    std::string session_id_, monitor_id_, path_;
    Fd file_;
    uint64_t size_{};
    bool failed_{};
};

// The highest number of a monitor that has a log there; 0: none has.
uint64_t last_logged(const std::string& session_id);
void remove_logs(const std::string& session_id);

}  // namespace zelk::tools::monitor
