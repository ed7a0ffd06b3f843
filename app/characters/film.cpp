/*
 * Makes pictures of a character by decoding one frame from each layer's pack and laying them over
 * each other. `Film::ask` answers from `pictures_` or has a background task make the picture;
 * `character_picture` makes the first frame at once, on the caller's thread.
 */
#include "app/characters/film.h"

#include <algorithm>
#include <utility>

namespace zelk::app {
namespace {

using Files = std::vector<std::string_view>;  // of one picture's layers

Files files_of(const std::vector<CharacterPack>& packs, size_t frame) {
    Files files;
    for (const CharacterPack& pack : packs) files.push_back(pack.frames[frame]);
    return files;
}

// Empty when one can't be read. A layer of another size is left out.
ui::Image make_picture(const Files& files, int pixels) {
    std::vector<ui::Image> layers;
    for (std::string_view file : files) {
        auto layer = ui::Image::decode(file);
        if (!layer) return {};
        if (layers.empty() || (layer->width() == layers[0].width() && layer->height() == layers[0].height()))
            layers.push_back(*std::move(layer));
    }
    // Larger than it was drawn it would only take memory.
    return layers.empty() ? ui::Image() : ui::Image::layered(layers, std::min(pixels, layers[0].width()));
}

}  // namespace

void Film::ask(size_t frame, int pixels, std::function<void(ui::Image)> show) {
    // Kept pictures are all of one size, so a new size empties them. The frame must be below
    // `size()`, or the lookup goes past the end.
    if (std::exchange(pixels_, pixels) != pixels) pictures_.clear();
    pictures_.resize(size());
    if (const ui::Image kept = pictures_[frame]) return show(kept);
    // The worker uses only its own copies of the files' views and the size; `pictures_` is touched
    // in the function it hands back.
    making_ = ui::run_in_background([this, frame, pixels, files = files_of(packs_, frame),
                                     show = std::move(show)](const Cancel&) -> std::function<void()> {
        return [this, frame, show, picture = make_picture(files, pixels)] {
            if (plays_ == Plays::again) pictures_[frame] = picture;
            show(picture);
        };
    });
}

ui::Image character_picture(const std::string& name, int pixels) {
    const std::vector<CharacterPack> packs = load_character(small_character(name));
    return packs.empty() ? ui::Image() : make_picture(files_of(packs, 0), pixels);
}

}  // namespace zelk::app
