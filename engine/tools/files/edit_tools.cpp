/*
 * Turns a call to write or edit a file into a change that is worked out first and written later.
 * Both tools parse their arguments into one kind of request and meet in prepare_run, which gives
 * back a refusal in words, a read-only run that reports a failed match, or a ChangeRun that owns
 * the prepared change. The action describes that change, and the run commits the same object.
 * After a successful commit the run tells the shared listeners, if there are any, so that later
 * calls can undo it or notice foreign changes.
 */
#include "engine/tools/files/edit_tools.h"

#include <fmt/format.h>

#include "base/error_words.h"
#include "base/files/resolve_path.h"
#include "base/text/display.h"
#include "engine/tools/answer.h"
#include "engine/tools/arguments.h"
#include "engine/tools/files/commit_change.h"
#include "engine/tools/files/seen_files.h"
#include "engine/tools/files/undo.h"
#include "engine/tools/paths.h"

namespace zelk::tools {
namespace {

// Holds for each string by itself: content, and the old_string and new_string of each edit. The
// refusals spell it out as 4 MiB and don't follow a change made here.
constexpr size_t kMaxText = 4 << 20;  // of what a call brings along
// Repeated in the refusal in read_edits and as maxItems in the schema of edit_file.
constexpr size_t kMaxEdits = 64;

// For every edit that doesn't fit a file elsewhere: which one, and whether it is found never or too often,
// would tell bit by bit what stands there.
constexpr std::string_view kMissElsewhere =
    "edit_file failed: old_string must be found in the file exactly once, or replace_all be true. Re-read "
    "the file to see its current contents; if the change is already applied, do not retry this edit.";

// Shared ownership, because the tool's prepare function and every run made by it hold a copy, and
// a run may outlast the tool. Either pointer may be null.
struct Listeners {
    std::shared_ptr<FileChanges> changes;
    std::shared_ptr<SeenFiles> seen;
};

// Binds one prepared change to one call. Action and change come in together and aren't altered
// before the commit, so what gets written is what action() told.
class ChangeRun final : public ToolRun {
public:
    ChangeRun(policy::Action action, PreparedChange change, Listeners who)
        : action_(std::move(action)), change_(std::move(change)), who_(std::move(who)) {}

    policy::Action action() const override { return action_; }

    Result<ToolOutput> run(const ToolContext& context) override {
        // The flag is set before anything else can fail, so a run that was cancelled or found the
        // file stale is used up as well. Trying again takes a new call with a new preview.
        if (std::exchange(ran_, true)) return failure("file mutation result contract is invalid");
        if (context.call_id != action_.call_id)
            return failure(describe(CommitFailure{.kind = CommitFailure::Kind::binding_mismatch}));
        // Has to come before the commit, which replaces the content that an undo needs. It stays
        // local until the commit has succeeded, so a failed change leaves nothing to undo.
        FileChanges::Old old = who_.changes ? FileChanges::read_old(change_) : std::nullopt;
        auto done = commit_change(change_, context.cancel ? *context.cancel : Cancel::never());
        if (!done) {
            ToolOutput failed = failure(describe(done.error()));
            // The model gets the general description; the particular cause, such as a reached
            // file-size limit, goes to the display for the person.
            if (!done.error().error.empty()) failed.result.display_output = error_notice(done.error().error);
            return failed;
        }
        const bool edit = action_.tool == "edit_file";
        // Both listeners are told before the test for an unchanged file, so they also hear of a
        // write that found its content already there.
        if (who_.changes) who_.changes->note(change_, std::move(old), context.session);
        // The flag keeps an edit from counting as knowledge of the whole file: if somebody else
        // changed it before, a later write_file is still refused until the file is read.
        if (who_.seen) who_.seen->wrote(change_, edit);

        // Reads the preview ahead of the unchanged test, so prepare_change has to supply one for
        // an unchanged file too.
        std::string path = cut_printable(change_.preview->path, kMaxPath);
        if (change_.unchanged)
            return answer(fmt::format("No changes to {}; it already contains the requested content", path));
        ToolOutput output =
            answer(fmt::format("{} {} ({} bytes)", edit ? "edited" : "wrote", path, change_.content.size()));
        // Only a real write gets here; the answer for an unchanged file carries neither the
        // preview nor the mark of side effects.
        output.result.file = change_.preview;
        output.side_effects = true;
        return output;
    }

private:
    policy::Action action_;
    PreparedChange change_;
    const Listeners who_;
    bool ran_ = false;
};

// Sorts what prepare_change found into three ends. Each one that yields a run fills in kind and
// targets of the action itself, since the shared part holds no more than the call's identity.
Result<Prepared> prepare_run(const ToolCall& call, const ToolContext& context, const ChangeRequest& request,
                             const Listeners& who) {
    if (request.path.size() > kMaxPath)
        return "file mutation preparation failed: path exceeds the preparation limit";
    auto prepared = TRY(prepare_change(context.workspace_root, request));
    policy::Action action{.call_id = call.id, .tool = call.name, .arguments_json = call.arguments_json};

    if (auto* refusal = std::get_if<ChangeRefusal>(&prepared)) {
        // What the file says instead, or that it doesn't say this, is for those who may read it: judged like
        // a read of the file. Nobody is asked about files elsewhere only to hear of a miss.
        if (refusal->path.empty()) return refusal->message;
        if (!is_inside(refusal->path, context.workspace_root)) return std::string(kMissElsewhere);
        // The refusal becomes the result of a run instead of being returned here, so that the
        // lines it quotes are handed out only once a read of this file has been allowed. The run
        // copies the text, as the refusal is gone by then.
        action.kind = "read";
        action.targets = rule_targets(context.workspace_root, request.path, refusal->path);
        action.read_only = true;
        return make_run(std::move(action),
                        [text = refusal->quoting.empty() ? refusal->message : refusal->quoting](
                            const ToolContext&) -> Result<ToolOutput> { return failure(text); });
    }
    auto& change = std::get<PreparedChange>(prepared);
    // Only whole writes are held back: an edit has to find its old_string in the present text and
    // leaves the rest alone. A change that happens after this point is caught by the commit as a
    // stale preimage.
    if (!request.edit && who.seen && who.seen->has_changed(change))
        return "write_file failed: this file has changed since you last read or wrote it, and writing it "
               "whole would undo that. Read it again with read_file, then write it with those changes in it.";
    action.kind = "edit";
    // Targets and detail are taken from the change before it is moved into the run below; the
    // order can't be turned around.
    action.targets = rule_targets(context.workspace_root, request.path, change.path);
    action.detail = describe_mutation(change, context.workspace_root, request.edit);
    return std::make_unique<ChangeRun>(std::move(action), std::move(change), who);
}

Result<Prepared> prepare_write(const ToolCall& call, const ToolContext& context, const Listeners& who) {
    Arguments arguments("write_file", call.arguments_json);
    ChangeRequest request;
    request.path = arguments.text("path");
    request.content = arguments.text("content");
    if (arguments.refusal()) return *arguments.refusal();
    if (request.content.size() > kMaxText)
        return "write_file failed: content exceeds the 4 MiB preparation limit";
    return prepare_run(call, context, request, who);
}

// Accepts both forms of the call and returns one list. On a refusal the list may be empty or hold
// a half-read entry, so the caller has to look at the refusal before using it.
std::vector<Edit> read_edits(Arguments& arguments) {
    json::Value list = arguments["edits"];
    bool single = !arguments["old_string"].text().empty();
    // An empty edits array beside a filled old_string counts as left out, and an empty old_string
    // beside a filled edits is ignored. With no edits at all the single form is read, so a missing
    // old_string is refused under its own name.
    if (!list || (single && list.is(json::Kind::array) && list.size() == 0))
        return {{arguments.text("old_string"), arguments.text("new_string"), arguments.flag("replace_all")}};
    if (single) {
        arguments.refuse(
            "edit_file takes either old_string and new_string, or edits, not both. Put every "
            "replacement in edits.");
        return {};
    }
    if (!list.is(json::Kind::array) || list.size() == 0)
        arguments.refuse_field("edits", "must be a non-empty array");
    else if (list.size() > kMaxEdits)
        arguments.refuse_field("edits", "supports at most 64 replacements per call");
    std::vector<Edit> edits;
    for (json::Value entry : list.items()) {
        // Also covers the refusals just above: with 65 entries, or after one bad entry, no further
        // entry is read.
        if (arguments.refusal()) break;
        if (!entry.is(json::Kind::object)) {
            arguments.refuse("edit_file each entry in \"edits\" must be an object");
            break;
        }
        Arguments inner = arguments.inner(entry);
        edits.push_back({inner.text("old_string"), inner.text("new_string"), inner.flag("replace_all")});
        // The entry has its own Arguments, whose refusal would be lost unless handed on to the
        // outer one.
        if (inner.refusal()) arguments.refuse(*inner.refusal());
    }
    return edits;
}

Result<Prepared> prepare_edit(const ToolCall& call, const ToolContext& context, const Listeners& who) {
    Arguments arguments("edit_file", call.arguments_json);
    ChangeRequest request{.edit = true};
    request.path = arguments.text("path");
    // Skipped after a bad path, so that the first mistake is the one reported.
    if (!arguments.refusal()) request.edits = read_edits(arguments);
    if (arguments.refusal()) return *arguments.refusal();
    for (const Edit& edit : request.edits) {
        if (edit.old_string.size() > kMaxText)
            return "edit_file failed: old_string exceeds the 4 MiB preparation limit";
        if (edit.new_string.size() > kMaxText)
            return "edit_file failed: new_string exceeds the 4 MiB preparation limit";
    }
    return prepare_run(call, context, request, who);
}

}  // namespace

// To let the undo and the check for foreign changes see the work of both tools, the same two
// listeners have to be given to both.
Tool write_file_tool(std::shared_ptr<FileChanges> changes, std::shared_ptr<SeenFiles> seen) {
    return {.definition = {.name = "write_file",
                           .description =
                               "Create a file, or overwrite one, with the complete content given. Write "
                               "complete, concise files cleanly in one call; only split truly huge files "
                               "if needed.",
                           .parameters = R"({"type":"object","properties":{"path":{"type":"string"},)"
                                         R"("content":{"type":"string"}},"required":["path","content"]})"},
            .verb_now = "Writing",
            .verb_done = "Wrote",
            .subject = "path",
            .noun = "file",
            .prepare = [who = Listeners{std::move(changes), std::move(seen)}](const ToolCall& call,
                                                                              const ToolContext& context) {
                return prepare_write(call, context, who);
            }};
}

// The schema can demand only path, since the rest depends on the form chosen; read_edits enforces
// that one form is complete and that they aren't mixed.
Tool edit_file_tool(std::shared_ptr<FileChanges> changes, std::shared_ptr<SeenFiles> seen) {
    return {.definition = {.name = "edit_file",
                           .description =
                               "Edit an existing file. Pass old_string and new_string for one replacement "
                               "(set replace_all=true to replace every match), or pass "
                               "edits=[{old_string, new_string}, ...] to apply several non-overlapping "
                               "replacements to the same file atomically in one call.",
                           .parameters =
                               R"({"type":"object","properties":{"path":{"type":"string"},)"
                               R"("old_string":{"type":"string"},"new_string":{"type":"string"},)"
                               R"("replace_all":{"type":"boolean"},"edits":{"type":"array","minItems":1,)"
                               R"("maxItems":64,"items":{"type":"object","properties":{)"
                               R"("old_string":{"type":"string"},"new_string":{"type":"string"},)"
                               R"("replace_all":{"type":"boolean"}},"additionalProperties":false,)"
                               R"("required":["old_string","new_string"]}}},"required":["path"]})"},
            .verb_now = "Editing",
            .verb_done = "Edited",
            .subject = "path",
            .noun = "file",
            .prepare = [who = Listeners{std::move(changes), std::move(seen)}](const ToolCall& call,
                                                                              const ToolContext& context) {
                return prepare_edit(call, context, who);
            }};
}

}  // namespace zelk::tools
