/*
 * Runs a session write, a fork and a recovery on a recorded disk, and notes along the way which
 * pieces have to survive from then on. It then rebuilds what the disk would hold at chosen moments
 * of that run, and lists, opens and loads each session already owed there. The notes and the
 * rebuilt states share one scale of moments, which is how a piece is tied to the power cuts that
 * may not lose it.
 */
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <map>

#include "engine/sessions/list/pages.h"
#include "engine/sessions/store/fork.h"
#include "engine/sessions/store/recover.h"
#include "tests/recorded_disk/recorded_disk.h"
#include "tests/sample_session.h"
#include "tests/temp_folder.h"

// A session is written, and the power fails at each moment that matters: before each sync, and right behind
// it.
namespace zelk::sessions {
namespace {

namespace fs = std::filesystem;
using test::Pieces;

// From this moment on, loading the session with this id must give at least these pieces.
struct Promise {
    size_t moment{};
    std::string id;
    Pieces pieces;
};

// Looks one way only: a state may hold more than was promised. Promised a and b against b and c
// gives "a; ", and an empty result means that nothing is lost.
std::string missing_in(const Pieces& there, const Pieces& promised) {
    std::string missing;
    for (const std::string& piece : promised)
        if (!there.contains(piece)) missing += piece + "; ";
    return missing;
}

TEST(PowerFailure, TakesNothingThatWasSynced) {
    const test::TempFolder home;
    fs::create_directories(home / "state/sessions/v2");
    std::vector<Promise> promises;
    test::RecordedDisk disk(home / "state");
    {
        const test::TempEnvironment zelk_home("ZELK_HOME", (home / "state").c_str());
        auto session = test::write_sample_session([&](const std::string& id, const Pieces& pieces) {
            promises.push_back({disk.now(), id, pieces});
        });
        const auto store = SessionStore::of_home();
        auto fork =
            fork_session(store, {.source = session->id(), .turn = {}, .workspace = "/fork", .children = {}});
        ASSERT_TRUE(fork) << fork.error().name;
        // A copy, because the push_back below may move what back() refers to. The sample must have
        // promised something by now.
        Pieces copied = promises.back().pieces;
        copied.erase("kid ok");  // a child stays with its session
        promises.push_back({disk.now(), (*fork)->id(), copied});
        auto copy = recover_session(*store, session->id(), "/");
        ASSERT_TRUE(copy) << copy.error().name;
        promises.push_back({disk.now(), copy->id, copied});
    }
    // The block above has ended the session, the fork and the store, so whatever their destructors
    // write is recorded too.
    disk.stop();

    // Right before a sync most may be missing, in many ways; right behind it all of that must be there.
    size_t states = 0;
    const std::vector<size_t> moments = disk.syncs();
    // Each moment taken gives two states, so the count checked at the end needs at least 76
    // moments: 26 taken, 52 states.
    for (size_t i = 0; i < moments.size(); i += 3) {
        const size_t moment = moments[i];
        for (unsigned chance : {0u, static_cast<unsigned>(2 + i)}) {
            const test::TempFolder left;
            disk.leave(moment, chance, left / "state");
            const test::TempEnvironment zelk_home("ZELK_HOME", (left / "state").c_str());
            ++states;
            // Promises stand in the order they were made, so a later one for the same id replaces
            // the earlier. The pointers hold because the vector no longer grows.
            std::map<std::string, const Promise*> owed;
            for (const Promise& promise : promises)
                if (promise.moment <= moment) owed[promise.id] = &promise;
            auto listed = list_all_sessions(*SessionStore::of_home(), {});
            ASSERT_TRUE(listed) << listed.error().name;
            for (const auto& [id, promise] : owed) {
                SCOPED_TRACE(fmt::format("moment {}, chance {}, {}", moment, chance, id));
                auto entry = std::ranges::find(*listed, id, &CatalogEntry::id);
                ASSERT_NE(entry, listed->end());
                EXPECT_EQ(entry->problem, "");
                auto session = OpenSession::create_or_open({.kind = SessionSelector::Kind::by_id, .id = id});
                ASSERT_TRUE(session) << session.error().name << " " << session.error().text;
                auto loaded = (*session)->load();
                ASSERT_TRUE(loaded) << loaded.error().name << " " << loaded.error().text;
                EXPECT_EQ(missing_in(test::pieces_of(*loaded), promise->pieces), "");
            }
        }
    }
    EXPECT_GT(states, 50u);
}

}  // namespace
}  // namespace zelk::sessions
