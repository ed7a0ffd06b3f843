/*
 * Lists the values set in the project file, the user's file, a workspace's entry and the
 * environment, one entry per leaf, together with the names in those files that no key knows.
 * find_setting_sources reads and parses the files, then has a Collector append them layer by
 * layer, from the weakest to the strongest. Nothing is replaced on the way, so the order of the
 * calls alone decides which entry of a key is last. The environment has to come after the files,
 * because it looks up the provider among the entries already there. find_unknown walks the same
 * objects on its own, and the two meet only in the result.
 */
#include "engine/config/setting_sources.h"

#include <algorithm>
#include <optional>

#include "base/files/file.h"
#include "base/files/home.h"
#include "base/json/values.h"
#include "base/json/writer.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/enum_words.h"
#include "base/text/nearest_name.h"
#include "engine/config/environment.h"
#include "engine/config/key_table.h"
#include "engine/config/settings_file.h"
#include "engine/config/words.h"

namespace zelk::config {

namespace {

using FileText = Result<std::optional<std::string>>;  // nothing: there is no such file

FileText read_project_file(const std::string& workspace) {
    auto folder = Folder::open(workspace);
    auto text = folder ? read_file(*folder, ".zelk.json", kMostSettingsBytes)
                       : std::unexpected(std::move(folder).error());
    // FileNotFound from either step, the folder or the file, means no project settings. Other
    // errors go on to the caller.
    if (!text && text.error() == "FileNotFound") return std::nullopt;
    return text;
}

// An error names the file.
Result<std::optional<json::Document>> parse_file(FileText text, const std::string& label) {
    auto failed = [&](const Error& error) { return std::unexpected(Error{error.name, label}); };
    if (!text) return failed(text.error());
    // A missing file stays nothing here, so that it isn't parsed as an empty text and reported as
    // broken.
    if (!*text) return std::nullopt;
    auto document = json::Document::parse(**std::move(text));
    if (!document) return failed(document.error());
    return *std::move(document);
}

// Of a name that stands there twice, the first counts, as for the reader of settings.
bool is_first(const json::Value& object, const json::Member& member) {
    // Compares addresses, not contents: both views point into the same document. In {"max": true,
    // "max": false} the lookup finds the first max, and the raw text of the second begins
    // elsewhere, so the second is not listed.
    return object[member.key].raw().data() == member.value.raw().data();
}

class Collector {
public:
    explicit Collector(SettingSources& out) : out_(out) {}

    // Lists one object under the current names of its keys: what stands under an older name
    // appears as a value of its successor.
    void add_layer(const json::Value& object, Source source) {
        for (const json::Member& each : object.members()) {
            const auto& [name, value] = each;
            const SettingsKey* key = find_settings_key(name);
            // Unknown names are left to find_unknown. The map of workspaces is no value of this
            // layer: the entry that matters is passed in as a layer of its own.
            if (!key || key->is(kIgnored) || key->kind == KeyKind::workspace_map) continue;
            if (!is_first(object, each)) continue;
            // A key without kProjectFile has no effect in .zelk.json, so it isn't listed from
            // there, even though it is a known key.
            if (source == Source::project && !key->is(kProjectFile)) continue;
            if (key->successor.empty()) {
                add(std::string(name), value, source, key);
                continue;
            }
            // An older object counts where the newer one says nothing.
            json::Value newer = object[key->successor];
            if (!value.is(json::Kind::object)) {
                // A plain value stands for the whole newer key, so it is listed only where that
                // key is absent. Objects are compared member by member below instead.
                if (!newer) add(std::string(key->successor), value, source, nullptr);
                continue;
            }
            // For example, {"notifications": {"max": true}} is listed as sound.max, unless sound
            // in the same object already has a max. Members that aren't switches of the older key,
            // or hold no boolean, are passed over.
            for (auto [member, flag] : value.members())
                if (key->has_switch(member) && flag.boolean() && !newer[member])
                    add(std::string(key->successor) + "." + std::string(member), flag, source, nullptr);
        }
    }

    void add_environment() {
        ProviderRef provider;
        // Searches from the back, so it finds the provider of the strongest file layer that names
        // one.
        auto chosen =
            std::ranges::find(out_.entries.rbegin(), out_.entries.rend(), "provider", &SettingEntry::key);
        if (chosen != out_.entries.rend()) {
            auto word = json::Document::parse(chosen->json);
            if (auto parsed = word ? parse_provider(word->root().text()) : std::nullopt) provider = *parsed;
        }
        // Goes before ZELK_MODEL, whose entry is filed under the provider: "google" here makes the
        // model appear as models.google. A word that parse_provider doesn't know adds no entry and
        // leaves the provider from the files.
        if (auto text = environment_text("ZELK_PROVIDER"))
            if (auto parsed = parse_provider(*text)) {
                provider = *parsed;
                add("provider", json::quoted(provider_word(provider)), "ZELK_PROVIDER");
            }
        if (auto text = environment_text("ZELK_MODEL"))
            add("models." + provider_word(provider), json::quoted(*text), "ZELK_MODEL");
        // A fresh record, so that show gives what the variable set and not what a file said. Each
        // key reported by take_variables needs a row with a show function, since both are used
        // here without a test.
        LoadedSettings run;
        take_variables(run, [&](std::string_view key, std::string_view variable) {
            add(std::string(key), find_setting(key)->member->show(run.settings), variable);
        });
    }

private:
    // Each leaf on its own; at the first level only the members that the key has.
    void add(std::string key, const json::Value& value, Source source, const SettingsKey* known) {
        // An empty object is an entry itself; going into it would list nothing, and the key would
        // vanish.
        if (!value.is(json::Kind::object) || value.size() == 0) {
            out_.entries.push_back({std::move(key), json::compact(value), source});
            return;
        }
        // The filter applies where the key has switches: of {"hooks": true, "color": 1} under
        // experimental, only hooks is listed. Deeper levels pass nullptr and list all their
        // members.
        for (const json::Member& each : value.members())
            if (!known || known->switches.empty() || (known->has_switch(each.key) && is_first(value, each)))
                add(key + "." + std::string(each.key), each.value, source, nullptr);
    }

    void add(std::string key, std::string json, std::string_view variable) {
        out_.entries.push_back({std::move(key), std::move(json), Source::environment, variable});
    }

    SettingSources& out_;
};

// Checks names on two levels: those of the object against the public keys, and the members of a
// known key against that key's own names. Anything deeper isn't looked at.
void find_unknown(const json::Value& object, std::string_view workspace, const std::string& file,
                  std::vector<UnknownSetting>& out) {
    auto add = [&](std::string_view name, std::string_view parent,
                   const std::vector<std::string_view>& known) {
        out.push_back({std::string(name), std::string(parent), std::string(workspace), file,
                       nearest_name(name, known)});
    };
    for (auto [name, value] : object.members()) {
        const SettingsKey* key = find_settings_key(name);
        if (!key) {
            add(name, {}, public_key_names());
            continue;
        }
        std::vector<std::string_view> members;
        for (const Switch& known : key->switches) members.push_back(known.name());
        for (const ObjectProperty& known : key->properties) members.push_back(known.name);
        // A key with neither switches nor properties has no fixed names to compare with, so its
        // members can't be unknown.
        if (members.empty()) continue;
        // has_switch and older_switch also let through names that aren't in the list for
        // suggestions, so these are neither reported nor proposed.
        for (auto [member, inner] : value.members())
            if (!std::ranges::count(members, member) && !key->has_switch(member) &&
                (key->older_switch.empty() || key->older_switch != member))
                add(member, name, members);
    }
}

}  // namespace

std::string SettingEntry::text() const {
    // Parsing takes the quotes and escapes off a string. Other values, such as true or a list, are
    // shown as their JSON.
    auto value = json::Document::parse(json);
    const auto text = value ? value->root().string() : std::nullopt;
    return printable(text ? *text : json);
}

std::string SettingEntry::file() const {
    if (source == Source::project) return ".zelk.json";
    return source == Source::user || source == Source::workspace ? user_settings_label() : std::string();
}

// These words differ from the enumerators in places: user becomes "global", environment "env".
// Programs read them, so a change here breaks their output.
std::string_view origin_word(Source source) {
    constexpr auto kWords = enum_words<Source>({{Source::default_, "default"},
                                                {Source::project, "project"},
                                                {Source::user, "global"},
                                                {Source::workspace, "workspace"},
                                                {Source::environment, "env"}});
    return kWords[source];
}

std::string_view unreadable_reason(const Error& error) {
    if (is_one_of(error.name, {"PermissionDenied", "AccessDenied"}))
        return "can't be read: permission denied";
    if (error == "NotDir") return "can't be read: a folder in its path is a file";
    if (is_one_of(error.name, {"DurablePathUnsafe", "SymLinkLoop", "IsDir"}))
        return "can't be read: zelk keeps settings only in a regular file in a folder it owns, not through a "
               "symlink or a hard link";
    if (is_one_of(error.name, {"FileTooBig", "StreamTooLong"})) return "is larger than 64 KiB";
    // The prefix takes in a whole family of error names, so a new one that begins with Invalid is
    // told as bad JSON, not with the general reason at the end.
    if (is_one_of(error.name, {"SyntaxError", "TooDeep", "DuplicateMember"}) ||
        error.name.starts_with("Invalid"))
        return "isn't valid JSON";
    return "can't be read";
}

std::string unknown_setting_text(const UnknownSetting& unknown) {
    const std::string parent = unknown.parent.empty() ? "" : unknown.parent + ".";
    std::string text = "unknown setting " + printable(unknown.path()) + " in " + unknown.file;
    if (!unknown.workspace.empty()) text += " for workspace " + printable(unknown.workspace);
    // The suggestion is the bare name of a member, so the parent goes in front: "sound." and "max"
    // make sound.max.
    if (!unknown.suggestion.empty())
        text += " (did you mean " + parent + std::string(unknown.suggestion) + "?)";
    return text;
}

std::vector<UnknownSetting> find_unknown_settings(const json::Value& root, bool in_project_file) {
    std::vector<UnknownSetting> unknown;
    const std::string file = in_project_file ? ".zelk.json" : user_settings_label();
    find_unknown(root, {}, file, unknown);
    // Only the user's file is searched for workspace entries. One that isn't an object has no
    // names to check and is passed over.
    if (!in_project_file)
        for (auto [workspace, entry] : root["workspaces"].members())
            if (entry.is(json::Kind::object)) find_unknown(entry, workspace, file, unknown);
    return unknown;
}

Result<SettingSources> find_setting_sources(const std::string& workspace, SettingScope scope) {
    SettingSources out;
    std::optional<json::Document> user, project;
    std::string user_label = user_settings_label(), project_label = ".zelk.json";
    // Without a state folder there is no file of the user's to read, and user stays empty.
    if (std::string home = state_folder(); !home.empty())
        user = TRY(parse_file(read_settings_file(home, &out.access_narrowed), user_label));
    // Read for the full list only, so a broken .zelk.json can't stop a listing of the global or
    // the workspace scope.
    if (scope == SettingScope::all) project = TRY(parse_file(read_project_file(workspace), project_label));

    Collector collector(out);
    if (project) collector.add_layer(project->root(), Source::project);
    // Without a file, root holds nothing, and so does the entry looked up in it; the layers below
    // then add no entries. The entry is found by the workspace's path exactly as it was passed in.
    json::Value root = user ? user->root() : json::Value(), entry = root["workspaces"][workspace];
    if (scope != SettingScope::workspace) collector.add_layer(root, Source::user);
    if (scope != SettingScope::global) collector.add_layer(entry, Source::workspace);
    if (scope == SettingScope::all) collector.add_environment();

    if (scope != SettingScope::workspace) find_unknown(root, {}, user_label, out.unknown);
    if (scope != SettingScope::global) find_unknown(entry, workspace, user_label, out.unknown);
    if (project) find_unknown(project->root(), {}, project_label, out.unknown);
    return out;
}

}  // namespace zelk::config
