#pragma once
#include <span>
#include <string>
#include <string_view>

#include "base/text/interface_language.h"
#include "ui/action.h"
#include "ui/element.h"
#include "ui/input/edit_buffer.h"
#include "ui/input/text_client.h"
#include "ui/state/cx.h"
#include "ui/text/text.h"

namespace zelk::ui {

// What a text input tells those who subscribe to it.
struct Submitted {
    std::string text;  // without white space around it; never empty. The input keeps its text.
};
struct TextChanged {};
struct ImagePasted {
    std::string path;
};

struct TextInputOptions {
    Phrase placeholder;
    std::string translated_placeholder = {};  // in its place: one that was put together
    bool many_lines = false;
    bool enter_breaks = false;  // nobody takes what is submitted: Enter begins a line
    bool masked = false;        // for secrets: shown as asterisks, never copied
    size_t most_lines = 7;      // that show at once, where there is room
};

// The one editable text field: composer, searches, keys, forms. Its owner makes it with `make_text_input`,
// draws it with `text_input`, and reads or replaces its text.
class TextInput final : public TextClient {
public:
    explicit TextInput(TextInputOptions options) : options(std::move(options)) {}

    TextInputOptions options;
    Focus focus;

    std::string_view text() const override { return buffer_.text(); }
    bool is_secret() const override { return options.masked; }
    // Both begin anew: nothing from before can be taken back.
    void set_text(std::string text);  // the caret goes to the end; tells `TextChanged`
    void clear();                     // tells nothing

    TextRange selection() const override { return buffer_.selection(); }
    TextRange marked() const override { return marked_; }
    size_t caret() const { return buffer_.head; }
    void move_to(size_t offset);
    void select_to(size_t offset);
    void insert(std::string_view text, const TextRange* replaced = nullptr) override;
    void mark(std::string_view text, TextRange selected) override;
    Box box_of(TextRange range) const override;
    bool act(std::string_view action) override;

private:
    friend Entity<TextInput> make_text_input(TextInputOptions options);
    friend Element text_input(const Entity<TextInput>& input, const Context& cx);

    void changed();
    void moved();
    void paste();
    void delete_to(size_t offset);
    void step(bool to_right, bool by_word, bool extend);  // as it is seen: Hebrew runs to the left
    void move_rows(int rows, bool extend);  // by lines as they are wrapped; on to the ends of the text
    std::string shown() const;
    ShapedText lay_out(const TextStyle& style, float width) const;
    size_t offset_at(Point place, bool of_letter = false) const;
    TextRange word_at(Point place) const;
    void press(const PointerEvent& event);
    void drag(const PointerEvent& event);
    void wheel(WheelEvent& event);
    void paint(Canvas& canvas, Box box, const TextStyle& style, bool focused, const Theme& theme);

    Weak<TextInput> self_;
    EditBuffer buffer_;
    TextRange marked_;
    TextRange picked_;  // the word of the last double click

    // As last drawn: where the pointer finds its letters, and an input method its place.
    ShapedText layout_;
    Box box_;
    size_t first_line_ = 0, lines_ = 1;
    float scroll_x_ = 0;
    float goal_x_ = -1;          // of a caret that moves by lines
    float turned_ = 0;           // of a line, by the wheel
    bool follows_caret_ = true;  // until somebody turns the wheel
};

Entity<TextInput> make_text_input(TextInputOptions options);
Element text_input(const Entity<TextInput>& input, const Context& cx);

// The keys of every text input, of one inside a list to pick from ("Picker"), and of the clipboard. Bound
// once, by the application.
std::span<const Binding> text_input_keys();

// Where pasted pictures are stored; none: they are not taken.
void set_paste_folder(std::string path);

}  // namespace zelk::ui
