#pragma once
#include "base/crypto/secret.h"
#include "base/sync/cancel.h"
#include "engine/config/key_files.h"
#include "engine/config/settings.h"

namespace zelk::providers {

// Whether Sorvane or Google takes a key, before it is kept. A gateway that the settings name is never asked.
config::KeyCheck check_pasted_key(config::PastedKey kind, const Secret& key, const config::Settings& settings,
                                  const Cancel& cancel);
// Whether a provider didn't list its models because of the key.
bool is_key_refusal(const Error& list_error);

}  // namespace zelk::providers
