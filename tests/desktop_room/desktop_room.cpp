#include "tests/desktop_room/desktop_room.h"

#include <stdexcept>

#include "base/net/json_rpc.h"

namespace zelk::test {
namespace {

Child start(std::vector<std::string> argv) {
    auto program = Child::start({.argv = argv, .err = Command::Stream::null});
    if (!program) throw std::runtime_error(argv[0] + " can't be started");
    return *std::move(program);
}

// Its first line says where it is reached.
std::string address_of(Child& server) {
    rpc::LineReader lines(server.out().get());
    return lines.next(Deadline::in_ms(20'000), Cancel::never()).value_or(std::string());
}

}  // namespace

DesktopRoom::DesktopRoom(int width, int height) {
    const std::string size = std::to_string(width) + "x" + std::to_string(height) + "x24";
    screen_ = start({"Xvfb", "-displayfd", "1", "-screen", "0", size, "-nolisten", "tcp"});
    display_.emplace("DISPLAY", (":" + address_of(*screen_)).c_str());
    bus_server_ = start({"dbus-daemon", "--session", "--nofork", "--print-address=1"});
    bus_.emplace("DBUS_SESSION_BUS_ADDRESS", address_of(*bus_server_).c_str());
    manager_ = start({"openbox"});
}

Child DesktopRoom::ask(const std::string& title) const {
    Child dialog =
        start({"zenity", "--question", "--title", title, "--text", "Delete it?", "--ok-label", "Delete"});
    (void)run({.argv = {"xdotool", "search", "--sync", "--onlyvisible", "--name", title}},
              {.deadline = Deadline::in_ms(20'000)});
    return dialog;
}

}  // namespace zelk::test
