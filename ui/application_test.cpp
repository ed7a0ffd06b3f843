/*
 * Drives a headless application through its public face, with a page of one button and one line of
 * text as the view. The tests act on the state or the window and then read the texts that are
 * shown. Time is moved on with `pass_time`, and what other threads deliver is awaited with
 * `wait_for`.
 */
#include "ui/application.h"

#include <gtest/gtest.h>

#include <string>

#include "tests/temp_folder.h"
#include "ui/desktop/path_window.h"
#include "ui/input/text_input.h"

namespace zelk::ui {
namespace {

using namespace std::chrono_literals;

struct Page {
    int clicks = 0;
    std::string files;
    Task task;
};

Element page_view(Page& page, Cx<Page>& cx) {
    return column()
        .full()
        .fill(rgb(0xffffff))
        .child(row()
                   .id("button")
                   .size(100, 40)
                   .fill(rgb(0xff0000))
                   .child(text(std::to_string(page.clicks)))
                   .on_click(cx.listen([](Page& page, Cx<Page>& cx) {
                       ++page.clicks;
                       cx.notify();
                   })))
        .child(text(page.files).id("files"));
}

class ApplicationTest : public testing::Test {
protected:
    // Declared first, as the window is opened through it; members are destroyed in reverse, so it
    // also goes last.
    std::unique_ptr<Application> application = *Application::start({.headless = true});
    Entity<Page> page = Entity<Page>::make();
    std::shared_ptr<Window> window =
        application->open({.width = 400, .height = 300, .min_width = 200}, view_of(page, page_view));
};

TEST_F(ApplicationTest, EventsChangeWhatTheWindowShows) {
    EXPECT_EQ(window->text_of("button"), "0");
    EXPECT_TRUE(window->click("button"));
    EXPECT_EQ(window->text_of("button"), "1");
    EXPECT_FALSE(window->click("nothing"));

    Image picture = window->picture();
    EXPECT_EQ(picture.width(), 400);
    EXPECT_EQ(picture.height(), 300);
    // Asks for 100, less than the min_width of 200, which wins.
    window->resize(100, 300);
    EXPECT_EQ(window->width(), 200);
}

TEST_F(ApplicationTest, TimersAndWorkComeBackToTheState) {
    page.update([](Page& page, Cx<Page>& cx) {
        // One field holds the timer and then the work it starts. `clicks` goes to 60 at the minute
        // and to 61 when the work's result is back.
        page.task = cx.after(1min, [](Page& page, Cx<Page>& cx) {
            page.clicks = 60;
            page.task = cx.run([](const Cancel&) { return 61; },
                               [](Page& page, Cx<Page>& cx, int result) {
                                   page.clicks = result;
                                   cx.notify();
                               });
            cx.notify();
        });
    });
    // One second short of the minute nothing may have happened; the next second reaches it
    // exactly.
    window->pass_time(59s);
    EXPECT_EQ(window->text_of("button"), "0");
    window->pass_time(1s);
    EXPECT_TRUE(window->wait_for([&] { return page->clicks == 61; }));
    EXPECT_EQ(window->text_of("button"), "61");
}

TEST_F(ApplicationTest, QuestionsForFilesAreAnsweredByTests) {
    // Answers are posted, not given within the call; `text_of` is expected to show them already.
    auto ask = [&] {
        application->ask_for_files({}, [&](std::vector<std::string> files) {
            page.update([&](Page& page, Cx<Page>& cx) {
                page.files = files.empty() ? "none" : files[0];
                cx.notify();
            });
        });
        return window->text_of("files");
    };
    application->answer_next_question({"/a/b"});
    EXPECT_EQ(ask(), "/a/b");
    // The queue is empty again, so this question counts as cancelled.
    EXPECT_EQ(ask(), "none");
}

// On a desktop that has no dialog for files.
TEST_F(ApplicationTest, AFolderIsFoundInAList) {
    application->bind(text_input_keys());
    test::TempFolder home;
    home.write("projects/shed/plan.txt", "");
    home.write("projects/boat/plan.txt", "");
    home.write("notes.txt", "");
    std::vector<std::string> chosen;
    // Called directly, since a headless `ask_for_files` takes prepared answers and opens no
    // dialog.
    ask_for_path({.kind = FileQuestion::open_folder, .folder = home.path()},
                 [&](std::vector<std::string> files) { chosen = std::move(files); });
    auto dialog = application->windows().back();
    ASSERT_TRUE(dialog->wait_for([&] { return dialog->find("there/projects") != nullptr; }));
    EXPECT_EQ(dialog->find("there/notes.txt"), nullptr);
    EXPECT_TRUE(dialog->click("there/projects"));
    ASSERT_TRUE(dialog->wait_for([&] { return dialog->find("there/boat") != nullptr; }));
    dialog->type("x");
    EXPECT_TRUE(dialog->click("choose"));
    EXPECT_TRUE(chosen.empty()) << "there is no such folder";
    dialog->key("backspace");
    // "sh" leaves shed alone in the list, so the first enter goes in and the second chooses it.
    dialog->type("sh");
    EXPECT_EQ(dialog->find("there/boat"), nullptr);
    dialog->key("enter");  // goes into the only one
    EXPECT_TRUE(chosen.empty());
    dialog->key("enter");
    EXPECT_EQ(chosen, std::vector<std::string>{home / "projects/shed"});
}

TEST_F(ApplicationTest, TheClipboardTakesText) {
    application->copy("Grüße");
    // Letters beyond ASCII must survive the way through QString and back to UTF-8.
    EXPECT_EQ(application->clipboard_text(), "Grüße");
    EXPECT_FALSE(application->clipboard_image());
}

TEST_F(ApplicationTest, AWindowClosesUnlessItsOwnerForbidsIt) {
    bool may = false;
    window->on_close([&] { return may; });
    window->close();
    // `close` takes effect only when time passes, so the refusal is checked after it.
    window->pass_time(1ms);
    EXPECT_EQ(application->windows().size(), 1u);
    may = true;
    window->close();
    EXPECT_EQ(application->windows().size(), 1u);  // not in the middle of an event
    window->pass_time(1ms);
    // Without windows a headless application goes on, so it can still be asked.
    EXPECT_EQ(application->windows().size(), 0u);
}

}  // namespace
}  // namespace zelk::ui
