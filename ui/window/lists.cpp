/*
 * Builds the rows of a long list only around what shows, half a view beyond either end.
 * ListMeasure first gives the layout a size for the whole list; once the element has its box,
 * build_rows picks the rows by the scroll offset, replaces the element's children and lays each
 * row out on its own. Lists of one row height get by with arithmetic, others measure rows and
 * correct the offset as they learn. The range built is kept in ListMeasure, where rows_reach later
 * finds whether it still covers the view.
 */
#include "ui/window/lists.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "ui/window/contents.h"
#include "ui/window/layout.h"
#include "ui/window/scroll_place.h"

namespace zelk::ui {
namespace {

// What both ways of choosing rows share for one run of build_rows. The place is a reference: they
// write the new offset and its limit through it.
struct Frame {
    const RowList& rows;
    const TextStyle& text;
    Box inside;         // within the padding: where rows stand sideways
    float before, all;  // padding above, and above and below together
    float view;         // the height that shows
    float gap;
    Scroll::Place& place;
};

// A prepared row, as wide as the list.
Element make_row(const Frame& list, size_t i) {
    Element row = list.rows.row(i);
    const Edges& margin = row.style.margin;
    if (!row.style.width.is_set()) row.style.width = list.inside.width - margin.left - margin.right;
    prepare(row, list.text);
    return row;
}

// The top and the height are those of the row with its margins but without the gap. The top stays
// a double until here, so that far down a long list the sums don't lose fractions.
void put_row(Element& row, const Frame& list, double top, float height) {
    const Edges& margin = row.style.margin;
    lay_out(row, Box{list.inside.x + margin.left, static_cast<float>(top) + margin.top,
                     list.inside.width - margin.left - margin.right, height - margin.top - margin.bottom});
}

// The total is that of the rows without a gap after the last. Content shorter than the view leaves
// nothing to scroll, not a negative reach.
void set_reach(const Frame& list, double total) {
    list.place.largest = {0, static_cast<float>(std::max(0.0, total + list.all - list.view))};
}

// Rows of one height need no look at any of them.
std::vector<Element> equal_rows(const Frame& list, ListMeasure& kept) {
    const double pitch = list.rows.height + list.gap;
    const auto count = static_cast<double>(list.rows.count);
    // Must come before the offset is clamped below, which needs the new reach.
    set_reach(list, count * pitch - list.gap);
    Scroll::Place& place = list.place;
    place.offset = place.follows_end ? place.largest : place.clamped(place.offset);

    const double from = place.offset.y - list.before, spare = list.view / 2;
    // With a pitch of 30, a view of 600 and no padding, an offset of 3000 gives floor(2700 / 30) =
    // 90 and ceil(3900 / 30) = 130, so rows 90 to 129 are built.
    const double first = std::clamp(std::floor((from - spare) / pitch), 0.0, count);
    const double last = std::clamp(std::ceil((from + list.view + spare) / pitch), first, count);
    kept.first = static_cast<size_t>(first);
    // The offsets between which these rows fill the view. At either end of the list there is
    // nothing more to build, so the limit opens to 0 or infinity.
    kept.top = static_cast<float>(first == 0 ? 0 : first * pitch + list.before);
    kept.bottom = static_cast<float>(last == count ? INFINITY : last * pitch + list.before);

    std::vector<Element> rows;
    rows.reserve(static_cast<size_t>(last - first));
    for (size_t i = kept.first; i < static_cast<size_t>(last); ++i) rows.push_back(make_row(list, i));
    return rows;
}

// Rows are measured outwards from one whose place is known, until the view is full.
std::map<size_t, Element> measured_rows(const Frame& list, ListMeasure& kept, size_t& last) {
    Rows::Heights& heights = list.rows.rows->heights();
    Scroll::Place& place = list.place;
    const size_t count = std::min(list.rows.count, heights.count());
    std::map<size_t, Element> rows;
    auto measure = [&](size_t i) {
        // A row is built and measured once, however many rounds come by; after that its known
        // height is returned.
        auto [row, fresh] = rows.try_emplace(i);
        if (!fresh) return heights.of(i);
        row->second = make_row(list, i);
        const Edges& margin = row->second.style.margin;
        const Point around{list.inside.width, NAN};
        // Kept with margins and gap, so that heights add up to the tops of later rows.
        heights.set(i, own_size(row->second, around, around.x).y + margin.top + margin.bottom + list.gap);
        return heights.of(i);
    };

    const float spare = list.view / 2;
    double offset = place.offset.y;
    bool from_end = place.follows_end;
    size_t first = last = 0;
    // Measuring replaces the heights known so far, which moves tops and the end of the list. So
    // the offset is worked out again from the anchor, and another round follows if clamping moved
    // it by half a pixel or more.
    for (int round = 0; count > 0 && round < 5; ++round) {
        size_t anchor = heights.row_at(offset - list.before);
        double at = heights.top_of(anchor) + list.before - offset;  // its top, from the view's
        const bool brings = heights.wanted < count;
        if (brings) anchor = heights.wanted, at = heights.wanted_top;
        // Counts for the first round only; the next ones start from the offset found here.
        if (from_end) anchor = count - 1, at = list.view - (list.all - list.before) - measure(anchor);

        double y = at;
        // The anchor itself is taken even when it lies beyond the view, so the range isn't empty.
        for (last = anchor; last < count && (y < list.view + spare || last == anchor); ++last)
            y += measure(last);
        y = at;
        for (first = anchor; first > 0 && y > -spare;) y -= measure(--first);

        // The offset at which the anchor stands where it was meant to, by the heights as they are
        // now. This is what keeps it still while rows above it turn out higher or lower.
        const double stands = heights.top_of(anchor) + list.before - at;
        set_reach(list, heights.total() - list.gap);
        offset = std::clamp(stands, 0.0, static_cast<double>(place.largest.y));
        from_end = false;
        if (std::abs(offset - stands) < 0.5 && (!brings || round > 0)) break;
    }
    // The wish is fulfilled; this value is below no count, so the next run finds none.
    heights.wanted = static_cast<size_t>(-1);
    if (count == 0) set_reach(list, 0), offset = 0;
    // Moves the target along by the same amount, so the way still to go stays as it was. It reads
    // the old offset and must come before the next line.
    place.target.y += static_cast<float>(offset) - place.offset.y;
    place.offset.y = static_cast<float>(offset);

    kept.first = first;
    kept.top = static_cast<float>(first == 0 ? 0 : heights.top_of(first) + list.before);
    kept.bottom = static_cast<float>(last == count ? INFINITY : heights.top_of(last) + list.before);
    return rows;
}

}  // namespace

Measured ListMeasure::operator()(float room) {
    // Negative means not measured yet. The first row speaks for the width of the whole list, and
    // an empty list gets 0.
    if (row_width < 0) {
        row_width = 0;
        if (rows->count > 0) {
            Element row = rows->row(0);
            prepare(row, style);
            const Edges& margin = row.style.margin;
            row_width = own_size(row, {NAN, NAN}, INFINITY).x + margin.left + margin.right;
        }
    }
    const double height = rows->height > 0 ? static_cast<double>(rows->count) * (rows->height + gap)
                                           : rows->rows->heights().total();
    // The height holds a gap after each row, so the last one is taken off; an empty list would
    // fall below 0.
    return {std::min(row_width, room), std::max(static_cast<float>(height) - gap, 0.f), 0};
}

// Needs an element that has its box, scrolls and is measured by a ListMeasure, as none of this is
// tested here.
void build_rows(Element& element) {
    ListMeasure& kept = *element.measure.target<ListMeasure>();
    const RowList& rows = *kept.rows;
    const Edges &border = element.style.border, &padding = element.style.padding;
    const Frame list{rows,
                     kept.style,
                     inner_box(element),
                     padding.top,
                     padding.top + padding.bottom,
                     element.box.height - border.top - border.bottom,
                     kept.gap,
                     element.more->scroll->place()};
    element.children.clear();
    const double start = element.box.y + border.top + padding.top;
    if (rows.height > 0) {
        element.children = equal_rows(list, kept);
        double top =
            start - list.place.drawn().y + static_cast<double>(kept.first) * (rows.height + list.gap);
        for (Element& row : element.children) {
            put_row(row, list, top, rows.height);
            top += rows.height + list.gap;
        }
        return;
    }
    size_t last = 0;
    std::map<size_t, Element> built = measured_rows(list, kept, last);
    const Rows::Heights& heights = rows.rows->heights();
    element.children.reserve(last - kept.first);
    // Worked out after measured_rows, which may have changed both the offset and the tops.
    double top = start - list.place.drawn().y + heights.top_of(kept.first);
    for (size_t i = kept.first; i < last; ++i) {
        // The map may also hold rows from earlier rounds that ended up out of range; they are
        // dropped with it.
        Element& row = element.children.emplace_back(std::move(built.at(i)));
        put_row(row, list, top, heights.of(i) - list.gap);
        top += heights.of(i);
    }
}

// Tells whether the rows built last still fill the view at the present offset, going by the range
// that build_rows left behind.
bool rows_reach(const Element& element) {
    const ListMeasure& kept = *element.measure.target<ListMeasure>();
    const Scroll::Place& place = element.more->scroll->place();
    return place.offset.y >= kept.top && place.offset.y + place.view.height <= kept.bottom;
}

size_t first_row(const Element& element) {
    return element.shows<RowList>() ? element.measure.target<ListMeasure>()->first : 0;
}

}  // namespace zelk::ui
