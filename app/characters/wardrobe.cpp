/*
 * Builds the panel in which a character is dressed: a large moving preview, a button for a random
 * look, and rows of whole characters, furs and things. Each choice on offer is a complete look
 * made from the current one with a single part replaced, and a click passes its text to the
 * caller's function. Nothing here stores the chosen look: the caller has to pass it in again for
 * the panel to show it. The small pictures are made in the background and kept between drawings.
 */
#include "app/characters/wardrobe.h"

#include <map>

#include "app/characters/film.h"
#include "app/characters/looks.h"
#include "app/characters/sprite.h"
#include "base/crypto/random.h"
#include "base/text/interface_language.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;
using Choose = std::function<void(const std::string&)>;

// Looks as small pictures, made beside the window and kept.
struct Thumbnails {
    // By look, without the "-idle" that is added for making the picture.
    std::map<std::string, ui::Image> made;
    std::map<std::string, ui::Task> making;
};

// Gives a square of the asked size at once, empty until its picture is there, so nothing moves
// when it comes. The first call for a look starts the work, and the redraw at its end finds the
// picture in the store.
Element picture_of(const std::string& look, float size, const ui::Context& cx) {
    constexpr int kPixels = 128;
    auto pictures = cx.state<std::shared_ptr<Thumbnails>>("wardrobe-pictures");
    if (!pictures)
        cx.state<std::shared_ptr<Thumbnails>>("wardrobe-pictures") = pictures =
            std::make_shared<Thumbnails>();
    Element place = ui::row().size(size, size).rigid();
    if (const auto found = pictures->made.find(look); found != pictures->made.end())
        return std::move(place).child(ui::picture(found->second).size(size, size));
    // The entry stays after the work is done, so a look is asked for once, however often it is
    // drawn.
    if (!pictures->making.contains(look))
        pictures->making[look] = ui::run_in_background(
            [look, weak = std::weak_ptr(pictures)](const Cancel&) -> std::function<void()> {
                // The picture is made while this inner function is being built, which is still
                // part of the background work. The function itself has just the quick rest to do:
                // store it and redraw.
                return [look, weak, picture = character_picture(look + "-idle", kPixels)] {
                    // The store may be gone by now; then the picture is dropped. A strong pointer
                    // in a task that the store itself holds could keep both alive.
                    if (const auto all = weak.lock()) all->made[look] = picture;
                    ui::redraw();
                };
            });
    return place;
}

// Lives for one building of the panel and holds references, so click handlers copy `choose` out of
// it instead of keeping the picker.
struct Picker {
    std::string prefix;
    const ui::Context& cx;
    const Theme& theme;
    Choose choose;
};

// One look can stand in several rows at once, as the current one does for each place, so `part`
// keeps the ids apart: "pet-look", "2-" and "scout" give "pet-look-2-scout". The border is there
// unselected too, without colour, so selecting shifts nothing.
Element chip(const Picker& picker, std::string_view part, const std::string& look, std::string label,
             bool selected) {
    constexpr float kWidth = 78, kPicture = 60;
    return ui::column()
        .id(picker.prefix + "-" + std::string(part) + look)
        .width(kWidth)
        .padding(2, 4)
        .gap(2)
        .align(ui::Align::center)
        .radius(10)
        .border(2, selected ? picker.theme.accent : ui::Colour{})
        .hover({.fill = picker.theme.tint_faint})
        .cursor(ui::Cursor::hand)
        .on_click([choose = picker.choose, look](ui::PointerEvent&) { choose(look); })
        .child(picture_of(look, kPicture, picker.cx))
        .child(ui::text(std::move(label)).text_size(11.5f, 15).colour(picker.theme.text_soft).ellipsis());
}

Element section(Phrase title, Element content, const Theme& theme) {
    return ui::column()
        .gap(6)
        .child(
            ui::text(translate(title)).text_size(12, 17).weight(ui::Weight::medium).colour(theme.text_muted))
        .child(std::move(content));
}

Element furs(const Picker& picker, const Look& now) {
    constexpr float kSwatch = 38, kDot = 26;
    Element row = ui::row().wrap().gap(6);
    for (const FurColour& fur : fur_colours()) {
        // What is worn stays; only the fur is another.
        Look look = now;
        look.fur = fur.word;
        row.add(ui::row()
                    .id(picker.prefix + "-" + std::string(fur.word))
                    .size(kSwatch, kSwatch)
                    .rigid()
                    .centred()
                    .radius(ui::kRound)
                    .border(2, now.fur == fur.word ? picker.theme.accent : ui::Colour{})
                    .cursor(ui::Cursor::hand)
                    .tooltip(translate(fur.label))
                    .on_click(
                        [choose = picker.choose, text = look_text(look)](ui::PointerEvent&) { choose(text); })
                    .child(ui::row().size(kDot, kDot).rigid().radius(ui::kRound).fill(ui::rgb(fur.colour))));
    }
    return row;
}

Element things(const Picker& picker, const Look& now, size_t place) {
    Element row = ui::row().wrap().gap(4);
    const auto add = [&](std::string_view thing, Phrase label) {
        Look look = now;
        // Takes the place of what was worn there, which keeps it to one thing for each place.
        look.worn[place] = thing;
        row.add(chip(picker, std::to_string(place) + "-", look_text(look), translate(label),
                     now.worn[place] == thing));
    };
    // The empty word stands for a bare place, so this chip is the selected one when nothing is
    // worn there.
    add({}, "Nothing"_t);
    for (const Wearable& thing : wearing_places()[place].things) add(thing.word, thing.label);
    return row;
}

// Always something on the head, elsewhere half the time.
std::string surprise() {
    // One byte for each of the four places, and the fifth for the fur.
    uint8_t chance[5] = {};
    random_bytes(chance, sizeof chance);
    Look look{fur_colours()[chance[4] % fur_colours().size()].word, {}};
    // The lowest bit decides whether something is worn and the rest decides what, so one doesn't
    // sway the other. With five things, a 7 is odd and takes number 7 / 2 % 5 = 3; a 6 leaves the
    // place bare, except on the head. Every place needs at least one thing, as its count is
    // divided by.
    for (size_t place = 0; place < look.worn.size(); ++place)
        if (const auto things = wearing_places()[place].things;
            place + 1 == look.worn.size() || chance[place] % 2 != 0)
            look.worn[place] = things[chance[place] / 2 % things.size()].word;
    return look_text(look);
}

}  // namespace

Element wardrobe(std::string_view prefix, const std::string& look, const ui::Context& cx, Choose choose) {
    constexpr float kNow = 150;
    const Theme& theme = cx.theme();
    const Picker picker{std::string(prefix), cx, theme, choose};
    // A text that can't be read is shown as the plain default look.
    const Look now = parse_look(look).value_or(Look{});
    // Written anew, so that a role spelt out in parts becomes its name and its chip is marked
    // below, where texts are compared.
    const std::string text = look_text(now);
    Element characters = ui::row().wrap().gap(4);
    for (const NamedLook& named : named_looks())
        characters.add(chip(picker, "", std::string(named.look), translate(named.label), text == named.look));
    Element all =
        ui::column()
            .gap(16)
            .padding(0, 12)
            .child(
                ui::row()
                    .wrap()
                    .align(ui::Align::center)
                    .gap(12)
                    .child(sprite({.id = picker.prefix + "-now", .name = text + "-idle", .size = kNow}, cx))
                    .child(
                        ui::text_button(picker.prefix + "-surprise", translate("Surprise me"), false, theme)
                            .on_click([choose](ui::PointerEvent&) { choose(surprise()); })))
            .child(section("Characters"_t, std::move(characters), theme))
            .child(section("Fur"_t, furs(picker, now), theme));
    // Counts down from the head to the neck. The test comes before the decrement, so the body sees
    // 3, 2, 1, 0 and the unsigned number never has to go below zero to end the loop.
    for (size_t place = wearing_places().size(); place-- > 0;)
        all.add(section(wearing_places()[place].label, things(picker, now, place), theme));
    return all;
}

}  // namespace zelk::app
