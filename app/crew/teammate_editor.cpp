/*
 * Builds the floating card in which one crew teammate is edited, from the teammate passed in and
 * from the inputs, scroll state and removal flag kept in CrewMemory. The helpers in the anonymous
 * namespace make the single controls; teammate_editor stacks them under labels and puts the
 * buttons below the part that scrolls. The teammate is only read here: clicks hand the window to
 * functions such as set_edited_role, set_crew_model or remove_edited_teammate, which take the
 * change from there. A teammate that is a character gets neither the role fields nor the remove
 * button.
 */
#include "app/characters/wardrobe.h"
#include "app/chat/option_menus.h"
#include "app/crew/crew_files.h"
#include "app/crew/crew_page.h"
#include "base/text/interface_language.h"
#include "ui/widgets/motion.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using background::RoleKind;
using ui::Element, ui::Theme;

// The label is translated in here, so callers pass the phrase itself and not the result of
// translate.
Element field(Phrase label, Element control, const Theme& theme) {
    return ui::column()
        .gap(6)
        .rigid()
        .child(
            ui::text(translate(label)).text_size(12, 17).weight(ui::Weight::medium).colour(theme.text_muted))
        .child(std::move(control));
}

Element roles(Cx& cx, RoleKind current) {
    const Theme& theme = cx.theme();
    Element chips = ui::row().wrap().gap(5);
    // The index doubles as the RoleKind and as part of the chip's id, so the kinds must run from 0
    // to kRoles - 1 without gaps.
    for (size_t i = 0; i < background::kRoles; ++i) {
        const RoleKind kind = RoleKind(i);
        // The click handler runs long after this loop has ended, hence kind is captured by value.
        Element chip =
            ui::row()
                .id("crew-kind", i)
                .height(28)
                .padding(11, 0)
                .align(ui::Align::center)
                .radius(ui::kRound)
                .text_size(12.5f, 18)
                .weight(ui::Weight::medium)
                .cursor(ui::Cursor::hand)
                .on_click(cx.listen([kind](MainWindow& in, Cx& now) { set_edited_role(in, now, kind); }))
                .child(ui::text(translate(background::role_of(kind).name)));
        // Only the chip of the current kind gets the accent fill, and it has no hover colour. Its
        // click handler stays, so pressing it sets the same kind again.
        chips.add(kind == current ? std::move(chip).fill(theme.accent).colour(theme.on_accent)
                                  : std::move(chip).colour(theme.text_soft).hover({.fill = theme.tint_soft}));
    }
    return chips;
}

Element looks(MainWindow& window, Cx& cx, const background::CrewTeammate& teammate) {
    return wardrobe("crew-look", look_of(crew_of(window), teammate), cx,
                    [weak = cx.weak()](const std::string& look) {
                        // wardrobe calls back with nothing but the look, so the window is reached
                        // through a weak handle. If the window is gone by then, lock gives nothing
                        // and the pick is dropped.
                        if (const auto main = weak.lock())
                            main.update([&](MainWindow& in, Cx& now) { set_edited_look(in, now, look); });
                    });
}

Element model(MainWindow& window, Cx& cx, const background::CrewTeammate& teammate) {
    const Theme& theme = cx.theme();
    Element line = ui::row().gap(8).align(ui::Align::center);
    // A teammate without a model of its own passes an empty name. The picker itself may be absent,
    // and then a plain text takes its place.
    auto picker = model_picker(window, cx, ModelOwner{teammate.model.value_or(""), set_crew_model});
    line.add(picker ? ui::row().fill(theme.tint_faint).radius(ui::kRound).child(*std::move(picker))
                    : ui::text(translate("The default model")).text_size(13, 19).colour(theme.text_soft));
    // The link back to the default is offered only while the teammate has its own model; it passes
    // an empty value to set_crew_model.
    if (teammate.model)
        line.add(crew_link("crew-model-reset", translate("Use default"), theme)
                     .align_self(ui::Align::center)
                     .on_click(cx.listen([](MainWindow& in, Cx& now) { set_crew_model(in, now, {}); })));
    return line;
}

}  // namespace

Element teammate_editor(MainWindow& window, Cx& cx, const background::CrewTeammate& teammate) {
    const Theme& theme = cx.theme();
    const CrewMemory& crew = crew_of(window);
    const bool own = !is_character(teammate);
    const RoleKind kind = role_kind(teammate);
    // Captures by reference, which holds because it is called only while this function runs.
    auto typed = [&](const ui::Entity<ui::TextInput>& input) {
        return ui::text_field_box(ui::text_input(input, cx), theme);
    };
    // shrink with a minimum height of 0 lets this column become shorter than its content, so it
    // scrolls and the buttons stay in view. The scroll state lives in CrewMemory and so outlasts
    // the rebuilt elements.
    Element panel =
        ui::column().gap(16).padding(ui::Edges{18, 14, 18, 16}).shrink(1).min_height(0).scroll_y(crew.editor);
    panel.add(ui::row()
                  .rigid()
                  .align(ui::Align::center)
                  .child(ui::text(teammate.name)
                             .text_size(16, 22)
                             .weight(ui::Weight::bold)
                             .colour(theme.text)
                             .ellipsis()
                             .fill_rest())
                  .child(ui::icon_button("crew-panel-close", "close", 14, theme)
                             .id("crew-panel-close")
                             .on_click(cx.listen(close_teammate_editor))));
    panel.add(field("Name"_t, typed(crew.name), theme));
    if (own) {
        panel.add(field("Role"_t, typed(crew.role), theme));
        panel.add(field("Runs as"_t, roles(cx, kind), theme));
    }
    // Shown for characters too, although they have no role to choose above it.
    panel.add(ui::text(translate(background::role_of(kind).writes
                                     ? "May change files in the project."_t
                                     : "Reads only. The engine blocks edits and commands."_t))
                  .rigid()
                  .text_size(12.5f, 18)
                  .colour(theme.text_muted));
    panel.add(field("Model"_t, model(window, cx, teammate), theme));
    panel.add(field("Extra instructions"_t,
                    ui::row()
                        .id("crew-extra")
                        .min_height(64)
                        .max_height(120)
                        .padding(12, 9)
                        .radius(14)
                        .fill(theme.surface)
                        .text_size(13, 19)
                        .child(ui::text_input(crew.extra, cx)),
                    theme));
    if (window.store->flag("crew_pets")) panel.add(field("Look"_t, looks(window, cx, teammate), theme));
    Element actions = ui::row().rigid().gap(8).padding(18, 14).justify(ui::Justify::end);
    // The label follows removal_asked, but both presses run the same handler, so
    // remove_edited_teammate has to tell the first from the second.
    if (own)
        actions.add(ui::text_button("crew-remove",
                                    translate(crew.removal_asked ? "Remove for good?"_t : "Remove"_t), false,
                                    theme)
                        .colour(theme.red)
                        .once()
                        .on_click(cx.listen(remove_edited_teammate)));
    // Runs the same handler as the close button above: this card has no separate path for saving
    // or discarding.
    actions.add(ui::text_button("crew-panel-done", translate("Done"), true, theme)
                    .on_click(cx.listen(close_teammate_editor)));
    Element card = ui::column()
                       .id("crew-panel")
                       .width(300)
                       .shrink(1)
                       .min_height(0)
                       .max_height(ui::percent(100))
                       .radius(20)
                       .clip()
                       .fill(theme.surface_high)
                       .border(1, theme.tint_soft)
                       .child(std::move(panel))
                       .child(std::move(actions));
    // The fade's key holds the teammate's id, so opening another teammate gives a key of its own
    // instead of reusing the one already shown.
    return ui::column()
        .absolute({}, 8, 16, 16)
        .child(ui::fade_in(std::move(card), "crew-panel-" + teammate.id, 6));
}

}  // namespace zelk::app
