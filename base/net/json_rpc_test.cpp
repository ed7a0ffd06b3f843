/*
 * Checks the written lines byte for byte, the reading of frames with their nesting limit, and what
 * is still told of lines that can't be used. The reader tests go through real pipes, where one
 * line is longer than the reader's limit and the pipe's usual buffer; the last test delivers
 * answers from a second thread, out of order.
 */
#include "base/net/json_rpc.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <thread>

#include "base/files/fd.h"
#include "base/files/file.h"

namespace zelk::rpc {
namespace {

TEST(JsonRpc, WritesEachKindOfLine) {
    EXPECT_EQ(
        error_line(7, {kMethodNotFound, "Method not found"}),
        "{\"jsonrpc\":\"2.0\",\"id\":7,\"error\":{\"code\":-32601,\"message\":\"Method not found\"}}\n");
    // An absent id is written as null. The message is quoted, which escapes its tab, while the
    // data goes in as the JSON it already is.
    EXPECT_EQ(error_line({}, {1, "a\tb", "{\"x\":1}"}),
              "{\"jsonrpc\":\"2.0\",\"id\":null,\"error\":{\"code\":1,\"message\":\"a\\tb\",\"data\":{\"x\":"
              "1}}}\n");
    // A line stays a line, whatever the JSON looks like.
    EXPECT_EQ(result_line(std::string("a\"b"), "{\n\"x\":1\r\n}"),
              "{\"jsonrpc\":\"2.0\",\"id\":\"a\\\"b\",\"result\":{ \"x\":1  }}\n");
    EXPECT_EQ(notification_line("m", "{}"), "{\"jsonrpc\":\"2.0\",\"method\":\"m\",\"params\":{}}\n");
    EXPECT_EQ(request_line(-1, "m", "[]"),
              "{\"jsonrpc\":\"2.0\",\"id\":-1,\"method\":\"m\",\"params\":[]}\n");
}

TEST(JsonRpc, ReadsFrames) {
    auto request = read_frame(R"({"id":1,"method":"initialize","params":{ "a" : 2 }})");
    ASSERT_TRUE(request);
    EXPECT_TRUE(request->is_request());
    EXPECT_EQ(request->id, Id(1));
    EXPECT_EQ(request->params["a"].integer(), 2);
    auto notification = read_frame(R"({"jsonrpc":"2.0","method":"n","other":0})");
    ASSERT_TRUE(notification);
    // A method without an id is neither of the two.
    EXPECT_FALSE(notification->is_request() || notification->is_answer());
    // A result of null is still a result: what counts is that the member is there.
    auto answer = read_frame(R"({"id":"x","result":null})");
    ASSERT_TRUE(answer);
    EXPECT_TRUE(answer->is_answer());
    EXPECT_EQ(answer->id, Id("x"));
    auto null_id = read_frame(R"({"id":null,"method":"m"})");
    ASSERT_TRUE(null_id);
    // A null id isn't an absent one, so this is no notification.
    EXPECT_TRUE(null_id->is_request());
}

// Closes the object that `before` opened: `{"p":` with 2 levels gives {"p":[[]]}.
std::string nested(std::string_view before, int levels) {
    return std::string(before) + std::string(levels, '[') + std::string(levels, ']') + "}";
}

TEST(JsonRpc, AnswersWhatIsNoFrame) {
    struct Case {
        std::string line;
        const char* answer;  // a part of it
    };
    // The empty line isn't JSON and gets -32700; [] is JSON but no object and gets -32600, with
    // the same message. 257 levels are one more than kMaxNesting. The deep request gets its id 9
    // back, the deep answer gets null, because its id belongs to a call of the receiver.
    for (const Case& c : {
             Case{"", "\"id\":null,\"error\":{\"code\":-32700,\"message\":\"Parse error\"}"},
             Case{"[]", "\"id\":null,\"error\":{\"code\":-32600,\"message\":\"Parse error\"}"},
             Case{R"({"id":1.5,"method":"m"})", "\"id\":null"},
             Case{R"({"id":1})", "\"code\":-32600"},
             Case{R"({"method":""})", "\"code\":-32600"},
             Case{R"({"id":1,"result":1,"error":1})", "\"code\":-32600"},
             Case{R"({"id":1,"method":"m","result":1})", "\"code\":-32600"},
             Case{nested(R"({"id":9,"method":"m","params":)", 257),
                  "\"id\":9,\"error\":{\"code\":-32600,\"message\":\"Frame nests too deeply\"}"},
             Case{nested(R"({"id":9,"result":)", 257), "\"id\":null"},
         }) {
        auto frame = read_frame(c.line);
        ASSERT_FALSE(frame) << c.line;
        EXPECT_NE(frame.error().answer.find(c.answer), std::string::npos) << frame.error().answer;
    }
    // Who waits for an answer isn't left waiting because it can't be used.
    for (const std::string& line :
         {std::string(R"({"id":5})"), std::string(R"({"id":5,"result":1,"error":null})"),
          std::string(R"({"id":5,"result":{"text":"\x"}})"), nested(R"({"id":5,"result":)", 257)})
        EXPECT_EQ(read_frame(line).error().salvaged.id, Id(5)) << line;
    EXPECT_TRUE(read_frame(R"({"id":5,"method":"m","result":1})").error().salvaged.asks);
    // Exactly the limit: 256 arrays and the frame around them make the 257 levels that the first
    // parse allows.
    EXPECT_TRUE(read_frame(nested(R"({"id":9,"method":"m","params":)", 256)));
    // 300 levels fail the first parse, but they lie in a member that no one reads, so the frame is
    // accepted.
    EXPECT_TRUE(read_frame(nested(R"({"id":9,"method":"m","ignored":)", 300)));
    auto notification = read_frame(nested(R"({"method":"m","params":)", 257));
    ASSERT_FALSE(notification);
    EXPECT_EQ(notification.error().answer, "");
}

TEST(JsonRpc, ReadsLinesAndPassesOverLongOnes) {
    int ends[2];
    ASSERT_EQ(::pipe(ends), 0);
    Fd in(ends[0]), out(ends[1]);
    LineReader reader(in.get(), 5);
    // Five bytes just fit the limit, six don't, an empty line is a line, and "ab" has no line feed
    // yet.
    ASSERT_TRUE(write_all(out.get(), "12345\n123456\n\nab"));
    EXPECT_EQ(reader.next({}, {}).value(), "12345");
    EXPECT_EQ(reader.next({}, {}).error(), "LineTooLong");
    EXPECT_EQ(reader.next({}, {}).value(), "");
    // The timeout must not lose "ab": the next bytes complete it to "abc".
    EXPECT_EQ(reader.next(Deadline::in_ms(1), {}).error(), "Timeout");
    ASSERT_TRUE(write_all(out.get(), "c\n1234"));
    EXPECT_EQ(reader.next({}, {}).value(), "abc");
    // Closing the writing end brings the end of the stream; "1234" never got its line feed and is
    // dropped.
    out.reset();
    EXPECT_EQ(reader.next({}, {}).error(), "EndOfStream");
}

// Of a line that is too long there is still to be told who sent it, wherever that stands.
TEST(JsonRpc, KnowsWhatItPassesOver) {
    // One string with traps in it: escaped quotes, something that looks like an id of 7, and
    // brackets that never close. A reader that took \" for the string's end would trip over them.
    const std::string text = "\"" + std::string(200'000, 'x') + R"(\",\"id\":7,{[")";
    struct Case {
        std::string line;
        Id id;
        bool is_answer;
    };
    // The real id stands before the long text, after it, or is itself a text with an escaped
    // quote. The id 4 lies deeper and must not be found, nor make the real one count as a second.
    for (const Case& c : {
             Case{R"({"id":3,"method":"m","params":{"id":4,"text":)" + text + "}}", 3, false},
             Case{R"({"method":"m","params":[{"id":4},)" + text + R"(],"id":"a\"b"})", Id("a\"b"), false},
             Case{R"({"result":)" + text + R"(,"id":5})", 5, true},
         }) {
        int ends[2];
        ASSERT_EQ(::pipe(ends), 0);
        Fd in(ends[0]), out(ends[1]);
        // Over 200,000 bytes don't fit a pipe's usual buffer, so writing them on the reading
        // thread would block for good. Declared after the descriptors, the thread is joined before
        // they close.
        std::jthread other([&] { EXPECT_TRUE(write_all(out.get(), c.line + "\nnext\n")); });
        LineReader reader(in.get(), 1000);
        ASSERT_EQ(reader.next({}, {}).error(), "LineTooLong");
        const Salvaged salvaged = salvage(reader.passed_over());
        EXPECT_EQ(salvaged.id, c.id) << reader.passed_over().substr(0, 200);
        EXPECT_EQ(salvaged.asks, !c.is_answer);
        // The line after the long one comes whole, so skipping ended at the right line feed.
        EXPECT_EQ(reader.next({}, {}).value(), "next");
    }
}

TEST(JsonRpc, AnswersFindTheirCallers) {
    PendingCalls calls;
    int64_t first = calls.open(), second = calls.open(), third = calls.open();
    std::jthread other([&] {
        // Call 1 is open, but this id is the text "1", which is no number and finds no caller.
        EXPECT_FALSE(calls.deliver(*read_frame(R"({"id":"1","result":0})")));
        EXPECT_TRUE(calls.deliver(*read_frame(R"({"id":2,"result":"b"})")));
        EXPECT_TRUE(calls.deliver(*read_frame(R"({"id":1,"result":"a"})")));
    });
    // The answer to 2 was delivered before that to 1; it stays in the map until its own wait,
    // whichever thread runs ahead.
    EXPECT_EQ(calls.wait(first, {}, {})->result.text(), "a");
    EXPECT_EQ(calls.wait(second, {}, {})->result.text(), "b");
    // Nobody answers the third call, so its wait needs a deadline to end.
    EXPECT_EQ(calls.wait(third, Deadline::in_ms(1), {}).error(), "Timeout");
}

}  // namespace
}  // namespace zelk::rpc
