/*
 * Speaks for a text field to Qt's input method and back. `answer_input_method` tells it the caret
 * and the text near it, `follow_input_method` puts its commits and unsettled letters into the
 * field, and `update_input_method` watches which field has the keyboard and resets the method when
 * that changes. Fields count in UTF-8 bytes and Qt in UTF-16 units, so offsets are converted in
 * both directions. The last two functions share the two flags.
 */
#include <QGuiApplication>
#include <QInputMethod>
#include <QRectF>
#include <algorithm>

#include "base/text/utf8.h"
#include "ui/window/input_method_qt.h"

namespace zelk::ui {
namespace {

constexpr size_t kAround = 1000;  // bytes of the text that an input method sees on each side of the caret

bool is_composing = false;  // the input method has letters that aren't settled
bool is_resetting = false;  // what it says now is about text that we have settled

// The byte offset that lies so many UTF-16 units behind `from`, or before it.
size_t moved(std::string_view text, size_t from, int units) {
    // The text goes through QString to count units: in "éa", 2 units from 0 are 2 + 1 = 3 bytes.
    // Counts beyond either end stop there.
    if (units >= 0) return from + QString::fromUtf8(text.substr(from)).left(units).toUtf8().size();
    return from - QString::fromUtf8(text.substr(0, from)).right(-units).toUtf8().size();
}

struct Around {
    std::string_view text;
    size_t begin;
};

Around around(const TextClient& client) {
    const std::string_view text = client.text();
    const TextRange chosen = client.selection();
    const std::string_view before = utf8_suffix(text.substr(0, chosen.begin), kAround);
    const std::string_view after = utf8_prefix(text.substr(chosen.begin), kAround);
    // Both pieces touch at the start of the selection, so one view covers them. `begin` is where
    // it starts in the whole text.
    return {{before.data(), before.size() + after.size()}, chosen.begin - before.size()};
}

QRectF caret(const TextClient& client) {
    const Box box = client.box_of(client.selection());
    return {box.x, box.y, std::max(box.width, 1.0f), box.height};
}

}  // namespace

void answer_input_method(QInputMethodQueryEvent& question, const TextClient* client) {
    const Qt::InputMethodQueries asked = question.queries();
    if (asked & Qt::ImEnabled) question.setValue(Qt::ImEnabled, client != nullptr);
    if (!client) return;
    if (asked & Qt::ImCursorRectangle) question.setValue(Qt::ImCursorRectangle, caret(*client));
    if (client->is_secret()) {
        // For a secret field, neither its text nor positions in it are answered, just these hints
        // and the caret above.
        constexpr auto kSecret = Qt::ImhHiddenText | Qt::ImhSensitiveData | Qt::ImhNoPredictiveText;
        if (asked & Qt::ImHints) question.setValue(Qt::ImHints, int(kSecret));
        return;
    }
    const TextRange chosen = client->selection();
    const Around known = around(*client);
    auto units = [&](size_t offset) {
        // The selection may end behind the known piece, so the offset is cut to its length. With
        // `begin` at 200, offset 203 and "éa" at the start it gives 2 units.
        return QString::fromUtf8(known.text.substr(0, std::min(offset - known.begin, known.text.size())))
            .size();
    };
    if (asked & Qt::ImSurroundingText)
        question.setValue(Qt::ImSurroundingText, QString::fromUtf8(known.text));
    if (asked & Qt::ImCursorPosition) question.setValue(Qt::ImCursorPosition, units(chosen.end));
    if (asked & Qt::ImAnchorPosition) question.setValue(Qt::ImAnchorPosition, units(chosen.begin));
    if (asked & Qt::ImCurrentSelection)
        question.setValue(Qt::ImCurrentSelection,
                          QString::fromUtf8(client->text().substr(chosen.begin, chosen.end - chosen.begin)));
}

void settle_marked(TextClient& client) {
    const TextRange marked = client.marked();
    if (marked.empty()) return;
    // A copy, since inserting may change the text that the view points into.
    const std::string text(client.text().substr(marked.begin, marked.end - marked.begin));
    client.insert(text);
}

void follow_input_method(const QInputMethodEvent& event, TextClient& client) {
    if (is_resetting) return;
    is_composing = !event.preeditString().isEmpty();
    const TextRange marked = client.marked();
    if (event.replacementLength() > 0) {
        const std::string_view text = client.text();
        // The replacement counts from the start of the marked letters, or of the selection without
        // them. At byte 5 of "hello", start -2 and length 2 replace bytes 3 to 5.
        const size_t from =
            moved(text, marked.empty() ? client.selection().begin : marked.begin, event.replacementStart());
        const TextRange replaced{from, moved(text, from, event.replacementLength())};
        client.insert(event.commitString().toStdString(), &replaced);
    } else if (!event.commitString().isEmpty()) {
        client.insert(event.commitString().toStdString());
    }
    const QString preedit = event.preeditString();
    // An empty preedit still goes on to `mark` if old letters are marked, to take them away.
    if (preedit.isEmpty() && client.marked().empty()) return;
    const std::string text = preedit.toStdString();
    TextRange selected{text.size(), text.size()};
    for (const QInputMethodEvent::Attribute& attribute : event.attributes()) {
        if (attribute.type != QInputMethodEvent::Cursor) continue;
        selected.begin = selected.end = moved(text, 0, std::max(0, attribute.start));
    }
    client.mark(text, selected);
}

void update_input_method(const std::shared_ptr<TextClient>& client) {
    // Weak, so that remembering a field doesn't keep it alive.
    static std::weak_ptr<TextClient> told;
    static QRectF told_caret;
    QInputMethod* method = QGuiApplication::inputMethod();
    const QRectF place = client ? caret(*client) : QRectF();
    const auto reset = [method] {
        is_resetting = true;
        method->reset();
        is_resetting = is_composing = false;
    };
    if (const auto before = told.lock(); before != client) {
        // What was begun in the old field stays there as it stands.
        if (before) settle_marked(*before);
        // Follows the settling: what the method sends during the reset is ignored, so the letters
        // don't come in twice.
        reset();
        told = client;
        told_caret = place;
        method->update(Qt::ImQueryAll);
    } else if (client && is_composing && client->marked().empty()) {
        reset();  // a click has put the caret elsewhere
    } else if (place != told_caret) {
        told_caret = place;
        method->update(Qt::ImCursorRectangle | Qt::ImSurroundingText | Qt::ImCursorPosition |
                       Qt::ImAnchorPosition);
    }
}

}  // namespace zelk::ui
