#include "engine/cli/ask/command.h"

#include <unistd.h>

#include "base/files/file.h"
#include "base/text/cut.h"
#include "base/text/utf8.h"
#include "engine/agent/session_setup.h"
#include "engine/cli/ask/arguments.h"
#include "engine/cli/console.h"
#include "engine/cli/failure.h"
#include "engine/cli/help.h"

namespace zelk::cli {
namespace {

constexpr size_t kMostPromptBytes = 8 << 20;

Result<std::string> prompt_from_input() {
    if (is_terminal(STDIN_FILENO)) return fail("MissingPrompt", "missing prompt");
    auto text = read_all(STDIN_FILENO, kMostPromptBytes);
    if (!text && text.error() == "StreamTooLong")
        return fail("PromptResourceLimitExceeded", "prompt exceeds the local input safety limit");
    if (!text) return fail("PromptInputReadFailed", "failed to read prompt from stdin");
    std::string_view prompt = trim(*text);
    if (prompt.empty()) return fail("MissingPrompt", "missing prompt");
    return std::string(prompt);
}

class TextHost : public agent::TurnHost {
public:
    void report(const agent::SessionEvent& event) override {
        if (auto* text = std::get_if<agent::SessionText>(&event);
            text && text->kind == agent::SessionText::Kind::answer)
            (void)write_out(text->text);
    }
};

Result<int> run(const AskOptions& options) {
    char* folder = realpath(".", nullptr);
    if (!folder) return fail_errno(errno);
    std::string workspace = folder;
    free(folder);
    auto settings = TRY(config::load_settings(workspace));
    agent::SessionRequest request{.workspace = workspace,
                                  .surface = Surface::ask,
                                  .overrides = options.overrides,
                                  .save = !options.no_save};
    if (options.resume) {
        bool last = *options.resume == "last";
        using Kind = sessions::SessionSelector::Kind;
        request.resume = {.kind = last ? Kind::latest_in_workspace : Kind::by_id,
                          .id = last ? "" : *options.resume,
                          .workspace = workspace,
                          .host = Surface::ask};
    }
    auto prepared = TRY(agent::prepare_session(settings.settings, request, Cancel::never()));
    TextHost host;
    agent::PromptBegun begun;
    begun.prompt.text = options.prompt;
    agent::TurnEnd end = agent::run_prompt(prepared.session, begun, host, Cancel::never());
    if (prepared.session.store) TRY(prepared.session.store->close());
    if (end.error) return std::unexpected(*end.error);
    if (is_terminal(STDOUT_FILENO)) TRY(write_out("\n"));
    return end.outcome == agent::TurnEnd::Outcome::completed ? 0 : 1;
}

}  // namespace

Result<int> run_ask(const Invocation& invocation) {
    auto options = read_ask_arguments(invocation.command, invocation.words);
    if (!options) {
        TRY(write_err("zelk ask: " + options.error().text + "\n" + usage_line(invocation.command)));
        return 2;
    }
    if (options->prompt.empty()) options->prompt = TRY(prompt_from_input());
    return run(*options);
}

}  // namespace zelk::cli
