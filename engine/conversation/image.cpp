#include "engine/conversation/image.h"

#include "base/files/file.h"
#include "base/files/image_type.h"

namespace zelk::conversation {

Result<LoadedImage> load_image(const ImageAttachment& image) {
    constexpr size_t kMaxImage = 20 << 20;
    LoadedImage loaded{.bytes = image.bytes};
    if (!loaded.bytes) {
        const std::string& path = image.snapshot_path.empty() ? image.path : image.snapshot_path;
        if (path.empty()) return fail("MissingImageSnapshot");
        auto read = read_file(path, kMaxImage);
        if (!read && read.error() == "StreamTooLong") return fail("ImageTooLarge");
        if (!read) return std::unexpected(std::move(read).error());
        if (!image.snapshot_path.empty() && !image.snapshot_sha256.empty() &&
            sha256_hex(*read) != image.snapshot_sha256)
            return fail("ImageSnapshotCorrupt");
        loaded.bytes = std::make_shared<const std::string>(std::move(*read));
    }
    if (loaded.bytes->size() > kMaxImage) return fail("ImageTooLarge");
    loaded.media_type = image_type(*loaded.bytes);
    if (loaded.media_type.empty()) return fail("UnsupportedImageType");
    if (!image.snapshot_path.empty() && !image.media_type.empty() && image.media_type != loaded.media_type)
        return fail("ImageSnapshotMediaTypeMismatch");
    return loaded;
}

}  // namespace zelk::conversation
