/*
 * Draws the settings for reaching this program from other devices: its server, the password,
 * pairing, the tunnel and the list of remote instances. RemoteMemory holds the text fields, a copy
 * of the stored settings and the one task that may run. Starting, stopping, saving the password
 * and making links run beside the window and are guarded by `working`; the changes to instances
 * are made directly in the click. Either way `show_done` comes at the end, reads the settings
 * again and shows the outcome, so the sections can draw from memory alone, apart from the state of
 * the server and the tunnel, which they ask for directly.
 */
#include "app/settings/remote_section.h"

#include <fmt/format.h>

#include "app/parts/blocks.h"
#include "app/parts/main_window.h"
#include "app/parts/outcome.h"
#include "app/settings/pair_code.h"
#include "app/state/backstage.h"
#include "app/voice/voice_setup.h"
#include "background/remote/remote_server.h"
#include "background/remote/remote_settings.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "ui/application.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using background::RemoteInstance, background::RemoteServer;
using ui::Element, ui::Theme;

// `protects`, `tools` and `instances` are copies made by `read_remote_settings`, so a change has
// to go to the background functions and be read back. The rest belongs to the window only.
struct RemoteMemory {
    ui::Entity<ui::TextInput> password = ui::make_text_input(
                                  {.placeholder = "Set server password"_t, .masked = true}),
                              name = ui::make_text_input({.placeholder = "Home server"_t}),
                              url = ui::make_text_input({.placeholder = Phrase("https://zelk.example.com")}),
                              token = ui::make_text_input(
                                  {.placeholder = "Paste passkey or bearer token"_t, .masked = true});
    bool protects = false;  // a password stands
    std::vector<std::string> tools;
    std::vector<RemoteInstance> instances;
    std::string link;  // of the code that shows; empty: none does
    ui::Image code;
    ui::Task work;
    // Shared by all that runs in `work`. It is set before the task starts and cleared by
    // `show_done`; an end that skipped that call would leave the buttons without effect.
    bool working = false;
};
RemoteMemory& memory_of(MainWindow& window) { return window.memory.of<RemoteMemory>(); }
RemoteServer& server_of(MainWindow& window) { return window.app.backstage->remote; }

// Reads the settings again after a failure too, so that the section shows what is really stored.
void show_done(MainWindow& window, const Result<void>& done, Phrase success) {
    memory_of(window).working = false;
    read_remote_settings(window);
    show_outcome(window, done, success);
}

// What takes a moment, beside the window. One at a time: a second click waits for nothing.
template <typename Act>
void act(MainWindow& window, Cx& cx, Phrase success, Act act, void (*then)(RemoteMemory&) = nullptr) {
    RemoteMemory& memory = memory_of(window);
    // Tests and sets in one go: the first click finds false, leaves true and goes on; a second
    // finds true and returns before it could replace the running task.
    if (std::exchange(memory.working, true)) return;
    clear_outcome(window);
    memory.work = cx.run([act = std::move(act)](const Cancel& stop) -> Result<void> { return act(stop); },
                         [success, then](MainWindow& in, Cx& now, Result<void> done) {
                             // Runs only after success, and before the outcome is shown.
                             if (done && then) then(memory_of(in));
                             show_done(in, done, success);
                             now.notify();
                         });
    cx.notify();
}

// `act` is called with the window and its context, so functions such as `toggle_tunnel` and
// `save_password` can be passed as they are.
template <typename Act>
Element button(std::string id, Phrase label, bool primary, Cx& cx, Act act) {
    return ui::text_button(std::move(id), translate(label), primary, cx.theme())
        .once()
        .on_click(cx.listen(act));
}

Element words(Phrase title, std::string about, const Theme& theme) {
    return ui::column()
        .gap(2)
        .child(ui::text(translate(title)).text_size(13.5f, 19).weight(ui::Weight::medium).colour(theme.text))
        .child(ui::text(std::move(about)).text_size(12, 17).colour(theme.text_muted));
}

// The link and its picture go together. `remote_section` looks only at whether the link is empty
// to decide if the card shows.
void hide_code(RemoteMemory& memory) {
    memory.link.clear();
    memory.code = {};
}

// What a click does depends on whether the server runs at that moment, not on how the switch was
// drawn. The task keeps a reference to the server, which belongs to the backstage and has to
// outlive it. After stopping, the pairing code is hidden, as its link leads nowhere.
void toggle_server(MainWindow& window, Cx& cx) {
    RemoteServer& server = server_of(window);
    if (server.is_running())
        return act(
            window, cx, "Remote server stopped"_t,
            [&server](const Cancel&) -> Result<void> {
                server.tunnel.stop();  // else whatever listens there next would be open to everybody
                server.stop();
                return {};
            },
            hide_code);
    // The port is read from the store here, because the task has no window to ask.
    act(window, cx, "Remote server running"_t,
        [&server, port = remote_port(*window.store)](const Cancel&) { return server.start(port); });
}

// Goes its own way instead of through `act`, since its result is more than success or failure:
// true means that devices paired before have to pair again, and the message says so.
void save_password(MainWindow& window, Cx& cx) {
    RemoteMemory& memory = memory_of(window);
    if (std::exchange(memory.working, true)) return;
    clear_outcome(window);
    memory.work =
        cx.run([text = std::string(memory.password->text())](
                   const Cancel&) { return background::set_remote_password(text); },
               [](MainWindow& in, Cx& now, Result<bool> unpaired) {
                   // After a failure the field keeps its text, so that it can be tried again.
                   // After success the code is hidden too, because a link is a key only until the
                   // password changes.
                   if (unpaired) {
                       memory_of(in).password.cell().value.set_text("");
                       hide_code(memory_of(in));
                   }
                   show_done(in, unpaired ? Result<void>() : std::unexpected(unpaired.error()),
                             unpaired.value_or(false) ? "Server password saved. Pair your devices again."_t
                                                      : "Server password saved"_t);
                   now.notify();
               });
    cx.notify();
}

// Starts the server where it doesn't run, makes a link with a credential of its own and copies it.
void make_link(MainWindow& window, Cx& cx, bool shows_code) {
    RemoteMemory& memory = memory_of(window);
    // The same guard as in `act`, repeated because this task brings back a link, which `act` can't
    // pass on.
    if (std::exchange(memory.working, true)) return;
    clear_outcome(window);
    memory.work = cx.run(
        [&server = server_of(window),
         port = remote_port(*window.store)](const Cancel&) -> Result<std::string> {
            // The link is made only if the server could be started; otherwise its error is what
            // the window gets to show.
            TRY(server.start(port));
            return make_pair_link(server, port);
        },
        [shows_code](MainWindow& in, Cx& now, Result<std::string> link) {
            if (!link) return show_done(in, std::unexpected(link.error()), {}), now.notify();
            ui::Application::current().copy(*link);
            show_done(in, {}, "Mobile pair link copied"_t);
            // "Copy link" leaves a code that already shows as it is, so the card may hold an
            // earlier link than the clipboard.
            if (shows_code) {
                // The picture is drawn before the next line moves the text away. If the link is
                // too long there is no picture, but the card still shows the link as text.
                memory_of(in).code = pair_code(*link);
                memory_of(in).link = std::move(*link);
            }
            now.notify();
        });
    cx.notify();
}

// Meant to be drawn only while there is a link. The picture lies on white in every theme, since a
// reader needs a light margin around a QR code.
Element code_card(MainWindow& window, Cx& cx) {
    constexpr float kSide = 148;
    const Theme& theme = cx.theme();
    const RemoteMemory& memory = memory_of(window);
    Element texts =
        ui::column()
            .gap(6)
            .fill_rest()
            .child(ui::text(translate("A program of your own can scan this link. It works on your local "
                                      "network or active tunnel."))
                       .text_size(12, 17)
                       .colour(theme.text_muted))
            .child(ui::text(memory.link).text_size(11, 15).colour(theme.text_muted))
            .child(ui::row().padding(0, 4).child(
                button("remote-qr-hide", "Hide QR"_t, false, cx, [](MainWindow& in, Cx& now) {
                    hide_code(memory_of(in));
                    now.notify();
                })));
    return ui::row()
        .gap(16)
        .padding(0, 16)
        .align(ui::Align::start)
        .child(ui::column()
                   .padding(10)
                   .radius(14)
                   .fill({255, 255, 255, 255})
                   .child(ui::picture(memory.code).size(kSide, kSide)))
        .child(std::move(texts));
}

// Starts or stops the tunnel, depending on whether it runs at the time of the click. Stopping it
// leaves the server running.
void toggle_tunnel(MainWindow& window, Cx& cx) {
    RemoteServer& server = server_of(window);
    if (server.tunnel.runs())
        return act(window, cx, "Tunnel stopped"_t, [&server](const Cancel&) -> Result<void> {
            server.tunnel.stop();
            return {};
        });
    // The first tool found is used: with "tailscale" and "ngrok" available, it is "tailscale". If
    // none was found, "cloudflared" is tried.
    const auto& tools = memory_of(window).tools;
    act(window, cx, "Tunnel started"_t,
        [&server, tool = tools.empty() ? "cloudflared" : tools[0],
         port = remote_port(*window.store)](const Cancel& stop) -> Result<void> {
            // The server comes first, as the tunnel leads to its port. If it can't start, TRY
            // returns the error and no tunnel is opened.
            TRY(server.start(port));
            TRY(server.tunnel.start(tool, port, stop));
            return {};
        });
}

// The line below the title is the tunnel's address when there is one, else advice to install a
// tool, else the tools found. The button stands out only when a click would start a tunnel with a
// tool that is there.
Element tunnel_row(MainWindow& window, Cx& cx) {
    const std::string url = server_of(window).tunnel.url();
    const bool runs = server_of(window).tunnel.runs();
    const auto& tools = memory_of(window).tools;
    std::string about = !url.empty() ? url
                        : tools.empty()
                            ? translate(
                                  "Install cloudflared, tailscale, or ngrok to expose a secure HTTPS "
                                  "tunnel for mobile or web.")
                            : translate("Available: {tools}", {{"tools", join(tools, ", ")}});
    return settings_row(translate("Secure mobile tunnel"), std::move(about),
                        button("remote-tunnel", runs ? "Stop tunnel"_t : "Start tunnel"_t,
                               !runs && !tools.empty(), cx, toggle_tunnel),
                        cx.theme());
}

Element instance_row(Cx& cx, const RemoteInstance& instance, size_t place) {
    // An instance called "Home" shows that name with its address below. If the name is blank or
    // the same as the address, the address becomes the title and isn't repeated.
    const bool named = !trim(instance.name).empty() && instance.name != instance.url;
    // For the active instance the id is left empty, which means the local one, so clicking
    // "Active" switches back to this computer. For the others the click makes them active.
    auto use = [id = instance.active ? std::string() : instance.id](MainWindow& in, Cx& now) {
        show_done(in, background::use_remote_instance(id),
                  id.empty() ? "Switched to local instance"_t : "Active remote instance updated"_t);
        now.notify();
    };
    auto remove = [id = instance.id](MainWindow& in, Cx& now) {
        show_done(in, background::remove_remote_instance(id), "Remote instance removed"_t);
        now.notify();
    };
    // The place in the list keeps the buttons of different rows apart: the first row gets
    // "remote-inst-use-0", the second "remote-inst-use-1".
    const std::string number = std::to_string(place);
    return settings_row(named ? instance.name : instance.url,
                        named ? std::optional(instance.url) : std::nullopt,
                        ui::row()
                            .gap(6)
                            .child(button("remote-inst-use-" + number, instance.active ? "Active"_t : "Use"_t,
                                          instance.active, cx, use))
                            .child(button("remote-inst-del-" + number, "Remove"_t, false, cx, remove)),
                        cx.theme());
}

void add_instance(MainWindow& window, Cx& cx) {
    RemoteMemory& memory = memory_of(window);
    const auto added =
        background::add_remote_instance(memory.name->text(), memory.url->text(), memory.token->text());
    // The fields are emptied only when the instance was added; after a failure all three keep
    // their text for correction.
    if (added)
        for (auto* input : {&memory.name, &memory.url, &memory.token}) input->cell().value.set_text("");
    show_done(window, added, "Remote server added"_t);
    cx.notify();
}

}  // namespace

// Has to run before the sections can show what is stored, since they don't ask for it themselves.
// `show_done` calls it after each change.
void read_remote_settings(MainWindow& window) {
    RemoteMemory& memory = memory_of(window);
    memory.protects = background::has_remote_password();
    memory.tools = background::available_tunnel_tools();
    memory.instances = background::remote_instances();
}

Element remote_section(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    const RemoteMemory& memory = memory_of(window);
    // Asked of the server on each drawing and not kept in RemoteMemory, so the switch and the
    // words beside it follow the real state.
    const bool running = server_of(window).is_running();
    const std::string port = std::to_string(remote_port(*window.store));
    std::vector<Element> rows;
    rows.push_back(settings_row(
        translate("Personal Zelk server"),
        running
            ? translate("Running on port {port}. The whole network can reach it, unencrypted.",
                        {{"port", port}})
            : translate("Personal instance on port {port} (also via zelk remote-serve)", {{"port", port}}),
        ui::toggle_switch("remote-srv", running, theme).on_click(cx.listen(toggle_server)), theme));
    rows.push_back(switch_row(window, cx, {"remote_control"}, "remote-ctrl"));
    rows.push_back(
        ui::column()
            .gap(10)
            .padding(0, 10)
            .child(
                words("Server password"_t,
                      translate(memory.protects ? "Password protected"_t
                                                : "Protect remote access with a salted server password."_t),
                      theme))
            .child(ui::row()
                       .gap(8)
                       .align(ui::Align::center)
                       .child(settings_field(memory.password, cx, save_password).grow())
                       .child(button("remote-pw-save", "Save password"_t, false, cx, save_password))));
    rows.push_back(settings_row(
        translate("Pair a program"),
        translate("The server is an HTTP interface for programs of your own. Each link is a key until "
                  "the server password changes."),
        ui::row()
            .gap(6)
            .child(button("remote-qr", memory.link.empty() ? "Show QR code"_t : "Refresh QR"_t, true, cx,
                          [](MainWindow& in, Cx& now) { make_link(in, now, true); }))
            .child(button("remote-pair-link", "Copy link"_t, false, cx,
                          [](MainWindow& in, Cx& now) { make_link(in, now, false); })),
        theme));
    // The card comes right below the pairing row, whose button then offers to refresh the code.
    if (!memory.link.empty()) rows.push_back(code_card(window, cx));
    rows.push_back(settings_row(
        translate("Passkey pairing token"), translate("256-bit token for pairing mobile or web clients."),
        button("remote-passkey", "Generate & copy"_t, false, cx,
               [](MainWindow& in, Cx& now) {
                   // The token isn't shown anywhere in the section; the clipboard is the only
                   // place it goes from here.
                   const auto passkey = background::create_passkey();
                   if (passkey) ui::Application::current().copy(*passkey);
                   show_done(in, passkey ? Result<void>() : std::unexpected(passkey.error()),
                             "Passkey token copied"_t);
                   now.notify();
               }),
        theme));
    rows.push_back(tunnel_row(window, cx));
    for (Element& row : voice_rows(cx)) rows.push_back(std::move(row));
    return settings_section("Remote server & mobile"_t, std::move(rows), theme).id("pref", "remote");
}

Element instances_section(MainWindow& window, Cx& cx) {
    const RemoteMemory& memory = memory_of(window);
    std::vector<Element> rows;
    // `rows.size()` is taken before the new row is in, so the places count from 0.
    for (const RemoteInstance& each : memory.instances) rows.push_back(instance_row(cx, each, rows.size()));
    rows.push_back(ui::column()
                       .gap(8)
                       .padding(0, 10)
                       .child(words("Add remote server"_t,
                                    translate("Connect to another Zelk instance over HTTPS or a tunnel. "
                                              "Tasks still run on this computer."),
                                    cx.theme()))
                       .child(ui::row()
                                  .gap(8)
                                  .child(settings_field(memory.name, cx).grow())
                                  .child(settings_field(memory.url, cx).grow()))
                       .child(ui::row()
                                  .gap(8)
                                  .align(ui::Align::center)
                                  .child(settings_field(memory.token, cx).grow())
                                  .child(button("remote-inst-add", "Add"_t, true, cx, add_instance))));
    return settings_section("Remote instances"_t, std::move(rows), cx.theme());
}

}  // namespace zelk::app
