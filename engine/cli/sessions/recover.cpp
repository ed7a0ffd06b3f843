/*
 * Copies what can be read of a damaged session into a new one and tells the user what was lost.
 * The command takes one session reference, asks the current store for it and turns to the previous
 * layout when that store doesn't know it. The result is then printed either as one JSON object or
 * as text that ends with the command to resume the copy. Failures of either store meet in one
 * place, where they become an error report and an exit status.
 */
#include "engine/cli/sessions/recover.h"

#include <fmt/format.h>

#include <span>

#include "base/files/home.h"
#include "base/files/resolve_path.h"
#include "base/json/writer.h"
#include "base/text/display.h"
#include "engine/cli/console.h"
#include "engine/cli/sessions/arguments.h"
#include "engine/cli/sessions/errors.h"
#include "engine/cli/usage_error.h"
#include "engine/policy/remembered.h"
#include "engine/sessions/legacy/convert.h"
#include "engine/sessions/store/recover.h"

namespace zelk::cli {
namespace {

using sessions::RecoveredSession;

// The order of the tests matters: a loss of turn 0 has no turn to name, and a loss of log lines
// has no use for the type. Turn 3 with 2 lines gives "turn 3: 2 lines of its log".
std::string loss_text(const RecoveredSession::Loss& loss) {
    if (loss.turn == 0) return printable(loss.blob);  // a file of an earlier version's session
    if (loss.lines)
        return fmt::format("turn {}: {} of its log", loss.turn,
                           loss.lines == 1 ? "a line" : fmt::format("{} lines", loss.lines));
    const std::string_view what = loss.type == "user"          ? "a picture or long text of the prompt"
                                  : loss.type == "tool_result" ? "a tool's output"
                                  : loss.type == "assistant"   ? "a long answer or output"
                                                               : "a saved file";
    // At most 12 characters of the blob's name are shown; a shorter or empty name is taken whole.
    return fmt::format("turn {}: {} ({}: {})", loss.turn, what, loss.blob.substr(0, 12), loss.problem);
}

std::string recovery_json(std::string_view source, const RecoveredSession& recovered) {
    std::string text;
    json::Writer(text)
        .begin_object()
        .member("kind", "session_recovery")
        .member("source_id", source)
        .member("recovered_id", recovered.id)
        .member("status", recovered.live_files_copied ? "recovered" : "recovered_with_unverified_artifacts")
        .member("history_turns", recovered.turns)
        .member("permission_rules_dropped", recovered.permissions_dropped)
        .end_object();
    return text + "\n";
}

std::string recovery_text(std::string_view source, const RecoveredSession& recovered) {
    std::string text = fmt::format("[session recovery] copied {} to {}\nhistory_turns: {}\n",
                                   printable(source), printable(recovered.id), recovered.turns);
    if (!recovered.damage.empty())
        text += "missing: what stands behind this: " + printable(recovered.damage) + "\n";
    for (const auto& loss : recovered.losses) text += "missing: " + loss_text(loss) + "\n";
    if (!recovered.live_files_copied)
        text += "warning: legacy command artifacts could not be authenticated\n";
    if (recovered.permissions_dropped)
        text += "warning: saved permission rules could not be read and were not copied\n";
    return text + resume_hint(recovered.id);
}

}  // namespace

std::string resume_hint(std::string_view id) { return "resume: zelk --resume " + printable(id) + "\n"; }

Result<int> run_session_recover(const Invocation& invocation) {
    // The first word is skipped, so the caller must pass at least one. The same reader accepts a
    // tail, which has no meaning here and is refused below.
    const auto request =
        read_session_reference(invocation.command.flags, std::span(invocation.words).subspan(1));
    if (!request || request->session.empty() || request->tail)
        return report_usage_error(invocation, "InvalidSessionRecoveryArgs");
    const std::string& id = request->session;
    // A lambda, so that TRY and the early returns end only this attempt and every failure reaches
    // the handling below.
    auto recovered = [&]() -> Result<RecoveredSession> {
        if (state_folder().empty()) return fail("HomeNotSet");
        const std::string workspace = TRY(current_folder());
        sessions::SessionStore& store = *sessions::SessionStore::of_home();
        auto copied = sessions::recover_session(store, id, workspace);
        // Only NotFound leads on to the previous layout. Any other failure means that the current
        // store has something to say about this session, and that answer must not be hidden.
        if (copied || copied.error() != "NotFound") return copied;
        return sessions::recover_previous_layout_session(store, id, policy::are_stored_rules);
    }();
    if (!recovered) {
        // The longer sentence needs a detail to quote and a reader at a terminal; with --json, or
        // without a detail, the common report is used.
        const Error error = session_command_error(recovered.error());
        if (error != "DurablePathUnsafe" || error.text.empty() || request->json)
            return report_session_error("session", error, request->json);
        TRY(write_err("zelk session: " +
                      printable("session " + id + " can't be recovered safely: " + error.text) + "\n"));
        return 1;
    }
    TRY(write_out(request->json ? recovery_json(id, *recovered) : recovery_text(id, *recovered)));
    return 0;
}

}  // namespace zelk::cli
