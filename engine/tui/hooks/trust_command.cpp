#include "engine/tui/hooks/trust_command.h"

#include <fmt/format.h>

#include <algorithm>
#include <optional>

#include "base/files/home.h"
#include "base/process/environment.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/config/active_settings.h"
#include "engine/extensions/folder_trust.h"
#include "engine/extensions/hooks/trust_store.h"
#include "engine/extensions/hooks/waiting.h"
#include "engine/extensions/mcp/config/config_words.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"
#include "engine/tui/mcp/mcp_commands.h"

namespace zelk::tui {
namespace {

using extensions::FolderBrings;
using extensions::HookTrustRequest;
using Tone = Notice::Tone;

constexpr std::string_view kNoTrustFile =
    "zelk can't read its trust file, so /trust changes nothing. Run zelk hook list to see why.";

// What a folder has that waits for a yes, as it was shown.
struct Seen {
    HookTrustRequest hooks;
    FolderBrings brings;

    bool has_hooks() const { return !hooks.files.empty() || hooks.trusts_folder; }
};
struct Outcome {  // of the yes
    std::optional<Error> hooks, rest;
    std::vector<std::string> said;
};

Outcome trust(const Seen& seen) {
    Outcome outcome;
    if (seen.has_hooks())
        if (auto trusted = extensions::trust_hooks(seen.hooks); !trusted) {
            outcome.hooks = trusted.error();
            return outcome;
        }
    if (seen.brings.waiting.empty()) return outcome;
    if (auto said = extensions::trust_folder(seen.brings))
        outcome.said = *std::move(said);
    else
        outcome.rest = said.error();
    return outcome;
}

class TrustDesk {
public:
    explicit TrustDesk(Face& face) : face_(face), jobs_(face.loop) {}

    std::string_view news() const {
        return !jobs_.running() ? ""
               : trusts_        ? "Trusting this folder…"
                                : "Reading this folder's hooks for /trust…";
    }

    void look() {
        seen_.reset();
        start(false, [this, hooks = runs_hooks(), folder = face_.workspace](const Cancel&) -> Jobs::Done {
            Seen seen{hooks ? extensions::look_at_hooks(folder) : HookTrustRequest(),
                      extensions::look_at_folder(folder)};
            return [this, seen = std::move(seen)] { show(seen); };
        });
    }

    void say_yes() {
        if (!seen_) return say("hook", "Run /trust first: it lists the hooks that /trust yes turns on.");
        if (state_folder().empty())
            return say("hook", "zelk can't find your home folder, so /trust changes nothing.", Tone::warning);
        start(true, [this, seen = *std::exchange(seen_, {})](const Cancel&) -> Jobs::Done {
            return [this, had_hooks = seen.has_hooks(), outcome = trust(seen)] { tell(outcome, had_hooks); };
        });
    }

private:
    void say(std::string_view about, std::string_view text, Tone tone = Tone::info,
             std::string_view extra = {}) {
        tui::say(face_.agents.shown(), tone, about, text, extra);
    }

    bool runs_hooks() const { return face_.settings->now()->settings.hooks; }

    void start(bool trusts, std::function<Jobs::Done(const Jobs::Running&)> work) {
        if (jobs_.running())
            return say("hook", "/trust is still reading or saving. Wait for it to finish.", Tone::warning);
        trusts_ = trusts;
        (void)jobs_.start("trust", std::move(work));
    }

    void show(const Seen& seen) {
        if (seen.brings.refused)
            return say(
                "mcp",
                "zelk doesn't trust this folder as a whole. Approve one server with /mcp approve NAME.");
        if (seen.hooks.trust_file_refused) return say("hook", kNoTrustFile, Tone::warning);
        if (!seen.has_hooks() && seen.brings.waiting.empty())
            return runs_hooks() || seen.brings.anything
                       ? say("hook", "Nothing in this folder waits for trust.")
                       : say("mcp", "This folder's .mcp.json has no servers to trust.");
        std::string rows = extensions::waiting_rows(seen.hooks), servers;
        for (const extensions::Brought& brought : seen.brings.waiting)
            servers += "  " + join(brought.rows, "\n  ") + "\n";
        const bool hooks = seen.has_hooks();
        if (hooks && !servers.empty()) rows += "It also trusts the servers in .mcp.json:\n";
        say(hooks ? "hook" : "mcp",
            (hooks ? "/trust turns on these hooks in " : "/trust trusts the servers in .mcp.json of ") +
                printable(face_.workspace) + ":",
            Tone::info, rows + servers + "Run /trust yes to trust this folder.");
        seen_ = seen;
    }

    void tell(const Outcome& outcome, bool had_hooks) {
        if (outcome.hooks) return refuse_hooks(outcome.hooks->name);
        if (outcome.rest) refuse(outcome.rest->name);
        if (!outcome.said.empty()) face_.kept<McpDesk>().look_again();
        for (const std::string& text : outcome.said) say("mcp", text);
        if (had_hooks) say("hook", "Trusted this folder. Its hooks run from now on.");
    }

    void refuse_hooks(std::string_view error) {
        if (error == "TrustFileBusy")
            return say("hook", "Another zelk is saving the trust file. Run /trust again.", Tone::warning);
        if (error == "TrustRefused") return say("hook", kNoTrustFile, Tone::warning);
        if (error == "HooksChanged")
            return say("hook", "The hooks changed since /trust listed them. Run /trust to review them again.",
                       Tone::warning);
        say("hook",
            fmt::format("Couldn't save the trust file. Check that {}/{} is writable, then run /trust again.",
                        state_folder_label(), extensions::kTrustFile),
            Tone::warning);
    }

    void refuse(std::string_view error) {
        if (error == "FolderChanged")
            return say("mcp", "This folder's files have changed since /trust listed them. Run /trust again.",
                       Tone::warning);
        say("mcp",
            fmt::format("Couldn't trust this folder: {}. Check that {}/settings.json is writable, then run "
                        "/trust again.",
                        extensions::mcp::words_for_config_error(error), state_folder_label()),
            Tone::error);
    }

    Face& face_;
    std::optional<Seen> seen_;
    bool trusts_{};  // what runs does, else it looks
    Jobs jobs_;
};

}  // namespace

std::string trust_news(Face& face) { return std::string(face.kept<TrustDesk>().news()); }

void run_trust(Face& face, std::string_view word) {
    auto warn = [&](std::string_view text) { say(face.agents.shown(), Tone::warning, "hook", text); };
    if (!word.empty() && word != "yes")
        return warn("/trust takes no words but yes: run /trust to list what it trusts, then /trust yes.");
    if (environment_variable("AI_AGENT") == "zelk")
        return warn("/trust needs a person, so it does not run inside zelk's own agent.");
    auto& desk = face.kept<TrustDesk>();
    word.empty() ? desk.look() : desk.say_yes();
}

}  // namespace zelk::tui
