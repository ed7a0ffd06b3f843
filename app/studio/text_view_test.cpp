/*
 * Tests text documents on two levels: the plain functions that load a file and encode it for
 * saving, and the whole window, where a test types and clicks and then looks at the panel and at
 * the disk. The window tests share one fixture and play two writers against each other, the person
 * through the window and somebody else through home.write or a scripted model. Saving, noticing a
 * change and drawing come later than their cause, so the tests move time on with pass_time and
 * wait for a result with wait_for, sees or disk_has before they go on.
 */
#include <sys/stat.h>

#include "app/browser/task_pages.h"
#include "app/files/files_tab.h"
#include "app/panel/panel.h"
#include "app/state/links.h"
#include "app/state/submit.h"
#include "app/studio/documents.h"
#include "app/studio/text_document.h"
#include "app/window/window_test.h"
#include "tests/prepared_home.h"

namespace zelk::app {
namespace {

using namespace std::chrono_literals;

TEST(TextDocument, LinesThatNobodyTouchedKeepTheirBytes) {
    // as_read is the text from disk without its byte order mark, edited is what the editor holds,
    // with bare \n, and saved is what has to be written after the mark.
    struct Case {
        std::string_view as_read, edited, saved;
        bool with_bom = false, crlf = false;
    };
    for (const Case& c : {
             // Only the second line differs, so b becomes B and takes \r\n from the crlf flag,
             // while a and c keep the ends they were read with.
             Case{"a\r\nb\r\nc\r\n", "a\nB\nc\n", "a\r\nB\r\nc\r\n", true, true},
             // Two edits far apart: what lies between them has mixed ends, and keeps them.
             Case{"a\nb\r\nc\nd\r\ne\n", "A\nb\nc\nd\nE\n", "A\nb\r\nc\nd\r\nE\n"},
             Case{"a\r\nb\r\n", "a\nb\nc", "a\r\nb\r\nc", false, true},
             Case{"a\r\nb", "a\nb\n", "a\r\nb\r\n", false, true},  // the last line got its end
             Case{"a\r\n", "", "", true, true},
         })
        EXPECT_EQ(encode_text_for_save(c.as_read, c.edited, c.with_bom, c.crlf),
                  (c.with_bom ? "\xef\xbb\xbf" : "") + std::string(c.saved))
            << c.as_read;
}

TEST(TextDocument, OfALargeFileTheFirstPartIsRead) {
    test::TempFolder home;
    // The shift binds before the comparison, so this grows to 3 MiB. A line has 12 bytes, and the
    // 2 MiB that are read end 8 bytes into one; the text must go back to the last whole line and
    // stop before its \n.
    std::string lines;
    while (lines.size() < 3 << 20) lines += "söme words\n";
    home.write("large", lines);
    const auto large = load_text_document(home / "large");
    ASSERT_TRUE(large);
    EXPECT_TRUE(large->read_only_reason && large->text.ends_with("words") && !large->digest);
    // One line with no end to go back to. After the single byte of a, each ö starts at an odd
    // offset, so the cut at 2 MiB would split one, and the text has to be a byte shorter.
    std::string line = "a";
    while (line.size() < 3 << 20) line += "ö";
    home.write("line", line);
    EXPECT_EQ(load_text_document(home / "line").value_or(TextDocument()).text.size(), (2U << 20) - 1);
    // Only the pair \r\n becomes \n; the lone \r in the second line is text and stays.
    home.write("other", "a\r\nb\rc\r\n");
    const auto other = load_text_document(home / "other");
    EXPECT_TRUE(other && other->text == "a\nb\rc\n" && other->crlf && other->as_read);
    // The byte 0xff occurs nowhere in UTF-8, so one of them is enough to have the file refused.
    home.write("broken", "\xff");
    EXPECT_EQ(load_text_document(home / "broken").error().text, "This file is not UTF-8 text");
}

// Adds to the window fixture what these tests repeat: opening a file, waiting for bytes on disk,
// and reaching the state behind a document.
class TextViewTest : public MainWindowTest {
protected:
    // Returns once the body is in the window and another 300 ms have passed, which is less than
    // the half second that a save waits for. The assertion leaves this helper only; the test that
    // called it goes on.
    void open_file(const std::string& name) {
        main.update([&](MainWindow& in, Cx& cx) { open_in_panel(in, cx, home / name); });
        ASSERT_TRUE(window->wait_for([&] { return window->find("tx-body") != nullptr; }));
        window->pass_time(300ms);
    }
    // Compares the whole content, of which at most 10,000 bytes are read, so it suits short files
    // only. A file that cannot be read counts as empty, and the wait goes on until the text is
    // there.
    bool disk_has(const std::string& name, std::string_view text) {
        return window->wait_for(
            [&] { return read_file_prefix(home / name, 10'000).value_or(FilePrefix()).bytes == text; });
    }
    // Counts in the order of the studio's list, so 0 is the document opened first in these tests.
    // An index past the end throws, and the reference is good only while the document stays open.
    DocumentFile& file(size_t i = 0) { return *main->memory.of<Studio>().documents.at(i).view.file; }
};

TEST_F(TextViewTest, WhatIsWrittenIsOnDiskAndReadsBeside) {
    home.write("work/notes.md", "# Plan\r\n\r\nOne\r\n\r\nTwo\r\n");
    open();
    window->resize(1700, 900);
    // Both panes need a wide panel: at 900 the button tx-both is there, at 500 further down it is
    // gone.
    main.cell().value.memory.of<PanelMemory>().width = 900;
    open_file("work/notes.md");
    EXPECT_TRUE(sees("tx-read-pane", "Plan One Two"));
    ASSERT_TRUE(window->click("tx-both"));
    // The file ends with \r\n, so the caret stands on an empty last line. The typed word gets no
    // line end on disk, and Markdown joins it to the paragraph before it: "Two Three".
    window->key("ctrl-end");
    window->type("Three");
    // Looked at before time moves on, while the text is still waiting for its save.
    EXPECT_EQ(window->text_of("st-name"), "notes.md Saving");
    window->pass_time(500ms);
    EXPECT_TRUE(sees("tx-read-pane", "Two Three"));
    EXPECT_TRUE(disk_has("work/notes.md", "# Plan\r\n\r\nOne\r\n\r\nTwo\r\nThree"));
    EXPECT_TRUE(sees("st-name", "notes.md"));

    // The agent writes; one undo brings back what stood before, and the caret stays with its words.
    home.write("work/notes.md", "# Plan\r\n\r\nFirst\r\n\r\nNew\r\n\r\nTwo\r\nThree");
    EXPECT_TRUE(sees("tx-read-pane", "First New Two Three"));
    // Lands after "Three", although the lines that came in above have moved that word down.
    window->type("!");
    window->pass_time(500ms);
    EXPECT_TRUE(disk_has("work/notes.md", "# Plan\r\n\r\nFirst\r\n\r\nNew\r\n\r\nTwo\r\nThree!"));
    // The first undo takes back the "!", the second the whole change from outside as one step.
    // "Three" was typed before that and stays.
    EXPECT_TRUE(window->click("tx-undo"));
    EXPECT_TRUE(window->click("tx-undo"));
    window->pass_time(500ms);
    EXPECT_TRUE(disk_has("work/notes.md", "# Plan\r\n\r\nOne\r\n\r\nTwo\r\nThree"));

    // Narrower, the source shows alone; the choice stays.
    main.cell().value.memory.of<PanelMemory>().width = 500;
    window->pass_time(1ms);
    // The width was written straight into the memory, which tells nobody, so a new drawing is
    // asked for here.
    main.update([](MainWindow&, Cx& cx) { cx.notify(); });
    EXPECT_TRUE(window->find("tx-source") && !window->find("tx-read-pane") && !window->find("tx-both"));
}

TEST_F(TextViewTest, LinksLeadToHeadingsAndToFilesBesideIt) {
    // Blocks are counted from 0: the guide link is 0, the sentence 1, the hundred "Words" 2 to
    // 101, and the heading 102. Two paragraphs put in front later make the heading 104 and the
    // guide link of the second copy 105.
    std::string text = "[Guide](sub/guide.md#install)\n\nSee [what's new](#whats-new).\n\n";
    for (int i = 0; i < 100; ++i) text += "Words\n\n";
    // The heading has an apostrophe, emphasis and a question mark, none of which are in the link's
    // #whats-new, so the match has to be made without them.
    home.write("work/notes.md", text + "# What's *new*?\n\n" + text);
    home.write("work/sub/guide.md", "How to begin");
    open();
    open_file("work/notes.md");
    const auto* link = window->find("md-doc-1-1");
    ASSERT_NE(link, nullptr);
    const ui::Point at{link->box.x + 60, link->box.y + 10};
    window->press(at), window->release(at);
    EXPECT_TRUE(window->wait_for([&] { return window->find("doc-b/102") != nullptr; }));
    // What is read stays where it is while lines come above it.
    const ui::Box shown = window->box_of("doc-b/102").value();
    home.write("work/notes.md", "New\n\nNew\n\n" + home.read("work/notes.md"));
    // The new number of the heading shows that the changed text has been drawn; measured earlier,
    // the position would prove nothing.
    ASSERT_TRUE(window->wait_for([&] { return window->text_of("doc-b/104") == "What's new?"; }));
    EXPECT_NEAR(window->box_of("doc-b/104").value().y, shown.y, 1);
    // The guide has no heading for #install and opens all the same.
    ASSERT_TRUE(window->click("chip-doc-105-1"));
    EXPECT_TRUE(sees("tx-read-pane", "How to begin"));
}

TEST_F(TextViewTest, AHalfComposedWordIsNeitherSavedNorReplaced) {
    home.write("work/notes.md", "");
    open();
    open_file("work/notes.md");
    // Text that is still being composed: it stands in the editor but is not yet entered.
    window->compose("にほ");
    home.write("work/notes.md", "theirs");
    // Five seconds in all, ten times what a save usually waits for, and the disk still has the
    // other text.
    for (int i = 0; i < 10; ++i) window->pass_time(500ms);
    EXPECT_EQ(home.read("work/notes.md"), "theirs");
    // Ends the composition with the finished word. Only now is there an edit of one's own, which
    // meets the changed file and becomes a conflict.
    window->compose("", "日本");
    ASSERT_TRUE(window->wait_for([&] {
        window->pass_time(100ms);
        return file().state().disk_state == DiskState::changed_on_disk;
    }));
    ASSERT_TRUE(window->click("st-mine"));
    EXPECT_TRUE(disk_has("work/notes.md", "日本"));
}

TEST_F(TextViewTest, TheAgentEditsWhatIsOpenAndWhatIsBeingTyped) {
    home.write("work/notes.md", "One\n\nTwo\n");
    connect_provider();
    test::choose_mode("full-access");
    // Queues the three answers of one turn: read the file, replace from with to, and a closing
    // text by which the transcript shows that the turn is over. Both strings go into the JSON
    // unescaped, so they must have no quotes or backslashes.
    const auto edits = [&](const std::string& from, const std::string& to) {
        model.add({.calls = {{"read_file", R"({"path":"notes.md"})"}}});
        model.add({.calls = {{"edit_file", R"({"path":"notes.md","old_string":")" + from +
                                               R"(","new_string":")" + to + R"("})"}}});
        model.add({.text = "Done with " + from});
    };
    open();
    edits("One", "First");
    say("edit it");
    open_file("work/notes.md");
    EXPECT_TRUE(sees("tx-read-pane", "First Two"));
    ASSERT_TRUE(sees("transcript", "Done with One"));

    ASSERT_TRUE(window->click("tx-write"));
    window->key("ctrl-end");
    // Queued before the message is sent, since the model needs its answers as soon as the turn
    // begins.
    edits("Two", "Second");
    // The message goes to the thread by a call, because the keyboard is busy in the editor.
    main.update([](MainWindow& in, Cx&) {
        send_message_to_thread(in.app, in.app.current_thread_id, {.text = "go on"}, true);
    });
    // Each letter begins the half second anew, so all of it is unsaved until the agent is done.
    ASSERT_TRUE(window->wait_for([&] {
        window->type("x");
        return window->text_of("transcript").contains("Done with Two");
    }));
    ASSERT_TRUE(sees("st-banner", "This file changed on disk while you were editing"));
    // The letters never reached the disk, so the agent found "Two" there as it was and its edit
    // went through.
    EXPECT_TRUE(disk_has("work/notes.md", "First\n\nSecond\n"));
    EXPECT_TRUE(file().state().unsaved());
    ASSERT_TRUE(window->click("st-theirs"));
    ASSERT_TRUE(window->wait_for([&] { return !file().state().unsaved(); }));
    ASSERT_TRUE(window->click("tx-undo"));  // what was typed is not lost even so
    window->pass_time(500ms);
    // How many letters were typed depends on how long the agent took, so only the beginning is
    // compared.
    EXPECT_TRUE(window->wait_for([&] { return home.read("work/notes.md").starts_with("First\n\nTwo\nx"); }));
}

TEST_F(TextViewTest, ALinkToNothingOpensNoSite) {
    // With only this folder in PATH, the script below is the xdg-open that gets found. Its echo is
    // built into the shell and needs no PATH.
    const test::TempEnvironment no_opener{"PATH", home.path().c_str()};
    home.write("xdg-open", "#!/bin/sh\necho \"$1\" >> " + (home / "opened") + "\n");
    ASSERT_EQ(::chmod((home / "xdg-open").c_str(), 0755), 0);
    open();
    App& app = main.cell().value.app;
    for (const char* link : {"docs/plan.md", "../a#b", "none.md?x"}) {
        // Emptied each time, so that a notice left by the link before cannot pass for this one's.
        app.notice.clear();
        open_link(app, link);
        EXPECT_EQ(app.notice, std::string(link) + " is not in this project");
    }
    // Neither may reach the opener: the file is compared whole below, so one more line in it would
    // fail the test.
    for (const char* link : {"javascript:alert(1)", "data:text/html,x"}) open_link(app, link);
    open_link(app, "example.com/a.md");
    EXPECT_TRUE(disk_has("opened", "https://example.com/a.md\n"));
}

TEST_F(TextViewTest, APictureIsDrawnByAChildAndSaysWhatIsWrong) {
    home.write("work/a.svg", R"(<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 200 100">)"
                             R"(<rect width="200" height="100" fill="red"/></svg>)");
    const test::TempEnvironment program{"ZELK_BIN", std::getenv("ZELK_PROGRAM")};
    open();
    open_file("work/a.svg");
    // Searches the elements afresh on each call, because a new drawing may replace them. The
    // result is null until the pane's first child has a second one that shows a picture.
    const auto picture = [&]() -> const ui::Picture* {
        const ui::Element* pane = window->find("tx-picture");
        return pane && pane->children[0].children.size() > 1
                   ? pane->children[0].children[1].shows<ui::Picture>()
                   : nullptr;
    };
    ASSERT_TRUE(window->wait_for([&] { return picture() != nullptr; }));
    // The proportion is compared and not the size, so the test holds at whatever scale the picture
    // is drawn: 200 by 100 gives 2 to 1.
    EXPECT_EQ(picture()->image.width(), 2 * picture()->image.height());
    home.write("work/a.svg", "<svg");
    EXPECT_TRUE(sees("tx-mistake", "This SVG has a mistake: "));
    EXPECT_NE(picture(), nullptr);  // the last good one
    // Drawn whole, though the editor has only the first 2 MiB.
    home.write("work/a.svg", R"(<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 100 100"><!--)" +
                                 std::string(3 << 20, 'x') + "--></svg>");
    // The closing tag lies beyond 3 MiB, so the editor's part alone would be a mistake. The old
    // picture of 2 to 1 stays up during a mistake, so the message has to go before the square one
    // is measured.
    EXPECT_TRUE(window->wait_for([&] { return window->find("tx-mistake") == nullptr; }));
    EXPECT_EQ(picture()->image.width(), picture()->image.height());
}

TEST_F(TextViewTest, APageShowsBesideAndFollowsEachSave) {
    if (!Browser::is_installed()) GTEST_SKIP() << "needs Chromium";
    home.write("work/page.html", "<script>console.log('One')</script>");
    open();
    open_file("work/page.html");
    ASSERT_TRUE(window->click("tx-web"));
    // The page tells through its console which text it has loaded. Page and state may both be
    // missing while it starts, and only the newest line counts.
    const auto says = [&](std::string_view word) {
        const auto page = TaskPages::of_window().of(main->app.current_thread_id).page;
        const auto now = page ? page->now() : nullptr;
        return now && !now->console.empty() && now->console.back().contains(word);
    };
    ASSERT_TRUE(window->wait_for([&] { return says("One"); }));
    open_file("work/page.html");
    ASSERT_TRUE(window->click("tx-source"));
    window->key("ctrl-a");
    window->type("<script>console.log('Two')</script>");
    window->pass_time(500ms);
    EXPECT_TRUE(window->wait_for([&] { return says("Two"); }));
    // The pages are reached through a static call and not through the fixture, so the test closes
    // them itself.
    TaskPages::of_window().close_all();
}

TEST_F(TextViewTest, AtTheEndNothingIsLost) {
    for (const char* name : {"work/a.md", "work/b.md"}) {
        home.write(name, "");
        // The first file has to exist before the window opens; the second round finds the window
        // there.
        if (!main) open();
        open_file(name);
        window->type("mine");
    }
    home.write("work/a.md", "theirs");
    ASSERT_TRUE(window->wait_for([&] { return file().state().disk_state == DiskState::changed_on_disk; }));
    // Nobody can be asked any more. The file in conflict keeps the other text and the typed one
    // goes into a file beside it, while b.md, which nobody else touched, is simply saved.
    application->quit();
    EXPECT_EQ(home.read("work/a.md"), "theirs");
    EXPECT_EQ(home.read("work/a (unsaved).md"), "mine");
    EXPECT_EQ(home.read("work/b.md"), "mine");
}

TEST_F(TextViewTest, TheOldestDocumentMakesRoomIfItAgrees) {
    for (int i = 0; i < 10; ++i) home.write("work/" + std::to_string(i) + ".md", "words");
    open();
    open_file("work/0.md");
    ASSERT_TRUE(window->click("tx-write"));
    window->type("mine ");
    home.write("work/0.md", "theirs");
    ASSERT_TRUE(sees("st-banner", "This file changed on disk while you were editing"));
    // Eight documents fit. Opening 8.md would push out 0.md, but that one is in conflict and
    // stays, so 1.md goes; 9.md then pushes out 2.md. What is left is 0 and 3 to 9.
    for (int i = 1; i < 10; ++i) open_file("work/" + std::to_string(i) + ".md");
    const auto& open_ones = main->memory.of<Studio>().documents;
    ASSERT_EQ(open_ones.size(), 8U);
    EXPECT_EQ(open_ones[0].view.file->path(), home / "work/0.md");
    EXPECT_EQ(open_ones[1].view.file->path(), home / "work/3.md");
    EXPECT_EQ(main->memory.of<PanelMemory>().tabs.size(), 8U);
    open_file("work/./0.md");  // it is open: it comes to the front with what was typed
    EXPECT_EQ(main->memory.of<Studio>().documents.size(), 8U);
    // Closing the tab does not get past the conflict either: the banner is still there and waits
    // for an answer.
    main.update([&](MainWindow& in, Cx& cx) {
        close_panel_tab(in, cx, {std::string(kDocumentTab), home / "work/0.md"});
    });
    ASSERT_TRUE(window->find("st-banner"));
    ASSERT_TRUE(window->click("st-mine"));
    EXPECT_TRUE(disk_has("work/0.md", "mine words"));
}

}  // namespace
}  // namespace zelk::app
