/*
 * Builds a moving background from a blended picture and rows of characters, and keeps what is
 * costly between draws. Each call turns the clock into a LandscapeTime, has the pictures drawn in
 * the background if theme or ground are new, renews the rows if a step has passed, and asks for
 * the next redraw while it moves. Pointer handlers only write a mark into the shared Memory, which
 * a later call reads. Handlers and background work hold it weakly, so they don't keep it alive
 * once the page's state is gone.
 */
#include "app/landscape/landscape.h"

#include <array>
#include <cmath>
#include <memory>

#include "app/landscape/field.h"

namespace zelk::app {
namespace {

using Clock = std::chrono::steady_clock;
using Seconds = std::chrono::duration<float>;
using std::chrono::milliseconds;
using ui::Element, ui::Theme;

// The land moves three times a second: more pictures of it would cost a laptop's battery for nothing.
constexpr milliseconds kPlaying{50}, kDrifting{333};

struct Mark {
    ui::Point at;
    Clock::time_point when{};
};

// rows belong to the size, step, drift and played beside them, pictures to dark and ground; each
// is made anew when its key differs.
struct Memory {
    Clock::time_point began = Clock::now();
    std::optional<Mark> hover, press;
    std::vector<LandscapeRow> rows;
    LandscapeSize size{};
    uint32_t step = 0, drift = 0;
    bool played = false;
    std::array<std::string, kLandscapePictures> pictures;
    ui::Image picture;  // of this moment
    float place = -1;   // …in the round
    bool dark = false;
    ui::Colour ground;
    ui::Task drawing, next;
};

std::optional<PointerMark> read(const std::optional<Mark>& mark, Clock::time_point now) {
    if (!mark) return {};
    return PointerMark{mark->at, Seconds(now - mark->when).count()};
}

// All at once, beside the window; until then there are only the characters.
void draw_pictures(const std::shared_ptr<Memory>& memory, bool dark, ui::Colour ground) {
    if (memory->drawing && memory->dark == dark && memory->ground == ground) return;
    memory->dark = dark;
    memory->ground = ground;
    // The old ones have the former ground blended in and can't be used on the new one.
    memory->pictures = {};
    memory->picture = {};
    // The work gets copies and fills an array of its own; Memory is touched only by the function
    // it returns.
    memory->drawing = ui::run_in_background(
        [dark, ground, weak = std::weak_ptr(memory)](const Cancel& stop) -> std::function<void()> {
            auto made = std::make_shared<std::array<std::string, kLandscapePictures>>();
            for (int i = 0; i < kLandscapePictures && !stop.requested(); ++i)
                (*made)[size_t(i)] = landscape_pixels(i, dark, ground);
            // Setting place to -1 forces a new blend even when nothing moves and place would stay
            // 0.
            return [weak, made] {
                if (const auto own = weak.lock()) own->pictures = std::move(*made), own->place = -1;
                ui::redraw();
            };
        });
}

void renew_rows(Memory& memory, const LandscapeOptions& options, const LandscapeTime& time) {
    const LandscapeSize size = landscape_size(options.width, options.height);
    const bool plays = time.plays();
    // Without play the step changes three times a second, so draws in between reuse the rows.
    if (!memory.rows.empty() && size == memory.size && time.step() == memory.step &&
        time.drift() == memory.drift && plays == memory.played)
        return;
    memory.size = size, memory.step = time.step(), memory.drift = time.drift(), memory.played = plays;
    memory.rows = landscape_rows(options.width, options.height, time);
}

Element characters(const Memory& memory, float height, bool dark) {
    // These margins, and the 0.9 already in height, must match landscape_size and landscape_rows,
    // or characters and sparkles come apart.
    const float tall = height + 64;
    Element box = ui::column()
                      .absolute(-64, -32, -64, -32)
                      .mono()
                      .text_size(14, 18)
                      .colour(ui::rgb(dark ? 0xD6F4FF : 0x14389C));
    for (size_t i = 0; i < memory.rows.size(); ++i) {
        const LandscapeRow& row = memory.rows[i];
        if (row.weight <= 0 || row.text.find_first_not_of(' ') == row.text.npos) continue;
        // Rows share the height evenly: 424 pixels over 24 rows put them 17.7 apart, not 18.
        // Wrapping is off because the columns are rounded up and can be slightly wider than the
        // box.
        box.add(ui::text(ui::Text{.text = row.text, .wraps = false})
                    .absolute(0, tall * static_cast<float>(i) / static_cast<float>(memory.size.rows))
                    .opacity((dark ? 0.39f : 0.24f) * row.weight));
    }
    return box;
}

// At first nothing is to be seen; then this goes up, with a soft edge, and fades.
Element cover(float height, const Theme& theme) {
    constexpr float kEdge = 0.4f;
    return ui::column()
        .absolute(0, 0, 0)
        .height((1 + kEdge) * height)
        .opacity(0)
        .animate({.name = "sky-in",
                  .seconds = 0.95f,
                  .change =
                      [height](ui::Look& look, float t) {
                          // Opaque until t = 0.62 and gone at 1, while the shift carries it 1.4
                          // heights up.
                          look.opacity = 1 - smooth((t - 0.62f) / 0.38f);
                          look.shift_y = -(1 + kEdge) * height * smooth(t);
                      }})
        .child(ui::row().height(height).fill(theme.bg))
        .child(ui::row().height(kEdge * height).gradient({.from = theme.bg, .to = theme.bg.faded(0)}));
}

}  // namespace

ui::Element landscape(const LandscapeOptions& options, const ui::Context& cx) {
    const Theme& theme = cx.theme();
    auto& kept = cx.state<std::shared_ptr<Memory>>("pixel-landscape");
    if (!kept) kept = std::make_shared<Memory>();
    const std::shared_ptr<Memory> memory = kept;
    const auto now = Clock::now();
    // Without motion the seconds stay 0, which freezes step and drift.
    const LandscapeTime time{.seconds = options.moves ? Seconds(now - memory->began).count() : 0,
                             .moves = options.moves,
                             .hover = read(memory->hover, now),
                             .press = read(memory->press, now)};
    // Blending the whole page three times a second would cost as much as all else.
    draw_pictures(memory, theme.dark, options.over_picture ? ui::Colour() : theme.bg);
    renew_rows(*memory, options, time);
    memory->next = options.moves ? ui::after(time.plays() ? kPlaying : kDrifting, ui::redraw) : ui::Task();

    const float height = 0.9f * options.height;
    // Drift 10 gives 4.44: pictures 4 and 5, with 0.44 of the latter. Drift 26 gives 11.56 and
    // wraps round to picture 0.
    const float place = kLandscapePictures * static_cast<float>(time.drift()) / kLandscapeDrifts;
    if (const size_t from = static_cast<size_t>(place) % kLandscapePictures;
        place != memory->place && !memory->pictures[from].empty()) {
        memory->place = place;
        memory->picture =
            landscape_between(memory->pictures[from], memory->pictures[(from + 1) % kLandscapePictures],
                              place - std::floor(place));
    }
    // landscape_rows compares the mark with positions counted from root's corner, which is why it
    // takes off 64 and 32 there.
    const auto mark = [weak = std::weak_ptr(memory)](std::optional<Mark> Memory::* which) {
        return [weak, which](ui::PointerEvent& event) {
            if (const auto own = weak.lock()) (*own).*which = Mark{event.inside, Clock::now()};
        };
    };
    Element root =
        ui::row().id("pixel-landscape").absolute(0, 0, 0).height(height).clip().radius(options.corners);
    if (memory->picture) root.add(ui::picture(memory->picture, ui::Fit::stretch).absolute(0, 0, 0, 0));
    root.add(characters(*memory, height, theme.dark));
    root.add(ui::row().absolute(0, 0, 0).height(92).gradient(
        {.from = theme.bg.faded(theme.dark ? 0.48f : 0.24f), .to = theme.bg.faded(0)}));
    // A cover in the page's colour would hide the picture below, so here the landscape itself
    // fades in.
    if (cx.motion() && options.over_picture)
        root = std::move(root).animate({.name = "sky-in",
                                        .seconds = 0.95f,
                                        .change = [](ui::Look& look, float t) { look.opacity *= t; }});
    else if (cx.motion())
        root.add(cover(height, theme));
    return std::move(root).on_move(mark(&Memory::hover)).on_press(mark(&Memory::press));
}

}  // namespace zelk::app
