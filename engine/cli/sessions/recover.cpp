#include "engine/cli/sessions/recover.h"

#include <fmt/format.h>

#include <span>

#include "base/files/home.h"
#include "base/files/resolve_path.h"
#include "base/json/writer.h"
#include "base/text/display.h"
#include "engine/cli/console.h"
#include "engine/cli/sessions/errors.h"
#include "engine/cli/usage_error.h"
#include "engine/policy/remembered.h"
#include "engine/sessions/legacy/convert.h"

namespace zelk::cli {
namespace {

using sessions::RecoveredSession;

struct RecoverRequest {
    std::string id;
    bool json = false;
};

std::optional<RecoverRequest> read_recover_request(const Invocation& invocation) {
    RecoverRequest request;
    FlagReader reader(invocation.command.flags, std::span(invocation.words).subspan(1));
    while (auto item = reader.next()) {
        if (item->flag == "--json") {
            request.json = true;
        } else if ((item->flag.empty() || item->flag == "--id") && request.id.empty()) {
            request.id = item->value;
        } else {
            return std::nullopt;
        }
    }
    return reader.problem() || request.id.empty() ? std::nullopt : std::optional(std::move(request));
}

std::string loss_text(const RecoveredSession::Loss& loss) {
    if (loss.turn == 0) return printable(loss.blob);  // a file of an earlier version's session
    if (loss.lines)
        return fmt::format("turn {}: {} of its log", loss.turn,
                           loss.lines == 1 ? "a line" : fmt::format("{} lines", loss.lines));
    const std::string_view what = loss.type == "user"          ? "a picture or long text of the prompt"
                                  : loss.type == "tool_result" ? "a tool's output"
                                  : loss.type == "assistant"   ? "a long answer or output"
                                                               : "a saved file";
    return fmt::format("turn {}: {} ({}: {})", loss.turn, what, loss.blob.substr(0, 12), loss.problem);
}

}  // namespace

std::string recovery_text(std::string_view source, const RecoveredSession& recovered) {
    const std::string id = printable(recovered.id);
    std::string text = fmt::format("[session recovery] copied {} to {}\nhistory_turns: {}\n",
                                   printable(source), id, recovered.turns);
    if (!recovered.damage.empty())
        text += "missing: what stands behind this: " + printable(recovered.damage) + "\n";
    for (const auto& loss : recovered.losses) text += "missing: " + loss_text(loss) + "\n";
    if (!recovered.live_files_copied)
        text += "warning: legacy command artifacts could not be authenticated\n";
    if (recovered.permissions_dropped)
        text += "warning: saved permission rules could not be read and were not copied\n";
    return text + "resume: zelk --resume " + id + "\n";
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

Result<int> run_session_recover(const Invocation& invocation) {
    const auto request = read_recover_request(invocation);
    if (!request) return report_usage_error(invocation, "InvalidSessionArgs");
    auto recovered = [&]() -> Result<RecoveredSession> {
        if (state_folder().empty()) return fail("HomeNotSet");
        const std::string workspace = TRY(current_folder());
        sessions::SessionStore& store = *sessions::SessionStore::of_home();
        auto copied = sessions::recover_session(store, request->id, workspace);
        if (copied || copied.error() != "NotFound") return copied;
        return sessions::recover_previous_layout_session(store, request->id, policy::are_stored_rules);
    }();
    if (!recovered) {
        const Error error = session_command_error(recovered.error());
        if (error != "DurablePathUnsafe" || error.text.empty() || request->json)
            return report_session_error("session", error, request->json);
        TRY(write_err("zelk session: " +
                      printable("session " + request->id + " can't be recovered safely: " + error.text) +
                      "\n"));
        return 1;
    }
    TRY(write_out(request->json ? recovery_json(request->id, *recovered)
                                : recovery_text(request->id, *recovered)));
    return 0;
}

}  // namespace zelk::cli
