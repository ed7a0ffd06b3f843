#include "app/characters/looks.h"

#include <algorithm>

#include "base/text/cut.h"

namespace zelk::app {
namespace {

constexpr FurColour kFurs[] = {
    {"fur-ink", "Midnight", 0x232A3A},  {"fur-blue", "Blue", 0x2F7FD8},   {"fur-teal", "Teal", 0x1D9F8C},
    {"fur-mint", "Mint", 0x9CC9B0},     {"fur-lime", "Lime", 0x9DBB35},   {"fur-gold", "Gold", 0xD9A326},
    {"fur-orange", "Orange", 0xE0812C}, {"fur-red", "Red", 0xC42E55},     {"fur-pink", "Pink", 0xE58DB0},
    {"fur-violet", "Violet", 0x7060CF}, {"fur-cocoa", "Cocoa", 0x7A4A2A}, {"fur-snow", "Snow", 0xC9C5BF}};

constexpr Wearable kForNeck[] = {
    {"cape", "Cape"}, {"medal", "Medal"}, {"bowtie", "Bow tie"}, {"scarf", "Scarf"}};
constexpr Wearable kForFeet[] = {{"shoes", "Sneakers"}, {"boots", "Rain boots"}};
constexpr Wearable kForFace[] = {{"glasses", "Glasses"}, {"shades", "Sunglasses"}, {"monocle", "Monocle"}};
constexpr Wearable kForHead[] = {
    {"beanie", "Beanie"},     {"cap", "Cap"},         {"beret", "Beret"},     {"crown", "Crown"},
    {"wizard", "Wizard hat"}, {"tophat", "Top hat"},  {"party", "Party hat"}, {"headphones", "Headphones"},
    {"goggles", "Goggles"},   {"antenna", "Antenna"}, {"bow", "Bow"},         {"flower", "Flower"}};
constexpr WearingPlace kPlaces[] = {
    {"Neck", kForNeck}, {"Feet", kForFeet}, {"Face", kForFace}, {"Head", kForHead}};

// What the roles wear; each is drawn with things of its own, too.
constexpr NamedLook kRoles[] = {{"zelk", "fur-ink"},
                                {"scout", "fur-orange+goggles"},
                                {"maker", "fur-blue+headphones"},
                                {"critic", "fur-snow+glasses"},
                                {"tester", "fur-lime+antenna"},
                                {"writer", "fur-red+beret"},
                                {"keeper", "fur-violet+cap"}};

constexpr NamedLook kNamed[] = {{"zelk", "Zelk"},
                                {"scout", "Scout"},
                                {"maker", "Maker"},
                                {"critic", "Critic"},
                                {"tester", "Tester"},
                                {"writer", "Writer"},
                                {"keeper", "Keeper"},
                                {"fur-gold+bowtie+monocle+tophat", "Duke"},
                                {"fur-teal+cape+wizard", "Merlin"},
                                {"fur-pink+scarf+flower", "Rosie"},
                                {"fur-cocoa+scarf+beanie", "Biscuit"},
                                {"fur-mint+medal+shoes+shades", "Ace"},
                                {"fur-violet+cape+crown", "Queenie"}};

}  // namespace

std::span<const FurColour> fur_colours() { return kFurs; }
std::span<const WearingPlace, 4> wearing_places() { return kPlaces; }
std::span<const NamedLook> named_looks() { return kNamed; }

std::optional<Look> parse_look(std::string_view text) {
    for (const auto& [role, worn] : kRoles)
        if (text == role) text = worn;
    const auto pieces = split(text, '+');
    const auto fur = std::ranges::find(kFurs, pieces[0], &FurColour::word);
    if (fur == std::end(kFurs)) return std::nullopt;
    Look look{fur->word, {}};
    for (size_t i = 1; i < pieces.size(); ++i) {
        bool known = false;
        for (size_t place = 0; place < std::size(kPlaces); ++place) {
            const auto thing = std::ranges::find(kPlaces[place].things, pieces[i], &Wearable::word);
            if (thing == kPlaces[place].things.end()) continue;
            if (!look.worn[place].empty()) return std::nullopt;
            look.worn[place] = thing->word;
            known = true;
        }
        if (!known) return std::nullopt;
    }
    return look;
}

std::string dressed(const Look& look) {
    std::string text(look.fur);
    for (std::string_view thing : look.worn)
        if (!thing.empty()) text.append("+").append(thing);
    return text;
}

std::string look_text(const Look& look) {
    std::string text = dressed(look);
    for (const auto& [role, worn] : kRoles)
        if (text == worn) return std::string(role);
    return text;
}

}  // namespace zelk::app
