/*
 * Draws the folders below a workspace path as an indented tree with file counts. prepare_tree
 * checks the arguments and resolves the path before anything is listed, and the run it returns
 * calls run_tree. There the flat list of candidate files becomes a tree of Nodes, which Rows then
 * prints down to the chosen depth. All levels of the printing share one budget of rows.
 */
#include <fmt/format.h>

#include <algorithm>
#include <memory>

#include "base/text/display.h"
#include "engine/tools/arguments.h"
#include "engine/tools/paths.h"
#include "engine/tools/search/candidates.h"
#include "engine/tools/search/search_tools.h"

namespace zelk::tools {
namespace {

constexpr std::string_view kFolderTree = "folder_tree";
constexpr uint64_t kMaxDepth = 8, kMaxRows = 400, kMaxFilesShown = 25;

struct Node {
    std::string name;
    uint64_t file_count = 0;  // at any depth
    std::vector<std::unique_ptr<Node>> folders;
    Texts files;
};

// The paths come in order: whatever lies in one folder comes together.
Node build_tree(const git::WalkResult& candidates) {
    // For "a/b/c.txt" the root, "a" and "b" each count one file, and "c.txt" goes into the files
    // of "b". The count goes up before the search for a slash, so the last folder is counted too.
    Node root;
    for (git::WalkedFile file(candidates.runs); file.next();) {
        Node* node = &root;
        std::string_view rest = file.path();
        for (size_t slash; ++node->file_count, (slash = rest.find('/')) != rest.npos;) {
            std::string_view name = rest.substr(0, slash);
            // Only the last folder is compared, which is enough as long as the paths are in order.
            // Unsorted paths would give one folder several nodes.
            if (node->folders.empty() || node->folders.back()->name != name)
                node->folders.push_back(std::make_unique<Node>(std::string(name)));
            node = node->folders.back().get();
            rest.remove_prefix(slash + 1);
        }
        node->files.emplace_back(rest);
    }
    return root;
}

class Rows {
public:
    explicit Rows(uint64_t depth) : depth_(depth) {}

    // A folder at the last level gets its row and count but is not entered. When the rows run out
    // in a nested call, the caller notices at its own next add_row, which fails as well.
    void add(const Node& node, uint64_t level = 1) {
        for (const auto& folder : node.folders) {
            if (!add_row(level, fmt::format("{}/ ({})", printable(folder->name), folder->file_count))) return;
            if (level < depth_) add(*folder, level + 1);
        }
        for (size_t i = 0; i < node.files.size(); ++i) {
            // With 30 files, 25 are named and the row at index 25 says "... 5 more files". Exactly
            // 25 files need no such row.
            bool cut = i == kMaxFilesShown;
            if (!add_row(level, cut ? fmt::format("... {} more files", node.files.size() - i)
                                    : printable(node.files[i])) ||
                cut)
                return;
        }
    }

    std::string text() && {
        if (count_ == kMaxRows)
            text_ += fmt::format("... cut at {} rows; pass a folder in path or a smaller depth\n", kMaxRows);
        return std::move(text_);
    }

private:
    // Returns false, with nothing added, once the budget is spent. Level 1 is not indented, level
    // 3 by four spaces.
    bool add_row(uint64_t level, std::string_view row) {
        if (count_ == kMaxRows) return false;
        ++count_;
        (text_.append((level - 1) * 2, ' ') += row) += "\n";
        return true;
    }

    uint64_t depth_, count_ = 0;
    std::string text_;
};

Result<ToolOutput> run_tree(const ToolPath& path, uint64_t depth, const ToolContext& context) {
    const auto& [given, folder] = path;
    if (!folder) return folder.error();
    auto candidates = list_candidates(context.workspace_root, *folder, false, *context.cancel);
    // Cancellation stays an error for the caller. Other failures to list become an answer that the
    // model can read.
    if (!candidates && candidates.error() == "Cancelled")
        return std::unexpected(std::move(candidates).error());
    if (!candidates) {
        DualText text;
        (text += "folder_tree: ").quote(given) += " is not a folder.";
        return failure(std::move(text));
    }
    Node root = build_tree(*candidates);
    Rows rows(depth);
    rows.add(root);
    // The file count in the heading covers every candidate, also those below the depth or past the
    // last row.
    return answer(fmt::format("[tree] {} ({} files, depth {})\n",
                              escape_markup(shown_path(context.workspace_root, *folder)), root.file_count,
                              depth) +
                  std::move(rows).text() + candidate_notes(*candidates));
}

Result<Prepared> prepare_tree(const ToolCall& call, const ToolContext& context) {
    Arguments arguments(kFolderTree, call.arguments_json);
    std::string path = arguments.optional_text("path").value_or(".");
    const int64_t depth = arguments.optional_integer("depth").value_or(2);
    // Must be refused before the cast below, which would turn -1 into a huge number and so into 8
    // levels. Too large a depth is not refused: 20 becomes 8.
    if (depth < 1) arguments.refuse_field("depth", "must be at least 1");
    if (arguments.refusal()) return *arguments.refusal();
    uint64_t levels = std::min(static_cast<uint64_t>(depth), kMaxDepth);
    ToolPath folder = find_tool_path(context.workspace_root, kFolderTree, std::move(path));
    policy::Action action = look_action(call, context.workspace_root, {folder}, Shows::names);
    return make_run(std::move(action), [folder = std::move(folder), levels](const ToolContext& now) {
        return run_tree(folder, levels, now);
    });
}

}  // namespace

// The schema repeats the limit of 8 and the default of 2 as text, so it has to change along with
// kMaxDepth and prepare_tree.
Tool folder_tree_tool() {
    return {.definition =
                {.name = std::string(kFolderTree),
                 .description =
                     "Show a project's folders as a tree with file counts, to learn its layout in one call.",
                 .parameters =
                     R"({"type":"object","properties":{"path":{"type":"string","description":)"
                     R"("Folder in the workspace. Defaults to the workspace."},"depth":{"type":"integer",)"
                     R"("description":"Folder levels to list, 1 to 8. Defaults to 2."}},)"
                     R"("additionalProperties":false})"},
            .verb_now = "Mapping",
            .verb_done = "Mapped",
            .subject = "path",
            .noun = "workspace",
            .group = Tool::Group::read_only,
            .prepare = prepare_tree};
}

}  // namespace zelk::tools
