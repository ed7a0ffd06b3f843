/*
 * Turns one tool call into what the terminal shows. ToolCard::take folds live activities into a
 * card, and stored_card builds the same kind of card from a saved result, so everything below
 * works on either. The headline functions choose verb, subject and reason from the card's stage,
 * its text and the process's end; tool_rows lays out that line and the call's details piece by
 * piece. tool_pieces, answer_text and piece_start have to agree on how a long answer is divided.
 * The views that answer_text returns point into the card's strings and last no longer than those
 * do.
 */
#include "engine/tui/activity/tool_card.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/contains.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/json/json.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/utf8.h"
#include "engine/conversation/refusal.h"
#include "engine/sessions/load/turn_builder.h"
#include "engine/tools/paths.h"
#include "engine/tools/wording/mcp_phrase.h"
#include "engine/tools/wording/outcomes.h"
#include "engine/tools/wording/titles.h"
#include "engine/tui/activity/argument_rows.h"
#include "engine/tui/activity/failure_reason.h"
#include "engine/tui/activity/process_text.h"
#include "engine/tui/render/code_rows.h"
#include "engine/tui/render/diff_rows.h"
#include "engine/tui/render/inline_markdown.h"
#include "engine/tui/render/notice_rows.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"

namespace zelk::tui {
namespace {

using Stage = ToolCard::Stage;

// A name that facts_of doesn't know is no command.
bool is_command(const ToolCall& call) {
    const ToolFacts* tool = facts_of(call.name);
    return tool && tool->kind == CallKind::command;
}

constexpr int kMostAdvice = 160;  // in a row; the full view has all

// Failed calls say what they couldn't do.
std::string_view failure_verb(std::string_view tool) {
    const ToolFacts* facts = facts_of(tool);
    return facts ? facts->failed_verb : "run";
}

bool call_ended_badly(const ActionEnd& end) {
    using Kind = ActionEnd::Kind;
    // The comparison leans on the order of the enum: each kind up to output_capture_failed counts
    // as a bad end, and later ones don't. An exit code is bad unless it is 0.
    return end.kind == Kind::exit_code ? end.value != 0 : end.kind <= Kind::output_capture_failed;
}

std::string process_words(const ActionEnd& end) {
    switch (end.kind) {
        // A bad exit reads "Exited 2" in the headline; process_row has the longer "exit code 2"
        // for the row below the output.
        case ActionEnd::Kind::exit_code: return end.value ? fmt::format("Exited {}", end.value) : "Ran";
        case ActionEnd::Kind::signal: return fmt::format("Signaled {}", end.value);
        case ActionEnd::Kind::timed_out: return "Timed out";
        case ActionEnd::Kind::output_capture_failed: return "Output capture failed";
        default: return {};
    }
}

std::string process_row(const ActionEnd& end) {
    switch (end.kind) {
        // A clean exit leaves the text empty.
        case ActionEnd::Kind::exit_code: return end.value ? fmt::format("exit code {}", end.value) : "";
        case ActionEnd::Kind::signal: return fmt::format("signal {}", end.value);
        case ActionEnd::Kind::timed_out: return "timed out";
        case ActionEnd::Kind::output_capture_failed: return "output capture failed";
        default: return {};
    }
}

// A file's link opens it with whatever program the desktop has for it: nothing that would run.
bool is_linkable(std::string_view name) {
    constexpr std::string_view kRun[] = {".app",         ".command", ".tool",    ".terminal", ".workflow",
                                         ".action",      ".pkg",     ".mpkg",    ".scpt",     ".scptd",
                                         ".applescript", ".jar",     ".fileloc", ".inetloc",  ".webloc",
                                         ".prefpane",    ".saver",   ".kext"};
    // Only the last extension counts, in lower case: "Setup.PKG" gets no link, and neither does
    // "Makefile", which has no dot, or ".bashrc", whose only dot is its first character.
    const size_t dot = name.rfind('.');
    return dot != std::string_view::npos && dot > 0 && !contains(kRun, lower_ascii(name.substr(dot)));
}

std::optional<CardFile> file_of(const ToolCall& call, const std::string& workspace_root) {
    const ToolFacts* tool = facts_of(call.name);
    // Only tools that read or change files have a file here. Arguments that don't parse, or have
    // no path, give none either.
    if (!tool || (tool->kind != CallKind::read && tool->kind != CallKind::change)) return {};
    auto arguments = json::Document::parse(call.arguments_json);
    if (!arguments) return {};
    const std::string_view path = trim((*arguments)["path"].text());
    if (path.empty()) return {};
    const std::string whole = normal_path(workspace_root, path);
    const std::string_view name = file_name(whole);
    CardFile file{.path = printable(tools::shown_path(workspace_root, whole)), .link = {}, .lines = {}};
    // A path with a backslash is still shown, but without a link.
    if (is_linkable(name) && !whole.contains('\\')) file.link = file_url(whole);
    const int64_t first = (*arguments)["start_line"].integer().value_or(0);
    const int64_t count = (*arguments)["line_count"].integer().value_or(0);
    // Start 10 and count 31 give " L10-40"; start 10 alone gives " L10+"; count 5 alone gives "
    // L1-5". A read with neither number, or with a start of 1 and no count, adds nothing.
    if (tool->kind == CallKind::read && (first > 1 || count > 0)) {
        file.lines = fmt::format(" L{}", std::max<int64_t>(first, 1));
        file.lines += count > 0 ? fmt::format("-{}", std::max<int64_t>(first, 1) + count - 1) : "+";
    }
    return file;
}

// All of it, however long it is.
void headline_rows(const ToolCard& card, int columns, const Theme& theme, std::vector<Line>& rows) {
    const Headline head = headline(card);
    Line line;
    // The sign has the accent colour while the call is under way and the text colour once it has
    // ended.
    append(line, std::string(sign_of(card)), card.ended() ? theme.text : theme.accent);
    append(line, " " + head.verb, theme.text);
    if (!head.subject.empty()) {
        append(line, " ", theme.text);
        // Only a command's subject is coloured as shell code; other subjects get no language.
        const CodeLanguage* shell = is_command(card.call) ? find_code_language("sh") : nullptr;
        for (const Span& span : coloured_code(head.subject, shell, theme, theme.text))
            append(line, span.text, span.style, card.file ? card.file->link : "");
        if (card.file) append(line, card.file->lines, quiet(theme.dim));
    }
    // Line counts are for changes that were made, so a call that failed or was denied shows none
    // even if its result names a file.
    if (card.result && card.result->file && card.stage == Stage::completed)
        append_counts(line, card.result->file->additions, card.result->file->deletions, theme);
    if (!card.figures.empty()) append(line, " | " + card.figures, quiet(theme.dim));
    if (is_held_command(card)) append(line, " · safety caution", quiet(theme.dim));
    // With output below it the reason is left out of the line. A denied call's reason is left out
    // too, since tool_rows prints the uncut advice under the headline.
    if (!head.reason.empty() && card.output.empty() && card.stage != Stage::denied)
        append(line, ": " + head.reason, quiet(theme.dim));
    // Rows after the first are indented by two, unless the view is narrower than six columns.
    wrap(line, {.columns = columns, .first = {}, .rest = {{columns >= 6 ? "  " : "", {}, {}}}}, rows);
}

std::string web_figures(const ToolResult& result) {
    // A result that has both a fetch and a search is described by its fetch.
    const bool is_page = !result.web_fetch.empty();
    const auto parsed = json::Document::parse(is_page ? result.web_fetch : result.web_search);
    // Results of other tools carry neither text, and whatever doesn't parse gives no figures.
    if (!parsed) return {};
    const json::Value of = parsed->root();
    auto number = [&](std::string_view name) { return of[name].integer().value_or(0); };
    const int64_t ms = number("duration_ms"), searches = number("searches");
    // Two searches in 840 ms read "2 searches | 840ms", and a single one "1 search | 840ms".
    if (!is_page) return fmt::format("{} search{} | {}ms", searches, searches == 1 ? "" : "es", ms);
    const std::string_view artifact = of["artifact"].text();
    std::string text = fmt::format("{} bytes | HTTP {} | {}ms | {}", number("bytes"), number("status"), ms,
                                   of["cache_hit"].boolean().value_or(false) ? "cache hit" : "fetched");
    if (artifact != "none") text.append(" | artifact ").append(artifact);
    return text;
}

// What a file tool answered without the frame that the model sees around it.
std::string_view without_frame(std::string_view text) {
    // The 7 skips the closing tag. An opening tag that is never closed leaves the text as it was.
    if (text.starts_with("<path>"))
        if (size_t end = text.find("</path>"); end != text.npos) text = trim(text.substr(end + 7), "\r\n");
    // 9 is the length of the opening tag, and 19 that of both tags together, so
    // "<content>ab</content>" with its 21 bytes leaves the 2 between them.
    if (text.starts_with("<content>") && text.ends_with("</content>"))
        text = trim(text.substr(9, text.size() - 19), "\r\n");
    return text;
}

// What the call would do: "read", "run"; empty: it would use something. `subject` comes from a title, which
// may go on with "for" or "to".
std::string_view deed_of(const ToolCard& card, std::string& subject) {
    // Kinds without a case of their own take the verb from the tool's facts. Terminals go on
    // below, because their verb depends on what is done to the terminal. For them `subject` is
    // changed as well, so a caller has to read it after the call, not before.
    switch (card.subject.kind) {
        case CallKind::terminal: break;
        case CallKind::subagent:
        case CallKind::mcp: return {};
        case CallKind::tool_opened:
        case CallKind::skill_opened: return "open";
        case CallKind::catalogue: return "search";
        default: return failure_verb(card.call.name);
    }
    // The verbs returned below bring their own "to" or "from", so a preposition left over from the
    // title would stand there twice.
    for (std::string_view before : {"for ", "input to ", "to "})
        if (subject.starts_with(before)) subject.erase(0, before.size());
    // Where the call's own subject has a text, that replaces what the title said.
    if (!card.subject.text.empty()) subject = card.subject.text;
    return card.subject.action == "stop" ? "stop" : card.subject.types ? "write to" : "read from";
}

void tell_subagent_failure(const ToolCard& card, Headline& line) {
    const std::string& action = card.subject.action;
    // The verb below ends in "for", which the title's subject may start with.
    if (action == "wait" && line.subject.starts_with("for ")) line.subject.erase(0, 4);
    const std::string_view how =
        card.result ? tools::subagent_failure_word(card.result->output) : std::string_view("Failed");
    // A busy subagent is told apart from other failures by the subject, as the verb is "Couldn't
    // message" for both.
    if (action == "message" && how == "Busy") line.subject += " (busy)";
    if (how == "Failed" || (action == "message" && how == "Busy"))
        line.verb = "Couldn't " + (action == "wait"     ? "wait for"
                                   : action == "status" ? "check"
                                   : action.empty()     ? "message"
                                                        : one_line(action, 60));
    else
        line.verb = action == "message" && how == "Interrupted" ? "Cancelled message to" : std::string(how);
}

void tell_failure(const ToolCard& card, Headline& line) {
    if (line.subject.ends_with(": " + card.call.name)) line.subject = card.call.name;  // we don't have it
    // Subagents have verbs of their own. This has to come before deed_of, which returns nothing
    // for them and would lead to the general "use" phrase.
    if (card.subject.kind == CallKind::subagent) return tell_subagent_failure(card, line);
    if (line.subject.starts_with("mcp_")) line.subject = tools::mcp_phrase_of(line.subject);
    const std::string_view verb = deed_of(card, line.subject);
    if (!verb.empty()) {
        line.verb = fmt::format("Couldn't {}", verb);
        return;
    }
    // No verb is known, as for an MCP tool: the phrase for a failed use supplies both verb and
    // object. The call's name stands in for a subject that is empty.
    tools::UsePhrase phrase =
        tools::failed_use(line.subject.empty() ? card.call.name : line.subject, "Failed");
    line.verb = std::move(phrase.verb);
    line.subject = std::move(phrase.object);
}

}  // namespace

std::string_view sign_of(const ToolCard& card) {
    switch (card.stage) {
        case Stage::denied: return "⊘";
        case Stage::cancelled: return "▪";
        case Stage::deferred: return "↻";
        default: return "●";
    }
}

bool is_held_command(const ToolCard& card) {
    // The safety review is recognised by the card's wording alone. Code that sets `text` to
    // anything but the words for this outcome also takes away the "Held" verb and the caution in
    // the headline.
    return card.stage == Stage::denied && is_command(card.call) &&
           card.text == policy::outcome_words(policy::PermissionOutcome::review_caution, {}).card;
}

// Chooses the words without the placement, which the other overload puts behind the verb. The
// checks go from the special to the general, and the first that fits returns, so their order
// matters: a card that waits for permission, for instance, must be dealt with before its stage
// lets the plain title through.
static Headline headline(const ToolCard& card, std::string_view where) {
    if (card.subject.kind == CallKind::question && card.result &&
        card.result->output == sessions::kStoppedWhileRunning)
        return {.verb = "Couldn't ask you · zelk stopped", .subject = {}, .reason = {}};
    const size_t blank = card.title.find(' ');
    // "Ran make test" splits into the verb "Ran" and the subject "make test". A title of one word
    // is all verb.
    Headline line{.verb = card.title.substr(0, blank),
                  .subject = blank == std::string::npos ? "" : card.title.substr(blank + 1),
                  .reason = {}};
    // The placement goes with the verb, so it is cut from the subject together with the blank
    // behind it, or it would be read twice.
    if (!where.empty() && line.subject.starts_with(where)) line.subject.erase(0, where.size() + 1);
    if (card.result && card.result->subagent_started && line.verb == "Messaged") line.verb = "Started";
    if (card.held && !card.ended()) {
        // An empty deed means that no verb is known, and the line says "Waiting to use".
        const std::string_view verb = deed_of(card, line.subject);
        line.verb = fmt::format("Waiting to {}", verb.empty() ? "use" : verb);
        return line;
    }
    // "Ran" would say that the command is over, while it outlasts its call.
    if (card.goes_on() && line.verb == "Ran") line.verb = "Started";
    // From here on something went wrong. A completed call gets past this line only if failed()
    // finds a bad end of its process.
    if (card.stage <= Stage::completed && !card.failed()) return line;
    constexpr std::string_view kWait = "Waiting for ";
    // "Waiting for x" that is cancelled becomes "Stopped waiting for x", where the general rule
    // below would put "Cancelled" before the title's subject.
    if (card.stage == Stage::cancelled && card.text == "Cancelled" && card.title.starts_with(kWait))
        return {.verb = "Stopped waiting for", .subject = card.title.substr(kWait.size()), .reason = {}};
    // A text that starts in lower case is a reason rather than a verb: the verb comes from
    // tell_failure and the text goes behind it.
    if (card.stage == Stage::failed && !card.text.empty() && is_lower(card.text[0])) {
        tell_failure(card, line);
        line.reason = card.text;
        return line;
    }
    // Texts such as "Denied" or "Not executed" take the verb's place. A bare "Failed" says too
    // little and is left to the process's end or tell_failure.
    if (!card.text.empty() && card.text != "Failed") {
        line.verb = card.text;
        if (card.subject.kind == CallKind::terminal)
            line.verb = fmt::format("{}: {}", card.text, deed_of(card, line.subject));
        // A whole sentence stands for itself.
        if (card.text.contains(card.call.name)) line.subject.clear();
        if (card.stage == Stage::denied && card.result) {
            // The advice is cut here, as a headline may have to fit a row.
            line.reason = one_line(conversation::review_advice(card.result->output), kMostAdvice);
            if (is_held_command(card)) line.verb = "Held";
        }
        return line;
    }
    // A command that ended badly is told by its end, "Exited 2" say, and keeps the command line as
    // its subject.
    if (card.result && card.result->process && is_command(card.call))
        line.verb = process_words(*card.result->process);
    else if (card.stage == Stage::failed)
        tell_failure(card, line);
    if (card.failed() && card.result) line.reason = failure_reason(card.call, *card.result);
    return line;
}

Headline headline(const ToolCard& card) {
    // The same words are passed to the inner overload to be removed from the subject and then
    // added to the verb here, so they appear once.
    const std::string_view where = tools::place_words(card.placement);
    Headline line = headline(card, where);
    if (!where.empty()) line.verb.append(" ").append(where);
    return line;
}

void append_counts(Line& line, uint64_t additions, uint64_t deletions, const Theme& theme) {
    // 3 and 2 give " +3/-2", 0 and 2 give " -2", and two zeros add nothing. The blank before a
    // deletion is there only when no addition precedes it.
    if (additions) append(line, fmt::format(" +{}", additions), theme.added_marker);
    if (additions && deletions) append(line, "/", quiet(theme.dim));
    if (deletions) append(line, fmt::format("{}-{}", additions ? "" : " ", deletions), theme.removed_marker);
}

bool answer_rows(const ToolCard& card, int columns, const Theme& theme, std::vector<Line>& rows) {
    // False tells the caller to show the call like any other. All the checks come before the first
    // row is added, so nothing is left behind in `rows` then.
    if (card.call.name != "ask_user_question" || card.stage != Stage::completed || !card.result) return false;
    auto answers = json::Document::parse(card.result->output);
    if (!answers || !answers->root().is(json::Kind::array) || answers->root().size() == 0) return false;
    int number = 0;
    for (json::Value each : answers->root().items()) {
        // The indent is as wide as the label, so it grows with the number: "  9) " takes five
        // columns and "  10) " six. The answer begins under its question's text.
        const std::string label = fmt::format("  {}) ", ++number);
        const Line indent{{std::string(label.size(), ' '), {}, {}}};
        wrap(inline_markdown(each["question"].text(), theme),
             {.columns = columns, .first = {{label, quiet(theme.dim), {}}}, .rest = indent}, rows);
        wrap({{printable(each["answer"].text(), Keep::lines_and_tabs), theme.accent, {}}},
             {.columns = columns, .first = indent, .rest = indent}, rows);
    }
    return true;
}

bool ToolCard::failed() const {
    if (stage == Stage::failed) return true;
    // A command can be completed as a call and still have failed as a process. Stopping one is
    // exempt, since the signal that ends it is then what was asked for.
    const auto& process = result ? result->process : std::nullopt;
    return stage == Stage::completed && process && is_command(call) && subject.action != "stop" &&
           call_ended_badly(*process);
}

bool ToolCard::goes_on() const {
    constexpr size_t kHead = 200;  // of the answer, before what it printed
    // A running command is known by its state field. Looking at the first 200 bytes only keeps the
    // same words in a command's own output, further on, from counting.
    return stage == Stage::completed && result && !result->process && is_command(call) &&
           std::string_view(result->output).substr(0, kHead).contains(R"("state":"running")");
}

void ToolCard::take(const agent::ToolActivity& activity, const std::string& workspace_root) {
    // The first final stage stands: activities that arrive after it change nothing.
    if (ended()) return;
    stage = activity.stage;
    placement = activity.placement;
    // Any stage after the announcement lifts the hold, and nothing here sets it again.
    held &= stage == Stage::announced;
    // A call that is only closed comes without its arguments: it keeps what it was called.
    if (title.empty() || activity.call.arguments_json != "{}" || activity.result) {
        if (!activity.title.empty()) title = activity.title;
        if (!activity.call.name.empty()) call = activity.call;
        // Subject and file are derived from the call, so they are made anew whenever it may have
        // changed.
        subject = tools::subject_of(call);
        file = file_of(call, workspace_root);
    }
    // Progress rewrites the title, so the headline says what the tool is doing now. Texts of other
    // stages go to `text`, where an empty one clears the last.
    if (activity.stage == Stage::progress && !activity.text.empty())
        title = printable(activity.text);
    else
        text = printable(activity.text);
    if (activity.result) {
        result = activity.result;
        // This comes after subject_of, which would otherwise replace it.
        if (!result->opened_target.empty()) subject.source = result->opened_target;
        // If output has already reached the card, a handle to stored output doesn't mark it as
        // cut.
        output_cut = !result->output_handle.empty() && output.empty();
        figures = web_figures(*result);
    }
    if (ended()) output.finish();
}

ToolCard stored_card(const ToolCall& call, std::shared_ptr<const ToolResult> result, std::string title,
                     const std::string& workspace_root) {
    ToolCard card{
        .call = call, .title = std::move(title), .text = {}, .result = std::move(result), .output = {}};
    // The result must not be null: unlike a live card, a stored one can't do without it.
    const ToolResult& end = *card.result;
    card.subject = tools::subject_of(call);
    card.subject.source = end.opened_target;
    card.file = file_of(call, workspace_root);
    // A first guess from the result alone. The refusals and cancellations below refine it, and the
    // last that fits wins.
    card.stage = end.failed ? Stage::failed : Stage::completed;
    card.output_cut = !end.output_handle.empty() || !end.command_replay.handle.empty();
    if (is_command(call) && end.output.starts_with('{')) {
        // A JSON answer that doesn't parse leaves the output empty, and the older form isn't tried
        // on it.
        if (auto document = json::Document::parse(end.output))
            card.output.write((*document)["output_delta"].text(), false);
    } else if (const auto old = is_command(call) ? read_process_text(end.output) : std::nullopt) {
        // The old form kept the streams apart, so the errors follow all of the output whatever
        // order they were printed in.
        card.output.write(old->output, false);
        card.output.write(old->errors, true);
    }
    if (const auto refused = end.failed ? tools::recorded_refusal(end.output) : std::nullopt) {
        card.stage = Stage::denied;
        card.text = policy::outcome_words(*refused, call.name).card;
    } else if (end.failed && !conversation::refusal_in(end.output).empty()) {
        card.stage = Stage::denied;  // by a hook, say
        card.text = "Denied";
    }
    // Checked after the refusals, so a call that never ran is shown as not executed even if its
    // text also reads like a refusal.
    if (const bool idle = tools::was_not_executed(end); idle || tools::was_cancelled(end)) {
        card.stage = Stage::cancelled;
        card.text = idle ? "Not executed" : "Cancelled";
        // Such a call was put off rather than cancelled, and replaces the stage that was just set.
        if (end.output.starts_with("Scoped project instructions were added")) {
            card.stage = Stage::deferred;
            card.text = "Reading project instructions before continuing:";
        }
    }
    card.output.finish();
    return card;
}

// What a tool that is no command answered.
static std::string_view answer_text(const ToolCard& card) {
    const ToolResult* result = card.result.get();
    // Nothing is returned where other rows already show the result: a command's output, or the
    // diff of a completed change.
    if (!result || !card.output.empty() || (result->file && card.stage == Stage::completed)) return {};
    if (is_command(card.call) && (card.call.name == "shell" || read_process_text(result->output)))
        return {};  // it printed nothing
    // The whole answer, once it was read back, goes before the shortened one in the result.
    if (card.whole_output) return without_frame(*card.whole_output);
    return without_frame(result->display_output.empty() ? result->output : result->display_output);
}

// Output that was printed is divided by lines, other answers by bytes.
constexpr size_t kPieceLines = 1000, kPieceBytes = 64 << 10;

// Where a piece of a text begins: behind a line feed, or within a line that is longer than a piece.
static size_t piece_start(std::string_view text, size_t piece) {
    // Piece 1 aims at byte 65536. With the next line feed at 65600 it starts at 65601; with none
    // in the following 64 KiB it starts at 65536, or a little before so as not to split a
    // character. The end of one piece is found as the start of the next.
    const size_t at = piece * kPieceBytes;
    if (piece == 0 || at >= text.size()) return std::min(at, text.size());
    const size_t feed = text.substr(at, kPieceBytes).find('\n');
    return feed == text.npos ? utf8_prefix(text, at).size() : at + feed + 1;
}

size_t tool_pieces(const ToolCard& card) {
    const size_t lines = card.output.lines();
    // 2500 lines make (2500 + 999) / 1000 = 3 pieces, and exactly 1000 make one.
    if (lines > 0) return (lines + kPieceLines - 1) / kPieceLines;
    // Never less than one piece, because the headline belongs to piece 0 and has to appear for an
    // empty answer too.
    return std::max<size_t>((answer_text(card).size() + kPieceBytes - 1) / kPieceBytes, 1);
}

void tool_rows(const ToolCard& card, size_t piece, std::string_view time, int columns, const Theme& theme,
               std::vector<Line>& rows) {
    if (columns <= 0) return;
    // Headline, arguments and time stand above the first piece only.
    if (piece == 0) {
        headline_rows(card, columns, theme, rows);
        // Questions with their answers say everything about such a call, so its arguments and raw
        // JSON are left out.
        if (answer_rows(card, columns, theme, rows)) return;
        argument_rows(card, columns, theme, rows);
        if (!time.empty()) detail_row(time, columns, theme, rows);
    }
    const ToolResult* result = card.result.get();
    if (result && result->file && card.stage == Stage::completed) {
        const auto& file = *result->file;
        // The lines prepared for review are preferred to the plain ones where the change has them.
        diff_rows(file.review_lines ? *file.review_lines : file.lines, columns, theme, rows);
        return;
    }
    // How the process ended and the notes below belong under the last piece, not between pieces.
    const bool last = piece + 1 == tool_pieces(card);
    card.output.rows(piece * kPieceLines, (piece + 1) * kPieceLines, columns, theme, rows);
    if (last)
        card.output.end_rows(
            columns, result && result->process ? process_row(*result->process) : std::string(), theme, rows);
    auto answer = [&](std::string_view text) {
        // One final line feed is dropped, as it would leave an empty row; further ones are kept.
        if (text.ends_with('\n')) text.remove_suffix(1);
        if (!text.empty())
            wrap({{printable(text, Keep::lines_and_tabs), quiet(theme.dim), {}}},
                 {.columns = columns, .first = {{"  ", {}, {}}}, .rest = {{"  ", {}, {}}}}, rows);
    };
    if (!last) {
        std::string_view text = answer_text(card);
        const size_t start = piece_start(text, piece), end = piece_start(text, piece + 1);
        // For printed output answer_text is empty, so this adds nothing to the rows above.
        return answer(text.substr(start, end - start));
    }
    if (is_command(card.call) && !card.ended() && card.stage != Stage::announced)
        detail_row("… full output available when command finishes", columns, theme, rows);
    if (card.output_lost)
        detail_row(is_command(card.call) ? "… full output unavailable" : "Full saved result unavailable.",
                   columns, theme, rows);
    if (!result || !card.output.empty()) return;
    const std::string advice = conversation::review_advice(result->output);
    // The review's advice stands in for the raw answer that contains it.
    if (!advice.empty()) return answer(advice);
    const std::string_view text = answer_text(card);
    answer(text.substr(piece_start(text, piece)));
}

}  // namespace zelk::tui
