#include "app/media/media_card.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <unordered_map>

#include "app/browser/film_page.h"
#include "app/browser/page_view.h"
#include "app/media/posters.h"
#include "app/media/web_pictures.h"
#include "app/parts/main_window.h"
#include "app/parts/pictures.h"
#include "app/state/links.h"
#include "base/files/file.h"
#include "base/files/image_type.h"
#include "base/files/path.h"
#include "base/net/url.h"
#include "base/text/interface_language.h"
#include "base/text/utf8.h"
#include "ui/widgets/widgets.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

// The box that a picture is fitted into, and the greatest width of the other cards.
constexpr float kWidest = 520, kHighest = 360;

// Pictures of the web that somebody wanted to see, by their address.
struct WebPictures {
    // One address passes from not wanted to loading, then to an image or a problem. `wanted`
    // survives the loss of the image, which is what lets it be fetched again without another
    // click.
    struct Picture {
        bool wanted = false;
        ui::Image image;
        std::string problem;
        // Tests true while a request runs; the handler in load() empties it, or the card would
        // show "Loading" for good.
        ui::Task loading;
        uint64_t used = 0;
    };
    std::unordered_map<std::string, Picture> by_address;
    // A clock that counts drawings of web pictures: the higher an entry's `used`, the later it was
    // seen.
    uint64_t uses = 0;

    // The ones that were seen last stay; others are fetched again when they come into sight.
    void let_go_of_oldest() {
        // Only entries that hold an image count towards the 24; waiting or failed ones cost little
        // and stay.
        constexpr size_t kKept = 24;
        while (std::ranges::count_if(by_address, [](const auto& one) { return bool(one.second.image); }) >
               static_cast<ptrdiff_t>(kKept)) {
            // More than 24 images are held here, so the search below finds one and `oldest` can't
            // remain the end.
            auto oldest = by_address.end();
            for (auto at = by_address.begin(); at != by_address.end(); ++at)
                if (at->second.image && (oldest == by_address.end() || at->second.used < oldest->second.used))
                    oldest = at;
            // The entry itself stays, still wanted, so web_picture() loads it again when it is
            // next drawn.
            oldest->second.image = {};
        }
    }
};

// Clears an earlier problem first, as web_picture() starts no load by itself while one is set.
void load(Cx& cx, WebPictures::Picture& picture, const std::string& address) {
    picture.problem.clear();
    picture.loading = cx.run([address](const Cancel& stop) { return load_web_picture(address, stop); },
                             [address](MainWindow& in, Cx& now, Result<ui::Image> loaded) {
                                 auto& pictures = in.memory.of<WebPictures>();
                                 // Found again by its address rather than through the reference
                                 // given to load(), so the handler depends on nothing that was
                                 // borrowed before the wait.
                                 auto& known = pictures.by_address[address];
                                 known.loading = {};
                                 if (loaded)
                                     known.image = std::move(*loaded);
                                 else
                                     known.problem = loaded.error().text;
                                 // After the new image is stored, so that it is counted as well.
                                 pictures.let_go_of_oldest();
                                 now.notify();
                             });
}

// From the file's first bytes, which are read once.
std::optional<ImageSize> size_of(MainWindow& window, const std::string& path) {
    // A type of its own gives these sizes their own place in the window's memory. A file without a
    // readable size is remembered as such and isn't opened again at each drawing.
    struct Sizes {
        std::unordered_map<std::string, std::optional<ImageSize>> by_path;
    };
    auto& known = window.memory.of<Sizes>().by_path;
    if (auto found = known.find(path); found != known.end()) return found->second;
    // A full table is emptied as a whole; the sizes still in use are read again, one small read
    // each.
    constexpr size_t kMost = 513;
    if (known.size() >= kMost) known.clear();
    std::optional<ImageSize> size;
    // O_NONBLOCK keeps the open from hanging on a path that is a pipe nobody writes to.
    if (const Fd file(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK)); file)
        size = image_size([&](uint64_t offset, size_t wanted) {
            std::string bytes(wanted, '\0');
            const ssize_t got = ::pread(file.get(), bytes.data(), wanted, static_cast<off_t>(offset));
            // A short read gives fewer bytes than were asked for, and a failed one or the end of
            // the file gives none.
            bytes.resize(got > 0 ? static_cast<size_t>(got) : 0);
            return bytes;
        });
    // A side of zero counts as unknown: framed() and aspect_of() divide by these numbers.
    if (size && (size->width == 0 || size->height == 0)) size.reset();
    return known[path] = size;
}

// Width over height, held within bounds so that a strip still makes a usable tile: 4000 by 1000
// would be 4 and becomes 2.6. An unknown size counts as 4:3.
float aspect_of(MainWindow& window, const std::string& path) {
    const auto size = size_of(window, path);
    return size ? std::clamp(float(size->width) / float(size->height), 0.4f, 2.6f) : 4.f / 3;
}

// A conversation may hold hundreds of pictures: only those near the window are read, and kept.
bool is_near(Cx& cx, const std::string& id) {
    // How far above or below the window a picture already counts as near, so it can be ready
    // before it scrolls in.
    constexpr float kAround = 700;
    const auto screen = cx.window();
    if (!screen) return true;
    const auto box = screen->box_of(id);
    // An element that was never laid out has no box. It counts as far for now, and the next frame
    // is asked for so that the question is put again.
    if (!box) cx.next_frame();  // then it has a place
    return box && box->y < screen->height() + kAround && box->y + box->height > -kAround;
}

Element frame(std::string id, const Theme& theme) {
    return ui::column()
        .id(std::move(id))
        .width(ui::percent(100))
        .max_width(kWidest)
        .radius(12)
        .clip()
        .border(1, theme.tint_soft.faded(0.45f))
        .fill(theme.surface);
}

// As large as it is, where there is room.
Element framed(ui::Image image, ImageSize size, std::string id, const Theme& theme) {
    const auto w = static_cast<float>(size.width), h = static_cast<float>(size.height);
    // The tighter side decides, and nothing is enlarged: 1600 by 1200 gives 0.325 and 0.3, so it
    // is shown at 480 by 360, while 200 by 100 stays as it is.
    const float scale = std::min({kWidest / w, kHighest / h, 1.f});
    // An empty image leaves the frame at its full size, which holds the place until the pixels are
    // there. The width limit of frame() is replaced, as the size already keeps to it and only a
    // narrow parent matters now.
    return frame(std::move(id), theme)
        .size(w * scale, h * scale)
        .max_width(ui::percent(100))
        .cursor(ui::Cursor::hand)
        .when(bool(image), [&] { return ui::picture(image, ui::Fit::cover).full().radius(12); });
}

// At least 1 by 1, because framed() divides by both sides.
ImageSize size_of(const ui::Image& image) {
    return {static_cast<uint32_t>(std::max(image.width(), 1)),
            static_cast<uint32_t>(std::max(image.height(), 1))};
}

// Covers its whole parent and centres the disc in it, so it needs no size of the parent.
Element play_badge(float size, float icon) {
    return ui::row()
        .absolute(0, 0, 0, 0)
        .centred()
        .child(ui::row()
                   .size(size, size)
                   .centred()
                   .radius(ui::kRound)
                   .fill(ui::kBlack.faded(0.5f))
                   .child(ui::icon("play", icon, ui::kWhite)));
}

Element line(std::string id, std::string_view icon, std::string words, const Theme& theme) {
    return ui::row()
        .id(std::move(id))
        .padding(14, 10)
        .gap(8)
        .align(ui::Align::center)
        .text_size(12.5f, 18)
        .colour(theme.text_soft)
        .child(ui::icon(icon, 14, theme.text_muted))
        .child(ui::text(std::move(words)).ellipsis());
}

// Draws one of three things: a line of words for a file that can't be shown, a frame of the right
// size with or without its pixels, or an empty row while nothing is known yet.
Element local_picture(MainWindow& window, Cx& cx, const std::string& path, std::string id) {
    // Twice the widest card, 1040 pixels, so that it stays sharp on fine screens.
    constexpr int kLongest = int(2 * kWidest);
    if (is_no_picture(window, path, kLongest))
        return frame(id, cx.theme())
            .cursor(ui::Cursor::hand)
            .on_click(cx.listen([path](MainWindow& in, Cx&) { open_link(in.app, path); }))
            .child(
                line(id + "-status", "alert",
                     to_valid_utf8(file_name(path)) + "  ·  " + translate("Unsupported or oversized image"),
                     cx.theme()));
    std::optional<ImageSize> size = size_of(window, path);
    ui::Image image;
    // With a known size, a far picture is just an empty frame. Without one the pixels are asked
    // for at any distance, since only they can tell the size.
    if (!size || is_near(cx, id)) image = picture_of(window, cx, path, kLongest);
    // Keeps the id in the layout while the picture is on its way.
    if (!size && !image) return ui::row().id(std::move(id));
    if (!size) size = size_of(image);
    return framed(std::move(image), *size, std::move(id), cx.theme())
        .on_click(cx.listen([path](MainWindow& in, Cx& now) { (void)open_in_viewer(in, now, path); }));
}

// A film that plays inside its card.
struct InlineFilm {
    // Whether this is set decides which of the two cards film() draws.
    std::shared_ptr<BrowserPage> page;  // null: it doesn't play
    Phrase problem;
    ui::Task patience;
};
using KeptFilm = std::shared_ptr<InlineFilm>;

// Swaps the poster for a page that plays the film, and gives up on it if no picture has come
// within 8 seconds.
void play_inside(Cx& cx, const KeptFilm& film, const std::string& address) {
    constexpr std::chrono::seconds kPatience(8);
    film->problem = {};
    // A film from the disk gets a page that reaches nothing; one from the web may load what it
    // needs.
    film->page = Browser::of_window().open(address.starts_with("file:") ? Reach::nothing : Reach::everywhere);
    film->page->film(address);
    // Held weakly, so that the waiting timer doesn't keep a film alive whose card is gone.
    film->patience = cx.after(kPatience, [film = std::weak_ptr(film)](MainWindow&, Cx& now) {
        const auto waited = film.lock();
        // Nothing to do if the card is gone, the film was already stopped, or a picture has come.
        if (!waited || !waited->page || waited->page->now()->picture) return;
        waited->page.reset();
        waited->problem = "The inline player stopped. Try opening the video externally."_t;
        now.notify();
    });
    cx.notify();
}

// A remote film is just its page. A local one also gets a button for the viewer in its corner.
Element film_that_plays(Cx& cx, const InlineFilm& film, const MediaSource& source, Element card) {
    const Theme& theme = cx.theme();
    card = std::move(card).fill(ui::rgb(0x121212)).child(page_view(cx, film.page, card.key + "-film"));
    if (source.is_remote) return card;
    return std::move(card).child(
        ui::icon_button(card.key + "-large", "expand", 13, theme)
            .absolute({}, 8, 8)
            .fill(ui::kBlack.faded(0.5f))
            .colour(ui::kWhite)
            .tooltip(translate("Open"))
            .on_click(cx.listen([path = source.target](MainWindow& in, Cx& now, ui::PointerEvent& event) {
                // Keeps the click on the button from going on to what lies beneath it.
                event.stop();
                if (!open_in_viewer(in, now, path)) open_link(in.app, path);
            })));
}

// Draws the page while one is open, else a card with poster and badge, whose click starts the
// film. A failure closes the page and so leads back to that card, now with the reason along its
// lower edge and ready for another click.
Element film(MainWindow& window, Cx& cx, const MediaSource& source, std::string id) {
    const Theme& theme = cx.theme();
    const std::string address = source.is_remote ? source.target : file_address(source.target);
    KeptFilm& film = cx.state<KeptFilm>(id);
    if (!film) film = std::make_shared<InlineFilm>();
    // Asked at each drawing: a page that reports a problem is dropped here, before it could be
    // drawn.
    if (film->page && !film->page->now()->problem.empty()) {
        film->page.reset();
        film->problem = "The inline player stopped. Try opening the video externally."_t;
    }
    const auto screen = cx.window();
    // The box from the last layout gives the width for a 16:9 height: 520 wide makes 292.5 high.
    // The first drawing has none and takes 210. Must come before the id is moved away.
    const auto box = screen ? screen->box_of(id) : std::nullopt;
    Element card = frame(std::move(id), theme).height(box ? std::max(box->width * 9 / 16, 120.f) : 210.f);
    if (film->page) return film_that_plays(cx, *film, source, std::move(card));
    card = std::move(card).cursor(ui::Cursor::hand).hover({.fill = theme.surface_high});
    // Where the page can't show this address, a click opens the viewer, and failing that the link
    // itself. The click holds its own share of the film's state, not the reference from this
    // drawing.
    if (Browser::of_window().reaches(address))
        card = std::move(card).on_click(
            cx.listen([film, address](MainWindow&, Cx& now) { play_inside(now, film, address); }));
    else
        card = std::move(card).on_click(cx.listen([target = source.target](MainWindow& in, Cx& now) {
            if (!open_in_viewer(in, now, target)) open_link(in.app, target);
        }));
    // Posters are looked for only beside local files. Without one, the badge stands on the plain
    // card.
    if (!source.is_remote)
        if (const auto poster = poster_for(window, cx, source.target))
            if (ui::Image image = picture_of(window, cx, *poster, 640))
                card.add(ui::picture(std::move(image), ui::Fit::cover).absolute(0, 0, 0, 0));
    card.add(play_badge(44, 18));
    if (film->problem.empty()) return card;
    return std::move(card).child(ui::row()
                                     .absolute(0, {}, 0, 0)
                                     .fill(ui::kBlack.faded(0.6f))
                                     .padding(14, 8)
                                     .text_size(12.5f, 18)
                                     .colour(ui::kWhite)
                                     .child(ui::text(translate(film->problem)).shrink(1).min_width(0)));
}

// Nothing is fetched from a web address until its picture is wanted: by a click, or because
// is_found_picture() knows it.
Element web_picture(MainWindow& window, Cx& cx, const std::string& address, std::string id) {
    const Theme& theme = cx.theme();
    auto& pictures = window.memory.of<WebPictures>();
    WebPictures::Picture& picture = pictures.by_address[address];
    picture.used = ++pictures.uses;
    // Only ever turns this on, so a click from before is not forgotten.
    picture.wanted |= is_found_picture(address);
    // All four are needed: without the check of `loading` each drawing would start another
    // request, and without that of `problem` a failing address would be asked again and again.
    if (picture.wanted && !picture.image && !picture.loading && picture.problem.empty())
        load(cx, picture, address);
    if (picture.image) {
        // Takes the image along, so the viewer can have it even if the table lets go of it later.
        const ViewerItem item{.path = address, .is_video = false, .image = picture.image};
        return framed(picture.image, size_of(picture.image), std::move(id), theme)
            .on_click(cx.listen([item](MainWindow& in, Cx& now) { open_media_viewer(in, now, {item}, 0); }));
    }
    Element card = frame(id, theme);
    if (picture.loading)
        return std::move(card).child(line(id + "-status", "image", translate("Loading image…"), theme));
    // The label names the host alone, and the tooltip has the full address. An address that can't
    // be parsed is shown whole.
    const auto url = Url::parse(address);
    const std::string words = picture.problem.empty() ? translate("Show the image from {host}",
                                                                  {{"host", url ? url->host : address}})
                                                      : translate_if_known(picture.problem);
    return std::move(card)
        .cursor(ui::Cursor::hand)
        .hover({.fill = theme.surface_high})
        .tooltip(address)
        .on_click(cx.listen([address](MainWindow& in, Cx& now) {
            // The same click serves a first request and another try after a failure, since load()
            // clears the problem.
            auto& wanted = in.memory.of<WebPictures>().by_address[address];
            wanted.wanted = true;
            load(now, wanted, address);
            now.notify();
        }))
        .child(line(id + "-status", picture.problem.empty() ? "image" : "alert", words, theme));
}

}  // namespace

// Films are sorted out first, as film() handles both local and remote ones.
Element media_card(MainWindow& window, Cx& cx, const MediaSource& source, std::string id) {
    if (source.is_video) return film(window, cx, source, std::move(id));
    if (source.is_remote) return web_picture(window, cx, source.target, std::move(id));
    return local_picture(window, cx, source.target, std::move(id));
}

// `index` must lie within `items`. The click hands over the whole list, so the viewer can go on to
// the neighbours.
Element media_tile(MainWindow& window, Cx& cx, const std::vector<ViewerItem>& items, size_t index,
                   std::string id) {
    const Theme& theme = cx.theme();
    const ViewerItem& item = items[index];
    float width = 116, height = 116;
    if (items.size() == 1) {
        // A lone tile has a fixed height and a width after its shape: 3:4 gives 132, while a 16:9
        // film would be 313 and stops at 300.
        height = 176;
        width = std::clamp(height * (item.is_video ? 16.f / 9 : aspect_of(window, item.path)), 112.f, 300.f);
    }
    // Asked before the id is moved into the tile.
    const bool near = is_near(cx, id);
    Element tile = ui::row()
                       .id(std::move(id))
                       .size(width, height)
                       .rigid()
                       .radius(16)
                       .clip()
                       .fill(item.is_video ? ui::rgb(0x141414) : theme.surface)
                       .cursor(ui::Cursor::hand)
                       .on_click(cx.listen([items, index](MainWindow& in, Cx& now) {
                           open_media_viewer(in, now, items, index);
                       }));
    std::optional<std::string> file = item.path;
    // A film is shown by its poster; while there is none, the tile stays dark under its badge.
    if (item.is_video) file = poster_for(window, cx, item.path);
    // Twice the size that it is shown at, for fine screens.
    if (file && near)
        if (ui::Image image = picture_of(window, cx, *file, items.size() == 1 ? 600 : 360))
            tile.add(ui::picture(std::move(image), ui::Fit::cover).full().radius(16));
    return item.is_video ? std::move(tile).child(play_badge(40, 17)) : std::move(tile);
}

}  // namespace zelk::app
