#pragma once
#include <QKeyEvent>

#include "ui/event.h"

namespace zelk::ui {

Modifiers modifiers(Qt::KeyboardModifiers modifiers);

// The key by the name that key maps know it by, and what it types.
KeyEvent key_event(const QKeyEvent& event);

}  // namespace zelk::ui
