/*
 * Finds a display that can be reached before Qt is started, by connecting to the Wayland socket
 * and to the X server that the environment names. Wayland comes first, with X as the fallback when
 * both answer. The last function is for later, when Qt runs: it asks the X server whether anything
 * composes the windows.
 */
#include "ui/desktop/display.h"

#include <sys/socket.h>
#include <sys/un.h>
#include <xcb/xcb.h>

#include <QGuiApplication>
#include <cstdlib>
#include <cstring>
#include <string>

#include "base/files/fd.h"
#include "base/files/path.h"
#include "base/text/cut.h"

namespace zelk::ui {
namespace {

bool wayland_answers() {
    // A socket handed down by the parent process is already connected, so there is nothing to try.
    if (std::getenv("WAYLAND_SOCKET")) return true;
    const char* name = std::getenv("WAYLAND_DISPLAY");
    const char* folder = std::getenv("XDG_RUNTIME_DIR");
    if (!name || !*name || (*name != '/' && !folder)) return false;
    const std::string path = *name == '/' ? name : join_path(folder, name);
    sockaddr_un address{.sun_family = AF_UNIX};
    // The path must fit with its closing zero; a longer one counts as no answer.
    if (path.size() >= sizeof address.sun_path) return false;
    std::memcpy(address.sun_path, path.c_str(), path.size() + 1);
    Fd socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    return ::connect(socket.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) == 0;
}

std::shared_ptr<xcb_connection_t> connect_x() {
    const char* name = std::getenv("DISPLAY");
    if (!name || !*name) return {};
    std::shared_ptr<xcb_connection_t> connection(xcb_connect(nullptr, nullptr), xcb_disconnect);
    // xcb_connect gives an object even on failure, so the error is asked for, and the deleter
    // frees it either way.
    return xcb_connection_has_error(connection.get()) ? nullptr : connection;
}

}  // namespace

Result<Display> choose_display() {
    // An empty Display leaves the choice to Qt, which reads the variable itself. With
    // "wayland;xcb" one reachable name is enough; names of other kinds pass untried.
    if (const char* wanted = std::getenv("QT_QPA_PLATFORM"); wanted && *wanted) {
        // Where none of those can be reached, Qt would end the process by a crash.
        for (std::string_view name : split(wanted, ';'))
            if (name.starts_with("xcb")       ? connect_x() != nullptr
                : name.starts_with("wayland") ? wayland_answers()
                                              : true)
                return Display();
        return fail("NoDisplay");
    }
    const std::shared_ptr<xcb_connection_t> x = connect_x();
    if (wayland_answers()) return Display{x ? "wayland;xcb" : "wayland", x};
    if (x) return Display{"xcb", x};
    return fail("NoDisplay");
}

// In doubt the answer is true; false needs a reply that nobody owns the selection, "_NET_WM_CM_S0"
// on screen 0.
bool windows_blend() {
    if (QGuiApplication::platformName() != "xcb") return true;
    int screen = 0;
    const std::shared_ptr<xcb_connection_t> x(xcb_connect(nullptr, &screen), xcb_disconnect);
    if (xcb_connection_has_error(x.get())) return true;
    const std::string name = "_NET_WM_CM_S" + std::to_string(screen);  // held by who puts windows together
    const std::unique_ptr<xcb_intern_atom_reply_t, decltype(&std::free)> atom(
        xcb_intern_atom_reply(
            x.get(), xcb_intern_atom(x.get(), 0, static_cast<uint16_t>(name.size()), name.c_str()), nullptr),
        std::free);
    if (!atom) return true;
    const std::unique_ptr<xcb_get_selection_owner_reply_t, decltype(&std::free)> owner(
        xcb_get_selection_owner_reply(x.get(), xcb_get_selection_owner(x.get(), atom->atom), nullptr),
        std::free);
    return !owner || owner->owner != XCB_NONE;
}

}  // namespace zelk::ui
