/*
 * Keeps a session's running token total as one JSON setting in its log. add_usage() reads the
 * stored total, adds the new counts and appends the sum as a new setting. Two calls side by side
 * would start from the same total, and one's counts would be lost. Writing and reading both walk
 * kCounters, so a counter added there is handled by both.
 */
#include "engine/sessions/store/usage.h"

#include <array>

#include "base/json/json.h"
#include "base/json/members.h"
#include "base/json/writer.h"
#include "base/trace/trace.h"
#include "engine/conversation/usage.h"

namespace zelk::sessions {
namespace {

struct Counter {
    std::string_view key;
    std::optional<uint64_t> UsageRecord::* value;
};
constexpr std::array kCounters = {Counter{"input_tokens", &UsageRecord::input},
                                  Counter{"output_tokens", &UsageRecord::output},
                                  Counter{"cache_read_tokens", &UsageRecord::cache_read},
                                  Counter{"cache_write_tokens", &UsageRecord::cache_write},
                                  Counter{"reasoning_tokens", &UsageRecord::reasoning}};

}  // namespace

std::string usage_json(const UsageRecord& usage) {
    std::string json;
    json::Writer writer(json);
    writer.begin_object();
    for (const auto& [key, value] : kCounters) write_or_null(writer, key, usage.*value);
    writer.end_object();
    return json;
}

Result<UsageRecord> read_usage(std::string_view json) {
    auto document = TRY(json::Document::parse(std::string(json)));
    if (!document.root().is(json::Kind::object)) return fail("BadBody");
    UsageRecord usage;
    for (const auto& [key, value] : kCounters) {
        json::Value member = document[key];
        usage.*value = member.unsigned_();
        // A member that is absent or null leaves its counter empty, which is not the same as zero.
        // One that is there but gives no unsigned number, such as a string, spoils the whole
        // record.
        if (member && !member.is(json::Kind::null) && !(usage.*value)) return fail("BadBody");
    }
    return usage;
}

Result<void> add_usage(DurableSession& session, const UsageRecord& used) {
    UsageRecord total;
    // A stored total that can't be read is no error for the caller: the sum starts from empty
    // counters and the append below replaces it.
    if (auto stored = session.setting(SessionSettingKey::usage)) {
        auto read = read_usage(*stored);
        if (read)
            total = *read;
        else
            trace("session", "{}: usage starts anew: {}", session.id(), read.error().name);
    }
    if (used == UsageRecord()) return {};
    conversation::add_usage(total, used);
    TRY(session.append({SettingChanged{SessionSettingKey::usage, usage_json(total), {}}}));
    return {};
}

}  // namespace zelk::sessions
