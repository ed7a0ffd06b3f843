// The first start, without a screen: in front of real engines, and of people's accounts.
#include "app/onboarding/onboarding.h"

#include <gtest/gtest.h>

#include "app/assets/assets.h"
#include "app/state/app.h"
#include "app/state/page.h"
#include "app/window/open_window.h"
#include "background/notes/memories.h"
#include "base/test_switches.h"
#include "tests/sign_in_server/signed_in_home.h"
#include "ui/application.h"

namespace zelk::app {
namespace {

// Every test works in a folder of its own, which stands for the home, the settings and the
// project. open() starts the whole application on it without a screen, and close() ends it while
// the folder stays, so a test can open again and find what was kept. Files that must be there at
// the start are written before open().
class FirstStart : public testing::Test {
protected:
    void open() {
        store = background::AppStore::open(accounts.folder / "state");
        // Notifications start as off, so that the one click on the switch, which writes the
        // opposite of what it shows, has to end at on.
        for (const char* off : {"sound", "notifications"}) (void)store->set_flag(off, false);
        (void)store->set_text("last_cwd", accounts.folder / "work");
        application = *ui::Application::start({.headless = true, .asset = asset});
        main = open_main_window(*application, *store);
        window = application->windows()[0];
    }
    // The app is stopped while its window and store still exist, and the store goes last because
    // the main window was opened on it. A second call does no harm: TearDown comes after tests
    // that have closed by themselves.
    void close() {
        if (main) stop_app(main.cell().value.app);
        window.reset();
        main = {};
        application.reset();
        store.reset();
    }
    void SetUp() override {
        accounts.folder.write("work/a.txt", "");
        // The desktop's opener, which only writes down where it was sent.
        opener =
            accounts.folder.write("bin/xdg-open", "#!/bin/sh\nprintf %s \"$1\" > \"${0%/*}/../opened\"\n");
        ASSERT_EQ(::chmod(opener.c_str(), 0700), 0);
        // Our bin goes in front, so that this opener is found before the one of the desktop.
        path.emplace("PATH", (accounts.folder / "bin:" + std::getenv("PATH")).c_str());
    }
    void TearDown() override { close(); }

    // Waits for the words, since much of it arrives later from servers. On failure it tells what
    // stood there instead, and the result lets the caller stop.
    bool sees(std::string_view words) {
        const bool found = window->wait_for([&] { return window->text_of("onboarding").contains(words); });
        if (!found) ADD_FAILURE() << words << " isn't in: " << window->text_of("onboarding");
        return found;
    }
    // The shell makes the file before it writes to it, so an empty one counts as not there yet.
    // The result is empty if nothing came in time.
    std::string opened() {
        std::string address;
        window->wait_for([&] { return !(address = accounts.folder.read("opened")).empty(); });
        return address;
    }

    test::SignedInHome accounts;
    std::string opener;
    std::optional<test::TempEnvironment> path;
    // HOME points into the folder of accounts, so accounts has to be declared, and with that
    // built, before it.
    test::TempEnvironment home{"HOME", accounts.folder.path().c_str()}, key{"SORVANE_API_KEY", nullptr};
    std::unique_ptr<background::AppStore> store;
    std::unique_ptr<ui::Application> application;
    ui::Entity<MainWindow> main;
    std::shared_ptr<ui::Window> window;
};

TEST_F(FirstStart, LeadsFromNothingToAnAnswer) {
    open();
    ASSERT_TRUE(window->click("ob-start"));
    ASSERT_TRUE(sees("Skip for now"));
    ASSERT_TRUE(window->click("ob-p-copilot"));
    const std::string page = opened();
    EXPECT_TRUE(page.ends_with(application->clipboard_text())) << "the code is there to be pasted";
    // Plays the person who opens the page and agrees; only then can the card say that it is
    // connected.
    EXPECT_EQ(test::browse(page).status, 200);
    ASSERT_TRUE(sees("Connected"));
    ASSERT_TRUE(sees("Continue"));
    ASSERT_TRUE(window->click("ob-next"));

    ASSERT_TRUE(window->click("ob-th-light"));
    // The theme holds from the click on, before the step is left.
    EXPECT_FALSE(ui::Context().theme().dark);
    ASSERT_TRUE(window->click("ob-next"));
    // Two roles one after the other: the second has to replace the note of the first, so a single
    // one is expected below.
    for (const char* role : {"ob-role-developer", "ob-role-founder"}) ASSERT_TRUE(window->click(role));
    ASSERT_TRUE(window->click("ob-notify"));
    ASSERT_TRUE(window->click("ob-next"));
    ASSERT_TRUE(sees("Ready to build"));
    ASSERT_TRUE(window->click("ob-cover-later"));
    EXPECT_EQ(store->text("profile_role"), "founder");
    const auto notes = store->in_database(background::load_memories);
    ASSERT_TRUE(notes && notes->size() == 1);
    EXPECT_EQ(notes->front().content, "Role: Founder or indie maker");
    EXPECT_TRUE(store->flag("notifications"));

    ASSERT_TRUE(window->wait_for([&] { return current_thread(std::as_const(main->app)) != nullptr; }));
    window->type("hello");
    const auto is_sent = [&] {
        window->key("enter");  // "Send again in a moment", it may say: it hears of the role first
        return !window->text_of("transcript").empty();
    };
    ASSERT_TRUE(window->wait_for(is_sent));
    EXPECT_TRUE(window->wait_for([&] { return window->text_of("transcript").contains("hi"); }))
        << window->text_of("main");
}

TEST_F(FirstStart, IsSkippedForGoodAndLiesOverAllElse) {
    open();
    window->key("ctrl-,");
    EXPECT_EQ(main->app.page_over.kind, Page::Kind::task) << "no key reaches what lies below";
    ASSERT_TRUE(window->click("ob-start"));
    // From the step of the model back to the cover, which has its own button for later.
    ASSERT_TRUE(window->click("ob-back"));
    ASSERT_TRUE(window->click("ob-cover-later"));
    EXPECT_EQ(window->find("onboarding"), nullptr);
    window->key("ctrl-[");
    EXPECT_EQ(window->find("onboarding"), nullptr);
    // The same folder is opened a second time, to see that the end was written down and not just
    // remembered by the window.
    close();
    open();
    EXPECT_EQ(window->find("onboarding"), nullptr);
}

TEST_F(FirstStart, TakesAKeyAndSaysWhatIsWrongWithIt) {
    open();
    ASSERT_TRUE(window->click("ob-start"));
    ASSERT_TRUE(window->click("ob-p-mistral"));
    ASSERT_TRUE(sees("API key for Mistral"));
    ASSERT_TRUE(window->click("ob-key-save"));
    ASSERT_TRUE(sees("The key is empty"));
    // Typed without a click into the field: it must still have the focus after the empty key was
    // refused.
    window->type("sk-1234");
    window->key("enter");
    ASSERT_TRUE(sees("Key saved on this device"));
    ASSERT_TRUE(sees("Connected"));
    // Only the key panel has these words, so this says that it has closed.
    EXPECT_FALSE(window->text_of("onboarding").contains("API key for"));
}

TEST_F(FirstStart, TakesTheKeyOfWhoseAccountThisBuildDoesNotKnow) {
    const test::TempEnvironment unknown(test_switch_name(TestSwitch::grok_issuer), nullptr);
    open();
    // Enter alone has to lead from the cover to the providers.
    window->key("enter");  // without the mouse
    // The list of offers names grok. The card for xai comes from the exchange in offers(), for a
    // provider that can't be signed in to here.
    ASSERT_TRUE(window->click("ob-p-xai"));
    window->type("xai-1234");
    window->key("enter");
    ASSERT_TRUE(sees("No list of models came from xAI"));
    EXPECT_FALSE(window->text_of("onboarding").contains("Connected")) << "no turn can begin with it";
    EXPECT_TRUE(accounts.folder.read("state/settings.json").contains(R"("provider":"xai")"));
    // Escape does not end the first start: sees() reads only from its own pages.
    window->key("escape");
    ASSERT_TRUE(sees("Set up later"));
}

TEST_F(FirstStart, SaysThatAServerOnThisComputerMustRun) {
    // The provider is in the settings before the start but has no model, so the click takes the
    // way in connect() that looks for one without adding the provider again.
    accounts.folder.write("state/settings.json",
                          R"({"providers":{"lmstudio":{"base_url":"http://127.0.0.1:1/v1",)"
                          R"("protocol":"openai-chat-completions","auth":{"type":"none"}}}})");
    open();
    ASSERT_TRUE(window->click("ob-start"));
    ASSERT_TRUE(window->click("ob-p-lmstudio"));
    EXPECT_TRUE(sees("LM Studio lists no model. Start its server"));
}

TEST_F(FirstStart, BeginsNewSettingsWhereTheOldOnesCannotBeRead) {
    // Cut off after the colon, so it is no JSON. The providers then come with a box above them,
    // whose button must make room for new settings.
    accounts.folder.write("state/settings.json", R"({"theme": )");
    open();
    ASSERT_TRUE(window->click("ob-start"));
    ASSERT_TRUE(sees("The settings can't be read"));
    ASSERT_TRUE(window->click("settings-aside"));
    ASSERT_TRUE(window->click("ob-p-lmstudio"));
    EXPECT_TRUE(window->wait_for(
        [&] { return accounts.folder.read("state/settings.json").contains(R"("provider":"lmstudio")"); }));
}

}  // namespace
}  // namespace zelk::app
