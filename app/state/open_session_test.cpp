/*
 * Writes session logs into a temporary home folder and compares what read_last_messages() returns
 * with the talks that went in.
 */
#include "app/state/open_session.h"

#include <gtest/gtest.h>

#include "tests/session_log.h"
#include "tests/temp_folder.h"

namespace zelk::app {
namespace {

TEST(LastMessages, AreReadWithoutAnEngine) {
    const test::TempFolder home;
    const test::TempEnvironment state("ZELK_HOME", home.path().c_str());
    test::Talk talk;
    for (int i = 0; i < 50; ++i)
        talk.emplace_back("<system-reminder>\nbe kind\n</system-reminder>\n\nquestion " + std::to_string(i),
                          "answer");
    std::string log = test::log_of_talk(talk);
    // The newest answer is still expected below, although the log's last nine bytes are missing.
    log.resize(log.size() - 9);  // torn
    home.write("sessions/v2/many/log.jsonl", log);
    const auto last = read_last_messages("many");
    // Fifty questions and answers make 100 messages, of which the newest 80 come back. The 20
    // dropped ones are ten pairs, so the first text is question 10, without its reminder block.
    ASSERT_EQ(last.size(), 80u);
    EXPECT_EQ(std::get<UserMessage>(last[0]).text, "question 10");
    EXPECT_EQ(std::get<AgentMessage>(last[79]).text, "answer");

    home.write("sessions/v2/long/log.jsonl",
               test::log_of_talk({{"early", std::string(3 << 20, 'x')}, {"late", "in the end"}}));
    ASSERT_EQ(read_last_messages("long").size(), 2u);
    home.write("sessions/v2/one/log.jsonl", test::log_of_talk({{"early", std::string(3 << 20, 'x')}}));
    EXPECT_EQ(read_last_messages("one").size(), 2u) << "nothing else stands at the end";
    // This path leads to the log written above, yet an id that climbs out of its folder must yield
    // nothing.
    EXPECT_TRUE(read_last_messages("../v2/long").empty());
}

}  // namespace
}  // namespace zelk::app
