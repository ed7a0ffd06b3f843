#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "engine/tui/composer/text_buffer.h"
#include "engine/tui/input/key.h"
#include "engine/tui/render/line.h"

namespace zelk::tui {

// A short text that is written into a card: a word to the model, an answer to its question.
class TextField {
public:
    static constexpr size_t kLimit = 4096;

    // full: the text would have grown past its limit and is as it was. Once, until something else changes it.
    enum class Taken { no, yes, full };
    Taken key(const Key& key);

    const std::string& text() const { return buffer_.text(); }
    bool empty() const { return text().empty(); }
    bool move_rows(int rows, int columns);  // up and down where the text is wrapped; false at its ends

    // In one row, the part around the cursor.
    void append_row(Line& line, int columns, const Style& style) const;
    // Wrapped anywhere, with its cursor; a row for the cursor alone where it stands behind a full one.
    std::vector<Line> rows(int columns, const Style& style) const;

private:
    TextBuffer buffer_;
    bool refused_{};
};

// What stands in a field where nothing was written yet, the cursor on its first character.
void append_placeholder(Line& line, std::string_view text, const Style& style);

}  // namespace zelk::tui
