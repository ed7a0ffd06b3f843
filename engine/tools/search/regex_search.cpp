/*
 * Offers a search of workspace files by regular expression, which works line by line. Preparing
 * reads and checks the arguments, compiles the pattern and gives back either a refusal or a run
 * that holds the finished request. The run turns the request into a LineSearch, counts the hits in
 * the whole scope, and then words an answer for one page of them. Nothing is kept between calls: a
 * further page is a new call with a larger offset, which searches again.
 */
#include <fmt/format.h>

#include <algorithm>

#include "base/files/resolve_path.h"
#include "base/text/counted.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/pattern.h"
#include "base/text/pattern_refusal.h"
#include "engine/tools/arguments.h"
#include "engine/tools/paths.h"
#include "engine/tools/search/line_search.h"
#include "engine/tools/search/search_root.h"
#include "engine/tools/search/search_tools.h"

namespace zelk::tools {
namespace {

constexpr std::string_view kRegexSearch = "regex_search";
constexpr size_t kLongestPattern = 1024, kLongestShown = 2000;

// Filled by read_regex_request and constant afterwards. `compiled` is empty if the pattern was
// refused, and regex_lines takes its value without a check, so a request with a refusal must not
// be run.
struct RegexRequest {
    enum class Mode { matches, files, count } mode{};
    std::string pattern;
    ToolPath path;
    std::optional<Pattern> compiled;
    std::optional<PathGlob> include;
    uint64_t limit = kMaxListed, offset = 0;
};

// Goes from the cheapest check to the dearest: the length, then what refuse_pattern can explain,
// then the compiling itself. A pattern that passes the first two and still doesn't compile is
// reported as too complex.
void compile_pattern(Arguments& arguments, RegexRequest& request, bool ignore_case) {
    if (request.pattern.size() > kLongestPattern)
        return arguments.refuse_field("pattern", fmt::format("must be at most {} bytes", kLongestPattern));
    if (auto refusal = refuse_pattern(request.pattern))
        return arguments.refuse(explain_search_refusal(request.pattern, *refusal));
    auto compiled = Pattern::compile(request.pattern, {.ignore_case = ignore_case, .by_line = true});
    if (compiled)
        request.compiled = *std::move(compiled);
    else
        arguments.refuse_field("pattern", "is too complex; split it into simpler searches");
}

uint64_t read_regex_count(Arguments& arguments, std::string_view field, uint64_t standard) {
    const auto number = arguments.optional_integer(field);
    // An empty optional compares as less than any number, so `number < 0` is also true for a field
    // that wasn't given. The second test keeps such a field from being refused.
    if (number < 0 && number) arguments.refuse_field(field, "must not be negative");
    // A negative number wraps to a huge one here, which does no harm, since the refusal above
    // keeps the request from being run.
    return number ? static_cast<uint64_t>(*number) : standard;
}

RegexRequest read_regex_request(Arguments& arguments, std::string_view workspace_root) {
    RegexRequest request;
    request.pattern = arguments.text("pattern");
    std::string path = arguments.optional_text("path").value_or("");
    const std::string include = arguments.optional_text("include").value_or("");
    const std::string mode = arguments.optional_text("mode").value_or("matches");
    // A refusal doesn't end the reading. The fields after it are still read, and the caller asks
    // arguments.refusal() at the end.
    if (request.pattern.empty()) arguments.refuse_field("pattern", "must not be empty");
    if (mode == "files_with_matches")
        request.mode = RegexRequest::Mode::files;
    else if (mode == "count")
        request.mode = RegexRequest::Mode::count;
    else if (mode != "matches")
        arguments.refuse_field("mode", "must be one of matches, files_with_matches, count");
    const json::Value ignore_case = arguments["case_insensitive"];
    // A null counts as not given and means false; flag() is asked only for another value.
    const bool ignores = !ignore_case.is(json::Kind::null) && arguments.flag("case_insensitive");
    const uint64_t head_limit = read_regex_count(arguments, "head_limit", kMaxListed);
    if (head_limit == 0) arguments.refuse_field("head_limit", "must be at least 1");
    // A larger limit is lowered without a refusal. The answer then names the offset to go on with,
    // so the caller can still reach the rest.
    request.limit = std::min<uint64_t>(head_limit, kMaxListed);
    request.offset = read_regex_count(arguments, "offset", 0);
    compile_pattern(arguments, request, ignores);
    if (!include.empty()) {
        if (auto glob = PathGlob::compile(include))
            request.include = *std::move(glob);
        else
            arguments.refuse_field("include", "must be at most 4096 bytes");
    }
    // Comes last, so that no path is looked up for a call that is refused anyway.
    if (!arguments.refusal()) request.path = find_tool_path(workspace_root, kRegexSearch, std::move(path));
    return request;
}

// The search keeps a reference to request.compiled, so the request must live longer than the
// search does.
LineSearch regex_lines(const RegexRequest& request, std::string root, const ToolContext& context) {
    LineSearch search{.scope = {.workspace_root = context.workspace_root,
                                .root = std::move(root),
                                .include = request.include,
                                .readable = {}},
                      .zeros_are_text = true};
    // Set after the initializer because `root` has been moved from by then; the folder is now to
    // be read from the scope.
    search.scope.readable = context.readable.below(search.scope.root);
    // Patterns with folders in them are meant as the workspace sees its files.
    search.scope.include_from = relative_to(context.workspace_root, search.scope.root);
    // For a search in src/app the prefix is "src/app/", so that joined with a file's relative path
    // it gives the path from the workspace. For the workspace itself it stays empty, as a lone
    // slash would spoil that.
    if (!search.scope.include_from.empty()) search.scope.include_from += '/';
    search.find = [&pattern = *request.compiled](std::string_view, std::string_view text,
                                                 const LineSearch::Tell& tell) {
        // Starts again behind the line that was found, so a line counts once however many matches
        // it holds. The line is told without its line feed, and as kind 0, the one that
        // regex_answer reads.
        for (size_t at = 0; (at = pattern.next_line(text, at)) != text.npos;) {
            const size_t end = std::min(text.find('\n', at), text.size());
            tell(text.substr(at, end - at), 0);
            at = end + 1;
        }
    };
    return search;
}

std::string regex_answer(const RegexRequest& request, const LineSearch& search, const LineTotals& totals) {
    const std::string pattern = printable(request.pattern);
    std::string text;
    auto out = std::back_inserter(text);
    const uint64_t lines = totals.lines[0], files = totals.files.size();
    // Offset and limit count lines in one mode and files in the other. The count mode doesn't
    // page: its answer leaves both aside.
    const uint64_t all = request.mode == RegexRequest::Mode::matches ? lines : files;
    // Both ends are held within what was found. Of 25 hits, offset 20 and limit 10 give begin 20
    // and end 25, shown as 21-25. An offset of 30 gives 25 and 25, an empty page, which is worded
    // differently from a search without hits.
    const uint64_t begin = std::min(request.offset, all), end = std::min(begin + request.limit, all);
    const bool is_part = begin != 0 || end < all;
    if (request.mode == RegexRequest::Mode::count) {
        fmt::format_to(out, "[regex] {} matches in {} files for {} ({} files searched)\n", lines, files,
                       pattern, totals.searched);
    } else if (request.mode == RegexRequest::Mode::matches) {
        if (all == 0)
            fmt::format_to(out, "[regex] no matches for {} ({} files searched)\n", pattern, totals.searched);
        else if (begin == end)
            fmt::format_to(out, "[regex] no matches for {} at offset {} ({} matches in all)\n", pattern,
                           request.offset, all);
        else
            fmt::format_to(out, "[regex] {} matches for {}{}\n", all, pattern,
                           is_part ? fmt::format(" (showing {}-{})", begin + 1, end) : "");
        // Reads the files of this page again, so fewer lines than announced can follow if a file
        // has changed since the counting.
        for (const ListedLine& line : list_lines(search, totals, 0, begin, end - begin))
            fmt::format_to(out, " - {}:{}: {}\n", printable(line.path), line.number,
                           capped_line(line.text, kLongestShown));
        // `end` counts from 0 and is the first hit not shown: after "showing 1-10" the next offset
        // is 10.
        if (end < all) fmt::format_to(out, "... more matches available; use offset {} to continue\n", end);
    } else {
        if (all == 0)
            fmt::format_to(out, "[regex] no files match {} ({} files searched)\n", pattern, totals.searched);
        else if (begin == end)
            fmt::format_to(out, "[regex] no files match {} at offset {} ({} files in all)\n", pattern,
                           request.offset, all);
        else
            fmt::format_to(out, "[regex] {} files match {}{}\n", all, pattern, is_part ? " (paged)" : "");
        for (uint64_t i = begin; i < end; ++i)
            fmt::format_to(out, " - {}\n", printable(shown_file(search.scope, totals.files[i])));
        if (end < all) fmt::format_to(out, "... more files available; use offset {} to continue\n", end);
    }
    // Files that were left out are named in every mode, so that few or no hits aren't taken for a
    // complete result.
    if (totals.large) fmt::format_to(out, "... skipped {} over 2 MiB\n", counted(totals.large, "file"));
    if (totals.binary)
        fmt::format_to(out, "... skipped {}\n", counted(totals.binary, "binary or non-UTF-8 file"));
    return text + search_notes(totals);
}

Result<ToolOutput> run_regex_search(const RegexRequest& request, const ToolContext& context) {
    const auto& [given, root] = request.path;
    if (!root) return root.error();
    const LineSearch search = regex_lines(request, *root, context);
    auto totals = count_lines(search, *context.cancel);
    if (!totals) return no_folder(kRegexSearch, given, std::move(totals).error());
    // Without candidates the root was a single file, and that one couldn't be read, so the call
    // fails. In a folder one unreadable file doesn't spoil the search of the others.
    if (totals->unreadable && totals->candidates.count == 0) {
        DualText text;
        (text += "regex_search: ").quote(given) += " is not a regular file it can read.";
        return failure(std::move(text));
    }
    return answer(regex_answer(request, search, *totals));
}

Result<Prepared> prepare_regex_search(const ToolCall& call, const ToolContext& context) {
    Arguments arguments(kRegexSearch, call.arguments_json);
    // Shared and constant, because the run happens later and may outlive this function. The run
    // gets the context of its own time, but the path and the pattern stay as they were prepared.
    auto request =
        std::make_shared<const RegexRequest>(read_regex_request(arguments, context.workspace_root));
    if (arguments.refusal()) return *arguments.refusal();
    return make_run(look_action(call, context.workspace_root, {request->path}, Shows::contents),
                    [request](const ToolContext& now) { return run_regex_search(*request, now); });
}

}  // namespace

// The parameters are raw strings of JSON, so a double backslash there reaches the reader as one.
// The limits on numbers aren't in the schema; read_regex_request checks them.
Tool regex_search_tool() {
    return {.definition =
                {.name = std::string(kRegexSearch),
                 .description =
                     "Search workspace file contents with a regular expression, when literal text is not "
                     "enough. Linear-time engine: no backreferences, lookaround, \\b, or {n} bounds.",
                 .parameters =
                     R"({"type":"object","properties":{"pattern":{"type":"string","description":)"
                     R"("Such as fn \\w+Alloc\\( or TODO|FIXME. Matched against each line."},)"
                     R"("path":{"type":"string","description":)"
                     R"("File or folder in the workspace. Defaults to the workspace."},)"
                     R"("include":{"type":"string","description":)"
                     R"("Only search files matching this glob, such as *.ts."},)"
                     R"("case_insensitive":{"type":"boolean"},"mode":{"type":"string",)"
                     R"("enum":["matches","files_with_matches","count"]},"head_limit":{"type":"integer"},)"
                     R"("offset":{"type":"integer"}},"additionalProperties":false,"required":["pattern"]})"},
            .verb_now = "Searching",
            .verb_done = "Searched",
            .subject = "pattern",
            .noun = "pattern",
            .group = Tool::Group::read_only,
            .prepare = prepare_regex_search};
}

}  // namespace zelk::tools
