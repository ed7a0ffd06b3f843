#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zelk::app {

// A character's animation as it is carried: its pictures in turn.
struct CharacterPack {
    int fps = 0;
    std::vector<std::string_view> frames;  // each a whole WebP file, within the pack's bytes
};
// "ZSPR", the frames in a second, their count, the size of each, then the frames. Nothing for what isn't
// whole.
std::optional<CharacterPack> read_character_pack(std::string_view bytes);

// The packs behind a name such as "scout-idle", from the back to the front. What is worn has packs of its
// own: "fur-red+cap-idle" is "fur-red-idle" with "cap-idle" over it.
std::vector<std::string> character_layers(std::string_view name);
bool has_character(std::string_view name);      // all of them are carried
std::string small_character(std::string name);  // the same in smaller pictures, where there are some
// Empty when one is missing, or doesn't keep step with the others.
std::vector<CharacterPack> load_character(std::string_view name);

}  // namespace zelk::app
