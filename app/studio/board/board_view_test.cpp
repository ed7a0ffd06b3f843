/*
 * Drives a board in a headful of real gestures: a test writes a board's JSON to disk, opens it
 * through the main window, then draws, types and clicks on the canvas. What happened is read back
 * in two ways, from the elements that are in the window and from the words in the saved file. The
 * steps of a test build on each other, as selection, scroll and undo history carry over from one
 * to the next. Loading, saving and following the file go on in the background, so results from
 * there are waited for.
 */
#include "app/studio/board/board_view.h"

#include "app/parts/main_window.h"
#include "app/studio/documents.h"
#include "app/window/window_test.h"
#include "tests/prepared_home.h"
#include "ui/window/scene.h"

namespace zelk::app {
namespace {

class BoardViewTest : public MainWindowTest {
protected:
    // The canvas is measured once, after the board has appeared. A later change of the window's
    // size would leave `at` with old places.
    void show(const std::string& content) {
        path = home.write("work/plan.zelkboard.json", content);
        open();
        window->resize(1300, 800);
        main.update([&](MainWindow& in, Cx& cx) { ASSERT_TRUE(open_studio_document(in, cx, path)); });
        window->pass_time(std::chrono::milliseconds(400));
        ASSERT_TRUE(window->wait_for([&] { return window->find("board") != nullptr; }));
        canvas = *window->box_of("board");
    }
    // From a place on the canvas to one in the window, which is what the pointer calls take.
    ui::Point at(float x, float y) { return {canvas.x + x, canvas.y + y}; }
    void drag(ui::Point from, ui::Point to) {
        window->press(from);
        window->move(to);
        window->release(to);
    }
    // Compares raw text, so the order of the keys and the spaces between them have to be just as
    // the board writes them.
    bool saved(std::string_view words) {
        return window->wait_for([&] { return home.read("work/plan.zelkboard.json").contains(words); });
    }

    std::string path;
    ui::Box canvas;
};

TEST_F(BoardViewTest, DrawsWritesAndSaves) {
    show("");
    EXPECT_TRUE(window->text_of("bd-hint").contains("An empty board"));
    EXPECT_TRUE(window->click("st-note"));
    EXPECT_EQ(window->find("bd-hint"), nullptr);
    // From 50 to 250 across and from 50 to 170 down: the 200 by 120 that the saved note has below.
    drag(at(50, 50), at(250, 170));
    ASSERT_NE(window->find("bd-text"), nullptr);
    window->type("Buy milk");
    const float before = window->box_of("bd-text")->x;
    // Scrolling goes on while the text is open, and the open text has to move along with its note.
    window->wheel(at(20, 20), {0, 0}, {-30, 0});
    EXPECT_EQ(window->box_of("bd-text")->x, before - 30);
    window->key("enter");
    EXPECT_EQ(window->find("bd-text"), nullptr);
    EXPECT_TRUE(saved(R"("w": 200, "h": 120, "text": "Buy milk", "color": "yellow")"));

    window->key("enter");
    window->type("!");
    window->key("ctrl-l");  // whoever goes elsewhere has written it
    EXPECT_TRUE(saved("Buy milk!"));
    EXPECT_TRUE(window->click("bd-undo"));
    // After the scroll by 30 the note covers 20 to 220 across and 50 to 170 down, so this click
    // lands on it and not on the empty canvas.
    window->press(at(90, 90));
    window->release(at(90, 90));

    // Commands by key, by the menus, and back.
    window->key("ctrl-d");
    EXPECT_TRUE(window->click("bd-dot"));
    EXPECT_TRUE(window->click("blue"));
    EXPECT_EQ(window->find("bd-colors"), nullptr);
    EXPECT_TRUE(saved(R"("text": "Buy milk", "color": "blue")"));
    // Two commands were given, ctrl-d and the colour, so two steps back are needed: one by the
    // button, one by the key.
    EXPECT_TRUE(window->click("bd-undo"));
    window->key("ctrl-z");
    EXPECT_TRUE(saved("\"text\": \"Buy milk\", \"color\": \"yellow\" }\n  ]"));
    EXPECT_TRUE(window->click("bd-more"));
    // The menu offers this only while something is selected.
    EXPECT_EQ(window->find("b-dup"), nullptr);
    EXPECT_TRUE(window->click("b-redo"));

    const std::string picture = home / "plan.svg";
    // The answer has to lie ready before the click that asks for the file's name.
    application->answer_next_question({picture});
    EXPECT_TRUE(window->click("bd-more"));
    EXPECT_TRUE(window->click("b-svg"));
    sees("bd-notice", "Saved plan.svg");
    EXPECT_TRUE(home.read("plan.svg").contains(">Buy milk</text>"));
}

// While a stroke is drawn, what the agent wrote waits: the stroke would go on in its item.
TEST_F(BoardViewTest, TheAgentDrawsWhileThePersonDoes) {
    show(R"({"items": [{"id": "a", "kind": "box", "x": 0, "y": 0, "text": "Plan"}]})");
    window->key("ctrl-0");
    window->press(at(5, 5));
    window->release(at(5, 5));
    window->key("p");
    window->press(at(30, 30));
    // The stroke stays unfinished from here until the release, with the other side's write in
    // between.
    window->move(at(60, 60));
    home.write("work/plan.zelkboard.json",
               R"({"items": [{"id": "a", "kind": "box", "x": 0, "y": 0, "text": "Plan"},
                             {"id": "b", "kind": "note", "x": 300, "y": 0, "text": "by the agent"}]})");
    // Longer than the 500 ms after which an edit is saved, so a save in the middle of the stroke
    // would be tried in this time.
    window->pass_time(std::chrono::milliseconds(900));
    window->move(at(90, 30));
    window->release(at(90, 30));
    // Both have changed it: both versions stand until one is chosen.
    sees("st-banner", "This file changed on disk while you were editing");
    EXPECT_TRUE(window->click("st-theirs"));
    ASSERT_TRUE(window->wait_for([&] { return window->find("st-banner") == nullptr; }));
    window->key("escape");
    window->key("ctrl-a");
    // One step right takes the new note from 300 to 301. Its size was not in the JSON above: 160
    // by 120 is what the board fills in.
    window->key("right");
    EXPECT_TRUE(saved(R"("x": 301, "y": 0, "w": 160, "h": 120, "text": "by the agent")"));
}

TEST_F(BoardViewTest, WhatTheAgentEditsAppearsAtOnce) {
    connect_provider();
    test::choose_mode("full-access");
    show("");
    EXPECT_TRUE(window->click("st-box"));
    drag(at(100, 100), at(200, 160));
    // The edit below looks for the line break and bracket that end the list, so the box has to be
    // on disk first. It also needs an item before its comma.
    ASSERT_TRUE(saved(R"("kind": "box")"));
    model.add({.calls = {{"read_file", R"({"path":"plan.zelkboard.json"})"}}});
    model.add({.calls = {{"edit_file",
                          R"({"path":"plan.zelkboard.json","old_string":"\n  ]","new_string":)"
                          R"(",\n    {\"id\": \"db\", \"kind\": \"note\", \"x\": 5, \"y\": 5}\n  ]"})"}}});
    model.add({.text = "Drawn"});
    window->key("ctrl-l");
    say("sketch it");
    ASSERT_TRUE(sees("transcript", "Drawn"));
    // Once it is there a click selects it; moved by hand, it is written in our words.
    const ui::Point note = at(canvas.width / 2 + 40, canvas.height / 2 + 40);
    EXPECT_TRUE(window->wait_for([&] {
        window->press(note);
        window->release(note);
        window->click("bd-more");
        const bool selected = window->find("b-dup") != nullptr;
        // Closes the menu again, so that the next try starts as this one did.
        window->click("bd-more");
        return selected;
    }));
    window->press(note);
    window->release(note);
    // Only y changes, from 5 to 6. Size and colour, which the edit left out, are written with it.
    window->key("down");
    EXPECT_TRUE(saved(R"("x": 5, "y": 6, "w": 160, "h": 120, "color": "ink" })"));
}

TEST_F(BoardViewTest, LooksAround) {
    show(R"({"items": [{"id": "a", "kind": "box", "x": 0, "y": 0}]})");
    window->press(at(5, 5));
    window->release(at(5, 5));
    // The pointer is moved each time, as the cursor is asked for the place under it.
    auto cursor = [&] {
        window->move(at(9, 9));
        return window->scene().cursor();
    };
    EXPECT_EQ(cursor(), ui::Cursor::arrow);
    window->key("space");
    EXPECT_EQ(cursor(), ui::Cursor::grab);
    drag(at(100, 100), at(50, 100));
    window->key_up("space");
    EXPECT_EQ(cursor(), ui::Cursor::arrow);
    // Forty steps of 1.2 multiply to about 1470, far beyond any ordinary zoom.
    for (int i = 0; i < 40; i++) window->pinch(at(30, 30), 1.2f);
    window->key("ctrl--");
    window->key("ctrl-z");  // none of this is an edit
    window->pass_time(std::chrono::seconds(1));
    // The JSON given above has no "version", so one in the file would mean that the board had been
    // written.
    EXPECT_FALSE(home.read("work/plan.zelkboard.json").contains("version"));
}

}  // namespace
}  // namespace zelk::app
