/*
 * Gathers what surrounds a session for its report: the process, the last shutdown and crash, git,
 * settings, shell, trace log, skills and MCP servers. Each write function appends its own records
 * to the report and can be called without the others, since they share no changing state here.
 * What can't be read becomes a status word, a zero or a missing member, so one failing source
 * doesn't end the report. Lists and texts from outside are mostly bounded, with counts of what was
 * left out.
 */
#include "engine/agent/diagnostics/surroundings.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <pwd.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>

#include "base/files/file.h"
#include "base/files/home.h"
#include "base/git/run.h"
#include "base/json/json.h"
#include "base/process/environment.h"
#include "base/sync/deadline.h"
#include "base/text/cut.h"
#include "base/text/enum_words.h"
#include "base/text/redaction/secrets.h"
#include "base/trace/trace.h"
#include "engine/agent/diagnostics/report_line.h"
#include "engine/config/setting_sources.h"
#include "engine/extensions/mcp/runtime/failure_words.h"
#include "engine/extensions/mcp/runtime/status_words.h"
#include "engine/extensions/skills/skill_catalog.h"
#include "engine/tools/mcp/folder_servers.h"
#include "engine/tools/shell/invocation.h"
#include "engine/tools/shell/login_shell.h"

namespace zelk::agent {
namespace {

constexpr std::string_view kDiagnostics = "diagnostics/";
// For all git questions together, not for each: when the first takes 2000 ms, the other four share
// 1000.
constexpr int64_t kGitMs = 3000;

// The value of a line like "VmRSS:  1234 kB" in /proc/self/status.
uint64_t status_value(std::string_view status, std::string_view name) {
    // The number is looked for in the 32 characters after the name; strtoull skips the blanks
    // before it and stops at " kB". The copy gives it the ending zero that a view lacks. A missing
    // name gives 0.
    const size_t at = status.find(name);
    return at == status.npos
               ? 0
               : std::strtoull(std::string(status.substr(at + name.size(), 32)).c_str(), nullptr, 10);
}

std::string read_proc(const char* path) { return read_file(path, 64 << 10).value_or(""); }

// The index counts parsed records, not lines of the file. An index past the end and a record of
// another type give the same empty value, which a caller can test or read on from to an empty
// text.
json::Value find_line(const std::vector<json::Document>& lines, size_t index, std::string_view type) {
    if (index >= lines.size() || lines[index]["type"].text() != type) return {};
    return lines[index].root();
}

}  // namespace

// Gives one JSON object without a line end, unlike the functions that append records. Where
// /proc/self/status can't be read, the memory values and the thread count are 0; where the folder
// of descriptors can't, open_fds is missing.
std::string process_json() {
    std::string text;
    json::Writer out(text);
    const std::string status = read_proc("/proc/self/status");
    const auto files = Folder::open("/proc/self/fd");
    out.begin_object().member("pid", ::getpid());
    // Listing the folder takes a descriptor that is itself in the list, so one is taken off: 12
    // names mean 11 open files. The min keeps an empty list at 0 instead of wrapping around.
    if (const auto names = files ? files->names() : std::unexpected(files.error()))
        out.member("open_fds", names->size() - std::min<size_t>(names->size(), 1));
    out.key("memory").begin_object().member("rss_kib", status_value(status, "VmRSS:"));
    out.member("vsz_kib", status_value(status, "VmSize:")).member("peak_kib", status_value(status, "VmHWM:"));
    out.member("threads", status_value(status, "Threads:")).end_object().end_object();
    return text;
}

void write_last_end(std::string& report) {
    // Opened before anything is read, so that each early return still leaves exactly one
    // last_shutdown record, closed by the destructor.
    ReportLine line(report, "last_shutdown");
    const auto text = read_file(state_path(std::string(kDiagnostics) + "last-shutdown.json"), 64 << 10);
    if (!text || text->empty()) {
        // A file that isn't there and an empty one both mean that no shutdown was recorded; a file
        // that can't be opened for another reason is "unreadable".
        const bool none = text || text.error() == "FileNotFound" || text.error() == "StreamTooLong";
        line.plain("status", none ? "none" : "unreadable");
        return;
    }
    const auto end = json::Document::parse(*text);
    if (!end || !end->root().is(json::Kind::object)) {
        line.plain("status", "unreadable");
        return;
    }
    line.plain("status", "recorded").maybe("total_ms", (*end)["total_ms"].integer());
    // A missing time becomes 0, which time() leaves out.
    line.time("recorded_at", (*end)["recorded_at_ms"].integer().value_or(0));
    if (!(*end)["stages"].is(json::Kind::array)) return;
    line.out.key("stages").begin_array();
    for (json::Value stage : (*end)["stages"].items()) {
        // Stages are taken as far as they can be understood: what is no object is passed over, and
        // a stage without a name or a time is written with the member it has.
        if (!stage.is(json::Kind::object)) continue;
        line.out.begin_object();
        if (auto name = stage["name"].string()) line.out.member("name", *name);
        if (auto ms = stage["step_ms"].integer()) line.out.member("step_ms", *ms);
        line.out.end_object();
    }
    line.out.end_array();
}

// Returns the time of the crash only when it is recorded in full, and 0 on the other paths. Thus a
// caller can tell a crash that the report describes from one that was stale, undated or
// unreadable.
int64_t write_last_crash(std::string& report) {
    constexpr int64_t kDay = 86'400'000, kAhead = 300'000, kLast = 253'402'300'799'999;
    // Writes the whole record in one statement: the temporary line closes at its end. It returns 0
    // so that a path can leave with "return say(...)".
    auto say = [&](std::string_view status, int64_t at = 0) {
        ReportLine(report, "last_crash").plain("status", status).time("at", at);
        return int64_t{0};
    };
    const auto text = read_file(state_path(std::string(kDiagnostics) + "last-crash.jsonl"), 16 << 20);
    if (!text)
        return say(text.error() == "FileNotFound"    ? "none"
                   : text.error() == "StreamTooLong" ? "too_large"
                                                     : "unreadable");
    std::vector<json::Document> records;
    size_t skipped = 0;
    // A line that doesn't parse, such as one cut off while it was written, is counted and passed
    // over; the records after it move up by one. Blank lines, as after the last line end, are not
    // counted.
    for (std::string_view line : split(*text, '\n')) {
        if (line = trim(line); line.empty()) continue;
        auto record = json::Document::parse(std::string(line));
        if (record && record->root().is(json::Kind::object))
            records.push_back(*std::move(record));
        else
            ++skipped;
    }
    // The first two records must be the head and the error, in this order; without either, the
    // rest has no meaning and the file counts as unreadable.
    const json::Value head = find_line(records, 0, "zelk_trace"),
                      error = find_line(records, 1, "fatal_error");
    if (!head || !error) return say("unreadable");
    // A missing time becomes 0 and is caught as "undated" before it is compared with the clock.
    // The clock may have been set back a little: a crash 200,000 ms ahead still counts, one
    // 400,000 ms ahead is "future". One from 90,000,000 ms ago is over a day old and "stale".
    const int64_t at = error["at_ms"].integer().value_or(0), now = wall_ms();
    if (at <= 0 || at > kLast) return say("undated");
    if (at > now + kAhead) return say("future", at);
    if (at < now - kDay) return say("stale", at);
    const std::string message = redact_secrets(error["message"].text());
    {
        // In a block of its own, so that this record is closed before last_crash_record begins in
        // the same string.
        ReportLine line(report, "last_crash");
        line.plain("status", "recorded").some("error", error["error"].text()).some("message", message);
        line.some("pc_offset", error["pc_offset"].text()).time("at", at);
        line.some("zelk_version", head["zelk_version"].text()).some("git_commit", head["git_commit"].text());
        line.count("records", records.size()).count("skipped", skipped);
    }
    ReportLine line(report, "last_crash_record");
    line.out.key("record").begin_object();
    for (auto [name, value] : error.members()) {
        line.out.key(name);
        // Values are copied as the JSON they were, numbers and nested ones too, so members unknown
        // here are kept. The message must be the redacted one from above: its raw form would bring
        // back what was taken out.
        name == "message" ? line.out.value(message) : line.out.raw(value.raw());
    }
    line.out.end_object();
    constexpr size_t kPlaces = 16;
    line.out.key("places").begin_array();
    // Places begin after the head and the error, so at most the records 2 to 17 are looked at. A
    // record of another type among them gives an empty text and is passed over, but uses up one of
    // the sixteen.
    for (size_t i = 2; i < std::min(records.size(), 2 + kPlaces); ++i)
        if (const std::string_view place = find_line(records, i, "place")["at"].text(); !place.empty())
            line.out.value(place);
    line.out.end_array();
    return at;
}

void write_git(std::string& report, const std::string& workspace, const Cancel& cancel) {
    struct Question {
        std::string_view name;
        std::vector<std::string> words;
        size_t most;
    };
    // The limits are in lines. "branch" must stay first: when its command can be made, the folder
    // is known to be a repository, and that is said once.
    const Question kQuestions[] = {
        {"branch", {"rev-parse", "--abbrev-ref", "HEAD"}, 1},
        {"status", {"status", "--short", "--branch"}, 60},
        {"commits", {"log", "--oneline", "-5"}, 60},
        {"staged", {"diff", "--stat", "--cached"}, 30},
        {"unstaged", {"diff", "--stat"}, 30},
    };
    ReportLine line(report, "git");
    // Starts before the first command is made, and each run gets the same end. Later questions
    // have only the time that is left.
    const Deadline until = Deadline::in_ms(kGitMs);
    std::vector<std::string_view> unfinished;
    for (const Question& question : kQuestions) {
        // A failure to make the command ends all questions, as the others ask about the same
        // workspace. Answers already written stay in the record.
        const auto command = git::closed_git(workspace, question.words, cancel);
        if (!command) {
            if (command.error() == "NotRepository")
                line.count("repository", false);
            else
                line.plain("refused", command.error() == "GitMissing"  ? "git_missing"
                                      : command.error() == "GitTooOld" ? "git_too_old"
                                      : command.error() == "Timeout"   ? "timed_out"
                                      : command.error() == "Cancelled" ? "cancelled"
                                                                       : "repo_config_unavailable");
            return;
        }
        if (question.name == "branch") line.count("repository", true);
        // Three ends are told apart: a run that was stopped, killed by a signal or never came
        // about is listed as unfinished; one that ended well gives its text; one that ended with
        // an error code is left out, as when "HEAD" has no commit yet.
        const auto answer = run(*command, {.deadline = until}, cancel);
        if (!answer || answer->stop != RunResult::Stop::none || answer->end.kind == ChildEnd::Kind::signaled)
            unfinished.push_back(question.name);
        else if (answer->end.ok() && !answer->out.empty() && question.name == "branch")
            line.masked(question.name, trim(answer->out));
        else if (answer->end.ok() && !answer->out.empty())
            line.lines(question.name, answer->out, question.most);
    }
    if (until.passed()) line.plain("error", "timeout").count("timeout_ms", kGitMs);
    if (unfinished.empty()) return;
    line.out.key("unfinished").begin_object();
    for (std::string_view name : unfinished) line.out.member(name, "timeout");
    line.out.end_object();
}

void write_settings(std::string& report, const std::string& workspace) {
    constexpr size_t kMost = 200;
    // Asks for the sources, not only the values in force, so that the report can name where each
    // setting comes from.
    const auto sources = config::find_setting_sources(workspace, config::SettingScope::all);
    if (!sources) {
        const Error& error = sources.error();
        ReportLine(report, "settings")
            .plain("unreadable", error.text.empty() ? "settings" : error.text)
            .plain("reason", config::unreadable_reason(error));
        return;
    }
    // The summary goes first and tells the full number: of 250 settings 200 are written and 50 are
    // omitted.
    const size_t written = std::min(sources->entries.size(), kMost);
    ReportLine(report, "settings")
        .count("set", sources->entries.size())
        .unless_zero("omitted", sources->entries.size() - written)
        .count("unknown_keys", sources->unknown.size());
    for (size_t i = 0; i < written; ++i) {
        const config::SettingEntry& entry = sources->entries[i];
        // With its key: that is what gives most secrets away.
        const std::string whole = redact_secrets(fmt::format("{}={}", entry.key, entry.text()));
        ReportLine line(report, "setting");
        // Takes "KEY=" off again: for a key of 3 characters the value begins at 4. The min matters
        // when redaction made the text shorter than that, since substr() throws for a start past
        // the end.
        line.plain("key", entry.key)
            .capped("value", std::string_view(whole).substr(std::min(entry.key.size() + 1, whole.size())));
        line.plain("origin", config::origin_word(entry.source)).some("variable", entry.variable);
        line.some("file", entry.file());
        // The path is given only for a setting of the workspace; for others the text is empty and
        // some() leaves it out.
        line.some("workspace", entry.source == config::Source::workspace ? workspace : "");
    }
    for (const config::UnknownSetting& unknown : sources->unknown)
        ReportLine(report, "unknown_setting").capped("key", unknown.path()).plain("file", unknown.file);
}

// What the script that brings the person's aliases back says of one: "ls", of "alias ls='ls --color'". Empty:
// it is none.
static std::string alias_of(std::string_view script, std::string_view name) {
    constexpr size_t kMost = 64;
    constexpr std::string_view kEnds = "\"$&'();<>\\`|";
    for (std::string_view line : split(script, '\n')) {
        if (!line.starts_with("alias ")) continue;
        line = trim(line.substr(6), " ");
        // Drops options before the name, so that "-- ls='ls --color'" becomes "ls='ls --color'".
        // After "--" nothing more is an option, even if it begins with a dash.
        while (line.starts_with('-')) {
            const std::string_view option = line.substr(0, line.find(' '));
            line = trim(line.substr(option.size()), " ");
            if (option == "--") break;
        }
        // The '=' must follow at once, or "ls" would also match "lsd=...".
        if (!line.starts_with(name) || !line.substr(name.size()).starts_with('=')) continue;
        line.remove_prefix(name.size() + 1);
        if (line.starts_with('\'') || line.starts_with('"')) line.remove_prefix(1);
        // Keeps only the first word, up to a blank, a quote or a sign with meaning to the shell.
        // Arguments, where a secret may stand, are thus left behind. Bytes outside ASCII end it
        // too: a signed char is below ' ', an unsigned one above '~'.
        const auto end =
            std::ranges::find_if(line, [&](char c) { return c <= ' ' || c > '~' || kEnds.contains(c); });
        return std::string(line.begin(), std::min(end, line.begin() + std::min(line.size(), kMost)));
    }
    return {};
}

// Looks up a fixed list of common commands in the captured shell, so the result is bounded and in
// the order of the list. Without a login shell or a snapshot it is empty, which doesn't mean that
// nothing is redefined.
std::vector<RedefinedCommand> redefined_commands(const tools::Workshop& workshop) {
    constexpr std::string_view kCommon[] = {
        "awk",   "bash", "cat",  "cd",    "cp",     "curl", "diff", "echo",   "env",     "find",
        "git",   "grep", "head", "kill",  "less",   "ln",   "ls",   "make",   "mkdir",   "mv",
        "node",  "npm",  "npx",  "open",  "printf", "ps",   "pwd",  "python", "python3", "rg",
        "rm",    "sed",  "sh",   "sort",  "source", "sudo", "tail", "tar",    "test",    "time",
        "touch", "uniq", "wc",   "which", "xargs",  "zsh"};
    std::vector<RedefinedCommand> found;
    const auto snapshot = workshop.login ? workshop.login->look().snapshot : nullptr;
    if (!snapshot) return found;
    for (const std::string_view name : kCommon)
        if (snapshot->names.contains(std::string(name)))
            found.push_back({std::string(name), alias_of(snapshot->replay, name)});
    return found;
}

void write_redefined_command(json::Writer& out, const RedefinedCommand& command) {
    out.begin_object().member("name", command.name);
    // The name is known to be redefined, so one for which no alias was found is called a function.
    out.member("kind", command.alias_of.empty() ? "function" : "alias");
    if (!command.alias_of.empty()) out.member("alias_of", redact_secrets(command.alias_of));
    out.end_object();
}

void write_shell(std::string& report, const tools::Workshop& workshop) {
    ReportLine line(report, "shell");
    // The entry belongs to the C library and a later lookup may overwrite it, so the shell's path
    // is copied at once. It is null for a user without an entry.
    const passwd* person = ::getpwuid(::getuid());
    const std::string login = person && person->pw_shell ? person->pw_shell : "";
    line.some("login_shell", login);
    // One look is kept for state, failure and snapshot, so that these members fit together even if
    // a capture ends meanwhile.
    const tools::shell::LoginShell::Look look =
        workshop.login ? workshop.login->look() : tools::shell::LoginShell::Look();
    const auto& snapshot = look.snapshot;
    const std::string shell = tools::shell::command_shell(login).value_or(login);
    // Built the way a command would be started: from the snapshot's shell when there is one,
    // otherwise from the person's. Nothing is run here.
    auto start =
        snapshot ? tools::shell::clean_shell(snapshot->shell_path, "") : tools::shell::user_shell(shell, "");
    if (!start) {
        line.plain("start", "unavailable").plain("start_error", start.error().name);
        return;
    }
    line.some("runs", snapshot ? snapshot->shell_path : shell);
    // With a snapshot, only its age decides between "recapture" and "snapshot_replay". Without
    // one, a failed capture means "full_startup", and another state is written as it is.
    line.plain("start", snapshot                 ? (look.outdated ? "recapture" : "snapshot_replay")
                        : look.state == "failed" ? "full_startup"
                                                 : look.state);
    // Leaves the program and its options: "bash -l -c TEXT" becomes "bash -l". Without a "-c"
    // nothing is erased.
    start->erase(std::ranges::find(*start, "-c"), start->end());
    line.plain("start_command", join(*start, " "));
    line.out.key("snapshot").begin_object().member("state", look.state);
    if (!look.failure.empty()) line.out.member("failure", look.failure);
    if (snapshot) line.out.member("dirty", look.outdated).member("names", snapshot->environment.size());
    line.out.end_object();
    if (!snapshot) return;
    line.out.key("redefined").begin_array();
    for (const RedefinedCommand& command : redefined_commands(workshop))
        write_redefined_command(line.out, command);
    line.out.end_array();
}

void write_trace_log(std::string& report) {
    constexpr size_t kBytes = 6144, kLines = 80;
    const std::string_view own = trim(environment_variable("ZELK_TRACE_LOG"));
    if (!trace_detail::on) return;
    const std::string path = own.empty() ? state_path("logs/trace.log") : std::string(own);
    // O_NONBLOCK keeps the open from waiting if the path is a pipe without a writer; the check for
    // a regular file then turns it away.
    Fd file(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    struct stat status{};
    if (!file || ::fstat(file.get(), &status) != 0 || !S_ISREG(status.st_mode) || status.st_size == 0) return;
    const size_t size = std::min<size_t>(static_cast<size_t>(status.st_size), kBytes);
    std::string text(size, '\0');
    // Reads only the end: of 10,000 bytes the last 6144, from offset 3856. A failed read gives -1,
    // which becomes an empty text, and a short one drops the unfilled zeros.
    const ssize_t got = ::pread(file.get(), text.data(), size, status.st_size - static_cast<off_t>(size));
    text.resize(static_cast<size_t>(std::max<ssize_t>(got, 0)));
    const bool cut = static_cast<size_t>(status.st_size) > kBytes;
    // The first line probably begins in its middle, so it goes. Without a line end npos + 1 is 0,
    // nothing is erased, and the one long line stays.
    if (cut) text.erase(0, text.find('\n') + 1);
    // The lines are views into the text, which must not change from here on. Of more than 80 the
    // newest are kept.
    std::vector<std::string_view> lines = split(trim(text, "\n"), '\n');
    if (lines.size() > kLines) lines.erase(lines.begin(), lines.end() - kLines);
    ReportLine(report, "trace_log")
        .masked("path", path)
        .count("bytes", size)
        .count("older_lines_cut", cut)
        .count("lines", lines.size());
    for (std::string_view line : lines) ReportLine(report, "trace_log_line").capped("text", line);
}

void write_skills(std::string& report, const tools::Workshop& workshop) {
    constexpr size_t kMost = 400;
    // Without a catalog there is no record at all, which differs from a catalog that found 0
    // skills.
    if (!workshop.skills) return;
    const auto skills = workshop.skills->now();
    ReportLine(report, "skills")
        .count("found", skills->all.size())
        .unless_zero("omitted", skills->all.size() - std::min(skills->all.size(), kMost))
        .count("load_problems", skills->problems.size());
    // Only the skills are limited to 400, with the rest counted as omitted; the problems are all
    // written.
    for (size_t i = 0; i < std::min(skills->all.size(), kMost); ++i)
        ReportLine(report, "skill")
            .capped("name", skills->all[i].name)
            .plain("source", extensions::words_of(skills->all[i].source).label);
    static constexpr auto kCauses = enum_words<extensions::SkillProblem::Kind>(
        {{extensions::SkillProblem::Kind::invalid_metadata, "invalid_metadata"},
         {extensions::SkillProblem::Kind::linked_candidate_unavailable, "linked_candidate_unavailable"},
         {extensions::SkillProblem::Kind::unreadable, "unreadable"},
         {extensions::SkillProblem::Kind::oversized, "oversized"}});
    for (const extensions::SkillProblem& problem : skills->problems) {
        ReportLine line(report, "skill_problem");
        line.plain("scope", problem.whole_root ? "root" : "candidate").capped("path", problem.path);
        line.plain("source", extensions::words_of(problem.source).label)
            .plain("cause", kCauses[problem.kind]);
        // The fault describes a bad header, so it is written for this cause alone.
        if (problem.kind == extensions::SkillProblem::Kind::invalid_metadata)
            line.plain("metadata", extensions::header_fault_word(problem.fault));
    }
}

void write_servers(std::string& report, const tools::Workshop& workshop) {
    using namespace extensions::mcp;
    // Without a server runtime the list is empty, and runtime_context is still written with
    // mcp_servers 0.
    const ServerStates states = workshop.servers ? workshop.servers->states() : ServerStates();
    ReportLine(report, "runtime_context")
        .some("term", environment_variable("TERM"))
        .some("term_program", environment_variable("TERM_PROGRAM"))
        .some("lang", environment_variable("LANG"))
        .count("tmux", std::getenv("TMUX") != nullptr)
        .count("cmux", std::getenv("CMUX_WORKSPACE_ID") != nullptr)
        .count("mcp_servers", states->size())
        .some("mcp_saved_logins", workshop.servers ? "read" : "");
    static constexpr auto kTransports = enum_words<Transport>(
        {{Transport::stdio, "stdio"}, {Transport::http, "http"}, {Transport::sse, "sse"}});
    for (const ServerState& server : states) {
        ReportLine line(report, "mcp_server");
        line.plain("name", server.entry.name).plain("state", status_word(server));
        line.plain("transport", kTransports[server.entry.transport]);
        // No tool list yet counts as 0 tools; the state beside it tells such a server from one
        // that offers none.
        line.count("tools", server.status.tools ? server.status.tools->tools.size() : 0);
        line.count("signed_in", server.status.signed_in).count("needs_login", server.status.needs_sign_in);
        // Failure text can repeat what a server or its command said, so it is masked; an empty one
        // leaves no member.
        line.masked("error", describe_failure(server.status));
    }
}

}  // namespace zelk::agent
