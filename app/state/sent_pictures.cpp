/*
 * Stores the pictures of a task's messages as files in a cache folder of that task. The path
 * follows from the task and the picture's data alone, so keep_sent_picture can write a file and
 * others can find it later without any record. Deleting the task's pictures removes its whole
 * folder.
 */
#include "app/state/sent_pictures.h"

#include "base/crypto/hash.h"
#include "base/files/file.h"
#include "base/files/file_kind.h"
#include "base/files/folder.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/text/base64.h"
#include "engine/sessions/store/store.h"

namespace zelk::app {
namespace {

std::string folder_of(std::string_view task) {
    return state_path("cache/sent-pictures/" + std::string(task));
}

std::string_view ending_of(std::string_view media_type) {
    return media_type == "image/png"    ? ".png"
           : media_type == "image/jpeg" ? ".jpg"
           : media_type == "image/gif"  ? ".gif"
           : media_type == "image/webp" ? ".webp"
                                        : "";
}

}  // namespace

std::string sent_picture_path(std::string_view task, json::Value picture) {
    // These bytes are still base64 text and are hashed that way, so asking for a path needs no
    // decoding. The same data in one task gives the same file.
    const std::string_view ending = ending_of(picture["mimeType"].text()), bytes = picture["data"].text();
    if (ending.empty() || bytes.empty() || !sessions::is_session_id(task)) return {};
    return join_path(folder_of(task), sha256_hex(bytes).substr(0, 32).append(ending));
}

void keep_sent_picture(json::Value message) {
    const json::Value params = message["params"], picture = params["update"]["content"];
    if (params["update"]["sessionUpdate"].text() != "user_message_chunk") return;
    if (picture["type"].text() != "image") return;
    const std::string_view task = params["sessionId"].text();
    const std::string path = sent_picture_path(task, picture);
    // The name comes from the content, so a file that exists needs no second write.
    if (path.empty() || exists(path)) return;
    const auto bytes = from_base64(picture["data"].text());
    const auto folder = Folder::open(folder_of(task), Folder::Mode::any, true);
    // A failure is dropped: the path then stays free, and the next message with this picture tries
    // again.
    if (bytes && folder) (void)replace_file(*folder, file_name(path), *bytes, {.sync = false});
}

void delete_sent_pictures(const std::string& task) {
    // The id becomes part of a path that is removed with all below it. An empty one would name the
    // folder shared by all tasks.
    if (sessions::is_session_id(task)) remove_path_tree(folder_of(task));
}

}  // namespace zelk::app
