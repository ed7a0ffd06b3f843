#pragma once
#include <memory>
#include <string>
#include <vector>

#include "app/pets/tick.h"
#include "ui/paint/image.h"
#include "ui/state/cx.h"
#include "ui/style.h"

namespace zelk::app {

// What a pet on the desktop plays. Each picture is made once, at the size that it shows in; while it stands
// still, nothing happens.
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
    const std::vector<ui::Box>& visible_parts() const;  // of it, in its pixels
    bool other_sleep_mark() const;                      // "zz", not "z"

private:
    struct State;
    const std::shared_ptr<State> state_;
};

}  // namespace zelk::app
