#pragma once
#include <string_view>

#include "base/crypto/secret.h"
#include "base/error.h"
#include "base/sync/cancel.h"

// The words by which the engine gets a connection's token from this program, whenever it needs one.
namespace zelk::background {

// What `zelk kimi-token` and `zelk copilot-token` print: a JSON object with the token, renewed where it is
// due, and until when it is good. The error's text is a sentence for people.
Result<Secret> kimi_token(const Cancel& cancel);
Result<Secret> copilot_token(const Cancel& cancel);

}  // namespace zelk::background
