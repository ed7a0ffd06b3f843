/*
 * Carries out the slash commands and keys that act on one agent's tab, and fills the palette with
 * what can follow them. opened() loads the models of the tab's provider in a job; models_,
 * loading_models_ and pending_query_ describe that one provider and are reset together when it
 * changes. Commands and keys that alter the model, effort or speed build a complete ModelChoice
 * and pass it to change_model(), which sets it on the tab, renews the palette and saves it.
 * Permission modes go to the tab's access and the saver instead.
 */
#include "engine/tui/commands/command_runner.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/error_words.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/fuzzy_match.h"
#include "base/trace/trace.h"
#include "base/version.h"
#include "engine/config/words.h"
#include "engine/policy/remembered.h"
#include "engine/sessions/log/record.h"
#include "engine/sessions/records/documents.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/clipboard.h"
#include "engine/tui/app/jobs.h"
#include "engine/tui/commands/allowlist.h"
#include "engine/tui/commands/copy_targets.h"
#include "engine/tui/commands/model_lists.h"
#include "engine/tui/commands/rule_commands.h"
#include "engine/tui/commands/save_setting.h"
#include "engine/tui/commands/status_panel.h"
#include "engine/tui/menus/slash_palette.h"
#include "engine/tui/view/layer.h"

namespace zelk::tui {
namespace {

using Tone = Notice::Tone;
using providers::ModelInfo;

// An empty effort and "auto" both mean that the model decides. Both read "default", the same word
// that offer_arguments() puts first in the palette.
std::string effort_label(const Effort& effort) {
    return effort.empty() || effort == "auto" ? "default" : printable(effort);
}
// Ultrafast wins if both flags are set.
std::string_view speed_label(const ModelChoice& choice) {
    return choice.ultrafast_mode ? "ultrafast" : choice.fast_mode ? "fast" : "normal";
}
std::string_view mode_label(PermissionMode mode) {
    return mode == PermissionMode::full_access ? "full access" : config::permission_mode_word(mode);
}

// A turn that runs keeps its model, unless it waits because of it.
bool waits_for_turn(const AgentTab& tab) { return tab.running() && !tab.between_tries(); }

void say_model(const ModelChoice& choice, AgentTab& tab) {
    say(tab, Tone::info, {},
        fmt::format("{}{} (effort: {}, speed: {})",
                    waits_for_turn(tab) ? "Next turn will use " : "Switched to ", choice.model,
                    effort_label(choice.effort), speed_label(choice)));
}

// Tells whether a missing model means anything. A connection that is no longer in the settings, or
// has fetch_models off, counts as one that does not list its models.
bool lists_models(const ProviderRef& provider, const AgentTab& tab) {
    if (provider.kind != ProviderKind::connection) return true;
    const auto now = tab.settings()->now();
    const auto* connection = config::find_connection(now->settings.connections, provider.connection);
    return connection && connection->fetch_models;
}

}  // namespace

void CommandRunner::opened(AgentTab& tab) {
    const ProviderRef& ref = tab.model().provider;
    // The list is shared by all tabs with the same provider, so opening a second one reuses it. A
    // query that waited for the former provider's list is dropped with it.
    if (models_of_ != ref) {  // another session, another provider
        models_of_ = ref;
        models_.clear();
        loading_models_ = false;
        pending_query_.clear();
    }
    // Offered before the list is there as well: /effort can already get its levels from info_of(),
    // which falls back on the provider's own description.
    offer_arguments(tab);
    // One load at a time, and none once there is a list. A load that came back empty is tried
    // again at the next opening.
    if (loading_models_ || !models_.empty() || !tab.provider()) return;
    auto started = jobs_.start("models",
                               [this, &tab, ref, provider = tab.provider(),
                                settings = tab.settings()->now()](const Cancel& cancel) -> Jobs::Done {
                                   // The work uses just what it captured, among it a snapshot of
                                   // the settings. Members change in the Done it returns. Without
                                   // a credential or after a failed load, models stays empty and
                                   // the Done still runs, so that the loading state ends and a
                                   // waiting query gets its answer.
                                   std::vector<ModelInfo> models;
                                   auto credential = providers::resolve_provider_credential(
                                       ref, settings->settings, std::nullopt,
                                       providers::RefreshPolicy::if_needed, nullptr, cancel);
                                   if (credential && *credential) {
                                       auto loaded = provider->load_models(**credential, cancel);
                                       if (loaded)
                                           models = std::move(*loaded);
                                       else
                                           trace("tui", "no list of models: {}", loaded.error().name);
                                   }
                                   return [this, &tab, ref, models = std::move(models)] {
                                       // The provider changed while this was loading. Return
                                       // before touching loading_models_, which belongs to the
                                       // other provider by now.
                                       if (models_of_ != ref) return;
                                       loading_models_ = false;
                                       models_ = models;
                                       // Counts empty results too, so that whoever compares
                                       // lists_read() learns that loading has ended.
                                       ++lists_read_;
                                       offer_arguments(tab);
                                       // loading_models_ is already false here, so model() settles
                                       // the query now instead of putting it off again. The
                                       // exchange empties the member before the call.
                                       if (!pending_query_.empty())
                                           model(std::exchange(pending_query_, {}), tab);
                                   };
                               });
    // The load runs even for a provider that does not list its models, but then nobody waits for
    // it: model() takes an unlisted name as typed instead of postponing it.
    loading_models_ = started && lists_models(ref, tab);  // else they are there at once
}

// Builds the words as a tree through next: a model leads to its efforts, and each effort to the
// speeds of that model. The result completes lines such as "/model ID high fast", which model()
// takes apart again. It has to run again whenever the list or the tab's choice changes, because
// the current marks are fixed here.
void CommandRunner::offer_arguments(AgentTab& tab) {
    auto levels_of = [&](const ModelInfo& info, std::vector<PaletteWord> next) {
        std::vector<PaletteWord> levels{{.name = "default", .detail = "as the model decides"}};
        for (const Effort& level : info.efforts) levels.push_back({.name = level, .detail = {}});
        for (PaletteWord& level : levels) {
            // Compared by label, so that both an empty effort and "auto" mark "default".
            level.current = level.name == effort_label(tab.model().effort);
            level.next = next;
        }
        return levels;
    };
    std::vector<PaletteWord> models;
    for (const ModelInfo& info : models_) {
        std::vector<PaletteWord> speeds{{.name = "normal", .detail = {}}};
        if (info.fast.value_or(false)) speeds.push_back({.name = "fast", .detail = {}});
        if (info.ultrafast.value_or(false)) speeds.push_back({.name = "ultrafast", .detail = {}});
        // With "normal" alone there is nothing to choose, so no third word is offered.
        if (speeds.size() == 1) speeds.clear();
        models.push_back({.name = info.id,
                          .detail = info.name == info.id ? "" : info.name,
                          .current = info.id == tab.model().model,
                          .next = levels_of(info, std::move(speeds))});
    }
    palette_.set_arguments("/model", std::move(models));
    palette_.set_arguments("/effort", levels_of(info_of(tab.model().model, tab), {}));
    palette_.set_arguments("/allowlist", allowlist_words(), false);
}

// Looks in the loaded list first, then asks the provider, and without one gives an empty
// description with no efforts or speeds. Returned by value, so it stays usable when models_ is
// replaced.
ModelInfo CommandRunner::info_of(std::string_view model, const AgentTab& tab) const {
    auto listed = std::ranges::find(models_, model, &ModelInfo::id);
    if (listed != models_.end()) return *listed;
    return tab.provider() ? tab.provider()->model_info(model) : ModelInfo{};
}

// The same id in any case wins at once; otherwise the highest fuzzy rank does, and among equals
// the earlier model. The result points into models_ and is valid until the list is replaced.
const ModelInfo* CommandRunner::find_model(std::string_view query) const {
    const ModelInfo* best = nullptr;
    int rank = 0;
    for (const ModelInfo& info : models_) {
        if (equal_ignoring_case(info.id, query)) return &info;
        // Also matches the part after the last slash: "b-c" for "a/b-c". Without a slash, npos + 1
        // is 0 and the field is the whole id.
        const MatchField fields[] = {{info.id}, {std::string_view(info.id).substr(info.id.rfind('/') + 1)}};
        auto match = fuzzy_match(query, fields);
        if (match && (!best || match->rank() > rank)) {
            best = &info;
            rank = match->rank();
        }
    }
    return best;
}

void CommandRunner::change_model(ModelChoice choice, std::string_view what, AgentTab& tab) {
    // Copied before set_model(), since the comparisons below need the old values.
    // offer_arguments() reads the tab's model and so has to come after it.
    const ModelChoice before = tab.model();
    tab.set_model(choice);
    offer_arguments(tab);
    config::UserChange change;
    // The model itself is saved under "model" alone. Effort and speeds go along with any command,
    // but just those that differ, so changing one of them does not write the others to the user's
    // settings.
    if (what == "model")
        change.model = config::SavedModel{config::provider_word(choice.provider), choice.model};
    if (choice.effort != before.effort) change.set("effort", choice.effort);
    if (choice.fast_mode != before.fast_mode) change.set("fast_mode", choice.fast_mode);
    if (choice.ultrafast_mode != before.ultrafast_mode) change.set("ultrafast_mode", choice.ultrafast_mode);
    saver_.save(tab, what, std::move(change));
    // The session keeps the complete choice in its own store, besides what went to the settings. A
    // tab without a store skips this.
    auto kept = sessions::model_choice_json(choice);
    if (tab.store() && kept && !tab.store()->set(sessions::SessionSettingKey::prefs, *kept))
        say(tab, Tone::error, what, "failed to persist current session");
}

void CommandRunner::model(std::string_view query, AgentTab& tab) {
    if (query.empty()) return say(tab, Tone::info, "model", tab.model().model);
    const std::string_view wanted = query.substr(0, query.find(' '));
    const bool in_use = wanted == tab.model().model;  // whether or not the provider lists it
    // The model in use needs no search, so its effort or speed can change even if the provider
    // does not list it, and a fuzzy match cannot lead to another model.
    const ModelInfo* found = in_use ? nullptr : find_model(wanted);
    if (!found && !in_use && loading_models_) {
        // Kept whole, with effort and speed, until the list arrives. A later query replaces it, so
        // the last one counts.
        pending_query_ = query;
        return say(tab, Tone::info, "model", "Loading the model list to find " + printable(query) + ".");
    }
    // "MODEL EFFORT SPEED", as the palette completes it.
    std::vector<std::string_view> words = split(query, ' ');
    // Several spaces in a row would otherwise leave empty words and shift effort and speed to the
    // wrong places.
    std::erase(words, std::string_view());
    ModelChoice choice = tab.model();
    // A name that matches nothing is taken as typed, as long as it has the form of a model id.
    // Without a second word the present effort stays.
    choice.model = found ? found->id : std::string(words[0]);
    auto effort = config::parse_effort(words.size() > 1 ? words[1] : std::string_view(choice.effort));
    if (!config::is_model_id(choice.model) || !effort || words.size() > 3)
        return say(tab, Tone::error, "model", "no model is called " + printable(query));
    choice.effort = *effort;
    // Without a third word both speeds stay as they were. "fast" sets the first and clears the
    // second, "ultrafast" does the reverse, and another word such as "normal" clears both.
    if (words.size() > 2) {
        choice.fast_mode = equal_ignoring_case(words[2], "fast");
        choice.ultrafast_mode = equal_ignoring_case(words[2], "ultrafast");
    }
    const ModelInfo info = info_of(choice.model, tab);
    // Drops a speed that the new model does not have, whether it was typed or carried over from
    // the old model. Unknown counts as not available.
    choice.fast_mode = choice.fast_mode && info.fast.value_or(false);
    choice.ultrafast_mode = choice.ultrafast_mode && info.ultrafast.value_or(false);
    change_model(choice, "model", tab);
    say_model(choice, tab);
}

void CommandRunner::effort(std::string_view word, AgentTab& tab) {
    ModelChoice choice = tab.model();
    const std::vector<Effort> levels = info_of(choice.model, tab).efforts;
    std::string list = "default";
    for (const Effort& level : levels) list += ", " + level;
    if (word.empty())
        return say(tab, Tone::info, "effort",
                   fmt::format("{} for {}; levels: {}", effort_label(choice.effort), choice.model, list));
    // Three outcomes: a word that does not parse lists the levels, one that the model lacks is
    // refused by name, and the rest is set. "auto" passes although no model has to list it.
    auto effort = config::parse_effort(word);
    if (!effort) return say(tab, Tone::info, "effort", fmt::format("levels for {}: {}", choice.model, list));
    // A model that nobody describes is asked for whatever was typed.
    if (*effort != "auto" && !levels.empty() && std::ranges::find(levels, *effort) == levels.end())
        return say(tab, Tone::info, "effort",
                   fmt::format("{} is not available for {}; levels: {}", *effort, choice.model, list));
    choice.effort = *effort;
    change_model(choice, "effort", tab);
    say(tab, Tone::info, {},
        fmt::format("{}{} for {}",
                    waits_for_turn(tab) ? "Next turn will use reasoning effort " : "Reasoning effort set to ",
                    effort_label(choice.effort), choice.model));
}

// Without a word it lists the rules from three sources: the settings, this session's grants and
// the remembered decisions. Rule commands are sorted out next, before the word is read as a mode.
void CommandRunner::permissions(std::string_view word, AgentTab& tab) {
    if (word.empty()) {
        std::string rules;
        const auto now = tab.access()->now();
        for (const policy::PermissionRule& rule : now->rules)
            rules += fmt::format("settings: {} {} {}\n", config::kDecisionWords[rule.decision], rule.tool,
                                 rule.pattern);
        for (const policy::Grant& grant : now->grants)
            rules += fmt::format("this session: allow {} {}\n", grant.tool, grant.value);
        if (const auto& remembered = now->remembered)
            for (const auto& entry : remembered->entries())
                rules += fmt::format("remembered: {} {} (rule {})\n", entry.refused ? "deny" : "allow",
                                     one_line(entry.label, 120), entry.id);
        if (rules.empty()) rules = "no rules of your own\n";
        return say(tab, Tone::info, "permissions", "mode " + std::string(mode_label(now->mode)),
                   rules + "/permissions ask, auto or full-access changes the mode");
    }
    if (is_rule_command(word)) {
        // No question means that there is nothing to open, and the mode stays as it is.
        if (auto question = rule_question(word, tab)) layers_.open(std::move(question));
        return;
    }
    // Reset is ask mode plus the loss of this session's grants. It leaves the settings' rules and
    // the remembered ones alone here.
    const bool reset = equal_ignoring_case(word, "reset");
    auto mode = reset ? PermissionMode::ask : config::parse_permission_mode(word);
    if (!mode)
        return say(tab, Tone::error, {}, "usage: /permissions [ask|auto|full-access|reset]",
                   "       /permissions remember <allow|deny> <tool-name> <arguments-json>\n"
                   "       /permissions revoke <rule-id>");
    tab.access()->set_mode(*mode);
    if (reset) tab.access()->forget_grants();
    saver_.save(tab, "permission-mode",
                config::UserChange().set("permission_mode", config::permission_mode_word(*mode)));
    if (reset) return say(tab, Tone::info, "permissions", "reset to ask, session grants cleared");
    say(tab, *mode == PermissionMode::full_access ? Tone::warning : Tone::info, "permissions",
        "mode set to " + std::string(mode_label(*mode)));
}

void CommandRunner::next_mode(AgentTab& tab) {
    // Steps 0, 1, 2 and back to 0. This relies on PermissionMode having exactly these three
    // values; with a fourth, the 3 has to change too.
    const auto next = static_cast<PermissionMode>((static_cast<int>(tab.access()->now()->mode) + 1) % 3);
    tab.access()->set_mode(next);
    saver_.save(tab, "permission-mode",
                config::UserChange().set("permission_mode", config::permission_mode_word(next)));
}

void CommandRunner::next_effort(AgentTab& tab) {
    ModelChoice choice = tab.model();
    std::vector<Effort> levels = info_of(choice.model, tab).efforts;
    if (levels.empty()) {
        const std::string model = printable(choice.model);
        return say(tab, Tone::info, "effort",
                   loading_models_
                       ? "levels for " + model + " are still loading; try ctrl+t again in a moment"
                       : model + " has no levels to choose from");
    }
    // "auto" goes in front as a level of its own, after the check above, so levels[1] exists
    // below. With low and high the key steps auto, low, high, auto. An effort that this model does
    // not list moves on to its first own level.
    levels.insert(levels.begin(), "auto");
    auto now = std::ranges::find(levels, choice.effort.empty() ? "auto" : choice.effort);
    choice.effort = now == levels.end() ? levels[1] : now + 1 == levels.end() ? levels[0] : *(now + 1);
    change_model(choice, "effort", tab);
}

// Takes a shortcut's choice as a whole or not at all; the first reason against it is the one told.
// A model missing from the list counts against it once there is a list and the provider is one
// that lists its models. Unlike effort(), it also refuses an effort for a model without known
// levels.
void CommandRunner::use_preset(const ModelChoice& choice, AgentTab& tab) {
    auto listed = std::ranges::find(models_, choice.model, &ModelInfo::id);
    std::string_view refusal;
    if (choice.provider != tab.model().provider)
        refusal = "this shortcut is for another provider";
    else if (!models_.empty() && listed == models_.end() && lists_models(choice.provider, tab))
        refusal = "the model is not in the catalog";
    else if (choice.fast_mode && !info_of(choice.model, tab).fast.value_or(false))
        refusal = "fast mode is not available for the model";
    else if (const auto& levels = info_of(choice.model, tab).efforts;
             choice.effort != "auto" && std::ranges::find(levels, choice.effort) == levels.end())
        refusal = "that effort is not available for the model";
    if (!refusal.empty()) return say(tab, Tone::info, "shortcut", std::string(refusal));
    change_model(choice, "model", tab);
    say_model(choice, tab);
}

ListView CommandRunner::models(const AgentTab& tab) const {
    std::vector<ModelInfo> offered = models_;
    const std::string& current = tab.model().model;
    // Puts the model in use first if the provider does not list it, so that the menu can show it
    // as current. It waits for loading to end, as the list may still bring it.
    if (!loading_models_ && std::ranges::find(offered, current, &ModelInfo::id) == offered.end())
        offered.insert(offered.begin(), info_of(current, tab));
    return model_list(offered, current, loading_models_ ? "loading models..." : "no matching models");
}

std::optional<ListView> CommandRunner::efforts(std::string_view model, const AgentTab& tab) const {
    const ModelInfo info = info_of(model, tab);
    if (info.efforts.empty()) return std::nullopt;
    return effort_list(info, tab.model().effort);
}

// "on", "off", or nothing for the other one.
void CommandRunner::speed(Command command, std::string_view word, AgentTab& tab) {
    const bool ultra = command == Command::ultrafast;
    ModelChoice choice = tab.model();
    const ModelInfo info = info_of(choice.model, tab);
    // Refers into choice, so assigning to mode below changes what change_model() gets.
    bool& mode = ultra ? choice.ultrafast_mode : choice.fast_mode;
    // The two commands differ without a word: /ultrafast reports its state, /fast switches to the
    // other one.
    if (ultra && (word.empty() || equal_ignoring_case(word, "status")))
        return say(tab, Tone::info, "ultrafast",
                   mode                             ? "requested: on"
                   : info.ultrafast.value_or(false) ? "requested: off"
                                                    : "This model does not come with an Ultrafast mode.");
    const bool on = word.empty() ? !mode : equal_ignoring_case(word, "on");
    if (!word.empty() && !on && !equal_ignoring_case(word, "off"))
        return say(tab, Tone::error, {},
                   ultra ? "usage: /ultrafast [on|off|status]" : "usage: /fast [on|off]");
    const std::string_view name = ultra ? "ultrafast" : "fast";
    // Checked for switching on alone, so a speed can be switched off even for a model that does
    // not have it.
    if (on && !(ultra ? info.ultrafast : info.fast).value_or(false))
        return say(tab, Tone::info, name,
                   ultra ? "This model does not come with an Ultrafast mode."
                         : "This model does not come with a Fast mode.");
    mode = on;
    if (on) (ultra ? choice.fast_mode : choice.ultrafast_mode) = false;  // one of them at a time
    change_model(choice, name, tab);
    say_model(choice, tab);
}

void CommandRunner::compact(AgentTab& tab) {
    // Prompts that still wait count as active work too, not just a running turn.
    if (tab.running() || !tab.waiting_prompts().empty())
        return say(tab, Tone::info, "context",
                   "Wait for the active work to finish before compacting context.");
    tab.compact();
}

void CommandRunner::offer_copies(AgentTab& tab) {
    std::vector<PaletteWord> words;
    // Uses the same copy_targets() as the /copy command, so each name offered here is one that it
    // can look up.
    for (const CopyTarget& target : copy_targets(tab.transcript().last_answers()))
        words.push_back({.name = target.name, .detail = one_line(target.text, 60)});
    palette_.set_arguments("/copy", std::move(words));
}

void CommandRunner::copy(std::string text) {
    // Without a desktop clipboard the screen copies at once. Otherwise a job tries the desktop,
    // and if that fails its Done falls back on the screen with its own copy of the text. An empty
    // Done means that nothing is left to do.
    if (!has_desktop_clipboard()) return screen_.copy(text);
    (void)jobs_.start("clipboard", [this, text = std::move(text)](const Cancel& cancel) -> Jobs::Done {
        if (copy_to_desktop(text, cancel)) return {};
        return [this, text] { screen_.copy(text); };  // many terminals can do it too
    });
}

// Two rounds. The first settles what needs no open session: commands that the caller has to carry
// out return false, while version and copy are done here. What remains needs an open session and
// is answered with a notice until there is one. A new command that belongs to the caller must join
// the first group, or it ends in true with nothing done.
bool CommandRunner::run(const CommandLine& command, AgentTab& tab) {
    switch (command.command->id) {
        case Command::quit:
        case Command::new_:
        case Command::resume:
        case Command::statusline:
        case Command::theme:
        case Command::fork:
        case Command::help:
        case Command::image:
        case Command::images:
        case Command::paste: return false;
        case Command::version: say(tab, Tone::info, "version", ZELK_VERSION); return true;
        case Command::copy: {
            const auto& answers = tab.transcript().last_answers();
            if (answers.empty()) {
                say(tab, Tone::info, "clipboard", "No assistant reply to copy.");
                return true;
            }
            const std::vector<CopyTarget> targets = copy_targets(answers);
            const std::string_view wanted = command.argument.empty() ? "all" : command.argument;
            // Target names match exactly, with "all" standing in for a missing argument.
            auto target = std::ranges::find(targets, wanted, &CopyTarget::name);
            if (target == targets.end()) {
                say(tab, Tone::error, "clipboard",
                    "Copy target not found. Type /copy followed by a space to see targets.");
            } else {
                copy(target->text);
                say(tab, Tone::info, "clipboard", "Copied to clipboard.");
            }
            return true;
        }
        default: break;
    }
    if (!tab.is_open()) {
        say(tab, Tone::info, {}, "The session is still opening.");
        return true;
    }
    switch (command.command->id) {
        case Command::model: model(command.argument, tab); break;
        case Command::effort: effort(command.argument, tab); break;
        case Command::permissions: permissions(command.argument, tab); break;
        case Command::status: show_status(jobs_, tab); break;
        case Command::fast:
        case Command::ultrafast: speed(command.command->id, command.argument, tab); break;
        case Command::compact: compact(tab); break;
        case Command::allowlist: run_allowlist(command.argument, jobs_, tab); break;
        default: break;
    }
    return true;
}

}  // namespace zelk::tui
