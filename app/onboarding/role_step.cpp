/*
 * Lets people say what they do: four figures side by side, and a switch for notifications that
 * stands with the heading. A click on a figure stores the role's id as a setting and its name as a
 * note for later tasks. The page then asks to be drawn again and reads the setting back, so the
 * store is the only place that knows which one is chosen.
 */
#include <algorithm>

#include "app/characters/sprite.h"
#include "app/onboarding/pages.h"
#include "app/parts/main_window.h"
#include "background/notes/memories.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

// `id` is what the settings keep, and a kept id that no role has leaves all figures unchosen.
// `look` is the first half of a sprite's name, to which role_stage() adds "-work" or "-idle".
struct Role {
    std::string_view id;
    Phrase label, about;
    std::string_view look;
};
constexpr Role kRoles[] = {
    {"developer", "Software developer"_t, "Code, bugs, builds"_t, "maker"},
    {"designer", "Product designer"_t, "Screens and motion"_t, "writer"},
    {"founder", "Founder or indie maker"_t, "Idea to launch"_t, "keeper"},
    {"researcher", "Student or researcher"_t, "Sources and answers"_t, "critic"},
};

// Tasks are told of it, as of everything that is kept for later: one note, whatever was chosen before.
void note_role(const background::AppStore& store, std::string_view label) {
    const std::string content = "Role: " + std::string(label);
    // Reading and writing happen in one call, on the same database.
    store.in_database([&](background::Database& database) {
        const auto memories = background::load_memories(database);
        // If the notes can't be read, none is written: a second one for the role could be the
        // result.
        if (!memories) return;
        for (const background::MemoryRecord& memory : *memories)
            if (memory.scope == "global" && lower_ascii(memory.content).starts_with("role:"))
                return (void)background::update_memory(database, memory.id, content);
        (void)background::add_memory(database, {.scope = "global",
                                                .folder = {},
                                                .category = "profile",
                                                .content = content,
                                                .tags = "onboarding,role"});
    });
}

void choose_role(MainWindow& window, Cx& cx, const Role& role) {
    (void)window.store->set_text("profile_role", role.id);
    // The English label in every interface language, so the note doesn't depend on the one that
    // was set during the click.
    note_role(*window.store, role.label.english);
    cx.notify();
}

Element plate(const Role& role, bool chosen, float width, const Theme& theme) {
    // The chosen plate swaps the two colours: the background's for the words, on a fill in that of
    // the text.
    const ui::Colour words = chosen ? theme.bg : theme.text;
    return ui::column()
        .max_width(width)
        .padding(std::min(16.f, 0.05f * width), 8)
        .radius(20)
        .align(ui::Align::center)
        .fill(chosen ? theme.text : ui::Colour())
        .child(ui::text(translate(role.label))
                   .ellipsis()
                   .text_size(14.5f, 20)
                   .weight(ui::Weight::semibold)
                   .colour(words))
        .child(ui::text(translate(role.about))
                   .ellipsis()
                   .text_size(12.5f, 18)
                   .weight(ui::Weight::medium)
                   .colour(words.faded(chosen ? 0.78f : 0.76f)));
}

}  // namespace

Element role_stage(MainWindow& window, Cx& cx, Size size) {
    const std::string now = window.store->text("profile_role");
    // Four equal columns in the middle, together 94 percent of the width and at most 1320. At a
    // width of 1000 each has 235, and the first begins at 30.
    const float width = std::min(0.94f * size.width * 0.25f, 330.f), left = (size.width - 4 * width) / 2;
    // `foot` is the height on the page where all figures stand. A face is limited by the column
    // and by half the height: in 1000 by 700 it is 263, from the width.
    const float face = std::min(0.5f * size.height, 1.12f * width), foot = 0.735f * size.height;
    Element stage = ui::row().absolute(0, 0).full();
    float at = left;
    // By reference, and it has to be: the click handlers keep the address, which stays good
    // because the roles live in kRoles. A copy would be gone after its turn of the loop.
    for (const Role& role : kRoles) {
        const bool chosen = now == role.id;
        // The chosen figure is larger than the others, 295 against 247 for a face of 263.
        const float side = (chosen ? 1.12f : 0.94f) * face;
        const std::string look(role.look);
        // The top moves with the figure's size but the lower edge doesn't: foot - 0.66 * side +
        // 0.66 * side + 74 is foot + 74 for each. So all stand on one line, with their plates
        // level, and the chosen one only grows upwards.
        stage.add(ui::column()
                      .id("ob-role-" + std::string(role.id))
                      .absolute(at, foot - 0.66f * side)
                      .size(width, 0.66f * side + 74)
                      .justify(ui::Justify::end)
                      .align(ui::Align::center)
                      .cursor(ui::Cursor::hand)
                      .on_click(cx.listen([&role](MainWindow& in, Cx& then) { choose_role(in, then, role); }))
                      .child(standing({.id = "ob-face-" + std::string(role.id),
                                       .name = look + (chosen ? "-work" : "-idle"),
                                       .size = side,
                                       .still = !chosen},
                                      0.5f * width, 0.66f * side, cx))
                      .child(plate(role, chosen, width, cx.theme())));
        at += width;
    }
    return stage;
}

Element notification_switch(MainWindow& window, Cx& cx) {
    // The click writes the opposite of what was shown, not of what is stored by then.
    const bool on = window.store->flag("notifications");
    return ui::row().child(ui::row()
                               .id("ob-notify")
                               .margin(ui::Edges{0, 14, 0, 0})
                               .gap(12)
                               .align(ui::Align::center)
                               .cursor(ui::Cursor::hand)
                               .on_click(cx.listen([on](MainWindow& in, Cx& now) {
                                   (void)in.store->set_flag("notifications", !on);
                                   // Builds the switch again with the new value; without that, a
                                   // second click would write the same one once more.
                                   now.notify();
                               }))
                               .child(ui::toggle_switch("ob-notify-t", on, cx.theme()))
                               .child(ui::text(translate("A quiet ping when a task is done"))
                                          .text_size(14, 20)
                                          .weight(ui::Weight::medium)));
}

}  // namespace zelk::app
