#include "engine/tui/accounts/account_commands.h"

#include "base/text/display.h"
#include "engine/config/active_settings.h"
#include "engine/config/words.h"
#include "engine/tui/accounts/accounts.h"
#include "engine/tui/app/face.h"
#include "engine/tui/menus/slash_palette.h"

namespace zelk::tui {
namespace {

Accounts accounts(Face& face) { return {face, face.agents.shown_id()}; }

}  // namespace

void run_login(Face& face, std::string_view argument) { accounts(face).log_in(argument); }
void run_logout(Face& face, std::string_view argument) { accounts(face).log_out(argument); }
void run_provider(Face& face, std::string_view argument) { accounts(face).choose_provider(argument); }

std::vector<PaletteWord> login_words(Face&) {
    const std::vector<PaletteWord> key{{.name = "api-key", .detail = "paste a key"}};
    return {{.name = "brantel", .detail = "Brantel account", .next = key},
            {.name = "google", .detail = "Google AI Ultra plan", .next = key},
            {.name = "codex", .detail = "Codex subscription"},
            {.name = "grok", .detail = "Grok subscription"}};
}

std::vector<PaletteWord> logout_words(Face&) {
    return {{.name = "brantel", .detail = "Brantel account"},
            {.name = "google",
             .detail = "on this device",
             .next = {{.name = "--disconnect", .detail = "from your Google Account, everywhere"}}},
            {.name = "codex", .detail = "Codex subscription"},
            {.name = "grok", .detail = "Grok subscription"}};
}

std::vector<PaletteWord> provider_words(Face& face) {
    const ProviderRef now = face.agents.shown().model().provider;
    std::vector<PaletteWord> words;
    for (ProviderKind kind :
         {ProviderKind::gateway, ProviderKind::google, ProviderKind::codex, ProviderKind::grok})
        words.push_back(
            {.name = kind == ProviderKind::gateway ? "brantel" : config::provider_word({.kind = kind}),
             .detail = provider_name({.kind = kind}),
             .current = now.kind == kind});
    const auto settings = face.settings->now();
    for (const config::Connection& connection : settings->settings.connections)
        words.push_back({.name = printable(connection.id),
                         .detail = "settings",
                         .current = now.kind == ProviderKind::connection && now.connection == connection.id});
    return words;
}

}  // namespace zelk::tui
