/*
 * Wraps Beast's incremental parser so that its types stay out of the header. Parser picks a
 * request or a response form once and then talks to it through the virtual State. Bytes go from
 * add through put into Beast, whose callbacks fill the head or hand body pieces straight to the
 * caller's sink. The caller has to call add again after the head, with the bytes that were not
 * used.
 */
#include "base/net/http_parser.h"

#include <boost/beast/http/basic_parser.hpp>

#include <limits>

#include "base/text/cut.h"

namespace zelk::http {
namespace {

namespace beast = boost::beast::http;
using boost::system::error_code;
using BeastText = boost::beast::string_view;

std::string_view text(BeastText beast_text) { return {beast_text.data(), beast_text.size()}; }

}  // namespace

// The first match wins. A missing header and one with an empty value look the same, and the view
// points into the given headers.
std::string_view find_header(const Headers& headers, std::string_view name) {
    for (const Header& header : headers)
        if (equal_ignoring_case(header.name, name)) return header.value;
    return {};
}

struct Parser::State {
    virtual ~State() = default;
    virtual size_t put(std::string_view bytes, error_code& code) = 0;
    virtual void put_end(error_code& code) = 0;
    virtual bool has_head() const = 0;
    virtual bool done() const = 0;
    virtual bool keep_alive() const = 0;

    Head head;
    // Points to the sink of the add call that is running, so it must not be used after that call.
    const BodySink* body = nullptr;
    // Beast's callbacks can only report an error code, so the sink's own error waits here for add
    // to return it.
    Result<void> from_sink;
};

template <bool is_request>
struct Parser::Message final : Parser::State, beast::basic_parser<is_request> {
    using Base = beast::basic_parser<is_request>;

    Message(size_t max_head_bytes, bool without_body) {
        Base::header_limit(static_cast<uint32_t>(max_head_bytes));
        Base::body_limit(std::numeric_limits<uint64_t>::max());  // none means 0 in some versions
        // The head of an answer to HEAD may announce a length, but no body follows. Without this
        // the parser would wait for one.
        Base::skip(without_body);
    }
    size_t put(std::string_view bytes, error_code& code) override {
        // Beast stops after the head as long as it isn't eager.
        Base::eager(Base::is_header_done());
        return Base::put({bytes.data(), bytes.size()}, code);
    }
    void put_end(error_code& code) override {
        // If no byte ever came, the code stays clear and end_of_input fails because the message
        // isn't done.
        if (Base::got_some()) Base::put_eof(code);
    }
    bool has_head() const override { return Base::is_header_done(); }
    bool done() const override { return Base::is_done(); }
    bool keep_alive() const override { return Base::is_done() && Base::keep_alive(); }

    void on_request_impl(beast::verb, BeastText method, BeastText target, int, error_code&) override {
        head.method = text(method);
        head.target = text(target);
    }
    void on_response_impl(int status, BeastText, int, error_code& code) override {
        if (status < 100 || status > 599) code = beast::error::bad_status;
        head.status = status;
    }
    void on_field_impl(beast::field, BeastText name, BeastText value, error_code&) override {
        if (!Base::is_header_done())  // else a trailer, of which nobody asks anything
            head.headers.push_back({std::string(text(name)), std::string(text(value))});
    }
    void on_header_impl(error_code&) override {}
    void on_body_init_impl(const boost::optional<uint64_t>&, error_code&) override {}
    size_t on_body_impl(BeastText piece, error_code& code) override {
        from_sink = (*body)(text(piece));
        // Any error code would do to stop Beast. add looks at from_sink first, so this one is not
        // reported.
        if (!from_sink) code = beast::error::body_limit;
        return piece.size();
    }
    void on_chunk_header_impl(uint64_t, BeastText, error_code&) override {}
    size_t on_chunk_body_impl(uint64_t, BeastText piece, error_code& code) override {
        return piece.empty() ? 0 : on_body_impl(piece, code);
    }
    void on_finish_impl(error_code&) override {}
};

Parser::Parser(Kind kind, size_t max_head_bytes) {
    if (kind == Kind::request) {
        state_ = std::make_unique<Message<true>>(max_head_bytes, false);
    } else {
        state_ = std::make_unique<Message<false>>(max_head_bytes, kind == Kind::response_to_head);
    }
}
Parser::Parser(Parser&&) noexcept = default;
Parser& Parser::operator=(Parser&&) noexcept = default;
Parser::~Parser() = default;

Result<size_t> Parser::add(std::string_view bytes, const BodySink& body) {
    size_t used = 0;
    state_->body = &body;
    bool had_head = state_->has_head();
    // Ends when the head becomes complete within this call. For 40 bytes of head and 10 of body in
    // one piece, the first call returns 40 and the second takes the 10.
    while (used < bytes.size() && !state_->done() && state_->has_head() == had_head) {
        error_code code;
        used += state_->put(bytes.substr(used), code);
        if (!state_->from_sink) return std::unexpected(std::move(state_->from_sink).error());
        // Beast wants more than there is, for example the rest of a header line. What is not
        // counted in used must come again with the next bytes.
        if (code == beast::error::need_more) break;
        if (code == beast::error::header_limit || code == beast::error::buffer_overflow)
            return fail("HttpHeadersOversize", "The head of the message is too large.");
        // A syntax error after the head can only lie in the framing of the body, so had_head
        // decides the name.
        if (code) return fail(had_head ? "HttpChunkInvalid" : "HttpHeadersInvalid", code.message());
    }
    return used;
}

Result<void> Parser::end_of_input() {
    error_code code;
    // A body without an announced length becomes done through this call; one with a length or in
    // chunks that still lacks bytes does not.
    if (!state_->done()) state_->put_end(code);
    if (code || !state_->done()) return fail("HttpBodyCutOff", "The connection closed within the message.");
    return {};
}

bool Parser::has_head() const { return state_->has_head(); }
bool Parser::done() const { return state_->done(); }
bool Parser::keep_alive() const { return state_->keep_alive(); }
Head& Parser::head() { return state_->head; }

}  // namespace zelk::http
