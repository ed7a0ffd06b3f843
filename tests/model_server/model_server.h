#pragma once
#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/net/http_server.h"

namespace zelk::test {

struct ModelCall {
    std::string name, arguments = "{}", id;  // without an id, the server gives one
    std::string result{};                    // JSON, of a tool that the gateway runs itself
};

// What the model says to one request, in whatever protocol it was asked.
struct ModelAnswer {
    std::string text, reasoning;
    std::vector<ModelCall> calls;
    std::string finish;  // empty: by the calls; else length, content-filter or error
    struct Usage {
        int64_t input = 100, output = 20, cached = 0, reasoning = 0;
    } usage;

    // Failures. A status other than 200 is answered at once, with the body or one that says error_code.
    int status = 200;
    http::Headers headers;  // Retry-After and the like
    std::string body;
    std::string error_code;  // with status 200: an error event after what was said so far
    enum class End {
        whole,
        cut,     // the stream ends in good order, but before the model finished
        broken,  // the connection closes amid the stream
        silent,  // nothing more comes
    } end = End::whole;
    bool silent_start = false;  // the answer never begins

    size_t piece_bytes = 24;  // of text in each event
    std::chrono::milliseconds delay{0};
};
ModelAnswer flood(size_t bytes, size_t events);  // a text of that size in that many events

// A request as any protocol carries it.
struct ModelRequest {
    enum class Protocol { gateway, responses, chat, messages, gemini } protocol{};
    http::ServerRequest http;           // as it came
    std::string model, system, prompt;  // prompt: what the user said last
    std::vector<std::string> tools;     // names
    std::vector<std::string> results;   // of the tools called since then
};

// A model provider on loopback. The path chooses the protocol: …/language-model, …/responses,
// …/chat/completions, …/messages, …/interactions. Lists of models and the credits are there as well.
class ModelServer {
public:
    using Callback = std::function<ModelAnswer(const ModelRequest&)>;  // on the request's own thread

    explicit ModelServer(std::vector<ModelAnswer> script);  // in turn; after the last one, status 400
    explicit ModelServer(Callback callback, uint16_t port = 0);
    ~ModelServer();

    std::string url(std::string_view path = "") const;  // "http://127.0.0.1:PORT" and the path
    void add(ModelAnswer answer);                       // to the script

    // From now on a request may have so many tokens, counted as four bytes each; a longer one is refused in
    // the words of the provider whose protocol it speaks. What was counted stands in the answer's usage.
    void set_window(uint64_t tokens);
    // For so long every request is refused at once: with 503 as overloaded, or with 429.
    void be_busy(std::chrono::milliseconds time, int status = 503);

    std::vector<ModelRequest> requests() const;  // the newest thousand, or 256 MiB

    // Answers this path (without its query) in another way.
    void serve(std::string path, http::Server::Handler handler);
    // Asked about every other request before it is answered: a status to refuse it with, or 0.
    void guard(std::function<int(const http::ServerRequest&)> refusal);

private:
    struct State;
    std::unique_ptr<State> state_;
};

// The name of the subagent that asks; empty: it is none.
std::string role_of(const ModelRequest& request);
// Whether it is a request for notes on a conversation, with the turns written out or behind them.
bool asks_for_notes(const ModelRequest& request);
// Such notes as they can go wrong: late, cut, broken, empty, call, 429, 500, never, lies, flood. Nothing for
// any other word, "well" among them.
std::optional<ModelAnswer> notes_gone_wrong(std::string_view way);

// Whether it is asked to judge an agent's action. Such a decision as it can go: clear, caution with a true
// quote, or with what no one may take for one: lies (an invented quote), text, two, other (another call's
// id), broken, 401, 503, slow, never.
bool asks_for_review(const ModelRequest& request);
ModelAnswer review(const ModelRequest& request, std::string_view way);

// A tiny agent model: it answers text and calls tools when the prompt says "run COMMAND", "read FILE",
// "write FILE TEXT" or "edit FILE OLD => NEW". "spend SECONDS" uses the plan up. "repeat N COMMAND" runs it N
// times, one after the other. Asked "delegate NAME TASK" gives a subagent one, "team ACTION NAME" does
// something else with it, "ask QUESTION" asks; what a subagent wants leave for is approved. Asked for notes
// on a conversation it writes them, and takes what the last tool said for a fact. "call TOOL {ARGUMENTS}"
// calls any tool. As a reviewer it holds what removes things by force. It searches the web as the gateway
// does. Asked for one token, it has the whole prompt in its cache.
ModelAnswer tiny_model(const ModelRequest& request);

}  // namespace zelk::test
