/*
 * Turns the outcome of a tool call into what the model, or a person or script, gets to read.
 * render_call picks the path: a result is rebuilt into one JSON object, checked for depth, shape
 * and sizes, and then written as plain text or as a JSON record; a protocol error becomes a
 * message with its code; a call that ended otherwise becomes a sentence about why. Content that
 * breaks a rule yields a CallText of kind `failed`, while the only error returned is Cancelled.
 * Checks come before writing, so the writers rely on the shapes that check_item let through.
 */
#include "engine/extensions/mcp/calls/call_result.h"

#include <fmt/core.h>

#include <algorithm>

#include "base/json/values.h"
#include "base/json/writer.h"
#include "base/text/base64.h"
#include "base/text/cut.h"
#include "base/text/decimal.h"
#include "base/text/display.h"
#include "base/text/utf8.h"

namespace zelk::extensions::mcp {
namespace {

using json::Writer;

// Limits on base64 count its characters, not the decoded bytes: 5 MiB of image data is at most
// 3.75 MiB of picture.
constexpr size_t kMostStringBytes = 4096, kMostDescriptionBytes = 65'536, kMostMetadataBytes = 131'072,
                 kMostItems = 256, kMostResourceBytes = 1 << 20, kMostTextBytes = 8 << 20,
                 kMostImageBytes = 5 << 20, kMostLevels = 128, kMostMessageBytes = 65'536;

constexpr std::string_view kImageNote = "image content",
                           kMediaNote = "unsupported media; content was not sent to the model",
                           kBinaryNote = "binary resource content was not sent to the model";

bool is_text_in(json::Value value, size_t bytes) { return value.string() && value.text().size() <= bytes; }
bool is_optional_text(json::Value value, size_t bytes) { return !value || is_text_in(value, bytes); }
// The length must be a multiple of 4, so unpadded data is refused: `YWI=` passes and `YWI`
// doesn't.
bool is_base64(json::Value value, size_t bytes) {
    const std::string_view text = value.text();
    return is_text_in(value, bytes) && text.size() % 4 == 0 && from_base64(text);
}
bool is_shown_image(std::string_view type) {
    return is_one_of(type, {"image/png", "image/jpeg", "image/gif", "image/webp"});
}

Result<void> check_metadata(json::Value value) {
    if (value && !value.is(json::Kind::object)) return fail("InvalidContent");
    // The raw size is looked at first, as it costs little; only when that is too large is the
    // value compacted, so that mere spacing doesn't break the limit.
    if (value && value.raw().size() > kMostMetadataBytes && json::compact(value).size() > kMostMetadataBytes)
        return fail("MetadataLimitExceeded");
    return {};
}

Result<void> check_item_annotations(json::Value annotations) {
    TRY(check_metadata(annotations));
    const json::Value audience = annotations["audience"], priority = annotations["priority"];
    if (audience && (!audience.is(json::Kind::array) || audience.size() > 2)) return fail("InvalidContent");
    for (json::Value reader : audience.items())
        if (!is_one_of(reader.text(), {"user", "assistant"})) return fail("InvalidContent");
    // A missing priority counts as 0 and passes; one that isn't a number becomes -1 and fails the
    // range check below.
    const double weight = priority.number().value_or(priority ? -1 : 0);
    if (weight < 0 || weight > 1 || !is_optional_text(annotations["lastModified"], kMostStringBytes))
        return fail("InvalidContent");
    return {};
}

Result<void> check_resource(json::Value resource, size_t text_bytes) {
    const json::Value text = resource["text"], blob = resource["blob"];
    TRY(check_metadata(resource["_meta"]));
    // Exactly one of text and blob must be there, which is what comparing the two as bools asks;
    // with both or neither the resource is refused.
    const bool good = is_text_in(resource["uri"], kMostResourceBytes) &&
                      is_optional_text(resource["mimeType"], kMostStringBytes) &&
                      static_cast<bool>(text) != static_cast<bool>(blob) &&
                      is_optional_text(text, text_bytes) && (!blob || is_base64(blob, kMostResourceBytes));
    return good ? Result<void>() : fail("InvalidContent");
}

Result<void> check_link(json::Value link) {
    if (!is_text_in(link["uri"], kMostResourceBytes) || !is_text_in(link["name"], kMostStringBytes) ||
        !is_optional_text(link["title"], kMostStringBytes) ||
        !is_optional_text(link["mimeType"], kMostStringBytes) ||
        !is_optional_text(link["description"], kMostDescriptionBytes))
        return fail("InvalidContent");
    if (link["icons"]) TRY(check_icons(link["icons"]));
    if (json::Value size = link["size"]) {
        auto number = size.is(json::Kind::number) ? Decimal::read(size.raw()) : fail("InvalidContent");
        // Compared as decimals because a double can't tell the largest unsigned 64-bit number,
        // 18446744073709551615, from the one above it.
        static const Decimal most = Decimal::read("18446744073709551615").value();
        if (!number || !number->is_integer() || number->is_negative() || *number > most)
            return fail("InvalidContent");
    }
    return {};
}

// An unknown type fails, and with it the whole result. `text_bytes` bounds plain texts and the
// text of resources; the other limits are fixed, such as 5 MiB for an image but 1 MiB for audio.
Result<void> check_item(json::Value item, size_t text_bytes) {
    const std::string_view type = item["type"].text();
    TRY(check_item_annotations(item["annotations"]));
    TRY(check_metadata(item["_meta"]));
    if (type == "text") return is_text_in(item["text"], text_bytes) ? Result<void>() : fail("InvalidContent");
    if (type == "image" || type == "audio") {
        const size_t most = type == "image" ? kMostImageBytes : kMostResourceBytes;
        const bool good = is_text_in(item["mimeType"], kMostStringBytes) && is_base64(item["data"], most);
        return good ? Result<void>() : fail("InvalidContent");
    }
    if (type == "resource_link") return check_link(item);
    if (type == "resource") return check_resource(item["resource"], text_bytes);
    return fail("InvalidContent");
}

// --- writing it for the model ---

std::string readable(std::string_view text) {
    // Text that isn't valid UTF-8 is replaced whole, not repaired, by a note that gives its size.
    return is_utf8(text) ? std::string(text)
                         : fmt::format("binary or non-utf8 tool output omitted ({} bytes)", text.size());
}

// The object without what no model can read, and a note in its place.
void write_noted(Writer& writer, json::Value object, std::string_view without, std::string_view note) {
    writer.begin_object();
    // A `delivery` member that the server sent is left out too, or the object would hold that key
    // twice.
    for (auto [key, value] : object.members())
        if (key != without && key != "delivery") writer.key(key).raw(json::compact(value));
    writer.member("delivery", note).end_object();
}

void write_item(Writer& writer, json::Value item) {
    const std::string_view type = item["type"].text(), media = item["mimeType"].text();
    if (type == "image" || type == "audio")
        return write_noted(writer, item, "data",
                           type == "image" && is_shown_image(media) ? kImageNote : kMediaNote);
    const json::Value resource = item["resource"];
    // Only a resource with a blob needs its inner object rewritten; text, links and text resources
    // go through whole, just compacted.
    if (type != "resource" || !resource["blob"]) {
        writer.raw(json::compact(item));
        return;
    }
    writer.begin_object();
    for (auto [key, value] : item.members()) {
        writer.key(key);
        if (key != "resource")
            writer.raw(json::compact(value));
        else
            write_noted(writer, value, "blob",
                        is_shown_image(value["mimeType"].text()) ? kImageNote : kBinaryNote);
    }
    writer.end_object();
}

// A text that only repeats the structured content.
bool repeats(json::Value item, json::Value structured) {
    // Exactly two members, so a text with annotations or _meta is kept: dropping it would lose
    // them.
    if (item.size() != 2 || item["type"].text() != "text" || !item["text"].string()) return false;
    const std::string_view text = item["text"].text();
    // Saves a parse: a text without any opening bracket can't equal an object or array that has
    // members. `12 files` beside {"count":12} is told apart here.
    if (text.empty() || (text.find_first_of("{[") == text.npos && structured.size() > 0)) return false;
    auto document = json::Document::parse(std::string(text));
    return document && json::same_value(document->root(), structured);
}

std::string result_json(json::Value result, bool drop_repeated, size_t* dropped = nullptr) {
    const json::Value structured = result["structuredContent"];
    const bool has_structured = structured && !structured.is(json::Kind::null);
    // An error keeps its texts even when they repeat the structured content.
    const bool drop = drop_repeated && has_structured && !result["isError"].boolean().value_or(false);
    std::string text;
    Writer writer(text);
    writer.begin_object().key("content").begin_array();
    for (json::Value item : result["content"].items()) {
        if (drop && repeats(item, structured)) {
            // One more for the comma, so that the caller can add up the size from before the
            // dropping.
            if (dropped) *dropped += item.raw().size() + 1;
            continue;
        }
        write_item(writer, item);
    }
    writer.end_array();
    if (has_structured) writer.key("structuredContent").raw(json::compact(structured));
    writer.member("isError", result["isError"].boolean().value_or(false)).end_object();
    return text;
}

// All texts in it, one after the other: what is worth keeping of a result that is too large.
void collect_texts(json::Value value, std::string& all) {
    // Pieces are parted by a line break. Of an object only `text` and `content` are followed, so
    // `type` or `mimeType` don't end up in the text.
    if (value.string()) all.append(all.empty() ? "" : "\n").append(readable(value.text()));
    for (json::Value item : value.items()) collect_texts(item, all);
    for (auto [key, member] : value.members())
        if (is_one_of(key, {"text", "content"})) collect_texts(member, all);
}

std::string cut_record(const CallWording& wording, json::Value result, size_t original) {
    std::string all;
    collect_texts(result["content"], all);
    const std::string note =
        fmt::format("\n... [mcp tool result truncated for {}/{}: original {} bytes; cap is {} bytes]\n",
                    wording.server, wording.tool, original, wording.most_bytes);
    auto record = [&](const std::string& text) {
        std::string out;
        Writer writer(out);
        writer.begin_object()
            .member("server", wording.server)
            .member("tool", wording.tool)
            .key("result")
            .begin_object();
        writer.key("content")
            .begin_array()
            .begin_object()
            .member("type", "text")
            .member("text", text)
            .end_object()
            .end_array();
        writer.member("truncated", true)
            .member("original_bytes", original)
            .member("cap_bytes", wording.most_bytes);
        writer.end_object().end_object();
        return out;
    };
    // Escapes take room of their own: as much of the text as still fits once it is written.
    size_t least = 0, most = std::min(all.size(), wording.most_bytes);
    // Searches for the longest prefix by halves, writing the whole record each time. Rounding the
    // middle up ends the loop: from least 4 and most 5 the middle is 5, so either bound moves,
    // where rounding down would try 4 for ever.
    while (least < most) {
        const size_t middle = least + (most - least + 1) / 2;
        if (record(std::string(utf8_prefix(all, middle)) + note).size() <= wording.most_bytes)
            least = middle;
        else
            most = middle - 1;
    }
    return record(std::string(utf8_prefix(all, least)) + note);
}

// Only whole units are used, so the limit is never rounded: 2048 is `2 KiB`, 1536 stays `1536
// bytes`.
std::string size_words(size_t bytes) {
    if (bytes >= 1 << 20 && bytes % (1 << 20) == 0) return fmt::format("{} MiB", bytes >> 20);
    if (bytes >= 1024 && bytes % 1024 == 0) return fmt::format("{} KiB", bytes >> 10);
    return fmt::format("{} bytes", bytes);
}

CallText too_large(const CallWording& wording, bool restarted) {
    const std::string size = size_words(wording.most_bytes);
    std::string text = fmt::format(
        "{} ran and returned more than {}, over the {} zelk takes from one call; nothing was "
        "saved. Ask the tool for less, such as one page.",
        printable(wording.tool), size, size);
    if (restarted) text += " zelk restarted the MCP server.";
    return {.kind = CallText::Kind::too_large, .text = std::move(text)};
}

CallText broken(std::string_view error) {
    // Too much nesting can arrive under either name and gets a sentence; other errors are told by
    // their name.
    if (error == "NestingTooDeep" || error == "TooDeep")
        return {CallText::Kind::failed,
                "MCP protocol failure: the server's reply is nested deeper than zelk accepts (128 levels)"};
    return {CallText::Kind::failed, fmt::format("MCP protocol failure: {}", error)};
}

// Line by line for people and scripts; nothing when it doesn't fit.
std::optional<std::string> plain_text(json::Value result, size_t most_bytes) {
    auto line = [](std::string_view text) {
        std::string shown = readable(text);
        if (!shown.ends_with('\n')) shown += '\n';
        return shown;
    };
    const json::Value structured = result["structuredContent"];
    std::string texts;
    bool has_texts = false;
    for (json::Value item : result["content"].items()) {
        if (!item["text"].string()) continue;
        has_texts = true;
        texts += line(item["text"].text());
    }
    auto fitting = [&](std::string text) {
        return text.size() <= most_bytes ? std::optional(std::move(text)) : std::nullopt;
    };
    if (structured && !structured.is(json::Kind::null)) {
        const json::Value only = structured["result"];
        // A lone string under `result` is unwrapped: {"result":"42"} prints 42, while
        // {"result":42} stays JSON.
        const bool is_text = structured.size() == 1 && only.string();
        if (auto text = fitting(is_text ? line(only.text()) : json::compact(structured) + "\n")) return text;
        // Structured content that is too long gives way to the texts, if there are any and they
        // fit.
        return has_texts ? fitting(std::move(texts)) : std::nullopt;
    }
    // Without any text, such as for a lone image, the result is shown as JSON with notes in place
    // of the data.
    return fitting(has_texts ? std::move(texts) : result_json(result, false) + "\n");
}

// InvalidCallResult, InvalidContent, InvalidTool, MetadataLimitExceeded, UnsupportedResultType.
Result<void> check_call_result(json::Value result, bool any_length_of_text) {
    if (!result.is(json::Kind::object)) return fail("InvalidCallResult");
    const json::Value type = result["resultType"], content = result["content"], is_error = result["isError"];
    if (type && !type.string()) return fail("InvalidCallResult");
    // A missing resultType counts as complete.
    if (type && type.text() != "complete") return fail("UnsupportedResultType");
    if (!content.is(json::Kind::array)) return fail("InvalidCallResult");
    if (content.size() > kMostItems) return fail("InvalidContent");
    // Plain output has a cap of its own in plain_text, so texts of any length pass here; a
    // record's texts may have 8 MiB each.
    for (json::Value item : content.items())
        TRY(check_item(item, any_length_of_text ? SIZE_MAX : kMostTextBytes));
    return is_error && !is_error.boolean() ? fail("InvalidCallResult") : Result<void>();
}

CallText render_result(const CallOutcome& outcome, const CallWording& wording) {
    std::string text;
    Writer writer(text);
    // The content and the structured part are spliced in as they came; whether they are valid JSON
    // shows only when the whole is parsed.
    writer.begin_object().key("content").raw(outcome.content);
    if (!outcome.structured.empty()) writer.key("structuredContent").raw(outcome.structured);
    writer.member("isError", outcome.is_error).end_object();
    // Measured before parsing, so that too much nesting gets its own words instead of
    // InvalidEnvelope. The parser is allowed one level more than this limit.
    if (json::deeper_than(text, kMostLevels)) return broken("NestingTooDeep");
    auto document = json::Document::parse(std::move(text), {.max_depth = kMostLevels + 1});
    if (!document) return broken("InvalidEnvelope");
    const json::Value result = document->root();
    if (auto checked = check_call_result(result, !wording.as_record); !checked)
        return broken(checked.error().name);

    CallText shown{.kind = outcome.is_error ? CallText::Kind::tool_error : CallText::Kind::ok};
    if (!wording.as_record) {
        auto plain = plain_text(result, wording.most_bytes);
        if (!plain) return too_large(wording, false);
        shown.text = *std::move(plain);
        return shown;
    }
    for (json::Value item : result["content"].items()) {
        // An embedded resource keeps its type and data one level deeper, and calls the data
        // `blob`.
        const json::Value resource = item["resource"], holder = resource ? resource : item;
        const std::string_view type = holder["mimeType"].text(),
                               data = holder[resource ? "blob" : "data"].text();
        // Audio is left out even if it claims an image type, to match the note that write_item
        // gives it.
        if (!data.empty() && is_shown_image(type) && item["type"].text() != "audio")
            shown.images.push_back({std::string(type), std::string(data)});
    }
    size_t dropped = 0;
    Writer record(shown.text);
    record.begin_object().member("server", wording.server).member("tool", wording.tool);
    record.key("result").raw(result_json(result, true, &dropped)).end_object();
    // The cap applies to the record after repeated texts were dropped, but the note in a cut
    // record gives the size with them. Pictures were collected before, so cutting the record
    // doesn't lose them.
    if (shown.text.size() > wording.most_bytes)
        shown.text = cut_record(wording, result, shown.text.size() + dropped);
    return shown;
}

CallText render_error(const CallOutcome& outcome) {
    auto message = json::Document::parse(outcome.message);
    if (!message || !is_text_in(message->root(), kMostMessageBytes)) return broken("InvalidEnvelope");
    std::string text =
        fmt::format("MCP protocol error {}: {}", outcome.code, readable(message->root().text()));
    // Empty data is read as null, and both mean that there is none; data that isn't valid JSON is
    // left out too.
    auto data = json::Document::parse(outcome.data.empty() ? "null" : outcome.data);
    if (data && !data->root().is(json::Kind::null)) {
        const std::string shown = json::compact(data->root());
        if (shown.size() > kMostMetadataBytes) return broken("MetadataLimitExceeded");
        text += "; data=" + shown;
    }
    return {CallText::Kind::failed, std::move(text)};
}

// The phrases have no full stop at the end, since render_call adds it. needs_sign_in is empty
// because render_call answers that case itself before it gets here.
std::string_view words_for_why(CallOutcome::Why why) {
    using Why = CallOutcome::Why;
    switch (why) {
        case Why::server_gone: return "the server went away";
        case Why::connection_failed: return "the connection failed";
        case Why::cancelled: return "cancelled";
        case Why::input_loop: return "the server asked for input too many times";
        case Why::input_unavailable: return "the server asked for input zelk can't give";
        case Why::malformed_answer: return "the server's answer was malformed";
        case Why::needs_sign_in: return "";
        case Why::sign_in_unreachable:
            return "its login couldn't be renewed because the sign-in server didn't answer. The tool didn't "
                   "run; try again shortly";
        case Why::unknown_server: return "it is not configured any more";
        case Why::server_full:
            return "too many calls to it are running. Nothing ran; run it again when its other "
                   "calls finish";
    }
    return "failure";
}

}  // namespace

// The order of the checks decides the wording: an oversized result is told as such only in plain
// mode, and a call that was cancelled because its time ran out isn't reported as Cancelled but
// gets the timeout text.
Result<CallText> render_call(const CallOutcome& outcome, const CallWording& wording) {
    if (outcome.kind == CallOutcome::Kind::result) return render_result(outcome, wording);
    if (outcome.kind == CallOutcome::Kind::error) return render_error(outcome);
    if (outcome.too_large && !wording.as_record) return too_large(wording, outcome.restarted);
    if (outcome.why == CallOutcome::Why::cancelled && !outcome.timed_out) return fail("Cancelled");
    if (outcome.why == CallOutcome::Why::needs_sign_in)
        return CallText{CallText::Kind::tool_error,
                        login_needed(wording.server, wording.sign_in, wording.sign_in_reason)};
    std::string text;
    if (outcome.timed_out) {
        text = fmt::format(
            "zelk stopped waiting for MCP server '{}': it did not answer within its operation timeout.",
            wording.server);
        if (outcome.may_have_run) text += " The tool may have run.";
        if (wording.sign_in != SignInHint::editor)
            text += " Raise operation_timeout_ms for this server in its MCP config if it needs longer.";
    } else {
        // A detail in the outcome is preferred to the fixed phrase for `why`. may_have_run warns
        // whoever would simply repeat the call that its effects may already be there.
        text = fmt::format(
            "MCP server '{}' ended the call: {}", wording.server,
            outcome.detail.empty() ? words_for_why(outcome.why) : std::string_view(outcome.detail));
        text += outcome.may_have_run ? ". The tool may have run." : ".";
    }
    return CallText{CallText::Kind::failed, std::move(text)};
}

}  // namespace zelk::extensions::mcp
