#include "engine/config/words.h"

#include <gtest/gtest.h>

#include "engine/config/key_table.h"
#include "engine/config/model_choice.h"
#include "engine/config/run_overrides.h"
#include "engine/config/setting_value.h"
#include "engine/config/shortcuts.h"

namespace zelk::config {
namespace {

TEST(SettingWords, OddSpellingsAreTakenOrRefused) {
    EXPECT_EQ(parse_permission_mode("FULL ACCESS"), PermissionMode::full_access);
    EXPECT_FALSE(parse_permission_mode("full_access"));
    EXPECT_EQ(parse_effort("Adaptive"), "auto");
    EXPECT_FALSE(parse_effort("high!"));
    EXPECT_EQ(parse_provider("Gateway2")->connection, "Gateway2");
    EXPECT_FALSE(parse_provider("9proxy"));
    EXPECT_EQ(parse_provider_order(" a, b ,,c "), (std::vector<std::string>{"a", "b", "c"}));
    for (std::string_view bad : {",,", "a,a", "a_b", "-a", "1,2,3,4,5,6,7,8,9"})
        EXPECT_FALSE(parse_provider_order(bad)) << bad;
    EXPECT_EQ(parse_count("1__0"), 10u);
    for (std::string_view bad : {"_1", "1_", "+1", "18446744073709551616", ""})
        EXPECT_FALSE(parse_count(bad)) << bad;
    EXPECT_TRUE(parse_tool_placement_override("shell = toolbox")->placement.on_demand);
    EXPECT_EQ(parse_tool_placement_override("Shell=always").error(), "UnknownToolPlacementTool");
    EXPECT_EQ(parse_tool_placement_override("shell=").error(), "InvalidToolPlacementOverride");
}

TEST(RunOverrides, LaterFlagsReplaceEarlierOnesAndBadOnesNothing) {
    RunOverrides overrides;
    EXPECT_EQ(apply_run_flag(overrides, "--yolo", ""), true);
    auto refused = apply_run_flag(overrides, "--permission-mode", "sometimes");
    ASSERT_FALSE(refused);
    EXPECT_EQ(refused.error().text, "--permission-mode accepts ask, auto, or full-access");
    EXPECT_EQ(overrides.permission_mode, PermissionMode::full_access);
    EXPECT_EQ(apply_run_flag(overrides, "--model", " \t").error().text, "invalid value for --model:  \\x09");
    EXPECT_EQ(apply_run_flag(overrides, "--model", "  m1\n"), true);
    EXPECT_EQ(overrides.model, "m1");
    EXPECT_EQ(apply_run_flag(overrides, "--fast", ""), true);
    EXPECT_EQ(apply_run_flag(overrides, "--ultrafast", ""), true);
    EXPECT_EQ(overrides.fast_mode, false);
    EXPECT_EQ(apply_run_flag(overrides, "--log-file", "x"), false);

    Settings settings;
    EXPECT_TRUE(apply_overrides(overrides, settings));
    EXPECT_TRUE(settings.ultrafast_mode);
    overrides.provider = parse_provider("gone");
    EXPECT_EQ(apply_overrides(overrides, settings).error(), "UnknownConfiguredProvider");
}

TEST(RunOverrides, AreSaidAgainByTheirFlags) {
    for (const std::vector<std::string>& words :
         {std::vector<std::string>{"--permission-mode=full-access", "--provider=mine", "--model=a=b",
                                   "--effort=high", "--fast"},
          {"--no-fast", "--ultrafast", "--provider-order=a,b", "--provider-strict"},
          {"--no-fast", "--no-ultrafast", "--provider-order=", "--no-provider-strict"}}) {
        RunOverrides overrides;
        for (std::string_view word : words) {
            size_t equals = std::min(word.find('='), word.size() - 1);
            EXPECT_TRUE(apply_run_flag(overrides, word.substr(0, word.find('=')), word.substr(equals + 1)));
        }
        EXPECT_EQ(run_flag_words(overrides), words);
    }
}

TEST(ModelChoice, AskedForThenEnvironmentThenSavedThenBuiltIn) {
    Settings settings;
    EXPECT_EQ(choose_model(settings, ""), std::string(kGatewayModel));
    settings.provider = parse_provider("grok");
    EXPECT_EQ(choose_model(settings, "").error(), "GrokModelNotSelected");
    settings.models = {{"grok", "saved"}};
    EXPECT_EQ(choose_model(settings, ""), "saved");
    settings.environment_model = "env";
    EXPECT_EQ(choose_model(settings, ""), "env");
    EXPECT_EQ(choose_model(settings, "flag"), "flag");
}

TEST(ModelChoice, ASessionKeepsOnlyWhatWasChosenTogether) {
    using Reason = LaunchChoice::ModelNotKept::Reason;
    ProviderRef grok{ProviderKind::grok, {}, {}};
    auto with = [&](ChoiceSource model, std::optional<ProviderRef> provider, ChoiceSource source,
                    std::string saved = "") {
        return resolve_launch_choice({"m", model, provider, source, saved});
    };
    using enum ChoiceSource;
    EXPECT_EQ(with(flag, grok, environment).model_not_kept->reason, Reason::provider_from_environment);
    EXPECT_EQ(with(profile, grok, flag).provider_not_kept->model_source, profile);
    EXPECT_EQ(with(flag, {}, flag).model_not_kept->reason, Reason::no_provider);
    EXPECT_EQ(with(flag, grok, other, "saved").kept->model, "m");
    EXPECT_EQ(with(environment, grok, flag, "saved").kept->model, "saved");
    EXPECT_EQ(with(environment, grok, flag).provider_not_kept->model_source, environment);
    EXPECT_FALSE(with(environment, grok, environment).kept);
}

TEST(Shortcuts, ChordsHaveOneSpellingAndSomeAreTaken) {
    struct Case {
        std::string_view text, result;  // the chord's own text, or the error
    };
    for (const Case& c : {Case{"CTRL+K", "ctrl+k"}, Case{"shift+ctrl+page_down", "ctrl+shift+page_down"},
                          Case{"ctrl++", "ctrl++"}, Case{"f5", "f5"}, Case{"shift+tab", "Malformed"},
                          Case{"++", "Malformed"}, Case{"+", "Malformed"}, Case{"ctrl+", "Malformed"},
                          Case{"alt+alt+m", "Malformed"}, Case{"ctrl+c", "Reserved"},
                          Case{"ctrl+shift+c", "ctrl+shift+c"}, Case{"ctrl+alt+enter", "ctrl+alt+enter"}}) {
        auto chord = parse_shortcut(c.text);
        EXPECT_EQ(chord ? chord_text(*chord) : std::string(chord.error().name), c.result) << c.text;
    }
    EXPECT_EQ(reserved_chord_text(*parse_chord("alt+enter")),
              "alt+enter is reserved for zelk: inserts a newline");
}

TEST(SettingValue, IsWhatARunUses) {
    Settings settings;
    settings.shortcuts = R"({"ctrl+k": "/fast"})";
    struct Case {
        std::string_view key;
        std::optional<std::string> value;
    };
    for (const Case& c :
         {Case{"effort", "\"auto\""}, Case{"provider_order", ""}, Case{"theme", ""},
          Case{"tool_placement.monitor", "\"on_demand\""}, Case{"tool_placement.shell", "\"always\""},
          Case{"shortcuts.f5", ""}, Case{"shortcuts.Ctrl+K", {}}, Case{"shortcuts.", {}},
          Case{"permission", {}}, Case{"auto_compact_percent", "65"}})
        EXPECT_EQ(setting_value(settings, c.key), c.value) << c.key;
    for (const std::string& tool : first_tools_on_demand())
        EXPECT_TRUE(find_settings_key("tool_placement")->description.contains(tool)) << tool;
    // Whatever can be changed can be shown.
    for (const Setting& setting : all_settings())
        EXPECT_TRUE(!setting.is(kPreference) || setting_value(settings, setting.key)) << setting.key;
}

TEST(SettingsKeys, AnUnknownPartComesWithWhatCouldStandThere) {
    EXPECT_EQ(find_unknown_part("trusted")->candidates, public_key_names());
    EXPECT_EQ(find_unknown_part("theme.x")->parent, "theme");
    EXPECT_EQ(find_unknown_part("statusLine.x")->parent, "status_line");
    for (std::string_view good : {"sound.max", "experimental.mods", "providers.a.b", "theme"})
        EXPECT_FALSE(find_unknown_part(good)) << good;
    for (const Setting& setting : all_settings()) EXPECT_FALSE(find_unknown_part(setting.key)) << setting.key;
    EXPECT_EQ(unknown_setting_text("them\x1b", public_key_names()),
              "unknown setting them\\x1b (did you mean theme?)");
}

}  // namespace
}  // namespace zelk::config
