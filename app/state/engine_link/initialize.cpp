/*
 * Makes the first request to an engine and sends it. The standing instructions, the remembered
 * notes and the declared tools are put together into one JSON text, which goes out as
 * "initialize". The store's settings decide part of the wording, and a failed request is passed on
 * to the caller.
 */
#include "app/state/engine_link/initialize.h"

#include <fmt/format.h>

#include "app/state/client_tools.h"
#include "background/notes/relevant_memories.h"
#include "base/json/writer.h"
#include "base/version.h"

namespace zelk::app {
namespace {

// The pieces are joined into one string just as they stand, so each but the last ends with a
// space.
constexpr std::string_view kInstructions =
    "Answer directly. For implementation, inspect only relevant files, batch independent reads and edits, "
    "then run one focused check. For a standalone static page use plain HTML and CSS unless asked "
    "otherwise. Skip scaffolding, dependency installs and planning for trivial work. If the same failure "
    "repeats, change approach or report the blocker. Never poll or wait indefinitely on a hanging command "
    "or long build: check status once, diagnose stalls or timeouts, and if a long-running task is still "
    "running in the background, leave it running and tell the user clearly what is running and where its "
    "logs are so you can finish cleanly. Stop when verified. You can spawn up to 50 parallel subagents with "
    "the `subagent` tool, or run a team via `team_ask` / `crew_delegate` when parallel work finishes tasks "
    "faster. Pass `model` (and `effort`) in `subagent` `action: \"message\"` calls to delegate "
    "research/linting to fast/cheap models and architecture/reviews to frontier models. Use the native "
    "`tides` tool to create, list, run, pause, or update recurring Tides automations, and the native "
    "`attention` tool to read or update the user's My Attention tasks, Markdown pages, and structured "
    "databases. For desktop tasks inspect_state before screenshots and batch safe actions. Ask before "
    "sensitive or irreversible actions including purchases, deletion, login and sending messages. When asked "
    "to notify, remind, or send a message/image/file to the user on Telegram, run `zelk telegram-send "
    "'<message>'` (adding `--file <path>` for images or documents). Use concise Markdown.";

// Begins with a space because it is added right behind the full stop of kInstructions.
constexpr std::string_view kPersistentMode =
    " Persistent mode is ON: work autonomously end-to-end without stopping for routine check-ins, "
    "diagnose and fix build or test failures yourself, and only stop when the task is verified complete "
    "or truly blocked on user input.";

std::string initialize_params(const background::AppStore& store, std::string_view memories) {
    std::string instructions(kInstructions);
    if (store.flag("persistent_mode")) instructions += kPersistentMode;
    // Nothing is put in between, so the memories have to bring their own separation.
    instructions += memories;
    std::string tools;
    // Writes into tools, which must therefore outlive the writer's use.
    json::Writer out(tools);
    declare_client_tools(out, store);
    // Doubled braces come out as single ones; the three plain pairs take the tools, the
    // instructions and the version. The tools are JSON already and go in as they are. The
    // instructions hold quotation marks, as in action: "message", and would break the request if
    // they weren't quoted.
    return fmt::format(
        R"({{"protocolVersion":1,"clientCapabilities":{{"fs":{{"readTextFile":false,"writeTextFile":false}},)"
        R"("terminal":false,"session":{{"notices":{{}}}},"_meta":{{"zelk":{{"configOptionUpdates":true}}}},)"
        R"("libzelk":{{"tools":{},"instructions":{}}}}},)"
        R"("clientInfo":{{"name":"zelk-app","title":"Zelk","version":{}}}}})",
        tools, json::quoted(instructions), json::quoted(ZELK_WINDOW_VERSION));
}

}  // namespace

Result<void> initialize_engine(background::EngineConnection& engine, const background::AppStore& store,
                               const std::string& folder, const Cancel& cancel) {
    // Has to come first: the next line reads the memories back from the engine.
    engine.set_memories(background::memory_prompt(store, folder));
    // What the engine answers isn't used here; a failure or a cancel ends the start.
    TRY(engine.ask("initialize", initialize_params(store, engine.memories()), cancel));
    return {};
}

}  // namespace zelk::app
