/*
 * Reads one layer of settings, the user's, a workspace's or a project's, from JSON onto what
 * earlier layers left in LoadedSettings. apply_layer is the lenient way in: it tries read_layer,
 * which takes a layer whole or not at all, and if that fails for a user or workspace object, it
 * keeps at least the keys that decide where prompts go and records a problem. Both let a
 * LayerReader work on a copy that is moved back only on success. The reader handles some keys by
 * hand and takes the others from the rows of the key table.
 */
#include "engine/config/layers.h"

#include <algorithm>

#include "base/error_words.h"
#include "base/json/writer.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/take_start.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"
#include "engine/config/connection_checks.h"
#include "engine/config/key_table.h"
#include "engine/config/mods/connections.h"
#include "engine/config/shortcuts.h"
#include "engine/config/words.h"

namespace zelk::config {

namespace {

// Counts the providers of all layers together, since each layer is read onto a copy of the record
// before it.
constexpr size_t kMostSavedModels = 35;

// Holds references, so the JSON and the record must outlive it. It writes straight into the record
// and can stop halfway with part of the layer in it, which is why it has to be given a copy.
class LayerReader {
public:
    LayerReader(const json::Value& object, Layer layer, LoadedSettings& loaded)
        : object_(object), layer_(layer), loaded_(loaded), out_(loaded.settings) {}

    Result<void> read() {
        if (!object_.is(json::Kind::object)) return fail("InvalidSettingsShape");
        if (layer_ == Layer::user) {
            TRY(connections());
            read_shortcuts();
            endpoint();
        }
        // For a project these keys are passed over without an error: it gets only the table rows
        // below that are marked kProjectFile.
        if (layer_ != Layer::project) {
            if (object_["skill_match_fuzzy"]) return fail("RetiredSkillMatchFuzzy");
            TRY(all_models());
            TRY(context_limits());
            TRY(tool_placement());
            if (json::Value rules = object_["permission"]) {
                std::vector<PermissionRule> more = TRY(parse_permission_rules(rules));
                for (PermissionRule& rule : more) {
                    // Rules are added behind those of earlier layers and don't replace them, so
                    // this mark is what still tells a workspace's rules from the user's.
                    rule.workspace = layer_ == Layer::workspace;
                    out_.permission_rules.push_back(std::move(rule));
                }
                note("permission");
            }
        }
        for (const SettingsKey& key : settings_keys()) TRY(key.switches.empty() ? value(key) : group(key));
        return {};
    }

    // Only what decides where prompts go.
    Result<void> read_destination() {
        if (layer_ == Layer::user) {
            TRY(connections());
            endpoint();
        }
        TRY(value(*find_settings_key("provider")));
        return models();
    }

private:
    void note(std::string_view key) {
        set_source(loaded_, key,
                   layer_ == Layer::project ? Source::project
                   : layer_ == Layer::user  ? Source::user
                                            : Source::workspace);
    }

    // A project is judged by the flags of the row, which for a switch is its whole group;
    // kGlobalOnly is looked up on the setting itself, so one switch of a group can be barred from
    // workspaces alone.
    bool may_stand(const Setting& setting) const {
        if (layer_ == Layer::project) return setting.row->is(kProjectFile);
        return layer_ == Layer::user || !setting.is(kGlobalOnly);
    }

    Result<void> take(const Setting& setting, const json::Value& value) {
        Settings unused;  // a workspace doesn't choose the release, yet its word must be one
        const bool counts = layer_ != Layer::workspace || setting.key != "update_channel";
        switch (setting.member->read(counts ? out_ : unused, value)) {
            case Reading::taken:
                if (counts) note(setting.key);
                break;
            case Reading::ignored: break;
            case Reading::wrong_type:
                if (setting.member->wrong_type.empty())
                    break;  // told nowhere, and no reason to leave the file
                return fail(setting.member->wrong_type);
            case Reading::wrong_value: return fail(setting.member->wrong_value);
        }
        return {};
    }

    Result<void> value(const SettingsKey& key) {
        const Setting* setting = find_setting(key.name);
        json::Value value = object_[key.name];
        // Keys with a reader of their own, such as those read by hand above, have no read function
        // and drop out here, so nothing is read twice. A key in a place where it may not stand is
        // ignored, not refused.
        if (!value || !setting || !setting->member->read || !may_stand(*setting)) return {};
        return take(*setting, value);
    }

    // Older names without complaint: what the newer object holds replaces them.
    Result<void> group(const SettingsKey& key) {
        // An object with a newer name isn't read at its own row. Its values are picked up below,
        // when the row of the newer name has its turn.
        if (!key.successor.empty() || (layer_ == Layer::project && !key.is(kProjectFile))) return {};
        json::Value now = object_[key.name], before;
        if (now && !now.is(json::Kind::object) && !key.member.wrong_type.empty())
            return fail(key.member.wrong_type);
        for (const SettingsKey& older : settings_keys())
            if (older.successor == key.name) before = object_[older.name];
        for (const Switch& one : key.switches) {
            const Setting& setting = *find_setting(one.key);
            if (!may_stand(setting)) continue;
            // Decided switch by switch: if the newer object holds only one of two switches, the
            // other still comes from the older object. There a stored false counts as well, while
            // anything but a boolean is skipped in silence.
            if (json::Value value = now[one.name()])
                TRY(take(setting, value));
            else if (before[one.name()].boolean())
                TRY(take(setting, before[one.name()]));
        }
        return {};
    }

    Result<void> connections() {
        // The user's own connections come first because they are assigned as a whole list, which
        // would wipe out whatever mods had added before.
        TRY(own_connections());
        if (object_["experimental"]["mods"].boolean().value_or(false))
            mods::add_connections(*mods::mods_now(), out_.connections, loaded_.problems);
        return {};
    }

    Result<void> own_connections() {
        json::Value providers = object_["providers"];
        if (!providers) return {};
        auto parsed = parse_connections(providers);
        if (!parsed)
            return fail(parsed.error().name, user_settings_label() + ": providers." + parsed.error().text);
        out_.connections = std::move(parsed->connections);
        // Warnings don't fail the layer; they travel as problems beside the connections that were
        // accepted.
        for (std::string& warning : parsed->warnings)
            loaded_.problems.push_back(
                {SettingsProblem::Code::connection_warning, false, std::move(warning)});
        return {};
    }

    void read_shortcuts() {
        json::Value value = object_["shortcuts"];
        if (!value) return;
        std::string problem = shortcuts_problem(value);
        // Shortcuts are kept whole, as raw JSON, or not at all. A mistake in them becomes a
        // problem and doesn't cost the user the rest of the file.
        if (problem.empty()) {
            out_.shortcuts = value.raw();
            note("shortcuts");
        } else {
            loaded_.problems.push_back({SettingsProblem::Code::shortcuts_problem, false, std::move(problem)});
        }
    }

    void endpoint() {
        if (json::Value value = object_["gateway_endpoint"]) {
            // A bad endpoint doesn't fail the layer either: it is stored and noted with its error
            // inside, so whoever uses it has to look at the error first.
            out_.gateway_endpoint = parse_gateway_endpoint(value);
            note("gateway_endpoint");
        }
    }

    Result<void> save_model(std::string_view provider, const json::Value& value, std::string_view wrong_type,
                            std::string_view refused) {
        auto model = value.string();
        if (!model) return fail(wrong_type);
        if (!is_model_id(*model)) return fail(refused);
        // The search comes before the limit, so with a full list a provider that is already there
        // can still get another model; only a new provider is turned away.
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
            // Checked here ahead of save_model because this error can name the entry, with its key
            // made printable first.
            if (!is_model_id(model.text()))
                return fail(model.string() ? "InvalidModelValue" : "InvalidModelType",
                            user_settings_label() + " can't be used: models." + printable(name) +
                                " is not a model id");
            // The model id has passed by now, so what can still fail here is the number of saved
            // models.
            TRY(save_model(provider_word(*provider), model, "InvalidModelType", "InvalidModelValue"));
        }
        return {};
    }

    // The single keys go first, so where `models` names the same provider, its entry replaces
    // theirs.
    Result<void> all_models() {
        if (json::Value model = object_["model"])
            TRY(save_model("gateway", model, "InvalidModelType", "InvalidModelValue"));
        if (json::Value model = object_["codex_model"])
            TRY(save_model("codex", model, "InvalidCodexModelType", "InvalidCodexModelValue"));
        if (json::Value model = object_["grok_model"])
            TRY(save_model("grok", model, "InvalidGrokModelType", "InvalidGrokModelValue"));
        return models();
    }

    Result<void> context_limits() {
        if (json::Value limits = object_["context_limits"]) {
            using enum ContextLimit::From;
            // The limits so far go in as the base, so a workspace that sets one limit keeps the
            // user's others.
            out_.context_limits = TRY(parse_context_limits(limits, out_.context_limits,
                                                           layer_ == Layer::workspace ? workspace : user));
            note("context_limits");
        }
        return {};
    }

    Result<void> tool_placement() {
        json::Value placement = object_["tool_placement"];
        if (!placement) return {};
        if (!placement.is(json::Kind::object)) return fail("InvalidToolPlacementType");
        for (auto [tool, value] : placement.members()) {
            if (!is_movable_tool(tool)) return fail("UnknownToolPlacementTool");
            auto place = parse_tool_placement(value.text());
            if (!place) return fail("InvalidToolPlacementValue");
            place_tool(out_, tool, place->on_demand);
            note("tool_placement." + std::string(tool));
        }
        return {};
    }

    const json::Value& object_;
    Layer layer_;
    LoadedSettings& loaded_;
    Settings& out_;
};

// Sorts the errors that have a code of their own from the rest, which all become unusable_file.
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

// "permission.bash.rm *": the first value that can't be used even alone, within these brackets.
std::string value_at_fault(const json::Value& object, Layer layer, const std::string& before = "{",
                           const std::string& after = "}") {
    for (auto [name, value] : object.members()) {
        // Rebuilds a file that holds this value alone and reads it as a layer. For a bad word
        // under "rm *" the first trial is {"permission":{...}}; it fails, so the search goes down
        // with {"permission":{ before and }} after, until no member inside can be blamed. Each
        // level adds its name to the path.
        const std::string open = before + json::quoted(name) + ":";
        const auto alone = json::Document::parse(open + std::string(value.raw()) + after);
        // Each trial gets an empty record, so a value is judged apart from its neighbours and
        // earlier layers. What fails only in company, such as one model too many, is not found and
        // leaves the path empty.
        LoadedSettings unused;
        if (!alone || read_layer(alone->root(), layer, unused)) continue;
        const std::string within = value_at_fault(value, layer, open + "{", "}" + after);
        return printable(name) + (within.empty() ? "" : "." + within);
    }
    return {};
}

}  // namespace

// Keeps one entry for each key. A later layer overwrites the source, just as its value overwrites
// the earlier one.
void set_source(LoadedSettings& loaded, std::string_view key, Source source) {
    auto known = std::ranges::find(loaded.sources, key, &LoadedSettings::KeySource::key);
    if (known != loaded.sources.end())
        known->source = source;
    else
        loaded.sources.push_back({std::string(key), source});
}

Result<void> read_layer(const json::Value& object, Layer layer, LoadedSettings& loaded) {
    // The copy makes this all or nothing: if the reader stops midway, TRY returns before the move
    // and the caller's record is as it was.
    LoadedSettings next = loaded;
    TRY(LayerReader(object, layer, next).read());
    loaded = std::move(next);
    return {};
}

// Succeeds in most cases even if the layer is bad, and tells of it in loaded.problems. It fails
// when too many models are saved, or when a user's or workspace's provider, models or connections
// can't be read either.
Result<void> apply_layer(const json::Value& object, Layer layer, LoadedSettings& loaded) {
    auto read = read_layer(object, layer, loaded);
    if (read) return {};
    std::string_view error = read.error().name;
    if (error == "TooManyModelPreferences") return read;
    trace("config", "a layer of the settings can't be used: {}", error);
    if (layer != Layer::project && object.is(json::Kind::object)) {
        // Starts again from the untouched record, so nothing of the failed first reading remains,
        // and a connection warning it had recorded doesn't turn up twice.
        LoadedSettings next = loaded;
        if (!LayerReader(object, layer, next).read_destination()) {
            // An error that brings its own text already says where the fault is, so it is passed
            // on; a bare name gets a sentence around it.
            if (!read.error().text.empty()) return read;
            return fail(error, user_settings_label() + " can't be used: " + error_notice(error));
        }
        loaded = std::move(next);
    }
    // Reached with the destination saved, or with nothing taken from a project or from a layer
    // that is no object.
    const std::string key = value_at_fault(object, layer);
    loaded.problems.push_back({problem_code(error), layer == Layer::project,
                               key.empty() ? key : "its value for " + key + " can't be used"});
    return {};
}

// Takes three forms: one word for everything, a word for each tool, or words by pattern within a
// tool. Each ends as a rule of tool, pattern and decision, with "*" where a form names none, so a
// plain word gives {"*", "*", word}. One bad entry fails them all.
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
        // Blanks around a name don't count, and a name of blanks alone is an error. Patterns are
        // trimmed too, but may be empty.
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
    // Changes are made to a copy of the limits before, so an error halfway leaves the caller's own
    // as they were.
    ContextLimits limits = before;
    for (auto [key, member] : value.members()) {
        auto name = parse_context_limit_name(key);
        if (!name) return fail("UnknownContextLimit");
        auto number = member.integer();
        std::optional<ContextLimit> limit;
        // A string has its own syntax, while a number means bytes: 4096 gives a limit of 4096
        // bytes, and 0 is accepted. A negative number leaves the limit unset and fails below.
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
            // Compares whole path parts, so "/a/../b" is refused while "/a/..b" passes. One bad
            // path spoils the list; an empty list is fine.
            good = good && path.starts_with('/') && std::ranges::count(split(path, '/'), "..") == 0;
            folders.emplace_back(path);
        }
    }
    if (!good) return fail("InvalidSkillSymlinkAuthorities");
    return folders;
}

Result<std::vector<std::string>> read_provider_order(const json::Value& value) {
    std::vector<std::string_view> slugs;
    // The size is checked before anything is collected, so a huge list is never walked. The views
    // are copied into strings at the end, since they lean on the JSON.
    bool good = value.is(json::Kind::array) && value.size() <= 8;
    if (good)
        for (json::Value item : value.items()) slugs.push_back(item.text());
    if (!good || !is_provider_order(slugs)) return fail("InvalidProviderOrderValue");
    return std::vector<std::string>(slugs.begin(), slugs.end());
}

// Doesn't fail but puts the first fault it finds into `error`, the URL before the key file. Both
// values are filled in even then, so a filled base_url proves nothing.
GatewayEndpoint parse_gateway_endpoint(const json::Value& value) {
    GatewayEndpoint out;
    auto base_url = value["base_url"].string(), key_file = value["key_file"].string();
    if (!base_url || !key_file) {
        out.error = "GatewayEndpointInvalid";
        return out;
    }
    // One slash at the end is dropped; with two, the second stays and spoils the port.
    out.base_url = base_url->ends_with('/') ? base_url->substr(0, base_url->size() - 1) : *base_url;
    out.key_file = *key_file;

    std::string_view port = out.base_url;
    for (std::string_view host : {"http://127.0.0.1:", "http://[::1]:"}) take_start(port, host);
    auto number = port.size() <= 5 && port.find('_') == port.npos ? parse_count(port) : std::nullopt;
    bool plain = std::ranges::all_of(*key_file, [](char c) { return is_sandbox_name({&c, 1}) || c == '.'; });
    if (base_url->size() > 23 || !number || port.starts_with('0') || *number > 65535)
        out.error = "GatewayEndpointBaseUrlInvalid";
    else if (key_file->size() < 5 || key_file->size() > 64 || !key_file->ends_with(".key") || !plain ||
             std::string_view("-._").find(key_file->front()) != std::string_view::npos)
        out.error = "GatewayEndpointKeyFileNameInvalid";
    return out;
}

namespace {

std::string ascii_start(std::string_view text) {
    std::string shown(text.substr(0, 48));
    std::ranges::replace_if(shown, [](char c) { return c < ' ' || c > '~'; }, '?');
    return shown;
}

}  // namespace

// Returns the dotted path of the first fault, or an empty string if all is well. Chords from the
// file reach the message only through ascii_start.
std::string shortcuts_problem(const json::Value& value) {
    if (!value.is(json::Kind::object) || value.size() > 32) return "shortcuts";
    std::vector<std::string_view> before;
    for (auto [chord, action] : value.members()) {
        const std::string shown = ascii_start(chord);
        auto parsed = chord.size() <= 64 ? parse_chord(chord) : fail("Malformed");
        // Only a chord that parses can be reserved, and that is told with its reason before
        // duplicates are looked for.
        std::string reserved = parsed ? reserved_chord_text(*parsed) : std::string();
        if (!reserved.empty()) return "shortcuts." + shown + ": " + reserved;
        // same_shortcut compares, not the spelling, so one shortcut written in two ways is caught
        // at the second.
        const bool again =
            std::ranges::any_of(before, [&](std::string_view other) { return same_shortcut(other, chord); });
        if (!parsed || again) return "shortcuts." + shown;
        // An empty answer blames the action as a whole, any other names the part of it that is
        // wrong and goes onto the path.
        if (const auto wrong = shortcut_action_problem(action))
            return "shortcuts." + shown + (wrong->empty() ? "" : "." + ascii_start(*wrong));
        before.push_back(chord);
    }
    return {};
}

}  // namespace zelk::config
