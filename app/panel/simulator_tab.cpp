#include "app/panel/simulator_tab.h"

#include <fmt/format.h>

#include <algorithm>

#include "app/parts/main_window.h"
#include "app/parts/open_menu.h"
#include "app/parts/pictures.h"
#include "app/state/composer.h"
#include "base/files/home.h"
#include "base/json/writer.h"
#include "base/sync/deadline.h"
#include "base/text/display.h"
#include "base/text/interface_language.h"
#include "ui/widgets/motion.h"
#include "ui/widgets/widgets.h"
#include "ui/window/window.h"

namespace zelk::app {

namespace simulator {
namespace {
constexpr const char* kElsewhere = "iOS Simulator is only available on macOS.";
}
Result<void> power(const std::string&, bool) { return fail("PlatformUnsupported", kElsewhere); }
Result<std::string> screenshot(const std::string&, const std::string&) {
    return fail("PlatformUnsupported", kElsewhere);
}
Result<void> open(const std::string&) { return fail("PlatformUnsupported", kElsewhere); }
}  // namespace simulator

namespace {

using ui::Element, ui::Theme;

constexpr std::string_view kMenu = "sim-dev", kChosen = "last_sim_udid";
constexpr size_t kMostScreenshots = 8;
// Of a phone of today, its sides included.
constexpr float kAspect = 560.f / 1157, kDrawnWidth = 280;

const SimulatorDevice* shown_device(const SimulatorMemory& memory) {
    if (memory.devices.empty()) return nullptr;
    const auto chosen = std::ranges::find(memory.devices, memory.chosen.value_or(""), &SimulatorDevice::udid);
    return chosen == memory.devices.end() ? &memory.devices[0] : &*chosen;
}

void set_power(MainWindow& window, Cx& cx, bool on) {
    auto& memory = window.memory.of<SimulatorMemory>();
    if (memory.busy) return;
    memory.busy = true;
    memory.error.clear();
    cx.run([udid = memory.chosen.value_or(""), on](const Cancel&) { return simulator::power(udid, on); },
           [on](MainWindow& in, Cx& now, const Result<void>& done) {
               auto& kept = in.memory.of<SimulatorMemory>();
               kept.busy = false;
               if (!done) kept.error = done.error().text;
               if (done && !on) kept.screen = {};
               now.notify();
           })
        .detach();
    cx.notify();
}

void take_screenshot(Cx& cx, const std::string& udid) {
    const std::string path = state_path(fmt::format("cache/sim/shot-{}.png", wall_ms()));
    cx.run([udid, path](const Cancel&) { return simulator::screenshot(udid, path); },
           [](MainWindow& in, Cx& now, const Result<std::string>& saved) {
               if (!saved) return;
               auto& screenshots = in.memory.of<SimulatorMemory>().screenshots;
               screenshots.push_front(*saved);
               if (screenshots.size() > kMostScreenshots) screenshots.pop_back();
               attach_file(in.app, *saved);
               now.notify();
           })
        .detach();
}

void open_device(Cx& cx, const std::string& udid) {
    cx.run([udid](const Cancel&) { return simulator::open(udid); },
           [](MainWindow& in, Cx& now, const Result<void>& opened) {
               if (!opened) in.memory.of<SimulatorMemory>().error = opened.error().text;
               now.notify();
           })
        .detach();
}

void choose(MainWindow& window, Cx& cx, const std::string& udid) {
    auto& memory = window.memory.of<SimulatorMemory>();
    memory.chosen = udid;
    memory.screen = {};
    window.open_menu.clear();
    if (window.store) (void)window.store->set_text(kChosen, udid);
    cx.notify();
}

Element device_row(const SimulatorMemory& memory, Cx& cx, size_t i) {
    const Theme& theme = cx.theme();
    const SimulatorDevice& device = memory.devices[i];
    return ui::row()
        .id("sim-d", i)
        .height(32)
        .rigid()
        .padding(10, 0)
        .gap(8)
        .align(ui::Align::center)
        .radius(8)
        .cursor(ui::Cursor::hand)
        .fill(memory.chosen == device.udid ? theme.tint_strong : ui::Colour{})
        .hover({.fill = theme.tint_soft})
        .child(ui::text(printable(device.name)).ellipsis().fill_rest().text_size(12.5f))
        .child(ui::text(printable(device.runtime) + (device.booted ? " · Running" : ""))
                   .rigid()
                   .text_size(11)
                   .colour(theme.text_muted))
        .on_click(cx.listen([udid = device.udid](MainWindow& in, Cx& now) { choose(in, now, udid); }));
}

Element picker(MainWindow& window, Cx& cx, const SimulatorMemory& memory, const SimulatorDevice* device) {
    const Theme& theme = cx.theme();
    const std::string label =
        device ? printable(device->name + " · " + device->runtime) : translate("Select device");
    Element pill = ui::row()
                       .id("sim-dev-pick")
                       .height(28)
                       .max_width(196)
                       .min_width(0)
                       .padding(10, 0)
                       .gap(6)
                       .align(ui::Align::center)
                       .radius(ui::kRound)
                       .fill(theme.tint_faint)
                       .hover({.fill = theme.tint_soft})
                       .cursor(ui::Cursor::hand)
                       .text_size(12)
                       .child(ui::text(label).ellipsis())
                       .child(ui::icon("chevron-down", 10, theme.text_faint))
                       .on_click(toggle_menu(cx, kMenu));
    if (window.open_menu != kMenu) return pill;
    std::vector<Element> rows;
    for (size_t i = 0; i < memory.devices.size(); ++i) rows.push_back(device_row(memory, cx, i));
    pill.add(ui::menu_popover("sim-dev-list", std::move(rows), theme, memory.menu, close_menu(cx),
                              {.shift = {0, 4}})
                 .width(250)
                 .max_height(300));
    return pill;
}

Element power_button(Cx& cx, std::string id, Phrase label, bool primary, bool on) {
    return ui::text_button(std::move(id), translate(label), primary, cx.theme())
        .on_click(cx.listen([on](MainWindow& in, Cx& now) { set_power(in, now, on); }));
}

Element toolbar(MainWindow& window, Cx& cx, const SimulatorMemory& memory, const SimulatorDevice* device) {
    const Theme& theme = cx.theme();
    const bool booted = device && device->booted;
    Element bar = ui::row()
                      .rigid()
                      .padding(ui::Edges{14, 0, 14, 10})
                      .gap(6)
                      .align(ui::Align::center)
                      .child(picker(window, cx, memory, device));
    if (booted)
        bar.add(ui::icon_button("sim-shot", "image", 14, theme)
                    .tooltip(translate("Screenshot"))
                    .on_click(cx.listen(
                        [udid = device->udid](MainWindow&, Cx& now) { take_screenshot(now, udid); })));
    if (device)
        bar.add(ui::icon_button("sim-ext", "external", 14, theme)
                    .tooltip(translate("Open"))
                    .on_click(
                        cx.listen([udid = device->udid](MainWindow&, Cx& now) { open_device(now, udid); })));
    return std::move(bar)
        .child(ui::row().fill_rest())
        .child(power_button(cx, "sim-power",
                            memory.busy ? Phrase("...")
                            : booted    ? "Stop"_t
                                        : "Start"_t,
                            !booted, !booted)
                   .height(28)
                   .text_size(12));
}

Element screen(Cx& cx, const SimulatorMemory& memory, const SimulatorDevice* device, float scale) {
    const Theme& theme = cx.theme();
    if (device && device->booted && memory.screen)
        return ui::picture(memory.screen, ui::Fit::cover).full().radius(42 * scale);
    Element all = ui::column().full().centred().gap(10).padding(20, 0);
    if (device && device->booted)
        return std::move(all)
            .child(ui::pulse(ui::icon("loading", 18, theme.text_muted), "sim-load", 0.35f, 0.9f))
            .child(ui::text(translate("Booting simulator...")).text_size(12).colour(theme.text_muted));
    return std::move(all)
        .child(ui::text(translate("iOS Simulator")).text_size(13.5f).weight(ui::Weight::medium))
        .child(ui::text({.text = translate("Start the simulator to preview and screenshot iOS apps."),
                         .align = ui::Align::center})
                   .text_size(12, 18)
                   .colour(theme.text_muted))
        .child(
            power_button(cx, "sim-start-big", memory.busy ? "Starting..."_t : "Start simulator"_t, true, true)
                .margin(ui::Edges{0, 6, 0, 0}));
}

// The phone itself, drawn by us: its sides with their buttons, the glass, and the island in it.
Element phone(Cx& cx, const SimulatorMemory& memory, const SimulatorDevice* device, float width) {
    const Theme& theme = cx.theme();
    const float s = width / kDrawnWidth, height = width / kAspect;
    auto button = [&](bool left, float top, float length) {
        return ui::row()
            .absolute(left ? ui::Length(0) : ui::Length(), top * s, left ? ui::Length() : ui::Length(0))
            .size(4 * s, length * s)
            .radius(2 * s)
            .fill(ui::rgb(0x3b3c40));
    };
    Element frame = ui::row()
                        .id("sim-bezel")
                        .size(width, height)
                        .rigid()
                        .child(button(true, 118, 22))
                        .child(button(true, 160, 42))
                        .child(button(true, 212, 42))
                        .child(button(false, 176, 66))
                        .child(ui::row()
                                   .absolute(2 * s, 0, 2 * s, 0)
                                   .radius(50 * s)
                                   .fill(ui::rgb(0x0b0b0c))
                                   .border(3 * s, ui::rgb(0x4a4b50)))
                        .child(ui::row()
                                   .absolute(10.5f * s, 8.5f * s, 10.5f * s, 8.5f * s)
                                   .radius(42 * s)
                                   .clip()
                                   .fill(theme.surface_low)
                                   .child(screen(cx, memory, device, s)))
                        .child(ui::row()
                                   .absolute((kDrawnWidth / 2 - 42) * s, 20 * s)
                                   .size(84 * s, 24 * s)
                                   .radius(ui::kRound)
                                   .fill(ui::kBlack));
    if (!device || !device->booted) return frame;
    return std::move(frame)
        .cursor(ui::Cursor::hand)
        .on_click(cx.listen([udid = device->udid](MainWindow&, Cx& now) { open_device(now, udid); }));
}

Element strip(MainWindow& window, Cx& cx, const SimulatorMemory& memory) {
    const Theme& theme = cx.theme();
    Element pictures = ui::row().gap(8).align(ui::Align::center).clip();
    for (size_t i = 0; i < memory.screenshots.size(); ++i) {
        const std::string& path = memory.screenshots[i];
        pictures.add(ui::row()
                         .id("sim-th", i)
                         .size(36, 62)
                         .rigid()
                         .clip()
                         .radius(8)
                         .fill(theme.tint_soft)
                         .cursor(ui::Cursor::hand)
                         .child(ui::picture(picture_of(window, cx, path, 128), ui::Fit::cover).full())
                         .on_click(cx.listen([path](MainWindow& in, Cx& now) {
                             attach_file(in.app, path);
                             now.notify();
                         })));
    }
    return ui::column()
        .rigid()
        .padding(14, 10)
        .gap(6)
        .child(ui::text(translate("Screenshots")).text_size(11.5f).colour(theme.text_muted))
        .child(std::move(pictures));
}

}  // namespace

TabHead simulator_head(MainWindow&, Cx&, std::string_view) { return {"iOS", "tab-ios"}; }

Element simulator_tab(MainWindow& window, Cx& cx, std::string_view) {
    auto& memory = window.memory.of<SimulatorMemory>();
    if (!memory.chosen && window.store)
        if (std::string last = window.store->text(kChosen); !last.empty()) memory.chosen = std::move(last);
    const SimulatorDevice* device = shown_device(memory);
    const auto window_now = cx.window();
    const auto panel = window_now ? window_now->box_of("panel") : std::nullopt;
    const float wide = panel ? panel->width : 400, high = window_now ? window_now->height() : 800;
    const float room = std::clamp(high - 190 - (memory.screenshots.empty() ? 0.f : 96.f), 400.f, 840.f);
    const float width = std::min({460.f, std::max(280.f, wide - 36), kAspect * room});
    Element tab = ui::column().id("simulator").fill_rest().child(toolbar(window, cx, memory, device));
    if (!memory.error.empty())
        tab.add(ui::text(translate_if_known(memory.error))
                    .id("sim-error")
                    .rigid()
                    .padding(ui::Edges{14, 0, 14, 8})
                    .text_size(12, 17)
                    .colour(cx.theme().red));
    tab.add(ui::column()
                .id("sim-scroll")
                .fill_rest()
                .align(ui::Align::center)
                .padding(0, 10)
                .scroll_y(memory.phone)
                .child(phone(cx, memory, device, width)));
    if (!memory.screenshots.empty()) tab.add(strip(window, cx, memory));
    return tab;
}

}  // namespace zelk::app
