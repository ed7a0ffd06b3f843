#pragma once
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <typeindex>
#include <typeinfo>
#include <vector>

#include "base/error.h"

namespace zelk::config {
class ActiveSettings;
struct LaunchOptions;
}  // namespace zelk::config

namespace zelk::tui {

class Agents;
class Jobs;
class Layers;
class Loop;
class Paster;
class Screen;
class SettingChanges;

// What a feature of the terminal session works with; all on the loop's thread.
struct Face {
    Loop& loop;
    Jobs& jobs;  // the program's: for what must finish, whoever goes meanwhile
    Screen& screen;
    Agents& agents;
    Layers& layers;
    SettingChanges& changes;
    Paster& paster;
    const std::string& workspace;
    const config::LaunchOptions& launch;                      // as the program was started
    const std::shared_ptr<config::ActiveSettings>& settings;  // for all agents here

    struct Exit {
        std::vector<std::string> restart;  // arguments with which the program starts again, in the folder
        std::string folder;
        std::optional<Error> failure;
        bool updated;                 // as a newer version, which goes on with all agents
        std::string session, prompt;  // that it goes on with there, and the launch's first prompt for it
        std::string_view unsent;      // why that prompt goes nowhere
    };
    std::optional<Exit> exit{};  // set: the loop ends
    bool half_typed{};           // the rest of a key or a paste is on its way

    // What the commands of a feature share: one of each type, made of this when first asked for.
    template <typename T>
    T& kept() {
        std::shared_ptr<void>& place = kept_[typeid(T)];
        if (!place) place = std::make_shared<T>(*this);
        return *static_cast<T*>(place.get());
    }
    std::map<std::type_index, std::shared_ptr<void>> kept_{};
};

}  // namespace zelk::tui
