/*
 * Drives a real window and real git through a worktree's whole life: choosing it, changing a file
 * in it, trying to remove it, merging, and removing it for good. The model's answers are scripted,
 * so the only change is the one file the test writes. Each step builds on the one before, and the
 * order of clicks matters.
 */
#include "app/chat/worktree_menu.h"

#include <filesystem>

#include "app/window/window_test.h"
#include "base/process/child.h"
#include "tests/prepared_home.h"

namespace zelk::app {
namespace {

TEST_F(MainWindowTest, AWorktreeIsChosenMergedAndRemovedByClicks) {
    // Commits need a name and an email, and the default branch must be main for the "Merged into
    // main." expected below.
    home.write(".gitconfig", "[user]\nname=a\nemail=a@b\n[init]\ndefaultBranch=main\n");
    home.write("work/notes.txt", "milk\n");
    for (const char* words : {"init -q", "add -A", "commit -qm first"})
        ASSERT_TRUE(
            run({.argv = {"sh", "-c", std::string("git ") + words}, .cwd = home / "work"}, {})->end.ok());
    connect_provider();
    test::choose_mode("full-access");
    // Answers are used in this order: the first makes the agent overwrite the file, the second
    // ends the turn with words to wait for.
    model.add({.calls = {{"shell", R"({"action":"run","command":"printf bread > notes.txt"})"}}});
    model.add({.text = "Bread it is."});
    open();
    ASSERT_TRUE(sees("chip-instance", "Local"));
    EXPECT_TRUE(window->click("chip-instance"));
    EXPECT_TRUE(window->click("inst-manage"));
    EXPECT_TRUE(sees("remote-srv", ""));
    EXPECT_TRUE(window->click("remote-ctrl")) << "it shows, far down on its page";
    EXPECT_TRUE(window->click("nav-back-app"));
    EXPECT_TRUE(window->click("chip-instance"));
    EXPECT_TRUE(window->click("inst-worktree"));
    EXPECT_TRUE(sees("chip-instance", "New worktree"));
    say("bread, not milk");
    ASSERT_TRUE(sees("transcript", "Bread it is."));
    ASSERT_TRUE(sees("tb-worktree", "bread-not-milk-"));
    // The main folder still has the old text, which shows that the command ran in the worktree.
    EXPECT_EQ(home.read("work/notes.txt"), "milk\n");
    // Copied now, because the path is still needed after the worktree is removed.
    const std::string root = main->app.worktrees.records[0].root;
    EXPECT_TRUE(window->click("nav-crew"));
    EXPECT_TRUE(sees("crew-project", "work"));  // not the worktree's own name, which says nothing
    window->key("ctrl-l");

    EXPECT_TRUE(window->click("tb-worktree"));
    EXPECT_TRUE(sees("menu-worktree", "1 uncommitted change"));
    EXPECT_TRUE(window->click("wt-remove"));
    EXPECT_TRUE(sees("menu-worktree", "Removing deletes work that exists nowhere else:"));
    EXPECT_TRUE(window->click("wt-keep"));
    // The change was never committed by hand, yet the merge brings it to the main folder.
    EXPECT_TRUE(window->click("wt-merge"));
    EXPECT_TRUE(sees("menu-worktree", "Merged into main."));
    EXPECT_EQ(home.read("work/notes.txt"), "bread");
    EXPECT_TRUE(window->click("wt-remove"));
    EXPECT_TRUE(sees("menu-worktree", "The conversation stays and continues in the main folder."));
    EXPECT_TRUE(window->click("wt-remove-yes"));
    // Removal goes on after the click, so the button's disappearance is awaited before the folder
    // is looked for.
    EXPECT_TRUE(window->wait_for([&] { return !window->find("tb-worktree"); }));
    EXPECT_FALSE(std::filesystem::exists(root));
    EXPECT_TRUE(sees("transcript", "Bread it is."));
}

}  // namespace
}  // namespace zelk::app
