/*
 * Takes one window through checks and installs against a test release server, whose published
 * version changes between the steps. The fixture's look() runs a whole check and returns its
 * result; the test then sets fields of app->update by hand to reach one guard at a time. The steps
 * build on each other, so their order matters.
 */
#include "app/state/updates.h"

#include <gtest/gtest.h>

#include "app/state/test_window.h"
#include "base/files/file.h"
#include "engine/config/release_source.h"
#include "tests/release_server.h"

namespace zelk::app {
namespace {

using Kind = UpdateState::Kind;

class UpdatingWindow : public testing::Test, protected TestWindow {
protected:
    UpdateState look() {
        check_for_updates(*app, false);
        EXPECT_EQ(app->update.kind, Kind::checking);
        EXPECT_TRUE(until([&] { return app->update.kind != Kind::checking; }));
        return app->update;
    }

    // Stands before `origin`, which takes its address: members are built in this order.
    test::ReleaseServer server;
    test::TempEnvironment origin{"ZELK_TEST_UPGRADE_BASE_URL", server.address().c_str()};
};

TEST_F(UpdatingWindow, TellsOfNewVersionsAndInstallsNoneWhileTasksRun) {
    open();
    EXPECT_EQ(look().error.english, "Could not check for updates");
    server.publish("0.0.1", "");
    EXPECT_EQ(look().kind, Kind::up_to_date);
    server.publish("99.0.0", "");
    server.files["/v99.0.0/notes.txt"] = "Faster lists.\n";
    const UpdateState found = look();
    EXPECT_EQ(found.version, "99.0.0");
    EXPECT_EQ(found.notes, "Faster lists.");
    EXPECT_TRUE(found.by_hand) << "somebody works on this build";
    install_update(*app);
    EXPECT_EQ(app->update.kind, Kind::ready);

    ASSERT_TRUE(until_ready());
    // Cleared by hand, or install_update would return before it looks at running tasks.
    app->update.by_hand = false;
    shown().running = true;
    install_update(*app);
    EXPECT_EQ(app->update.error.english, "Wait for running tasks to finish, then update");
    shown().running = false;

    // An old release, once proven, is proven for good: it must not come back by its name alone.
    EXPECT_EQ(look().kind, Kind::ready);
    // Swapped after the check: install_update asks the server again, finds 0.0.1 and ends as
    // up_to_date.
    server.publish("0.0.1", "");
    app->update.by_hand = false;
    install_update(*app);
    EXPECT_TRUE(until([&] { return app->update.kind == Kind::up_to_date; }));
    const std::string folder = config::release_source().folder;  // where one was installed from a terminal
    const auto opened = Folder::open(folder, Folder::Mode::repair_private, true);
    ASSERT_TRUE(opened && replace_file(*opened, "newest-stable", "99.0.0\n"));
    // 98.0.0 would pass as newer than this build; the 99.0.0 on record rules it out.
    server.publish("98.0.0", "");
    EXPECT_EQ(look().kind, Kind::up_to_date);

    shown().running = true;  // begun while it was fetched
    app->update.kind = Kind::installed;
    restart_when_idle(*app);
    EXPECT_FALSE(app->update.restarts);
    shown().running = false;
    // operator[] alone adds the entry, which is enough to hold the restart back.
    app->backstage->folder_jobs["/"];  // its changes are being kept
    restart_when_idle(*app);
    EXPECT_FALSE(app->update.restarts);
    app->backstage->folder_jobs.erase("/");
    restart_when_idle(*app);
    EXPECT_TRUE(until([&] { return app->update.restarts; }));
    close();
}

}  // namespace
}  // namespace zelk::app
