#pragma once
#include <cstdint>
#include <expected>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/json/json.h"
#include "base/sync/cancel.h"

// JSON-RPC 2.0 with one object a line, for both ends of a pipe.
namespace zelk::rpc {

constexpr size_t kMaxFrameBytes = 8 << 20;  // without its line feed
constexpr size_t kMaxNesting = 256;         // of params, result and error, each itself counted

struct Id {
    enum class Kind { absent, null, integer, text } kind{};
    int64_t number{};
    std::string text;

    Id() = default;
    Id(int64_t number_) : kind(Kind::integer), number(number_) {}
    Id(std::string text_) : kind(Kind::text), text(std::move(text_)) {}
    bool operator==(const Id&) const = default;
};
std::string id_json(const Id& id);

// The codes of the protocol, and the answers that any server gives with them.
constexpr int kParseError = -32700, kInvalidRequest = -32600, kMethodNotFound = -32601,
              kInvalidParams = -32602, kInternalError = -32603, kRequestCancelled = -32800;
struct ErrorBody {
    int64_t code{};
    std::string message;
    std::string data = {};  // an object as JSON text, or empty
};

// Finished lines. Result, params and data are JSON texts; line breaks in them become blanks.
std::string result_line(const Id& id, std::string_view result);
std::string error_line(const Id& id, const ErrorBody& error);
std::string notification_line(std::string_view method, std::string_view params);
std::string request_line(const Id& id, std::string_view method, std::string_view params);

// A line that came. A request has a method and an id, a notification a method, an answer neither method nor
// other than an id with a result or an error.
struct Frame {
    json::Document document;  // what the values below lie in
    Id id;
    std::string_view method;  // empty: an answer
    json::Value params, result, error;
    bool is_request() const { return !method.empty() && id.kind != Id::Kind::absent; }
    bool is_answer() const { return method.empty(); }
};

// What a text that is no frame, or not even JSON, was to be, as far as it can be told: a request or
// notification, else an answer. Two ids are none.
struct Salvaged {
    Id id;
    bool asks{};
};
Salvaged salvage(std::string_view broken);

// Of a line that is no frame: what its sender is told; nothing where it was a notification.
struct BadFrame {
    std::string answer;
    Salvaged salvaged = {};  // who waits for an answer like this hears nothing more
};
std::expected<Frame, BadFrame> read_frame(std::string line);

// An object without what lies inside its members, nor their long texts: {"id":1,"params":{}}.
class Outline {
public:
    void add(std::string_view piece);  // of its text
    const std::string& text() const { return text_; }

private:
    std::string text_;
    size_t depth_ = 0, string_begin_ = 0;
    bool in_string_ = false, escaped_ = false;
};

// Reads lines from a descriptor.
class LineReader {
public:
    explicit LineReader(int fd, size_t max_bytes = kMaxFrameBytes) : fd_(fd), max_bytes_(max_bytes) {}

    // Without its line feed. LineTooLong when that many bytes were passed over: the next line can be read.
    // EndOfStream at the end, which drops a line that has no line feed.
    Result<std::string> next(Deadline deadline, const Cancel& cancel);
    // What the last long line was like.
    const std::string& passed_over() const { return passed_over_.text(); }

private:
    void pass_over(std::string_view piece);

    int fd_;
    size_t max_bytes_, searched_ = 0;
    std::string unread_;
    Outline passed_over_;
    bool skipping_ = false, ended_ = false;
};

// Requests of ours that wait for their answers.
class PendingCalls {
public:
    int64_t open();  // the id for a new request: 1, 2, …

    // The answer to that request. Cancelled or Timeout; the id is then forgotten.
    Result<Frame> wait(int64_t id, Deadline deadline, const Cancel& cancel);
    bool deliver(Frame answer);  // false: nobody waits for it

private:
    std::mutex mutex_;
    std::condition_variable changed_;
    std::map<int64_t, std::optional<Frame>> calls_;
    int64_t last_ = 0;
};

}  // namespace zelk::rpc
