/*
 * Lets the user add a provider of their own, first as a text link and, once that is clicked, as a
 * form in its place. ProvidersMemory holds the form's state between draws: whether it is open, the
 * three text inputs, the protocol and the key switch. Controls write into that memory, and saving
 * gathers it into a NewProvider for the background code. Success closes the form and goes on to
 * the key or the model; failure leaves it open with what was typed.
 */
#include "app/parts/blocks.h"
#include "app/parts/main_window.h"
#include "app/parts/outcome.h"
#include "app/parts/settings_memory.h"
#include "app/settings/provider_row.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "engine/config/write_settings.h"
#include "ui/widgets/motion.h"
#include "ui/widgets/widgets.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

Element labelled(Phrase label, Element field, Cx& cx) {
    return ui::column()
        .gap(6)
        .child(ui::text(translate(label)).text_size(12, 16).colour(cx.theme().text_muted))
        .child(std::move(field));
}
Element written(Phrase label, const ui::Entity<ui::TextInput>& input, Cx& cx) {
    return labelled(label, ui::text_field_box(ui::text_input(input, cx), cx.theme()), cx);
}

using config::Protocol;
// One table serves both directions: form draws a choice for each row, and choose_protocol turns
// the chosen word back into a protocol. A protocol without a row here can't be picked.
constexpr std::pair<Protocol, Phrase> kFormats[] = {{Protocol::chat_completions, Phrase("OpenAI compatible")},
                                                    {Protocol::messages, Phrase("Anthropic")},
                                                    {Protocol::responses, Phrase("OpenAI Responses")}};

// The choice arrives as the protocol's word, not its label, so translation doesn't affect the
// match. A word that fits no row leaves the protocol as it was.
void choose_protocol(MainWindow& window, Cx&, const std::string& word) {
    for (auto [protocol, label] : kFormats)
        if (config::protocol_word(protocol) == word) window.memory.of<ProvidersMemory>().protocol = protocol;
}

Element form(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    const auto& memory = window.memory.of<ProvidersMemory>();
    std::vector<SettingsChoice> protocols;
    // The ids follow the number of choices added so far: proto-0, proto-1, proto-2. Reordering
    // kFormats therefore moves the ids to other protocols.
    for (auto [protocol, label] : kFormats)
        protocols.push_back({"proto-" + std::to_string(protocols.size()),
                             std::string(config::protocol_word(protocol)), translate(label)});
    Element needs_key =
        ui::row()
            .gap(10)
            .align(ui::Align::center)
            .child(ui::toggle_switch("needs-key", memory.needs_key, theme)
                       .on_click(cx.listen([](MainWindow& in, Cx& now) {
                           // Taken by reference, so the flip lands in the stored memory that the
                           // next draw and save_own_provider read.
                           bool& needs = in.memory.of<ProvidersMemory>().needs_key;
                           needs = !needs;
                           now.notify();
                       })))
            .child(ui::text(translate("Needs an API key")).text_size(13, 18).colour(theme.text_secondary));
    Element buttons = ui::row()
                          .gap(8)
                          .justify(ui::Justify::end)
                          .child(ui::text_button("add-cancel", translate("Cancel"), false, theme)
                                     .on_click(cx.listen([](MainWindow& in, Cx& now) {
                                         // Closes the form without touching its inputs, so text
                                         // typed before the cancel is there again when the form is
                                         // next opened.
                                         in.memory.of<ProvidersMemory>().adds_own = false;
                                         now.notify();
                                     })))
                          .child(ui::text_button("add-save", translate("Add provider"), true, theme)
                                     .on_click(cx.listen(save_own_provider)));
    Element card =
        ui::column()
            .gap(14)
            .padding(18)
            .radius(14)
            .border(1, theme.tint_soft)
            .child(ui::text(translate("Add a provider"))
                       .text_size(15, 20)
                       .weight(ui::Weight::medium)
                       .colour(theme.text))
            .child(labelled("Format"_t,
                            ui::row().child(choice_track(
                                cx, protocols, config::protocol_word(memory.protocol), choose_protocol)),
                            cx))
            .child(written("Name"_t, memory.name, cx))
            .child(written("Model"_t, memory.model, cx))
            .child(written("Base URL"_t, memory.url, cx))
            .child(std::move(needs_key))
            .child(std::move(buttons));
    return ui::fade_in(std::move(card), "own-provider", 6);
}

}  // namespace

// Runs on the form's save button. The name, with surrounding blanks trimmed, becomes the
// provider's id, while the URL and model are handed on just as typed; whether they will do is left
// to add_provider, whose result decides what follows.
void save_own_provider(MainWindow& window, Cx& cx) {
    auto& memory = window.memory.of<ProvidersMemory>();
    background::NewProvider provider;
    provider.id = trim(memory.name->text());
    provider.base_url = memory.url->text();
    provider.model = memory.model->text();
    provider.protocol = memory.protocol;
    provider.needs_key = memory.needs_key;
    const auto added = background::add_provider(provider);
    show_engine_outcome(window, added, "Provider added"_t);
    // On failure this is all skipped: the form stays open with its text, beside the outcome shown
    // above, and the user can correct it and save again.
    if (added) {
        memory.adds_own = false;
        // Empties the three inputs for the next provider. The protocol and the key switch aren't
        // reset, so the next form starts with the last choices.
        for (const auto* input : {&memory.name, &memory.model, &memory.url}) input->cell().value.clear();
        show_provider(window, provider.id);
        // A provider with a key goes on to the entry of that key first; one without can be asked
        // for its model at once.
        if (provider.needs_key)
            write_key_of(window, cx, provider.id);
        else
            look_for_model(window, cx, provider.id);
    }
    cx.notify();
}

Element own_provider(MainWindow& window, Cx& cx) {
    // The id is the one that the link's click handler scrolls to, so the two strings must stay
    // equal.
    if (window.memory.of<ProvidersMemory>().adds_own) return form(window, cx).id("own-provider");
    return ui::row()
        .margin(ui::Edges{-8, 0, 0, 0})
        .child(text_action("add-provider", translate("Add a custom provider"), cx.theme())
                   .on_click(cx.listen([](MainWindow& in, Cx& now) {
                       auto& memory = in.memory.of<ProvidersMemory>();
                       memory.adds_own = true;
                       // The form isn't drawn yet at this point. The request names an element that
                       // appears with the next draw, since adds_own is already set.
                       in.memory.of<SettingsMemory>().scroll.to_element("own-provider");
                       if (auto on = now.window()) on->focus(memory.name->focus);
                       now.notify();
                   })));
}

}  // namespace zelk::app
