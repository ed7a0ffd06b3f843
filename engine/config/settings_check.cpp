// What a settings file must hold to be written: a change may not leave it worse than the reader takes it.
#include <algorithm>

#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/text/utf8.h"
#include "engine/config/connection_checks.h"
#include "engine/config/directories.h"
#include "engine/config/key_table.h"
#include "engine/config/layers.h"
#include "engine/config/settings_change.h"
#include "engine/config/shortcuts.h"
#include "engine/config/words.h"

namespace zelk::config {

namespace {

// Whether the value may stand under a key that people or the engine set.
bool is_good_value(std::string_view key, const json::Value& value) {
    // The text must parse as a placement, and the function returns here, so these keys don't reach
    // the table lookup below.
    if (placed_tool(key)) return parse_tool_placement(value.text()).has_value();
    // A theme name that is_theme_name refuses can stay in a file, since check_settings_object
    // takes any string, but a UserChange can't set it.
    if (key == "theme") return is_theme_name(value.text());              // files may hold others
    if (key == "experimental.mods") return value.boolean().has_value();  // read before all others
    // The setting's own reader decides: it reads into scratch settings that are thrown away, and
    // just Reading::taken counts as good. A key that isn't in the table, or whose member has no
    // reader, is refused.
    const Setting* setting = find_setting(current_key_name(key));
    Settings scratch;
    return setting && setting->member->read && setting->member->read(scratch, value) == Reading::taken;
}

// A key that can go back to its default: a known one, and of the user's own maps only a tool's placement.
bool can_reset(std::string_view key) {
    key = current_key_name(key);
    // This has to come before the lookup below, whose result is dereferenced without a null test.
    if (find_unknown_part(key)) return false;
    // Without a dot, find gives npos and substr keeps the whole key: "experimental.mods" becomes
    // "experimental", "theme" stays as it is.
    std::string_view top = key.substr(0, key.find('.'));
    return !find_settings_key(top)->is(kKeyedMap) || placed_tool(key);
}

// Stops at the first bad part. An id that is_model_id refuses gives InvalidDurableField,
// everything else InvalidSettingsFormat.
Result<void> check_user_change(const UserChange& change) {
    if (change.model) {
        if (!is_model_id(change.model->model)) return fail("InvalidDurableField");
        if (!parse_provider(change.model->provider)) return fail("InvalidSettingsFormat");
    }
    for (const auto& [key, text] : change.values) {
        // The text is JSON, so a string must bring its own quotes: "dark" with them parses, the
        // bare word doesn't.
        auto value = json::Document::parse(text);
        if (!value || !is_good_value(key, value->root())) return fail("InvalidSettingsFormat");
    }
    if (!std::ranges::all_of(change.reset, can_reset)) return fail("InvalidSettingsFormat");
    if (change.shortcut) {
        // Texts that are no chord can be removed, but not bound.
        bool printable =
            std::ranges::all_of(change.shortcut->key, [](char c) { return c > ' ' && c <= '~'; });
        // The length and character rules hold for unbinding too. Emptiness needs its own test
        // because all_of is true for an empty key; a space fails, as the characters must lie above
        // it.
        if (change.shortcut->key.empty() || change.shortcut->key.size() > 64 || !printable)
            return fail("InvalidSettingsFormat");
    }
    return {};
}

}  // namespace

// User and connection changes return with errors of their own; the folder, rule and MCP branches
// set one flag and share InvalidDurableField. A FileChange matches no branch and passes.
Result<void> check_change(const SettingsChange& change) {
    if (const auto* user = std::get_if<UserChange>(&change)) return check_user_change(*user);
    if (const auto* provider = std::get_if<ConnectionChange>(&change)) {
        // An empty connection means removal, which returns before the name check, so an entry can
        // go whatever its id looks like.
        if (provider->connection.empty()) return {};
        TRY(check_connection_name(provider->id));
        if (!provider->model.empty()) TRY(check_model_id(provider->model));
        // parse_connections takes a whole map, so the connection is wrapped as its one member: id
        // a with connection {} becomes {"a":{}}.
        auto entry =
            TRY(json::Document::parse("{" + json::quoted(provider->id) + ":" + provider->connection + "}"));
        // The parsed connections are dropped; what matters is that an error is passed on.
        TRY(parse_connections(entry.root()));
        return {};
    }
    bool good = true;
    if (const auto* directories = std::get_if<DirectoryChange>(&change)) {
        // Clearing needs no directory, so that field is tested just for the other actions. The
        // workspace must be given in all cases.
        good = is_directory_text(directories->workspace) &&
               directories->resolved.size() <= kMostAdditionalDirectories &&
               directories->also.size() <= kMostAdditionalDirectories &&
               std::ranges::all_of(directories->also, is_directory_text) &&
               (directories->action == DirectoryChange::Action::clear ||
                is_directory_text(directories->directory));
        for (const auto& [text, folder] : directories->resolved)
            good = good && is_directory_text(text) && is_directory_text(folder);
    } else if (const auto* rule = std::get_if<RuleChange>(&change)) {
        good = rule->workspace.empty() || is_directory_text(rule->workspace);
    } else if (const auto* mcp = std::get_if<McpChange>(&change)) {
        // The two actions for a whole project leave the server field unused, so it isn't tested
        // for them.
        bool names_server =
            mcp->action == McpChange::Action::approve || mcp->action == McpChange::Action::reject;
        // A server's name has 1 to 1024 bytes. NUL is valid UTF-8, which is why it is looked for
        // separately.
        good = is_directory_text(mcp->workspace) &&
               (!names_server || (!mcp->server.empty() && mcp->server.size() <= 1024 &&
                                  is_utf8(mcp->server) && mcp->server.find('\0') == std::string::npos));
    }
    return good ? Result<void>() : fail("InvalidDurableField");
}

// Absent keys pass, and the first failure is returned. For a workspace two rules are looser: the
// kind of prompt_history and the switch status_line.workspace.
Result<void> check_settings_object(const json::Value& object, bool is_workspace) {
    auto good_or_absent = [&](std::string_view key, auto is_good) {
        json::Value value = object[key];
        return !value || is_good(value);
    };
    // These fail with InvalidDurableField and no key, unlike the checks further down, which name
    // the key.
    for (std::string_view key : {"model", "codex_model", "grok_model"})
        if (!good_or_absent(key, [](const json::Value& value) { return is_model_id(value.text()); }))
            return fail("InvalidDurableField");
    bool models = good_or_absent("models", [](const json::Value& value) {
        if (!value.is(json::Kind::object)) return false;
        for (auto [name, model] : value.members()) {
            // A name must be exactly the word that provider_word gives back, so another spelling
            // that parse_provider might take is refused.
            auto provider = parse_provider(name);
            if (!provider || provider_word(*provider) != name || !is_model_id(model.text())) return false;
        }
        return true;
    });
    bool theme = good_or_absent("theme", [](const json::Value& value) { return value.string().has_value(); });
    bool limits = good_or_absent(
        "context_limits", [](const json::Value& value) { return parse_context_limits(value).has_value(); });
    bool order = good_or_absent(
        "provider_order", [](const json::Value& value) { return read_provider_order(value).has_value(); });
    bool directories = good_or_absent("additional_directories", [](const json::Value& value) {
        std::vector<std::string_view> seen;
        bool good = value.is(json::Kind::array) && value.size() <= kMostAdditionalDirectories;
        for (json::Value item : value.items()) {
            // Duplicates are found by comparing the texts as they stand; nothing is resolved on
            // disk.
            good = good && is_directory_text(item.text()) && !std::ranges::count(seen, item.text());
            seen.push_back(item.text());
        }
        return good;
    });
    // The error's text is the key whose value is to blame.
    for (auto [key, good] : {std::pair{"models", models},
                             {"theme", theme},
                             {"context_limits", limits},
                             {"provider_order", order},
                             {"additional_directories", directories}})
        if (!good) return fail("InvalidSettingsFormat", key);
    // These go through the same test as a UserChange's values, so what a change may set here, the
    // file may also hold.
    for (std::string_view key :
         {"provider", "permission_mode", "credential_source", "max_agent_steps", "max_tool_result_bytes",
          "auto_compact_percent", "context", "fast_mode", "ultrafast_mode", "auto_upgrade",
          "korv_resume_rule", "slash_menu_categories", "yolo_acknowledged", "provider_strict",
          "update_channel", "effort"})
        if (!good_or_absent(key, [&](const json::Value& value) { return is_good_value(key, value); }))
            return fail("InvalidSettingsFormat", std::string(key));

    // Tests that a boolean is there, not that it is true: a switch set to false passes, as does a
    // missing one.
    auto is_switch = [&](std::string_view group, std::string_view name) {
        json::Value value = object[group][name];
        return !value || value.boolean();
    };
    json::Value history = object["prompt_history"];
    // A workspace may hold a prompt_history that is no object, but an "enabled" found in it must
    // still be a boolean.
    if ((history && !history.is(json::Kind::object) && !is_workspace) ||
        !is_switch("prompt_history", "enabled"))
        return fail("InvalidSettingsFormat", "prompt_history");
    if (!is_switch("status_line", "context") || (!is_workspace && !is_switch("status_line", "workspace")))
        return fail("InvalidSettingsFormat", "status_line");
    return {};
}

}  // namespace zelk::config
