/*
 * Shows the page on which a model provider is chosen and connected. ConnectMemory::adding decides
 * what is drawn: the list of choices while it is empty, the form otherwise. A click on a choice
 * runs begin_adding, which resets the form; the Connect button and Enter both run finish_adding,
 * which saves the provider and renews what depends on it, or leaves the form open with an error.
 * connect_first_provider hooks up the inputs and should run once for a window, as a second call
 * would add a second set of subscriptions.
 */
#include "app/assets/assets.h"
#include "app/config/letters.h"
#include "app/settings/providers_page.h"
#include "app/state/page.h"
#include "app/state/threads.h"
#include "app/window/main_window.h"
#include "base/error_words.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "engine/config/write_settings.h"
#include "ui/input/text_input.h"
#include "ui/widgets/motion.h"
#include "ui/widgets/widgets.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

// The form by which the first provider is connected.
struct ConnectMemory {
    // Set by "More providers"; going into the form and back leaves it set, and so the search as
    // well.
    bool all_providers = false;  // not only the best known ones
    ui::Entity<ui::TextInput> provider_search = ui::make_text_input({.placeholder = "Search providers..."});
    std::string adding;  // a known provider's id, "custom", or empty: none
    ui::Entity<ui::TextInput> name = ui::make_text_input({.placeholder = "Name"});
    ui::Entity<ui::TextInput> url = ui::make_text_input({.placeholder = "https://models.example.com/v1"});
    ui::Entity<ui::TextInput> key = ui::make_text_input({.placeholder = "API key", .masked = true});
    ui::Entity<ui::TextInput> model = ui::make_text_input({.placeholder = "Model"});
    std::string error;
    bool settings_damaged = false;  // that is the error
    ui::Scroll scroll;
};

// Must not be the id of a known provider: it is the failed lookup that makes the form ask for a
// name and an address.
constexpr std::string_view kCustom = "custom";
constexpr size_t kFirstProviders = 12;

std::string typed(const ui::Entity<ui::TextInput>& input) { return std::string(input->text()); }

// Opens the form for a known provider's id or kCustom. The fields are emptied first, so a key
// typed for one provider can't end up with another.
void begin_adding(MainWindow& window, Cx& cx, std::string id) {
    ConnectMemory& form = window.memory.of<ConnectMemory>();
    const background::KnownProvider* provider = background::known_provider(id);
    for (const auto* input : {&form.name, &form.url, &form.key, &form.model}) input->cell().value.clear();
    // A known provider brings a model to start from, which the user can change.
    if (provider) form.model.cell().value.set_text(std::string(provider->model));
    form.adding = std::move(id);
    form.error.clear();
    form.settings_damaged = false;
    // The cursor goes to the first thing that has to be typed: the name for one's own server, the
    // key where one is needed, otherwise the model.
    const auto& first = !provider ? form.name : provider->needs_key() ? form.key : form.model;
    if (auto on = cx.window()) on->focus(first->focus);
    cx.notify();
}

// Saves what the form holds. Each early return keeps adding and the typed text, so the user can
// correct the form and try again.
void finish_adding(MainWindow& window, Cx& cx) {
    ConnectMemory& form = window.memory.of<ConnectMemory>();
    // Reset at the start, so that the button for setting the settings aside goes away when this
    // try fails for another reason.
    form.settings_damaged = false;
    background::NewProvider provider;
    provider.model = typed(form.model), provider.key = typed(form.key);
    // For a known provider the id and address come from its entry, not from the fields, which the
    // form doesn't show then. For one's own server the lookup gives null and both are taken as
    // typed.
    if (const background::KnownProvider* chosen = background::known_provider(form.adding)) {
        provider.id = chosen->id, provider.base_url = chosen->base_url;
        if (chosen->speaks_messages()) provider.protocol = background::kProtocols[1];
        // A missing key is caught here for known providers alone; one's own server may go on
        // without one, and add_provider has the say.
        if (chosen->needs_key() && provider.key.empty()) {
            form.error = translate("The key is empty");
            return cx.notify();
        }
    } else {
        provider.id = typed(form.name), provider.base_url = typed(form.url);
    }
    if (auto added = background::add_provider(provider); !added) {
        form.error = translate(added.error().text);
        form.settings_damaged = background::is_damaged_settings(added.error());
        return cx.notify();
    }
    // The key is taken out of the input once it is saved, so it doesn't linger there. Clearing
    // adding brings back the list of choices.
    form.key.cell().value.clear();
    form.adding.clear();
    window.app.provider_missing = false;
    // Comes after add_provider has succeeded, since this reading and the new task's engine are to
    // find the new provider.
    read_providers(window);
    renew_new_task(window.app);  // engines read the settings when they start
    window.app.focus_composer = window.app.page_over.kind == Page::Kind::task;
    cx.notify();
}

// Moves the damaged settings away and then sends the same form again, so nothing has to be typed
// twice. If the move fails, settings_damaged stays set and the button remains for another try.
void begin_new_settings(MainWindow& window, Cx& cx) {
    auto aside = config::set_settings_aside();
    if (aside) return finish_adding(window, cx);
    window.memory.of<ConnectMemory>().error = error_notice(aside.error().name);
    cx.notify();
}

Element field(std::string_view label, const ui::Entity<ui::TextInput>& input, Cx& cx) {
    const Theme& theme = cx.theme();
    return ui::column()
        .gap(6)
        .child(ui::text(translate(label)).text_size(12).colour(theme.text_muted))
        .child(ui::text_field_box(ui::text_input(input, cx), theme));
}

// Draws the fields that the chosen provider needs. One's own server gets name, address, key and
// model; a known one that needs a key and has an address gets key and model; one without a key
// gets at most the model.
Element form(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    ConnectMemory& memory = window.memory.of<ConnectMemory>();
    const background::KnownProvider* provider = background::known_provider(memory.adding);
    Element card =
        ui::column().gap(14).padding(18).radius(16).fill(theme.surface_low).border(1, theme.tint_faint);
    card.add(ui::text(provider ? std::string(provider->label) : translate("Your own server"))
                 .text_size(15, 20)
                 .weight(ui::Weight::semibold));
    if (!provider) {
        card.add(field("Name", memory.name, cx));
        card.add(field("Address", memory.url, cx));
    }
    if (!provider || provider->needs_key()) card.add(field("API key", memory.key, cx));
    if (!provider || !provider->base_url.empty()) card.add(field("Model", memory.model, cx));
    if (!memory.error.empty()) card.add(ui::text(memory.error).text_size(12.5f, 18).colour(theme.red));
    if (memory.settings_damaged)
        card.add(ui::row().child(
            ui::text_button("settings-aside", translate("Keep it among the backups and begin a new one"),
                            false, theme)
                .on_click(cx.listen([](MainWindow& in, Cx& now) { begin_new_settings(in, now); }))));
    // Only the key is wiped at once; the other fields are emptied when a form is next opened.
    auto cancel = cx.listen([](MainWindow& in, Cx& now) {
        in.memory.of<ConnectMemory>().adding.clear();
        in.memory.of<ConnectMemory>().key.cell().value.clear();
        now.notify();
    });
    card.add(ui::row()
                 .gap(8)
                 .justify(ui::Justify::end)
                 .child(ui::text_button("provider-cancel", translate("Cancel"), false, theme)
                            .on_click(std::move(cancel)))
                 .child(ui::text_button("provider-save", translate("Connect"), true, theme)
                            .on_click(cx.listen([](MainWindow& in, Cx& now) { finish_adding(in, now); }))));
    // The name carries the chosen id, so the forms of two providers don't share one fade.
    return ui::fade_in(std::move(card), "provider-form-" + memory.adding, 6);
}

// Its own where one is carried: that of "moonshot-cn" is "moonshot".
std::string provider_icon(const background::KnownProvider& provider) {
    // Without a dash find gives npos, and substr then keeps the whole id.
    std::string name = "providers/" + std::string(provider.id.substr(0, provider.id.find('-')));
    if (!asset("icons/" + name + ".svg").empty()) return name;
    // With no icon of its own, a provider that needs a key gets the cloud and one without a key
    // the laptop.
    return provider.needs_key() ? "cloud" : "laptop";
}

Element choice(Cx& cx, std::string_view id, std::string label, std::string_view icon) {
    const Theme& theme = cx.theme();
    return ui::row()
        .id("connect", id)
        .height(36)
        .padding(14, 0)
        .gap(8)
        .align(ui::Align::center)
        .radius(12)
        .fill(theme.surface)
        .hover({.fill = theme.surface_high})
        .cursor(ui::Cursor::hand)
        .text_size(13)
        .colour(theme.text_soft)
        .on_click(cx.listen([id = std::string(id)](MainWindow& in, Cx& now) { begin_adding(in, now, id); }))
        .child(ui::icon(icon, 14, theme.text_muted))
        .child(ui::text(std::move(label)));
}

// The best known ones; all others, with a search, when they are asked for.
Element choices(MainWindow& window, Cx& cx, ui::Justify place) {
    const bool all = window.memory.of<ConnectMemory>().all_providers;
    // Left empty in the short list. An empty string is contained in any text, so the filter below
    // then lets everything through.
    const std::string wanted =
        all ? lower_case(trim(window.memory.of<ConnectMemory>().provider_search->text())) : "";
    Element list = ui::row().wrap().gap(8).justify(place);
    size_t shown = 0;
    for (const background::KnownProvider& provider : background::known_providers()) {
        // The form can't sign in, so a provider that offers signing in and takes no key is left
        // out.
        if (!background::is_offered(provider) || (provider.signs_in() && !provider.needs_key())) continue;
        // Counts the providers shown, not those looked at, so the ones passed over above don't
        // shorten the list of twelve.
        if (!all && shown == kFirstProviders) break;
        // A match in either the label or the id is enough. The search is in lower case and so is
        // the label for this test, but the id is compared as it stands.
        if (!lower_case(provider.label).contains(wanted) && !provider.id.contains(wanted)) continue;
        list.add(choice(cx, provider.id, std::string(provider.label), provider_icon(provider)));
        ++shown;
    }
    // Added after the loop, so it is offered even when the search matches nothing.
    list.add(choice(cx, kCustom, translate("Your own server"), "server"));
    if (!all)
        list.add(ui::row()
                     .id("all-providers")
                     .height(36)
                     .padding(10, 0)
                     .centred()
                     .cursor(ui::Cursor::hand)
                     .text_size(13)
                     .colour(cx.theme().text_muted)
                     .hover({.text = cx.theme().text})
                     .on_click(cx.listen([](MainWindow& in, Cx& now) {
                         in.memory.of<ConnectMemory>().all_providers = true;
                         if (auto on = now.window())
                             on->focus(in.memory.of<ConnectMemory>().provider_search->focus);
                         now.notify();
                     }))
                     .child(ui::text(translate("More providers"))));
    Element column = ui::column().gap(12);
    if (all)
        column.add(ui::text_field_box(ui::text_input(window.memory.of<ConnectMemory>().provider_search, cx),
                                      cx.theme()));
    return std::move(column).child(std::move(list));
}

}  // namespace

void connect_first_provider(MainWindow& window, Cx& cx) {
    auto& memory = window.memory.of<ConnectMemory>();
    // The search text is read while the list is drawn, so typing has to bring about a redraw to
    // filter it.
    window.subscriptions.push_back(
        cx.observe(memory.provider_search, [](MainWindow&, Cx& now) { now.notify(); }));
    // Enter in any of the form's four fields does the same as the Connect button.
    for (const auto* input : {&memory.name, &memory.url, &memory.key, &memory.model})
        window.subscriptions.push_back(cx.subscribe<ui::Submitted>(
            *input, [](MainWindow& in, Cx& now, const ui::Submitted&) { finish_adding(in, now); }));
}

Element connect_page(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    // Grows with the window up to 600 and is rigid, so a long list scrolls in the outer column and
    // isn't squeezed.
    Element page = ui::column().width(ui::percent(100)).max_width(600).gap(22).rigid();
    page.add(ui::column()
                 .gap(8)
                 .align(ui::Align::center)
                 .child(ui::text(translate("Welcome to Zelk")).text_size(26, 34).weight(ui::Weight::semibold))
                 .child(ui::text(translate("Choose who runs the model. Your key stays on this machine."))
                            .text_size(14, 21)
                            .colour(theme.text_muted)));
    page.add(window.memory.of<ConnectMemory>().adding.empty() ? choices(window, cx, ui::Justify::center)
                                                              : form(window, cx));
    return ui::column()
        .id("connect-page")
        .fill_rest()
        .centred()
        .padding(32, 16)
        .scroll_y(window.memory.of<ConnectMemory>().scroll)
        .child(std::move(page));
}

}  // namespace zelk::app
