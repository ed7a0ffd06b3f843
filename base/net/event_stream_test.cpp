/*
 * Checks the event stream reader on short streams: what it delivers however the stream is cut,
 * which id it offers for resuming, and when it ends with an error. The first test goes through
 * `read_all`, which writes the events as one string, `[type|data|id]` for each.
 */
#include "base/net/event_stream.h"

#include <gtest/gtest.h>

#include <vector>

namespace zelk {
namespace {

std::string read_all(std::string_view stream, size_t piece, bool finish = false) {
    EventStreamReader reader;
    std::string seen;
    auto sink = [&](const EventStreamReader::Event& event) {
        seen +=
            "[" + std::string(event.type) + "|" + std::string(event.data) + "|" + std::string(event.id) + "]";
        return true;
    };
    for (size_t at = 0; at < stream.size(); at += piece)
        EXPECT_TRUE(reader.add(stream.substr(at, piece), sink));
    if (finish) (void)reader.finish(sink);
    return seen;
}

TEST(EventStream, ReadsTheSameHoweverItIsCut) {
    struct Case {
        const char *stream, *events;
    };
    for (const Case& c : {
             Case{"data: a\n\ndata:b\n\n", "[|a|][|b|]"},
             Case{"data: a\r\ndata:  b\r\n\r\ndata: c\r\rdata: d\n\n", "[|a\n b|][|c|][|d|]"},
             Case{"\xef\xbb\xbf"
                  "data: a\n\n",
                  "[|a|]"},
             Case{": hello\nevent: x\nid: 7\nretry: 10\ndata: a\n\ndata: b\n\n", "[x|a|7][|b|7]"},
             Case{"event: x\n\ndata\n\n", "[||]"},  // without data it is no event; empty data is
             Case{"data: a\n\ndata: cut off", "[|a|]"},
         })
        for (size_t piece : {1, 2, 3, 7, 1000}) EXPECT_EQ(read_all(c.stream, piece), c.events) << piece;
    EXPECT_EQ(read_all("data: a\n\ndata: last", 4, true), "[|a|][|last|]");
}

TEST(EventStream, KnowsFromWhereToResume) {
    EventStreamReader reader;
    auto take = [](const EventStreamReader::Event&) { return true; };
    EXPECT_TRUE(reader.add("id: 1\ndata: a\n\nid: 2\n\n", take));
    EXPECT_EQ(reader.last_id(), "2") << "an event without data has one too";
    EXPECT_TRUE(reader.add("id: 3\ndata: cut off", take));
    EXPECT_EQ(reader.last_id(), "2") << "the third hasn't come yet";
}

TEST(EventStream, HasLimitsAndCanBeStopped) {
    auto take = [](const EventStreamReader::Event&) { return true; };
    EventStreamReader lines(8);
    // `data: 12` is 8 bytes, just within the limit; the ninth byte below fails though its line is
    // still open.
    EXPECT_TRUE(lines.add("data: 12\n", take));
    EXPECT_EQ(lines.add("data: 123", take).error(), "EventTooLarge");
    EventStreamReader events(8);
    EXPECT_TRUE(events.add("data:123\ndata:456\n", take));
    EXPECT_EQ(events.add("data:7890\n", take).error(), "EventTooLarge");
    EventStreamReader stopped;
    EXPECT_EQ(stopped.add("data: 1\n\n", [](const auto&) { return false; }).error(), "Stopped");
}

}  // namespace
}  // namespace zelk
