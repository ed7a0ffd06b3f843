/*
 * Runs the whole window as a person would use it, with a scripted model and a prepared home
 * folder, and checks both what shows and what ends up on disk. Replies are queued with model.add
 * and used up in that order, one for each time the model is asked, so a reply with a call is
 * followed by one for after its result. Clicks, keys and passing time go through `window`; `main`
 * gives access to the state, which main.update changes from within. Elements are found by the ids
 * that the views give them.
 */
#include "app/window/window_test.h"

#include <poll.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cstdlib>
#include <ctime>

#include "app/chat/chat_memory.h"
#include "app/chat/composer_view.h"
#include "app/crew/crew_memory.h"
#include "app/sidebar/sidebar_view.h"
#include "app/state/app.h"
#include "app/state/composer.h"
#include "app/state/project_list.h"
#include "base/files/file.h"
#include "base/git/run.h"
#include "tests/prepared_home.h"
#include "ui/application.h"

namespace zelk::app {
namespace {

// The first reply asks for a command, the second is given after it ran. Between them stands the
// request that has to be answered.
TEST_F(MainWindowTest, AsksBeforeACommandRunsAndShowsTheAnswer) {
    home.write("work/notes.txt", "milk\n");
    connect_provider();
    model.add(
        {.text = "Let me look.", .calls = {{"shell", R"({"action":"run","command":"touch seen.txt"})"}}});
    model.add({.text = "You need **milk**."});
    open();
    say("what do I need?");
    ASSERT_TRUE(sees("request", "touch seen.txt"));
    // The id of the button is made from the option's own id, which is read from the waiting
    // request.
    const std::string allow =
        "perm-" + current_thread(std::as_const(main->app))->pending_permission()->options[0].option_id;
    // It came to where somebody was about to click.
    EXPECT_TRUE(window->click(allow));
    // The click did land, but counted for nothing: the request still stands and the command hasn't
    // made its file.
    EXPECT_NE(window->find("request"), nullptr);
    EXPECT_NE(access((home / "work/seen.txt").c_str(), F_OK), 0);
    EXPECT_TRUE(click_answer(allow));
    ASSERT_TRUE(sees("transcript", "You need milk."));
    // The file may appear a moment after the answer shows, so it is waited for.
    EXPECT_TRUE(window->wait_for([&] { return access((home / "work/seen.txt").c_str(), F_OK) == 0; }));
    EXPECT_TRUE(sees("threads", "What do I need"));
}

// All of it can be read, but nobody has to.
TEST_F(MainWindowTest, WhoIsAskedAboutAnEditSeesIt) {
    home.write("work/notes.txt", "");
    connect_provider();
    // In this mode the edit of a file has to be allowed as well, which brings up the request
    // below.
    test::choose_mode("ask");
    std::string list;
    // The doubled backslash puts the two signs \n into the JSON of the call, which turn into a
    // line break once that is read.
    for (int i = 1; i <= 100; ++i) list += "bread " + std::to_string(i) + "\\n";
    model.add({.calls = {{"write_file", R"({"path":"list.txt","content":")" + list + "\"}"}}});
    model.add({.text = "Written."});
    open();
    say("write a list");
    ASSERT_TRUE(sees("request", "Write list.txt"));
    // The last of the 100 lines is in the request, so nothing of the edit is held back.
    EXPECT_TRUE(sees("request", "+bread 100"));
    EXPECT_TRUE(click_answer("perm-allow_once"));
    EXPECT_TRUE(sees("transcript", "Written."));
    EXPECT_TRUE(home.read("work/list.txt").ends_with("bread 100\n"));
}

TEST_F(MainWindowTest, AClickTakesBackWhatATurnDid) {
    home.write("work/notes.txt", "milk\n");
    connect_provider();
    // With full access the command runs without a request, so none is answered here.
    test::choose_mode("full-access");
    // Overwrites one file and makes another, hence "2 files changed" below.
    model.add({.calls = {{"shell", R"({"action":"run","command":"printf bread > notes.txt; touch new"})"}}});
    model.add({.text = "Bread it is."});
    open();
    say("bread, not milk");
    ASSERT_TRUE(sees("transcript", "2 files changed"));
    // The task's id and the number of the turn, counted from 0.
    const std::string card = main->app.current_thread_id + "-0";
    EXPECT_TRUE(window->click("cp-" + card));
    EXPECT_TRUE(sees("transcript", "Undo covers files in this project."));
    // A change after the turn, which undoing would lose. It turns the next click into a second
    // question.
    home.write("work/notes.txt", "butter");
    EXPECT_TRUE(window->click("cpu-" + card));
    ASSERT_TRUE(sees("transcript", "These files changed after this step."));
    // This button goes ahead all the same, so the file is back at "milk" from before the turn.
    EXPECT_TRUE(window->click("cpr-" + card));
    ASSERT_TRUE(sees("transcript", "Undone"));
    EXPECT_EQ(home.read("work/notes.txt"), "milk\n");
    window->key("tab");  // from the composer to the last turn's button
    window->key("enter");
    ASSERT_TRUE(sees("transcript", "2 files changed"));
    // Taking the undo back brings the state from just before it, "butter", and not the "bread" of
    // the model.
    EXPECT_EQ(home.read("work/notes.txt"), "butter");

    auto& threads = main.cell().value.app.threads;
    ThreadState& other = threads["other"];
    // A second task, made by hand, counts as running in the same folder, and that alone holds the
    // undo back.
    other.id = "other", other.folder = home / "work", other.running = true;
    EXPECT_TRUE(window->click("cpu-" + card));
    EXPECT_TRUE(sees("transcript", "A task is running in this folder."));
    window->type("so be it");  // a blank would press the button again
    // After the click on the card, typing still reaches the composer.
    EXPECT_EQ(main->app.composer.text, "so be it");
    threads.erase("other");
}

// What waits was written to follow the answer, which another model is to give.
TEST_F(MainWindowTest, WhoSwitchesToAnotherModelGetsBackWhatWaits) {
    home.write("work/notes.txt", "");
    connect_provider();
    // As the engine asks when the credits are used up.
    model.add({.calls = {{"ask_user_question", R"({"questions":[{"question":"What now?","options":[)"
                                               R"({"label":"Switch to another model"},)"
                                               R"({"label":"Cancel this turn"}]}]})"}}});
    for (const char* answer : {"Well.", "Then."}) model.add({.text = answer});
    open();
    say("what do I need?");
    ASSERT_TRUE(sees("request", "Switch to another model"));
    // The first turn still waits for its answer, so this message is queued and not sent.
    say("and then?");
    // Looks the task up anew at each call, as its state changes while the test waits.
    const auto thread = [&]() -> const ThreadState& { return *current_thread(std::as_const(main->app)); };
    ASSERT_TRUE(window->wait_for([&] { return !thread().queued_prompts.empty(); }));
    // The first option is the switch to another model. Answers to a question carry "q-", those to
    // a permission "perm-".
    EXPECT_TRUE(click_answer("q-" + thread().pending_permission()->options[0].option_id));
    ASSERT_TRUE(window->wait_for([&] { return !thread().running; }));
    // The turn is over, and the queued words are back in the composer instead of being sent.
    EXPECT_EQ(main->app.composer.text, "and then?");
}

TEST_F(MainWindowTest, NumbersAnswerARequestButNoKeyMeantForTheComposerDoes) {
    home.write("work/notes.txt", "");
    connect_provider();
    // Two commands in a row, each with a request of its own, so that an answer too many would show
    // in the second.
    for (const char* name : {"one", "two"})
        model.add({.text = "I'll make it.",
                   .calls = {{"shell", R"({"action":"run","command":"touch )" + std::string(name) + "\"}"}}});
    model.add({.text = "Both are there."});
    open();
    say("make two files");
    // Somebody writes on while the request comes up.
    ASSERT_TRUE(window->wait_for([&] {
        // Types a digit at each look until the request is there. All of them are meant for the
        // text.
        window->type("1");
        return window->find("request") != nullptr;
    }));
    ASSERT_TRUE(sees("request", "touch one"));
    window->type("1");
    // The digit went into the text, and the first request is still unanswered.
    EXPECT_TRUE(main->memory.of<ComposerMemory>().input->text().ends_with("1"));
    EXPECT_TRUE(sees("request", "touch one"));
    // Nor does the number with which the next message begins.
    window->key("enter");
    // Time alone makes no difference: after more than a second a digit still begins a message, as
    // long as the composer has the keyboard.
    window->pass_time(std::chrono::milliseconds(1200));
    window->type("2");
    EXPECT_EQ(main->memory.of<ComposerMemory>().input->text(), "2");
    window->key("backspace");
    // With the field empty again, the request tells how to reach it by keyboard.
    ASSERT_TRUE(sees("request", "press ↑"));
    // Up moves from the composer to the request, and only there does the digit choose the first
    // option.
    window->key("up");
    window->key("1");
    ASSERT_TRUE(sees("request", "touch two"));
    // One digit allowed one command: the first file exists, and the second command still asks.
    EXPECT_EQ(access((home / "work/one").c_str(), F_OK), 0);
    // Nobody has seen this one yet: it was the number of a text.
    window->type("1 moment");
    EXPECT_EQ(main->memory.of<ComposerMemory>().input->text(), "1 moment");
    EXPECT_TRUE(sees("request", "touch two"));
    // Nor is the end of a double click an answer: it was meant for the request before.
    const auto allow = window->box_of(
        "perm-" +
        main->app.threads.at(main->app.current_thread_id).pending_permission()->options[0].option_id);
    ASSERT_TRUE(allow);
    const ui::Point middle{allow->x + allow->width / 2, allow->y + allow->height / 2};
    // The 2 marks this press as the second of a double click.
    window->press(middle, 2);
    window->release(middle);
    EXPECT_TRUE(window->text_of("request").contains("touch two"));
}

TEST_F(MainWindowTest, AYesCountsOnceTheEndOfACommandWasThere) {
    home.write("work/notes.txt", "");
    connect_provider();
    // With the loop this makes a script of 61 lines, from "touch first" to "touch next59"; the
    // breaks are written as JSON escapes.
    std::string many = "touch first";
    for (int i = 0; i < 60; ++i) many += "\\ntouch next" + std::to_string(i);
    // The first command hides its end behind 6000 blanks, the second behind its length.
    for (const std::string& command : {"ls -la" + std::string(6000, ' ') + "; touch last", many})
        model.add({.text = "Now.", .calls = {{"shell", R"({"action":"run","command":")" + command + "\"}"}}});
    model.add({.text = "Done."});
    open();
    say("make them");
    // The blanks are summed up in a few words, which brings the end into view, so this request can
    // be answered without scrolling.
    ASSERT_TRUE(sees("request", "… 6000 blanks"));
    EXPECT_TRUE(window->text_of("request").contains("; touch last"));
    EXPECT_FALSE(window->text_of("request").contains("scroll"));
    EXPECT_TRUE(click_answer("perm-allow_once"));
    // The text of the request holds the last line although it lies out of sight; the hint to
    // scroll tells the two apart.
    ASSERT_TRUE(sees("request", "next59"));
    ASSERT_TRUE(sees("request", "scroll to read it"));
    // However long the command, the request keeps to a limited height.
    EXPECT_LT(window->box_of("request")->height, 480);

    // Long enough that the answers below can't fail merely for coming too soon.
    window->pass_time(std::chrono::milliseconds(1200));
    window->key("1");
    EXPECT_TRUE(click_answer("perm-allow_once"));
    EXPECT_NE(window->find("request"), nullptr) << "its end was never there";
    // Five pages reach the end. Going back up afterwards does no harm: it is enough that the end
    // was there once.
    for (int i = 0; i < 5; ++i) window->key("pagedown");
    window->key("pageup");
    window->key("1");
    EXPECT_TRUE(sees("transcript", "Done."));
    // The last line of the script ran too.
    EXPECT_EQ(access((home / "work/next59").c_str(), F_OK), 0);
}

TEST_F(MainWindowTest, AProvidersKeyGoesWithTheSecondClickOnly) {
    connect_provider();
    open();
    // The window is made taller so that the provider's row can be clicked.
    window->resize(1280, 1400);  // it stands below the accounts
    window->key("ctrl-,");
    ASSERT_TRUE(window->click("nav-s-providers"));
    // Icon buttons are found with "ib-" before the id that they were given.
    ASSERT_TRUE(window->wait_for([&] { return window->find("ib-rm-provider-local") != nullptr; }));
    EXPECT_TRUE(window->click("ib-rm-provider-local"));
    // The first click changed nothing on disk; it only put the question "Remove?" in the button's
    // place.
    EXPECT_TRUE(home.read(".zelk/settings.json").contains("\"local\":{"));
    EXPECT_EQ(window->text_of("rm-provider-local"), "Remove?");
    // A click on an empty place. The button is then found under its first id again, so the
    // question is gone.
    window->press({700, 5});
    window->release({700, 5});
    EXPECT_TRUE(window->click("ib-rm-provider-local")) << "a click elsewhere takes the question back";
    // The question itself is what has to be clicked, and only now does the entry leave the
    // settings.
    EXPECT_TRUE(window->click("rm-provider-local"));
    EXPECT_FALSE(home.read(".zelk/settings.json").contains("\"local\":{"));
}

TEST_F(MainWindowTest, PagesOfTheSettingsAreFoundByTheirNames) {
    connect_provider();
    open();
    window->key("ctrl-,");
    ASSERT_TRUE(sees("settings-page", "General"));
    ASSERT_TRUE(window->click("settings-search"));
    // Capitals make no difference: this finds "Shortcuts".
    window->type("SHORT");
    EXPECT_TRUE(sees("settings-list", "Preferences"));
    // None of this group's pages match, so its heading goes with them.
    EXPECT_FALSE(window->text_of("settings-list").contains("Intelligence")) << "a group without a page";
    ASSERT_TRUE(window->click("nav-s-shortcuts"));
    EXPECT_TRUE(sees("settings-page", "Show or hide the sidebar"));
    // Hides the sidebar, whose way back is then offered by the buttons in the title bar.
    window->key("ctrl-b");
    ASSERT_TRUE(window->click("ib-nav-back")) << "the list may be put away";
    EXPECT_TRUE(sees("settings-page", "General"));
    ASSERT_TRUE(window->click("nav-back-app")) << "which comes back with another page";
    EXPECT_EQ(window->find("settings-page"), nullptr);
    window->key("ctrl-,");
    ASSERT_TRUE(sees("settings-page", "General"));
    // No field with words in it holds Escape, so it leads out of the settings.
    window->key("escape");
    EXPECT_EQ(window->find("settings-page"), nullptr);
}

TEST_F(MainWindowTest, PicturesShowInTheComposerTheMessageAndTheAnswer) {
    connect_provider();
    // The path of the picture is relative to the task's folder, where the file is written below.
    model.add({.text = "It is this one:\n\n![chart](chart.png)"});
    // Four bytes for each pixel: 64 by 48 makes 12288 of them, all the same.
    const std::string pixels(64 * 48 * 4, '\x7f');
    home.write("work/chart.png", ui::Image::from_bgra(64, 48, pixels).png());
    open();
    ASSERT_TRUE(window->wait_for([&] { return window->find("composer") != nullptr; }));
    window->key("ctrl-,");  // it shows where it went, whatever lay over that
    // One folder and one file are dropped at once; only the plain file gets past the check of its
    // kind.
    window->drop({700, 400}, {home / "work", home / "work/chart.png"});
    EXPECT_EQ(main->app.composer.attached_paths.size(), 1u) << "a folder is no file";
    // A picture may be the element itself or its first child, so both count.
    auto shows = [&](std::string_view id) {
        return window->wait_for([&] {
            const ui::Element* element = window->find(id);
            return element && (element->shows<ui::Picture>() ||
                               (!element->children.empty() && element->children[0].shows<ui::Picture>()));
        });
    };
    EXPECT_TRUE(shows("att-img/0"));
    say("what is this?");
    EXPECT_TRUE(shows("um-0-0"));
    EXPECT_TRUE(shows("img-a1-1"));
    // With the message sent, the composer no longer holds the picture.
    EXPECT_EQ(window->find("att-img/0"), nullptr);
}

TEST_F(MainWindowTest, CommandsAndFilesAreOfferedWhileTheyAreTyped) {
    home.write("work/src/list.cpp", "");
    connect_provider();
    open();
    window->type("/pla");
    EXPECT_TRUE(sees("slash", "/plan"));
    // While offers show, Enter takes the first one and doesn't send.
    window->key("enter");
    EXPECT_EQ(window->find("slash"), nullptr);
    EXPECT_TRUE(sees("composer", "/plan"));
    window->type("see @lis");
    EXPECT_TRUE(sees("mention", "list.cpp"));
    window->key("tab");
    EXPECT_TRUE(sees("composer", "list.cpp"));
    // What was chosen stands in the composer apart from the text: neither "/plan" nor the file's
    // name is in it, and the typed "@lis" is gone.
    EXPECT_EQ(main->memory.of<ComposerMemory>().input->text(), "see ");

    home.write("work/.zelk/skills/tidy/SKILL.md", "---\nname: tidy\ndescription: Tidies up\n---\nDo.\n");
    // Two servers, one of them turned off, which must not be offered.
    home.write(".zelk/mcp.json",
               R"({"mcpServers":{"docs":{"command":"x"},"off":{"command":"x","enabled":false}}})");
    // Drops the names the composer remembers, so that the skill and servers just written are read.
    main.update([](MainWindow& in, Cx&) { in.memory.of<ComposerMemory>().names = {}; });
    window->type("$");
    EXPECT_TRUE(sees("dollar", "Tidies up"));
    EXPECT_TRUE(window->text_of("dollar").contains("$docs"));
    EXPECT_FALSE(window->text_of("dollar").contains("$off"));
    // The lists form a ring: going left from the first one leads to the last, where no skill
    // shows.
    window->key("left");  // around to the servers
    EXPECT_FALSE(window->text_of("dollar").contains("$tidy"));
    window->type("zz");
    EXPECT_TRUE(window->text_of("dollar").contains("No matching skills or MCP servers"));
    window->key("right");
    // Takes "zz" away and leaves the "$", so the next letters search on.
    for (int i = 0; i < 2; ++i) window->key("backspace");
    window->type("ti");
    window->key("enter");
    EXPECT_TRUE(sees("composer", "$tidy"));
    EXPECT_EQ(main->memory.of<ComposerMemory>().input->text(), "see ");
}

TEST_F(MainWindowTest, WhatIsTypedGoesWhereItCanBeSeen) {
    connect_provider();
    open();
    window->key("ctrl-,");
    ASSERT_NE(window->find("settings-page"), nullptr);
    // The settings page has no field in use, so these letters must not turn up anywhere later.
    window->type("lost");
    window->key("ctrl-l");
    // A click on a button in the sidebar must not take the keyboard from the composer.
    EXPECT_TRUE(window->click("toggle-projects"));
    window->type("kept");
    // The whole text is compared, which shows that "lost" went nowhere.
    EXPECT_EQ(main->memory.of<ComposerMemory>().input->text(), "kept");

    // What lay over a page gives the keyboard back to that page, and to no later one.
    EXPECT_TRUE(window->click("nav-crew"));
    // The same keys open the palette and close it again, so this leaves the page as it was.
    for (int i = 0; i < 2; ++i) window->key("ctrl-shift-p");
    window->type("crew");
    EXPECT_EQ(crew_of(main.cell().value).input->text(), "crew");
    window->key("ctrl-,");
    for (int i = 0; i < 2; ++i) window->key("ctrl-shift-p");
    // Puts the keyboard into the search of the sidebar, which is a field other than the page's
    // own.
    window->key("ctrl-k");
    window->type("task");
    for (int i = 0; i < 2; ++i) window->key("ctrl-shift-p");
    window->type("s");  // where one wrote before
    EXPECT_EQ(main->memory.of<SidebarMemory>().search->text(), "tasks");
}

// The next key may come before the next frame.
TEST_F(MainWindowTest, WhatWasSentLeavesTheComposerAtOnce) {
    connect_provider();
    model.add({.text = "Yes?"});
    open();
    // Waits for the task to be there, as sending needs one.
    ASSERT_TRUE(window->wait_for([&] { return current_thread(std::as_const(main->app)) != nullptr; }));
    window->type("hello");
    // Sends without a key press, and the next line looks at once, with no time in between.
    window->do_action("picker::PickEnter");
    EXPECT_EQ(main->memory.of<ComposerMemory>().input->text(), "");
    EXPECT_TRUE(sees("transcript", "Yes?"));
    model.add({.text = "Still there."});
    window->type("again");
    // The second click falls where the button to stop may be by then. The answer still has to come
    // in full.
    double_click("send");  // where there is a button to stop it by then
    EXPECT_TRUE(sees("transcript", "Still there."));
}

// A menu beside a task says nothing of whose it is: it never outlives what it stood beside.
TEST_F(MainWindowTest, ATasksMenuGoesWithAnyKeyAndAnyChangeOfTheList) {
    connect_provider();
    model.add({.text = "Done."});
    open();
    say("build a shed");
    ASSERT_TRUE(sees("transcript", "Done."));
    const std::string id = main->app.current_thread_id;
    // Opens the menu by setting the state, at a fixed place, and tells whether it shows after 300
    // milliseconds.
    auto ask = [&] {
        main.update([&](MainWindow& in, Cx& cx) {
            in.open_menu = "thread:" + id;
            in.memory.of<SidebarMemory>().menu_at = {100, 200};
            cx.notify();
        });
        window->pass_time(std::chrono::milliseconds(300));
        return window->find("thread-ctx-menu") != nullptr;
    };
    EXPECT_TRUE(ask());
    window->key("escape");
    EXPECT_EQ(window->find("thread-ctx-menu"), nullptr);
    EXPECT_TRUE(ask());
    // The letter does both: it closes the menu and is written into the composer.
    window->type("w");
    EXPECT_EQ(window->find("thread-ctx-menu"), nullptr);
    EXPECT_EQ(main->memory.of<ComposerMemory>().input->text(), "w");
    EXPECT_TRUE(ask());
    // A double click counts once here, so the task is asked about and not deleted.
    double_click("tm-delete");
    EXPECT_EQ(window->text_of("tm-delete"), "Delete?");
    main.update([&](MainWindow& in, Cx& cx) {
        ThreadState& other = in.app.threads["other"];  // the list may be read anew at any time
        other.id = other.title = "other";
        other.folder = in.app.projects[0].path;
        // Puts another task into the list, which moves the rows while the question is still open.
        add_to_projects(in.app, other);
        cx.notify();
    });
    window->pass_time(std::chrono::milliseconds(20));
    EXPECT_EQ(window->find("thread-ctx-menu"), nullptr);
    EXPECT_TRUE(ask());
    // The question went with the menu: opened again, it begins with "Delete", and two separate
    // clicks are needed.
    EXPECT_EQ(window->text_of("tm-delete"), "Delete");
    EXPECT_TRUE(window->click("tm-delete"));
    EXPECT_TRUE(window->click("tm-delete"));
    EXPECT_EQ(window->find("t-" + id), nullptr);
    // Only the task that was asked about is gone.
    EXPECT_NE(window->find("t-other"), nullptr);
}

TEST_F(MainWindowTest, ATaskThatCantBeOpenedSaysSo) {
    connect_provider();
    open();
    ASSERT_TRUE(window->wait_for([&] { return current_thread(std::as_const(main->app)) != nullptr; }));
    main.update([&](MainWindow& in, Cx& cx) {
        // A row in the list with no stored conversation behind its id, so opening it has to fail.
        in.app.projects.push_back(
            {home / "work", "work", {{.id = "01jzz", .title = "Gone", .folder = home / "work"}}});
        cx.notify();
    });
    ASSERT_TRUE(window->click("t-01jzz"));
    ASSERT_TRUE(sees("transcript", "Read only"));
    // The failure must replace the words that say it is being opened.
    EXPECT_FALSE(window->text_of("transcript").contains("Opening task"));
}

// Quotes in quotes, as a confused model writes them.
TEST_F(MainWindowTest, AnAnswerThatNestsWithoutEndIsShown) {
    connect_provider();
    std::string list;
    for (int i = 0; i < 200; ++i) list += "- ";
    // 30,000 quotes within each other, then 200 lists in lists. The plain sentence at the end
    // shows that drawing got past both.
    model.add({.text = std::string(30'000, '>') + "\n\n" + list + "deep\n\nThe end."});
    open();
    say("go on");
    EXPECT_TRUE(sees("transcript", "The end."));
}

TEST_F(MainWindowTest, WhatAnotherWindowChangedShowsHere) {
    connect_provider();
    open();
    // A second store on the same folder plays the part of another window.
    auto other = background::AppStore::open(home / ".zelk");
    EXPECT_TRUE(
        other->change([](background::StoreEdit& edit) { edit.set_list("pinned_threads", {"theirs"}); }));
    EXPECT_TRUE(window->wait_for([&] { return main->app.pinned_threads.contains("theirs"); }));
    // Written after the other store's change, and must add to it. Had this window written back an
    // old list, "theirs" would be lost.
    main.update([](MainWindow& in, Cx&) { toggle_thread_pinned(in.app, "ours"); });
    other->refresh();
    EXPECT_EQ(other->list("pinned_threads"), (std::vector<std::string>{"ours", "theirs"}));
}

TEST_F(MainWindowTest, TheSidebarComesAndGoes) {
    connect_provider();
    open();
    window->key("ctrl-b");
    // In the middle of the slide, so the main area stands somewhere between 0 and the full width
    // of the sidebar.
    window->pass_time(std::chrono::milliseconds(60));
    const float halfway = window->box_of("main")->x;
    EXPECT_GT(halfway, 0);
    EXPECT_LT(halfway, kSidebarWidth);
    window->pass_time(std::chrono::milliseconds(400));
    // Once closed it isn't merely narrow: the element is no longer built.
    EXPECT_EQ(window->find("sidebar"), nullptr);
    // This button stands in the title bar only while the sidebar is closed.
    EXPECT_TRUE(window->click("ib-expand"));
    window->pass_time(std::chrono::milliseconds(400));
    EXPECT_GE(window->box_of("main")->x, kSidebarWidth);
}

TEST_F(MainWindowTest, ANoticeGoesByItself) {
    connect_provider();
    open();
    // "first" is replaced after 7 seconds, and "second" still shows at 14, so the old timer didn't
    // take it. At 16 its own 8 seconds are over. The same words set again then count as new and
    // get their full time.
    for (const char* words : {"first", "second", "second"}) {
        main.update([&](MainWindow& in, Cx& cx) {
            in.app.notice = words;
            cx.notify();
        });
        window->pass_time(std::chrono::seconds(7));
        EXPECT_EQ(window->text_of("notice"), words);
        // Compares the letters and not the pointers. "first" is to be replaced while it still
        // shows, so it gets no further time.
        if (words != std::string_view("first")) window->pass_time(std::chrono::seconds(2));
    }
    EXPECT_EQ(window->find("notice"), nullptr);
}

TEST_F(MainWindowTest, ThreadsAreFoundByWhatWasSaidInThem) {
    connect_provider();
    model.add({.text = "It is a PLATYPUS."});
    open();
    say("which animal is this?");
    ASSERT_TRUE(sees("transcript", "PLATYPUS"));
    ASSERT_TRUE(sees("threads", "Which animal"));
    const std::string found = main->app.current_thread_id;
    window->key("ctrl-n");
    // The search has to lead back, so another task must be in front first.
    ASSERT_NE(main->app.current_thread_id, found);
    window->key("ctrl-k");
    window->type("unicorn");
    EXPECT_TRUE(sees("threads", "No tasks found"));
    // One for each letter of "unicorn".
    for (int i = 0; i < 7; ++i) window->key("backspace");
    // The word stands in the answer alone, and there in capitals; the title doesn't have it.
    window->type("platypus");
    // Gives the search through the conversations time to come up with something.
    window->pass_time(std::chrono::milliseconds(400));
    EXPECT_TRUE(sees("threads", "Which animal"));
    window->key("enter");
    EXPECT_EQ(main->app.current_thread_id, found);
}

// A task of 2,000 turns, which nobody has to build each time that something changes.
void fill_long_task(MainWindow& window) {
    ThreadState& thread = window.app.threads.begin()->second;
    thread.fresh = false;
    thread.title = "Long";
    for (int i = 0; i < 2000; ++i) {
        // The key is the place of the turn's first item. Each turn has five, so turn 2 begins at
        // 10, and there are 10,000 items in the end.
        thread.turn_durations[thread.items.size()] = 3;
        thread.items.emplace_back(UserMessage{"question " + std::to_string(i)});
        thread.items.emplace_back(Thought{.text = "well", .finished = true});
        // The needle lies between two thoughts, in the part of a turn that is folded away as its
        // work.
        thread.items.emplace_back(AgentMessage{i == 2 ? "Here is the needle." : "An answer."});
        thread.items.emplace_back(Thought{.text = "more", .finished = true});
        thread.items.emplace_back(AgentMessage{"That is all."});
    }
}

TEST_F(MainWindowTest, ATextIsFoundInALongTask) {
    connect_provider();
    open();
    ASSERT_TRUE(window->wait_for([&] { return current_thread(std::as_const(main->app)) != nullptr; }));
    main.update([](MainWindow& in, Cx& cx) {
        fill_long_task(in);
        cx.notify();
    });
    ASSERT_TRUE(sees("transcript", "question 1999"));
    EXPECT_FALSE(window->text_of("transcript").contains("question 1990"));  // out of sight, and not built
    window->key("ctrl-f");
    // Neither the capitals nor the blank in front may keep the text from being found.
    window->type(" NEEDLE");
    EXPECT_TRUE(window->text_of("find-bar").contains("1 of 1"));
    EXPECT_TRUE(window->text_of("match").contains("Here is the needle."));  // its turn's work is unfolded
    // The view scrolled so that the match begins 22 below the top of the transcript.
    EXPECT_NEAR(window->box_of("match")->y + 6, window->box_of("transcript")->y + 28, 1);
    // Takes away "NEEDLE" but leaves the blank, which must not count: no question has one before
    // it.
    for (int i = 0; i < 6; ++i) window->key("backspace");
    window->type("question 19");
    // Question 19, the ten from 190 to 199 and the hundred from 1900 to 1999 make 111.
    EXPECT_TRUE(window->text_of("find-bar").contains("111 of 111"));  // the newest first
    // Enter goes on to the older one, from 1999 to 1998.
    window->key("enter");
    EXPECT_TRUE(window->text_of("match").contains("question 1998"));
    // The first press leads back to 1999, the second past the end to the oldest match.
    window->key("down");
    window->key("down");
    EXPECT_EQ(window->text_of("match"), "question 19");  // around the end
    window->key("escape");
    EXPECT_EQ(window->find("find-bar"), nullptr);
    // With the bar closed the keyboard is back in the composer.
    window->type("x");
    EXPECT_EQ(main->app.composer.text, "x");
}

// An answer of 20 MB in one line, and a call that printed as much, or a model that repeats itself: the window
// goes on.
TEST_F(MainWindowTest, AFloodOfTextHoldsUpNothing) {
    connect_provider();
    open();
    ASSERT_TRUE(window->wait_for([&] { return current_thread(std::as_const(main->app)) != nullptr; }));
    // 50,000 list items of four characters are 200,000 in all; the other flood is a single line of
    // 20,971,520.
    std::string items;
    for (int i = 0; i < 50'000; ++i) items += "- a\n";
    for (const std::string& flood : {std::string(20 << 20, 'x'), items}) {
        main.update([&](MainWindow& in, Cx& cx) {
            ThreadState& thread = in.app.threads.begin()->second;
            thread.items = {UserMessage{"go"},
                            ToolCallItem{.id = "c",
                                         .name = "shell",
                                         .kind = "execute",
                                         .status = "completed",
                                         .output_text = flood,
                                         .raw_input = R"({"command":"yes"})"},
                            AgentMessage{flood}};
            // Unfolds the call and the work of the first turn, so that the printed flood has to be
            // drawn too.
            in.memory.of<ChatMemory>().open = {"c", "wk-" + thread.id + "-0"};
            // Empties the composer of what the round before typed.
            set_composer_text(in.app, "");
            cx.notify();
        });
        const std::clock_t begun = std::clock();  // the machine may have much else to do
        // One letter at a time, as somebody types, so that the cost of each key counts.
        for (char letter : std::string("still here")) window->type(std::string(1, letter));
        EXPECT_LT(std::clock() - begun, 5 * CLOCKS_PER_SEC);
        EXPECT_EQ(main->app.composer.text, "still here");
        // The transcript shows a part and says how much more there is.
        EXPECT_TRUE(window->text_of("transcript").contains("more characters."));
        EXPECT_TRUE(window->click("ib-ac-2"));
        // Copying gives the whole answer and not the shortened one that shows.
        EXPECT_EQ(application->clipboard_text().size(), flood.size());
    }
}

TEST_F(MainWindowTest, ANoteOfTheEngineIsNoConversation) {
    // Two servers that come with the project and need approval, which makes the engine speak
    // before anybody else did.
    home.write("work/.mcp.json", R"({"mcpServers":{"docs":{"command":"x"},"wiki":{"command":"x"}}})");
    connect_provider();
    model.add({.text = "Hello."});
    open();
    ASSERT_TRUE(sees("welcome-scroll", "docs is waiting for approval"));
    EXPECT_NE(window->find("chip-project"), nullptr) << "the task can still begin elsewhere";
    const std::string ready = main->app.current_thread_id;
    // The task in front hasn't begun, so a new one isn't made and the id stays.
    window->key("ctrl-n");
    EXPECT_EQ(main->app.current_thread_id, ready) << "each one has an engine";
    EXPECT_EQ(window->find("ib-tb-fork"), nullptr);
    say("hi");
    ASSERT_TRUE(sees("transcript", "Hello."));
    // The button comes with the first real message.
    EXPECT_NE(window->find("ib-tb-fork"), nullptr);
    say("/mcp approve docs");
    ASSERT_TRUE(sees("transcript", "Approved docs"));
    window->key("ctrl-n");
    // Approval of docs was kept, so the next task speaks of wiki alone.
    ASSERT_TRUE(sees("welcome-scroll", "wiki is waiting for approval"));
    EXPECT_FALSE(window->text_of("welcome-scroll").contains("docs")) << "its engine had begun before";
}

TEST_F(MainWindowTest, ThePaletteFindsCommandsTasksAndSettings) {
    connect_provider();
    model.add({.text = "It is a platypus."});
    open();
    say("which animal is this?");
    ASSERT_TRUE(sees("transcript", "platypus"));
    ASSERT_TRUE(sees("threads", "Which animal"));
    // An empty task in front, which the palette has nothing to fork from.
    window->key("ctrl-n");
    window->key("ctrl-shift-p");
    EXPECT_FALSE(window->text_of("palette").contains("Fork task"));  // there is nothing to fork
    // Finds the earlier task by a word of its title, and Enter opens it.
    window->type("animal");
    window->key("enter");
    EXPECT_TRUE(sees("transcript", "platypus"));
    window->key("ctrl-shift-p");
    // Beginnings of two words are enough to find the page of the providers.
    window->type("set prov");
    window->key("enter");
    EXPECT_TRUE(sees("settings-page", "Providers"));
    window->key("ctrl-shift-p");
    window->type("zzz");
    EXPECT_TRUE(window->text_of("palette").contains("No matches"));
    for (int i = 0; i < 3; ++i) window->key("backspace");
    // A small window and a letter that matches much, so that the list is at its longest for the
    // room it has.
    window->resize(820, 540);
    window->type("s");
    const auto list = window->box_of("palette-list");
    ASSERT_TRUE(list);
    EXPECT_LE(list->y + list->height, 520) << "the last row shows in the smallest window";
    window->key("escape");
    EXPECT_EQ(window->find("palette"), nullptr);
    EXPECT_EQ(main->app.page_over.kind, Page::Kind::settings);  // only the palette heard it
    window->key("ctrl-/");
    EXPECT_NE(window->find("shortcuts"), nullptr);
    // The sheet of keys closes by Escape as well.
    window->key("escape");
    EXPECT_EQ(window->find("shortcuts"), nullptr);
}

TEST_F(MainWindowTest, ABranchIsBegunAndAllIsCommitted) {
    home.write("work/a.txt", "one\n");
    const std::string folder = home / "work";
    // Runs git in the project's folder. A failure gives the word "failed", which none of the
    // checks below takes for a result.
    auto in_git = [&](std::vector<std::string> words) {
        auto result = run(git::persons_git(folder, std::move(words)), {});
        return result && result->end.ok() ? result->out : "failed";
    };
    in_git({"init", "-q", "-b", "trunk"});
    // git makes no commit without a name and an address, so both are set for this repository.
    for (const char* who : {"user.name", "user.email"}) in_git({"config", who, "ann"});
    in_git({"add", "-A"});
    in_git({"commit", "-qm", "first"});
    connect_provider();
    test::choose_mode("full-access");
    model.add({.calls = {{"shell", R"({"action":"run","command":"echo two > b.txt"})"}}});
    model.add({.text = "There is a b."});
    open();
    ASSERT_TRUE(sees("chip-branch", "trunk"));
    ASSERT_TRUE(window->click("chip-branch"));
    window->type("Add a B!");
    window->key("enter");
    // The name is made from the typed words: small letters, hyphens for blanks, no exclamation
    // mark, and a prefix.
    ASSERT_TRUE(sees("chip-branch", "zelk/add-a-b"));
    EXPECT_EQ(window->find("branch-pop"), nullptr);
    // Asks git itself, as the chip might show a branch that was never made.
    EXPECT_EQ(in_git({"branch", "--show-current"}), "zelk/add-a-b\n");
    say("add b");
    ASSERT_TRUE(sees("transcript", "There is a b."));
    // The file is new and unknown to git so far, and still counts.
    ASSERT_TRUE(sees("tb-changes", "1"));
    ASSERT_TRUE(window->click("tb-changes"));
    EXPECT_TRUE(sees("right-files", "b.txt"));
    window->pass_time(std::chrono::milliseconds(300));
    ASSERT_TRUE(window->click("rv-commit"));
    // Without a message nothing is committed, and the typing that follows goes into the field for
    // it.
    EXPECT_TRUE(sees("commit-status", "Enter a commit message."));
    window->type("Add b");
    window->key("enter");
    EXPECT_TRUE(sees("review", "No files edited yet"));
    // The whole message is read: the typed line, a blank one, then the line about the co-author.
    EXPECT_TRUE(in_git({"log", "-1", "--format=%B"}).starts_with("Add b\n\nCo-authored-by: Zelk <"));
}

TEST_F(MainWindowTest, PromptsAreKeptAndUsedAgain) {
    connect_provider();
    open();
    ASSERT_TRUE(window->wait_for([&] { return current_thread(std::as_const(main->app)) != nullptr; }));
    // Saving is the last row of the list, and going up from the first leads around to it.
    auto save = [&] {
        window->key("ctrl-shift-s");
        window->key("up");  // the last one
        window->key("enter");
    };
    window->type("my key is ghp_0123456789");
    save();
    // A text that looks like it holds a key is refused, and the toast says so.
    EXPECT_TRUE(window->text_of("toast").contains("wasn't saved"));
    main.update([](MainWindow& in, Cx&) { set_composer_text(in.app, "  review this\nclosely "); });
    save();
    // Blanks around the prompt are cut off; the line break within it stays.
    EXPECT_EQ(store->list("saved_prompts"), (std::vector<std::string>{"review this\nclosely"}));
    main.update([](MainWindow& in, Cx&) { set_composer_text(in.app, "Hi"); });
    window->key("ctrl-shift-s");
    window->key("enter");
    // The prompt is added on a line of its own and doesn't replace what was written.
    EXPECT_EQ(main->app.composer.text, "Hi\nreview this\nclosely");
    window->key("ctrl-,");  // from any page
    window->key("ctrl-shift-s");
    window->key("enter");
    EXPECT_EQ(main->app.composer.text, "Hi\nreview this\nclosely\nreview this\nclosely");
    EXPECT_NE(window->find("composer"), nullptr) << "where it went shows";
    window->key("ctrl-shift-s");
    EXPECT_TRUE(window->click("ib-prompt-del/0"));
    // The list is read from the store, so the prompt is gone from there and not just from view.
    EXPECT_TRUE(store->list("saved_prompts").empty());
}

TEST_F(MainWindowTest, ATaskBecomesAFileAndItsQuestionGoesToAnotherModel) {
    home.write("work/a.txt", "one\n");
    connect_provider();
    std::string settings = home.read(".zelk/settings.json");
    // The last three closing braces end the innermost object, so the text put before them becomes
    // part of it and adds two models.
    settings.insert(settings.rfind("}}}"), R"(,"model_metadata":{"other-one":{},"tiny":{}})");
    home.write(".zelk/settings.json", settings);
    test::choose_mode("full-access");
    model.add({.text = "Let me see.", .calls = {{"shell", R"({"action":"run","command":"echo `date`"})"}}});
    model.add({.text = "It is late.\n\n[[followups: And now?]]"});
    open();
    say("what time is it?");
    ASSERT_TRUE(sees("transcript", "It is late."));
    // The file to save to is given beforehand, as the export asks for it right away.
    application->answer_next_question({home / "task.md"});
    window->key("ctrl-shift-p");
    window->type("export");
    window->key("enter");
    EXPECT_TRUE(sees("toast", "Saved task.md"));
    const std::string written = home.read("task.md");
    // A command with backticks in it is fenced by two of them and a blank on each side, so that
    // the marks inside stay text.
    EXPECT_TRUE(
        written.contains("## You\n\nwhat time is it?\n\n## Zelk\n\nLet me see.\n\n- `` echo `date` ``\n\n"
                         "## Zelk\n\nIt is late.\n"))
        << written;

    model.add({.text = "Early, I think."});
    // Words that are not sent yet, which the retry must leave alone.
    window->type("unsent");
    window->key("ctrl-shift-p");
    window->type("another model");
    window->key("enter");
    // The palette now lists models, and "other-one" is shown as a readable name.
    ASSERT_TRUE(window->text_of("palette").contains("Other One"));
    window->key("enter");
    EXPECT_TRUE(sees("transcript", "Early, I think."));
    // The request that went out names the chosen model.
    EXPECT_EQ(model.requests().back().model, "other-one");
    EXPECT_EQ(main->app.composer.text, "unsent");

    // The engine's own question takes no words of one's own, and leads there as well.
    model.add({.status = 429, .error_code = "insufficient_quota"});
    // Selects "unsent", so the next words replace it.
    window->key("ctrl-a");
    window->type("and now?");
    window->key("enter");
    ASSERT_TRUE(sees("request", "Out of credits."));
    EXPECT_FALSE(window->text_of("request").contains("own answer"));
    model.add({.text = "Noon."});
    // The first option leads to the same choice of models as the command did.
    EXPECT_TRUE(click_answer("q-q1"));
    // The turn that ran out has to end before its question can go to another model.
    ASSERT_TRUE(window->wait_for([&] { return !current_thread(std::as_const(main->app))->running; }));
    ASSERT_TRUE(window->text_of("palette").contains("Tiny"));
    window->key("enter");
    EXPECT_TRUE(sees("transcript", "Noon."));
}

TEST_F(MainWindowTest, ACommandEndsWithTheWindow) {
    home.write("work/a.txt", "");
    connect_provider();
    // The shell writes down its own number, and exec lets sleep take its place, so the number in
    // the file is that of sleep.
    model.add({.calls = {{"shell", R"({"action":"run","command":"echo $$ > pid; exec sleep 1000"})"}}});
    open();
    say("wait");
    ASSERT_TRUE(sees("request", "sleep 1000"));
    ASSERT_TRUE(click_answer(
        "perm-" + current_thread(std::as_const(main->app))->pending_permission()->options[0].option_id));
    pid_t command = 0;
    ASSERT_TRUE(window->wait_for([&] {
        // The file may be missing or still empty. Both come out as 0, and the wait goes on.
        command = std::atoi(read_file(home / "work/pid", 100).value_or("").c_str());
        return command > 0;
    }));
    application->quit();
    // A handle stays with this one process, even if its number were given to another. It can be
    // polled although the command is no child of the test.
    const Fd end(static_cast<int>(::syscall(SYS_pidfd_open, command, 0)));
    pollfd ended{end.get(), POLLIN, 0};
    // It becomes readable when the process ends. The wait is at most 60 seconds, far below the
    // 1000 of the sleep, so running out by itself can't pass the test.
    EXPECT_TRUE(!end || ::poll(&ended, 1, 60'000) == 1);  // it may have gone before it could be watched
}

}  // namespace
}  // namespace zelk::app
