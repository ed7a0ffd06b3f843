#include "ui/window/key_names_qt.h"

namespace zelk::ui {
namespace {

std::string key_name(const QKeyEvent& event) {
    switch (event.key()) {
        case Qt::Key_Return:
        case Qt::Key_Enter: return "enter";
        case Qt::Key_Escape: return "escape";
        case Qt::Key_Tab:
        case Qt::Key_Backtab: return "tab";
        case Qt::Key_Backspace: return "backspace";
        case Qt::Key_Delete: return "delete";
        case Qt::Key_Insert: return "insert";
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
    if (event.key() < Qt::Key_Escape) return QString(QChar(event.key())).toLower().toStdString();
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
    const QChar letter(event.key() < Qt::Key_Escape ? event.key() : 0);
    if (letter.isPrint() && !letter.isLetter() && !letter.isSpace()) key.with.shift = false;
    const QString text = event.text();
    if (!key.with.control && !key.with.alt && !key.with.command && !text.isEmpty() && text[0].isPrint())
        key.text = text.toStdString();
    return key;
}

}  // namespace zelk::ui
