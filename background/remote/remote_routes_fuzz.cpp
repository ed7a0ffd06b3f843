#include <sys/socket.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>

#include "background/remote/remote_routes.h"
#include "background/remote/remote_settings.h"
#include "base/json/json.h"
#include "tests/require.h"

using namespace zelk;
using namespace zelk::background;

// A phone has been paired, and may start work.
struct Computer {
    Computer() {
        char name[] = "/tmp/remote_XXXXXX";
        home = ::mkdtemp(name);
        ::setenv("ZELK_HOME", name, 1);
        ::setenv("ZELK_BIN", "/bin/pwd", 1);  // a task says where it would work
        passkey = *create_passkey();
        store = AppStore::open(home);
        require(store->set_flag("remote_control", true).has_value());
    }
    ~Computer() { std::filesystem::remove_all(home); }
    std::string home, passkey;
    std::unique_ptr<AppStore> store;
    Tunnel tunnel;
};

static Computer& computer() {
    static Computer computer;
    return computer;
}

// The answer to all that comes over one connection.
static std::string answer_to(std::string_view bytes) {
    int ends[2];
    require(::socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, ends) == 0);
    const Fd peer(ends[0]);
    Connection connection{Fd(ends[1])};
    if (::write(peer.get(), bytes.data(), bytes.size()) != static_cast<ssize_t>(bytes.size())) return {};
    ::shutdown(peer.get(), SHUT_WR);

    RemoteRoutes routes(*computer().store, computer().tunnel);
    http::RequestReader reader(connection, {.head_bytes = 16 << 10, .body_bytes = 1 << 20});
    const auto request =
        reader.next(Deadline::in_ms(1000), Cancel::never(), [&](const auto& head) -> Result<void> {
            http::Responder out(connection, head, false, Cancel::never());
            return routes.admits(head, out) ? Result<void>() : fail("Refused");
        });
    if (request && *request) {
        http::Responder out(connection, **request, false, Cancel::never());
        routes.answer(**request, out);
    }
    std::string answer(64 << 10, '\0');
    answer.resize(
        static_cast<size_t>(std::max<ssize_t>(::read(peer.get(), answer.data(), answer.size()), 0)));
    return answer;
}

// A phone's request, or anybody's. The first byte says to which place the rest goes as a body; with 0 it is
// the whole request. Strangers learn nothing, and who has been paired works in the sandbox only.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    static constexpr std::string_view kPlaces[] = {"/api/task",           "/api/tides/trigger",
                                                   "/api/remote-control", "/api/notify",
                                                   "/auth/login",         "/api/task?a=/health"};
    const std::string_view text(reinterpret_cast<const char*>(data) + 1, size - 1);
    if (data[0] == 0) {
        (void)find_tunnel_url(text);
        const std::string answer = answer_to(text);
        if (answer.starts_with("HTTP/1.1 200")) require(text.contains("/health"));
        return 0;
    }
    const std::string_view place = kPlaces[data[0] % std::size(kPlaces)];
    const std::string answer =
        answer_to("POST " + std::string(place) + " HTTP/1.1\r\nAuthorization: Bearer " + computer().passkey +
                  "\r\nContent-Length: " + std::to_string(text.size()) + "\r\n\r\n" + std::string(text));
    require(answer.starts_with("HTTP/1.1 "));
    const auto body = json::Document::parse(answer.substr(answer.find("\r\n\r\n") + 4));
    require(body.has_value());
    if (const std::string_view folder = (*body)["reply"].text(); !folder.empty())
        require(folder == std::filesystem::canonical(computer().home) / "sandbox");
    return 0;
}
