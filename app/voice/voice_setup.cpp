/*
 * Builds the card and the settings rows that offer the voice models. Both take their words and
 * their button from the same helpers, so a setup begun in one place shows in the other. No state
 * is kept here: each drawing asks `voice_models_installed` and `voice_setup` afresh, and a click
 * starts the setup and has the view run again.
 */
#include "app/voice/voice_setup.h"

#include "app/parts/blocks.h"
#include "app/parts/outcome.h"
#include "app/voice/saying.h"
#include "app/voice/voice.h"
#include "base/text/interface_language.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

// How far it is, or why it failed; `otherwise` before the first time.
std::string setup_words(const VoiceSetup& setup, Phrase otherwise) {
    // The error of the last attempt takes the place of the offer until another attempt runs.
    if (!setup.running) return setup.error.empty() ? translate(otherwise) : translate_if_known(setup.error);
    std::string words = translate(setup.status);
    // Zero is progress too: at 0 the words end in " 0 %", and with -1 nothing is added.
    if (setup.percent >= 0) words += " " + std::to_string(setup.percent) + " %";
    return words;
}

Element install_button(std::string id, Phrase label, bool primary, Cx& cx) {
    // While the setup runs, every such button says so and loses its primary look. It can still be
    // clicked, which does no harm: `install_voice_models` does nothing then.
    const bool running = voice_setup().running;
    return ui::text_button(std::move(id), translate(running ? "Installing..."_t : label), primary && !running,
                           cx.theme())
        .rigid()
        .on_click(cx.listen([](MainWindow& window, Cx& now) {
            // The setup counts as running when this returns, so the drawing asked for below
            // already says "Installing...".
            install_voice_models();
            show_outcome(window, {}, "Installing local Kokoro & Whisper voice models..."_t);
            now.notify();
        }));
}

Element ready_badge(const Theme& theme) {
    return ui::row()
        .rigid()
        .padding(10, 4)
        .radius(ui::kRound)
        .fill(theme.tint_soft)
        .child(ui::text(translate("Ready")).text_size(11.5f, 15).colour(theme.text_soft));
}

}  // namespace

std::optional<Element> voice_setup_card(Cx& cx) {
    // Looks at the files with each drawing, so the card goes without being told.
    if (voice_models_installed()) return std::nullopt;
    const Theme& theme = cx.theme();
    std::string about = setup_words(
        voice_setup(),
        "Install Kokoro neural voice & Whisper STT (~340 MB) for realistic live voice on Linux."_t);
    return ui::row()
        .padding(16)
        .gap(12)
        .wrap()
        .radius(14)
        .width(ui::percent(100))
        .fill(theme.surface)
        .align(ui::Align::center)
        .child(ui::title_with_words(translate("Realistic neural voice"), std::move(about), theme))
        .child(install_button("glide-install-voice", "Install voice models"_t, true, cx));
}

std::vector<Element> voice_rows(Cx& cx) {
    const Theme& theme = cx.theme();
    // Asked once, so that the rows of both models agree within one drawing.
    const bool ready = voice_models_installed();
    // Both models come with one setup: the buttons for Kokoro and Whisper differ in id and look,
    // but start the same thing.
    const auto control = [&](std::string_view id, bool primary) {
        return ready ? ready_badge(theme) : install_button(std::string(id), "Install"_t, primary, cx);
    };
    std::vector<Element> rows;
    rows.push_back(settings_row(
        translate("Kokoro voice"),
        ready ? translate("Kokoro voice ready for live calls and mobile audio.")
              : setup_words(voice_setup(),
                            "Kokoro not installed. Install kokoro or mlx_audio for local voice synthesis."_t),
        control("install-kokoro", true), theme));
    // This row doesn't depend on the models. Where the desktop has no voice, an empty row fills
    // the place of the control, as there is nothing to install from here.
    const bool speaks = desktop_has_voice();
    rows.push_back(
        settings_row(translate("System voice"),
                     translate(speaks ? "Built-in OS speech synthesis (works offline with zero setup)."_t
                                      : "Needs the program espeak-ng."_t),
                     speaks ? ready_badge(theme) : ui::row(), theme));
    // The words here stay the same during a setup; its progress stands in the row of Kokoro.
    rows.push_back(settings_row(translate("Whisper (local dictation)"),
                                translate("Install OpenAI Whisper locally for fast offline voice-to-text."),
                                control("install-whisper", false), theme));
    return rows;
}

}  // namespace zelk::app
