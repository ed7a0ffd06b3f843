/*
 * Checks how typed commands are read, and then takes one session through a chain of changes in
 * temporary folders. The steps of the second test build on each other: each starts from the
 * folders that the one before left in the settings and the session, so their order matters.
 */
#include "engine/config/directory_command.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "engine/config/active_settings.h"
#include "tests/temp_folder.h"

namespace zelk::config {
namespace {

using Action = DirectoryCommand::Action;

TEST(DirectoryCommand, IsReadFromWhatWasTyped) {
    struct Case {
        std::string_view typed;
        std::optional<Action> action;
        std::string_view path{};
    };
    // A case without an action is text that must be refused. "lists" and "add/tmp" show that a
    // word has to match as a whole, and "../a b" that a path may hold blanks.
    for (const Case& c :
         {Case{" ", Action::list}, Case{" list\t", Action::list}, Case{"lists", std::nullopt},
          Case{"clear", Action::clear}, Case{"add", std::nullopt}, Case{"add  ", std::nullopt},
          Case{"add/tmp", std::nullopt}, Case{"add \t ../a b ", Action::add, "../a b"},
          Case{"remove x", Action::remove, "x"}}) {
        const auto command = parse_directory_command(c.typed);
        ASSERT_EQ(command.has_value(), c.action.has_value()) << c.typed;
        if (!command) continue;
        EXPECT_EQ(command->action, *c.action) << c.typed;
        EXPECT_EQ(command->path, c.path) << c.typed;
    }
}

TEST(DirectoryCommand, ChangesTheSessionAndTheSettings) {
    const test::TempFolder home, all;
    const test::TempEnvironment environment("ZELK_HOME", home.path().c_str());
    for (const char* name : {"work", "more", "told"}) std::filesystem::create_directory(all / name);
    const std::string more = all / "more", told = all / "told";
    LaunchFlags flags;
    // "told" comes from a flag and is never saved. It therefore follows the saved "more" in the
    // lists below.
    flags.add_dirs = {told};
    auto settings =
        *ActiveSettings::load({.workspace = all / "work", .flags = flags, .set = {}, .rules = {}});
    auto active = [&] {
        std::vector<std::string> paths;
        const auto now = settings->now();
        for (const AdditionalDirectory& directory : now->settings.additional_directories)
            if (directory.active) paths.push_back(directory.path);
        return paths;
    };
    using Paths = std::vector<std::string>;

    // "." is the workspace itself.
    EXPECT_EQ(change_directories(*settings, {Action::add, "."}).error(), "PrimaryDirectory");
    auto added = change_directories(*settings, {Action::add, "../more"});
    ASSERT_TRUE(added && added->saved_changed && added->runtime_changed && !added->launch_flag_can_restore);
    EXPECT_EQ(active(), (Paths{more, told}));
    // The same folder by its absolute path: no mark changes, so neither does the session.
    EXPECT_FALSE(change_directories(*settings, {Action::add, more})->runtime_changed);
    const test::TempEnvironment user("HOME", all.path().c_str());  // where no shell writes it out
    EXPECT_EQ(change_directories(*settings, {Action::add, "~/more"})->path, more);

    // What a flag has given is closed all the same, until the program is started with it again.
    auto removed = change_directories(*settings, {Action::remove, told});
    ASSERT_TRUE(removed && removed->runtime_changed && removed->launch_flag_can_restore);
    // The settings never held "told", so removing it has nothing to save.
    EXPECT_FALSE(removed->saved_changed);
    EXPECT_EQ(active(), Paths{more});
    // The folder still exists and resolves, but the session no longer knows it.
    EXPECT_EQ(change_directories(*settings, {Action::remove, told}).error(), "UnknownAdditionalDirectory");

    // Each round saves the folder, deletes it from the disk and then removes it by a relative or a
    // home name, which realpath could no longer resolve.
    for (const char* name : {"../more", "~/more"}) {
        std::filesystem::create_directory(more);
        EXPECT_TRUE(change_directories(*settings, {Action::add, more}));
        std::filesystem::remove(more);  // its name is enough
        EXPECT_TRUE(change_directories(*settings, {Action::remove, name})) << name;
    }
    EXPECT_NE(directory_report(*settings, nullptr, "").find("additional directories: (none)"),
              std::string::npos);
}

}  // namespace
}  // namespace zelk::config
