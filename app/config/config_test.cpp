/*
 * Checks how settings reach the screen, the disk and the engine's environment. The tests that
 * depend on ZELK_HOME point it at a temporary folder, write old or broken files there by hand,
 * call the code and read back what it left. Steps within a test build on the files and settings of
 * the steps before, so their order matters.
 */
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>

#include "app/config/theme.h"
#include "background/engine/engine_files.h"
#include "background/engine/launch.h"
#include "background/providers/provider_repairs.h"
#include "background/providers/providers.h"
#include "base/contains.h"
#include "base/text/interface_language.h"
#include "tests/temp_folder.h"

namespace zelk::app {
namespace {

using test::TempEnvironment;

TEST(Theme, FollowsWhatPeopleChose) {
    test::TempFolder home;
    auto store = background::AppStore::open(home.path());
    // Nothing is chosen yet, and the panel is dark although false is passed. Only under system
    // does the same false lead to the light panel.
    EXPECT_EQ(build_theme(*store, false).panel, ui::rgb(0x111111));
    (void)store->set_text("theme", "system");
    EXPECT_EQ(build_theme(*store, false).panel, ui::rgb(0xf6f6f6));
    (void)store->set_text("theme", "moss");
    EXPECT_TRUE(set_theme_colour(*store, ThemePart::accent, 0xffd60a, true));
    const ui::Theme moss = build_theme(*store, true);
    EXPECT_EQ(moss.bg, ui::rgb(0x0b120e));
    EXPECT_EQ(moss.accent, ui::rgb(0xffd60a));
    // The bright accent gets a nearly black text on it.
    EXPECT_EQ(moss.on_accent, ui::rgb(0x0a0a0a));
    EXPECT_TRUE(
        set_theme_colour(*store, ThemePart::bg, 0xffffff, true));  // of a theme of their own from now on
    EXPECT_EQ(theme_name(*store), "custom");
    // The white background alone makes the theme a light one with dark text, although true is
    // still passed.
    EXPECT_FALSE(build_theme(*store, true).dark);
    EXPECT_EQ(build_theme(*store, true).text, ui::rgb(0x1b1a18));
    // Blanks and leading # signs are dropped, and each of three digits is doubled, so abc becomes
    // aabbcc.
    EXPECT_EQ(parse_colour(" ##abc "), 0xaabbccu);
    // Five digits are too few, and in the second text the sixth character isn't a hexadecimal
    // digit.
    EXPECT_FALSE(parse_colour("#12345") || parse_colour("#12345x"));
}

TEST(Language, IsFoundInTheEnvironmentUnlessOneWasChosen) {
    // LANG is the one to decide here: the de in LANGUAGE stands behind an unknown xx and isn't
    // taken. The variables with nullptr keep the machine's own settings out of the test.
    TempEnvironment list("LANGUAGE", "xx:de"), all("LC_ALL", nullptr), messages("LC_MESSAGES", nullptr),
        lang("LANG", "fr_FR.UTF-8"), own("ZELK_LANG", nullptr);
    EXPECT_EQ(detect_interface_language(""), "fr");
    EXPECT_EQ(detect_interface_language("system"), "fr");
    // A choice goes before the environment, and its case is brought to that of the known code.
    EXPECT_EQ(detect_interface_language("PT-br"), "pt-BR");
    // Encodings and modifiers are cut off, regions are mapped to a language that is carried, and
    // in is the old code for Indonesian. C names no language and gives an empty text.
    for (auto [tag, code] : {std::pair{"zh_HK", "zh-TW"},
                             {"zh_CN.UTF-8", "zh"},
                             {"pt_PT", "pt-BR"},
                             {"in_ID", "id"},
                             {"en_US@euro", "en"},
                             {"C", ""}})
        EXPECT_EQ(normalize_locale_tag(tag), code) << tag;
    // LANG still says French, so this shows that ZELK_LANG goes before it.
    TempEnvironment wish("ZELK_LANG", "sv");
    EXPECT_EQ(detect_interface_language(""), "sv");
}

TEST(Language, TranslatesWhatItKnows) {
    set_interface_language("de", R"({"Welcome to Zelk":"Willkommen","{n} files":"{n} Dateien"})");
    EXPECT_EQ(translate("{n} files", {{"n", "3"}}), "3 Dateien");
    // The German text lacks the name Zelk that the original has, so the original is shown instead.
    EXPECT_EQ(translate("Welcome to Zelk"), "Welcome to Zelk") << "the name may not get lost";
    EXPECT_EQ(translate("Other"), "Other");
    // The language is shared by the whole process, so the test ends in English. The placeholder is
    // filled in there as well, without a table.
    set_interface_language("en", "");
    EXPECT_EQ(translate("{n} files", {{"n", "3"}}), "3 files");
}

TEST(ProviderKeys, AreKeptPrivateAndNeverLost) {
    test::TempFolder home;
    TempEnvironment state("ZELK_HOME", home.path().c_str());
    EXPECT_TRUE(background::store_provider_key("one", " sk-1 "));
    EXPECT_TRUE(background::store_provider_key("two", "sk-2"));
    EXPECT_TRUE(background::remove_provider_key("one"));
    EXPECT_EQ(background::read_provider_keys()["two"].text(), "sk-2");
    EXPECT_FALSE(background::read_provider_keys()["one"]);
    EXPECT_FALSE(background::store_provider_key("one", "  "));
    // A file that breaks off can't be parsed. Storing has to fail then and leave every byte in
    // place, since a fresh file would lose the key of two.
    home.write("keys.json", R"({"two": "sk-2",)");
    EXPECT_FALSE(background::store_provider_key("one", "sk-1"));
    EXPECT_EQ(home.read("keys.json"), R"({"two": "sk-2",)");
}

TEST(Providers, SayWhatTheDiskSaid) {
    test::TempFolder home;
    TempEnvironment state("ZELK_HOME", home.path().c_str());
    ASSERT_TRUE(background::store_provider_key("two", "sk-2"));  // so that the folder is there
    rlimit usual;
    ASSERT_EQ(::getrlimit(RLIMIT_FSIZE, &usual), 0);
    // With a limit of zero bytes, writing to a file fails much as on a full disk. Only the soft
    // limit is lowered, so that it can be raised again without privileges.
    const rlimit full{0, usual.rlim_max};
    // Going beyond the limit raises SIGXFSZ, which would end the process; while it is ignored, the
    // write fails with an error instead.
    auto* before = ::signal(SIGXFSZ, SIG_IGN);
    ASSERT_EQ(::setrlimit(RLIMIT_FSIZE, &full), 0);
    auto added =
        background::add_provider({.id = "one", .base_url = "https://one.example/v1", .key = "sk-12345678"});
    auto gateway = background::add_provider({.id = "gateway", .key = "sk-12345678"});
    auto key = background::store_provider_key("one", "sk-1");
    // The limit and the signal's handler are put back before the results are judged, because a
    // failing ASSERT leaves the test at once.
    ASSERT_EQ(::setrlimit(RLIMIT_FSIZE, &usual), 0);
    ::signal(SIGXFSZ, before);
    ASSERT_TRUE(!added && !gateway && !key);
    EXPECT_EQ(added.error().text, "The settings could not be saved: a file-size limit was reached");
    EXPECT_EQ(key.error().text, "The key could not be saved: a file-size limit was reached");
    EXPECT_TRUE(gateway.error().text.starts_with("The key could not be saved: ")) << gateway.error().text;
}

TEST(Providers, AreBroughtToTheirPresentForm) {
    test::TempFolder home;
    // APPIMAGE gives the program's present place, so commands that still name /old/zelk are
    // expected to name /new/zelk afterwards.
    TempEnvironment state("ZELK_HOME", home.path().c_str()), packed("APPIMAGE", "/new/zelk"),
        key("SORVANE_API_KEY", nullptr), oidc("BRANTEL_OIDC_TOKEN", nullptr),
        chosen("ZELK_PROVIDER", nullptr), gateway("ZELK_GATEWAY_BASE_URL", "http://127.0.0.1:9");
    home.write("keys.json", R"({"gateway":"sv-1","one":"sk-1","two":"sk-2","four":"sk-4"})");
    home.write("settings.json", R"({"model":"one/m","providers":{
        "one":{"protocol":"openai-compatible","auth":{"type":"bearer","env":"ONE_API_KEY"}},
        "two":{"fetch_models":false,"auth":{"type":"command","command":["/old/zelk","provider-key","two"]}},
        "three":{"auth":{"type":"bearer","env":"THREE_API_KEY"}},
        "four":{"auth":{"type":"command","command":["/a/tool","token"]}},
        "five":{"auth":{"type":"command","command":["/old/zelk","kimi-token"]}},
        "anthropic":{"protocol":"anthropic-messages","auth":{"type":"none"},"model_defaults":{
            "context_window":9,"reasoning_efforts":{"low":{"thinking":{"budget_tokens":9}}}}}}})");
    EXPECT_FALSE(background::has_provider()) << "the gateway is used, and other keys are of no use to it";
    background::repair_providers("");
    const std::string repaired = home.read("settings.json");
    const json::Document settings = *json::Document::parse(repaired);
    const json::Value all = settings["providers"];
    // one has a stored key, so its variable gives way to the command that reads the key; three has
    // none stored and keeps its variable. two and five only get the new path. four runs a foreign
    // tool and stays as it is, although a key is stored for it.
    for (auto [id, auth] :
         {std::pair{"one", R"({"type":"command","command":["/new/zelk","provider-key","one"]})"},
          {"two", R"({"type":"command","command":["/new/zelk","provider-key","two"]})"},
          {"three", R"({"type":"bearer","env":"THREE_API_KEY"})"},
          {"four", R"({"type":"command","command":["/a/tool","token"]})"},
          {"five", R"({"type":"command","command":["/new/zelk","kimi-token"]})"}})
        EXPECT_EQ(all[id]["auth"].raw(), auth);
    EXPECT_EQ(all["one"]["protocol"].text(), "openai-chat-completions");
    // one said nothing about it and gets true, while two keeps the false that it had.
    EXPECT_EQ(all["one"]["fetch_models"].boolean(), true);
    EXPECT_EQ(all["two"]["fetch_models"].boolean(), false);
    EXPECT_EQ(all["anthropic"]["model_defaults"]["context_window"].integer(), 200'000);
    EXPECT_TRUE(all["anthropic"]["model_metadata"]["claude-sonnet-5-6"]["reasoning_efforts"]);
    // A second repair has to change nothing, so that it can be run again at no cost to the file.
    background::repair_providers("");
    EXPECT_EQ(home.read("settings.json"), repaired);
    EXPECT_EQ(home.read("api-key"), "sv-1") << "where the terminal has it too";
    EXPECT_FALSE(background::read_provider_keys()["gateway"]);
    EXPECT_TRUE(background::has_provider());
    const auto listed = background::configured_providers();
    // Six from the settings, the gateway and the three accounts make ten.
    ASSERT_EQ(listed.size(), 10u) << "with the three accounts that the engine keeps";
    EXPECT_EQ(listed[3].key_hint, "…sv-1");

    // The key in api-key goes before an entry that turns up in keys.json later.
    home.write("keys.json", R"({"gateway":"older"})");
    background::repair_providers("");
    EXPECT_EQ(home.read("api-key"), "sv-1");
    EXPECT_TRUE(background::remove_provider("gateway"));
    // This repair would bring the older key back if the removal had left it in keys.json.
    background::repair_providers("");
    EXPECT_FALSE(background::has_provider()) << "the older key doesn't come back";
}

TEST(EngineCommand, CarriesWhatPeopleChose) {
    test::TempFolder home;
    // The steps are set from outside and the input limit isn't, so that the quick budget below
    // meets one of each.
    TempEnvironment state("ZELK_HOME", home.path().c_str()), program("ZELK_BIN", "/opt/zelk"),
        steps("ZELK_MAX_AGENT_STEPS", "40"), limit("ZELK_TURN_INPUT_LIMIT", nullptr);
    home.write("settings.json", R"({"auto_compact_percent":95,"providers":{"one":{"auth":{"type":"bearer",)"
                                R"("env":"ONE_KEY"}},"two":{"auth":{"type":"none"}}}})");
    home.write("keys.json", R"({"gateway":"sv-1","one":"sk-1","two":"sk-2"})");
    home.write("desktop.json", R"({"proxy":{"url":"http://127.0.0.1:8080","noProxy":""}})");
    auto store = background::AppStore::open(home.path());
    (void)store->set_text("run_budget", "quick");
    (void)store->set_flag("prompt_caching", false);
    const Command command = background::engine_command(*store, {"acp"});
    EXPECT_EQ(command.argv, (std::vector<std::string>{"/opt/zelk", "acp"}));
    // Exactly once: with two entries for one variable, it would depend on the reader which of them
    // counts.
    auto has = [&](const std::string& entry) { return std::ranges::count(*command.environment, entry) == 1; };
    // The 40 steps from outside survive the quick budget, while the open input limit gets 32000.
    // Switching prompt caching off switches the warming off as well, and the 95 percent of the
    // settings arrive as 80.
    for (const char* entry :
         {"ZELK_TURN_INPUT_LIMIT=32000", "ZELK_MAX_AGENT_STEPS=40", "ZELK_PROMPT_CACHING=0",
          "ZELK_CACHE_WARMING=0", "ZELK_AUTO_COMPACT_PERCENT=80", "https_proxy=http://127.0.0.1:8080"})
        EXPECT_TRUE(has(entry)) << entry;
    EXPECT_TRUE(has("ZELK_PARENT_PID=" + std::to_string(getpid())));
    const Command helper = background::helper_command(*store, {"tides", "serve"});
    EXPECT_FALSE(contains(*helper.environment, std::string("ZELK_TURN_INPUT_LIMIT=32000")))
        << "its engines would take the window's budget for the person's";
    // The keys written above begin with sk- or sv-, so this finds them under whatever variable
    // they might be passed.
    for (const std::string& entry : *command.environment)
        EXPECT_FALSE(entry.contains("sk-") || entry.contains("sv-"))
            << "any command could read it: " << entry;
}

}  // namespace
}  // namespace zelk::app
