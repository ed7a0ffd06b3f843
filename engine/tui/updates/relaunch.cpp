/*
 * Replaces this process with its own program on the disk and carries the open agents across.
 * leave_agents writes them as JSON into an environment variable, exec_program passes the
 * environment on, and take_left_agents reads the variable in the new process and removes it. The
 * order matters: exec_program copies the environment as it finds it, so the agents must be left
 * before.
 */
#include "engine/tui/updates/relaunch.h"

#include <fcntl.h>
#include <linux/close_range.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>

#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/process/environment.h"
#include "base/trace/trace.h"
#include "engine/config/words.h"
#include "engine/tui/screen/tape.h"

namespace zelk::tui {
namespace {

constexpr const char* kAgents = "ZELK_LEFT_AGENTS";
constexpr std::string_view kToken = "OSC7577_TOKEN=";  // the terminal gave it to this program alone

}  // namespace

Error exec_program(const std::vector<std::string>& words, const Secret& korv_token, int keep) {
    const std::string& program = own_program();
    if (program.empty()) return {"SelfExeNotFound", {}};
    // Marks the descriptors from 3 up to be closed by the exec, rather than closing them now, so
    // that they still work if the exec fails. If the marking itself fails, that is only traced.
    if (::syscall(SYS_close_range, 3U, ~0U, CLOSE_RANGE_CLOEXEC) != 0)
        trace("exit", "descriptors may stay open: {}", error_from_errno(errno).name);
    tape::hand_on();
    // This takes the mark off again, so it has to come after the call above, which would set it.
    if (keep >= 0 && ::fcntl(keep, F_SETFD, 0) != 0) return {"SystemResources", {}};

    // These vectors hold bare pointers into `program` and `words`, and execve needs a null pointer
    // at the end of each.
    std::vector<char*> arguments{const_cast<char*>(program.c_str())}, environment;
    for (const std::string& word : words) arguments.push_back(const_cast<char*>(word.c_str()));
    arguments.push_back(nullptr);
    std::string token;
    if (!korv_token.empty()) {
        token = std::string(kToken) + std::string(korv_token.reveal());
        // The environment points into the token's buffer, so the string must stay as it is until
        // execve.
        environment.push_back(token.data());
    }
    for (char** entry = environ; entry && *entry; ++entry) environment.push_back(*entry);
    environment.push_back(nullptr);
    ::execve(program.c_str(), arguments.data(), environment.data());
    // Reached only if execve failed. The error number is kept first, since wiping the token could
    // change it.
    const int code = errno;
    wipe(token);
    return error_from_errno(code);
}

void leave_agents(const std::vector<LeftAgent>& agents) {
    std::string text;
    json::Writer out(text);
    out.begin_array();
    for (const LeftAgent& agent : agents) {
        out.begin_object().member("session", agent.session).member("profile", agent.profile);
        out.member("mode", config::permission_mode_word(agent.mode)).member("draft", agent.draft);
        // Written only for an agent that has it; its absence is what leaves `shown` empty on the
        // other side.
        if (const auto& shown = agent.shown)
            out.key("shown")
                .begin_object()
                .member("top", shown->top)
                .member("end", shown->end)
                .member("rows", shown->rows)
                .member("words", shown->words)
                .end_object();
        out.end_object();
    }
    out.end_array();
    ::setenv(kAgents, text.c_str(), 1);
}

std::vector<LeftAgent> take_left_agents() {
    // Copied before the variable is removed. Left in place, it would be inherited by every process
    // started with this environment.
    const std::string text(environment_variable(kAgents));
    ::unsetenv(kAgents);
    std::vector<LeftAgent> agents;
    const auto document = json::Document::parse(text);
    if (text.empty() || !document) return agents;
    for (json::Value agent : document->root().items()) {
        const auto mode = config::parse_permission_mode(agent["mode"].text());
        // An agent whose mode can't be read is left out, and the others are still taken.
        if (!mode) continue;
        agents.push_back({std::string(agent["session"].text()),
                          std::string(agent["profile"].text()),
                          *mode,
                          std::string(agent["draft"].text()),
                          {}});
        const json::Value shown = agent["shown"];
        if (!shown) continue;
        // A number that is missing or can't be read becomes 0.
        agents.back().shown = {.top = static_cast<int>(shown["top"].integer().value_or(0)),
                               .end = static_cast<int>(shown["end"].integer().value_or(0)),
                               .rows = shown["rows"].unsigned_().value_or(0),
                               .words = shown["words"].unsigned_().value_or(0)};
    }
    return agents;
}

}  // namespace zelk::tui
