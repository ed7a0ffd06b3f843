#pragma once
#include <vector>

#include "app/pets/pets.h"
#include "ui/style.h"

// Where pets and their bubbles go on the desktop.
namespace zelk::app {

constexpr float pet_width(PetSize size) {
    return size == PetSize::small ? 96 : size == PetSize::large ? 168 : 128;
}
constexpr float pet_height(PetSize size) { return pet_width(size) * 0.75f; }

// Where it stood last, if there still is a display; else in a row from the lower right corner, as the
// `number`-th (from 1) of those that are out. `displays`: the first one first.
ui::Point pet_place(const PetRecord& pet, size_t number, const std::vector<ui::Box>& displays);

constexpr float kBubbleWidth = 460, kBubbleHeight = 380;
struct BubblePlace {
    ui::Point at;
    float tail = 0;     // from its left edge to the middle of the pet
    bool above = true;  // …of the pet
};
BubblePlace bubble_place(const ui::Box& pet, const std::vector<ui::Box>& displays);

}  // namespace zelk::app
