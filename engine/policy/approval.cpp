/*
 * Prepares what a person is shown when an action needs their yes, and works out what "always"
 * would grant. The grants come first: the label of "always" and the sentence about the opened
 * folder both depend on whether there are any, so that neither offers what can't be granted.
 * Previews are built apart from that, from the action's details, with long texts cut to a length
 * that can be shown.
 */
#include "engine/policy/approval.h"

#include <fmt/format.h>

#include "base/contains.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/json/json.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/utf8.h"
#include "engine/conversation/asked_sentences.h"
#include "engine/policy/each_time.h"
#include "engine/policy/outcomes.h"
#include "engine/policy/risk_note.h"
#include "engine/policy/rules.h"

namespace zelk::policy {
namespace {

using Run = CommandAction::Run;

constexpr size_t kLongestLine = 4096;

std::string one_line_of(std::string_view text, size_t bytes = kLongestLine) {
    // White space is collapsed before the cut, so runs of it don't use up the room. The copy is
    // made in the same expression because the prefix is only a view of the collapsed text.
    return std::string(utf8_prefix(collapse_white_space(text), bytes));
}

std::string until_clause(const CommandAction& run) {
    // Begins with a space and is empty without a pattern, so that it can be put into a sentence as
    // it is.
    return run.until.empty() ? std::string()
                             : fmt::format(" until a line matches \"{}\"", one_line_of(run.until, 64));
}

ApprovalPreview command_preview(const CommandAction& run) {
    ApprovalPreview preview;
    // With "5m" and the pattern "done" the scheduled text reads: Runs every 5m until a line
    // matches "done", or until it is stopped. Without a pattern the clause is empty and a plain "
    // until" takes the place of ", or until".
    const std::string until = until_clause(run);
    if (run.run == Run::monitor_stream) {
        preview.header = "monitor.stream " + one_line_of(run.command);
        preview.description =
            fmt::format("Runs in the background as a monitor{}{} it ends, is stopped, or reaches 100 events.",
                        until, until.empty() ? " until" : ", or until");
    } else if (run.run == Run::monitor_scheduled) {
        preview.header = fmt::format("monitor.scheduled {} {}", run.every, one_line_of(run.command));
        preview.description = fmt::format("Runs every {}{}{} it is stopped, ends, or reaches 100 events.",
                                          run.every, until, until.empty() ? " until" : ", or until");
    } else {
        // The cut is at 120 bytes at most; comparing the lengths tells whether the dots are
        // needed.
        std::string_view shown = utf8_prefix(run.command, 120);
        preview.header =
            fmt::format("shell.run {}{}", shown, shown.size() < run.command.text().size() ? "..." : "");
        if (const Phrase note = risk_note(run.command); !note.empty())
            preview.header += fmt::format(" ({})", note.english);
    }
    return preview;
}

// What "always" opens for a change of one file.
std::string_view opened_folder(const FileMutation& change) {
    // A reference, since the returned view may point into it; the view is good as long as the
    // change is. With the root /w, the file /w/src/a.cpp opens /w, while /etc/x/a.conf opens only
    // /etc/x.
    const std::string& root = change.workspace_root;
    return is_inside(change.path, root) ? std::string_view(root) : parent_path(change.path);
}

std::string always_label(const Action& action) {
    // An empty label means that "always" isn't offered.
    if (grants_for_session(action).empty()) return {};
    if (std::holds_alternative<McpIdentity>(action.detail)) return "Allow this MCP tool for this session";
    if (auto* change = std::get_if<FileMutation>(&action.detail)) {
        std::string label = change->unchanged ? "Reveal + allow " : "Apply + allow ";
        if (is_inside(change->path, change->workspace_root))
            return label + "workspace file access for this session";
        return label + "file changes under " + std::string(parent_path(change->path)) + " for this session";
    }
    std::string_view what = "request";
    // The conditions aren't exclusive: a later match replaces an earlier one, and "request"
    // remains if none fits.
    if (action.kind == "bash") what = "exact command";
    if (std::holds_alternative<TypedInput>(action.detail)) what = "terminal";
    if (action.kind == "monitor:stream") what = "monitor command";
    if (action.kind.starts_with("monitor:scheduled:")) what = "scheduled command";
    if (action.kind.starts_with("monitor:reminder:")) what = "reminder";
    return "Yes, and don't ask again for this " + std::string(what);
}

}  // namespace

ApprovalRequest approval_request(Action action, const Verdict& verdict) {
    ApprovalRequest request{
        .reason = verdict.message, .takes_note = true, .asked_by_rule = verdict.asked_by_rule};
    // These won't be different the next time.
    using enum ReviewOutcomeCode;
    constexpr ReviewOutcomeCode kLasting[] = {reviewer_unconfigured, transport_unconfigured,
                                              turn_review_budget_exhausted, routing_restricted};
    // True only if there was a review code and it isn't one of the lasting ones; a verdict without
    // a code is no failed review.
    request.review_failed = verdict.review && !contains(kLasting, *verdict.review);
    request.always_label = always_label(action);
    if (auto* run = std::get_if<CommandAction>(&action.detail))
        if (const Phrase note = risk_note(run->command); !note.empty())
            request.notes.emplace_back(note.english);
    // Moved last: the label and the risk note above still read the action.
    request.action = std::move(action);
    return request;
}

ApprovalPreview approval_preview(const Action& action, std::string_view title) {
    if (auto* run = std::get_if<CommandAction>(&action.detail)) return command_preview(*run);
    if (auto* typed = std::get_if<TypedInput>(&action.detail))
        return {.header = "shell.interact " + cut_printable(typed->text, 120), .description = {}};
    ApprovalPreview preview{.header = std::string(title)};
    if (action.kind.starts_with("monitor:reminder:")) {
        auto arguments = json::Document::parse(action.arguments_json);
        // Arguments that can't be parsed, or that have no interval, leave the preview with the
        // title alone.
        if (!arguments) return preview;
        // A view, so it is used while the parsed document still lives.
        std::string_view every = trim((*arguments)["every"].text());
        if (every.empty()) return preview;
        preview.header = "monitor.reminder " + one_line_of((*arguments)["prompt"].text());
        preview.description =
            fmt::format("Sends this reminder every {} until it is stopped or reaches 100 events.", every);
    }
    return preview;
}

std::vector<Grant> grants_for_session(const Action& action) {
    std::vector<Grant> grants;
    // Asked before any grant is made: an action that needs a yes each time gets none, whatever its
    // targets are.
    if (needs_each_yes(action)) return {};
    if (auto* change = std::get_if<FileMutation>(&action.detail)) {
        // A yes to a change of a file opens its folder for reading as well, so each change makes
        // two grants.
        for (std::string_view kind : {"edit", "read"})
            grants.push_back(grant_below(kind, opened_folder(*change)));
    } else {
        for (const std::string& target : action.targets) grants.push_back(grant_for(action, target));
    }
    for (const Action& other : action.more) {
        std::vector<Grant> more = grants_for_session(other);
        // All or nothing: if one further part can't be granted, the whole call can't, or it would
        // ask again in spite of "always". A file change with a further command of two targets
        // gives 2 + 2 = 4 grants; if that command has no targets, the result is empty.
        if (more.empty()) return {};
        std::ranges::move(more, std::back_inserter(grants));
    }
    return grants;
}

std::string session_scope(const Action& action) {
    const auto* change = std::get_if<FileMutation>(&action.detail);
    if (!change || grants_for_session(action).empty()) return {};
    // Names the folder from the same function that the grants are made with, so what the person
    // reads is what is opened.
    return translate(conversation::kOpensFolder, {{"folder", opened_folder(*change)}});
}

}  // namespace zelk::policy
