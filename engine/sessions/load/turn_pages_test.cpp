/*
 * Writes a real session of ten turns into a temporary home, opens its log and reads it page by
 * page from either side. Each loop hands one page's edge to the next call, so a gap or an overlap
 * shows as a missing or doubled digit in the joined prompts. The second test changes one byte of
 * the log and expects just that turn to be gone.
 */
#include "engine/sessions/load/turn_pages.h"

#include <gtest/gtest.h>

#include <fstream>

#include "engine/sessions/open_session.h"
#include "tests/temp_folder.h"

namespace zelk::sessions {
namespace {

// Ten turns, the fifth of which goes on with the fourth.
class TurnPages : public testing::Test {
protected:
    TurnPages() {
        auto open = [&](SessionSelector selector) {
            selector.workspace = "/project";
            return std::move(*OpenSession::create_or_open(selector));
        };
        auto session = open({});
        id_ = session->id();
        for (int i = 0; i < 10; ++i) {
            Turn turn;
            turn.user.text = "prompt " + std::to_string(i == 4 ? 3 : i);
            turn.assistant.text = std::string(2000, 'a');
            EXPECT_TRUE(session->begin_turn(turn.user, i == 4));
            // This turn is recorded but not ended before the session closes. The session is then
            // opened again by its id, so that the next turn has something to go on with.
            if (i == 3) {
                EXPECT_TRUE(session->record(turn));
                EXPECT_TRUE(session->close());
                session.reset();
                session = open({.kind = SessionSelector::Kind::by_id, .id = id_});
                EXPECT_TRUE(session->load());
            } else {
                EXPECT_TRUE(session->end_turn(turn));
            }
        }
        EXPECT_TRUE(session->close());
        // The log is opened after the close, so its end takes in all that the session wrote.
        log_ = std::move(*open_log(*SessionStore::of_home(), id_));
    }

    static std::string prompts(const TurnPage& page) {
        std::string prompts;
        // Cuts off "prompt " with its seven characters and leaves the digit. Entries that are no
        // turns add nothing.
        for (const StoredEntry& entry : page.entries)
            if (const auto* turn = std::get_if<Turn>(&entry.entry)) prompts += turn->user.text.substr(7);
        return prompts;
    }
    TurnPage before(uint64_t end, uint64_t bytes) {
        return turns_before(log_, blobs_, end, bytes, Cancel::never()).value();
    }
    TurnPage from(uint64_t begin, uint64_t bytes) {
        return turns_from(log_, blobs_, begin, bytes, Cancel::never()).value();
    }

    test::TempFolder home_;
    // Declared after home_, whose path it needs. Both stand before the constructor's body runs, so
    // the session lands in the temporary folder.
    test::TempEnvironment zelk_home_{"ZELK_HOME", (home_ / "state").c_str()};
    ReadBlob blobs_ = [](std::string_view) -> Result<std::string> { return fail("NotFound"); };
    std::string id_;
    StoredLog log_;
};

TEST_F(TurnPages, HaveEachTurnOnceFromBothSides) {
    // One byte gives a turn a page, 5000 bytes at most three turns of some 2000 bytes, and a
    // megabyte may hold all nine.
    for (uint64_t bytes : {1, 5000, 1 << 20}) {
        std::string back, forth;
        for (uint64_t end = log_.end; end > 0;) {
            const TurnPage page = before(end, bytes);
            ASSERT_LT(page.begin, end);
            EXPECT_FALSE(page.damaged);
            EXPECT_LE(page.entries.size(), bytes == 1      ? 1
                                           : bytes == 5000 ? 3
                                                           : 9)
                << "no more than it was asked for";
            back = prompts(page) + back;
            end = page.begin;
        }
        // Nine digits for ten turns: the continued one counts once, as 3.
        EXPECT_EQ(back, "012356789") << bytes;
        for (uint64_t begin = 0; begin < log_.end;) {
            const TurnPage page = from(begin, bytes);
            ASSERT_GT(page.end, begin);
            // Asks backwards for just the bytes that the forward page covered, which must give the
            // same turns.
            EXPECT_EQ(prompts(before(page.end, page.end - begin)), prompts(page)) << "the same places";
            forth += prompts(page);
            begin = page.end;
        }
        EXPECT_EQ(forth, back) << bytes;
    }
}

TEST_F(TurnPages, LeaveOutOnlyWhatIsDamaged) {
    const std::string path = home_ / ("state/sessions/v2/" + id_ + "/log.jsonl");
    std::string log = home_.read("state/sessions/v2/" + id_ + "/log.jsonl");
    // Makes the p a q, so the length and all offsets stay but the checksum no longer fits. The
    // file is rewritten in place, where the log opened before sees it.
    log[log.find("prompt 6")] ^= 1;
    std::ofstream(path) << log;
    for (uint64_t bytes : {1, 1 << 20}) {
        std::string back;
        bool damaged = false;
        for (uint64_t end = log_.end; end > 0;) {
            const TurnPage page = before(end, bytes);
            ASSERT_LT(page.begin, end);
            back = prompts(page) + back;
            damaged |= page.damaged;
            end = page.begin;
        }
        EXPECT_EQ(back, "01235789") << bytes;
        EXPECT_TRUE(damaged);
    }
    const TurnPage all = from(0, 1 << 20);
    EXPECT_TRUE(all.damaged);
    EXPECT_EQ(prompts(all), "01235789");
}

}  // namespace
}  // namespace zelk::sessions
