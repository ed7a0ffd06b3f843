#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/providers/provider.h"
#include "engine/tui/commands/command_table.h"
#include "engine/tui/menus/menu.h"

namespace zelk::tui {

class AgentTab;
class Jobs;
class Layers;
class Screen;
class SettingSaver;
class SlashPalette;

// Carries out the commands that show or change something of one agent, and keeps what they offer: the
// provider's models and the model's efforts.
class CommandRunner {
public:
    CommandRunner(Jobs& jobs, SettingSaver& saver, Screen& screen, SlashPalette& palette, Layers& layers)
        : jobs_(jobs), saver_(saver), screen_(screen), palette_(palette), layers_(layers) {}

    // False for commands about the program itself, and about what is in the composer.
    bool run(const CommandLine& command, AgentTab& tab);

    // The keys that step through permission modes and efforts.
    void next_mode(AgentTab& tab);
    void next_effort(AgentTab& tab);
    void use_preset(const ModelChoice& choice, AgentTab& tab);  // of a shortcut
    // To choose from. Some models have no efforts.
    ListView models(const AgentTab& tab) const;
    unsigned lists_read() const { return lists_read_; }  // another number: they may be others
    std::optional<ListView> efforts(std::string_view model, const AgentTab& tab) const;

    void opened(AgentTab& tab);        // its session: asks for the models
    void offer_copies(AgentTab& tab);  // the parts of its last answer
    void copy(std::string text);       // to the clipboard

private:
    void model(std::string_view query, AgentTab& tab);
    void effort(std::string_view word, AgentTab& tab);
    void permissions(std::string_view word, AgentTab& tab);
    void speed(Command command, std::string_view word, AgentTab& tab);
    void compact(AgentTab& tab);
    void change_model(ModelChoice choice, std::string_view what, AgentTab& tab);
    void offer_arguments(AgentTab& tab);
    const providers::ModelInfo* find_model(std::string_view query) const;
    providers::ModelInfo info_of(std::string_view model, const AgentTab& tab) const;

    Jobs& jobs_;
    SettingSaver& saver_;
    Screen& screen_;
    SlashPalette& palette_;
    Layers& layers_;
    ProviderRef models_of_;
    std::vector<providers::ModelInfo> models_;
    bool loading_models_{};
    unsigned lists_read_{};
    std::string pending_query_;  // of /model, until the models are known
};

}  // namespace zelk::tui
