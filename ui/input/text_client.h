#pragma once
#include <string>
#include <string_view>

#include "ui/event.h"

namespace zelk::ui {

struct TextRange {
    size_t begin = 0, end = 0;
    bool empty() const { return begin == end; }
    bool operator==(const TextRange&) const = default;
};

// What a focused text field offers to the keyboard and to input methods. Offsets are bytes of its text.
class TextClient {
public:
    virtual ~TextClient() = default;
    virtual std::string_view text() const = 0;
    virtual bool is_secret() const { return false; }  // input methods neither read, show nor learn it
    virtual TextRange selection() const = 0;
    virtual TextRange marked() const = 0;  // text of an input method that isn't settled; empty: none
    // In place of `replaced`; none: of the marked text, else of the selection.
    virtual void insert(std::string_view text, const TextRange* replaced = nullptr) = 0;
    // As `insert`, but the text stays marked; `selected` is counted from its start. An empty text ends it.
    virtual void mark(std::string_view text, TextRange selected) = 0;
    virtual Box box_of(TextRange range) const = 0;  // in the window: candidates appear beside it
    // "text_input::Copy" and so on; false for one that it doesn't know.
    virtual bool act(std::string_view) { return false; }
};

}  // namespace zelk::ui
