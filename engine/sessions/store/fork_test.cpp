/*
 * Tests forking against real session folders in a temporary store. The fixture writes a source
 * session with two ended turns, settings chosen after them and a third turn left open, so each
 * test can fork or preview it at a known point. The tests check the copied state and bytes, the
 * choice of the cut, a blob that can't be copied, leftovers in the staging folder, and children,
 * including the cleanup when one of them fails.
 */
#include "engine/sessions/store/fork.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "engine/sessions/store/index.h"
#include "tests/temp_folder.h"

namespace zelk::sessions {
namespace {

class ForkTest : public testing::Test {
protected:
    test::TempFolder temp;
    std::shared_ptr<SessionStore> store = std::make_shared<SessionStore>(temp.path());
    // Declared after `store`, which is declared after `temp`: each is initialized from the one
    // before, so the order must stay.
    std::unique_ptr<DurableSession> source =
        DurableSession::create(store, {.workspace = "/work", .id = "source"});
    std::string blob;

    // Two turns that ended, permissions and a model chosen after them, and a turn that runs.
    void SetUp() override {
        ASSERT_TRUE(source->append({TurnStarted{}, Item{"user", "\"one\""}, ChildSpawned{"kid", "w", {}}}));
        blob = source->put_blob("content").value();
        ASSERT_TRUE(source->append(
            {Item{"assistant", std::string(70'000, '1'), {blob}}, TurnCommitted{}}));  // a snapshot follows
        ASSERT_TRUE(source->append({TurnStarted{}, Item{"user", "\"two\""}, TurnCommitted{}}));
        // These stand behind the end of turn 2, so no cut at a turn includes them; a fork gets
        // them only through later_choices.
        ASSERT_TRUE(source->append({SettingChanged{SessionSettingKey::permissions, "{\"new\":1}", {}},
                                    SettingChanged{SessionSettingKey::prefs, "{\"model\":\"new\"}", {}},
                                    TurnStarted{}}));
    }
    std::string log(const std::string& id) { return temp.read("sessions/v2/" + id + "/log.jsonl"); }
};

// Forks at turn 1 although turn 2 ended too, so state from turn 2 must be missing while the
// settings chosen after it must be there. The child "kid" was spawned in the kept turn but isn't
// in the request, hence no children.
TEST_F(ForkTest, TakesOverTheTurnsUpToOne) {
    auto fork =
        fork_session(store, {.source = "source", .turn = 1, .workspace = "/other", .host = SessionHost::ask});
    ASSERT_TRUE(fork) << fork.error().name;
    SessionState state = (*fork)->state();
    EXPECT_EQ(state.committed, 1u);
    EXPECT_FALSE(state.open_turn);
    EXPECT_TRUE(state.children.empty());  // they belong to the source
    EXPECT_EQ(state.setting(SessionSettingKey::permissions), "{\"new\":1}");
    EXPECT_EQ(state.setting(SessionSettingKey::prefs), "{\"model\":\"new\"}");
    EXPECT_EQ((*fork)->read_blob(blob).value(), "content");
    EXPECT_EQ((*fork)->identity().forked_from->id, "source");

    // Its lines are the source's but for the first and the snapshot.
    std::string copied = log((*fork)->id()), original = log("source");
    // Skips the first line, which differs. The assistant item alone has 70,000 digits, so 70,000
    // bytes from here end within its line, before the snapshot that is written anew.
    size_t first = original.find('\n') + 1;
    EXPECT_NE(copied.find(original.substr(first, 70'000)), std::string::npos);

    const std::string id = (*fork)->id();
    EXPECT_TRUE((*fork)->append({TurnStarted{}, ChildSpawned{"own", "w", {}}, TurnCommitted{}}));
    // The fork counts on from the turn it kept: 1 was copied, so its own first turn is 2, whatever
    // number the source has reached.
    EXPECT_EQ((*fork)->state().last_turn, 2u);
    EXPECT_TRUE((*fork)->close());
    EXPECT_EQ(load_index(*store)->find(id)->workspace, "/other");
    auto again = DurableSession::reopen(store, {.id = id, .workspace = "/other"});
    ASSERT_TRUE(again) << again.error().name;
    // Read back from disk, the state has only "own"; the copied line about "kid" still doesn't
    // count.
    EXPECT_EQ((*again)->state().children.size(), 1u);
}

TEST_F(ForkTest, FindsItsPoint) {
    // Gives the number of committed turns or the error's name as text, so both outcomes compare in
    // one line.
    auto committed = [&](std::optional<uint64_t> turn) -> std::string {
        auto preview = preview_fork(*store, "source", turn);
        return preview ? std::to_string(preview->state.committed) : std::string(preview.error().name);
    };
    EXPECT_EQ(committed({}), "2");  // the turn that still runs stays behind
    EXPECT_EQ(committed(2), "2");
    EXPECT_EQ(committed(0), "0");
    // Turn 3 has started but has no end line, so find_cut reads to the end of the log without a
    // match.
    EXPECT_EQ(committed(3), "InvalidForkPoint");
    EXPECT_EQ(preview_fork(*store, "nobody", {}).error(), "NotFound");
}

TEST_F(ForkTest, ALostBlobCostsNoTurn) {
    const std::string lost = temp / ("sessions/v2/source/blobs/" + blob);
    ASSERT_EQ(::unlink(lost.c_str()), 0);
    // A folder in the blob's place makes copying fail in another way than a missing file would.
    ASSERT_EQ(::mkdir(lost.c_str(), 0700), 0);  // nor does what can't be copied
    auto fork = fork_session(store, {.source = "source", .workspace = "/work"});
    ASSERT_TRUE(fork) << fork.error().name;
    EXPECT_EQ((*fork)->state().committed, 2u);
    EXPECT_FALSE((*fork)->read_blob(blob));
}

// Three folders differ in age and lock: "left" is old and free, "used" is old but locked, "young"
// is recent and free. Only the first may go when a fork is made.
TEST_F(ForkTest, RemovesWhatAKilledProcessLeftUnfinished) {
    const std::string building = "sessions/v2/.tmp/";
    for (const char* name : {"left", "used", "young"}) temp.write(building + name + "/lock", "");
    // Set after the lock files were written, since creating a file in a folder renews the folder's
    // time.
    for (const char* name : {"left", "used"}) {
        const timespec long_ago[2] = {{.tv_sec = 1000}, {.tv_sec = 1000}};
        ASSERT_EQ(::utimensat(AT_FDCWD, (temp / (building + name)).c_str(), long_ago, 0), 0);
    }
    auto lock = FileLock::take(Folder::open(temp / (building + "used")).value(), "lock", Deadline::in_ms(0));
    ASSERT_TRUE(lock);
    ASSERT_TRUE(fork_session(store, {.source = "source", .workspace = "/work"}));
    auto left = Folder::open(temp / building)->names().value();
    std::ranges::sort(left);
    EXPECT_EQ(left, (std::vector<std::string>{"used", "young"}));
}

TEST_F(ForkTest, BringsChildrenAlong) {
    auto kid = DurableSession::create(
        store, {.workspace = "/work", .role = SessionRole::child, .parent = "source", .id = "kid"});
    // The child's turn is left open, so that the copy has something to interrupt.
    ASSERT_TRUE(kid->append({TurnStarted{}, Item{"user", "1"}}));
    ForkRequest request{.source = "source", .workspace = "/work"};
    request.children = {{"kid", "w", ChildOutcome::ok, "1", {}}};
    auto fork = fork_session(store, request);
    ASSERT_TRUE(fork) << fork.error().name;
    SessionState state = (*fork)->state();
    ASSERT_EQ(state.children.size(), 1u);
    EXPECT_FALSE(state.children[0].open);
    // The child lines stand behind the last ended turn of the fork. preview_fork still counts
    // them, because it reads on until another turn starts.
    EXPECT_EQ(preview_fork(*store, (*fork)->id(), {})->state.children.size(), 1u) << "a fork of it";
    auto copy = DurableSession::reopen(
        store, {.id = state.children[0].id, .workspace = "/work", .parent = (*fork)->id()});
    ASSERT_TRUE(copy) << copy.error().name;
    EXPECT_EQ((*copy)->state().last_interrupted->second, InterruptReason::cancel);

    // The id is well formed but has no session, so the request passes its check and fails only
    // after "kid" was copied and published. That copy must be deleted again.
    request.children.push_back({"nobody", "w"});
    const auto sessions = [&] {  // the index is written beside them, whenever it likes
        const auto names = (*store->root())->names().value();
        return std::ranges::count_if(names, [](const std::string& name) {
            return !name.starts_with('.') && !name.starts_with("index");
        });
    };
    const auto before = sessions();
    EXPECT_EQ(fork_session(store, request).error(), "NotFound");
    EXPECT_EQ(sessions(), before) << "half a fork";
}

}  // namespace
}  // namespace zelk::sessions
