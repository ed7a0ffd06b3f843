#pragma once
#include <string>
#include <string_view>

#include "base/error.h"
#include "engine/conversation/message.h"

namespace zelk::conversation {

// The image in the file, by its real path, or in the bytes. It carries them: the file may change or go before
// the prompt is sent. With a `note`, a PNG that is more than a model takes gives way to a smaller copy, and
// the note says so. Errors as above, and those of reading; ImageTooLarge has a sentence.
Result<ImageAttachment> attach_image(uint64_t id, std::string path, std::string* note = nullptr);
Result<ImageAttachment> attach_image(uint64_t id, std::string path, std::string bytes,
                                     std::string* note = nullptr);

// Why one couldn't be attached, for people. `before` stands before what says nothing of images.
std::string image_problem(const Error& error, std::string_view before = "failed to attach image: ");

}  // namespace zelk::conversation
