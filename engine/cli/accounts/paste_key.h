#pragma once
#include "base/error.h"
#include "engine/config/key_files.h"

namespace zelk::cli {

// Asks for a key on the terminal, unseen, and keeps it. The exit status: why it wasn't kept has been said.
Result<int> paste_key(config::PastedKey kind);

}  // namespace zelk::cli
