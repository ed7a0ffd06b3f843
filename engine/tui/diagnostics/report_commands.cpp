/*
 * Carries out the commands for trace, stats and feedback, and sets up the report left by a crash.
 * A trace gathers its facts on the loop, then builds and saves the report in a job whose closures
 * tell the result. A crash takes the same facts but builds its report on the spot, without a job
 * or a way to cancel it.
 */
#include "engine/tui/diagnostics/report_commands.h"

#include <fmt/format.h>

#include "base/error_words.h"
#include "base/process/crash_record.h"
#include "base/process/opener.h"
#include "base/sync/date.h"
#include "base/trace/trace.h"
#include "engine/config/service.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"
#include "engine/tui/diagnostics/session_facts.h"
#include "engine/tui/screen/screen.h"

namespace zelk::tui {
namespace {

using Tone = Notice::Tone;

// Kept by the face, so that run_trace() and trace_news() look at the same jobs.
struct Trace {
    explicit Trace(Face& face) : jobs(face.loop) {}
    Jobs jobs;
};

std::string saved_text(const std::string& path, int64_t crash_ms) {
    std::string text = "Trace saved at " + path + ". Review and redact it before sharing.";
    const std::string time = crash_ms ? rfc3339(crash_ms) : "";
    // Characters 0 to 9 of the time are the date and 11 to 15 the hour and minute; the letter
    // between them is skipped. Without a crash (0) the sentence is left out.
    if (!time.empty())
        text +=
            fmt::format(" Includes the crash report from {} {} UTC.", time.substr(0, 10), time.substr(11, 5));
    return text;
}

}  // namespace

std::string trace_news(Face& face) { return face.kept<Trace>().jobs.running() ? "Preparing trace…" : ""; }

void run_trace(Face& face, std::string_view) {
    Jobs& jobs = face.kept<Trace>().jobs;
    if (jobs.running())
        return say(face.agents.shown(), Tone::warning, {}, "/trace is still running. Wait for it to finish.");
    // Holds the id and not the tab, which may close while the job runs; the answer then goes to
    // whichever agent is shown.
    auto tell = [&face, id = face.agents.shown_id()](Tone tone, std::string_view text) {
        AgentTab* tab = face.agents.find(id);
        say(tab ? *tab : face.agents.shown(), tone, {}, text);
    };
    // Gathered before the job starts, since tabs and screen belong to the loop. The shared pointer
    // lets the job, whose captures are const, still move the facts out, which works for one run
    // only.
    auto gathered = std::make_shared<GatheredFacts>(gather_facts(face));
    const auto started = jobs.start("trace", [tell, gathered](const Cancel& cancel) -> Jobs::Done {
        const auto report =
            agent::write_report(take_texts(std::move(*gathered)), {.crash = nullptr, .cancel = cancel});
        if (!report) return [tell] { tell(Tone::error, "Failed to build trace."); };
        const auto path = agent::save_report(report->text);
        if (!path) {
            trace("trace", "not saved: {}", path.error().name);
            return [tell, why = error_notice(path.error().name)] {
                tell(Tone::error, "Could not create trace: " + why + ".");
            };
        }
        return [tell, text = saved_text(*path, report->crash_ms)] { tell(Tone::note, text); };
    });
    if (!started) tell(Tone::error, "Failed to build trace.");
}

void run_stats(Face& face, std::string_view) {
    const ScreenReport screen = face.screen.report();
    say(face.agents.shown(), Tone::info, "stats",
        fmt::format("ansi_bytes={}, redraws={}, debounced_resizes={}, footer_updates={}, stream_chunks={}",
                    screen.bytes, screen.redraws, screen.debounced_resizes, screen.bottom_changes,
                    face.agents.shown().transcript().texts().answer_pieces));
}

void run_feedback(Face& face, std::string_view) {
    const std::string page = std::string(config::kHomePage) + "/feedback";
    const bool opened = open_page(page);
    say(face.agents.shown(), opened ? Tone::info : Tone::error, {},
        opened ? "Opened " + page + "." : "Could not open " + page + ". Open it manually.");
}

void report_crashes(Face& face) {
    // The callback keeps a reference to the face, which must therefore live as long as a crash can
    // still be recorded. It returns an empty text if no report could be built.
    record_session_crashes([&face](const CrashCause& cause) {
        const auto report =
            agent::write_report(take_texts(gather_facts(face)), {.crash = &cause, .cancel = Cancel::never()});
        return report ? agent::fit_crash_report(report->text) : std::string();
    });
}

}  // namespace zelk::tui
