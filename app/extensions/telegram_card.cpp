#include "app/extensions/extensions.h"
#include "app/parts/blocks.h"
#include "app/parts/outcome.h"
#include "app/state/app.h"
#include "background/telegram/bot_api.h"
#include "background/telegram/bot_process.h"
#include "base/contains.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/letters.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using background::TelegramBot, background::TelegramSettings;
using ui::Element, ui::Theme;

struct TelegramMemory {
    bool open = false, allow_all = false, all_models = true;
    bool busy = false;  // the service is asked
    ui::Entity<ui::TextInput> token =
                                  ui::make_text_input({.placeholder = Phrase("123456:ABC…"), .masked = true}),
                              owner = ui::make_text_input({.placeholder = Phrase("123456789")}),
                              models = ui::make_text_input({.placeholder = "Search models"_t});
    std::vector<std::string> chosen;  // models that the bot offers

    TelegramMemory() {
        const auto saved = background::read_telegram_settings();
        if (!saved) return;
        token.cell().value.set_text(saved->token);
        owner.cell().value.set_text(saved->owner);
        allow_all = saved->allow_all;
        all_models = saved->all_models;
        for (std::string_view model : split(saved->models, ','))
            if (!trim(model).empty()) chosen.emplace_back(trim(model));
    }
};

TelegramSettings settings_of(const TelegramMemory& memory, bool enabled) {
    return {.token = std::string(trim_white_space(memory.token->text())),
            .owner = std::string(trim_white_space(memory.owner->text())),
            .models = memory.all_models ? "" : join(memory.chosen, ","),
            .allow_all = memory.allow_all,
            .all_models = memory.all_models,
            .enabled = enabled};
}

// What the bot is told, and what is kept, change together, beside the UI thread.
void apply(MainWindow& window, Cx& cx, TelegramSettings settings, Phrase success) {
    clear_outcome(window);
    window.memory.of<TelegramMemory>().busy = true;
    cx.run(
          [settings = std::move(settings), store = window.store](const Cancel& stop) -> Result<void> {
              if (settings.enabled) {
                  // Without a network the bot waits for one; a token that nobody knows would never work.
                  const auto me = background::TelegramApi(settings.token).call("getMe", "{}", stop);
                  if (!me && me.error() != "TelegramUnreachable") return std::unexpected(me.error());
              }
              TRY(background::save_telegram_settings(settings));
              if (settings.enabled) return TelegramBot::of_window().start(*store, settings);
              TelegramBot::of_window().stop();
              return {};
          },
          [success](MainWindow& in, Cx& now, const Result<void>& done) {
              in.memory.of<TelegramMemory>().busy = false;
              show_outcome(in, done, success);
              now.notify();
          })
        .detach();
    cx.notify();
}

void start(MainWindow& window, Cx& cx) {
    const auto& memory = window.memory.of<TelegramMemory>();
    if (memory.busy) return;
    TelegramSettings settings = settings_of(memory, true);
    const bool has_token = background::TelegramApi::is_token(settings.token);
    if (!has_token || background::telegram_owner(settings.owner) == 0) {
        show_outcome(window, fail("BadSettings", has_token ? "Enter your numeric Telegram user ID"_t
                                                           : "Enter a valid bot token from @BotFather"_t));
        return cx.notify();
    }
    (void)window.store->set_text("telegram_owner", settings.owner);
    (void)window.store->set_text("telegram_models", settings.models);
    (void)window.store->set_flag("telegram_allow_all", settings.allow_all);
    apply(window, cx, std::move(settings),
          "The Telegram bot runs until this window closes. What you text over two minutes before it starts "
          "again is dropped."_t);
}

void stop(MainWindow& window, Cx& cx) {
    apply(window, cx, settings_of(window.memory.of<TelegramMemory>(), false), "Telegram bot stopped"_t);
}

Element labelled(Phrase label, Element field, const Theme& theme) {
    return ui::column()
        .gap(6)
        .rigid()
        .child(ui::text(translate(label))
                   .text_size(12.5f, 18)
                   .weight(ui::Weight::medium)
                   .colour(theme.text_muted))
        .child(std::move(field));
}

Element switch_line(Cx& cx, std::string id, Phrase label, bool TelegramMemory::* flag, bool on) {
    const Theme& theme = cx.theme();
    return settings_row(
        translate(label), {},
        ui::toggle_switch(std::move(id), on, theme).on_click(cx.listen([flag](MainWindow& in, Cx& now) {
            auto& memory = in.memory.of<TelegramMemory>();
            memory.*flag = !(memory.*flag);
            now.notify();
        })),
        theme);
}

Element models(const MainWindow& window, Cx& cx, const TelegramMemory& memory) {
    constexpr size_t kMost = 8;
    const Theme& theme = cx.theme();
    const std::string words = lower_ascii(trim_white_space(memory.models->text()));
    Element list = ui::column().gap(1);
    const ConfigOption* option = find_option(shown_options(window.app), "model");
    for (const ConfigChoice& choice : option ? option->choices : std::vector<ConfigChoice>()) {
        if (list.children.size() == kMost) break;
        if (!lower_ascii(choice.value).contains(words)) continue;
        const bool on = contains(memory.chosen, choice.value);
        list.add(ui::menu_row("tg-model/" + choice.value, choice.value, on, theme)
                     .on_click(cx.listen([model = choice.value, on](MainWindow& in, Cx& now) {
                         auto& chosen = in.memory.of<TelegramMemory>().chosen;
                         if (on)
                             std::erase(chosen, model);
                         else
                             chosen.push_back(model);
                         now.notify();
                     })));
    }
    if (list.children.empty()) list.add(settings_hint(translate("Nothing matches"), theme));
    return labelled("Allowed models"_t,
                    ui::column().gap(6).child(settings_field(memory.models, cx)).child(std::move(list)),
                    theme);
}

Element panel(MainWindow& window, Cx& cx, bool running) {
    const Theme& theme = cx.theme();
    const auto& memory = window.memory.of<TelegramMemory>();
    Element all = ui::column().id("tg-panel").gap(14).padding(ui::Edges{0, 6, 0, 18});
    all.add(
        ui::text(translate("Create a bot with @BotFather, then enter your token and numeric Telegram user ID "
                           "(from @userinfobot)."))
            .text_size(12.5f, 18)
            .colour(theme.text_muted));
    all.add(labelled("Bot token"_t, settings_field(memory.token, cx), theme));
    all.add(labelled("Your Telegram user ID"_t, settings_field(memory.owner, cx), theme));
    all.add(switch_line(cx, "tg-all-models", "Allow all models"_t, &TelegramMemory::all_models,
                        memory.all_models));
    if (!memory.all_models) all.add(models(window, cx, memory));
    all.add(switch_line(cx, "tg-allow-all", "Allow all tool actions (else sensitive ones are blocked)"_t,
                        &TelegramMemory::allow_all, memory.allow_all));
    Element buttons = ui::row().gap(8).align(ui::Align::center);
    buttons.add(ui::text_button("tg-start",
                                translate(memory.busy ? "Connecting"_t
                                          : running   ? "Restart bot"_t
                                                      : "Start bot"_t),
                                !memory.busy, theme)
                    .on_click(cx.listen(start)));
    if (running)
        buttons.add(ui::text_button("tg-stop", translate("Stop"), false, theme).on_click(cx.listen(stop)));
    buttons.add(
        text_action("tg-hide", translate("Close"), theme).on_click(cx.listen([](MainWindow& in, Cx& now) {
            in.memory.of<TelegramMemory>().open = false;
            now.notify();
        })));
    return std::move(all).child(std::move(buttons));
}

}  // namespace

Element telegram_card(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    const bool running = TelegramBot::of_window().is_running(),
               open = window.memory.of<TelegramMemory>().open;
    Element control = ui::row().gap(10).align(ui::Align::center);
    if (running) control.add(ui::text(translate("Running")).text_size(12.5f, 18).colour(theme.green()));
    control.add(ui::text_button("telegram-setup",
                                translate(open      ? "Hide"_t
                                          : running ? "Manage"_t
                                                    : "Set up"_t),
                                !running && !open, theme)
                    .on_click(cx.listen([](MainWindow& in, Cx& now) {
                        auto& memory = in.memory.of<TelegramMemory>();
                        memory.open = !memory.open;
                        now.notify();
                    })));
    std::vector<Element> rows;
    rows.push_back(settings_icon_row(
        "brands/telegram", translate("Telegram Bot"),
        translate(running ? "Bot running in background"_t : "Private bot · set up right here"_t), "",
        std::move(control), theme));
    if (open) rows.push_back(panel(window, cx, running));
    return settings_section("Text your agent"_t, std::move(rows), theme);
}

}  // namespace zelk::app
