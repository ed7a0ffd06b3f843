#pragma once
#include <QInputMethodEvent>
#include <memory>

#include "ui/input/text_client.h"

// Between input methods, which count in UTF-16, and text fields.
namespace zelk::ui {

void answer_input_method(QInputMethodQueryEvent& question, const TextClient* client);
void settle_marked(TextClient& client);  // marked text becomes usual text
void follow_input_method(const QInputMethodEvent& event, TextClient& client);

// Tells the input method when another field, or none, has the keyboard, and when the caret moved.
void update_input_method(const std::shared_ptr<TextClient>& client);

}  // namespace zelk::ui
