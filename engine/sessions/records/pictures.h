#pragma once
#include "engine/conversation/message.h"

namespace zelk::sessions {

// The message with its pictures' bytes: the files they came from may be gone when it is read
// again. A picture that can't be read stays a reference.
UserContent with_picture_bytes(UserContent message);

}  // namespace zelk::sessions
