/*
 * Lays out the settings page on which providers are connected, and ties its text fields to their
 * actions. Each drawing starts from the providers in SettingsMemory and the built-in list, filters
 * both by the search text and sorts them into titled groups. Providers in the settings and
 * accounts on offer share `provider_row`, while the other known ones get a shorter row with a
 * button to add them. `connect_providers` makes the subscriptions that the fields depend on, and
 * `enter_providers` reads the providers afresh and empties the key field.
 */
#include "app/settings/providers_page.h"

#include <algorithm>

#include "app/parts/blocks.h"
#include "app/parts/main_window.h"
#include "app/parts/outcome.h"
#include "app/parts/settings_memory.h"
#include "app/settings/agent_cli_rows.h"
#include "app/settings/provider_row.h"
#include "background/cli_bridge/cli_bridge.h"
#include "base/contains.h"
#include "base/error_words.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "engine/config/write_settings.h"
#include "ui/widgets/widgets.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

using background::ConfiguredProvider, background::KnownProvider;
using ui::Element, ui::Theme;

bool is_account(const ConfiguredProvider& provider) {
    return provider.needs == ConfiguredProvider::Needs::account;
}

// `query` has to be in lower case already, as only the other side is converted here. An empty
// query is found in everything, so without a search all rows show.
bool is_wanted(std::string_view query, std::string_view id, std::string_view label) {
    return lower_ascii(id).contains(query) || lower_ascii(label).contains(query);
}

// Dresses a known provider as a configured one, so that `provider_row` can draw it before it is in
// the settings. Fields not set here, such as `needs` and `ready`, keep their defaults, and the
// row's button depends on them. It can't be removed because nothing has been stored.
ConfiguredProvider offered_account(const KnownProvider& known) {
    ConfiguredProvider provider;
    provider.id = known.id;
    provider.label = known.label;
    provider.base_url = known.base_url;
    provider.removable = false;
    return provider;
}

void add_known(MainWindow& window, Cx& cx, const KnownProvider& known) {
    const std::string id(known.id);
    // `write_key_of` adds the provider itself, so it mustn't be added here as well.
    if (known.needs_key()) return write_key_of(window, cx, id);
    const auto added = background::add_known_provider(id);
    show_engine_outcome(window, added, "Provider added"_t);
    if (added) {
        show_provider(window, id);
        look_for_model(window, cx, id);
    }
    cx.notify();
}

// The click handler keeps a reference to `known`, which therefore has to outlive the row.
Element known_row(Cx& cx, const KnownProvider& known) {
    const Theme& theme = cx.theme();
    Element button =
        ui::text_button("preset-" + std::string(known.id),
                        translate(known.needs_key() ? "Add key"_t : "Add"_t), false, theme)
            .on_click(cx.listen([&known](MainWindow& in, Cx& now) { add_known(in, now, known); }));
    return ui::row()
        .gap(12)
        .align(ui::Align::center)
        .child(provider_mark(known.id, known.label, known.model, theme))
        .child(settings_row(std::string(known.label), url_host_text(known.base_url), std::move(button), theme)
                   .fill_rest()
                   .min_height(46));
}

}  // namespace

Element damaged_settings(Cx& cx) {
    const Theme& theme = cx.theme();
    Element button = ui::text_button("settings-aside", translate("Begin a new one"), false, theme)
                         .on_click(cx.listen([](MainWindow& in, Cx& now) {
                             auto aside = config::set_settings_aside();
                             // The warning goes away only if the old file could be moved; after a
                             // failure it stays and the button can be tried again.
                             in.memory.of<SettingsMemory>().damaged = !aside;
                             show_engine_outcome(in, aside ? Result<void>() : std::unexpected(aside.error()),
                                                 "The old settings lie among the backups"_t);
                             now.notify();
                         }));
    return settings_row(translate("The settings can't be read"),
                        translate("Nothing can be saved in {file}. It stays among the backups.",
                                  {{"file", config::user_settings_label()}}),
                        std::move(button), theme)
        .padding(18, 10)
        .margin(ui::Edges{0, 0, 0, 22})
        .radius(14)
        .fill(theme.red.faded(0.1f));
}

// Each call adds to `window.subscriptions` and takes nothing out, so a second call for the same
// window would make Enter save twice.
void connect_providers(MainWindow& window, Cx& cx) {
    auto& memory = window.memory.of<ProvidersMemory>();
    // The page reads the search text while it is drawn, so a new drawing is all that a change
    // needs.
    window.subscriptions.push_back(cx.observe(memory.search, [](MainWindow&, Cx& now) { now.notify(); }));
    window.subscriptions.push_back(cx.subscribe<ui::Submitted>(
        memory.key, [](MainWindow& in, Cx& now, const ui::Submitted&) { save_written_key(in, now); }));
    for (const auto* input : {&memory.name, &memory.model, &memory.url})
        window.subscriptions.push_back(cx.subscribe<ui::Submitted>(
            *input, [](MainWindow& in, Cx& now, const ui::Submitted&) { save_own_provider(in, now); }));
}

Element providers_page(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    const auto& memory = window.memory.of<ProvidersMemory>();
    const auto& settings = window.memory.of<SettingsMemory>();
    const std::string query = lower_ascii(trim(memory.search->text()));

    look_for_agent_clis(window, cx);
    std::vector<Element> accounts, own, local, keys;
    // Providers that belong to an agent CLI are skipped here; `add_agent_cli_rows` is called for
    // those below.
    for (const ConfiguredProvider& provider : settings.providers)
        if (!background::cli_kind_of(provider.id) && is_wanted(query, provider.id, provider.label))
            (is_account(provider) ? accounts : own).push_back(provider_row(window, cx, provider));
    for (const KnownProvider& known : background::known_providers()) {
        // What is in the settings has its row already. "ollama" in the settings also hides the
        // offer of "ollama-local", so that the two don't show side by side.
        const bool listed =
            contains(settings.providers, known.id, &ConfiguredProvider::id) ||
            (known.id == "ollama-local" &&
             contains(settings.providers, std::string_view("ollama"), &ConfiguredProvider::id));
        if (listed || !background::is_offered(known) || !is_wanted(query, known.id, known.label)) continue;
        if (known.signs_in())
            accounts.push_back(provider_row(window, cx, offered_account(known)));
        else
            (known.is_local() ? local : keys).push_back(known_row(cx, known));
    }

    // Has to come before the groups are added to the page, since that moves the rows out of
    // `accounts`.
    add_agent_cli_rows(window, cx, query, accounts);

    Element page = ui::column().child(settings_header(
        "Providers"_t, "Connect accounts or add API keys. Keys stay on this device."_t, theme));
    if (settings.damaged) page.add(damaged_settings(cx));
    page.add(settings_search("provider-search", memory.search, cx).margin(ui::Edges{0, 0, 0, 22}));
    auto add = [&](Phrase title, std::vector<Element>& rows) {
        // A group without rows is left out with its title, as happens when the search matches
        // nothing in it.
        if (!rows.empty()) page.add(settings_section(title, std::move(rows), theme));
    };
    add("Connect"_t, accounts);
    add("Your providers"_t, own);
    add("On this computer"_t, local);
    add("API keys"_t, keys);
    return std::move(page).child(own_provider(window, cx));
}

// A key typed earlier but not saved is gone when the page is entered again. A check still running
// isn't stopped; it finds `key_of` changed and leaves the editor alone.
void enter_providers(MainWindow& window) {
    read_providers(window);
    auto& memory = window.memory.of<ProvidersMemory>();
    memory.key_of.clear();
    memory.key.cell().value.clear();
}

}  // namespace zelk::app
