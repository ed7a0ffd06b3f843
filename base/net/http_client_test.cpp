/*
 * Runs the client against real servers on loopback, and the server and the listener against hard
 * cases of their own. Most tests start a server whose handler plays one behaviour, send requests
 * to its port and compare answers or error names. Handlers run on the server's threads, so what
 * they share with a test is either atomic or read after the answer has come. Two tests narrow the
 * descriptor limit of the whole process for a moment and put it back.
 */
#include "base/net/http_client.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>
#include <zlib.h>
#include <zstd.h>

#include <atomic>
#include <functional>
#include <mutex>
#include <optional>
#include <thread>

#include "base/net/http_server.h"
#include "base/net/proxy.h"
#include "base/net/socket.h"
#include "tests/until.h"

namespace zelk::http {
namespace {

using std::chrono::milliseconds;

std::unique_ptr<Server> serve(Server::Handler handler) {
    // A server that can't start has no error path here, since the result is taken apart unchecked.
    return std::move(*Server::start(std::move(handler)));
}

Request request_to(uint16_t port, const std::string& target = "/") {
    Request request;
    request.url = *Url::parse("http://127.0.0.1:" + std::to_string(port) + target);
    return request;
}

TEST(HttpClient, SendsARequestAndReadsItsAnswer) {
    ServerRequest seen;
    auto server = serve([&](const ServerRequest& request, Responder& answer) {
        seen = request;
        answer.reply(429, {{"Retry-After", "7"}}, "later");
    });
    Client client;
    Request request = request_to(server->port(), "/a?b=1");
    // More than the server's 64 KiB read buffer, so the request is put together from several
    // reads.
    std::string body(300'000, 'x');
    request.method = "POST";
    // The lower-case name checks that a caller's own user-agent is the one the server finds,
    // whatever its case.
    request.headers = {{"X-Own", "yes"}, {"user-agent", "other"}};
    request.body = body;
    auto response = client.send(request, {});
    ASSERT_TRUE(response) << response.error().error.name;
    EXPECT_EQ(response->status, 429);
    EXPECT_EQ(response->header("retry-after"), "7");
    EXPECT_EQ(response->body, "later");
    EXPECT_EQ(seen.method, "POST");
    EXPECT_EQ(seen.target, "/a?b=1");
    EXPECT_EQ(seen.header("Host"), request.url.authority());
    EXPECT_EQ(seen.header("X-Own"), "yes");
    EXPECT_EQ(seen.header("User-Agent"), "other");
    EXPECT_EQ(seen.body, body);
}

TEST(HttpClient, KeepsConnectionsAndNoticesStaleOnes) {
    // Answers twice on each connection, then closes it without a word.
    auto listener = std::move(*Listener::open());
    std::atomic<int> connections = 0;
    Cancel stop;
    // One thread serves one connection after the other, so a new one is answered only when the one
    // before it has been given up.
    std::jthread server([&] {
        while (auto connection = listener.accept({}, stop)) {
            ++connections;
            RequestReader reader(*connection, {});
            for (int i = 0; i < 2; ++i) {
                auto request = reader.next({}, stop);
                if (!request || !*request) break;
                // The responder is told to keep the connection, so no "Connection: close" warns
                // the client before the second answer.
                Responder(*connection, **request, true, stop).reply(200, {}, "ok");
            }
            (void)reader.next(Deadline::in_ms(20), stop);  // the client can't know yet that it is too late
        }
    });
    Client client;
    // The connection opened here must serve the first two requests, or the count below would not
    // come out.
    client.warm_up(request_to(listener.port()).url);
    for (int i = 0; i < 6; ++i) {
        auto response = client.send(request_to(listener.port()), {});
        ASSERT_TRUE(response) << response.error().error.name;
        EXPECT_EQ(response->body, "ok");
    }
    // Six requests at two for each connection make 3. The third and the fifth may go out on a
    // connection that is about to close, and must still get their answer on a new one.
    EXPECT_EQ(connections, 3);
    // The accept above has no deadline, so without this the jthread's destructor would wait for
    // ever.
    stop.request();
}

std::string gzipped(std::string_view text, int window) {
    z_stream stream{};
    // The window also picks the wrapper: 31 is 15 + 16 for gzip, 15 is the zlib format, and -15 is
    // bare deflate data without header or checksum.
    deflateInit2(&stream, 9, Z_DEFLATED, window, 8, Z_DEFAULT_STRATEGY);
    std::string out(text.size() + 100, '\0');
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(text.data()));
    stream.avail_in = static_cast<uInt>(text.size());
    stream.next_out = reinterpret_cast<Bytef*>(out.data());
    stream.avail_out = static_cast<uInt>(out.size());
    // Everything is packed in this one call, so the output must have room for the whole result.
    // total_out then tells how much of it was used.
    deflate(&stream, Z_FINISH);
    out.resize(stream.total_out);
    deflateEnd(&stream);
    return out;
}

// Calls while no descriptor has that number or a higher one.
void connect_with_few_descriptors(const Fd& caller, uint16_t port, int most,
                                  const std::function<void()>& then) {
    // The caller's socket must exist before this, because making one needs a descriptor too.
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    rlimit usual{};
    ::getrlimit(RLIMIT_NOFILE, &usual);
    // The limit is one above the highest number that a new descriptor may get; those already open
    // stay usable. The hard limit keeps its value, so the soft one can be raised again afterwards.
    const rlimit few{static_cast<rlim_t>(most), usual.rlim_max};
    ::setrlimit(RLIMIT_NOFILE, &few);
    ::connect(caller.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address);
    // The kernel completes the connection in the listen queue, so the caller is connected here
    // even if the server can't accept it.
    then();
    ::setrlimit(RLIMIT_NOFILE, &usual);
}

TEST(HttpServer, GoesOnAfterAMomentWithoutFreeDescriptors) {
    auto server = serve([](const ServerRequest&, Responder& answer) { answer.reply(200, {}, "here"); });
    const Fd caller(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    // With 0, 1 and 2 in use, a limit of 3 leaves no number free, and accept4 in the server fails.
    connect_with_few_descriptors(caller, server->port(), 3, [&] {
        pollfd gone{caller.get(), POLLIN, 0};
        // The server pauses 50 ms after a failed accept, so 60 ms leave time for a second try.
        // Neither an answer nor a close may reach the caller meanwhile.
        EXPECT_EQ(::poll(&gone, 1, 60), 0);
    });
    // A second caller is answered once the limit is back, so the failures have not ended the
    // listening thread.
    EXPECT_EQ(Client().send(request_to(server->port()), Cancel::never()).value_or(Response()).body, "here");
}

TEST(HttpServer, EndsAtOnceThoughACallerGotTheLastDescriptor) {
    auto server = serve([](const ServerRequest&, Responder&) {});
    const Fd caller(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    // dup returns the lowest free number and the temporary closes it at the end of the line, so
    // the next descriptor made in this process gets the same number.
    const int last = Fd(::dup(caller.get())).get();  // free again
    connect_with_few_descriptors(caller, server->port(), last + 1, [&] {
        // The number is open again as soon as the server has accepted the caller. Nothing is left
        // then for a cancel descriptor of the caller's own, so its thread has to wait on the
        // server's.
        EXPECT_TRUE(test::until([&] { return ::fcntl(last, F_GETFD) >= 0; }));
        ::poll(nullptr, 0, 50);  // it waits for the request by then
    });
    const int64_t start = monotonic_ms();
    // The destructor waits for the caller's thread, which is still waiting for a request that
    // never comes. Only the stop signal can end that wait early.
    server.reset();
    EXPECT_LT(monotonic_ms() - start, 60'000) << "half of what a request may take";
}

TEST(HttpClient, StreamsAndUnpacksBodies) {
    std::string text;
    for (int i = 0; i < 40'000; ++i) text += std::to_string(i * 7919);
    std::string zstd(ZSTD_compressBound(text.size()), '\0');
    zstd.resize(ZSTD_compress(zstd.data(), zstd.size(), text.data(), text.size(), 1));
    // The target's number is the index into this table, from /0 for plain text to /4 for zstd.
    // Both forms that go by the name deflate are covered, with and without the zlib wrapper.
    const std::pair<std::string, std::string> bodies[] = {{"", text},
                                                          {"gzip", gzipped(text, 31)},
                                                          {"deflate", gzipped(text, 15)},
                                                          {"deflate", gzipped(text, -15)},
                                                          {"zstd", zstd}};
    auto server = serve([&](const ServerRequest& request, Responder& answer) {
        auto& [encoding, body] = bodies[std::stoi(request.target.substr(1))];
        bool cut = request.target.ends_with("cut");
        answer.begin(200, {{"Content-Encoding", encoding}});
        // Pieces of 777 bytes cut the packed data at arbitrary places, so the decoder has to carry
        // its state from one chunk to the next.
        for (size_t at = 0; at < body.size() - (cut ? 9 : 0); at += 777)
            answer.write(std::string_view(body).substr(at, 777));
    });
    Client client;
    for (int i = 0; i < 5; ++i) {
        std::string got;
        int heads = 0;
        BodySink sink{[&](const Response& head) { return ++heads, head.status == 200; },
                      [&](std::string_view piece) { return got += piece, true; }};
        auto response = client.send(request_to(server->port(), "/" + std::to_string(i)), {}, &sink);
        ASSERT_TRUE(response) << i << response.error().error.name;
        // What went to the sink is not collected a second time in the response.
        EXPECT_TRUE(response->body.empty());
        EXPECT_EQ(heads, 1);
        EXPECT_TRUE(got == text) << i;

        Request small = request_to(server->port(), "/" + std::to_string(i));
        // One byte less than the unpacked text. The packed bodies are far smaller than that, so
        // the error shows that the limit counts bytes after unpacking.
        small.limits.body_bytes = text.size() - 1;
        EXPECT_EQ(client.send(small, {}).error().error, "BodyTooLarge");
    }
}

TEST(HttpClient, KeepsTheConnectionOfAReaderWhoStopsAtTheEnd) {
    auto server = serve([](const ServerRequest&, Responder& answer) {
        // A new connection would start again at 1, so the "2" expected in the second round proves
        // that the first connection was used again.
        thread_local int served = 0;  // each connection has its own thread
        answer.begin(200, {});
        answer.write(std::to_string(++served));
    });
    Client client;
    for (std::string count : {"1", "2"}) {
        std::string got;
        // The sink refuses at the only piece there is. Just the closing chunk is still to come
        // then, and the client has to take it in before the connection can carry another request.
        BodySink sink{{}, [&](std::string_view piece) { return got += piece, false; }};
        EXPECT_EQ(client.send(request_to(server->port()), {}, &sink).error().error, "Stopped");
        EXPECT_EQ(got, count);
    }
}

TEST(HttpClient, EveryPhaseHasItsLimitAndCanBeCancelled) {
    auto server = serve([&](const ServerRequest& request, Responder& answer) {
        if (request.target == "/stall") {
            answer.begin(200, {});
            answer.write("a");
        }
        // This ends early when the client closes its side or the server stops, so the test doesn't
        // last a minute for each request.
        answer.wait(milliseconds(60'000));
    });
    Client client;
    for (const char* target : {"/silent", "/stall"}) {
        bool stall = std::string_view(target) == "/stall";
        Request request = request_to(server->port(), target);
        // Only the limit under test is short. For /stall the first byte has a minute, so the 20 ms
        // between pieces are what runs out; for /silent the first byte itself is late.
        request.limits.first_byte = milliseconds(stall ? 60'000 : 20);
        request.limits.stall = milliseconds(20);
        auto late = client.send(request, {});
        ASSERT_FALSE(late);
        EXPECT_EQ(late.error().error, stall ? "StreamStalled" : "Timeout");
        EXPECT_EQ(late.error().phase, stall ? Failure::Phase::body : Failure::Phase::first_byte);

        Cancel cancel;
        Request patient = request_to(server->port(), target);
        // Cancels as soon as the request is out, while the client waits for an answer that won't
        // be completed.
        patient.sent = [&] { cancel.request(); };
        EXPECT_EQ(client.send(patient, cancel).error().error, "Cancelled");
        // The cancel stays requested, so the second send gives up in its first phase.
        EXPECT_EQ(client.send(patient, cancel).error().phase, Failure::Phase::connect);
    }
}

TEST(HttpClient, TellsBrokenAnswersApart) {
    struct Case {
        const char *answer, *error;
    };
    // The test's thread sets it before each request and the server's thread reads it, hence the
    // atomic.
    std::atomic<const char*> bytes;
    auto server = serve([&](const ServerRequest&, Responder& answer) {
        answer.raw(bytes.load());
        // After the cut the responder adds nothing of its own, so the client sees exactly these
        // bytes and then the end of the connection.
        answer.cut();
    });
    Client client;
    for (const Case& c : {
             // Where the bytes stop decides the name: before the head is whole the connection was
             // closing, after it the body was cut off. The last case must succeed, because the 100
             // is only an interim answer and a body without a length ends with the connection.
             Case{"", "HttpConnectionClosing"},
             Case{"HTTP/1.1 200 OK\r\nContent-Le", "HttpConnectionClosing"},
             Case{"nonsense\r\n\r\n", "HttpHeadersInvalid"},
             Case{"HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\n1234", "HttpBodyCutOff"},
             Case{"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n4\r\n1234\r\n", "HttpBodyCutOff"},
             Case{"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\nzz\r\n", "HttpChunkInvalid"},
             Case{"HTTP/1.1 200 OK\r\nContent-Encoding: br\r\n\r\nx", "HttpContentEncodingUnsupported"},
             Case{"HTTP/1.1 200 OK\r\nContent-Encoding: gzip\r\n\r\nxyz", "HttpContentInvalid"},
             Case{"HTTP/1.1 100 Continue\r\n\r\nHTTP/1.1 200 OK\r\n\r\nto the end", nullptr},
         }) {
        bytes = c.answer;
        auto response = client.send(request_to(server->port()), {});
        if (c.error) {
            ASSERT_FALSE(response) << c.answer;
            EXPECT_EQ(response.error().error, c.error) << c.answer << response.error().error.name;
        } else {
            ASSERT_TRUE(response) << response.error().error.name;
            EXPECT_EQ(response->body, "to the end");
        }
    }
}

TEST(HttpClient, AsksBeforeItConnectsToAnAddress) {
    std::atomic<int> asked = 0;
    auto server = serve([&](const ServerRequest&, Responder& answer) { ++asked, answer.reply(200, {}, ""); });
    Request request = request_to(server->port());
    request.url.host = "localhost";
    // Refuses IPv4, which leaves at most the IPv6 address of localhost to try.
    request.allow_address = [](const sockaddr& address) { return address.sa_family != AF_INET; };
    Client client;
    EXPECT_FALSE(client.send(request, {}));  // nobody listens at ::1, if there is one
    // The handler never ran, so the refusal came before a request was sent and not after.
    EXPECT_EQ(asked, 0);
    request.allow_address = nullptr;
    // Leaves a connection open for reuse, which the last step below needs.
    EXPECT_TRUE(client.send(request, {}));
    request.allow_address = [](const sockaddr&) { return false; };  // not on the kept connection either
    EXPECT_EQ(client.send(request, {}).error().error, "AddressRefused");
}

TEST(Socket, TellsWhoseServerItIs) {
    // Optional, so that the test can close the listener halfway through.
    std::optional<Listener> server = *Listener::open();
    const sockaddr_in here{.sin_family = AF_INET,
                           .sin_port = htons(server->port()),
                           .sin_addr = {htonl(INADDR_LOOPBACK)},
                           .sin_zero = {}};
    const auto& address = reinterpret_cast<const sockaddr&>(here);
    EXPECT_TRUE(listens_there(::geteuid(), address));
    // The same address with another user's id must fail, so the check looks at the owner and not
    // just at whether something listens.
    EXPECT_FALSE(listens_there(::geteuid() + 1, address));
    server.reset();
    EXPECT_FALSE(listens_there(::geteuid(), address));  // anybody could come in between
}

TEST(HttpClient, GivesPlainRequestsToTheProxy) {
    auto proxy = serve([](const ServerRequest& request, Responder& answer) {
        // Echoes what a proxy would see: the target as it stood in the request line, and the
        // credentials.
        answer.reply(200, {}, request.target + " " + std::string(request.header("Proxy-Authorization")));
    });
    Client client;
    client.use({.http = Proxy{"127.0.0.1", proxy->port(), "Basic dTpw"}, .no_proxy = ""});
    Request request;
    request.url = *Url::parse("http://model.example:81/a?b");
    auto response = client.send(request, {});
    ASSERT_TRUE(response) << response.error().error.name;
    // A proxy needs the whole URL as target, since it has to find the server itself. The name is
    // never looked up here.
    EXPECT_EQ(response->body, "http://model.example:81/a?b Basic dTpw");
    // A loopback address is asked directly although a proxy is set. The target is the bare path
    // and no credentials are sent, hence the blank at the end.
    EXPECT_EQ(client.send(request_to(proxy->port(), "/direct"), {})->body, "/direct ");
}

}  // namespace
}  // namespace zelk::http
