#pragma once
#include <cstdint>
#include <string>

#include "base/text/interface_language.h"

namespace zelk::app {

struct App;

// What is known of newer versions.
struct UpdateState {
    enum class Kind : uint8_t { idle, checking, up_to_date, ready, downloading, failed, installed } kind{};
    std::string version, notes;  // of `ready`; the notes may be empty
    bool by_hand = false;        // this build tells of it, and can't install it
    Phrase error;                // of `failed`
    bool restarts = false;       // the window goes for it, and comes back as it
};

// Looks for a newer one. One that nobody asked for waits a while, and says nothing of what went wrong.
void check_for_updates(App& app, bool silent);

// Installs the one that is ready and has the window start again as it: only what the build's key vouches for,
// and what has run before. Not while tasks run.
void install_update(App& app);

// Closes the window for the version that was installed, unless a task works: it may have begun since. For the
// end of each turn, and of what is kept of it.
void restart_when_idle(App& app);

// In place of this process, after the window is gone.
void start_again();

}  // namespace zelk::app
