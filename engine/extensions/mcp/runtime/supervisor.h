#pragma once
#include <cstdint>
#include <vector>

#include "engine/extensions/mcp/connection/requests.h"

namespace zelk::extensions::mcp {

// Decides for one server when it is started, when calls go out, how long to wait after a failure, and when it
// has idled long enough. Events and the time in, what is to be done out.
class Supervisor {
public:
    struct Limits {
        int64_t idle_ms = 600'000;  // 0: it is never stopped for that
        unsigned starts = 8;        // that may fail in a row
        unsigned losses = 2;        // calls lost in a row, after which the connection begins anew
    };
    enum class Phase : uint8_t { idle, connecting, ready, backing_off, failed };
    enum class End : uint8_t {
        never_sent,
        cancelled,
        lost,
        full,
        dropped,         // with its server, before it was sent
        dropped_midway,  // or later
    };
    struct Action {
        enum class Kind : uint8_t {
            start,
            stop,
            list,        // ask for its tools
            list_known,  // those of before are good: it isn't started for that
            list_failed,
            send,  // that call
            end,   // that call, for this reason
        } kind{};
        uint32_t call{};
        End why{};
    };
    using Actions = std::vector<Action>;

    explicit Supervisor(const Limits& limits) : limits_(limits) {}

    Actions want_call(uint32_t call, int64_t now);
    Actions want_tools(int64_t now);
    Actions cancel(uint32_t call);  // one that wasn't sent: the connection ends the others
    Actions drop(int64_t now);

    Actions up(int64_t now);
    Actions down(int64_t now);
    void listed(int64_t now);
    Actions answered(uint32_t call, bool lost, int64_t now);
    Actions tick(int64_t now);
    int64_t due() const;

    Phase phase() const { return phase_; }
    bool was_sent(uint32_t call) const;

private:
    struct Call {
        uint32_t id{};
        bool sent{};
    };
    void start_if_wanted(Actions& actions);
    void revive();
    void settle_idle(int64_t now);
    bool quiet() const { return !wants_tools_ && !listing_ && calls_.empty(); }

    Limits limits_;
    Phase phase_{};
    std::vector<Call> calls_;
    unsigned starts_ = 0, losses_ = 0;
    bool wants_tools_ = false, listing_ = false, stopped_idle_ = false;
    int64_t wake_at_ = kNever, stable_at_ = kNever, idle_at_ = kNever;
};

}  // namespace zelk::extensions::mcp
