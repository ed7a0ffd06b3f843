#pragma once
#include <string>

#include "ui/element.h"

namespace zelk::ui {

// The text style around the outermost element. It is complete, so every inherited one is.
TextStyle outermost_style(Colour text);

// Gives texts, pictures and drawings in the tree their measures, in the style that each inherits.
void prepare(Element& root, const TextStyle& around);

// What a prepared text element shows in its present box, and where.
struct ShownText {
    ShapedText text;
    Point at;
};
ShownText shown_text(const Element& element);

// All that is written in the element.
std::string text_in(const Element& element);

// The element's box without border and padding.
Box inner_box(const Element& element);

}  // namespace zelk::ui
