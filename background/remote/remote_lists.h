#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "background/store/app_store.h"
#include "base/json/writer.h"

// What a phone is told of this computer, as the window lists it.
namespace zelk::background {

struct RemoteProject {
    struct Thread {
        std::string id, title, folder;
        int64_t updated;
    };
    std::string folder, name;
    std::vector<Thread> threads;
};
std::vector<RemoteProject> remote_projects(AppStore& store);  // the last worked in first; reads files
void write_projects(json::Writer& out, const std::vector<RemoteProject>& projects);  // an array
void write_crew(json::Writer& out);                                                  // an array

struct RemoteModels {
    std::string usual;             // "provider/model"; empty: none
    std::vector<std::string> ids;  // the usual one first
};
RemoteModels remote_models();
void write_models(json::Writer& out, const RemoteModels& models);  // an array with names and icons

// A tide that can be begun from elsewhere: one of those that are planned, or a file in the folder "tides".
struct FoundTide {
    std::string prompt, folder;  // the folder may be empty
    std::string id{};            // of one that is planned: it runs as itself, with its own rights
};
std::optional<FoundTide> find_tide(std::string_view name);
std::optional<FoundTide> find_tide_file(const std::string& folder, std::string_view name);

}  // namespace zelk::background
