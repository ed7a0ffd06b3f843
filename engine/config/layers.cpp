#include "engine/config/layers.h"

#include <algorithm>

#include "base/text/cut.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"
#include "engine/config/connection_checks.h"
#include "engine/config/shortcuts.h"
#include "engine/config/words.h"

namespace zelk::config {

namespace {

constexpr size_t kMostSavedModels = 35;

class LayerReader {
public:
    LayerReader(const json::Value& object, Layer layer, LoadedSettings& loaded)
        : object_(object), layer_(layer), loaded_(loaded), out_(loaded.settings) {}

    Result<void> read() {
        if (!object_.is(json::Kind::object)) return fail("InvalidSettingsShape");
        if (layer_ == Layer::user) {
            TRY(connections());
            read_shortcuts();
            text("language", out_.language);
            endpoint();
        }
        if (layer_ != Layer::project) {
            if (object_["skill_match_fuzzy"]) return fail("RetiredSkillMatchFuzzy");
            TRY(models_and_modes());
            TRY(tools());
            TRY(switches());
            TRY(appearance());
            if (json::Value rules = object_["permission"]) {
                std::vector<PermissionRule> more = TRY(parse_permission_rules(rules));
                for (PermissionRule& rule : more) {
                    rule.workspace = layer_ == Layer::workspace;
                    out_.permission_rules.push_back(std::move(rule));
                }
                note("permission");
            }
        }
        return everywhere();
    }

    // Only what decides where prompts go.
    Result<void> read_destination() {
        if (layer_ == Layer::user) {
            TRY(connections());
            endpoint();
        }
        TRY(provider());
        return models();
    }

private:
    void note(std::string_view key) {
        set_source(loaded_, key,
                   layer_ == Layer::project ? Source::project
                   : layer_ == Layer::user  ? Source::user
                                            : Source::workspace);
    }

    Result<void> boolean(std::string_view key, bool& out, std::string_view wrong_type) {
        return member(object_, key, key, out, wrong_type);
    }
    Result<void> member(const json::Value& object, std::string_view name, std::string_view dotted, bool& out,
                        std::string_view wrong_type) {
        json::Value value = object[name];
        if (!value) return {};
        if (!value.boolean()) return fail(wrong_type);
        out = *value.boolean();
        note(dotted);
        return {};
    }

    // A value in words: `parse` turns the text into what the setting holds.
    Result<void> words(std::string_view key, auto& out, auto parse, std::string_view wrong_type,
                       std::string_view refused) {
        json::Value value = object_[key];
        if (!value) return {};
        if (!value.string()) return fail(wrong_type);
        auto parsed = parse(*value.string());
        if (!parsed) return fail(refused);
        out = *std::move(parsed);
        note(key);
        return {};
    }

    Result<void> integer(std::string_view key, int64_t least, int64_t most, auto& out,
                         std::string_view wrong_type, std::string_view refused) {
        json::Value value = object_[key];
        if (!value) return {};
        auto number = value.integer();
        if (!number) return fail(wrong_type);
        if (*number < least || *number > most) return fail(refused);
        out = static_cast<std::remove_reference_t<decltype(out)>>(*number);
        note(key);
        return {};
    }

    void text(std::string_view key, std::string& out) {
        if (auto value = object_[key].text(); !value.empty()) {
            out = value;
            note(key);
        }
    }

    Result<void> connections() {
        json::Value providers = object_["providers"];
        if (!providers) return {};
        auto parsed = parse_connections(providers);
        if (!parsed) return fail(parsed.error().name, "providers." + parsed.error().text);
        out_.connections = std::move(parsed->connections);
        for (std::string& warning : parsed->warnings)
            loaded_.problems.push_back(
                {SettingsProblem::Code::connection_warning, false, std::move(warning)});
        return {};
    }

    void read_shortcuts() {
        json::Value value = object_["shortcuts"];
        if (!value) return;
        std::string problem = shortcuts_problem(value);
        if (problem.empty()) {
            out_.shortcuts = value.raw();
            note("shortcuts");
        } else {
            loaded_.problems.push_back({SettingsProblem::Code::shortcuts_problem, false, std::move(problem)});
        }
    }

    void endpoint() {
        if (json::Value value = object_["gateway_endpoint"]) {
            out_.gateway_endpoint = parse_gateway_endpoint(value);
            note("gateway_endpoint");
        }
    }

    Result<void> provider() {
        return words("provider", out_.provider, parse_provider, "InvalidProviderType",
                     "InvalidProviderValue");
    }

    Result<void> save_model(std::string_view provider, const json::Value& value, std::string_view wrong_type,
                            std::string_view refused) {
        auto model = value.string();
        if (!model) return fail(wrong_type);
        if (!is_model_id(*model)) return fail(refused);
        auto saved = std::ranges::find(out_.models, provider, &SavedModel::provider);
        if (saved != out_.models.end()) {
            saved->model = *model;
        } else if (out_.models.size() == kMostSavedModels) {
            return fail("TooManyModelPreferences");
        } else {
            out_.models.push_back({std::string(provider), std::string(*model)});
        }
        note("models." + std::string(provider));
        return {};
    }

    Result<void> models() {
        json::Value models = object_["models"];
        if (!models) return {};
        if (!models.is(json::Kind::object)) return fail("InvalidModelType");
        for (auto [name, model] : models.members()) {
            auto provider = parse_provider(name);
            if (!provider) return fail("InvalidProviderValue");
            TRY(save_model(provider_word(*provider), model, "InvalidModelType", "InvalidModelValue"));
        }
        return {};
    }

    Result<void> models_and_modes() {
        TRY(integer("auto_compact_percent", 10, 80, out_.auto_compact_percent,
                    "InvalidAutoCompactPercentType", "InvalidAutoCompactPercentValue"));
        if (json::Value model = object_["model"])
            TRY(save_model("gateway", model, "InvalidModelType", "InvalidModelValue"));
        TRY(provider());
        if (json::Value model = object_["codex_model"])
            TRY(save_model("codex", model, "InvalidCodexModelType", "InvalidCodexModelValue"));
        if (json::Value model = object_["grok_model"])
            TRY(save_model("grok", model, "InvalidGrokModelType", "InvalidGrokModelValue"));
        TRY(models());
        TRY(words("permission_mode", out_.permission_mode, parse_permission_mode, "InvalidPermissionModeType",
                  "InvalidPermissionMode"));
        TRY(words("credential_source", out_.credential_source, parse_credential_source,
                  "InvalidCredentialSourceType", "InvalidCredentialSource"));
        return boolean("yolo_acknowledged", out_.yolo_acknowledged, "InvalidYoloAcknowledgedType");
    }

    Result<void> tools() {
        if (json::Value limits = object_["context_limits"]) {
            using enum ContextLimit::From;
            out_.context_limits = TRY(parse_context_limits(limits, out_.context_limits,
                                                           layer_ == Layer::workspace ? workspace : user));
            note("context_limits");
        }
        if (json::Value placement = object_["tool_placement"]) {
            if (!placement.is(json::Kind::object)) return fail("InvalidToolPlacementType");
            for (auto [tool, value] : placement.members()) {
                if (!is_movable_tool(tool)) return fail("UnknownToolPlacementTool");
                auto place = parse_tool_placement(value.text());
                if (!place) return fail("InvalidToolPlacementValue");
                place_tool(out_, tool, place->on_demand);
                note("tool_placement." + std::string(tool));
            }
        }
        if (json::Value choice = object_["first_call_tool_choice"]) {
            if (!choice.string()) return fail("InvalidFirstCallToolChoiceType");
            std::string_view word = trim(choice.text());
            bool none = equal_ignoring_case(word, "none");
            if (none || equal_ignoring_case(word, "auto")) {
                out_.first_call_tool_choice =
                    none ? Settings::FirstToolChoice::none : Settings::FirstToolChoice::auto_;
                note("first_call_tool_choice");
            } else if (!word.empty()) {
                trace("config", "first_call_tool_choice has an unknown word");
            }
        }
        if (json::Value reviewer = object_["review_model"]) {
            if (!reviewer.string()) return fail("InvalidReviewModelType");
            std::string_view model = trim(reviewer.text());
            if (!model.empty()) {
                if (!is_model_id(model)) return fail("InvalidReviewModelValue");
                out_.review_model = model;
                note("review_model");
            }
        }
        auto name = [](std::string_view word) {
            return is_sandbox_name(word) ? std::optional<std::string>(word) : std::nullopt;
        };
        TRY(words("sandbox_team", out_.sandbox_team, name, "InvalidSandboxTeamType",
                  "InvalidSandboxTeamValue"));
        return words("sandbox_project", out_.sandbox_project, name, "InvalidSandboxProjectType",
                     "InvalidSandboxProjectValue");
    }

    Result<void> switches() {
        TRY(boolean("fast_mode", out_.fast_mode, "InvalidFastModeType"));
        TRY(boolean("ultrafast_mode", out_.ultrafast_mode, "InvalidUltrafastModeType"));
        TRY(boolean("fast_mode_model_bound", out_.fast_mode_model_bound, "InvalidFastModeBindingType"));
        TRY(boolean("slash_menu_categories", out_.slash_menu_categories, "InvalidSlashMenuCategoriesType"));
        TRY(boolean("collapse_tool_calls", out_.collapse_tool_calls, "InvalidCollapseToolCallsType"));
        TRY(boolean("session_titles", out_.session_titles, "InvalidSessionTitlesType"));
        TRY(boolean("cache_warming", out_.cache_warming, "InvalidCacheWarmingType"));
        TRY(boolean("korv_session_rename", out_.korv_session_rename, "InvalidKorvSessionRenameType"));
        TRY(boolean("message_background", out_.message_background, "InvalidMessageBackgroundType"));
        TRY(boolean("auto_upgrade", out_.auto_upgrade, "InvalidAutoUpgradeType"));
        TRY(boolean("korv_resume_rule", out_.korv_resume_rule, "InvalidKorvResumeRuleType"));
        auto channel = out_.update_channel;
        TRY(words("update_channel", channel, parse_update_channel, "InvalidUpdateChannelType",
                  "InvalidUpdateChannelValue"));
        if (layer_ == Layer::user) out_.update_channel = channel;  // a workspace doesn't choose the release
        return {};
    }

    Result<void> appearance() {
        if (json::Value theme = object_["theme"]; theme && !theme.string()) return fail("InvalidThemeType");
        text("theme", out_.theme);
        if (json::Value folders = object_["skill_symlink_authorities"]) {
            out_.skill_symlink_authorities = TRY(parse_symlink_authorities(folders));
            note("skill_symlink_authorities");
        }
        if (json::Value history = object_["prompt_history"]) {
            if (!history.is(json::Kind::object)) return fail("InvalidPromptHistoryType");
            TRY(member(history, "enabled", "prompt_history.enabled", out_.prompt_history,
                       "InvalidPromptHistoryEnabledType"));
        }
        if (json::Value experimental = object_["experimental"]) {
            if (!experimental.is(json::Kind::object)) return fail("InvalidExperimentalType");
            TRY(member(experimental, "hooks", "experimental.hooks", out_.hooks,
                       "InvalidExperimentalHooksType"));
            TRY(member(experimental, "workspace_capture", "experimental.workspace_capture",
                       out_.workspace_capture, "InvalidExperimentalWorkspaceCaptureType"));
            TRY(member(experimental, "sandbox_execution", "experimental.sandbox_execution",
                       out_.sandbox_execution, "InvalidExperimentalSandboxExecutionType"));
            TRY(member(experimental, "monitor", "experimental.monitor", out_.monitor,
                       "InvalidExperimentalMonitorType"));
        }
        if (object_["effort"].is(json::Kind::null)) {
            out_.effort = "auto";
            note("effort");
        } else {
            TRY(words("effort", out_.effort, parse_effort, "InvalidEffortType", "InvalidEffortValue"));
        }

        // The older names first and without complaint: what the newer object holds replaces them.
        struct Item {
            std::string_view name, dotted, wrong_type;
            bool& out;
        };
        auto group = [&](std::string_view older, std::string_view newer,
                         std::initializer_list<Item> items) -> Result<void> {
            json::Value before = object_[older], now = object_[newer];
            for (const Item& item : items) {
                if (before[item.name].boolean() && !now[item.name]) {
                    item.out = *before[item.name].boolean();
                    note(item.dotted);
                }
                TRY(member(now, item.name, item.dotted, item.out, item.wrong_type));
            }
            return {};
        };
        auto& line = out_.status_line;
        Item context{"context", "status_line.context", "InvalidStatusLineContextType", line.context};
        Item session{"session", "status_line.session", "InvalidStatusLineSessionType", line.session};
        Item workspace{"workspace", "status_line.workspace", "InvalidStatusLineWorkspaceType",
                       line.workspace};
        if (layer_ == Layer::workspace)
            TRY(group("statusLine", "status_line", {context, session}));
        else
            TRY(group("statusLine", "status_line", {context, session, workspace}));
        auto& sound = out_.sound;
        return group("notifications", "sound",
                     {{"turn_end", "sound.turn_end", "InvalidNotificationTurnEndType", sound.turn_end},
                      {"attention_required", "sound.attention_required",
                       "InvalidNotificationAttentionRequiredType", sound.attention_required},
                      {"max", "sound.max", "InvalidNotificationMaxType", sound.max}});
    }

    // The keys that a project may set for everyone who works on it.
    Result<void> everywhere() {
        if (json::Value order = object_["provider_order"]) {
            out_.provider_order = TRY(read_provider_order(order));
            note("provider_order");
        }
        TRY(boolean("provider_strict", out_.provider_strict, "InvalidProviderStrictType"));
        TRY(integer("max_agent_steps", 0, INT64_MAX, out_.max_agent_steps, "InvalidMaxAgentStepsType",
                    "InvalidMaxAgentStepsValue"));
        TRY(integer("max_tool_result_bytes", 1024, INT64_MAX, out_.max_tool_result_bytes,
                    "InvalidMaxToolResultBytesType", "InvalidMaxToolResultBytesValue"));
        return boolean("context", out_.project_instructions, "InvalidContextType");
    }

    const json::Value& object_;
    Layer layer_;
    LoadedSettings& loaded_;
    Settings& out_;
};

SettingsProblem::Code problem_code(std::string_view error) {
    using Code = SettingsProblem::Code;
    static constexpr std::pair<std::string_view, Code> kCodes[]{
        {"InvalidModelValue", Code::invalid_model},
        {"RetiredSkillMatchFuzzy", Code::retired_key},
        {"InvalidContextLimitsType", Code::invalid_context_limits},
        {"UnknownContextLimit", Code::invalid_context_limits},
        {"InvalidContextLimitValue", Code::invalid_context_limits},
        {"UnknownToolPlacementTool", Code::invalid_tool_placement},
        {"InvalidToolPlacementValue", Code::invalid_tool_placement},
        {"InvalidToolPlacementType", Code::invalid_tool_placement},
        {"InvalidSkillSymlinkAuthorities", Code::invalid_skill_symlink_authorities}};
    for (auto [name, code] : kCodes)
        if (name == error) return code;
    return Code::unusable_file;
}

}  // namespace

void set_source(LoadedSettings& loaded, std::string_view key, Source source) {
    auto known = std::ranges::find(loaded.sources, key, &LoadedSettings::KeySource::key);
    if (known != loaded.sources.end())
        known->source = source;
    else
        loaded.sources.push_back({std::string(key), source});
}

Result<void> read_layer(const json::Value& object, Layer layer, LoadedSettings& loaded) {
    LoadedSettings next = loaded;
    TRY(LayerReader(object, layer, next).read());
    loaded = std::move(next);
    return {};
}

Result<void> apply_layer(const json::Value& object, Layer layer, LoadedSettings& loaded) {
    auto read = read_layer(object, layer, loaded);
    if (read) return {};
    std::string_view error = read.error().name;
    if (error == "TooManyModelPreferences") return read;
    trace("config", "a layer of the settings can't be used: {}", error);
    if (layer != Layer::project && object.is(json::Kind::object)) {
        LoadedSettings next = loaded;
        if (!LayerReader(object, layer, next).read_destination()) return read;
        loaded = std::move(next);
    }
    loaded.problems.push_back({problem_code(error), layer == Layer::project, {}});
    if (error == "InvalidModelValue") loaded.user_file_usable = false;
    return {};
}

Result<std::vector<PermissionRule>> parse_permission_rules(const json::Value& value) {
    auto decision = [](const json::Value& word) -> Result<PermissionRule::Decision> {
        if (auto known = kDecisionWords.find(word.text(), equal_ignoring_case)) return *known;
        return fail("InvalidPermissionAction");
    };
    std::vector<PermissionRule> rules;
    if (value.string()) {
        auto all = TRY(decision(value));
        rules.push_back({"*", "*", all});
        return rules;
    }
    if (!value.is(json::Kind::object)) return fail("InvalidPermissionRulesType");
    for (auto [name, rule] : value.members()) {
        std::string tool(trim(name));
        if (tool.empty()) return fail("InvalidPermissionRuleTool");
        if (rule.string()) {
            auto any = TRY(decision(rule));
            rules.push_back({tool, "*", any});
        } else if (rule.is(json::Kind::object)) {
            for (auto [pattern, word] : rule.members()) {
                auto matching = TRY(decision(word));
                rules.push_back({tool, std::string(trim(pattern)), matching});
            }
        } else {
            return fail("InvalidPermissionRulesType");
        }
    }
    return rules;
}

Result<ContextLimits> parse_context_limits(const json::Value& value, const ContextLimits& before,
                                           ContextLimit::From from) {
    if (!value.is(json::Kind::object)) return fail("InvalidContextLimitsType");
    ContextLimits limits = before;
    for (auto [key, member] : value.members()) {
        auto name = parse_context_limit_name(key);
        if (!name) return fail("UnknownContextLimit");
        auto number = member.integer();
        std::optional<ContextLimit> limit;
        if (member.string())
            limit = parse_context_limit(member.text());
        else if (number && *number >= 0)
            limit = ContextLimit{.bytes = uint64_t(*number)};
        if (!limit) return fail("InvalidContextLimitValue");
        limit->from = from;
        limits[size_t(*name)] = limit;
    }
    return limits;
}

Result<std::vector<std::string>> parse_symlink_authorities(const json::Value& value) {
    std::vector<std::string> folders;
    bool good = value.is(json::Kind::array) && value.size() <= 32;
    if (good) {
        for (json::Value item : value.items()) {
            std::string_view path = item.text();
            good = good && path.starts_with('/') && std::ranges::count(split(path, '/'), "..") == 0;
            folders.emplace_back(path);
        }
    }
    if (!good) return fail("InvalidSkillSymlinkAuthorities");
    return folders;
}

Result<std::vector<std::string>> read_provider_order(const json::Value& value) {
    std::vector<std::string_view> slugs;
    bool good = value.is(json::Kind::array) && value.size() <= 8;
    if (good)
        for (json::Value item : value.items()) slugs.push_back(item.text());
    if (!good || !is_provider_order(slugs)) return fail("InvalidProviderOrderValue");
    return std::vector<std::string>(slugs.begin(), slugs.end());
}

GatewayEndpoint parse_gateway_endpoint(const json::Value& value) {
    GatewayEndpoint out;
    auto base_url = value["base_url"].string(), key_file = value["key_file"].string();
    if (!base_url || !key_file) {
        out.error = "GatewayEndpointInvalid";
        return out;
    }
    out.base_url = base_url->ends_with('/') ? base_url->substr(0, base_url->size() - 1) : *base_url;
    out.key_file = *key_file;

    std::string_view port = out.base_url;
    for (std::string_view host : {"http://127.0.0.1:", "http://[::1]:"})
        if (port.starts_with(host)) port.remove_prefix(host.size());
    auto number = port.size() <= 5 && port.find('_') == port.npos ? parse_count(port) : std::nullopt;
    bool plain = std::ranges::all_of(*key_file, [](char c) { return is_sandbox_name({&c, 1}) || c == '.'; });
    if (base_url->size() > 23 || !number || port.starts_with('0') || *number > 65535)
        out.error = "GatewayEndpointBaseUrlInvalid";
    else if (key_file->size() < 5 || key_file->size() > 64 || !key_file->ends_with(".key") || !plain ||
             std::string_view("-._").find(key_file->front()) != std::string_view::npos)
        out.error = "GatewayEndpointKeyFileNameInvalid";
    return out;
}

std::string shortcuts_problem(const json::Value& value) {
    if (!value.is(json::Kind::object) || value.size() > 32) return "shortcuts";
    std::vector<std::string_view> before;
    for (auto [chord, action] : value.members()) {
        std::string shown;
        for (char c : chord.substr(0, 48)) shown += c >= ' ' && c <= '~' ? c : '?';
        auto parsed = chord.size() <= 64 ? parse_chord(chord) : fail("Malformed");
        std::string reserved = parsed ? reserved_chord_text(*parsed) : std::string();
        if (!reserved.empty()) return "shortcuts." + shown + ": " + reserved;
        bool good = parsed && (action.string() || action.is(json::Kind::object));
        for (std::string_view other : before) good = good && !same_shortcut(other, chord);
        if (!good) return "shortcuts." + shown;
        before.push_back(chord);
    }
    return {};
}

}  // namespace zelk::config
