// The conversation as a list that builds only what shows: whatever comes, what one reads stays where it is.
#include <random>

#include "app/chat/chat_memory.h"
#include "app/window/window_test.h"

namespace zelk::app {
namespace {

// Drives a whole main window with a made-up thread: change() edits it as an engine would, turn()
// scrolls, and in_sight() and y_of() tell where rows ended up. Tests compare such positions before
// and after a change.
class Conversation : public MainWindowTest {
protected:
    // Turns of very different heights, some with work to unfold.
    void open_with(int turns) {
        connect_provider();
        open();
        // The thread comes up some time after the window opens, and change() takes the first one
        // in the map, so it has to be there by then.
        ASSERT_TRUE(window->wait_for([&] { return current_thread(std::as_const(main->app)) != nullptr; }));
        change([&](ThreadState& thread) {
            thread.fresh = false;
            // Not seeded, so it gives the same heights in each run.
            std::minstd_rand random;
            for (int i = 0; i < turns; ++i) {
                // Keyed by the index of the question, read before the question is added. With 5
                // items to a turn, these are 0, 5, 10 and so on.
                thread.turn_durations[thread.items.size()] = 3;
                thread.items.emplace_back(UserMessage{"question " + std::to_string(i)});
                for (int call = 0; call < 3; ++call)
                    thread.items.emplace_back(ToolCallItem{.id = std::to_string(i * 9 + call),
                                                           .name = "edit",
                                                           .kind = "edit",
                                                           .status = "completed",
                                                           .raw_input = R"({"path":"a.cpp"})"});
                std::string text;
                // Between 0 and 29 paragraphs, so that a list guessing the heights of unbuilt rows
                // would be off by a lot.
                for (size_t n = random() % 30; n > 0; --n) text += "An answer goes on for a while.\n\n";
                thread.items.emplace_back(AgentMessage{text + "End."});
            }
        });
        window->pass_time(std::chrono::milliseconds(400));
    }
    template <typename Act>
    void change(Act act) {
        main.update([&](MainWindow& in, Cx& cx) {
            act(in.app.threads.begin()->second);
            cx.notify();
        });
    }
    // The question that shows nearest to the middle, and where it is.
    std::pair<std::string, float> in_sight() {
        // Needs a transcript that has been laid out, as its box is used unchecked.
        const ui::Box view = *window->box_of("transcript");
        std::pair<std::string, float> best{"", 1e9f};
        // Steps by 5 because a turn is a question, three calls and an answer. Rows that aren't
        // built have no box and are passed over; if no question is built, the id stays empty.
        for (size_t i = 0; i < current_thread(std::as_const(main->app))->items.size(); i += 5)
            if (auto box = window->box_of("u-" + std::to_string(i));
                box && std::abs(box->y - view.y - 300) < std::abs(best.second - view.y - 300))
                best = {"u-" + std::to_string(i), box->y};
        return best;
    }
    // A row that isn't built gets a position far outside the window, so a comparison fails plainly
    // instead of reading a missing box.
    float y_of(const std::string& id) { return window->box_of(id).value_or(ui::Box{0, -1e6f, 0, 0}).y; }
    // Positive pixels move the content down, towards earlier turns. The pointer is put over the
    // list, and one frame passes so that boxes are up to date.
    void turn(float pixels) {
        window->wheel({700, 400}, {}, {0, pixels});
        window->pass_time(std::chrono::milliseconds(16));
    }
};

TEST_F(Conversation, ATableInAMessageTakesItsRoom) {
    open_with(1);
    change([&](ThreadState& thread) {
        thread.items[0] = UserMessage{"|Option|Type|\n|-|-|\n|one two three four five|x|\n"};
    });
    window->pass_time(std::chrono::milliseconds(50));
    EXPECT_LT(window->box_of("u-0")->height, 100);  // two rows, and nothing below them
}

TEST_F(Conversation, MovesWithTheWheelAndByNothingElse) {
    open_with(40);
    // With no number stored, the thread falls back to kTurnsAtOnce turns, which leaves earlier
    // ones behind the button.
    change([&](ThreadState&) { main.cell().value.memory.of<ChatMemory>().shown_turns.clear(); });
    EXPECT_TRUE(window->text_of("transcript").contains("question 39"));
    for (int i = 0; i < 60; ++i) {
        const auto [id, y] = in_sight();
        turn(120);
        // Without a question in sight there is nothing to measure, and once the button is built
        // the top is near, where the list may stop before the full 120 pixels.
        if (id.empty() || window->find("show-earlier")) continue;
        ASSERT_NEAR(y_of(id), y + 120, 1.5) << id << " after " << i << " turns of the wheel";
    }
    ASSERT_NE(window->find("show-earlier"), nullptr);
    // What comes above, below, or between doesn't move it.
    const auto [first, at] = in_sight();
    // Puts earlier turns above what is in sight, which must hold its place.
    ASSERT_TRUE(window->click("show-earlier"));
    window->pass_time(std::chrono::milliseconds(50));
    EXPECT_NEAR(y_of(first), at, 1.5);
    // Moves away from the top, to a place with rows above and below; then a new turn grows at the
    // end without pulling the view along.
    turn(-400);
    const auto [id, y] = in_sight();
    change([](ThreadState& thread) {
        thread.running = true;
        thread.items.emplace_back(UserMessage{"one more"});
        thread.items.emplace_back(AgentMessage{"It begins"});
    });
    for (int i = 0; i < 20; ++i) {
        change([](ThreadState& thread) {
            std::get<AgentMessage>(thread.items.back()).text += "\n\nand goes on";
        });
        window->pass_time(std::chrono::milliseconds(16));
    }
    EXPECT_NEAR(y_of(id), y, 1.5);
    // Work that unfolds under the pointer leaves its line there.
    const std::string fold = "fold-wk-" + main->app.current_thread_id + "-" + id.substr(2);
    const float line = y_of(fold);
    ASSERT_TRUE(window->click(fold));
    window->pass_time(std::chrono::milliseconds(50));
    EXPECT_NEAR(y_of(fold), line, 1.5);
}

TEST_F(Conversation, FollowsAnAnswerUntilSomebodyScrollsAway) {
    open_with(5);
    change([](ThreadState& thread) {
        thread.running = true;
        thread.items.emplace_back(UserMessage{"go on"});
        thread.items.emplace_back(AgentMessage{"It begins"});
    });
    auto goes_on = [&] {
        for (int i = 0; i < 30; ++i) {
            change(
                [](ThreadState& thread) { std::get<AgentMessage>(thread.items.back()).text += "\n\nmore"; });
            window->pass_time(std::chrono::milliseconds(16));
        }
    };
    // The view starts at the end, so it must still be there after 30 additions. The status text
    // checked here is the one for a turn without a live call.
    goes_on();
    EXPECT_TRUE(window->text_of("transcript").contains("Zelk is cooking"));
    EXPECT_TRUE(main->memory.of<ChatMemory>().rows.scroll().at_end());
    // Leaving the end stops the following: the offset must hold while the answer goes on growing
    // below.
    turn(200);
    const float offset = main->memory.of<ChatMemory>().rows.scroll().offset().y;
    goes_on();
    EXPECT_NEAR(main->memory.of<ChatMemory>().rows.scroll().offset().y, offset, 1.5);
    // Going back to the end takes the following up again, which the next 30 additions show.
    ASSERT_TRUE(window->click("jump-to-latest"));
    window->pass_time(std::chrono::milliseconds(400));
    goes_on();
    EXPECT_TRUE(main->memory.of<ChatMemory>().rows.scroll().at_end());
}

TEST_F(Conversation, AnAnswerStaysWhereItIsReadWhenItsTurnEnds) {
    open_with(2);
    change([](ThreadState& thread) {
        thread.running = true;
        thread.items.emplace_back(UserMessage{"go on"});
        for (int call = 0; call < 4; ++call)
            thread.items.emplace_back(
                ToolCallItem{.id = "c" + std::to_string(call), .kind = "edit", .status = "completed"});
        std::string text;
        // The answer has to be long, so that its top can be in view while the list is away from
        // its end.
        for (int i = 0; i < 60; ++i) text += "An answer goes on for a while.\n\n";
        thread.items.emplace_back(AgentMessage{text});
    });
    window->pass_time(std::chrono::milliseconds(400));
    const std::string answer =
        "a-" + std::to_string(current_thread(std::as_const(main->app))->items.size() - 1);
    // Scrolls back until the answer begins at least 150 pixels below the list's top, so that some
    // of the work above it is in sight too.
    const float top = window->box_of("transcript")->y;
    while (y_of(answer) < top + 150) turn(60);
    const float y = y_of(answer);
    change([](ThreadState& thread) {
        thread.running = false;
        // The turn is a question, four calls and an answer, so its question is 6 items from the
        // end: with 16 items that is index 10. The running flag and the duration change together,
        // and the work above folds in that same step.
        thread.turn_durations[thread.items.size() - 6] = 3;
    });
    window->pass_time(std::chrono::milliseconds(400));
    EXPECT_NEAR(y_of(answer), y, 1.5);
}

// The card shows 40 lines.
TEST_F(Conversation, ACommandsOutputIsCopiedWhole) {
    open_with(1);
    // With "last" added this makes 62 lines, more than the card shows, so copying from the visible
    // text would lose some.
    std::string output = "first\n";
    for (int i = 0; i < 60; ++i) output += "line\n";
    change([&](ThreadState& thread) {
        thread.items.emplace_back(ToolCallItem{.id = "long",
                                               .name = "shell",
                                               .kind = "execute",
                                               .status = "completed",
                                               .output_text = output + "last"});
    });
    // Unfolds the call first, since its copy button is part of what opens.
    ASSERT_TRUE(window->click("tr-long"));
    window->pass_time(std::chrono::milliseconds(400));
    turn(200);  // the end shows
    ASSERT_TRUE(window->click("ib-tc-long"));
    EXPECT_EQ(application->clipboard_text(), output + "last");
}

}  // namespace
}  // namespace zelk::app
