#pragma once
#include <cstring>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "background/usage/usage_stats.h"

namespace zelk::background {

// What one session's log comes to.
struct SessionSums {
    std::string id, parent;            // of a subagent: who started it
    uint64_t log_size{}, log_stamp{};  // of the log that this tells of
    int64_t last_at_ms{};
    std::vector<ModelUsage> models;
    std::vector<std::pair<uint32_t, uint64_t>> days;  // since 1970, with their tokens
    // Calls of the week before the log was read: later on that week can only have lost some of them.
    struct Recent {
        int64_t at_ms{};
        TokenSums sums;
    };
    std::vector<Recent> recent;
};

// Reads the open log; `sums` has its id, size and stamp.
void read_session_log(int log, SessionSums& sums, int64_t week_start_ms, const Cancel& cancel);

// Plain values one after another, as they lie in the file of all sums. Past the end everything is 0.
class SumsReader {
public:
    explicit SumsReader(std::string_view bytes) : rest_(bytes) {}
    bool is_over() const { return rest_.empty(); }
    std::string_view rest() const { return rest_; }

    template <typename T>
    T number() {
        T value{};
        const std::string_view bytes = take(sizeof value);
        if (bytes.size() == sizeof value) std::memcpy(&value, bytes.data(), sizeof value);
        return value;
    }
    std::string_view text() { return take(number<uint16_t>()); }
    std::string_view take(size_t size) {
        const std::string_view bytes = rest_.substr(0, size);
        rest_.remove_prefix(bytes.size());
        return bytes;
    }
    TokenSums sums() {
        TokenSums value;
        value.calls = number<uint64_t>(), value.input = number<uint64_t>();
        value.output = number<uint64_t>(), value.cost = number<double>();
        return value;
    }

private:
    std::string_view rest_;
};

// A session's sums as the file has them. They are looked at where they lie: there may be 10,000.
struct PackedSums {
    std::string_view bytes, id, parent, parts;
    uint64_t log_size{}, log_stamp{};
    int64_t last_at_ms{};

    static PackedSums of(std::string_view bytes);
    // on_model(provider, model, sums), on_day(day, tokens), on_recent(at_ms, sums)
    template <typename Model, typename Day, typename Recent>
    void visit(Model on_model, Day on_day, Recent on_recent) const {
        SumsReader in(parts);
        for (auto left = in.number<uint32_t>(); left > 0 && !in.is_over(); --left) {
            const std::string_view provider = in.text(), model = in.text();
            on_model(provider, model, in.sums());
        }
        for (auto left = in.number<uint32_t>(); left > 0 && !in.is_over(); --left) {
            const auto day = in.number<uint32_t>();
            on_day(day, in.number<uint64_t>());
        }
        for (auto left = in.number<uint32_t>(); left > 0 && !in.is_over(); --left) {
            const auto at_ms = in.number<int64_t>();
            on_recent(at_ms, in.sums());
        }
    }
};
std::string pack(const SessionSums& sums);

// The file with all of them. What is damaged is as good as missing.
std::string write_sums(const std::vector<PackedSums>& all);
std::vector<PackedSums> read_sums(std::string_view file);  // they lie in there

}  // namespace zelk::background
