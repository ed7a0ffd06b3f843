#pragma once
#include <cstdint>
#include <optional>
#include <vector>

namespace zelk::extensions::mcp {

constexpr int64_t kNever = INT64_MAX;  // a time, in milliseconds

// Our requests that a server hasn't answered: their ids, and how long each may still take. Whoever asks
// passes the time in, in milliseconds of a clock that never goes back.
class Requests {
public:
    struct Limits {
        int64_t idle = 60'000;   // without an answer or a sign of progress
        int64_t hard = 600'000;  // in all
        int64_t grace =
            30'000;  // once the server sent a line that can't be read and may have been the answer
    };
    enum class Kind : uint8_t { discover, initialize, list, call, listen };  // only two of them have limits

    explicit Requests(const Limits& limits) : limits_(limits) {}

    std::optional<uint64_t> open(Kind kind, int64_t now);  // none: 64 wait already
    std::optional<Kind> kind(uint64_t id) const;           // none: it doesn't wait
    bool close(uint64_t id);

    // Whether that counts: progress goes up.
    bool progress(uint64_t id, double value, int64_t now);
    // While a person is asked, no server is too slow.
    void pause(bool paused, int64_t now);
    // A line came that is no message: of that request's answer, or of nobody knows which.
    void unreadable(std::optional<uint64_t> id, int64_t now);

    struct Over {
        uint64_t id{};
        Kind kind{};
        bool unreadable{};  // its answer can't be read; else it took too long
    };
    std::optional<Over> take_over(int64_t now);  // one whose time is over, which no longer waits
    int64_t due() const;                         // when the next one's is; INT64_MAX: never
    std::vector<uint64_t> waiting() const;

private:
    struct Waiting {
        uint64_t id{};
        Kind kind{};
        int64_t idle_at{}, hard_at{}, grace_at{};
        std::optional<double> progress;
    };
    int64_t due(const Waiting& request) const;

    Limits limits_;
    uint64_t last_id_ = 0;
    bool paused_ = false;
    std::vector<Waiting> waiting_;
};

}  // namespace zelk::extensions::mcp
