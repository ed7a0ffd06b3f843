#include <cstdio>
#include <cstdlib>
#include <string_view>
#include <thread>

#include "tests/model_server/model_server.h"

// A model to try the program with, without an account:
//     model_server --port 8123 &
//     ZELK_GATEWAY_BASE_URL=http://127.0.0.1:8123 SORVANE_API_KEY=any zelk
int main(int count, char** words) {
    using namespace zelk::test;
    int port = 8123, delay_ms = 15;
    for (int i = 1; i + 1 < count; i += 2) {
        std::string_view option = words[i];
        if (option == "--port") port = std::atoi(words[i + 1]);
        if (option == "--delay-ms") delay_ms = std::atoi(words[i + 1]);
    }
    if (count % 2 == 0) {
        std::puts("model_server [--port N] [--delay-ms N]");
        return 2;
    }
    ModelServer server(
        [delay_ms](const ModelRequest& request) {
            std::printf("%s %s: %s\n", request.http.method.c_str(), request.http.target.c_str(),
                        request.prompt.c_str());
            std::fflush(stdout);
            ModelAnswer answer = tiny_model(request);
            answer.piece_bytes = 6;
            answer.delay = std::chrono::milliseconds(delay_ms);
            return answer;
        },
        static_cast<uint16_t>(port));
    std::printf("listening on %s\n", server.url().c_str());
    std::fflush(stdout);
    for (;;) std::this_thread::sleep_for(std::chrono::hours(24));
}
