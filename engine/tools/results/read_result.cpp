/*
 * Answers read_tool_result calls. The arguments become a Request when the call is prepared, and
 * bad ones turn into a refusal there; running it then takes one of three ways: a search through
 * saved records, the images of an earlier result, or text from the session's store. Text comes as
 * a byte window or as the matches of a query, and command replays are streamed for either, while
 * other outputs are loaded whole. Handles are turned into file names early, so what runs later
 * sees only the normalized form.
 */
#include "engine/tools/results/read_result.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/error_words.h"
#include "base/json/writer.h"
#include "base/text/cut.h"
#include "base/text/utf8.h"
#include "engine/sessions/store/saved_outputs.h"
#include "engine/tools/answer.h"
#include "engine/tools/arguments.h"
#include "engine/tools/results/command_replay.h"
#include "engine/tools/results/saved_search.h"
#include "engine/tools/wording/call_subject.h"

namespace zelk::tools {
namespace {

constexpr std::string_view kName = "read_tool_result";
constexpr uint64_t kStandardBytes = 8192;
// Caps a byte window, and is also where the collecting of matches stops.
constexpr uint64_t kMaxBytes = 65'536;
constexpr int kMaxMatches = 50;

// Either `search` is filled or `handle` is. The handle is already a file name as file_of gives it,
// and start_byte counts from 1, so taking 1 from it can't wrap around.
struct Request {
    std::string handle, query;
    Texts search;
    uint64_t start_byte = 1, byte_count = kStandardBytes;
};

// T12, m3, L1_000: what a compaction has put away is known by a letter and a number.
bool is_saved_id(std::string_view handle, std::string* file = nullptr) {
    // At least one character must follow the letter, as front() and back() below need one.
    if (handle.size() < 2 || std::string_view("TMLPtmlp").find(handle[0]) == std::string_view::npos)
        return false;
    std::string_view digits = handle.substr(1);
    if (digits.front() == '_' || digits.back() == '_') return false;
    uint64_t number = 0;
    for (char c : digits) {
        if (c == '_') continue;
        // The limit leaves room for one more digit: at most (UINT64_MAX - 9) / 10, times ten, plus
        // 9 still fits.
        if (c < '0' || c > '9' || number > (UINT64_MAX - 9) / 10) return false;
        number = number * 10 + static_cast<uint64_t>(c - '0');
    }
    // Clearing bit 0x20 makes the letter upper case, and the number is written anew: t1_2 gives
    // compacted-T12.txt and L1_000 gives compacted-L1000.txt. Number 0 is no ID, so callers may
    // use `file` only after a true answer.
    if (file) *file = fmt::format("compacted-{}{}.txt", static_cast<char>(handle[0] & ~0x20), number);
    return number != 0;
}

bool is_image_handle(std::string_view handle) { return handle.starts_with("image-result-"); }

// Gives the name in the store for what a model may have shortened: T12 becomes compacted-T12.txt,
// and result-ab becomes result-ab.txt. A handle with a dot is taken as complete.
std::string file_of(std::string handle) {
    if (std::string file; is_saved_id(handle, &file)) return file;
    bool bare =
        (handle.starts_with("result-") || is_image_handle(handle)) && handle.find('.') == std::string::npos;
    return bare ? handle + ".txt" : handle;
}

Texts read_phrases(Arguments& arguments) {
    json::Value search = arguments["search"];
    json::Value handle = arguments["handle"];
    // An explicit null counts as no handle, but an empty string is refused like other handles.
    if (handle && !handle.is(json::Kind::null))
        arguments.refuse(
            "read_tool_result: search finds saved turns and takes no handle; to find text in this "
            "handle's output, pass query instead");
    Texts phrases;
    // A single string is taken as a list of one phrase.
    if (search.string()) phrases.emplace_back(search.text());
    for (json::Value phrase : search.items()) phrases.emplace_back(phrase.text());
    if (phrases.empty() || phrases.size() > 3 ||
        std::ranges::any_of(phrases, [](const std::string& phrase) { return trim(phrase).empty(); }))
        arguments.refuse_field("search", "must be 1 to 3 non-empty strings");
    return phrases;
}

// Takes the fields either directly or wrapped in a "request" object. The string alternative is the
// refusal to show the model; a Request comes back only when no check has refused.
std::variant<Request, std::string> read_request(const std::string& arguments_json) {
    Arguments outer(kName, arguments_json);
    json::Value wrapped = outer["request"];
    if (wrapped && !wrapped.is(json::Kind::object)) outer.refuse_field("request", "must be an object");
    // Has to leave here, as the fields below are read from inside the wrapper.
    if (outer.refusal()) return *outer.refusal();
    Arguments arguments = outer.inner(wrapped ? wrapped : outer.object());

    Request request;
    if (arguments["search"]) {
        request.search = read_phrases(arguments);
    } else {
        request.handle = trim(arguments.text("handle"));
        // A value that isn't an integer counts as 0 here and is refused along with 0 and negative
        // ones.
        for (std::string_view field : {"start_byte", "byte_count"})
            if (arguments[field] && arguments[field].integer().value_or(0) < 1)
                arguments.refuse_field(field, "must be a positive integer");
        request.start_byte = arguments.count("start_byte", 1);
        // Asking for too much is no error: a byte_count of 100000 is served as 65536, and the
        // answer's end_byte tells where it ended.
        request.byte_count = std::min(arguments.count("byte_count", kStandardBytes), kMaxBytes);
        if (arguments["query"] && !arguments["query"].string())
            arguments.refuse_field("query", "must be a string");
        // Left untrimmed, so that read_text can tell a query of blanks, an error, from an empty
        // one, which asks for a range.
        request.query = arguments["query"].text();
        if (request.handle.empty()) arguments.refuse_field("handle", "must not be empty");
        request.handle = file_of(std::move(request.handle));
    }
    if (arguments.refusal()) return *arguments.refusal();
    return request;
}

// Builds two wordings of one failure. The model's keeps the handle and the error's name, with
// advice when the handle wasn't found; the user's is replaced by the plain reason as a sentence.
ToolOutput handle_failure(std::string_view handle, const Error& error) {
    DualText text;
    text += "read_tool_result failed for handle ";
    text.quote(handle) += fmt::format(": {}", error.name);
    if (error == "ResultHandleNotFound")
        text +=
            ". No exact match exists in the active tool-result store; handles are session-scoped and must be "
            "copied exactly from the tool result preview.";
    std::string reason = error_reason(error.name);
    // Starts the sentence with a capital, except where it begins with the lower-case name "zelk".
    if (!reason.empty() && reason[0] >= 'a' && reason[0] <= 'z' && !reason.starts_with("zelk "))
        reason[0] &= ~0x20;
    text.user = reason + ".";
    return failure(std::move(text));
}

// In UTF-8 the bytes after a character's first one look like 10xxxxxx.
bool is_continuation(char c) { return (c & 0xc0) == 0x80; }

// `text` is what follows byte `from` of `total`, as far as the request needs it.
std::string show_window(std::string_view tag, std::string_view end_of_text, std::string_view text,
                        const Request& request, size_t from, size_t total) {
    // A start behind the text is pulled back to its end and gives an empty window: start_byte 99
    // of 7 bytes is shown as 8 to 7.
    size_t start = std::min<size_t>(request.start_byte - 1, total);
    size_t end = std::min<size_t>(start + request.byte_count, total);
    // Whole characters; the next window begins where this one ends.
    while (start < total && is_continuation(text[start - from])) ++start;
    // In "aé日b", start_byte 3 is the second byte of é, so the start moves on to byte 4. With
    // byte_count 4 the window ends at byte 6, behind 日. With 3 it would end inside 日, so the end
    // falls back and nothing is shown.
    if (end < total)
        while (end > start && is_continuation(text[end - from])) --end;
    // The start can move past the end: byte 5 with byte_count 1 lies inside 日, so start becomes 6
    // while end is 5. Without this the length below would wrap around.
    end = std::max(start, end);
    return fmt::format("<{} handle=\"{}\" start_byte=\"{}\" end_byte=\"{}\" total_bytes=\"{}\">\n{}{}</{}>",
                       tag, request.handle, start + 1, end, total, text.substr(start - from, end - start),
                       end_of_text, tag);
}

// Lists lines with their numbers, matched by exact case. The query must not be empty, as it would
// then be found in every line.
std::string show_matches(std::string_view text, const Request& request, std::string_view query) {
    std::string shown =
        fmt::format("<tool_result_query handle=\"{}\">\nquery: {}\n", request.handle, json::quoted(query));
    int number = 0, matches = 0;
    for (std::string_view line : split(text, '\n')) {
        ++number;
        if (line.find(query) == line.npos) continue;
        // One line may be the whole output.
        if (line.size() > kMaxBytes) line = utf8_prefix(line, kMaxBytes);
        shown += fmt::format("{}|{}\n", number, line);
        // The size is tested after a line is added, so the last line shown is kept whole up to its
        // own limit.
        if (++matches == kMaxMatches || shown.size() >= kMaxBytes) break;
    }
    if (!matches) shown += "(no matches)\n";
    return shown + "</tool_result_query>";
}

// A command's output may be far bigger than our memory should be.
Result<std::string> read_command(const Request& request, std::string_view query,
                                 sessions::OpenSession& session) {
    Fd replay = TRY(session.open_output(request.handle));
    std::string kept;
    if (query.empty()) {
        // show_window looks at the byte behind the window and may move its start over up to three
        // continuation bytes; the four extra bytes cover both.
        const size_t from = request.start_byte - 1, most = request.byte_count + 4;  // and a whole character
        size_t total = 0;
        TRY(read_replay(replay.get(), [&](std::string_view block) {
            // What is left of `from` is skipped block by block: with from 10, a first block of 8
            // bytes is skipped whole and the next one from its third byte.
            size_t skipped = std::min(block.size(), from > total ? from - total : 0);
            total += block.size();
            // Once `kept` is full this adds nothing, but the reading goes on, because the answer
            // states the total size.
            kept += block.substr(skipped, most - kept.size());
        }));
        // The same clamping as show_window applies to its start, so its index into `kept` begins
        // at 0.
        return show_window("command_output", "", kept, request, std::min(from, total), total);
    }
    int matches = 0;
    TRY(read_replay(replay.get(), [&](std::string_view block) {
        // Here a match is a whole labelled block, not a line. read_replay can't be stopped from
        // its receiver, so later blocks are passed over; a broken frame among them still fails the
        // call.
        if (matches == kMaxMatches || kept.size() >= kMaxBytes || block.find(query) == block.npos) return;
        kept += utf8_prefix(block, kMaxBytes - kept.size());
        ++matches;
    }));
    return fmt::format("<command_output_query handle=\"{}\">\nquery: {}\n{}</command_output_query>",
                       request.handle, json::quoted(query), kept);
}

Result<std::string> read_text(const Request& request, sessions::OpenSession& session) {
    std::string_view query = trim(request.query);
    // A query was given but holds only blanks: showing a range instead would hide that nothing was
    // searched.
    if (!request.query.empty() && query.empty()) return fail("InvalidQuery");
    if (is_command_replay(request.handle)) return read_command(request, query, session);
    Shared text = TRY(session.read_output(request.handle));
    return query.empty() ? show_window("tool_result", "\n", *text, request, 0, text->size())
                         : show_matches(*text, request, query);
}

ToolOutput search(const Texts& phrases, sessions::OpenSession* session) {
    if (!session) return failure("Nothing is saved: this session has no tool-result store.");
    auto found = search_saved(phrases, *session);
    return found ? answer(*std::move(found))
                 : failure(fmt::format("Searching saved turns, tool calls and earlier compactions failed: {}",
                                       found.error().name));
}

// People read what the earlier call was about, not its number.
void note_recorded_call(const std::string& handle, sessions::OpenSession& session, ToolOutput& output) {
    constexpr size_t kStart = 8192;
    const auto record = session.read_output(handle);
    // The start of the record is enough to tell its call. When the record can't be read or names
    // no call, the output just goes without these two fields.
    const auto call = record ? recorded_call(std::string_view(**record).substr(0, kStart)) : std::nullopt;
    if (!call) return;
    output.result.opened_kind = call->kind;
    output.result.opened_target = call->target;
}

// The order matters: search and images come before the general session check because each has its
// own words for a missing session, and an image handle must not reach read_text, which would show
// the stored list as text.
Result<ToolOutput> run(const Request& request, const ToolContext& context) {
    if (!request.search.empty()) return search(request.search, context.session);
    if (is_image_handle(request.handle)) {
        if (!context.session) return failure("No active session image store is available.");
        // Byte offsets and queries have no meaning for pictures. byte_count alone is let through
        // and has no effect.
        if (!request.query.empty() || request.start_byte != 1)
            return failure(
                "Stored images are read as complete images. Use the handle without a query or byte offset.");
        auto images = read_saved_images(request.handle, *context.session);
        if (!images) return handle_failure(request.handle, images.error());
        ToolOutput output = answer(
            "Stored tool images attached to this result. They are sent to the model with your next "
            "request when this model accepts image input; when they cannot be sent, that request notes "
            "why and what to do instead.");
        output.result.images = *std::move(images);
        return output;
    }
    if (!context.session) return failure("No active session tool-result store is available.");
    auto text = read_text(request, *context.session);
    if (!text) return handle_failure(request.handle, text.error());
    ToolOutput output = answer(*std::move(text));
    // file_of has already turned t12 or T1_2 into this form, so one test covers all spellings.
    if (request.handle.starts_with("compacted-T"))
        note_recorded_call(request.handle, *context.session, output);
    return output;
}

// Parsing happens here so that a bad call is refused before it becomes a run. The closure owns its
// copy of the request and takes the context, with the session, only when it is run.
Result<Prepared> prepare(const ToolCall& call, const ToolContext&) {
    auto request = read_request(call.arguments_json);
    if (auto* refusal = std::get_if<std::string>(&request)) return *refusal;
    return make_run({.call_id = call.id,
                     .tool = call.name,
                     .arguments_json = call.arguments_json,
                     .kind = call.name,
                     .targets = {call.name},
                     .read_only = true},
                    [request = std::get<Request>(std::move(request))](const ToolContext& context) {
                        return run(request, context);
                    });
}

}  // namespace

// The stored text is a JSON array of images, whose data may be kept as blobs that are looked up by
// digest. One bad entry fails the whole list.
Result<std::vector<ToolImage>> read_saved_images(const std::string& handle, sessions::OpenSession& session) {
    Shared text = TRY(session.read_output(handle));
    auto list = TRY(json::Document::parse(*text));
    if (!list.root().is(json::Kind::array)) return fail("InvalidImageArtifact");
    auto blob = [&](std::string_view digest) -> Result<std::string> {
        return *TRY(session.read_blob(digest));
    };
    auto images = TRY(sessions::read_image_list(list.root(), blob));
    // An image must have its data or at least a reference to its source; with neither there would
    // be nothing to send.
    for (const ToolImage& image : images)
        if (!image.base64 && image.source_ref.empty()) return fail("InvalidImage");
    return images;
}

// Works on the raw arguments, before or without validation, so it looks into the "request" wrapper
// itself.
std::optional<ResultReadWords> result_read_words(json::Value arguments) {
    json::Value request = arguments["request"] ? arguments["request"] : arguments;
    if (request["search"]) return ResultReadWords{"Searching", "Searched", "earlier conversation"};
    std::string_view handle = trim(request["handle"].text());
    if (handle.empty()) return std::nullopt;
    bool command = is_command_replay(handle);
    // Comes before the query test: T12 is called "Opening" even when a query goes with it.
    if (is_saved_id(handle)) return ResultReadWords{"Opening", "Opened", "earlier conversation"};
    if (is_image_handle(handle)) return ResultReadWords{"Reloading", "Reloaded", "saved images"};
    if (!request["query"].text().empty())
        return ResultReadWords{"Searching", "Searched", command ? "command output" : "saved output"};
    return ResultReadWords{"Reading", "Read", command ? "more command output" : "more output"};
}

// The limit of three phrases stands both in this schema and in read_phrases, so change them
// together.
Tool read_tool_result_tool() {
    return {
        .definition =
            {.name = std::string(kName),
             .description = "Read more of a truncated tool result by its handle: pass query to find lines "
                            "containing some text, or start_byte and byte_count for a byte range. To find "
                            "earlier turns and tool calls after context compaction, pass search instead of a "
                            "handle.",
             .parameters =
                 R"({"type":"object","properties":{"handle":{"type":"string","description":)"
                 R"("From a truncated result, or a saved ID such as T12."},"query":{"type":"string",)"
                 R"("description":"Text to find in the handle's output."},"start_byte":{"type":"integer",)"
                 R"("description":"1-based."},"byte_count":{"type":"integer"},"search":{"type":"array",)"
                 R"("description":"Without a handle: up to three phrases to find in turns and tool calls )"
                 R"(saved by compaction.","maxItems":3,"items":{"type":"string"}}},)"
                 R"("additionalProperties":false})"},
        .verb_now = "Reading",
        .verb_done = "Read",
        .noun = "saved output",
        .group = Tool::Group::read_only,
        .prepare = prepare};
}

}  // namespace zelk::tools
