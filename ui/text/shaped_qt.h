/*
 * Declares a text layout that answers in offsets of UTF-8 bytes while it holds a QTextLayout,
 * which counts in UTF-16 units, so two private conversions stand between them.
 */
#pragma once
#include <QTextLayout>

#include "ui/text/text.h"

namespace zelk::ui {

class QtText : public TextLayout {
public:
    QtText(const Text& text, const TextStyle& style, float width);
    Point place_of(size_t offset) const override;
    size_t offset_at(Point place) const override;
    int run_at(Point place) const override;

    mutable QTextLayout layout;
    std::string bytes;
    std::vector<TextRun> runs;
    Colour colour;

private:
    int unit(size_t offset) const;
    size_t byte(int unit) const;
};

}  // namespace zelk::ui
