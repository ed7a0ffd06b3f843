#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "base/error.h"
#include "engine/tui/composer/text_buffer.h"

namespace zelk::tui {

// What names an image file, by its ending alone: a path as somebody writes it, as a shell quotes it, or as a
// terminal types one that was dropped on it.
struct ImagePath {
    std::string path;
    size_t size{};  // of the text that names it; only punctuation and blanks follow
};
std::optional<ImagePath> read_image_path(std::string_view text);

// The path that stands alone in a text, without its quotes and escapes.
std::string written_path(std::string_view text);

// The image at a path that a person wrote, as conversation::attach_image has it.
Result<conversation::ImageAttachment> open_image(const std::string& workspace, std::string_view path,
                                                 std::string* note);

// The prompt as it is sent: pastes in full, and the images that the person named in it by their paths. A name
// that leads to none stays text. Where an image's number was sent before, or stands in the text for something
// else, it gets the next free one. The note is attach_image's.
Result<conversation::UserContent> prompt_content(const TextBuffer& buffer, const std::string& workspace,
                                                 std::string& note);

// The way back, for a prompt that wasn't sent in the end.
Passage to_passage(const conversation::UserContent& content);

}  // namespace zelk::tui
