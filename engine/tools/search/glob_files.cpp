/*
 * Finds files whose paths fit a glob pattern and lists or counts them. prepare_glob normalises the
 * request and resolves the search root. run_glob moves the root down into the fixed folders at the
 * head of the pattern, so that less has to be walked, and matches the rest against each candidate.
 * Found collects the matches and show prints them.
 */
#include <fcntl.h>
#include <fmt/format.h>

#include <algorithm>
#include <cerrno>

#include "base/files/fd.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/glob.h"
#include "engine/tools/arguments.h"
#include "engine/tools/search/candidates.h"
#include "engine/tools/search/search_root.h"
#include "engine/tools/search/search_tools.h"

namespace zelk::tools {
namespace {

constexpr std::string_view kGlobFiles = "glob_files";

struct GlobRequest {
    std::string pattern, path;
    bool only_count{};
};

// "src/lib/*.c" begins in src/lib and goes on with "*.c".
struct PatternParts {
    std::string_view folder, rest;
};
PatternParts split_pattern(std::string_view pattern) {
    size_t wildcard = pattern.find_first_of("*?[{");
    if (wildcard == pattern.npos) {
        std::string_view name = file_name(pattern);
        return {pattern.contains('/') ? parent_path(pattern) : "", name};
    }
    size_t slash = pattern.substr(0, wildcard).rfind('/');
    if (slash == pattern.npos) return {"", pattern};
    return {pattern.substr(0, std::max<size_t>(slash, 1)), pattern.substr(slash + 1)};
}

// Looks at folders only, since the last name is dropped: ".github/x.yml" counts, ".gitignore" does
// not. A lone "." is no hidden name either.
bool names_hidden_folder(std::string_view path) {
    std::vector<std::string_view> names = split(path, '/');
    names.pop_back();
    return std::ranges::any_of(names,
                               [](std::string_view name) { return name.size() > 1 && name[0] == '.'; });
}

// Opening the folder, unlike a stat, also shows whether it may be read. O_DIRECTORY makes anything
// but a folder fail.
Result<void> check_folder(const std::string& path) {
    Fd folder(::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (!folder) return fail_errno(errno);
    return {};
}

// The files that fit: all of them counted, or as many listed as are shown.
struct Found {
    uint64_t count = 0;
    Texts paths;
    bool more = false;

    // False tells the caller to stop. It comes with the first match that no longer fits, so "more"
    // is set only if there really is another one. Counting never stops early.
    bool add(bool only_count, std::string_view folder, std::string_view path) {
        if (!only_count && paths.size() == kMaxListed) {
            more = true;
            return false;
        }
        ++count;
        if (!only_count) paths.push_back(join_path(folder, path));
        return true;
    }
};

std::string show(const GlobRequest& request, const Found& found) {
    const std::string pattern = printable(request.pattern);
    if (request.only_count) return fmt::format("[glob] count {} matches for {}\n", found.count, pattern);
    if (found.count == 0) return fmt::format("[glob] no matches for {}\n", pattern);
    std::string text = fmt::format("[glob] {} matches for {}\n", found.count, pattern);
    for (const std::string& path : found.paths) ((text += " - ") += printable(path)) += "\n";
    if (found.more) text += fmt::format("... truncated to first {} matches\n", kMaxListed);
    return text;
}

Result<ToolOutput> run_glob(const GlobRequest& request, const SearchRoot& given, const ToolContext& context) {
    constexpr std::string_view kUnresolved = "Unable to resolve glob search root:";
    if (!given.real) return search_failure(kGlobFiles, kUnresolved, given.given, given.real.error());
    std::string root = *given.real;
    std::string_view pattern = request.pattern;
    auto opened = check_folder(root);
    // A root that is a file is allowed and is handled apart further down.
    bool is_file = !opened && opened.error() == "NotDir";
    if (!opened && !is_file) return search_failure(kGlobFiles, kUnresolved, given.given, opened.error());

    auto [folder, rest] = split_pattern(pattern);
    if (!is_file && !folder.empty()) pattern = rest;
    if (!is_file && !folder.empty() && folder != ".") {
        auto below = resolve_path(root, trim(folder));
        opened = below ? check_folder(*below) : std::unexpected(below.error());
        // Nothing can match below a folder that does not exist, so this is an answer without
        // matches and not a failure.
        if (!opened && (opened.error() == "FileNotFound" || opened.error() == "NotDir"))
            return answer(show(request, {}));
        if (!opened)
            return search_failure(kGlobFiles, kUnresolved,
                                  is_system_denial(opened.error()) ? root : given.given, opened.error());
        // Only now, after the folder has been opened, since the messages above still name the
        // earlier root.
        root = *std::move(below);
    }
    auto glob = PathGlob::compile(pattern);
    if (!glob) return failure("glob_files field \"pattern\" must be at most 4096 bytes");

    // This is a view, so root must not change from here on.
    std::string_view shown_root = relative_to(context.workspace_root, root);
    Found found;
    if (is_file) {
        if (glob->matches(file_name(root))) found.add(request.only_count, "", shown_root);
        return answer(show(request, found));
    }
    bool hidden = names_hidden_folder(std::string(shown_root) + "/") || names_hidden_folder(pattern);
    auto candidates = list_candidates(context.workspace_root, root, hidden, *context.cancel);
    if (!candidates && candidates.error() == "Cancelled")
        return std::unexpected(std::move(candidates).error());
    if (!candidates)
        return search_failure(kGlobFiles, "Unable to discover glob candidates:", root, candidates.error());
    // The match is tested first, so that add sees only files that fit.
    for (git::WalkedFile file(candidates->runs); file.next();)
        if (glob->matches(file.path()) && !found.add(request.only_count, shown_root, file.path())) break;
    return answer(show(request, found) + candidate_notes(*candidates));
}

Result<Prepared> prepare_glob(const ToolCall& call, const ToolContext& context) {
    Arguments arguments(kGlobFiles, call.arguments_json);
    GlobRequest request{.pattern = arguments.text("pattern"),
                        .path = arguments.optional_text("path").value_or("")};
    std::string mode = arguments.optional_text("mode").value_or("matches");
    if (mode != "matches" && mode != "count") arguments.refuse_field("mode", "must be one of matches, count");
    if (arguments.refusal()) return *arguments.refusal();
    // Has to happen before the pattern is split at its slashes. It also means that a backslash
    // cannot escape a wildcard.
    std::ranges::replace(request.pattern, '\\', '/');
    if (request.path.empty()) request.path = ".";
    request.only_count = mode == "count";
    // A root that cannot be resolved is not refused here. The action then names the path as given,
    // and run_glob reports the error.
    SearchRoot root = resolve_search_root(context.workspace_root, request.path);
    return make_run(search_action(call, "glob", root.real.value_or(request.path)),
                    [request, root](const ToolContext& now) { return run_glob(request, root, now); });
}

}  // namespace

Tool glob_files_tool() {
    return {
        .definition = {.name = std::string(kGlobFiles),
                       .description = "Find files whose paths match a glob pattern. mode=count returns only "
                                      "the number of matches.",
                       .parameters = R"({"type":"object","properties":{"pattern":{"type":"string"},)"
                                     R"("path":{"type":"string"},"mode":{"type":"string",)"
                                     R"("enum":["matches","count"]}},"required":["pattern"]})"},
        .verb_now = "Matching",
        .verb_done = "Matched",
        .subject = "pattern",
        .group = Tool::Group::read_only,
        .prepare = prepare_glob};
}

}  // namespace zelk::tools
