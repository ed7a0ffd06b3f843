/*
 * Reads the desktop's colour scheme once in the background, then listens on the same connection
 * for changes and passes them to `f`. The caller holds the Watch, which owns both the first task
 * and the signal. The task knows it only weakly, so once the caller lets go, nothing more is set
 * up.
 */
#include "ui/desktop/light_or_dark.h"

#include <QDBusVariant>
#include <optional>

#include "ui/desktop/dbus_signal_qt.h"
#include "ui/desktop/session_bus_qt.h"
#include "ui/state/task.h"

namespace zelk::ui {
namespace {

constexpr char kSettings[] = "org.freedesktop.portal.Settings";
constexpr char kGroup[] = "org.freedesktop.appearance", kKey[] = "color-scheme";

// The portal's Read wraps the value in a variant within a variant, the signal in one, so all
// layers are taken off. 1 gives true, 2 gives false, and 0 or another number gives nothing.
std::optional<bool> is_dark(QVariant value) {
    while (value.canConvert<QDBusVariant>()) value = value.value<QDBusVariant>().variant();
    const uint wish = value.toUInt();  // 0: none
    return wish == 1 || wish == 2 ? std::optional(wish == 1) : std::nullopt;
}

struct Watch {
    Task first;
    std::unique_ptr<DBusSignal> signal;
};

}  // namespace

std::shared_ptr<void> watch_light_or_dark(std::function<void(bool)> f) {
    auto watch = std::make_shared<Watch>();
    // On another thread: neither the bus nor a slow portal may hold up the first frame.
    watch->first =
        run_in_background([f, weak = std::weak_ptr(watch)](const Cancel&) -> std::function<void()> {
            auto bus = session_bus();
            if (!bus) return {};
            QDBusMessage question = QDBusMessage::createMethodCall(kPortal, kPortalPath, kSettings, "Read");
            question << kGroup << kKey;
            // Waits two seconds at most. Without a usable reply `dark` stays empty and `f` isn't
            // called, but changes are still listened for.
            const QDBusMessage answer = bus->call(question, QDBus::Block, 2000);
            std::optional<bool> dark;
            if (answer.type() == QDBusMessage::ReplyMessage && !answer.arguments().isEmpty())
                dark = is_dark(answer.arguments().first());
            return [f, weak, dark, bus = *bus] {
                auto self = weak.lock();
                if (!self) return;
                if (dark) f(*dark);
                self->signal = std::make_unique<DBusSignal>(
                    bus, kPortalPath, kSettings, "SettingChanged", [f](const QDBusMessage& message) {
                        const QVariantList words = message.arguments();
                        if (words.size() != 3 || words[0].toString() != kGroup || words[1].toString() != kKey)
                            return;
                        // A wish that is withdrawn counts as light, or windows that were dark
                        // would stay so.
                        f(is_dark(words[2]).value_or(false));
                    });
            };
        });
    return watch;
}

}  // namespace zelk::ui
