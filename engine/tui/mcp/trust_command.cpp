/*
 * Handles trusting a folder in two steps: /trust lists what the folder would start, and /trust yes
 * accepts that listing. run_trust() turns away wrong words and calls from inside zelk's own agent,
 * then passes on to a desk that the face keeps between commands. The desk reads and saves in a
 * background job and holds the listing in seen_, which links the two steps.
 */
#include "engine/tui/mcp/trust_command.h"

#include <fmt/format.h>

#include "base/files/home.h"
#include "base/process/environment.h"
#include "base/text/cut.h"
#include "engine/extensions/folder_trust.h"
#include "engine/extensions/mcp/config/config_words.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"
#include "engine/tui/mcp/mcp_commands.h"

namespace zelk::tui {
namespace {

using extensions::FolderBrings;
using Tone = Notice::Tone;

class TrustDesk {
public:
    explicit TrustDesk(Face& face) : face_(face), jobs_(face.loop) {}

    void look() {
        // Forgets the old listing first, so a yes can't refer to it once a new look was asked for.
        seen_.reset();
        start([this, folder = face_.workspace](const Cancel&) -> Jobs::Done {
            // The capture is evaluated when this function is made, which is inside the job; only
            // show() is left for later. trust() saves in the same way.
            return [this, brings = extensions::look_at_folder(folder)] { show(brings); };
        });
    }

    void trust() {
        if (!seen_) return say("hook", "Run /trust first: it lists the hooks that /trust yes turns on.");
        // Takes the listing away, so one listing serves for one yes. It is handed over as it was
        // shown, which lets a folder that has changed since be refused.
        start([this, seen = *std::exchange(seen_, {})](const Cancel&) -> Jobs::Done {
            return [this, said = extensions::trust_folder(seen)] {
                if (!said) return refuse(said.error().name);
                // Only after trusting worked does the MCP desk look again, since what it may load
                // has changed.
                face_.kept<McpDesk>().look_again();
                for (const std::string& text : *said) say("mcp", text);
            };
        });
    }

private:
    void say(std::string_view about, std::string_view text, Tone tone = Tone::info,
             std::string_view extra = {}) {
        // The qualifier is needed, as the member of the same name hides the free function.
        tui::say(face_.agents.shown(), tone, about, text, extra);
    }

    void start(std::function<Jobs::Done(const Jobs::Running&)> work) {
        // One job at a time, because looking and trusting both work with seen_.
        if (jobs_.running())
            return say("hook", "/trust is still reading or saving. Wait for it to finish.", Tone::warning);
        (void)jobs_.start("trust", std::move(work));
    }

    void show(const FolderBrings& brings) {
        if (brings.refused)
            return say(
                "mcp",
                "zelk doesn't trust this folder as a whole. Approve one server with /mcp approve NAME.");
        // Reached with seen_ still empty, so a following yes gets told to run /trust first.
        if (brings.waiting.empty())
            return say("mcp", brings.anything ? "Nothing in this folder waits for trust."
                                              : "This folder's .mcp.json has no servers to trust.");
        std::string rows;
        // Each group ends with a line break, which also puts the closing sentence on a line of its
        // own.
        for (const extensions::Brought& brought : brings.waiting) rows += join(brought.rows, "\n") + "\n";
        say("trust", "This folder brings along what would start programs:", Tone::info,
            rows + "Run /trust yes to trust this folder.");
        seen_ = brings;
    }

    void refuse(std::string_view error) {
        // Kept apart from the other errors, as listing again is all it takes.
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
    std::optional<FolderBrings> seen_;
    Jobs jobs_;
};

}  // namespace

void run_trust(Face& face, std::string_view word) {
    auto warn = [&](std::string_view text) { say(face.agents.shown(), Tone::warning, "hook", text); };
    if (!word.empty() && word != "yes")
        return warn("/trust takes no words but yes: run /trust to list what it trusts, then /trust yes.");
    // Stands before both forms, so listing is turned down there as well.
    if (environment_variable("AI_AGENT") == "zelk")
        return warn("/trust needs a person, so it does not run inside zelk's own agent.");
    auto& desk = face.kept<TrustDesk>();
    word.empty() ? desk.look() : desk.trust();
}

}  // namespace zelk::tui
