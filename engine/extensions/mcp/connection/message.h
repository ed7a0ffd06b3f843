#pragma once
#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>

#include "base/json/json.h"
#include "base/json/writer.h"

// One message between us and an MCP server: a JSON-RPC 2.0 object on a line of its own.
namespace zelk::extensions::mcp {

struct Message {
    json::Document document;  // what `body` lies in
    enum class Kind : uint8_t { result, error, notification, request } kind{};
    std::optional<uint64_t> id;  // of an answer: our request's; none: it says no number
    std::string raw_id;          // of their request, or an answer's: as it came
    std::string method;
    json::Value body;  // the result, the error, or the params, which may be absent

    bool is_answer() const { return kind == Kind::result || kind == Kind::error; }
};

// An error says why it is no message, as words; the document then stays where it is.
std::expected<Message, std::string_view> read_message(json::Document&& document);

// The request of ours that a text answers which is no message, or not even JSON: as far as it can be told.
std::optional<uint64_t> answered_by(std::string_view broken);

// An id as servers write it back: 7 or "7", never 07.
std::optional<uint64_t> read_id(json::Value id);

// A start of a text from a server that people may see: on one line, control and broken bytes as "?".
std::string excerpt(std::string_view text, size_t bytes);

// What each request says about us.
struct Stamp {
    std::string_view version;       // of the newer generation, which says it each time; else empty
    std::string_view capabilities;  // a JSON object
};

// A request or notification, but for its own params and `finish`.
class MessageWriter {
public:
    explicit MessageWriter(std::string_view method, std::optional<uint64_t> id = {}, const Stamp& stamp = {});
    json::Writer& params() { return writer_; }
    void raw(std::string_view name, std::string_view json);  // a finished value, which may have line breaks
    std::string finish();

private:
    std::string text_;
    json::Writer writer_{text_};
};
std::string result_message(std::string_view raw_id, std::string_view result);
std::string error_message(std::string_view raw_id, int code, std::string_view message);
void write_client_info(json::Writer& writer);

}  // namespace zelk::extensions::mcp
