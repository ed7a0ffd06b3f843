#pragma once
#include <deque>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "app/panel/tabs.h"
#include "base/error.h"
#include "ui/paint/image.h"
#include "ui/state/task.h"
#include "ui/window/scroll.h"

namespace zelk::app {

struct SimulatorDevice {
    std::string udid, name, runtime;
    bool booted = false;
};

// What runs simulated phones: nothing here does, and the error's text says so. Its calls may take a while.
namespace simulator {
Result<void> power(const std::string& udid, bool on);
Result<std::string> screenshot(const std::string& udid, const std::string& path);  // where the picture lies
Result<void> open(const std::string& udid);
}  // namespace simulator

// A simulated phone beside the conversation.
struct SimulatorMemory {
    std::vector<SimulatorDevice> devices;
    std::optional<std::string> chosen;  // its udid
    bool busy = false;
    std::string error;
    ui::Image screen;
    std::deque<std::string> screenshots;  // paths, the newest first
    ui::Scroll phone, menu;
};

TabHead simulator_head(MainWindow& window, Cx& cx, std::string_view part);
ui::Element simulator_tab(MainWindow& window, Cx& cx, std::string_view part);

}  // namespace zelk::app
