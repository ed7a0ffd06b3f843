/*
 * Numbers new focuses from 1, so that 0 stays for none.
 */
#include "ui/window/focus.h"

namespace zelk::ui {

Focus::Focus() {
    static uint32_t last = 0;
    id_ = ++last;
}

}  // namespace zelk::ui
