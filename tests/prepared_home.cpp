/*
 * Fills a home folder with settings, planned monitors and stored sessions, so that a test begins
 * from a known state. Settings and monitors are JSON text written below .zelk; sessions come from
 * the engine's own OpenSession or from log lines put together here. The mode and the long session
 * go by the environment, the others by the folder that the caller passes. What the engine can't
 * write ends as an exception.
 */
#include "tests/prepared_home.h"

#include <fmt/format.h>

#include <filesystem>
#include <fstream>
#include <stdexcept>

#include "base/files/home.h"
#include "engine/config/write_settings.h"
#include "engine/sessions/open_session.h"
#include "tests/session_log.h"

namespace zelk::test {

// The search goes over the raw text of `more`: session_titles anywhere in it leaves that setting
// to the caller, and the key isn't written twice.
void use_model(const TempFolder& home, std::string_view base_url, std::string_view more) {
    // A model that is asked for titles beside the turns would take their answers.
    const std::string_view titles = more.contains("session_titles") ? "" : R"("session_titles":false,)";
    // Doubled braces are literal ones for fmt. `titles` and `more` bring their own commas, so the
    // object stays valid when both are empty. base_url goes in unescaped and must hold no quote or
    // backslash.
    home.write(".zelk/settings.json",
               fmt::format(R"({{{}{}"provider":"local","models":{{"local":"tiny"}},"providers":{{"local":{{)"
                           R"("protocol":"openai-chat-completions","auth":{{"type":"none"}},)"
                           R"("base_url":"{}"}}}}}})",
                           titles, more, base_url));
}

void choose_mode(std::string_view mode) {
    if (!config::write_settings(config::UserChange().set("permission_mode", mode)))
        throw std::runtime_error("the settings can't be written");
}

void plan_tide(const TempFolder& home, int64_t next_run_ms) {
    // The workspace of the one entry is the home folder itself; its path, too, goes into the JSON
    // unescaped.
    home.write(".zelk/monitors/tides.json",
               fmt::format(R"({{"next_id":2,"monitors":[{{"id":"tide-1","label":"brief","every":"30d",)"
                           R"("prompt":"hello","next_run_ms":{},"workspace":"{}"}}]}})",
                           next_run_ms, home.path()));
}

std::string write_long_session(const std::string& workspace, Surface host, int64_t turns) {
    // Each turn waits for the disk: they are written in memory, and brought from there.
    const std::string sessions = state_path("sessions/v2/");
    // TMPDIR must be set before the TempFolder below is made, and the target path above must be
    // taken before ZELK_HOME leads to that folder.
    const TempEnvironment memory("TMPDIR", "/dev/shm");
    const TempFolder there;
    const TempEnvironment state("ZELK_HOME", there.path().c_str());
    auto session = *sessions::OpenSession::create_or_open({.workspace = workspace, .host = host});
    // Counts from 1: two turns give "question 1" with call1 and "question 2" with call2.
    for (int64_t i = 1; i <= turns; ++i) {
        Turn turn{.user = {.text = "question " + std::to_string(i)}, .assistant = {.text = "An answer."}};
        ToolCall call{.id = "call" + std::to_string(i), .name = "read_file"};
        // The result carries the id of its call, which pairs the two. 100 turns bring 200,000
        // bytes of output.
        ToolResult result{.call_id = call.id, .tool_name = call.name, .output = std::string(2000, 'x')};
        turn.execution.tool_steps.push_back({{.tool_calls = {call}}, {std::move(result)}});
        if (!session->begin_turn(turn.user, false) || !session->end_turn(turn))
            throw std::runtime_error("the session can't be written");
    }
    const std::string id = session->id();
    // Closed before the copy, so that a finished session is copied and not one still open.
    if (!session->close()) throw std::runtime_error("the session can't be closed");
    std::filesystem::create_directories(sessions);
    std::filesystem::copy(there / "sessions/v2/" + id, sessions + id,
                          std::filesystem::copy_options::recursive);
    return id;
}

void write_many_sessions(const std::string& state_folder, int count) {
    using namespace sessions;
    namespace fs = std::filesystem;
    const fs::path store = fs::path(state_folder) / "sessions/v2";
    for (int i = 0; i < count; ++i) {
        const std::string id = "session-" + std::to_string(i);
        // One committed turn with a title, then the close. The texts are JSON already, hence the
        // quotes within quotes. Session 13 gets /srv/project-3, so sessions share ten workspaces,
        // while the number at the end differs for each.
        const std::string log =
            log_of({SessionCreated{.id = id, .workspace = "/srv/project-" + std::to_string(i % 10)},
                    TurnStarted{1}, Item{"user", "\"do it\"", {}, 1},
                    SettingChanged{SessionSettingKey::title, "\"Do what was asked\"", {}}, TurnCommitted{1},
                    Closed{}},
                   1'000'000'000'000 + static_cast<uint64_t>(i));
        fs::create_directories(store / id);
        std::ofstream(store / id / "log.jsonl") << log;
    }
}

}  // namespace zelk::test
