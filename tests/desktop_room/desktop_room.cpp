#include "tests/desktop_room/desktop_room.h"

#include <stdexcept>

#include "base/net/json_rpc.h"

namespace zelk::test {
namespace {

// Each request is answered twice, as the portal protocol has it: the method returns a request
// path, and a Response signal follows on that path. The path comes from the caller's bus name and
// token, so ":1.5" with token "t" ends in "1_5/t". The signal waits for an idle moment of the main
// loop, after the method has returned, and "and False" keeps it from being sent again.
constexpr std::string_view kPortal = R"py(
import dbus, dbus.lowlevel, dbus.service
from dbus.mainloop.glib import DBusGMainLoop
from gi.repository import GLib

DBusGMainLoop(set_as_default=True)
bus = dbus.SessionBus()
DESKTOP, REMOTE = "/org/freedesktop/portal/desktop", "org.freedesktop.portal.RemoteDesktop"


def tell(*words):
    print(*words, flush=True)


class Portal(dbus.service.Object):
    def answer(self, sender, options, **results):
        path = "%s/request/%s/%s" % (DESKTOP, sender[1:].replace(".", "_"), options["handle_token"])
        signal = dbus.lowlevel.SignalMessage(path, "org.freedesktop.portal.Request", "Response")
        signal.append(dbus.UInt32(0), dbus.Dictionary(results, signature="sv"), signature="ua{sv}")
        GLib.idle_add(lambda: bus.send_message(signal) and False)
        return dbus.ObjectPath(path)

    @dbus.service.method(REMOTE, "a{sv}", "o", sender_keyword="sender")
    def CreateSession(self, options, sender):
        return self.answer(sender, options, session_handle=DESKTOP + "/session/one")

    @dbus.service.method(REMOTE, "oa{sv}", "o", sender_keyword="sender")
    def SelectDevices(self, session, options, sender):
        return self.answer(sender, options)

    @dbus.service.method(REMOTE, "osa{sv}", "o", sender_keyword="sender")
    def Start(self, session, window, options, sender):
        return self.answer(sender, options, restore_token="again")

    @dbus.service.method(REMOTE, "oa{sv}dd")
    def NotifyPointerMotion(self, session, options, x, y):
        pass

    @dbus.service.method(REMOTE, "oa{sv}iu")
    def NotifyPointerButton(self, session, options, button, down):
        tell("button", button, down)


name = dbus.service.BusName("org.freedesktop.portal.Desktop", bus)
portal = Portal(name, DESKTOP)
tell("ready")
GLib.MainLoop().run()
)py";

// argv needs at least the program's name, which the exception repeats. Only the error stream is
// dropped, because address_of reads the output.
Child start(std::vector<std::string> argv) {
    auto program = Child::start({.argv = argv, .err = Command::Stream::null});
    if (!program) throw std::runtime_error(argv[0] + " can't be started");
    return *std::move(program);
}

// Its first line says where it is reached.
std::string address_of(Child& server) {
    // Waits up to two minutes. When no line comes the result is an empty string, not an exception.
    rpc::LineReader lines(server.out().get());
    return lines.next(Deadline::in_ms(120'000), Cancel::never()).value_or(std::string());
}

}  // namespace

DesktopRoom::DesktopRoom(int width, int height) {
    const std::string size = std::to_string(width) + "x" + std::to_string(height) + "x24";
    // With -displayfd the server picks a free display number itself and writes it to its output,
    // so rooms that exist at the same time don't fight over one.
    screen_ = start({"Xvfb", "-displayfd", "1", "-screen", "0", size, "-nolisten", "tcp"});
    display_.emplace("DISPLAY", (":" + address_of(*screen_)).c_str());
    // Without --nofork the daemon would go on in another process than the child that is held here.
    bus_server_ = start({"dbus-daemon", "--session", "--nofork", "--print-address=1",
                         "--address=unix:path=" + folder_ / "bus"});
    bus_.emplace("DBUS_SESSION_BUS_ADDRESS", address_of(*bus_server_).c_str());
    manager_ = start({"openbox"});
}

// The wait ends when a visible window matches the title or after two minutes. Its result is
// dropped, so the dialog is returned in both cases.
Child DesktopRoom::ask(const std::string& title) const {
    Child dialog =
        start({"zenity", "--question", "--title", title, "--text", "Delete it?", "--ok-label", "Delete"});
    (void)run({.argv = {"xdotool", "search", "--sync", "--onlyvisible", "--name", title}},
              {.deadline = Deadline::in_ms(120'000)});
    return dialog;
}

Child DesktopRoom::portal() const {
    // The portal prints "ready" once its object is on the bus. Reading that line here also leaves
    // the button lines as what the caller reads next.
    Child portal = start({"/usr/bin/python3", "-c", std::string(kPortal)});
    (void)address_of(portal);
    return portal;
}

}  // namespace zelk::test
