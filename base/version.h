#pragma once

// The versions of this build: the engine's, as `zelk --version` and every server see it, and the window's.
#define ZELK_VERSION "0.0.20"
#define ZELK_WINDOW_VERSION "0.1.37"

namespace zelk {
extern const char kBuildCommit[];    // of the sources; "unknown" in builds that nobody installs
extern const unsigned kBuildNumber;  // of a dev build; 0: unknown
extern const bool kIsDevBuild;       // of the dev channel
}  // namespace zelk
