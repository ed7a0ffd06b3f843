#include "engine/tui/activity/tool_card.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/error_words.h"
#include "base/files/path.h"
#include "base/json/json.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/tui/render/code_rows.h"
#include "engine/tui/render/diff_rows.h"
#include "engine/tui/render/inline_markdown.h"
#include "engine/tui/render/notice_rows.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"

namespace zelk::tui {
namespace {

using Stage = ToolCard::Stage;

constexpr int kOutputRows = 5;
constexpr size_t kMostReasonBytes = 120;
constexpr std::string_view kAsk = " · What can zelk do differently?";

bool is_command(const ToolCall& call) { return call.name == "shell" || call.name == "run_command"; }

// Failed calls say what they couldn't do.
std::string_view failure_verb(std::string_view tool) {
    struct Verb {
        std::string_view tool, verb;
    };
    constexpr Verb kVerbs[] = {
        {"read_file", "read"},        {"read_tool_result", "read"}, {"write_file", "write"},
        {"edit_file", "edit"},        {"glob_files", "match"},      {"grep_files", "search"},
        {"web_fetch", "fetch"},       {"web_search", "search"},     {"vision", "inspect"},
        {"install_skill", "install"}, {"ask_user_question", "ask"}};
    auto found = std::ranges::find(kVerbs, tool, &Verb::tool);
    return found == std::end(kVerbs) ? "run" : found->verb;
}

std::string process_words(const ActionEnd& end) {
    switch (end.kind) {
        case ActionEnd::Kind::exit_code: return end.value ? fmt::format("Exited {}", end.value) : "Ran";
        case ActionEnd::Kind::signal: return fmt::format("Signaled {}", end.value);
        case ActionEnd::Kind::timed_out: return "Timed out";
        case ActionEnd::Kind::output_capture_failed: return "Output capture failed";
        default: return {};
    }
}

std::string process_row(const ActionEnd& end) {
    switch (end.kind) {
        case ActionEnd::Kind::exit_code: return end.value ? fmt::format("exit code {}", end.value) : "";
        case ActionEnd::Kind::signal: return fmt::format("signal {}", end.value);
        case ActionEnd::Kind::timed_out: return "timed out";
        case ActionEnd::Kind::output_capture_failed: return "output capture failed";
        default: return {};
    }
}

// Why a call failed, in a sentence of one line.
std::string failure_reason(const ToolResult& result) {
    std::string text = result.display_output.empty() ? result.output : result.display_output;
    if (text.starts_with('{')) {
        auto document = json::Document::parse(text);
        if (!document) return {};
        json::Value error = document->root()["error"], message = error["message"];
        if (!message) message = error.is(json::Kind::string) ? error : document->root()["message"];
        text = message.text();
        // "read_file failed" says nothing that the row doesn't; the error's name does.
        if (auto name = error["details"]["error"].string(); name && text == result.tool_name + " failed")
            text = error_notice(*name);
    }
    std::string line = collapse_white_space(std::string_view(text).substr(0, 4096));
    if (const std::string prefix = result.tool_name + " failed: "; line.starts_with(prefix))
        line.erase(0, prefix.size());
    for (size_t i = 0; i + 1 < line.size(); ++i)
        if (std::string_view(".!?").contains(line[i]) && line[i + 1] == ' ') line.resize(i);
    while (line.ends_with('.')) line.pop_back();
    return cut_printable(line, kMostReasonBytes);
}

// A file's link opens it with whatever program the desktop has for it: nothing that would run.
bool is_linkable(std::string_view name) {
    constexpr std::string_view kRun[] = {".app",         ".command", ".tool",    ".terminal", ".workflow",
                                         ".action",      ".pkg",     ".mpkg",    ".scpt",     ".scptd",
                                         ".applescript", ".jar",     ".fileloc", ".inetloc",  ".webloc",
                                         ".prefpane",    ".saver",   ".kext"};
    const size_t dot = name.rfind('.');
    return dot != std::string_view::npos && dot > 0 &&
           std::ranges::find(kRun, lower_ascii(name.substr(dot))) == std::end(kRun);
}

std::optional<CardFile> file_of(const ToolCall& call, const std::string& workspace_root) {
    if (call.name != "read_file" && call.name != "write_file" && call.name != "edit_file") return {};
    auto arguments = json::Document::parse(call.arguments_json);
    if (!arguments) return {};
    const std::string path(without_trailing_slashes((*arguments)["path"].text()));
    const std::string_view name = file_name(path);
    if (name.empty()) return {};
    CardFile file{.name = printable(name), .link = {}, .lines = {}};
    const std::string whole = path.starts_with('/') ? path : join_path(workspace_root, path);
    if (is_linkable(name) && !whole.contains('\\')) file.link = file_url(whole);
    const int64_t first = (*arguments)["start_line"].integer().value_or(0);
    const int64_t count = (*arguments)["line_count"].integer().value_or(0);
    if (call.name == "read_file" && (first > 1 || count > 0)) {
        file.lines = fmt::format(" L{}", std::max<int64_t>(first, 1));
        file.lines += count > 0 ? fmt::format("-{}", std::max<int64_t>(first, 1) + count - 1) : "+";
    }
    return file;
}

struct Headline {
    std::string_view sign = "●";
    Style look;  // of the sign
    std::string verb, subject, reason;
};

Headline headline(const ToolCard& card, const Theme& theme) {
    const size_t blank = card.title.find(' ');
    Headline line{.look = card.ended() ? quiet(theme.dim) : theme.accent,
                  .verb = card.title.substr(0, blank),
                  .subject = blank == std::string::npos ? "" : card.title.substr(blank + 1),
                  .reason = {}};
    switch (card.stage) {
        case Stage::completed: line.look = theme.success; break;
        case Stage::denied: line.sign = "⊘"; break;
        case Stage::cancelled: line.sign = "▪"; break;
        case Stage::failed: line.look = theme.error; break;
        case Stage::deferred: line.sign = "↻"; break;
        default: return line;
    }
    if (!card.text.empty() && card.text != "Failed") {
        line.verb = card.text;
        // A whole sentence stands for itself.
        if (card.text.contains(card.call.name)) line.subject.clear();
        return line;
    }
    if (card.result && card.result->process && is_command(card.call)) {
        line.verb = process_words(*card.result->process);
    } else if (card.stage == Stage::failed) {
        line.verb = fmt::format("Couldn't {}", failure_verb(card.call.name));
        if (card.result) line.reason = failure_reason(*card.result);
    }
    return line;
}

void append_counts(Line& line, const CommittedFilePresentation& file, const Theme& theme) {
    if (file.additions) append(line, fmt::format(" +{}", file.additions), theme.added_marker);
    if (file.additions && file.deletions) append(line, " /", quiet(theme.dim));
    if (file.deletions) append(line, fmt::format(" -{}", file.deletions), theme.removed_marker);
}

// At most two rows unless all is to be seen.
void headline_rows(const ToolCard& card, int columns, const Theme& theme, bool full,
                   std::vector<Line>& rows) {
    const Headline head = headline(card, theme);
    Line line;
    append(line, std::string(head.sign), head.look);
    append(line, " " + head.verb, theme.text);
    if (card.file && !full && !head.subject.empty()) {
        append(line, " ", theme.text);
        append(line, card.file->name, theme.text, card.file->link);
        append(line, card.file->lines, quiet(theme.dim));
    } else if (!head.subject.empty()) {
        append(line, " ", theme.text);
        const CodeLanguage* shell = is_command(card.call) ? find_code_language("sh") : nullptr;
        for (const Span& span : coloured_code(head.subject, shell, theme, theme.text))
            append(line, span.text, span.style);
    }
    if (card.result && card.result->file && card.stage == Stage::completed)
        append_counts(line, *card.result->file, theme);
    if (!head.reason.empty()) append(line, ": " + head.reason, quiet(theme.dim));
    if (card.asks_back) append(line, kAsk, quiet(theme.dim));

    std::vector<Line> wrapped;
    wrap(line, {.columns = columns, .rest = {{columns >= 6 ? "  " : "", {}, {}}}}, wrapped);
    if (!full && wrapped.size() > 2) {
        wrapped.resize(2);
        Line& last = wrapped[1];
        last = fit_line(std::move(last), columns - 1);
        if (last.empty() || !last.back().text.ends_with("…")) append(last, "…", theme.text);
    }
    std::ranges::move(wrapped, std::back_inserter(rows));
}

// The person's answers to the model's questions.
bool answer_rows(const ToolCard& card, int columns, const Theme& theme, std::vector<Line>& rows) {
    if (card.call.name != "ask_user_question" || card.stage != Stage::completed || !card.result) return false;
    auto answers = json::Document::parse(card.result->output);
    if (!answers || !answers->root().is(json::Kind::array) || answers->root().size() == 0) return false;
    int number = 0;
    for (json::Value each : answers->root().items()) {
        const std::string label = fmt::format("  {}) ", ++number);
        const Line indent{{std::string(label.size(), ' '), {}, {}}};
        wrap(inline_markdown(each["question"].text(), theme),
             {.columns = columns, .first = {{label, quiet(theme.dim), {}}}, .rest = indent}, rows);
        wrap({{printable(each["answer"].text(), Keep::lines_and_tabs), theme.accent, {}}},
             {.columns = columns, .first = indent, .rest = indent}, rows);
    }
    return true;
}

// What a file tool answered without the frame that the model sees around it.
std::string_view without_frame(std::string_view text) {
    if (text.starts_with("<path>"))
        if (size_t end = text.find("</path>"); end != text.npos) text = trim(text.substr(end + 7), "\r\n");
    if (text.starts_with("<content>") && text.ends_with("</content>"))
        text = trim(text.substr(9, text.size() - 19), "\r\n");
    return text;
}

}  // namespace

void ToolCard::take(const agent::ToolActivity& activity, const std::string& workspace_root) {
    if (ended()) return;
    stage = activity.stage;
    // A call that is only closed comes without its arguments: it keeps what it was called.
    if (title.empty() || activity.call.arguments_json != "{}") {
        if (!activity.title.empty()) title = activity.title;
        if (!activity.call.name.empty()) call = activity.call;
        file = file_of(call, workspace_root);
    }
    if (activity.stage == Stage::progress && !activity.text.empty())
        title = printable(activity.text);
    else
        text = printable(activity.text);
    if (activity.result) result = activity.result;
    if (ended()) output.finish();
}

ToolCard stored_card(const ToolCall& call, std::shared_ptr<const ToolResult> result, std::string title,
                     const std::string& workspace_root) {
    ToolCard card{
        .call = call, .title = std::move(title), .text = {}, .result = std::move(result), .output = {}};
    const ToolResult& end = *card.result;
    card.file = file_of(call, workspace_root);
    card.stage = end.failed ? Stage::failed : Stage::completed;
    if (end.output.starts_with('{')) {
        if (auto document = json::Document::parse(end.output)) {
            if (is_command(call)) card.output.write(document->root()["output_delta"].text(), false);
            const json::Value error = document->root()["error"];
            if (end.failed && (error["held"].boolean() || error["denied"].boolean())) {
                card.stage = Stage::denied;
                card.text = "Denied";
            }
        }
    }
    if (end.failed && (end.output == "Cancelled" || end.output == "Not executed")) {
        card.stage = Stage::cancelled;
        card.text = end.output;
    }
    card.output.finish();
    return card;
}

bool is_read(const ToolCard& card) {
    return card.call.name == "read_file" && card.file && card.text.empty() && card.stage <= Stage::completed;
}

void read_rows(std::span<const ToolCard* const> cards, int columns, const Theme& theme,
               std::vector<Line>& rows) {
    const ToolCard* speaks = cards.back();
    std::vector<const CardFile*> files;
    for (const ToolCard* card : cards) {
        if (!card->ended()) speaks = card;
        const CardFile& file = *card->file;
        std::erase_if(files, [&](auto* old) { return old->name == file.name && old->link == file.link; });
        files.push_back(&file);
    }
    const Headline head = headline(*speaks, theme);
    Line line;
    append(line, std::string(head.sign), head.look);
    append(line, " " + head.verb + " ", theme.text);

    size_t from = files.size() - 1;
    int used = line_width(line) + display_width(files[from]->name);
    for (; from > 0; --from) {
        const int hidden = from > 1 ? static_cast<int>(fmt::formatted_size("+{}, ", from - 1)) : 0;
        used += display_width(files[from - 1]->name) + 2;
        if (used + hidden > columns - 2) break;
    }
    if (from > 0) append(line, fmt::format("+{}, ", from), quiet(theme.dim));
    for (size_t i = from; i < files.size(); ++i) {
        if (i > from) append(line, ", ", theme.text);
        append(line, files[i]->name, theme.text, files[i]->link);
    }
    if (files.size() == 1) append(line, fmt::format(" · {} parts", cards.size()), quiet(theme.dim));
    rows.push_back(fit_line(std::move(line), columns));
}

void tool_rows(const ToolCard& card, int columns, const Theme& theme, bool full, std::vector<Line>& rows) {
    if (columns <= 0 || answer_rows(card, columns, theme, rows)) return;
    headline_rows(card, columns, theme, full, rows);
    const ToolResult* result = card.result.get();
    if (result && result->file && card.stage == Stage::completed) {
        const auto& file = *result->file;
        diff_rows(full && file.review_lines ? *file.review_lines : file.lines, columns, theme, rows);
        return;
    }
    const std::string end = result && result->process ? process_row(*result->process) : std::string();
    card.output.rows(columns, full ? INT32_MAX : kOutputRows - !end.empty(), end, theme, rows);
    if (full && result && card.output.empty() && !result->output.empty() && card.call.name != "shell")
        wrap({{printable(
                   without_frame(result->display_output.empty() ? result->output : result->display_output),
                   Keep::lines_and_tabs),
               quiet(theme.dim),
               {}}},
             {.columns = columns, .first = {{"  ", {}, {}}}, .rest = {{"  ", {}, {}}}}, rows);
}

}  // namespace zelk::tui
