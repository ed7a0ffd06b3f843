#include <gtest/gtest.h>
#include <sys/stat.h>

#include "engine/config/settings.h"
#include "engine/config/words.h"
#include "tests/temp_folder.h"

namespace zelk::config {

using Code = SettingsProblem::Code;

class LoadSettings : public ::testing::Test {
protected:
    LoadSettings() { ::mkdir(workspace_.c_str(), 0700); }

    Result<LoadedSettings> load(const std::string& user, const std::string& project = {},
                                const LoadOptions& options = {}) {
        if (!user.empty()) folder_.write("home/settings.json", user);
        if (!project.empty()) folder_.write("work/.zelk.json", project);
        return load_settings(workspace_, options);
    }
    // The settings' entry for this workspace.
    std::string workspaces(const std::string& entry) {
        return "\"workspaces\": {\"" + workspace_ + "\": " + entry + "}";
    }
    static std::vector<Code> codes(const LoadedSettings& loaded) {
        std::vector<Code> found;
        for (const SettingsProblem& problem : loaded.problems) found.push_back(problem.code);
        return found;
    }

    test::TempFolder folder_;
    std::string workspace_ = folder_ / "work";
    test::TempEnvironment home_{"ZELK_HOME", (folder_ / "home").c_str()};
};

TEST_F(LoadSettings, LaterLayersWin) {
    auto loaded =
        load(R"({"max_agent_steps": 10, "effort": "high", "theme": "dark", "update_channel": "dev",
                           "permission": {"shell": "ask"}, "tool_placement": {"shell": "on_demand"}, )" +
                 workspaces(R"({"effort": null, "permission": {"shell": {" git * ": "ALLOW"}},
                                          "update_channel": "stable", "provider_strict": true})") +
                 "}",
             R"({"max_agent_steps": 20, "max_tool_result_bytes": 2048, "theme": "light", "foo": 1})");
    ASSERT_TRUE(loaded);
    const Settings& settings = loaded->settings;
    EXPECT_EQ(settings.max_agent_steps, 10u);
    EXPECT_EQ(settings.max_tool_result_bytes, 2048u);
    EXPECT_EQ(settings.effort, "auto");
    EXPECT_EQ(settings.theme, "dark");
    EXPECT_EQ(settings.update_channel, Settings::Channel::dev) << "a workspace doesn't choose the release";
    EXPECT_TRUE(settings.provider_strict);
    EXPECT_TRUE(is_on_demand(settings, "shell"));
    EXPECT_TRUE(is_on_demand(settings, "monitor"));
    ASSERT_EQ(settings.permission_rules.size(), 2u);
    EXPECT_EQ(settings.permission_rules[1].pattern, "git *");
    EXPECT_TRUE(settings.permission_rules[1].workspace);

    EXPECT_EQ(loaded->source_of("max_agent_steps"), Source::user);
    EXPECT_EQ(loaded->source_of("max_tool_result_bytes"), Source::project);
    EXPECT_EQ(loaded->source_of("effort"), Source::workspace);
    EXPECT_EQ(loaded->source_of("fast_mode"), Source::default_);
    EXPECT_EQ(codes(*loaded), (std::vector{Code::user_only_key, Code::workspace_preferences}));
    EXPECT_EQ(loaded->problems[0].text, "theme");
}

TEST_F(LoadSettings, WithoutFilesThereAreDefaultsAndNoComplaints) {
    auto loaded = load("");
    ASSERT_TRUE(loaded);
    EXPECT_TRUE(loaded->problems.empty());
    EXPECT_EQ(loaded->settings.permission_mode, PermissionMode::auto_);
}

TEST_F(LoadSettings, AFileThatCantBeReadIsToldAndTheRunGoesOn) {
    std::string backup = "home/backups/settings.json.backup.5-0000000000000002-a";
    folder_.write(backup, "{}");
    folder_.write("home/backups/settings.json.backup.9-0000000000000003-a", "{\"cut");
    for (const std::string& text :
         {std::string("{\"theme\": "), std::string("[]"), std::string(70'000, ' ')}) {
        auto loaded = load(text);
        ASSERT_TRUE(loaded);
        EXPECT_EQ(loaded->settings.permission_mode,
                  PermissionMode::ask);  // it may have said so, or held rules
        Code first = text.size() > 65536 ? Code::file_too_large : Code::unusable_file;
        EXPECT_EQ(codes(*loaded), (std::vector{first, Code::backup_available}));
        EXPECT_EQ(loaded->problems[1].text, folder_ / backup);
    }
    EXPECT_EQ(problem_text(load("{\"theme\": \"dark\",\n}")->problems[0]),
              "$ZELK_HOME/settings.json is ignored: zelk can't read it as settings; line 2, column 1: a "
              "member's name is missing");
}

TEST_F(LoadSettings, OneBadValueDropsItsLayerButNotTheProvider) {
    struct Case {
        std::string text;
        Code code;
        std::string told{};
    };
    for (const Case& c :
         {Case{R"("auto_compact_percent": 81)", Code::unusable_file, "auto_compact_percent"},
          Case{R"("auto_compact_percent": 50.0)", Code::unusable_file},
          Case{R"("skill_match_fuzzy": false)", Code::retired_key},
          Case{R"("model": " x")", Code::invalid_model},
          Case{R"("context_limits": {"skill_chunk_bytes": "_64"})", Code::invalid_context_limits},
          Case{R"("tool_placement": {"Shell": "always"})", Code::invalid_tool_placement},
          Case{R"("skill_symlink_authorities": ["/a/../b"])", Code::invalid_skill_symlink_authorities},
          Case{R"("sound": {"turn_end": true, "max": 1})", Code::unusable_file, "sound.max"},
          Case{R"("permission": {" ": "ask"})", Code::unusable_file},
          Case{R"("permission": {"bash": {"ls": "allow", "rm *": "denny"}})", Code::unusable_file,
               "permission.bash.rm *"},
          Case{R"("credential_source": "configured")", Code::unusable_file}}) {
        auto loaded = load("{\"theme\": \"dark\", \"provider\": \"grok\", \"models\": {\"grok\": \"g\"}, " +
                           c.text + "}");
        ASSERT_TRUE(loaded) << c.text;
        EXPECT_EQ(codes(*loaded), std::vector{c.code}) << c.text;
        EXPECT_NE(problem_text(loaded->problems[0]).find(c.told), std::string::npos) << c.text;
        EXPECT_EQ(loaded->settings.permission_mode, PermissionMode::ask) << c.text;
        EXPECT_EQ(loaded->settings.theme, "") << c.text;
        EXPECT_EQ(loaded->settings.provider->kind, ProviderKind::grok) << c.text;
        EXPECT_EQ(loaded->settings.models.size(), 1u) << c.text;
    }
}

TEST_F(LoadSettings, ShortcutsAreTakenWholeOrTheOneAtFaultIsTold) {
    struct Case {
        std::string shortcuts, told;
    };
    const std::string model =
        R"({"provider": "own-server", "model": "m", "effort": "auto", "fast_mode": true)";
    for (const Case& c : {Case{R"("alt+m": "/fast on", "f5": )" + model + "}", ""},
                          Case{R"("f5": "/fast ")", "shortcuts.f5"}, Case{R"("f5": "fast")", "shortcuts.f5"},
                          Case{R"("f5": )" + model + R"(, "note": 1})", "shortcuts.f5.note"},
                          Case{R"("f5": {"provider": "gateway"})", "shortcuts.f5.model"},
                          Case{R"("F5": "/fast", "f5": "/help")", "shortcuts.f5"}}) {
        auto loaded = load(R"({"theme": "dark", "shortcuts": {)" + c.shortcuts + "}}");
        ASSERT_TRUE(loaded) << c.shortcuts;
        EXPECT_EQ(loaded->problems.empty() ? "" : loaded->problems[0].text, c.told);
        EXPECT_EQ(loaded->settings.shortcuts.empty(), !c.told.empty()) << c.shortcuts;
        EXPECT_EQ(loaded->settings.theme, "dark") << c.shortcuts;
    }
}

TEST_F(LoadSettings, NoOtherProviderThanTheChosenOneIsUsed) {
    auto unknown = load(R"({"provider": "mine"})");
    ASSERT_FALSE(unknown);
    EXPECT_EQ(unknown.error().name, "UnknownConfiguredProvider");
    EXPECT_TRUE(load(R"({"provider": "mine"})", {}, {.ignore_provider = true}));

    auto broken = load(R"({"providers": {"mine": {"protocol": "smtp"}}})");
    ASSERT_FALSE(broken);
    EXPECT_EQ(broken.error().name, "InvalidProtocol");
    EXPECT_TRUE(
        broken.error().text.contains("/settings.json: providers.mine.protocol: the protocol is openai-"))
        << broken.error().text;

    // A gateway on this machine isn't replaced by the hosted one because the file was damaged.
    auto damaged = load(R"({"gateway_endpoint": {"base_url": "http://127.0.0.1:80", "key_file": "a.key"},)");
    ASSERT_TRUE(damaged);
    EXPECT_EQ(damaged->settings.gateway_endpoint->error, "GatewayEndpointInvalid");
}

TEST_F(LoadSettings, TheEnvironmentBeatsTheFiles) {
    test::TempEnvironment provider("ZELK_PROVIDER", " codex\n"), model("ZELK_MODEL", "m"),
        steps("ZELK_MAX_AGENT_STEPS", "1_000"), percent("ZELK_AUTO_COMPACT_PERCENT", "81"),
        sound("ZELK_SOUND", "MAX"), mode("ZELK_PERMISSION_MODE", "  "),
        strict("ZELK_PROVIDER_STRICT", "maybe"), proxy("https_proxy", "socks5://localhost:1"),
        gateway("ZELK_GATEWAY_BASE_URL", "http://me:secret@127.0.0.1:80");
    auto loaded = load(
        R"({"provider": "grok", "max_agent_steps": 3, "permission_mode": "ask", "auto_compact_percent": 20})");
    ASSERT_TRUE(loaded);
    const Settings& settings = loaded->settings;
    EXPECT_EQ(settings.provider->kind, ProviderKind::codex);
    EXPECT_EQ(loaded->source_of("models.codex"), Source::environment);
    EXPECT_EQ(settings.max_agent_steps, 1000u);
    EXPECT_EQ(settings.auto_compact_percent, 20);
    EXPECT_TRUE(settings.sound.max);
    EXPECT_EQ(settings.permission_mode, PermissionMode::ask);
    EXPECT_EQ(codes(*loaded), (std::vector{Code::env_provider_strict, Code::env_auto_compact_percent,
                                           Code::proxy_ignored, Code::gateway_base_url_ignored}));
    EXPECT_TRUE(problem_text(loaded->problems[2]).starts_with("https_proxy names a socks5 proxy"));
    EXPECT_TRUE(
        problem_text(loaded->problems[3])
            .starts_with("ZELK_GATEWAY_BASE_URL=http://***@127.0.0.1:80 is ignored: it has a user name"));
}

TEST_F(LoadSettings, OlderNamesAndWordsStillCount) {
    auto loaded = load(R"({"statusLine": {"context": false, "session": true, "workspace": "x"},
                           "status_line": {"session": false}, "notifications": {"max": true}, "model": "old",
                           "codex_model": "c", "models": {"gateway": "new"},
                           "tool_placement": {"shell": "direct", "monitor": "Toolbox"}})");
    ASSERT_TRUE(loaded);
    EXPECT_FALSE(loaded->settings.status_line.context);
    EXPECT_FALSE(loaded->settings.status_line.session);
    EXPECT_TRUE(loaded->settings.sound.max);
    ASSERT_EQ(loaded->settings.models.size(), 2u);
    EXPECT_EQ(loaded->settings.models[0].model, "new");
    ASSERT_EQ(codes(*loaded), std::vector{Code::older_tool_placement_words});
    EXPECT_EQ(
        problem_text(loaded->problems[0]),
        "In $ZELK_HOME/settings.json, tool_placement uses older words: shell is direct, now called always; "
        "monitor is toolbox, now called on_demand");
}

TEST_F(LoadSettings, AdditionalDirectoriesBelongToAWorkspace) {
    ::mkdir((folder_ / "more").c_str(), 0700);
    auto loaded = load(
        "{" + workspaces(R"({"additional_directories": [")" + (folder_ / "more") + R"(", "/gone"]})") + "}");
    ASSERT_TRUE(loaded);
    const auto& directories = loaded->settings.additional_directories;
    ASSERT_EQ(directories.size(), 2u);
    EXPECT_TRUE(directories[0].active);
    EXPECT_FALSE(directories[1].active);

    for (std::string bad : {R"(["relative"])", R"(["/a", "/a"])", R"({"a": 1})"}) {
        loaded = load("{" + workspaces("{\"additional_directories\": " + bad + "}") + "}");
        EXPECT_EQ(codes(*loaded), std::vector{Code::additional_directories_problem}) << bad;
    }
}

TEST_F(LoadSettings, WriteAccessOfOthersIsTakenAway) {
    folder_.write("home/settings.json", "{}");
    ::chmod((folder_ / "home/settings.json").c_str(), 0664);
    auto loaded = load("");
    EXPECT_EQ(codes(*loaded), std::vector{Code::access_narrowed});
    struct stat status;
    ASSERT_EQ(::stat((folder_ / "home/settings.json").c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0644u);
}

}  // namespace zelk::config
