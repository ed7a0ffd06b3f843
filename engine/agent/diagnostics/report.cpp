/*
 * Builds a diagnostic report on a session as one JSON record per line, trims one that has grown
 * too long, and saves it in the temporary folder. write_report walks a fixed list of sections, and
 * each of them appends its records through ReportLine from the SessionFacts or from what the
 * process remembers. With a crash cause the same list runs, but each section gets its own thread
 * and a time limit, so one that hangs costs only itself. fit_crash_report works on the finished
 * text and tells records apart by their opening bytes, so it depends on the type coming first in a
 * record. save_report writes under a partial name and renames at the end.
 */
#include "engine/agent/diagnostics/report.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <condition_variable>
#include <functional>
#include <mutex>

#include "base/crypto/random.h"
#include "base/files/file.h"
#include "base/files/home.h"
#include "base/process/environment.h"
#include "base/sync/date.h"
#include "base/sync/thread.h"
#include "base/text/cut.h"
#include "base/text/enum_words.h"
#include "base/text/redaction/secret_mask.h"
#include "base/text/redaction/secrets.h"
#include "base/text/take_start.h"
#include "base/trace/trace.h"
#include "engine/agent/diagnostics/happened.h"
#include "engine/agent/diagnostics/report_line.h"
#include "engine/agent/diagnostics/surroundings.h"
#include "engine/config/words.h"
#include "engine/conversation/tool_facts.h"
#include "engine/extensions/mcp/runtime/failure_words.h"
#include "engine/extensions/mcp/runtime/status_words.h"
#include "engine/providers/auth/credential_texts.h"
#include "engine/providers/auth/probe.h"
#include "engine/tools/mcp/folder_servers.h"

namespace zelk::agent {
namespace {

// 16,777,216 bytes. The comparisons in fit_crash_report are strict, so a text of exactly this size
// already counts as too long.
constexpr size_t kMostCrashBytes = 16 << 20;

std::string kind_of_build() {
#ifdef ZELK_CHECKED
    return "Checked";
#else
    return "Release";
#endif
}

void write_summary(std::string& report, const SessionFacts& facts) {
    ReportLine line(report, "summary");
    line.plain("os", "linux")
        .plain("arch", "x86_64")
        .plain("build", kind_of_build())
        .plain("model", facts.model.model);
    line.count("fast_mode", facts.model.fast_mode);
    // "ask" also stands here when the permissions could not be had; write_permissions then says
    // that their lock was busy.
    line.plain("permission_mode",
               facts.permissions ? config::permission_mode_word(facts.permissions->mode) : "ask");
    line.masked("workspace", facts.workspace);
}

void write_state(std::string& report, const SessionFacts& facts) {
    constexpr size_t kQuestions = 3;
    ReportLine line(report, "current_state");
    line.plain("session_id", facts.session_id);
    // With no session id an empty text is passed, since the path would otherwise name the folder
    // that holds the sessions.
    line.some("session_dir", facts.session_id.empty() ? "" : state_path("sessions/v2/" + facts.session_id));
    if (facts.settings) line.count("agent_step_limit", facts.settings->settings.max_agent_steps);
    line.plain("effort", facts.model.effort.empty() ? "auto" : std::string_view(facts.model.effort));
    write_usage(line, facts.session_id);
    // Nested objects go straight to the writer of this same record. Close each one before the next
    // call on `line`, or its member would land inside the object that is still open.
    json::Writer& out = line.out;
    if (facts.settings) {
        const config::Settings& settings = facts.settings->settings;
        const auto credential = providers::credential_state(facts.model.provider, settings,
                                                            settings.credential_source, Cancel::never());
        // Only the label of the source and whether a team is set are written, not the credential
        // or the team's name.
        out.key("auth").begin_object();
        out.member("source",
                   credential.source ? providers::credential_label(*credential.source, settings) : "missing");
        out.member("refreshable", credential.renewable)
            .member("gateway_team", credential.team.empty() ? "unset" : "set");
        out.end_object();
    }
    out.key("worker")
        .begin_object()
        .member("processing", facts.running)
        .member("queued", facts.waiting_prompts.size());
    out.member("cancel_requested", facts.stopping);
    if (!facts.wants_leave.empty()) out.member("pending_permission", redact_secrets(facts.wants_leave));
    out.end_object();
    out.key("pending_questions")
        .begin_object()
        .member("count", facts.questions.size())
        .key("questions")
        .begin_array();
    // The count above covers all questions, but the list stops at kQuestions: with 5 waiting,
    // count is 5 and 3 are listed.
    for (size_t i = 0; i < std::min(facts.questions.size(), kQuestions); ++i)
        out.begin_object()
            .member("question", redact_secrets(facts.questions[i].text))
            .member("options", facts.questions[i].options)
            .end_object();
    out.end_array().end_object();
    out.key("pending_images").begin_object().member("count", facts.images.size()).key("images").begin_array();
    for (const ReportedImage& image : facts.images)
        out.begin_object()
            .member("media_type", image.media_type)
            .member("path", redact_secrets(image.path))
            .end_object();
    out.end_array().end_object();
    out.key("project_context").begin_object();
    out.member("enabled", facts.settings && facts.settings->settings.project_instructions);
    // Three cases stay distinct: no value leaves both members out, 0 bytes gives loaded false, and
    // 1200 bytes gives loaded true.
    if (facts.rules_bytes) out.member("loaded", *facts.rules_bytes > 0).member("bytes", *facts.rules_bytes);
    out.end_object();
    // Inserted as it is, with no quoting, so process_json has to return one complete JSON value.
    out.key("process").raw(process_json());
    line.count("zelk_trace", trace_detail::on.load())
        .masked("trace_log", environment_variable("ZELK_TRACE_LOG"));
    out.key("stream")
        .begin_object()
        .member("active", facts.answers)
        .member("chunks", facts.screen.stream_chunks);
    // Called while the "stream" object is open, so the members it writes belong to that object.
    write_turn_calls(out, facts.session_id);
    if (!facts.activity.empty()) out.member("last_activity", redact_secrets(facts.activity));
    out.end_object();
    out.key("terminal")
        .begin_object()
        .member("cols", facts.screen.columns)
        .member("rows", facts.screen.rows)
        .end_object();
    const ReportedScreen& screen = facts.screen;
    out.key("metrics")
        .begin_object()
        .member("ansi_bytes", screen.ansi_bytes)
        .member("full_redraws", screen.redraws);
    out.member("debounced_resizes", screen.debounced_resizes).member("footer_updates", screen.footer_updates);
    out.member("stream_chunks", screen.stream_chunks).end_object();
}

// The records are gathered in a string of their own, because the "problems" record with their
// count has to come before them. Each branch that adds a record must also raise `count`;
// write_problems_that_happened returns how many it added.
void write_problems(std::string& report, const SessionFacts& facts) {
    using extensions::mcp::LoginProblem;
    static constexpr auto kLoginProblems =
        enum_words<LoginProblem>({{LoginProblem::none, ""},
                                  {LoginProblem::login_refused, "login_refused"},
                                  {LoginProblem::renewal_refused, "refresh_refused"},
                                  {LoginProblem::more_access_needed, "more_scopes"}});
    std::string problems;
    size_t count = 0;
    if (facts.running) {
        ++count;
        ReportLine(problems, "problem")
            .plain("kind", "active_turn")
            .count("processing", true)
            .count("stream_active", facts.answers)
            .count("queued", facts.waiting_prompts.size());
    }
    if (facts.interrupted) {
        ++count;
        write_interrupted_problem(problems, facts.session_id);
    }
    // Only a title that was dropped or failed is a problem; any other status shows up in
    // write_title alone.
    if (const ReportedTitle& titling = facts.titling; is_one_of(titling.status, {"dropped", "failed"})) {
        ++count;
        ReportLine(problems, "problem")
            .plain("kind", "session_title")
            .plain("status", titling.status)
            .some("reason", titling.reason)
            .some("detail", titling.detail);
    }
    if (facts.workshop.servers)
        for (const extensions::mcp::ServerState& server : facts.workshop.servers->states()) {
            const std::string_view issue = extensions::mcp::status_word(server);
            // A server in any other state is passed over. A new status word that means trouble has
            // to be added here to be counted.
            if (!is_one_of(issue, {"missing_env", "invalid_env", "retrying", "failed"})) continue;
            ++count;
            ReportLine(problems, "problem")
                .plain("kind", "mcp_server")
                .plain("issue", issue)
                .plain("name", server.entry.name)
                .some("variable", server.entry.variable)
                .masked("error", extensions::mcp::describe_failure(server.status))
                .some("reason", kLoginProblems[server.status.login_problem]);
        }
    count += write_problems_that_happened(problems);
    ReportLine(report, "problems").count("count", count);
    report += problems;
}

void write_title(std::string& report, const SessionFacts& facts) {
    const ReportedTitle& titling = facts.titling;
    ReportLine line(report, "session_title");
    line.count("setting", facts.settings && facts.settings->settings.session_titles);
    line.masked("title", facts.title);
    json::Writer& out = line.out;
    out.key("generation").begin_object().member("status", titling.status);
    // The elements of a braced list must share one type, hence the casts to string_view. The views
    // point into `titling`, which outlives the loop. Empty texts leave no member behind.
    for (const auto& [name, text] :
         {std::pair("session", std::string_view(titling.session)),
          std::pair("model", std::string_view(titling.model)), std::pair("reason", titling.reason),
          std::pair("detail", std::string_view(titling.detail))})
        if (!text.empty()) out.member(name, text);
    // Both times must come from the monotonic clock, and zero means not yet. Started at 1000 and
    // ended at 3000 gives 2000; with no end and the clock at 4500 it gives 3500, the time so far.
    // Without a start the member is left out.
    if (titling.started_ms)
        out.member("elapsed_ms", (titling.ended_ms ? titling.ended_ms : monotonic_ms()) - titling.started_ms);
    out.end_object();
}

void write_permissions(std::string& report, const SessionFacts& facts) {
    // No permissions is not the same as no grants: the first gives this one record, the second a
    // record with 0 grants.
    if (!facts.permissions) {
        ReportLine(report, "permissions").plain("status", "unavailable").plain("reason", "lock_busy");
        return;
    }
    ReportLine(report, "permissions").count("grants", facts.permissions->grants.size());
    for (const policy::Grant& grant : facts.permissions->grants)
        ReportLine(report, "permission_grant")
            .plain("tool", shown_tool_name(grant.tool))
            .masked("target", grant.value);
}

// The conversation and what of it shows: a secret in the one is masked in the other, also in half.
void write_what_shows(std::string& report, const SessionFacts& facts) {
    // The mask must have learned the whole transcript before the first row or entry is written.
    // The screen goes out first, and a row may hold only a piece of a secret whose full text
    // stands in the conversation.
    SecretMask mask = known_secrets();
    for (const ReportedText& text : facts.transcript) mask.learn(text.text);
    const ReportedScreen& screen = facts.screen;
    {
        // The enclosing block ends this record before the next ReportLine begins on the same
        // report.
        ReportLine line(report, "renderer_state");
        json::Writer& out = line.out;
        uint64_t bytes = 0;
        // Measured before masking, so the sum may differ from the length of the texts that are
        // written below.
        for (const ReportedText& text : facts.transcript) bytes += text.text.size();
        // Not being placed outweighs searching: a screen with neither position nor rest is
        // "invalid", not "recovering".
        const std::string_view state = !screen.placed     ? "invalid"
                                       : screen.searching ? "recovering"
                                                          : "stable";
        out.key("layout").begin_object().member("cols", screen.columns).member("rows", screen.rows);
        // Rows and columns are counted from 0 in the facts and from 1 in the report, hence each +
        // 1 in this record.
        out.member("content_bottom", screen.bottom).member("divider_top", screen.bottom + 1);
        out.member("input_row", screen.cursor_row + 1).end_object();
        out.key("cursor")
            .begin_object()
            .member("row", screen.cursor_row + 1)
            .member("col", screen.cursor_column + 1);
        out.member("viewport_top", screen.top + 1).member("owned_top", screen.top + 1);
        out.member("last_visible_top", screen.top + 1).member("last_start_line", screen.above);
        out.member("partial_skip", screen.above_of_block).end_object();
        out.key("transcript")
            .begin_object()
            .member("bytes", bytes)
            .member("entries", facts.transcript.size());
        out.member("last_rendered_cols", screen.laid_out_for).member("dirty", screen.waits);
        out.member("has_painted", screen.laid_out_for > 0).member("commit_state", state);
        if (state == "stable") out.member("committed_start_line", screen.above);
        out.member("pending_compact", false).end_object();
        const bool known = screen.placed;
        // Rows of the whole layout that aren't above the screen: 120 in all with 100 above gives
        // 20. The min keeps the unsigned subtraction from wrapping, so 10 in all with 12 above
        // gives 0.
        const uint64_t shown = screen.all - std::min(screen.all, screen.above);
        // As long as the screen isn't placed, these numbers are written as 0 and the flags as
        // false, because the positions they come from don't hold.
        out.key("projection").begin_object().member("view", known ? shown : 0);
        out.member("history", known ? screen.above : 0).member("total_rows", known ? screen.all : 0);
        out.member("source_bytes", known ? bytes : 0).member("recovery", known && screen.searching);
        out.member("catchup", known && screen.behind).end_object();
        const bool changes = screen.final < screen.all;  // its end isn't final yet
        out.key("replaceable").begin_object().member("active", changes);
        // The screen row where the part that may still change begins. With top 0, 100 rows above
        // and 110 final, it is 0 + 1 + 10 = 11. If that part begins above the screen, or nothing
        // changes any more, it is 0. The test on `above` comes first because the subtraction is
        // unsigned.
        out.member("row", changes && screen.final >= screen.above
                              ? screen.top + 1 + static_cast<int64_t>(screen.final - screen.above)
                              : int64_t{0});
        out.member("start", changes ? screen.final : 0).end_object();
        out.key("shadow_grid").begin_object().member("cols", screen.columns).member("rows", screen.rows);
        out.member("cursor_row", screen.cursor_row + 1).member("cursor_col", screen.cursor_column + 1);
        out.member("cursor_visible", screen.cursor_visible).member("sync_active", screen.synchronized);
        out.key("visible_rows").begin_array();
        // A copy, since masking changes the rows in place and the facts are const. The rows are
        // masked together, so that a secret broken across two of them can be found.
        std::vector<std::string> rows = screen.text;
        mask.mask_rows(rows);
        // Blank rows are skipped but still counted: text on the first and third rows is reported
        // as rows 1 and 3.
        for (size_t row = 0; row < rows.size(); ++row)
            if (!trim(rows[row]).empty())
                out.begin_object().member("row", row + 1).member("text", rows[row]).end_object();
        out.end_array().end_object();
    }
    constexpr size_t kEvents = 256;
    ReportLine(report, "renderer_events")
        .count("retained", screen.events.size())
        .count("capacity", kEvents)
        .count("overwritten_before", screen.events.empty() ? 0 : screen.events[0].sequence - 1);
    // Sequences count from 1, so the first event still held tells how many came before it: a first
    // sequence of 45 means 44 are gone.
    for (const ReportedEvent& event : screen.events)
        ReportLine(report, "renderer_event")
            .time("at", event.at_ms)
            .count("sequence", event.sequence)
            .plain("kind", event.kind)
            .masked("detail", event.detail);

    // Collected apart, because the "transcript" record goes first and needs `emitted`, which is
    // known only after the loop.
    std::string entries;
    size_t emitted = 0;
    for (const ReportedText& entry : facts.transcript) {
        const std::string text = mask.mask(entry.text);
        // Tested after masking. A blank entry is left out here but stays in "entries", so the two
        // counts may differ.
        if (trim(text).empty()) continue;
        ++emitted;
        ReportLine(entries, "transcript_entry")
            .time("at", entry.at_ms)
            .plain("kind", entry.kind)
            .plain("text", text);
    }
    ReportLine(report, "transcript")
        .count("entries", facts.transcript.size())
        .count("emitted", emitted)
        .unless_zero("earlier_turns_left_out", facts.turns_left_out);
    report += entries;
}

// After a crash a part may wait for what nobody will give back: then it is left out, and the others go on.
std::string try_section(std::string_view name, const std::function<void(std::string&)>& write) {
    constexpr int64_t kMostMs = 250;
    struct Answer {
        std::mutex mutex;
        std::condition_variable changed;
        std::string text;
        bool done{};
    };
    // Shared by both sides: a thread that outlasts the wait still has a live mutex and string to
    // finish into after this function has returned. For the same reason it holds its own copy of
    // `write`.
    auto answer = std::make_shared<Answer>();
    auto thread = Thread::start("crash", [answer, write] {
        std::string text;
        write(text);
        std::lock_guard lock(answer->mutex);
        answer->text = std::move(text);
        answer->done = true;
        answer->changed.notify_all();
    });
    std::string text;
    if (thread) {
        thread->detach();
        std::unique_lock lock(answer->mutex);
        // The deadline is fixed before the wait, so an early wakeup doesn't prolong it. Testing
        // `done` covers a thread that finished before the wait began.
        if (answer->changed.wait_until(lock, Deadline::in_ms(kMostMs).at(), [&] { return answer->done; }))
            return std::move(answer->text);
    }
    ReportLine(text, name).plain("status", "unavailable");
    return text;
}

// What goes first from a report that is too long.
enum class Keep { always, last, transcript, trace, other };
// Reads the type from the first bytes without parsing the JSON: {"type":"end","records":40} gives
// "end". Only the first "end" record is Keep::last, and `ended` carries that from line to line, so
// call this in the order of the lines. A line that opens in any other way is Keep::other and may
// be dropped.
Keep kind_of(std::string_view line, bool& ended) {
    constexpr std::string_view kOpening = R"({"type":")";
    if (!take_start(line, kOpening)) return Keep::other;
    const std::string_view type = line.substr(0, line.find('"'));
    if (type == "zelk_trace" || type == "fatal_error") return Keep::always;
    if (type == "end" && !std::exchange(ended, true)) return Keep::last;
    if (type == "transcript" || type == "transcript_entry") return Keep::transcript;
    return type == "trace_log" || type == "trace_log_line" ? Keep::trace : Keep::other;
}

}  // namespace

Result<WrittenReport> write_report(const SessionFacts& facts, const ReportOptions& options) {
    WrittenReport written;
    std::string& report = written.text;
    const CrashCause* crash = options.crash;
    report = crash_report_head(crash ? *crash : CrashCause());
    const std::string& workspace = facts.workspace;
    const tools::Workshop& workshop = facts.workshop;
    // The order here is the order in the report. The names serve only the crash path, as the type
    // of the record that replaces a section which didn't answer. The lambdas refer to the facts
    // and options of the caller and don't copy them.
    const std::pair<std::string_view, std::function<void(std::string&)>> kSections[] = {
        {"summary", [&facts](std::string& out) { write_summary(out, facts); }},
        {"current_state", [&facts](std::string& out) { write_state(out, facts); }},
        {"problems", [&facts](std::string& out) { write_problems(out, facts); }},
        {"compaction", write_compactions},
        {"interrupted_turn",
         [&facts](std::string& out) {
             if (facts.interrupted) write_interrupted_turn(out, facts.session_id);
         }},
        {"session_title", [&facts](std::string& out) { write_title(out, facts); }},
        {"subagents", [&facts](std::string& out) { write_prompts(out, facts.agents); }},
        {"network", write_network},
        {"sign_in", [&facts](std::string& out) { write_provider_events(out, facts.model_info); }},
        {"tool_calls",
         [&workshop](std::string& out) { write_tool_calls(out, redefined_commands(workshop)); }},
        {"permissions", [&facts](std::string& out) { write_permissions(out, facts); }},
        {"auto_reviews", write_reviews},
        {"skills", [&workshop](std::string& out) { write_skills(out, workshop); }},
        {"runtime_context", [&workshop](std::string& out) { write_servers(out, workshop); }},
        {"mcp_sign_ins", write_mcp_sign_ins},
        {"last_shutdown", write_last_end},
        {"last_crash",
         [&written, crash](std::string& out) {
             // During a crash this must leave `written` alone: the section then runs on a detached
             // thread that could outlast it.
             if (!crash) written.crash_ms = write_last_crash(out);
         }},
        {"git",
         [&workspace, &options, crash](std::string& out) {
             // The reason is recorded, so a reader can tell a skipped section from a folder
             // without git.
             if (crash)
                 ReportLine(out, "git").plain("status", "skipped").plain("reason", "crash_report");
             else
                 write_git(out, workspace, options.cancel);
         }},
        {"settings", [&workspace](std::string& out) { write_settings(out, workspace); }},
        {"shell", [&workshop](std::string& out) { write_shell(out, workshop); }},
        {"trace_log", write_trace_log},
        {"transcript", [&facts](std::string& out) { write_what_shows(out, facts); }},
    };
    for (const auto& [name, write] : kSections) {
        // Checked between sections, so a running one finishes first unless it watches the cancel
        // itself, as write_git can. What was written until then is discarded.
        if (options.cancel.requested()) return fail("Cancelled");
        if (crash)
            report += try_section(name, write);
        else
            write(report);
    }
    // Counted before the "end" record is added, so that record doesn't count itself: 40 lines
    // before it give 40.
    const auto records = std::ranges::count(report, '\n');
    ReportLine(report, "end").count("records", records);
    return written;
}

std::string fit_crash_report(std::string text) {
    if (text.size() < kMostCrashBytes) return text;
    // A view into `text`, which must stay unchanged until the fitted report is built.
    struct Line {
        std::string_view text;
        Keep keep;
        bool dropped{};
    };
    std::vector<Line> lines;
    bool ended = false;
    size_t size = 0;
    for (std::string_view line : split(text, '\n')) {
        if (line.empty()) continue;
        lines.push_back({line, kind_of(line, ended)});
        // The 1 is for the newline. Empty lines are not kept, so `size` can be smaller than the
        // text it came from.
        size += line.size() + 1;
    }
    size_t transcript = 0, others = 0;
    // Reads the counters when called, so call it only after the dropping is done.
    auto note = [&] {
        std::string line;
        ReportLine(line, "crash_report_truncated")
            .count("limit_bytes", kMostCrashBytes)
            .count("original_bytes", text.size())
            .count("dropped_transcript_records", transcript)
            .count("dropped_other_records", others);
        return line;
    };
    const size_t room = kMostCrashBytes - 256;  // for that note
    // Gives up the transcript first, then the trace log, then the rest, each from its earliest
    // line on, and stops as soon as the size is below `room`. The break leaves only the inner
    // loop, but the later kinds then stop at their first line. Records to keep always and the
    // "end" record are never marked.
    for (Keep kind : {Keep::transcript, Keep::trace, Keep::other})
        for (Line& line : lines) {
            if (size < room) break;
            if (line.keep != kind) continue;
            line.dropped = true;
            size -= line.text.size() + 1;
            // Lines of the trace log are counted with the others.
            ++(kind == Keep::transcript ? transcript : others);
        }
    std::string fitted;
    auto add = [&](auto&& wanted) {
        // Checks the limit again for each line, since the records that are kept always could
        // exceed it by themselves. A line that doesn't fit is passed over, and a shorter one after
        // it may still go in.
        for (const Line& line : lines)
            if (!line.dropped && wanted(line.keep) && fitted.size() + line.text.size() + 1 < kMostCrashBytes)
                fitted.append(line.text).append("\n");
    };
    add([](Keep keep) { return keep == Keep::always; });
    // Even with everything else dropped it is too long, so only the records to keep always are
    // returned, without the note or the "end" record.
    if (size >= room) return fitted;
    // The rest keeps its old order. The note follows it, and the "end" record is copied last, with
    // the count it was given before the trimming.
    add([](Keep keep) { return keep != Keep::always && keep != Keep::last; });
    fitted += note();
    add([](Keep keep) { return keep == Keep::last; });
    return fitted;
}

Result<std::string> save_report(std::string_view text) {
    constexpr std::string_view kStart = "zelk-trace-", kPartial = ".jsonl.partial";
    constexpr int64_t kStaleMs = 600'000;
    constexpr int kTries = 8;
    std::string_view path = environment_variable("TMPDIR");
    while (path.ends_with('/')) path.remove_suffix(1);
    // An unset, relative or bare "/" TMPDIR falls back to /tmp; the loop above has already turned
    // "/" into an empty path.
    const Folder folder = TRY(Folder::open(path.starts_with('/') ? std::string(path) : "/tmp"));
    const int64_t now = wall_ms();
    // Clears partial files that an earlier run left behind. A folder that can't be listed or a
    // file that can't be removed doesn't stop the saving.
    for (const std::string& name : folder.names().value_or(std::vector<std::string>())) {
        if (!name.starts_with(kStart) || !name.ends_with(kPartial)) continue;
        const auto status = folder.status(name);
        // The time of the file is in seconds and `now` in milliseconds. A partial file younger
        // than ten minutes stays, since another process may still be writing it.
        if (status && S_ISREG(status->st_mode) && status->st_mtim.tv_sec * 1000 < now - kStaleMs)
            (void)folder.remove_file(name);
    }
    const auto time = utc_time(now).value_or(CalendarTime());
    for (int i = 0; i < kTries; ++i) {
        // Padding to two digits makes the names sort by time, and the random end separates reports
        // of the same second.
        const std::string name =
            fmt::format("{}{}-{:02}-{:02}-{:02}{:02}{:02}-{}", kStart, time.year, time.month, time.day,
                        time.hour, time.minute, time.second, random_hex(6));
        // If the check itself fails, the name counts as taken and another one is tried.
        if (folder.exists(name + ".jsonl").value_or(true)) continue;
        const std::string partial = name + std::string(kPartial);
        // A lambda, so that a failing TRY leaves only this step and the partial file can still be
        // removed. The final name appears through the rename, after all the text is written, so
        // nobody finds half a report under it.
        const auto written = [&]() -> Result<void> {
            const Fd file = TRY(folder.file(partial, O_WRONLY | O_CREAT | O_EXCL));
            TRY(write_all(file.get(), text));
            return folder.rename(partial, name + ".jsonl");
        }();
        if (written) return TRY(folder.path()) + "/" + name + ".jsonl";
        (void)folder.remove_file(partial);
        // A failed write isn't tried again under another name; only a name that is taken leads to
        // the next try.
        return std::unexpected(written.error());
    }
    return fail("PathAlreadyExists");
}

}  // namespace zelk::agent
