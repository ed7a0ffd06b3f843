#pragma once
#include <functional>
#include <memory>
#include <string>

#include "app/pets/tick.h"
#include "ui/paint/image.h"
#include "ui/state/cx.h"

namespace zelk::app {

// What a pet on the desktop plays. While it stands still, nothing happens.
class PetAnimation {
public:
    PetAnimation();
    ~PetAnimation();

    struct Scene {
        std::string look;
        PetMood mood{};
        bool held = false;  // by the pointer
        bool moves = true;  // else one picture of it
        int pixels = 0;     // each way, on the screen
        bool operator==(const Scene&) const = default;
    };
    // `hop` runs whenever a movement begins anew. The same scene goes on as it is. Its window alone is drawn
    // for each picture.
    void play(const Scene& scene, const ui::Context& shown_in, std::function<void()> hop);
    const ui::Image& shown() const;
    bool other_sleep_mark() const;  // "zz", not "z"

private:
    struct State;
    const std::unique_ptr<State> state_;
};

}  // namespace zelk::app
