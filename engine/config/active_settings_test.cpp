/*
 * Tests ActiveSettings against real files in a temporary home: each test writes settings.json,
 * loads, rewrites the file and looks at what now() gives after reload() or change(). Between them
 * they pin the order of precedence between files, what the run was told and later changes, and
 * that a failed call leaves the published settings alone. The last test does the same from four
 * threads at once.
 */
#include "engine/config/active_settings.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>

#include "base/sync/workers.h"
#include "engine/config/key_table.h"
#include "engine/config/words.h"
#include "engine/config/write_settings.h"
#include "tests/temp_folder.h"

namespace zelk::config {
namespace {

// The members are built in the order they are declared: workspace_ and home_ both take their paths
// from folder_, so it has to stay first.
class ActiveSettingsTest : public ::testing::Test {
protected:
    ActiveSettingsTest() { ::mkdir(workspace_.c_str(), 0700); }

    // Replaces the whole user file; nothing of it shows in the settings until the next load() or
    // reload().
    void file(const std::string& text) { folder_.write("home/settings.json", text); }
    // The workspace is filled in here, so a test sets only the flags, values and rules it is
    // about.
    std::shared_ptr<ActiveSettings> load(SettingsOrigin origin = {}) {
        origin.workspace = workspace_;
        auto loaded = ActiveSettings::load(std::move(origin));
        EXPECT_TRUE(loaded) << loaded.error().name;
        return loaded.value_or(nullptr);
    }

    test::TempFolder folder_;
    std::string workspace_ = folder_ / "work";
    test::TempEnvironment home_{"ZELK_HOME", (folder_ / "home").c_str()};
};

TEST_F(ActiveSettingsTest, WhatTheRunWasToldOutlastsTheFiles) {
    file(R"({"effort": "low", "max_agent_steps": 5, "permission": {"shell": "allow"}})");
    SettingsOrigin origin{.set = {{"max_agent_steps", "7"}},
                          .rules = {{"edit", "*", PermissionRule::Decision::deny}}};
    // Effort comes in through a flag and max_agent_steps through `set`, so both ways of telling
    // the run something are held against the file.
    origin.flags.overrides.effort = "high";
    auto active = load(std::move(origin));
    auto before = active->now();

    file(R"({"effort": "medium", "max_agent_steps": 6, "theme": "dark", "permission": {"shell": "ask"}})");
    ASSERT_TRUE(active->reload());
    const Settings& now = active->now()->settings;
    EXPECT_EQ(now.effort, "high");
    EXPECT_EQ(now.max_agent_steps, 7u);
    EXPECT_EQ(now.theme, "dark");
    // One rule comes from the file, now "ask" instead of "allow", and one from the run. The run's
    // deny has to stand last, after those of the files.
    ASSERT_EQ(now.permission_rules.size(), 2u);
    EXPECT_EQ(now.permission_rules[0].decision, PermissionRule::Decision::ask);
    EXPECT_EQ(now.permission_rules[1].tool, "edit");
    EXPECT_EQ(before->settings.theme, "") << "what a reader holds stays as it was";
}

TEST_F(ActiveSettingsTest, TakesTheNamedKeysOnly) {
    file("{}");
    auto active = load();
    file(R"({"theme": "dark", "sound": {"max": true, "turn_end": true}, "permission": "deny",
             "models": {"codex": "c", "grok": "g"}, "tool_placement": {"shell": "on_demand"}})");
    // Two of these go by another name than in the file: "notifications.max" reaches sound.max, and
    // "codex_model" reaches models.codex. Their neighbours turn_end and grok must stay behind.
    ASSERT_TRUE(active->reload({"permission", "notifications.max", "codex_model"}));
    const Settings& now = active->now()->settings;
    EXPECT_EQ(now.permission_rules.size(), 1u);
    EXPECT_TRUE(now.sound.max);
    EXPECT_FALSE(now.sound.turn_end);
    ASSERT_EQ(now.models.size(), 1u);
    EXPECT_EQ(now.models[0].model, "c");
    EXPECT_EQ(now.theme, "");
    EXPECT_FALSE(is_on_demand(now, "shell"));
    EXPECT_EQ(active->now()->source_of("sound.max"), Source::user);
    EXPECT_EQ(active->now()->source_of("theme"), Source::default_);

    // "theme" alone would be taken, but one unknown key makes the whole call fail, so the theme
    // stays empty.
    EXPECT_EQ(active->reload({"theme", "themes"}).error(), "UnknownConfigSetting");
    EXPECT_EQ(active->now()->settings.theme, "");
    // Every key with an effect on a session is known here.
    for (std::string_view key : public_key_names()) {
        // Dereferenced unchecked: each public name must have an entry in the key table.
        const SettingsKey& known = *find_settings_key(key);
        const bool trust = key.find("McpjsonServers") != key.npos || key == "enableAllProjectMcpServers";
        // A new public key has to be accepted by reload() or be excepted here, otherwise this loop
        // fails.
        if (trust || known.kind == KeyKind::refused || key == "$schema" || key == "workspaces") continue;
        EXPECT_TRUE(active->reload({std::string(key)})) << key;
    }
}

TEST_F(ActiveSettingsTest, AChangeHoldsUntilAFileGivesYetAnotherValue) {
    file(R"({"effort": "low"})");
    SettingsOrigin origin;
    origin.flags.overrides.effort = "high";
    auto active = load(std::move(origin));
    auto effort_with = [&](const char* in_file) {
        file(std::string(R"({"effort": ")") + in_file + "\"}");
        EXPECT_TRUE(active->reload());
        return active->now()->settings.effort;
    };
    // Two changes in a row leave "medium" and "max" as values that may yet turn up in the file,
    // with "max" in force over the flag's "high".
    ASSERT_TRUE(active->change({{"effort", "\"medium\""}}));
    ASSERT_TRUE(active->change({{"effort", "\"max\""}}));
    EXPECT_EQ(active->now()->settings.effort, "max");
    EXPECT_EQ(effort_with("low"), "max") << "not written yet";
    EXPECT_EQ(effort_with("medium"), "max") << "the first of two changes came to the file late";
    EXPECT_EQ(effort_with("max"), "max") << "the flag of the start has had its day";
    // The file reached "max" in the step before, so this "low" is a new word from outside. It wins
    // over the change and also over the flag's "high".
    EXPECT_EQ(effort_with("low"), "low") << "somebody else's";
}

TEST_F(ActiveSettingsTest, AnErrorChangesNothing) {
    file(R"({"theme": "dark", "permission": "deny"})");
    auto active = load();
    auto before = active->now();
    // Three ways to fail: text that isn't whole JSON, a value of the wrong type beside a good one,
    // and a provider that doesn't exist. Asking for "permission" alone fails too, though the fault
    // lies in other keys.
    for (const char* broken :
         {"{\"theme\": ", R"({"theme": "light", "max_agent_steps": "many"})", R"({"provider": "nobodys"})"}) {
        file(broken);
        EXPECT_FALSE(active->reload()) << broken;
        EXPECT_FALSE(active->reload({"permission"})) << broken;
    }
    // The theme is valid and comes first, yet must not be applied when the effort after it fails.
    EXPECT_EQ(active->change({{"theme", "\"light\""}, {"effort", "7"}}).error(), "InvalidEffortType");
    EXPECT_EQ(active->change({{"provider", "\"nobodys\""}}).error(), "UnknownConfiguredProvider");
    EXPECT_EQ(active->change({{"theme", "\"light\""}, {"permission", "\"allow\""}}).error(),
              "RefusedConfigSetting");
    // Compares the pointers, not the contents: after all these failures the very same object is
    // still published.
    EXPECT_EQ(active->now(), before);

    // Nor where the file was broken at the start and mended since.
    file("{");
    // A broken file at the start is no error of load(), which the helper checks. Once the file has
    // been read whole, breaking it again is one for reload().
    active = load();
    file(R"({"permission": "deny"})");
    ASSERT_TRUE(active->reload({"permission"}));
    file("{");
    EXPECT_EQ(active->reload({"permission"}).error(), "InvalidSettingsFormat");
    EXPECT_EQ(active->now()->settings.permission_rules.size(), 1u);
}

TEST_F(ActiveSettingsTest, AnAddedFolderStaysTheOneThatItWas) {
    folder_.write("more/file", "");
    folder_.write("secret/file", "");
    SettingsOrigin origin;
    // Relative to the workspace "work", so this means the folder "more" beside it.
    origin.flags.add_dirs = {"../more"};
    auto active = load(std::move(origin));
    // Reloads at each call, so every expectation below sees the state of the disk at that moment.
    auto added = [&] {
        EXPECT_TRUE(active->reload());
        return active->now()->settings.additional_directories.at(0);
    };
    EXPECT_TRUE(added().active);
    const std::string more = folder_ / "more";
    ASSERT_EQ(::rename(more.c_str(), (folder_ / "moved").c_str()), 0);
    EXPECT_FALSE(added().active) << "one that is gone is no error";
    // The old path now leads to another folder. The entry keeps its path but must not become
    // active through the link.
    ASSERT_EQ(::symlink((folder_ / "secret").c_str(), more.c_str()), 0);
    EXPECT_FALSE(added().active);
    EXPECT_EQ(added().path, more);
}

TEST_F(ActiveSettingsTest, ManyThreadsReloadChangeAndRead) {
    file(R"({"max_agent_steps": 1})");
    auto active = load();
    // Starts at 1 like the file, and is raised only after a write has succeeded, so its value has
    // been in the file by the time another thread reads it.
    std::atomic<uint64_t> written = 1;
    run_workers(4, [&](unsigned number) {
        uint64_t seen = 0;
        for (int i = 0; i < 40; ++i) {
            if (number == 0) {
                EXPECT_TRUE(write_settings(UserChange().set("max_agent_steps", written + 1)));
                ++written;
            } else if (number == 1) {
                EXPECT_TRUE(active->change({{"theme", i % 2 ? "\"dark\"" : "\"light\""}}));
            } else {
                // Read before the reload: whatever was written by then is the least that the
                // reload may show.
                const uint64_t least = written;
                EXPECT_TRUE(active->reload(number == 2 ? Texts{} : Texts{"max_agent_steps"}));
                const uint64_t now = active->now()->settings.max_agent_steps;
                // Compared with this thread's last value too, so settings may never go back, even
                // when the other reader's reload finishes in between.
                EXPECT_GE(now, std::max(seen, least)) << "an older reading came last";
                seen = now;
            }
        }
    });
    ASSERT_TRUE(active->reload());
    // 40 writes on top of the first 1. The last change of the theme was made with i = 39, which is
    // odd, hence "dark".
    EXPECT_EQ(active->now()->settings.max_agent_steps, 41u);
    EXPECT_EQ(active->now()->settings.theme, "dark");
}

}  // namespace
}  // namespace zelk::config
