/*
 * Checks the records of sessions that were open together, through take_sessions_beside and
 * load_host_records on files in a temporary folder. The helper note writes a record by hand, so
 * that broken ones can be made too, and beside folds the answer into one line of text to compare.
 */
#include "engine/sessions/list/hosts.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "tests/temp_folder.h"

namespace zelk::sessions {
namespace {

class HostRecords : public testing::Test {
protected:
    void note(const std::string& name, int updated, const std::string& rest) const {
        temp.write("hosts/" + name + ".json",
                   R"({"version":1,"updated_ms":)" + std::to_string(updated) + "," + rest + "}");
    }
    // Gives host:profile, then a space and id/profile for each of the others; a bare ":" means
    // that nothing came back.
    std::string beside(std::string_view id) const {
        SessionsBeside found = take_sessions_beside(temp / "hosts", id);
        std::string text = found.host + ":" + found.profile;
        for (const NotedSession& session : found.others) text += " " + session.id + "/" + session.profile;
        return text;
    }
    test::TempFolder temp;
};

TEST_F(HostRecords, BringBackWhatWasOpenTogether) {
    EXPECT_EQ(beside("a"), ":");  // no folder
    note("old", 1, R"("sessions":["a","b"])");
    note("0123456789abcdef", 2,
         R"("sessions":["c","a","b","c","d"],"profiles":[null,"review",null,null,"x"])");
    note("newer", 3, R"("sessions":["b"])");
    // The record of time 2 beats that of time 1, and c, which it names twice, comes back once.
    EXPECT_EQ(beside("a"), "0123456789abcdef:review c/ d/x");  // b was open elsewhere since
    EXPECT_EQ(beside("b"), ":");
    EXPECT_EQ(beside("unknown"), ":");
}

TEST_F(HostRecords, LeavesOutWhatBreaksARule) {
    note("good", 1, R"("sessions":["a","b"])");
    // From here to the one with version 2 the records are newer than good, so one wrongly let in
    // would win over it and b wouldn't come back.
    note("short", 2, R"("sessions":["a","c"],"profiles":["x"])");
    note("path", 3, R"("sessions":["a","../c"])");
    note("long", 4, R"("sessions":["a",")" + std::string(129, 'c') + "\"]");
    note("bad name", 5, R"("sessions":["a","c"])");
    temp.write("hosts/other.json", R"({"version":2,"updated_ms":6,"sessions":["a","c"]})");
    temp.write("hosts/torn.json", "{");
    EXPECT_EQ(beside("a"), ": b/");
}

TEST_F(HostRecords, KeepsTheNewestHundredAndTheOneInUse) {
    for (int i = 0; i < 103; ++i)
        note("n" + std::to_string(1000 + i), i, i == 0 ? R"("sessions":["a"])" : R"("sessions":["b"])");
    // The times run from 0 to 102, so the newest hundred are 3 to 102; n1000 stays besides, as the
    // record of a.
    beside("a");
    auto left = load_host_records(temp / "hosts").value();
    EXPECT_EQ(left.size(), 101u);
    EXPECT_TRUE(std::ranges::any_of(left, [](auto& record) { return record.name == "n1000"; }));
    EXPECT_TRUE(std::ranges::none_of(left, [](auto& record) { return record.name == "n1002"; }));
}

}  // namespace
}  // namespace zelk::sessions
