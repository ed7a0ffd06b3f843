#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/sync/cancel.h"
#include "engine/conversation/choices.h"

namespace zelk::cli {

std::string_view provider_label(const ProviderRef& provider);  // "Gateway", "Codex", "Configured"…

// Makes it the provider of new chats: provider and model are saved together, once its models could be listed,
// or nothing is. What went wrong is told in the name of the command, "zelk provider" or "zelk login".
struct Switched {
    bool saved{};
    std::string notice;  // what new chats use now and how to go back; empty: that provider was in use before
    std::string plan;    // of the account that was signed in to, at the gateway; empty: none
};
// After a sign-in, `signed_in` is the credential that must count from now on.
Result<Switched> switch_provider(const ProviderRef& target, std::string_view command,
                                 std::optional<CredentialSource> signed_in, const Cancel& cancel);

}  // namespace zelk::cli
