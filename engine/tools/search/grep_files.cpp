/*
 * Searches file contents for literal text and prints matches, file names or counts. prepare_grep
 * reads the request and declares the search together with the reading it implies. run_grep turns
 * the request into a GrepQuery, picks the search for a folder or for a single file, and hands the
 * result to Answer. Answer cuts out the asked page and formats it, reading files again only where
 * context lines are wanted.
 */
#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "base/files/file.h"
#include "base/files/resolve_path.h"
#include "base/test_switches.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/utf8.h"
#include "engine/policy/target.h"
#include "engine/tools/arguments.h"
#include "engine/tools/paths.h"
#include "engine/tools/search/candidates.h"
#include "engine/tools/search/grep.h"
#include "engine/tools/search/search_root.h"
#include "engine/tools/search/search_tools.h"

namespace zelk::tools {
namespace {

constexpr std::string_view kGrepFiles = "grep_files";
// Larger requests are lowered to these limits without a refusal.
constexpr uint64_t kMaxHead = 200, kMaxContext = 5;
constexpr size_t kMaxLineBytes = 2000;
// Given to read_file as its limit when a file is read again for context, here 200 KiB.
constexpr size_t kMaxContextFile = 200 << 10;

enum class Mode { matches, files, count };

struct GrepRequest {
    std::string pattern, path;
    std::optional<std::string> include;
    bool ignore_case{};
    // The empty initialiser means Mode::matches, the first of the values, which read_request
    // relies on when no mode is given.
    Mode mode{};
    uint64_t head_limit = kMaxHead, offset = 0, context_lines = 0;
};

// An absent field gives the standard value. A wrong type or too small a number is recorded as a
// refusal, and the number returned then means nothing: -5 would become huge. The caller must look
// at the refusal before using the request. "least" also chooses the wording, so it is meant to be
// 0 or 1.
uint64_t read_number(Arguments& arguments, std::string_view field, int64_t least, uint64_t standard) {
    json::Value value = arguments[field];
    if (!value) return standard;
    auto number = value.integer();
    if (!number || *number < least)
        arguments.refuse_field(field,
                               least ? "must be a positive integer" : "must be a non-negative integer");
    return static_cast<uint64_t>(number.value_or(0));
}

GrepRequest read_request(Arguments& arguments) {
    GrepRequest request;
    request.pattern = arguments.text("pattern");
    request.path = arguments.optional_text("path").value_or("");
    if (request.path.empty()) request.path = ".";
    request.include = arguments.optional_text("include");
    if (request.include) std::ranges::replace(*request.include, '\\', '/');
    // A null is passed over, which leaves the search sensitive to case.
    if (!arguments["case_insensitive"].is(json::Kind::null))
        request.ignore_case = arguments.flag("case_insensitive");
    std::string mode = arguments.optional_text("mode").value_or("matches");
    if (mode == "files_with_matches")
        request.mode = Mode::files;
    else if (mode == "count")
        request.mode = Mode::count;
    else if (mode != "matches")
        arguments.refuse_field("mode", "must be one of matches, files_with_matches, count");
    // A head_limit of 500 becomes 200 here, and context_lines of 9 become 5. The offset has no
    // upper limit, as Page deals with one past the end.
    request.head_limit = std::min(read_number(arguments, "head_limit", 1, kMaxHead), kMaxHead);
    request.offset = read_number(arguments, "offset", 0, 0);
    request.context_lines = std::min(read_number(arguments, "context_lines", 0, 0), kMaxContext);
    return request;
}

// The part of a list that is shown.
struct Page {
    uint64_t total, begin, end;
    bool is_part;

    // The page runs from begin up to but not including end, counted from 0. For 450 matches,
    // offset 200 and a limit of 200 it is 200 to 400. An offset of 900 makes both ends 450, an
    // empty page. Because begin is lowered to the total first, the sum after it stays small.
    Page(const GrepRequest& request, uint64_t count) : total(count) {
        begin = std::min(request.offset, total);
        end = std::min(begin + std::min<uint64_t>(request.head_limit, kMaxListed), total);
        is_part = request.offset != 0 || end < total;
    }
};

class Answer {
public:
    // Holds references to the request and to what was found, so both must outlive it.
    Answer(const GrepRequest& request, const GrepFound& found, std::string_view workspace_root)
        : request_(request), found_(found), workspace_root_(workspace_root) {}

    // Counting prints totals and has no pages. The other modes write a heading, the page and its
    // closing notes.
    std::string text() {
        switch (request_.mode) {
            case Mode::matches: list_matches(); break;
            case Mode::files: list_files(); break;
            case Mode::count:
                fmt::format_to(out_, "[grep] count {} matching lines in {} files for {}\n", found_.lines,
                               found_.files.size(), pattern_);
        }
        // A literal search for "foo|baz" finds nothing without saying why.
        if (found_.lines == 0 && request_.pattern.find_first_of("|*+?^$[\\") != std::string::npos)
            text_ += "The pattern was taken as literal text. For a regular expression, use regex_search.\n";
        // The notes on the candidates and on the files held back follow in every mode, also when
        // nothing was found.
        return text_ + candidate_notes(found_.candidates, found_.held_back);
    }

private:
    std::string shown_path(const GrepFound::File& file) const {
        return printable(relative_to(workspace_root_, file.path));
    }

    // Tells three cases apart: nothing found at all, an offset past the end, and a page with
    // entries. Positions are printed from 1, so a page from 200 to 400 of 450 reads "showing
    // 201-400 of 450".
    void begin_list(const Page& page, std::string_view what, std::string_view total_of) {
        if (page.total == 0)
            fmt::format_to(out_, "[grep] no {} for {}\n", what, pattern_);
        else if (page.begin == page.end)
            fmt::format_to(out_, "[grep] no {} for {} at offset {} ({} total {})\n", what, pattern_,
                           request_.offset, page.total, total_of);
        else
            fmt::format_to(out_, "[grep] {} {} for {}{}\n", page.end - page.begin, what, pattern_,
                           page.is_part
                               ? fmt::format(" (showing {}-{} of {})", page.begin + 1, page.end, page.total)
                               : "");
    }

    // The end of this page is the index of the next entry, and so is the offset to continue with.
    // Both notes can appear together: after a capped collection the total counts only what was
    // collected.
    void end_list(const Page& page, std::string_view what) {
        if (page.end < page.total)
            fmt::format_to(out_, "... more {} available; use offset {} to continue\n", what, page.end);
        if (found_.capped)
            fmt::format_to(out_,
                           "... match collection cap reached at {} matches before all candidate files were "
                           "scanned\n",
                           kMaxCollected);
    }

    void list_files() {
        // Here offset and limit count files, while in list_matches they count lines.
        Page page(request_, found_.files.size());
        begin_list(page, "files with matches", "files");
        for (uint64_t i = page.begin; i < page.end; ++i)
            fmt::format_to(out_, " - {}\n", shown_path(found_.files[i]));
        end_list(page, "files");
    }

    void list_matches() {
        Page page(request_, found_.lines);
        begin_list(page, "matches", "matches");
        // With 150 matches in one file and 100 in the next, a page from 100 to 200 takes 100 to
        // 150 of the first and 0 to 50 of the second.
        uint64_t first = 0;  // of the file, among all matches
        for (const GrepFound::File& file : found_.files) {
            uint64_t begin = std::max(page.begin, first), end = std::min(page.end, first + file.found.count);
            // A file outside the page has begin at or past end and is skipped. Otherwise begin is
            // at least first, so the subtraction cannot go below zero.
            if (begin < end) list_lines(file, begin - first, end - first);
            first += file.found.count;
        }
        end_list(page, "matches");
    }

    // begin and end are indexes into the matches of this file, not line numbers.
    void list_lines(const GrepFound::File& file, uint64_t begin, uint64_t end) {
        std::string path = shown_path(file);
        std::vector<std::string_view> around;  // the whole file, where context is wanted
        std::string content;
        if (request_.context_lines > 0) {
            // A file that cannot be read again gives no context, but its matches are still listed.
            // The lines in "around" are views into content, which must stay unchanged while they
            // are used.
            content = read_file(file.path, kMaxContextFile).value_or("");
            // Binary content and text that is not UTF-8 are left without context.
            if (!content.contains('\0') && is_utf8(content)) around = split(content, '\n');
            // A final newline leaves an empty entry after the split, which would be shown as a
            // line that the file doesn't have.
            if (!around.empty() && around.back().empty()) around.pop_back();
        }
        // Prints from "from" up to but not including "to", kept within the lines of the file.
        // Without content "around" is empty and nothing is printed.
        auto context = [&](uint64_t from, uint64_t to) {  // lines, counted from 1
            for (uint64_t line = std::max<uint64_t>(from, 1); line < to && line <= around.size(); ++line)
                fmt::format_to(out_, "   {}:{}- {}\n", path, line,
                               capped_line(around[line - 1], kMaxLineBytes));
        };
        for (uint64_t i = begin; i < end; ++i) {
            // Needs the text of the lines, which a search in Mode::count does not keep.
            const FoundLine& line = file.found.lines[i];
            uint64_t reach = request_.context_lines;
            context(line.number - std::min(reach, line.number), line.number);
            fmt::format_to(out_, " - {}:{}: {}\n", path, line.number, capped_line(line.text, kMaxLineBytes));
            context(line.number + 1, line.number + reach + 1);
        }
    }

    const GrepRequest& request_;
    const GrepFound& found_;
    std::string_view workspace_root_;
    std::string pattern_ = printable(request_.pattern);
    std::string text_;
    // Points at text_ of this very object, so text_ must be declared before it. A copied Answer
    // would go on writing into the original.
    std::back_insert_iterator<std::string> out_ = std::back_inserter(text_);
};

Result<ToolOutput> run_grep(const GrepRequest& request, const SearchRoot& root, const ToolContext& context) {
    if (!root.real)
        return search_failure(kGrepFiles, "Unable to resolve grep search root:", root.given,
                              root.real.error());
    // What may be read is narrowed to the part below the root before the search sees it.
    GrepQuery query{.scope = {.workspace_root = context.workspace_root,
                              .root = *root.real,
                              .readable = context.readable.below(*root.real)},
                    .pattern = request.pattern,
                    .ignore_case = request.ignore_case,
                    .only_count = request.mode == Mode::count};
    if (request.include) {
        auto include = PathGlob::compile(*request.include);
        // The pattern is compiled only when the call runs, so one that is too long is a failed
        // answer here and not a refusal in prepare_grep.
        if (!include) return failure("grep_files field \"include\" must be at most 4096 bytes");
        query.scope.include = *std::move(include);
    }
    struct stat status;
    // stat follows symbolic links, so a link to a file or folder is judged by its target.
    if (::stat(query.scope.root.c_str(), &status) != 0)
        return search_failure(kGrepFiles, "Unable to stat grep search root:", query.scope.root,
                              error_from_errno(errno));
    bool folder = S_ISDIR(status.st_mode);
    // Keeps out pipes, sockets and devices, where opening or reading could block.
    if (!folder && !S_ISREG(status.st_mode)) {
        DualText text;
        (text += "Not a regular file or directory: ").quote(query.scope.root);
        return failure(std::move(text));
    }
    auto found = folder ? grep_folder(query, *context.cancel) : grep_file(query);
    // Cancellation is passed on as an error, while other failures become an answer that names the
    // root.
    if (!found && found.error() == "Cancelled") return std::unexpected(std::move(found).error());
    if (!found)
        return search_failure(kGrepFiles,
                              folder ? "Unable to walk grep search root:" : "Unable to scan grep file root:",
                              query.scope.root, found.error());
    // The Answer lives only for this statement, within the life of the request and the result that
    // it refers to.
    return answer(Answer(request, *found, context.workspace_root).text());
}

// Tests look at a call while it runs: it ends when the file that they name is there.
Result<void> wait_for_release(const Cancel& cancel) {
    const std::string path(test_switch(TestSwitch::grep_release));
    // Without an absolute path in the switch there is nothing to wait for, and the call ends at
    // once.
    if (!path.starts_with('/')) return {};
    // Looks again about every millisecond. Cancelling ends the wait with an error, so it cannot
    // hang on a file that never comes.
    while (::access(path.c_str(), F_OK) != 0)
        if (cancel.wait(Deadline::in_ms(1))) return fail("Cancelled");
    return {};
}

Result<Prepared> prepare_grep(const ToolCall& call, const ToolContext& context) {
    Arguments arguments(kGrepFiles, call.arguments_json);
    GrepRequest request = read_request(arguments);
    if (arguments.refusal()) return *arguments.refusal();
    // An unresolved root is left for run_grep to report. Until then the path as given stands in as
    // the target.
    SearchRoot root = resolve_search_root(context.workspace_root, request.path);
    const std::string target = root.real.value_or(request.path);
    policy::Action action = search_action(call, "grep", target);
    // It shows what files hold: rules for reading are its rules too.
    action.more.push_back(policy::describe_read(call, target));
    // Replaces the targets of the read action that was just added, which is the first one only if
    // search_action left "more" empty. Both the path as asked for and the resolved one go into the
    // new targets.
    action.more[0].targets = rule_targets(context.workspace_root, request.path, target);
    // The search is complete before the wait begins, so the wait delays the answer without
    // changing it. The request and the root are copied in, because the call runs after
    // prepare_grep has returned.
    return make_run(std::move(action), [request, root](const ToolContext& now) -> Result<ToolOutput> {
        ToolOutput output = TRY(run_grep(request, root, now));
        TRY(wait_for_release(*now.cancel));
        return output;
    });
}

}  // namespace

// Only the pattern is required. The defaults for the other fields are set in read_request, and the
// names of the modes must match those it compares with.
Tool grep_files_tool() {
    return {
        .definition = {.name = std::string(kGrepFiles),
                       .description = "Search file contents for literal text (not a regex).",
                       .parameters = R"({"type":"object","properties":{"pattern":{"type":"string"},)"
                                     R"("path":{"type":"string"},"include":{"type":"string"},)"
                                     R"("case_insensitive":{"type":"boolean"},"mode":{"type":"string",)"
                                     R"("enum":["matches","files_with_matches","count"]},)"
                                     R"("context_lines":{"type":"integer"},"head_limit":{"type":"integer"},)"
                                     R"("offset":{"type":"integer"}},"required":["pattern"]})"},
        .verb_now = "Searching",
        .verb_done = "Searched",
        .subject = "pattern",
        .group = Tool::Group::read_only,
        .prepare = prepare_grep};
}

}  // namespace zelk::tools
