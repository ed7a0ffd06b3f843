#pragma once
#include <list>
#include <optional>
#include <string>
#include <string_view>

#include "base/process/child.h"
#include "tests/temp_folder.h"

namespace zelk::test {

// A sound server of its own whose microphone hears what its speaker plays, and voice models that stand in for
// the real ones: they hear a few sentences (sound_room.cpp) and speak by espeak-ng.
class SoundRoom {
public:
    explicit SoundRoom(const TempFolder& home);
    void install_models(const std::string& state_folder) const;
    void offer_packages();                    // the same for `pip`, in place of the internet
    void play(std::string_view words) const;  // somebody speaks; returns when they have
    void pull_out();                          // the server is gone

private:
    const TempFolder& home_;
    std::optional<TempEnvironment> server_, runtime_;
    std::list<TempEnvironment> packages_;
    std::optional<Child> child_;
};

}  // namespace zelk::test
