#pragma once
#include <cstdint>
#include <string_view>

namespace zelk::agent {

// When a conversation's place in the provider's cache is kept warm: shortly before it would be forgotten, for
// half an hour after the last real request. It knows no clock: each step is told the time, of one that goes
// on while the machine sleeps.
class WarmingSchedule {
public:
    static constexpr int64_t kLifetimeMs = 300'000;  // of what a provider keeps
    explicit WarmingSchedule(int64_t lifetime_ms = kLifetimeMs) : lifetime_(lifetime_ms) {}

    struct Next {
        enum class Kind {
            nothing,  // to do: it rests, or waits for an answer
            wait,     // until `at_ms`, then ask due()
            send      // now, and tell ended() with this generation
        } kind{};
        int64_t at_ms{};
        uint64_t generation{};
        bool operator==(const Next&) const = default;
    };
    Next answered(int64_t now_ms, int64_t asked_at_ms);  // a real request, sent at that time
    void rest();                                         // what is under way is worth nothing any more
    Next due(int64_t now_ms);
    enum class Outcome { read, missed, failed };  // missed: the provider had forgotten all the same
    Next ended(uint64_t generation, Outcome outcome);

    // Whether a second try of that warming still comes in time.
    bool counts(uint64_t generation, int64_t now_ms) const;
    bool active() const { return active_; }
    std::string_view why_stopped() const {
        return why_;
    }  // "cap", "late", "failed", "missed"; empty: it wasn't
    uint32_t count() const { return count_; }  // of warmings since the last real request

private:
    Next stop(std::string_view why);
    int64_t margin() const { return lifetime_ / 20; }
    int64_t next_at() const { return last_ + lifetime_ - lifetime_ / 10; }
    bool is_late(int64_t now_ms) const { return now_ms > next_at() + margin(); }

    const int64_t lifetime_;
    uint64_t generation_ = 0, sent_generation_ = 0;
    int64_t begun_ = 0, last_ = 0, sent_at_ = 0;  // the last real request; what the lifetime counts from
    uint32_t count_ = 0;
    bool active_ = false, under_way_ = false;
    std::string_view why_;
};

}  // namespace zelk::agent
