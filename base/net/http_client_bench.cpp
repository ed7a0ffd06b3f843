/*
 * Measures two costs over loopback, with client and server in one process. One benchmark times
 * small round trips on a reused connection, the other a long chunked answer that goes from the
 * client's body sink through the event reader. A missing answer or a wrong event count ends a run
 * with an error.
 */
#include <benchmark/benchmark.h>

#include "base/net/event_stream.h"
#include "base/net/http_client.h"
#include "base/net/http_server.h"

namespace zelk::http {
namespace {

Request request_to(const Server& server) {
    Request request;
    request.url = *Url::parse("http://127.0.0.1:" + std::to_string(server.port()));
    return request;
}

// One request and its answer on a kept connection, the little server included.
void KeptConnection(benchmark::State& state) {
    auto server = std::move(
        *Server::start([](const ServerRequest&, Responder& answer) { answer.reply(200, {}, "ok"); }));
    Client client;
    Request request = request_to(*server);
    Cancel cancel;
    for (auto _ : state)
        if (!client.send(request, cancel)) state.SkipWithError("no answer");
}
BENCHMARK(KeptConnection);

// 6 MiB in 50,000 events, each in a chunk of its own.
void EventFlood(benchmark::State& state) {
    std::string batch;
    // An event is 6 + 118 + 2 = 126 bytes, which is 7e in hex. The server sends 500 batches of
    // 100.
    for (int i = 0; i < 100; ++i) batch += "7e\r\ndata: " + std::string(118, 'x') + "\n\n\r\n";
    auto server = std::move(*Server::start([&](const ServerRequest&, Responder& answer) {
        answer.raw("HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n");
        for (int i = 0; i < 500; ++i) answer.raw(batch);
        answer.raw("0\r\n\r\n");
    }));
    Client client;
    Request request = request_to(*server);
    for (auto _ : state) {
        int events = 0;
        EventStreamReader reader;
        // The sum is above 0 from the first event on, so the reader is told to go on each time.
        const EventStreamReader::Sink count = [&](const EventStreamReader::Event&) { return ++events > 0; };
        BodySink sink{{}, [&](std::string_view piece) { return reader.add(piece, count).has_value(); }};
        if (!client.send(request, {}, &sink) || events != 50'000) state.SkipWithError("events are missing");
    }
}
BENCHMARK(EventFlood)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace zelk::http
