/*
 * Turns JSON-RPC messages into single lines and lines back into frames. An incoming line goes
 * through the strict parse of read_whole, and one that fails is walked again by salvage for its
 * id. LineReader cuts a descriptor's bytes into lines; what is too long for it goes to an Outline,
 * whose short text a caller can hand to salvage. PendingCalls joins the thread that waits for an
 * answer with the one that reads it, by a map under one mutex.
 */
#include "base/net/json_rpc.h"

#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "base/json/writer.h"
#include "base/trace/trace.h"

namespace zelk::rpc {
namespace {

// Depth of the second parse, which a line gets after failing the first for its nesting, so that
// its id and method can still be read.
constexpr size_t kMaxSalvagedNesting = 1 << 20;
constexpr size_t kReadBytes = 64 << 10;

// Valid JSON has raw line breaks only between its tokens, so a blank in their place changes no
// value. The search starts at the appended part.
void add_json(std::string& out, std::string_view json) {
    size_t start = out.size();
    out += json;
    for (char feed : {'\n', '\r'})
        for (size_t at = start; (at = out.find(feed, at)) != out.npos;) out[at] = ' ';
}

std::string line_start(const Id& id, size_t room) {
    std::string line;
    line.reserve(room + id.text.size() + 96);
    line = R"({"jsonrpc":"2.0","id":)";
    line += id_json(id);
    return line;
}

// The value itself uses up one level: [[]] nests deeper than 1 but not than 2. The recursion ends
// where the levels do, however deep the document goes on.
bool nests_deeper(json::Value value, size_t levels) {
    if (value.is(json::Kind::array)) {
        if (levels == 0) return true;
        for (json::Value item : value.items())
            if (nests_deeper(item, levels - 1)) return true;
    } else if (value.is(json::Kind::object)) {
        if (levels == 0) return true;
        for (json::Member member : value.members())
            if (nests_deeper(member.value, levels - 1)) return true;
    }
    return false;
}

// No id at all gives an Id of kind absent; nullopt means that the member is there but can't be an
// id, such as 1.5 or an object.
std::optional<Id> read_id(json::Value value) {
    Id id;
    if (value.is(json::Kind::absent)) return id;
    if (value.is(json::Kind::null)) {
        id.kind = Id::Kind::null;
        return id;
    }
    if (auto number = value.integer()) return Id(*number);
    if (value.is(json::Kind::string)) return Id(std::string(value.text()));
    return {};
}

std::unexpected<BadFrame> invalid() {
    return std::unexpected(BadFrame{error_line({}, {kInvalidRequest, "Parse error"})});
}

// Only a frame with a method is a request whose sender waits; an answer gets no answer with its id.
std::unexpected<BadFrame> too_deep(json::Value root) {
    std::string_view method = root["method"].text();
    Id id;
    if (!method.empty()) {
        // A notification has no sender waiting, so the empty answer tells the caller to write
        // nothing, and the trace is what remains of it.
        if (!root["id"] && !root["result"] && !root["error"]) {
            trace("rpc", "notification {} nests deeper than {}", method.substr(0, 64), kMaxNesting);
            return std::unexpected(BadFrame{{}});
        }
        auto read = read_id(root["id"]);
        if (read && read->kind != Id::Kind::null) id = std::move(*read);
    }
    return std::unexpected(BadFrame{error_line(id, {kInvalidRequest, "Frame nests too deeply"})});
}

std::expected<Frame, BadFrame> read_whole(const std::string& line) {
    // The frame itself is one level above its members.
    auto document = json::Document::parse(line, {.max_depth = kMaxNesting + 1});
    bool deep = !document && document.error() == "TooDeep";
    if (deep) {
        document = json::Document::parse(line, {.max_depth = kMaxSalvagedNesting});
        // Too deep even for this parse: there is no root to read an id from, so the error carries
        // null.
        if (!document && document.error() == "TooDeep") return too_deep({});
    }
    if (!document) return std::unexpected(BadFrame{error_line({}, {kParseError, "Parse error"})});

    Frame frame{.document = std::move(*document)};
    json::Value root = frame.document.root();
    if (!root.is(json::Kind::object)) return invalid();
    auto id = read_id(root["id"]);
    json::Value method = root["method"];
    if (!id || (method && !method.is(json::Kind::string))) return invalid();
    frame.id = std::move(*id);
    frame.method = method.text();
    frame.params = root["params"];
    frame.result = root["result"];
    frame.error = root["error"];
    // Depth counts in these three members alone. A line whose deep part lies in some other member
    // passes, though the first parse refused it.
    for (json::Value member : {frame.params, frame.result, frame.error})
        if (deep && nests_deeper(member, kMaxNesting)) return too_deep(root);

    bool answers = frame.result || frame.error;
    if (frame.result && frame.error) return invalid();
    // Without a method there must be a result or an error, and an id, which may be null. With a
    // method there must be neither. An empty method counts as none, so {"id":1,"method":""} is
    // refused.
    if (frame.method.empty() ? !answers || frame.id.kind == Id::Kind::absent : answers) return invalid();
    return frame;
}

// Past a value, however deep it is; the text's end when it is cut off there.
size_t skip_value(std::string_view text, size_t at) {
    // From the start of [1,{"a":2}],"b" the depth goes 1, 2, 1, 0 and the index 11 of the comma
    // comes back. A plain value ends at the comma or brace that follows it.
    size_t depth = 0;
    for (; at < text.size(); ++at) {
        const char c = text[at];
        if (c == '"') {
            // Brackets and commas in a string don't count. A backslash takes the next character
            // with it, so \" doesn't end the string.
            for (++at; at < text.size() && text[at] != '"'; ++at)
                if (text[at] == '\\') ++at;
        } else if (c == '[' || c == '{') {
            ++depth;
        } else if (depth == 0 && (c == ',' || c == '}')) {
            return at;
        } else if ((c == ']' || c == '}') && --depth == 0) {
            return at + 1;
        }
    }
    // An escape at the very end can push the index beyond the text, hence the size and not the
    // index.
    return text.size();
}

}  // namespace

std::string id_json(const Id& id) {
    if (id.kind == Id::Kind::integer) return std::to_string(id.number);
    return id.kind == Id::Kind::text ? json::quoted(id.text) : "null";
}

std::string result_line(const Id& id, std::string_view result) {
    std::string line = line_start(id, result.size());
    line += R"(,"result":)";
    add_json(line, result);
    return line += "}\n";
}

std::string error_line(const Id& id, const ErrorBody& error) {
    std::string line = line_start(id, error.message.size() + error.data.size());
    line +=
        R"(,"error":{"code":)" + std::to_string(error.code) + R"(,"message":)" + json::quoted(error.message);
    if (!error.data.empty()) {
        line += R"(,"data":)";
        add_json(line, error.data);
    }
    return line += "}}\n";
}

std::string notification_line(std::string_view method, std::string_view params) {
    std::string line;
    line.reserve(method.size() + params.size() + 64);
    line = R"({"jsonrpc":"2.0","method":)" + json::quoted(method) + R"(,"params":)";
    add_json(line, params);
    return line += "}\n";
}

std::string request_line(const Id& id, std::string_view method, std::string_view params) {
    std::string line = line_start(id, method.size() + params.size());
    line += R"(,"method":)" + json::quoted(method) + R"(,"params":)";
    add_json(line, params);
    return line += "}\n";
}

// Walks the outermost members by hand and stops at the first thing that doesn't fit, keeping what
// it has by then. So {"id":5,"result":{"text":"\x"}} still yields 5, although the parser refuses
// it.
Salvaged salvage(std::string_view broken) {
    // Gives the text's size, not npos, when nothing but space is left, so one comparison with the
    // size detects the end.
    auto skip_space = [&](size_t at) {
        return std::min(broken.find_first_not_of(" \t\r\n", at), broken.size());
    };
    Salvaged found;
    size_t at = skip_space(0), ids = 0;
    if (at == broken.size() || broken[at] != '{') return found;
    while ((at = skip_space(at + 1)) < broken.size() && broken[at] == '"') {
        const size_t end = broken.find('"', at + 1);
        const size_t colon = end == broken.npos ? broken.size() : skip_space(end + 1);
        if (colon == broken.size() || broken[colon] != ':') break;
        const std::string_view key = broken.substr(at + 1, end - at - 1);
        const size_t begin = skip_space(colon + 1), after = skip_value(broken, begin);
        found.asks |= key == "method";
        // The first id alone is parsed; further ones are counted, and the count voids the id after
        // the loop.
        if (key == "id" && ++ids == 1)
            if (const auto id = json::Document::parse(std::string(broken.substr(begin, after - begin))))
                found.id = read_id(id->root()).value_or(Id());
        at = skip_space(after);
        if (at == broken.size() || broken[at] != ',') break;
    }
    if (ids > 1) found.id = {};
    return found;
}

std::expected<Frame, BadFrame> read_frame(std::string line) {
    auto frame = read_whole(line);
    if (!frame) frame.error().salvaged = salvage(line);
    return frame;
}

// All state lives in members, so a text may be cut into pieces anywhere, even within an escape.
void Outline::add(std::string_view piece) {
    constexpr size_t kMostBytes = 64 << 10, kMostString = 4 << 10;
    for (const char c : piece) {
        const size_t outside = depth_;
        const bool begins = !in_string_ && c == '"', ends = in_string_ && !escaped_ && c == '"';
        escaped_ = in_string_ && !escaped_ && c == '\\';
        if (begins || ends) in_string_ = begins;
        if (!in_string_ && (c == '{' || c == '[')) ++depth_;
        if (!in_string_ && (c == '}' || c == ']') && depth_ > 0) --depth_;
        // The smaller of the depths before and after the character keeps the brackets of a
        // member's value and drops their contents: {"params":{"a":2}} becomes {"params":{}}. Depth
        // and string state are already updated here, so dropped text is tracked too.
        if (std::min(outside, depth_) > 1 || text_.size() >= kMostBytes) continue;
        // A string that reached the limit is emptied rather than left shortened, since a cut id
        // would look like a different one.
        if (ends && text_.size() - string_begin_ >= kMostString) text_.resize(string_begin_);
        if (!in_string_ || begins || text_.size() - string_begin_ < kMostString) text_ += c;
        if (begins) string_begin_ = text_.size();
    }
}

void LineReader::pass_over(std::string_view piece) {
    // The first piece of a long line starts a new outline; later pieces extend it. It stays
    // readable until the next long line.
    if (!std::exchange(skipping_, true)) passed_over_ = {};
    passed_over_.add(piece);
}

Result<std::string> LineReader::next(Deadline deadline, const Cancel& cancel) {
    for (;;) {
        // Bytes before searched_ are known to hold no line feed, so a line that comes in many
        // reads isn't scanned from its start each time.
        size_t end = unread_.find('\n', searched_);
        if (end != unread_.npos) {
            std::string line = unread_.substr(0, end);
            unread_.erase(0, end + 1);
            searched_ = 0;
            if (!skipping_ && line.size() <= max_bytes_) return line;
            pass_over(line);
            skipping_ = false;
            return fail("LineTooLong");
        }
        searched_ = unread_.size();
        // Already over the limit without a line feed: the bytes move to the outline, which keeps
        // the buffer within max_bytes_ plus one read.
        if (skipping_ || unread_.size() > max_bytes_) {
            pass_over(unread_);
            unread_.clear();
            searched_ = 0;
        }
        // A long line cut off by the end is reported once as LineTooLong; the call after that gets
        // EndOfStream.
        if (ended_) {
            if (std::exchange(skipping_, false)) return fail("LineTooLong");
            return fail("EndOfStream");
        }
        // A timeout or cancellation leaves the buffer and skipping_ as they are, so the next call
        // goes on with the same line.
        TRY(wait_for_fd(fd_, POLLIN, deadline, cancel));
        size_t had = unread_.size();
        unread_.resize(had + kReadBytes);
        ssize_t got = ::read(fd_, unread_.data() + had, kReadBytes);
        unread_.resize(had + static_cast<size_t>(std::max<ssize_t>(got, 0)));
        if (got == 0 || (got < 0 && errno != EAGAIN && errno != EINTR)) ended_ = true;
    }
}

// Call it before the request is sent: deliver refuses an answer whose id isn't in the map yet. An
// answer that comes before wait is kept there.
int64_t PendingCalls::open() {
    std::lock_guard lock(mutex_);
    calls_.emplace(++last_, std::nullopt);
    return last_;
}

Result<Frame> PendingCalls::wait(int64_t id, Deadline deadline, const Cancel& cancel) {
    std::unique_lock lock(mutex_);
    auto call = calls_.find(id);
    if (call == calls_.end()) return fail("EndOfStream");
    // The iterator outlives the unlocked wait because other insertions and erasures in a map don't
    // touch it. Each id takes a single waiter, as the one that ends erases the entry.
    auto waited = wait_until(lock, changed_, deadline, cancel, [&] { return call->second.has_value(); });
    std::optional<Frame> answer = std::move(call->second);
    calls_.erase(call);
    // An answer that came just as the time ran out still wins over the error.
    if (answer) return std::move(*answer);
    return std::unexpected(std::move(waited).error());
}

bool PendingCalls::deliver(Frame answer) {
    std::lock_guard lock(mutex_);
    // Ids start at 1, so 0 finds nobody: an answer with the text id "1" doesn't reach call 1.
    auto call = calls_.find(answer.id.kind == Id::Kind::integer ? answer.id.number : 0);
    if (call == calls_.end() || call->second) return false;
    call->second = std::move(answer);
    // Callers share one condition variable, so all are woken and each looks at its own entry.
    changed_.notify_all();
    return true;
}

}  // namespace zelk::rpc
