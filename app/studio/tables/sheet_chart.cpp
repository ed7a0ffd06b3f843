/*
 * Shows a column of a sheet as bars or as a line, with buttons for the kind, menus for the columns
 * and a status line. sheet_chart builds the elements from view.chart, which must be set; the click
 * handlers change that state and ask for a new drawing, and ChartPainter reads it when the plot is
 * painted. Painting, hovering and the status line share shown_points and slot_width, so that the
 * pointer finds the bar that was drawn. The painter takes the width from its own box, the other
 * two from view.layout, so both must agree.
 */
#include <algorithm>
#include <cmath>

#include "app/studio/tables/cells.h"
#include "app/studio/tables/sheet_view.h"
#include "app/studio/toolbar.h"
#include "base/text/characters.h"
#include "base/text/interface_language.h"
#include "ui/paint/canvas.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using ui::Box, ui::Canvas, ui::Colour, ui::Element, ui::Theme;

constexpr float kHeight = 236, kLeft = 46, kRight = 10, kTop = 8, kBottom = 20;
constexpr float kBarSlot = 9, kMostBar = 24, kTextSize = 10.5f, kTextHeight = 14;
constexpr size_t kMostChoices = 100, kLabelCharacters = 13;

float plot_width(float width) { return width - kLeft - kRight; }

// A line takes all points, bars only as many as get at least kBarSlot each. At a width of 500 the
// plot has 444, so 49 bars fit.
size_t shown_points(const SheetChart& chart, float width) {
    const size_t all = chart.series.values.size();
    if (chart.line) return all;
    // The 1 also keeps a negative width from being cast to size_t.
    return std::min(all, static_cast<size_t>(std::max(1.f, std::floor(plot_width(width) / kBarSlot))));
}

// The room of a bar, or the way from one point of a line to the next.
float slot_width(const SheetChart& chart, float width) {
    const size_t points = shown_points(chart, width);
    // Five points of a line have four ways between them: 444 / 4 = 111. The inner 1 keeps a single
    // point from dividing by zero.
    return plot_width(width) / static_cast<float>(std::max<size_t>(chart.line ? points - 1 : points, 1));
}

std::string point_label(const SheetView& view, size_t point) {
    const size_t row = view.chart->series.rows[point];
    return view.chart->label ? clip_display_text(view.table.cell(row, *view.chart->label))
                             : std::to_string(row + 1);
}

// Lives for one painting and keeps references, so the view and its chart must outlast it. paint()
// sets axis_ and then slot_, which y_of and x_of need.
class ChartPainter {
public:
    ChartPainter(const SheetView& view, Canvas& canvas, Box box, const ui::TextStyle& style,
                 const Theme& theme)
        : view_(view),
          chart_(*view.chart),
          canvas_(canvas),
          box_(box),
          theme_(theme),
          style_(ui::inherit(
              style, {.size = kTextSize, .line_height = kTextHeight, .weight = ui::Weight::normal})) {}

    void paint() {
        const size_t points = shown_points(chart_, box_.width);
        if (box_.width < 90 || box_.height < 60 || points == 0) return;
        const auto begin = chart_.series.values.begin();
        auto [least, most] = std::minmax_element(begin, begin + static_cast<long>(points));
        // Bars grow from zero, so their axis must hold it: for values from 40 to 60 it is asked to
        // span 0 to 60, for a line only 40 to 60.
        axis_ = chart_.line ? chart_axis(*least, *most, plot_height())
                            : chart_axis(std::min(*least, 0.), std::max(*most, 0.), plot_height());
        paint_axis();
        slot_ = slot_width(chart_, box_.width);
        if (chart_.line)
            paint_line();
        else
            paint_bars(points);
        paint_labels(points);
    }

private:
    float plot_height() const { return box_.height - kTop - kBottom; }
    float y_of(double value) const {
        // The share is 0 at the foot of the axis and 1 at its top, while y grows downwards: on an
        // axis from 0 to 100, the value 25 lies three quarters of the way down.
        const double share = (value - axis_.first) / (axis_.last() - axis_.first);
        return box_.y + kTop + static_cast<float>(1 - std::clamp(share, 0., 1.)) * plot_height();
    }
    float x_of(size_t point) const { return box_.x + kLeft + static_cast<float>(point) * slot_; }

    // Where it ends.
    float label(const std::string& words, float x, float y, float width, bool centred) {
        const ui::ShapedText shaped = ui::shape(words, style_);
        float at = x + (width - shaped->width) / (centred ? 2 : 1);
        // `at` counts from the left of the box. The words stay 2 short of its right side, and
        // where they are wider than the box they start at 0.
        at = std::max(std::min(at, box_.width - shaped->width - 2), 0.f);
        canvas_.write(shaped, {box_.x + at, y}, theme_.text_muted);
        return at + shaped->width;
    }

    void paint_axis() {
        for (size_t tick = 0; tick < axis_.ticks; ++tick) {
            const double value = axis_.first + axis_.step * static_cast<double>(tick);
            // Sums of steps can miss zero by a little: -0.3 + 0.1 * 3 is not quite 0. Within half
            // a step it counts as zero, with the stronger line and a plain 0 as its label.
            const bool zero = std::abs(value) < axis_.step / 2;
            const float y = std::round(y_of(value));
            canvas_.fill({box_.x + kLeft, y, plot_width(box_.width), 1},
                         theme_.tint_strong.faded(zero ? 1 : 0.45f));
            label(axis_label(zero ? 0 : value), 0, y - kTextHeight / 2, 38, false);
        }
    }

    void paint_bars(size_t points) {
        const float width = std::min(slot_ - 2, kMostBar), radius = std::min(width / 2, 4.f);
        for (size_t i = 0; i < points; ++i) {
            const double value = chart_.series.values[i];
            // A bar lies between zero and its value, whichever is higher; the least height of 1
            // lets a zero show.
            const float top = y_of(std::max(value, 0.)),
                        bottom = std::max(y_of(std::min(value, 0.)), top + 1);
            const bool faded = chart_.hovered && *chart_.hovered != i;
            canvas_.fill({x_of(i) + (slot_ - width) / 2, top, width, bottom - top},
                         theme_.accent.faded(faded ? 0.45f : 1),
                         value < 0 ? ui::Corners(0, 0, radius, radius) : ui::Corners(radius, radius, 0, 0));
        }
    }

    void paint_line() {
        const std::vector<double>& values = chart_.series.values;
        ui::Path line;
        const auto pixels = static_cast<size_t>(std::max(1.f, box_.width - kLeft));
        for (const size_t i : thinned_line(values, pixels)) {
            const ui::Point at{x_of(i), y_of(values[i])};
            line.verbs.empty() ? line.move_to(at) : line.line_to(at);
        }
        if (values.size() > 1) canvas_.add(Canvas::Draw{std::move(line), theme_.accent, 2});
        if (chart_.hovered)
            canvas_.fill({x_of(*chart_.hovered), box_.y + kTop, 1, plot_height()}, theme_.tint_strong);
        // A single point has no line to be seen by, so it gets its dot without being hovered; only
        // then does value_or(0) fall back to 0.
        if (!chart_.hovered && values.size() > 1) return;
        const size_t marked = chart_.hovered.value_or(0);
        for (const auto& [size, colour] : {std::pair(12.f, theme_.bg), std::pair(8.f, theme_.accent)})
            canvas_.fill({x_of(marked) - size / 2, y_of(values[marked]) - size / 2, size, size}, colour,
                         ui::kRound);
    }

    void paint_labels(size_t points) {
        // Labels are tried at least 74 apart: with slots of 9.06 that is each ninth bar, 81.5
        // apart.
        const auto every = static_cast<size_t>(std::max(1.f, std::ceil(74 / slot_)));
        float end = -INFINITY;
        for (size_t i = 0; i < points; i += every) {
            const float centre = x_of(i) - box_.x + (chart_.line ? 0 : slot_ / 2);
            if (centre - 30 < end) continue;
            std::string words = point_label(view_, i);
            // Twelve characters stay whole, thirteen become eleven and the dots. Counting
            // characters, not bytes, keeps one from being cut in two.
            if (count_characters(words) >= kLabelCharacters)
                words = std::string(first_characters(words, kLabelCharacters - 2)).append("…");
            end = label(words, centre - 35, box_.y + box_.height - 15, 70, true);
        }
    }

    const SheetView& view_;
    const SheetChart& chart_;
    Canvas& canvas_;
    Box box_;
    const Theme& theme_;
    ui::TextStyle style_;
    ChartAxis axis_;
    float slot_ = 0;
};

void chart_hover(SheetView& view, SheetCx& cx, const ui::PointerEvent& event) {
    if (!view.chart) return;
    SheetChart& chart = *view.chart;
    const float x = event.inside.x, width = view.layout.width;
    const size_t points = shown_points(chart, width);
    std::optional<size_t> hovered;
    // A little to the left of the plot still counts as the first point, which the max below brings
    // to 0. Without points, points - 1 would wrap round.
    if (x >= kLeft - 6 && x <= width && points > 0) {
        const float place = std::max(x - kLeft, 0.f) / slot_width(chart, width);
        // A bar owns its whole slot, a point of a line half the way to each side: 1.6 gives bar 1
        // but point 2. The min covers the margin on the right.
        hovered = std::min(static_cast<size_t>(chart.line ? std::round(place) : place), points - 1);
    }
    if (std::exchange(chart.hovered, hovered) != hovered) cx.notify();
}

Element column_picker(SheetView& view, SheetCx& cx, bool labels) {
    // The id is also the value of open_menu, so opening one picker closes the other.
    const std::string id = labels ? "ch-x" : "ch-y";
    const std::optional<size_t> chosen = labels ? view.chart->label : view.chart->value;
    const Theme& theme = cx.theme();
    const auto choose = [&](std::optional<size_t> column) {
        return cx.listen([labels, column](SheetView& now, SheetCx& in, ui::PointerEvent&) {
            now.open_menu.clear();
            if (now.chart) (labels ? now.chart->label : now.chart->value) = column;
            // The series hangs on the value column only; labels are read from the table as they
            // are painted.
            if (!labels) refresh_chart(now, in);
            in.notify();
        });
    };
    Element button =
        studio_text_button(id + "-b", chosen ? column_title(view, *chosen) : translate("Row number"),
                           view.open_menu == id, theme)
            .max_width(160)
            .clip()
            .on_click(cx.listen([id](SheetView& now, SheetCx& in, ui::PointerEvent&) {
                now.open_menu = now.open_menu == id ? "" : id;
                in.notify();
            }));
    Element picker = ui::row().rigid().child(std::move(button));
    if (view.open_menu != id) return picker;
    std::vector<Element> rows;
    if (labels)
        rows.push_back(ui::menu_row("ch-none", translate("Row number"), !chosen, theme).on_click(choose({})));
    for (size_t column = 0; column < std::min(view.table.column_count(), kMostChoices); ++column)
        rows.push_back(ui::menu_row(id + "/" + std::to_string(column), column_title(view, column),
                                    chosen == column, theme)
                           .on_click(choose(column)));
    // Beside the button, which cuts off what is too long in it.
    return ui::row()
        .child(std::move(button))
        .child(sheet_popover(view, cx, id + "-pop", std::move(rows), ui::Overlay::top_left));
}

Element status_line(const SheetView& view, const Theme& theme) {
    const SheetChart& chart = *view.chart;
    const size_t all = chart.series.values.size(), shown = shown_points(chart, view.layout.width);
    // The first case that holds wins. An empty chart asks for a column, except while view.charting
    // is set and one is picked already.
    std::string words;
    if (chart.hovered)
        words = point_label(view, *chart.hovered) + "  " + format_number(chart.series.values[*chart.hovered]);
    else if (all == 0)
        words = view.charting && chart.value ? "" : translate("Pick a column with numbers");
    else if (shown < all)
        words = translate("First {n} of {total} rows. Drag the panel wider for more",
                          {{"n", std::to_string(shown)}, {"total", std::to_string(all)}});
    else if (chart.series.without_number > 0)
        words = translate("{n} rows without a number left out",
                          {{"n", std::to_string(chart.series.without_number)}});
    return ui::row()
        .id("ch-status")
        .height(18)
        .rigid()
        .padding(16, 0)
        .align(ui::Align::center)
        .child(ui::text(std::move(words))
                   .ellipsis()
                   .text_size(11.5f)
                   .colour(chart.hovered ? theme.text : theme.text_muted));
}

}  // namespace

Element sheet_chart(SheetView& view, SheetCx& cx) {
    const Theme& theme = cx.theme();
    const auto kind = [&](std::string id, Phrase label, bool line) {
        return studio_text_button(std::move(id), translate(label), view.chart->line == line, theme)
            .on_click(cx.listen([line](SheetView& now, SheetCx& in, ui::PointerEvent&) {
                if (!now.chart) return;
                now.chart->line = line;
                // The number of points shown changes with the kind: point 200 of a line has no bar
                // where only 49 fit, and every bar would be faded.
                now.chart->hovered.reset();
                in.notify();
            }));
    };
    Element plot =
        ui::drawing({.measure = {},
                     .paint = [weak = cx.weak(), theme](Canvas& canvas, Box box, const ui::TextStyle& style) {
                         // The painting runs after sheet_chart has returned, so it holds the view
                         // weakly and has its own copy of the theme.
                         const auto now = weak.lock();
                         if (now && now->chart) ChartPainter(*now, canvas, box, style, theme).paint();
                     }});
    return ui::column()
        .id("sheet-chart")
        .height(kHeight)
        .rigid()
        .fill(theme.panel)
        .child(ui::row()
                   .rigid()
                   .wrap()
                   .gap(2)
                   .padding(ui::Edges{8, 6, 8, 0})
                   .align(ui::Align::center)
                   .child(kind("ch-bar", "Bars"_t, false))
                   .child(kind("ch-line", "Line"_t, true))
                   .child(ui::row().width(8))
                   .child(column_picker(view, cx, false))
                   .child(ui::text(translate("by")).rigid().text_size(12).colour(theme.text_muted))
                   .child(column_picker(view, cx, true)))
        .child(status_line(view, theme))
        .child(ui::row()
                   .id("ch-plot")
                   .fill_rest()
                   .on_move(cx.listen(chart_hover))
                   .on_hover(cx.listen([](SheetView& now, SheetCx& in, bool inside) {
                       // chart_hover hears only of moves over the plot's row, so the mark is
                       // cleared here when the pointer leaves it.
                       if (inside || !now.chart || !now.chart->hovered) return;
                       now.chart->hovered.reset();
                       in.notify();
                   }))
                   .child(std::move(plot).full()));
}

}  // namespace zelk::app
