/*
 * Turns a parsed document into a Message, or into words on why it is none, and writes the
 * requests, notifications, results and errors that go the other way. read_message sorts the root's
 * fields, checks them against each other, settles the kind and takes the document over last.
 * MessageWriter opens the message and its params in the constructor, lets the caller add members,
 * and closes both in finish.
 */
#include "engine/extensions/mcp/connection/message.h"

#include <algorithm>

#include "base/net/json_rpc.h"
#include "base/text/number.h"
#include "base/text/utf8.h"
#include "base/version.h"

namespace zelk::extensions::mcp {
namespace {

constexpr std::string_view kMeta = "io.modelcontextprotocol/";
constexpr std::string_view kNoMessage = "it isn't valid JSON-RPC";

// A leading zero is refused unless it is the whole text: 0 and 7 pass, 07 doesn't, or it would
// match request 7.
std::optional<uint64_t> id_number(std::string_view text) {
    return text.size() > 1 && text[0] == '0' ? std::nullopt : read_number<uint64_t>(text);
}

// Valid JSON has raw line breaks only between its tokens, as strings must escape them, so blanks
// change no value.
std::string on_one_line(std::string_view json) {
    std::string text(json);
    std::ranges::replace_if(text, [](char c) { return c == '\n' || c == '\r'; }, ' ');
    return text;
}

}  // namespace

std::optional<uint64_t> read_id(json::Value id) {
    return id_number(id.string() ? id.text() : id.is(json::Kind::number) ? id.raw() : std::string_view());
}

std::expected<Message, std::string_view> read_message(json::Document&& document) {
    const json::Value root = document.root();
    json::Value version, id, method, params, result, error;
    for (auto [key, value] : root.members()) {
        json::Value* field = key == "jsonrpc"  ? &version
                             : key == "id"     ? &id
                             : key == "method" ? &method
                             : key == "params" ? &params
                             : key == "result" ? &result
                             : key == "error"  ? &error
                                               : nullptr;
        if (!field) continue;
        // A field that comes twice voids the message, so neither the first nor the last one wins.
        // Unknown fields are skipped.
        if (*field) return std::unexpected(kNoMessage);
        *field = value;
    }
    if (version.text() != "2.0") return std::unexpected("its jsonrpc isn't \"2.0\"");
    // With a method there may be neither result nor error; without one, exactly one of the two,
    // which is what comparing the bools tests.
    if (method ? result || error : static_cast<bool>(result) == static_cast<bool>(error))
        return std::unexpected("it has both a result and an error, or neither");
    if (params && (!method || !params.is(json::Kind::object))) return std::unexpected(kNoMessage);

    Message message;
    message.raw_id = id.raw();
    if (!method) {
        // A number must be written as an integer: 7 passes, 7.0 and 7e0 don't. An answer may also
        // have a null id, which JSON-RPC uses when the request's id couldn't be read.
        const bool number =
            id.is(json::Kind::number) && id.raw().find_first_of(".eE") == std::string_view::npos;
        if (id && !number && !id.string() && !id.is(json::Kind::null)) return std::unexpected(kNoMessage);
        if (id.is(json::Kind::number) && !number) return std::unexpected(kNoMessage);
        message.id = read_id(id);
        if (result && !result.is(json::Kind::object)) return std::unexpected("its result isn't an object");
        if (error && (!error["code"].integer() || !error["message"].string()))
            return std::unexpected("its error isn't an error object");
        message.kind = result ? Message::Kind::result : Message::Kind::error;
        message.body = result ? result : error;
    } else {
        if (!method.string()) return std::unexpected(kNoMessage);
        const bool number =
            id.is(json::Kind::number) && id.raw().find_first_of(".eE") == std::string_view::npos;
        // Unlike in an answer, null is no id here. Whether there is an id at all tells a request
        // from a notification.
        if (id && !id.string() && !number) return std::unexpected(kNoMessage);
        message.kind = id ? Message::Kind::request : Message::Kind::notification;
        message.method = method.text();
        message.body = params;
    }
    message.document = std::move(document);  // its tree stays where it is, and the values with it
    return message;
}

// If what was salvaged asks something, its id is one of the server's own counting and could equal
// one of ours by chance, so it names no request.
std::optional<uint64_t> answered_by(std::string_view broken) {
    const rpc::Salvaged salvaged = rpc::salvage(broken);
    if (salvaged.asks) return std::nullopt;
    const rpc::Id& id = salvaged.id;
    return id_number(id.kind == rpc::Id::Kind::integer ? std::to_string(id.number) : id.text);
}

// The limit is on the bytes read, and the dots come on top of it. A line break becomes a question
// mark too, which keeps the result on one line.
std::string excerpt(std::string_view text, size_t bytes) {
    const std::string_view kept = utf8_prefix(text, bytes);
    std::string shown;
    for (size_t at = 0; at < kept.size();) {
        const Utf8Step step = utf8_step(kept, at);
        if (!step.valid || step.character < 0x20 || step.character == 0x7f) {
            shown += '?';
        } else {
            shown += kept.substr(at, step.size);
        }
        at += step.size;
    }
    return kept.size() < text.size() ? shown + "..." : shown;
}

void write_client_info(json::Writer& writer) {
    writer.begin_object().member("name", "zelk").member("version", ZELK_VERSION).end_object();
}

// Both ways out leave params open, as finish expects. The progress token is the request's own id,
// so progress can be matched to its request without another table.
MessageWriter::MessageWriter(std::string_view method, std::optional<uint64_t> id, const Stamp& stamp) {
    writer_.begin_object().member("jsonrpc", "2.0");
    if (id) writer_.member("id", *id);
    writer_.member("method", method).key("params").begin_object();
    if (!id) return;
    writer_.key("_meta").begin_object().member("progressToken", *id);
    if (!stamp.version.empty()) {
        writer_.member(std::string(kMeta) + "protocolVersion", stamp.version);
        writer_.key(std::string(kMeta) + "clientCapabilities").raw(stamp.capabilities);
        write_client_info(writer_.key(std::string(kMeta) + "clientInfo"));
    }
    writer_.end_object();
}

void MessageWriter::raw(std::string_view name, std::string_view json) {
    writer_.key(name).raw(on_one_line(json));
}

// Closes params, then the message. The text is moved out, so the writer is used up.
std::string MessageWriter::finish() {
    writer_.end_object().end_object();
    return std::move(text_);
}

// The id goes back exactly as it came: "7" stays a string and 7 a number.
std::string result_message(std::string_view raw_id, std::string_view result) {
    std::string text;
    json::Writer(text)
        .begin_object()
        .member("jsonrpc", "2.0")
        .key("id")
        .raw(raw_id)
        .key("result")
        .raw(on_one_line(result))
        .end_object();
    return text;
}

std::string error_message(std::string_view raw_id, int code, std::string_view message) {
    std::string text;
    json::Writer writer(text);
    writer.begin_object().member("jsonrpc", "2.0").key("id").raw(raw_id).key("error").begin_object();
    writer.member("code", code).member("message", message).end_object().end_object();
    return text;
}

}  // namespace zelk::extensions::mcp
