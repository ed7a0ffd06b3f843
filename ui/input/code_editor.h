#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/text/code_spans.h"
#include "ui/element.h"
#include "ui/input/edit_buffer.h"
#include "ui/input/text_client.h"
#include "ui/state/cx.h"

namespace zelk::ui {

// Told after each command that may have changed the text.
struct EditorChanged {};

// A text of many lines to write in: wrapped softly, coloured by its language, with a history. Only the lines
// that show are shaped, so a large text costs no more than a small one.
class CodeEditor final : public TextClient {
public:
    Focus focus;
    std::string language;  // as it stands after ``` in Markdown; empty: no colours
    bool read_only = false;

    const EditBuffer& buffer() const { return buffer_; }
    void load(std::string text);  // the first one: without a history, from the start
    // Becomes this text by one edit that can be taken back. The caret and what shows stay with their words.
    // Tells nobody.
    void become(std::string_view text);
    void undo();
    void redo();

    std::string_view text() const override { return buffer_.text(); }
    TextRange selection() const override { return buffer_.selection(); }
    TextRange marked() const override { return marked_; }
    void insert(std::string_view text, const TextRange* replaced = nullptr) override;
    void mark(std::string_view text, TextRange selected) override;
    Box box_of(TextRange range) const override;

private:
    friend Entity<CodeEditor> make_code_editor(std::string language);
    friend Element code_editor(const Entity<CodeEditor>& editor, const Context& cx);

    struct Shown {
        size_t line;
        float top;  // from the editor's upper edge
        ShapedText text;
    };

    void edited();
    void moved();
    void go_to(size_t offset, bool extend);
    void move_rows(int rows, bool extend);
    void copy();
    void cut();
    void paste();
    bool act(std::string_view action) override;
    void key(KeyEvent& event);
    void press(const PointerEvent& event);
    void drag(const PointerEvent& event);
    void wheel(WheelEvent& event);
    size_t offset_at(Point place, bool of_letter = false) const;

    std::vector<ShapedText> shape_lines(size_t first, size_t end) const;
    size_t lines_in(size_t first, float room) const;
    float height_of(size_t line) const;
    void show_caret();
    void settle_scroll();
    void lay_out(Box box, const TextStyle& style, const Theme& theme);
    void paint(Canvas& canvas, bool focused, const Theme& theme) const;

    Weak<CodeEditor> self_;
    EditBuffer buffer_;
    TextRange marked_;
    float goal_x_ = -1;  // kept while the caret moves up and down; negative: none
    bool follow_caret_ = false;

    size_t scroll_line_ = 0;  // the first line that shows, and how much of it doesn't
    float scroll_offset_ = 0;
    Box box_;
    TextStyle style_;
    Theme theme_;
    std::vector<Shown> shown_;

    struct Colours {  // of a part of the text, as it was after so many changes
        std::string language;
        uint64_t changes = 0;
        TextRange read;
        std::vector<CodeSpan> spans;
    };
    mutable Colours colours_;
};

Entity<CodeEditor> make_code_editor(std::string language);
// Fills the room that it is given.
Element code_editor(const Entity<CodeEditor>& editor, const Context& cx);

}  // namespace zelk::ui
