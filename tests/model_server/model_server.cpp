#include "tests/model_server/model_server.h"

#include <deque>
#include <map>
#include <mutex>
#include <stdexcept>

#include "base/json/writer.h"
#include "base/text/cut.h"
#include "tests/model_server/protocols.h"

namespace zelk::test {
namespace {

constexpr size_t kBatch = 32 << 10;

void answer_model(const ModelRequest& request, ModelAnswer answer, int number, http::Responder& responder) {
    using End = ModelAnswer::End;
    constexpr std::chrono::hours kSilence(1);
    if (answer.silent_start) {
        responder.wait(kSilence);
        return responder.cut();
    }
    if (answer.status != 200) {
        answer.headers.push_back({"Content-Type", "application/json"});
        responder.reply(answer.status, answer.headers, error_body(answer));
        return;
    }
    for (size_t i = 0; i < answer.calls.size(); ++i)
        if (answer.calls[i].id.empty())
            answer.calls[i].id = "call_" + std::to_string(number) + "_" + std::to_string(i + 1);

    answer.headers.push_back({"Content-Type", "text/event-stream"});
    if (!responder.begin(200, answer.headers)) return;
    std::string batch;  // without a delay, events travel together
    speak(request, answer, [&](std::string_view data) {
        batch.append("data: ").append(data).append("\n\n");
        if (answer.delay.count() == 0 && batch.size() < kBatch) return true;
        bool going = responder.write(batch);
        batch.clear();
        return going && (answer.delay.count() == 0 || responder.wait(answer.delay));
    });
    responder.write(batch);
    if (answer.end == End::silent) responder.wait(kSilence);
    if (answer.end == End::silent || answer.end == End::broken) responder.cut();
}

}  // namespace

struct ModelServer::State {
    mutable std::mutex mutex;
    std::deque<ModelAnswer> script;
    Callback callback;
    std::vector<ModelRequest> requests;
    std::map<std::string, http::Server::Handler, std::less<>> others;
    std::unique_ptr<http::Server> server;  // last: its threads use what stands above

    void start(uint16_t port) {
        auto started = http::Server::start([this](const http::ServerRequest& request,
                                                  http::Responder& responder) { answer(request, responder); },
                                           port);
        if (!started) throw std::runtime_error("model server: " + std::string(started.error().name));
        server = std::move(*started);
    }

    void answer(const http::ServerRequest& http, http::Responder& responder) {
        std::string_view path = std::string_view(http.target).substr(0, http.target.find('?'));
        http::Server::Handler other;
        {
            std::lock_guard lock(mutex);
            if (auto found = others.find(path); found != others.end()) other = found->second;
        }
        if (other) return other(http, responder);
        auto protocol = http.method == "POST" ? protocol_of(path) : std::nullopt;
        if (!protocol) {
            std::string list = http.method == "GET" ? model_list(path) : std::string();
            responder.reply(list.empty() ? 404 : 200, {{"Content-Type", "application/json"}}, list);
            return;
        }
        ModelRequest request = read_model_request(*protocol, http);
        ModelAnswer next{.status = 400, .error_code = "script_is_over"};
        int number;
        {
            std::lock_guard lock(mutex);
            requests.push_back(request);
            number = static_cast<int>(requests.size());
            if (!script.empty()) {
                next = std::move(script.front());
                script.pop_front();
            }
        }
        answer_model(request, callback ? callback(request) : std::move(next), number, responder);
    }
};

ModelServer::ModelServer(std::vector<ModelAnswer> script) : state_(new State) {
    state_->script.assign(script.begin(), script.end());
    state_->start(0);
}
ModelServer::ModelServer(Callback callback, uint16_t port) : state_(new State) {
    state_->callback = std::move(callback);
    state_->start(port);
}
ModelServer::~ModelServer() = default;

std::string ModelServer::url(std::string_view path) const {
    return "http://127.0.0.1:" + std::to_string(state_->server->port()) + std::string(path);
}

void ModelServer::add(ModelAnswer answer) {
    std::lock_guard lock(state_->mutex);
    state_->script.push_back(std::move(answer));
}

std::vector<ModelRequest> ModelServer::requests() const {
    std::lock_guard lock(state_->mutex);
    return state_->requests;
}

void ModelServer::serve(std::string path, http::Server::Handler handler) {
    std::lock_guard lock(state_->mutex);
    state_->others[std::move(path)] = std::move(handler);
}

ModelAnswer flood(size_t bytes, size_t events) {
    ModelAnswer answer;
    answer.piece_bytes = std::max<size_t>(1, bytes / events);
    while (answer.text.size() < bytes) answer.text += "The quick brown fox jumps over the lazy dog. ";
    answer.text.resize(answer.piece_bytes * events);
    return answer;
}

ModelAnswer tiny_model(const ModelRequest& request) {
    if (!request.results.empty()) {
        std::string_view last = request.results.back();
        return {.text = "The tool answered " + std::to_string(last.size()) + " bytes:\n\n```\n" +
                        cut_end(last, 2000) + "\n```\n"};
    }
    // The wish is the last line that reads like one: front ends put context around a prompt.
    auto lines = split(request.prompt, '\n');
    for (auto line = lines.rbegin(); line != lines.rend(); ++line) {
        std::string_view wish = trim(*line);
        size_t blank = wish.find(' ');
        std::string verb = lower_ascii(wish.substr(0, blank));
        std::string_view rest = blank == wish.npos ? std::string_view() : trim(wish.substr(blank));
        std::string_view file = rest.substr(0, rest.find(' '));
        std::string_view after = trim(rest.substr(file.size()));
        if (rest.empty()) continue;

        ModelCall call;
        call.arguments.clear();
        json::Writer arguments(call.arguments);
        arguments.begin_object();
        if (verb == "run") {
            call.name = "shell";
            arguments.member("command", rest);
        } else if (verb == "read") {
            call.name = "read_file";
            arguments.member("path", rest);
        } else if (verb == "write") {
            call.name = "write_file";
            arguments.member("path", file).member("content", std::string(after) + "\n");
        } else if (size_t arrow = after.find("=>"); verb == "edit" && arrow != after.npos) {
            call.name = "edit_file";
            arguments.member("path", file)
                .member("old_string", trim(after.substr(0, arrow)))
                .member("new_string", trim(after.substr(arrow + 2)));
        } else {
            continue;
        }
        arguments.end_object();
        return {.text = "I'll do that.", .reasoning = "The user wants a tool.", .calls = {call}};
    }
    return {
        .text =
            "You said: " + request.prompt +
            "\n\nI am a tiny model. Ask me to **run** a command, **read** a file, **write** FILE TEXT, or "
            "**edit** FILE OLD => NEW.\n"};
}

}  // namespace zelk::test
