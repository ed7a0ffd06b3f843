// The settings by clicks, in a whole window without a screen.
#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <list>

#include "app/config/network.h"
#include "app/config/theme.h"
#include "app/settings/pages.h"
#include "app/state/page.h"
#include "app/window/window_test.h"
#include "background/store/preferences.h"
#include "base/json/json.h"
#include "base/net/http_server.h"
#include "base/text/interface_language.h"
#include "tests/sign_in_server/sign_in_server.h"

namespace zelk::app {
namespace {

// Adds two shortcuts to the window fixture: open_page goes to a page through the app's state,
// without clicking its way there, and saved reads a file below .zelk in the test's own home.
class SettingsTest : public MainWindowTest {
protected:
    // The ASSERT inside ends only this helper: after a failure the calling test runs on, with the
    // failure recorded.
    void open_page(std::string_view word) {
        window->resize(1000, 2400);  // all of a page shows
        main.update([&](MainWindow& in, Cx& cx) {
            show_page(in.app, {Page::Kind::settings, std::string(word)});
            cx.notify();
        });
        ASSERT_TRUE(window->wait_for([&] { return window->find("settings-page") != nullptr; }));
    }
    std::string saved(std::string_view path) { return home.read(".zelk/" + std::string(path)); }
};

// A page's text must begin with its label, so the heading has to come first on it, and the
// comparison is with the English label.
TEST_F(SettingsTest, EveryPageOpensAndSaysWhatItIs) {
    connect_provider();
    open();
    for (const SettingsPage& page : settings_pages()) {
        if (page.word == "about") continue;  // has a picture in place of a title
        open_page(page.word);
        EXPECT_TRUE(window->text_of("settings-page").starts_with(page.label.english)) << page.word;
    }
    open_page("extras");
    ASSERT_TRUE(window->click("nav-back-app"));
    // Leaving and opening the settings by the shortcut must lead back to Extras, not to the first
    // page.
    window->key("ctrl-,");
    EXPECT_TRUE(window->text_of("settings-page").starts_with("Extras")) << "the one shown last";
}

// The search and docs/settings.md send people there.
TEST_F(SettingsTest, EachSettingShowsOnItsPage) {
    connect_provider();
    open();
    for (const background::Preference& each : background::preferences()) {
        // A preference without a page has no row to look for. The others are found by "pref/" and
        // their key, so a new preference fails here until its page shows it.
        if (each.page.empty()) continue;
        open_page(each.page);
        EXPECT_NE(window->find("pref/" + std::string(each.key)), nullptr)
            << each.key << " has no row on the page " << each.page;
    }
}

TEST_F(SettingsTest, ASwitchIsFoundByItsNameAndCountsAtOnce) {
    connect_provider();
    open();
    open_page("about");
    ASSERT_TRUE(window->click("settings-search"));
    // Odd capitals and a part of the name are enough for a match. While words stand in the search,
    // the list of pages gives way to what was found, so the entry for About is gone.
    window->type("SOUND when");
    EXPECT_EQ(window->find("nav-s-about"), nullptr);
    ASSERT_TRUE(window->click("found/sound"));
    ASSERT_TRUE(window->click("notif"));  // the page stands where both can be seen
    EXPECT_TRUE(store->flag("notifications"));
    EXPECT_EQ(window->text_of("settings-notice"), "Notifications on");
    EXPECT_TRUE(window->click("notif"));
    EXPECT_FALSE(store->flag("notifications"));
    open_page("about");
    EXPECT_EQ(window->find("settings-notice"), nullptr) << "of another page";
    // The words typed before are still in the search, so enter alone opens the page of the match,
    // General.
    ASSERT_TRUE(window->click("settings-search"));
    window->key("enter");
    EXPECT_TRUE(window->text_of("settings-page").starts_with("General"));
    // Escape empties the search and brings the list of pages back.
    window->key("escape");
    EXPECT_NE(window->find("nav-s-about"), nullptr);
    // These words name things on a page and not the page itself; the result has to say which page
    // holds them.
    for (auto [word, page] : {std::pair("telegram", "Connectors"), {"proxy", "General"}}) {
        window->type(word);
        EXPECT_TRUE(window->text_of("settings-list").contains(page)) << word;
        window->key("escape");
    }
    window->type("no such thing");
    EXPECT_TRUE(window->text_of("settings-list").contains("No matches"));
    // The first escape clears the words, the second leaves the settings.
    window->key("escape");
    window->key("escape");
    EXPECT_EQ(window->find("settings-list"), nullptr) << "nothing is written there";
}

TEST_F(SettingsTest, WhoAddsAKeyForOpenAiIsAskedForThatAlone) {
    connect_provider();
    open();
    open_page("providers");
    ASSERT_TRUE(window->click("key-codex"));
    // Builds the tree once, so that the key field opened by the click is there before the typing
    // starts.
    window->tree();
    window->type("sk-mine-12345678");
    window->key("enter");
    EXPECT_TRUE(sees("settings-notice", "Key saved on this device"));
    const std::string settings = home.read(".zelk/settings.json");
    // The address is filled in without being asked for, and the key must not end up in
    // settings.json beside it.
    EXPECT_TRUE(settings.contains("https://api.openai.com/v1")) << settings;
    EXPECT_FALSE(settings.contains("sk-mine")) << settings;
}

TEST_F(SettingsTest, AKeyThatItsProviderRefusesLeavesTheOneBefore) {
    // A new key is tried by asking the provider for its models, so a 401 here is a refusal of the
    // key.
    model.serve("/keyed/models",
                [](const http::ServerRequest&, http::Responder& out) { out.reply(401, {}, "{}"); });
    // The provider gets its key by a command, and the key itself lies in keys.json. Both files are
    // written before the window opens, so there is an older key to lose.
    home.write(".zelk/settings.json",
               R"({"providers":{"mine":{"protocol":"openai-chat-completions","base_url":")" +
                   model.url("/keyed") +
                   R"(","auth":{"type":"command","command":["zelk","provider-key","mine"]}}}})");
    home.write(".zelk/keys.json", R"({"mine":"sk-right"})");
    open();
    open_page("providers");
    ASSERT_TRUE(window->click("key-mine"));
    window->tree();
    window->type("sk-wrong");
    window->key("enter");
    EXPECT_TRUE(sees("settings-notice", "mine refuses this key."));
    EXPECT_NE(window->find("key-save"), nullptr) << "the field is still there";
    // The refused key must not have replaced the old one, which would cut off a provider that
    // worked.
    EXPECT_TRUE(saved("keys.json").contains("sk-right"));
}

// What becomes of a key is told and done, whatever the person does meanwhile.
TEST_F(SettingsTest, AKeyIsTriedToItsEndWhileThePersonGoesOn) {
    // Shared with the server's handlers, which run beside the test, hence atomic.
    std::atomic<bool> answers = false;
    std::atomic<int> listed = 0;
    model.serve("/slow/models", [&](const http::ServerRequest& request, http::Responder& out) {
        const bool right = request.header("authorization") == "Bearer sk-right";
        // Only requests with the right key are counted. A wrong key leaves the count at 0 and
        // waits for answers; the first right one makes it 1 and is answered at once; the second
        // makes it 2 and waits again. So the test can hold up either the check of a key or the
        // listing that follows it.
        listed += right;  // once to try the key, then for a model
        while (listed != 1 && !answers && out.wait(std::chrono::milliseconds(5))) continue;
        out.reply(right ? 200 : 401, {}, R"({"data":[{"id":"tiny"}]})");
    });
    // Takes whichever key it is given and refuses only a request without one, and never waits.
    model.serve("/quick/models", [](const http::ServerRequest& request, http::Responder& out) {
        out.reply(request.header("authorization").empty() ? 401 : 200, {}, R"({"data":[{"id":"tiny"}]})");
    });
    std::string providers;
    // Doubled braces are literal ones to fmt. The comma goes before each provider but the first,
    // so the pieces join into one JSON object.
    for (const char* id : {"slow", "quick"})
        providers += fmt::format(
            R"({}"{}":{{"protocol":"openai-chat-completions","base_url":"{}","auth":{{"type":"command",)"
            R"("command":["zelk","provider-key","{}"]}}}})",
            providers.empty() ? "" : ",", id, model.url("/" + std::string(id)), id);
    home.write(".zelk/settings.json", R"({"providers":{)" + providers + "}}");
    open();
    auto save = [&](const std::string& id, std::string_view typed) {
        open_page("providers");
        ASSERT_TRUE(window->click("key-" + id));
        window->tree();
        window->type(typed);
        window->key("enter");
    };
    // The check hangs while the person leaves the settings. Its refusal must then show in the main
    // window's notice, not in that of the settings page.
    save("slow", "sk-wrong");
    ASSERT_TRUE(window->click("nav-back-app"));
    answers = true;
    EXPECT_TRUE(sees("notice", "slow refuses this key."));

    // Has to be set back before the next key is saved, or its second request would not wait.
    answers = false;
    save("slow", "sk-right");
    // At 2 the key has been accepted and the listing for a model is under way, which is the moment
    // to start on another provider.
    ASSERT_TRUE(window->wait_for([&] { return listed == 2; }));
    save("quick", "sk-other");
    // The quick provider gets its model while the slow one still waits, so one doesn't hold up the
    // other.
    EXPECT_TRUE(window->wait_for([&] { return saved("settings.json").contains(R"("quick":"tiny")"); }));
    answers = true;
    // The slow one must still be finished after the page has turned to another provider's key.
    EXPECT_TRUE(window->wait_for([&] { return saved("settings.json").contains(R"("slow":"tiny")"); }));
}

TEST_F(SettingsTest, AProviderCountsThatIsConnectedInATerminal) {
    open();
    // Makes sure that the window has noticed the lack of a provider, so that what follows tests
    // the change and not a provider found at the start.
    ASSERT_TRUE(window->wait_for([&] { return std::as_const(main->app).provider_missing; }));
    connect_provider();
    // The change to the files has been noticed, but the window takes it in only with the next
    // tree, so the message must come after that.
    ASSERT_TRUE(window->wait_for([&] { return std::as_const(main->app).settings_changes > 0; }));
    window->tree();  // takes them
    model.add({.text = "Good morning."});
    say("please look at the files");
    EXPECT_TRUE(sees("main", "Good morning."));
}

TEST_F(SettingsTest, ColoursShowInEveryWindow) {
    connect_provider();
    open();
    open_page("appearance");
    ASSERT_TRUE(window->click("tc-sky"));
    // Compares the window's real fill with a theme built from the store, so the choice has to be
    // both saved and drawn.
    EXPECT_EQ(window->tree().look.fill, build_theme(*store, true).panel);
    EXPECT_FALSE(build_theme(*store, true).dark);
    // Another window, which is a process of its own, chooses again.
    auto other = background::AppStore::open(home / ".zelk");
    // A second store on the same folder stands in for that process. The window learns of its
    // change by itself, some time later, hence the wait.
    ASSERT_TRUE(other->set_text("theme", "moss"));
    EXPECT_TRUE(
        window->wait_for([&] { return window->tree().look.fill == build_theme(*other, true).panel; }));
    ASSERT_TRUE(window->click("cr-accent"));
    ASSERT_TRUE(window->click("pk-accent-df3a3a"));
    // A colour of one's own lies over the theme and doesn't rename it: the name stays moss while
    // the accent becomes df3a3a.
    EXPECT_EQ(theme_name(*store), "moss") << "only its accent is another one";
    EXPECT_EQ(build_theme(*store, true).accent, ui::rgb(0xdf3a3a));
    ASSERT_TRUE(window->click("cr-text"));
    EXPECT_EQ(window->find("pk-accent-df3a3a"), nullptr) << "one grid at a time";
}

TEST_F(SettingsTest, APictureLiesBehindThePages) {
    connect_provider();
    // Eight by eight pixels of four bytes make a real picture; the other file has the right ending
    // but no picture in it, so the ending alone can't get it accepted.
    home.write("flat.png", ui::Image::from_bgra(8, 8, std::string(8 * 8 * 4, '\x7f')).png());
    home.write("fake.png", "no picture");
    open();
    open_page("appearance");
    // The answer has to be ready before the click, which is what asks for the file.
    auto choose = [&](const std::string& file) {
        application->answer_next_question({file});
        EXPECT_TRUE(window->click("bgimg-pick"));
    };
    choose(home / "fake.png");
    EXPECT_TRUE(sees("settings-notice", "Choose a PNG, JPEG, WebP or GIF image"));
    choose(home / "flat.png");
    EXPECT_TRUE(sees("settings-page", "flat.png"));
    // The setting names a file in the app's own folder and not the one that was picked, so the
    // picture doesn't depend on where the person keeps theirs.
    EXPECT_EQ(store->text("bg_image"), home / ".zelk/backgrounds/flat.png");
    ASSERT_TRUE(window->click("bgimg-remove"));
    EXPECT_FALSE(window->text_of("settings-page").contains("flat.png"));
}

TEST_F(SettingsTest, ATokenThatTelegramDoesntKnowStartsNoBot) {
    // Plays Telegram on this machine and refuses whatever it is asked, as happens with an unknown
    // token.
    const auto telegram = *http::Server::start([](const http::ServerRequest&, http::Responder& out) {
        out.reply(401, {}, R"({"ok":false,"description":"Unauthorized"})");
    });
    // Must be set before the bot is started and stay until the test ends, so that the token is
    // tried against the local server.
    const test::TempEnvironment origin{"ZELK_TEST_TELEGRAM_ORIGIN",
                                       ("http://127.0.0.1:" + std::to_string(telegram->port())).c_str()};
    connect_provider();
    home.write(".zelk/telegram.json", R"({"token":"9:old","owner":"42","enabled":false})");
    open();
    open_page("connectors");
    ASSERT_TRUE(window->click("telegram-setup"));
    ASSERT_TRUE(window->click("tg-start"));
    EXPECT_TRUE(sees("settings-notice", "Check bot token, network and webhook settings"));
    // After the refusal nothing may look or be saved as running: there is no button to stop the
    // bot, and the file doesn't say that it is enabled.
    EXPECT_EQ(window->find("tg-stop"), nullptr);
    EXPECT_FALSE(saved("telegram.json").contains(R"("enabled":true)"));
}

TEST_F(SettingsTest, TheProxyIsKeptBesideWhatElseTheFileHolds) {
    connect_provider();
    home.write(".zelk/desktop.json", R"({"other":1,"proxy":{"url":"http://old:1","noProxy":"here"}})");
    open();
    open_page("general");
    // The capital scheme is refused, whereas the spaces around the next address are merely
    // trimmed.
    EXPECT_FALSE(save_network({"HTTP://new:1", ""}));
    EXPECT_TRUE(save_network({" socks5://new:1 ", "here, there"}));
    // Compares the whole file, so a lost or changed "other" would show as well as a wrong proxy.
    EXPECT_EQ(saved("desktop.json"),
              R"({"other":1,"proxy":{"url":"socks5://new:1","noProxy":"here, there"}})");
    // Goes away and back so that the page takes up the address just saved, which it had not seen
    // when it was first opened.
    open_page("about");
    open_page("general");
    ASSERT_TRUE(window->click("proxy-save"));
    EXPECT_TRUE(sees("settings-notice", "can't use this proxy"));
    // A file that can't be parsed is left as it is, even when the proxy is only being cleared,
    // because writing it anew would drop whatever else it held.
    home.write(".zelk/desktop.json", "{broken");
    EXPECT_FALSE(save_network({"", ""}));
    EXPECT_EQ(saved("desktop.json"), "{broken");
}

TEST_F(SettingsTest, TheCacheIsClearedButForWhatIsInUse) {
    connect_provider();
    home.write("mine.txt", "mine");
    // 3 << 20 is 3145728 bytes, which the notice gives as 3.0 MB: it counts 1048576 bytes to the
    // megabyte, as a million would give 3.1.
    home.write(".zelk/cache/shots/deep/one.png", std::string(3 << 20, 'x'));
    home.write(".zelk/cache/open.png", "x");
    // The link leads out of the cache. Clearing may remove the link but must not follow it, so
    // mine.txt has to keep its text.
    ASSERT_EQ(::symlink((home / "mine.txt").c_str(), (home / ".zelk/cache/link").c_str()), 0);
    open();
    // Held open until the test ends, which is what marks the file as in use and keeps it from
    // being cleared.
    const Fd used(::open((home / ".zelk/cache/open.png").c_str(), O_RDONLY));
    open_page("general");
    ASSERT_TRUE(window->click("cache-clear"));
    EXPECT_TRUE(sees("settings-notice", "Cleared 3.0 MB of cache"));
    EXPECT_EQ(home.read("mine.txt"), "mine");
    EXPECT_EQ(home.read(".zelk/cache/open.png"), "x");
    // The emptied folders go too, not just the files in them.
    EXPECT_NE(::access((home / ".zelk/cache/shots").c_str(), F_OK), 0);
}

TEST_F(SettingsTest, ProvidersAreAddedAndRemovedInPlace) {
    open();
    open_page("providers");
    ASSERT_TRUE(window->click("provider-search"));
    // Finds Mistral whatever the capitals, and hides the providers that don't match.
    window->type("mIsTr");
    EXPECT_FALSE(window->text_of("settings-page").contains("DeepSeek"));
    ASSERT_TRUE(window->click("preset-mistral"));
    EXPECT_TRUE(sees("settings-page", "no key yet"));
    // Enter in the empty field does nothing: neither an error nor an empty key is the result.
    window->key("enter");
    EXPECT_EQ(window->find("settings-notice"), nullptr) << "nothing was typed";
    window->type("msk-123456789");
    window->key("enter");
    // The page shows just the last four characters of the key, 6789 here, while keys.json holds it
    // whole and settings.json not at all.
    EXPECT_TRUE(sees("settings-page", "api.mistral.ai/v1  ·  key …6789"));
    EXPECT_TRUE(saved("keys.json").contains("msk-123456789"));
    EXPECT_FALSE(saved("settings.json").contains("msk-"));
    // Removing takes two clicks, the second on a button that the first brings up. The key must go
    // with the provider.
    ASSERT_TRUE(window->click("ib-rm-provider-mistral"));
    ASSERT_TRUE(window->click("rm-provider-mistral"));
    EXPECT_TRUE(sees("settings-notice", "Provider removed"));
    EXPECT_FALSE(saved("keys.json").contains("msk-123456789"));
}

TEST_F(SettingsTest, SomebodySignsInFromARowWithACode) {
    test::SignInServer people(model);
    people.set_device_life(std::chrono::seconds(600), std::chrono::seconds(0));
    // TempEnvironment holds for as long as it lives, so these must outlast the loop. A list builds
    // each one in place and never moves it, as a growing vector would.
    std::list<test::TempEnvironment> places;
    // Splits "NAME=value" at the first equals sign, so a value may contain more of them.
    for (const std::string& one : people.environment())
        places.emplace_back(one.substr(0, one.find('=')).c_str(), one.substr(one.find('=') + 1).c_str());
    // A small script takes the place of xdg-open and writes down the address it is given. It
    // writes to another name and renames at the end, so once the file exists it is complete and
    // can be read without a race.
    const std::string opened = home / "opened";
    ::chmod(home.write("bin/xdg-open", "#!/bin/sh\nprintf %s \"$1\" > " + opened + ".new; mv " + opened +
                                           ".new " + opened + "\n")
                .c_str(),
            0755);
    // The test's bin folder comes first, so its xdg-open is found before a real one; the other two
    // are there for sh and mv.
    const test::TempEnvironment path("PATH", (home / "bin:/usr/bin:/bin").c_str());
    open();
    open_page("providers");
    ASSERT_TRUE(window->click("in-copilot"));
    EXPECT_TRUE(sees("settings-notice", "on GitHub. It is copied."));
    // The notice says that the code is copied, so the clipboard must hold the very code that it
    // shows.
    EXPECT_TRUE(window->text_of("settings-notice").contains(application->clipboard_text()));
    ASSERT_TRUE(window->wait_for([&] { return ::access(opened.c_str(), F_OK) == 0; }));
    (void)test::browse(home.read("opened"));
    EXPECT_TRUE(sees("settings-notice", "Account updated"));
    EXPECT_TRUE(sees("provider/copilot", "Signed in"));
    ASSERT_TRUE(window->click("out-copilot"));
    EXPECT_TRUE(sees("provider/copilot", "Not signed in"));
}

TEST_F(SettingsTest, WhatAnotherProgramDoesToTheProvidersShowsAtOnce) {
    connect_provider();
    open();
    open_page("providers");
    // Replaces the whole file from outside, without a click or a reload in the window.
    home.write(".zelk/settings.json", R"({"providers":{"theirs":{"protocol":"openai-chat-completions"}}})");
    EXPECT_TRUE(window->wait_for([&] { return window->find("provider/theirs") != nullptr; }));
}

TEST_F(SettingsTest, AProviderOfOnesOwnBeginsWithAModelThatItLists) {
    open();
    open_page("providers");
    ASSERT_TRUE(window->click("provider-search"));
    window->type("nothing like it");
    ASSERT_TRUE(window->click("add-provider"));
    // Types a name that a built-in provider already has, moves on by two tabs to the address and
    // then switches off the need for a key.
    window->type("grok");
    window->key("tab");
    window->key("tab");
    window->type(model.url("/v1"));
    ASSERT_TRUE(window->click("needs-key"));
    ASSERT_TRUE(window->click("add-save"));
    EXPECT_TRUE(sees("settings-notice", "That name is taken by a built-in provider"));
    ASSERT_TRUE(window->click("add-cancel"));
    ASSERT_TRUE(window->click("add-provider"));
    // Cancelling kept what was typed, and the name has the focus again, so this makes "grok" into
    // "grok-2", which is free.
    window->type("-2");  // the rest is still there
    ASSERT_TRUE(window->click("add-save"));
    // No model was typed, so one can get into the settings only from the list that the provider's
    // server gives.
    EXPECT_TRUE(window->wait_for([&] {
        auto settings = json::Document::parse(saved("settings.json"));
        return settings && !(*settings)["models"]["grok-2"].text().empty();
    })) << saved("settings.json");
    EXPECT_EQ(json::Document::parse(saved("settings.json")).value()["provider"].text(), "grok-2")
        << "there was none that could be used";
}

TEST_F(SettingsTest, TheLanguageChangesWhileTheWindowRuns) {
    connect_provider();
    open();
    open_page("general");
    ASSERT_TRUE(window->click("chip-language"));
    ASSERT_TRUE(window->click("lang-fr"));
    EXPECT_EQ(interface_language(), "fr");
    EXPECT_TRUE(sees("chip-language", "Français"));
    ASSERT_TRUE(window->click("chip-language"));
    // The language belongs to the whole process, so it must be English again at the end, or later
    // tests that look for English texts would fail.
    ASSERT_TRUE(window->click("lang-en"));
    EXPECT_EQ(interface_language(), "en");
}

TEST_F(SettingsTest, WhatIsSwitchedOffDoesNothing) {
    connect_provider();
    open();
    ASSERT_TRUE(store->change([](background::StoreEdit& edit) {
        // The same prompt stands twice, at 0 and 2, and another begins with blank lines.
        edit.set_list("saved_prompts", {"Write tests", "\n\nRead it", "Write tests"});
    }));
    open_page("extras");
    // Deleting goes by the text and not by the place: removing the first takes its double too and
    // leaves only the middle one.
    ASSERT_TRUE(window->click("prompt-del-0"));
    EXPECT_EQ(store->list("saved_prompts"), std::vector<std::string>{"\n\nRead it"});
    EXPECT_TRUE(sees("settings-page", "Read it"));
    ASSERT_TRUE(window->click("extra-prompts"));
    EXPECT_FALSE(window->text_of("settings-page").contains("Read it"));
    // With the extra switched off, its shortcut must open nothing, besides its prompts being gone
    // from the page.
    window->key("ctrl-shift-s");
    EXPECT_EQ(window->find("palette"), nullptr);
}

TEST_F(SettingsTest, TheRouteHoldsModelsInTheOrderOfTheirClicks) {
    connect_provider();
    open();
    // The models to choose from are known only once there is a chat, so the test waits for one.
    ASSERT_TRUE(window->wait_for([&] { return current_thread(std::as_const(main->app)) != nullptr; }));
    open_page("general");
    ASSERT_TRUE(window->click("route-on"));
    // Written straight to the store: a model that nobody offers and a number. The list read back
    // later has the unknown model but not the 5.
    ASSERT_TRUE(store->set_pref("route", R"(["gone/model",5])"));
    ASSERT_TRUE(window->wait_for([&] { return window->find("route-add/local/tiny") != nullptr; }));
    ASSERT_TRUE(window->click("route-add/local/tiny"));
    EXPECT_EQ(store->list("route"), (std::vector<std::string>{"gone/model", "local/tiny"}));
    // Moving row 1 up puts local/tiny first and gone/model second, so removing row 1 then takes
    // gone/model. The places in the ids are those after the last change.
    ASSERT_TRUE(window->click("ib-route-up-1"));
    ASSERT_TRUE(window->click("route-rm-1"));
    EXPECT_EQ(store->list("route"), std::vector<std::string>{"local/tiny"});
}

TEST_F(SettingsTest, SkillsComeFromAFolderAndGoToTheTrash) {
    connect_provider();
    home.write("deploy/SKILL.md", "---\nname: deploy\ndescription: Ships it.\n---\nShip.");
    // A folder without SKILL.md, to be refused.
    home.write("empty/notes.txt", "");
    open();
    open_page("skills");
    ASSERT_TRUE(window->click("ext-subtab-1-1"));
    auto add = [&](const std::string& name) {
        application->answer_next_question({home / name});
        EXPECT_TRUE(window->click("add-skill"));
    };
    add("empty");
    EXPECT_TRUE(sees("settings-notice", "That folder has no SKILL.md"));
    add("deploy");
    EXPECT_TRUE(sees("settings-page", "Ships it."));
    // The second try is refused by the skill's name, and the installed one stays as it was.
    add("deploy");
    EXPECT_TRUE(sees("settings-notice", "A skill named deploy is already installed"));
    ASSERT_TRUE(window->click("ib-rm-skill-0"));
    EXPECT_TRUE(window->wait_for([&] { return !window->text_of("settings-page").contains("Ships it."); }));
    // Only the installed copy was removed; the folder that it came from still has its file.
    EXPECT_EQ(home.read("deploy/SKILL.md").substr(0, 3), "---");
}

}  // namespace
}  // namespace zelk::app
