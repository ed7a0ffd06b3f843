/*
 * Shows a 3D model in a studio view and lets the user turn, move and zoom it. Input only changes
 * the camera and notifies; building the body again then compares the picture that is wanted with
 * the one shown and starts a drawing in the background if they differ. Each finished drawing asks
 * again, which leads from a rough picture to a fine one and then stops. The mesh arrives
 * separately, when the document is installed.
 */
#include "app/studio/models/model_view.h"

#include <algorithm>
#include <cmath>

#include "app/studio/models/model_renderer.h"
#include "app/studio/tables/cells.h"
#include "app/studio/toolbar.h"
#include "base/files/path.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "ui/paint/image.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

// The pitch limit lies just short of a quarter turn, so tilting cannot tip the model over.
constexpr float kQuarter = 1.5707964f, kMostPitch = 1.5707f;  // radians
constexpr float kLeastZoom = 0.2f, kMostZoom = 12, kZoomStep = 1.2f;
constexpr float kNarrow = 380;                       // pixels: there fewer buttons have room
constexpr float kSmallest = 8, kLongestSide = 1400;  // of a picture
constexpr float kLinePixels = 24;                    // for a notch of the wheel

// A picture that is wanted.
struct Wish {
    // Compared by pointer, so a mesh that was loaded again counts as another one. Holding it here
    // also keeps it alive while a worker draws it.
    std::shared_ptr<const Mesh> mesh;
    ModelCamera camera;
    int width = 0, height = 0;
    bool fine = false;
    bool operator==(const Wish&) const = default;
};

struct ModelView {
    enum class Drag : uint8_t { none, turn, pan };
    std::shared_ptr<DocumentFile> file;
    std::shared_ptr<const Mesh> mesh;
    ModelCamera camera;
    ui::Focus focus;
    // Filled in while painting, so it is empty until the first paint.
    ui::Box place;  // of the model, as last drawn
    float scale = 1;
    Drag drag = Drag::none;
    ui::Point last;  // of the pointer

    // One picture is made at a time: rough ones while something moves, a fine one when it rests.
    ui::Image picture;
    // `shown` belongs to `picture`; `asked` is the latest wish not yet answered and is emptied
    // when a drawing ends.
    Wish shown, asked;
    ui::Point shown_size;  // of the place, for which the shown one was made
    Cancel cancel;
    ui::Task task;
    // True from the start of a drawing until take_picture, also when it was cancelled.
    bool drawing = false;
};
using ModelCx = ui::Cx<ModelView>;

void want_picture(ModelView& view, const ModelCx& cx);

void take_picture(ModelView& view, const ModelCx& cx, ui::Image picture, const Wish& wish, ui::Point size) {
    // Must come before want_picture, which starts nothing while this is set.
    view.drawing = false;
    // A cancelled drawing brings no picture; the old one then stays on screen.
    if (picture) {
        view.picture = std::move(picture);
        view.shown = wish;
        view.shown_size = size;
        cx.notify();
    }
    // Without this, a wish whose drawing was cancelled would look as if it were still on its way
    // and never be drawn.
    view.asked = {};
    want_picture(view, cx);
}

void want_picture(ModelView& view, const ModelCx& cx) {
    const float width = view.place.width, height = view.place.height;
    if (!view.mesh || width < kSmallest || height < kSmallest) return;
    const ui::Point size{std::floor(width), std::floor(height)};
    // Fine only once a picture of this very mesh, camera and size is on screen. A change thus
    // brings a rough one first, and the call from take_picture then finds it in place and asks for
    // the fine one.
    const bool fine = view.drag == ModelView::Drag::none && view.picture && view.shown.mesh == view.mesh &&
                      view.shown.camera == view.camera && view.shown_size.x == size.x &&
                      view.shown_size.y == size.y;
    const float density = std::min(view.scale, 2.0f) * (fine ? 1 : 0.5f);
    // A place of 800 by 600 at scale 2 gets 800 by 600 pixels when rough. When fine, the longest
    // side limits the factor to 1.75, which makes 1400 by 1050.
    const float times = std::min(density, kLongestSide / std::max(width, height));
    const Wish wish{view.mesh, view.camera, std::max(static_cast<int>(width * times), 1),
                    std::max(static_cast<int>(height * times), 1), fine};
    // Ends the chain of calls: after the fine picture the wish equals what is shown.
    if (wish == view.shown || wish == view.asked) return;
    // During a drawing the wish is only noted. When that drawing ends, take_picture leads back
    // here and a new wish is built from the view as it is by then, so those in between are
    // skipped.
    view.asked = wish;
    if (view.drawing) {
        // A rough one is as good as done; what takes longer makes room.
        if (fine || !view.picture || view.shown.mesh != view.mesh) view.cancel.request();
        return;
    }
    view.drawing = true;
    // Each drawing gets a new one, so that a request meant for the last does not end this one.
    view.cancel = Cancel();
    view.task = cx.run(
        [wish, cancel = view.cancel](const Cancel& stop) {
            // Passes the task's own stop on to `cancel`, so either of them ends the drawing.
            const Cancel::Callback closed(stop, [cancel] { cancel.request(); });
            const ModelPicture made =
                render_model(*wish.mesh, wish.camera, wish.width, wish.height, wish.fine, cancel);
            if (made.pixels.empty()) return ui::Image();
            return ui::Image::from_bgra(
                made.width, made.height,
                {reinterpret_cast<const char*>(made.pixels.data()), made.pixels.size() * sizeof(uint32_t)});
        },
        [wish, size](ModelView& in, ModelCx& now, ui::Image picture) {
            take_picture(in, now, std::move(picture), wish, size);
        });
}

DocumentReader reader(const ui::Weak<ModelView>& weak) {
    return [weak](const std::string& path, const Cancel&) -> Result<ReadDocument> {
        // Reading only makes the mesh; the view is not touched until `install` runs.
        auto mesh = std::make_shared<const Mesh>(TRY(load_model(path)));
        ReadDocument document;
        document.read_only_reason = "";
        document.install = [weak, mesh] {
            weak.update([&](ModelView& view, ModelCx&) { view.mesh = mesh; });
        };
        return document;
    };
}

// -- what turns it

void look_from(ModelCamera& camera, float yaw, float pitch) {
    // Zoom and pan fall back to their defaults, and only the choice of the upright axis is kept.
    camera = {.yaw = yaw, .pitch = pitch, .z_up = camera.z_up};
}
void look_from_home(ModelCamera& camera) { look_from(camera, ModelCamera().yaw, ModelCamera().pitch); }

void zoom(ModelCamera& camera, float by) {
    camera.zoom = std::clamp(camera.zoom * by, kLeastZoom, kMostZoom);
}
void tilt(ModelCamera& camera, float by) {
    camera.pitch = std::clamp(camera.pitch + by, -kMostPitch, kMostPitch);
}

void press(ModelView& view, ModelCx& cx, ui::PointerEvent& event) {
    const bool left = event.button == ui::PointerEvent::left;
    // Other buttons are left for someone else, as the event is not stopped.
    if (!left && event.button != ui::PointerEvent::right) return;
    if (const auto window = cx.window(); window && left) window->focus(view.focus);
    view.last = event.at;
    // The left button turns; with shift, or with the right button, the model is moved.
    view.drag = left && !event.with.shift ? ModelView::Drag::turn : ModelView::Drag::pan;
    event.stop();
}

void drag(ModelView& view, ModelCx& cx, ui::PointerEvent& event) {
    if (view.drag == ModelView::Drag::none) return;
    const float x = event.at.x - view.last.x, y = event.at.y - view.last.y;
    const float side = std::max(std::min(view.place.width, view.place.height), 1.0f);
    view.last = event.at;
    if (view.drag == ModelView::Drag::turn) {
        // Dragging across the whole shorter side turns by 3.6 radians, so 100 pixels of 600 give
        // 0.6. The signs make the side that faces the eye follow the pointer.
        view.camera.yaw -= x * 3.6f / side;
        tilt(view.camera, y * 3.6f / side);
    } else {
        // The same as the renderer's scale divided by its distance, where 0.943 is 2.828427 / 3,
        // so the model's middle stays under the pointer. On a side of 600 at zoom 1 the radius is
        // 266 pixels. The numbers must change together with kShare, kFocus and kDistance.
        const float radius = side * 0.47f * view.camera.zoom * 0.943f;  // pixels
        view.camera.pan_x += x / radius, view.camera.pan_y += y / radius;
    }
    cx.notify();
}

void drag_end(ModelView& view, ModelCx& cx, ui::PointerEvent&) {
    view.drag = ModelView::Drag::none;
    // Nothing has moved, but the body must be built again, as a fine picture is asked for only
    // when no drag is on.
    cx.notify();
}

void wheel(ModelView& view, ModelCx& cx, ui::WheelEvent& event) {
    // The exponential makes equal steps up and down cancel out, short of the limits. One line is
    // 24 pixels and zooms by about 1.05.
    zoom(view.camera, std::exp(0.002f * (event.pixels.y + event.lines.y * kLinePixels)));
    event.stop();
    cx.notify();
}

void key(ModelView& view, ModelCx& cx, ui::KeyEvent& event) {
    // Shortcuts pass through, as do keys not named below; only keys that are used stop the event.
    if (event.with.control || event.with.command) return;
    constexpr float kStep = 0.15f;
    ModelCamera& camera = view.camera;
    const std::string_view name = event.key;
    if (name == "left")
        camera.yaw -= kStep;
    else if (name == "right")
        camera.yaw += kStep;
    else if (name == "up")
        tilt(camera, kStep);
    else if (name == "down")
        tilt(camera, -kStep);
    else if (name == "+" || name == "=")
        zoom(camera, kZoomStep);
    else if (name == "-")
        zoom(camera, 1 / kZoomStep);
    else if (name == "0")
        look_from_home(camera);
    else
        return;
    event.stop();
    cx.notify();
}

// -- how it looks

std::string size_of(const Mesh& mesh) {
    // Rounds to two decimals, so 12.3456 shows as 12.35. The sides follow the file's own axes,
    // whatever the camera does.
    auto side = [](float low, float high) {
        return format_number(std::round((double{high} - low) * 100) / 100);
    };
    const std::string words =
        translate("{n} triangles, {x} by {y} by {z}", {{"n", std::to_string(mesh.triangles.size())},
                                                       {"x", side(mesh.low.x, mesh.high.x)},
                                                       {"y", side(mesh.low.y, mesh.high.y)},
                                                       {"z", side(mesh.low.z, mesh.high.z)}});
    return mesh.note.empty() ? words : words + ". " + mesh.note;
}

Element model(ModelView& view, ModelCx& cx) {
    auto measure_place = [weak = cx.weak()](ui::Canvas&, ui::Box box, const ui::TextStyle&) {
        weak.update([&](ModelView& now, ModelCx& at) {
            // The body asked for its picture before this size was known, so a change has to ask
            // again from here. At the first paint this is what starts the first drawing.
            const bool other_size = now.place.width != box.width || now.place.height != box.height;
            now.place = box;
            if (other_size) want_picture(now, at);
        });
    };
    Element area = ui::column()
                       .id("model")
                       .fill_rest()
                       .clip()
                       .focus(view.focus, 0)
                       .cursor(view.drag == ModelView::Drag::none ? ui::Cursor::grab : ui::Cursor::grabbing)
                       .on_press(cx.listen(press))
                       .on_drag(cx.listen(drag), cx.listen(drag_end))
                       .on_wheel(cx.listen(wheel))
                       .on_pinch(cx.listen([](ModelView& in, ModelCx& now, ui::PinchEvent& event) {
                           zoom(in.camera, event.factor);
                           event.stop();
                           now.notify();
                       }))
                       .on_key(cx.listen(key));
    // Stretched, because a rough picture has fewer pixels than the place, and after a resize the
    // old one fills in until the next is ready.
    if (view.picture) area.add(ui::picture(view.picture, ui::Fit::stretch).absolute(0, 0, 0, 0));
    return std::move(area).child(
        ui::drawing({.measure = {}, .paint = std::move(measure_place)}).absolute(0, 0, 0, 0));
}

Element body(ModelView& view, ModelCx& cx, MainWindow&, Cx&, float) {
    // Must come before want_picture, which takes the pixel density from it.
    if (const auto window = cx.window()) view.scale = window->scale();
    want_picture(view, cx);
    const Theme& theme = cx.theme();
    Element all = ui::column().fill_rest().child(model(view, cx));
    if (view.mesh)
        all.add(ui::row()
                    .id("m3-info")
                    .height(26)
                    .rigid()
                    .padding(14, 0)
                    .align(ui::Align::center)
                    .text_size(11.5f)
                    .colour(theme.text_muted)
                    .child(ui::text(size_of(*view.mesh)).ellipsis()));
    return all;
}

std::vector<Element> tools(ModelView& view, ModelCx& cx, MainWindow&, Cx&, float width) {
    const Theme& theme = cx.theme();
    std::vector<Element> buttons;
    // Wraps a change of the camera as a click handler; the notification leads to the new picture.
    auto act = [&](auto change) {
        return cx.listen([change](ModelView& in, ModelCx& now) {
            change(in.camera);
            now.notify();
        });
    };
    auto view_button = [&](std::string id, Phrase label, float yaw, float pitch) {
        buttons.push_back(studio_text_button(std::move(id), translate(label), false, theme)
                              .on_click(act([=](ModelCamera& camera) { look_from(camera, yaw, pitch); })));
    };
    if (width >= kNarrow) {
        view_button("m3-front", "Front"_t, 0, 0);
        view_button("m3-side", "Side"_t, kQuarter, 0);
        // Set without the limit on tilting, so it looks straight down; the next tilt brings the
        // pitch back within the limit.
        view_button("m3-top", "Top"_t, 0, kQuarter);
    }
    buttons.push_back(studio_text_button("m3-up", translate("Z up"), view.camera.z_up, theme)
                          .tooltip(translate("Turn a model that lies on its side"))
                          .on_click(act([](ModelCamera& camera) { camera.z_up = !camera.z_up; })));
    buttons.push_back(studio_icon_button("m3-home", "retry", false, theme)
                          .tooltip(translate("Reset the view"))
                          .on_click(act(look_from_home)));
    return buttons;
}

}  // namespace

StudioView open_model_view(const std::string& path) {
    auto view = ui::Entity<ModelView>::make();
    view.update([&](ModelView& in, ModelCx& cx) {
        // Models from STL files start with z upwards, whatever the case of the ending, and the
        // button can change it.
        in.camera.z_up = lower_ascii(file_ending(path)) == "stl";
        // The view holds the file, so the file gets only a weak handle back; a strong one would
        // keep both alive in a circle.
        in.file = DocumentFile::make(path, {.load = [weak = cx.weak()] { return reader(weak); }});
    });
    return studio_view(view, tools, body);
}

}  // namespace zelk::app
