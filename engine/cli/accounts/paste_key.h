#pragma once
#include <optional>
#include <string_view>

#include "base/crypto/secret.h"
#include "base/error.h"
#include "base/sync/cancel.h"
#include "engine/config/key_files.h"
#include "engine/config/settings.h"

namespace zelk::cli {

// Asks for a key on the terminal, unseen. Nothing: why there is none has been said, in the name of the
// command.
Result<std::optional<Secret>> ask_for_key(std::string_view command, std::string_view name);

// The same for one that we keep, unless it is refused. The exit status: why it wasn't kept has been said.
Result<int> paste_key(config::PastedKey kind, const config::Settings& settings, const Cancel& cancel);
Result<void> tell_untried(config::KeyCheck check);  // where a key is kept that nobody could say anything of

}  // namespace zelk::cli
