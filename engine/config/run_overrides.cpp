#include "engine/config/run_overrides.h"

#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/nearest_name.h"
#include "engine/config/words.h"

namespace zelk::config {

Result<bool> apply_run_flag(RunOverrides& overrides, std::string_view flag, std::string_view value) {
    auto set = [&](auto& out, auto parsed, std::string_view hint) -> Result<bool> {
        if (!parsed)
            return fail("InvalidAgentRunValue",
                        hint.empty() ? "invalid value for " + std::string(flag) + ": " + printable(value)
                                     : std::string(flag) + " accepts " + std::string(hint));
        out = *std::move(parsed);
        return true;
    };
    auto only = [&](std::optional<bool>& on, std::optional<bool>& off) {
        on = true;
        off = false;
        return true;
    };
    auto mode = [&](PermissionMode chosen) {
        overrides.permission_mode = chosen;
        return true;
    };

    if (flag == "--permission-mode")
        return set(overrides.permission_mode, parse_permission_mode(value), "ask, auto, or full-access");
    if (flag == "--ask") return mode(PermissionMode::ask);
    if (flag == "--auto") return mode(PermissionMode::auto_);
    if (flag == "--full-access" || flag == "--yolo") return mode(PermissionMode::full_access);
    if (flag == "--provider")
        return set(overrides.provider, parse_provider(value),
                   "gateway, google, codex, grok, or a configured provider name");
    if (flag == "--model") {
        std::string_view model = trim(value);
        return set(overrides.model, model.empty() ? std::nullopt : std::optional<std::string>(model), {});
    }
    if (flag == "--effort") return set(overrides.effort, parse_effort(value), {});
    if (flag == "--fast") return only(overrides.fast_mode, overrides.ultrafast_mode);
    if (flag == "--ultrafast") return only(overrides.ultrafast_mode, overrides.fast_mode);
    if (flag == "--no-fast") return set(overrides.fast_mode, std::optional(false), {});
    if (flag == "--no-ultrafast") return set(overrides.ultrafast_mode, std::optional(false), {});
    if (flag == "--provider-order") {
        auto order = parse_provider_order(value);
        return set(overrides.provider_order, std::move(order),
                   "comma-separated provider slugs (letters, digits, '-'), at most 8, with no repeats");
    }
    if (flag == "--provider-strict") return set(overrides.provider_strict, std::optional(true), {});
    if (flag == "--no-provider-strict") return set(overrides.provider_strict, std::optional(false), {});
    return false;
}

Result<void> apply_overrides(const RunOverrides& overrides, Settings& settings) {
    if (overrides.provider) settings.provider = TRY(bind_provider(*overrides.provider, settings.connections));
    if (overrides.provider_order) settings.provider_order = *overrides.provider_order;
    if (overrides.provider_strict) settings.provider_strict = *overrides.provider_strict;
    if (overrides.permission_mode) settings.permission_mode = *overrides.permission_mode;
    if (overrides.effort) settings.effort = *overrides.effort;
    if (overrides.fast_mode) settings.fast_mode = *overrides.fast_mode;
    if (overrides.ultrafast_mode) settings.ultrafast_mode = *overrides.ultrafast_mode;
    return {};
}

std::string unknown_setting_text(std::string_view key, std::span<const std::string_view> candidates,
                                 std::string_view prefix) {
    std::string before(prefix), text = "unknown setting " + before + printable(key);
    std::string_view meant = nearest_name(key, candidates);
    return meant.empty() ? text : text + " (did you mean " + before + printable(meant) + "?)";
}

std::string invalid_value_text(std::string_view key, std::string_view value, std::string_view expected) {
    return "invalid value for " + printable(key) + ": " + printable(value) + " (use " +
           std::string(expected) + ")";
}

std::string refused_change_text(std::string_view key, std::string_view value, std::string_view reason) {
    return "can't change " + printable(key) + " with " + printable(value) + "; " + std::string(reason);
}

std::string unknown_provider_text(std::string_view name) {
    return "unknown provider " + printable(name) +
           "; expected gateway, google, codex, grok, or a name under \"providers\" in " +
           user_settings_label() + " or an installed mod";
}

}  // namespace zelk::config
