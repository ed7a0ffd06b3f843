#pragma once
#include <condition_variable>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "base/json/json.h"
#include "base/net/http_server.h"

namespace zelk::test {

// A stand-in for the MCP servers that people have, in both generations of the protocol. What a call does,
// well or badly, its tool's name says: see mcp_server.cpp.
class McpServer {
public:
    struct Options {
        bool newer = false;  // speaks only 2026-07-28, else only "initialize"
        bool quiet = false;  // never answers a question that it doesn't know; by HTTP with an empty 202
        std::string token;   // by HTTP: whoever has none is sent to `issuer`
        std::string issuer;  // signs people in
        std::function<bool(std::string_view token)> lets_in;  // in place of `token`
        std::string instructions = "Be kind.";
        int more_tools = 0;  // that do nothing
    };
    using Send = std::function<void(const std::string& message)>;

    explicit McpServer(Options options) : options_(std::move(options)) {}

    // Handles one message; what it has to say to that goes to `send`, perhaps much later. Whether an answer
    // went.
    bool handle(const std::string& message, const Send& send);

    Options options_;  // may change between two requests

private:
    std::string list(json::Value cursor);
    void call(const std::string& id, json::Value params, const Send& send);
    std::string ask(const std::string& params, const Send& send);

    std::mutex mutex_;
    std::condition_variable changed_;
    std::map<std::string, std::string> answers_;  // to our own questions, by their ids
    int questions_ = 0, calls_ = 0, extra_tools_ = 0;
};

// The same by HTTP, at /mcp: with sessions for the older generation, streams that break and can be resumed.
class McpHttpServer {
public:
    static std::unique_ptr<McpHttpServer> start(McpServer::Options options, uint16_t port = 0);
    std::string url() const;

    McpServer server;
    std::mutex mutex;
    std::string session;  // as it is now: set another one, and everybody is forgotten
    int sessions = 0, ended_sessions = 0, listeners = 0, posts = 0;
    std::map<std::string, std::string>
        unfinished;  // answers whose stream broke, by the id of the event before

private:
    explicit McpHttpServer(McpServer::Options options) : server(std::move(options)) {}
    void serve(const http::ServerRequest& request, http::Responder& responder);
    std::unique_ptr<http::Server> http_;
};

int run_mcp_server(int argc, char** argv);  // on standard streams, or by HTTP with --http PORT

}  // namespace zelk::test
