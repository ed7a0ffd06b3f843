#pragma once
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

namespace zelk::http {

struct Header {
    std::string name, value;
};
using Headers = std::vector<Header>;
std::string_view find_header(const Headers& headers, std::string_view name);  // names in any case

// What stands before a message's body.
struct Head {
    int status{};                // of a response
    std::string method, target;  // of a request
    Headers headers;
    std::string_view header(std::string_view name) const { return find_header(headers, name); }
};

// Reads one HTTP/1.1 message from bytes that come in pieces. The body is handed on where it lies.
class Parser {
public:
    enum class Kind { request, response, response_to_head };
    using BodySink = std::function<Result<void>(std::string_view piece)>;

    explicit Parser(Kind kind, size_t max_head_bytes = 64 << 10);
    Parser(Parser&&) noexcept;
    Parser& operator=(Parser&&) noexcept;
    ~Parser();

    // How many of the bytes are used up; the rest must be given again, with more behind it. Stops after the
    // head, so that it can be looked at before the body comes, and at the end of the message.
    // HttpHeadersInvalid, HttpHeadersOversize, HttpChunkInvalid, or the sink's error.
    Result<size_t> add(std::string_view bytes, const BodySink& body);
    Result<void> end_of_input();  // HttpBodyCutOff, unless the message may end here

    bool has_head() const;
    bool done() const;
    bool keep_alive() const;  // the connection can carry another message
    Head& head();

private:
    struct State;
    template <bool is_request>
    struct Message;
    std::unique_ptr<State> state_;
};

}  // namespace zelk::http
