/*
 * Loads the bytes of attached images and keeps the numbers by which a prompt's text names them.
 * load_image settles on one source and then applies the same size and type checks to whatever it
 * got. Labels are written by image_label and read back by read_image_label, so the two must keep
 * the same form; next_image_id relies on this to find numbers that survive only in the text of a
 * summary.
 */
#include "engine/conversation/image.h"

#include <algorithm>

#include "base/crypto/hash.h"
#include "base/files/file.h"
#include "base/files/image_type.h"
#include "base/text/number.h"
#include "base/text/take_start.h"

namespace zelk::conversation {

Result<LoadedImage> load_image(const ImageAttachment& image) {
    constexpr size_t kMaxImage = 20 << 20;
    LoadedImage loaded{.bytes = image.bytes};
    if (!loaded.bytes) {
        // The file at `path` may stand in only when no snapshot was recorded; a snapshot that
        // can't be read is an error.
        const std::string& path = image.snapshot_path.empty() ? image.path : image.snapshot_path;
        if (path.empty()) return fail("MissingImageSnapshot");
        auto read = read_file(path, kMaxImage);
        if (!read && read.error() == "StreamTooLong") return fail("ImageTooLarge");
        if (!read) return std::unexpected(std::move(read).error());
        // Only bytes read from disk are compared, and only when a hash was recorded.
        if (!image.snapshot_sha256.empty() && sha256_hex(*read) != image.snapshot_sha256)
            return fail("ImageSnapshotCorrupt");
        loaded.bytes = std::make_shared<const std::string>(std::move(*read));
    }
    // Needed for bytes that the attachment carries, which didn't pass through the limit of
    // read_file.
    if (loaded.bytes->size() > kMaxImage) return fail("ImageTooLarge");
    // The type comes from the bytes; the recorded one is only compared, and only for a snapshot.
    loaded.media_type = image_type(*loaded.bytes);
    if (loaded.media_type.empty()) return fail("UnsupportedImageType");
    if (!image.snapshot_path.empty() && !image.media_type.empty() && image.media_type != loaded.media_type)
        return fail("ImageSnapshotMediaTypeMismatch");
    return loaded;
}

std::string image_label(uint64_t id) { return "[Image #" + std::to_string(id) + "]"; }

ImageLabel read_image_label(std::string_view text) {
    std::string_view rest = text;
    if (!take_start(rest, "[Image #")) return {};
    const auto id = take_number<uint64_t>(rest);
    if (!id || !take_start(rest, "]")) return {};
    // For "[Image #3] here" the id is 3 and the size 10, up to and including the bracket.
    return {.id = *id, .size = text.size() - rest.size()};
}

std::vector<uint64_t> labelled_images(std::string_view text) {
    std::vector<uint64_t> ids;
    // Goes on one character after the last start, so "[Image #[Image #2]" still yields 2. Repeated
    // labels are kept, in the order of the text.
    for (size_t at = text.find("[Image #"); at != text.npos; at = text.find("[Image #", at + 1))
        if (const ImageLabel label = read_image_label(text.substr(at)); label.size > 0)
            ids.push_back(label.id);
    return ids;
}

uint64_t next_image_id(const History& history) {
    uint64_t last = 0;
    auto take = [&](uint64_t id) {
        // Tools' numbers are passed over, or one of them would push a person's next image beyond
        // kFirstToolImage.
        if (id < kFirstToolImage) last = std::max(last, id);
    };
    for (const auto& entry : history) {
        if (auto* turn = std::get_if<Turn>(entry.get()))
            for (const ImageAttachment& image : turn->user.images) take(image.id);
        if (auto* compacted = std::get_if<CompactedSummary>(entry.get())) {
            std::ranges::for_each(labelled_images(compacted->summary), take);
            for (const std::string& text : compacted->root_user_messages)
                std::ranges::for_each(labelled_images(text), take);
        }
    }
    // With images 1 and 2 in turns and "[Image #5]" in a summary this gives 6; an empty history
    // gives 1.
    return last + 1;
}

}  // namespace zelk::conversation
