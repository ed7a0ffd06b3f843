#pragma once
#include <string_view>

#include "base/error.h"
#include "engine/conversation/message.h"

namespace zelk::conversation {

struct LoadedImage {
    std::string_view media_type;
    Shared bytes;
};
// The attachment's bytes: those it carries, else its snapshot, else its file. ImageTooLarge beyond 20 MiB,
// UnsupportedImageType; ImageSnapshotCorrupt and ImageSnapshotMediaTypeMismatch when the snapshot is no
// longer what was recorded.
Result<LoadedImage> load_image(const ImageAttachment& image);

}  // namespace zelk::conversation
