/*
 * Feeds arbitrary bytes to the readers of commands and aborts when shell_tokens and read_shell
 * split a plain command differently.
 */
#include <cstdlib>

#include "engine/policy/direct_plan.h"
#include "engine/policy/risk_note.h"
#include "engine/policy/routine_commands.h"
#include "engine/policy/rules.h"
#include "engine/policy/shell_reading.h"
#include "engine/policy/shell_tokens.h"

using namespace zelk::policy;

// Any text can be read; the readers agree on a command that is plain.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    std::string text(reinterpret_cast<const char*>(data), size);
    started_commands(text);
    risk_note(text);
    (void)is_routine_command(text);
    if (!text.contains("git")) (void)plan_direct_command(text, "/");
    auto tokens = shell_tokens(text);
    if (!is_plain_command(text)) return 0;

    ShellReading reading = read_shell(text);
    // A plain command has to pass shell_tokens and be one simple command. The missing result is
    // checked first, because the next lines dereference it.
    if (!tokens || !reading.simple || reading.commands.size() != 1) std::abort();
    if (tokens->size() != reading.commands[0].size()) std::abort();
    for (size_t i = 0; i < tokens->size(); ++i)
        if ((*tokens)[i].text != reading.commands[0][i]) std::abort();
    return 0;
}
