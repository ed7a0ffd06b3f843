#include "app/voice/voice_setup.h"

#include "app/voice/voice.h"
#include "base/text/interface_language.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {

using ui::Element, ui::Theme;

std::optional<Element> voice_setup_card(Cx& cx) {
    if (voice_models_installed()) return std::nullopt;
    const Theme& theme = cx.theme();
    const VoiceSetup setup = voice_setup();
    std::string about =
        translate(setup.running          ? setup.status
                  : !setup.error.empty() ? setup.error
                                         : "Install Kokoro neural voice & Whisper STT (~340 MB) "
                                           "for realistic live voice on Linux.");
    if (setup.running && setup.percent >= 0) about += " " + std::to_string(setup.percent) + " %";
    return ui::row()
        .padding(16)
        .gap(12)
        .radius(14)
        .width(ui::percent(100))
        .fill(theme.surface)
        .align(ui::Align::center)
        .child(ui::column()
                   .gap(3)
                   .fill_rest()
                   .child(ui::text(translate("Realistic neural voice"))
                              .text_size(13.5f, 19)
                              .weight(ui::Weight::semibold)
                              .colour(theme.text))
                   .child(ui::text(std::move(about)).text_size(12.5f, 18).colour(theme.text_muted)))
        .child(ui::text_button("glide-install-voice",
                               translate(setup.running ? "Installing..." : "Install voice models"),
                               !setup.running, theme)
                   .rigid()
                   .on_click([](auto&&...) { install_voice_models(); }));
}

}  // namespace zelk::app
