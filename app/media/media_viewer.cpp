/*
 * Shows pictures and films one at a time over the whole window. The state lies in a ViewerMemory
 * kept by the window: open_media_viewer fills its list, close empties it, and media_viewer builds
 * the elements from it or gives nothing when it is empty. Drawing a film that has no playback yet
 * also starts it. From then on a timer calls take_frame, which puts in the next picture and asks
 * for a new drawing through notify. Whatever changes the item drops the playback first, so a
 * film's frames can't turn up under another item.
 */
#include "app/media/media_viewer.h"

#include <sys/stat.h>

#include <algorithm>
#include <memory>

#include "app/media/posters.h"
#include "app/media/video_frames.h"
#include "app/parts/main_window.h"
#include "app/parts/pictures.h"
#include "app/state/prompt_content.h"
#include "base/files/path.h"
#include "base/process/opener.h"
#include "base/text/interface_language.h"
#include "base/text/utf8.h"
#include "ui/widgets/motion.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

using ui::Colour, ui::Element;

// It looks the same in every theme: dark, so that pictures keep their colours.
constexpr Colour kGround = ui::rgb(0x090a0b), kText = ui::rgb(0xf5f5f5);
constexpr int kLongestSide = 2560;

// A film under way. When it ends, playing goes false and the last frame stays, so that there is
// still something to show beneath the play badge.
struct VideoPlayback {
    std::unique_ptr<VideoFrames> frames;
    // The timer that fetches frames. Putting an empty task in its place stops it.
    ui::Task pump;
    ui::Image frame;
    uint64_t frames_shown = 0;
    bool playing = true, ended = false;
    // The film could be started but ended without a single picture. One that has given none so far
    // is merely still loading.
    bool unplayable() const { return ended && frames_shown == 0; }
};

// The index means something only while there are items: close leaves it as it was, so check it
// against the list before use.
struct ViewerMemory {
    std::vector<ViewerItem> items;  // empty: it is closed
    size_t index = 0;
    // Part of the name of the fade, so that every opening fades in anew.
    uint64_t opened = 0;  // how often
    ui::Focus focus;
    std::unique_ptr<VideoPlayback> playback;
    // Keeps media_viewer from trying a failed film again at each drawing. It must be cleared when
    // the item changes, or the next film would be called unplayable without a try.
    bool cannot_start = false;  // the film that shows
};

// Runs at each tick of the pump and takes at most one picture. Pixels are looked at before the
// end, so a picture that comes together with the end is still shown.
void take_frame(MainWindow& window, Cx& cx) {
    auto& playback = window.memory.of<ViewerMemory>().playback;
    if (!playback) return;
    VideoFrames::Taken taken = playback->frames->take();
    if (!taken.pixels.empty()) {
        playback->frame = ui::Image::from_bgra(VideoFrames::kWidth, VideoFrames::kHeight, taken.pixels);
        ++playback->frames_shown;
    } else if (taken.ended) {
        playback->ended = true;
        playback->playing = false;
        playback->pump = {};
    } else {
        // Nothing new has come, so no drawing is asked for.
        return;
    }
    cx.notify();
}

// While it rests nothing wakes up for it.
void run_pump(VideoPlayback& playback, Cx& cx) {
    // 33 ms give about 30 ticks a second.
    playback.pump = playback.playing ? cx.every(std::chrono::milliseconds(33), take_frame) : ui::Task();
}

// Plays the current item from its beginning; the list must not be empty and the item must be a
// film. The old playback goes before the new one starts, so two never run side by side. On failure
// there is no playback and cannot_start is set, which media() turns into the offer of another
// player.
void start_playback(ViewerMemory& memory, Cx& cx) {
    memory.playback.reset();
    auto frames = VideoFrames::start(memory.items[memory.index].path);
    memory.cannot_start = !frames;
    if (!frames) return;
    memory.playback = std::make_unique<VideoPlayback>();
    memory.playback->frames = std::move(*frames);
    run_pump(*memory.playback, cx);
}

// A film that has ended, or has no playback, starts from the beginning. Otherwise only the pump is
// stopped or set going, while the frames object and the last picture stay. On a picture it does
// nothing.
void play_or_pause(MainWindow& window, Cx& cx) {
    auto& memory = window.memory.of<ViewerMemory>();
    if (memory.items.empty() || !memory.items[memory.index].is_video) return;
    if (!memory.playback || memory.playback->ended) {
        start_playback(memory, cx);
    } else {
        memory.playback->playing = !memory.playback->playing;
        run_pump(*memory.playback, cx);
    }
    cx.notify();
}

// Undoes what opening did to the window: it is no longer covered, and the composer is to get the
// focus back. Dropping the playback ends its pump as well.
void close(MainWindow& window, Cx& cx) {
    auto& memory = window.memory.of<ViewerMemory>();
    memory.playback.reset();
    memory.items.clear();
    window.covered = false;
    window.app.focus_composer = true;
    cx.notify();
}

// To the item `by` places on, around the end.
void step(MainWindow& window, Cx& cx, int by) {
    auto& memory = window.memory.of<ViewerMemory>();
    const size_t count = memory.items.size();
    if (count < 2) return;
    memory.playback.reset();
    memory.cannot_start = false;
    // Only the sign of `by` counts. Going back adds count - 1 instead of subtracting 1, because
    // the index is unsigned: from 0 of 3 items, (0 + 2) % 3 gives 2, the last.
    memory.index = (memory.index + (by < 0 ? count - 1 : 1)) % count;
    cx.notify();
}

// The viewer's own keys are stopped here, even when they change nothing, such as an arrow with a
// single item. Other keys go on their way.
void take_key(MainWindow& window, Cx& cx, ui::KeyEvent& event) {
    if (event.key == "left" || event.key == "right")
        step(window, cx, event.key == "left" ? -1 : 1);
    else if (event.key == "space")
        play_or_pause(window, cx);
    else if (event.key == "escape")
        close(window, cx);
    else
        return;
    event.stop();
}

Element header_button(std::string id, Phrase label) {
    return ui::row()
        .id(std::move(id))
        .height(30)
        .padding(12, 0)
        .rigid()
        .align(ui::Align::center)
        .radius(8)
        .cursor(ui::Cursor::hand)
        .text_size(13)
        .weight(ui::Weight::medium)
        .colour(kText.faded(0.62f))
        .hover({.fill = ui::kWhite.faded(0.1f), .text = kText})
        .child(ui::text(translate(label)));
}

Element header(Cx& cx, const ViewerMemory& memory) {
    // A reference into the list, but the click handlers below capture it by value and so hold
    // their own copy, which outlives a change of the list.
    const std::string& path = memory.items[memory.index].path;
    // Placed absolutely with equal margins, the title stays in the middle of the window however
    // wide the buttons at the right are. A file's name may hold any bytes, so it is made valid
    // UTF-8 before it is drawn.
    Element title = ui::row()
                        .absolute(240, 0, 240, 0)
                        .centred()
                        .gap(10)
                        .child(ui::text(to_valid_utf8(file_name(path)))
                                   .ellipsis()
                                   .text_size(13.5f, 20)
                                   .weight(ui::Weight::semibold)
                                   .colour(kText));
    if (memory.items.size() > 1)
        title.add(ui::text(std::to_string(memory.index + 1) + " / " + std::to_string(memory.items.size()))
                      .mono()
                      .text_size(12.5f, 20)
                      .rigid()
                      .colour(kText.faded(0.62f)));
    return ui::row()
        .height(56)
        .rigid()
        .padding(16, 0)
        .gap(4)
        .justify(ui::Justify::end)
        .align(ui::Align::center)
        .child(std::move(title))
        .child(header_button("mv-open", "Open"_t).on_click([path](ui::PointerEvent&) {
            open_with_system(path);
        }))
        .when(!memory.items[memory.index].image,
              [&] {
                  // An item that brings its own image has no such button.
                  return header_button("mv-reveal", "Show in folder"_t).on_click([path](ui::PointerEvent&) {
                      reveal_in_folder(path);
                  });
              })
        .child(ui::row()
                   .id("mv-close")
                   .size(32, 32)
                   .rigid()
                   .centred()
                   .radius(8)
                   .cursor(ui::Cursor::hand)
                   .hover({.fill = ui::kWhite.faded(0.1f)})
                   .on_click(cx.listen(close))
                   .child(ui::icon("close", 16, kText)));
}

Element play_badge() {
    return ui::row()
        .absolute(0, 0, 0, 0)
        .centred()
        .child(ui::row()
                   .size(64, 64)
                   .centred()
                   .radius(ui::kRound)
                   .fill(ui::kBlack.faded(0.55f))
                   .child(ui::icon("play", 26, kText)));
}

// A film that can't be played here, and who else could.
Element other_player(MainWindow& window, Cx& cx, const std::string& path, Phrase why) {
    Element all = ui::column().centred().gap(16);
    // Without a poster, or while its picture isn't there, the sentence and the button stand alone.
    if (const auto poster = poster_for(window, cx, path))
        if (ui::Image image = picture_of(window, cx, *poster, 1120)) {
            const auto w = static_cast<float>(image.width()), h = static_cast<float>(image.height());
            // Fits the poster into 560 by 315 and keeps its shape. One of 1120 by 630 is halved to
            // fill it exactly; an upright one of 630 by 1120 is bound by its height, 315 / 1120,
            // and becomes about 177 by 315. Small posters grow in the same way.
            const float scale = std::min(560 / w, 315 / h);
            all.add(
                ui::picture(std::move(image), ui::Fit::cover).size(w * scale, h * scale).rigid().radius(14));
        }
    return std::move(all)
        .child(ui::text(translate(why)).text_size(13.5f, 20).colour(kText.faded(0.62f)))
        .child(ui::row()
                   .id("mv-play-ext")
                   .height(36)
                   .rigid()
                   .padding(16, 0)
                   .gap(8)
                   .align(ui::Align::center)
                   .radius(10)
                   .fill(ui::kWhite.faded(0.12f))
                   .hover({.fill = ui::kWhite.faded(0.18f)})
                   .cursor(ui::Cursor::hand)
                   .text_size(13)
                   .weight(ui::Weight::semibold)
                   .colour(kText)
                   .on_click([path](ui::PointerEvent&) { open_with_system(path); })
                   .child(ui::icon("play", 13, kText))
                   .child(ui::text(translate("Play in system player"))));
}

// Chooses what fills the middle: a picture, the offer of another player, or the film itself.
Element media(MainWindow& window, Cx& cx, ViewerMemory& memory) {
    const ViewerItem item = memory.items[memory.index];
    if (!item.is_video)
        return ui::picture(item.image ? item.image : picture_of(window, cx, item.path, kLongestSide))
            .id("mv-picture")
            .full();
    const VideoPlayback* playback = memory.playback.get();
    // Asked first, because without ffmpeg media_viewer starts no film, so neither sign of failure
    // below would be set.
    if (ffmpeg_path().empty())
        return other_player(window, cx, item.path, "Install ffmpeg to play videos inside Zelk."_t);
    // Either it could not be started at all, or it ended before giving a picture.
    if (memory.cannot_start || (playback && playback->unplayable()))
        return other_player(window, cx, item.path, "This video format can't be played here."_t);
    Element area =
        ui::row().id("mv-video").full().cursor(ui::Cursor::hand).on_click(cx.listen(play_or_pause));
    // The order matters: the badge is added after the frame and so lies over it. A film that plays
    // but has no frame yet shows an empty area, which can already be clicked to pause.
    if (playback && playback->frame) area.add(ui::picture(playback->frame).full());
    if (!playback || !playback->playing) area.add(play_badge());
    return area;
}

Element arrow(Cx& cx, std::string id, std::string_view icon, int by) {
    // The strip is held at the left or right edge and from top to bottom, so that the button
    // inside can be centred in the height.
    Element place = by < 0 ? ui::row().absolute(16, 0, {}, 0) : ui::row().absolute({}, 0, 16, 0);
    return std::move(place)
        .align(ui::Align::center)
        .child(ui::row()
                   .id(std::move(id))
                   .size(44, 44)
                   .centred()
                   .radius(ui::kRound)
                   .cursor(ui::Cursor::hand)
                   .hover({.fill = ui::kWhite.faded(0.1f)})
                   .on_click(cx.listen([by](MainWindow& in, Cx& now) { step(in, now, by); }))
                   .child(ui::icon(icon, 22, kText)));
}

}  // namespace

// An empty list changes nothing, not even a viewer that is already open. No film is started here;
// the next drawing does that.
void open_media_viewer(MainWindow& window, Cx& cx, std::vector<ViewerItem> items, size_t index) {
    if (items.empty()) return;
    auto& memory = window.memory.of<ViewerMemory>();
    memory.playback.reset();
    memory.cannot_start = false;
    // An index past the end means the last item: 5 with two items becomes 1. This has to come
    // before the list is moved away, as its size is needed.
    memory.index = std::min(index, items.size() - 1);
    memory.items = std::move(items);
    ++memory.opened;
    window.covered = true;
    window.open_menu.clear();
    cx.notify();
}

// Takes only the absolute path of an existing regular file whose kind is known, and returns false
// otherwise, with the viewer untouched. A folder called "a.png" is refused, while a link is judged
// by what it leads to, since stat follows it.
bool open_in_viewer(MainWindow& window, Cx& cx, std::string_view path) {
    const MediaKind kind = media_kind(path);
    struct stat status{};
    if (kind == MediaKind::other || !path.starts_with('/') ||
        ::stat(std::string(path).c_str(), &status) != 0 || !S_ISREG(status.st_mode))
        return false;
    open_media_viewer(window, cx, {{std::string(path), kind == MediaKind::video}}, 0);
    return true;
}

// Returns nothing while the viewer is closed. Besides building the elements it takes the focus and
// starts a film that is due, so opening and stepping need only change the memory and notify.
std::optional<Element> media_viewer(MainWindow& window, Cx& cx) {
    auto& memory = window.memory.of<ViewerMemory>();
    if (memory.index >= memory.items.size()) return std::nullopt;
    // The keys reach take_key only with the focus here, so it is taken back at a drawing if it has
    // gone elsewhere.
    if (auto screen = cx.window(); screen && screen->focused() != memory.focus) screen->focus(memory.focus);
    // Starts once for each item shown: afterwards there is either a playback, which stays even
    // when the film has ended, or cannot_start.
    if (memory.items[memory.index].is_video && !memory.playback && !memory.cannot_start &&
        !ffmpeg_path().empty())
        start_playback(memory, cx);
    const bool several = memory.items.size() > 1;
    // With several items the sides leave room for the arrows: 16 from the edge and 44 wide make
    // 60, and 16 more remain free.
    const float side = several ? 76 : 32;
    // The backdrop is the lowest layer and closes the viewer when clicked. The content above it
    // stops its presses and clicks, so that using a film doesn't close it too.
    Element body = ui::row()
                       .fill_rest()
                       .child(ui::row().id("mv-backdrop").absolute(0, 0, 0, 0).on_click(cx.listen(close)))
                       .child(ui::row()
                                  .absolute(side, 0, side, 32)
                                  .child(ui::row()
                                             .id("mv-content")
                                             .full()
                                             .centred()
                                             .on_press([](ui::PointerEvent& event) { event.stop(); })
                                             .on_click([](ui::PointerEvent& event) { event.stop(); })
                                             .child(media(window, cx, memory))));
    // Added last, so that the arrows lie above the backdrop and can be clicked.
    if (several)
        body = std::move(body)
                   .child(arrow(cx, "mv-prev", "chevron-left", -1))
                   .child(arrow(cx, "mv-next", "chevron-right", 1));
    // Presses and the wheel are stopped here, so the window beneath neither reacts nor scrolls.
    Element all = ui::column()
                      .id("media-viewer")
                      .absolute(0, 0, 0, 0)
                      .fill(kGround.faded(0.97f))
                      .focus(memory.focus)
                      .on_key(cx.listen(take_key))
                      .on_press([](ui::PointerEvent& event) { event.stop(); })
                      .on_wheel([](ui::WheelEvent& event) { event.stop(); })
                      .child(header(cx, memory))
                      .child(std::move(body));
    // The name changes with each opening but not with a step or a new frame, so those don't fade
    // in again.
    return ui::fade_in(std::move(all), "mv-in-" + std::to_string(memory.opened), 0);
}

}  // namespace zelk::app
