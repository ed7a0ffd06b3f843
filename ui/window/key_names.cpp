/*
 * Turns Qt key events into the events of the scene: a name for key maps, the held modifiers and
 * the typed text. `key_event` joins the three, and adjusts shift and text so that maps and text
 * fields can take them as they are.
 */
#include "ui/window/key_names_qt.h"

namespace zelk::ui {
namespace {

char32_t letter_of(const QKeyEvent& event) {
    // Qt gives keys below `Key_Escape` the code of their character, in capitals for Latin letters.
    return event.key() < Qt::Key_Escape ? static_cast<char32_t>(event.key()) : 0;
}

std::string key_name(const QKeyEvent& event) {
    switch (event.key()) {
        case Qt::Key_Return:
        case Qt::Key_Enter: return "enter";
        case Qt::Key_Escape: return "escape";
        case Qt::Key_Tab:
        // Qt sends this for tab with shift; the modifier still tells them apart.
        case Qt::Key_Backtab: return "tab";
        case Qt::Key_Backspace: return "backspace";
        case Qt::Key_Delete: return "delete";
        case Qt::Key_Insert: return "insert";
        // Named here, or `letter_of` would make it " ".
        case Qt::Key_Space: return "space";
        case Qt::Key_Left: return "left";
        case Qt::Key_Right: return "right";
        case Qt::Key_Up: return "up";
        case Qt::Key_Down: return "down";
        case Qt::Key_Home: return "home";
        case Qt::Key_End: return "end";
        case Qt::Key_PageUp: return "pageup";
        case Qt::Key_PageDown: return "pagedown";
        case Qt::Key_Menu: return "menu";
        default: break;
    }
    if (event.key() >= Qt::Key_F1 && event.key() <= Qt::Key_F35)
        return "f" + std::to_string(event.key() - Qt::Key_F1 + 1);
    if (const char32_t letter = letter_of(event))
        return QString::fromUcs4(&letter, 1).toLower().toStdString();
    return {};  // a modifier alone, or a key that no map names
}

}  // namespace

Modifiers modifiers(Qt::KeyboardModifiers modifiers) {
    return {.shift = modifiers.testFlag(Qt::ShiftModifier),
            .control = modifiers.testFlag(Qt::ControlModifier),
            .alt = modifiers.testFlag(Qt::AltModifier),
            .command = modifiers.testFlag(Qt::MetaModifier)};
}

KeyEvent key_event(const QKeyEvent& event) {
    KeyEvent key{
        .key = key_name(event), .with = modifiers(event.modifiers()), .repeated = event.isAutoRepeat()};
    // "/" is the same key for a map wherever a keyboard has it, with shift or without.
    const char32_t letter = letter_of(event);
    // So shift with "?" becomes plain "?", while a letter keeps its shift.
    if (QChar::isPrint(letter) && !QChar::isLetter(letter) && !QChar::isSpace(letter)) key.with.shift = false;
    const QString text = event.text();
    const char32_t first =
        text.toUcs4().value(0);  // may be an emoji, or what only keeps Persian letters apart
    // Enter, for one, comes with a control character as its text, and a key without text counts as
    // U+0000; both type nothing here.
    if (!key.with.control && !key.with.alt && !key.with.command &&
        QChar::category(first) != QChar::Other_Control)
        key.text = text.toStdString();
    return key;
}

}  // namespace zelk::ui
