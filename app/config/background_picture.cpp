/*
 * Copies a picture into the state folder and points bg_image in the store at the copy. The cheap
 * checks come first: the ending of the name, then the reading with its size limit, then a trial
 * decoding, and only after these is anything written. The preference is set last, so a failed copy
 * leaves the former one in force.
 */
#include "app/config/background_picture.h"

#include "base/error_words.h"
#include "base/files/file.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "ui/paint/image.h"

namespace zelk::app {
namespace {

// 64 MiB, which is 67,108,864 bytes.
constexpr size_t kLargestPicture = 64 << 20;
constexpr std::string_view kFolder = "backgrounds";
constexpr Phrase kWrongKind = "Choose a PNG, JPEG, WebP or GIF image"_t;

// Whether a file can be one, by the ending of its name.
bool is_picture_name(std::string_view path) {
    return is_one_of(lower_ascii(file_ending(path)), {"png", "jpg", "jpeg", "gif", "webp", "bmp"});
}

}  // namespace

Result<void> use_background_picture(background::AppStore& store, const std::string& file) {
    if (!is_picture_name(file)) return fail("NotAnImage", kWrongKind);
    auto not_copied = [](const Error& error) {
        return fail(error.name, "The picture could not be copied: " + error_notice(error.name));
    };
    const auto content = read_file(file, kLargestPicture);
    if (!content) return not_copied(content.error());
    // The ending proves nothing about the content. The decoded image is dropped: what gets copied
    // is the file's own bytes.
    if (!ui::Image::decode(*content, 512)) return fail("NotAnImage", kWrongKind);
    // A failure to open the state folder is carried over into folder, so that the one check below
    // covers both steps.
    auto state = open_state_folder(StateUse::write);
    auto folder = state ? state->folder(kFolder, Folder::Mode::any, true)
                        : Result<Folder>(std::unexpected(state.error()));
    if (!folder) return not_copied(folder.error());
    // Only the last part of the path is kept, so pictures of the same name from different folders
    // share one place.
    const std::string name(file_name(file));
    if (auto copied = replace_file(*folder, name, *content); !copied) return not_copied(copied.error());
    return store.set_text("bg_image", state_path(std::string(kFolder) + "/" + name));
}

}  // namespace zelk::app
