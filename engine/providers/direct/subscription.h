#pragma once
#include <memory>

#include "engine/providers/provider.h"

namespace zelk::providers {

// The models of a ChatGPT or Grok subscription, by ProviderKind::codex or grok.
std::shared_ptr<Provider> make_subscription_provider(ProviderKind kind);
Result<std::string> subscription_address(ProviderKind kind);  // to which their requests go

}  // namespace zelk::providers
