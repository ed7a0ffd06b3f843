/*
 * Turns an image file, or bytes already in memory, into an attachment that carries its own bytes
 * and their hash. The overload for a path reads the file and hands over to the one for bytes, so
 * both go through the same steps: type, shrinking, then the limit on what is kept. A file beyond
 * the read limit ends before that, with a sentence from too_large.
 */
#include "engine/conversation/attach_image.h"

#include <fmt/format.h>
#include <sys/stat.h>

#include <algorithm>
#include <optional>

#include "base/crypto/hash.h"
#include "base/error_words.h"
#include "base/files/file.h"
#include "base/files/image_type.h"
#include "base/files/shrink_png.h"
#include "base/text/display.h"

namespace zelk::conversation {
namespace {

constexpr size_t kMostRead = 64 << 20, kMostKept = 20 << 20;
// Base64 makes four characters of three bytes, so 5,242,880 characters hold 3,932,160 bytes.
constexpr size_t kMostSent = (5 << 20) / 4 * 3;  // 5 MiB in base64
constexpr uint32_t kLongestSide = 8000;

std::string byte_size(uint64_t bytes) {
    // Rounds to the nearest KiB but never to 0: 1,535 bytes give "1 KiB", 1,536 give "2 KiB".
    if (bytes < 1 << 20) return fmt::format("{} KiB", std::max<uint64_t>((bytes + 512) / 1024, 1));
    const uint64_t tenths = (bytes * 10 + (1 << 19)) / (1 << 20);
    return fmt::format("{}.{} MiB", tenths / 10, tenths % 10);
}

std::string name_of(std::string_view path) {
    // Without a slash, npos + 1 wraps to 0 and the whole path is the name.
    const std::string_view name = path.substr(path.rfind('/') + 1);
    return name.empty() ? "The clipboard image" : printable(name);
}

std::unexpected<Error> too_large(std::string_view path, std::optional<uint64_t> bytes, bool png) {
    std::string why = "more than the 64 MiB zelk reads";
    // An unknown size, or one above the read limit, keeps the first reason; `png` matters only
    // below it.
    if (bytes && *bytes <= kMostRead)
        why = png ? "more than a model takes, and zelk could not read this PNG to make a smaller copy"
                  : "more than the 20 MiB zelk keeps of an image it cannot shrink (zelk shrinks only PNG "
                    "images)";
    return fail("ImageTooLarge", name_of(path) + " is " + (bytes ? byte_size(*bytes) + ", " : "") + why +
                                     ", so zelk did not attach it. Attach a smaller copy.");
}

}  // namespace

Result<ImageAttachment> attach_image(uint64_t id, std::string path, std::string* note) {
    auto bytes = read_file(path, kMostRead);
    if (!bytes && bytes.error() == "StreamTooLong") {
        struct stat status{};
        // The file may have changed since it was read. A size within the limit would make
        // too_large choose the wrong reason, so it is then left out.
        const bool known = ::stat(path.c_str(), &status) == 0 && status.st_size > off_t{kMostRead};
        return too_large(path, known ? std::optional<uint64_t>(status.st_size) : std::nullopt, false);
    }
    if (!bytes) return std::unexpected(std::move(bytes).error());
    return attach_image(id, std::move(path), std::move(*bytes), note);
}

Result<ImageAttachment> attach_image(uint64_t id, std::string path, std::string bytes, std::string* note) {
    std::string_view type = image_type(bytes);
    if (type.empty()) return fail("UnsupportedImageType");
    const bool png = type == "image/png";
    const ImageSize size = image_size(bytes).value_or(ImageSize{});
    // Without a note nobody could be told of the copy, so the PNG stays as it is.
    if (png && note && (bytes.size() > kMostSent || std::max(size.width, size.height) > kLongestSide)) {
        if (auto smaller = shrink_png(bytes, kLongestSide, kMostSent)) {
            *note = fmt::format(
                "{} is a {}×{} PNG of {}, more than a model takes (5 MiB encoded and 8000 pixels per "
                "side), so zelk attached a {}×{} JPEG copy of {}.",
                name_of(path), size.width, size.height, byte_size(bytes.size()), smaller->size.width,
                smaller->size.height, byte_size(smaller->jpeg.size()));
            bytes = std::move(smaller->jpeg);
            type = "image/jpeg";
        }
    }
    // Checked after shrinking, so a 30 MiB PNG passes when its copy is small enough.
    if (bytes.size() > kMostKept) return too_large(path, bytes.size(), png);
    ImageAttachment image{.id = id, .path = std::move(path), .media_type = std::string(type)};
    // Hashed before `bytes` is moved from; for a shrunk PNG this is the hash of the JPEG copy.
    image.snapshot_sha256 = sha256_hex(bytes);
    image.bytes = std::make_shared<const std::string>(std::move(bytes));
    return image;
}

std::string image_problem(const Error& error, std::string_view before) {
    // An error with its own sentence goes out without `before`, which only leads in the general
    // reason below.
    if (!error.text.empty()) return error.text;
    if (error == "FileNotFound") return "image file not found";
    if (error == "UnsupportedImageType") return "unsupported image type";
    return std::string(before) + error_reason(error.name);
}

}  // namespace zelk::conversation
