#pragma once
#include <cstdint>
#include <mutex>
#include <string_view>
#include <vector>

namespace zelk::tui {

// How long the way out of the program took, for the next report about faults.
class ExitTimes {  // any thread
public:
    void begin(std::string_view stage);  // the one before is over; the first begins it all
    void save();                         // diagnostics/last-shutdown.json

private:
    struct Stage {
        std::string_view name;
        int64_t step_ms{}, total_ms{};
    };
    void end();  // locked
    std::mutex mutex_;
    bool saved_{};
    int64_t start_ms_{}, last_ms_{};
    std::string_view current_;
    std::vector<Stage> stages_;
};

}  // namespace zelk::tui
