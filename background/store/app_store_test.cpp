/*
 * Runs the store against real files in temporary folders. What was written is mostly checked
 * through a second opening of the same folder, so that the answer comes from the disk and not from
 * what the first store remembers. Two stores open at once stand for two windows, each seeing the
 * other's writes only after `refresh` or inside an edit. FullDisk makes this process's file writes
 * fail, which shows what the store keeps in memory until there is room. Some checks go past the
 * store to the tables themselves, through `Database` or `in_database`.
 */
#include "background/store/app_store.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <cstdlib>
#include <optional>
#include <set>
#include <thread>

#include "background/notes/memories.h"
#include "background/store/database.h"
#include "tests/temp_folder.h"

namespace zelk::background {
namespace {

TEST(AppStore, KeepsWhatItIsToldForTheNextStart) {
    test::TempFolder home;
    {
        auto store = AppStore::open(home.path());
        EXPECT_EQ(store->problem(), "");
        EXPECT_TRUE(store->set_flag("sound", false));
        EXPECT_TRUE(store->set_text("theme", "moss \"x\""));
        EXPECT_TRUE(store->set_pref("keep_awake", "null"));
        EXPECT_TRUE(store->change([](StoreEdit& edit) {
            edit.set_list("known_projects", {"/b", "/a"});
            edit.set_project_style("/b", {.icon = "globe", .colour = 0x5aa9e6, .pinned = true});
        }));
        // Handed in out of order on purpose: 5 comes before 1 when read back, and of the two with
        // 5, "one" comes before "two" though it was given later.
        EXPECT_TRUE(
            store->save_threads({{"old", "/a", "A", 1}, {"two", "/b", "B", 5}, {"one", "/b", "C", 5}}));
        store->save_draft("/a", "half a sen");
        store->save_draft("/a", "half a sentence");  // written on the way out, too
        store->save_draft("/b", "gone");
        store->save_draft("/b", "");
    }
    // The first store is gone by now, at the end of its block, so these readings can only come
    // from the file.
    auto store = AppStore::open(home.path());
    EXPECT_FALSE(store->flag("sound"));
    EXPECT_EQ(store->text("theme"), "moss \"x\"");
    EXPECT_EQ(store->list("known_projects"), (std::vector<std::string>{"/b", "/a"}));
    EXPECT_TRUE(store->flag("keep_awake")) << "null stands for the default";
    EXPECT_EQ(store->project_style("/b"), (ProjectStyle{"globe", 0x5aa9e6, true}));
    ASSERT_EQ(store->threads().size(), 3u);
    EXPECT_EQ(store->threads()[0].id, "one");
    EXPECT_EQ(store->threads()[2].id, "old");
    EXPECT_EQ(store->draft("/a"), "half a sentence");
    EXPECT_EQ(store->draft("/b"), "");
    struct stat status{};
    ASSERT_EQ(::stat((home / "zelk.db").c_str(), &status), 0);
    // The mask leaves the permission bits alone: only the owner may read and write.
    EXPECT_EQ(status.st_mode & 0777, 0600u);
}

// Each window is a process with a store of its own.
TEST(AppStore, WhatTwoWindowsChangeStaysBothTimes) {
    test::TempFolder home;
    auto one = AppStore::open(home.path()), other = AppStore::open(home.path());
    auto pin = [](AppStore& store, const std::string& id) {
        return store.change([&](StoreEdit& edit) {
            std::vector<std::string> pinned = edit.list("pinned_threads");
            pinned.push_back(id);
            edit.set_list("pinned_threads", pinned);
        });
    };
    ASSERT_TRUE(pin(*one, "a"));
    // `other` was opened before "a" was written and hasn't refreshed, yet its edit must start from
    // the list on disk, or "a" would be lost.
    ASSERT_TRUE(pin(*other, "b"));
    EXPECT_EQ(one->list("pinned_threads"), (std::vector<std::string>{"a"}));
    EXPECT_TRUE(one->refresh());
    EXPECT_EQ(one->list("pinned_threads"), (std::vector<std::string>{"a", "b"}));
    EXPECT_FALSE(one->refresh());

    // Both at once, many times over: nothing is lost and nobody fails.
    auto count = [&](AppStore& store) {
        for (int i = 0; i < 50; ++i)
            EXPECT_TRUE(store.change([](StoreEdit& edit) {
                // An unset count is an empty text, which atoi reads as 0. Two threads adding 50
                // each must reach 100; an edit that read an outdated number would end below that.
                edit.set_pref("count", std::to_string(std::atoi(edit.pref("count").c_str()) + 1));
            }));
    };
    {
        // The jthread joins at the end of this block, so the refresh below finds the writes of
        // both.
        std::jthread beside([&] { count(*other); });
        count(*one);
    }
    one->refresh();
    EXPECT_EQ(one->pref("count"), "100");
    {  // not saved
        auto edit = one->edit();
        ASSERT_TRUE(edit);
        edit->set_pref("count", "0");
    }
    EXPECT_EQ(one->pref("count"), "100");
}

TEST(AppStore, TakesOverTheFirstSettingsFileOnce) {
    test::TempFolder home;
    home.write("app.json",
               R"({"onboarded":true,"language":"de","projects":{"/p":{"icon":"star","color":3}}})");
    EXPECT_EQ(AppStore::open(home.path())->text("language"), "de");
    // The database exists by now, so another app.json must change nothing: the preference stays
    // unset.
    home.write("app.json", R"({"notifications":false})");
    EXPECT_EQ(AppStore::open(home.path())->pref("notifications"), "");
    auto database = Database::open(home / "zelk.db");
    // Reads the table itself; the inner SELECT puts the schema's version into the same row.
    auto rows =
        database->prepare("SELECT icon, color, pinned, (SELECT version FROM schema_version) FROM projects");
    ASSERT_TRUE(rows && rows->next().value_or(false));
    // Icon "star", colour 3 and pinned 0 in one text; the old file says nothing of pinning, which
    // counts as not pinned.
    EXPECT_EQ(rows->text(0) + std::to_string(rows->integer(1)) + std::to_string(rows->integer(2)), "star30");
    EXPECT_EQ(rows->integer(3), 4);
}

// With a file size limit of 0, writing to a file fails with EFBIG, which database.cpp reports as
// no space left. The limit holds for the whole process, so for every store in it.
class FullDisk {  // as far as this process goes
public:
    FullDisk() {
        getrlimit(RLIMIT_FSIZE, &usual_);
        // Only the soft limit is lowered: the hard one stays, so that the destructor may raise it
        // again.
        const struct rlimit none{.rlim_cur = 0, .rlim_max = usual_.rlim_max};
        setrlimit(RLIMIT_FSIZE, &none);
    }
    ~FullDisk() {
        setrlimit(RLIMIT_FSIZE, &usual_);
        signal(SIGXFSZ, old_action_);
    }

private:
    // Set before the constructor's body lowers the limit, since SIGXFSZ would otherwise end the
    // process at the first write. The destructor goes the other way round: first the limit, then
    // the signal.
    void (*old_action_)(int) = signal(SIGXFSZ, SIG_IGN);
    struct rlimit usual_{};
};

TEST(AppStore, SavesADraftInTheEndThatFoundNoRoom) {
    test::TempFolder home;
    auto store = AppStore::open(home.path());
    {
        const FullDisk full;
        store->save_draft("/p", "half a");
        std::this_thread::sleep_for(std::chrono::milliseconds(400));  // it has been tried by then
    }
    store.reset();
    EXPECT_EQ(AppStore::open(home.path())->draft("/p"), "half a");
}

void remember(AppStore& store, std::string_view what) {
    EXPECT_TRUE(store.in_database([&](Database& database) {
        return add_memory(database,
                          {.scope = "global", .folder = "", .category = "", .content = what, .tags = ""});
    }));
}

TEST(AppStore, KnowsWhatIsStoredOnAFullDiskAndReturnsToIt) {
    test::TempFolder home;
    {
        auto store = AppStore::open(home.path());
        EXPECT_TRUE(store->set_text("language", "de") && store->set_text("theme", "dark"));
        store->save_draft("/p", "half a");
        // They get the ids 1, 2 and 3, by which "old" is changed and "wrong" deleted below.
        for (const char* memory : {"old", "wrong", "stays"}) remember(*store, memory);
    }
    // Optional, so that room can come back in the middle of the test while `store` lives on.
    std::optional<FullDisk> full(std::in_place);
    auto store = AppStore::open(home.path());
    const std::string problem = store->problem(), language = store->text("language"),
                      draft = store->draft("/p");
    // Without room the change is still taken, in memory, while `refresh` can't go over to the file
    // yet.
    const bool saved = store->set_text("theme", "light").has_value(), returned = store->refresh();
    remember(*store, "new");
    EXPECT_TRUE(store->in_database([](Database& database) -> Result<void> {
        TRY(delete_memory(database, 2));
        return update_memory(database, 1, "changed");
    }));
    full.reset();
    const auto other = AppStore::open(home.path());  // it finds room first
    // Goes into the file while `store` still holds "new" and its other changes in memory:
    // returning must join the two, not put one in place of the other.
    remember(*other, "another's");
    EXPECT_EQ(problem + " " + language + " " + draft, "the disk is full de half a");
    EXPECT_TRUE(saved && !returned);

    EXPECT_TRUE(store->refresh());
    EXPECT_EQ(store->problem(), "");
    store->save_draft("/p", "half a sentence");
    EXPECT_TRUE(store->set_text("last_cwd", "/p"));
    // Opened once more, to see that what was written after the return went to the file and not to
    // memory.
    store.reset();
    store = AppStore::open(home.path());
    EXPECT_EQ(store->text("language") + store->text("theme") + store->text("last_cwd") + store->draft("/p"),
              "delight/phalf a sentence");
    // A set, as the order after joining doesn't matter: "old" has become "changed" and "wrong" is
    // gone.
    std::set<std::string> kept;
    const auto memories = store->in_database(load_memories);
    for (const MemoryRecord& memory : *memories) kept.insert(memory.content);
    EXPECT_EQ(kept, (std::set<std::string>{"another's", "changed", "new", "stays"}));
}

TEST(AppStore, SaysWhenItCantKeepAnything) {
    test::TempFolder home;
    home.write("zelk.db", "this is no database, however long it goes on: its first bytes are others");
    auto store = AppStore::open(home.path());
    EXPECT_NE(store->problem(), "");
    // Succeeds although nothing reaches the disk: the store works on in memory, and only `problem`
    // tells.
    EXPECT_TRUE(store->set_text("theme", "light"));
    EXPECT_EQ(store->text("theme"), "light");
    EXPECT_TRUE(home.read("zelk.db").starts_with("this is no")) << "what can't be read is never overwritten";
}

}  // namespace
}  // namespace zelk::background
