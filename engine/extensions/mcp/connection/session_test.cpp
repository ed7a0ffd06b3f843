/*
 * Tests a Session as a conversation, with no process, network or real clock behind it. Talk holds
 * the session, a clock moved by hand, and the latest question, outcome and outgoing text. What is
 * heard, and time that passes, return the steps they caused as one line of words. Tests compare
 * whole lines, so a step too many fails as surely as a missing one or a wrong order. Request ids
 * count up from 1 in each Talk, so an expected number depends on every request made before it.
 */
#include "engine/extensions/mcp/connection/session.h"

#include <fmt/core.h>
#include <gtest/gtest.h>

#include <string>

namespace zelk::extensions::mcp {
namespace {

// What the machine wants done, as words; requests by their method and id.
struct Talk {
    // The first request is made here already, and waits in the session until the next steps().
    explicit Talk(bool remote = false)
        : session({.remote = remote, .forms = true, .links = true}, questions) {
        session.begin(now);
    }
    std::string steps() {
        std::string all;
        // take() empties the session's list, so no step is told twice. What the branches store in
        // `last`, `outcome` and `question` stays until the next step of that sort, even if a
        // caller drops the words.
        for (const SessionStep& step : session.take()) {
            if (!all.empty()) all += ' ';
            if (auto* out = std::get_if<Outgoing>(&step)) {
                auto message = json::Document::parse(out->text);
                last = out->text;
                all +=
                    out->kind == Outgoing::Kind::answer ? "answer" : std::string((*message)["method"].text());
                // Only requests carry an id other than 0; notifications and answers come out
                // without a number.
                if (out->id) all += "#" + std::to_string(out->id);
            } else if (auto* forget = std::get_if<Forget>(&step)) {
                all += "forget#" + std::to_string(forget->id);
            } else if (auto* settled = std::get_if<Settled>(&step)) {
                all += "settled:" + std::string(settled->version);
            } else if (auto* unusable = std::get_if<Unusable>(&step)) {
                all += "unusable:" + std::string(unusable->why);
            } else if (auto* listed = std::get_if<Listed>(&step)) {
                all += listed->tools ? fmt::format("listed:{}", listed->tools->tools.size())
                                     : "unlisted:" + listed->failure;
            } else if (auto* ended = std::get_if<CallEnded>(&step)) {
                outcome = ended->outcome;
                // The last digit is the outcome's kind. In these tests 0 is a result, 1 an error
                // or an unreadable reply, and 2 a call that got no answer.
                all += fmt::format("ended{}:{}", ended->call, static_cast<int>(ended->outcome.kind));
            } else if (auto* asked = std::get_if<Asked>(&step)) {
                question = asked->question.number;
                // Kind 0 is a form, 1 a link to open, and 2 the question that follows once a link
                // was accepted.
                all +=
                    fmt::format("asked{}/{}", asked->question.call, static_cast<int>(asked->question.kind));
            } else if (std::holds_alternative<Withdrawn>(step)) {
                all += "withdrawn";
            } else if (auto* moved = std::get_if<CallMoved>(&step)) {
                all += fmt::format("moved{}:{}", moved->call, moved->progress.progress);
            } else {
                all += "link_done";
            }
        }
        return all;
    }
    std::string hear(const std::string& text, std::optional<uint64_t> about = {}, int status = 200) {
        // The text must be JSON, for the parsed document is used unchecked. JSON that is no proper
        // message goes to unreadable(); a line that isn't JSON has to be given to the session
        // directly.
        auto message = read_message(*json::Document::parse(text));
        if (message)
            session.receive(*std::move(message), about, status, now);
        else
            session.unreadable(text, message.error(), about, now);
        return steps();
    }
    std::string result(int id, const std::string& json) {
        return hear(fmt::format(R"({{"jsonrpc":"2.0","id":{},"result":{}}})", id, json));
    }
    std::string error(int id, int code, const std::string& data = "{}") {
        return hear(fmt::format(
            R"({{"jsonrpc":"2.0","id":{},"error":{{"code":{},"message":"m","data":{}}}}})", id, code, data));
    }
    std::string after(int64_t ms) {
        // There is one tick, at the end of the wait, however long that is. To see that something
        // happens at its limit and not before, a test waits in two parts.
        now += ms;
        session.tick(now);
        return steps();
    }
    // Uses up ids 1 and 2, for discovery and initialize, so that a test's own first request is 3.
    void older() {
        steps();
        error(1, -32601);
        result(2, R"({"protocolVersion":"2025-06-18"})");
    }
    // Here id 2 goes to the subscription, so a test's own first request is 3 as well.
    void newer() {
        steps();
        result(1, R"({"supportedVersions":["2026-07-28"]})");
        error(2, -32601);  // it has no subscriptions
    }

    // The session keeps a reference to `questions`, so this counter is declared before it and must
    // live as long. A copied Talk would go on counting in the first one's.
    uint64_t questions = 0, question = 0;
    int64_t now = 0;
    Session session;
    std::string last;
    CallOutcome outcome;
};

TEST(McpSession, FindsOutWhatTheServerSpeaks) {
    Talk older;
    EXPECT_EQ(older.steps(), "server/discover#1");
    EXPECT_EQ(older.error(1, -32601), "initialize#2") << "at once, not after the probe's time";
    EXPECT_EQ(older.result(2, R"({"protocolVersion":"2025-06-18"})"),
              "notifications/initialized settled:2025-06-18");

    Talk newer;
    newer.steps();
    // An unknown version in the list does no harm as long as a known one is there too.
    EXPECT_EQ(newer.result(1, R"({"supportedVersions":["x","2026-07-28"]})"),
              "settled:2026-07-28 subscriptions/listen#2");

    Talk over_http(true);  // today's servers: status 400, and an error that names no request
    over_http.steps();
    // The error's id is null, so only the 1 given as `about` ties it to the discovery request.
    EXPECT_EQ(over_http.hear(R"({"jsonrpc":"2.0","id":null,"error":{"code":-32000,"message":"no session"}})",
                             1, 400),
              "initialize#2");

    Talk silent;
    silent.steps();
    EXPECT_EQ(silent.after(10'000), "forget#1 initialize#2");
    // 10,000 and 20,000 make the 30,000 of start_ms: the limit counts from begin(), and initialize
    // gets only what the probe left of it.
    EXPECT_EQ(silent.after(20'000), "unusable:initialize_failed");

    Talk unknown;
    unknown.steps();
    unknown.error(1, -32601);
    EXPECT_EQ(unknown.result(2, R"({"protocolVersion":"2024-11-05"})"), "unusable:unsupported_version");
}

TEST(McpSession, ListsToolsOnceHoweverOftenTheyChange) {
    Talk talk;
    talk.older();
    talk.session.want_tools(talk.now);
    EXPECT_EQ(talk.steps(), "tools/list#3");
    const std::string changed = R"({"jsonrpc":"2.0","method":"notifications/tools/list_changed"})";
    // The changes cause no step while a page is awaited, and the three together lead to one new
    // request, 50 ms after the outdated answer.
    for (int i = 0; i < 3; ++i) EXPECT_EQ(talk.hear(changed), "");
    EXPECT_EQ(talk.result(3, R"({"tools":[{"name":"a","inputSchema":{}}]})"), "")
        << "it is out of date already";
    EXPECT_EQ(talk.after(50), "tools/list#4");
    EXPECT_EQ(
        talk.result(
            4,
            R"({"tools":[{"name":"a","inputSchema":{}},{"name":"a","inputSchema":{}},{"name":"b"}],"nextCursor":"x"})"),
        "tools/list#5");
    EXPECT_NE(talk.last.find(R"("cursor":"x")"), std::string::npos);
    // The failed request isn't the end of the listing: request 6 begins again, and its single page
    // makes the list.
    EXPECT_EQ(talk.error(5, -32602), "tools/list#6") << "a cursor that is no longer known: from the start";
    EXPECT_EQ(talk.result(6, R"({"tools":[{"name":"c","inputSchema":{}}]})"), "listed:1");
    talk.session.want_tools(talk.now);
    // The finished list is given out again without asking the server.
    EXPECT_EQ(talk.steps(), "listed:1");
    EXPECT_EQ(talk.after(1000), "");

    talk.hear(changed);
    // A change makes the session ask anew by itself, without another want_tools().
    EXPECT_EQ(talk.after(50), "tools/list#7");
    // The text is no valid message, but its id 7 is that of the waiting list request, which
    // therefore fails at once and doesn't wait for its time limit.
    talk.session.unreadable(R"({"jsonrpc":"1.0","id":7,"result":{"tools":[]}})", "", {}, talk.now);
    EXPECT_EQ(talk.steps(), "unlisted:the answer is not a readable tool list");
}

TEST(McpSession, KeepsAListThatFitsIntoOneMessage) {
    Talk talk;
    talk.older();
    talk.session.want_tools(talk.now);
    talk.steps();
    // Each tool's description alone has 8 << 20, or 8,388,608, characters, so two of them pass 16
    // MiB. One such tool fits into the list, both don't, and the one left out is counted.
    auto page = [](std::string_view name, std::string_view more) {
        return fmt::format(R"({{"tools":[{{"name":"{}","description":"{}","inputSchema":{{}}}}]{}}})", name,
                           std::string(8 << 20, 'x'), more);
    };
    EXPECT_EQ(talk.result(3, page("a", R"(,"nextCursor":"x")")), "tools/list#4");
    EXPECT_EQ(talk.result(4, page("b", "")), "listed:1");
    EXPECT_EQ(talk.session.tools()->left_out[ToolList::too_large], 1u);
}

TEST(McpSession, ACallEndsOnceAndSaysWhetherItMayHaveRun) {
    Talk talk;
    talk.older();
    talk.session.call(7, "t", R"({"a": 1})", talk.now);
    EXPECT_EQ(talk.steps(), "tools/call#3");
    // The arguments go out as they were given, down to the space after the colon.
    EXPECT_NE(talk.last.find(R"("name":"t","arguments":{"a": 1})"), std::string::npos) << talk.last;
    // Nobody waits for 99, so its answer leaves no step and the call stands. The same holds for
    // the second answer to request 3 below.
    EXPECT_EQ(talk.result(99, R"({"content":[]})"), "");
    EXPECT_EQ(talk.result(3, R"({"content":[]})"), "ended7:0");
    EXPECT_EQ(talk.result(3, R"({"content":[]})"), "");

    talk.session.call(8, "t", "", talk.now);
    talk.steps();
    // The progress token is the request's id: call 8 went out as request 4.
    const std::string progress =
        R"({"jsonrpc":"2.0","method":"notifications/progress","params":{"progressToken":4,"progress":)";
    talk.after(50'000);
    EXPECT_EQ(talk.hear(progress + "1}}"), "moved8:1");
    EXPECT_EQ(talk.hear(progress + "1}}"), "") << "it didn't move";
    // Progress starts the wait again. It came at 50,000, so the call still stands at 109,000 and
    // ends at 110,000, which is 60,000 later.
    EXPECT_EQ(talk.after(59'000), "");
    EXPECT_EQ(talk.after(1'000), "notifications/cancelled forget#4 ended8:2");
    EXPECT_TRUE(talk.outcome.timed_out && talk.outcome.may_have_run);

    talk.session.call(9, "t", "", talk.now);
    talk.steps();
    // The reply is malformed but names request 5, so call 9 ends at once, with the reason and the
    // text in its message.
    EXPECT_EQ(talk.hear(R"({"jsonrpc":"1.0","id":5,"result":{}})"), "ended9:1");
    EXPECT_EQ(talk.outcome.message,
              R"("invalid reply (its jsonrpc isn't \"2.0\"): {\"jsonrpc\":\"1.0\",\"id\":5,\"result\":{}}")");
    talk.session.call(10, "t", "", talk.now);
    talk.steps();
    // This line names no request, so it can't end the call, but it shortens the wait: the call is
    // given up after 30,000 and not 60,000.
    talk.session.unreadable("a log line", "", {}, talk.now);
    EXPECT_EQ(talk.after(29'000), "");
    EXPECT_EQ(talk.after(1'000), "notifications/cancelled forget#6 ended10:2")
        << "that may have been its answer";

    Talk http(true);
    http.older();
    // Statuses 403 and 503 count as a call that didn't run; 200 and 500 leave it open, so it may
    // have.
    for (uint32_t call = 1;
         auto [status, ran] : {std::pair{200, true}, {403, false}, {500, true}, {503, false}}) {
        http.session.call(call, "t", "", http.now);
        http.steps();
        // Each round makes one request after the two of the opening, so call n is request 2 + n.
        http.session.unanswered(2 + call, Unanswered::refused, status, http.now);
        // The increment is the loop's step, so nothing below it in the round may use `call` for
        // the old number.
        EXPECT_EQ(http.steps(), fmt::format("ended{}:2", call++));
        EXPECT_EQ(http.outcome.may_have_run, ran) << status;
    }
}

TEST(McpSession, OnlyACallThatCantHaveRunGoesAgain) {
    Talk talk;
    talk.newer();
    talk.session.call(1, "t", "", talk.now);
    EXPECT_EQ(talk.steps(), "tools/call#3");
    // The refusal names the versions that the server takes, so the session settles again,
    // subscribes again as 4 and sends the call as 5. A second such refusal ends the call, which
    // keeps it from going round forever.
    EXPECT_EQ(talk.error(3, -32022, R"({"supported":["2026-07-28"]})"),
              "settled:2026-07-28 subscriptions/listen#4 tools/call#5");
    EXPECT_EQ(talk.error(5, -32022, R"({"supported":["2026-07-28"]})"), "ended1:1");
}

TEST(McpSession, QuestionsOfBothGenerationsFindTheirCall) {
    const std::string form =
        R"({"message":"m","requestedSchema":{"type":"object","properties":{"n":{"type":"string"}}}})";
    Talk older;
    older.older();
    older.session.call(1, "t", "", 0);
    older.steps();
    const std::string request = R"({"jsonrpc":"2.0","id":"q","method":"elicitation/create","params":)";
    // The request doesn't say which call it belongs to; it goes to call 1, the only one that
    // waits.
    EXPECT_EQ(older.hear(request + form + "}"), "asked1/0");
    EXPECT_EQ(older.after(120'000), "") << "nobody is too slow while a person is asked";
    EXPECT_TRUE(older.session.answer(older.question, "accept", R"({"n":"x"})", older.now));
    EXPECT_EQ(older.steps(), "answer");
    // The answer bears the server's own id, here a string, and not a number of the session's.
    EXPECT_EQ(older.last, R"({"jsonrpc":"2.0","id":"q","result":{"action":"accept","content":{"n":"x"}}})");
    // Once its question is answered, the server may use the id "q" again.
    older.hear(request + form + "}");
    EXPECT_EQ(
        older.hear(R"({"jsonrpc":"2.0","method":"notifications/cancelled","params":{"requestId":"q"}})"),
        "withdrawn");
    EXPECT_FALSE(older.session.answer(older.question, "accept", "{}", older.now));
    // A form that asks for a password never reaches the person: the session answers the server
    // itself.
    EXPECT_EQ(
        older.hear(
            request +
            R"({"message":"m","requestedSchema":{"type":"object","properties":{"password":{"type":"string"}}}}})"),
        "answer");
    EXPECT_NE(older.last.find("Unsupported elicitation"), std::string::npos);
    EXPECT_EQ(older.hear(R"({"jsonrpc":"2.0","id":7,"method":"sampling/createMessage","params":{}})"),
              "answer");
    EXPECT_NE(older.last.find("Method not found"), std::string::npos);

    Talk newer;
    newer.newer();
    newer.session.call(1, "t", "{}", 0);
    newer.steps();
    EXPECT_EQ(
        newer.result(
            3,
            R"({"resultType":"input_required","requestState":"s","inputRequests":{"who":{"method":"elicitation/create","params":)" +
                form + "}}}"),
        "asked1/0");
    newer.session.answer(newer.question, "decline", "", 0);
    // This generation gets no separate answer. The call is sent again under a new id, with the
    // person's reply under the server's name "who" and the state handed back unchanged.
    EXPECT_EQ(newer.steps(), "tools/call#4");
    EXPECT_NE(newer.last.find(R"("inputResponses":{"who":{"action":"decline"}},"requestState":"s")"),
              std::string::npos)
        << newer.last;
    // Without any question there is nothing to wait for but time, so the call goes again after 50
    // ms.
    EXPECT_EQ(newer.result(4, R"({"resultType":"input_required","requestState":"s"})"), "");
    EXPECT_EQ(newer.after(50), "tools/call#5") << "it wants to be asked again";
}

TEST(McpSession, ACallThatNeedsAPageGoesAgainOnceItWasVisited) {
    const std::string links =
        R"({"elicitations":[{"mode":"url","message":"m","url":"https://a.example/","elicitationId":"1"}]})";
    for (bool server_tells : {true, false}) {
        Talk talk;
        talk.steps();
        talk.error(1, -32601);
        // Done by hand because older() would settle on 2025-06-18.
        talk.result(2, R"({"protocolVersion":"2025-11-25"})");
        talk.session.call(1, "t", "", 0);
        talk.steps();
        // The error doesn't end the call yet: its links become a question, and the error is kept
        // for the case that the person declines.
        EXPECT_EQ(talk.error(3, -32042, links), "asked1/1");
        talk.session.answer(talk.question, "accept", "", 0);
        EXPECT_EQ(talk.steps(), "asked1/2") << "the person may say when it's done";
        if (server_tells) {
            // The notification's elicitationId matches the link's, so the open question is
            // withdrawn and the call goes again without the person.
            EXPECT_EQ(
                talk.hear(
                    R"({"jsonrpc":"2.0","method":"notifications/elicitation/complete","params":{"elicitationId":"1"}})"),
                "link_done withdrawn tools/call#4");
        } else {
            talk.session.answer(talk.question, "accept", "", 0);
            EXPECT_EQ(talk.steps(), "tools/call#4");
        }
        EXPECT_EQ(talk.error(4, -32042, links), "ended1:1") << "no call goes round and round";
        talk.session.call(2, "t", "", 0);
        talk.steps();
        // The words are dropped, but error() still runs steps(), which puts the new question's
        // number into talk.question for the next line.
        talk.error(5, -32042, links);
        talk.session.answer(talk.question, "decline", "", 0);
        EXPECT_EQ(talk.steps(), "ended2:1") << "with what the server had said";
    }
}

}  // namespace
}  // namespace zelk::extensions::mcp
