/*
 * Tests the index through its file: the exact form of a line, how lines add up to entries, repair
 * of damage, several writers at once, agreement with the logs, and a lock that isn't released.
 * Lines are written on a background thread, so the tests settle the index before they rely on the
 * file, or poll where a repair is still under way.
 */
#include "engine/sessions/store/index.h"

#include <gtest/gtest.h>

#include <thread>

#include "engine/sessions/log/line.h"
#include "engine/sessions/store/durable_session.h"
#include "engine/sessions/store/index_queue.h"
#include "tests/sample_session.h"
#include "tests/temp_folder.h"
#include "tests/until.h"

namespace zelk::sessions {
namespace {

class SessionIndexTest : public testing::Test {
protected:
    test::TempFolder temp;
    SessionStore store{temp.path()};
    static constexpr const char* kFile = "sessions/v2/index.jsonl";

    void SetUp() override { ASSERT_TRUE(store.root(true)); }

    // Settles after each record, so that the lines stand in the file in the order of the calls,
    // which decides what the table makes of them.
    void write(IndexRecord record) {
        tell_index(store, std::move(record));
        test::settle_index(store);
    }
    // Leaves log_size and log_mtime at 0, so the entry claims no knowledge of a log.
    static IndexEntry entry(std::string workspace, uint64_t updated) {
        IndexEntry made;
        made.workspace = std::move(workspace);
        made.updated = updated;
        return made;
    }
};

TEST_F(SessionIndexTest, WritesLinesThatTheWindowReads) {
    IndexEntry put = entry("/a \"b\"", 2);
    put.origin = "/o";
    put.title_json = R"("T \"x\"")";
    put.created = 1;
    put.turns = 3;
    put.opened[1] = 4;
    put.log_size = 5;
    put.log_mtime = 6;
    std::string line;
    ASSERT_TRUE(write_index_line(line, {"id", put}));
    // The last 19 characters are the ending that finish_line adds, closing brace included, so the
    // expected text stops before it.
    EXPECT_EQ(
        line.substr(0, line.size() - 19),
        R"({"op":"put","id":"id","role":"root","host":"app","workspace":"/a \"b\"","origin":"/o",)"
        R"("title":"T \"x\"","created":1,"updated":2,"turns":3,"opened":[0,4,0,0,0],"log":5,"log_mtime":6,)"
        R"("updated_key":"message","turns_key":"ended")");
    // Read and written again, the line must be the same, which covers the escaped title, kept as
    // raw JSON, and the members left out.
    IndexTable table = IndexTable::read(line);
    std::string again;
    ASSERT_NE(table.find("id"), nullptr);
    ASSERT_TRUE(write_index_line(again, {"id", *table.find("id")}));
    EXPECT_EQ(again, line);
}

TEST_F(SessionIndexTest, RemembersWhatHappenedToEach) {
    write({"a", entry("/1", 1)});
    write({"b", entry("/2", 1)});
    write({"b", IndexOpened{SessionHost::ask, 9}});
    // This put has only zeros in `opened`; the 9 from the line before must survive it, while the
    // workspace changes to /3.
    write({"b", entry("/3", 2)});
    write({"unknown", IndexOpened{SessionHost::ask, 9}});
    write({"a", IndexDeleted{3}});
    write({"a", entry("/1", 4)});  // it never comes back

    IndexTable table = load_index(store).value();
    // "unknown" was only opened, so a and b are the only entries.
    EXPECT_EQ(table.entries().size(), 2u);
    EXPECT_TRUE(table.find("a")->deleted);
    EXPECT_EQ(table.find("b")->workspace, "/3");
    EXPECT_EQ(table.find("b")->opened[1], 9u);
}

TEST_F(SessionIndexTest, DropsDamageAndGoesOn) {
    for (const char* id : {"a", "b", "c"}) write({id, entry("/", 1)});
    std::string text = temp.read(kFile);
    // The changed line is still good JSON with a plausible id, x. Only the check in check_line can
    // tell, and without it there would be four entries below instead of a, c and d.
    text[text.find("\"b\"") + 1] = 'x';
    temp.write(kFile, text + "{\"op\":\"pu");
    write({"d", entry("/", 1)});  // in place of the half line
    IndexTable table = load_index(store).value();
    EXPECT_EQ(table.entries().size(), 3u);
    // Loading drops the bad line from the table at once, but the file is repaired in the
    // background, hence the polling.
    EXPECT_TRUE(test::until([&] { return load_index(store)->bad_lines == 0; }));
    EXPECT_NE(load_index(store)->find("d"), nullptr);
}

TEST_F(SessionIndexTest, TakesLinesFromManyWritersAndStaysSmall) {
    std::vector<std::jthread> writers;
    for (int writer = 0; writer < 4; ++writer)
        writers.emplace_back([this, writer] {
            // Each writer has its own store and queue, so no mutex is shared between them and only
            // the file's lock keeps their lines apart.
            SessionStore own(temp.path());  // as another process has it
            for (int i = 0; i < 200; ++i)
                tell_index(own, {"s" + std::to_string(writer),
                                 entry("/" + std::string(2000, 'x'), static_cast<uint64_t>(i))});
            test::settle_index(own);
        });
    // Destroying the jthreads joins them, so all writers have settled before the index is read.
    writers.clear();
    IndexTable table = load_index(store).value();
    EXPECT_EQ(table.bad_lines, 0u);
    ASSERT_EQ(table.entries().size(), 4u);
    // 199 is the last value of each writer: its final line was neither lost nor overtaken by an
    // older one.
    for (const IndexEntry& each : table.entries()) EXPECT_EQ(each.updated, 199u);
    // 4 writers with 200 lines of over 2000 bytes each come to more than 1.6 million bytes, so the
    // file must have been shortened on the way.
    EXPECT_LT(temp.read(kFile).size(), 1'100'000u);
}

TEST_F(SessionIndexTest, FollowsTheLogs) {
    auto shared = std::make_shared<SessionStore>(temp.path());
    auto session = DurableSession::create(shared, {.workspace = "/work", .id = "a"});
    ASSERT_TRUE(session->append({TurnStarted{}, Item{"user", "1"}, TurnCommitted{}}));
    ASSERT_TRUE(session->close());
    // The session's own lines have to be in the file first, since the put that comes later wins.
    test::settle_index(*shared);
    // An entry as an earlier version wrote it, and one whose session is gone.
    IndexEntry old = entry("/old", 1);
    // Openings are in no log, so the refresh has to carry this 7 over from the old entry while it
    // takes the rest from the log.
    old.opened[2] = 7;
    write({"a", old});
    write({"gone", old});

    IndexTable table = load_index(store).value();
    refresh_index(store, table);
    EXPECT_EQ(table.find("a")->workspace, "/work");
    EXPECT_EQ(table.find("a")->turns, 1u);
    EXPECT_EQ(table.find("a")->opened[2], 7u);
    EXPECT_TRUE(table.find("gone")->deleted);
    test::settle_index(store);
    // The refreshed entry must have reached the file as well, with the log's present size, or the
    // next list would read the log again.
    EXPECT_EQ(load_index(store)->find("a")->log_size, temp.read("sessions/v2/a/log.jsonl").size());
}

// Whoever holds the index's lock may have been stopped: all tries together have one deadline, and what wasn't
// written is there all the same.
TEST_F(SessionIndexTest, IsNeverWaitedFor) {
    constexpr size_t kSessions = 30;
    auto shared = std::make_shared<SessionStore>(temp.path());
    auto run = [&] {
        const int64_t start = monotonic_ms();
        for (size_t i = 0; i < kSessions; ++i) {
            auto session = DurableSession::create(shared, {.workspace = "/"});
            EXPECT_TRUE(session->append({TurnStarted{}, Item{"user", "1"}, TurnCommitted{}}));
        }
        return monotonic_ms() - start;
    };
    // Measured while the lock is free, as the yardstick for the runs below.
    const int64_t usual = run();
    // Held until the test ends, so from here on no queue gets to write.
    auto lock = FileLock::take(**store.root(), "index.lock", Deadline::in_ms(0));
    ASSERT_TRUE(lock);
    const int64_t much = 2 * usual + 1500;  // 100 ms each would be 3 s
    // Counts the run without the lock as well. If the first locked run is quick enough, the loop
    // ends with 2, and 60 sessions are expected below.
    size_t runs = 1;
    int64_t least = much;
    for (; least >= much && runs < 10; ++runs) least = run();  // a busy machine may take that long once
    EXPECT_LT(least, much);
    IndexTable table = load_index(store).value();
    // Sessions that the index couldn't be told of are found by their logs, and none may be
    // reported as unreadable.
    EXPECT_TRUE(refresh_index(store, table).empty());
    EXPECT_EQ(table.entries().size(), runs * kSessions);
}

}  // namespace
}  // namespace zelk::sessions
