#pragma once
#include <QDBusConnection>
#include <QDBusMessage>
#include <QObject>
#include <functional>

namespace zelk::ui {

// Hears one signal of the session bus, on the thread of the windows, as long as it lives.
class DBusSignal : public QObject {
    Q_OBJECT

public:
    DBusSignal(QDBusConnection bus, const QString& path, const QString& interface, const QString& name,
               std::function<void(const QDBusMessage&)> f)
        : f_(std::move(f)) {
        bus.connect({}, path, interface, name, this, SLOT(came(QDBusMessage)));
    }

public Q_SLOTS:
    void came(const QDBusMessage& message) { f_(message); }

private:
    std::function<void(const QDBusMessage&)> f_;
};

}  // namespace zelk::ui
