/*
 * Checks that whatever can be clicked on a page gets the pointer over the whole height it shows.
 * find_targets walks the element tree once and copies the boxes of what takes clicks, cut to what
 * is in sight; the test then moves the pointer over each and asks the scene who would take a press
 * there. Because the targets are copies, the window must have its final size and its content
 * before the walk. The same test runs once for each name that pages() gives.
 */
#include <fmt/format.h>

#include "app/settings/pages.h"
#include "app/window/window_test.h"
#include "tests/window/chat_sample.h"
#include "ui/state/loop.h"
#include "ui/window/scene.h"

namespace zelk::app {
namespace {

using ui::Box, ui::Element;

Box cut(const Box& box, const Box& to) {
    // Boxes that don't meet give a negative size: x 0 and width 10, cut to x 20 and width 5, has
    // width 10 - 20 = -10. Callers pass the result to empty() before they use it.
    const float left = std::max(box.x, to.x), top = std::max(box.y, to.y);
    return {left, top, std::min(box.x + box.width, to.x + to.width) - left,
            std::min(box.y + box.height, to.y + to.height) - top};
}

bool empty(const Box& box) { return box.width < 1 || box.height < 1; }

bool within(const Box& box, const Box& outer) {
    return box.x >= outer.x && box.y >= outer.y && box.x + box.width <= outer.x + outer.width &&
           box.y + box.height <= outer.y + outer.height;
}

struct Target {
    std::string name;
    Box box, seen;
    Box from;  // where the pointer comes from: there it begins to show
};

// Whatever takes clicks and is in sight, or would be while the pointer is near.
void find_targets(const Element& element, std::string name, Box seen, Box from,
                  std::vector<const Element*> around, std::vector<Target>& targets) {
    // An element without a key goes by the nearest key above it, so that a failure can name it.
    if (!element.key.empty()) name = element.key;
    around.push_back(&element);
    if (const ui::Extras* more = element.more.get()) {
        if (!element.look.visible) {
            if (!more->group_hover.visible.value_or(false)) return;
            // The innermost group of that name wins, as the list runs from the root inwards. Its
            // part in sight is handed on to the children too.
            for (const Element* outer : around)
                if (outer->more && outer->more->group == more->in_group) from = cut(outer->box, seen);
            if (empty(from)) return;
        }
        const Box own = cut(element.box, seen);
        if (more->on.click && !empty(own))
            targets.push_back({name, element.box, own, empty(from) ? own : from});
    }
    // A clip binds only what is inside, so the element's own box was cut before this.
    if (element.style.clip) seen = cut(element.box, seen);
    if (empty(seen)) return;
    for (const Element& child : element.children) find_targets(child, name, seen, from, around, targets);
}

class Glide : public MainWindowTest, public testing::WithParamInterface<std::string> {};

TEST_P(Glide, WhatIsInSightCanBePressedOverItsWholeHeight) {
    const test::TempEnvironment no_market{"ZELK_TEST_MARKET_ORIGIN", "http://127.0.0.1:1"};
    open();
    main.update([](MainWindow& in, Cx& cx) {
        in.app.threads.clear();
        fill_with_sample(in, GetParam());
        cx.notify();
    });
    window->resize(1280, 2600);  // the whole conversation
    EXPECT_TRUE(window->wait_for([] { return !ui::loop::work_is_out(); }));
    window->pass_time(std::chrono::seconds(1));
    std::vector<Target> targets;
    const float height = window->height() - 6;  // below that, the pointer resizes the window
    find_targets(window->tree(), "", {0, 0, window->width(), height}, {}, {}, targets);
    // Without this, a page that showed nothing would pass, as the loop below would have nothing to
    // try.
    EXPECT_GT(targets.size(), 10U);
    for (const Target& target : targets) {
        const float x = target.seen.x + target.seen.width / 2, y = target.seen.y + target.seen.height / 2;
        const ui::Point from{target.from.x + target.from.width / 2, target.from.y + target.from.height / 2};
        for (float way = 0; way <= 1; way += 0.01f)  // straight there, as hands do
            window->move({from.x + way * (x - from.x), from.y + way * (y - from.y)});
        std::string missed;
        // The middle of each row of pixels: a target 20 high is tried at 0.5, 1.5 and on to 19.5.
        for (float down = 0.5f; down < target.seen.height; ++down) {
            const ui::Point at{x, target.seen.y + down};
            window->move(at);
            const Element* taker = window->scene().taker(at);
            // A child inside the target may take the press, so boxes are compared, not elements.
            // Only the first miss is kept.
            if (missed.empty() && !(taker && within(taker->box, target.box)))
                missed = fmt::format("{} pixels down: {}", down, taker ? taker->key : "nobody");
        }
        EXPECT_EQ(missed, "") << target.name;
    }
}

std::vector<std::string> pages() {
    std::vector<std::string> all{"chat", "asking", "hard", "home"};
    for (const SettingsPage& page : settings_pages()) all.push_back("settings/" + std::string(page.word));
    return all;
}
INSTANTIATE_TEST_SUITE_P(Pages, Glide, testing::ValuesIn(pages()));

}  // namespace
}  // namespace zelk::app
