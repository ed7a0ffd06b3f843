/*
 * Drives the model view in a window as a user would: it opens an STL file, then drags, turns the
 * wheel, pinches, presses a key and clicks, and expects another picture after each. The order of
 * the steps matters, as each picture is compared with the one kept from the step before.
 */
#include "app/studio/models/model_view.h"

#include "app/panel/panel.h"
#include "app/parts/main_window.h"
#include "app/studio/documents.h"
#include "app/studio/read_document.h"
#include "app/window/window_test.h"

namespace zelk::app {
namespace {

class ModelViewTest : public MainWindowTest {};

TEST_F(ModelViewTest, TurnsPansAndZooms) {
    auto bytes = read_file_prefix("app/studio/models/samples/bracket_binary.stl", 1 << 20);
    ASSERT_TRUE(bytes);
    const std::string path = home.write("work/part.STL", bytes->bytes);
    open();
    window->resize(1300, 800);
    main.update([&](MainWindow& in, Cx& cx) { ASSERT_TRUE(open_studio_document(in, cx, path)); });
    window->pass_time(std::chrono::milliseconds(400));
    sees("m3-info", "68 triangles, 60 by 30 by 45");
    const ui::Box place = *window->box_of("model");
    const ui::Point middle{place.x + place.width / 2, place.y + place.height / 2};

    // The picture follows each change, and is another one each time.
    std::string before;
    // Waits for a picture unlike the last, then lets 300 ms pass before keeping one: a frame still
    // on its way from this step would otherwise pass for the effect of the next.
    auto changes = [&](std::string_view what) {
        const bool other = window->wait_for([&] { return window->picture().png() != before; });
        EXPECT_TRUE(other) << what;
        for (int i = 0; i < 3; i++) window->pass_time(std::chrono::milliseconds(100));
        before = window->picture().png();
    };
    changes("it shows");
    window->press(middle);
    window->move({middle.x + 60, middle.y + 20});
    window->move({middle.x + 60, 2000});  // out of the window
    window->release({middle.x + 60, 2000});
    changes("a drag");
    window->wheel(middle, {0, 3});
    changes("the wheel");
    window->pinch(middle, 0.7f);
    changes("a pinch");
    window->key("left");
    changes("a key");
    EXPECT_TRUE(window->click("m3-up"));
    changes("z up");
    EXPECT_TRUE(window->click("m3-top"));
    changes("from the top");
    main.update([](MainWindow& in, Cx& cx) {
        in.memory.of<PanelMemory>().width = 320;
        cx.notify();
    });
    // In the narrow panel one button gives way while the other has to stay.
    EXPECT_EQ(window->find("m3-top"), nullptr);
    EXPECT_NE(window->find("m3-up"), nullptr);

    // Text without a vertex reads as a mesh without triangles, not as a damaged file.
    home.write("work/part.STL", "solid\n");
    sees("st-failed", "There is no surface to draw in this file");
}

}  // namespace
}  // namespace zelk::app
