/*
 * Adds, removes and looks up servers in the user's or a project's configuration file, and leaves
 * the other entries as they are. Both edits take one lock, read the text, change it in a
 * json::Editor and replace the file. add_server() first lets the configuration readers load the
 * new text, so that an entry they refuse isn't written. What a person can put right in the entry
 * or the file's keys comes back as a Refusal, other failures as errors. The lookups take no lock
 * and write nothing.
 */
#include "engine/extensions/mcp/config/config_edit.h"

#include <sys/stat.h>

#include <algorithm>

#include "base/files/file.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/json/edit.h"
#include "base/json/values.h"
#include "base/json/writer.h"
#include "base/text/cut.h"
#include "engine/extensions/mcp/config/config_files.h"
#include "engine/extensions/mcp/config/config_words.h"

namespace zelk::extensions::mcp {
namespace {

constexpr int kEditLockMs = 2000;
constexpr size_t kMostLevels = 64;

// A file that doesn't exist reads as empty text, so the first server can be added without one.
// Other read errors are passed on.
Result<std::string> read_text_of(const ConfigFile& file) {
    auto text = read_file(file.path, kMostConfigBytes);
    if (!text && text.error() == "FileNotFound") return std::string();
    return text;
}

// A file without a value in it stands for an empty object.
Result<json::Editor> open_editor(const std::string& text) {
    if (json::deeper_than(text, kMostLevels)) return fail("TooDeep");
    // A key that stands there twice is refused, since an edit could change the one while a reader
    // goes by the other.
    auto editor = json::Editor::open(trim(text).empty() ? "{}\n" : text, {.refuse_duplicates = true});
    if (!editor) return fail("Unreadable");
    return editor;
}

// Under which key the servers stand, or will; an empty one when there are none.
Result<std::string_view> servers_key(json::Value root, bool project) {
    if (!root.is(json::Kind::object)) return fail("NotAnObject");
    // The user's file may have its servers under "mcp" or "mcpServers", but not both. In a
    // project's file only "mcpServers" counts, and "mcp" is ignored.
    const json::Value servers = root["mcpServers"], ours = project ? json::Value() : root["mcp"];
    if (servers && ours) return fail("BothKeys");
    if (!servers && !ours) return std::string_view();
    if (!(ours ? ours : servers).is(json::Kind::object)) return fail("NotAnObject");
    return ours ? "mcp" : "mcpServers";
}

std::string entry_text(const NewServer& server) {
    std::string text;
    json::Writer writer(text);
    auto texts = [&](const char* name, const std::vector<NameValue>& pairs) {
        if (pairs.empty()) return;
        writer.key(name).begin_object();
        for (size_t i = 0; i < pairs.size(); ++i) {  // the last value of a name, where the name came first
            auto same = [&](const NameValue& other) { return other.name == pairs[i].name; };
            if (std::any_of(pairs.begin(), pairs.begin() + static_cast<ptrdiff_t>(i), same)) continue;
            // A=1, B=2, A=3 is written as A=3, B=2: the search from the back finds the last value,
            // and the check above skips the later A.
            writer.member(pairs[i].name, std::find_if(pairs.rbegin(), pairs.rend(), same)->value);
        }
        writer.end_object();
    };
    writer.begin_object();
    // A url decides the kind of entry: command and environment are then left out, as headers are
    // for a command.
    if (!server.url.empty()) {
        writer.member("type", "http").member("url", server.url);
        texts("headers", server.headers);
    } else {
        // The first word is the program and the rest its arguments; "args" is left out when there
        // are none. An empty command is written as "", for fault_after() to judge.
        writer.member("command", server.command.empty() ? "" : server.command[0]);
        if (server.command.size() > 1) {
            writer.key("args").begin_array();
            for (size_t i = 1; i < server.command.size(); ++i) writer.value(server.command[i]);
            writer.end_array();
        }
        texts("env", server.environment);
    }
    writer.end_object();
    return text;
}

// In our own form where the file had that before; else only the one place has changed.
std::string finished(const std::string& before, const json::Editor& editor) {
    auto old = json::Document::parse(before);
    // The old text is in our form when printing it anew gives the same text, apart from space at
    // the ends. An empty file doesn't parse and counts as ours too. One that was indented by hand
    // keeps its layout.
    const bool ours = !old || json::pretty(old->root()) == trim(before);
    return ours ? json::pretty(editor.root()) + "\n" : std::string(editor.text());
}

Result<void> write_config(const ConfigFile& file, std::string_view text) {
    if (!file.project) {
        Folder home = TRY(open_state_folder(StateUse::write));
        return replace_file(home, "mcp.json", text);
    }
    struct stat status;
    // Replacing puts a new file in the old one's place. A symbolic link would be lost by that, and
    // another hard link would keep the old text, so both are refused. lstat() is needed to see the
    // link itself and not its target. Where there is no file yet, the call fails and writing goes
    // on.
    if (::lstat(file.path.c_str(), &status) == 0 &&
        (S_ISLNK(status.st_mode) || (S_ISREG(status.st_mode) && status.st_nlink > 1)))
        return fail("Linked");
    return replace_user_file(file.path, text);
}

// One lock serves the user's file and those of all projects, so edits wait for each other even
// where the files differ. They give up after two seconds.
Result<FileLock> lock_configs() {
    Folder home = TRY(open_state_folder(StateUse::write));
    if (!home) return fail("HomeNotSet");
    return FileLock::take(home, "mcp.lock", Deadline::in_ms(kEditLockMs));
}

// What the readers make of the new text: an entry that would not load is never written.
std::optional<EntryFault> fault_after(const ConfigFile& file, std::string_view name, std::string text) {
    ServerSet set;
    if (file.project) {
        // The new server is passed as enabled, because the question is whether its entry loads,
        // not whether it was approved.
        set = read_project_servers(std::move(text), {.enabled = {std::string(name)}});
    } else {
        auto read = read_user_servers(std::move(text));
        if (!read) return EntryFault::other;
        set = *std::move(read);
    }
    // Every variable looks unset here, so the answer doesn't depend on this process's environment.
    // That is why a missing variable isn't held against the entry below.
    expand_variables(set, [](const char*) -> const char* { return nullptr; });
    for (const ServerConfig& server : set.servers)
        if (server.name == name) return std::nullopt;
    for (const ConfigProblem& problem : set.problems) {
        // Faults of other entries don't stand in the way of this one.
        if (problem.server != name) continue;
        if (problem.kind == ConfigProblem::Kind::invalid_entry)
            return problem.fault.value_or(EntryFault::other);
        if (problem.kind == ConfigProblem::Kind::missing_environment_variable ||
            problem.kind == ConfigProblem::Kind::environment_expansion_limit_exceeded)
            return std::nullopt;
    }
    // An entry that neither loaded nor left a known problem is refused rather than written.
    return EntryFault::other;
}

}  // namespace

ConfigFile user_config_file() { return {state_path("mcp.json"), false}; }
ConfigFile project_config_file(const std::string& workspace) {
    return {join_path(workspace, ".mcp.json"), true};
}

std::string words_for(const Refusal& refusal) {
    if (const auto* fault = std::get_if<EntryFault>(&refusal)) return std::string(words_for(*fault));
    return describe(std::get<MisspelledKey>(refusal)) + ", and run the command again";
}

// Returns nothing when the server was written, and a Refusal when the file was left as it was. The
// lock must come before the read, or an edit made in between would be overwritten.
Result<std::optional<Refusal>> add_server(const ConfigFile& file, const NewServer& server) {
    FileLock lock = TRY(lock_configs());
    const std::string before = TRY(read_text_of(file));
    json::Editor editor = TRY(open_editor(before));
    std::string_view key = TRY(servers_key(editor.root(), file.project));
    // An entry is never replaced: whoever wants to change it has to remove it first.
    if (!key.empty() && editor.root()[key][server.name]) return fail("Exists");
    if (!file.project)
        if (auto misspelled = find_server_under_misspelled_key(editor.root())) return *std::move(misspelled);
    // A file with neither key gets "mcpServers", the one that both kinds of file know.
    const std::string under(key.empty() ? "mcpServers" : key);
    TRY(editor.set({under, server.name}, entry_text(server)));
    std::string after = finished(before, editor);
    // The text that is checked is the very one that is written, with its final layout.
    if (auto fault = fault_after(file, server.name, after)) return *fault;
    TRY(write_config(file, after));
    return std::nullopt;
}

Result<Removed> remove_server(const ConfigFile& file, std::string_view name) {
    FileLock lock = TRY(lock_configs());
    const std::string before = TRY(read_text_of(file));
    json::Editor editor = TRY(open_editor(before));
    const std::string key(TRY(servers_key(editor.root(), file.project)));
    // A name that isn't there is no error: the result is empty and the file isn't touched.
    if (key.empty() || !editor.root()[key][name]) return Removed{};
    // The url is copied out now, since the entry is gone from the editor after remove().
    Removed removed{.url = std::string(editor.root()[key][name]["url"].text())};
    if (!file.project)
        if (auto misspelled = find_server_under_misspelled_key(editor.root())) {
            // The file stays as it was here, though the url is already filled in; the caller must
            // look at the refusal before it reports a removal.
            removed.refusal = *std::move(misspelled);
            return removed;
        }
    editor.remove({key, name});
    TRY(write_config(file, finished(before, editor)));
    return removed;
}

Result<bool> has_server(const ConfigFile& file, std::string_view name) {
    const std::string text = TRY(read_text_of(file));
    auto document = json::Document::parse(text, {.refuse_duplicates = true});
    // Text that doesn't parse, an empty file included, counts as having no such server. Only a
    // failed read is an error.
    if (!document) return false;
    auto key = servers_key(document->root(), file.project);
    return key && !key->empty() && document->root()[*key][name];
}

std::optional<MisspelledKey> find_misplaced_server(std::string_view name) {
    auto text = read_text_of(user_config_file());
    // A file that can't be read is treated like an empty one, which doesn't parse, so the answer
    // is that nothing was found.
    auto document = json::Document::parse(text ? *text : "");
    return document ? find_server_under_misspelled_key(document->root(), name) : std::nullopt;
}

}  // namespace zelk::extensions::mcp
