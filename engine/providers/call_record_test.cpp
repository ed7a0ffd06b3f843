/*
 * Checks record_call from both sides: replies whose finish and tool calls agree or clash, and
 * calls that failed outright. The replies run through a table, the failures through two separate
 * expectations.
 */
#include "engine/providers/call_record.h"

#include <gtest/gtest.h>

#include "engine/providers/errors.h"

namespace zelk::providers {
namespace {

TEST(CallRecord, TellsHowACallEnded) {
    using Stop = ModelReply::Stop;
    struct Case {
        std::optional<Stop> stop;
        size_t calls;
        std::string_view failure;
    };
    // The connection's id is what the record must show as its provider.
    const ProviderRef connection{.kind = ProviderKind::connection, .connection = "local"};
    for (const Case& c :
         {Case{Stop::stop, 0, ""}, Case{Stop::stop, 1, "invalid_completion"}, Case{Stop::tool_calls, 1, ""},
          Case{Stop::tool_calls, 0, "invalid_completion"}, Case{Stop::length, 1, ""},
          Case{Stop::content_filter, 0, "content_filter"}, Case{{}, 0, "interrupted"}}) {
        // The tab makes the id unfit for storing, so generation_id has to come out empty in each
        // case.
        ModelReply reply{.response_id = "bad\tid", .stop_reason = c.stop};
        reply.message.tool_calls.resize(c.calls);
        ModelCallRecord record = record_call(connection, "m", 0, reply);
        EXPECT_EQ(record.failure, c.failure);
        EXPECT_EQ(record.outcome == ModelCallRecord::Outcome::completed, c.failure.empty());
        EXPECT_EQ(record.provider, "local");
        EXPECT_EQ(record.generation_id, "");
    }
    ModelFailure failure{.error = {"ProviderError"}, .error_class = ProviderErrorClass::rate_limited};
    // The error's class wins over its name "ProviderError", and a default ProviderRef is written
    // as "gateway".
    EXPECT_EQ(record_call({}, "m", 0, std::unexpected(failure)).failure, "rate_limited");
    EXPECT_EQ(record_call({}, "m", 0, std::unexpected(failure)).provider, "gateway");
}

}  // namespace
}  // namespace zelk::providers
