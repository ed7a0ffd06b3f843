#pragma once
#include <QDBusConnection>
#include <optional>

namespace zelk::ui {

// The desktop's bus, none where there is none: Qt would try to start one.
std::optional<QDBusConnection> session_bus();

constexpr char kPortal[] = "org.freedesktop.portal.Desktop";
constexpr char kPortalPath[] = "/org/freedesktop/portal/desktop";

}  // namespace zelk::ui
