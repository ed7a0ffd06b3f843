#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/tui/composer/text_buffer.h"

namespace zelk::tui {

// Something that stands in one piece on a row: a character, a tab, a label.
struct TextCell {
    size_t start{}, end{};
    int column{}, width{};
    const Placeholder* label{};
};

// An image is "[Image 3]" to people; the sign before the number is there for the model.
std::string shown_label(std::string_view text, const Placeholder& placeholder);

// How a text that is being written lies on rows of a certain width. After a change only the rows around it
// are laid out again: a key costs the same in a long text.
class TextLayout {
public:
    // `gutter` columns stand before the text; tabs count them.
    void update(TextBuffer& buffer, int columns, int gutter);

    size_t rows() const { return starts_.size(); }
    size_t row_of(size_t position) const;
    int column_of(const TextBuffer& buffer, size_t position) const;
    std::vector<TextCell> cells(const TextBuffer& buffer, size_t row) const;

    // The position on the row that is nearest to the column, not after it.
    size_t position_at(const TextBuffer& buffer, size_t row, int column) const;

private:
    std::vector<uint32_t> starts_{0};
    size_t size_{};  // of the text
    int columns_ = -1, gutter_{};
};

}  // namespace zelk::tui
