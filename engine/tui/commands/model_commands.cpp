/*
 * Changes the model, effort and speed of an agent, whether typed, chosen in a menu or set by a
 * shortcut. The commands alter a copy of the tab's ModelChoice, compare it with what KnownModels
 * can tell, and give it to change_model, which sets it at once for a child and requests a
 * SettingChange for others. The menus lead from model to effort to speed and end in the text
 * "MODEL EFFORT SPEED", which goes through the same checks as a typed one. If the list is still
 * loading, use_model leaves itself as a wish and runs again later.
 */
#include "engine/tui/commands/model_commands.h"

#include <fmt/format.h>

#include <algorithm>
#include <memory>
#include <optional>
#include <utility>

#include "base/contains.h"
#include "base/sync/deadline.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/agent/turn/effort.h"
#include "engine/config/profiles/profile.h"
#include "engine/config/words.h"
#include "engine/sessions/log/record.h"
#include "engine/sessions/records/documents.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"
#include "engine/tui/app/loop.h"
#include "engine/tui/app/open_agent.h"
#include "engine/tui/app/setting_changes.h"
#include "engine/tui/commands/model_lists.h"
#include "engine/tui/menus/menu.h"
#include "engine/tui/settings/sounds.h"

namespace zelk::tui {
namespace {

using Tone = Notice::Tone;
using providers::ModelInfo;

// An empty effort and "auto" both leave the level to the model, so they share one label. levels_of
// compares these labels and so marks the right row for either.
std::string effort_label(const Effort& effort) {
    return effort.empty() || effort == "auto" ? "default" : printable(effort);
}
std::string_view speed_label(const ModelChoice& choice) {
    const bool fast = choice.fast_mode || choice.model.ends_with("-fast");  // a model of its own
    return choice.ultrafast_mode ? "ultrafast" : fast ? "fast" : "normal";
}

// A turn that runs keeps its model, unless it waits because of it.
bool waits_for_turn(const AgentTab& tab) { return tab.running() && !tab.between_tries(); }

// It warns only if the provider is the gateway, one of the fast modes is on and the plan includes
// the model; otherwise it says nothing.
void say_what_fast_costs(const ModelChoice& choice, AgentTab& tab) {
    if (choice.provider.kind == ProviderKind::gateway && (choice.fast_mode || choice.ultrafast_mode) &&
        tab.models().info(choice.model).in_plan)
        say(tab, Tone::warning, {},
            "Fast mode bills Sorvane credits, not Quillet. Run /fast off to use Quillet credit.");
}

void say_model(const ModelChoice& choice, AgentTab& tab) {
    say(tab, Tone::info, {},
        fmt::format("{}{} (effort: {}, speed: {})",
                    waits_for_turn(tab) ? "Next turn will use " : "Switched to ", choice.model,
                    effort_label(choice.effort), speed_label(choice)));
    say_what_fast_costs(choice, tab);
}

// `said`: what the person reads once it holds.
void change_model(Face& face, AgentId agent, const ModelChoice& choice, std::string_view what,
                  std::function<void(AgentTab&)> said = {}) {
    AgentTab& tab = *face.agents.find(agent);
    // A tab that takes no model is left as it is, and said is not called.
    if (!tab.takes_model()) return;
    // A child's choice goes to its tab alone: no setting is saved and no request is made, so said
    // runs here.
    if (tab.child()) {  // nobody else's choice changes with it
        tab.set_model(choice);
        if (said) said(tab);
        return;
    }
    const ModelChoice before = tab.model();
    SettingChange change{.agent = agent, .about = std::string(what), .model = choice};
    // The model itself is saved only if the command was about it. A change of effort or speed
    // leaves the saved model alone, even if this session uses another one.
    if (what == "model")
        change.values.model = config::SavedModel{config::provider_word(choice.provider), choice.model};
    // Only what differs from the choice before is written, so a setting that the person didn't
    // touch keeps its saved value.
    if (choice.effort != before.effort) change.values.set("effort", choice.effort);
    // How fast a profile's own model works says nothing about other sessions.
    const auto& profile = tab.session()->setup.profile;
    // It is the profile's own model only if the change leaves the model alone and the profile
    // names that same one.
    const bool is_profiles = choice.model == before.model && profile && profile->model == choice.model;
    if (choice.fast_mode != before.fast_mode && !is_profiles)
        change.values.set("fast_mode", choice.fast_mode);
    if (choice.ultrafast_mode != before.ultrafast_mode && !is_profiles)
        change.values.set("ultrafast_mode", choice.ultrafast_mode);
    // This runs after the function has returned, so it holds the choice by value. Of what it holds
    // only a view, which is why callers pass literals.
    change.made = [&face, choice, what, said = std::move(said)](AgentTab& its) {
        auto kept = sessions::model_choice_json(choice);
        // The choice is also kept with the session. If that fails, the person is told, but the
        // change holds and said still follows.
        if (its.store() && kept && !its.store()->set(sessions::SessionSettingKey::prefs, *kept))
            say(its, Tone::error, what, "failed to persist current session");
        // Callers that give no said, such as set_effort and next_effort, get neither a message nor
        // the bell.
        if (!said) return;
        said(its);
        if (sound_level(face) != "off") face.screen.ask("\a");
    };
    face.changes.request(std::move(change));
}

std::vector<PaletteWord> levels_of(const AgentTab& tab, const ModelInfo& info,
                                   const std::vector<PaletteWord>& next) {
    // The first row stands for "auto", which the model's own list need not have. Each level leads
    // on to the same next words, the speeds.
    std::vector<PaletteWord> levels{{.name = "default", .detail = "as the model decides"}};
    for (const Effort& level : info.efforts) levels.push_back({.name = level, .detail = {}});
    for (PaletteWord& level : levels) {
        level.current = level.name == effort_label(tab.model().effort);
        level.next = next;
    }
    return levels;
}

// Why the mode can't be turned on.
std::string_view no_speed_text(const AgentTab& tab, const ModelInfo& info, bool ultra) {
    const ProviderKind provider = tab.model().provider.kind;
    // There are three answers: the mode can't exist with this provider or the model is known to
    // lack it, the list is still loading, or nobody has told. The caller asks only if the mode
    // isn't known to be there, so a value that is set here means no.
    const bool never = ultra ? provider != ProviderKind::gateway || !info.id.starts_with("openai/")
                             : provider == ProviderKind::google || provider == ProviderKind::connection;
    if (never || (ultra ? info.ultrafast : info.fast).has_value())
        return ultra ? "This model does not come with an Ultrafast mode."
                     : "This model does not come with a fast mode.";
    if (tab.models().loading())
        return ultra ? "Ultrafast availability for this model is still loading; try /ultrafast on again in a "
                       "moment."
                     : "Fast mode availability for this model is still loading; try /fast again in a moment.";
    return ultra ? "zelk cannot confirm that this model has an Ultrafast mode, so Ultrafast stays off."
                 : "zelk cannot confirm that this model has a fast mode, so fast mode stays off.";
}

// Of a connection's models only what the settings say is known: they are asked for whatever was typed.
bool has_no_level(const AgentTab& tab, const ModelInfo& info, const Effort& effort) {
    // The levels count as known if there are some, or if the provider lists the model and isn't a
    // connection. Then an empty list means that there are none, and each effort but "auto" is
    // missing. Of an unlisted model without levels nothing is known, so no effort is refused.
    const bool described =
        !info.efforts.empty() || (tab.model().provider.kind != ProviderKind::connection &&
                                  contains(tab.models().listed(), info.id, &ModelInfo::id));
    return effort != "auto" && described && !contains(info.efforts, effort);
}

// "on", "off", or nothing for the other one.
void change_speed(Face& face, std::string_view word, bool ultra) {
    AgentTab* tab = ready_agent(face);
    if (!tab) return;
    ModelChoice choice = tab->model();
    const ModelInfo info = tab->models().info(choice.model);
    // This refers into the copy, so setting it changes nothing for the tab until change_model
    // takes the choice.
    bool& mode = ultra ? choice.ultrafast_mode : choice.fast_mode;
    // Without a word, /ultrafast only tells how things are, while /fast goes on below and switches
    // to the other state.
    if (ultra && (word.empty() || equal_ignoring_case(word, "status")))
        return say(*tab, Tone::info, "ultrafast",
                   mode                             ? "requested: on"
                   : info.ultrafast.value_or(false) ? "requested: off"
                                                    : "This model does not come with an Ultrafast mode.");
    const bool on = word.empty() ? !mode : equal_ignoring_case(word, "on");
    if (!word.empty() && !on && !equal_ignoring_case(word, "off"))
        return say(*tab, Tone::error, {},
                   ultra ? "usage: /ultrafast [on|off|status]" : "usage: /fast [on|off]");
    const std::string_view name = ultra ? "ultrafast" : "fast";
    if (on && ultra && mode) return say(*tab, Tone::info, name, "requested on");
    // Turning a mode on needs a definite yes; not known counts as no. Turning it off is not
    // checked, so one can always get out of it.
    if (on && !(ultra ? info.ultrafast : info.fast).value_or(false))
        return say(*tab, Tone::info, name, no_speed_text(*tab, info, ultra));
    mode = on;
    if (on) (ultra ? choice.fast_mode : choice.ultrafast_mode) = false;  // one of them at a time
    change_model(face, face.agents.shown_id(), choice, name, [choice, ultra, on](AgentTab& its) {
        say(its, Tone::info, ultra ? "ultrafast" : "fast",
            fmt::format("{}{}", ultra ? "requested " : "", on ? "on" : "off"));
        if (on) say_what_fast_costs(choice, its);
    });
}

// Choosing a model leads on to its efforts, and those to its speeds.
void choose_speed(Face& face, const std::string& model, const std::string& effort) {
    const AgentTab& tab = face.agents.shown();
    ListView speeds = speed_list(tab.models().info(model), tab.model());
    // With fewer than two speeds there is nothing to choose, and the model and effort are used at
    // once.
    if (speeds.size() < 2) return run_model(face, model + " " + effort);
    face.layers.open(std::make_unique<Menu>("Speed · " + printable(model), std::move(speeds),
                                            [&face, model, effort](const ListView::Item& speed) {
                                                // The three words are put together just as use_model
                                                // takes them apart, so none of them may be empty.
                                                run_model(face, model + " " + effort + " " + speed.name);
                                            }));
}

void open_efforts(Face& face, const ModelInfo& info, std::function<void(const std::string&)> chosen) {
    auto menu = std::make_unique<Menu>(
        fmt::format("Effort {} · {}", info.efforts.size() + 1, printable(info.id)),
        effort_list(info, face.agents.shown().model().effort),
        [chosen = std::move(chosen)](const ListView::Item& effort) { chosen(effort.name); });
    menu->name_keys(use_hints);
    face.layers.open(std::move(menu));
}

void choose_effort(Face& face, const std::string& model) {
    const AgentTab& tab = face.agents.shown();
    const ModelInfo info = tab.models().info(model);
    // A model without levels skips that menu and keeps the present effort. An empty one has to
    // become "auto": in "m  fast" the blanks would collapse and "fast" would be read as the
    // effort.
    if (info.efforts.empty())
        return choose_speed(face, model, tab.model().effort.empty() ? "auto" : tab.model().effort);
    open_efforts(face, info,
                 [&face, model](const std::string& effort) { choose_speed(face, model, effort); });
}

// The models to choose from, also those that come while it is open.
class ModelMenu : public Menu {
public:
    explicit ModelMenu(Face& face)
        : Menu("Models", list_of_models(face.agents.shown()),
               [&face](const ListView::Item& item) {
                   choose_effort(face, std::get<std::string>(item.value));
               }),
          face_(face),
          again_(face.loop, [this] { try_again(); }) {
        most_rows_ = 25;
        // What is known is in the list already; this asks for what is newer. The call after it
        // starts the timer, which from then on keeps itself going.
        face_.agents.shown().models().ask();
        try_again();
    }

    bool key(const Key& key) override {
        // The key that closes the menu ends here; the others go on to Menu.
        closed = key.is(Key::Kind::control, 'p');
        return closed || Menu::key(key);
    }
    View view(const Room& room, const Theme& theme) override {
        const AgentTab& tab = face_.agents.shown();
        const unsigned now = tab.models().lists_read();
        // The number stands for the list's state, so the rows are made anew only after another
        // list was read, not with each drawing. The exchange notes the new number in the same
        // step.
        if (std::exchange(lists_, now) != now) renew(list_of_models(tab));
        // The hints go from the longest to the shortest, for rooms of different width.
        constexpr static std::string_view kTabs[] = {
            "↑↓ navigate     tab provider     enter use     esc close",
            "↑↓ navigate  tab provider  enter use  esc close", "↑↓ move  tab provider  enter  esc",
            "enter use  esc close", "enter esc"};
        constexpr static std::string_view kOnlyTabs[] = {"tab provider     esc close", "tab provider  esc",
                                                         "tab  esc"};
        name_keys(has_tabs() ? Hints(kTabs) : use_hints, has_tabs() ? Hints(kOnlyTabs) : close_hints);
        return Menu::view(room, theme);
    }

private:
    // As long as it is open, a list that couldn't be had is tried again.
    void try_again() {
        constexpr int64_t kAgainMs = 5000;
        // The tab is looked up each time, so it is the shown agent's list that is tried again,
        // also after a switch.
        KnownModels& models = face_.agents.shown().models();
        if (models.offered().failure) models.ask();
        // It is set again whether or not there was a failure, so one that comes later is noticed
        // within 5000 ms.
        again_.at(Deadline::in_ms(kAgainMs));
    }

    Face& face_;
    // Read after the base class has made its rows and before ask() runs, so a list that comes from
    // that call shows as a new number. It needs face_, which therefore stands before it.
    unsigned lists_ = face_.agents.shown().models().lists_read();
    Waker again_;
};

}  // namespace

void use_model(Face& face, AgentId agent, std::string_view query) {
    AgentTab& tab = *face.agents.find(agent);
    if (query.empty()) return say(tab, Tone::info, "model", tab.model().model);
    KnownModels& models = tab.models();
    const std::string_view wanted = query.substr(0, query.find(' '));
    // The model in use isn't looked up, so its effort or speed can be changed even if the provider
    // doesn't list it or the list is still loading.
    const bool in_use = wanted == tab.model().model;  // whether or not the provider lists it
    const ModelInfo* found = in_use ? nullptr : models.find(wanted);
    if (!found && !in_use && models.loading()) {
        // The whole text is kept as a string, as the view may be gone when the list comes. The
        // same function then runs again with it, and the agent is found by its id.
        models.when_listed(std::string(query),
                           [&face, agent, query = std::string(query)] { use_model(face, agent, query); });
        return say(tab, Tone::info, "model", "Loading the model list to find " + printable(query) + ".");
    }
    // "MODEL EFFORT SPEED", as the palette completes it.
    std::vector<std::string_view> words = split(query, ' ');
    // Several blanks in a row give empty words, which would shift the effort and speed to wrong
    // places.
    std::erase(words, std::string_view());
    ModelChoice choice = tab.model();
    // A name that isn't found is used as typed if it has the form of a model's id, so a model that
    // the list lacks can still be tried.
    choice.model = found ? found->id : std::string(words[0]);
    auto effort = config::parse_effort(words.size() > 1 ? words[1] : std::string_view(choice.effort));
    if (!config::is_model_id(choice.model) || !effort)
        return say(tab, Tone::error, "model", "no model is called " + printable(query));
    const ModelInfo info = models.info(choice.model);
    // An effort that was typed is refused if the model lacks it. One that is only carried over
    // from the model before falls back to "auto" further down.
    const bool no_level = has_no_level(tab, info, *effort);
    if (words.size() > 1 && no_level)
        return say(tab, Tone::info, "model", agent::missing_effort_text(info.efforts, *effort, choice.model));
    choice.effort = *effort;
    // Without a third word the present speed is carried over, and the same checks run on it as on
    // a typed one.
    const std::string_view speed = words.size() > 2        ? words[2]
                                   : choice.ultrafast_mode ? "ultrafast"
                                   : choice.fast_mode      ? "fast"
                                                           : "normal";
    choice.fast_mode = equal_ignoring_case(speed, "fast");
    choice.ultrafast_mode = equal_ignoring_case(speed, "ultrafast");
    const bool has_it = (!choice.fast_mode || info.fast.value_or(false)) &&
                        (!choice.ultrafast_mode || info.ultrafast.value_or(false));
    const bool is_speed = choice.fast_mode || choice.ultrafast_mode || equal_ignoring_case(speed, "normal");
    // Only a typed speed leads to the error. With ultrafast on, "m high" for a model without it
    // goes on at normal speed, while "m high ultrafast" is answered with the usage.
    if (words.size() > 3 || !is_speed || (words.size() > 2 && !has_it))
        return say(tab, Tone::error, {}, "usage: /model <id> <effort> [normal|fast|ultrafast]");
    if (!has_it) choice.fast_mode = choice.ultrafast_mode = false;
    if (no_level) choice.effort = "auto";
    change_model(face, agent, choice, "model", [choice](AgentTab& its) { say_model(choice, its); });
}

ListView list_of_models(const AgentTab& tab) {
    const KnownModels& models = tab.models();
    std::vector<ModelInfo> offered = models.listed();
    const std::string& current = tab.model().model;
    // A current model that the list lacks is put in first, so that it can be seen and chosen.
    // While the list is loading it is left out, or its row would stand in place of the loading
    // text.
    if (!models.loading() && std::ranges::find(offered, current, &ModelInfo::id) == offered.end())
        offered.insert(offered.begin(), models.info(current));
    using providers::OfferedModels;
    const ProviderKind provider = tab.model().provider.kind;
    const std::optional<OfferedModels::Failure> failure = models.offered().failure;
    return model_list(offered, current,
                      {.none = models.loading() ? "loading models…"
                               : failure        ? std::string(providers::failure_notice(*failure, provider))
                                                : "no models.",
                       .not_found = "no matching models.",
                       .note = std::string(providers::offer_notice(models.offered(), provider))});
}

void set_model(Face& face, const std::string& model) {
    ModelChoice choice = face.agents.shown().model();
    const ModelInfo info = face.agents.shown().models().info(model);
    // What the new model isn't known to have is dropped without a word: an effort that it doesn't
    // list becomes "auto", and a fast mode without a definite yes goes off.
    choice.model = model;
    if (std::ranges::find(info.efforts, choice.effort) == info.efforts.end()) choice.effort = "auto";
    choice.fast_mode = choice.fast_mode && info.fast.value_or(false);
    choice.ultrafast_mode = choice.ultrafast_mode && info.ultrafast.value_or(false);
    change_model(face, face.agents.shown_id(), choice, "model");
}

void set_effort(Face& face, const Effort& effort) {
    ModelChoice choice = face.agents.shown().model();
    // The effort goes on as it is given, without a look at the model's levels, and no message
    // follows.
    choice.effort = effort;
    change_model(face, face.agents.shown_id(), choice, "effort");
}

void set_speed(Face& face, bool ultra, bool on) {
    ModelChoice choice = face.agents.shown().model();
    (ultra ? choice.ultrafast_mode : choice.fast_mode) = on;
    // Turning one mode off leaves the other as it is.
    if (on) (ultra ? choice.fast_mode : choice.ultrafast_mode) = false;  // one of them at a time
    change_model(face, face.agents.shown_id(), choice, ultra ? "ultrafast" : "fast");
}

void open_model_menu(Face& face) {
    if (face.agents.shown().is_open()) face.layers.open(std::make_unique<ModelMenu>(face));
}

std::vector<PaletteWord> model_words(Face& face) {
    const AgentTab& tab = face.agents.shown();
    std::vector<PaletteWord> models;
    // The words nest as use_model reads them: a model leads to its efforts, and each effort to the
    // speeds.
    for (const ModelInfo& info : tab.models().listed()) {
        std::vector<PaletteWord> speeds{{.name = "normal", .detail = {}}};
        if (info.fast.value_or(false)) speeds.push_back({.name = "fast", .detail = {}});
        if (info.ultrafast.value_or(false)) speeds.push_back({.name = "ultrafast", .detail = {}});
        // With "normal" as the only speed a third word would offer no choice, so the efforts end
        // the row.
        if (speeds.size() == 1) speeds.clear();
        models.push_back({.name = info.id,
                          .detail = info.name == info.id ? "" : info.name,
                          .current = info.id == tab.model().model,
                          .next = levels_of(tab, info, speeds)});
    }
    return models;
}

std::vector<PaletteWord> effort_words(Face& face) {
    const AgentTab& tab = face.agents.shown();
    return levels_of(tab, tab.models().info(tab.model().model), {});
}

void run_model(Face& face, std::string_view query) {
    if (!ready_agent(face)) return;
    query.empty() ? open_model_menu(face) : use_model(face, face.agents.shown_id(), query);
}

void run_effort(Face& face, std::string_view word) {
    AgentTab* tab = ready_agent(face);
    if (!tab) return;
    ModelChoice choice = tab->model();
    const ModelInfo info = tab->models().info(choice.model);
    const std::vector<Effort>& levels = info.efforts;
    // Without a word the menu opens if there are levels, and the chosen one comes back here as the
    // word. If there are none, the present effort is told below.
    if (word.empty() && !levels.empty())
        return open_efforts(face, info, [&face](const std::string& effort) { run_effort(face, effort); });
    std::string list = "default";
    for (const Effort& level : levels) list += ", " + level;
    if (word.empty())
        return say(*tab, Tone::info, "effort",
                   fmt::format("{} for {}; levels: {}", effort_label(choice.effort), choice.model, list));
    auto effort = config::parse_effort(word);
    if (!effort) return say(*tab, Tone::info, "effort", fmt::format("levels for {}: {}", choice.model, list));
    // The word was a valid effort, but this model is known to lack it, so the answer lists those
    // that it has.
    if (has_no_level(*tab, info, *effort))
        return say(*tab, Tone::info, "effort",
                   fmt::format("{} is not available for {}; levels: {}", *effort, choice.model, list));
    choice.effort = *effort;
    change_model(face, face.agents.shown_id(), choice, "effort", [choice](AgentTab& its) {
        say(its, Tone::info, {},
            fmt::format(
                "{}{} for {}",
                waits_for_turn(its) ? "Next turn will use reasoning effort " : "Reasoning effort set to ",
                effort_label(choice.effort), choice.model));
    });
}

void run_fast(Face& face, std::string_view word) { change_speed(face, word, false); }
void run_ultrafast(Face& face, std::string_view word) { change_speed(face, word, true); }

void next_effort(Face& face) {
    AgentTab& tab = face.agents.shown();
    if (!tab.is_open()) return;
    ModelChoice choice = tab.model();
    // This is a copy, as "auto" is put in front of it below.
    std::vector<Effort> levels = tab.models().info(choice.model).efforts;
    if (levels.empty()) {
        const std::string model = printable(choice.model);
        return say(tab, Tone::info, "effort",
                   tab.models().loading()
                       ? "levels for " + model + " are still loading; try ctrl+t again in a moment"
                       : model + " has no levels to choose from");
    }
    levels.insert(levels.begin(), "auto");
    auto now = std::ranges::find(levels, choice.effort.empty() ? "auto" : choice.effort);
    // With low, medium and high the key goes from auto to low, medium, high and back to auto. An
    // effort that isn't among them goes to the model's first level, which is there because an
    // empty list was answered above.
    choice.effort = now == levels.end() ? levels[1] : now + 1 == levels.end() ? levels[0] : *(now + 1);
    change_model(face, face.agents.shown_id(), choice, "effort");
}

void use_preset(Face& face, const ModelChoice& choice) {
    AgentTab& tab = face.agents.shown();
    if (!tab.is_open()) return;
    const KnownModels& models = tab.models();
    const auto& listed = models.listed();
    // The tests run in order and the first that applies gives the reason. Nothing of the preset is
    // used if one part of it doesn't fit.
    std::string_view refusal;
    // A model that is missing from the list is refused only if there is a list and it is complete;
    // else it may exist all the same. An effort other than "auto" has to be among the known
    // levels, which is stricter than for a typed one.
    if (choice.provider != tab.model().provider)
        refusal = "this shortcut is for another provider";
    else if (!listed.empty() && std::ranges::find(listed, choice.model, &ModelInfo::id) == listed.end() &&
             models.lists_all())
        refusal = "the model is not in the catalog";
    else if (choice.fast_mode && !models.info(choice.model).fast.value_or(false))
        refusal = "fast mode is not available for the model";
    else if (const auto& levels = models.info(choice.model).efforts;
             choice.effort != "auto" && std::ranges::find(levels, choice.effort) == levels.end())
        refusal = "that effort is not available for the model";
    if (!refusal.empty()) return say(tab, Tone::info, "shortcut", std::string(refusal));
    change_model(face, face.agents.shown_id(), choice, "model",
                 [choice](AgentTab& its) { say_model(choice, its); });
}

}  // namespace zelk::tui
