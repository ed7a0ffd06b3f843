#pragma once
#include <memory>
#include <string>

#include "base/error.h"
#include "base/process/child.h"
#include "base/sync/cancel.h"
#include "ui/paint/image.h"

namespace zelk::app {

// What the screen showed a moment ago, small enough to go along with each question. The file goes with the
// last who holds this, also when the window is killed.
struct ScreenFrame {
    std::string path;
    ui::Image image;

    explicit ScreenFrame(std::string file);
    ~ScreenFrame();
    ScreenFrame(const ScreenFrame&) = delete;
    ScreenFrame& operator=(const ScreenFrame&) = delete;

private:
    std::optional<Child> remover_;
};

// Blocks. An error carries a sentence for people.
Result<std::shared_ptr<const ScreenFrame>> take_screen_frame(const Cancel& cancel);

}  // namespace zelk::app
