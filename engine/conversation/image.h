#pragma once
#include <string>
#include <string_view>

#include "base/error.h"
#include "engine/conversation/turn.h"

namespace zelk::conversation {

struct LoadedImage {
    std::string_view media_type;
    Shared bytes;
};
// The attachment's bytes: those it carries, else its snapshot, else its file. ImageTooLarge beyond 20 MiB,
// UnsupportedImageType; ImageSnapshotCorrupt and ImageSnapshotMediaTypeMismatch when the snapshot is no
// longer what was recorded.
Result<LoadedImage> load_image(const ImageAttachment& image);

// The path of one that came without a file, and its number.
inline constexpr std::string_view kInlineImage = "inline://image-";

// How it stands in a prompt's text: "[Image #3]".
std::string image_label(uint64_t id);
// The number whose label starts the text, and the label's size; size 0 for any other text.
struct ImageLabel {
    uint64_t id{};
    size_t size{};
};
ImageLabel read_image_label(std::string_view text);
std::vector<uint64_t> labelled_images(std::string_view text);  // all that it names

// A person's images are numbered from 1 on, those of tools from here.
inline constexpr uint64_t kFirstToolImage = 100'000;
uint64_t next_image_id(const History& history);  // also after those that a summary still names

}  // namespace zelk::conversation
