#pragma once
#include <optional>
#include <string_view>

#include "base/text/cut.h"
#include "base/text/enum_words.h"
#include "engine/providers/auth/account.h"

namespace zelk::providers {

inline constexpr auto kAccountNames = enum_words<Account>({{Account::brantel, "Brantel"},
                                                           {Account::codex, "Codex"},
                                                           {Account::grok, "Grok"},
                                                           {Account::google, "Google"}});

// As people write it after "login" and "logout"; the gateway's names stand for the account that it takes.
inline std::optional<Account> parse_account(std::string_view word) {
    if (equal_ignoring_case(word, "gateway") || equal_ignoring_case(word, "sorvane")) return Account::brantel;
    return kAccountNames.find(word, equal_ignoring_case);
}

// Which provider's models the account opens, and back; none for the connections of the settings.
inline constexpr auto kAccountProviders =
    enum_table<Account, ProviderKind>({{Account::brantel, ProviderKind::gateway},
                                       {Account::codex, ProviderKind::codex},
                                       {Account::grok, ProviderKind::grok},
                                       {Account::google, ProviderKind::google}});
inline std::optional<Account> account_for(ProviderKind provider) {
    for (Account account : kAccounts)
        if (kAccountProviders[account] == provider) return account;
    return std::nullopt;
}

}  // namespace zelk::providers
