/*
 * Finds the packs of animation frames behind a character's name and checks that they fit together.
 * A name is split into layers, each layer is looked up in the one file that carries all packs, and
 * its bytes are cut into frames. Names, packs and frames are views into that file, so its bytes
 * must stay in memory as long as they are used.
 */
#include "app/characters/character_pack.h"

#include <algorithm>
#include <unordered_map>

#include "app/assets/assets.h"
#include "base/text/cut.h"

namespace zelk::app {
namespace {

constexpr std::string_view kMagic = "ZSPR";
constexpr size_t kHead = 8;

// Little-endian; the caller has looked that the bytes are there.
uint32_t number_at(std::string_view bytes, size_t at, size_t size) {
    uint32_t number = 0;
    // Through uint8_t first: a negative char would otherwise fill the higher bits with ones. The
    // bytes 0x2C 0x01 give 300.
    for (size_t i = 0; i < size; ++i) number |= uint32_t(uint8_t(bytes[at + i])) << (8 * i);
    return number;
}

// All packs are carried in one file: their count, the length of each one's name and its size, then each name
// with its pack.
using PackFiles = std::unordered_map<std::string_view, std::string_view>;
PackFiles read_packs(std::string_view file) {
    PackFiles packs;
    const size_t count = file.size() < 4 ? 0 : number_at(file, 0, 4);
    // Names begin behind the whole table: with two packs, at 4 + 8 * 2 = 20.
    size_t next = 4 + 8 * count;
    for (size_t i = 0; i < count; ++i) {
        const size_t name = number_at(file, 4 + 8 * i, 4), pack = number_at(file, 8 + 8 * i, 4);
        packs[file.substr(next, name)] = file.substr(next + name, pack);
        next += name + pack;
    }
    return packs;
}

std::string_view file_of(std::string_view layer) {
    static const PackFiles packs = read_packs(asset("characters"));
    const auto found = packs.find(layer);
    return found == packs.end() ? std::string_view() : found->second;
}

}  // namespace

std::optional<CharacterPack> read_character_pack(std::string_view bytes) {
    if (bytes.size() < kHead || !bytes.starts_with(kMagic)) return {};
    const uint32_t fps = number_at(bytes, 4, 2), count = number_at(bytes, 6, 2);
    size_t next = kHead + 4 * size_t(count);
    // The table of sizes has to fit before it is read. With 24 frames the first one starts at 8 +
    // 4 * 24 = 104.
    if (fps == 0 || count == 0 || next > bytes.size()) return {};
    CharacterPack pack{.fps = int(fps), .frames = {}};
    for (uint32_t i = 0; i < count; ++i) {
        const size_t size = number_at(bytes, kHead + 4 * size_t(i), 4);
        // Compared with what is left, as `next` is never past the end and the subtraction can't
        // wrap.
        if (size > bytes.size() - next) return {};
        pack.frames.push_back(bytes.substr(next, size));
        next += size;
    }
    return pack;
}

std::vector<std::string> character_layers(std::string_view name) {
    // The last dash counts, because a piece may have one itself: "fur-red+cap-idle" is cut before
    // "-idle", which then goes behind both pieces.
    const size_t dash = name.rfind('-');
    if (dash == name.npos || !name.substr(0, dash).contains('+')) return {std::string(name)};
    std::vector<std::string> layers;
    for (std::string_view piece : split(name.substr(0, dash), '+'))
        layers.push_back(std::string(piece).append(name.substr(dash)));
    return layers;
}

bool has_character(std::string_view name) {
    return std::ranges::none_of(character_layers(name),
                                [](const std::string& layer) { return file_of(layer).empty(); });
}

std::string small_character(std::string name) {
    const std::string small = name + "-small";
    return has_character(small) ? small : name;
}

std::vector<CharacterPack> load_character(std::string_view name) {
    std::vector<CharacterPack> packs;
    for (const std::string& layer : character_layers(name)) {
        auto pack = read_character_pack(file_of(layer));
        if (!pack) return {};
        // The same number of frames in each pack lets one frame number serve all layers.
        if (!packs.empty() && (pack->fps != packs[0].fps || pack->frames.size() != packs[0].frames.size()))
            return {};
        packs.push_back(*std::move(pack));
    }
    return packs;
}

}  // namespace zelk::app
