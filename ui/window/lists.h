#pragma once
#include "ui/element.h"

namespace zelk::ui {

// The measure of a long list: all its rows together, without building them. It also keeps which were built.
struct ListMeasure {
    const RowList* rows;
    float gap;
    TextStyle style;
    float row_width = -1;

    size_t first = 0;           // of the rows that are the element's children now
    float top = 0, bottom = 0;  // offsets between which these rows fill the list

    Measured operator()(float room);
};

// Builds the rows that show, and some around them, as children of the list, where they belong. Its own box
// must be settled. The scroll place learns how far it reaches; what showed stays where it was.
void build_rows(Element& list);

// False when a list has been scrolled to where it has no rows yet.
bool rows_reach(const Element& list);

// The number of the first child in its list, 0 elsewhere.
size_t first_row(const Element& list);

}  // namespace zelk::ui
