/*
 * Runs bash scripts as children to check where each kind of line ends up and how waits and the
 * input come to their end. The hooks run on the child's own thread, so they hand over what they
 * saw through promises, and the test blocks on the futures. Each promise is declared before its
 * child, so the child is stopped and destroyed first and its hooks don't outlive what they write
 * to.
 */
#include "base/process/json_lines_child.h"

#include <gtest/gtest.h>
#include <signal.h>

#include <future>
#include <thread>

namespace zelk {
namespace {

using std::chrono::milliseconds;

Command bash(const std::string& script) { return {.argv = {"bash", "-c", script}}; }

TEST(JsonLinesChild, AnswersFindWhoAsked) {
    std::promise<std::string> note, error_line, other_line;
    // Answers the second request before the first, after a line of its own and one that is no JSON.
    auto child = JsonLinesChild::start(
        bash(R"(read a; read b; echo problem >&2; echo junk; echo '{"method":"note","id":1}'
                 echo '{"id":2,"result":"two"}'; echo '{"id":1,"result":"one"}'; read c; exit 5)"),
        {.message = [&](json::Document m) { note.set_value(std::string(m["method"].text())); },
         .error_line = [&](std::string_view line) { error_line.set_value(std::string(line)); },
         .other_line = [&](std::string line) { other_line.set_value(std::move(line)); }},
        {});
    ASSERT_TRUE(child);
    // The script answers the literal ids 1 and 2, so this counts on next_id starting at 1.
    uint64_t one = (*child)->next_id(), two = (*child)->next_id();
    std::jthread first([&] {
        auto reply = (*child)->ask(one, "{\"id\":1}");
        EXPECT_TRUE(reply && (*reply)["result"].text() == "one");
    });
    auto second = (*child)->ask(two, "{\"id\":2}");
    ASSERT_TRUE(second);
    EXPECT_EQ((*second)["result"].text(), "two");
    first.join();
    // Has id 1 like the first request, but its "method" sends it to the hook and not to the
    // waiting ask.
    EXPECT_EQ(note.get_future().get(), "note");
    EXPECT_EQ(error_line.get_future().get(), "problem");
    EXPECT_EQ(other_line.get_future().get(), "junk");
    EXPECT_EQ((*child)->stop().value, 5);  // ended by the end of its input
    EXPECT_EQ((*child)->send("{}").error(), "EndOfStream");
}

TEST(JsonLinesChild, ItsEndEndsEveryWait) {
    Cancel cancel;
    auto deaf = JsonLinesChild::start(
        bash("trap '' TERM; read; echo '{\"id\":1}'; while :; do sleep 1; done"), {}, {});
    ASSERT_TRUE(deaf);
    // The id to wait for is the argument; the request's text needn't carry it.
    EXPECT_TRUE((*deaf)->ask(1, "{}"));
    EXPECT_EQ((*deaf)->ask(2, "{}", Deadline::in_ms(1)).error(), "Timeout");
    // The script ignores TERM, so both waits of 20 ms pass and KILL ends it; the value is then the
    // signal's number.
    EXPECT_EQ((*deaf)->stop(milliseconds(20), milliseconds(20)).value, SIGKILL);

    std::promise<std::string> reason;
    auto flood = JsonLinesChild::start(bash("while :; do printf 1234567890; done"),
                                       {.ended = [&](ChildEnd, std::string why) { reason.set_value(why); }},
                                       {.line = 1000});
    ASSERT_TRUE(flood);
    EXPECT_EQ((*flood)->ask(1, "{}").error(), "EndOfStream");
    EXPECT_EQ(reason.get_future().get(), "it sent a line that is too long");
}

TEST(JsonLinesChild, ItsInputEndsOnceAllIsThere) {
    // 1048576 bytes, and the newline that send adds makes the 1048577 that wc counts.
    const std::string long_text(1 << 20, 'x');  // more than a pipe holds
    for (auto [script, status] : {std::pair{"test $(wc -c) = 1048577 && exit 3", 3},
                                  {"exec <&-; sleep .1; exit 4", 4}}) {  // it may go without reading
        std::promise<ChildEnd> ended;
        auto child = JsonLinesChild::start(
            bash(script), {.ended = [&](ChildEnd end, const std::string&) { ended.set_value(end); }}, {});
        ASSERT_TRUE(child && (*child)->send(long_text));
        (*child)->end_input();
        EXPECT_EQ((*child)->send("more").error(), "EndOfStream");
        EXPECT_EQ(ended.get_future().get().value, status) << script;
    }
}

}  // namespace
}  // namespace zelk
