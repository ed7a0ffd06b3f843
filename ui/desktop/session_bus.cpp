/*
 * Asks Qt for the bus only if the environment names an address or the runtime folder has a
 * readable and writable `bus`; an empty address counts as unset.
 */
#include <unistd.h>

#include <cstdlib>

#include "base/files/path.h"
#include "ui/desktop/session_bus_qt.h"

namespace zelk::ui {

std::optional<QDBusConnection> session_bus() {
    const char* address = std::getenv("DBUS_SESSION_BUS_ADDRESS");
    if (!address || !*address) {
        const char* folder = std::getenv("XDG_RUNTIME_DIR");
        if (!folder || ::access(join_path(folder, "bus").c_str(), R_OK | W_OK) != 0) return {};
    }
    QDBusConnection bus = QDBusConnection::sessionBus();
    return bus.isConnected() ? std::optional(bus) : std::nullopt;
}

}  // namespace zelk::ui
