#include <sys/socket.h>
#include <unistd.h>

#include "base/net/oauth_callback.h"
#include "tests/require.h"

using namespace zelk;

// What any program or page may send to the address that a browser comes back to. The first byte chooses who
// may bring a result: anybody, a page by script, or one by a form.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    const std::string_view text(reinterpret_cast<const char*>(data) + 1, size - 1);
    (void)oauth::query_value(text, "code");
    oauth::CallbackRules rules;
    if (data[0] % 3 == 1) rules.allowed_origin = "https://a.b";
    if (data[0] % 3 == 2) rules = {.form_origin = "https://a.b", .form_path = "/done", .port = 7};
    int ends[2];
    require(::socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, ends) == 0);
    const Fd browser(ends[0]);
    Connection connection{Fd(ends[1])};
    if (::write(browser.get(), text.data(), text.size()) != static_cast<ssize_t>(text.size())) return 0;
    ::shutdown(browser.get(), SHUT_WR);
    const auto request = oauth::read_callback(connection, rules, Cancel::never());
    if (!request || !*request) return 0;
    require((*request)->echo_origin.empty() || (*request)->echo_origin == rules.allowed_origin);
    if (!rules.form_origin.empty()) require(text.contains(rules.form_origin) && text.contains("127.0.0.1:7"));
    return 0;
}
