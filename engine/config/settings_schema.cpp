#include "engine/config/settings_schema.h"

#include <array>

#include "base/json/json.h"
#include "base/json/values.h"
#include "base/json/writer.h"
#include "engine/config/key_table.h"
#include "engine/config/service.h"

namespace zelk::config {
namespace {

using json::Writer;
using std::string_view;

enum class File { user, workspace, project };

bool belongs(const SettingsKey& key, File file) {
    switch (file) {
        case File::user: return !key.is(kWorkspaceOnly);
        case File::workspace: return !key.is(kGlobalOnly);
        case File::project: return key.is(kProjectFile);
    }
    return false;
}

void words(Writer& out, string_view name, std::span<const string_view> values) {
    out.key(name).begin_array();
    for (string_view value : values) out.value(value);
    out.end_array();
}

void kind(Writer& out, const SettingsKey& key) {
    auto type = [&](string_view name) { out.member("type", name); };
    switch (key.kind) {
        case KeyKind::none: return;
        case KeyKind::boolean: return type("boolean");
        case KeyKind::integer:
            type("integer");
            out.member("minimum", key.member.least);
            if (key.member.most < INT64_MAX) out.member("maximum", key.member.most);
            return;
        case KeyKind::string:
            type("string");
            if (!key.words.empty()) words(out, "enum", key.words);
            if (key.name.starts_with("sandbox_"))
                out.member("minLength", 1)
                    .member("maxLength", 100)
                    .member("pattern", "^(?:[.]*[A-Za-z0-9_-][A-Za-z0-9._-]*|[.]{3,})$");
            return;
        case KeyKind::effort: return words(out, "type", std::array<string_view, 2>{"string", "null"});
        case KeyKind::string_list:
            type("array");
            out.key("items").begin_object().member("type", "string").end_object();
            if (key.max_items) out.member("maxItems", key.max_items);
            return;
        case KeyKind::string_map:
            type("object");
            out.key("additionalProperties").begin_object().member("type", "string");
            if (!key.words.empty()) words(out, "enum", key.words);
            out.end_object();
            return;
        case KeyKind::switch_group:
            type("object");
            out.key("properties").begin_object();
            for (const Switch& one : key.switches)
                out.key(one.name())
                    .begin_object()
                    .member("description", one.description)
                    .member("type", "boolean")
                    .end_object();
            out.end_object().member("additionalProperties", false);
            return;
        case KeyKind::object: {
            type("object");
            if (key.properties.empty()) return;
            out.key("properties").begin_object();
            for (const ObjectProperty& one : key.properties) {
                out.key(one.name)
                    .begin_object()
                    .member("description", one.description)
                    .member("type", "string");
                if (one.max_length) out.member("maxLength", one.max_length);
                if (!one.pattern.empty()) out.member("pattern", one.pattern);
                out.end_object();
            }
            out.end_object().key("required").begin_array();
            for (const ObjectProperty& one : key.properties) out.value(one.name);
            out.end_array().member("additionalProperties", false);
            return;
        }
        case KeyKind::workspace_map:
            type("object");
            out.key("additionalProperties").begin_object().member("$ref", "#/$defs/workspace").end_object();
            return;
        case KeyKind::shortcut_map:
            type("object");
            out.key("propertyNames").begin_object().member("type", "string").member("minLength", 1);
            out.member("maxLength", 64)
                .member("description",
                        "A key chord: the modifiers ctrl, alt, shift, and super, each at most once and in "
                        "any order, joined with +, then one key, such as ctrl+f, Alt+Shift+Left, or ctrl+. A "
                        "plain key with no modifier is typing, not a chord.")
                .end_object();
            out.member("maxProperties", 32);
            out.key("additionalProperties").begin_object().member("$ref", "#/$defs/shortcut").end_object();
            return;
        case KeyKind::refused: out.key("not").begin_object().end_object(); return;
    }
}

void properties(Writer& out, File file) {
    out.member("type", "object").key("properties").begin_object();
    for (const SettingsKey& key : settings_keys()) {
        if (!belongs(key, file)) continue;
        out.key(key.name).begin_object().member("description", key.description);
        if (key.no_longer_used() || !key.replaced_by.empty() || !key.successor.empty())
            out.member("deprecated", true);
        kind(out, key);
        out.end_object();
    }
    out.end_object().member("additionalProperties", false);
}

void definitions(Writer& out) {
    out.key("$defs").begin_object().key("workspace").begin_object();
    out.member("description",
               "Settings for one workspace. zelk reads the workspace's directories and project MCP approvals "
               "here, and any other preference it holds.");
    properties(out, File::workspace);
    out.end_object().key("shortcut").begin_object();
    out.member(
        "description",
        "One personal key shortcut: a zelk command line as a string, such as \"/fast\", or a saved model "
        "preset object.");
    out.key("oneOf").begin_array().begin_object();
    out.member("type", "string").member("minLength", 2).member("maxLength", 1024).member("pattern", "^/");
    out.member("description",
               "One zelk slash command and its arguments on one line, such as \"/fast\" or \"/effort low\". "
               "zelk runs it through its own command router, never a shell.");
    out.end_object().begin_object().member("type", "object").key("properties").begin_object();
    out.key("provider").begin_object().member("type", "string").member("minLength", 1).end_object();
    out.key("model").begin_object().member("type", "string").member("minLength", 1).member("maxLength", 1024);
    out.end_object().key("effort").begin_object().member("type", "string").end_object();
    out.key("fast_mode").begin_object().member("type", "boolean").end_object().end_object();
    words(out, "required", std::array<string_view, 4>{"provider", "model", "effort", "fast_mode"});
    out.member("additionalProperties", false);
    out.member("description",
               "A saved model preset: the provider, model, effort, and fast mode that the shortcut selects.");
    out.end_object().end_array().end_object().end_object();
}

}  // namespace

std::string settings_schema(bool project) {
    std::string text;
    Writer out(text);
    out.begin_object().member("$schema", "https://json-schema.org/draft/2020-12/schema");
    out.member("$id", std::string(kHomePage) + (project ? "/schemas/zelk.json" : "/schemas/settings.json"));
    out.member("title", project ? "zelk project settings" : "zelk settings");
    out.member(
        "description",
        project
            ? "A project's .zelk.json, which holds the defaults that are safe to commit. Generated by zelk "
              "config schema --project."
            : "The zelk profile settings file, ~/.zelk/settings.json. Generated by zelk config schema.");
    properties(out, project ? File::project : File::user);
    if (!project) definitions(out);
    out.end_object();
    const auto document = json::Document::parse(std::move(text));
    return document ? json::pretty(document->root()) + "\n" : std::string();
}

}  // namespace zelk::config
