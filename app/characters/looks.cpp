/*
 * Holds the furs, things to wear and ready-made looks, and turns looks into text and back. A text
 * is a fur followed by things joined with "+", or a role's word that stands for such a text.
 * `parse_look` takes the things in any order, and `dressed` writes them in the order of `kPlaces`,
 * so one look has one text, which `look_text` can compare with the roles.
 */
#include "app/characters/looks.h"

#include <algorithm>

#include "base/text/cut.h"
#include "base/text/interface_language.h"

namespace zelk::app {
namespace {

// The words are part of the texts and of the packs' names, so changing one makes texts that hold
// it unreadable.
constexpr FurColour kFurs[] = {{"fur-ink", "Midnight"_t, 0x232A3A},  {"fur-blue", "Blue"_t, 0x2F7FD8},
                               {"fur-teal", "Teal"_t, 0x1D9F8C},     {"fur-mint", "Mint"_t, 0x9CC9B0},
                               {"fur-lime", "Lime"_t, 0x9DBB35},     {"fur-gold", "Gold"_t, 0xD9A326},
                               {"fur-orange", "Orange"_t, 0xE0812C}, {"fur-red", "Red"_t, 0xC42E55},
                               {"fur-pink", "Pink"_t, 0xE58DB0},     {"fur-violet", "Violet"_t, 0x7060CF},
                               {"fur-cocoa", "Cocoa"_t, 0x7A4A2A},   {"fur-snow", "Snow"_t, 0xC9C5BF}};

constexpr Wearable kForNeck[] = {
    {"cape", "Cape"_t}, {"medal", "Medal"_t}, {"bowtie", "Bow tie"_t}, {"scarf", "Scarf"_t}};
constexpr Wearable kForFeet[] = {{"shoes", "Sneakers"_t}, {"boots", "Rain boots"_t}};
constexpr Wearable kForFace[] = {
    {"glasses", "Glasses"_t}, {"shades", "Sunglasses"_t}, {"monocle", "Monocle"_t}};
constexpr Wearable kForHead[] = {{"beanie", "Beanie"_t},     {"cap", "Cap"_t},
                                 {"beret", "Beret"_t},       {"crown", "Crown"_t},
                                 {"wizard", "Wizard hat"_t}, {"tophat", "Top hat"_t},
                                 {"party", "Party hat"_t},   {"headphones", "Headphones"_t},
                                 {"goggles", "Goggles"_t},   {"antenna", "Antenna"_t},
                                 {"bow", "Bow"_t},           {"flower", "Flower"_t}};
// A place's position here is its position in `Look::worn`, and the order in which things are
// written. `character_layers` goes from back to front, so what is on the head lies over what is at
// the neck. The outfits in `kRoles` must keep this order, or `look_text` won't find them.
constexpr WearingPlace kPlaces[] = {
    {"Neck"_t, kForNeck}, {"Feet"_t, kForFeet}, {"Face"_t, kForFace}, {"Head"_t, kForHead}};

// What the roles wear; each is drawn with things of its own, too.
constexpr std::pair<std::string_view, std::string_view> kRoles[] = {{"zelk", "fur-ink"},
                                                                    {"scout", "fur-orange+goggles"},
                                                                    {"maker", "fur-blue+headphones"},
                                                                    {"critic", "fur-snow+glasses"},
                                                                    {"tester", "fur-lime+antenna"},
                                                                    {"writer", "fur-red+beret"},
                                                                    {"keeper", "fur-violet+cap"}};

// Each word here is one that `parse_look` takes: a role, or a fur with at most one thing for each
// place.
constexpr NamedLook kNamed[] = {{"zelk", Phrase("Zelk")},
                                {"scout", "Scout"_t},
                                {"maker", "Maker"_t},
                                {"critic", "Critic"_t},
                                {"tester", "Tester"_t},
                                {"writer", "Writer"_t},
                                {"keeper", "Keeper"_t},
                                {"fur-gold+bowtie+monocle+tophat", Phrase("Duke")},
                                {"fur-teal+cape+wizard", Phrase("Merlin")},
                                {"fur-pink+scarf+flower", Phrase("Rosie")},
                                {"fur-cocoa+scarf+beanie", Phrase("Biscuit")},
                                {"fur-mint+medal+shoes+shades", Phrase("Ace")},
                                {"fur-violet+cape+crown", Phrase("Queenie")}};

}  // namespace

std::span<const FurColour> fur_colours() { return kFurs; }
std::span<const WearingPlace, 4> wearing_places() { return kPlaces; }
std::span<const NamedLook> named_looks() { return kNamed; }

std::optional<Look> parse_look(std::string_view text) {
    // "scout" is read as "fur-orange+goggles" from here on.
    for (const auto& [role, worn] : kRoles)
        if (text == role) text = worn;
    const auto pieces = split(text, '+');
    const auto fur = std::ranges::find(kFurs, pieces[0], &FurColour::word);
    if (fur == std::end(kFurs)) return std::nullopt;
    // The words are taken from the tables, not from the text, so a look may outlive the text it
    // was read from.
    Look look{fur->word, {}};
    for (size_t i = 1; i < pieces.size(); ++i) {
        bool known = false;
        for (size_t place = 0; place < std::size(kPlaces); ++place) {
            const auto thing = std::ranges::find(kPlaces[place].things, pieces[i], &Wearable::word);
            if (thing == kPlaces[place].things.end()) continue;
            // One thing for each place: "fur-red+cap+beanie" has two for the head and is no look,
            // and neither is one that names the cap twice.
            if (!look.worn[place].empty()) return std::nullopt;
            look.worn[place] = thing->word;
            known = true;
        }
        // One unknown piece spoils the whole look, as does a second fur, since furs are only
        // looked for in front.
        if (!known) return std::nullopt;
    }
    return look;
}

// Places with nothing on are left out. Read from "fur-red+cap+scarf", a look comes back as
// "fur-red+scarf+cap".
std::string dressed(const Look& look) {
    std::string text(look.fur);
    for (std::string_view thing : look.worn)
        if (!thing.empty()) text.append("+").append(thing);
    return text;
}

std::string look_text(const Look& look) {
    std::string text = dressed(look);
    // An outfit that is just a role's gives the role's word: "fur-red+beret" becomes "writer".
    // With one more thing on, it stays written out. `parse_look` reads both back into the same
    // look.
    for (const auto& [role, worn] : kRoles)
        if (text == worn) return std::string(role);
    return text;
}

}  // namespace zelk::app
