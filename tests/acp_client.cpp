/*
 * Plays the editor for a child process that speaks JSON-RPC, one message a line, over its input
 * and output. There is no thread behind it: nothing is read until a method waits, and all reading
 * goes through next(), which stores updates and answers the server's own requests on the way. So
 * the callbacks run inside calls such as result() or wait_for(), and have to be set before them.
 */
#include "tests/acp_client.h"

#include <stdexcept>

#include "base/files/file.h"

namespace zelk::test {
namespace {

// The child's errors go where the test's own go, so its complaints show up in the log of a failed
// test.
Child start(Command command) {
    command.in = Command::Stream::pipe;
    command.err = Command::Stream::inherit;
    auto child = Child::start(command);
    if (!child) throw std::runtime_error(std::string(child.error().name));
    return std::move(*child);
}

}  // namespace

// The reader takes its descriptor from server_, which therefore has to be declared, and so built,
// before lines_.
AcpClient::AcpClient(const Command& server) : server_(start(server)), lines_(server_.out().get(), 64 << 20) {}

void AcpClient::send(std::string_view line) {
    if (auto sent = write_all(server_.in().get(), std::string(line) + "\n"); !sent)
        throw std::runtime_error(std::string(sent.error().name));
}

void AcpClient::notify(std::string_view method, std::string_view params) {
    (void)write_all(server_.in().get(), rpc::notification_line(method, params));
}

// Ids count from 1. A failed write isn't reported here: the wait for the answer throws then.
int64_t AcpClient::request(std::string_view method, std::string_view params) {
    (void)write_all(server_.in().get(), rpc::request_line(++last_id_, method, params));
    return last_id_;
}

rpc::Frame AcpClient::next() {
    for (;;) {
        auto line = lines_.next(Deadline::in_ms(60'000), Cancel::never());
        if (!line) throw std::runtime_error("nothing came: " + std::string(line.error().name));
        // A copy for the message below, since the line itself is moved into the frame.
        std::string text = *line;
        auto frame = rpc::read_frame(std::move(*line));
        if (!frame) throw std::runtime_error("no frame: " + text);
        // The two lists grow together: the update at one index belongs to the session at the same
        // index, which text() relies on.
        if (frame->method == "session/update") {
            updates_.emplace_back(frame->params["update"].raw());
            updated_.emplace_back(frame->params["sessionId"].text());
        } else if (!frame->is_answer() && !frame->is_request() && on_notification) {
            on_notification(*frame);
        }
        // An empty result means no answer, and the server is left waiting for one.
        if (frame->is_request() && on_request)
            if (std::string result = on_request(*frame); !result.empty())
                (void)write_all(server_.in().get(), rpc::result_line(frame->id, result));
        return std::move(*frame);
    }
}

rpc::Frame AcpClient::answer(const rpc::Id& id) {
    // Frames that aren't the answer looked for are dropped once next() has dealt with them. An
    // answer to another id is lost here, so of two open requests the one answered first has to be
    // awaited first.
    for (;;) {
        rpc::Frame frame = next();
        if (frame.is_answer() && frame.id == id) return frame;
    }
}

std::string AcpClient::result(std::string_view method, std::string_view params) {
    rpc::Frame frame = call(method, params);
    if (frame.error) throw std::runtime_error(std::string(method) + ": " + std::string(frame.error.raw()));
    return std::string(frame.result.raw());
}

std::string AcpClient::error(std::string_view method, std::string_view params) {
    rpc::Frame frame = call(method, params);
    // Success comes back as text, too, so a test that expected an error shows what it got instead.
    if (!frame.error) return "result " + std::string(frame.result.raw());
    return std::string(frame.error["code"].raw()) + " " + std::string(frame.error["message"].text());
}

void AcpClient::wait_for(std::string_view text) {
    // Starts with the updates that are already there, then looks at each new one once: with three
    // of them seen, the next round begins at the fourth. If the text never comes, next() ends the
    // loop by throwing.
    for (size_t seen = 0;; (void)next())
        for (; seen < updates_.size(); ++seen)
            if (updates_[seen].contains(text)) return;
}

std::string AcpClient::text(std::string_view kind, std::string_view session) const {
    std::string all;
    for (size_t i = 0; i < updates_.size(); ++i) {
        if (!session.empty() && updated_[i] != session) continue;
        auto document = json::Document::parse(updates_[i]);
        if ((*document)["sessionUpdate"].text() == kind) all += (*document)["content"]["text"].text();
    }
    return all;
}

std::string AcpClient::open_session(std::string_view capabilities, std::string_view cwd) {
    (void)result("initialize",
                 R"({"protocolVersion":1,"clientCapabilities":)" + std::string(capabilities) + "}");
    // cwd is put in as JSON, not as plain text: a path has to bring its own quotes, while null
    // goes as it is.
    return new_session(R"({"cwd":)" + std::string(cwd) + R"(,"mcpServers":[]})");
}

std::string AcpClient::new_session(std::string_view params) {
    const auto session = json::Document::parse(result("session/new", params));
    return std::string((*session)["sessionId"].text());
}

ChildEnd AcpClient::leave() {
    // The end of its input is what tells the server to finish, so nothing can be sent after this.
    server_.in().reset();
    auto end = server_.wait(Deadline::in_ms(60'000));
    if (!end) throw std::runtime_error("the server goes on: " + std::string(end.error().name));
    return *end;
}

}  // namespace zelk::test
