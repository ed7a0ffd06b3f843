/*
 * Drives the whole window against a program that plays the browser, and checks what a person sees
 * in the panel, what lands in the composer and what a scripted model gets back from its tools.
 * Tests change the app inside main.update and then wait for the window to follow, since pages and
 * tool calls finish in their own time. A task's page is looked up in TaskPages by the thread's id,
 * so it lives on while the panel is hidden. Browser::of_window() outlives a single test, which is
 * why the fixture sets its program and puts it back.
 */
#include "app/browser/browser_tab.h"

#include <fmt/format.h>
#include <sys/stat.h>

#include "app/browser/chromium.h"
#include "app/panel/panel.h"
#include "app/state/links.h"
#include "app/state/transcript.h"
#include "app/window/window_test.h"
#include "base/files/file.h"
#include "tests/built_program.h"
#include "tests/prepared_home.h"

namespace zelk::app {
namespace {

// The whole window with a program that plays the browser.
class BrowserTab : public MainWindowTest {
protected:
    void SetUp() override {
        // Set before a test opens a page, so that no installed browser is started in its place.
        Browser::of_window().use(test::built_program("browser_server"));
        connect_provider();
    }
    void TearDown() override {
        MainWindowTest::TearDown();
        Browser::of_window().use(find_chromium());  // as other tests expect it
    }
    void begin() {
        open();
        // Tests dereference current_thread() right after this, so they can't go on while it is
        // still null.
        ASSERT_TRUE(window->wait_for([&] { return current_thread(std::as_const(main->app)) != nullptr; }));
    }
    void settle() { window->pass_time(std::chrono::milliseconds(300)); }
    std::string written() { return main->app.composer.text; }
};

TEST_F(BrowserTab, AServerOfTheTaskIsShownClickedAndPointedAt) {
    begin();
    main.update([](MainWindow& in, Cx& cx) {
        ThreadState& thread = *current_thread(in.app);
        add_item(thread, UserMessage{"start it"});
        add_item(thread, ToolCallItem{
                             .id = "1", .status = "completed", .output_text = "on http://0.0.0.0:3000/shop"});
        // The items went straight into the state, so the window has to be told that there is
        // something new to draw.
        cx.notify();
    });
    ASSERT_TRUE(window->wait_for([&] { return window->find("tb-preview") != nullptr; }));
    ASSERT_TRUE(window->click("tb-preview"));
    settle();
    EXPECT_TRUE(window->wait_for([&] { return !window->find("pv-loading"); }));
    const auto page = TaskPages::of_window().of(main->app.current_thread_id).page;
    ASSERT_TRUE(page && window->wait_for([&] { return bool(page->now()->picture); }));

    ASSERT_TRUE(window->click("pv-console"));
    // Measured once the console is open, so any room that it takes is already gone from the box
    // that the points below are counted from.
    const ui::Box place = *window->box_of("pv-viewport");
    // The page must get its own coordinates, not the window's: place.x + 20 and place.y + 30
    // arrive as 20 and 30.
    window->press({place.x + 20, place.y + 30});
    window->release({place.x + 20, place.y + 30});
    EXPECT_TRUE(sees("pv-con", "[log] mousePressed 20 30"));
    window->wheel({place.x + 20, place.y + 30}, {0, -3});
    EXPECT_TRUE(sees("pv-con", "[log] mouseWheel 20 84"));
    // The key reaches the page because the press above gave it the focus. It arrives as a wheel
    // event at half the viewport's width, not where the pointer was.
    window->key("down");
    EXPECT_TRUE(sees("pv-con", fmt::format("[log] mouseWheel {} 40", static_cast<double>(place.width / 2))));

    ASSERT_TRUE(window->click("pv-inspect"));
    ASSERT_TRUE(window->click("pv-viewport"));
    // Waits for the words and the attachment together, as one may be there before the other.
    EXPECT_TRUE(window->wait_for([&] {
        return written() == "Inspecting `div.card.wide` on http://localhost:3000/shop: " &&
               main->app.composer.attached_paths.size() == 1;
    })) << written();
    EXPECT_TRUE(read_file(main->app.composer.attached_paths.at(0), 1 << 20));

    // Sent there on the page itself, not through TaskPages, and the prompt expected below still
    // names /shop.
    page->open("http://localhost:3000/flood");
    EXPECT_TRUE(sees("pv-console", "50000"));
    // click() fails while the button isn't there, so the wait repeats it until it has worked once.
    ASSERT_TRUE(window->wait_for([&] { return window->click("pv-fix-errs"); }));
    EXPECT_TRUE(
        written().starts_with("Inspecting `div.card.wide` on http://localhost:3000/shop: \n"
                              "Diagnose the first root cause on http://localhost:3000/shop. Treat"))
        << written();
    EXPECT_TRUE(written().contains(" check.\nFile: console\n```\n[error] ")) << "no words of the person's";
    EXPECT_TRUE(written().ends_with("\n[error] line 99998\n```"));
    ASSERT_TRUE(window->click("pv-clear-con"));
    EXPECT_TRUE(sees("pv-con", "No console output yet"));

    // Hidden, it draws no more; another task has a page of its own.
    window->key("ctrl-j");
    settle();
    // Read after settling, so that a picture still under way when the panel closed is already
    // counted.
    const uint64_t drawn = page->now()->pictures;
    page->click(1, 1);
    // The console was cleared, and one click writes two lines. Their arrival shows that the hidden
    // page still works, so the unchanged count means that it isn't drawn, not that it has died.
    EXPECT_TRUE(window->wait_for([&] { return page->now()->console.size() == 2; }));
    EXPECT_EQ(page->now()->pictures, drawn);
    window->key("ctrl-j");
    window->key("ctrl-n");
    EXPECT_TRUE(sees("browser-tab", "No dev server detected yet"));
}

// A password typed into the page's field must not become a prompt.
TEST_F(BrowserTab, WhatIsTypedIntoThePageGoesNowhereElse) {
    begin();
    main.update([](MainWindow& in, Cx& cx) { open_in_browser(in, cx, "http://localhost:3000/sign-in"); });
    // The click gives the page the keys; without it the typing would test nothing.
    ASSERT_TRUE(window->wait_for([&] { return window->click("pv-viewport"); }));
    window->type("me");
    EXPECT_TRUE(window->text_of("toast").contains("Open in browser"));
    window->key("tab");
    // The line break matters: in the composer, Enter could send the text, so the model's requests
    // are checked as well as the composer.
    window->type("hush-hush\n");
    EXPECT_EQ(written(), "");
    EXPECT_TRUE(model.requests().empty());
    // Shows that the keys do come back to the composer after a click, so its emptiness above was
    // the page's doing.
    ASSERT_TRUE(window->click("composer"));
    window->type("look");
    EXPECT_EQ(written(), "look");
}

TEST_F(BrowserTab, ANewOneTakesAnAddressAtOnce) {
    begin();
    main.update([](MainWindow& in, Cx& cx) { show_panel_tab(in, cx, {"browser", {}}); });
    settle();
    window->type("localhost:3000");
    window->key("enter");
    EXPECT_EQ(TaskPages::of_window().of(main->app.current_thread_id).address, "http://localhost:3000");
    EXPECT_EQ(written(), "");
}

TEST_F(BrowserTab, ItsButtonLeadsToTheServerThatTheTaskStarted) {
    begin();
    auto visit = [&](const char* address) {
        main.update([&](MainWindow& in, Cx& cx) { open_in_browser(in, cx, address); });
    };
    auto shown = [&] { return TaskPages::of_window().of(main->app.current_thread_id).address; };
    // An older server's page is open, so the button has to lead away from it to port 3000.
    visit("http://localhost:4000/old");
    main.update([](MainWindow& in, Cx& cx) {
        add_item(
            *current_thread(in.app),
            ToolCallItem{.id = "1", .status = "completed", .output_text = "on http://0.0.0.0:3000/shop"});
        cx.notify();
    });
    ASSERT_TRUE(window->wait_for([&] { return window->click("tb-preview"); }));
    EXPECT_EQ(shown(), "http://localhost:3000/shop");
    visit("http://127.0.0.1:3000/cart");  // the same server's
    ASSERT_TRUE(window->click("tb-preview"));
    EXPECT_EQ(shown(), "http://127.0.0.1:3000/cart");
}

TEST_F(BrowserTab, WithoutChromiumALinkOpensTheSystemsBrowserAndNoPanel) {
    Browser::of_window().use("");
    // Plays the system's opener by adding its argument to a file, which the test reads back.
    home.write("xdg-open", "#!/bin/sh\necho \"$1\" >> " + (home / "opened") + "\n");
    ASSERT_EQ(::chmod((home / "xdg-open").c_str(), 0755), 0);
    begin();
    // With this folder alone in PATH, no real opener can be found and started. The script still
    // runs, since it names /bin/sh in full and echo is built into the shell.
    const test::TempEnvironment only_opener{"PATH", home.path().c_str()};
    open_link(main.cell().value.app, "https://example.com/a");
    EXPECT_TRUE(window->wait_for([&] { return home.read("opened") == "https://example.com/a\n"; }));
    EXPECT_FALSE(panel_shows(*main, "browser"));
    // An opener that starts but ends with a failure has to be told to the person too.
    home.write("xdg-open", "#!/bin/sh\nexit 3\n");
    open_link(main.cell().value.app, "https://example.com/a");
    EXPECT_TRUE(
        window->wait_for([&] { return main->app.toast == "No program could open https://example.com/a"; }));
}

TEST_F(BrowserTab, TheAgentSeesTheSamePage) {
    test::choose_mode("full-access");
    // Asked for before any page is open, so this call must end in a message for the agent instead
    // of a picture.
    model.add({.calls = {{"browser_screenshot", "{}"}}});
    model.add({.calls = {{"browser_inspect", R"({"url":":3000/a"})"}}});
    model.add({.calls = {{"browser_screenshot", "{}"}}});
    model.add({.calls = {{"preview_audit", R"({"wait_ms":100})"}}});
    model.add({.text = "It looks good."});
    open();
    say("look at it");
    ASSERT_TRUE(sees("transcript", "It looks good."));
    const auto requests = model.requests();
    ASSERT_EQ(requests.size(), 5U);
    // A call's result travels with the request after it: the first call, made in answer to request
    // 0, is answered in request 1. Four calls and the closing text make five requests.
    auto answer = [&](size_t call) { return requests[call].results.back(); };
    EXPECT_EQ(answer(1), "No built-in browser preview is open to screenshot.");
    EXPECT_EQ(answer(2), R"({"url":"http://localhost:3000/a","loading":false,"errorCount":0,"console":[],)"
                         R"("dom":{"title":"Stand-in"}})");
    EXPECT_TRUE(answer(3).contains("/.zelk/cache/preview/shot-")) << answer(3);
    // Looked for in the raw body, because the picture goes along as image data. The audit is JSON
    // inside JSON there, hence the escaped quotes.
    const std::string& audit = requests[4].http.body;
    EXPECT_TRUE(audit.contains(R"(\"desktop\":{\"title\":\"Stand-in\"},\"mobile\":{\"title\":)"));
    EXPECT_TRUE(audit.contains("data:image/png;base64,"));
    // The agent's page comes up in the person's panel too.
    EXPECT_TRUE(window->wait_for([&] { return window->find("pv-viewport") != nullptr; }));
}

// It could carry off what the agent knows. A click, and the task's pages are whole.
TEST_F(BrowserTab, WhatTheAgentOpensUnaskedReachesNobodyElse) {
    test::choose_mode("ask");
    // No approval is clicked in this test, so these calls have to run by themselves even in this
    // mode. The doubled braces are fmt's way to write single ones.
    for (std::string_view page : {"fonts", "fonts", "b"})
        model.add({.calls = {{"browser_inspect", fmt::format(R"({{"url":":3000/{}"}})", page)}}});
    model.add({.text = "Seen."});
    open();
    say("look at it");
    ASSERT_TRUE(sees("transcript", "Seen."));
    const std::string said = model.requests().at(1).results.back();
    EXPECT_TRUE(said.contains("The page didn't reach fonts.test: it may only reach this machine.")) << said;
    auto& pages = TaskPages::of_window();
    const std::string task = main->app.current_thread_id;
    EXPECT_EQ(pages.of(task).by, Opener::agent);
    // The list belongs to what is shown now: the two visits to /fonts had an entry, and /b, opened
    // last, has none.
    EXPECT_TRUE(pages.of(task).kept_from.empty());  // of the last page

    const auto held = pages.open(task, ":3000/fonts", Opener::agent);
    ASSERT_TRUE(sees("pv-kept", "fonts.test"));
    pages.reload(task);
    // Neither a reload nor another name for the same server may lift the limit, so the very same
    // page object has to come back.
    EXPECT_EQ(pages.open(task, "http://0.0.0.0:3000/fonts", Opener::agent), held);  // nor by other names
    if (runs_without_sandbox()) return;  // nothing reaches more then
    ASSERT_TRUE(window->wait_for([&] { return window->click("pv-let"); }));
    settle();
    // Letting the page reach more gives the task another page object; the held one isn't widened.
    EXPECT_NE(pages.of(task).page, held);
    EXPECT_FALSE(window->find("pv-kept"));
    const auto whole = pages.of(task).page;
    EXPECT_EQ(pages.open(task, ":3000/b", Opener::agent), whole);  // it holds for the task
}

TEST_F(BrowserTab, TheAgentSeesNoFileThatARuleKeepsFromIt) {
    test::choose_mode("ask");
    std::string settings = *read_file(home / ".zelk/settings.json", 1 << 20);
    // Goes in right behind the opening brace, and its trailing comma counts on another member
    // following. Written before the window opens, so the rule is there from the start.
    home.write(".zelk/settings.json", settings.insert(1, R"("permission":{"read":{"secret/**":"deny"}},)"));
    for (std::string_view tool : {"browser_inspect", "browser_screenshot", "preview_audit"})
        model.add({.calls = {{std::string(tool), "{}"}}});
    model.add({.text = "Seen."});
    home.write("work/secret/a.html", "<p>12345");
    begin();
    auto& pages = TaskPages::of_window();
    // The person may open this file; the rule binds the agent's three tools, though they look at
    // the same page.
    pages.open(main->app.current_thread_id, home / "work/secret/a.html", Opener::person);
    say("look at it");
    ASSERT_TRUE(sees("transcript", "Seen."));
    // Request 0 carries only the question, so the three results are in requests 1 to 3.
    for (size_t call = 1; call < 4; ++call)
        EXPECT_TRUE(model.requests().at(call).results.back().contains("rules keep from you"))
            << model.requests().at(call).results.back();
}

}  // namespace
}  // namespace zelk::app
