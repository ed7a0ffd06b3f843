/*
 * Turns an action into the labelled parts a person reads before saying yes, in the order they are
 * shown. asked_parts runs add_own over the action and those in its `more`; add_own picks the parts
 * by the kind of detail and answers whether they say everything. If one answer is no, or a client
 * runs the tool, the tool's name and raw arguments follow at the end. Text from outside is made
 * printable before it becomes a part.
 */
#include "engine/policy/asked_parts.h"

#include <algorithm>

#include "base/contains.h"
#include "base/files/file.h"
#include "base/files/resolve_path.h"
#include "base/json/json.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/conversation/asked_sentences.h"
#include "engine/policy/approval.h"

namespace zelk::policy {
namespace {

using conversation::AskedParts;
using Part = conversation::AskedPart::Kind;

// A run of 80 characters is still shown as it is; the 81st turns it into a count.
constexpr size_t kMostBlanks = 80;  // side by side
// Three line ends are two empty lines, which stay; a fourth makes the run a remark.
constexpr size_t kMostLineEnds = 3;

// Splits a text into parts of one kind, with a remark in place of each long run of blanks. The
// text is escaped first, so the counting sees what will be shown; `rest` is a view into `safe`.
void add(AskedParts& parts, Part kind, std::string_view text, Keep keep = Keep::lines_and_tabs) {
    const std::string safe = printable(text, keep);
    std::string_view rest = safe;
    for (size_t at = 0; at < rest.size();) {
        const BlankRun blanks = blanks_at(rest, at);
        const std::string_view run = rest.substr(at, blanks.bytes);
        const auto line_ends = static_cast<size_t>(std::ranges::count(run, '\n'));
        const bool lines = line_ends > kMostLineEnds;
        if (!lines && blanks.characters <= kMostBlanks) {
            // Where no blank stands the run is empty, so a step of at least one byte keeps the
            // loop moving.
            at += std::max<size_t>(run.size(), 1);
            continue;
        }
        // A text that begins with a long run gets no empty part before the remark.
        if (at > 0) parts.push_back({kind, std::string(rest.substr(0, at))});
        // The first line end only closes the line before it, so 40 line ends are told as 39 empty
        // lines.
        parts.push_back(
            {Part::remark, translate(lines ? conversation::kEmptyLines : conversation::kBlanks,
                                     {{"n", std::to_string(lines ? line_ends - 1 : blanks.characters)}})});
        rest.remove_prefix(at + (lines ? run.rfind('\n') + 1 : run.size()));  // a line keeps its indentation
        at = 0;
    }
    if (!rest.empty()) parts.push_back({kind, std::string(rest)});
}

// Which shell will read the command.
std::string shell_remark(const CommandAction& run) {
    // The placement is asked first: in a hosted sandbox the path of the shell here says nothing.
    if (run.placement == CommandAction::Placement::remote)
        return "# runs in this repository's hosted sandbox";
    if (run.placement == CommandAction::Placement::isolated)
        return "# runs in a hosted sandbox of its own (" +
               (run.placement_profile.empty() ? "default" : printable(run.placement_profile)) + ")";
    const bool clean = run.env == CommandAction::Env::clean, typed = run.run == CommandAction::Run::tty;
    return translate(clean   ? typed ? conversation::kCleanTerminal : conversation::kCleanShell
                     : typed ? conversation::kYourTerminal
                             : conversation::kYourShell,
                     {{"shell", printable(run.shell_path)}});
}

// Lines made for review win once they are set, even if there are none. The reference points into
// `change`, which must outlive it.
const std::vector<DiffLine>& lines_of(const CommittedFilePresentation& change) {
    return change.review_lines ? *change.review_lines : change.lines;
}

void add_rows(AskedParts& parts, const std::vector<DiffLine>& lines) {
    std::string rows;
    for (const DiffLine& line : lines) {
        // Indexed by the kind's number, so a new kind of line needs its sign here, in the same
        // place as in the enum.
        constexpr char kSigns[] = {' ', '+', '-', '@', '@'};  // in the order of the kinds
        if (!rows.empty()) rows += '\n';
        rows += kSigns[static_cast<size_t>(line.kind)];
        std::string text = printable(line.text, Keep::lines_and_tabs);
        // A line end within a row would start another row with a sign of its own choosing: "a\n+b"
        // must stay the one row "a +b".
        std::ranges::replace(text, '\n', ' ');
        rows += text;
    }
    parts.push_back({Part::change, std::move(rows)});
}

void add_change(AskedParts& parts, const FileMutation& change) {
    const Phrase verb = change.unchanged ? conversation::kChecks
                        : change.edit    ? conversation::kEdits
                                         : conversation::kWrites;
    parts.push_back(
        {Part::subject,
         translate(verb, {{"file", printable(relative_to(change.workspace_root, change.path))}})});
    // Without a preview only the file is named; add_own then answers no, and the arguments are
    // shown as well.
    if (change.preview) add_rows(parts, lines_of(*change.preview));
}

// Of another agent's change only the place is known: then it is the file as it is now.
void add_unseen(AskedParts& parts, const UnseenChange& one) {
    constexpr size_t kMostBytes = 128 << 10;
    // Known lines are preferred. Else the file is read at the moment of asking, and its rows carry
    // the blank sign of an unchanged line.
    if (one.change && !lines_of(*one.change).empty()) return add_rows(parts, lines_of(*one.change));
    const auto text = read_file(one.path, kMostBytes);
    std::vector<DiffLine> lines;
    if (text)
        for (const std::string_view line : split(*text, '\n')) lines.push_back({.text = std::string(line)});
    else
        lines.push_back({.text = "It can't be shown.", .kind = DiffLine::Kind::notice});
    add_rows(parts, lines);
}

// Whether the parts say all of it; else the call's arguments do.
bool add_own(AskedParts& parts, const Action& action) {
    const std::string description = approval_preview(action, {}).description;
    if (auto* run = std::get_if<CommandAction>(&action.detail)) {
        if (run->env != CommandAction::Env::unset)  // else a client runs it, in its own way
            parts.push_back({Part::shell, shell_remark(*run)});
        add(parts, Part::command, run->command);
        for (const UnseenChange& one : run->unseen) {
            parts.push_back(
                {Part::remark, translate(conversation::kDecidedBy,
                                         {{"file", printable(relative_to(run->cwd, one.path))}})});
            add_unseen(parts, one);
        }
    } else if (auto* typed = std::get_if<TypedInput>(&action.detail)) {
        parts.push_back({Part::shell, printable(typed->command)});
        if (!typed->screen.empty()) parts.push_back({Part::screen, printable(typed->screen, Keep::lines)});
        // Nothing is kept unescaped here, since each key counts in what is typed: a carriage
        // return shows as \x0d.
        add(parts, Part::words, typed->text, Keep::nothing);
        return true;
    } else if (auto* change = std::get_if<FileMutation>(&action.detail)) {
        add_change(parts, *change);
        return change->preview != nullptr;
    } else if (action.kind.starts_with("monitor:reminder:")) {
        const auto arguments = json::Document::parse(action.arguments_json);
        // A prompt that can't be read out leaves the raw arguments to speak for the call.
        if (!arguments) return false;
        add(parts, Part::words, (*arguments)["prompt"].text());
    } else {
        // Links may lead elsewhere than the arguments say.
        for (const std::string& target : action.targets) {
            conversation::AskedPart place{Part::subject, printable(target)};
            // Arguments that say "link" don't tell where it leads, so the resolved path gets its
            // own line, once, even if another action in `more` has it too.
            if (target.starts_with('/') && !action.arguments_json.contains(target) && !contains(parts, place))
                parts.push_back(std::move(place));
        }
        return false;
    }
    if (!description.empty()) parts.push_back({Part::remark, printable(description)});
    return true;
}

}  // namespace

AskedParts asked_parts(const Action& action) {
    AskedParts parts;
    // add_own has to stand before the &&: behind it, a client's tool would skip it and lose its
    // parts.
    bool whole = add_own(parts, action) && !action.host_tool;  // a client may do more with the arguments
    // Unlike &&, &= runs add_own also after an earlier no, so no action's parts are dropped.
    for (const Action& other : action.more) whole &= add_own(parts, other);
    if (whole) return parts;
    parts.push_back({Part::subject, printable(action.tool)});
    if (!action.arguments_json.empty() && action.arguments_json != "{}")
        add(parts, Part::arguments, action.arguments_json);
    return parts;
}

}  // namespace zelk::policy
