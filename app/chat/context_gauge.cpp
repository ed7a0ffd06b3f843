/*
 * Draws a ring that fills as the current task's model context is used, with a label of the numbers
 * beside it. Each drawing takes the usage from the thread, or a guessed window size where the
 * thread gives none, and works out one share that sets both the arc's length and its colour.
 * Hovering over the ring shows the label for a moment, and a click pins it. That pin is the one
 * thing remembered between drawings, in the window's memory.
 */
#include "app/chat/context_gauge.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <numbers>

#include "app/config/model_guess.h"
#include "app/state/transcript.h"
#include "base/text/interface_language.h"
#include "ui/paint/canvas.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Point;

struct GaugeMemory {
    bool pinned = false;  // the numbers stay
};

// Divides by `size`, so `context_gauge` puts a guess in place of a zero size before it calls this.
// More used than the window holds still counts as full.
float share_of(const ContextUsage& usage) {
    return std::min(1.f, static_cast<float>(usage.used) / static_cast<float>(usage.size));
}

// A part of a circle, clockwise from its top, in pieces that a curve comes close enough to.
ui::Path arc(Point centre, float radius, float share) {
    constexpr int kPieces = 8;
    // `pull` is the usual length of a Bézier handle for an arc of a circle with radius 1. For a
    // whole circle a step is 45 degrees and `pull` about 0.265; `at` brings in the radius.
    const float step = share * 2 * std::numbers::pi_v<float> / kPieces, pull = 4.f / 3 * std::tan(step / 4);
    // Angle 0 is the top because y grows downwards: sin 0 is 0 and -cos 0 is -1.
    auto at = [&](float angle) { return Point{std::sin(angle) * radius, -std::cos(angle) * radius}; };
    auto placed = [&](Point p) { return Point{centre.x + p.x, centre.y + p.y}; };
    ui::Path path;
    path.move_to(placed(at(0)));
    for (int i = 0; i < kPieces; ++i) {
        const Point from = at(step * static_cast<float>(i)), to = at(step * static_cast<float>(i + 1));
        path.curve_to(placed({from.x - from.y * pull, from.y + from.x * pull}),
                      placed({to.x + to.y * pull, to.y - to.x * pull}), placed(to));
    }
    return path;
}

Element ring(float share, ui::Colour colour, ui::Colour track) {
    ui::Drawing drawing;
    drawing.paint = [=](ui::Canvas& canvas, ui::Box box, const ui::TextStyle&) {
        const Point centre{box.x + box.width / 2, box.y + box.height / 2};
        const float radius = std::min(box.width, box.height) / 2 - 2;
        canvas.add(ui::Canvas::Draw{arc(centre, radius, 0.999f), track, 2});
        if (share > 0.005f)
            canvas.add(ui::Canvas::Draw{arc(centre, radius, std::min(share, 0.999f)), colour, 2});
    };
    return ui::drawing(std::move(drawing)).size(15, 15);
}

// Thousands are cut, not rounded: 128,900 becomes "128K". Millions lose their decimal when they
// are within 0.05 of a whole number, so 1,048,576 is "1M" and 1,500,000 is "1.5M".
std::string size_text(uint64_t tokens) {
    if (tokens <= 999) return std::to_string(tokens);
    if (tokens <= 999'999) return fmt::format("{}K", tokens / 1000);
    const double millions = static_cast<double>(tokens) / 1e6, whole = std::round(millions);
    return std::abs(millions - whole) < 0.05 ? fmt::format("{:.0f}M", whole)
                                             : fmt::format("{:.1f}M", millions);
}

std::string used_text(uint64_t tokens) {
    if (tokens <= 999) return std::to_string(tokens);
    const auto count = static_cast<double>(tokens);
    return tokens <= 999'999 ? fmt::format("{:.1f}k", count / 1e3) : fmt::format("{:.1f}M", count / 1e6);
}

// "12.3k of 200K context used (6%)"
std::string context_label(const ContextUsage& usage) {
    if (usage.used == 0) return translate("Context window: {s} tokens", {{"s", size_text(usage.size)}});
    return translate("{u} of {s} context used ({pct}%)",
                     {{"u", used_text(usage.used)},
                      {"s", size_text(usage.size)},
                      {"pct", fmt::format("{:.0f}", std::round(100 * share_of(usage)))}});
}

}  // namespace

std::optional<Element> context_gauge(MainWindow& window, Cx& cx) {
    const ThreadState* thread = current_thread(std::as_const(window.app));
    if (!thread || !has_begun(*thread)) return std::nullopt;
    const ConfigOption* model = find_option(shown_options(window.app), "model");
    ContextUsage usage = thread->usage.value_or(ContextUsage());
    // The count is replaced together with the size: without a known size the ring stays empty and
    // the label names only the window.
    if (usage.size == 0) usage = {0, guess_model(model ? model->current_value : "").context_window};

    const ui::Theme& theme = cx.theme();
    const float share = share_of(usage);
    // With a window of 200K, 100K used is muted, 150K is soft and 180K is red.
    const ui::Colour colour = share <= 0.6f ? theme.text_muted : share <= 0.85f ? theme.text_soft : theme.red;
    Element label = ui::row()
                        .id("ctx-label")
                        .absolute({}, {}, 0, 34)
                        .padding(10, 6)
                        .radius(9)
                        .fill(theme.surface_high)
                        .border(1, theme.tint_soft)
                        .text_size(11.5f, 16)
                        .colour(theme.text_soft)
                        .child(ui::text(ui::Text{.text = context_label(usage), .wraps = false}));
    // Unpinned, the label is still built but hidden, and the group's hover below turns it visible.
    label.look.visible = window.memory.of<GaugeMemory>().pinned;
    return ui::row()
        .id("ctx-usage")
        .group("ctx-usage")
        .size(28, 28)
        .rigid()
        .centred()
        .radius(9)
        .cursor(ui::Cursor::hand)
        .hover({.fill = theme.tint_faint})
        .on_click(cx.listen([](MainWindow& in, Cx& now) {
            bool& pinned = in.memory.of<GaugeMemory>().pinned;
            pinned = !pinned;
            now.notify();
        }))
        .child(ring(share, colour, theme.tint_strong))
        .child(std::move(label).group_hover("ctx-usage", {.visible = true}));
}

}  // namespace zelk::app
