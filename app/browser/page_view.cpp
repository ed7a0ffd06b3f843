/*
 * Draws a browser page's latest picture and passes clicks and scrolling on to the page. The
 * painting and the event handlers share one `Shown`, kept under the element's id, and the page is
 * hidden when the last of them lets go of it.
 */
#include "app/browser/page_view.h"

#include "ui/paint/canvas.h"

namespace zelk::app {
namespace {

// Kept as long as the element is drawn.
struct Shown {
    std::shared_ptr<BrowserPage> page;
    ui::Box place;
    ~Shown() {
        if (page) page->hide();
    }
};

}  // namespace

ui::Element page_view(const ui::Context& cx, const std::shared_ptr<BrowserPage>& page,
                      const std::string& id) {
    auto& kept = cx.state<std::shared_ptr<Shown>>(id);
    // Another page gets a `Shown` of its own rather than a changed one, so that the old page is
    // hidden once its handlers are gone.
    if (!kept || kept->page != page) {
        kept = std::make_shared<Shown>();
        kept->page = page;
    }
    auto paint = [shown = kept](ui::Canvas& canvas, ui::Box box, const ui::TextStyle&) {
        shown->place = box;
        shown->page->resize(box.width, box.height);
        const auto now = shown->page->now();
        // In its own size: while the page still has another one, it is cut rather than stretched.
        if (now->picture)
            canvas.add(ui::Canvas::Show{.image = now->picture,
                                        .box = {box.x, box.y, now->width, now->height},
                                        .radius = {},
                                        .fit = ui::Fit::stretch});
    };
    return ui::drawing({.measure = {}, .paint = std::move(paint)})
        .id(id)
        .fill_rest()
        .clip()
        .on_click(
            [shown = kept](ui::PointerEvent& event) { shown->page->click(event.inside.x, event.inside.y); })
        .on_wheel([shown = kept](ui::WheelEvent& event) {
            constexpr float kLine = 28;
            // The wheel's position is turned into one within the page by the place that was last
            // painted. The amounts change their sign, and a line counts as 28 pixels.
            shown->page->scroll(event.at.x - shown->place.x, event.at.y - shown->place.y,
                                -(event.lines.x * kLine + event.pixels.x),
                                -(event.lines.y * kLine + event.pixels.y));
            event.stop();
        });
}

}  // namespace zelk::app
