#include "ui/desktop/display.h"

#include <sys/socket.h>
#include <sys/un.h>
#include <xcb/xcb.h>

#include <cstdlib>
#include <cstring>
#include <string>

#include "base/files/fd.h"
#include "base/files/path.h"

namespace zelk::ui {
namespace {

bool wayland_answers() {
    if (std::getenv("WAYLAND_SOCKET")) return true;
    const char* name = std::getenv("WAYLAND_DISPLAY");
    const char* folder = std::getenv("XDG_RUNTIME_DIR");
    if (!name || !*name || (*name != '/' && !folder)) return false;
    const std::string path = *name == '/' ? name : join_path(folder, name);
    sockaddr_un address{.sun_family = AF_UNIX};
    if (path.size() >= sizeof address.sun_path) return false;
    std::memcpy(address.sun_path, path.c_str(), path.size() + 1);
    Fd socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    return ::connect(socket.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) == 0;
}

std::shared_ptr<xcb_connection_t> connect_x() {
    const char* name = std::getenv("DISPLAY");
    if (!name || !*name) return {};
    std::shared_ptr<xcb_connection_t> connection(xcb_connect(nullptr, nullptr), xcb_disconnect);
    return xcb_connection_has_error(connection.get()) ? nullptr : connection;
}

}  // namespace

Result<Display> choose_display() {
    if (const char* wanted = std::getenv("QT_QPA_PLATFORM"); wanted && *wanted) return Display();
    const std::shared_ptr<xcb_connection_t> x = connect_x();
    if (wayland_answers()) return Display{x ? "wayland;xcb" : "wayland", x};
    if (x) return Display{"xcb", x};
    return fail("NoDisplay");
}

}  // namespace zelk::ui
