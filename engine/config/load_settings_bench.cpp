#include <benchmark/benchmark.h>

#include "engine/config/settings.h"
#include "tests/temp_folder.h"

namespace zelk::config {
namespace {

// On the way to the first prompt: must stay far below a millisecond.
void load_a_users_settings(benchmark::State& state) {
    test::TempFolder folder;
    test::TempEnvironment home("ZELK_HOME", (folder / "home").c_str());
    std::string workspace = folder / "work", workspaces;
    for (int i = 0; i < 50; ++i)
        workspaces += "\"/home/me/project-" + std::to_string(i) +
                      R"(": {"permission": {"bash": {"git *": "allow"}}}, )";
    folder.write("work/.zelk.json", R"({"max_agent_steps": 40, "provider_order": ["a", "b"]})");
    folder.write("home/settings.json",
                 R"({"theme": "dark", "effort": "high", "models": {"gateway": "a/b", "mine": "m"},
        "permission": {"bash": {"npm *": "allow", "rm *": "ask"}}, "sound": {"turn_end": true},
        "providers": {"mine": {"protocol": "openai-responses", "base_url": "https://models.example/v1",
                               "auth": {"type": "bearer", "env": "KEY"},
                               "model_metadata": {"m": {"context_window": 200000}}}},
        "workspaces": {)" +
                     workspaces + "\"" + workspace + R"(": {"context": true}}})");
    for (auto _ : state) {
        auto loaded = load_settings(workspace);
        if (!loaded || loaded->settings.connections.size() != 1) state.SkipWithError("not loaded");
    }
}
BENCHMARK(load_a_users_settings);

}  // namespace
}  // namespace zelk::config
