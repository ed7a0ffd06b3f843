/*
 * Turns the words after `zelk doctor` into a set of areas, runs the steps that belong to them at
 * the same time, and prints what they found as text or as one JSON object. The settings and the
 * credential are loaded into one shared DoctorRun before a step starts, so the steps read them
 * without a lock. Each step fills findings of its own, which are handed over under the mutex of
 * the shared state. The waiting thread shows progress, stops at the deadline or an interrupt, and
 * then reports from a copy, since late steps may still be running.
 */
#include "engine/cli/doctor/command.h"

#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <set>

#include "base/files/resolve_path.h"
#include "base/json/writer.h"
#include "base/sync/thread.h"
#include "base/text/counted.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/nearest_name.h"
#include "base/text/width.h"
#include "engine/cli/console.h"
#include "engine/cli/doctor/findings.h"
#include "engine/cli/interrupt.h"
#include "engine/cli/sessions/table.h"
#include "engine/cli/status_report.h"
#include "engine/cli/usage_error.h"

namespace zelk::cli {
namespace {

// The set of chosen areas holds views of these names, not copies, so they must last as long as the
// program, as literals do.
struct Area {
    std::string_view name, summary, reach, reaches;  // as people and as programs read it
};
// The order here is that of the listing and of the JSON `areas`. An area with no entry in kSteps
// would be accepted and then check nothing.
constexpr Area kAreas[] = {
    {"install", "this zelk and any other zelk on PATH", "local", "local"},
    {"config", "settings, .zelk.json, env values, hooks", "local", "local"},
    {"auth", "your credential, and the provider's model list", "network", "network"},
    {"mcp", "MCP config, and each approved server's tools", "starts servers", "servers"},
    {"sessions", "your 64 newest saved sessions", "local", "local"},
    {"git", "git, and gh for zelk pr and zelk issue", "network", "network"},
    {"skills", "skill files that do not load", "local", "local"},
    {"themes", "theme files that do not load", "local", "local"}};

struct Step {
    std::string_view area;
    void (*check)(const DoctorRun&, DoctorFindings&);
};
// Findings are reported in this order, whichever step ends first. An area may have several steps:
// `config` has four, which are spread over the list. The area must be spelled as in kAreas, or the
// step is never chosen.
constexpr Step kSteps[] = {
    {"install", check_install}, {"config", check_settings},  {"mcp", check_mcp_config},
    {"auth", check_credential}, {"config", check_hooks},     {"config", check_startup},
    {"git", check_git},         {"skills", check_skills},    {"config", check_profiles},
    {"themes", check_themes},   {"auth", check_models},      {"mcp", check_mcp_servers},
    {"git", check_gh},          {"sessions", check_sessions}};
constexpr int64_t kLimitMs = 30'000;  // of all checks, but for deep ones

const Area* find_area(std::string_view word) {
    const Area* area = std::ranges::find(kAreas, word, &Area::name);
    return area == std::end(kAreas) ? nullptr : area;
}

// `word`: that names no area; none: there was no word at all.
Result<int> refuse(std::optional<std::string> word, bool json) {
    // Both ways in end with status 2: no word at all keeps this text, and an unknown word replaces
    // it.
    std::string message = "name what to check, or use --all";
    if (word) {
        std::vector<std::string_view> names;
        for (const Area& area : kAreas) names.push_back(area.name);
        message = "unknown area " + (json ? *word : printable(*word));
        // A word of more than 64 bytes gets no suggestion, so no long input is compared with the
        // names.
        const std::string_view near = word->size() > 64 ? "" : nearest_name(*word, names, 2);
        if (!near.empty()) message += fmt::format(" (did you mean {}?)", near);
    }
    // The text goes to stderr, while the JSON goes to stdout, where its reader expects the answer
    // even when it is an error.
    if (!json) {
        std::string text = "zelk doctor: " + message + "\n\n";
        for (const Area& area : kAreas)
            text += fmt::format("  {:<11}{:<49}{}\n", area.name, area.summary, area.reach);
        TRY(write_err(text + "\nExample: zelk doctor mcp sessions\n"));
        return 2;
    }
    std::string text;
    json::Writer writer(text);
    writer.begin_object().member("kind", "doctor").member("error", message);
    writer.member("code", word ? "DoctorAreaUnknown" : "DoctorAreaMissing").key("areas").begin_array();
    for (const Area& area : kAreas)
        writer.begin_object()
            .member("name", area.name)
            .member("summary", area.summary)
            .member("reaches", area.reaches)
            .end_object();
    writer.end_array().end_object();
    TRY(write_out(text + "\n"));
    return 2;
}

using Status = DoctorFinding::Status;
// Indexed by the number of the status, so the words must stay in the order of the enum's values.
constexpr std::string_view kStatusWords[] = {"ok", "warn", "fail"};
std::string_view word(Status status) { return kStatusWords[static_cast<size_t>(status)]; }

// The checks of one run, each on a thread of its own: one that hangs holds up neither the others nor the
// report. Such a thread ends with the process, and keeps what it uses until then.
class Checks {
public:
    // Steps are chosen and counted before the first thread starts. Threads reach their entry by
    // index without taking the mutex first, so the vector must not grow once one is running.
    Checks(std::shared_ptr<DoctorRun> run, const std::set<std::string_view>& areas)
        : state_(std::make_shared<State>()) {
        state_->run = std::move(run);
        for (const Step& step : kSteps)
            if (areas.contains(step.area)) state_->steps.push_back({&step});
        state_->left = state_->steps.size();
        // Whoever does it says so; the terminal belongs to the thread that waits.
        state_->run->doing = [state = std::weak_ptr(state_)](std::string_view doing) {
            // The callback holds a weak pointer because the state owns the run and the run owns
            // this callback. A shared pointer would close that circle and neither would be freed.
            const auto now = state.lock();
            if (!now) return;
            std::lock_guard lock(now->mutex);
            now->doing = doing;
            now->changed.notify_all();
        };
        for (size_t i = 0; i < state_->steps.size(); ++i) {
            // The copy of the shared pointer keeps the state alive for a detached thread that
            // outlasts this object.
            auto work = [state = state_, i] { state->work(i); };
            // When no thread can be had, the step runs right here, before the constructor returns,
            // so its findings still reach the report.
            auto thread = Thread::start("doctor", work);
            if (thread)
                thread->detach();
            else
                work();
        }
    }

    // Until all is done, the time is up, or `interrupted`: then little time is left for what is nearly done.
    void wait(const Cancel& interrupted, const std::function<void(std::string_view doing)>& tell) {
        // A run that ends within the first 500 ms shows no progress at all. The 200 ms are for
        // steps that stop soon after they are asked to.
        constexpr int64_t kQuietMs = 500, kGraceMs = 200;
        std::unique_lock lock(state_->mutex);
        auto done = [&] { return state_->left == 0; };
        const Deadline until = state_->run->until, quiet = Deadline::in_ms(kQuietMs).or_earlier(until);
        auto ended = wait_until(lock, state_->changed, quiet, interrupted, done);
        while (!ended && ended.error() == "Timeout" && !until.passed()) {
            // Copied under the lock, because a step may replace the text as soon as the lock is
            // released.
            const std::string doing =
                state_->doing.empty() ? "checking " + names_left() + "..." : state_->doing;
            // Writing to the terminal can be slow, and steps need the mutex to hand over their
            // findings.
            lock.unlock();
            tell(doing);
            lock.lock();
            // Wakes for a new text as well as for the end. While no step has said what it does,
            // the line stays as it is, even if some steps finish.
            ended = wait_until(lock, state_->changed, until, interrupted,
                               [&] { return done() || (!state_->doing.empty() && state_->doing != doing); });
            // A wait that ended for a new text isn't the end. If `doing` goes from one text to
            // another with two steps left, this sets the error back to Timeout, and the loop goes
            // round to tell the new text.
            if (ended && !done()) ended = fail("Timeout");
        }
        if (ended) return;
        lock.unlock();
        // The time is up or the user interrupted. Steps that heed the request within the grace
        // time still get their findings into the report. That last wait ignores `interrupted`,
        // which may be set already and would end it at once.
        state_->run->cancel.request();
        lock.lock();
        (void)wait_until(lock, state_->changed, Deadline::in_ms(kGraceMs), Cancel::never(), done);
    }

    // When `done` is false, the findings are empty and add_unfinished() speaks for the area.
    struct Outcome {
        std::string_view area;
        DoctorFindings findings;
        bool done{};
    };
    // Copies under the lock, as a step that missed the deadline may still write to the state. What
    // a step found before it gave up is left out.
    std::vector<Outcome> results() const {
        std::lock_guard lock(state_->mutex);
        std::vector<Outcome> results;
        for (const State::Work& step : state_->steps)
            results.push_back({step.step->area, step.done ? step.findings : DoctorFindings(), step.done});
        return results;
    }

private:
    // Owned jointly by Checks and by the closure of each step. `run` is set before any thread
    // starts and isn't replaced later, so it needs no lock.
    struct State {
        struct Work {
            const Step* step;
            DoctorFindings findings = {};
            bool done = false;
        };
        void work(size_t number) {
            // The step works on findings of its own without the lock. Only handing them over is
            // locked, so slow steps don't block each other.
            DoctorFindings findings;
            steps[number].step->check(*run, findings);
            std::lock_guard lock(mutex);
            steps[number].findings = std::move(findings);
            // A step that broke off counts as not done, yet `left` falls all the same. Otherwise
            // wait() would sit out the whole limit for a step that has already returned.
            steps[number].done = !steps[number].findings.unfinished;
            --left;
            changed.notify_all();
        }
        std::shared_ptr<DoctorRun> run;
        std::mutex mutex;  // of all below
        std::condition_variable changed;
        std::vector<Work> steps;
        size_t left{};
        std::string doing;
    };
    // The caller must hold the mutex. An area with several open steps is named once.
    std::string names_left() const {
        std::vector<std::string> names;
        for (const State::Work& step : state_->steps)
            if (!step.done && (names.empty() || std::ranges::find(names, step.step->area) == names.end()))
                names.emplace_back(step.step->area);
        return join(names, ", ");
    }

    std::shared_ptr<State> state_;
};

// Lines of the text from column `indent` on, of which the first begins there already.
std::string wrapped(std::string_view outside, int indent, std::optional<int> width) {
    // With fewer than 20 columns left for the text, it stays on one line: at indent 15, a width of
    // 34 is too narrow and 35 is enough.
    constexpr int kNarrowest = 20;
    const std::string safe = printable(outside);
    if (!width || *width < indent + kNarrowest) return safe;
    std::string lines;
    for (std::string_view rest = trim(safe, " \t"); !rest.empty();) {
        std::string_view line = fit_words(rest, *width - indent);
        // If no word fits, one character is taken instead, and at least one byte, so that `rest`
        // shrinks in each round and the loop ends.
        if (line.empty()) line = rest.substr(0, std::max<size_t>(width_step(rest, 0).size, 1));
        if (!lines.empty()) lines += "\n" + std::string(static_cast<size_t>(indent), ' ');
        lines += trim(line, " \t");
        rest = trim(rest.substr(line.size()), " \t");
    }
    return lines;
}

std::string text_of(const std::vector<DoctorFinding>& findings, const ListingTerminal& terminal) {
    // These must match the formats below: two spaces and a 13-column name make 15, and 15 spaces
    // with "fix: " make 20.
    constexpr int kDetail = 15, kFix = 20;
    std::string text;
    for (const DoctorFinding& finding : findings) {
        std::string label;
        if (finding.status != Status::ok) label = std::string(word(finding.status)) + ": ";
        // The label is wrapped along with the detail so that its width counts in the first line.
        // It is then cut off and put back in colour, whose escape codes must not count as width.
        std::string detail = wrapped(label + finding.detail, kDetail, terminal.width).substr(label.size());
        const TextStyle style = finding.status == Status::fail ? TextStyle::red : TextStyle::yellow;
        text += fmt::format("  {:<13}{}{}\n", finding.check,
                            label.empty() ? "" : styled(terminal, style, label), detail);
        if (!finding.fix.empty())
            text += fmt::format("{:15}fix: {}\n", "", wrapped(finding.fix, kFix, terminal.width));
    }
    return text;
}

// Counts findings, not steps: one step may add several or none.
struct Counts {
    size_t ok{}, warn{}, fail{};
};

// The ok count is shown even when it is zero, the others only when they aren't: 5, 0 and 2 give "5
// ok, 2 failed".
std::string summary_of(const Counts& counts) {
    std::string text = fmt::format("\n  {} ok", counts.ok);
    if (counts.warn) text += fmt::format(", {}", counted(counts.warn, "warning"));
    if (counts.fail) text += fmt::format(", {} failed", counts.fail);
    return text + "\n";
}

std::string json_of(const DoctorRun& run, const std::set<std::string_view>& areas,
                    const std::vector<Checks::Outcome>& results, const Counts& counts) {
    std::string text, mcp;
    json::Writer out(text);
    out.begin_object().member("kind", "doctor").member("ok_count", counts.ok);
    out.member("warn_count", counts.warn).member("fail_count", counts.fail);
    write_run_members(out, run.workspace, run.settings_or_default(), run.credential);
    out.key("areas").begin_array();
    // Goes through kAreas rather than the set, which would give alphabetical order.
    for (const Area& area : kAreas)
        if (areas.contains(area.name)) out.value(area.name);
    out.end_array().key("checks").begin_array();
    for (const Checks::Outcome& result : results) {
        // If several steps bring such a text, the last one wins. It is written raw, so it must be
        // valid JSON already.
        if (!result.findings.mcp_json.empty()) mcp = result.findings.mcp_json;
        for (const DoctorFinding& finding : result.findings.all)
            out.begin_object()
                .member("name", finding.check)
                .member("area", result.area)
                .member("status", word(finding.status))
                .member("detail", finding.detail)
                .member("fix", finding.fix)
                .end_object();
    }
    out.end_array();
    if (!mcp.empty()) out.key("mcp").raw(mcp);
    out.end_object();
    return text + "\n";
}

// What there was no time for is a finding, too.
void add_unfinished(std::vector<Checks::Outcome>& results, bool interrupted) {
    std::set<std::string_view> told;
    for (Checks::Outcome& result : results) {
        // One warning for each area, at its first unfinished step. A finished step doesn't enter
        // the area in `told`, so a later unfinished one of the same area is still reported.
        if (result.done || !told.insert(result.area).second) continue;
        result.findings.warn(
            result.area,
            interrupted ? "not checked to the end: it was stopped"
                        : fmt::format("not checked to the end in doctor's {} s limit", kLimitMs / 1000),
            fmt::format("run zelk doctor {} again", result.area));
    }
}

Result<int> check(const std::set<std::string_view>& areas, bool json, bool fix, bool deep) {
    // The 30 seconds start here, so loading the settings and the credential takes from them too.
    // The settings begin as an error because loading them needs the workspace that is being set.
    auto run = std::make_shared<DoctorRun>(DoctorRun{.workspace = TRY(current_folder()),
                                                     .settings = fail("NotLoaded"),
                                                     .credential = {},
                                                     .fix = fix,
                                                     .deep = deep,
                                                     .until = deep ? Deadline() : Deadline::in_ms(kLimitMs),
                                                     .cancel = {},
                                                     .doing = {}});
    run->settings = config::load_settings(run->workspace);
    // Settings that fail to load don't end the run: the credential is then looked up with the
    // defaults.
    const config::Settings& settings = run->settings_or_default();
    run->credential =
        providers::credential_state(run->provider(), settings, settings.credential_source, Cancel::never());

    const auto interrupts = TRY(InterruptGuard::install());
    Checks checks(run, areas);
    // Progress goes to stderr, and only to a terminal, so that a redirected report holds nothing
    // but findings.
    const bool shows = is_terminal(STDERR_FILENO) && !json;
    bool shown = false;
    checks.wait(interrupts->cancel(), [&](std::string_view doing) {
        if (!shows) return;
        shown = true;
        (void)write_err(fmt::format("\r\x1b[K{}", one_line(doing, 79)));
    });
    // Returns to the start of the line and erases it, so the report doesn't begin behind a
    // leftover progress text.
    if (shown) (void)write_err("\r\x1b[K");

    std::vector<Checks::Outcome> results = checks.results();
    // Must come before the counting. What was not finished then counts as a warning, which alone
    // doesn't make the exit status 1.
    add_unfinished(results, interrupts->interrupted());
    Counts counts;
    std::string text;
    const ListingTerminal terminal = listing_terminal();
    for (const Checks::Outcome& result : results) {
        for (const DoctorFinding& finding : result.findings.all)
            ++(finding.status == Status::ok     ? counts.ok
               : finding.status == Status::warn ? counts.warn
                                                : counts.fail);
        text += text_of(result.findings.all, terminal);
    }
    TRY(write_out(json ? json_of(*run, areas, results, counts) : text + summary_of(counts)));
    return interrupts->status_of(counts.fail ? 1 : 0);
}

}  // namespace

// The defaults are static, so the reference doesn't point to a temporary when loading failed.
const config::Settings& DoctorRun::settings_or_default() const {
    static const config::Settings kDefault;
    return settings ? settings->settings : kDefault;
}

std::string then_again(std::string_view what, std::string_view area) {
    return fmt::format("{}, then run zelk doctor {} again", what, area);
}

Result<int> run_doctor(const Invocation& invocation) {
    std::set<std::string_view> areas;
    std::optional<std::string> unknown;
    bool json = false, fix = false, deep = false;
    FlagReader reader(invocation.command.flags, invocation.words);
    while (auto item = reader.next()) {
        json |= item->flag == "--json";
        fix |= item->flag == "--fix";
        deep |= item->flag == "--deep";
        if (item->flag == "--all")
            for (const Area& area : kAreas) areas.insert(area.name);
        // The checks below wait until all words are read, since `--json` may stand after the word
        // that is refused and decides the form of the refusal.
        if (!item->flag.empty()) continue;
        if (const Area* area = find_area(item->value))
            areas.insert(area->name);
        else if (!unknown)
            unknown = std::string(item->value);
    }
    if (reader.problem()) return report_usage_error(invocation, "InvalidLocalSurfaceArgs");
    // One unknown word refuses the whole run, even next to valid areas or `--all`. Of several, the
    // first is named.
    if (unknown) return refuse(unknown, json);
    // Must come before the check for an empty set: `zelk doctor --fix` with no area is a valid
    // call that checks the sessions.
    if (fix || deep) areas.insert("sessions");
    if (areas.empty()) return refuse(std::nullopt, json);
    return check(areas, json, fix, deep);
}

}  // namespace zelk::cli
