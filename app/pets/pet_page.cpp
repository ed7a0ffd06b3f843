/*
 * Builds the settings page for desktop pets from the shared PetHome state: the desktop switches on
 * top, and below them either the list of pets or, while `edited` holds a record, the form for it.
 * Clicks go through act, which changes PetHome and then notifies the main window. The form works
 * on a copy: chips and wardrobe write into `edited`, while name and favourite line stay in their
 * text inputs until Save collects them. Save and removal first change the config and then call
 * apply_pets; Cancel just drops the copy.
 */
#include "app/pets/pet_page.h"

#include <algorithm>

#include "app/characters/looks.h"
#include "app/characters/sprite.h"
#include "app/characters/wardrobe.h"
#include "app/parts/blocks.h"
#include "app/pets/home.h"
#include "base/contains.h"
#include "base/process/environment.h"
#include "base/text/interface_language.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

// The position of a label is the enum's value, both when a row prints size and tone and when a
// chip is clicked. The stored words in pets.cpp follow the same order, so a label moved here alone
// would show one size and save another.
constexpr Phrase kSizes[] = {"Small"_t, "Medium"_t, "Large"_t},
                 kTones[] = {"Cheerful"_t, "Calm"_t, "Cheeky"_t, "Brief"_t};

// A click that changes the pets.
template <typename Act>
auto act(MainWindow& window, Cx& cx, Act change) {
    // The handle and the change are captured by value, because the click comes long after this
    // build of the page has ended. The window is notified after the update, so that what it draws
    // next has the new state.
    return cx.listen([home = pet_home(window, cx), change](MainWindow&, Cx& now) {
        home.update([&](PetHome& in, PetCx& own) { change(in, own); });
        now.notify();
    });
}

// Counts only while pets are switched on. With the switch off, the `out` flags merely remember who
// was shown, and they must not block a row, since toggle_pet clears them before it shows the
// clicked pet.
bool is_full(const PetsConfig& config) {
    return config.on && static_cast<size_t>(std::ranges::count_if(config.pets, &PetRecord::out)) >= kMostOut;
}

Element muted(std::string words, const Theme& theme) {
    return ui::text(std::move(words)).text_size(12.5f, 18).colour(theme.text_muted);
}

Element desktop(MainWindow& window, Cx& cx, const PetsConfig& config) {
    const Theme& theme = cx.theme();
    // `change` is a plain function pointer, so what is passed here can't capture anything and is
    // copied into the click handler.
    const auto row = [&](std::string id, Phrase label, std::optional<std::string> about, bool on,
                         void (*change)(PetsConfig&)) {
        return settings_row(
            translate(label), std::move(about),
            ui::toggle_switch(std::move(id), on, theme)
                .on_click(
                    act(window, cx, [change](PetHome& in, PetCx& now) { change_pets(in, now, change); })),
            theme);
    };
    std::vector<Element> rows;
    // switch_pets does more than flip the flag: it also puts a pet out when none is, so switching
    // on has something to show.
    rows.push_back(row("pet-on", "Show pets on the desktop"_t, {}, config.on, switch_pets));
    rows.push_back(row("pet-top", "Stay on top"_t, translate("Keep pets above other windows"), config.top,
                       [](PetsConfig& now) { now.top = !now.top; }));
    rows.push_back(row("pet-steps", "Show each step"_t,
                       translate("A short line while Zelk works, such as the file it is editing"),
                       config.steps, [](PetsConfig& now) { now.steps = !now.steps; }));
    // A non-empty WAYLAND_DISPLAY is taken as a sign of a Wayland session and selects the more
    // specific warning.
    rows.push_back(settings_hint(
        translate(
            environment_variable("WAYLAND_DISPLAY").empty()
                ? "Some Linux desktops do not keep small windows on top or see-through."_t
                : "Your desktop uses Wayland, which decides where windows go. The pet may not return to its "
                  "spot or stay on top."_t),
        theme));
    return settings_section("On your desktop"_t, std::move(rows), theme);
}

// The pet is looked up by id on the click, since the config may have changed after the row was
// built; an id that is gone does nothing. While pets are switched off each row looks off, so the
// click means "show", even for a pet whose `out` flag is still set.
void toggle_pet(PetHome& home, PetCx& cx, const std::string& id) {
    const PetRecord* pet = home.config.find(id);
    if (!pet) return;
    const bool shown = !home.config.on || !pet->out;
    // Old flags go first, so that the clicked pet comes up alone. If A and B were out when pets
    // were switched off, clicking C shows just C; otherwise A and B would return with it and count
    // towards kMostOut.
    if (!home.config.on)
        for (PetRecord& each : home.config.pets) each.out = false;
    show_pet(home.config, id, shown);
    apply_pets(home, cx);
}

// The second line is the pet's favourite line or, when that is empty, its size and tone, such as
// "Medium, Calm". Edit hands over the record as it was when the row was built; save_pet later
// takes `out` and `spot` from the config again, so the age of this copy doesn't matter for them.
Element pet_row(MainWindow& window, Cx& cx, const PetsConfig& config, const PetRecord& pet) {
    const Theme& theme = cx.theme();
    const bool shown = pet.out && config.on;
    Element toggle =
        ui::toggle_switch("pet-out-" + pet.id, shown, theme)
            .on_click(act(window, cx, [id = pet.id](PetHome& in, PetCx& now) { toggle_pet(in, now, id); }));
    // The switch is only dimmed and still takes clicks: show_pet then refuses, because kMostOut
    // others are out. A shown pet's switch keeps its full strength, as hiding is what makes room.
    if (is_full(config) && !shown) toggle = std::move(toggle).opacity(0.4f);
    return ui::row()
        .align(ui::Align::center)
        .gap(12)
        .padding(0, 6)
        .child(sprite({.id = "pet-face-" + pet.id, .name = pet.look + "-idle", .size = 52}, cx))
        .child(ui::column()
                   .fill_rest()
                   .child(ui::text(pet.name)
                              .text_size(13.5f, 19)
                              .weight(ui::Weight::medium)
                              .colour(theme.text)
                              .ellipsis())
                   .child(muted(pet.line.empty() ? translate(kSizes[size_t(pet.size)]) + ", " +
                                                       translate(kTones[size_t(pet.tone)])
                                                 : pet.line,
                                theme)
                              .ellipsis()))
        .child(ui::text_button("pet-edit-" + pet.id, translate("Edit"), false, theme)
                   .on_click(act(window, cx, [pet](PetHome& in, PetCx&) { begin_pet_edit(in, pet, false); })))
        .child(std::move(toggle));
}

// Picks the first of the kRoleLooks looks that no pet wears, and "zelk" once they are all worn.
// Whole look strings are compared, so a pet whose look no longer equals the role's leaves that
// role free again.
std::string next_look(const PetsConfig& config) {
    for (const NamedLook& role : named_looks().first(kRoleLooks))
        if (!contains(config.pets, role.look, &PetRecord::look)) return std::string(role.look);
    return "zelk";
}

Element list(MainWindow& window, Cx& cx, const PetsConfig& config) {
    const Theme& theme = cx.theme();
    std::vector<Element> rows;
    for (const PetRecord& pet : config.pets) rows.push_back(pet_row(window, cx, config, pet));
    // Two limits apply: kMostPets for the pets one can have, kMostOut for those on the desktop at
    // once. The first is reported first, because it also takes the button for a new pet away.
    const bool has_room = config.pets.size() < kMostPets;
    std::string words =
        !has_room         ? translate("You can have up to {n} pets", {{"n", std::to_string(kMostPets)}})
        : is_full(config) ? translate("{n} pets fit on the desktop. Hide one to show another.",
                                      {{"n", std::to_string(kMostOut)}})
                          : translate("Pick a character and dress it up");
    Element foot = ui::row()
                       .align(ui::Align::center)
                       .gap(12)
                       .padding(0, 10)
                       .child(ui::row().fill_rest().child(muted(std::move(words), theme)));
    if (has_room)
        foot.add(ui::text_button("pet-new", translate("New pet"), config.pets.empty(), theme)
                     .on_click(act(window, cx, [](PetHome& in, PetCx&) {
                         // The look is chosen on the click from the config of that moment. The new
                         // pet isn't in the config yet; it gets there through Save.
                         begin_pet_edit(in, new_pet(next_look(in.config)), true);
                     })));
    rows.push_back(std::move(foot));
    return settings_section("Your pets"_t, std::move(rows), theme);
}

Element choice_chip(std::string id, Phrase label, bool selected, const Theme& theme) {
    Element chip = ui::row()
                       .id(std::move(id))
                       .height(28)
                       .padding(11, 0)
                       .rigid()
                       .centred()
                       .radius(9)
                       .text_size(12.5f, 18)
                       .weight(ui::Weight::medium)
                       .cursor(ui::Cursor::hand)
                       .child(ui::text(translate(label)));
    return selected ? std::move(chip).fill(theme.tint_strong).colour(theme.text)
                    : std::move(chip).colour(theme.text_muted).hover({.fill = theme.tint_faint});
}

// One template serves both size and tone: N comes from the label array, and the member pointer
// says which field to write. In the size row, the chip with i = 2 has the id "pet-size-2" and
// stores PetSize's value 2.
template <typename Value, size_t N>
Element choices(MainWindow& window, Cx& cx, std::string_view prefix, const Phrase (&labels)[N], Value now,
                Value PetRecord::* member) {
    Element row = ui::row().gap(4);
    for (size_t i = 0; i < N; ++i)
        row.add(choice_chip(std::string(prefix) + std::to_string(i), labels[i], size_t(now) == i, cx.theme())
                    .on_click(act(window, cx, [i, member](PetHome& in, PetCx&) {
                        // The edit may have ended between the build of the chip and its click, in
                        // which case there is nothing to change.
                        if (in.edited) (*in.edited).*member = static_cast<Value>(i);
                    })));
    return row;
}

// A pet that is still called after its character is renamed with it.
void dress(PetHome& home, const std::string& look) {
    if (!home.edited) return;
    const std::string_view before = usual_pet_name(home.edited->look), after = usual_pet_name(look);
    // Compares with the text input, not with the record's name, because typing reaches the record
    // only on Save. A name the user typed differs from the usual one and stays. A look without a
    // usual name, on either side, leaves the name alone as well.
    if (!before.empty() && !after.empty() && home.name->text() == before)
        home.name.cell().value.set_text(std::string(after));
    home.edited->look = look;
}

// Needs `home.edited` to hold a record, as it is dereferenced without a check; pets_page calls
// this only then.
Element form(MainWindow& window, Cx& cx, const PetHome& home) {
    constexpr float kField = 280;
    const Theme& theme = cx.theme();
    const PetRecord& pet = *home.edited;
    const auto field = [&](const ui::Entity<ui::TextInput>& input) {
        return ui::row().width(kField).child(settings_field(input, cx).grow());
    };
    std::vector<Element> rows;
    // The wardrobe's callback brings just the look and no context, so it can't use act: it takes
    // the way through the main window to PetHome itself. The weak handle makes it do nothing once
    // the window is gone.
    rows.push_back(wardrobe("pet-look", pet.look, cx, [weak = cx.weak()](const std::string& look) {
        if (const auto main = weak.lock())
            main.update([&](MainWindow& in, Cx& now) {
                pet_home(in, now).update([&](PetHome& own, PetCx&) { dress(own, look); });
                now.notify();
            });
    }));
    rows.push_back(settings_row(translate("Name"), {}, field(home.name), theme));
    rows.push_back(settings_row(translate("Size"), {},
                                choices(window, cx, "pet-size-", kSizes, pet.size, &PetRecord::size), theme));
    rows.push_back(settings_row(translate("Manner"), translate("How it talks in its bubble"),
                                choices(window, cx, "pet-tone-", kTones, pet.tone, &PetRecord::tone), theme));
    rows.push_back(settings_row(translate("Favorite line"), translate("It says this when you pet it"),
                                field(home.line), theme));
    Element buttons = ui::row().gap(8).padding(0, 10);
    // A new pet isn't in the config, so there is nothing to remove; Cancel is enough.
    if (!home.edits_new)
        buttons.add(ui::text_button("pet-remove", translate("Remove pet"), false, theme)
                        .on_click(act(window, cx, [id = pet.id](PetHome& in, PetCx& now) {
                            // The id was captured as a copy, because `pet` refers into `edited`,
                            // which this line empties.
                            in.edited.reset();
                            remove_pet(in.config, id);
                            apply_pets(in, now);
                        })));
    rows.push_back(std::move(buttons)
                       .child(ui::row().fill_rest())
                       .child(ui::text_button("pet-cancel", translate("Cancel"), false, theme)
                                  .on_click(act(window, cx, [](PetHome& in, PetCx&) { in.edited.reset(); })))
                       .child(ui::text_button("pet-save", translate("Save"), true, theme)
                                  .on_click(act(window, cx, [](PetHome& in, PetCx& now) {
                                      if (!in.edited) return;
                                      // Takes the record out and closes the form in one step, so a
                                      // second click on Save stops at the check above.
                                      PetRecord edited = *std::exchange(in.edited, std::nullopt);
                                      // Size, tone and look are already in the record; the two
                                      // texts are read only here. save_pet cuts them to length and
                                      // replaces an empty name.
                                      edited.name = in.name->text();
                                      edited.line = in.line->text();
                                      save_pet(in.config, std::move(edited));
                                      apply_pets(in, now);
                                  }))));
    return settings_section(home.edits_new ? "New pet"_t : "Edit pet"_t, std::move(rows), theme);
}

}  // namespace

ui::Element pets_page(MainWindow& window, Cx& cx) {
    const PetHome& home = *pet_home(window, cx);
    return ui::column()
        .child(settings_header(
            "Pet"_t,
            "A small friend on your desktop. It shows what Zelk is doing, and you can click it to "
            "ask for something."_t,
            cx.theme()))
        .child(desktop(window, cx, home.config))
        .child(home.edited ? form(window, cx, home) : list(window, cx, home.config));
}

}  // namespace zelk::app
