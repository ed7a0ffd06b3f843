#include "app/voice/voice.h"

namespace zelk::app {

bool voice_models_installed() { return false; }
ui::Task listen(Listening listening) {
    return ui::after({}, [ended = std::move(listening.ended)] {
        if (ended) ended("Open Glide to install the local voice models first.");
    });
}
void finish_listening() {}
ui::Task speak(std::string, std::function<void()> over) {
    return ui::after({}, [over = std::move(over)] {
        if (over) over();
    });
}
void silence() {}
VoiceState voice_state() { return {}; }
void install_voice_models() {}
VoiceSetup voice_setup() { return {}; }
void stop_voice() {}

}  // namespace zelk::app
