#pragma once
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "app/characters/character_pack.h"
#include "ui/paint/image.h"
#include "ui/state/task.h"

namespace zelk::app {

// A character's animation as it plays somewhere. Each picture is made when it is first asked for, at the size
// that shows, and kept for the next round.
class Film {
public:
    enum class Plays : uint8_t { again, once };  // once: nothing is kept
    explicit Film(const std::string& name, Plays plays = Plays::again)
        : packs_(load_character(name)), plays_(plays) {}
    Film(const Film&) = delete;
    Film& operator=(const Film&) = delete;

    size_t size() const { return packs_.empty() ? 0 : packs_[0].frames.size(); }  // 0: it isn't carried
    int fps() const { return packs_.empty() ? 1 : packs_[0].fps; }

    // `show` gets the picture, `pixels` wide and high: at once, or when a worker has made it, unless this
    // ends or another one is asked for before. Empty when it can't be read.
    void ask(size_t frame, int pixels, std::function<void(ui::Image)> show);

private:
    std::vector<CharacterPack> packs_;
    Plays plays_;
    int pixels_ = 0;                   // of those that are kept
    std::vector<ui::Image> pictures_;  // by frame; empty where none is made yet
    ui::Task making_;
};

// The first picture of one, small and still. It is made anew each time: to be kept.
ui::Image character_picture(const std::string& name, int pixels);

}  // namespace zelk::app
