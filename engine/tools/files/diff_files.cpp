/*
 * Builds a read-only tool that answers with a unified diff between one workspace file and either a
 * second file or a text given in the call. Preparing checks the arguments, resolves the paths and
 * puts them into the action; the run reads the files' text later. It takes the first side, then
 * the second, and hands both to one function that splits them into lines, compares, groups and
 * prints. A refusal or a failed read ends this path at once and becomes the answer.
 */
#include <fmt/format.h>

#include <algorithm>

#include "base/text/counted.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/line_diff.h"
#include "base/text/utf8.h"
#include "engine/tools/arguments.h"
#include "engine/tools/files/file_readers.h"
#include "engine/tools/paths.h"

namespace zelk::tools {
namespace {

constexpr std::string_view kDiffFiles = "diff_files";
constexpr size_t kLongestText = 1 << 20;
constexpr int64_t kMostContext = 20;

struct DiffSide {
    std::string name, text;
};

std::string diff_answer(const DiffSide& before, const DiffSide& after, size_t context) {
    // These are views, so both sides must stay alive until the diff has been put into a string.
    const std::vector<std::string_view> old_lines = split_lines(before.text),
                                        new_lines = split_lines(after.text);
    const std::vector<LineEdit> edits = diff_lines(old_lines, new_lines);
    const auto added = std::ranges::count(edits, LineEdit::inserted, &LineEdit::kind);
    const auto removed = std::ranges::count(edits, LineEdit::deleted, &LineEdit::kind);
    const std::string a = printable(before.name), b = printable(after.name);
    // No changed line doesn't yet mean equal bytes, as line endings aren't part of what is
    // compared: "a\n" beside "a" has no edits, but the texts differ. Hence the second look at the
    // whole texts.
    if (added == 0 && removed == 0)
        return fmt::format("[diff] {} and {} {}\n", a, b,
                           before.text == after.text
                               ? "are identical"
                               : "have the same lines; they differ only in line endings or a final newline");
    const std::vector<Hunk> hunks = group_hunks(edits, context);
    // A replaced line counts on both sides: one changed line in the middle of a file gives "1
    // hunk, +1 -1 lines". The names are used twice, in the summary and in the ---/+++ lines.
    return fmt::format("[diff] {0} -> {1}: {2}, +{3} -{4} lines\n--- {0}\n+++ {1}\n", a, b,
                       counted(hunks.size(), "hunk"), added, removed) +
           unified_diff(old_lines, new_lines, edits, hunks);
}

std::expected<DiffSide, ToolOutput> read_side(const ToolPath& path, const ToolContext& context) {
    if (!path.real) return std::unexpected(path.real.error());
    auto text = read_text_file(context.workspace_root, kDiffFiles, *path.real);
    if (!text) return std::unexpected(std::move(text).error());
    return DiffSide{shown_path(context.workspace_root, *path.real), *std::move(text)};
}

Result<Prepared> prepare_diff(const ToolCall& call, const ToolContext& context) {
    Arguments arguments(kDiffFiles, call.arguments_json);
    std::string path = arguments.text("path");
    auto other_path = arguments.optional_text("other_path"), text = arguments.optional_text("text");
    if (trim(path).empty()) arguments.refuse_field("path", "must name a file");
    // Equal means both given or both left out, so one test refuses either mistake. The run relies
    // on it: without text there is a second path.
    if (other_path.has_value() == text.has_value())
        arguments.refuse(
            "diff_files needs exactly one of other_path (a second file) or text (content to compare the file "
            "with)");
    // The limit is 1048576 bytes, which is still accepted; shifted right by 10 it reads 1024 KiB
    // in the message.
    if (text && text->size() > kLongestText)
        arguments.refuse_field("text",
                               fmt::format("must be at most {} KiB; write it to a file and pass other_path "
                                           "instead",
                                           kLongestText >> 10));
    if (text && !is_utf8(*text)) arguments.refuse_field("text", "must be UTF-8 text");
    const int64_t around = arguments.optional_integer("context_lines").value_or(3);
    // Must hold before the cast to size_t in the run, where -1 would become a huge number of
    // context lines.
    if (around < 0 || around > kMostContext)
        arguments.refuse_field("context_lines", fmt::format("must be from 0 to {}", kMostContext));
    // The checks above only record a refusal and go on, so this has to stand before the arguments
    // are used.
    if (arguments.refusal()) return *arguments.refusal();

    // The order matters to the run: files[0] is path, and files[1] exists only when other_path was
    // given.
    std::vector<ToolPath> files{find_tool_path(context.workspace_root, kDiffFiles, std::move(path))};
    if (other_path)
        files.push_back(find_tool_path(context.workspace_root, kDiffFiles, *std::move(other_path)));
    policy::Action action = look_action(call, context.workspace_root, files, Shows::contents);
    // The run may come after this function has returned, so it owns the paths and the text. It
    // reads with the context given to it then, not with the one from preparing.
    return make_run(std::move(action),
                    [files = std::move(files), text = std::move(text),
                     around](const ToolContext& now) -> Result<ToolOutput> {
                        const auto before = read_side(files[0], now);
                        if (!before) return before.error();
                        // With a given text there is no files[1]; asking for the text first keeps
                        // the index in range.
                        const auto after = text ? DiffSide{"(given text)", *text} : read_side(files[1], now);
                        if (!after) return after.error();
                        return answer(diff_answer(*before, *after, static_cast<size_t>(around)));
                    });
}

}  // namespace

// The range 0 to 20 and the default of 3 in the description repeat kMostContext and the value_or
// in prepare_diff; they have to be changed together.
Tool diff_files_tool() {
    return {
        .definition =
            {.name = std::string(kDiffFiles),
             .description =
                 "Show a unified diff between two workspace files, or between a file and given text.",
             .parameters = R"({"type":"object","properties":{"path":{"type":"string"},"other_path":)"
                           R"({"type":"string","description":"A second workspace file to compare with."},)"
                           R"("text":{"type":"string","description":)"
                           R"("Content to compare the file with, instead of other_path."},)"
                           R"("context_lines":{"type":"integer","description":)"
                           R"("Unchanged lines around each change, 0 to 20. Defaults to 3."}},)"
                           R"("additionalProperties":false,"required":["path"]})"},
        .verb_now = "Diffing",
        .verb_done = "Diffed",
        .subject = "path",
        .noun = "file",
        .group = Tool::Group::read_only,
        .prepare = prepare_diff};
}

}  // namespace zelk::tools
