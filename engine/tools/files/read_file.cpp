/*
 * Shows one file to the model as numbered lines, as an attached image, or as a note that it is
 * neither. Preparation resolves the path and builds the action to be judged; the run reads that
 * resolved path, up to a limit, and tells the record of seen files whether it got everything. For
 * text, one pass picks the lines that fit and counts the rest, and a second prints them with a
 * note on what is left out. Limits on file, line, output and image apply one after the other, and
 * whether the whole file was seen depends on all that apply.
 */
#include "engine/tools/files/read_file.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "base/files/first_frame.h"
#include "base/files/image_type.h"
#include "base/files/resolve_path.h"
#include "base/text/base64.h"
#include "base/text/cut.h"
#include "base/text/utf8.h"
#include "engine/tools/answer.h"
#include "engine/tools/arguments.h"
#include "engine/tools/files/seen_files.h"
#include "engine/tools/paths.h"

namespace zelk::tools {
namespace {

constexpr std::string_view kName = "read_file";
constexpr size_t kMaxRead = 10 << 20;
constexpr uint64_t kStandardLines = 400;  // also the most
// In bytes of the line itself; the mark after a cut line comes on top.
constexpr size_t kMaxLineBytes = 2000;
// Long lines meet this limit before the one on their number: of lines with 2,000 bytes each,
// numbered from 1, 130 fit, since each takes 2,005 with its number, tab and line feed.
constexpr size_t kMaxOutput = 256 << 10;
constexpr std::string_view kLineCut = "... (line truncated)";
constexpr size_t kMaxImageBase64 = 5 << 20;
constexpr uint32_t kMaxImageSide = 8000;

struct Request {
    std::string path;
    uint64_t start_line = 1, line_count = kStandardLines;
};

struct Content {
    std::string bytes;
    uint64_t size{};  // of the file
    // False for a file over the read limit, and also for one that shrank between fstat and the
    // last read.
    bool complete() const { return bytes.size() == size; }
};

std::string read_failure(const Error& error, std::string_view path) {
    // A denial by the system has its own form of answer and doesn't get the advice to look for
    // another path.
    if (is_system_denial(error)) return system_denial_json(kName, path, error);
    bool irregular = error == "NotRegularFile";
    return failure_json(
        {.tool = std::string(kName),
         .message = irregular ? "read_file requires a regular file" : "read_file failed",
         .details = {{"field", "path"}, {"path", std::string(path)}, {"error", std::string(error.name)}},
         .suggestion = irregular
                           ? "Use glob_files to inspect directory contents, then choose a regular file."
                           : "Run glob_files to discover matching paths, or check the path relative to the "
                             "workspace."});
}

Result<Content> read_content(const std::string& path) {
    // O_NONBLOCK lets the open of a pipe return without a writer, so that the check below can
    // refuse it. O_NOCTTY keeps a terminal from becoming the process's own.
    auto file = open_resolved(path, O_RDONLY | O_NONBLOCK | O_NOCTTY);
    struct stat status;
    // Here something other than a plain file stands in the way, so the answer is the same as for a
    // folder.
    if (!file && (file.error() == "SymLinkLoop" || file.error() == "NoDevice")) return fail("NotRegularFile");
    Fd fd = TRY(std::move(file));
    if (::fstat(fd.get(), &status) != 0) return fail_errno(errno);
    // Asked of the open descriptor, so it holds for the very file that is read.
    if (!S_ISREG(status.st_mode)) return fail("NotRegularFile");
    Content content{.size = static_cast<uint64_t>(status.st_size)};
    // The longest UTF-8 character has 4 bytes, so one that begins on the last byte within the
    // limit needs 3 more.
    content.bytes.resize(std::min<uint64_t>(content.size, kMaxRead + 3));
    size_t filled = 0;
    while (filled < content.bytes.size()) {
        ssize_t count = ::read(fd.get(), content.bytes.data() + filled, content.bytes.size() - filled);
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) return fail("ReadFailed");
        // The file has become shorter than fstat said; what came so far is kept, and the content
        // counts as incomplete.
        if (count == 0) break;
        filled += static_cast<size_t>(count);
    }
    content.bytes.resize(filled);
    // The rest of a character at the limit was read to see that there is one: half of it would be no text.
    content.bytes.resize(utf8_prefix(content.bytes, kMaxRead).size());
    return content;
}

size_t digits(uint64_t number) { return fmt::formatted_size("{}", number); }

struct Selection {
    std::vector<std::string_view> lines;  // from the request's first line on
    uint64_t total{};
    bool more{};  // a cut line, or a limit
};

Selection select_lines(std::string_view text, const Request& request) {
    Selection selection;
    size_t output = 0, width = 0;
    bool collecting = true;
    while (!text.empty()) {
        size_t end = text.find('\n');
        std::string_view line = text.substr(0, end);
        // Takes the line and its line feed. In "one\ntwo" the first round removes 3 + 1 bytes; in
        // the second, end is npos, so min gives 2 and all 3 go. A line feed at the very end opens
        // no further line.
        text.remove_prefix(std::min(end, text.size() - 1) + 1);
        uint64_t number = ++selection.total;
        // Lines outside the request are still counted, since the notes give the total.
        if (number < request.start_line || !collecting) continue;

        // Numbers only grow, so this is never below zero. It is 1 where the numbers gain a digit,
        // as from 99 to 100.
        size_t wider = digits(number) - width;
        size_t size =
            std::min(line.size(), kMaxLineBytes) + (line.size() > kMaxLineBytes ? kLineCut.size() : 0);
        size_t grown = output + wider * selection.lines.size() + width + wider + size + 2;
        if (selection.lines.size() == request.line_count || grown > kMaxOutput) {
            selection.more = true;
            // Ends the choice for good. A shorter line further on might fit, but would leave a
            // gap.
            collecting = false;
            continue;
        }
        selection.more |= line.size() > kMaxLineBytes;
        output = grown;
        width += wider;
        selection.lines.push_back(line);
    }
    return selection;
}

std::string show_lines(const Request& request, const Selection& selection, bool complete, bool whole) {
    const auto& [lines, total, more] = selection;
    std::string text;
    auto out = std::back_inserter(text);
    // As wide as the last number shown, so the tabs line up. Without lines the width goes unused.
    size_t width = digits(request.start_line + lines.size() - 1);
    uint64_t number = request.start_line;
    for (std::string_view line : lines) {
        // Cut between characters: half of one would not be text any more.
        std::string_view shown = line.size() > kMaxLineBytes ? utf8_prefix(line, kMaxLineBytes) : line;
        fmt::format_to(out, "{:<{}}\t{}{}\n", number++, width, shown,
                       shown.size() < line.size() ? kLineCut : "");
    }
    // An empty file has no lines to be beyond, so it gets no note.
    if (lines.empty() && total > 0 && total < request.start_line) {
        // In a file read only in part, the total is that of the part, and the line asked for may
        // well exist. Hence the other advice.
        if (complete)
            fmt::format_to(out, "... [start_line {} is beyond end of file; total lines {}]\n",
                           request.start_line, total);
        else
            fmt::format_to(
                out,
                "... [read_file reads only the first 10 MiB of this file, up to line {}; for line {}, "
                "use shell, such as sed -n]\n",
                total, request.start_line);
    }
    // Lines can be missing without a limit being met: those before start_line, or those past the
    // part that was read.
    if (more || (!lines.empty() && !whole)) {
        if (complete)
            fmt::format_to(out, "... [showing {} of {} lines; use start_line/line_count to read more.]\n",
                           lines.size(), total);
        else
            fmt::format_to(out,
                           "... [showing {} of at least {} lines; file snapshot was capped before EOF.]\n",
                           lines.size(), total);
    }
    return text;
}

// The content's sentence for an image, which is attached to the output when a model can take it.
std::string show_image(const Content& content, std::string_view type, ToolOutput& output) {
    constexpr std::string_view kAskFirst =
        "then read_file the copy. If no image tool is available, ask the user before installing one.";
    FirstFrame frame = first_frame(content.bytes);
    std::string what = fmt::format("{} ({} bytes)", type, content.size);
    if (frame.animated && frame.image.empty())
        return fmt::format(
            "image not attached: {}; the image is animated and its first frame could not be read. Use "
            "an available image tool to save its first frame as a PNG file, {}",
            what, kAskFirst);

    // The checks below measure what would be sent, which for an animation is its first frame and
    // not the file.
    std::string_view image = frame.animated ? std::string_view(frame.image) : content.bytes;
    auto size = image_size(image);
    // The first reason that applies is given. A first frame that was extracted needs no complete
    // file. Base64 makes 4 bytes of every 3 or rest of 3, so the largest image has 3,932,160
    // bytes, which give exactly 5 MiB.
    std::string_view reason;
    if (!content.complete() && !frame.animated)
        reason = "the file exceeds read_file's 10 MiB read limit";
    else if (!size)
        reason = "the image dimensions could not be verified";
    else if ((image.size() + 2) / 3 * 4 > kMaxImageBase64)
        reason = "the image exceeds the 5 MiB encoded attach limit";
    else if (size->width > kMaxImageSide || size->height > kMaxImageSide)
        reason = "the image exceeds 8000 pixels per side";
    if (!reason.empty())
        return fmt::format(
            "image not attached: {}; {}. Use an available image tool to save a smaller copy to a new file, "
            "{}",
            what, reason, kAskFirst);

    output.result.images.push_back(
        {.media_type = std::string(type), .base64 = std::make_shared<const std::string>(base64(image))});
    output.result.whole_file_seen = true;
    return fmt::format("image attached ({}, {} bytes){}", type, content.size,
                       frame.animated ? ": the first frame only, since the image is animated" : "");
}

ToolOutput show(const Request& request, const std::string& path, const Content& content,
                const ToolContext& context) {
    ToolOutput output;
    std::string text;
    // Text is tried first, so image_type sees only bytes that aren't UTF-8.
    if (is_utf8(content.bytes)) {
        Selection selection = select_lines(content.bytes, request);
        // Each part is needed: the file was read to its end, no line was cut or held back, all
        // were taken, and they start at the first. An empty file passes with 0 of 0 lines.
        bool whole = content.complete() && !selection.more && selection.lines.size() == selection.total &&
                     request.start_line == 1;
        output.result.whole_file_seen = whole;
        text = "\n" + show_lines(request, selection, content.complete(), whole);
    } else if (std::string_view type = image_type(content.bytes); !type.empty()) {
        text = show_image(content, type, output);
    } else {
        text = fmt::format("binary or non-utf8 file omitted ({} bytes)", content.size);
    }
    output.result.output = fmt::format("<path>{}</path>\n<content>{}</content>",
                                       relative_to(context.workspace_root, path), text);
    return output;
}

Result<Prepared> prepare(const ToolCall& call, const ToolContext& context,
                         const std::shared_ptr<SeenFiles>& seen) {
    Arguments arguments(kName, call.arguments_json);
    Request request;
    request.path = trim(arguments.text("path"));
    request.start_line = arguments.count("start_line", 1);
    // A larger count is lowered without a word here; the note after the lines then tells how many
    // there are.
    request.line_count = std::min(arguments.count("line_count", kStandardLines), kStandardLines);
    if (request.path.empty()) arguments.refuse_field("path", "must not be empty");
    if (arguments.refusal()) return *arguments.refusal();

    // Rules judge the place where a missing file would be, too: whether it is there is
    // not for everyone to know.
    auto path = resolve_path(context.workspace_root, request.path, {.reach = Reach::by_name});
    // Serves the rules only. The run goes by the first result, so a missing file still fails with
    // its own error.
    auto target = path ? path
                       : resolve_path(context.workspace_root, request.path,
                                      {.reach = Reach::by_name, .may_be_missing = true});
    policy::Action action{
        .call_id = call.id,
        .tool = call.name,
        .arguments_json = call.arguments_json,
        .kind = "read",
        .targets = rule_targets(context.workspace_root, request.path,
                                target.value_or(normal_path(context.workspace_root, request.path))),
        .read_only = true};
    // The resolved path is captured, not worked out again, so the run opens the place that was
    // judged.
    return make_run(std::move(action), [request, path, seen](const ToolContext& now) -> Result<ToolOutput> {
        if (!path) return failure(read_failure(path.error(), request.path));
        auto content = read_content(*path);
        if (!content) return failure(read_failure(content.error(), *path));
        // After a partial read, what was known of the file is dropped, so that a part never passes
        // for the whole.
        if (seen) content->complete() ? seen->read(*path, content->bytes) : seen->forget(*path);
        return show(request, *path, *content, now);
    });
}

}  // namespace

Tool read_file_tool(std::shared_ptr<SeenFiles> seen) {
    return {
        .definition = {.name = std::string(kName),
                       .description = "Read a text file as numbered lines, or view an image file (PNG, JPEG, "
                                      "GIF, WebP). For part of a large file, pass start_line and line_count.",
                       .parameters = R"({"type":"object","properties":{"path":{"type":"string"},)"
                                     R"("start_line":{"type":"integer"},"line_count":{"type":"integer"}},)"
                                     R"("required":["path"]})"},
        .verb_now = "Reading",
        .verb_done = "Read",
        .subject = "path",
        .noun = "file",
        .group = Tool::Group::read_only,
        .prepare = [seen = std::move(seen)](const ToolCall& call, const ToolContext& context) {
            return prepare(call, context, seen);
        }};
}

}  // namespace zelk::tools
