/*
 * Fills in the bytes, digest and media type of a message's pictures from the files they name, one
 * by one, leaving a picture that fails as it was.
 */
#include "engine/sessions/records/pictures.h"

#include "base/crypto/hash.h"
#include "base/files/file.h"
#include "base/files/image_type.h"
#include "base/trace/trace.h"

namespace zelk::sessions {

UserContent with_picture_bytes(UserContent message) {
    constexpr size_t kMaxImage = 20 << 20;
    for (ImageAttachment& image : message.images) {
        // Also passes over pictures read from the log, whose bytes are empty until fetched.
        if (image.bytes) continue;
        auto bytes = read_file(image.snapshot_path.empty() ? image.path : image.snapshot_path, kMaxImage);
        if (!bytes) {
            trace("session", "image {} can't be read: {}", image.id, bytes.error().name);
            continue;
        }
        std::string digest = sha256_hex(*bytes);
        // The picture was lost, and another one lies where it came from.
        if (image.snapshot_path.empty() && !image.snapshot_sha256.empty() && digest != image.snapshot_sha256)
            continue;
        // What the bytes show wins over the declared type, which stays if they aren't recognised.
        if (std::string_view type = image_type(*bytes); !type.empty()) image.media_type = type;
        image.snapshot_sha256 = std::move(digest);
        image.bytes = std::make_shared<const std::string>(std::move(*bytes));
    }
    return message;
}

}  // namespace zelk::sessions
