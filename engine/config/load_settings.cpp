#include <algorithm>

#include "base/files/file.h"
#include "base/files/home.h"
#include "base/json/json.h"
#include "engine/config/directories.h"
#include "engine/config/environment.h"
#include "engine/config/key_table.h"
#include "engine/config/layers.h"
#include "engine/config/settings_file.h"
#include "engine/config/words.h"

namespace zelk::config {

namespace {

using Code = SettingsProblem::Code;

class Loader {
public:
    explicit Loader(const std::string& workspace) : workspace_(workspace) {}

    Result<LoadedSettings> load(const LoadOptions& options) {
        read_user_file();
        TRY(read_project_file());
        if (user_) TRY(apply_user_file(user_->root()));
        // Rules, or a stricter mode, may have gone with what can't be used: then a person is asked.
        if (lost_some()) loaded_.settings.permission_mode = PermissionMode::ask;
        TRY(apply_environment(loaded_, options.ignore_provider));
        check_network_environment(loaded_.problems);
        return std::move(loaded_);
    }

private:
    void problem(Code code, bool in_project_file = false, std::string text = {}) {
        loaded_.problems.push_back({code, in_project_file, std::move(text)});
    }

    bool lost_some() const {  // of the user's own settings
        return std::ranges::any_of(loaded_.problems, [](const SettingsProblem& found) {
            return !found.in_project_file && is_blocking(found.code);
        });
    }

    static Code code_of(std::string_view error) {
        if (error == "StreamTooLong") return Code::file_too_large;
        if (error == "PrivateStatePermissionsUnsupported") return Code::permissions_unsupported;
        for (std::string_view unsafe : {"DurablePathUnsafe", "SymLinkLoop", "NotDir", "IsDir"})
            if (error == unsafe) return Code::unsafe_path;
        return Code::unusable_file;
    }

    // The error's text says where the fault is, if it has a place.
    static Result<json::Document> parse_object(std::string text) {
        auto document = json::Document::parse(std::move(text));
        if (document && !document->root().is(json::Kind::object)) return fail("NotAnObject");
        return document;
    }

    void read_user_file() {
        std::string home = state_folder();
        if (home.empty()) return;
        bool narrowed = false, damaged = false;
        auto text = read_settings_file(home, &narrowed);
        if (!text) {
            problem(code_of(text.error().name));
            damaged = text.error() == "StreamTooLong";
        } else if (*text) {
            // An address that prompts were to go to must not be forgotten with the rest.
            bool has_endpoint = (*text)->find("\"gateway_endpoint\"") != std::string::npos;
            auto parsed = parse_object(*std::move(*text));
            damaged = !parsed;
            if (parsed) {
                user_ = *std::move(parsed);
            } else {
                problem(Code::unusable_file, false, std::move(parsed).error().text);
                if (has_endpoint)
                    loaded_.settings.gateway_endpoint = GatewayEndpoint{{}, {}, "GatewayEndpointInvalid"};
            }
        }
        if (damaged)
            if (auto backup = find_settings_backup(home); backup && !backup->empty())
                problem(Code::backup_available, false, *backup);
        if (narrowed) problem(Code::access_narrowed);
    }

    Result<void> read_project_file() {
        auto folder = Folder::open(workspace_);
        auto text = folder ? read_file(*folder, ".zelk.json", kMostSettingsBytes)
                           : std::unexpected(std::move(folder).error());
        if (!text) {
            if (text.error() != "FileNotFound") problem(code_of(text.error().name), true);
            return {};
        }
        auto project = parse_object(*std::move(text));
        if (!project) {
            problem(Code::unusable_file, true, std::move(project).error().text);
            return {};
        }
        for (auto [name, value] : project->root().members())
            if (const SettingsKey* key = find_settings_key(name);
                key && !key->is(kProjectFile) && !key->no_longer_used())
                problem(Code::user_only_key, true, std::string(name));
        return apply_layer(project->root(), Layer::project, loaded_);
    }

    Result<void> apply_user_file(const json::Value& root) {
        if (root["additional_directories"]) problem(Code::additional_directories_problem);
        json::Value workspaces = root["workspaces"];
        for (auto [path, entry] : workspaces.members())
            if (has_preferences(entry)) {
                problem(Code::workspace_preferences);
                break;
            }
        TRY(apply_layer(root, Layer::user, loaded_));
        json::Value entry = workspaces[workspace_];
        if (entry.is(json::Kind::object)) {
            if (json::Value directories = entry["additional_directories"]) read_directories(directories);
            TRY(apply_layer(entry, Layer::workspace, loaded_));
        } else if (entry) {
            problem(Code::unusable_file);
        }
        if (!lost_some()) find_older_words(root["tool_placement"], entry["tool_placement"]);
        return {};
    }

    // What someone prefers everywhere; earlier versions kept it for each workspace.
    static bool has_preferences(const json::Value& entry) {
        for (std::string_view key : {"model", "effort", "fast_mode", "ultrafast_mode",
                                     "fast_mode_model_bound", "slash_menu_categories", "collapse_tool_calls"})
            if (entry[key]) return true;
        if (entry["prompt_history"]["enabled"]) return true;
        for (std::string_view line : {"statusLine", "status_line"})
            if (entry[line]["context"] || entry[line]["session"]) return true;
        return false;
    }

    void read_directories(const json::Value& value) {
        std::vector<std::string> texts;
        bool good = value.is(json::Kind::array) && value.size() <= kMostAdditionalDirectories;
        if (good) {
            for (json::Value item : value.items()) {
                good = good && is_directory_text(item.text()) && !std::ranges::count(texts, item.text());
                texts.emplace_back(item.text());
            }
        }
        auto directories = good ? merge_directories(workspace_, texts, {}, false) : fail("InvalidPath");
        if (directories)
            loaded_.settings.additional_directories = *std::move(directories);
        else
            problem(Code::additional_directories_problem);
    }

    void find_older_words(const json::Value& everywhere, const json::Value& here) {
        std::string found;
        for (auto [placement, where] :
             {std::pair(everywhere, ""), std::pair(here, " in this folder's entry")}) {
            for (auto [tool, value] : placement.members()) {
                auto place = parse_tool_placement(value.text());
                if (!place || !place->older_word) continue;
                if (!found.empty()) found += "; ";
                found += std::string(tool) + where;
                found +=
                    place->on_demand ? " is toolbox, now called on_demand" : " is direct, now called always";
            }
        }
        if (!found.empty()) problem(Code::older_tool_placement_words, false, std::move(found));
    }

    const std::string& workspace_;
    LoadedSettings loaded_;
    std::optional<json::Document> user_;
};

}  // namespace

Source LoadedSettings::source_of(std::string_view key) const {
    auto known = std::ranges::find(sources, key, &KeySource::key);
    return known == sources.end() ? Source::default_ : known->source;
}

Result<LoadedSettings> load_settings(const std::string& workspace, const LoadOptions& options) {
    return Loader(workspace).load(options);
}

}  // namespace zelk::config
