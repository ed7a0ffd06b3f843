/*
 * Builds the settings page for how the agent runs: its budget per turn, compaction, reasoning
 * effort, media models and limits. runtime_page puts the sections together from the small builders
 * above it, which read the kept value, mark it in a track of choices and hand over a callback that
 * saves the one clicked. Most choices go to the window's store, but the compaction threshold goes
 * to the engine's own settings and is read back from there. The callbacks show the outcome of the
 * write, whether it worked or failed.
 */
#include <algorithm>

#include "app/chat/option_menus.h"
#include "app/parts/blocks.h"
#include "app/parts/main_window.h"
#include "app/parts/outcome.h"
#include "app/settings/pages.h"
#include "background/engine/engine_files.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "engine/config/write_settings.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

// One choice of the run budget: id is both what the store keeps and the id of the button, so
// changing it would orphan a saved choice.
struct RunBudget {
    std::string_view id;
    Phrase label, about;
};
constexpr RunBudget kBudgets[] = {
    {"quick", "Quick"_t, "6 steps and 32k estimated input tokens per turn."_t},
    {"focused", "Focused"_t, "16 steps and 128k estimated input tokens per turn."_t},
    {"standard", "Standard"_t, "No step limit and no input token limit per turn."_t}};

Element run_budget(MainWindow& window, Cx& cx) {
    const std::string chosen = window.store->text("run_budget");
    // Starts from the text for Standard, found by its place in the table, so an empty or unknown
    // stored value is described as having no limits. Reordering kBudgets means changing this
    // index.
    std::string about = translate(kBudgets[2].about);
    std::vector<SettingsChoice> budgets;
    for (const RunBudget& budget : kBudgets) {
        budgets.push_back({std::string(budget.id), std::string(budget.id), translate(budget.label)});
        if (budget.id == chosen) about = translate(budget.about);
    }
    return preference_row(
        window, cx, {.key = "run_budget", .about = std::move(about)},
        choice_track(cx, budgets, chosen, [](MainWindow& in, Cx&, const std::string& budget) {
            show_engine_outcome(in, in.store->set_text("run_budget", budget),
                                "Run budget saved. Restart Zelk to apply it to all chats."_t);
        }));
}

void save_compaction(MainWindow& window, Cx&, const std::string& percent) {
    // This one setting is written to the engine's settings and not to the store. The number can be
    // parsed without a check because percent comes only from the fixed choices in compaction.
    config::UserChange change;
    change.set("auto_compact_percent", std::stoi(percent));
    auto written = config::write_settings(change);
    // The write returns another kind of result than the outcome takes, so success becomes an empty
    // one and an error is passed on as it is.
    show_engine_outcome(window, written ? Result<void>() : std::unexpected(written.error()),
                        "Compaction threshold updated"_t);
}

Element compaction(Cx& cx) {
    std::vector<SettingsChoice> choices;
    for (const char* percent : {"45", "65", "80"})
        choices.push_back({std::string("cmp-") + percent, percent, std::string(percent) + "%"});
    // The threshold may be a number that isn't among the choices, such as 70 set by hand, which
    // then equals none of 45, 65 and 80.
    const int now = background::auto_compact_percent(background::read_engine_settings());
    return settings_icon_row("clock", translate("Auto-compaction threshold"),
                             translate("Compact older turns earlier to save tokens and keep replies fast"),
                             {}, choice_track(cx, choices, std::to_string(now), save_compaction), cx.theme());
}

// Which model makes pictures, speech or films; the first is the one for who never chose.
Element media_model(MainWindow& window, Cx& cx, PreferenceRow row, std::vector<SettingsChoice> models) {
    // Callers give only a prefix as the id; with the value added, "imgm-" becomes
    // "imgm-openai/dall-e-3", which sets the buttons of one track apart. The list must not be
    // empty, as its first entry is the fallback below.
    for (SettingsChoice& model : models) model.id += model.value;
    const std::string kept = window.store->text(row.key);
    return preference_row(window, cx, row,
                          choice_track(cx, models, trim(kept).empty() ? models[0].value : kept,
                                       [key = row.key](MainWindow& in, Cx&, const std::string& model) {
                                           // Keeps just the key for the click, since row is gone
                                           // by then.
                                           show_preference_outcome(in, key, in.store->set_text(key, model));
                                       }));
}

Element parallel_agents(MainWindow& window, Cx& cx) {
    // Static, so that the callback below can use it without a capture.
    static constexpr std::string_view kKey = "max_concurrent_agents";
    std::vector<SettingsChoice> choices;
    for (const char* most : {"4", "8", "16", "32", "50"})
        choices.push_back({std::string("conc-") + most, most, most});
    // Brings a stored number into the range on offer: 0 counts as 1 and 200 as 50. A number
    // between the choices, such as 12, stays 12.
    const uint64_t now = std::clamp<uint64_t>(window.store->number(kKey), 1, 50);
    return preference_row(
        window, cx, {kKey, "crew"},
        choice_track(cx, choices, std::to_string(now), [](MainWindow& in, Cx&, const std::string& most) {
            show_preference_outcome(in, kKey, in.store->set_pref(kKey, most));
        }));
}

}  // namespace

Element runtime_page(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    Element page = ui::column().child(settings_header(
        "Agent & Runtime"_t, "Choose how much work a turn can do and which tools it can use."_t, theme));
    // Moves the rows into the page, so a vector handed to it is spent and the next section needs
    // its own.
    auto add = [&](Phrase title, std::vector<Element> rows) {
        page.add(settings_section(title, std::move(rows), theme));
    };
    std::vector<Element> budget;
    budget.push_back(run_budget(window, cx));
    budget.push_back(
        settings_hint(translate("Estimates include repeated input. Output, compaction and separate "
                                "agents can add cost. Restart after changing limits."),
                      theme));
    add("Run budget"_t, std::move(budget));

    std::vector<Element> autonomy;
    autonomy.push_back(switch_row(window, cx, {"persistent_mode", "sliders"}, "cap-persist"));
    autonomy.push_back(compaction(cx));
    add("Autonomy & Speed"_t, std::move(autonomy));

    // There is no chip when the thought level can't be chosen, and then the whole section is left
    // out, heading included.
    if (auto effort = option_chip(window, cx, "thought_level")) {
        std::vector<Element> efforts;
        efforts.push_back(
            settings_icon_row("brain", translate("Reasoning effort"), {}, {}, *std::move(effort), theme));
        add("Reasoning & effort"_t, std::move(efforts));
    }

    std::vector<Element> media;
    media.push_back(media_model(window, cx, {"image_model", "image"},
                                {{"imgm-", "openai/gpt-image-1", "GPT Image 1"},
                                 {"imgm-", "openai/dall-e-3", "DALL-E 3"},
                                 {"imgm-", "openrouter/black-forest-labs/flux.2-pro", "Flux 2 Pro"}}));
    media.push_back(
        media_model(window, cx, {"audio_model", "mic"},
                    {{"audm-", "local/kokoro", "Local Neural"}, {"audm-", "openai/tts-1", "OpenAI TTS"}}));
    // Off comes first and has the empty value, so a person who never chose makes no films, while
    // pictures and speech fall back to a real model.
    media.push_back(media_model(window, cx, {"video_model", "cube"},
                                {{"vidm-", "", translate("Off")},
                                 {"vidm-", "gemini/veo-2", "Veo"},
                                 {"vidm-", "openai/sora", "Sora"}}));
    add("Multimodal models"_t, std::move(media));

    std::vector<Element> limits;
    limits.push_back(switch_row(window, cx, {"prompt_caching", "cpu"}, "cap-pcache"));
    limits.push_back(switch_row(window, cx, {"cache_warming", "flame"}, "cap-warmer"));
    limits.push_back(switch_row(window, cx, {"trivial_fast_path", "feather"}, "cap-fastpath"));
    limits.push_back(parallel_agents(window, cx));
    limits.push_back(switch_row(window, cx, {"agent_team", "agent"}, "cap-team"));
    limits.push_back(switch_row(window, cx, {"computer_use", "laptop"}, "cap-cu"));
    add("Capabilities & limits"_t, std::move(limits));
    return page;
}

}  // namespace zelk::app
