/*
 * Plays an MCP server whose tools answer well, badly or not at all, over standard streams or HTTP.
 * handle() takes one JSON-RPC message: an answer to the server's own question goes into answers_,
 * while a request is answered through the send callback, with tools/call passed on to call(). A
 * tool that asks the user something may block in ask() until handle(), on another thread, records
 * the answer, so a transport has to keep reading while a call runs. serve() puts sign-in, sessions
 * and event streams in front of handle(); run_mcp_server() reads lines and gives each call a
 * thread.
 */
#include "tests/mcp_server/mcp_server.h"

#include <fmt/core.h>
#include <signal.h>
#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <iostream>
#include <thread>
#include <utility>
#include <vector>

#include "base/json/writer.h"
#include "base/text/cut.h"

namespace zelk::test {
namespace {

using namespace std::chrono_literals;

struct ToolRow {
    std::string_view name, description, properties;
};
// The fields are pasted into JSON as they stand, so a name or description can't hold a quote or
// backslash, and properties must be a whole JSON object. The first 10 rows make the first page,
// the other 12 the second.
constexpr ToolRow kTools[] = {
    {"echo", "Says the text again", R"({"text":{"type":"string"}})"},
    {"sum", "Adds two numbers, with a structured answer", R"({"a":{"type":"number"},"b":{"type":"number"}})"},
    {"picture", "A small picture", "{}"},
    {"progress", "Tells three times how far it is", "{}"},
    {"form", "Asks for a name first", "{}"},
    {"ask", "Asks as often at once as wanted, with the form or the link that it is given",
     R"({"params":{"type":"object"},"times":{"type":"integer"}})"},
    {"link", "Wants a page to be visited first", "{}"},
    {"fails", "Ends with an error of its own", "{}"},
    {"error", "Ends with an error of the protocol", "{}"},
    {"calls", "How many calls have run", "{}"},
    {"env", "A variable of the environment", R"({"name":{"type":"string"}})"},
    {"grow", "Gets more tools, and says so three times", "{}"},
    {"never", "Doesn't answer", "{}"},
    {"die", "Ends the server", "{}"},
    {"wide", "Answers with 17 MiB", "{}"},
    {"deep", "Answers with 100,000 levels", "{}"},
    {"other_id", "Answers under another id, then rightly", "{}"},
    {"twice", "Answers twice", "{}"},
    {"noise", "Writes logs between its messages", "{}"},
    {"garbled", "Answers with something that is no answer", "{}"},
    {"cut", "By HTTP: the stream breaks before the answer", "{}"},
    {"region", "Wants an argument in a header", R"({"region":{"type":"string","x-mcp-header":"Region"}})"},
};
constexpr size_t kPageTools = 10;

// A red dot.
constexpr std::string_view kPng =
    "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8DwHwAFBQIAX8jx0gAAAABJRU5ErkJggg==";
constexpr std::string_view kForm =
    R"({"message":"Who are you?","requestedSchema":{"type":"object","properties":{"name":{"type":"string"}},"required":["name"]}})";

// The id is the raw JSON of the request's id, so a string brings its own quotes. Neither it nor
// json is escaped here; both must be valid JSON already.
std::string result(const std::string& id, const std::string& json) {
    return fmt::format(R"({{"jsonrpc":"2.0","id":{},"result":{}}})", id, json);
}
std::string error(const std::string& id, int code, std::string_view message, std::string_view data = "null") {
    return fmt::format(R"({{"jsonrpc":"2.0","id":{},"error":{{"code":{},"message":{},"data":{}}}}})", id,
                       code, json::quoted(message), data);
}
// What is in more lands inside the result object right after the content array, so it must be
// empty or start with a comma.
std::string text_result(const std::string& id, std::string_view text, std::string_view more = "") {
    return result(id,
                  fmt::format(R"({{"content":[{{"type":"text","text":{}}}]{}}})", json::quoted(text), more));
}

}  // namespace

// Any string as the cursor means the second page; its text isn't compared with the "more" that the
// first page hands out.
std::string McpServer::list(json::Value cursor) {
    std::string text = R"({"tools":[)";
    const size_t from = cursor.string() ? kPageTools : 0;
    const size_t to = cursor.string() ? std::size(kTools) : kPageTools;
    for (size_t i = from; i < to; ++i) {
        if (i > from) text += ',';
        text += fmt::format(
            R"({{"name":"{}","description":"{}","inputSchema":{{"type":"object","properties":{}}}}})",
            kTools[i].name, kTools[i].description, kTools[i].properties);
    }
    // from is 0 on the first page, so these follow the table's last row. After one grow and with
    // more_tools at 2, they are extra_1 to extra_3.
    if (from)
        for (int i = 0; i < extra_tools_ + options_.more_tools; ++i)
            text += fmt::format(R"(,{{"name":"extra_{}","inputSchema":{{"type":"object"}}}})", i + 1);
    return text + (from ? "]}" : R"(],"nextCursor":"more"})");
}

// Blocks the calling thread until handle() has recorded an answer under the same id. The id
// includes its JSON quotes, because handle() files answers by the raw text of their id. After 60
// seconds without one, the lookup at the end makes an empty entry and returns an empty string.
std::string McpServer::ask(const std::string& params, const Send& send) {
    std::unique_lock lock(mutex_);
    const std::string id = fmt::format("\"q{}\"", ++questions_);
    // The mutex is still held here, so even an instant answer can't be recorded before wait_for()
    // lets go of it. For the same reason send must not take mutex_ itself.
    send(fmt::format(R"({{"jsonrpc":"2.0","id":{},"method":"elicitation/create","params":{}}})", id, params));
    changed_.wait_for(lock, 60s, [&] { return answers_.contains(id); });
    return answers_[id];
}

void McpServer::call(const std::string& id, json::Value params, const Send& send) {
    const std::string_view tool = params["name"].text();
    const json::Value arguments = params["arguments"];
    {
        std::lock_guard lock(mutex_);
        if (tool != "calls") ++calls_;
    }
    if (tool == "echo" || tool == "region") {
        send(text_result(id, arguments[tool == "echo" ? "text" : "region"].text()));
    } else if (tool == "sum") {
        const double sum = arguments["a"].number().value_or(0) + arguments["b"].number().value_or(0);
        send(text_result(id, fmt::format("{{\"sum\": {}}}", sum),
                         fmt::format(R"(,"structuredContent":{{"sum":{}}})", sum)));
    } else if (tool == "picture") {
        send(result(
            id,
            fmt::format(R"({{"content":[{{"type":"image","mimeType":"image/png","data":"{}"}}]}})", kPng)));
    } else if (tool == "progress") {
        // The request's id doubles as the progress token, so a client can match these if it uses
        // its request ids as tokens.
        for (int i = 1; i <= 3; ++i)
            send(fmt::format(
                R"({{"jsonrpc":"2.0","method":"notifications/progress","params":{{"progressToken":{},"progress":{},"total":3,"message":"step {}"}}}})",
                id, i, i));
        send(text_result(id, "done"));
    } else if (tool == "form" && options_.newer) {
        // Nothing is kept between the two rounds: the first call ends with input_required, and the
        // client calls again with its answer under the same key, "who".
        const json::Value answer = params["inputResponses"]["who"];
        if (!answer)
            return send(result(
                id,
                fmt::format(
                    R"({{"resultType":"input_required","inputRequests":{{"who":{{"method":"elicitation/create","params":{}}}}},"requestState":"s"}})",
                    kForm)));
        send(
            text_result(id, fmt::format("{} {}", answer["action"].text(), answer["content"]["name"].text())));
    } else if (tool == "form") {
        auto answer = json::Document::parse(ask(std::string(kForm), send));
        if (answer)
            send(text_result(
                id, fmt::format("{} {}", (*answer)["action"].text(), (*answer)["content"]["name"].text())));
    } else if (tool == "ask") {
        const std::string asks(arguments["params"] ? arguments["params"].raw() : kForm);
        const auto times = static_cast<size_t>(arguments["times"].integer().value_or(1));
        const json::Value given = params["inputResponses"];
        std::string text;
        if (options_.newer && !given) {
            for (size_t i = 0; i < times; ++i)
                text += fmt::format(R"({}"q{}":{{"method":"elicitation/create","params":{}}})", i ? "," : "",
                                    i, asks);
            return send(
                result(id, fmt::format(R"({{"resultType":"input_required","inputRequests":{{{}}}}})", text)));
        }
        std::vector<std::string> said(times);
        if (given) {
            for (size_t i = 0; i < times; ++i) said[i] = given[fmt::format("q{}", i)].raw();
        } else {
            // Each thread writes its own element of said, so they need no lock for that. Leaving
            // this block joins them, so the answers are complete before they are read below.
            std::vector<std::jthread> all;
            for (std::string& one : said) all.emplace_back([&] { one = ask(asks, send); });
        }
        for (const std::string& one : said) text += one + "\n";
        send(text_result(id, text));
    } else if (tool == "link") {
        std::unique_lock lock(mutex_);
        // This call is counted already: on a fresh server the first one makes calls_ 1 and gets
        // the error, and a second right after it makes it 2 and gets through. Another counted call
        // in between shifts that.
        if (calls_ % 2 == 0) return send(text_result(id, "visited"));
        send(error(
            id, -32042, "Visit the page first",
            R"({"elicitations":[{"mode":"url","message":"Visit us","url":"https://example.com/visit","elicitationId":"v1"}]})"));
    } else if (tool == "fails") {
        send(text_result(id, "it went wrong", R"(,"isError":true)"));
    } else if (tool == "error") {
        send(error(id, -32000, "no such thing", R"({"a":1})"));
    } else if (tool == "calls") {
        send(text_result(id, std::to_string(calls_)));
    } else if (tool == "env") {
        const char* value = std::getenv(std::string(arguments["name"].text()).c_str());
        send(text_result(id, value ? value : "(not set)"));
    } else if (tool == "grow") {
        ++extra_tools_;
        for (int i = 0; i < 3; ++i) send(R"({"jsonrpc":"2.0","method":"notifications/tools/list_changed"})");
        send(text_result(id, "grown"));
    } else if (tool == "die") {
        std::cerr << "last words" << std::endl;
        std::_Exit(7);
    } else if (tool == "wide") {
        send(text_result(id, std::string(17 << 20, 'x')));
    } else if (tool == "deep") {
        send(result(id, R"({"content":[],"structuredContent":)" + std::string(100'000, '[') +
                            std::string(100'000, ']') + "}"));
    } else if (tool == "other_id") {
        send(text_result("99999", "wrong"));
        send(text_result(id, "right"));
    } else if (tool == "twice") {
        send(text_result(id, "first"));
        send(text_result(id, "second"));
    } else if (tool == "noise") {
        send("Listening on everything");
        send(text_result(id, "heard"));
    } else if (tool == "garbled") {
        send(fmt::format(R"({{"jsonrpc":"1.0","id":{},"result":{{}}}})", id));
    } else if (tool == "never") {  // but says that it was asked
        send(fmt::format(
            R"({{"jsonrpc":"2.0","method":"notifications/progress","params":{{"progressToken":{},"progress":1}}}})",
            id));
    } else {
        // On standard streams cut ends up here too, since it is serve() that breaks the stream.
        send(error(id, -32602, "Unknown tool"));
    }
}

// Sorts a message by what it has: without a method it is an answer for ask(), with a method but no
// id a notification, with both a request. True means that it was a request, even where quiet or a
// tool such as never left it without an answer.
bool McpServer::handle(const std::string& text, const Send& send) {
    auto message = json::Document::parse(text);
    if (!message) return false;
    const json::Value params = (*message)["params"], raw_id = (*message)["id"];
    const std::string id(raw_id.raw());
    const std::string_view method = (*message)["method"].text();
    if (method.empty()) {
        std::lock_guard lock(mutex_);
        // The entry is made even if the message has no result, so an error ends the wait in ask()
        // too.
        answers_[id] = std::string((*message)["result"].raw());
        // Several ask() calls may wait on this one condition, each for its own id; notify_one()
        // could wake the wrong one and leave the right one asleep.
        changed_.notify_all();
        return false;
    }
    if (id.empty()) return false;
    const std::string instructions = json::quoted(options_.instructions);
    // Each generation knows its own opening message only. The other's falls through to the "Method
    // not found" at the end, or to no answer at all when quiet.
    if (method == "server/discover" && options_.newer) {
        send(result(
            id, fmt::format(R"({{"supportedVersions":["2026-07-28"],"instructions":{}}})", instructions)));
    } else if (method == "initialize" && !options_.newer) {
        send(result(
            id,
            fmt::format(
                R"({{"protocolVersion":"2025-11-25","capabilities":{{"tools":{{}}}},"serverInfo":{{"name":"test","version":"1"}},"instructions":{}}})",
                instructions)));
    } else if (method == "tools/list") {
        send(result(id, list(params["cursor"])));
    } else if (method == "tools/call") {
        call(id, params, send);
    } else if (!options_.quiet) {
        send(error(id, -32601, "Method not found"));
    }
    return true;
}

// --- by HTTP ---

std::unique_ptr<McpHttpServer> McpHttpServer::start(McpServer::Options options, uint16_t port) {
    // The constructor is private, so make_unique can't reach it. The object must exist first and
    // keep its address, because the handler below holds a plain pointer to it.
    std::unique_ptr<McpHttpServer> server(new McpHttpServer(std::move(options)));
    auto http = http::Server::start(
        [raw = server.get()](const http::ServerRequest& request, http::Responder& responder) {
            raw->serve(request, responder);
        },
        port);
    if (!http) return nullptr;
    server->http_ = *std::move(http);
    return server;
}

std::string McpHttpServer::url() const { return fmt::format("http://127.0.0.1:{}/mcp", http_->port()); }

void McpHttpServer::serve(const http::ServerRequest& request, http::Responder& responder) {
    const http::Headers json{{"Content-Type", "application/json"}},
        stream{{"Content-Type", "text/event-stream"}};
    const McpServer::Options& options = server.options_;
    const std::string_view credentials = request.header("Authorization");
    // lets_in goes before token and sees what follows "Bearer ", which is 7 characters long. With
    // neither of them set, everybody counts as known.
    const bool known = options.lets_in
                           ? credentials.starts_with("Bearer ") && options.lets_in(credentials.substr(7))
                           : options.token.empty() || credentials == "Bearer " + options.token;
    // This has to come before the check of credentials: a client that has none yet reads here
    // which issuer signs people in.
    if (request.target.starts_with("/.well-known/oauth-protected-resource/mcp")) {
        std::string text;
        json::Writer(text)
            .begin_object()
            .member("resource", url())
            .key("authorization_servers")
            .begin_array()
            .value(options.issuer)
            .end_array()
            .end_object();
        responder.reply(200, json, text);
        return;
    }
    if (!known) {
        const bool had_one = !credentials.empty();
        responder.reply(401, {{"WWW-Authenticate", had_one ? R"(Bearer error="invalid_token")" : "Bearer"}},
                        "");
        return;
    }
    // A request without a body, as GET and DELETE usually are, is read as {} and so parses, but
    // has no method.
    auto message = json::Document::parse(request.body.empty() ? "{}" : request.body);
    const std::string_view method = message ? (*message)["method"].text() : std::string_view();
    std::string now;
    {
        std::lock_guard lock(mutex);
        if (request.method == "POST") ++posts;
        // A new initialize replaces the session for everybody: once session-2 is given out, a
        // client that still sends session-1 gets the 404 below.
        if (method == "initialize" && !options.newer) session = fmt::format("session-{}", ++sessions);
        now = session;
    }
    if (request.method == "DELETE") {
        {
            std::lock_guard lock(mutex);
            if (request.header("Mcp-Session-Id") == now) ++ended_sessions;
        }
        responder.reply(200, {}, "");
        return;
    }
    // This comes before the session check, or a quiet server of the older generation could answer
    // 400 instead of an empty 202.
    if (options.quiet && method == "server/discover") {
        responder.reply(202, {}, "");
        return;
    }
    // Today's servers say so to whoever hasn't introduced himself.
    if (!options.newer && method != "initialize" && request.header("Mcp-Session-Id") != now) {
        // 404 tells the client that its session is gone and it has to start a new one; 400, that
        // it sent no session.
        const bool unknown = !request.header("Mcp-Session-Id").empty();
        responder.reply(
            unknown ? 404 : 400, json,
            R"({"jsonrpc":"2.0","error":{"code":-32000,"message":"Bad Request: No valid session"},"id":null})");
        return;
    }
    if (request.method == "GET") {
        const std::string last(request.header("Last-Event-ID"));
        std::unique_lock lock(mutex);
        responder.begin(200, stream);
        // A client that names the last event before the break gets the rest of its answer, once.
        // Otherwise the stream stays open as a listener's.
        if (auto rest = unfinished.find(last); rest != unfinished.end()) {
            responder.write("data: " + rest->second + "\n\n");
            unfinished.erase(rest);
            return;
        }
        ++listeners;
        // Without this, other requests would hang at the mutex for as long as this client listens.
        lock.unlock();
        while (responder.wait(10s)) {}
        return;
    }
    // Notifications and answers to ask() come here, each by a POST of its own, and handle() wakes
    // the call that waits in another request. The callback is empty because the 202 is the whole
    // reply.
    if (!message || !(*message)["id"] || method.empty()) {
        server.handle(request.body, [](const std::string&) {});
        responder.reply(202, {}, "");
        return;
    }
    http::Headers headers = stream;
    if (method == "initialize") headers.push_back({"Mcp-Session-Id", now});
    const bool cut = (*message)["params"]["name"].text() == "cut";
    responder.begin(200, headers);
    if (cut) {
        const std::string event = fmt::format("event-{}", (*message)["id"].raw());
        {
            // Stored before the stream breaks, because the client may be back for it at once. The
            // answer to id 7 lies under event-7, which the event below carries as its id and the
            // client returns as Last-Event-ID.
            std::lock_guard lock(mutex);
            unfinished[event] = text_result(std::string((*message)["id"].raw()), "the rest");
        }
        responder.write("id: " + event + "\nretry: 10\ndata:\n\n");
        responder.cut();
        return;
    }
    // The tool ask may send from several threads at once, and this keeps their events apart. Those
    // threads have ended when handle() returns, so both the lock and the callback can be locals.
    std::mutex writing;
    server.handle(request.body, [&](const std::string& text) {
        std::lock_guard lock(writing);
        // The last line of some servers' streams is the event's own.
        responder.write("data: " + text + (method == "tools/call" ? "\n\n" : "\n"));
    });
    // The end of the stream would show the client that no answer is coming, so it is held open
    // until wait() returns false.
    if ((*message)["params"]["name"].text() == "never")
        while (responder.wait(10s)) {}
}

// --- on standard streams ---

int run_mcp_server(int argc, char** argv) {
    McpServer::Options options;
    int port = -1;
    bool deaf = false, strict = false, secretive = false;
    for (int i = 1; i < argc; ++i) {
        const std::string_view word = argv[i];
        if (word == "--newer") options.newer = true;
        if (word == "--quiet") options.quiet = true;
        if (word == "--deaf") deaf = true;
        if (word == "--secretive") secretive = true;  // never lists its tools
        if (word == "--strict") strict = true;        // ends at any first message but "initialize"
        if (word == "--http" && i + 1 < argc) port = std::atoi(argv[++i]);
        if (word == "--token" && i + 1 < argc) options.token = argv[++i];
        if (word == "--issuer" && i + 1 < argc) options.issuer = argv[++i];
        if (word == "--tools" && i + 1 < argc) options.more_tools = std::atoi(argv[++i]);
        if (word == "--fail") {
            std::cerr << "can't start: no database" << std::endl;
            return 3;
        }
    }
    if (port >= 0) {
        auto server = McpHttpServer::start(std::move(options), static_cast<uint16_t>(port));
        if (!server) return 1;
        std::cout << server->url() << std::endl;
        for (;;) ::pause();
    }
    // Together with the endless pause after the input's end, this means that neither closing the
    // input nor SIGTERM ends a deaf server.
    if (deaf) ::signal(SIGTERM, SIG_IGN);
    McpServer server(std::move(options));
    std::mutex writing;
    auto send = [&](const std::string& text) {
        // Calls answer from threads of their own, so each message and its line end have to go out
        // in one piece.
        std::lock_guard lock(writing);
        std::cout << text << std::endl;
    };
    std::vector<std::jthread> calls;
    for (std::string line; std::getline(std::cin, line);) {
        if (std::exchange(strict, false) && line.find("\"initialize\"") == std::string::npos) return 1;
        if (secretive && line.contains("\"tools/list\"")) continue;
        // A call gets its own thread because it may wait in ask() for an answer that this loop has
        // to read. The thread takes a copy of line, which the next getline() overwrites. Other
        // messages are handled in place, in their order.
        if (line.find("\"tools/call\"") == std::string::npos)
            server.handle(line, send);
        else
            calls.emplace_back([&server, &send, line] { server.handle(line, send); });
    }
    if (deaf)
        for (;;) ::pause();
    // Returning would join the threads in calls, and one that waits in ask() could hold that up
    // for 60 seconds. Messages already sent have been flushed; calls still running are dropped.
    std::_Exit(0);
}

}  // namespace zelk::test
