/*
 * Serves the application's menus on the session bus by the dbusmenu protocol and tells the
 * registrar which X11 windows have them. The menus are numbered once, when the object is made; the
 * desktop then asks for entries by number, and a click leads by the same number to its action. The
 * bus is reached in the background, after which the object is registered first and the windows
 * after it, each when it gets the focus. The returned Offer owns all of this and takes it back
 * when it goes.
 */
#include "ui/desktop/menu_bar.h"

#include <QDBusMessage>
#include <QDBusMetaType>
#include <QDBusVirtualObject>
#include <QGuiApplication>
#include <QWindow>
#include <set>

#include "ui/desktop/session_bus_qt.h"
#include "ui/state/task.h"

namespace zelk::ui {
namespace {

constexpr char kMenu[] = "com.canonical.dbusmenu", kPlace[] = "/MenuBar";
constexpr char kRegistrar[] = "com.canonical.AppMenu.Registrar",
               kRegistrarPlace[] = "/com/canonical/AppMenu/Registrar";

// An entry as the protocol knows it, alone or with those below it.
struct Entry {
    int id = 0;
    QVariantMap look;
};
struct Branch {
    Entry entry;
    QList<Branch> below;
};

QDBusArgument& operator<<(QDBusArgument& out, const Entry& entry) {
    out.beginStructure();
    out << entry.id << entry.look;
    out.endStructure();
    return out;
}
// QtDBus can't register a type without an operator for reading, though entries are only sent.
const QDBusArgument& operator>>(const QDBusArgument& in, Entry& entry) {
    in.beginStructure();
    in >> entry.id >> entry.look;
    in.endStructure();
    return in;
}
QDBusArgument& operator<<(QDBusArgument& out, const Branch& branch) {
    out.beginStructure();
    out << branch.entry.id << branch.entry.look;
    // A D-Bus signature can't contain itself, so the entries below go as an array of variants,
    // each holding an (ia{sv}av) of its own.
    out.beginArray(QMetaType::fromType<QDBusVariant>());
    for (const Branch& each : branch.below) out << QDBusVariant(QVariant::fromValue(each));
    out.endArray();
    out.endStructure();
    return out;
}
const QDBusArgument& operator>>(const QDBusArgument& in, Branch&) { return in; }  // we only tell

// What the desktop asks about the menus. The first entry holds all, with the menus below it.
class MenuObject : public QDBusVirtualObject {
public:
    MenuObject(const std::vector<Menu>& menus, std::function<void(const std::string&)> act)
        : act_(std::move(act)) {
        // QtDBus has to know these types before a reply that holds them can be written.
        qDBusRegisterMetaType<Entry>();
        qDBusRegisterMetaType<QList<Entry>>();
        qDBusRegisterMetaType<Branch>();
        // Added before all others, because the protocol expects the root at id 0. With one menu of
        // two items the root is 0, the menu 1 and the items 2 and 3.
        root_ = {add({{"children-display", "submenu"}}), {}};
        for (const Menu& menu : menus) {
            Branch branch{add({{"label", words(menu.title)}, {"children-display", "submenu"}}), {}};
            for (const MenuItem& item : menu.items) {
                // An item without a label becomes a separating line, and its action is dropped.
                const bool line = item.label.empty();
                branch.below.push_back(
                    {line ? add({{"type", "separator"}}) : add({{"label", words(item.label)}}, item.action),
                     {}});
            }
            root_.below.push_back(std::move(branch));
        }
    }

    QString introspect(const QString&) const override {
        return R"xml(<interface name="com.canonical.dbusmenu">
<property name="Version" type="u" access="read"/><property name="Status" type="s" access="read"/>
<property name="TextDirection" type="s" access="read"/><property name="IconThemePath" type="as" access="read"/>
<method name="GetLayout"><arg type="i" direction="in"/><arg type="i" direction="in"/><arg type="as" direction="in"/>
<arg type="u" direction="out"/><arg type="(ia{sv}av)" direction="out"/></method>
<method name="GetGroupProperties"><arg type="ai" direction="in"/><arg type="as" direction="in"/>
<arg type="a(ia{sv})" direction="out"/></method>
<method name="GetProperty"><arg type="i" direction="in"/><arg type="s" direction="in"/>
<arg type="v" direction="out"/></method>
<method name="Event"><arg type="i" direction="in"/><arg type="s" direction="in"/><arg type="v" direction="in"/>
<arg type="u" direction="in"/></method>
<method name="EventGroup"><arg type="a(isvu)" direction="in"/><arg type="ai" direction="out"/></method>
<method name="AboutToShow"><arg type="i" direction="in"/><arg type="b" direction="out"/></method>
<method name="AboutToShowGroup"><arg type="ai" direction="in"/><arg type="ai" direction="out"/>
<arg type="ai" direction="out"/></method></interface>)xml";
    }

    bool handleMessage(const QDBusMessage& message, const QDBusConnection& bus) override {
        const QVariantList asked = message.arguments();
        const std::string name = message.member().toStdString();
        // A missing argument reads as 0, which is the root.
        const auto number = [&] { return asked.value(0).toInt(); };
        QVariantList said;
        // Get carries the interface's name first and the property's second, so the property is at
        // 1. The interface's name isn't looked at.
        if (message.interface() == "org.freedesktop.DBus.Properties") {
            const QVariantMap all{{"Version", 3u},
                                  {"Status", "normal"},
                                  {"TextDirection", QGuiApplication::isRightToLeft() ? "rtl" : "ltr"},
                                  {"IconThemePath", QStringList()}};
            if (name == "GetAll")
                said = {all};
            else if (name == "Get" && all.contains(asked.value(1).toString()))
                said = {QVariant::fromValue(QDBusVariant(all[asked.value(1).toString()]))};
            else
                return false;
        } else if (name == "GetLayout") {
            const Branch* branch = find(root_, number());
            if (!branch) return false;
            // The first number is the layout's revision. It can stay the same because the menus
            // don't change once they are made.
            said = {1u, QVariant::fromValue(shown(*branch, asked.value(1).toInt()))};
        } else if (name == "GetGroupProperties") {
            QList<Entry> found;
            // An empty list of ids asks for all entries.
            const auto wanted = qdbus_cast<QList<int>>(asked.value(0));
            for (const Entry& entry : entries_)
                if (wanted.isEmpty() || wanted.contains(entry.id)) found.push_back(entry);
            said = {QVariant::fromValue(found)};
        } else if (name == "GetProperty") {
            const int id = number();
            if (id < 0 || id >= entries_.size()) return false;
            const QVariant value = entries_[id].look.value(asked.value(1).toString());
            if (!value.isValid()) return false;
            said = {QVariant::fromValue(QDBusVariant(value))};
        } else if (name == "Event") {
            take(number(), asked.value(1).toString());
        } else if (name == "EventGroup") {
            // QtDBus leaves this array unread, so it is taken apart here in the order of its
            // signature, a(isvu). `data` and `time` aren't used, but have to be read for the
            // structure to end where the next one begins.
            const auto events = asked.value(0).value<QDBusArgument>();
            events.beginArray();
            while (!events.atEnd()) {
                int id = 0;
                QString what;
                QDBusVariant data;
                uint time = 0;
                events.beginStructure();
                events >> id >> what >> data >> time;
                events.endStructure();
                take(id, what);
            }
            events.endArray();
            said = {QVariant::fromValue(QList<int>())};
        } else if (name == "AboutToShow") {
            // Nothing is filled in late, so the desktop needn't fetch the layout again before it
            // shows a menu.
            said = {false};
        } else if (name == "AboutToShowGroup") {
            said = {QVariant::fromValue(QList<int>()), QVariant::fromValue(QList<int>())};
        } else {
            // QtDBus then answers the caller with an error itself.
            return false;
        }
        // Callers may send an event without wanting a reply, and then get none.
        if (message.isReplyRequired()) bus.send(message.createReply(said));
        return true;
    }

private:
    // A line below a letter would mark the key that chooses it.
    static QString words(const std::string& text) { return QString::fromStdString(text).replace('_', "__"); }

    // The id is the number of entries so far, and both lists grow together. So an id is also the
    // place in `entries_` and in `actions_`, which GetProperty and `take` rely on.
    Entry add(QVariantMap look, std::string action = {}) {
        entries_.push_back({static_cast<int>(entries_.size()), std::move(look)});
        actions_.push_back(std::move(action));
        return entries_.back();
    }
    static const Branch* find(const Branch& branch, int id) {
        if (branch.entry.id == id) return &branch;
        for (const Branch& each : branch.below)
            if (const Branch* found = find(each, id)) return found;
        return nullptr;
    }
    // As deep as was asked; below 0: all.
    static Branch shown(Branch branch, int depth) {
        // Asked for depth 1 at the root, the menus are reached with depth 0 and lose their items,
        // so only their titles go out. A depth of -1 only moves further from 0, so nothing is cut
        // and the leaves end the descent.
        if (depth == 0) branch.below.clear();
        for (Branch& each : branch.below) each = shown(std::move(each), depth - 1);
        return branch;
    }
    void take(int id, const QString& what) {
        // The id comes from another process, so its range is checked before it is used as a place.
        // Other events, such as a menu being opened, are ignored.
        if (what != "clicked" || id < 0 || id >= entries_.size()) return;
        // Titles and separating lines have an empty action, so a click on them does nothing.
        if (const std::string& action = actions_[static_cast<size_t>(id)]; !action.empty()) act_(action);
    }

    const std::function<void(const std::string&)> act_;
    QList<Entry> entries_;  // each at the place of its id
    std::vector<std::string> actions_;
    Branch root_;
};

struct Offer {
    explicit Offer(MenuObject* made) : object(made) {}
    ~Offer() {
        // The connection holds a bare pointer to this Offer, so it is cut first. Then the object
        // leaves the bus while it still exists.
        QObject::disconnect(focused);
        if (bus) bus->unregisterObject(kPlace);
    }
    void tell_of(QWindow* window) {
        // There is no window when the focus leaves the application. The insert fails for a window
        // already told of, so the registrar hears of each id once.
        if (!window || !bus || !known.insert(window->winId()).second) return;
        QDBusMessage call =
            QDBusMessage::createMethodCall(kRegistrar, kRegistrarPlace, kRegistrar, "RegisterWindow");
        call << static_cast<uint>(window->winId()) << QVariant::fromValue(QDBusObjectPath(kPlace));
        call.setAutoStartService(false);  // where nobody shows menus, nobody is woken for them
        bus->send(call);
    }

    std::unique_ptr<MenuObject> object;
    std::optional<QDBusConnection> bus;
    std::set<WId> known;
    QMetaObject::Connection focused;
    Task start;
};

}  // namespace

std::shared_ptr<void> offer_menus(std::vector<Menu> menus,
                                  std::function<void(const std::string& action)> act) {
    // The registrar knows windows by their X11 ids, so elsewhere there is nothing to offer and the
    // answer is null.
    if (QGuiApplication::platformName() != "xcb") return {};
    auto offer = std::make_shared<Offer>(new MenuObject(menus, std::move(act)));
    // The bus may take its time, which the first frame doesn't have.
    offer->start = run_in_background([weak = std::weak_ptr(offer)](const Cancel&) -> std::function<void()> {
        auto bus = session_bus();
        if (!bus) return {};
        // The Offer may have gone while the bus was being reached, so it is looked for again
        // before anything is registered.
        return [weak, bus = *bus] {
            const auto self = weak.lock();
            if (!self) return;
            self->bus = bus;
            // Comes before a window is told of, since the desktop may ask for the layout as soon
            // as it hears of one.
            if (!self->bus->registerVirtualObject(kPlace, self->object.get())) return;
            self->focused = QObject::connect(qGuiApp, &QGuiApplication::focusWindowChanged,
                                             [raw = self.get()](QWindow* window) { raw->tell_of(window); });
            // The signal tells only of changes, and a window may have got the focus before it was
            // connected.
            self->tell_of(QGuiApplication::focusWindow());
        };
    });
    return offer;
}

}  // namespace zelk::ui
