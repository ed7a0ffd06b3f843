#include "app/settings/providers_page.h"

#include <algorithm>

#include "app/assets/assets.h"
#include "app/config/letters.h"
#include "app/settings/blocks.h"
#include "app/state/page.h"
#include "app/state/threads.h"
#include "app/window/main_window.h"
#include "base/error_words.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "engine/config/write_settings.h"
#include "ui/widgets/motion.h"
#include "ui/widgets/widgets.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

constexpr std::string_view kCustom = "custom";
constexpr size_t kFirstProviders = 12;

std::string typed(const ui::Entity<ui::TextInput>& input) { return std::string(input->text()); }

void begin_adding(MainWindow& window, Cx& cx, std::string id) {
    SettingsMemory& form = window.memory.of<SettingsMemory>();
    const background::KnownProvider* provider = background::known_provider(id);
    for (const auto* input : {&form.name, &form.url, &form.key, &form.model}) input->cell().value.clear();
    if (provider) form.model.cell().value.set_text(std::string(provider->model));
    form.adding = std::move(id);
    form.error.clear();
    form.settings_damaged = false;
    const auto& first = !provider ? form.name : provider->needs_key ? form.key : form.model;
    if (auto on = cx.window()) on->focus(first->focus);
    cx.notify();
}

void finish_adding(MainWindow& window, Cx& cx) {
    SettingsMemory& form = window.memory.of<SettingsMemory>();
    form.settings_damaged = false;
    background::NewProvider provider{.model = typed(form.model), .key = typed(form.key)};
    if (const background::KnownProvider* chosen = background::known_provider(form.adding)) {
        provider.id = chosen->id, provider.base_url = chosen->base_url, provider.messages = chosen->messages;
        if (chosen->needs_key && provider.key.empty()) {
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
    form.key.cell().value.clear();
    form.adding.clear();
    window.app.provider_missing = false;
    read_providers(window);
    renew_new_task(window.app);  // engines read the settings when they start
    window.app.focus_composer = window.app.page_over.kind == Page::Kind::task;
    cx.notify();
}

void begin_new_settings(MainWindow& window, Cx& cx) {
    auto aside = config::set_settings_aside();
    if (aside) return finish_adding(window, cx);
    window.memory.of<SettingsMemory>().error = error_notice(aside.error().name);
    cx.notify();
}

Element field(std::string_view label, const ui::Entity<ui::TextInput>& input, Cx& cx) {
    const Theme& theme = cx.theme();
    return ui::column()
        .gap(6)
        .child(ui::text(translate(label)).text_size(12).colour(theme.text_muted))
        .child(ui::text_field_box(ui::text_input(input, cx), theme));
}

Element form(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    SettingsMemory& memory = window.memory.of<SettingsMemory>();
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
    if (!provider || provider->needs_key) card.add(field("API key", memory.key, cx));
    if (!provider || !provider->base_url.empty()) card.add(field("Model", memory.model, cx));
    if (!memory.error.empty()) card.add(ui::text(memory.error).text_size(12.5f, 18).colour(theme.red));
    if (memory.settings_damaged)
        card.add(ui::row().child(
            ui::text_button("settings-aside", translate("Keep it among the backups and begin a new one"),
                            false, theme)
                .on_click(cx.listen([](MainWindow& in, Cx& now) { begin_new_settings(in, now); }))));
    auto cancel = cx.listen([](MainWindow& in, Cx& now) {
        in.memory.of<SettingsMemory>().adding.clear();
        in.memory.of<SettingsMemory>().key.cell().value.clear();
        now.notify();
    });
    card.add(ui::row()
                 .gap(8)
                 .justify(ui::Justify::end)
                 .child(ui::text_button("provider-cancel", translate("Cancel"), false, theme)
                            .on_click(std::move(cancel)))
                 .child(ui::text_button("provider-save", translate("Connect"), true, theme)
                            .on_click(cx.listen([](MainWindow& in, Cx& now) { finish_adding(in, now); }))));
    return ui::fade_in(std::move(card), "provider-form-" + memory.adding, 6);
}

// Its own where one is carried: that of "moonshot-cn" is "moonshot".
std::string provider_icon(const background::KnownProvider& provider) {
    std::string name = "providers/" + std::string(provider.id.substr(0, provider.id.find('-')));
    if (!asset("icons/" + name + ".svg").empty()) return name;
    return provider.needs_key ? "cloud" : "laptop";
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
    const bool all = window.memory.of<SettingsMemory>().all_providers;
    const std::string wanted =
        all ? lower_case(trim(window.memory.of<SettingsMemory>().provider_search->text())) : "";
    Element list = ui::row().wrap().gap(8).justify(place);
    size_t shown = 0;
    for (const background::KnownProvider& provider : background::known_providers()) {
        if (!background::is_offered(provider)) continue;
        if (!all && shown == kFirstProviders) break;
        if (!lower_case(provider.label).contains(wanted) && !provider.id.contains(wanted)) continue;
        list.add(choice(cx, provider.id, std::string(provider.label), provider_icon(provider)));
        ++shown;
    }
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
                         in.memory.of<SettingsMemory>().all_providers = true;
                         if (auto on = now.window())
                             on->focus(in.memory.of<SettingsMemory>().provider_search->focus);
                         now.notify();
                     }))
                     .child(ui::text(translate("More providers"))));
    Element column = ui::column().gap(12);
    if (all)
        column.add(ui::text_field_box(ui::text_input(window.memory.of<SettingsMemory>().provider_search, cx),
                                      cx.theme()));
    return std::move(column).child(std::move(list));
}

// New engines read the settings: the one that waits for the next task is replaced.
void after_change(MainWindow& window, const Result<void>& changed) {
    if (!changed) window.app.notice = translate(changed.error().text);
    read_providers(window);
    renew_new_task(window.app);
}

// Its key goes with it: the first click asks, the second removes.
Element remove_button(Cx& cx, const std::string& id, bool armed) {
    const Theme& theme = cx.theme();
    Element button =
        armed ? ui::text_button("rm-provider-" + id, translate("Remove?"), false, theme)
                    .fill(theme.red.faded(0.14f))
                    .hover({.fill = theme.red.faded(0.22f)})
                    .colour(theme.red)
              : ui::icon_button("rm-provider-" + id, "trash", 14, theme).tooltip(translate("Remove"));
    if (armed)
        button = std::move(button).on_press_outside(cx.listen([](MainWindow& in, Cx& now) {
            in.open_menu.clear();
            now.notify();
        }));
    return std::move(button).on_click(
        cx.listen([id, armed](MainWindow& in, Cx& now, ui::PointerEvent& event) {
            event.stop();
            const bool removes = armed && event.clicks < 2;  // a double click only asks
            in.open_menu = removes ? "" : "remove:" + id;
            if (removes) after_change(in, background::remove_provider(id));
            now.notify();
        }));
}

Element provider_row(Cx& cx, const background::ConfiguredProvider& provider, bool removes) {
    const Theme& theme = cx.theme();
    std::string detail = provider.model.empty() ? provider.base_url : provider.model;
    Element names = ui::column().fill_rest().child(
        ui::text(provider.label).text_size(13.5f, 20).weight(ui::Weight::medium));
    if (!detail.empty())
        names.add(ui::text(std::move(detail)).ellipsis().text_size(12, 18).colour(theme.text_muted));
    Element row = ui::row()
                      .id("provider", provider.id)
                      .padding(0, 12)
                      .gap(12)
                      .align(ui::Align::center)
                      .child(ui::icon(provider.chosen ? "success" : "circle", 15,
                                      provider.chosen ? theme.green() : theme.text_faint))
                      .child(std::move(names))
                      .child(ui::text(provider.key_hint).mono().text_size(12).colour(theme.text_faint));
    if (!provider.chosen)
        row = std::move(row)
                  .cursor(ui::Cursor::hand)
                  .hover({.opacity = 0.85f})
                  .tooltip(translate("Use for new tasks"))
                  .on_click(cx.listen([id = provider.id](MainWindow& in, Cx& now) {
                      after_change(in, background::choose_provider(id));
                      now.notify();
                  }));
    if (provider.removable) row.add(remove_button(cx, provider.id, removes));
    return row;
}

}  // namespace

void read_providers(MainWindow& window) {
    window.memory.of<SettingsMemory>().providers = background::configured_providers();
    window.memory.of<SettingsMemory>().ready = background::has_provider();
}

void connect_providers(MainWindow& window, Cx& cx) {
    read_providers(window);
    window.subscriptions.push_back(cx.observe(window.memory.of<SettingsMemory>().provider_search,
                                              [](MainWindow&, Cx& now) { now.notify(); }));
    for (const auto* input :
         {&window.memory.of<SettingsMemory>().name, &window.memory.of<SettingsMemory>().url,
          &window.memory.of<SettingsMemory>().key, &window.memory.of<SettingsMemory>().model})
        window.subscriptions.push_back(cx.subscribe<ui::Submitted>(
            *input, [](MainWindow& in, Cx& now, const ui::Submitted&) { finish_adding(in, now); }));
}

Element providers_page(MainWindow& window, Cx& cx) {
    SettingsMemory& memory = window.memory.of<SettingsMemory>();
    std::vector<Element> rows;
    for (const background::ConfiguredProvider& provider : memory.providers)
        rows.push_back(provider_row(cx, provider, window.open_menu == "remove:" + provider.id));
    Element page = ui::column().child(settings_header(
        "Providers", "Connect accounts or add API keys. Keys stay on this device.", cx.theme()));
    if (!rows.empty()) page.add(settings_section("Your providers", std::move(rows), cx.theme()));
    return std::move(page).child(memory.adding.empty() ? choices(window, cx, ui::Justify::start)
                                                       : form(window, cx));
}

Element connect_page(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    Element page = ui::column().width(ui::percent(100)).max_width(600).gap(22).rigid();
    page.add(ui::column()
                 .gap(8)
                 .align(ui::Align::center)
                 .child(ui::text(translate("Welcome to Zelk")).text_size(26, 34).weight(ui::Weight::semibold))
                 .child(ui::text(translate("Choose who runs the model. Your key stays on this machine."))
                            .text_size(14, 21)
                            .colour(theme.text_muted)));
    page.add(window.memory.of<SettingsMemory>().adding.empty() ? choices(window, cx, ui::Justify::center)
                                                               : form(window, cx));
    return ui::column()
        .id("connect-page")
        .fill_rest()
        .centred()
        .padding(32, 16)
        .scroll_y(window.memory.of<SettingsMemory>().scroll)
        .child(std::move(page));
}

}  // namespace zelk::app
