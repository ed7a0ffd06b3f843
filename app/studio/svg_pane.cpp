/*
 * Draws an SVG text to a bitmap through another program and lays the result out, with the reason
 * of a failure below it. svg_pane reports the size of its room through `sized`, in the pixels that
 * draw_document takes as width and height; asking for a new drawing is left to the caller.
 */
#include "app/studio/svg_pane.h"

#include <algorithm>

#include "base/svg/draw_svg.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/interface_language.h"
#include "ui/window/window.h"

namespace zelk::app {

DrawnSvg draw_document(const Command& program, const std::string& svg, int width, int height,
                       const Cancel& cancel) {
    // A failure comes back without a picture, so whoever wants to go on showing the last good one
    // has to keep it.
    auto drawn = draw_svg(program, svg, width, height, cancel);
    if (drawn) return {ui::Image::from_bgra(drawn->width, drawn->height, drawn->pixels), {}};
    if (drawn.error() == "SvgTooSlow") return {{}, translate("it takes too long to draw")};
    if (drawn.error() == "SvgUnsupported") {  // the toolkit's own reader knows the simple ones
        auto simple = ui::Image::decode(svg, std::max(width, height));
        return simple ? DrawnSvg{*simple, {}} : DrawnSvg{{}, simple.error().text};
    }
    const std::string why = printable(trim(drawn.error().text));
    return {{}, why.empty() ? translate("it can't be drawn") : why};
}

ui::Element svg_pane(const SvgPane& pane, const ui::Context& cx, std::function<void(int, int)> sized) {
    constexpr float kMostScale = 2;
    // Beyond a scale of 2 the picture grows no further: at 3, a room 400 wide is reported as 800,
    // not 1200.
    const float scale = std::min(cx.window() ? cx.window()->scale() : 1.f, kMostScale);
    // The drawing paints nothing. It covers the room only to learn its size, which is at hand when
    // it is painted.
    ui::Element room = ui::column().fill_rest().clip().child(
        ui::drawing({.measure = {},
                     .paint =
                         [scale, sized = std::move(sized)](ui::Canvas&, ui::Box box, const ui::TextStyle&) {
                             sized(static_cast<int>(box.width * scale), static_cast<int>(box.height * scale));
                         }})
            .absolute(0, 0, 0, 0));
    if (pane.picture) room.add(ui::picture(pane.picture).fill_rest());
    ui::Element all = ui::column().id("tx-picture").fill_rest().padding(16).gap(8).child(std::move(room));
    if (!pane.error.empty())
        all.add(ui::text(translate("This SVG has a mistake: {error}", {{"error", pane.error}}))
                    .id("tx-mistake")
                    .rigid()
                    .text_size(12)
                    .colour(cx.theme().text_muted));
    return all;
}

}  // namespace zelk::app
