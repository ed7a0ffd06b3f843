/*
 * Checks find_setting_sources against real files in a temporary folder, with the environment set
 * for the test. The one test rewrites the same files step by step, so each expectation rests on
 * the writes before it. Its helper joins entries and unknown names into one string, which checks
 * their order along with their content.
 */
#include "engine/config/setting_sources.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "tests/temp_folder.h"

namespace zelk::config {

TEST(SettingSources, EachPlaceOfAValueIsListedAndTheLastCounts) {
    test::TempFolder folder;
    // The spaces around the model are there on purpose: the list has to show it as "m".
    test::TempEnvironment home("ZELK_HOME", (folder / "home").c_str()), steps("ZELK_MAX_AGENT_STEPS", "80"),
        model("ZELK_MODEL", " m "), provider("ZELK_PROVIDER", "google");
    std::string workspace = folder / "work";
    folder.write("work/.zelk.json", R"({"max_agent_steps": 40, "theme": "dark"})");
    folder.write("home/settings.json",
                 R"({"max_agent_steps": 60, "themme": "x", "notifications": {"max": true},
        "experimental": {"hooks": true, "color": 1, "google": 2}, "workspaces": {")" +
                     workspace + R"(": {"context": false, "effrt": 1}, "/other": {"x": 1}}})");
    // The number behind @ is the Source: 1 project, 2 user, 3 workspace, 4 environment.
    auto listed = [&](SettingScope scope) {
        auto found = find_setting_sources(workspace, scope);
        EXPECT_TRUE(found);
        std::string out;
        for (const SettingEntry& entry : found->entries)
            out += entry.key + "=" + entry.json + "@" + std::to_string(int(entry.source)) + " ";
        for (const UnknownSetting& unknown : found->unknown)
            out += unknown.parent + "/" + unknown.key + "?" + std::string(unknown.suggestion) + " ";
        return out;
    };
    // The theme from the project file is missing, since a project may not set it. So is all of
    // "/other", which is another workspace's entry.
    EXPECT_EQ(listed(SettingScope::all),
              "max_agent_steps=40@1 max_agent_steps=60@2 sound.max=true@2 experimental.hooks=true@2 "
              "context=false@3 provider=\"google\"@4 models.google=\"m\"@4 max_agent_steps=80@4 "
              "/themme?theme experimental/color? /effrt?effort ");
    EXPECT_EQ(listed(SettingScope::workspace), "context=false@3 /effrt?effort ");

    // Of a name that stands there twice, the first is what runs.
    folder.write("home/settings.json",
                 R"({"permission_mode": "full-access", "sound": {"max": true, "max": false},
        "permission_mode": "ask"})");
    EXPECT_EQ(listed(SettingScope::global), "permission_mode=\"full-access\"@2 sound.max=true@2 ");

    ::chmod((folder / "home/settings.json").c_str(), 0666);
    // The first call narrows the access and says so; the second finds nothing left to narrow.
    // Swapped, the two expectations would fail.
    EXPECT_TRUE(find_setting_sources(workspace, SettingScope::all)->access_narrowed);
    EXPECT_FALSE(find_setting_sources(workspace, SettingScope::all)->access_narrowed);

    // The user's file is still valid, so the error has to come from the project file and name it.
    folder.write("work/.zelk.json", "{");
    auto broken = find_setting_sources(workspace, SettingScope::all);
    ASSERT_FALSE(broken);
    EXPECT_EQ(broken.error().text, ".zelk.json");
}

}  // namespace zelk::config
