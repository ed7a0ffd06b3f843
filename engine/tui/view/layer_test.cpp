/*
 * Drives Layers with simple sheets that record what happens to them, and reads each drawn picture
 * back as one string. The test is one long story: each step goes on with the stack that the step
 * before left.
 */
#include "engine/tui/view/layer.h"

#include <gtest/gtest.h>

#include <string>

#include "engine/tui/render/theme.h"

namespace zelk::tui {
namespace {

using Place = Layer::View::Place;

// Takes a text only if `keys` contains it, and closes itself on "x". An empty `text` gives no
// rows, which is how a sheet is absent for a while.
struct Sheet : Layer {
    Sheet(std::string text, Place place = Place::instead, std::string keys = {})
        : text(std::move(text)), keys(std::move(keys)), place(place) {}

    bool key(const Key& key) override {
        if (!keys.contains(key.text)) return false;
        taken += key.text;
        if (key.text == "x") closed = true;
        if (when_taken) when_taken();
        return true;
    }
    View view(const Room& room, const Theme&) override {
        rows = room.rows;
        View view{.place = place};
        if (!text.empty()) view.rows = {{{text, {}, {}}}};
        return view;
    }
    void reached_terminal() override { seen = true; }
    void left_terminal() override { seen = false; }

    std::string text, keys, taken;
    Place place;
    std::function<void()> when_taken;
    int rows{};
    bool seen{};
};

struct Stack {
    Sheet* open(std::string text, Place place, std::string keys, Layers::Over over = Layers::Over::menus) {
        auto sheet = std::make_unique<Sheet>(std::move(text), place, std::move(keys));
        // The pointer is good only until the sheet is closed and swept.
        Sheet* shown = sheet.get();
        layers.open(std::move(sheet), over);
        return shown;
    }
    std::string draw() {
        Picture picture;
        ends_with_composer = layers.draw(picture, composer, {80, 24}, built_in_theme(true));
        std::string rows = picture.full_screen ? "whole: " : "";
        for (const Line& row : picture.full_screen ? *picture.full_screen : picture.bottom)
            rows += row.front().text + " ";
        return rows;
    }
    bool type(std::string text) {
        const bool taken = layers.key({.kind = Key::Kind::text, .text = std::move(text)});
        // Closed sheets go only after key() has returned, as the function of one may still have
        // been running.
        layers.sweep();
        return taken;
    }
    Layers layers;
    Sheet composer{"composer"};
    bool ends_with_composer = false;
};

TEST(Layers, StandOverTheComposerAndTakeKeysFromTheTop) {
    using Over = Layers::Over;
    Stack stack;
    EXPECT_EQ(stack.draw(), "composer ");
    EXPECT_TRUE(stack.ends_with_composer);
    // Of 24 rows, 1 and 2 are taken off.
    EXPECT_EQ(stack.composer.rows, 21) << "one row of the conversation stays, two are the footer's";

    Sheet* card = stack.open("card", Place::below, "1x", Over::all_but_cards);
    stack.open("later card", Place::below, "1", Over::all_but_cards);
    EXPECT_EQ(stack.draw(), "composer later card card ");
    EXPECT_FALSE(stack.ends_with_composer);
    stack.layers.reached_terminal();
    EXPECT_TRUE(card->seen);
    EXPECT_TRUE(stack.type("1"));
    EXPECT_EQ(card->taken, "1") << "the older one comes first";
    // No card has "a" among its keys, so it is left to the composer.
    EXPECT_FALSE(stack.type("a"));

    Sheet* menu = stack.open("menu", Place::instead, "abx1");
    // Opening this one closes the menu whose function is running; type() then sweeps it, so `menu`
    // must not be used after that.
    menu->when_taken = [&] { stack.open("another menu", Place::instead, "1"); };
    EXPECT_TRUE(stack.type("a")) << "what is typed ahead is for the menu";
    EXPECT_EQ(stack.draw(), "another menu ");
    // The new menu stands instead of all beneath it, so the card was told that it left the
    // terminal.
    EXPECT_FALSE(card->seen);
    stack.open("everything", Place::screen, "x", Over::all);
    EXPECT_EQ(stack.draw(), "whole: everything ");
    EXPECT_TRUE(stack.type("x"));
    // "x" has closed and swept the full screen layer, and the second menu is still open until
    // here.
    stack.layers.close_menus();
    EXPECT_FALSE(stack.layers.menu_open());
    stack.layers.sweep();

    card->text.clear();  // it isn't there for now
    EXPECT_EQ(stack.draw(), "composer later card ");
    EXPECT_TRUE(stack.type("1"));
    // The second "1" went to the later card, since the older one had no rows in the last draw.
    EXPECT_EQ(card->taken, "1");
}

}  // namespace
}  // namespace zelk::tui
