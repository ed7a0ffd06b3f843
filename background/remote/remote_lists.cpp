/*
 * Gathers what a remote client may list or begin: projects with their threads, teammates, models
 * and tides. Projects and models are first collected into plain structs and then written by a
 * function of their own, while the crew is read and written in one go. Each writer adds one whole
 * array, so the caller has to set its key first. Tides are looked up by name, among the planned
 * ones first and then among the files of a folder.
 */
#include "background/remote/remote_lists.h"

#include <algorithm>
#include <map>

#include "background/crew/teammates.h"
#include "background/engine/engine_files.h"
#include "background/providers/model_words.h"
#include "background/providers/providers.h"
#include "background/store/project_folder.h"
#include "background/tides/tides.h"
#include "base/contains.h"
#include "base/files/file.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/json/members.h"
#include "base/text/cut.h"
#include "base/text/letters.h"
#include "base/text/utf8.h"
#include "engine/sessions/list/pages.h"

namespace zelk::background {
namespace {

std::string lower_name(json::Value value) { return lower_ascii(trim_white_space(value.text())); }

// Gives an empty text for a path that isn't a folder, which callers take as "no folder named".
std::string standing_folder(std::string_view path) {
    const std::string folder(trim_white_space(path));
    return folder.empty() || !is_folder(folder) ? std::string() : folder;
}

// The header between two lines of "---" names the tide and its folder; the prompt stands behind it.
std::optional<FoundTide> read_headed_tide(std::string_view text, std::string_view wanted, bool named) {
    // Begins at 3 to pass the opening "---", which the caller has checked. With "---\nname:
    // Dawn\n---\nWater" the end is 14: the header is the 11 characters from 3 on, and the prompt
    // begins at 18, behind the closing line, and is trimmed to "Water".
    const size_t end = text.find("\n---", 3);
    if (end == text.npos) return std::nullopt;
    FoundTide tide{std::string(trim_white_space(text.substr(end + 4))), {}};
    for (std::string_view line : split(text.substr(3, end - 3), '\n')) {
        // A line without a colon is all key and has an empty value. Both limits keep substr from
        // being given a start beyond the end, where it would throw.
        const size_t colon = std::min(line.find(':'), line.size());
        const std::string key = lower_ascii(trim_white_space(line.substr(0, colon)));
        const std::string_view value = trim_white_space(line.substr(std::min(colon + 1, line.size())));
        // A name in the header is a second way to match: a file that already matched by its own
        // name stays matched, whatever the header says.
        if (key == "name") named |= lower_ascii(value) == wanted;
        // A folder that doesn't exist leaves an earlier one in place; of several that exist, the
        // last counts.
        if (key == "folder" || key == "workspace")
            if (std::string folder = standing_folder(value); !folder.empty()) tide.folder = std::move(folder);
    }
    return named && !tide.prompt.empty() ? std::optional(std::move(tide)) : std::nullopt;
}

// Expects `wanted` trimmed and in lower case, as both callers' lookups compare it with lowered
// names. The ending is cut off together with its dot: "dawn.md" has 7 characters, less 2 + 1,
// which leaves "dawn".
std::optional<FoundTide> read_tide(std::string_view file, const std::string& text, std::string_view wanted) {
    const std::string name = lower_ascii(file);
    const std::string_view ending = file_ending(name);
    const bool named =
        std::string_view(name).substr(0, name.size() - (ending.empty() ? 0 : ending.size() + 1)) == wanted;
    const std::string_view body = trim_white_space(text);
    if (ending == "json") {
        const auto tide = json::Document::parse(text);
        if (!tide || (!named && lower_name((*tide)["name"]) != wanted && lower_name((*tide)["id"]) != wanted))
            return std::nullopt;
        const std::string_view prompt = trim_white_space((*tide)["prompt"].text());
        // "workspace" wins as soon as it is text, even if that folder is gone: "folder" isn't
        // tried then, and the tide has none.
        const json::Value place = (*tide)["workspace"].string() ? (*tide)["workspace"] : (*tide)["folder"];
        if (prompt.empty()) return std::nullopt;
        return FoundTide{std::string(prompt), standing_folder(place.text())};
    }
    // Without a closing "---" the opening one is part of the prompt, and only the file's name can
    // match.
    if (body.starts_with("---") && body.find("\n---", 3) != body.npos)
        return read_headed_tide(body, wanted, named);
    return named && !body.empty() ? std::optional(FoundTide{std::string(body), {}}) : std::nullopt;
}

}  // namespace

std::vector<RemoteProject> remote_projects(AppStore& store) {
    (void)store.refresh();
    // If the threads can't be listed the answer isn't an error: the list is taken as empty, and
    // the known projects still appear.
    auto threads = sessions::list_all_sessions(*sessions::SessionStore::of_home(), {});
    if (!threads) threads.emplace();
    std::erase_if(*threads, [](const sessions::CatalogEntry& thread) { return thread.older; });

    std::vector<RemoteProject> projects;
    // From a project's key to its index in `projects`. Hidden projects are entered first with
    // SIZE_MAX, and as try_emplace leaves an existing entry alone, they are not added later,
    // neither by a thread nor as a known project.
    std::map<std::string, size_t> places;
    for (const std::string& hidden : store.list("hidden_projects")) places[project_key(hidden)] = SIZE_MAX;
    auto place_of = [&](const std::string& folder) {
        // The size is taken before push_back, so it is the index that the new project will have.
        const auto [place, is_new] = places.try_emplace(project_key(folder), projects.size());
        if (is_new) projects.push_back({folder, project_display_name(store, folder), {}});
        return place->second;
    };
    const std::string worktrees = store.pref("worktrees");
    // The keys are views into `threads`, which must stay unchanged while this map is in use.
    std::map<std::string_view, size_t> known;  // thousands of threads share few folders
    for (const sessions::CatalogEntry& thread : *threads) {
        const auto [place, is_new] = known.try_emplace(thread.workspace_root);
        if (is_new) place->second = place_of(project_of_folder(worktrees, thread.workspace_root));
        if (place->second != SIZE_MAX)
            projects[place->second].threads.push_back(
                {thread.id, thread.title, thread.workspace_root, thread.updated_at_ms});
    }
    // After the threads, so projects without any come last. Only here must the folder still exist;
    // one that has threads is listed either way.
    for (const std::string& folder : store.list("known_projects"))
        if (is_folder(folder)) place_of(folder);
    return projects;
}

void write_projects(json::Writer& out, const std::vector<RemoteProject>& projects) {
    out.begin_array();
    for (const RemoteProject& project : projects) {
        out.begin_object().member("path", project.folder).member("name", project.name);
        out.key("threads").begin_array();
        for (const RemoteProject::Thread& thread : project.threads)
            out.begin_object()
                .member("id", thread.id)
                .member("title", thread.title)
                .member("workspace", thread.folder)
                .member("updated", thread.updated)
                .end_object();
        out.end_array().end_object();
    }
    out.end_array();
}

void write_crew(json::Writer& out) {
    out.begin_array();
    for (const CrewTeammate& mate : read_crew().roster) {
        out.begin_object().member("id", mate.id).member("name", mate.name).member("role", mate.role);
        out.member("accent_hex", mate.accent_hex).member("avatar_idx", mate.avatar_idx);
        write_or_null(out, "model", mate.model);
        out.member("status", mate.status).member("mood", mate.mood).end_object();
    }
    out.end_array();
}

// The order of the calls to `add` is the order of the list, and a model that comes up again keeps
// its first place. The chosen provider goes first even if it isn't ready; of the others, only
// ready ones are added in the second pass, followed by what the engine's settings name.
RemoteModels remote_models() {
    RemoteModels models;
    auto add = [&](std::string_view provider, std::string_view model) {
        if (model.empty()) return;
        std::string id(model);
        // "m" from provider "p" becomes "p/m", while "x/m" stays as it is, since a slash is taken
        // to mean that the provider is named already.
        if (!model.contains('/')) id.insert(0, std::string(provider) + "/");
        if (!contains(models.ids, id)) models.ids.push_back(std::move(id));
    };
    const std::vector<ConfiguredProvider> providers = configured_providers();
    for (const ConfiguredProvider& each : providers)
        if (each.chosen) add(each.id, each.model);
    // Has to be set before the other providers are added: if the chosen one has no model,
    // another's must not pass for the usual one.
    if (!models.ids.empty()) models.usual = models.ids.front();
    for (const ConfiguredProvider& each : providers)
        if (each.ready) add(each.id, each.model);
    const json::Document settings = read_engine_settings();
    for (const json::Member& each : settings["models"].members()) add(each.key, each.value.text());
    for (const json::Member& each : settings["providers"].members())
        add(each.key, each.value["model"].text());
    return models;
}

void write_models(json::Writer& out, const RemoteModels& models) {
    out.begin_array();
    for (const std::string& id : models.ids) {
        // Split at the first slash only: "a/b/c" is provider "a" and model "b/c". Without a slash
        // the provider is empty and the whole id is the model.
        const size_t slash = std::min(id.find('/'), id.size());
        const std::string provider = slash == id.size() ? "" : id.substr(0, slash),
                          model = slash == id.size() ? id : id.substr(slash + 1);
        out.begin_object().member("id", id).member("name", model_display_name(model));
        out.member("provider", provider).member("icon", maker_icon(provider, model)).end_object();
    }
    out.end_array();
}

// A planned tide goes before a file of the same name, and only it carries an id, by which the
// caller knows to run it as planned. If the plan can't be read, the files are still searched.
std::optional<FoundTide> find_tide(std::string_view name) {
    const std::string wanted = lower_ascii(trim_white_space(name));
    if (wanted.empty()) return std::nullopt;
    if (const auto planned = list_tides())
        for (const Tide& tide : *planned)
            if (lower_ascii(tide.id) == wanted || lower_ascii(trim_white_space(tide.label)) == wanted)
                return FoundTide{tide.prompt, tide.workspace, tide.id};
    return find_tide_file(state_path("tides"), wanted);
}

std::optional<FoundTide> find_tide_file(const std::string& folder, std::string_view name) {
    constexpr size_t kLongest = 1 << 20;
    const std::string wanted = lower_ascii(trim_white_space(name));
    const auto tides = Folder::open(folder);
    if (!tides || wanted.empty()) return std::nullopt;
    const auto files = tides->names();
    for (const std::string& file : files ? *files : std::vector<std::string>()) {
        const auto text = read_file(*tides, file, kLongest);
        // A file that can't be read or isn't UTF-8 is passed over, so that it doesn't keep the
        // ones behind it from being found. The first match in the order of names() wins.
        if (!text || !is_utf8(*text)) continue;
        if (auto tide = read_tide(file, *text, wanted)) return tide;
    }
    return std::nullopt;
}

}  // namespace zelk::background
