/*
 * Puts together the command that starts an engine: the program, the caller's words and a full
 * environment. The environment begins as a copy of our own and is then overwritten step by step,
 * so a later setting wins over an earlier one. engine_command adds the run budget in front of the
 * caller's variables and leaves the rest to helper_command.
 */
#include "background/engine/launch.h"

#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>

#include "background/engine/engine_files.h"
#include "base/files/file.h"
#include "base/files/home.h"
#include "base/process/environment.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"

namespace zelk::background {
namespace {

// A list of "NAME=value" entries. Setting a name first drops its old entries, and the "=" in the
// comparison keeps PATH from matching a longer name such as PATH_X.
class Environment {
public:
    Environment() {
        for (char** entry = environ; entry && *entry; ++entry) entries_.emplace_back(*entry);
    }
    void set(std::string_view name, std::string_view value) {
        std::string start = std::string(name) + "=";
        std::erase_if(entries_, [&](const std::string& entry) { return entry.starts_with(start); });
        entries_.push_back(start.append(value));
    }
    std::vector<std::string> take() { return std::move(entries_); }

private:
    std::vector<std::string> entries_;
};

// How much a turn may take, unless our own environment says it.
Variables run_budget(std::string_view budget) {
    // "focused" gives 128000 and 16 steps, "quick" 32000 and 6. Another value sets no input limit
    // and "0" steps. A variable that our own environment already fills is left out here, because
    // the copied environment carries it.
    const bool focused = budget == "focused", quick = budget == "quick";
    Variables set;
    if ((focused || quick) && environment_variable("ZELK_TURN_INPUT_LIMIT").empty())
        set.emplace_back("ZELK_TURN_INPUT_LIMIT", focused ? "128000" : "32000");
    if (environment_variable("ZELK_MAX_AGENT_STEPS").empty())
        set.emplace_back("ZELK_MAX_AGENT_STEPS", focused ? "16" : quick ? "6" : "0");
    return set;
}

void add_proxy(Environment& environment) {
    // Without a readable file, or without a url in it, the inherited proxy variables stay as they
    // are.
    auto document = json::Document::parse(read_file(state_path("desktop.json"), 1 << 20).value_or(""));
    if (!document) return;
    json::Value proxy = document->root()["proxy"];
    // Both spellings are set because programs differ in which one they read.
    if (std::string_view url = proxy["url"].text(); !url.empty())
        for (const char* name : {"http_proxy", "https_proxy", "HTTP_PROXY", "HTTPS_PROXY"})
            environment.set(name, url);
    if (std::string_view except = proxy["noProxy"].text(); !except.empty())
        for (const char* name : {"no_proxy", "NO_PROXY"}) environment.set(name, except);
}

}  // namespace

Result<void> find_work_folder(const std::string& folder) {
    if (is_folder(folder)) return {};
    return fail("FolderGone", translate("The folder {path} isn't there any more.", {{"path", folder}}));
}

std::string engine_program() {
    // On Linux /proc/self/exe leads to the running program, wherever it is installed.
    std::string_view chosen = environment_variable("ZELK_BIN");
    return std::string(chosen.empty() ? "/proc/self/exe" : chosen);
}

std::vector<std::string> model_words(std::string_view model) {
    model = trim(model);
    if (model.empty()) return {};
    // Split at the first slash: "a/b/c" is provider "a" with model "b/c". A word without a slash
    // names no provider.
    const size_t slash = model.find('/');
    if (slash == model.npos) return {"--model", std::string(model)};
    return {"--provider", std::string(model.substr(0, slash)), "--model",
            std::string(model.substr(slash + 1))};
}

Command engine_command(const AppStore& store, const std::vector<std::string>& words, const Variables& set) {
    Variables all = run_budget(store.text("run_budget"));
    // Behind the budget, so that a variable such as ZELK_MAX_AGENT_STEPS from the caller replaces
    // the budget's.
    all.insert(all.end(), set.begin(), set.end());
    return helper_command(store, words, all);
}

Command helper_command(const AppStore& store, const std::vector<std::string>& words, const Variables& set) {
    const json::Document settings = read_engine_settings();
    Environment environment;
    environment.set("ZELK_LANG", interface_language());
    std::string_view path = environment_variable("PATH");
    // The usual install folders go before the inherited PATH, so programs there are found even
    // when ours is short or empty.
    environment.set("PATH", fmt::format("/opt/homebrew/bin:/usr/local/bin:{}/.local/bin:{}", home_folder(),
                                        path.empty() ? "/usr/bin:/bin" : path));
    add_proxy(environment);
    environment.set("ZELK_TRIVIAL_FAST_PATH", store.flag("trivial_fast_path") ? "1" : "0");
    environment.set("ZELK_PROMPT_CACHING", store.flag("prompt_caching") ? "1" : "0");
    environment.set("ZELK_CACHE_WARMING", store.flag("cache_warming") ? "1" : "0");
    environment.set("ZELK_AUTO_COMPACT_PERCENT", std::to_string(auto_compact_percent(settings)));
    environment.set("ZELK_PARENT_PID", std::to_string(getpid()));
    // After all the others, so that variables of this run win, even over the proxy and PATH.
    for (const auto& [name, value] : set) environment.set(name, value);

    Command command{.argv = {engine_program()}, .environment = environment.take()};
    command.argv.insert(command.argv.end(), words.begin(), words.end());
    return command;
}

}  // namespace zelk::background
