/*
 * Reads the process's environment and lays it over settings that are already loaded.
 * apply_environment settles the provider first, then the model, whose key depends on it, and lets
 * take_variables go through the table and the sound variable, noting the environment as the source
 * of each key taken. The other functions answer single questions about the run, turn variables
 * into permission rules, or report network variables that can't be used. Most of them read through
 * environment_text, which treats blank as unset; those that must tell empty from unset call getenv
 * themselves.
 */
#include "engine/config/environment.h"

#include <algorithm>
#include <cstdlib>

#include "base/net/loopback_url.h"
#include "base/net/proxy.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"
#include "engine/config/layers.h"
#include "engine/config/words.h"

namespace zelk::config {

using Code = SettingsProblem::Code;

std::optional<std::string_view> environment_text(const char* variable) {
    // The view points into the environment itself, so it must be copied before the variable is
    // changed or unset.
    const char* value = std::getenv(variable);
    std::string_view text = value ? trim(value) : std::string_view();
    return text.empty() ? std::nullopt : std::optional(text);
}

namespace {

// A variable that has the value of one setting.
struct Variable {
    const char* name;
    std::string_view key;
    // Without a code, a value that can't be used is passed over in silence.
    std::optional<Code> problem;  // when the value can't be used
    bool (*take)(Settings& settings, std::string_view text);
};

// Makes one function for the table out of a parser and a member. The member is written only if
// parsing succeeds, so a bad value leaves what the files said.
template <auto kParse, auto kMember>
bool take_parsed(Settings& settings, std::string_view text) {
    auto value = kParse(text);
    if (value) settings.*kMember = *std::move(value);
    return value.has_value();
}
std::optional<std::string> model_id(std::string_view text) {
    return is_model_id(text) ? std::optional<std::string>(text) : std::nullopt;
}
std::optional<std::string> any_text(std::string_view text) { return std::string(text); }
// It only switches them off.
std::optional<bool> no_upgrades(std::string_view text) {
    // Other values, "1" and "true" too, give nothing, so they can't switch on what the files
    // switched off.
    return text == "0" || equal_ignoring_case(text, "false") ? std::optional(false) : std::nullopt;
}

using S = Settings;
// A new variable needs only a row here, with a parser that returns an optional of what its member
// takes.
constexpr Variable kVariables[] = {
    {"ZELK_ULTRAFAST", "ultrafast_mode", Code::env_ultrafast, take_parsed<parse_switch, &S::ultrafast_mode>},
    {"ZELK_REVIEW_MODEL", "review_model", Code::env_review_model, take_parsed<model_id, &S::review_model>},
    {"ZELK_PROVIDER_ORDER", "provider_order", Code::env_provider_order,
     take_parsed<parse_provider_order, &S::provider_order>},
    {"ZELK_PROVIDER_STRICT", "provider_strict", Code::env_provider_strict,
     take_parsed<parse_switch, &S::provider_strict>},
    {"ZELK_PERMISSION_MODE", "permission_mode", Code::env_permission_mode,
     take_parsed<parse_permission_mode, &S::permission_mode>},
    {"ZELK_MAX_AGENT_STEPS", "max_agent_steps", Code::env_max_agent_steps,
     take_parsed<parse_count, &S::max_agent_steps>},
    {"ZELK_AUTO_COMPACT_PERCENT", "auto_compact_percent", Code::env_auto_compact_percent,
     take_parsed<parse_auto_compact_percent, &S::auto_compact_percent>},
    {"ZELK_THEME", "theme", {}, take_parsed<any_text, &S::theme>},
    {"ZELK_AUTO_UPGRADE", "auto_upgrade", {}, take_parsed<no_upgrades, &S::auto_upgrade>}};

enum class SoundLevel { off, on, max };
std::optional<SoundLevel> environment_sound() {
    auto text = environment_text("ZELK_SOUND");
    if (!text) return std::nullopt;
    if (equal_ignoring_case(*text, "max")) return SoundLevel::max;
    for (std::string_view off : {"0", "false", "off"})
        if (equal_ignoring_case(*text, off)) return SoundLevel::off;
    // Whatever is neither "max" nor one of the words for off means on: "OFF" is off, while "quiet"
    // is on.
    return SoundLevel::on;
}

}  // namespace

void take_variables(LoadedSettings& loaded,
                    const std::function<void(std::string_view key, std::string_view variable)>& taken) {
    for (const Variable& variable : kVariables) {
        auto text = environment_text(variable.name);
        if (!text) continue;
        // `taken` is called only after the value was stored, so a refused one doesn't count as
        // coming from the environment.
        if (variable.take(loaded.settings, *text)) {
            taken(variable.key, variable.name);
        } else if (variable.problem) {
            trace("config", "{} can't be used", variable.name);
            loaded.problems.push_back({*variable.problem, false, {}});
        }
    }
    if (auto level = environment_sound()) {
        const bool on = *level != SoundLevel::off;
        // One variable settles all three at once, whatever the files say of each: "0" makes all of
        // them false, "1" the first two true, "max" all three.
        loaded.settings.sound = {.turn_end = on, .attention_required = on, .max = *level == SoundLevel::max};
        for (std::string_view key : {"sound.turn_end", "sound.attention_required", "sound.max"})
            taken(key, "ZELK_SOUND");
    }
}

Result<void> apply_environment(LoadedSettings& loaded, bool ignore_provider) {
    Settings& settings = loaded.settings;
    auto from_here = [&](std::string_view key) { set_source(loaded, key, Source::environment); };

    // Drops the provider of the files too, and ZELK_PROVIDER isn't even read, so a bad value in it
    // can't fail the run.
    if (ignore_provider) {
        settings.provider.reset();
    } else {
        if (auto text = environment_text("ZELK_PROVIDER")) {
            settings.provider = parse_provider(*text);
            if (!settings.provider) return fail("InvalidProviderValue", "ZELK_PROVIDER names no provider.");
            from_here("provider");
        }
        // Also for a provider that came from the files. It has to follow the override, so that the
        // one in force is bound to the connections.
        if (settings.provider)
            settings.provider = TRY(bind_provider(*std::move(settings.provider), settings.connections));
    }
    if (auto model = environment_text("ZELK_MODEL")) {
        settings.environment_model = *model;
        // The model is noted under the provider settled above, or under the default ProviderRef if
        // there is none. Before that step the key could name the wrong one.
        from_here("models." + provider_word(settings.provider.value_or(ProviderRef{})));
    }

    take_variables(loaded, [&](std::string_view key, std::string_view) { from_here(key); });
    return {};
}

// An unset variable is an empty optional, which is never equal to "1".
bool is_read_only_run() { return environment_text("ZELK_READ_ONLY") == "1"; }

std::optional<std::string> persons_words() {
    // Neither trimmed nor checked for blank: a variable that is set but empty has to arrive as an
    // empty text, not as nothing.
    const char* words = std::getenv("ZELK_PERSONS_WORDS");
    return words ? std::optional<std::string>(words) : std::nullopt;
}

std::optional<std::string> take_system_text() {
    const char* text = std::getenv("ZELK_SYSTEM_TEXT");
    // Copied before unsetenv, after which the pointer from getenv may no longer be used. A second
    // call finds nothing.
    std::optional<std::string> taken = text ? std::optional<std::string>(text) : std::nullopt;
    ::unsetenv("ZELK_SYSTEM_TEXT");
    return taken;
}

std::vector<std::string> unseen_files() {
    std::vector<std::string> files;
    // The views from split point into this string, so it has to outlive the loop.
    const std::string lines(environment_text("ZELK_UNSEEN_FILES").value_or(""));
    for (std::string_view path : split(lines, '\n'))
        if (path.starts_with('/')) files.emplace_back(path);
    return files;
}

std::string helped_session() { return std::string(environment_text("ZELK_HELPS_SESSION").value_or("")); }

std::vector<PermissionRule> environment_rules() {
    std::vector<PermissionRule> rules;
    const std::string readable(environment_text("ZELK_READABLE_FILES").value_or(""));
    // Relative paths and empty lines are dropped. So are paths with "*" or "?", since rules take
    // patterns, as those below do, and one line is meant to allow one file.
    for (std::string_view path : split(readable, '\n'))
        if (path.starts_with('/') && path.find_first_of("*?") == path.npos)
            rules.push_back({"read", std::string(path), PermissionRule::Decision::allow});
    // Read-only wins if both variables are set: it forbids editing and the tools below, whereas
    // ZELK_EDITS_ONLY leaves editing open. With neither, only the rules for readable files are
    // returned.
    const bool reads = is_read_only_run();
    if (!reads && environment_text("ZELK_EDITS_ONLY") != "1") return rules;
    auto forbid = [&](std::string_view tool) {
        rules.push_back({std::string(tool), "*", PermissionRule::Decision::deny});
    };
    if (reads) forbid("edit");
    for (std::string_view tool :
         {"bash", "shell", "terminal", "monitor", "subagent", "install_skill", "ask_user_question", "mcp_*"})
        forbid(tool);
    return rules;
}

std::optional<PermissionMode> agent_program_mode() {
    return parse_permission_mode(environment_text("ZELK_AGENT_PROGRAM_MODE").value_or(""));
}

void check_network_environment(std::vector<SettingsProblem>& problems) {
    // What a proxy variable says wrong, or nothing: the first that holds something counts.
    auto check = [](std::initializer_list<const char*> variables) -> std::string {
        // Blank variables are skipped, and the first other one decides: if it is good, a bad one
        // after it goes unmentioned.
        for (const char* variable : variables) {
            const char* value = std::getenv(variable);
            std::string_view text = value ? trim(value, " \t") : std::string_view();
            if (text.empty()) continue;
            auto proxy = parse_proxy(text);
            if (proxy) return {};
            size_t scheme = text.find("://");
            // Only the scheme is quoted, not the rest of the value, which may hold a password.
            if (proxy.error() == "UnsupportedProxyScheme" && scheme != text.npos)
                return std::string(variable) + " names a " + printable(text.substr(0, scheme)) +
                       " proxy, which zelk does not support, so zelk connects directly. Use an http:// proxy "
                       "URL.";
            return std::string(variable) + " is not a valid proxy URL, so zelk connects directly.";
        }
        return {};
    };
    std::string proxy = check({"https_proxy", "HTTPS_PROXY", "all_proxy", "ALL_PROXY"});
    // Asked only if the first check found nothing, as both share all_proxy: one bad value there
    // would otherwise be reported twice.
    if (proxy.empty()) proxy = check({"http_proxy", "HTTP_PROXY", "all_proxy", "ALL_PROXY"});
    if (!proxy.empty()) problems.push_back({Code::proxy_ignored, false, std::move(proxy)});

    if (!environment_text("ZELK_GATEWAY_BASE_URL")) return;
    // Not null, since environment_text has just found text in it. The address is checked as it
    // stands, white space included.
    std::string_view address = std::getenv("ZELK_GATEWAY_BASE_URL");
    if (auto good = check_loopback_url(address); !good) {
        // A name and password in it are not for the screen.
        std::string shown(address);
        size_t at = shown.find('@'), start = shown.find("://");
        if (at != shown.npos) {
            start = start == shown.npos || start > at ? 0 : start + 3;
            shown.replace(start, at - start, "***");
        }
        std::string safe = printable(shown);
        // Cut after printable, which may lengthen the text, so that the limit holds for what is
        // shown. The ellipsis appears only if something was cut off.
        std::string_view cut = utf8_prefix(safe, 200);
        problems.push_back({Code::gateway_base_url_ignored, false,
                            "ZELK_GATEWAY_BASE_URL=" + std::string(cut) +
                                (cut.size() < safe.size() ? "…" : "") + " is ignored: " + good.error().text +
                                ". zelk uses the default gateway; this variable takes only a loopback "
                                "http:// address with a port, such as http://127.0.0.1:8080."});
    }
}

}  // namespace zelk::config
