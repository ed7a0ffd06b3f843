/*
 * Shows the providers as cards to choose from, and under them what came of the last click: a
 * message or a field for a key. Each time it is built, offers() makes the list anew from the
 * settings and from the agent programs that were found, and a click hands its offer to connect(),
 * which takes the way that the offer names. What lasts between frames lies in the window's memory,
 * most of it in ProvidersMemory, so the cards keep nothing themselves.
 */
#include <algorithm>

#include "app/onboarding/pages.h"
#include "app/parts/main_window.h"
#include "app/parts/outcome.h"
#include "app/parts/settings_memory.h"
#include "app/settings/agent_cli_rows.h"
#include "app/settings/provider_row.h"
#include "app/settings/providers_page.h"
#include "background/cli_bridge/cli_kind.h"
#include "background/providers/model_words.h"
#include "background/sign_ins/sign_in.h"
#include "base/contains.h"
#include "base/sync/deadline.h"
#include "base/text/interface_language.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using background::ConfiguredProvider, background::KnownProvider;
using ui::Element, ui::Theme;

// The best known ones of each kind; the settings have all.
constexpr std::string_view kOffered[] = {"codex",     "grok",   "copilot",      "openrouter",
                                         "anthropic", "gemini", "deepseek",     "mistral",
                                         "groq",      "cohere", "ollama-local", "lmstudio"};

// `way` decides what connect() does and which words about() finds, though `connected` comes first
// for the words. The strings are copies, since a card's click handler outlives the list it came
// from.
struct Offer {
    std::string id, label;
    enum class Way : uint8_t { program, sign_in, key, local } way{};
    bool connected = false;
};

// The order here is the order of the cards: agent programs, then kOffered.
std::vector<Offer> offers(const MainWindow& window) {
    const auto& configured = window.memory.of<SettingsMemory>().providers;
    std::vector<Offer> all;
    // Agent programs come first: who has one needs nothing else.
    const auto& programs = window.memory.of<AgentCliMemory>().status;
    for (const background::CliNames& cli : background::kCliNames) {
        // For a program, being in the settings is enough to count as connected. The providers
        // below must also be able to begin a turn.
        const bool connected = contains(configured, cli.family, &ConfiguredProvider::id);
        const auto status = programs.find(cli.program);
        if (connected || (status != programs.end() && status->second.signed_in))
            all.push_back({std::string(cli.family), std::string(cli.label), Offer::Way::program, connected});
    }
    for (std::string_view id : kOffered) {
        auto own = std::ranges::find(configured, id, &ConfiguredProvider::id);
        // Stands in the settings, but isn't ready and can't be signed in to here: the provider
        // that key_instead() names takes its place, as xai does for grok. It has to be looked up
        // again, because `own` still points to the old one.
        if (own != configured.end() && !own->ready && !background::can_sign_in(id)) {
            id = key_instead(id);
            own = std::ranges::find(configured, id, &ConfiguredProvider::id);
        }
        const KnownProvider* known = background::known_provider(id);
        // After this, one that isn't known is surely in the settings, which is what lets the label
        // below be read from `own`.
        if (!known && own == configured.end()) continue;
        // These have no key that people could paste.
        if ((id == "codex" || id == "copilot") && !background::can_sign_in(id)) continue;
        Offer offer{.id = std::string(id), .label = std::string(known ? known->name() : own->label)};
        // can_begin() and not merely being there: a saved key for which no model was found doesn't
        // count as connected.
        offer.connected = own != configured.end() && own->can_begin();
        if (!known || known->signs_in())
            offer.way = background::can_sign_in(id) ? Offer::Way::sign_in : Offer::Way::key;
        else
            offer.way = known->needs_key() ? Offer::Way::key : Offer::Way::local;
        all.push_back(std::move(offer));
    }
    return all;
}

// First puts away what an earlier click left, its message, its search for a model and its key
// field, so that what stands under the cards belongs to this one. Sign-ins and keys are passed on
// even if the provider is connected already.
void connect(MainWindow& window, Cx& cx, const Offer& offer) {
    clear_outcome(window);
    window.memory.of<ProvidersMemory>().trying.detach();
    close_key_editor(window);
    // The offer has the family as its id, but the connection is made by the name of the program.
    if (offer.way == Offer::Way::program)
        for (const background::CliNames& cli : background::kCliNames)
            if (cli.family == offer.id) return connect_agent_cli(window, cx, cli.program);
    if (offer.way == Offer::Way::sign_in) return start_sign_in(window, cx, offer.id, offer.label);
    if (offer.way == Offer::Way::key) return write_key_of(window, cx, offer.id);
    // Only local servers get this far. One that is in the settings but can't begin is asked for
    // its models again, not added a second time.
    if (!offer.connected &&
        contains(window.memory.of<SettingsMemory>().providers, offer.id, &ConfiguredProvider::id))
        return look_for_model(window, cx, offer.id, true);
    // A connected one only has to be chosen. Whichever it was, a model is looked for only if that
    // worked, so the message of a failure stays.
    const auto added =
        offer.connected ? background::choose_provider(offer.id) : background::add_known_provider(offer.id);
    show_engine_outcome(window, added, "Provider added"_t);
    if (added) look_for_model(window, cx, offer.id);
    cx.notify();
}

// Turns once in 0.9 seconds, in steps that are drawn only once.
Element spinner(Cx& cx, float size) {
    constexpr int kTurnMs = 900, kSteps = 30;
    Element icon = ui::icon("loading", size, cx.theme().text);
    // Without motion the icon stands still and no further frame is asked for.
    if (!cx.motion()) return icon;
    cx.next_frame();
    // Whole numbers up to the float, which makes the steps: 30 of them, 12 degrees and 30 ms each.
    // At 450 ms it is step 15, which is 180 degrees.
    icon.shows<ui::Icon>()->turned = float(monotonic_ms() % kTurnMs * kSteps / kTurnMs) * 360 / kSteps;
    return icon;
}

Phrase about(const Offer& offer) {
    if (offer.connected) return "Connected"_t;
    switch (offer.way) {
        case Offer::Way::program: return "Use this computer's sign-in"_t;
        case Offer::Way::sign_in: return "Sign in"_t;
        case Offer::Way::key: return "Paste an API key"_t;
        // Leaves the switch for the words below it, so that each path returns some.
        case Offer::Way::local: break;
    }
    return "Runs on this computer"_t;
}

// `large`: there is room for larger words.
Element card(MainWindow& window, Cx& cx, const Offer& offer, bool tall, bool large) {
    const Theme& theme = cx.theme();
    const bool busy = window.memory.of<ProvidersMemory>().signing_in == offer.id,
               writes = window.memory.of<ProvidersMemory>().key_of == offer.id;
    const float mark = large ? 38 : 30;
    const std::string maker = background::maker_icon(offer.id, "");
    // A box of fixed size, so the words beside it don't move when the spinner takes the icon's
    // place.
    Element icon = ui::row().size(mark, mark).rigid().centred();
    icon.add(busy ? spinner(cx, 30) : ui::icon(maker.empty() ? "cube" : maker, mark - 6, theme.text));
    Element row = ui::row()
                      .id("ob-p-" + offer.id)
                      .fill_rest()
                      .height(tall ? 88 : 70)
                      .padding(large ? 14 : 12, 0)
                      .gap(large ? 12 : 9)
                      .align(ui::Align::center)
                      .radius(18)
                      .fill(offer.connected || writes ? theme.text.faded(0.16f) : theme.tint_faint)
                      .child(std::move(icon))
                      .child(ui::column()
                                 .fill_rest()
                                 .gap(1)
                                 .child(ui::text(offer.label)
                                            .ellipsis()
                                            .text_size(large ? 16.5f : 15.f, 22)
                                            .weight(ui::Weight::semibold))
                                 .child(ui::text(translate(about(offer)))
                                            .max_lines(2)
                                            .text_size(large ? 12.5f : 12.f, 18)
                                            .weight(ui::Weight::medium)
                                            .colour(theme.text.faded(0.74f))));
    // While the sign-in runs the card has no click handler, so a second click can't begin another.
    if (busy) return row;
    return std::move(row)
        .cursor(ui::Cursor::hand)
        .hover({.fill = theme.text.faded(0.12f)})
        .on_click(cx.listen([offer](MainWindow& in, Cx& now) { connect(in, now, offer); }));
}

// What is typed lies in ProvidersMemory and not in the panel, which is built anew for every frame.
Element key_panel(MainWindow& window, Cx& cx, const Offer& offer) {
    const Theme& theme = cx.theme();
    auto big = [&](std::string id, Phrase label, bool primary) {
        return ui::text_button(std::move(id), translate(label), primary, theme).height(36).padding(16, 0);
    };
    return ui::column()
        .gap(8)
        .child(ui::text(translate("API key for {name}", {{"name", offer.label}}))
                   .text_size(13, 18)
                   .weight(ui::Weight::medium))
        .child(
            ui::row()
                .gap(8)
                .align(ui::Align::center)
                .child(ui::text_field_box(ui::text_input(window.memory.of<ProvidersMemory>().key, cx), theme)
                           .fill_rest())
                .child(big("ob-key-save", "Save"_t, true).on_click(cx.listen(save_written_key)))
                .child(
                    big("ob-key-cancel", "Cancel"_t, false).on_click(cx.listen([](MainWindow& in, Cx& now) {
                        close_key_editor(in);
                        now.notify();
                    }))));
}

}  // namespace

Element provider_grid(MainWindow& window, Cx& cx, float width, bool tall) {
    const Theme& theme = cx.theme();
    const int columns = width > 560 ? 3 : 2;
    // Three columns of 720 have 240 each and get the larger words; at 600 they have only 200 and
    // don't.
    const bool large = tall && width / float(columns) > 230;
    look_for_agent_clis(window, cx);
    const std::vector<Offer> all = offers(window);
    Element grid = ui::column().gap(8);
    for (size_t first = 0; first < all.size(); first += size_t(columns)) {
        Element line = ui::row().gap(8);
        // Runs to the full number of columns. Empty rows take the free places, as otherwise the
        // last cards would be wider than those above.
        for (size_t i = first; i < first + size_t(columns); ++i)
            line.add(i < all.size() ? card(window, cx, all[i], tall, large) : ui::row().fill_rest());
        grid.add(std::move(line));
    }
    Element body = ui::column().gap(14);
    if (window.memory.of<SettingsMemory>().damaged) body.add(damaged_settings(cx).margin(0));
    body.add(std::move(grid));
    if (const auto& said = shown_outcome(window)) {
        const ui::Colour colour = said->failed ? theme.red : theme.green();
        body.add(ui::row()
                     .id("ob-notice")
                     .gap(8)
                     .align(ui::Align::center)
                     .child(ui::icon(said->failed ? "alert" : "info", 16, colour))
                     .child(ui::text(said->text).text_size(13, 18).shrink(1).min_width(0)));
    }
    // A key field opened for a provider that has no card here isn't shown.
    const auto open = std::ranges::find(all, window.memory.of<ProvidersMemory>().key_of, &Offer::id);
    if (open != all.end()) body.add(key_panel(window, cx, *open));

    // What comes there is meant to be seen.
    auto& memory = window.memory.of<OnboardingMemory>();
    // Scrolls down only when this text changes. If it did so in each frame, nobody could scroll
    // back up. An empty one is remembered too, so the same message scrolls again once it had gone.
    std::string below = window.memory.of<ProvidersMemory>().key_of;
    if (const auto& said = shown_outcome(window)) below += "\n" + said->text;
    if (below != memory.below_providers && !below.empty()) memory.scroll.to_end();
    memory.below_providers = std::move(below);
    return body;
}

}  // namespace zelk::app
