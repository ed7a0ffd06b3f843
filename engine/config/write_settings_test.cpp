#include "engine/config/write_settings.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <filesystem>

#include "base/files/file.h"
#include "base/json/json.h"
#include "engine/config/settings_file.h"
#include "tests/temp_folder.h"

namespace zelk::config {

class WriteSettings : public ::testing::Test {
protected:
    void given(const std::string& text) { folder_.write("settings.json", text); }
    std::string text() const { return folder_.read("settings.json"); }
    size_t copies(std::string_view kind) const {
        auto names = Folder::open(folder_ / "backups")->names();
        return size_t(std::ranges::count_if(*names, [&](const std::string& name) {
            return name.starts_with("settings.json." + std::string(kind));
        }));
    }

    test::TempFolder folder_;
    test::TempEnvironment home_{"ZELK_HOME", folder_.path().c_str()};
};

TEST_F(WriteSettings, ChangesWhatWasAskedAndKeepsTheRest) {
    given("{\n  \"zeta\": 1.50,\n  \"theme\": \"light\",\n  \"mine\": {\"b\": 1, \"a\": 2}\n}\n");
    auto written = write_settings(UserChange().set("theme", "dark").set("sound.max", true));
    ASSERT_TRUE(written);
    EXPECT_TRUE(written->committed);
    EXPECT_EQ(text(),
              "{\n  \"zeta\": 1.50,\n  \"theme\": \"dark\",\n  \"mine\": {\"b\": 1, \"a\": 2},\n  \"sound\": "
              "{\"max\":true}\n}\n");
    EXPECT_EQ(copies("backup"), 1u);

    EXPECT_FALSE(write_settings(UserChange().set("theme", "dark"))->committed);
    EXPECT_EQ(copies("backup"), 1u) << "nothing changed";
    for (int i = 0; i < 6; ++i) ASSERT_TRUE(write_settings(UserChange().set("max_agent_steps", i)));
    EXPECT_EQ(copies("backup"), 5u);
}

TEST_F(WriteSettings, WhatCantBeReadStays) {
    for (std::string bad : {"{\"theme\": ", "[]", "{\"theme\": "}) {
        given(bad);
        EXPECT_EQ(write_settings(UserChange().set("theme", "dark")).error(), "InvalidSettingsFormat");
        EXPECT_EQ(text(), bad);
    }
    EXPECT_EQ(copies("corrupt"), 2u) << "one for each text";

    auto aside = set_settings_aside();
    ASSERT_TRUE(aside);
    EXPECT_EQ(read_file(*aside, 100).value_or(""), "{\"theme\": ");
    EXPECT_TRUE(write_settings(UserChange().set("theme", "dark")));
    EXPECT_EQ(text(), "{\"theme\":\"dark\"}\n");
    given(std::string(65537, ' '));
    EXPECT_EQ(write_settings(UserChange().set("theme", "dark")).error(), "SettingsPrimaryTooLarge");
    given("{\"mine\": \"" + std::string(65515, 'x') + "\"}");
    EXPECT_EQ(write_settings(UserChange().set("theme", "dark")).error(), "SettingsTooLarge");
}

TEST_F(WriteSettings, RefusesValuesThatItCouldNotRead) {
    UserChange model;
    model.model = SavedModel{"gateway", " m"};
    UserChange reset;
    reset.reset = {"shortcuts.f5"};
    for (const UserChange& bad :
         {UserChange().set("theme", "a/b"), UserChange().set("auto_compact_percent", 81),
          UserChange().set("effort", true), UserChange().set("tool_placement.Shell", "always"),
          UserChange().set("sound", true), UserChange().set("unknown", 1), model, reset})
        EXPECT_FALSE(write_settings(bad));
    EXPECT_EQ(::access((folder_ / "settings.json").c_str(), F_OK), -1);
    given("{\"auto_compact_percent\": 9}");
    EXPECT_EQ(write_settings(UserChange().set("theme", "dark")).error(), "InvalidSettingsFormat");
    folder_.write(".settings.json.tmp.0123", "of one that was killed");
    EXPECT_TRUE(write_settings(UserChange().set("auto_compact_percent", 50)));
    EXPECT_FALSE(std::filesystem::exists(folder_ / ".settings.json.tmp.0123"));
}

TEST_F(WriteSettings, AnotherProcessIsWaitedForButNotForever) {
    auto home = Folder::open(folder_.path());
    auto lock = FileLock::take(*home, "settings.lock", Deadline());
    ASSERT_TRUE(lock);
    EXPECT_EQ(write_settings(UserChange().set("theme", "dark")).error(), "SettingsLockBusy");
}

TEST_F(WriteSettings, ChangesOfProgramsWithoutTheLockAreKept) {
    int others = 1;
    UserChange bind;
    bind.shortcut = UserChange::Shortcut{"F5", "/fast", "", [&](const json::Value&) {
                                             // An editor saves while the change is being made.
                                             if (others-- > 0) given("{\"theme\": \"light\"}");
                                             return true;
                                         }};
    given("{}");
    ASSERT_TRUE(write_settings(bind));
    EXPECT_EQ(text(), "{\"theme\": \"light\",\"shortcuts\": {\"f5\":\"/fast\"}}\n");

    EXPECT_EQ(write_settings(bind).error(), "ShortcutOccupied");
    bind.shortcut->command = "";
    EXPECT_TRUE(write_settings(bind)->committed);
    EXPECT_EQ(text(), "{\"theme\": \"light\"}\n");
    bind.shortcut->command = "/fast";
    bind.shortcut->check = [&](const json::Value&) {
        given("{\"max_agent_steps\": " + std::to_string(++others + 10) + "}");
        return true;
    };
    EXPECT_EQ(write_settings(bind).error(), "SettingsConcurrentModification");
}

TEST_F(WriteSettings, WhatTheUserSetsForAllNoWorkspaceShadows) {
    std::string before =
        R"({"model":"old","workspaces":{"/a":{"model":"x","fast_mode":true},"/b":{"status_line":{"context":true}},"/c":{"model":"y","context":true}},"notifications":{"max":true,"turn_end":1}})";
    given(before);
    UserChange change = UserChange().set("fast_mode", true).set("status_line.context", false);
    change.model = SavedModel{"gateway", "new"};
    auto written = write_settings(change);
    ASSERT_TRUE(written);
    EXPECT_EQ(written->removed_overrides, 4u);
    EXPECT_EQ(written->touched_workspaces, 3u);
    EXPECT_EQ(
        text(),
        R"({"workspaces":{"/c":{"context":true}},"sound":{"max":true},"models":{"gateway":"new"},"fast_mode":true,"status_line":{"context":false},"fast_mode_model_bound":true})"
        "\n");
    ASSERT_EQ(written->snapshots.size(), 3u);
    EXPECT_EQ(folder_.read("backups/settings.json.preference-migration.model.json"), before);

    change = {};
    change.reset = {"statusLine.context", "fast_mode"};
    ASSERT_TRUE(write_settings(change));
    EXPECT_EQ(text(),
              R"({"workspaces":{"/c":{"context":true}},"sound":{"max":true},"models":{"gateway":"new"}})"
              "\n");
}

TEST_F(WriteSettings, TheModelThatReviewsForItselfGoesOnDoingSo) {
    for (std::string_view reviewer : {"one", "judge"}) {
        given(R"({"models":{"mine":"one"},"providers":{"mine":{"reviewer_model":")" + std::string(reviewer) +
              R"("}}})");
        UserChange change;
        change.model = SavedModel{"mine", "two"};
        ASSERT_TRUE(write_settings(change));
        const auto now = json::Document::parse(text());
        EXPECT_EQ((*now)["models"]["mine"].text(), "two");
        EXPECT_EQ((*now)["providers"]["mine"]["reviewer_model"].text(), reviewer == "one" ? "two" : "judge");
    }
}

TEST_F(WriteSettings, WorkspacesHaveDirectoriesRulesAndServers) {
    struct Case {
        SettingsChange change;
        std::string after;
    };
    using Directory = DirectoryChange::Action;
    using Rule = RuleChange::Action;
    using Mcp = McpChange::Action;
    using Decision = PermissionRule::Decision;
    given(R"({"permission":{"bash":"ask"}})");
    std::string user = R"({"permission":{"bash":"ask"})";
    for (
        const Case& c : {
            Case{DirectoryChange{"/w", Directory::add, "/more"},
                 user + R"(,"workspaces":{"/w":{"additional_directories":["/more"]}}})"},
            Case{DirectoryChange{"/w", Directory::add, "/new", {{"/more", "/real"}}},
                 user + R"(,"workspaces":{"/w":{"additional_directories":["/real","/new"]}}})"},
            Case{DirectoryChange{"/w", Directory::remove, "/real"},
                 user + R"(,"workspaces":{"/w":{"additional_directories":["/new"]}}})"},
            Case{DirectoryChange{"/w", Directory::clear}, user + "}"},
            Case{RuleChange{"", Rule::remember, "bash", "git *", Decision::allow},
                 R"({"permission":{"bash":{"*":"ask","git *":"allow"}}})"},
            Case{
                RuleChange{"/w", Rule::remember, "web_fetch", "a.b", Decision::deny},
                R"({"permission":{"bash":{"*":"ask","git *":"allow"}},"workspaces":{"/w":{"permission":{"web_fetch":{"a.b":"deny"}}}}})"},
            Case{RuleChange{"/w", Rule::forget, "web_fetch", "a.b"},
                 R"({"permission":{"bash":{"*":"ask","git *":"allow"}}})"},
            Case{RuleChange{"", Rule::revoke_allowed, "", "", {}, RuleChange::Kind::commands},
                 R"({"permission":{"bash":{"*":"ask"}}})"},
            Case{
                McpChange{"/w", Mcp::approve, "s"},
                R"({"permission":{"bash":{"*":"ask"}},"workspaces":{"/w":{"enabledMcpjsonServers":["s"]}}})"},
            Case{McpChange{"/w", Mcp::revoke_all}, R"({"permission":{"bash":{"*":"ask"}}})"},
            Case{
                McpChange{"/w", Mcp::reject, "s"},
                R"({"permission":{"bash":{"*":"ask"}},"workspaces":{"/w":{"disabledMcpjsonServers":["s"]}}})"},
        }) {
        auto written = write_settings(c.change);
        ASSERT_TRUE(written) << written.error().name << " before " << c.after;
        EXPECT_EQ(text(), c.after + "\n");
    }
    given(R"({"workspaces":{"/w":{"enabledMcpjsonServers":["a","b"],"disabledMcpjsonServers":["b"]}}})");
    EXPECT_EQ(load_mcp_choices("/w")->enabled, std::vector<std::string>{"a"});
    EXPECT_TRUE(write_settings(McpChange{"/w", Mcp::reject, "a"})->approval_withdrawn);
    given("{");
    EXPECT_FALSE(load_mcp_choices("/w"));
    EXPECT_EQ(write_settings(DirectoryChange{"/w", Directory::add, "relative"}).error(),
              "InvalidDurableField");
}

}  // namespace zelk::config
