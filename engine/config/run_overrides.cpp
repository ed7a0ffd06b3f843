/*
 * Translates between command-line flags, RunOverrides and Settings. One table, kRunFlags, serves
 * both directions: apply_run_flag finds a flag by name and lets it change the overrides, and
 * run_flag_words walks the table to write flags that give the same overrides again.
 * apply_overrides then lays what is present over the settings. The functions at the end only word
 * messages.
 */
#include "engine/config/run_overrides.h"

#include <algorithm>
#include <functional>

#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/nearest_name.h"
#include "engine/config/words.h"

namespace zelk::config {

namespace {

// One flag, in both directions.
struct RunFlag {
    std::string_view name;
    std::string_view accepts;                             // for the complaint; empty: it just names the value
    bool (*take)(RunOverrides&, std::string_view value);  // false: no such value, and nothing has changed
    // What follows the name where this flag is needed to say the overrides again; null: another one says it.
    std::optional<std::string> (*say)(const RunOverrides&) = nullptr;
};

// The member changes only when there is a value, so a word that couldn't be parsed leaves an
// earlier flag's choice in place.
template <typename T>
bool take_value(std::optional<T>& member, std::optional<T> value) {
    if (value) member = std::move(value);
    return value.has_value();
}
// The short flags set the same member as --permission-mode and have no say of their own, so --yolo
// is said again as --permission-mode with its word.
bool take_mode(RunOverrides& run, PermissionMode mode) { return take_value(run.permission_mode, {mode}); }
// The other one becomes false, not absent: absent would let a mode that is on in the settings stay
// on beside this one.
bool take_only(std::optional<bool>& on, std::optional<bool>& off) {
    on = true;
    off = false;
    return true;
}
// An absent member needs no flag; a present one gives "=" and its word, which run_flag_words puts
// behind the name.
std::optional<std::string> said(const auto& member, auto word_of) {
    return member ? std::optional("=" + std::string(word_of(*member))) : std::nullopt;
}
// An empty string means the bare flag is needed, nothing means it isn't. The two must not be mixed
// up.
std::optional<std::string> said_if(bool needed) {
    return needed ? std::optional(std::string()) : std::nullopt;
}

using Run = RunOverrides;
using Text = std::string_view;
// The order matters, since run_flag_words follows it and a later flag replaces an earlier one.
// After --fast, fast is true and ultrafast false, and "--fast" alone is said because it turns the
// other off. After --ultrafast the words are "--no-fast" and "--ultrafast", which end in the same
// state in that order.
constexpr RunFlag kRunFlags[] = {
    {"--permission-mode", "ask, auto, or full-access",
     [](Run& run, Text value) { return take_value(run.permission_mode, parse_permission_mode(value)); },
     [](const Run& run) { return said(run.permission_mode, permission_mode_word); }},
    {"--ask", {}, [](Run& run, Text) { return take_mode(run, PermissionMode::ask); }},
    {"--auto", {}, [](Run& run, Text) { return take_mode(run, PermissionMode::auto_); }},
    {"--full-access", {}, [](Run& run, Text) { return take_mode(run, PermissionMode::full_access); }},
    {"--yolo", {}, [](Run& run, Text) { return take_mode(run, PermissionMode::full_access); }},
    {"--provider", "gateway, google, codex, grok, or a configured provider name",
     [](Run& run, Text value) { return take_value(run.provider, parse_provider(value)); },
     [](const Run& run) { return said(run.provider, provider_word); }},
    {"--model",
     {},
     [](Run& run, Text value) {
         // A blank model is refused before anything is stored, so an earlier one stays. Otherwise
         // it is kept without the space around it.
         if (trim(value).empty()) return false;
         run.model = trim(value);
         return true;
     },
     [](const Run& run) { return said(run.model, std::identity()); }},
    {"--effort",
     {},
     [](Run& run, Text value) { return take_value(run.effort, parse_effort(value)); },
     [](const Run& run) { return said(run.effort, std::identity()); }},
    {"--no-fast",
     {},
     [](Run& run, Text) { return take_value(run.fast_mode, {false}); },
     [](const Run& run) { return said_if(run.fast_mode == false); }},
    {"--no-ultrafast",
     {},
     [](Run& run, Text) { return take_value(run.ultrafast_mode, {false}); },
     [](const Run& run) { return said_if(run.ultrafast_mode == false && run.fast_mode != true); }},
    // Behind those that turn the other one off.
    {"--fast",
     {},
     [](Run& run, Text) { return take_only(run.fast_mode, run.ultrafast_mode); },
     [](const Run& run) { return said_if(run.fast_mode == true); }},
    {"--ultrafast",
     {},
     [](Run& run, Text) { return take_only(run.ultrafast_mode, run.fast_mode); },
     [](const Run& run) { return said_if(run.ultrafast_mode == true); }},
    {"--provider-order", "comma-separated provider slugs (letters, digits, '-'), at most 8, with no repeats",
     [](Run& run, Text value) { return take_value(run.provider_order, parse_provider_order(value)); },
     [](const Run& run) { return said(run.provider_order, [](auto& slugs) { return join(slugs, ","); }); }},
    {"--provider-strict",
     {},
     [](Run& run, Text) { return take_value(run.provider_strict, {true}); },
     [](const Run& run) { return said_if(run.provider_strict == true); }},
    {"--no-provider-strict",
     {},
     [](Run& run, Text) { return take_value(run.provider_strict, {false}); },
     [](const Run& run) { return said_if(run.provider_strict == false); }}};

}  // namespace

// False means that the name is no run flag and nothing was touched; an error means that the flag
// is known but its value isn't usable. A caller has to tell these two apart.
Result<bool> apply_run_flag(RunOverrides& overrides, std::string_view name, std::string_view value) {
    auto flag = std::ranges::find(kRunFlags, name, &RunFlag::name);
    if (flag == std::end(kRunFlags)) return false;
    if (flag->take(overrides, value)) return true;
    // Where the accepted values can be listed, the message lists them; otherwise it repeats the
    // value, made printable since it comes from the command line.
    return fail("InvalidAgentRunValue",
                flag->accepts.empty() ? "invalid value for " + std::string(name) + ": " + printable(value)
                                      : std::string(name) + " accepts " + std::string(flag->accepts));
}

// The words come in table order, not in the order in which the flags were given. Entries without
// say are passed over, as another entry speaks for their member.
std::vector<std::string> run_flag_words(const RunOverrides& overrides) {
    std::vector<std::string> words;
    for (const RunFlag& flag : kRunFlags)
        if (auto rest = flag.say ? flag.say(overrides) : std::nullopt)
            words.push_back(std::string(flag.name) + *rest);
    return words;
}

Result<void> apply_overrides(const RunOverrides& overrides, Settings& settings) {
    // Binding the provider is the only step that can fail, so it comes first: an undeclared
    // connection leaves the settings untouched.
    if (overrides.provider) settings.provider = TRY(bind_provider(*overrides.provider, settings.connections));
    if (overrides.provider_order) settings.provider_order = *overrides.provider_order;
    if (overrides.provider_strict) settings.provider_strict = *overrides.provider_strict;
    if (overrides.permission_mode) settings.permission_mode = *overrides.permission_mode;
    if (overrides.effort) settings.effort = *overrides.effort;
    // The test is for presence, not for the value: --no-fast holds false and must still switch off
    // a fast mode that the settings turn on.
    if (overrides.fast_mode) settings.fast_mode = *overrides.fast_mode;
    if (overrides.ultrafast_mode) settings.ultrafast_mode = *overrides.ultrafast_mode;
    return {};
}

// The prefix is repeated before the suggestion, so that what is offered can be typed as it stands.
// Without a near enough name the question is left out.
std::string unknown_setting_text(std::string_view key, std::span<const std::string_view> candidates,
                                 std::string_view prefix) {
    std::string before(prefix), text = "unknown setting " + before + printable(key);
    std::string_view meant = nearest_name(key, candidates);
    return meant.empty() ? text : text + " (did you mean " + before + printable(meant) + "?)";
}

// Key and value are made printable because they may hold anything a person typed; the expected
// text is put in as it is, so it should be the program's own wording.
std::string invalid_value_text(std::string_view key, std::string_view value, std::string_view expected) {
    return "invalid value for " + printable(key) + ": " + printable(value) + " (use " +
           std::string(expected) + ")";
}

std::string refused_change_text(std::string_view key, std::string_view value, std::string_view reason) {
    return "can't change " + printable(key) + " with " + printable(value) + "; " + std::string(reason);
}

// The built-in names also stand in the --provider entry of kRunFlags; a new one has to be added to
// both texts.
std::string unknown_provider_text(std::string_view name) {
    return "unknown provider " + printable(name) +
           "; expected gateway, google, codex, grok, or a name under \"providers\" in " +
           user_settings_label() + " or an installed mod";
}

}  // namespace zelk::config
