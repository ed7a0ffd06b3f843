/*
 * Grants trust to a folder in two steps, so that a person agrees to what they have just read.
 * `/trust` starts a job that reads what the folder brings and prints it; the result is kept, and
 * `/trust yes` hands that same result to trust_folder, which can then answer that hooks or servers
 * have changed since. Both commands share one desk kept with the Face, which runs one job at a
 * time and supplies the text for the last row.
 */
#include "engine/tui/hooks/trust_command.h"

#include <fmt/format.h>

#include <optional>

#include "base/files/home.h"
#include "base/text/display.h"
#include "engine/config/active_settings.h"
#include "engine/config/agent_environment.h"
#include "engine/extensions/folder_trust.h"
#include "engine/extensions/hooks/trust_store.h"
#include "engine/extensions/mcp/config/config_words.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"
#include "engine/tui/mcp/mcp_commands.h"

namespace zelk::tui {
namespace {

using extensions::FolderBrings;
using Tone = Notice::Tone;

constexpr std::string_view kNoTrustFile =
    "zelk can't read its trust file, so /trust changes nothing. Run zelk hook list to see why.";

class TrustDesk {
public:
    explicit TrustDesk(Face& face) : face_(face), jobs_(face.loop) {}

    std::string_view news() const {
        return !jobs_.running() ? ""
               : trusts_        ? "Trusting this folder…"
                                : "Reading this folder's hooks for /trust…";
    }

    // Forgets the former list first, so `/trust yes` has nothing to act on until a new one has
    // been printed. The setting and the folder are captured before the job starts.
    void look() {
        seen_.reset();
        start(false, [this, hooks = runs_hooks(), folder = face_.workspace](const Cancel&) -> Jobs::Done {
            return [this, brings = extensions::look_at_folder(folder, hooks)] { show(brings); };
        });
    }

    void say_yes() {
        if (!seen_) return say("hook", "Run /trust first: it lists the hooks that /trust yes turns on.");
        if (state_folder().empty())
            return say("hook", "zelk can't find your home folder, so /trust changes nothing.", Tone::warning);
        // Moving the list out makes each listing good for one attempt: after a failure such as
        // TrustFileBusy, `/trust` has to list again.
        start(true, [this, seen = *std::exchange(seen_, {})](const Cancel&) -> Jobs::Done {
            return [this, seen, trusted = extensions::trust_folder(seen)] { tell(seen, trusted); };
        });
    }

private:
    void say(std::string_view about, std::string_view text, Tone tone = Tone::info,
             std::string_view extra = {}) {
        tui::say(face_.agents.shown(), tone, about, text, extra);
    }

    bool runs_hooks() const { return face_.settings->now()->settings.hooks; }

    void start(bool trusts, std::function<Jobs::Done(const Jobs::Running&)> work) {
        // Checked before trusts_ is set, so a refused call doesn't change what news() says of the
        // running job.
        if (jobs_.running())
            return say("hook", "/trust is still reading or saving. Wait for it to finish.", Tone::warning);
        trusts_ = trusts;
        (void)jobs_.start("trust", std::move(work));
    }

    // Either explains why there is nothing to agree to and returns, or prints the list and
    // remembers it. Since seen_ is set at the very end, a message without a list can't be followed
    // by `/trust yes`.
    void show(const FolderBrings& brings) {
        if (brings.refused)
            return say(
                "mcp",
                "zelk doesn't trust this folder as a whole. Approve one server with /mcp approve NAME.");
        if (brings.hooks.trust_file_refused) return say("hook", kNoTrustFile, Tone::warning);
        const bool hooks = brings.hooks.waits(), servers = !brings.servers.servers.empty();
        if (!brings.waits())
            return runs_hooks() || servers ? say("hook", "Nothing in this folder waits for trust.")
                                           : say("mcp", "This folder's .mcp.json has no servers to trust.");
        std::string rows = extensions::rows_of(brings);
        if (servers)
            rows +=
                hooks
                    ? "It also trusts the servers in .mcp.json, and those that come or change there later.\n"
                    : "It also trusts those that come or change there later.\n";
        say(hooks ? "hook" : "mcp",
            (hooks ? "/trust turns on these hooks in " : "/trust trusts the servers in .mcp.json of ") +
                printable(face_.workspace) + ":",
            Tone::info, rows + "Run /trust yes to trust this folder.");
        seen_ = brings;
    }

    // ServersNotTrusted is a partial failure: it is reported, but the method goes on, so hooks
    // that waited still get their own message. After other errors it stops and calls nothing
    // trusted.
    void tell(const FolderBrings& seen, const Result<void>& trusted) {
        if (!trusted && trusted.error() == "ServersNotTrusted")
            refuse_servers(trusted.error().text);
        else if (!trusted)
            return refuse(trusted.error().name);
        if (trusted && !seen.servers.servers.empty()) {
            face_.kept<McpDesk>().look_again();
            say("mcp",
                "Trusted this folder. zelk starts the servers in its .mcp.json now, and servers added later "
                "when zelk next starts.");
        }
        if (seen.hooks.waits()) say("hook", "Trusted this folder. Its hooks run from now on.");
    }

    // Expects the error's name. One that matches none of the cases is reported as a failure to
    // save.
    void refuse(std::string_view error) {
        if (error == "TrustFileBusy")
            return say("hook", "Another zelk is saving the trust file. Run /trust again.", Tone::warning);
        if (error == "TrustRefused") return say("hook", kNoTrustFile, Tone::warning);
        if (error == "HooksChanged")
            return say("hook", "The hooks changed since /trust listed them. Run /trust to review them again.",
                       Tone::warning);
        if (error == "ServersChanged")
            return say("mcp", "This folder's files have changed since /trust listed them. Run /trust again.",
                       Tone::warning);
        say("hook",
            fmt::format("Couldn't save the trust file. Check that {}/{} is writable, then run /trust again.",
                        state_folder_label(), extensions::kTrustFile),
            Tone::warning);
    }

    // Takes the error's text, not its name: the text says what went wrong and is wrapped as a
    // config error to get its wording.
    void refuse_servers(std::string_view error) {
        say("mcp",
            fmt::format("Couldn't trust this folder: {}. Check that {}/settings.json is writable, then run "
                        "/trust again.",
                        extensions::mcp::words_for_config_error({error, {}}), state_folder_label()),
            Tone::error);
    }

    Face& face_;
    // Set by show() and emptied by look() and say_yes(), so it has a value just while a printed
    // list waits for its yes.
    std::optional<FolderBrings> seen_;
    bool trusts_{};  // what runs does, else it looks
    // Declared last and so destroyed first, while the fields that its closures reach through
    // `this` still exist.
    Jobs jobs_;
};

}  // namespace

std::string trust_news(Face& face) { return std::string(face.kept<TrustDesk>().news()); }

// Refuses before it touches the desk: first words other than an exact `yes`, then sessions that
// run for an agent, which may neither list nor grant trust.
void run_trust(Face& face, std::string_view word) {
    auto warn = [&](std::string_view text) { say(face.agents.shown(), Tone::warning, "hook", text); };
    if (!word.empty() && word != "yes")
        return warn("/trust takes no words but yes: run /trust to list what it trusts, then /trust yes.");
    if (config::runs_for_agent()) return warn(config::needs_person_text("/trust"));
    auto& desk = face.kept<TrustDesk>();
    word.empty() ? desk.look() : desk.say_yes();
}

}  // namespace zelk::tui
